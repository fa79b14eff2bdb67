// MT9J001: 3840 x 2748 pixels with a rolling shutter, a clock generator of its own, binning, and a scaler
// that makes images smaller by any sixteenth.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/classic_sensor.h"

#include <array>
#include <functional>

// Talks to the sensor through one Chip, with byte access for single control registers, and keeps
// the clock, area, reduction, scaling and gains as fields. Timing and area calculations start from
// these fields, so they have to agree with the registers. PrepareDevice checks the chip and sets
// the full area at a start clock; InitSensor then adds settings and reads the gain words that
// SetHardwareGain needs. WhileStopped and WriteTogether wrap changes that must not happen in the
// middle of streaming or one by one.
class MT9J001 : public ClassicSensor
{
public:
    MT9J001(uint16_t sensorId, CDriverBase& device);

    // ---- mt9j001.cpp
    int PrepareDevice() override;
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    int SetGlobalShutter(uint32_t on) override // the board opens it
    {
        // Switching it off is accepted on every board; switching it on needs one of the boards in
        // IsOnGigeBoard.
        return on && !IsOnGigeBoard() ? kNotSupportedByCamera : kSuccess;
    }
    int GetGlobalShutterSupport(uint32_t* support) override { return Give(support, IsOnGigeBoard()); }
    int GetExtendedRegister(uint32_t index, uint16_t* value) override;
    int SetExtendedRegister(uint32_t index, uint16_t value) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t) override { return kNotSupported; }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

    // ---- mt9j001_timing.cpp
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetGlobalResetTime(uint32_t* triggerWord) override;
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposure(const Now& now, double* ms) override;
    int SetExposure(double ms, const Now& now, double* reached) override; // 0: the longest
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    // ---- mt9j001_area.cpp
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoiWidthInc(uint32_t* value) override;
    int GetAoiWidthMin(uint32_t* value) override;
    int GetScaledWidthMin(double factor, uint32_t* value) override;
    int SetBinning(uint32_t mode) override;
    int SetSubsampling(uint32_t mode) override;
    int GetScalerInfo(VY_SENSOR_SCALER* info) override;
    int SetScaler(uint32_t mode, double factor) override;

private:
    // A factor of 2.375 is 38 here, and the greatest scale of 128 is a factor of 8.
    static constexpr uint32_t kUnscaled = 16, kGreatestScale = 128; // sixteenths

    bool IsColor() const override;
    Spectrum NamedSpectrum() const override // also where that is wrong
    {
        // Goes by the id alone, while IsColor has its own list; the two can disagree for the same
        // sensor.
        return IsColorSensorId(m_sensorId) ? Spectrum::Color : Spectrum::Mono;
    }
    bool IsOnGigeBoard() const;

    // Registers that belong together come into use together.
    int WriteTogether(const std::function<int()>& write);
    // Stops the sensor, if it runs, for as long as the change takes.
    int WhileStopped(const std::function<int()>& change);
    // Returns kFailure if the model id doesn't appear in time.
    int WaitUntilReady();

    std::optional<ClockRange> GetClockRange() const;
    int ChangeClock(uint32_t clock);
    int WriteClock(uint32_t clock);

    // Needs both an active mode and a scale above 16, because a scaler that is switched on with a
    // factor of 1 changes nothing.
    bool Scales() const { return m_scalerMode != 0 && m_scale > kUnscaled; }
    Rect Scaled(const Rect& area) const; // what the scaler reads for it, but for its margins
    uint32_t MarginX() const;
    uint32_t MarginY() const;
    uint32_t ClocksInLine(uint32_t width) const;
    double RowUs(uint32_t width, uint32_t clock) const;
    // Depends on the horizontal factor alone: any reduction of columns takes the larger value.
    uint32_t ExposureOffset() const { return m_factorX == 1 ? 1166 : 2278; } // clocks beside the rows
    double ExposureUs(uint32_t rows, uint32_t width, uint32_t clock) const;
    // Skipping rows raises the least blanking from 145 to 265 rows, so m_skipsRows has to be
    // current before a frame is calculated.
    uint32_t MinBlankRows() const { return m_skipsRows ? 265 : 145; }
    int WriteGlobalReset(double exposureUs, uint32_t clock);

    int WriteReadMode(uint32_t mode, bool bins);
    int WriteWindow(const Rect& area, bool moveOnly);
    int WriteFrame(const Rect& read, uint32_t blankRows);
    int MirrorColumns(bool mirrored) override;

    Chip m_chip;
    uint32_t m_clock = 0;
    // Holds the value given to SetTriggerMode, stored before the register write and kept even if
    // that fails.
    uint32_t m_triggered = 0;
    // Corners are inclusive: this is the full 3840 x 2748 pixels.
    Rect m_area{0, 0, 3839, 2747};
    // PrepareDevice puts these and the scaler fields back to the values here, as the object can
    // outlive a start of the sensor.
    uint32_t m_factorX = 1, m_factorY = 1;
    bool m_skipsRows = false, m_binsColumns = false;
    uint32_t m_scale = kUnscaled, m_scalerMode = 0;

    uint32_t m_frameRows = 0, m_blankRows = 0, m_shutterRows = 0;
    std::array<uint8_t, 4> m_factoryGains{}; // of a mono sensor, in the order of the gain registers
    // What the four gain registers hold, unused bits included. Filled by InitSensor and then
    // updated word by word, so that SetHardwareGain can skip registers that don't change.
    std::array<uint16_t, 4> m_gainWords{};
};
