// Sony IMX sensors that expose all lines at once: the timing of their frames, and their gains.
#pragma once

#include "camera/imx/imx_camera.h"

namespace camera::imx {

class CCameraSonyImx_GS : public CCameraSonyImx
{
public:
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;

protected:
    CCameraSonyImx_GS(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    virtual double GetAnalogGainScale() const = 0;

    void RunUpdateList(Change change) override;
    void SetExposureLines(uint32_t lines) override;
    void SetFrameRateInternal(double fps) override;
    void ApplyGainFactors(const GainFactors& gains) override;
    bool IsTimedByTrigger(); // and not by the camera itself

private:
    void UpdateClocks();
    void UpdateTiming();
};

}
