/*
 * Keeps, for each field of the timing core, a map from pixel clock to value, and beside it the set
 * of clocks that count as calibrated. The two are independent: adding values marks no clock, and
 * ApplyClock looks at the values but not at the marks. AddCalibData merges by register id and
 * appends unknown fields, which fixes the order in which ApplyClock writes them.
 */
#include "camera/tb3/calibration.h"

#include "camera/ccd/t3/fields.h"

#include <algorithm>

namespace calibration {

namespace {

namespace t3 = ccd::t3;

// The longest tables have 11 steps, which leaves one zeroed element as the end mark. A twelfth
// step would let the loop in AddDefaultTables run past the array.
struct DefaultTable
{
    struct Step
    {
        uint8_t fromClock, value;
    };

    uint32_t registerId;
    Step steps[12]; // each lasts until the next, the last to the highest clock; clock 0: no more
};

// clang-format off
constexpr DefaultTable kDefaults[]{
    {t3::SHDLOC, {{10, 50}, {15, 53}, {20, 56}, {25, 59}, {30, 3}, {35, 1}, {40, 4}, {50, 8},
                  {55, 12}, {60, 4}, {65, 16}}},
    {t3::SHPLOC, {{10, 24}, {15, 27}, {20, 29}, {25, 31}, {35, 36}, {40, 32}, {45, 36}, {50, 40},
                  {55, 43}, {60, 45}, {65, 43}}},
    {t3::H1DRV, {{10, 3}, {40, 4}, {55, 5}, {65, 6}}},
    {t3::H2DRV, {{10, 3}, {50, 4}, {60, 5}}},
    {t3::H3DRV, {{10, 0}}},
    {t3::H4DRV, {{10, 1}, {15, 2}, {25, 3}, {45, 4}, {55, 5}}},
    {t3::HLDRV, {{10, 2}, {25, 3}, {50, 4}, {60, 5}, {65, 6}}},
    {t3::RGDRV, {{10, 1}, {40, 2}, {65, 3}}},
    {t3::RGNEGLOC, {{10, 8}, {20, 10}, {25, 12}, {30, 14}, {35, 16}, {55, 17}, {60, 18},
                  {65, 16}}},
};
// clang-format on

}

int CCalibData::GetValue(uint32_t clock, uint32_t* value) const
{
    // Only exact clocks are found, without interpolation, and a miss leaves the output untouched.
    const auto found = Values.find(clock);
    if (found == Values.end())
        return kFailure;
    *value = found->second;
    return kSuccess;
}

int CCalibData::SetValueRange(uint32_t firstClock, uint32_t lastClock, uint32_t value)
{
    if (value > UINT8_MAX)
        return kInvalidParameter;
    // The 64-bit counter lets the loop end even when lastClock is the largest uint32_t. A reversed
    // range stores nothing and still succeeds.
    for (uint64_t clock = firstClock; clock <= lastClock; ++clock)
        Values[clock] = static_cast<uint8_t>(value);
    return kSuccess;
}

void CCalibration::Clear()
{
    Data.clear();
    Calibrated.reset();
}

void CCalibration::AddCalibData(const CCalibData& data)
{
    const auto known = std::ranges::find(Data, data.RegisterId, &CCalibData::RegisterId);
    if (known == Data.end()) {
        Data.push_back(data);
        return;
    }
    for (const auto& [clock, value] : data.Values)
        known->Values[clock] = value;
}

void CCalibration::AddDefaultTables()
{
    for (const auto& [registerId, steps] : kDefaults) {
        CCalibData data{registerId};
        for (size_t i = 0; steps[i].fromClock != 0; ++i) {
            // A step ends one clock before the next begins: RGDRV gets 1 for 10 to 39, 2 for 40 to
            // 64 and 3 from 65 to ClockMax. Clocks below the first step get no value.
            const uint32_t next = steps[i + 1].fromClock;
            data.SetValueRange(steps[i].fromClock, next != 0 ? next - 1 : ClockMax, steps[i].value);
        }
        AddCalibData(data);
    }
}

int CCalibration::CopyCalibData(uint32_t registerId, CCalibData* data) const
{
    const auto found = std::ranges::find(Data, registerId, &CCalibData::RegisterId);
    if (found == Data.end())
        return kFailure;
    *data = *found;
    return kSuccess;
}

int CCalibration::GetRegisterId(size_t index, uint32_t* registerId) const
{
    if (index >= Data.size())
        return kFailure;
    *registerId = Data[index].RegisterId;
    return kSuccess;
}

int CCalibration::GetValue(size_t index, uint32_t clock, uint32_t* value) const
{
    return index < Data.size() ? Data[index].GetValue(clock, value) : kFailure;
}

bool CCalibration::IsClockCalibrated(uint32_t clock) const
{
    // The bound is tested first because operator[] of a bitset does not check its index.
    return AllCalibrated || (clock <= kHighestClock && Calibrated[clock]);
}

bool CCalibration::HasValues(uint32_t clock) const
{
    // Without any fields this is true for every clock.
    return std::ranges::all_of(Data, [&](const CCalibData& data) { return data.Values.contains(clock); });
}

int CCalibration::SetClockCalibrated(uint32_t clock, bool calibrated)
{
    if (clock < ClockMin || clock > std::min(ClockMax, kHighestClock))
        return kInvalidParameter;
    Calibrated[clock] = calibrated;
    return kSuccess;
}

// When only the highest clock is calibrated, the range still begins with the lowest.
int CCalibration::GetCalibratedRange(uint32_t* low, uint32_t* high) const
{
    // With 10 to 65 as limits and only 20 to 40 marked, the answer is 20 and 40. Gaps in between
    // are not reported. The search stops at ClockMax without testing it, hence the reset to
    // ClockMin.
    uint32_t first = ClockMin;
    while (first < ClockMax && !IsClockCalibrated(first))
        ++first;
    if (first >= ClockMax)
        first = ClockMin;
    // The counter is signed and wide so that it can fall below a first clock of 0 and end the
    // loop.
    for (int64_t last = ClockMax; last >= first; --last) {
        if (IsClockCalibrated(last)) {
            *low = first;
            *high = static_cast<uint32_t>(last);
            return kSuccess;
        }
    }
    return kFailure;
}

TC3Calibration::TC3Calibration(CRegisterMapT3Access registers, uint32_t clockMin, uint32_t clockMax)
    : CCalibration(clockMin, clockMax), m_registers(std::move(registers))
{
}

void TC3Calibration::ApplyClock(uint32_t clock) const
{
    // A field without a value for the clock throws after the fields before it have been written.
    // HasValues tells beforehand whether that would happen.
    for (const CCalibData& data : Data)
        ApplyClock(data, clock);
}

void TC3Calibration::ApplyClock(const CCalibData& data, uint32_t clock) const
{
    uint32_t value = 0;
    Require(data.GetValue(clock, &value) == kSuccess, kNotCalibrated);
    WriteValue(data.RegisterId, value);
}

void TC3Calibration::WriteValue(uint32_t registerId, uint32_t value) const
{
    // The ReadOnly bit in the identifier marks values that go to the callback instead of a
    // register.
    if (!(registerId & CRegisterMap::ReadOnly))
        m_registers.WriteNow(registerId, value);
    else if (callback)
        callback(registerId & ~CRegisterMap::ReadOnly, value);
}

}
