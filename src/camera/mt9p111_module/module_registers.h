// Access to the module's registers, and what their values make of its timing.
#pragma once

#include "camera/classic/chip.h"
#include "camera/mt9p111_module/registers.h"

#include <cstdint>
#include <span>

namespace mt9p111 {

// The module's clock and the length of its lines and frames, from the values that were written last.
struct SensorTiming
{
    uint32_t pll = 0, divider = 0;
    uint32_t lineClocks = 0, frameLines = 0, mostFrameLines = 0;
    double pixelHz = 0, lineSeconds = 0;

    void Follow(uint32_t address, uint16_t value);
};

// Values have 16 bits unless it says byte. A failed access throws kFailure.
class ModuleRegisters
{
public:
    using Step = Chip::Step;

    explicit ModuleRegisters(CDrvRegisterIO& bus) : m_chip(bus, 60, Chip::Bits::k16, Chip::Bits::k16) {}

    uint16_t Read(uint32_t address) const;
    uint8_t ReadByte(uint32_t address) const;
    void Write(uint32_t address, uint32_t value);
    void WriteByte(uint32_t address, uint32_t value);
    void Modify(uint32_t address, uint32_t clear, uint32_t set);
    void ModifyByte(uint32_t address, uint32_t clear, uint32_t set);
    void Run(std::span<const Step> program);
    void Run(std::initializer_list<Step> program) { Run(std::span(program)); }

    void WriteBytes(uint32_t address, std::span<const uint8_t> values); // to one register after the other

    // They go on after a lost answer, and throw kFailure when the time is over or the camera away.
    void Await(uint32_t address, uint32_t mask, uint32_t value, uint32_t limitMs) const;
    void AwaitTaken(uint32_t address, uint32_t limitMs) const; // an order in a byte, which is 0 then

    const SensorTiming& Timing() const { return m_timing; }

private:
    static void AwaitOn(const Chip& chip, uint32_t address, uint32_t mask, uint32_t value, uint32_t limitMs);

    Chip m_chip;
    SensorTiming m_timing;
};

constexpr Chip::Step Byte(uint32_t address, uint32_t value)
{
    return Chip::Step{address, value}.AsByte();
}

}
