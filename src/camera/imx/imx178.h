// The Sony IMX178, the one of its family that hangs on the I2C bus.
#pragma once

#include "camera/imx/rolling_shutter.h"

namespace camera::imx {

// Adds only two flags to the state of its base classes; they decide how a restart and a trigger
// are handled.
class CCameraSonyImx178 : public CCameraSonyImx_RS
{
public:
    CCameraSonyImx178(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int InitSensor(uint32_t keep) override;
    // Merged lines allow an area of two rows, all else needs 28.
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, m_set.merge.IsOn() ? 2 : 28); }
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;
    int SetShutterMode(uint32_t mode) override;
    // Gives back the number as it was set, not just 0 or 1.
    int GetShutterMode(uint32_t* mode) override { return Give(mode, m_rearmTrigger); }

protected:
    void StopDataInterface() override;
    void WakeUp() override;
    void SendFrameRegisters() override;
    void AfterFrameRegisters(bool live, bool byInput) override;
    uint32_t GetTimerStart(bool byInput) const override;
    void ApplyPixelClockRegisters(const TimingEntry& entry) override;
    // 2 + 25 = 27 lines without GigE blanking, so 2036 rows take 2063 lines.
    uint32_t GetFrameBlankingLines() const override { return m_wiring.offsetY + 25 + GetGigeBlankingLines(); }
    // The frame length does not count here, unlike with the IMX290, which adds it to the readout.
    uint32_t GetTriggeredReadingPeriod(uint32_t readoutLines, uint32_t) const override
    {
        return readoutLines;
    }
    void SetSensorAoiWindow(const Area& window, uint32_t index, bool enable) override;
    void SetAoiWindow(const Area& window) override;
    void SetExposureLines(uint32_t lines) override;
    void ApplyGainFactors(const GainFactors& gains) override;
    void SetTriggerModeRegister(bool on) override;
    void WriteShutterRegisters(bool globalStart) override;
    void SwitchShutter(bool globalStart) override;
    void SetSensorTestPattern(const TestPattern& pattern) override;
    // Percent above 1: 10 stands for 1.1, the factor in the wiring, and 30 allows up to 1.3.
    SourceGains GetSourceGains() const override { return {.highest = 30, .standard = 10, .margin = 0.0001}; }

private:
    // Set by InitSensor and cleared by the next SwitchShutter, which then leaves out the pause.
    bool m_restarted = false;    // and the shutter not switched since
    // StopDataInterface reads it, too, and then clears the trigger bit of the link.
    uint32_t m_rearmTrigger = 0; // not 0: after each change of the frame's registers
};

}
