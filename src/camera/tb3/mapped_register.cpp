/*
 * Converts between the application's scale and the raw range of one register field, linearly and
 * in whole numbers. The last value set is remembered on the application's scale, so reading it
 * back needs no access to the core and shows no rounding; Reapply writes that same value again.
 */
#include "camera/tb3/mapped_register.h"

namespace Register {

namespace {

struct Span
{
    uint32_t first, last;
};

uint32_t Map(uint32_t value, Span from, Span to)
{
    // A range of a single value would divide by zero below.
    if (from.first == from.last)
        return to.first;
    // The product comes before the division, which cuts off. With raw 130 to 1023 and user 0 to
    // 100, 50 becomes 130 + 44650 / 100 = 576, but 576 converts back to 49.
    return to.first + (to.last - to.first) * (value - from.first) / (from.last - from.first);
}

}

CMappedRegisterT3::CMappedRegisterT3(CRegisterMapT3Access registers,
                                     const MappedRegisterDescriptor& descriptor)
    : m_registers(std::move(registers)), m_ranges(descriptor)
{
}

void CMappedRegisterT3::SetValue(uint32_t value)
{
    CheckRange(value, m_ranges.userMinimum, m_ranges.userMaximum, 1);
    m_registers.Write(m_ranges.id, Map(value, {m_ranges.userMinimum, m_ranges.userMaximum},
                                       {m_ranges.rawMinimum, m_ranges.rawMaximum}));
    // Stored only after the write, so a failed one keeps the former value.
    m_value = value;
}

uint32_t CMappedRegisterT3::GetValue()
{
    if (!m_value) {
        m_value = Map(m_registers.Read(m_ranges.id), {m_ranges.rawMinimum, m_ranges.rawMaximum},
                      {m_ranges.userMinimum, m_ranges.userMaximum});
    }
    return *m_value;
}

void CMappedRegisterT3::SetDefault(uint32_t value)
{
    CheckRange(value, m_ranges.userMinimum, m_ranges.userMaximum, 1);
    m_ranges.userDefault = value;
}

void CMappedRegisterT3::ApplyDefault()
{
    // If the write then fails, no value is known and GetValue asks the core.
    m_value.reset();
    SetValue(m_ranges.userDefault);
}

// The value stays known after a failure, so that the next attempt can succeed.
void CMappedRegisterT3::Reapply()
{
    Require(m_value.has_value(), kFailure);
    SetValue(*m_value);
}

void CMappedRegisterT3::SetRawMinimum(uint32_t raw)
{
    Require(raw <= m_ranges.rawMaximum);
    m_ranges.rawMinimum = raw;
}

void CMappedRegisterT3::SetRawMaximum(uint32_t raw)
{
    Require(raw >= m_ranges.rawMinimum);
    m_ranges.rawMaximum = raw;
}

}
