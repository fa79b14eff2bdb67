#include "base/errors.h"
#include "camera/classic/national.h"
#include "camera/factors.h"
#include "link/control.h"
#include "platform/system.h"

#include <algorithm>

namespace {

enum Address : uint8_t
{
    TakeOver = 0x00, // 1: the sensor takes over what was written
    Correction = 0x02,
    Skipping = 0x03,
    ClockDivider = 0x05,
    GainControl = 0x06,
    Trigger = 0x09,
    ShutterHigh = 0x13,
    ShutterLow = 0x14,
    BlankingHigh = 0x17,
    BlankingLow = 0x18,
    MasterGain = 0x19,
    BlueGain = 0x1A,
    GreenGain = 0x1B,
    RedGain = 0x1C,
    BlackOffset = 0x2B,
};

constexpr uint8_t kManualBlackLevel = 0x10, kCorrectsPixels = 0x20, kIsBusy = 0x80; // in Correction
constexpr uint8_t kDividesClock = 0x80; // in ClockDivider, with the divisor
constexpr uint8_t kGainBoost = 0x10;
constexpr uint8_t kWaitsForTrigger = 0x05;

constexpr uint32_t kClocksInRow = 780; // whatever the window is
constexpr uint32_t kMostRows = 4095;
constexpr uint32_t kFirstPixel = 8; // of columns and rows

constexpr NationalModel kModel{
    .colors = {{
        {{1.375, -0.25, -0.125, -0.25, 1.375, -0.125, -0.125, -0.25, 1.375}, 3, 0, 2},
        {{1.3, -0.22, -0.08, -0.3, 1.5, -0.2, -0.3, -0.6, 1.9}, 5, 0, 5},
        {{1.1, -0.1, 0.0, -0.49, 1.64, -0.15, -0.09, -0.93, 2.02}, 1, 0, 7},
    }},
};

}

National9628::National9628(uint16_t sensorId, CDriverBase& device) : NationalSensor(sensorId, device, kModel)
{
}

int National9628::InitSensor(uint32_t)
{
    using Step = Chip::Step;
    constexpr uint8_t kMonoOutput = 0x06;
    return m_chip.Run({
        {Correction, IsColor() ? 0x10u : 0x15u},
        {GainControl, 0x40},
        {0x07, 0x10},
        {0x08, 0x00},
        {0x15, 0x00},
        {0x16, 0x00},
        {0x27, 0x00},
        {0x28, 0x00},
        {0x29, 0x00},
        {0x2A, 0x00},
        Step::Modify(0x0D, 0, 0x80),
        {Trigger, 0x00},
        Step::Modify(0x04, kMonoOutput, IsColor() ? 0 : kMonoOutput),
        Step::Modify(ClockDivider, 0, kDividesClock),
    });
}

// The sensor comes to rest with a clock of its own, then goes on with the usual one.
int National9628::EndStandby()
{
    constexpr uint32_t kRestClock = 28;
    const uint32_t clock = m_device.link.GetPixelClock();
    int code = kSuccess;
    {
        CaptureHold hold(m_device.link);
        code = ClassicSensor::ApplyPixelClock(kRestClock, 0);
        if (code == kSuccess)
            code = m_chip.Write(ClockDivider, kDividesClock | 2);
    }
    if (code == kSuccess)
        code = AwaitRest();
    const int clocked = ApplyPixelClock(clock, 1);
    return code != kSuccess ? code : clocked;
}

int National9628::AwaitRest()
{
    constexpr uint32_t kTries = 1500, kPauseMs = 20;
    int code = kFailure;
    for (uint32_t n = 0; n < kTries; ++n) {
        uint8_t state = 0;
        code = m_chip.Read(Correction, &state);
        if (code == kSuccess && !(state & kIsBusy))
            return kSuccess;
        platform::SleepMs(kPauseMs);
    }
    return code != kSuccess ? code : kFailure;
}

int National9628::SetTriggerMode(uint32_t triggered)
{
    CaptureHold hold(m_device.link);
    const int code = m_chip.Write(Trigger, triggered ? kWaitsForTrigger : 0);
    if (triggered)
        LetFramesPass(2);
    return code;
}

// ---- Timing

ClockRange National9628::GetClockRange() const
{
    return {m_factorX > 1 ? 10u : 5u, 14};
}

// The sensor divides what it gets.
int National9628::ApplyPixelClock(uint32_t clock, uint32_t)
{
    CaptureHold hold(m_device.link);
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    const uint32_t divisor = clock <= 6 ? 4 : 2;
    const int code = ClassicSensor::ApplyPixelClock(divisor * clock, 0);
    return code == kSuccess ? m_chip.Write(ClockDivider, kDividesClock | divisor) : code;
}

RowTiming National9628::Timing(const Rect& area) const
{
    return {.rowClocks = kClocksInRow,
            .readRows = area.height(),
            .minBlank = ByTimingLevel(32, 21),
            .maxBlank = kMostRows,
            .maxShutter = std::min(area.height() + m_blankRows, kMostRows),
            .zeroFollowsFrame = true};
}

int National9628::WriteBlankRows(uint32_t rows)
{
    CaptureHold hold(m_device.link);
    return m_chip.Run({{BlankingHigh, rows >> 8}, {BlankingLow, rows & 0xFF}, {TakeOver, 1}});
}

int National9628::WriteShutterRows(uint32_t rows)
{
    const int code = m_chip.Run({{ShutterHigh, rows >> 8}, {ShutterLow, rows & 0xFF}, {TakeOver, 1}});
    LetFramesPass(2);
    return code;
}

// ---- Area

int National9628::SetAoi(const Rect& area, bool)
{
    constexpr uint32_t kLeastRight = 62;
    if (!IsWindowValid(area) || area.width() == 1 || area.height() == 1 || area.x1 < kLeastRight)
        return kInvalidParameter;
    CaptureHold hold(m_device.link);
    return FinishWindow(WriteWindow(area));
}

// The lowest bits of all four corners share registers.
int National9628::WriteWindow(const Rect& area)
{
    const auto last = [](uint32_t first, uint32_t size, uint32_t factor) {
        return factor * (first + size) - (factor > 1 ? 2 : 1) + kFirstPixel;
    };
    const uint32_t left = m_factorX * area.x0 + kFirstPixel, right = last(area.x0, area.width(), m_factorX);
    const uint32_t top = m_factorY * area.y0 + kFirstPixel, bottom = last(area.y0, area.height(), m_factorY);
    const uint32_t lowRows = (bottom & 1) << 1 | (top & 1);
    return m_chip.Run({
        Chip::Step::Modify(0x12, 0x3F, (right & 3) << 4 | (left & 3) << 2 | lowRows),
        {0x0E, top >> 1},
        {0x0F, bottom >> 1},
        {0x10, left >> 2},
        {0x11, right >> 2},
        {0x0B, top >> 1},
        {0x0C, bottom >> 1},
        {0x0D, 0x80 | lowRows},
        {TakeOver, 1},
    });
}

int National9628::SetSubsampling(uint32_t mode)
{
    constexpr uint32_t kMono = 0x80, kHalfRows = 0x10, kHalfColumns = 0x20, kLeastClock = 10;
    const uint32_t x = camera::FactorX(mode), y = camera::FactorY(mode);
    if (x > 1 && m_device.link.GetPixelClock() < kLeastClock)
        return kInvalidPixelClock;
    const int code = m_chip.Write(Skipping, (IsColor() ? 0 : kMono) | (y > 1 ? kHalfRows : 0) |
                                                (x > 1 ? kHalfColumns : 0));
    if (code != kSuccess)
        return code;
    m_factorX = x;
    m_factorY = y;
    return kSuccess;
}

int National9628::GetSubsamplingFactor(uint32_t* kind)
{
    const bool onlyColumns = m_factorX > 1 && m_factorY == 1;
    return Give(kind, onlyColumns ? 1 : facts.subsamplingKind);
}

// ---- Levels

int National9628::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    using camera::kKeep;
    int code = m_chip.Write(TakeOver, 1);
    const auto write = [&](uint32_t gain, uint8_t address, uint32_t value) {
        if (code == kSuccess && gain != kKeep)
            code = m_chip.Write(address, value);
    };
    if (!IsColor()) { // the lower half of the range is in one register, the upper half in the other
        write(*master, MasterGain, std::min((std::max(*master, 50u) - 50) * 62 / 50 + 1, 63u));
        write(*master, GreenGain, std::min(*master * 127 / 50, 127u));
        if (code == kSuccess)
            *red = *green = *blue = 0;
        return code;
    }
    write(*master, MasterGain, *master * 62 / 100 + 1);
    write(*red, RedGain, *red * 127 / 100);
    write(*green, GreenGain, *green * 127 / 100);
    write(*blue, BlueGain, *blue * 127 / 100);
    return code;
}

int National9628::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                  uint32_t* blue)
{
    const auto coarse = [](uint32_t value) { return (value * 0.07032 + 1) / 1.07032; };
    const auto fine = [](uint32_t value) { return value * 0.03125 + 1; };
    const auto percent = [](double factor) { return static_cast<uint32_t>(factor * 100 + 0.5); };
    if (IsColor()) {
        *master = percent(coarse(gain * 62 / 100 + 1));
        *red = *green = *blue = percent(fine(gain * 127 / 100));
        return kSuccess;
    }
    *master = gain <= 50 ? percent(coarse(1) * fine(gain * 127 / 50))
                         : percent(coarse((gain - 50) * 62 / 50 + 1) * fine(127));
    *red = *green = *blue = 100;
    return kSuccess;
}

int National9628::SetGainBoost(uint32_t on)
{
    return m_chip.Modify(GainControl, kGainBoost, on == 1 ? kGainBoost : 0);
}

int National9628::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    int code = kSuccess;
    if (automatic != camera::kKeep)
        code =
            m_chip.Run({Chip::Step::Modify(Correction, kManualBlackLevel, automatic ? 0 : kManualBlackLevel),
                        {0x26, 0x3C}});
    if (code != kSuccess || offset == camera::kKeep)
        return code;
    const uint32_t value = offset <= 127 ? 255 - offset : offset + 128;
    return m_chip.Write(BlackOffset, value & 0xFE);
}

// Two thresholds of 12 bits, each in two registers.
int National9628::SetBadPixelCorrection(uint32_t mode, uint32_t thresholds)
{
    const uint32_t first = thresholds & 0xFFFF, second = thresholds >> 16;
    return m_chip.Run({
        Chip::Step::Modify(Correction, kCorrectsPixels, mode & 1 ? kCorrectsPixels : 0),
        {0x28, first << 4 & 0xFF},
        {0x27, first >> 4 & 0xFF},
        {0x2A, second << 4 & 0xFF},
        {0x29, second >> 4 & 0xFF},
    });
}
