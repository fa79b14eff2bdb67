/*
 * Keeps the data stored in a camera: hot pixel lists, serial number, calibration record, parameter
 * sets and revisions, and also reads load and event counters. Lists, serial number and parameter
 * sets start with a three-letter tag by which they are recognised. The methods of CFunctions reach
 * the memories through m_base.driver with a memory kind and an address, while the helpers above
 * them add tags, counts and checksums. The second hot pixel list has no fixed address, so
 * FindSecondList locates it anew for each call. Parameter set 2 and the extension of set 1 share
 * one place, so writing either destroys the other.
 */
#include "device/functions/functions.h"

#include "base/errors.h"
#include "camera/parameter_record.h"
#include "img/pixel_types.h"
#include "link/device_configuration.h"
#include "oslib/crc32.h"
#include "platform/system.h"
#include "virtual_device/open_camera_info.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace {

// Where the blocks of memory kind 2 begin: a tag of three letters, then the data.
constexpr uint32_t kRevisionValid = 6, kRevisionValue = 8;
// The serial block takes 3 bytes of tag and 12 of text, so it covers 12 to 26 and ends before the
// bad pixel block at 32.
constexpr uint32_t kSerialBlock = 12, kBadBlock = 32;
// Of memory kind 1
constexpr uint32_t kRevisionBlock = 32, kRevisionWords = 8069;

constexpr uint32_t kHotPixelBytes = 2298; // of memory kind 5

// Written over a tag to make its block count as absent; the data behind it can stay.
constexpr std::array<uint8_t, 3> kNoTag{};

using Tag = std::array<uint8_t, 3>;

// The parameter type admits only arrays of four characters, so a literal that isn't three letters
// long does not compile. The terminating zero is not stored.
constexpr Tag MakeTag(const char (&text)[4])
{
    return {static_cast<uint8_t>(text[0]), static_cast<uint8_t>(text[1]), static_cast<uint8_t>(text[2])};
}

// A failed read gives false as well, so callers cannot tell a missing block from a memory that did
// not answer.
bool HasTag(CDriver& driver, uint32_t kind, uint32_t address, const char (&text)[4])
{
    Tag tag{};
    return driver.DeviceRead(kind, address, tag.data(), tag.size()) == kSuccess && tag == MakeTag(text);
}

// Moves the bytes of the value as they lie in memory, without any conversion. Value must therefore
// be a plain type whose layout is exactly that of the camera's memory.
template <class Value>
int ReadValue(CDriver& driver, uint32_t kind, uint32_t address, Value& value)
{
    return driver.DeviceRead(kind, address, &value, sizeof value);
}

template <class Value>
int WriteValue(CDriver& driver, uint32_t kind, uint32_t address, const Value& value)
{
    return driver.DeviceWrite(kind, address, &value, sizeof value);
}

// A tag, a count and the pixels; columns are stored without the sensor's offset.
int WriteList(CDriver& driver, uint32_t kind, uint32_t address, const char (&tag)[4], HotpixelList list,
              uint32_t xOffset)
{
    // The list was passed by value, so the shift leaves the caller's pixels alone. With an offset
    // of 16, column 100 is stored as 84, and ReadList turns it back into 100.
    for (HotPixel& pixel : list)
        pixel.x -= xOffset;
    return Guarded([&] {
        // Tag at 0, count at 3, pixels from 5. An empty list still gets its tag and a count of 0,
        // so it later reads as present but empty, not as missing.
        Check(WriteValue(driver, kind, address, MakeTag(tag)));
        Check(WriteValue(driver, kind, address + 3, static_cast<uint16_t>(list.size())));
        if (!list.empty())
            Check(driver.DeviceWrite(kind, address + 5, list.data(), list.size() * sizeof(HotPixel)));
    });
}

// Returns the count, at most 65535, or kFailure. ReadList tells the two apart by the sign, so
// kFailure has to stay negative.
int ReadCount(CDriver& driver, uint32_t kind, uint32_t address, const char (&tag)[4])
{
    uint16_t count = 0;
    if (!HasTag(driver, kind, address, tag) || ReadValue(driver, kind, address + 3, count) != kSuccess)
        return kFailure;
    return count;
}

// No value means that the tag or the count could not be read; an empty list means a stored count
// of 0. If the pixels themselves cannot be read, Check throws, and the callers here do not catch
// it.
std::optional<HotpixelList> ReadList(CDriver& driver, uint32_t kind, uint32_t address, const char (&tag)[4],
                                     uint32_t xOffset)
{
    const int count = ReadCount(driver, kind, address, tag);
    if (count < 0)
        return {};
    HotpixelList list(count);
    if (count > 0)
        Check(driver.DeviceRead(kind, address + 5, list.data(), count * sizeof(HotPixel)));
    for (HotPixel& pixel : list)
        pixel.x += xOffset;
    return list;
}

// The second list of memory kind 5 stands behind the factory's, if there is one.
struct SecondList
{
    // The defaults hold for a memory without a factory list: the second list then starts at 0.
    uint32_t address = 0;
    uint32_t capacity = 574;
    int result = kFailure; // whether the memory could be read
};

// Reads the head of the factory's list, a tag and a length with its high byte first. Head bytes 1
// and 4 behind the tag give length 260, so the second list starts at 269. From a length of 2289
// on, the capacity is set to 0 because the unsigned subtraction would wrap to a huge number.
SecondList FindSecondList(CDriver& driver)
{
    std::array<uint8_t, 5> head{};
    SecondList place;
    if (driver.DeviceRead(HotPixelMemory, 0, head.data(), head.size()) != kSuccess)
        return place;
    place.result = kSuccess;
    if (std::equal(head.begin(), head.begin() + 3, MakeTag("NF1").begin())) {
        const uint32_t length = head[3] << 8 | head[4];
        place.address = length + 9;
        place.capacity = length < 2289 ? (2289 - length) / sizeof(HotPixel) : 0;
    }
    return place;
}

}

int CFunctions::OpenDevice(uint32_t& deviceId)
{
    // Only ids with bit 0x8000 set are opened here; others are refused before the driver is
    // touched.
    if (!(deviceId & 0x8000))
        return kNotSupported;
    const int result = m_base.driver.OpenDevice(deviceId);
    // A failed open is closed again, so the caller need not clean up after an error.
    if (result != kSuccess)
        m_base.driver.CloseDevice();
    return result;
}

void CFunctions::CloseDevice()
{
    m_base.driver.CloseDevice();
}

// ---- hot pixels

int CFunctions::WriteFactoryList(const HotpixelList& list)
{
    return WriteList(m_base.driver, FactoryBlocks, kBadBlock, "BAD", list, m_xOffset);
}

std::optional<HotpixelList> CFunctions::ReadFactoryList()
{
    return ReadList(m_base.driver, FactoryBlocks, kBadBlock, "BAD", m_xOffset);
}

// Reads only tag and count, so asking for the number does not transfer the pixels. A negative
// result means there is no list.
int CFunctions::GetBadCount()
{
    return ReadCount(m_base.driver, FactoryBlocks, kBadBlock, "BAD");
}

// If the search fails, the address stays 0, and the check for the "UBP" tag in ReadList decides
// alone whether a list is there.
std::optional<HotpixelList> CFunctions::ReadCameraUserList()
{
    const SecondList place = FindSecondList(m_base.driver);
    return ReadList(m_base.driver, HotPixelMemory, place.address, "UBP", m_xOffset);
}

int CFunctions::GetUbpCount()
{
    const SecondList place = FindSecondList(m_base.driver);
    return ReadCount(m_base.driver, HotPixelMemory, place.address, "UBP");
}

int CFunctions::GetSecondHotPixelCapacity()
{
    return FindSecondList(m_base.driver).capacity;
}

int CFunctions::WriteSecondHotPixelList(const HotpixelList& list)
{
    const SecondList place = FindSecondList(m_base.driver);
    // The result has to be tested first: after a failed search the address is 0, where a factory
    // list may stand, and writing there would destroy it.
    if (place.result != kSuccess || list.size() > place.capacity ||
        place.address + list.size() * sizeof(HotPixel) > kHotPixelBytes)
        return kFailure;
    return WriteList(m_base.driver, HotPixelMemory, place.address, "UBP", list, m_xOffset);
}

// Wipes tag and count but leaves the pixels in the memory. The tag goes first, so the list is
// already gone for readers if the second write fails.
int CFunctions::ClearSecondHotPixelList()
{
    const SecondList place = FindSecondList(m_base.driver);
    if (place.result != kSuccess)
        return kFailure;
    return Guarded([&] {
        Check(WriteValue(m_base.driver, HotPixelMemory, place.address, kNoTag));
        Check(WriteValue(m_base.driver, HotPixelMemory, place.address + 3, uint16_t{0}));
    });
}

// ---- serial number, calibration, version

int CFunctions::ReadSerialNumber(char serial[12])
{
    if (!serial)
        return kInvalidParameter;
    // Without the tag the caller's text is left untouched.
    if (!HasTag(m_base.driver, FactoryBlocks, kSerialBlock, "SER"))
        return kFailure;
    // Exactly 12 bytes arrive and no terminating zero is added, so the caller must not treat the
    // text as a C string without its own end mark.
    return m_base.driver.DeviceRead(FactoryBlocks, kSerialBlock + 3, serial, 12);
}

// With clearTag the text is still written, but zeros take the place of the tag, and
// ReadSerialNumber then reports kFailure. The text is written only if the tag was.
int CFunctions::WriteSerialNumber(const char serial[12], bool clearTag)
{
    if (!serial)
        return kInvalidParameter;
    const int result =
        WriteValue(m_base.driver, FactoryBlocks, kSerialBlock, clearTag ? kNoTag : MakeTag("SER"));
    return result == kSuccess ? m_base.driver.DeviceWrite(FactoryBlocks, kSerialBlock + 3, serial, 12)
                              : result;
}

int CFunctions::ReadCcdRecord(CcdRecord* record, uint32_t size)
{
    return ReadRegisterSet(m_base.driver, record, size);
}

int CFunctions::WriteCcdRecord(CcdRecord* record, uint32_t size)
{
    if (!record || size != sizeof *record)
        return kInvalidParameter;
    // The checksum must match the data about to be stored, so it is computed here, and the
    // caller's record changes with it.
    record->crc = record->ComputeCrc();
    const int result = WriteValue(m_base.driver, FactoryBlocks, CcdRecord::kAddress, MakeTag("CCD"));
    return result == kSuccess ? WriteValue(m_base.driver, FactoryBlocks, CcdRecord::kAddress + 3, *record)
                              : result;
}

// ---- parameter sets

namespace {

// A tag, five zero bytes, the data, the checksum of all before it.
struct BlockLayout
{
    // Place and extent of a block in the camera, and the slice of CameraParameterRecord that it
    // carries.
    uint32_t address, size;
    char tag[4];
    uint32_t recordOffset, recordBytes; // of the parameter record

    // The checksum fills the last four bytes, so in a block of 512 bytes it starts at 508.
    uint32_t ChecksumAt() const { return size - sizeof(uint32_t); }
};

// Three bytes of tag and five zero bytes come first.
constexpr uint32_t kData = 8; // where a block's data begins

// The record is cut where Part2Size and Part3Size stand. Moving or inserting fields before these
// points shifts the stored layout, and blocks already in cameras would be read wrongly.
constexpr uint32_t kFirstPart = offsetof(CameraParameterRecord, Part2Size);
constexpr uint32_t kSecondPart = offsetof(CameraParameterRecord, Part3Size) - kFirstPart;
constexpr uint32_t kRoom = 512; // of each block

// The tag is the same for both sets, so only the address tells them apart.
constexpr BlockLayout kFirstSet{0, kRoom, "INI", 0, kFirstPart};
constexpr BlockLayout kSecondSet{kRoom, kRoom, "INI", 0, kFirstPart};
// Starts at the same address as the second set; the tag "EXT" instead of "INI" shows which of the
// two is there. Its size follows the data, so the checksum comes right behind the second part.
constexpr BlockLayout kExtension{kRoom, kData + kSecondPart + sizeof(uint32_t), "EXT", kFirstPart,
                                 kSecondPart};
static_assert(kExtension.size <= kRoom, "the second part of the record has outgrown the camera's memory");

// Returns the constants themselves, not copies, because ReadBlock recognises the extension by its
// address. An unknown block gives null.
const BlockLayout* FindLayout(uint32_t block)
{
    switch (block) {
    case ParameterSet1:
        return &kFirstSet;
    case ParameterSet2:
        return &kSecondSet;
    case ParameterExtension:
        return &kExtension;
    default:
        return nullptr;
    }
}

// Has to be the last change to a block before it is stored, since it covers all bytes ahead of the
// checksum.
void PutChecksum(std::vector<uint8_t>& block)
{
    const size_t at = block.size() - sizeof(uint32_t);
    const uint32_t crc = oslib::BufferCrc32({block.data(), at});
    std::memcpy(block.data() + at, &crc, sizeof crc);
}

// Here at is both the number of bytes covered and the place of the checksum, so at + 4 must not
// exceed the block size.
bool HasChecksum(const std::vector<uint8_t>& block, size_t at)
{
    uint32_t crc;
    std::memcpy(&crc, block.data() + at, sizeof crc);
    return oslib::BufferCrc32({block.data(), at}) == crc;
}

// Tries until the camera holds the block; memories of some cameras need more than one write.
int StoreBlock(CDriver& driver, const BlockLayout& layout, const std::vector<uint8_t>& block)
{
    constexpr int kAttempts = 4;
    std::vector<uint8_t> stored(block.size());
    const auto holdsBlock = [&] {
        return std::equal(block.begin(), block.begin() + layout.ChecksumAt(), stored.begin());
    };

    // If the camera already holds the data, nothing is written at all.
    int result = driver.DeviceRead(ParameterSets, layout.address, stored.data(), stored.size());
    if (result == kSuccess && holdsBlock())
        return kSuccess;
    // A failed write, a failed read back and a difference in the data each use up one of four
    // attempts, with 20 ms of rest before the next. The result of the last attempt is returned.
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        result = driver.DeviceWrite(ParameterSets, layout.address, block.data(), block.size());
        if (result == kSuccess)
            result = driver.DeviceRead(ParameterSets, layout.address, stored.data(), stored.size());
        if (result == kSuccess)
            result = holdsBlock() ? kSuccess : kFailure;
        if (result == kSuccess)
            break;
        platform::SleepMs(20);
    }
    return result;
}

int WriteBlock(CDriver& driver, const BlockLayout& layout, const CameraParameterRecord& record)
{
    // The vector starts out as zeros, which supplies the five bytes between tag and data and fills
    // the space between data and checksum.
    std::vector<uint8_t> block(layout.size);
    std::copy_n(layout.tag, 3, block.begin());
    std::memcpy(&block[kData], reinterpret_cast<const uint8_t*>(&record) + layout.recordOffset,
                layout.recordBytes);
    PutChecksum(block);
    return StoreBlock(driver, layout, block);
}

// length is what the camera stored of this part of the record.
template <class Length>
int ReadBlock(CDriver& driver, const BlockLayout& layout, CameraParameterRecord& record, uint32_t* length)
{
    std::vector<uint8_t> block(layout.size);
    if (int result = driver.DeviceRead(ParameterSets, layout.address, block.data(), block.size()))
        return result;
    // Tested before the checksum so that an empty place, or one taken by the other kind of block,
    // gives kNoParameterSet and not kWrongChecksum.
    if (!std::equal(layout.tag, layout.tag + 3, block.begin()))
        return kNoParameterSet;
    // Each part begins with its own length, and Length must be the type of that field: 32 bits in
    // the first part, 16 in the second.
    Length stored;
    std::memcpy(&stored, block.data() + kData, sizeof stored);
    // The limit keeps a longer part from running past this part of the record. With room for 300
    // bytes, a stored length of 340 gives 300, and a stored length of 200 stays 200.
    const uint32_t count = std::min<uint32_t>(stored, layout.recordBytes);
    // Blocks of older versions have their checksum right behind the data.
    const size_t olderPlace = kData + count;
    // Only the extension may have its checksum at the older place. With 100 bytes of data that is
    // at 108, and the comparison with ChecksumAt() keeps the read within the block.
    if (!HasChecksum(block, layout.ChecksumAt()) &&
        !(&layout == &kExtension && olderPlace <= layout.ChecksumAt() && HasChecksum(block, olderPlace)))
        return kWrongChecksum;
    // Fields beyond count keep what the caller had in them, so the record should hold sensible
    // values before the call.
    std::memcpy(reinterpret_cast<uint8_t*>(&record) + layout.recordOffset, &block[kData], count);
    *length = count;
    return kSuccess;
}

}

// Looks at the tag alone; a block with a wrong checksum still counts as present.
bool CFunctions::HasEepromBlock(uint32_t block)
{
    const BlockLayout* layout = FindLayout(block);
    return layout && HasTag(m_base.driver, ParameterSets, layout->address, layout->tag);
}

// Delivers the block with its tag and checksum, both unchecked. The buffer must have room for the
// whole layout size, which is 512 bytes for the two sets.
int CFunctions::ReadEepromBlockRaw(uint32_t block, uint8_t* buffer)
{
    const BlockLayout* layout = FindLayout(block);
    if (!layout || !buffer)
        return kFailure;
    return m_base.driver.DeviceRead(ParameterSets, layout->address, buffer, layout->size);
}

int CFunctions::DeleteEepromBlock(uint32_t block)
{
    const BlockLayout* layout = FindLayout(block);
    if (!layout)
        return kFailure;
    // This also protects the neighbour in the shared place: deleting the extension while set 2 is
    // stored there, or the reverse, ends here without a write.
    if (!HasEepromBlock(block))
        return kSuccess;
    constexpr int kAttempts = 4;
    // Covers the whole room of a block, though the extension may be shorter.
    const std::array<uint8_t, 512> zeros{};
    int result = kFailure;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        result = WriteValue(m_base.driver, ParameterSets, layout->address, zeros);
        // Whether the tag has gone decides, not the result of the write.
        if (!HasEepromBlock(block))
            return kSuccess;
        // The write was reported as done but the tag is still there, which must not be returned as
        // success.
        if (result == kSuccess)
            result = kFailure;
        platform::SleepMs(20);
    }
    return result;
}

int CFunctions::ReadEepromSet(uint32_t block, CameraParameterRecord& record)
{
    if (block != ParameterSet1 && block != ParameterSet2)
        return kInvalidParameter;
    CDriver& driver = m_base.driver;
    uint32_t firstPart = 0, secondPart = 0;
    const int result = ReadBlock<uint32_t>(driver, *FindLayout(block), record, &firstPart);
    if (result != kSuccess)
        return result;
    // Only set 1 has an extension. Its absence or a wrong checksum is no error: secondPart then
    // stays 0, and MarkStoredFields learns that only the first part came from the camera.
    if (block == ParameterSet1)
        ReadBlock<uint16_t>(driver, kExtension, record, &secondPart);
    MarkStoredFields(record, firstPart, secondPart);
    return kSuccess;
}

// Stores the first part and, for set 1, the extension if it may. Since the extension would
// overwrite set 2, it is left out when set 2 exists and overSecondSet is false; the call still
// succeeds. Writing set 2 replaces the extension without asking.
int CFunctions::WriteEepromSet(uint32_t block, const CameraParameterRecord& record, bool overSecondSet)
{
    if (block != ParameterSet1 && block != ParameterSet2)
        return kInvalidParameter;
    const int result = WriteBlock(m_base.driver, *FindLayout(block), record);
    if (result == kSuccess && block == ParameterSet1 && (overSecondSet || !HasEepromBlock(ParameterSet2)))
        return WriteBlock(m_base.driver, kExtension, record);
    return result;
}

// ---- revisions

namespace {

// The eleven words of the revision block, in the order in which the camera stores them.
struct RevisionWords
{
    // The last two words are the halves of value40, the low one first: 0x00030005 is stored as 5,
    // then 3. The constructor and CopyTo must keep the same order.
    uint16_t words[11];

    explicit RevisionWords() = default;
    explicit RevisionWords(const VY_REVISION_INFO& r)
        : words{r.value14,
                r.connector_board_type,
                r.value20,
                r.logic_board_code,
                r.filter,
                r.value26,
                r.value28,
                r.value34,
                r.value36,
                static_cast<uint16_t>(r.value40),
                static_cast<uint16_t>(r.value40 >> 16)}
    {
    }

    void CopyTo(VY_REVISION_INFO& r) const
    {
        r.value14 = words[0];
        r.connector_board_type = words[1];
        r.value20 = words[2];
        r.logic_board_code = words[3];
        r.filter = words[4];
        r.value26 = words[5];
        r.value28 = words[6];
        r.value34 = words[7];
        r.value36 = words[8];
        r.value40 = words[9] | words[10] << 16;
    }
};
// The struct is read and written as raw bytes, so its size must be exactly that of eleven words.
static_assert(sizeof(RevisionWords) == 22);

void ReadSpiRevision(CDrvMessageIO& messages, VY_REVISION_INFO& record)
{
    constexpr uint8_t kAskRevision = 0xCD, kHasRevision = 0xEF;
    uint8_t answer = 0;
    // The first answer is overwritten unread; only the one to the second exchange decides whether
    // a revision follows.
    messages.ExchangeSpiByte(kAskRevision, &answer);
    messages.ExchangeSpiByte(kAskRevision, &answer);
    if (answer != kHasRevision)
        return;
    uint8_t bytes[8]{};
    // An SPI exchange moves a byte in both directions, so zeros are sent merely to receive. All
    // eight bytes are fetched, though only the first six are used, high byte first.
    for (uint8_t& byte : bytes)
        messages.ExchangeSpiByte(0, &byte);
    record.logic_board_type = bytes[0] << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    record.value12 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
}

uint16_t DriverRevision(CDriver& driver, bool gige)
{
    // The start value marks "no answer": if it is still there after a successful request, the
    // revision is 0 as well.
    uint32_t version = 0xFFFFFFFF;
    if (driver.DeviceIoRequest(request::DriverRevision, &version, sizeof version) != kSuccess ||
        version == 0xFFFFFFFF)
        return 0;
    // The low byte of the version is kept and the variant put above it. Version 0x40012 gives
    // 0x112, version 0x12 gives 0x212, and on a network camera both give 0x12.
    const uint16_t variant = gige ? 0 : version & 0x40000 ? 0x100 : 0x200;
    return static_cast<uint16_t>((version & 0xFF) | variant);
}

int ReadNetworkRevision(uint32_t deviceId, VY_REVISION_INFO& record)
{
    RevisionConfigurationBlock block{};
    if (ReadDeviceConfiguration(deviceId, block) != kSuccess)
        return kFailure;
    // Replaces the value26 that GetRevisionInfo may have taken from the calibration record before.
    record.logic_board_code = block.value108;
    record.filter = block.value110;
    record.value26 = block.value112;
    record.connector_board = block.value104;
    record.logic_board = block.value102;
    return kSuccess;
}

}

int CFunctions::GetRevisionInfo(VY_REVISION_INFO* record, bool readSpi, uint32_t deviceId)
{
    if (!record)
        return kInvalidParameter;
    CDriver& driver = m_base.driver;
    const uint8_t family = m_base.link.board.Family();
    *record = {};
    if (family == 0xF0) // a camera that somebody else controls tells nothing
        return kSuccess;
    if (m_base.link.board.IsZent())
        return virtual_device::zent::ReadZentRevisionInfo(deviceId, record);
    // Set only from here on; a camera with family 0xF0 leaves with a record of zeros, its size
    // included.
    record->size = sizeof *record;

    record->sensor = m_base.host.ReadSensorRegisterWord();
    record->driver = DriverRevision(driver, family == 0x80);
    if (readSpi)
        ReadSpiRevision(m_base.messages, *record);

    // sensor_board counts only if the word ahead of it is 1, which WriteRevisionInfo stores.
    // Otherwise the field stays 0 without an error.
    uint16_t valid = 0;
    int result = ReadValue(driver, FactoryBlocks, kRevisionValid, valid);
    if (result == kSuccess && valid == 1)
        result = ReadValue(driver, FactoryBlocks, kRevisionValue, record->sensor_board);

    // This value26 is provisional: the network configuration or the revision words below overwrite
    // it if they are there. A record whose checksum is 0 is passed over.
    CcdRecord ccd{};
    if (ReadCcdRecord(&ccd, sizeof ccd) == kSuccess && ccd.crc != 0) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&ccd);
        record->value26 = static_cast<uint16_t>(bytes[725] << 8 | bytes[726]);
    }

    if (family == 0x80)
        return ReadNetworkRevision(deviceId, *record);
    // A missing block is no error. The result of the sensor board read above is then returned,
    // along with whatever has been filled in.
    if (HasTag(driver, BoardMemory, kRevisionBlock, "REV")) {
        RevisionWords words;
        const int read = ReadValue(driver, BoardMemory, kRevisionWords, words);
        if (read != kSuccess)
            return read;
        words.CopyTo(*record);
    }
    return result;
}

int CFunctions::WriteRevisionInfo(const VY_REVISION_INFO* record, uint32_t deviceId)
{
    // The caller must set size, as GetRevisionInfo does, before the record is accepted.
    if (!record || record->size != sizeof *record)
        return kInvalidParameter;
    CDriver& driver = m_base.driver;
    return Guarded([&] {
        Check(WriteValue(driver, FactoryBlocks, kRevisionValid, uint16_t{1}));
        Check(WriteValue(driver, FactoryBlocks, kRevisionValue, record->sensor_board));
        if (m_base.link.board.IsGigE()) {
            // The block is read first and written back whole, so fields not set here keep their
            // stored values.
            RevisionConfigurationBlock block{};
            if (ReadDeviceConfiguration(deviceId, block) != kSuccess)
                throw VYIErrorException(kFailure);
            block.tag = ::RevisionBlock;
            block.value108 = record->logic_board_code;
            block.value110 = record->filter;
            block.value112 = record->value26;
            block.value104 = record->connector_board;
            block.value102 = record->logic_board;
            block.written170 = 0;
            if (WriteDeviceConfiguration(deviceId, block) != kSuccess)
                throw VYIErrorException(kFailure);
        } else {
            // GetRevisionInfo looks for the three letters of this marker before it reads the
            // words, which stand at a separate address.
            constexpr std::array<uint8_t, 5> kMarker{'R', 'E', 'V', 1, 0};
            Check(WriteValue(driver, BoardMemory, kRevisionBlock, kMarker));
            Check(WriteValue(driver, BoardMemory, kRevisionWords, RevisionWords(*record)));
        }
    });
}

// ---- load, status, counters

uint32_t CFunctions::GetUsedBandwidth()
{
    if (m_base.link.board.IsZent()) {
        CameraMessage message{0xAD40, {}};
        uint32_t bandwidth = 0;
        if (m_base.driver.ExchangeMessage(&message, 4, 8, 3) == kSuccess)
            std::memcpy(&bandwidth, message.data + 4, sizeof bandwidth);
        return bandwidth;
    }
    // The variable carries the query to the driver and brings the pixel clock back.
    uint32_t pixels = request::kQueryPixelClock;
    uint8_t bits = 0;
    if (m_base.driver.DeviceIoRequest(request::PixelClock, &pixels, sizeof pixels) != kSuccess ||
        !BitsPerPixelOfColorMode(static_cast<uint16_t>(m_base.link.colorMode), &bits))
        return 0;
    // The product needs 64 bits: a clock of 400000000 with 12 bits per pixel makes 4800000000, too
    // much for 32 bits, while the result of 600000000 bytes fits again.
    return static_cast<uint32_t>(uint64_t{pixels} * bits / 8);
}

int CFunctions::ReadBoardStatus(uint32_t* ms)
{
    return m_base.driver.DeviceIoRequest(request::DriverTimeout, ms, sizeof *ms);
}

int CFunctions::GetEventCounters(uint32_t* first, uint32_t* second)
{
    CDrvQueueMgr& link = m_base.link;
    if (link.board.IsGigE()) {
        // Network cameras have no first counter, so it reads as 0, and only when second is null.
        // If both are given, first stays untouched.
        if (!second) {
            *first = 0;
            return kSuccess;
        }
        CaptureStatusRecord status{};
        link.GetCaptureStatus(&status, sizeof status);
        // Reports only the images lost since the last call. After 10, a count of 14 gives 4; a
        // count of 3 means a new start and is given as it is.
        const uint32_t count = status.counts[CaptureStatusRecord::kLostImages];
        *second = count >= m_lostCounter ? count - m_lostCounter : count; // the counts may have been reset
        m_lostCounter = count;
        return kSuccess;
    }
    // Other boards have no such counters; the call succeeds and leaves the caller's values alone.
    if (!link.board.IsUsb2() && !link.board.IsUsb3() && !link.board.IsZent())
        return kSuccess;

    // The second counter has four bytes on these boards and one on the others, hence an answer
    // that is three bytes longer.
    const bool wide = link.board.IsZent();
    CameraMessage message{0x1040, {static_cast<uint8_t>(second ? 2 : 1)}};
    const int result = m_base.driver.ExchangeMessage(&message, 3, wide ? 14 : 11, 3);
    if (result != kSuccess)
        return result;
    if (first)
        std::memcpy(first, message.data + 4, sizeof *first);
    // On the other boards the counter is a single byte, so it cannot show more than 255.
    if (second && wide)
        std::memcpy(second, message.data + 8, sizeof *second);
    else if (second)
        *second = message.data[8];
    return kSuccess;
}

int CFunctions::ResetEventCounters()
{
    CDrvQueueMgr& link = m_base.link;
    // Network cameras are refused too; for them GetEventCounters works with differences instead.
    if (!link.board.IsUsb2() && !link.board.IsUsb3() && !link.board.IsZent())
        return kNotSupported;
    CameraMessage message{0x1140, {}};
    return m_base.driver.SendMessage(&message, 2);
}
