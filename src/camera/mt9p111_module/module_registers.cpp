/*
 * Passes reads, writes and register programs on to the chip, throws kFailure when an access fails,
 * and keeps SensorTiming in step with the words that are written. Write is the point where the
 * timing learns of a value, so Modify and the 16-bit writes and changes of Run are led through it,
 * while byte accesses go straight to the chip. The waiting methods share one polling loop, which
 * works on the word or the byte view of the chip.
 */
#include "camera/mt9p111_module/module_registers.h"

#include "base/errors.h"
#include "oslib/stopwatch.h"
#include "platform/system.h"

namespace mt9p111 {

namespace {

void Expect(int code)
{
    Require(code == kSuccess, kFailure);
}

}

// Recomputes pixel clock and line time after a write to one of these registers; other addresses
// return before that. With Pll 0x0321 the PLL runs at 33 * 48 MHz / 4 = 396 MHz. A divider of
// 0x7C46 has the bit 0x1000 and the divisor 7, so pixelHz is 2 * 396 / 7 = 113.1 MHz.
void SensorTiming::Follow(uint32_t address, uint16_t value)
{
    constexpr double kPllInputHz = 48e6;
    constexpr uint32_t kMultiplier = 0xFF, kInputDivider = 0x2F; // of the PLL
    constexpr uint32_t kDivides = 0x1000, kDivisor = 0x0F;

    switch (address) {
    case reg::Pll:
        pll = value;
        break;
    case reg::PixelDivider:
    case reg::PreviewPixelDivider:
        divider = value;
        break;
    case reg::LineLength:
    case reg::PreviewLineLength:
        lineClocks = value;
        break;
    case reg::FrameLength:
    case reg::PreviewFrameLength:
        frameLines = value;
        break;
    case reg::LongestFrame:
        mostFrameLines = value;
        break;
    default:
        return;
    }
    const double pllHz = (pll & kMultiplier) * kPllInputHz / ((pll >> 8 & kInputDivider) + 1);
    pixelHz = 2 * pllHz / (divider & kDivides ? (divider & kDivisor) + 1 : 1);
    // Until a PLL multiplier has been written the clock is 0, and the line time keeps its value
    // instead of being divided by it.
    if (pixelHz > 0)
        lineSeconds = lineClocks / pixelHz;
}

uint16_t ModuleRegisters::Read(uint32_t address) const
{
    uint16_t value = 0;
    Expect(m_chip.Read(address, &value));
    return value;
}

uint8_t ModuleRegisters::ReadByte(uint32_t address) const
{
    uint8_t value = 0;
    Expect(m_chip.Bytes().Read(address, &value));
    return value;
}

void ModuleRegisters::Write(uint32_t address, uint32_t value)
{
    const int code = m_chip.Write(address, value);
    m_timing.Follow(address, static_cast<uint16_t>(value)); // it may have arrived though it failed
    Expect(code);
}

void ModuleRegisters::WriteByte(uint32_t address, uint32_t value)
{
    Expect(m_chip.Bytes().Write(address, value));
}

void ModuleRegisters::Modify(uint32_t address, uint32_t clear, uint32_t set)
{
    // A bit in both masks ends up set, and a failed read throws before anything is written.
    Write(address, (Read(address) & ~clear) | set);
}

void ModuleRegisters::ModifyByte(uint32_t address, uint32_t clear, uint32_t set)
{
    Expect(m_chip.Bytes().Modify(address, clear, set));
}

void ModuleRegisters::Run(std::span<const Step> program)
{
    for (const Step& step : program) {
        if (!step.byte && step.kind == Step::Kind::Write)
            Write(step.address, step.value);
        else if (!step.byte && step.kind == Step::Kind::Modify)
            Modify(step.address, step.mask, step.value);
        else
            Expect(m_chip.Run({step}));
    }
}

void ModuleRegisters::WriteBytes(uint32_t address, std::span<const uint8_t> values)
{
    for (const uint8_t value : values)
        WriteByte(address++, value);
}

void ModuleRegisters::Await(uint32_t address, uint32_t mask, uint32_t value, uint32_t limitMs) const
{
    AwaitOn(m_chip, address, mask, value, limitMs);
}

void ModuleRegisters::AwaitTaken(uint32_t address, uint32_t limitMs) const
{
    AwaitOn(m_chip.Bytes(), address, 0xFF, 0, limitMs);
}

void ModuleRegisters::AwaitOn(const Chip& chip, uint32_t address, uint32_t mask, uint32_t value,
                              uint32_t limitMs)
{
    constexpr uint32_t kPauseMs = 30;
    constexpr int kMostLost = 10; // in a row: the camera is away
    const oslib::Stopwatch watch;
    int lost = 0;
    for (;;) {
        uint32_t found = 0;
        if (chip.Read(address, &found) != kSuccess)
            ++lost;
        else if ((found & mask) == value)
            return;
        else
            lost = 0;
        // Tested after the read, so even a limit of 0 ms reads once. Ten lost answers in a row end
        // the wait after nine pauses, about 270 ms plus the accesses.
        Require(lost < kMostLost && watch.ElapsedMs() < limitMs, kFailure);
        platform::SleepMs(kPauseMs);
    }
}

}
