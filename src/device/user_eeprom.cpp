// The camera's number, its board record and the 64 bytes for applications. USB cameras keep them in their
// EEPROM, network cameras in configuration blocks.
#include "base/board_types.h"
#include "base/errors.h"
#include "device/device.h"
#include "device/functions/eeprom.h"
#include "link/device_configuration.h"

#include <cstring>

namespace {

// They stand in for a byte count: the first asks for the whole board record, the second for the
// camera id alone. Being negative, they can't be mistaken for a real length.
constexpr int32_t kStructured = -2, kNumber = -4;
constexpr int32_t kUserBytes = sizeof(EepromConfigurationBlock::user);

// Expects a block that was just read from the device. Only the tag, the length and one reserved
// field are set here, so a block built from nothing would wipe the user bytes and the camera id.
int WriteEepromBlock(uint32_t deviceId, EepromConfigurationBlock& block)
{
    block.tag = EepromBlock;
    block.length = 140;
    block.reserved12 = 0;
    return WriteDeviceConfiguration(deviceId, block) == kSuccess ? kSuccess : kFailure;
}

// The text fields stand in the same order in both.
constexpr size_t kTextBytes = offsetof(BoardEepromRecord, cameraId);

// The camera id comes from the first block, the rest from the second. The record is touched only
// after both reads, so a failure leaves it as it was.
int ReadStructured(uint32_t deviceId, BoardEepromRecord& record)
{
    EepromConfigurationBlock first{};
    RevisionConfigurationBlock second{};
    if (ReadDeviceConfiguration(deviceId, first) != kSuccess ||
        ReadDeviceConfiguration(deviceId, second) != kSuccess)
        return kFailure;
    // One copy runs from serial over the text fields behind it. Moving a field in either type
    // breaks this and the way back in WriteStructured.
    std::memcpy(&record, second.serial, kTextBytes);
    record.cameraId = static_cast<uint8_t>(first.cameraId);
    record.boardType = second.boardType;
    std::memcpy(record.reserved, second.reserved89, sizeof record.reserved);
    return kSuccess;
}

int WriteNumber(uint32_t deviceId, uint8_t cameraId)
{
    EepromConfigurationBlock block{};
    if (ReadDeviceConfiguration(deviceId, block) != kSuccess)
        return kFailure;
    // An unchanged number costs no write, so storing a record with new texts alone writes one
    // block instead of two.
    if (block.cameraId == cameraId)
        return kSuccess;
    block.cameraId = cameraId;
    return WriteEepromBlock(deviceId, block);
}

// Both blocks are read before anything is written, so a failed read leaves the camera unchanged.
// Reading first also keeps those fields of the blocks that the record doesn't have.
int WriteStructured(uint32_t deviceId, const BoardEepromRecord& record)
{
    RevisionConfigurationBlock block{};
    if (ReadDeviceConfiguration(deviceId, block) != kSuccess ||
        WriteNumber(deviceId, record.cameraId) != kSuccess)
        return kFailure;
    block.tag = RevisionBlock;
    std::memcpy(block.serial, &record, kTextBytes);
    block.boardType = record.boardType;
    std::memcpy(block.reserved89, record.reserved, sizeof record.reserved);
    return WriteDeviceConfiguration(deviceId, block) == kSuccess ? kSuccess : kFailure;
}

int AccessUserBytes(uint32_t deviceId, int32_t offset, int32_t count, auto access)
{
    // The subtraction avoids an overflow of offset + count. Of 64 bytes, offset 60 with count 4
    // passes, as 60 isn't above 60; with count 5 the limit is 59 and the call is refused.
    if (offset < 0 || count > kUserBytes || offset > kUserBytes - count)
        return kInvalidParameter;
    EepromConfigurationBlock block{};
    if (ReadDeviceConfiguration(deviceId, block) != kSuccess)
        return kFailure;
    return access(block);
}

}

int CDevice::ReadEeprom(int32_t offset, uint8_t* buffer, int32_t count)
{
    if (!buffer || !link.board.IsGigE())
        return eeprom.ReadEeprom(offset, buffer, count);
    if (count == kStructured)
        return ReadStructured(m_deviceId, *reinterpret_cast<BoardEepromRecord*>(buffer));
    if (count == kNumber) {
        BoardEepromRecord record{};
        const int result = ReadStructured(m_deviceId, record);
        if (result == kSuccess)
            *buffer = record.cameraId;
        return result;
    }
    if (count < 1)
        return eeprom.ReadEeprom(offset, buffer, count);
    return AccessUserBytes(m_deviceId, offset, count, [&](EepromConfigurationBlock& block) {
        std::memcpy(buffer, block.user + offset, count);
        return kSuccess;
    });
}

int CDevice::WriteEeprom(int32_t offset, const uint8_t* data, int32_t count)
{
    // Only whole records and positive counts go on to the blocks. Null data, a count of 0 and
    // kNumber are left to the EEPROM object, even for a network camera.
    if (!data || !link.board.IsGigE() || (count < 1 && count != kStructured)) {
        const int result = eeprom.WriteEeprom(offset, data, count);
        if (result == kSuccess && count == kStructured)
            std::memcpy(&m_eeprom, data, sizeof m_eeprom);
        return result;
    }
    if (count == kStructured) {
        BoardEepromRecord record;
        std::memcpy(&record, data, sizeof record);
        const int result = WriteStructured(m_deviceId, record);
        // The copy follows only when the camera has taken the record, so a failed write doesn't
        // make the two differ.
        if (result == kSuccess)
            m_eeprom = record;
        return result;
    }
    return AccessUserBytes(m_deviceId, offset, count, [&](EepromConfigurationBlock& block) {
        std::memcpy(block.user + offset, data, count);
        return WriteEepromBlock(m_deviceId, block);
    });
}

int CDevice::SetCameraId(uint32_t deviceId, uint8_t cameraId)
{
    const int result = link.board.IsGigE() ? WriteNumber(deviceId, cameraId)
                                           : driver.DeviceWrite(CameraIdByte, 0, &cameraId, 1);
    if (result == kSuccess)
        m_eeprom.cameraId = cameraId;
    return result;
}

int CDevice::ReadNetworkEepromImage(uint32_t deviceId)
{
    return ReadStructured(deviceId, m_eeprom);
}

int CDevice::RefreshEepromImage()
{
    BoardEepromRecord record{};
    const int result = ReadEeprom(0, reinterpret_cast<uint8_t*>(&record), kStructured);
    if (result != kSuccess)
        return result;
    // For these two boards the type found on the link wins over the one in the record. Only the
    // copy in memory is changed; nothing is written back.
    if (link.board.Is(board::kUsb2Type42) && record.boardType == board::kUsb2KA)
        record.boardType = board::kUsb2Type42;
    if (link.board.Is(board::kGigEKD) && record.boardType == 0)
        record.boardType = board::kGigEKD;
    // A serial number that fills its field has no end mark, so the last byte is given up for one.
    std::end(record.serial)[-1] = 0;
    m_eeprom = record;
    return kSuccess;
}
