// MT9D001: 1600 x 1200 pixels, rolling shutter, skips columns and rows but doesn't bin.
#pragma once

#include "camera/classic/micron_skipping.h"

class MT9D001 : public MicronSkippingSensor
{
public:
    MT9D001(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int SetSubsampling(uint32_t mode) override;

    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    RowTiming Timing(const Rect& area) const override;
    int ProgramWindow(const Rect& area) override;
    uint16_t GainToRegister(uint32_t gain) const override;
    uint32_t BlankPixels() const;

    uint16_t m_usualBlackLevel = 0; // of the sensor itself
    uint16_t m_blackLevel = 0;      // that follows a test image, which has its own
};
