// The memories, registers and buses of a camera, as they are.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/functions/eeprom.h"
#include "device/functions/functions.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "virtual_device/open_camera_info.h"

#include <vyra/vyra.h>

#include <cstring>
#include <tuple>

namespace {

// ---- persistent memory

constexpr uint32_t kPersistentBytes = 65535, kUserBytes = 64, kEepromBytes = 512;
constexpr int32_t kWholeEeprom = 2; // of vy_ReadEEPROMEx

// Three board types always have this memory, kUsb3KG tells by a flag of its board record, and
// among the rest only Zent cameras have it. Reading, writing and asking for the size all depend on
// this answer.
bool HasPersistentMemory(CDevice& device)
{
    switch (device.link.board.type) {
    case board::kUsb3KA:
    case board::kUsb3KB:
    case board::kUsb3KE:
        return true;
    case board::kUsb3KG:
        return device.link.board.hasPersistentMemory;
    default:
        return device.link.board.IsZent();
    }
}

uint32_t PersistentMemorySize(CDevice& device)
{
    if (!device.link.board.IsZent())
        return kPersistentBytes;
    return static_cast<uint32_t>(virtual_device::zent::GetZentPersistentMemorySize(device.GetDeviceId()));
}

// Takes the caller's record and refuses one that leaves the memory. The room is compared as size -
// offset, since offset + record.size could wrap around in 32 bits. Of 64 bytes, offset 60 with
// size 4 passes and with size 5 throws; offset 64 passes only with size 0. A null data pointer is
// refused even then.
VY_PERSISTENT_MEMORY RecordWithin(const CommandBuffer& parameter, uint32_t size)
{
    const auto record = parameter.In<VY_PERSISTENT_MEMORY>();
    if (record.offset > size || record.size > size - record.offset || !record.data)
        throw VYIErrorException(kInvalidParameter);
    return record;
}

// The record must have passed RecordWithin, since nothing is checked here. A write returns its own
// result; that of the refresh after it is dropped.
int TransferPersistentMemory(CDevice& device, const VY_PERSISTENT_MEMORY& record, bool write)
{
    if (!write)
        return device.driver.DeviceRead(MemoryKind::PersistentMemory, record.offset, record.data,
                                        record.size);
    const int result =
        device.driver.DeviceWrite(MemoryKind::PersistentMemory, record.offset, record.data, record.size);
    // The board's record may lie in there. The data is written, whether it can be read again or not.
    std::ignore = MakeSurely([&] { return device.RefreshEepromImage(); });
    return result;
}

int TransferUserArea(CDevice& device, const VY_PERSISTENT_MEMORY& record, bool write)
{
    auto* data = static_cast<uint8_t*>(record.data);
    const auto offset = static_cast<int32_t>(record.offset), count = static_cast<int32_t>(record.size);
    return write ? device.WriteEeprom(offset, data, count) : device.ReadEeprom(offset, data, count);
}

int TransferWholeEeprom(CDevice& device, const VY_PERSISTENT_MEMORY& record, bool write)
{
    const auto offset = static_cast<int32_t>(record.offset), count = static_cast<int32_t>(record.size);
    return write ? WriteCameraMemoryEx(device, kWholeEeprom, offset, record.data, count, record.key)
                 : ReadCameraMemoryEx(device, kWholeEeprom, offset, record.data, count, record.key);
}

int32_t PersistentMemoryCommand(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    const bool sdkCamera = device.link.board.IsZent(); // has the first memory only
    // Zero makes the size queries answer 0 for these cameras and lets RecordWithin refuse every
    // record that isn't empty, so the user and EEPROM commands need no further test of the camera.
    const uint32_t userBytes = sdkCamera ? 0 : kUserBytes, eepromBytes = sdkCamera ? 0 : kEepromBytes;
    switch (command) {
    case VY_PERSISTENT_MEMORY_READ:
    case VY_PERSISTENT_MEMORY_WRITE:
        parameter.Check(sizeof(VY_PERSISTENT_MEMORY));
        Require(HasPersistentMemory(device), kNotSupported);
        return TransferPersistentMemory(device, RecordWithin(parameter, PersistentMemorySize(device)),
                                        command == VY_PERSISTENT_MEMORY_WRITE);
    case VY_PERSISTENT_MEMORY_SIZE:
        parameter.Check(sizeof(uint32_t));
        Require(HasPersistentMemory(device), kNotSupported);
        return parameter.Out<uint32_t>([&] { return PersistentMemorySize(device); });

    case VY_PERSISTENT_MEMORY_READ_USER:
        return TransferUserArea(device, RecordWithin(parameter, userBytes), false);
    case VY_PERSISTENT_MEMORY_WRITE_USER: {
        // The record is checked before Awake, so a bad one is refused without disturbing the
        // camera. Only the two writes of this kind call Awake here.
        const auto record = RecordWithin(parameter, userBytes);
        Awake(device);
        return TransferUserArea(device, record, true);
    }
    case VY_PERSISTENT_MEMORY_USER_SIZE:
        return parameter.Out<uint32_t>([&] { return userBytes; });

    case VY_PERSISTENT_MEMORY_READ_EEPROM:
        return TransferWholeEeprom(device, RecordWithin(parameter, eepromBytes), false);
    case VY_PERSISTENT_MEMORY_WRITE_EEPROM: {
        const auto record = RecordWithin(parameter, eepromBytes);
        Awake(device);
        return TransferWholeEeprom(device, record, true);
    }
    case VY_PERSISTENT_MEMORY_EEPROM_SIZE:
        return parameter.Out<uint32_t>([&] { return eepromBytes; });
    default:
        return kNotSupported;
    }
}

// ---- registers of the camera's logic

enum RegisterKind : uint32_t
{
    LastBlockKind = 7, // 0 to 7: blocks of registers
    Tb3Logic = 8,
    Logic = 9,
    SensorsLogic = 10,
};

constexpr uint32_t kLastLogicRegister = 0x7FF;

// Refuses a null pointer, an empty buffer and one above maximum. The limits that callers pass keep
// the later narrowing to uint16_t exact and WordFrom within its four bytes.
void CheckBuffer(const void* data, uint32_t size, uint32_t maximum = UINT32_MAX)
{
    Require(data && size >= 1 && size <= maximum);
}

// Needs 1 to 4 bytes, which CheckBuffer ensures; more would overrun value. Bytes the caller
// doesn't give stay zero: on a little-endian machine the bytes 34 12 with size 2 become 0x1234.
uint32_t WordFrom(const void* data, uint32_t size)
{
    uint32_t value = 0;
    std::memcpy(&value, data, size);
    return value;
}

// Sends the request down one of four ways by kind: register blocks through the driver, Tb3Logic
// and SensorsLogic through the sensor, Logic through the messages. Kinds above SensorsLogic are
// refused before the buffer is looked at. Blocks and Tb3Logic get the caller's buffer itself,
// while the other two go through a local word.
int ReadRegisterOf(CDevice& device, uint32_t kind, uint32_t address, void* data, uint32_t size)
{
    if (kind <= LastBlockKind) {
        CheckBuffer(data, size, UINT16_MAX);
        return device.driver.ReadRegisterBlock(static_cast<uint16_t>(device.GetDeviceId()), kind, address,
                                               static_cast<uint32_t*>(data), static_cast<uint16_t>(size));
    }
    if (kind > SensorsLogic)
        return kNotSupportedByCamera;

    CheckBuffer(data, size, kind == Tb3Logic ? UINT32_MAX : sizeof(uint32_t));
    if (kind == Tb3Logic)
        return device.sensor.ReadFpgaRegister(address, static_cast<uint32_t*>(data), size);
    uint32_t value = WordFrom(data, size);
    int result;
    if (kind == SensorsLogic)
        result = device.sensor.ReadFpgaRegisterCamera(address, &value);
    else if (address <= kLastLogicRegister)
        result = device.messages.ReadFpgaRegister(static_cast<uint16_t>(address), &value);
    else
        result = kInvalidParameter;
    // The caller's buffer changes only on success, and by no more than size bytes: on a
    // little-endian machine 0x11223344 with size 2 gives the bytes 44 33.
    if (result == kSuccess)
        std::memcpy(data, &value, size);
    return result;
}

// Mirrors ReadRegisterOf in its kinds and buffer limits. The mask counts only for register blocks;
// the other kinds ignore it. For Logic and SensorsLogic a value shorter than four bytes is filled
// up with zeros, so the rest of the word is sent as zero and not left as it was.
int WriteRegisterOf(CDevice& device, uint32_t kind, uint32_t address, void* data, const void* mask,
                    uint32_t size)
{
    if (kind <= LastBlockKind) {
        CheckBuffer(data, size, UINT16_MAX);
        return device.driver.WriteRegisterBlock(
            static_cast<uint16_t>(device.GetDeviceId()), kind, address, static_cast<uint32_t*>(data),
            static_cast<const uint8_t*>(mask), static_cast<uint16_t>(size));
    }
    if (kind > SensorsLogic)
        return kNotSupportedByCamera;

    CheckBuffer(data, size, kind == Tb3Logic ? UINT32_MAX : sizeof(uint32_t));
    if (kind == Tb3Logic)
        return device.sensor.WriteFpgaRegister(address, static_cast<const uint32_t*>(data), size);
    const uint32_t value = WordFrom(data, size);
    if (kind == SensorsLogic)
        return device.sensor.WriteFpgaRegisterCamera(address, value);
    // The address is tested before the cast, which would turn 0x10000 into register 0.
    return address <= UINT16_MAX ? WriteFpgaRegisterChecked(device, static_cast<uint16_t>(address), value)
                                 : int{kInvalidParameter};
}

// ---- the camera's bus

// Device words: bits 1 to 7 the address on the bus, above them flags of the request.
constexpr uint32_t kWithoutWriteFlag = 1 << 23;

// These belong to the board; the sensor has no say in them.
bool IsInsideBoard(uint32_t word, bool write)
{
    // A write needs exactly 0xA6 in the top byte, a read only the four bits of 0xA6 set, whatever
    // the others are: 0xA7000000 counts as inside for a read but not for a write.
    return write ? word >> 24 == 0xA6 : (word & 0xA6000000) == 0xA6000000;
}

// Carries both bus calls. A write of no bytes is let through, a read of none isn't. Addresses
// outside the board are put to the sensor before anything is transferred.
int TransferOnBus(CDevice& device, uint32_t word, int32_t address, uint8_t* data, int32_t count, bool write)
{
    Require(data && count >= (write ? 0 : 1));
    // The shift drops bit 0 and the cast leaves the flags behind: the word 0x6C means bus address
    // 0x36.
    const auto busAddress = static_cast<uint8_t>(word >> 1);
    if (!IsInsideBoard(word, write))
        Check(device.sensor.CheckI2cAddress(busAddress & 0x7F));
    const auto length = static_cast<uint32_t>(count);
    if (!write)
        return device.eeprom.ReadI2C(busAddress, address, data, length);
    return device.eeprom.WriteI2C(busAddress, address, data, length, (word & kWithoutWriteFlag) == 0);
}

// A setting takes the lock away from these calls, for programs that talk to their own chips meanwhile.
int32_t CallOnBus(const char* name, uint32_t camera, auto work,
                  std::source_location where = std::source_location::current())
{
    const platform::Uncancelled thisCall;
    CLibrary& library = GetLibrary();
    if (!library.IsI2CLockDisabled())
        return Call(name, camera, work, where);
    // The shared pointer keeps the device alive during the work, even if the library lets go of it
    // meanwhile.
    const std::shared_ptr<CDevice> device = library.GetDevice(camera);
    if (!device)
        return RefuseHandle(name);
    // Work outside Call needs its own catch, as no exception may leave a C function. It becomes an
    // error code, reported under the same name as a normal result.
    try {
        return ReportResult(name, work(*device));
    } catch (...) {
        return ReportResult(name, ErrorCodeFromCurrentException(where));
    }
}

}

int32_t vy_ReadEEPROM(uint32_t camera, int32_t address, void* data, int32_t count)
{
    return Call("vy_ReadEEPROM", camera, [&](CDevice& device) -> Answer {
        LogAddress(static_cast<uint32_t>(address));
        return device.ReadEeprom(address, static_cast<uint8_t*>(data), count);
    });
}

int32_t vy_WriteEEPROM(uint32_t camera, int32_t address, void* data, int32_t count)
{
    return Call("vy_WriteEEPROM", camera, [&](CDevice& device) -> Answer {
        LogAddress(static_cast<uint32_t>(address));
        Awake(device);
        return device.WriteEeprom(address, static_cast<const uint8_t*>(data), count);
    });
}

int32_t vy_ReadEEPROMEx(uint32_t camera, int32_t kind, int32_t address, void* data, int32_t count,
                        uint32_t key)
{
    return Call("vy_ReadEEPROMEx", camera, [&](CDevice& device) -> Answer {
        LogAddress(static_cast<uint32_t>(address));
        return ReadCameraMemoryEx(device, kind, address, data, count, key);
    });
}

int32_t vy_WriteEEPROMEx(uint32_t camera, int32_t kind, int32_t address, void* data, int32_t count,
                         uint32_t key)
{
    return Call("vy_WriteEEPROMEx", camera, [&](CDevice& device) -> Answer {
        LogAddress(static_cast<uint32_t>(address));
        Awake(device);
        return WriteCameraMemoryEx(device, kind, address, data, count, key);
    });
}

int32_t vy_PersistentMemory(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_PersistentMemory", camera, [&](CDevice& device) -> Answer {
        return PersistentMemoryCommand(device, command, {parameter, size});
    });
}

int32_t vy_ReadFPGARegister(uint32_t camera, uint32_t kind, uint32_t address, void* data, uint32_t size)
{
    return Call("vy_ReadFPGARegister", camera,
                [&](CDevice& device) -> Answer { return ReadRegisterOf(device, kind, address, data, size); });
}

int32_t vy_WriteFPGARegister(uint32_t camera, uint32_t kind, uint32_t address, void* data, const void* mask,
                             uint32_t size)
{
    return Call("vy_WriteFPGARegister", camera, [&](CDevice& device) -> Answer {
        // The permission is asked before kind, address or buffer is looked at. Reading has no such
        // gate.
        if (!device.link.IsWriteFpgaRegisterAllowed())
            return kNotSupportedByCamera;
        return WriteRegisterOf(device, kind, address, data, mask, size);
    });
}

// The signed device turns into the unsigned word bit by bit, so a value with 0xA6 in its top byte,
// negative as int32_t, keeps its flags.
int32_t vy_ReadI2C(uint32_t camera, int32_t device, int32_t address, uint8_t* data, int32_t count)
{
    return CallOnBus("vy_ReadI2C", camera, [&](CDevice& opened) -> Answer {
        return TransferOnBus(opened, device, address, data, count, false);
    });
}

int32_t vy_WriteI2C(uint32_t camera, int32_t device, int32_t address, uint8_t* data, int32_t count)
{
    return CallOnBus("vy_WriteI2C", camera, [&](CDevice& opened) -> Answer {
        return TransferOnBus(opened, device, address, data, count, true);
    });
}

int32_t vy_SPIExchangeByte(uint32_t camera, uint8_t send, uint8_t* received)
{
    return Call("vy_SPIExchangeByte", camera, [&](CDevice& device) -> Answer {
        // The answer goes into a local byte first, so received may be null when only sending
        // matters, and the caller's byte stays as it was on failure.
        uint8_t answer = 0;
        const int result = device.messages.ExchangeSpiByte(send, &answer);
        if (result == kSuccess && received)
            *received = answer;
        return result;
    });
}

int32_t vy_GetExtendedRegister(uint32_t camera, uint32_t address, uint16_t* value)
{
    return Call("vy_GetExtendedRegister", camera, [&](CDevice& device) -> Answer {
        // A null value gives kFailure, not the kInvalidParameter that vy_WriteRevisionInfo gives
        // for a null info, so callers can see different codes.
        return value ? device.sensor.GetExtendedRegister(address, value) : int{kFailure};
    });
}

int32_t vy_SetExtendedRegister(uint32_t camera, uint32_t address, uint16_t value)
{
    return Call("vy_SetExtendedRegister", camera, [&](CDevice& device) -> Answer {
        return device.sensor->SetExtendedRegister(address, value);
    });
}

// The value comes before the address, the reverse of vy_SetExtendedRegister. Swapped arguments
// would still compile, as the integers convert silently.
int32_t vy_WriteTimingRegister(uint32_t camera, int32_t value, uint32_t address, int32_t extra)
{
    return Call("vy_WriteTimingRegister", camera, [&](CDevice& device) -> Answer {
        return device.sensor.WriteTimingRegister(value, address, extra);
    });
}

int32_t vy_WriteRevisionInfo(uint32_t camera, const VY_REVISION_INFO* info)
{
    return Call("vy_WriteRevisionInfo", camera, [&](CDevice& device) -> Answer {
        return info ? device.functions.WriteRevisionInfo(info, device.GetDeviceId()) : int{kInvalidParameter};
    });
}
