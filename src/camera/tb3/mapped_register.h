// A field of the timing core whose values the application sees on a scale of their own: a gain, the black
// level.
#pragma once

#include "camera/ccd/t3/register_access.h"

#include <cstdint>
#include <optional>

struct MappedRegisterDescriptor
{
    uint32_t id = 0;
    uint32_t rawMinimum = 0, rawMaximum = 0;
    uint32_t userMinimum = 0, userMaximum = 100, userDefault = 0;
};

namespace Register {

class CMappedRegisterT3
{
public:
    CMappedRegisterT3(CRegisterMapT3Access registers, const MappedRegisterDescriptor& descriptor);

    void SetValue(uint32_t value);
    uint32_t GetValue(); // the last one set; without one, what the core holds
    void SetDefault(uint32_t value);
    uint32_t GetDefault() const { return m_ranges.userDefault; }
    void ApplyDefault();
    void Reapply(); // the last value, after the field was written by another way

    // These count from the next value on.
    void SetRawMinimum(uint32_t raw);
    void SetRawMaximum(uint32_t raw);
    uint32_t GetRawSpan() const { return m_ranges.rawMaximum - m_ranges.rawMinimum; }

private:
    CRegisterMapT3Access m_registers;
    MappedRegisterDescriptor m_ranges;
    std::optional<uint32_t> m_value;
};

}
