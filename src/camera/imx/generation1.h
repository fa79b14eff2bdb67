// The first generation of Sony IMX sensors with a global shutter: their registers.
#pragma once

#include "camera/imx/global_shutter.h"

namespace camera::imx {

class CCameraSonyImx_GS_Gen1 : public CCameraSonyImx_GS
{
public:
    CCameraSonyImx_GS_Gen1(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int InitSensor(uint32_t keep) override;
    int GetAoiWidthMin(uint32_t* value) override;
    int GetAoiHeightMin(uint32_t* value) override;
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, m_set.subsamplingH ? 4 : 8); }
    int GetAoiHeightInc(uint32_t* value) override { return Give(value, 2); }
    int GetAoiPair150(uint32_t* pair) override;
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetFlashParams82(uint32_t* offset, const Now& now) override;
    int GetFlashDelayRange(uint32_t* delay, uint32_t* duration, const Now& now) override;

protected:
    void WriteShadowRegisters() override;
    void ApplyPixelClockRegisters(const TimingEntry& entry) override;
    std::span<const RegisterValue> GetBitModeRegisters(uint32_t bitMode) const override;
    uint32_t GetPixelClockRegisterAddress() const override { return 0x21A; }
    uint32_t GetMaxPixelClock() const override;
    uint32_t GetFrameBlankingLines() const override;
    uint32_t GetWindowCount() const override { return 4; }
    void SetSensorAoiWindow(const Area& window, uint32_t index, bool enable) override;
    void SetAoiWindow(const Area& window) override;
    void SetTriggerModeRegister(bool on) override;
    void SetSensorTestPattern(TestPattern pattern) override;
    uint32_t GetFeatureMask() const override;
    uint32_t GetDataInterfaceSettleMs() const override { return 10; }
    double GetAnalogGainScale() const override { return m_set.longExposure ? 1.2 : 1; }

private:
    void FillImageFormatList();
    void CreateSequencer();
    void SendPending(bool live, bool triggered);
    void SendFrameRegisters(bool triggered);
    uint32_t FirstExposedLine(bool triggered) const;
};

}
