// Numbers that a camera keeps of itself, its firmware, its way back to the bus and its serial port.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "base/sensor_family.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/memory/configurator.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/driver.h"
#include "devicedriver/network_requests.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <tuple>
#include <vector>

namespace {

using devicedriver::AskDriver;
using devicedriver::Technology;

constexpr uint32_t kLastGigE = 1500;

// ---- numbers in the camera's memories

constexpr uint32_t kBootRecordWait = 160; // ms, until the camera's controller has stored it

using BootRecord = std::array<uint8_t, 8>;

BootRecord BootRecordOf(uint8_t product)
{
    constexpr uint16_t kVendor = 0x5659;
    return {0xC0, kVendor & 0xFF, kVendor >> 8, 0, product, 0, 0, 0};
}

constexpr uint8_t kCameraProduct = 0x10, kMultiIoProduct = 0x12;

int WriteBootRecord(CDevice& device, const BootRecord& record)
{
    return device.driver.DeviceWrite(MemoryKind::BoardMemory, 0, record.data(), record.size());
}

int WriteBootRecordAndWait(CDevice& device, uint8_t product)
{
    const int result = WriteBootRecord(device, BootRecordOf(product));
    platform::SleepMs(kBootRecordWait);
    return result;
}

int CheckBootRecord(CDevice& device, uint32_t* isRight)
{
    if (!isRight)
        return kFailure;
    BootRecord stored{};
    const int result = device.driver.DeviceRead(MemoryKind::BoardMemory, 0, stored.data(), stored.size());
    *isRight = result == kSuccess &&
               (stored == BootRecordOf(kCameraProduct) || stored == BootRecordOf(kMultiIoProduct));
    return result;
}

int WriteSensorId(CDevice& device, uint32_t id)
{
    const uint8_t bytes[]{0, static_cast<uint8_t>(id >> 8), static_cast<uint8_t>(id)};
    return device.driver.DeviceWrite(MemoryKind::FactoryBlocks, 0, bytes, sizeof bytes);
}

int ReadSensorId(CDevice& device, uint32_t* id)
{
    uint8_t bytes[3]{};
    const int result = device.driver.DeviceRead(MemoryKind::FactoryBlocks, 0, bytes, sizeof bytes);
    const bool isValid = result == kSuccess && bytes[0] == 0;
    *id = isValid ? bytes[1] << 8 | bytes[2] : 0;
    return result;
}

// ---- requests to the drivers, without a camera

#pragma pack(push, 1)
struct RenumerateRequest
{
    uint32_t reserved0;
    uint32_t index; // in the driver
    uint32_t value;
    uint8_t reserved12[20];
};

struct SerialPortHeader
{
    uint32_t status = 1; // the driver's answer
    uint32_t size;       // of what follows the reserved bytes
    uint8_t reserved8[8]{};
    uint8_t port[16];
    uint16_t number;
};

struct SerialPortData
{
    SerialPortHeader header{.size = 31, .port = {}, .number = 0};
    uint32_t count;
    uint8_t data[4];
};

struct SerialPortConfig
{
    SerialPortHeader header{.size = 106, .port = {}, .number = 0};
    uint8_t config[80];
};

struct BootBoostRequest // data follows
{
    uint32_t status;
    uint32_t command;
    uint32_t size;
};
#pragma pack(pop)
static_assert(sizeof(RenumerateRequest) == 32 && sizeof(SerialPortData) == 42 &&
              sizeof(SerialPortConfig) == 114);

// 0: no driver has this camera.
uint32_t SerialPortTechnology(uint32_t deviceId)
{
    if (deviceId <= 255)
        return Technology::Usb;
    return deviceId > devicedriver::kFirstNetworkId && deviceId < kLastGigE ? uint32_t{Technology::GigE} : 0;
}

template <class Request>
Request ForPort(const uint8_t* port, uint16_t number)
{
    Request request{};
    std::copy_n(port, sizeof request.header.port, request.header.port);
    request.header.number = number;
    return request;
}

// The camera itself must know of the port before its driver does.
int StoreSerialSetting(uint32_t deviceId, const uint8_t* config)
{
    if ((config[0] & 1) == 0)
        return kSuccess;
    uint16_t setting;
    std::memcpy(&setting, config + 4, sizeof setting);
    return SetPortSetting(deviceId, setting);
}

// ---- cameras that start faster

enum BootBoost : uint32_t
{
    Wait = 0x100, // until all cameras are there
    DataIn = 1 << 28,
    DataOut = 1 << 29,
};

bool CarriesData(uint32_t command) // behind a word with its length
{
    return command == 0x10100005 || command == 0x30100021;
}

bool IsValidBoost(uint32_t command, const void* parameter, uint32_t size)
{
    if (CarriesData(command)) {
        uint32_t length = 0;
        if (!parameter || size < sizeof length)
            return false;
        std::memcpy(&length, parameter, sizeof length);
        return uint64_t{length} + sizeof length <= size;
    }
    return !(command & Wait) || command == VY_BOOT_BOOST_WAIT || command == VY_BOOT_BOOST_ON ||
           command == VY_BOOT_BOOST_OFF;
}

NtStatus SendBoost(uint32_t command, void* parameter, uint32_t size)
{
    const uint32_t dataSize = parameter ? size : 0;
    std::vector<uint8_t> buffer(sizeof(BootBoostRequest) + dataSize);
    BootBoostRequest request{0, command & ~uint32_t{Wait}, dataSize};
    std::memcpy(buffer.data(), &request, sizeof request);
    if (command & DataIn && dataSize)
        std::memcpy(buffer.data() + sizeof request, parameter, dataSize);

    const auto bytes = static_cast<uint32_t>(buffer.size());
    uint32_t answered = 0;
    const NtStatus status = AskDriver(Technology::GigE, request::BootBoost, buffer.data(), bytes, &answered);
    if (status != kStatusSuccess)
        return status;
    if (answered != bytes)
        return kStatusIoError;
    std::memcpy(&request, buffer.data(), sizeof request);
    if (static_cast<int32_t>(request.status) >= 0 && command & DataOut && dataSize)
        std::memcpy(parameter, buffer.data() + sizeof request, std::min(request.size, dataSize));
    return request.status;
}

// Its status tells how far a camera has come with its start.
bool IsReady(const CameraInfoRecord& camera, uint32_t command)
{
    constexpr uint32_t kBoosted = 0x100, kStages = 0x200 | 0x400;
    const uint32_t stages = camera.status & kStages;
    const bool boosting = camera.status & kBoosted && stages != kStages;
    const bool slowing = !(camera.status & kBoosted) && stages != 0;
    if (camera.inUse)
        return false;
    return !(boosting && command != VY_BOOT_BOOST_OFF) && !(slowing && command != VY_BOOT_BOOST_ON);
}

NtStatus WaitForCameras(uint32_t command, uint32_t seconds, NtStatus result)
{
    constexpr uint32_t kRoom = 127, kInterval = 500; // ms
    std::vector<uint8_t> buffer(sizeof(CameraListRecord) + kRoom * sizeof(CameraInfoRecord));
    for (uint64_t attempt = 0; attempt < uint64_t{seconds} * 1000 / kInterval; ++attempt) {
        auto* list = reinterpret_cast<CameraListRecord*>(buffer.data());
        list->cameraCount = kRoom;
        if (GetLibrary().GetCameraList(list, Technology::GigE) != kSuccess)
            return kStatusIoError;
        const std::span cameras(list->cameras, std::min(list->cameraCount, kRoom));
        if (std::ranges::all_of(cameras, [&](const auto& camera) { return IsReady(camera, command); }))
            return result;
        platform::SleepMs(kInterval);
    }
    return kStatusTimeout;
}

}

int32_t vy_SetCameraID(uint32_t camera, int32_t id)
{
    return Call("vy_SetCameraID", camera, [&](CDevice& device) -> Answer {
        LogNumbers({id});
        if (id == VY_GET_CAMERA_ID) {
            BoardEepromRecord board{};
            device.CopyBoardInfo(&board);
            return Value(board.cameraId);
        }
        if (id < 1 || id > 254)
            return kInvalidParameter;
        Awake(device);
        Check(device.SetCameraId(device.GetDeviceId(), static_cast<uint8_t>(id)));
        camera_list::SetCameraIdOfDevice(device.GetDeviceId(), static_cast<uint32_t>(id));
        return kSuccess;
    });
}

int32_t vy_SetSensorID(uint32_t camera, uint32_t command, uint32_t* value)
{
    return Call("vy_SetSensorID", camera, [&](CDevice& device) -> Answer {
        if (!value)
            return kFailure;
        std::ignore = device.link.StopLive(VY_STOP_NOW); // spares the link, no more
        switch (command) {
        case VY_SENSOR_ID_SET:
            return WriteSensorId(device, *value);
        case VY_SENSOR_ID_GET:
            return ReadSensorId(device, value);
        default:
            return kInvalidParameter;
        }
    });
}

int32_t vy_SetUSBBoardID(uint32_t camera, uint32_t command, uint32_t* value)
{
    return Call("vy_SetUSBBoardID", camera, [&](CDevice& device) -> Answer {
        if (device.link.board.HasInformationBlock() || device.link.board.IsGigE())
            return kNotSupported;
        std::ignore = device.link.StopLive(VY_STOP_NOW); // spares the link, no more
        switch (command) {
        case VY_USB_BOARD_ID_SET:
            return WriteBootRecordAndWait(device, kCameraProduct);
        case VY_USB_BOARD_ID_CHECK:
            return CheckBootRecord(device, value);
        case VY_USB_BOARD_ID_ERASE: {
            BootRecord erased;
            erased.fill(0xFF);
            return WriteBootRecord(device, erased);
        }
        case VY_USB_BOARD_ID_SET_MULTI_IO:
            return device.GetSensorId() == sensor::kMultiIoBoard
                       ? WriteBootRecordAndWait(device, kMultiIoProduct)
                       : int{kDeviceIncompatible};
        default:
            return kSuccess;
        }
    });
}

int32_t vy_Renumerate(uint32_t camera, uint32_t value)
{
    if (!(camera & VY_BY_DEVICE)) {
        return Call("vy_Renumerate", camera, [&](CDevice& device) -> Answer {
            device.messages.Renumerate(value & 0xFF); // may fail: the camera leaves while it answers
            return kSuccess;
        });
    }
    const uint32_t deviceId = camera & ~uint32_t{VY_BY_DEVICE};
    if (deviceId == 0 || deviceId > kLastGigE)
        return VY_ERROR_NOT_SUPPORTED;
    const bool isGigE = deviceId > devicedriver::kFirstNetworkId;
    RenumerateRequest request{0, isGigE ? deviceId - devicedriver::kFirstNetworkId : deviceId, value, {}};
    return WithoutFrame([&] {
        return NtStatusToApiCode(AskDriver(isGigE ? Technology::GigE : Technology::Usb,
                                           request::ConfigureMemory, &request, sizeof request));
    });
}

int32_t vy_GetComportNumber(uint32_t camera, int32_t* number)
{
    return Call("vy_GetComportNumber", camera, [&](CDevice& device) -> Answer {
        constexpr int32_t kFirstPort = 100;
        if (!device.link.board.IsGigE() && !device.link.board.IsUsb3())
            return kNotSupported;
        if (!number)
            return kInvalidParameter;
        VY_DEVICE_INFO info{};
        if (devicedriver::ReadDeviceInformation(
                device.GetDeviceId(), reinterpret_cast<DeviceInformationRecord*>(&info)) != kStatusSuccess)
            return kFailure;
        *number = info.port + kFirstPort;
        return kSuccess;
    });
}

int32_t vy_ComportWrite(uint32_t id, const uint8_t* port, uint16_t number, const void* data, uint32_t count,
                        uint32_t* status)
{
    return WithoutFrame([&]() -> int32_t {
        if (!port || !data || count == 0 || count > sizeof(SerialPortData::data))
            return VY_ERROR_PARAMETER;
        auto request = ForPort<SerialPortData>(port, number);
        request.count = count;
        std::memcpy(request.data, data, count);
        const uint32_t technology = SerialPortTechnology(id);
        const NtStatus result =
            technology ? AskDriver(technology, request::SerialPortWrite, &request, sizeof request)
                       : NtStatus{kStatusNotSupported};
        Store(status, request.header.status);
        return NtStatusToApiCode(result);
    });
}

int32_t vy_SetComportConfig(uint32_t id, const uint8_t* port, uint16_t number, const void* config,
                            uint32_t size, uint32_t* status)
{
    return WithoutFrame([&]() -> int32_t {
        if (!port || !config || size != sizeof(SerialPortConfig::config))
            return VY_ERROR_PARAMETER;
        auto request = ForPort<SerialPortConfig>(port, number);
        std::memcpy(request.config, config, size);
        const uint32_t technology = SerialPortTechnology(id);
        if (!technology)
            return TranslateReturnCode(kNotSupported);
        int32_t result =
            technology == Technology::Usb ? StoreSerialSetting(id, request.config) : int{kSuccess};
        if (result == kSuccess)
            result = NtStatusToErrorCode(
                AskDriver(technology, request::SerialPortConfiguration, &request, sizeof request));
        if (result == kSuccess && status)
            *status = request.header.status;
        return TranslateReturnCode(result);
    });
}

int32_t vy_BootBoost(uint32_t, uint32_t command, void* parameter, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        constexpr uint32_t kUsualSeconds = 60;
        if (!IsValidBoost(command, parameter, size))
            return NtStatusToApiCode(kStatusInvalidParameter);
        NtStatus result = kStatusSuccess;
        if (command != VY_BOOT_BOOST_WAIT)
            result = SendBoost(command, parameter, size);
        if (command & Wait && static_cast<int32_t>(result) >= 0) {
            uint32_t seconds = kUsualSeconds;
            if (parameter && size == sizeof seconds)
                std::memcpy(&seconds, parameter, sizeof seconds);
            result = WaitForCameras(command, seconds, result);
        }
        return NtStatusToApiCode(result);
    });
}

int32_t vy_Func(uint32_t camera, uint32_t function, void* buffer, uint32_t size)
{
    constexpr int32_t kLookIntoTheBuffer = -1;
    if (!buffer || size == 0 || function < VY_FUNC_GIGE_DRIVER_TEXT || function > VY_FUNC_BOARD_GENERATION)
        return VY_ERROR_PARAMETER;
    if (function != VY_FUNC_BOARD_GENERATION) // drivers have no text
        return kLookIntoTheBuffer;
    const platform::Uncancelled thisCall;
    CLibrary& library = GetLibrary();
    if (size < sizeof(uint32_t))
        return VY_ERROR_PARAMETER;
    if (library.CheckCameraHandle(camera) != kSuccess)
        return VY_ERROR_HANDLE;
    Guarded([&] {
        const LockedCamera device(camera);
        const uint32_t generation = device->link.board.IsGigE()                ? 3
                                    : device->link.board.HasInformationBlock() ? 2
                                                                               : 1;
        std::memcpy(buffer, &generation, sizeof generation);
    });
    return kLookIntoTheBuffer;
}
