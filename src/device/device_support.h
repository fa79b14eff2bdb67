// Settings that exports and parameter sets change in the same way.
#pragma once

#include "base/rect.h"
#include "devicedriver/requests.h"

#include <cstdint>

class CDevice;
class CSensorBase;
struct CameraParameterRecord;

void FixupSensorInfoName(CDevice& device, SensorInfoRecord& sensor);
uint32_t GetStoredBinning(CSensorBase& sensor); // as an application knows it
// The MT9P111 module has two sizes twice, from all pixels and from half of them. The next area takes this.
void StoreModuleBinning(CDevice& device, uint32_t mode);
// Of modules that have fixed sizes, some of them from half of the pixels: `subsampling` chooses those.
int ShowFixedSize(CDevice& device, const Rect& area, uint32_t binning, uint32_t subsampling);
// The displays of the library have an image memory of their own, as large as the area.
int FollowImageSize(CDevice& device);
int BinningCommand(uint32_t handle, CDevice& device, int32_t mode);
int SubsamplingCommand(uint32_t handle, CDevice& device, int32_t mode);
int ApplyImageFormat(uint32_t handle, CDevice& device, uint32_t format);
int ReadCameraMemoryEx(CDevice& device, int32_t command, int32_t offset, void* buffer, int32_t size,
                       uint32_t guard);
int WriteCameraMemoryEx(CDevice& device, int32_t command, int32_t offset, const void* buffer, int32_t size,
                        uint32_t guard);
int WriteFpgaRegisterChecked(CDevice& device, uint16_t address, uint32_t value);
int ApplyTriggerModeFromRecord(CDevice& device, const CameraParameterRecord& record);
