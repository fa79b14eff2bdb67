#include "camera/classic/mt9v403.h"

#include "base/errors.h"
#include "link/control.h"
#include "link/queue.h"
#include "platform/system.h"

#include <algorithm>

namespace {

enum Address : uint8_t
{
    Control = 0x07,
    BlackLevelControl = 0x0D,
    Restart = 0x0E,
    BlackLevelOffset = 0x17,
    Gain1 = 0x2B, // blue, two greens and red
    Gain2 = 0x2C,
    Gain3 = 0x2D,
    Gain4 = 0x2E,
};

constexpr uint16_t kRunsFree = 0x0005, kWaitsForTrigger = 0x0003; // of Control
constexpr uint16_t kManualBlackLevel = 0x0002;                    // of BlackLevelControl
constexpr uint32_t kBelowMiddle = 0x40;                           // the sign of BlackLevelOffset

constexpr uint32_t kFirstColumn = 10, kFirstRow = 8;
constexpr uint32_t kExtraRows = 3; // that a window reads beside those of the image

constexpr ClockBand kClocks[]{{.minimum = 5, .maximum = 22}};
constexpr MicronModel kModel{
    .colors = {{
        {{1.375, -0.25, -0.125, -0.25, 1.375, -0.125, -0.125, -0.25, 1.375}, 0, 0, 0},
        {{1.2, -0.05, -0.15, -0.45, 1.76, -0.31, 0.0, -0.95, 1.95}, 7, 0, 7},
        {{1.05, 0.0, -0.05, -0.45, 1.75, -0.3, 0.0, -0.95, 1.95}, 0, 0, 7},
    }},
    .clocks = kClocks,
};

// Halves: the least is a factor of 1.
uint16_t GainToRegister(uint32_t gain)
{
    return static_cast<uint16_t>(std::min(gain, 100u) * 16 / 100 + 2);
}

}

MT9V403::MT9V403(uint16_t sensorId, CDriverBase& device) : MicronSensor(sensorId, device, kModel, 0x5C) {}

int MT9V403::InitSensor(uint32_t)
{
    return m_chip.Run({
        {HorizontalBlanking, 0x0000},
        {VerticalBlanking, 0x0000},
        {0x08, 0x0000},
        {ShutterWidth, 0x01F6},
        {0x10, 0x0002},
        {0x11, 0x0002},
        {0x0C, 0x0001},
    });
}

int MT9V403::SetTriggerMode(uint32_t triggered)
{
    CaptureHold hold(m_device.link);
    const int code = m_chip.Run({
        {VerticalBlanking, triggered ? 0 : m_blankRows},
        {Control, triggered ? kWaitsForTrigger : kRunsFree},
        {Restart, 1},
        {Restart, 0},
    });
    if (code == kSuccess)
        m_triggered = triggered != 0;
    return code;
}

int MT9V403::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    CaptureHold hold(m_device.link);
    const int code = ClassicSensor::ApplyPixelClock(clock, 0);
    if (const uint32_t period = m_device.link.GetFramePeriodMs())
        platform::SleepMs(std::min(period, 50u) + 10);
    return code;
}

RowTiming MT9V403::Timing(const Rect& area) const
{
    const uint32_t rows = area.height() + kExtraRows;
    return {.rowClocks = 671,
            .readRows = rows,
            .minBlank = 59,
            .maxBlank = 255,
            .minShutter = 3,
            .maxShutter = rows};
}

int MT9V403::WriteBlankRows(uint32_t rows)
{
    return MicronSensor::WriteBlankRows(m_triggered ? 0 : rows);
}

// This sensor wants the last row and column in place of a size.
int MT9V403::ProgramWindow(const Rect& area)
{
    CaptureHold hold(m_device.link);
    return WriteWindow({.row = area.y0 + kFirstRow,
                        .column = area.x0 + kFirstColumn,
                        .rows = area.y1 + kFirstRow + kExtraRows,
                        .columns = area.x1 + kFirstColumn - 1});
}

int MT9V403::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    const int code =
        IsColor()
            ? WriteGains({{Gain4, *red}, {Gain3, *green}, {Gain2, *green}, {Gain1, *blue}}, GainToRegister)
            : WriteGains({{Gain1, *master}, {Gain2, *master}, {Gain3, *master}, {Gain4, *master}},
                         GainToRegister);
    return FinishGains(code, {master, red, green, blue});
}

int MT9V403::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    return AnswerGainFactor(GainToRegister(gain) * 50u, {master, red, green, blue});
}

int MT9V403::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    int code = kSuccess;
    if (automatic != camera::kKeep)
        code = m_chip.Write(BlackLevelControl, automatic ? 0 : kManualBlackLevel);
    if (code != kSuccess || offset == camera::kKeep)
        return code;
    const uint32_t value = offset >= 128 ? (offset - 128) / 8 : (127 - offset) / 8 | kBelowMiddle;
    return m_chip.Write(BlackLevelOffset, value);
}
