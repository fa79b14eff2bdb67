// MT9V403: 640 x 480 pixels, global shutter, neither skips nor bins.
#pragma once

#include "camera/classic/micron.h"

class MT9V403 : public MicronSensor
{
public:
    MT9V403(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int SetTriggerMode(uint32_t triggered) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override
    {
        return ClassicSensor::GetGlobalFlash(delay, duration, now); // all rows expose at once anyway
    }

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;

private:
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int ProgramWindow(const Rect& area) override;

    bool m_triggered = false;
};
