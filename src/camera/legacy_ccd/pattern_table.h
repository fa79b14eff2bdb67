// The pulses of a sensor's line, in pixel clocks, and the transfer patterns of the chip that they share.
#pragma once

#include "camera/legacy_ccd/timing_description.h"

#include <cstddef>

namespace legacy_ccd {

class PatternTable
{
public:
    PatternTable() = default;
    explicit PatternTable(const CcdTimingDescription& description);

    void Scale(const CcdTimingDescription& description, int clock);
    void Unscale() { m_current = m_given; }
    void SetDivisor(int divisor) { m_divisor = divisor; }

    const PatternEntry& operator[](int index) const { return m_current[static_cast<size_t>(index)]; }
    int Start(int index) const;
    int Length(int index) const;
    int Position(int index) const;
    int Period(int index) const { return Start(index) + Length(index); }
    int SpanOfEarliest(int transfer) const; // up to the end of the phase that comes first

private:
    int RawPosition(int index) const;
    void SetGroups(int transfer, int phases, uint16_t group);

    std::array<PatternEntry, AllPatterns> m_given{}, m_current{};
    int m_divisor = 1;
};

int ScaleToClock(int clocks, const CcdTimingDescription& description, int clock);

}
