// MT9T001: 2048 x 1536 pixels, rolling shutter, skips and bins. Triggered, it exposes a row for no longer
// than it takes to read them all.
#pragma once

#include "camera/classic/micron.h"

class MT9T001 : public MicronSensor
{
public:
    MT9T001(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int BeginStandby() override { return kSuccess; } // the board switches the sensor off
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int SetExposure(double ms, const Now& now, double* reached) override;
    int SetBinning(uint32_t mode) override;
    int SetSubsampling(uint32_t mode) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    std::optional<ClockRange> GetClockRange() const override;
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int ProgramWindow(const Rect& area) override;
    int WriteMirror(bool mirrored) override;
    bool HasFixedClock() const;
    bool MayChangeExposure(double ms, const Now& now);
    int Reduce(uint32_t mode, bool binned);

    std::array<uint16_t, 4> m_gains{}; // as the sensor has them
    uint16_t m_blackOffset = 0, m_testReference = 0;
    bool m_binned = false; // by the factors; else columns and rows are left out
    bool m_triggered = false;
};
