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
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

protected:
    static constexpr double kExposureOffset = 0.01373; // milliseconds
    static constexpr uint16_t kGains = 0x402;          // two words, in tenths of a decibel
    static constexpr uint16_t kGainRegisters[]{kGains, kGains + 1, kGains + 2, kGains + 3};
    static constexpr uint16_t kExposureWords[]{kFrameWord, kExposureWord, kStartWord};

    // Where a generation has the registers of its test patterns.
    struct PatternRegisters
    {
        uint16_t control, value1, value2, column, row;
        uint8_t columnMask; // of the high byte
    };

    CCameraSonyImx_GS(uint16_t sensorId, CDriverBase& device, const Wiring& wiring,
                      const GainCurve& colorGain, const CCamera* previous);

    void RunUpdateList(Change change) override;
    void SetExposureLines(uint32_t lines) override;
    void SetFrameRateInternal(double fps) override;
    void ApplyGainFactors(const GainFactors& gains) override;
    uint32_t GetTimerStart(bool byInput) const override;

    void WriteLanes(std::span<const LaneCodes> codes, uint32_t lanes, uint32_t modeMask);
    static uint32_t BandsOf(const Area& window); // the two bits that switch a window on
    void WriteWindow(uint32_t address, const Area& window);
    void WriteTrigger(uint32_t address, bool on);
    void WriteTestPattern(const PatternRegisters& at, const TestPattern& pattern);
    void WriteTimerWords();
    uint32_t GetFreeRunFlashOffset() const; // microseconds

private:
    void UpdateClocks();

    const GainCurves m_gainCurves;
};

}
