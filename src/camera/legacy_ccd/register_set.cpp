/*
 * Reads the calibration record from the factory blocks in stages, each checked before the next is
 * used: tag, size, remainder, checksum. The checksum covers the record as stored, so values for
 * slow clocks are filled in only after it matched.
 */
#include "camera/legacy_ccd/register_set.h"

#include "base/errors.h"
#include "link/driver.h"
#include "oslib/crc32.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr uint8_t kUsualLowestClock = 8; // MHz

void FillBelow(std::array<uint8_t, CcdRecord::kClocks>& group, size_t clock)
{
    std::fill_n(group.begin(), clock, group[clock]);
}

}

uint32_t CcdRecord::ComputeCrc() const
{
    return oslib::BufferCrc32({reinterpret_cast<const uint8_t*>(this), offsetof(CcdRecord, crc)});
}

void CcdRecord::FillLowClocks()
{
    constexpr uint8_t kSlowOutputPhase = 50;
    // Stops before ShpPosition, so the two newer sample positions keep their values. With a
    // lowestClock of 0, entries 0 to 7 take the value at 8 MHz, and OutputPhase is then
    // overwritten with 50.
    for (size_t group = 0; group < ShpPosition; ++group)
        FillBelow(groups[group], lowestClock ? lowestClock : kUsualLowestClock);
    if (lowestClock == 0)
        std::fill_n(groups[OutputPhase].begin(), kUsualLowestClock, kSlowOutputPhase);
}

int ReadRegisterSet(CDriver& driver, CcdRecord* record, uint32_t size)
{
    return Guarded([&] {
        Require(record);
        char tag[3]{};
        Check(driver.DeviceRead(FactoryBlocks, CcdRecord::kAddress, tag, sizeof tag));
        Require(std::string_view(tag, sizeof tag) == "CCD", kNotCalibrated);

        constexpr uint32_t kStart = CcdRecord::kAddress + sizeof tag, kHead = sizeof record->size;
        Check(driver.DeviceRead(FactoryBlocks, kStart, &record->size, kHead));
        // The size counts its own field. The lower bound keeps the subtraction below from
        // wrapping, the upper one keeps the read inside the caller's buffer.
        Require(record->size >= kHead && record->size <= std::min<size_t>(size, sizeof *record),
                kWrongRecordSize);
        if (record->size > kHead)
            Check(driver.DeviceRead(FactoryBlocks, kStart + kHead, reinterpret_cast<uint8_t*>(record) + kHead,
                                    record->size - kHead));
        if (record->crc == 0)
            return;

        Require(record->ComputeCrc() == record->crc, kWrongChecksum);
        // Unlike FillLowClocks, this covers all groups.
        if (record->revision == 0) // knew no slower clocks
            for (auto& group : record->groups)
                FillBelow(group, kUsualLowestClock);
    });
}
