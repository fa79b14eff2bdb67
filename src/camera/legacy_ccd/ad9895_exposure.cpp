// Exposure and frame rate from the front end's timing values alone, as a timing script leaves them.
// For calling from a debugger: the library itself has CCCDTiming.
#include "camera/legacy_ccd/ad9895.h"

#include "base/errors.h"
#include "camera/truncate.h"
#include "link/driver_base.h"

#include <algorithm>

namespace legacy_ccd {
namespace {

// The answer of a setter or getter that can't give a value. Real exposures and rates are positive,
// so a caller can tell them apart by the sign.
constexpr double kFailed = -1.0;

uint16_t ToLines(double lines)
{
    return static_cast<uint16_t>(camera::ToU32(lines));
}

// The exposure runs from the last substrate pulse to the sensor-gate pulse of the next frame.
class Shutter
{
public:
    // Pixel clocks divided by MHz give us: 1500 clocks at 30 MHz are a line of 50 us. m_shortest
    // is computed from line, so line must stay declared before it.
    Shutter(const TimingValues& timing, int clock)
        : line(static_cast<double>(timing.hdLength) / clock),
          frameLines(timing.vdLength + timing.vdExtension),
          m_mostLines(timing.vdLength + timing.vdExtensionLimit),
          m_shortest(line + static_cast<double>(timing.sgStart - timing.subEnd) / clock)
    {
    }

    double Ms(int wholeLines) const { return (wholeLines * line + m_shortest) / 1000; }

    // 0 or less asks for the longest exposure. Other values are held between Ms(0) and frameLines
    // - 1 whole lines above it.
    double Limited(double ms) const
    {
        const double longest = Ms(frameLines - 1);
        if (ms <= 0)
            return longest;
        return ms < Ms(0) ? Ms(0) : std::min(ms, longest);
    }

    // Counts back from the frame's end: of 1000 lines, an exposure 10 lines above the shortest
    // leaves 1000 - 10 - 1 = 989. One line must keep its pulse, so the 0 of the longest exposure
    // becomes 1, as does a count below zero, which wraps to a high number.
    uint16_t SubLines(double ms) const
    {
        const uint16_t lines = frameLines - ToLines((Limited(ms) - Ms(0)) * 1000 / line) - 1;
        return lines == 0 || lines >= m_mostLines ? 1 : lines;
    }

    // Short exposures begin late in a frame of the given length; the others get a frame as long as they are.
    ExposureRecord::Frame TriggeredFrame(double ms, double shortUpTo, uint16_t shortFrame) const
    {
        const double us = Limited(ms) * 1000;
        const uint16_t lines = ToLines(us / line);
        // With lines of 50 us, a limit of 220 us and a short frame of 5 lines, 110 us gives {3, 5}
        // and 1010 us gives {1, 21}.
        if (us > shortUpTo)
            return {1, static_cast<uint16_t>(lines + 1)};
        return {static_cast<uint16_t>(shortFrame - lines), shortFrame};
    }

    const double line; // us
    const int frameLines;

private:
    const int m_mostLines;
    const double m_shortest; // us
};

}

double CAD9895::GetExposure(int clock) const
{
    const Shutter shutter(timing, clock);
    // The reverse of SubLines: 989 of 1000 lines leave 1000 - 989 - 1 = 10 whole ones. A SUBCKNUM
    // of 0 counts as 1, the least that SubLines gives.
    const int subLines = std::max<int>(Get12("SUBCKNUM"), 1);
    return shutter.Ms(static_cast<uint16_t>(shutter.frameLines - subLines - 1));
}

TimeRange CAD9895::GetExposureLimits(int clock) const
{
    const Shutter shutter(timing, clock);
    // Two lines are missing from the maximum: one is spent on the substrate pulse, the other is
    // already part of Ms(0).
    return {shutter.Ms(0), shutter.Ms(shutter.frameLines - 2), shutter.line / 1000};
}

double CAD9895::GetFrameRate(int clock) const
{
    // The cast comes first because the product of lines and clocks can outgrow 32 bits.
    const double clocks = static_cast<double>(timing.vdLength + timing.vdExtension) * timing.hdLength;
    return clocks == 0 ? kFailed : clock * 1e6 / clocks;
}

TimeRange CAD9895::GetFrameTimeLimits(int clock) const
{
    const double line = timing.hdLength / (clock * 1e6);
    return {timing.vdLength * line, (timing.vdLength + timing.vdExtensionLimit) * line, line};
}

ExposureRecord::Frame CAD9895::ComputeShutterLines(double ms, int clock) const
{
    const Shutter shutter(timing, clock);
    return {shutter.SubLines(ms), static_cast<uint16_t>(shutter.frameLines)};
}

CAD9895::ShutterProgram CAD9895::ComputeShutterProgram(double ms, int clock, double threshold)
{
    constexpr double kFastestClock = 30;
    const Shutter shutter(timing, clock);
    Set12("SUBCKNUM", shutter.SubLines(ms));
    // Counted in lines at 30 MHz. At slower clocks lines last longer, so the frame still outlasts
    // the threshold and shortFrame - lines stays above 0. 1500 clocks and 220 us give 220 / 50 +
    // 1, so 5 lines.
    const uint16_t shortFrame = ToLines(threshold / (timing.hdLength / kFastestClock) + 1);
    const auto [subLines, lines] = shutter.TriggeredFrame(ms, threshold, shortFrame);
    return {{subLines, std::max<uint16_t>(lines, 2)}, {subLines, timing.vdLength}};
}

double CAD9895::SetExposure(double ms, int clock, bool neverFreeRunning)
{
    uint32_t triggered = 0;
    if (!m_device.link.IsTriggerActive(&triggered) || ms < 0 || clock <= 0 || timing.vdLength == 0)
        return kFailed;
    const ExposureRecord::Frame frame = ComputeShutterLines(ms, clock);
    const ShutterProgram program = ComputeShutterProgram(ms, clock, timing.minimumExposure);
    const ExposureRecord record{
        .triggered = {frame.subLines, program.triggered.lines},
        .readout = {frame.subLines, program.readout.lines},
        .freeRunning = frame,
        .runsFree = !neverFreeRunning && !triggered,
        .vdRise = Get6("VDRISE"),
    };
    // GetExposure reads the SUBCKNUM that ComputeShutterProgram has put into the image, so the
    // answer is in whole lines and can differ from ms.
    return SendExposureRecord(record) == kSuccess ? GetExposure(clock) : kFailed;
}

double CAD9895::SetExposureDirect(double ms, int clock, bool byMessage)
{
    const uint16_t subLines = Shutter(timing, clock).SubLines(ms);
    // A change of ms that doesn't move the count by a line sends nothing.
    if (subLines != Get12("SUBCKNUM")) {
        Set12("SUBCKNUM", subLines);
        if (byMessage) // the firmware takes the high bytes first
            SendShutterCountMessage(__builtin_bswap16(subLines), __builtin_bswap16(Get12("VDLEN")), 0);
        else
            Write("SUBCKNUM");
    }
    return GetExposure(clock);
}

double CAD9895::SetExposureLong(double ms, int clock, double threshold)
{
    constexpr double kShortUpTo = 220; // us
    const Shutter shutter(timing, clock);
    Set12("SUBCKNUM", shutter.SubLines(ms));
    // The short frame comes from threshold, which must not be below kShortUpTo: with 100 us and
    // lines of 50 us it has 3 lines, and 200 us would take 4 of them, wrapping the count to 65535.
    const auto [subLines, lines] =
        shutter.TriggeredFrame(ms, kShortUpTo, ToLines(threshold / shutter.line + 1));
    return SendShutterMessage(subLines, lines, subLines, timing.vdLength) ? shutter.Limited(ms) : kFailed;
}

double CAD9895::SetFrameRate(double fps, int clock, bool hold)
{
    constexpr double kMostFrames = 30; // that one frame can be stretched to
    if (fps < 0 || timing.vdLength == 0 || timing.hdLength == 0 || clock == 0)
        return kFailed;
    // The division below can't take 0.
    if (fps == 0)
        fps = 1000;
    const double shortest = static_cast<double>(timing.hdLength) * timing.vdLength / clock; // us
    // 1500 clocks by 1000 lines at 30 MHz last 50000 us. 10 fps asks for 100000 us, a stretch of
    // 2, and so for 1000 lines of extension.
    const double stretch = 1e6 / fps / shortest;
    const uint32_t wanted = camera::ToU32((stretch - 1) * timing.vdLength);
    const bool tooSlow = stretch > kMostFrames || wanted > timing.vdExtensionLimit;
    timing.vdExtension = tooSlow ? timing.vdExtensionLimit : static_cast<uint16_t>(wanted);

    Set12("VDLEN", timing.vdLength + timing.vdExtension);
    // SubLines never gives 0, so the next SetExposureDirect finds a difference and sends; its
    // message carries VDLEN too.
    if (hold)
        Set12("SUBCKNUM", 0);
    else
        Write("VDLEN");
    // At a limit the rate is worked out from the timing; in between, the requested one is returned
    // without rounding to lines.
    return tooSlow || stretch <= 1 ? GetFrameRate(clock) : fps;
}

}
