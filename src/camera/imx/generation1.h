// The first generation of Sony IMX sensors with a global shutter: their registers.
#pragma once

#include "camera/imx/global_shutter.h"

#include <optional>

namespace camera::imx {

class CCameraSonyImx_GS_Gen1 : public CCameraSonyImx_GS
{
public:
    CCameraSonyImx_GS_Gen1(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int InitSensor(uint32_t keep) override;
    int GetDefaultPixelClock(uint32_t* clock) override;
    bool TakesClockTwice() const override { return true; }
    int GetAoiHeightMin(uint32_t* value) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    int SetLongExposureMode(bool on); // the sensor's own; has an effect at the additional clocks only

protected:
    void ProgramStart(bool keep) override;
    void SendFrameRegisters() override;
    void ApplyPixelClockRegisters(const TimingEntry& entry) override;
    uint32_t GetFrameBlankingLines() const override;
    void SetSensorAoiWindow(const Area& window, uint32_t index, bool enable) override;
    void SetAoiWindow(const Area& window) override;
    void SetTriggerModeRegister(bool on) override;
    void SetSensorTestPattern(const TestPattern& pattern) override;
    uint32_t GetFeatureMask() const override;

private:
    static const Wiring kWiring;

    struct ReadoutLines
    {
        uint32_t end, frame;
    };
    std::optional<ReadoutLines> m_longExposureLines; // while that mode is on
};

}
