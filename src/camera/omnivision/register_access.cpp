/*
 * Reads and writes the sensor's registers over the I2C bus, and throws the code of a request that
 * fails unless the step can do without it. A list goes out register by register, or as a batch
 * that the sensor takes over at once; either way, entries with a mask are first merged with what
 * the register holds. A list can also be read back and compared. The mutex isn't recursive and the
 * private helpers don't take it: whoever calls them has to hold it, and must not call a public
 * method meanwhile.
 */
#include "camera/omnivision/register_access.h"

#include "base/errors.h"
#include "camera/omnivision/registers.h"
#include "camera/table_checksum.h"
#include "link/bus_address.h"
#include "platform/system.h"

#include <algorithm>
#include <vector>

namespace camera::omnivision {

namespace {

// With 10 ms between them, that makes 500 looks at the status at most.
constexpr uint32_t kBatchPatienceMs = 5000, kBatchPollMs = 10;

// Values of reg::GroupAccess.
constexpr uint8_t kBeginBatch = 0x00, kEndBatch = 0x10, kLaunchBatch = 0xA0, kGiveUpBatch = 0x80;

struct Range
{
    // Both ends belong to it: 0x300A to 0x300D closes four registers.
    uint16_t first, last;
};

// What the manufacturer keeps to itself, and what no file of registers may touch.
constexpr Range kClosed[]{
    {0x300A, 0x300D}, {0x300F, 0x3015}, {0x301F, 0x301F}, {0x302A, 0x302B}, {0x3050, 0x3052},
    {0x3101, 0x3101}, {0x3104, 0x3107}, {0x3213, 0x3213}, {0x3A04, 0x3A04}, {0x3A12, 0x3A12},
    {0x3A16, 0x3A16}, {0x3A22, 0x3A24}, {0x3C0C, 0x3C1E}, {0x3F0C, 0x3F0D}, {0x4006, 0x4006},
    {0x4008, 0x4008}, {0x400C, 0x402B}, {0x440D, 0x440F}, {0x4413, 0x4419}, {0x4606, 0x460A},
    {0x470C, 0x4710}, {0x4742, 0x4744}, {0x4802, 0x4804}, {0x4806, 0x4809}, {0x480B, 0x4817},
    {0x4833, 0x4836}, {0x5002, 0x5002}, {0x5004, 0x5004}, {0x5006, 0x501C}, {0x5021, 0x5026},
    {0x5037, 0x503C}, {0x503E, 0x5063}, {0x5198, 0x519D}, {0x519F, 0x51A7}, {0x51D0, 0x51D0},
    {0x530D, 0x530F}, {0x558C, 0x558C}, {0x5691, 0x56A2}, {0x6015, 0x603F},
};
static_assert([] {
    // Adds every address within the ranges, not only their ends, so an intended change of the
    // table needs a new sum below. The wider counter can't wrap around, even for a range that ends
    // at 0xFFFF.
    RunningChecksum sum;
    for (const Range& range : kClosed)
        for (uint32_t address = range.first; address <= range.last; ++address)
            sum.Add(address);
    return sum.Value();
}() == 0x6B8C198D);

bool IsClosed(const RegValue& entry)
{
    return std::ranges::any_of(kClosed, [&](const Range& range) {
        return entry.address >= range.first && entry.address <= range.last;
    });
}

uint8_t ChangedBits(const RegValue& entry)
{
    // A mask of 0 stands for the whole register, so all 8 bits count in a comparison.
    return entry.mask != 0 ? entry.mask : 0xFF;
}

// Registers side by side travel together.
void ForEachRun(std::span<const RegValue> list, auto transfer)
{
    // Runs follow the order of the list, which isn't sorted: 0x3800, 0x3801, 0x3500 gives a run of
    // two and one of one. A run has at least one entry, so the loop always gets on, and at most
    // kMaxWrite.
    while (!list.empty()) {
        size_t count = 1;
        while (count < std::min<size_t>(list.size(), BusRegisterRequest::kMaxWrite) &&
               list[count].address == list[count - 1].address + 1)
            ++count;
        transfer(list.first(count));
        list = list.subspan(count);
    }
}

}

void RegisterAccess::Read(uint16_t address, std::span<uint8_t> bytes)
{
    Check(m_driver.ReadI2C(kBusAddress, address | bus_address::kOf16Bits, static_cast<uint32_t>(bytes.size()),
                           bytes.data(), m_sensorId));
}

void RegisterAccess::Write(uint16_t address, std::span<const uint8_t> bytes)
{
    Check(m_driver.WriteI2C(kBusAddress, address | bus_address::kOf16Bits,
                            static_cast<uint32_t>(bytes.size()), bytes.data(), 0, m_sensorId));
}

uint16_t RegisterAccess::ReadWord(uint16_t address)
{
    const auto [high, low] = ReadRegisterBlock<2>(address);
    // The first register has the high bits: 0x07 and 0xBC make 0x07BC, which is 1980.
    return static_cast<uint16_t>(high << 8 | low);
}

uint8_t RegisterAccess::Merged(const RegValue& entry)
{
    if (entry.mask == 0)
        return entry.value;
    uint8_t old = 0;
    Read(entry.address, {&old, 1});
    // Value 0x0C with mask 0x0F over an old 0xA5 gives 0xAC: the upper half stays.
    return (entry.value & entry.mask) | (old & ~entry.mask);
}

void RegisterAccess::WriteRegisterList(std::span<const RegValue> list)
{
    for (const RegValue& entry : list) {
        Require(!IsClosed(entry), kAccessDenied);
        {
            // Held from the read in Merged() to the write, so that no other thread changes the
            // register in between. It is free again during the delay.
            const std::lock_guard turn(m_mutex);
            const uint8_t value = Merged(entry);
            Write(entry.address, {&value, 1});
        }
        if (entry.delayMs != 0)
            platform::SleepMs(entry.delayMs);
    }
}

void RegisterAccess::WriteRegisterListBatched(std::span<const RegValue> list)
{
    const std::lock_guard turn(m_mutex);
    std::vector<RegValue> merged;
    // Merged before the batch opens, from what the registers hold now. Two masked entries for one
    // register would both start from the old value and the later one would win, so a list should
    // name each register once.
    for (const RegValue& entry : list)
        merged.push_back({entry.address, Merged(entry)});

    Write(reg::GroupAccess, {&kBeginBatch, 1});
    const int written = Guarded([&] { WriteRuns(merged); });
    // The batch is closed even if a write into it failed, so that later writes don't end up in it.
    // It is launched only if both went well.
    const int ended = Guarded([&] { Write(reg::GroupAccess, {&kEndBatch, 1}); });
    Check(written);
    Check(ended);
    LaunchBatch();
}

void RegisterAccess::WriteRuns(std::span<const RegValue> list)
{
    ForEachRun(list, [&](std::span<const RegValue> run) {
        std::vector<uint8_t> bytes;
        std::ranges::transform(run, std::back_inserter(bytes), &RegValue::value);
        Write(run.front().address, bytes);
    });
}

void RegisterAccess::LaunchBatch()
{
    Write(reg::GroupAccess, {&kLaunchBatch, 1});
    const uint64_t begin = platform::TickMs();
    while (platform::TickMs() - begin < kBatchPatienceMs) {
        // Begins as busy, so that a read that fails counts as not finished yet.
        uint8_t status = bits::GroupBusy;
        const int read = Guarded([&] { Read(reg::GroupStatus, {&status, 1}); });
        if (!(status & bits::GroupBusy))
            return;
        if (read != kSuccess && m_driver.IsGone()) // else the next one may be answered
            throw VYIErrorException(read);
        platform::SleepMs(kBatchPollMs);
    }
    // Tells the sensor to drop the batch before the caller learns of the timeout.
    Write(reg::GroupAccess, {&kGiveUpBatch, 1});
    throw VYIErrorException(kTimeout);
}

bool RegisterAccess::VerifyRegisterList(std::span<const RegValue> list)
{
    bool matches = true;
    const int read = Guarded([&] {
        const std::lock_guard turn(m_mutex);
        ForEachRun(list, [&](std::span<const RegValue> run) {
            std::vector<uint8_t> bytes(run.size());
            Read(run.front().address, bytes);
            // Only the bits that the entry changes have to agree: 0xAC matches value 0x0C with
            // mask 0x0F.
            for (size_t n = 0; n < run.size(); ++n)
                matches &= ((bytes[n] ^ run[n].value) & ChangedBits(run[n])) == 0;
        });
    });
    return matches && read == kSuccess;
}

}
