// MT9D131: 1600 x 1200 pixels, rolling shutter, skips, and bins both ways by two.
#pragma once

#include "camera/classic/micron_soc.h"

// Replaces those steps of MicronSocSensor in which this sensor differs. The public setters write
// registers and keep the matching state here, and the private overrides calculate timing and
// window from it.
class MT9D131 : public MicronSocSensor
{
public:
    MT9D131(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int SetBinning(uint32_t mode) override;
    int SetSubsampling(uint32_t mode) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int ProgramWindow(const Rect& area) override;
    uint32_t BlankPixels(uint32_t width) const;
    int Reduce(uint32_t bits, uint32_t factorX, uint32_t factorY, bool binned);
    int LowerReference();

    // Chooses between the two blanking rules in BlankPixels; changed only by Reduce.
    bool m_binned = false;
    // While true, WriteBlankRows leaves the register alone.
    bool m_triggered = false;
};
