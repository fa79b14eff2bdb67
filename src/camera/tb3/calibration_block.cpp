// The calibration as a block of bytes: a header, an entry for each field, the CRC-32 of all that.
#include "camera/tb3/calibration_block.h"

#include "camera/tb3/calibration.h"
#include "link/driver.h"
#include "oslib/crc32.h"

#include <algorithm>
#include <cstring>
#include <ctime>

namespace calibration {

namespace {

constexpr uint32_t kBlockAddress = 0x800, kLevelAddress = 0x1B00; // in the memory FactoryBlocks

using Tag = std::array<char, 3>;
constexpr Tag kBlockTag{'T', 'C', '3'}, kLevelTag{'V', 'S', 'C'};

// Two decimal characters with the units first, so 23 is stored as '3', '2'. Of keeps the last two
// digits of a larger number: 123 becomes 23.
struct Digits
{
    char units, tens;

    static Digits Of(int number) { return {char('0' + number % 10), char('0' + number / 10 % 10)}; }
    int Number() const { return (tens - '0') * 10 + (units - '0'); }
};

// Packed because its bytes are copied directly from and to the block; moving or resizing a field
// changes the format.
struct [[gnu::packed]] Header
{
    Tag tag;
    uint8_t version;
    Digits year, month, day; // from 2000
    uint8_t second, minute, hour;
    uint8_t reserved13[3];
    uint16_t length; // of the whole block
    uint8_t reserved18;
    uint8_t lowestClock;
    uint8_t reserved20;
    uint8_t lowestClockAgain;
    uint8_t reserved22[2];
    uint8_t entries;
    // 16 bytes cover the clocks 0 to 127. Clock 128 is allowed elsewhere but has no bit here, so
    // IsMarked answers false for it and BuildBlock stops at 127.
    uint8_t calibrated[kHighestClock / 8]; // a bit for each clock from 0 on
};
static_assert(sizeof(Header) == 41);

// OneValue is followed by a single byte that holds for all clocks of the entry, ValuePerClock by
// one byte for each clock from first to last.
struct [[gnu::packed]] Entry // its values follow
{
    enum Kind : uint8_t
    {
        OneValue,
        ValuePerClock,
    };

    uint8_t kind;
    uint8_t firstClock, lastClock;
    uint32_t registerId;
};
static_assert(sizeof(Entry) == 7);

using Checksum = uint32_t;
constexpr int kYearsTo2000 = 100; // from the start of std::tm

// Takes bytes off the front; throws kFailure when there are not that many.
std::span<const uint8_t> Take(std::span<const uint8_t>& bytes, size_t count)
{
    Require(count <= bytes.size(), kFailure);
    const auto taken = bytes.first(count);
    bytes = bytes.subspan(count);
    return taken;
}

template <class Record>
Record Take(std::span<const uint8_t>& bytes)
{
    Record record;
    // Copied rather than cast, as the front of the bytes need not be aligned for the record.
    std::memcpy(&record, Take(bytes, sizeof record).data(), sizeof record);
    return record;
}

// Copies the object's memory as it is, so a record must be trivially copyable, and padding would
// end up in the block.
void Append(std::vector<uint8_t>& bytes, const auto& record)
{
    const auto* first = reinterpret_cast<const uint8_t*>(&record);
    std::copy_n(first, sizeof record, std::back_inserter(bytes));
}

bool BeginsWith(std::span<const uint8_t> bytes, const Tag& tag)
{
    return bytes.size() >= tag.size() && std::equal(tag.begin(), tag.end(), bytes.begin());
}

int64_t TimeOf(const Header& header)
{
    std::tm time{};
    // std::tm counts years from 1900 and months from 0: year 24 and month 03 become 124 and 2. The
    // fields are taken as local time, as SetTime writes them.
    time.tm_year = kYearsTo2000 + header.year.Number();
    time.tm_mon = header.month.Number() - 1;
    time.tm_mday = header.day.Number();
    time.tm_hour = header.hour;
    time.tm_min = header.minute;
    time.tm_sec = header.second;
    return std::mktime(&time);
}

void SetTime(Header& header, std::time_t seconds)
{
    std::tm time{};
    localtime_r(&seconds, &time);
    // Years before 2000 are stored as 00, since a negative number has no digits here.
    header.year = Digits::Of(std::max(time.tm_year - kYearsTo2000, 0));
    header.month = Digits::Of(time.tm_mon + 1);
    header.day = Digits::Of(time.tm_mday);
    header.hour = time.tm_hour;
    header.minute = time.tm_min;
    header.second = time.tm_sec;
}

bool IsMarked(const Header& header, uint32_t clock)
{
    // Clock 42 is bit 2 of byte 5. The first condition keeps clock 128 from reading behind the
    // array.
    return clock < kHighestClock && (header.calibrated[clock / 8] >> clock % 8 & 1);
}

CCalibData TakeEntry(std::span<const uint8_t>& bytes)
{
    const auto entry = Take<Entry>(bytes);
    // Ordered clocks guarantee a count of at least 1. It is computed as int, so even 0 to 255
    // gives 256 without wrapping.
    Require(entry.firstClock <= entry.lastClock && entry.kind <= Entry::ValuePerClock, kFailure);
    const uint32_t clocks = entry.lastClock - entry.firstClock + 1;
    const bool perClock = entry.kind == Entry::ValuePerClock;
    const auto values = Take(bytes, perClock ? clocks : 1);
    CCalibData data{entry.registerId};
    // A single value is spread over the range: an entry from 10 to 65 with one byte yields 56
    // equal values.
    for (uint32_t i = 0; i < clocks; ++i)
        data.Values[entry.firstClock + i] = values[perClock ? i : 0];
    return data;
}

void AppendEntry(std::vector<uint8_t>& bytes, const CCalibData& data, uint8_t firstClock, uint8_t lastClock)
{
    std::vector<uint8_t> values;
    // The caller has to pass firstClock <= lastClock, otherwise front() below would have no
    // element. A field that lacks a value for one of the clocks makes the whole block fail.
    for (uint32_t clock = firstClock; clock <= lastClock; ++clock) {
        uint32_t value = 0;
        Check(data.GetValue(clock, &value));
        values.push_back(value);
    }
    const bool allEqual = std::ranges::count(values, values.front()) == std::ssize(values);
    Append(bytes,
           Entry{allEqual ? Entry::OneValue : Entry::ValuePerClock, firstClock, lastClock, data.RegisterId});
    bytes.insert(bytes.end(), values.begin(), allEqual ? values.begin() + 1 : values.end());
}

// The block without its checksum.
std::span<const uint8_t> Verified(std::span<const uint8_t> bytes)
{
    // The tag comes first, so memory that holds no calibration is reported as not calibrated and
    // not as a wrong checksum.
    Require(BeginsWith(bytes, kBlockTag), kNotCalibrated);
    auto start = bytes;
    const size_t length = Take<Header>(start).length;
    // The lower limit keeps the subtraction below from wrapping and guarantees that the content
    // returned holds a complete header.
    Require(length >= sizeof(Header) + sizeof(Checksum), kFailure);
    const auto content = Take(bytes, length - sizeof(Checksum));
    Require(Take<Checksum>(bytes) == oslib::BufferCrc32(content), kWrongChecksum);
    return content;
}

}

int CCalibration::ParseBlock(std::span<const uint8_t> bytes)
{
    if (!bytes.data())
        return kNullPointer;
    // Values and marks are gone from here on, even if the block is then refused; Version,
    // LocalTime and the clock limits keep their former values in that case.
    Clear();
    if (int result = Guarded([&] { bytes = Verified(bytes); }))
        return result;

    // Needs no guard, because Verified has made sure that a whole header is there.
    const auto header = Take<Header>(bytes);
    Version = header.version;
    ClockMin = header.lowestClock;
    LocalTime = TimeOf(header);
    const int result = Guarded([&] {
        // The former ClockMax bounds the marks that are read. Should it exceed kHighestClock,
        // SetClockCalibrated refuses the first clock beyond, and no entry is read.
        for (uint32_t clock = ClockMin; clock <= ClockMax; ++clock)
            Check(SetClockCalibrated(clock, IsMarked(header, clock)));
        for (uint32_t i = 0; i < header.entries; ++i)
            AddCalibData(TakeEntry(bytes));
    });

    // The header has no highest clock, so the highest marked one becomes ClockMax, which can
    // therefore stay or fall but not rise. This happens even after a faulty entry, whose error is
    // then returned. With no mark above clock 0, the result is kFailure whatever happened before.
    for (uint32_t clock = kHighestClock; clock > 0; --clock) {
        if (Calibrated[clock]) {
            ClockMax = clock;
            return result;
        }
    }
    return kFailure;
}

int CCalibration::BuildBlock(std::span<uint8_t> bytes) const
{
    if (!bytes.data())
        return kNullPointer;
    return Guarded([&] {
        // Within these limits the clocks fit the single bytes of header and entries.
        Require(ClockMin <= ClockMax && ClockMax <= kHighestClock, kFailure);
        std::vector<uint8_t> entries;
        for (const CCalibData& data : Data)
            AppendEntry(entries, data, ClockMin, ClockMax);
        const size_t length = sizeof(Header) + entries.size() + sizeof(Checksum);
        // The default tables from 10 to 65 MHz need 8 entries of 7 + 56 bytes and one of 8, since
        // H3DRV is constant. With header and checksum that makes 557 bytes.
        Require(length <= std::min<size_t>(kLargestBlock, bytes.size()), kFailure);

        Header header{};
        header.tag = kBlockTag;
        header.version = Version;
        SetTime(header, LocalTime);
        header.length = length;
        header.lowestClock = header.lowestClockAgain = ClockMin;
        header.entries = Data.size();
        for (uint32_t clock = 0; clock <= std::min(ClockMax, kHighestClock - 1); ++clock)
            header.calibrated[clock / 8] |= IsClockCalibrated(clock) << clock % 8;

        std::vector<uint8_t> block;
        Append(block, header);
        block.insert(block.end(), entries.begin(), entries.end());
        // The checksum is computed before Append adds it, so it covers the header and all entries
        // but not itself.
        Append(block, oslib::BufferCrc32(block));
        // Copying comes last, so a failure leaves the caller's buffer as it was.
        std::ranges::copy(block, bytes.begin());
    });
}

int ReadTc3Block(CDriver& driver, std::span<uint8_t> buffer)
{
    // Room for one entry with one value: 41 + 7 + 1 + 4 = 53 bytes.
    constexpr size_t kSmallestBuffer = sizeof(Header) + sizeof(Entry) + 1 + sizeof(Checksum);
    return Guarded([&] {
        Require(buffer.size() >= kSmallestBuffer, kBufferTooSmall);
        Header header{};
        // The header is read alone first because it tells the length of the rest. The checksum is
        // left to ParseBlock.
        Check(driver.DeviceRead(FactoryBlocks, kBlockAddress, &header, sizeof header));
        Require(header.tag == kBlockTag, kNotCalibrated);
        Require(header.length <= std::min<size_t>(kLargestBlock, buffer.size()), kBufferTooSmall);
        std::memcpy(buffer.data(), &header, sizeof header);
        if (header.length > sizeof header) {
            Check(driver.DeviceRead(FactoryBlocks, kBlockAddress + sizeof header, &buffer[sizeof header],
                                    header.length - sizeof header));
        }
    });
}

int ReadVersionStamp(CDriver& driver, uint32_t* code)
{
    struct
    {
        Tag tag;
        uint8_t code, reserved;
    } record{};
    *code = 0;
    if (int result = driver.DeviceRead(FactoryBlocks, kLevelAddress, &record, sizeof record))
        return result;
    if (record.tag != kLevelTag)
        return kEepromNotProgrammed;
    *code = record.code;
    return kSuccess;
}

}
