/*
 * Carries register accesses to whichever link the chip was built on, SPI or the bus. Reads and
 * writes are the two primitives; Modify and Poll are built on them, and Run feeds the lines of a
 * program through RunStep to the same methods. Nothing is cached, so a Modify costs a read each
 * time. The two functions for extended registers add a bounds check and a mask on top.
 */
#include "camera/classic/chip.h"

#include "link/bus_address.h"
#include "platform/system.h"

Chip Chip::Bytes() const
{
    // Works on a copy, so the caller's chip keeps its width; over SPI the width isn't looked at.
    Chip chip = *this;
    chip.m_values = Bits::k8;
    return chip;
}

uint32_t Chip::BusAddress(uint32_t address) const
{
    return m_addresses == Bits::k16 ? address | bus_address::kOf16Bits : address;
}

int Chip::ReadWord(uint32_t address, uint32_t* value) const
{
    if (m_spi)
        return m_spi->ReadRegister(static_cast<uint16_t>(address), value);
    // An 8-bit read fills just the low byte, so high has to start at 0.
    uint8_t high = 0, low = 0;
    const int code = m_values == Bits::k8 ? m_bus->ReadRegister8(m_device, BusAddress(address), &low)
                                          : m_bus->ReadRegister16(m_device, BusAddress(address), &high, &low);
    *value = high << 8 | low;
    return code;
}

int Chip::Write(uint32_t address, uint32_t value) const
{
    if (m_spi)
        return m_spi->WriteRegister(static_cast<uint16_t>(address), value);
    const auto high = static_cast<uint8_t>(value >> 8), low = static_cast<uint8_t>(value);
    return m_values == Bits::k8 ? m_bus->WriteRegister8(m_device, BusAddress(address), low, 0)
                                : m_bus->WriteRegister16(m_device, BusAddress(address), high, low, 0);
}

int Chip::Modify(uint32_t address, uint32_t clear, uint32_t set) const
{
    uint32_t value = 0;
    const int code = Read(address, &value);
    // Clearing comes before setting: 0xF0 with clear 0x30 and set 0x10 becomes 0xD0.
    return code != kSuccess ? code : Write(address, (value & ~clear) | set);
}

int Chip::Poll(uint32_t address, uint32_t mask, uint32_t value, uint32_t tries, uint32_t ms) const
{
    // 3 tries make three reads and two waits; 0 tries give kTimeout without a read.
    for (uint32_t done = 0; done < tries; ++done) {
        if (done != 0)
            platform::SleepMs(ms);
        uint32_t found = 0;
        if (const int code = Read(address, &found); code != kSuccess)
            return code;
        if ((found & mask) == value)
            return kSuccess;
    }
    return kTimeout;
}

int Chip::RunStep(const Step& step) const
{
    switch (step.kind) {
    case Step::Kind::Write:
        return Write(step.address, step.value);
    case Step::Kind::Modify:
        // Here the step's mask holds the bits to clear.
        return Modify(step.address, step.mask, step.value);
    case Step::Kind::Poll:
        return Poll(step.address, step.mask, step.value, step.tries, step.ms);
    case Step::Kind::Wait:
        platform::SleepMs(step.ms);
        break;
    }
    return kSuccess;
}

int Chip::Run(std::span<const Step> program) const
{
    for (const Step& step : program)
        if (const int code = step.byte ? Bytes().RunStep(step) : RunStep(step); code != kSuccess)
            return code;
    return kSuccess;
}

int ReadExtended(const Chip& chip, std::span<const ExtendedRegister> table, uint32_t index, uint16_t* value)
{
    if (index >= table.size())
        return kFailure;
    const int code = chip.Read(table[index].address, value);
    if (code == kSuccess)
        *value &= table[index].mask;
    return code;
}

int WriteExtended(const Chip& chip, std::span<const ExtendedRegister> table, uint32_t index, uint16_t value)
{
    if (index >= table.size())
        return kFailure;
    const auto [address, mask] = table[index];
    // Bits outside the mask keep what the register holds.
    return chip.Modify(address, mask, value & mask);
}
