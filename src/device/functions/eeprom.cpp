/*
 * Reads and writes a camera's small memories, with the count choosing what a call is about. In
 * ReadEeprom and WriteEeprom a count of zero or more is a range within the 64 user bytes, while
 * certain negative counts name whole records, for which the offset is ignored. Serial text and
 * calibration go through CFunctions, the other kinds straight to the driver. The device memory
 * calls check a range of 512 bytes first, and the I2C calls pass their arguments on with the
 * board's sensor id.
 */
#include "device/functions/eeprom.h"

#include "base/errors.h"
#include "device/functions/functions.h"

#include <cstring>

namespace {

enum Record : int32_t
{
    kBoardRecord = -2,
    kCcdRecord = -3,
    kCameraId = -4,
    kSerialText = -5,
    kSerialTextWithoutTag = -6,
};

constexpr int32_t kUserBytes = 64;
constexpr uint32_t kMemoryBytes = 512;

// Comparing count with the space left avoids the overflow that offset + count could have. Offset
// 60 takes up to 4 bytes; offset 64 is refused even for a count of 0.
bool IsInUserArea(int32_t offset, int32_t count)
{
    return offset >= 0 && offset < kUserBytes && count >= 0 && count <= kUserBytes - offset;
}

bool IsInDeviceMemory(uint32_t offset, const uint8_t* buffer, int32_t count)
{
    return offset < kMemoryBytes && count >= 0 && static_cast<uint32_t>(count) <= kMemoryBytes - offset &&
           buffer;
}

// The bytes are copied because the caller's buffer need not be aligned for a 16-bit word.
uint16_t FirstWord(const uint8_t* buffer)
{
    uint16_t word;
    std::memcpy(&word, buffer, sizeof word);
    return word;
}

}

// Older sensors have no calibration record.
bool CEEProm::HasCcdRecord()
{
    SensorInfoRecord sensor{};
    return m_base.host.GetSensorInfo(sensor) == kSuccess && sensor.sensorId >= 128;
}

int CEEProm::ReadEeprom(int32_t offset, uint8_t* buffer, int32_t count)
{
    if (!buffer)
        return count == kCcdRecord ? kFailure : kInvalidParameter;
    CDriver& driver = m_base.driver;
    switch (count) {
    case kCcdRecord: {
        if (!HasCcdRecord())
            return kFailure;
        CcdRecord record{};
        // The buffer is input as well: its first two bytes must hold the record size before the
        // call.
        const uint16_t size = FirstWord(buffer);
        const int result = m_functions.ReadCcdRecord(&record, size);
        if (result == kSuccess)
            std::memcpy(buffer, &record, record.size);
        return result;
    }
    case kSerialText:
        return m_functions.ReadSerialNumber(reinterpret_cast<char*>(buffer));
    case kBoardRecord: {
        const int result = driver.DeviceRead(BoardMemory, kEepromAddress, buffer, sizeof(BoardEepromRecord));
        if (result != kSuccess)
            return result;
        // The byte from CameraIdByte replaces the one that came with the board record.
        return driver.DeviceRead(CameraIdByte, 0, buffer + offsetof(BoardEepromRecord, cameraId), 1);
    }
    case kCameraId:
        return driver.DeviceRead(CameraIdByte, 0, buffer, 1);
    default:
        if (!IsInUserArea(offset, count))
            return kInvalidParameter;
        return count == 0 ? kSuccess : driver.DeviceRead(UserEeprom, offset, buffer, count);
    }
}

int CEEProm::WriteEeprom(int32_t offset, const uint8_t* buffer, int32_t count)
{
    if (!buffer)
        return count == kCcdRecord ? kFailure : kInvalidParameter;
    CDriver& driver = m_base.driver;
    switch (count) {
    case kCcdRecord: {
        if (!HasCcdRecord())
            return kFailure;
        const uint16_t size = FirstWord(buffer);
        if (size != sizeof(CcdRecord))
            return kInvalidParameter;
        // WriteCcdRecord puts a new checksum into the record, so it gets a copy and the caller's
        // const buffer stays unchanged.
        CcdRecord record;
        std::memcpy(&record, buffer, sizeof record);
        return m_functions.WriteCcdRecord(&record, size);
    }
    case kSerialText:
    case kSerialTextWithoutTag:
        return m_functions.WriteSerialNumber(reinterpret_cast<const char*>(buffer),
                                             count == kSerialTextWithoutTag);
    case kBoardRecord: {
        const int result = driver.DeviceWrite(BoardMemory, kEepromAddress, buffer, sizeof(BoardEepromRecord));
        if (result != kSuccess)
            return result;
        // The id also goes to its own place, but only after the record has been written.
        return driver.DeviceWrite(CameraIdByte, 0, buffer + offsetof(BoardEepromRecord, cameraId), 1);
    }
    // kCameraId has no case here; as a negative count it fails the range check.
    default:
        if (!IsInUserArea(offset, count))
            return kInvalidParameter;
        return count == 0 ? kSuccess : driver.DeviceWrite(UserEeprom, offset, buffer, count);
    }
}

int CEEProm::ReadDeviceMemory(uint32_t offset, uint8_t* buffer, int32_t count)
{
    // Comes before the range check, so a network camera gives kNotSupported for bad arguments too.
    if (m_base.driver.IsNetworkCamera())
        return kNotSupported;
    if (!IsInDeviceMemory(offset, buffer, count))
        return kInvalidParameter;
    return count == 0 ? kSuccess : m_base.driver.DeviceRead(UserMemory, offset, buffer, count);
}

int CEEProm::WriteDeviceMemory(uint32_t offset, const uint8_t* buffer, int32_t count)
{
    if (m_base.driver.IsNetworkCamera())
        return kNotSupported;
    if (!IsInDeviceMemory(offset, buffer, count))
        return kInvalidParameter;
    return count == 0 ? kSuccess : m_base.driver.DeviceWrite(UserMemory, offset, buffer, count);
}

int CEEProm::ReadI2C(uint8_t device, uint32_t address, uint8_t* data, uint32_t length)
{
    return m_base.driver.ReadI2C(device, address, length, data, m_base.link.board.sensorId);
}

int CEEProm::WriteI2C(uint8_t device, uint32_t address, const uint8_t* data, uint32_t length, uint32_t flag)
{
    return m_base.driver.WriteI2C(device, address, length, data, flag, m_base.link.board.sensorId);
}
