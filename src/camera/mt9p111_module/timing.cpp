// Pixel clock, frame rate and exposure.
#include "camera/mt9p111_module/mt9p111.h"

#include "camera/mt9p111_module/clock_settings.h"
#include "camera/truncate.h"

#include <algorithm>

using namespace mt9p111;
using Step = Chip::Step;

namespace {

constexpr double kLongestFrame = 1.17; // s
constexpr double kNoTime = 1e-12;
constexpr uint32_t kShortestExposure = 4; // lines

}

// ---- Pixel clock

int MT9P111::ApplyPixelClock(uint32_t clock, uint32_t)
{
    uint32_t lowest = 0, highest = 0;
    GetPixelClockRange(&lowest, &highest);
    if (clock < lowest || clock > highest)
        return kInvalidParameter;
    const bool jpeg = m_set.output == Output::Jpeg;
    // If ApplyClock fails, m_set.pixelClock still holds the clock before, and the second Guarded
    // call goes back to it. The frame length has to be settled by ReachSlowestRate before
    // RenewLongestExposure runs, the same order as in SetFrameRate.
    const int result = Guarded([&] {
        ApplyClock(clock, jpeg);
        m_set.pixelClock = clock;
        m_device.link.SetPixelClock(clock);
        ReachSlowestRate();
        RenewLongestExposure();
    });
    if (result != kSuccess)
        Guarded([&] { ApplyClock(m_set.pixelClock, jpeg); });
    return result;
}

int MT9P111::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = kPixelClocks[0];
    *maximum = kPixelClocks[std::size(kPixelClocks) - 1];
    return kSuccess;
}

int MT9P111::GetPixelClockCount(uint32_t* count)
{
    return Give(count, std::size(kPixelClocks));
}

int MT9P111::GetPixelClockList(uint32_t* clocks)
{
    if (!clocks)
        return kFailure;
    std::ranges::copy(kPixelClocks, clocks);
    return kSuccess;
}

void MT9P111::ApplyClock(uint32_t clock, bool jpeg)
{
    constexpr uint32_t kBypass = 0x0001, kLocked = 0x8000; // of ClockBypass
    constexpr uint32_t kHoldsOutput = 0x0400, kDivider = 0x0FFF;
    const auto setting = FindClockSetting(FormatId(), clock, jpeg);
    // Checked ahead of the first register write, so a format and clock without a setting leave the
    // module as it was.
    Require(setting.has_value(), kFailure);
    const uint32_t line = setting->lineLength;
    // The hold follows the output mode in m_set, while the jpeg argument picks the setting; a
    // caller may pass a mode that differs from m_set.
    const bool holds = m_set.output == Output::Jpeg;
    if (holds)
        m_registers.Modify(reg::OutputHold, 0, kHoldsOutput);
    // The bypass bit is set before the PLL and dividers change and cleared once they are all
    // written. Modify takes the bits to clear first, then those to set.
    m_registers.Run({
        Step::Modify(reg::ClockBypass, 0, kBypass),
        {reg::Pll, setting->pll},
        Step::Modify(reg::ClockDividers, 0x00FF, setting->dividers),
        Step::Modify(reg::PixelDivider, kDivider, setting->pixelDivider),
        Step::Modify(reg::PreviewPixelDivider, kDivider, setting->pixelDivider),
        Step::Modify(reg::CapturePixelDivider, kDivider, setting->pixelDivider),
        {reg::LineLength, line},
        {reg::PreviewLineLengths, line},
        {reg::PreviewLineLengths + 2, line},
        {reg::PreviewLineLength, line},
        {reg::OutputClock, setting->outputClock},
        Step::Modify(reg::ClockBypass, kBypass, 0),
        Step::Wait(30), // until then it may still tell of the clock before
        Step::Poll(reg::ClockBypass, kLocked, kLocked, 100, 30),
    });
    if (holds)
        m_registers.Modify(reg::OutputHold, kHoldsOutput, 0);
}

// ---- Frame rate

int MT9P111::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    // The range is in seconds per frame, not in frames per second. The maximum is cut to 1.17 s
    // but raised again to the minimum, so the range can't turn upside down when even the shortest
    // frame takes longer.
    const double line = Timing().lineSeconds;
    *minimum = ShortestFrame() * line;
    *maximum = std::max(std::min(Timing().mostFrameLines * line, kLongestFrame), *minimum);
    *increment = line;
    return kSuccess;
}

int MT9P111::GetDefaultFrameRate(double* fps)
{
    return Give(fps, m_set.output == Output::Jpeg ? 15 : 13.56);
}

int MT9P111::GetFrameRate(const Now&, double* fps)
{
    return Give(fps, FrameRate());
}

double MT9P111::FrameRate() const
{
    const double seconds = Timing().frameLines * Timing().lineSeconds;
    return seconds > kNoTime ? 1 / seconds : 0;
}

int MT9P111::SetFrameRate(double fps, const Now&, double* reached)
{
    *reached = 0;
    // Kept because ProgramFrameRate may have written a new length before a later step fails; the
    // old one is then written back.
    const uint32_t before = Timing().frameLines;
    const int code = Guarded([&] {
        *reached = ProgramFrameRate(fps);
        RenewLongestExposure();
    });
    if (code != kSuccess) {
        *reached = 0;
        Guarded([&] { WriteFrameLength(before); });
    }
    return code;
}

double MT9P111::ProgramFrameRate(double fps)
{
    const double line = Timing().lineSeconds;
    Require(line > kNoTime, kFailure);
    // With lines of 50 µs, 10 fps give 0.1 s and 2000 lines, and 0.5 fps are cut from 2 s to 1.17
    // s, 23400 lines, before the sensor's own limits apply. 0 fps divide to infinity and also end
    // at 1.17 s.
    const double seconds = std::min(1 / fps, kLongestFrame);
    const uint32_t lines =
        std::clamp(camera::ToU32(seconds / line + 0.5), ShortestFrame(), Timing().mostFrameLines);
    WriteFrameLength(lines);
    // Computed from the timing after the write, so the caller gets the rate of whole lines and not
    // the one asked for.
    return m_set.frameRate = FrameRate();
}

void MT9P111::WriteFrameLength(uint32_t lines)
{
    m_registers.Run({
        {reg::FrameLength, lines},
        {reg::PreviewFrameLength, lines},
        {reg::ShortestFrame, lines},
        {reg::PreviewFrameLength2, lines},
    });
}

void MT9P111::ReachSlowestRate()
{
    // A slower clock stretches each line, so an unchanged number of lines can exceed 1.17 s, which
    // is below about 0.855 fps.
    if (FrameRate() < 1 / kLongestFrame)
        ProgramFrameRate(1 / kLongestFrame);
}

// ---- Exposure

int MT9P111::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&)
{
    // Exposure moves in whole lines within the current frame: 2000 lines of 50 µs allow 0.2 to 100
    // ms. A new frame rate therefore moves the maximum.
    const double lineMs = Timing().lineSeconds * 1000;
    *minimum = kShortestExposure * lineMs;
    *maximum = Timing().frameLines * lineMs;
    *increment = lineMs;
    return kSuccess;
}

int MT9P111::GetExposure(const Now&, double* ms)
{
    *ms = -1;
    return Guarded([&] { *ms = ReadExposure(); });
}

int MT9P111::SetExposure(double ms, const Now&, double* reached)
{
    *reached = -1;
    return Guarded([&] { *reached = m_set.autoExposure ? ReadExposure() : ProgramExposure(ms); });
}

double MT9P111::ReadExposure()
{
    // Under automatic exposure the module picks the lines, so they are read back, and m_set keeps
    // the latest value.
    if (m_set.autoExposure)
        m_set.exposureLines = m_registers.Read(reg::ManualLines);
    return ExposureMs();
}

// 0 ms stand for the whole frame.
uint32_t MT9P111::ExposureLines(double ms) const
{
    const double line = Timing().lineSeconds;
    Require(line > kNoTime, kFailure);
    const uint32_t frame = Timing().frameLines;
    // At 50 µs a line, 10 ms become 200 lines, and 0.1 ms, being 2 lines, is raised to 4. Anything
    // longer than the frame is cut to it.
    return ms == 0 ? frame : std::clamp(camera::ToU32(ms / 1000 / line + 0.5), kShortestExposure, frame);
}

double MT9P111::ProgramExposure(double ms)
{
    // Leaves the registers to the automatic control and hands the wish back unchanged.
    if (m_set.autoExposure)
        return ms;
    m_set.exposureLines = ExposureLines(ms);
    m_registers.Run({{reg::ManualLines, m_set.exposureLines}, {reg::ExposureLines, m_set.exposureLines}});
    return ExposureMs();
}

// The lines that take as long as those did before the clock or the length of a line changed.
uint32_t MT9P111::SameExposure(uint32_t lines, const SensorTiming& before) const
{
    // 1000 lines of 40 µs become 800 lines of 50 µs. The result is capped at 65535 but not at the
    // frame length.
    const uint32_t same = camera::ToU32(lines * before.lineSeconds / Timing().lineSeconds + 0.5);
    return std::min<uint32_t>(same, UINT16_MAX);
}
