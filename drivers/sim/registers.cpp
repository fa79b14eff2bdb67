/*
 * Keeps written and fixed values in two maps with the same keys. A read looks for a fixed value
 * first, then for the last one written.
 */
#include "drivers/sim/registers.h"

namespace sim {

uint32_t Registers::Get(uint32_t device, uint32_t address) const
{
    const Address where{device, address};
    if (const auto fixed = m_fixed.find(where); fixed != m_fixed.end())
        return fixed->second;
    const auto written = m_values.find(where);
    return written == m_values.end() ? 0 : written->second;
}

void Registers::Set(uint32_t device, uint32_t address, uint32_t value)
{
    // A fixed register takes the write too: All() then shows the new value, while Get goes on
    // answering with the fixed one.
    m_values[{device, address}] = value;
}

void Registers::Fix(uint32_t device, uint32_t address, uint32_t value)
{
    m_fixed[{device, address}] = value;
}

bool Registers::IsFixed(uint32_t device, uint32_t address) const
{
    return m_fixed.contains({device, address});
}

void Registers::Forget(uint32_t device)
{
    std::erase_if(m_values, [&](const auto& entry) { return entry.first.first == device; });
}

void Registers::ForgetAll()
{
    m_values.clear();
}

}
