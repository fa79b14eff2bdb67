/*
 * Keeps correction data in the camera's memory as blocks, each with a 16-byte header at a fixed
 * address that tells where the data lies and how long it is. Readers check the header with
 * ReadHeader and follow it to the data; new data goes through WriteBlock. One header place serves
 * the 8192-byte blocks of WriteFpnData, the other the remaining blocks, where the version tells
 * apart what WriteFpnData (0) and WriteFpnDataWithFlags (1) have written.
 */
#include "link/fpn_eeprom.h"

#include "base/errors.h"
#include "link/driver.h"

#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kHeaderAddress = 0x1B10; // of most blocks
constexpr uint32_t kSmallHeaderAddress = 0x1B20;
constexpr uint16_t kSmallBlock = 8192; // four bytes a column

enum Flags : uint8_t
{
    Locked = 1,
    Disabled = 0x80,
};

#pragma pack(push, 1)
// Stored byte for byte, hence the packing: 3 + 1 + 1 + 2 + 2 + 2 + 1 + 4 = 16. A fresh one is
// already valid, as version 1 with data at 0x2000.
struct FpnEepromHeader
{
    char magic[3]{'F', 'P', 'N'};
    uint8_t version = 1;
    uint8_t marker = 0;
    uint16_t dataAddress = 0x2000, dataLength = 0;
    uint16_t layout = 0x0100;
    uint8_t flags = 0;
    uint8_t reserved[4]{};

    bool IsValid() const { return std::memcmp(magic, "FPN", 3) == 0; }
};
#pragma pack(pop)
static_assert(sizeof(FpnEepromHeader) == 16);

int Read(CDriver& driver, uint32_t address, void* data, uint32_t size)
{
    return driver.DeviceRead(MemoryKind::FactoryBlocks, address, data, size);
}

int Write(CDriver& driver, uint32_t address, const void* data, uint32_t size)
{
    return driver.DeviceWrite(MemoryKind::FactoryBlocks, address, data, size);
}

int Erase(CDriver& driver, uint32_t address, uint32_t size)
{
    const std::vector<uint8_t> erased(size, 0xFF);
    return Write(driver, address, erased.data(), size);
}

// 0, the driver's code, or what is wrong with the header.
int ReadHeader(CDriver& driver, uint32_t address, uint8_t lowestVersion, FpnEepromHeader& header)
{
    const int result = Read(driver, address, &header, sizeof header);
    if (result != kSuccess)
        return result;
    if (!header.IsValid())
        return kNotCalibrated;
    // With lowestVersion 1 only version 1 passes; 0 also admits the older kind.
    return header.version >= lowestVersion && header.version <= 1 ? kSuccess : kNotSupportedByCamera;
}

// The old header goes first and the new one comes last, so that half-written data never counts.
int WriteBlock(CDriver& driver, uint32_t address, const FpnEepromHeader& header, const uint8_t* data)
{
    // Erasing the three magic bytes is enough: with 0xFF there, ReadHeader answers kNotCalibrated.
    const auto invalidate = [&] { return Erase(driver, address, sizeof header.magic); };
    int result = invalidate();
    if (result != kSuccess)
        return result;
    result = Write(driver, header.dataAddress, data, header.dataLength);
    if (result == kSuccess)
        result = Write(driver, address, &header, sizeof header);
    // Part of the new header may have arrived, so it is made invalid again. The answer remains the
    // code of the write that failed.
    if (result != kSuccess)
        invalidate();
    return result;
}

// Leaves a missing block or one of another version alone and calls that success. The header goes
// before the data, and its copy here still tells where the data lies.
int EraseBlock(CDriver& driver, uint32_t address, uint8_t version)
{
    FpnEepromHeader header;
    int result = Read(driver, address, &header, sizeof header);
    if (result != kSuccess || !header.IsValid() || header.version != version)
        return result;
    result = Erase(driver, address, sizeof header);
    return result == kSuccess ? Erase(driver, header.dataAddress, header.dataLength) : result;
}

}

// Also false when the memory can't be read or the block has version 0.
bool EepromFpnCorrectionAccess::HasFpnBlock()
{
    FpnEepromHeader header;
    return ReadHeader(m_driver, kHeaderAddress, 1, header) == kSuccess;
}

int EepromFpnCorrectionAccess::GetFpnDisabled(bool* disabled)
{
    *disabled = false;
    FpnEepromHeader header;
    const int result = ReadHeader(m_driver, kHeaderAddress, 1, header);
    if (result == kSuccess)
        *disabled = header.flags & Disabled;
    return result;
}

int EepromFpnCorrectionAccess::SetFpnDisabled(bool disable)
{
    FpnEepromHeader header;
    const int result = ReadHeader(m_driver, kHeaderAddress, 1, header);
    if (result != kSuccess)
        return result;
    // The other flags are kept: 0x01 becomes 0x81 and, when enabled again, 0x01.
    header.flags = static_cast<uint8_t>(disable ? header.flags | Disabled : header.flags & ~Disabled);
    return Write(m_driver, kHeaderAddress, &header, sizeof header);
}

// The capacity also selects the block: exactly 8192 means the header at 0x1B20, any other value
// the one at 0x1B10.
int EepromFpnCorrectionAccess::ReadFpnData(uint8_t* buffer, uint32_t capacity, uint16_t* length)
{
    if (!buffer)
        return kInvalidParameter;
    *length = 0;
    FpnEepromHeader header;
    int result =
        ReadHeader(m_driver, capacity == kSmallBlock ? kSmallHeaderAddress : kHeaderAddress, 0, header);
    if (result != kSuccess)
        return result;
    if (header.dataLength > capacity)
        return kWrongRecordSize;
    result = Read(m_driver, header.dataAddress, buffer, header.dataLength);
    if (result == kSuccess)
        *length = header.dataLength;
    return result;
}

int EepromFpnCorrectionAccess::ReadFpnDataChecked(uint8_t* buffer, uint16_t expectedLength, uint16_t* length,
                                                  bool* locked, bool* disabled)
{
    FpnEepromHeader header;
    int result = ReadHeader(m_driver, kHeaderAddress, 1, header);
    if (result != kSuccess)
        return result;
    *locked = header.flags & Locked;
    *disabled = header.flags & Disabled;
    // Success without data: buffer and *length are untouched, so the caller must look at *disabled
    // first.
    if (*disabled)
        return kSuccess;
    if (header.dataLength != expectedLength)
        return kWrongRecordSize;
    result = Read(m_driver, header.dataAddress, buffer, header.dataLength);
    if (result == kSuccess)
        *length = header.dataLength;
    return result;
}

// Blocks of 8192 bytes get version 1 and the small header place. Other lengths become version 0,
// which ReadFpnData accepts but HasFpnBlock, SetFpnDisabled and ReadFpnDataChecked don't.
int EepromFpnCorrectionAccess::WriteFpnData(const uint8_t* data, uint16_t length)
{
    if (!data)
        return kInvalidParameter;
    FpnEepromHeader header;
    header.marker = 0x52;
    header.dataLength = length;
    if (length == kSmallBlock) {
        header.dataAddress = 0x4800;
        return WriteBlock(m_driver, kSmallHeaderAddress, header, data);
    }
    header.version = 0;
    header.layout = 0x0004;
    return WriteBlock(m_driver, kHeaderAddress, header, data);
}

// Uses kHeaderAddress for every length. Even 8192 bytes must therefore be read back with
// ReadFpnDataChecked, as ReadFpnData would look at the small header place for them.
int EepromFpnCorrectionAccess::WriteFpnDataWithFlags(const uint8_t* data, uint16_t length, uint8_t flags)
{
    if (!data)
        return kInvalidParameter;
    FpnEepromHeader header;
    header.dataLength = length;
    header.flags = flags;
    return WriteBlock(m_driver, kHeaderAddress, header, data);
}

int EepromFpnCorrectionAccess::EraseFpnBlock()
{
    return EraseBlock(m_driver, kHeaderAddress, 1);
}

// Covers the two kinds that WriteFpnData makes; a version 1 block at kHeaderAddress is left to
// EraseFpnBlock. Only the second code is answered.
int EepromFpnCorrectionAccess::EraseAllFpnBlocks()
{
    EraseBlock(m_driver, kHeaderAddress, 0); // cameras have one or the other
    return EraseBlock(m_driver, kSmallHeaderAddress, 1);
}
