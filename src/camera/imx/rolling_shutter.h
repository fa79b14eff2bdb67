// Sony IMX sensors that expose one line after the other, or start all at once and end them one by one.
#pragma once

#include "camera/imx/imx_camera.h"

namespace camera::imx {

class CCameraSonyImx_RS : public CCameraSonyImx
{
public:
    int InitSensor(uint32_t keep) override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetLongExposure(uint32_t on) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;
    int SetGlobalShutter(uint32_t mode) override;
    int GetGlobalShutterState(uint32_t* mode) override { return Give(mode, m_globalShutterMode); }
    int GetGlobalShutterSupport(uint32_t* support) override { return Give(support, 1); }

protected:
    static constexpr double kLongestFrameUs = 1'001'000;
    static constexpr double kLongestLongExposure = 120'000; // milliseconds

    CCameraSonyImx_RS(uint16_t sensorId, CDriverBase& device, const Wiring& wiring, double highestGain,
                      const CCamera* previous);

    virtual void WriteShutterRegisters(bool globalStart) = 0;
    virtual void SwitchShutter(bool globalStart) { WriteShutterRegisters(globalStart); } // at any time
    // Lines from one triggered reading of the line scan to the next.
    virtual uint32_t GetTriggeredReadingPeriod(uint32_t readoutLines, uint32_t frameLines) const = 0;

    void RunUpdateList(Change change) override;
    void SetFrameRateInternal(double fps) override;
    uint32_t GetFeatureMask() const override;

    void FollowTriggerMode();
    bool StartsGlobally() const { return m_globalShutterMode == 1; }
    uint32_t GetGigeBlankingLines() const;
    double GetLongestFrameUs() const;
    double GetLongFrameUs(uint32_t readoutLines) const; // while the long exposure is on
    // In the line scan or with the long exposure; otherwise `lines`.
    double GetLongestExposure(uint32_t lines, double usualLimit) const;

private:
    uint32_t GetTriggeredFrameLines(uint32_t readoutLines) const;
    void UpdateClocks();

    const GainCurves m_gainCurves;
    uint32_t m_globalShutterMode = 0;
};

}
