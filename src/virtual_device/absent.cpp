// Answers of a camera without images and settings, until each of these has its own file: any other definition
// replaces the weak one here.
#include "virtual_device/camera_file.h"
#include "virtual_device/camera_messages.h"
#include "virtual_device/capture_engine.h"
#include "virtual_device/device_requests.h"

#include <stdexcept>

#define ABSENT [[gnu::weak]]

namespace virtual_device::zent {

ABSENT CaptureEngine::CaptureEngine(devicedriver::CaptureSignals& signals, const ::zent::core::Device&,
                                    const ::zent::core::NodeMap&)
    : VirtualCaptureEngine(signals)
{
}
ABSENT CaptureEngine::~CaptureEngine() = default;
ABSENT NtStatus CaptureEngine::ApplyCaptureConfig(const CaptureConfigRecord& config)
{
    return VirtualCaptureEngine::ApplyCaptureConfig(config);
}
ABSENT NtStatus CaptureEngine::ApplyGeometry(const CaptureGeometryRecord&)
{
    return kStatusSuccess;
}
ABSENT NtStatus CaptureEngine::HandleStateRequest(CaptureStateRequest& request)
{
    return VirtualCaptureEngine::HandleStateRequest(request);
}
ABSENT NtStatus CaptureEngine::SetTriggerRecord(const CaptureTimingRecord&)
{
    return kStatusNotSupported;
}
ABSENT NtStatus CaptureEngine::SetFlashBlock(const CaptureIoBlock&)
{
    return kStatusNotSupported;
}
ABSENT NtStatus CaptureEngine::GetOrSetStoredTimeout(uint32_t&)
{
    return kStatusNotSupported;
}

ABSENT NtStatus AnswerCameraMessage(Device&, std::span<uint8_t>)
{
    return kStatusNotSupported;
}
ABSENT NtStatus ApplyCameraMessage(Device&, std::span<const uint8_t>)
{
    return kStatusNotSupported;
}
ABSENT BoardInformationRecord GetBoardInfo(Device&)
{
    return {};
}
ABSENT uint64_t GetPixelFormatInfo(Device&)
{
    return 0;
}
ABSENT NtStatus AccessBusRegister(Device&, std::span<uint8_t>)
{
    return kStatusNotSupported;
}
ABSENT NtStatus SetDeviceFeature(Device&, std::span<const uint8_t>)
{
    return kStatusNotSupported;
}
ABSENT NtStatus GetDeviceFeature(Device&, std::span<uint8_t>)
{
    return kStatusNotSupported;
}
ABSENT void ReadUserData(const ::zent::core::NodeMap&, uint32_t, std::span<uint8_t>)
{
    throw std::runtime_error("no camera files");
}
ABSENT void WriteUserData(const ::zent::core::NodeMap&, uint32_t, std::span<const uint8_t>)
{
    throw std::runtime_error("no camera files");
}

}
