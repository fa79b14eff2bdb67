// When images are taken: pixel clock, frame rate, exposure and the flash's timer. The camera counts in hertz
// and microseconds.
#include "virtual_device/sensor.h"

#include "camera/truncate.h"

#include <algorithm>

using camera::ToU32;

namespace virtual_device::zent {
namespace {

// Converts between the interface's megahertz, seconds and milliseconds and the camera's hertz and
// microseconds. Values are read from the camera for each call and none are kept here. The pixel
// clock can't be changed, so its range is the one current value. Frame rate and exposure hang
// together: the longest exposure follows from the rate that is set, so the rate should be set
// before the exposure range is asked for.
constexpr double kMicroseconds = 1000; // in a millisecond

double FrameRateStep(const FloatNode& rate)
{
    return rate.HasConstantIncrement() ? 1 / rate.Increment() : 0.01;
}

}

// ---- Pixel clock

int Sensor::GetDeviceClockFrequency(uint32_t* clock)
{
    // The code is dropped, so on a failure the clock keeps what the caller put there.
    Answer([&] { *clock = ToU32(Needed<FloatNode>("DeviceClockFrequency").Value() / 1e6); });
    return kSuccess;
}

int Sensor::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    // Starts at 0 because a failed reading leaves it untouched; the range is then 0 to 0.
    uint32_t clock = 0;
    const int code = GetDeviceClockFrequency(&clock);
    *minimum = *maximum = clock;
    return code;
}

int Sensor::ApplyPixelClock(uint32_t clock, uint32_t)
{
    uint32_t minimum = 0, maximum = 0;
    if (const int code = GetPixelClockRange(&minimum, &maximum); code != kSuccess)
        return code;
    // Since both limits are the current clock, this accepts just that value: at 474, both 473 and
    // 475 are refused.
    return clock < minimum || clock > maximum ? kInvalidParameter : kSuccess;
}

// ---- Frame rate

int Sensor::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    return Answer([&] {
        // The range is told as time per image, so the limits change places: at most 50 images a
        // second means at least 0.02 seconds.
        const FloatNode rate = Needed<FloatNode>("AcquisitionFrameRate");
        *minimum = 1 / rate.Maximum();
        *maximum = 1 / rate.Minimum();
        *increment = FrameRateStep(rate);
    });
}

int Sensor::GetFrameRate(const Now&, double* fps)
{
    return Answer([&] { *fps = Needed<FloatNode>("AcquisitionFrameRate").Value(); });
}

int Sensor::SetFrameRate(double fps, const Now&, double* reached)
{
    return Answer([&] {
        const FloatNode rate = Needed<FloatNode>("AcquisitionFrameRate");
        const double highest = rate.Maximum();
        // A rate of 0 asks for the fastest. The lower limit is applied last and wins if the two
        // should ever cross, a case that std::clamp doesn't allow.
        const double wanted = fps == 0 ? highest : std::max(std::min(fps, highest), rate.Minimum());
        WriteStopped(rate, [&] { rate.SetValue(wanted); });
        *reached = rate.Value();
    });
}

// ---- Exposure

int Sensor::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&)
{
    return Answer([&] {
        const FloatNode exposure = Needed<FloatNode>("ExposureTime");
        const FloatNode rate = Needed<FloatNode>("AcquisitionFrameRate");
        // An exposure can't outlast its image. At 24.99 images a second and a step of 0.01 the
        // limit is 1000 / 25 = 40 milliseconds, even if the camera's own maximum is higher.
        const double period = 1000 / (rate.Value() + FrameRateStep(rate));
        *minimum = exposure.Minimum() / kMicroseconds;
        *maximum = std::min(exposure.Maximum() / kMicroseconds, period);
        *increment = exposure.Increment() / kMicroseconds;
    });
}

int Sensor::GetExposure(const Now&, double* ms)
{
    *ms = 0;
    return Answer([&] { *ms = Needed<FloatNode>("ExposureTime").Value() / kMicroseconds; });
}

int Sensor::SetExposure(double ms, const Now&, double* reached)
{
    return Answer([&] {
        // A camera without ExposureMode counts as timed. In another mode the exposure time
        // wouldn't decide how long the exposure is.
        Require(ReadIfReadable<EnumerationNode>(Features(), "ExposureMode").value_or("Timed") == "Timed",
                kFailure);
        // The sequencer or the automatic exposure would override the value, so they have to be
        // ended first, as TakeControl does.
        Require(!IsOn("SequencerMode") && !IsOn("ExposureAuto"), kFailure);
        const FloatNode exposure = Needed<FloatNode>("ExposureTime");
        // An exposure of 0 asks for the longest. Other values are not limited here, and reached is
        // the requested time, not one read back.
        const double wanted = ms == 0 ? exposure.Maximum() / kMicroseconds : ms;
        WriteStopped(exposure, [&] { exposure.SetValue(wanted * kMicroseconds); });
        *reached = wanted;
    });
}

// ---- Timer

int Sensor::SetTimer(uint32_t delay, uint32_t duration, uint32_t)
{
    return Answer([&] {
        // The cast lets a delay be negative: 0xFFFFFFFF stands for -1 and is written as -1000. The
        // duration stays unsigned. A missing node is skipped.
        if (const auto node = FindIfPresent<FloatNode>(Features(), "TimerDelay"))
            node->SetValue(static_cast<int32_t>(delay) * 1000.0);
        if (const auto node = FindIfPresent<FloatNode>(Features(), "TimerDuration"))
            node->SetValue(duration * 1000.0);
    });
}

int Sensor::GetTimerDelayRange(uint32_t* minimum, uint32_t* maximum)
{
    return TimerRange("TimerDelay", minimum, maximum);
}

int Sensor::GetTimerDurationRange(uint32_t* minimum, uint32_t* maximum)
{
    return TimerRange("TimerDuration", minimum, maximum);
}

int Sensor::TimerRange(const char* feature, uint32_t* minimum, uint32_t* maximum) const
{
    *minimum = *maximum = 0;
    return Answer([&] {
        // A negative limit such as -5000 goes through int32_t as -5, in the form that SetTimer
        // turns back. Converting a negative double straight to an unsigned type would be
        // undefined. Without the node both limits stay 0.
        if (const auto node = FindIfPresent<FloatNode>(Features(), feature)) {
            *minimum = static_cast<uint32_t>(static_cast<int32_t>(node->Minimum() / 1000));
            *maximum = static_cast<uint32_t>(static_cast<int32_t>(node->Maximum() / 1000));
        }
    });
}

}
