// The seven Sony ICX interline CCDs of the classic generation, each behind an AD9895.
#pragma once

#include "camera/classic/classic_sensor.h"
#include "camera/legacy_ccd/ad9895.h"
#include "camera/legacy_ccd/ccd_timing.h"

namespace legacy_ccd {

// Fits one CCD of the ICX family to the interface of ClassicSensor. Simple requests pass straight
// to the timing or the front end, while those that touch both, such as starting and changing the
// clock, are put in order here. Differences between sensors come from the IcxModel, not from
// subclasses. PrepareDevice must come before InitSensor, and the flags at the end remember how far
// the camera has got.
struct IcxModel;

class CSonyICX : public ClassicSensor
{
public:
    CSonyICX(uint16_t sensorId, CDriverBase& device);

    CAD9895& FrontEnd() { return m_frontEnd; }
    CCCDTiming& Timing() { return m_timing; }

    int PrepareDevice() override;
    int InitSensor(uint32_t keep) override;
    // Standby is entered by StartTiming and left by StopTiming, in EndStandby.
    int BeginStandby() override { return m_frontEnd.StartTiming(); }
    int EndStandby() override;
    void StopLiveVideo() override;
    int SetTriggerMode(uint32_t mode) override { return m_timing.SetTriggerMode(mode); }

    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int ExtendPixelClocks(uint8_t extendedPixelClock) override;
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposure(const Now& now, double* ms) override;
    int SetExposure(double ms, const Now& now, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    int GetBinnedWidthMin(uint32_t binning, uint32_t* value) override;
    int SetAoi(const Rect& area, bool moveOnly) override;
    int SetBinning(uint32_t mode) override;
    int SetSubsampling(uint32_t mode) override;
    double FramesUntilSettled(bool triggered) override;
    int WriteTimingRegister(int32_t value, uint32_t address, int32_t send) override;
    int GetTimingWord() override { return m_timing.GetHotPixelOffset(); }

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int GetGainBoostSupport(uint32_t* support) override;
    int SetGainBoost(uint32_t on) override { return m_timing.SetGainBoost(on); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;

    int GetSupportedTestImages(uint32_t* images) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    int InitTiming(int horizontalOffset);
    bool StartFrontEnd();
    int ChangeRunningClock(uint32_t clock);
    int SendClock(uint32_t clock);
    uint16_t GainBase() const;
    uint16_t GainCode(uint32_t gain) const;

    // A reference, so the model has to outlive this object.
    const IcxModel& m_model;
    // Must stay declared before m_timing, whose constructor takes it.
    CAD9895 m_frontEnd;
    CCCDTiming m_timing;
    // Chosen again at each InitSensor from the board's timing level, then handed to the start
    // program.
    uint16_t m_vdLines;
    // The last image that the timing accepted; EndStandby reads it.
    uint32_t m_testImage = 0;
    // Set by a successful InitSensor and cleared by PrepareDevice. While false, a clock change
    // doesn't touch the timing.
    bool m_timingValid = false; // since the camera was last switched on
    // Never goes back to false, unlike m_timingValid.
    bool m_everStarted = false;
    // Raises the limit in ApplyPixelClock from 30 to 35 MHz.
    bool m_extendedPixelClock = false;
};

}
