#include "virtual_device/device_driver.h"

#include "base/errors.h"
#include "devicedriver/user_space/board_memory.h"
#include "devicedriver/user_space/capture_requests.h"
#include "devicedriver/user_space/records.h"
#include "virtual_device/camera_file.h"
#include "virtual_device/camera_info.h"
#include "virtual_device/camera_messages.h"
#include "virtual_device/device_requests.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <utility>

namespace devicedriver {

using namespace virtual_device::zent;

namespace {

using Buffer = std::span<uint8_t>;
using Camera = virtual_device::zent::Device;

Buffer MessageOf(Buffer request)
{
    return request.subspan(offsetof(CameraMessageRequest, message));
}

NtStatus ExchangeMessage(Camera& camera, Buffer request)
{
    const NtStatus status = ApplyCameraMessage(camera, MessageOf(request));
    if (status == kStatusSuccess)
        AnswerCameraMessage(camera, MessageOf(request)); // not every message has an answer
    return status;
}

NtStatus ResetCamera(Camera& camera, Buffer)
{
    camera.ResetDevice();
    return kStatusSuccess;
}

NtStatus ExchangeTimeout(Camera& camera, Buffer buffer)
{
    auto ms = Load<uint32_t>(buffer);
    const NtStatus status = camera.Engine().GetOrSetStoredTimeout(ms);
    std::memcpy(buffer.data(), &ms, sizeof ms);
    return status;
}

// Requests other than those of capture, with their sizes in bytes.
struct Row
{
    uint32_t code;
    size_t least, most;
    NtStatus (*answer)(Camera&, Buffer);
};

constexpr size_t kAnySize = SIZE_MAX;
constexpr size_t kShortestMessage = offsetof(CameraMessageRequest, message) + 6;

constexpr Row kRows[] = {
    {request::BoardInformation, sizeof(BoardInformationRecord), sizeof(BoardInformationRecord),
     [](Camera& camera, Buffer buffer) { return Answer(buffer, GetBoardInfo(camera)); }},
    {request::SendMessage, kShortestMessage, kAnySize,
     [](Camera& camera, Buffer buffer) { return ApplyCameraMessage(camera, MessageOf(buffer)); }},
    {request::ShortMessage, 6, kAnySize, AnswerCameraMessage},
    {request::ExchangeMessage, kShortestMessage, kAnySize, ExchangeMessage},
    {request::Renumerate, 0, kAnySize, ResetCamera},
    {request::CaptureTiming, sizeof(CaptureTimingRecord), sizeof(CaptureTimingRecord),
     [](Camera& camera, Buffer buffer) {
         return camera.Engine().SetTriggerRecord(Load<CaptureTimingRecord>(buffer));
     }},
    {request::IoBlock, sizeof(CaptureIoBlock), sizeof(CaptureIoBlock),
     [](Camera& camera, Buffer buffer) {
         return camera.Engine().SetFlashBlock(Load<CaptureIoBlock>(buffer));
     }},
    {request::BusRegister, sizeof(BusRegisterRequest), kAnySize, AccessBusRegister},
    {request::DriverTimeout, sizeof(uint32_t), kAnySize, ExchangeTimeout},
    {request::Capabilities, sizeof(CapabilityRecord), sizeof(CapabilityRecord),
     [](Camera& camera, Buffer buffer) {
         return Answer(buffer, CapabilityRecord{GetPixelFormatInfo(camera), 0});
     }},
    {request::SetFeature, sizeof(FeatureHeader), kAnySize,
     [](Camera& camera, Buffer buffer) { return SetDeviceFeature(camera, buffer); }},
    {request::GetFeature, sizeof(FeatureHeader) + 1, kAnySize, GetDeviceFeature},
};

NtStatus AnswerRequest(Camera* camera, uint32_t code, Buffer buffer)
{
    if (code == request::PixelClock || code == request::InUse) // the library sets the clock by a feature
        return kStatusSuccess;
    const auto row = std::ranges::find(kRows, code, &Row::code);
    if (row == std::end(kRows))
        return AnswerCaptureRequest(camera ? &camera->Engine() : nullptr, code, buffer, kStatusBusy)
            .value_or(kStatusNotImplemented);
    if (row->least > 0 && (buffer.size() < row->least || buffer.size() > row->most))
        return kStatusInvalidParameter;
    return camera ? row->answer(*camera, buffer) : NtStatus{kStatusBusy};
}

}

std::shared_ptr<Camera> ZentDeviceDriver::GetDevice() const
{
    const std::lock_guard lock(m_mutex);
    return m_device;
}

NtStatus ZentDeviceDriver::Open()
{
    if (IsOpen())
        return kStatusFailed;
    try {
        if (IsInServiceMode(m_entry->descriptor))
            return kStatusFailed;
        auto device = GetZentDeviceMap().Open(m_entry);
        const std::lock_guard lock(m_mutex);
        m_device = std::move(device);
        return kStatusSuccess;
    } catch (const std::exception&) {
        TellSlip();
        return kStatusFailed;
    }
}

NtStatus ZentDeviceDriver::Close()
{
    std::shared_ptr<Device> closed; // ends without the lock
    const std::lock_guard lock(m_mutex);
    closed.swap(m_device);
    return kStatusSuccess;
}

NtStatus ZentDeviceDriver::Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t,
                                uint32_t)
{
    const auto device = GetDevice();
    const Buffer bytes(buffer, buffer ? size : 0);
    if (!device)
        return kStatusInvalidParameter;
    const BoardAnswers answers{
        [&] { return device->GetIdentityBlock(); },
        [&] { return device->GetCameraId(); },
    };
    try {
        if (kind != PersistentMemory)
            return answers.Read(kind, address, bytes);
        ReadUserData(*device, UserFile::First, address, bytes);
        return kStatusSuccess;
    } catch (const std::exception&) {
        TellSlip();
        return kStatusFailed;
    }
}

NtStatus ZentDeviceDriver::Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                                 uint32_t, bool)
{
    const auto device = GetDevice();
    if (kind != CameraIdByte && kind != PersistentMemory)
        return kStatusNotImplemented;
    if (!device || !buffer || size == 0)
        return kStatusInvalidParameter;
    try {
        if (kind == CameraIdByte)
            device->SetCameraId(*buffer);
        else
            WriteUserData(*device, UserFile::First, address, {buffer, size});
        return kStatusSuccess;
    } catch (const std::exception&) {
        TellSlip();
        return kStatusFailed;
    }
}

NtStatus ZentDeviceDriver::IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                                     uint32_t*)
{
    const auto device = GetDevice();
    NtStatus status = kStatusFailed;
    Attempt([&] { // the camera may refuse, or be gone
        status = AnswerRequest(device.get(), code, {static_cast<uint8_t*>(buffer), buffer ? size : 0});
    });
    if (bytesReturned)
        *bytesReturned = status == kStatusSuccess ? size : 0;
    return status;
}

NtStatus ZentDeviceDriver::RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t, uint32_t eventId,
                                               uint32_t resetKind, uint32_t)
{
    const auto device = GetDevice();
    if (resetKind != AutomaticReset || !device)
        return kStatusInvalidParameter;
    slot = device->Events().Find(eventId);
    return slot || eventId == BoardEvent ? kStatusSuccess : kStatusInvalidParameter;
}

NtStatus ZentDeviceDriver::UnregisterRemoteEvent(RemoteEventPtr& slot, uint32_t)
{
    slot.reset();
    return kStatusSuccess;
}

}
