// Sensors that only keep their settings and note what they are asked to do.
#pragma once

#include "base/errors.h"
#include "camera/classic/classic_sensor.h"

#include <string>
#include <vector>

namespace stand_in {

using Calls = std::vector<std::string>;

// 640 x 480 pixels. Its shortest frame takes a second divided by the clock in MHz.
template <class Base>
struct StandIn : Base
{
    // The log is held by reference: the caller owns it, reads it afterwards and must keep it alive
    // as long as the sensor.
    StandIn(uint16_t id, CDriverBase& device, Calls& log) : Base(id, device), calls(log) {}

    // Appends the call and hands back the code, so that an override can record itself and give its
    // result in one statement.
    int Note(const std::string& call, int code = 0)
    {
        calls.push_back(call);
        return code;
    }

    int GetSensorInfo(SensorInfoRecord* info) override
    {
        info->colour = 1;
        info->width = 640;
        info->height = 480;
        return 0;
    }
    int InitSensor(uint32_t) override { return Note("start"); }
    int BeginStandby() override { return Note("sleep"); }
    // The corners are inclusive: 639 and 479 are the last column and row of 640 x 480. The area
    // stays whole even after SetAoi, which just logs area.x1.
    int GetAoi(Rect* area) override { return Base::Give(area, {0, 0, 639, 479}); }
    int SetAoi(const Rect& area, bool) override { return Note("area to " + std::to_string(area.x1)); }
    int SetTriggerMode(uint32_t) override { return Note("trigger"); }
    int SetMirror(uint32_t mode) override { return Note("mirror " + std::to_string(mode)); }
    int SetBlackLevel(uint32_t, uint32_t, uint32_t) override { return 0; }
    int SetHardwareGain(uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t) override { return 0; }
    int GetHardwareGain(uint32_t, uint32_t*, uint32_t*, uint32_t*, uint32_t*) override { return 0; }

    int GetDefaultPixelClock(uint32_t* clock) override { return Base::Give(clock, 50); }
    int ApplyPixelClock(uint32_t clock, uint32_t) override { return Note("clock " + std::to_string(clock)); }
    // At the default clock of 50 the minimum and the step are both 0.02 s, so up to 50 frames a
    // second fit. Both are written directly, so neither pointer may be null.
    int GetFrameRateRange(double* minimum, double* maximum, double* step, const Now& now) override
    {
        *minimum = *step = 1.0 / now.clock;
        return Base::Give(maximum, 1);
    }
    int GetDefaultFrameRate(double* fps) override { return Base::Give(fps, 25); }
    int GetFrameRate(const Now&, double* fps) override { return Base::Give(fps, rate); }
    int SetFrameRate(double fps, const Now&, double* reached) override
    {
        // Stores the rate as asked, without holding it to GetFrameRateRange. The new rate then
        // decides the longest exposure in GetExposureRangeForTiming.
        return Base::Give(reached, rate = fps);
    }
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* step, const Now&) override
    {
        *minimum = *step = 0.1;
        // The longest exposure is a whole frame: 1000 / 25 = 40 ms at the initial rate.
        return Base::Give(maximum, 1000 / rate);
    }
    int GetExposure(const Now&, double* ms) override { return Base::Give(ms, exposure); }
    int SetExposure(double ms, const Now&, double* reached) override
    {
        return Base::Give(reached, exposure = ms);
    }

    Calls& calls;
    double rate = 25, exposure = 1;
};

struct Cmosis : StandIn<camera::CCamera>
{
    using StandIn::StandIn;

    static constexpr uint32_t kClockThatFails = 70;

    int InitCmosis(uint32_t, uint32_t clock, uint32_t mode, uint32_t slow) override
    {
        // The call is logged before the clock is judged, so a refused start is in the log too:
        // clock 70 in mode 1 leaves "start 70 mode 1" and returns kNotSupported.
        Note("start " + std::to_string(clock) + " mode " + std::to_string(mode) + (slow ? " slow" : ""));
        return clock == kClockThatFails ? kNotSupported : kSuccess;
    }
    bool IsPixelClockInModeList(uint32_t clock, uint32_t mode) override
    {
        // The default of 80 for the other modes is too fast for mode 4, so a change to mode 4
        // can't keep it. Outside mode 4 kClockThatFails passes here, and the refusal comes from
        // InitCmosis.
        return clock <= (mode == 4 ? 60 : 100);
    }
    int GetDefaultPixelClockForMode(uint32_t mode, uint32_t* clock) override
    {
        return Give(clock, mode == 4 ? 40 : 80);
    }
    int StreamStartFollowUp() override { return Note("asleep"); }
    int GetSupportedCaptureModes(uint32_t* modes) override { return Give(modes, 7); }
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, 1); }
    int SetGainBoost(uint32_t on) override { return Give(&boost, on); }
    int GetGainBoost(uint32_t* on) override { return Give(on, boost); }
    int SetDualExposure(uint32_t value) override { return Give(&percent, value); }
    int GetDualExposure(uint32_t* value) override { return Give(value, percent); }

    uint32_t boost = 0, percent = 100;
};

struct Classic : StandIn<ClassicSensor>
{
    using StandIn::StandIn;

    // As large as the sensor that it stands in for, where the library knows that.
    int GetSensorInfo(SensorInfoRecord* info) override
    {
        // This fills in the colour and 640 x 480, which stay when facts.width is 0 because the
        // size isn't known.
        StandIn::GetSensorInfo(info);
        if (facts.width != 0) {
            info->width = facts.width;
            info->height = facts.height;
        }
        return 0;
    }
    // Goes past the fixed area of StandIn, which would not fit a sensor of another size.
    int GetAoi(Rect* area) override { return ClassicSensor::GetAoi(area); }
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, 16); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, 16); }
};

}
