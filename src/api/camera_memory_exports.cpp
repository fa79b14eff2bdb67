// Memory inside the camera: stored images, the user's bytes, raw device memory.
#include "api/command.h"
#include "api/frame.h"
#include "device/device.h"
#include "device/memory/camera_memory.h"
#include "device/sensor/kept_settings.h"
#include "devicedriver/system_drivers.h"
#include "virtual_device/open_camera_info.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <tuple>
#include <vector>

namespace {

using virtual_device::zent::GetZentPersistentMemorySize;

constexpr uint32_t kUserArea = 1, kNonVolatile = 2; // kinds of vy_Memory
constexpr uint32_t kUserAreaBytes = 64;

// How many images of one trigger the camera counts together.
int32_t ImagesPerTrigger(CDevice& device)
{
    uint32_t canTrigger = 0, count = 1;
    if (device.link.HasTrigger(&canTrigger) == kSuccess && canTrigger)
        device.link.GetImagesPerTrigger(&count);
    return std::max(static_cast<int32_t>(count), 1); // 0 under a trigger that begins free running
}

// The camera numbers the parts of an image as it likes; the application sees them end at the last image of a
// trigger.
void ImageBufferCommand(CDevice& device, uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer parameter{data, size};
    const int32_t depth = ImagesPerTrigger(device);
    auto readParts = [&](VY_IMAGE_PARTS& parts) {
        CameraMemoryCommand(device, VY_IMAGE_BUFFER_PARTS, &parts, sizeof parts);
    };
    switch (command) {
    case VY_IMAGE_BUFFER_IMAGES:
        parameter.Check(sizeof(VY_PAIR));
        break;
    case VY_IMAGE_BUFFER_PARTS: {
        auto parts = parameter.In<VY_IMAGE_PARTS>();
        readParts(parts);
        parts.first = depth - 1 - (parts.last - parts.first);
        parts.last = depth - 1;
        std::memcpy(data, &parts, sizeof parts);
        return;
    }
    case VY_IMAGE_BUFFER_REQUEST: {
        auto part = parameter.In<VY_PAIR>();
        VY_IMAGE_PARTS parts{};
        parts.image = part.x;
        readParts(parts);
        part.y += static_cast<int32_t>(parts.last) - depth + 1;
        CameraMemoryCommand(device, command, &part, sizeof part);
        return;
    }
    case VY_IMAGE_BUFFER_RELEASE:
        parameter.Check(sizeof(uint32_t));
        break;
    }
    CameraMemoryCommand(device, command, data, size);
}

// The driver tells first how long its answer is, then the answer.
uint32_t NonVolatileBytes(CDriver& driver)
{
    struct
    {
        uint32_t reserved0[2];
        uint32_t kind;
        uint32_t reserved12[3];
        uint32_t answerBytes;
        uint32_t reserved28;
    } query{};
    static_assert(sizeof query == 32);
    constexpr size_t sizeOffset = 40, maxAnswer = 1 << 20;
    constexpr uint32_t around =
        sizeof(DeviceMemoryHeader) + DeviceMemoryHeader::kTail; // as all memory requests

    query.kind = PersistentMemory;
    if (driver.DeviceIoRequest(request::MemoryInformation, &query, sizeof query) ||
        query.answerBytes > maxAnswer)
        return 0;
    std::vector<uint8_t> answer(query.answerBytes + around + sizeOffset + sizeof(uint32_t));
    const uint32_t length = query.answerBytes;
    query = {};
    query.kind = PersistentMemory;
    query.answerBytes = length;
    std::memcpy(answer.data(), &query, sizeof query);
    if (driver.DeviceIoRequest(request::MemoryInformation, answer.data(), length + around))
        return 0;
    uint32_t bytes;
    std::memcpy(&bytes, answer.data() + sizeOffset, sizeof bytes);
    return bytes;
}

int32_t MemorySize(CDevice& device, const CommandBuffer& parameter)
{
    auto pair = parameter.In<VY_PAIR>(); // kind, size
    if (pair.x != kUserArea && pair.x != kNonVolatile)
        return kInvalidParameter;
    if (device.link.board.IsZent()) // has one memory
        pair.y =
            pair.x == kUserArea ? 0 : static_cast<int32_t>(GetZentPersistentMemorySize(device.GetDeviceId()));
    else
        pair.y = pair.x == kUserArea ? kUserAreaBytes : static_cast<int32_t>(NonVolatileBytes(device.driver));
    std::memcpy(parameter.data, &pair, sizeof pair);
    return kSuccess;
}

int32_t TransferMemory(CDevice& device, const VY_MEMORY& memory, bool write)
{
    auto* data = static_cast<uint8_t*>(memory.data);
    const auto offset = static_cast<int32_t>(memory.offset), count = static_cast<int32_t>(memory.size);
    if (memory.kind == kUserArea) {
        Require(memory.size <= kUserAreaBytes); // negative counts stand for the board's own records
        if (!write)
            return device.ReadEeprom(offset, data, count);
        Awake(device);
        return device.WriteEeprom(offset, data, count);
    }
    if (memory.kind != kNonVolatile || !data)
        return kInvalidParameter;
    const int code = write ? device.driver.DeviceWrite(PersistentMemory, memory.offset, data, memory.size)
                           : device.driver.DeviceRead(PersistentMemory, memory.offset, data, memory.size);
    return code ? kInvalidParameter : kSuccess;
}

// Device memory of a camera that need not be open.
NtStatus TransferByDeviceId(uint32_t deviceId, uint32_t command, uint32_t kind, uint32_t address, void* data,
                            uint32_t size)
{
    using namespace devicedriver;
    if (deviceId == 0) // no driver's
        return kStatusNoSuchDevice;
    const uint32_t technology = TechnologyOfDeviceId(deviceId);
    SystemDriverMap& drivers = SystemDrivers();
    drivers.OpenDrivers(technology);
    NtStatus status = kStatusNotImplemented;
    try {
        const auto driver = drivers.GetDriver(technology);
        const uint32_t driversNumber = deviceId - FindTechnology(technology)->idOffset;
        auto* bytes = static_cast<uint8_t*>(data);
        if (!driver)
            status = kStatusNoSuchDevice;
        else if (!data)
            status = kStatusInvalidParameter;
        else if (command == VY_MEM_CONTENT_READ)
            status = driver->Read(kind, address, bytes, size, driversNumber, 0);
        else if (command == VY_MEM_CONTENT_WRITE)
            status = driver->Write(kind, address, bytes, size, driversNumber, true);
    } catch (...) {
        status = kStatusNoSuchDevice;
    }
    drivers.CloseDrivers(technology);
    return status;
}

}

int32_t vy_ImageBuffer(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_ImageBuffer", camera, [&](CDevice& device) -> Answer {
        if (!parameter)
            return kInvalidParameter;
        ImageBufferCommand(device, command, parameter, size);
        return kSuccess;
    });
}

int32_t vy_Memory(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Memory", camera, [&](CDevice& device) -> Answer {
        const CommandBuffer buffer{parameter, size};
        switch (command) {
        case VY_MEMORY_SIZE:
            return MemorySize(device, buffer);
        case VY_MEMORY_READ:
        case VY_MEMORY_WRITE:
            return TransferMemory(device, buffer.In<VY_MEMORY>(), command == VY_MEMORY_WRITE);
        }
        return kNotSupported;
    });
}

int32_t vy_MemContent(uint32_t camera, uint32_t command, uint32_t kind, uint32_t address, void* data,
                      uint32_t size)
{
    if (camera & VY_BY_DEVICE) {
        const uint32_t deviceId = camera & ~uint32_t{VY_BY_DEVICE};
        return WithoutFrame([&] {
            return TranslateReturnCode(
                NtStatusToErrorCode(TransferByDeviceId(deviceId, command, kind, address, data, size)));
        });
    }
    return Call("vy_MemContent", camera, [&](CDevice& device) -> Answer {
        if (!data)
            return kInvalidParameter;
        switch (command) {
        case VY_MEM_CONTENT_READ:
            return device.driver.DeviceRead(kind, address, data, size);
        case VY_MEM_CONTENT_WRITE: {
            const int code = device.driver.DeviceWrite(kind, address, data, size);
            if (code == kSuccess)
                std::ignore = MakeSurely([&] { return device.RefreshBoardInfo(); }); // the data is written
            return code;
        }
        case VY_MEM_CONTENT_SIZE:
            return CommandBuffer{data, size}.Out<uint32_t>(
                [&](uint32_t& bytes) { return device.driver.QueryDriverValue(kind, &bytes); });
        }
        return kNotSupported;
    });
}

// ---- the memory board of old cameras, which none has any more

int32_t vy_IsMemoryBoardConnected(uint32_t camera, int32_t* connected)
{
    return Call("vy_IsMemoryBoardConnected", camera, [&](CDevice&) -> Answer {
        Store(connected, 0);
        return kSuccess;
    });
}

#define VYRA_NO_MEMORY_BOARD(name)                                                                           \
    int32_t name(uint32_t camera, ...)                                                                       \
    {                                                                                                        \
        return CallUnsupported(#name, camera, kNoMemoryBoard);                                               \
    }

VYRA_NO_MEMORY_BOARD(vy_GetLastMemorySequence)
VYRA_NO_MEMORY_BOARD(vy_GetMemorySequenceWindow)
VYRA_NO_MEMORY_BOARD(vy_GetMemoryStatus)
VYRA_NO_MEMORY_BOARD(vy_GetNumberOfMemoryImages)
VYRA_NO_MEMORY_BOARD(vy_MemoryFreezeVideo)
VYRA_NO_MEMORY_BOARD(vy_ResetMemory)
VYRA_NO_MEMORY_BOARD(vy_SetMemoryMode)
VYRA_NO_MEMORY_BOARD(vy_TestMemory)
VYRA_NO_MEMORY_BOARD(vy_TransferImage)
VYRA_NO_MEMORY_BOARD(vy_TransferMemorySequence)
