// All settings of a camera, kept in a file or in the camera.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

class CDevice;
struct CameraParameterRecord;

namespace parameter_set {

// Failures are thrown as internal return codes.
struct IParameterSetImpl
{
    virtual ~IParameterSetImpl() = default;
    virtual void LoadFromCameraSet() = 0;
    virtual void SaveToCameraSet() = 0;
    virtual void EraseCameraSet() = 0;
    virtual bool IsCameraSetAvailable() = 0;
    virtual void LoadFromFile(const std::filesystem::path& file) = 0; // empty: a dialog asks
    virtual void SaveToFile(const std::filesystem::path& file) = 0;
    virtual uint32_t GetCameraSetCount() = 0;
};

}

std::shared_ptr<parameter_set::IParameterSetImpl> CreateParameterSet(CDevice& device);

// Empty: the user chose none.
std::optional<std::filesystem::path> AskIniFileToOpen(CDevice& device);
std::optional<std::filesystem::path> AskIniFileToSave(CDevice& device);

int ParameterSetCommand(CDevice& device, uint32_t command, void* parameter, uint32_t size);

// A file name, "/cam/set1" or "/cam/set2"; empty: a dialog asks. A source that can't be used changes nothing.
int LoadParametersFromSource(CDevice& device, const std::filesystem::path& name);
int SaveParametersToTarget(CDevice& device, const std::filesystem::path& name);
int ResetParameters(CDevice& device);

// What the camera is set to. Answers what the camera says about its sequence of areas, which most don't have.
int CollectCameraParameters(CDevice& device, CameraParameterRecord& record);

// Whether a record is for this camera. kInvalidCameraType: another sensor; kIncompatibleSetting: another use
// of the camera's memory.
int CheckParameterSet(CDevice& device, const CameraParameterRecord& record);

// Sets what the record holds. A value that the camera refuses stays as it was, and the others follow all the
// same; the answer tells the first refusal that can't be ignored.
int ApplyParameterSet(CDevice& device, const CameraParameterRecord& record);
int ApplyDefaultParameterSet(CDevice& device);
