// The Sony IMX290.
#pragma once

#include "camera/imx/rolling_shutter.h"

namespace camera::imx {

// Holds no state of its own; all it knows is in m_set, m_pending and m_written of the base.
class CCameraSonyImx290 : public CCameraSonyImx_RS
{
public:
    CCameraSonyImx290(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;

protected:
    void SendFrameRegisters() override;
    // The timer starts at the end of the period in every mode, so the kind of trigger does not
    // matter.
    uint32_t GetTimerStart(bool) const override { return m_pending.periodLines; }
    void ApplyPixelClockRegisters(const TimingEntry& entry) override;
    // An area of 1080 rows takes 1103 lines without GigE blanking.
    uint32_t GetFrameBlankingLines() const override { return 23 + GetGigeBlankingLines(); }
    // The exposure is over before the readout starts, so both add up: 1103 + 1125 = 2228 lines.
    uint32_t GetTriggeredReadingPeriod(uint32_t readoutLines, uint32_t frameLines) const override
    {
        return readoutLines + frameLines;
    }
    void SetSensorAoiWindow(const Area& window, uint32_t index, bool enable) override;
    // Unlike the IMX178, it leaves the FPGA's crop alone.
    void SetAoiWindow(const Area& window) override { SetSensorAoiWindow(window, 0, true); }
    void SetExposureLines(uint32_t lines) override;
    void ApplyGainFactors(const GainFactors& gains) override;
    void SetTriggerModeRegister(bool on) override;
    void WriteShutterRegisters(bool globalStart) override;
    void SetSensorTestPattern(const TestPattern& pattern) override;
    // Percent above 1: 30 stands for 1.3, 50 for 1.5. The highest stays at its default of 50.
    SourceGains GetSourceGains() const override { return {.standard = m_set.longExposure ? 50u : 30u}; }
};

}
