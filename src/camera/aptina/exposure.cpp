// Frame rate and exposure. Both are counted in lines.
#include "camera/aptina/aptina1590.h"

#include "camera/truncate.h"
#include "link/timing.h"

#include <algorithm>
#include <cmath>

namespace camera::aptina {

namespace {

constexpr uint32_t kLongestFrame = 65534; // lines
constexpr double kSlowestFrame = 1;       // s

// A long exposure has lines that are as long as there are many: both registers hold 16 bits.
constexpr double kMostPeriods = 65535.0 * 65532.0;

}

// ---- Lines, in pixel clocks

uint32_t CCameraAptina1590::LineLength() const
{
    const PixelClock& clock = m_set.clock;
    const uint32_t width = m_set.window.width(), factor = FactorX();
    uint32_t length = std::max(width / factor + m_limits.lineBlanking, m_limits.line);
    // Reduced lines on 8 lanes with at most 10 bits may be as short as 4000 clocks. Other lines
    // need 4760, and get the extra periods only if their columns aren't reduced.
    if (factor > 1 && clock.lanes == 8 && clock.bits <= 10)
        length = std::max(length, 4000u);
    else
        length = std::max(length + (factor > 1 ? 0 : m_set.extraPeriods), 4760u);
    if (!m_onMipi)
        return length;
    // A fixed length, whatever the window and the sensor's limits.
    if (clock.bits == 10)
        return 9212;
    constexpr uint32_t kFastClock = 260, kMipiOverhead = 47;
    // The link needs time for the whole line and its overhead: 4912 columns take at least 4959
    // clocks, and 5159 at 260 MHz.
    return std::max(length, width + kMipiOverhead) + (clock.mhz >= kFastClock ? 200 : 0);
}

uint32_t CCameraAptina1590::LongLineLength() const
{
    // The exposure in clocks is split into a square of lines and clocks per line: 1000 ms at 100
    // MHz are 10^8 clocks, so 10000. The upper limit gives 65533, which leaves room for the 2
    // lines that ExposureLines adds.
    return ToU32(std::sqrt(std::min(m_set.exposure * m_set.clock.mhz * 1000, kMostPeriods)));
}

// ---- Frames

uint32_t CCameraAptina1590::ShortestFrame() const
{
    return m_set.window.height() + m_limits.frameBlanking + 1;
}

uint32_t CCameraAptina1590::FrameLines(double fps) const
{
    const double seconds = std::min(LineMs() / 1000 * kLongestFrame, kSlowestFrame);
    const uint32_t longest = ToU32(seconds * 1000 / LineMs());
    // Rounded to the nearest line, then limited; the shortest frame has the last word. With lines
    // of 4800 clocks at 144 MHz, 5 frames per second make 6000 lines, and the limit of 1 s lies at
    // about 30000.
    return std::max(std::min(ToU32(1000 / (fps * LineMs()) + 0.5), longest), ShortestFrame());
}

uint32_t CCameraAptina1590::LongFrameLines() const
{
    constexpr uint32_t kTriggerLines = 28;
    const bool waitsForAllRows = m_set.triggered && m_canStartTogether;
    // When all rows begin together after a trigger, the rows of the image are counted on top of
    // the exposure.
    return ExposureLines() +
           (waitsForAllRows ? kTriggerLines + m_set.extraPeriods + m_set.window.height() : 0);
}

double CCameraAptina1590::FrameRate() const
{
    if (m_set.longExposure)
        return m_set.clock.mhz * 1e6 / (double(LongFrameLines()) * LongLineLength());
    return 1000 / (FrameLines(m_set.frameRate) * LineMs());
}

VY_RANGE_D CCameraAptina1590::FrameTimes() const
{
    // A long exposure alone decides the frame time, so the range is a single value without a step.
    if (m_set.longExposure)
        return {1 / FrameRate(), 1 / FrameRate(), 0};
    const double line = LineMs() / 1000;
    return {ShortestFrame() * line, std::min(kLongestFrame * line, kSlowestFrame), line};
}

int CCameraAptina1590::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    const VY_RANGE_D times = FrameTimes();
    *minimum = times.min;
    *maximum = times.max;
    return Give(increment, times.inc);
}

int CCameraAptina1590::SetFrameRate(double fps, const Now&, double* reached)
{
    const int result = Apply([&] {
        // Accepted without effect; the caller learns the real rate from the value that is reached.
        if (m_set.longExposure) // which decides it
            return;
        m_set.frameRate = fps;
        ProgramTiming();
    });
    // Given after a failure too. By then Apply has put the old settings back, so it is the rate
    // still in force.
    return Give(reached, FrameRate(), result);
}

// ---- Exposure

VY_RANGE_D CCameraAptina1590::LongExposures() const
{
    const double length = LineLength(), perMs = m_set.clock.mhz * 1000.0;
    // The shortest has lines of the usual length and two more of them than clocks: 4762 * 4760
    // clocks at 144 MHz are 157.4 ms. One clock more per line also adds a line, hence a step of
    // about two lines.
    return {(length + 2) * length / perMs, kMostPeriods / perMs, 2 * LineMs()};
}

VY_RANGE_D CCameraAptina1590::Exposures() const
{
    if (m_set.longExposure)
        return LongExposures();
    const double line = LineMs();
    const bool countsInFives = m_set.triggered && IsReduced() && m_set.clock.lanes == 8;
    // Lines at the end of a frame that can't expose: 3 when the rows are reduced by 2, otherwise 1
    // for the full image. The longest exposure thus depends on the frame rate, and grows when that
    // is lowered.
    const uint32_t unexposed = IsReduced() ? FactorY() + 1 : 1;
    return {(countsInFives ? 5 : 1) * line, (FrameLines(m_set.frameRate) - unexposed) * line, line};
}

uint32_t CCameraAptina1590::ExposureLines() const
{
    return m_set.longExposure ? LongLineLength() + 2 : ToU32(m_set.exposure / LineMs() + 0.5);
}

double CCameraAptina1590::Exposure() const
{
    return m_set.longExposure ? double(ExposureLines()) * LongLineLength() / (m_set.clock.mhz * 1000.0)
                              : ExposureLines() * LineMs();
}

int CCameraAptina1590::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                 const Now&)
{
    const VY_RANGE_D exposures = Exposures();
    *minimum = exposures.min;
    *maximum = exposures.max;
    return Give(increment, exposures.inc);
}

int CCameraAptina1590::GetExposureRange(double* minimum, double* maximum, double* increment, const Now&)
{
    // Tells the long range even while long exposure is switched off.
    const VY_RANGE_D exposures = m_hasLongExposure ? LongExposures() : VY_RANGE_D{};
    *minimum = exposures.min;
    *maximum = exposures.max;
    return Give(increment, exposures.inc);
}

int CCameraAptina1590::SetExposure(double ms, const Now&, double* reached)
{
    const int result = Apply([&] {
        // 0 asks for the longest exposure that the present frame rate or mode allows. Other values
        // are brought into range by ProgramTiming.
        m_set.exposure = ms == 0 ? Exposures().max : ms;
        ProgramTiming();
    });
    return Give(reached, Exposure(), result);
}

// Begins with the shortest of the long exposures, and ends with the longest of the others.
int CCameraAptina1590::SetLongExposure(uint32_t on)
{
    if (!m_hasLongExposure || m_set.startsTogether)
        return kNotSupported;
    if (m_set.longExposure == (on == 1))
        return kSuccess;
    return Apply([&] {
        // The order matters. The fastest frame rate must be taken before the switch, as FrameTimes
        // then follows the exposure; it is the rate in force after switching off. The exposure
        // comes after the switch, since Exposures answers for the mode that is set.
        if (on == 1)
            m_set.frameRate = 1 / FrameTimes().min;
        m_set.longExposure = on == 1;
        m_set.exposure = on == 1 ? Exposures().min : Exposures().max;
        ProgramTiming();
    });
}

// ---- Registers

void CCameraAptina1590::ReadLimits()
{
    m_limits = {Read(reg::ShortestLine, true), Read(reg::LeastLineBlanking, true),
                Read(reg::LeastFrameBlanking, true)};
}

void CCameraAptina1590::ProgramTiming()
{
    // Before the exposures are asked for, as the longest of them depends on the frame.
    if (!m_set.longExposure)
        m_set.frameRate = FrameRate();
    const VY_RANGE_D exposures = Exposures();
    m_set.exposure = std::clamp(m_set.exposure, exposures.min, exposures.max);

    const bool waits = m_set.triggered && m_canStartTogether;
    // A triggered camera whose rows begin together gets the frame for 1 per second, whatever rate
    // is set.
    const uint32_t frame = FrameLines(waits ? 1 : m_set.frameRate);
    std::vector<RegisterValue> values{
        {reg::LineLength, m_set.longExposure ? LongLineLength() : LineLength()},
        {reg::FrameLength, frame},
        {reg::ExposureLines, ExposureLines()},
    };
    if (m_canStartTogether) {
        constexpr double kUnit = 256; // clocks
        // The exposure once more, in units of 256 clocks at a quarter of the pixel clock. 600 ms
        // at 144 MHz are 84375 = 0x14997 units, which go out as 0x4997 and 0x1.
        const uint32_t units = ToU32(m_set.clock.mhz / 4.0 * m_set.exposure * 1000 / kUnit);
        values.push_back({reg::ExposureClocks, units & 0xFFFF});
        values.push_back({reg::ExposureClocks + 2, units >> 16 & 0xFF});
    }
    WriteAtOnce(values);
    UpdateTimeout();
}

// The driver's patience with a triggered image.
void CCameraAptina1590::UpdateTimeout()
{
    constexpr double kReserve = 3;
    uint32_t delay = 0; // microseconds
    m_link.GetTriggerDelay(&delay);
    // Frame, exposure and trigger delay in milliseconds, with threefold reserve: 100 + 50 + 2 ms
    // give a window of 456000 microseconds.
    const double ms = FrameTimes().min * 1000 + Exposure() + delay / 1000.0;
    m_link.GetTimeoutControl()->SetTriggerWindow(ToU32(ms * 1000 * kReserve));
}

}
