// MT9V022: 752 x 480 pixels with a global shutter, binning, exposure and gain control of its own, and a
// response with up to two knee points.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/rolling_shutter.h"

#include <vector>

// Drives the sensor through the registers behind m_chip and keeps the settings as they were asked
// for, since several registers hold them in coarser steps. Shutter and gain are controlled either
// by the caller or by the sensor: m_automatic says which, and when a function ends, the value that
// the sensor has reached is written as the manual one. The knee points depend on the shutter, so
// they are placed anew when its control changes hands. Limits in milliseconds become rows with the
// pixel clock in Now, so they need a clock that isn't 0.
class MT9V022 : public RowTimedSensor
{
public:
    MT9V022(uint16_t sensorId, CDriverBase& device);

    // ---- mt9v022.cpp
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override { return kSuccess; } // the board switches it off
    int SetTriggerMode(uint32_t triggered) override;
    int ReadSensorRegisterWord(uint16_t* chip) override;
    int GetExtendedRegister(uint32_t index, uint16_t* value) override;
    int SetExtendedRegister(uint32_t index, uint16_t value) override;

    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override;
    // Gives 1 where a clock can be chosen freely and 0 where just the listed ones are taken.
    int GetPixelClockStep(uint32_t* free) override { return Give(free, !TakesListedClocksOnly()); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;
    int GetFrameRate(const Now& now, double* fps) override;
    int GetExposure(const Now& now, double* ms) override;
    int SetExposure(double ms, const Now& now, double* reached) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    int SetAoi(const Rect& area, bool moveOnly) override;
    int SetBinning(uint32_t mode) override;
    // Mode 0, which means none, is the one mode that is accepted; smaller images come from
    // SetBinning or SetAoi.
    int SetSubsampling(uint32_t mode) override { return mode == 0 ? kSuccess : kInvalidParameter; }

    // ---- mt9v022_levels.cpp
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetHardwareGamma(uint32_t on) override;
    int GetHardwareGammaSupport(uint32_t* support) override { return Give(support, 1); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

    int EnableHdr(uint32_t on) override;
    // The answer is the same whether knee points are on or not; m_hasKnees holds that.
    int GetHdrMode(uint32_t* mode) override { return Give(mode, 1); }
    int SetHdrKneepoints(const VY_KNEEPOINTS& points) override;
    int GetHdrKneepoints(VY_KNEEPOINTS* points) override;
    int GetHdrKneepointInfo(VY_KNEEPOINT_INFO* info) override;

    // ---- mt9v022_auto.cpp
    int GetSensorAutoSupport(uint32_t* functions) override { return Give(functions, 0xB580); }
    int GetSensorAutoState(uint32_t* functions) override;
    int SwitchAutomatic(uint32_t function, uint32_t on, const Now& now, uint32_t* gain, double* fps) override;
    int SetAutoReference(uint32_t brightness) override;
    // This is the value as it was asked for. The register holds a clamped quarter of it, so it
    // couldn't give 255 back.
    int GetAutoReference(uint32_t* brightness) override { return Give(brightness, m_auto.reference); }
    int GetAutoReferenceDefault(uint32_t* brightness) override
    {
        // Taken from a fresh AutoSettings, so that the defaults stand in one place and
        // ResetAutoSettings can't differ from them.
        return Give(brightness, AutoSettings{}.reference);
    }
    int SetAutoGainMax(uint32_t highestGain) override;
    int GetAutoGainMax(uint32_t* highestGain) override { return Give(highestGain, m_auto.gainLimit); }
    int SetAutoExposureMax(double longestMs, const Now& now) override;
    int GetAutoExposureMax(double* longestMs, const Now& now) override;
    int SetAutoSpeed(uint32_t speed) override;
    int GetAutoSpeed(uint32_t* speed) override { return Give(speed, m_auto.speed); }
    int SetAutoSkipFrames(uint32_t frames) override;
    int GetAutoSkipFrames(uint32_t* frames) override { return Give(frames, m_auto.skipFrames); }
    int GetAutoSkipFramesRange(uint32_t* minimum, uint32_t* maximum) override;
    // The empty braces make an AutoSettings with its default values, which then go to the sensor
    // one by one.
    int ResetAutoSettings() override { return Use({}); }
    int GetAutoGainReached(uint32_t* gain) override;
    int GetAutoInfo(uint32_t* brightness, uint32_t* deviation) override;
    int SetAoiExt(uint32_t x, uint32_t y, uint32_t width, uint32_t height) override;
    int GetAutoAoi(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) override;

private:
    // Caps what SetAutoExposureMax works out, however long the frame is.
    static constexpr uint32_t kLongestAutoShutter = 2047; // rows

    // m_automatic is a set of these bits, and GetSensorAutoState hands them out unchanged, so they
    // must stay equal to the VY_AUTO_CAN values.
    enum Automatic : uint32_t // as the C interface has them
    {
        AutoShutter = VY_AUTO_CAN_SENSOR_EXPOSURE,
        AutoGain = VY_AUTO_CAN_SENSOR_GAIN,
        AutoBoth = AutoShutter | AutoGain, // the two are one function, too
        AutoFrameRate = VY_AUTO_CAN_SENSOR_RATE,
    };

    struct AutoSettings // that the automatic functions work with, as in a new camera
    {
        // In registers, 232 becomes 58 (a quarter) and speed 100 becomes damping 0, the lowest.
        uint32_t reference = 232, speed = 100, skipFrames = 8;
        uint32_t gainLimit = 100, shutterLimit = 480; // rows
    };

    struct AutoArea // that the automatic functions measure
    {
        // Counted in the same coordinates as the image's own corner, not from that corner;
        // WriteAutoArea subtracts it.
        uint32_t x = 0, y = 0, width = 752, height = 480;
    };

    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int WriteShutterRows(uint32_t rows) override;

    bool HasSlowClock() const;
    bool HasFastClocks() const { return m_device.link.board.blockStatus && m_device.link.board.fastLink; }
    bool TakesListedClocksOnly() const { return HasFastClocks() || HasSlowClock(); }
    std::optional<ClockRange> GetClockRange() const;
    int ListedClocks(std::vector<uint32_t>* clocks) const;
    int WriteRowTiming(uint32_t clock, uint32_t binning);
    int WriteWindow(const Rect& area);
    int MirrorColumns(bool mirrored) override;

    // Turns a gain of 0 to 100 into sixteenths. GetAutoGainReached goes the other way.
    static uint32_t GainWord(uint32_t gain);
    // Writes the rows for the knees from m_shutterRows and m_lowestKnee as they are. MoveKnees
    // first has FindLowestKnee renew the latter, so it is the one to call after the exposure has
    // changed.
    int PlaceKnees();
    int MoveKnees();
    int FindLowestKnee();

    // Stays true at speed 0, when the function is on but rests. RunningControls tells what really
    // runs.
    bool ControlsShutter() const { return m_automatic & AutoShutter; }
    uint32_t RunningControls() const;
    int WriteControls(uint32_t controls);
    int Use(const AutoSettings& settings);
    int TakeOverShutter();
    int TakeOverGain(uint32_t* gain);
    int LimitAutoShutter(uint32_t rows);
    int LimitAutoShutterByFrame(const Now& now);
    int WriteAutoArea(const Rect& image, const AutoArea& area);
    int WriteMeasuredPixels();

    Chip m_chip;
    uint32_t m_triggered = 0;
    uint32_t m_binning = 0, m_factorX = 1, m_factorY = 1;
    // The minimum is what SwitchAutomatic reckons the frame rate with when the sensor is to choose
    // it.
    uint32_t m_blankPixels = 113, m_minBlankRows = 50;
    uint16_t m_blackLevel = 0, m_testPattern = 0; // while no test image is on

    bool m_hasKnees = false;
    uint32_t m_kneeCount = 1;
    // Changes with shutter, blanking and trigger. FindLowestKnee keeps it from 57 to 100.
    double m_lowestKnee = 57; // in % of the exposure
    // x is in % of the exposure, y in % of the brightness. The values stay as set even where
    // m_lowestKnee moves a knee in the sensor.
    VY_POINT m_knees[2]{{87, 57}, {93, 63}};

    // What has been switched on, in bits of Automatic. It may differ from m_controls, as speed 0
    // stops the controls without switching them off.
    uint32_t m_automatic = 0;
    uint32_t m_controls = 0; // as last written
    AutoSettings m_auto;
    AutoArea m_autoArea;
};
