// The second generation of Sony IMX sensors with a global shutter, which also mirror, bin and subsample.
#pragma once

#include "camera/imx/global_shutter.h"

namespace camera::imx {

// Maps the settings that the base classes keep to this generation's registers. The base class
// works out frame, exposure and gain values, and the protected overrides write them.
class CCameraSonyImx_GS_Gen2 : public CCameraSonyImx_GS
{
public:
    CCameraSonyImx_GS_Gen2(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int InitSensor(uint32_t keep) override;
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;
    int GetAoiWidthInc(uint32_t* value) override;
    int GetSupportedBinning(uint32_t* modes) override
    {
        // The 0 for color also reaches ApplyBinning, which masks the wanted mode with it.
        return Give(modes, m_color ? 0 : m_model.monoBinning);
    }
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, m_color ? 1 : 2); }
    int GetSupportedSubsampling(uint32_t* modes) override;
    int SetSubsampling(uint32_t mode) override;
    bool IsMirrorX() override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;

    int SetLongExposureMode(bool on); // the sensor's own; the frame has to be longer than its readout

protected:
    void SendFrameRegisters() override;
    void ApplyPixelClockRegisters(const TimingEntry& entry) override;
    uint32_t GetFrameBlankingLines() const override;
    void SetSensorAoiWindow(const Area& window, uint32_t index, bool enable) override;
    void SetAoiWindow(const Area& window) override;
    void SetReadoutMirror() override;
    void ApplyBinning(uint32_t mode) override;
    void SetTriggerModeRegister(bool on) override;
    void SetSensorTestPattern(const TestPattern& pattern) override;
    uint32_t GetFeatureMask() const override;
    // These are settings, not factors: DeviceFeatureSourceGain turns 24 into 1.24 and 36 into
    // 1.36, before it adds the margin.
    SourceGains GetSourceGains() const override { return {.standard = m_set.longExposure ? 36u : 24u}; }

private:
    static const Wiring kWiring;

    // Says what the sensor was last switched to by SetLongExposureMode. It is separate from
    // m_set.longExposure, which GetSourceGains reads, and it decides whether the next call needs
    // standby.
    bool m_isLongExposureMode = false;

    void VerifySensorId();
    bool RefusesNow(uint32_t command, const CommandBuffer& buffer) const;
};

}
