#include "base/errors.h"
#include "camera/classic/national.h"
#include "camera/factors.h"
#include "link/control.h"

#include <algorithm>
#include <cmath>

namespace {

enum Address : uint8_t
{
    ClockControl = 0x05,
    Power = 0x06,
    Output = 0x09,
    RowMode = 0x11,
    ColumnMode = 0x13,
    ShutterHigh = 0x24,
    ShutterLow = 0x25,
    Trigger = 0x30,
    BlackControl = 0x40,
    BlackOffset = 0x41,
    MasterGain = 0x42,
    RedGain = 0x43,
    GreenGain = 0x44,
    BlueGain = 0x45,
    ManualBlack = 0x46, // and three more
};

constexpr uint8_t kAsleep = 0x01;                  // in Power
constexpr uint8_t kRestart = 0x01, kBoost = 0x08;  // in Output
constexpr uint8_t kBinned = 0x01, kSkipped = 0x02; // in RowMode and ColumnMode
constexpr uint8_t kUpright = 0x04;                 // in ColumnMode, too
constexpr uint8_t kWaitsForTrigger = 0x20;
constexpr uint8_t kAutomaticBlack = 0x05, kManualBlackLevel = 0x08;

constexpr uint32_t kMostBlankRows = 32700, kMostShutterRows = 1031;
constexpr uint32_t kHighestGain = 127; // each step is an eighth of a decibel

constexpr NationalModel kModel{
    .colors = {{
        {{1.375, -0.25, -0.125, -0.25, 1.375, -0.125, -0.125, -0.25, 1.375}, 11, 0, 11},
        {{1.2, -0.08, -0.12, -0.43, 1.74, -0.31, -0.2, -0.55, 1.75}, 15, 0, 22},
        {{1.03, -0.05, 0.02, -0.45, 1.7, -0.25, -0.2, -0.55, 1.75}, 7, 0, 24},
    }},
};

}

National9648::National9648(uint16_t sensorId, CDriverBase& device) : NationalSensor(sensorId, device, kModel)
{
}

int National9648::InitSensor(uint32_t)
{
    constexpr uint16_t kOlderColor = 6;
    const bool color = IsColor();
    m_blackOffset = color ? 18 : 9;
    int code = m_chip.Run({
        {0x50, 0x08},
        {0x51, 0x08},
        {0x52, 0x00},
        {0x53, 0x0F},
        {0x54, 0xB0},
        {0x55, 0x00},
        {Power, 0x00},
        {Output, 0x07},
        {ShutterHigh, 0x00},
        {ShutterLow, 0x00},
        {0x31, 0x00},
        {0x32, 0x00},
        {ManualBlack, 0x80},
        {ManualBlack + 1, 0x80},
        {ManualBlack + 2, 0x80},
        {ManualBlack + 3, 0x80},
        {0x83, color ? 12u : 5u},
        {BlackOffset, m_blackOffset},
        {0x10, color},
    });
    uint16_t version = 0;
    if (code == kSuccess && color)
        code = ReadSensorRegisterWord(&version);
    if (code != kSuccess)
        return code;
    return m_chip.Write(0x4A, !color ? 0x00 : version == kOlderColor ? 0x9E : 0x6B);
}

int National9648::BeginStandby()
{
    return m_chip.Modify(Power, 0, kAsleep);
}

int National9648::EndStandby()
{
    return m_chip.Run({Chip::Step::Modify(Power, kAsleep, 0), Chip::Step::Modify(Output, 0, kRestart)});
}

int National9648::SetTriggerMode(uint32_t triggered)
{
    if (triggered && m_shutterRows != 0)
        return kInvalidExposure;
    const int code = m_chip.Write(Trigger, triggered ? kWaitsForTrigger : 0);
    if (code == kSuccess)
        m_triggered = triggered != 0;
    if (triggered)
        LetFramesPass(1);
    return code;
}

// ---- Timing

ClockRange National9648::GetClockRange() const
{
    return {m_factorX > 1 ? 8u : 5u, 27};
}

int National9648::ApplyPixelClock(uint32_t clock, uint32_t)
{
    constexpr uint8_t kPause = 0x04;
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    CaptureHold hold(m_device.link);
    int code = m_chip.Write(ClockControl, kPause);
    if (code == kSuccess)
        code = ClassicSensor::ApplyPixelClock(clock, 0);
    return code == kSuccess ? m_chip.Run({{ClockControl, 0}, {BlackOffset, m_blackOffset}}) : code;
}

RowTiming National9648::Timing(const Rect& area) const
{
    return {.rowClocks = area.width() + 183.0,
            .readRows = area.height(),
            .minBlank = ByTimingLevel(94, 36),
            .maxBlank = kMostBlankRows,
            .maxShutter = std::min(area.height() + m_blankRows, kMostShutterRows),
            .zeroFollowsFrame = true};
}

int National9648::WriteBlankRows(uint32_t rows)
{
    return m_chip.Run({{0x20, rows >> 7}, {0x31, rows >> 7}, {0x21, rows & 0x7F}, {0x32, rows & 0x7F}});
}

int National9648::WriteShutterRows(uint32_t rows)
{
    return m_chip.Run({{ShutterHigh, rows >> 7}, {ShutterLow, rows & 0x7F}});
}

// Triggered, the sensor exposes for the time of a frame. Asking for no less changes nothing, as a new start
// does.
int National9648::SetExposure(double ms, const Now& now, double* reached)
{
    if (!m_triggered)
        return NationalSensor::SetExposure(ms, now, reached);
    if (const int code = GetExposure(now, reached); code != kSuccess || ms == 0 || ms >= *reached)
        return code;
    return Give(reached, -1, kFailure);
}

int National9648::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    *delay = *duration = 0;
    if (now.clock == 0)
        return kFailure;
    const RowTiming timing = Timing(now.rect);
    FlashWindow window{};
    const int code = RollingFlashWindow(timing.rowClocks / now.clock, now.rect.height(),
                                        ExposedRows(timing, now.rect), 0, true, &window);
    *delay = window.delay;
    *duration = window.duration;
    return code;
}

// ---- Area

int National9648::SetAoi(const Rect& area, bool)
{
    if (!IsWindowValid(area) || area.width() == 1 || area.height() == 1 || area.x0 % 4 != 0)
        return kInvalidParameter;
    const uint32_t top = area.y0 * m_factorY, bottom = (area.y1 + 1) * m_factorY - 1;
    const uint32_t left = area.x0 * m_factorX, right = (area.x1 + 1) * m_factorX; // one column more
    return FinishWindow(m_chip.Run({
        {0x19, top >> 3},
        {0x1A, bottom >> 3},
        {0x1C, left >> 3},
        {0x1D, right >> 3},
        {0x1B, (top & 7) << 3 | (bottom & 7)},
        {0x1E, (left & 4) << 3 | (right & 7)},
    }));
}

int National9648::SetBinning(uint32_t mode)
{
    return Reduce(mode, kBinned);
}

int National9648::SetSubsampling(uint32_t mode)
{
    return Reduce(mode, kSkipped);
}

int National9648::Reduce(uint32_t mode, uint32_t how)
{
    const uint32_t x = camera::FactorX(mode), y = camera::FactorY(mode);
    if (x > 1 && m_device.link.GetPixelClock() < 4 * x)
        return kInvalidPixelClock;
    const auto reduce = [how](uint8_t address, uint32_t factor) {
        return Chip::Step::Modify(address, kBinned | kSkipped, factor > 1 ? how : 0);
    };
    const int code = m_chip.Run({reduce(RowMode, y), reduce(ColumnMode, x)});
    if (code != kSuccess)
        return code;
    m_factorX = x;
    m_factorY = y;
    return kSuccess;
}

int National9648::MirrorColumns(bool mirrored)
{
    return m_chip.Modify(ColumnMode, kUpright, mirrored ? 0 : kUpright);
}

// ---- Levels

int National9648::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    int code = kSuccess;
    const auto write = [&](uint32_t gain, uint8_t address) {
        if (code == kSuccess && gain != camera::kKeep)
            code = m_chip.Write(address, std::min(gain * 128 / 100, kHighestGain));
    };
    if (IsColor()) {
        write(*red, RedGain);
        write(*green, GreenGain);
        write(*blue, BlueGain);
    } else
        write(*master, MasterGain);
    if (code == kSuccess)
        code = m_chip.Write(BlackOffset, m_blackOffset);
    if (code != kSuccess)
        return code;
    if (IsColor())
        *master = 0;
    else
        *red = *green = *blue = 0;
    return kSuccess;
}

int National9648::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                  uint32_t* blue)
{
    const double factor = std::pow(10, std::min(gain * 128 / 100, kHighestGain) * 0.125 / 20);
    *master = IsColor() ? 100 : static_cast<uint32_t>(factor * 100);
    *red = *green = *blue = IsColor() ? static_cast<uint32_t>(factor * 100 + 0.5) : 100;
    return kSuccess;
}

int National9648::SetGainBoost(uint32_t on)
{
    return m_chip.Modify(Output, kBoost, on == 1 ? kBoost : 0);
}

// An offset alone goes to the registers of the mode that the sensor has.
int National9648::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    uint8_t mode = automatic ? kAutomaticBlack : kManualBlackLevel;
    int code =
        automatic == camera::kKeep ? m_chip.Read(BlackControl, &mode) : m_chip.Write(BlackControl, mode);
    if (code != kSuccess || offset == camera::kKeep)
        return code;
    if (mode == kManualBlackLevel) {
        const uint32_t level = (offset ^ 0x80) & 0xFF;
        return m_chip.Run({{ManualBlack, level},
                           {ManualBlack + 1, level},
                           {ManualBlack + 2, level},
                           {ManualBlack + 3, level}});
    }
    code = m_chip.Write(BlackOffset, offset);
    if (code == kSuccess)
        m_blackOffset = offset;
    return code;
}
