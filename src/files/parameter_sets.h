// All settings of a camera, kept in a file or in the camera.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

class CDevice;

namespace parameter_set {

// Failures are thrown as internal return codes.
struct IParameterSetImpl
{
    virtual ~IParameterSetImpl() = default;
    virtual void LoadFromCameraSet() = 0;
    virtual void SaveToCameraSet() = 0;
    virtual void EraseCameraSet() = 0;
    virtual bool IsCameraSetAvailable() = 0;
    virtual void LoadFromFile(const wchar_t* file) = 0; // null: a dialog asks
    virtual void SaveToFile(const wchar_t* file) = 0;
    virtual uint32_t GetCameraSetCount() = 0;
};

}

std::shared_ptr<parameter_set::IParameterSetImpl> CreateParameterSet(CDevice& device);
int ParameterSetCommand(CDevice& device, uint32_t command, void* parameter, uint32_t size);

// A file name, "/cam/set1" or "/cam/set2"; null: a dialog asks.
int LoadParametersFromSource(CDevice& device, const wchar_t* name);
int SaveParametersToTarget(CDevice& device, const wchar_t* name);

// The set that is loaded when a camera opens: 0 none, 1 and 2 the camera's own.
uint32_t ReadInitialParameterSetSetting();
int WriteInitialParameterSetSetting(uint32_t kind);
int ConfigureInitialParameterSet(uint32_t command, void* parameter, uint32_t size);
uint32_t InitialParameterSetCapability();
