// A sensor of the classic generation: one class for each, which turns the sensor operations into register
// writes. What a class leaves out answers as below, which is also what a sensor id without a class gets, and
// each sensor of a later generation until its first start.
#pragma once

#include "base/sensor_traits.h"
#include "camera/camera.h"
#include "camera/classic/clock_band.h"
#include "camera/model_name.h"

#include <cstdint>
#include <initializer_list>
#include <optional>

// Sensor ids from first to last, whose cameras have the same name. An even one is mono, the next one in
// color; the first 12 are the other way round.
struct NamedIds
{
    uint16_t first, last;
    ModelCode code;
    const char* suffix = "";
    std::initializer_list<bool SensorTraits::*> traits = {}; // that only these have
};

// Answers of a sensor's object that never change.
struct SensorFacts
{
    SensorFamily family = SensorFamily::None;
    std::initializer_list<NamedIds> ids = {};
    std::initializer_list<uint16_t> mergingIds = {}; // those of them that merge readouts to an image
    std::initializer_list<uint16_t> mirroring = {};  // ids of those that turn columns themselves
    SensorTraits traits = {};                        // whose family is the one above
    uint16_t width = 0, height = 0;                  // 0: the class knows
    uint16_t pixelSize = 0;                          // hundredths of a micron
    bool hasGlobalShutter = false;
    uint8_t linePadding = 0, extraRows = 0; // for the capture configuration
    uint8_t positionStepX = 4, positionStepY = 2;
    uint8_t widthStep = 4, heightStep = 2;
    uint16_t minWidth = 16, minHeight = 0; // minHeight 0: the greatest
    uint16_t binning = 0, subsampling = 0; // supported modes
    uint8_t binningKind = 0, subsamplingKind = 0;
    bool colorHasMasterGain = true; // beside the gains of its colors
    uint8_t gains[4]{};             // defaults: master, red, green, blue
    uint8_t gainBoost = 0;
    uint8_t blackLevelMode = 0, blackLevelOffset = 0, blackLevelCaps = 0;
    uint8_t captureModes = 0; // 0: no standby
    uint8_t defaultClock = 0; // MHz
    double defaultFrameRate = 0;
    uint64_t pixelTypes = 0;               // beside those of the board
    bool hasGainBoostState = true;         // the one that was set last
    uint16_t boardSubsampling = 0;         // modes that the board may add
    bool blackLevelMakesTestImages = true; // and is set again behind them
};

const SensorFacts& FactsOf(uint16_t sensorId); // of an id without a class: the defaults above

class ClassicSensor : public camera::CCamera
{
public:
    ClassicSensor(uint16_t sensorId, CDriverBase& device);

    const SensorFacts& facts;

    // ---- What tells the generation from the later ones ----
    bool StaysAtStart() const override { return facts.family != SensorFamily::None; }
    VYRA_HEED int PrepareReset(uint32_t clock) override;
    bool StartsReduced() const override { return !IsCcd(facts.family) && !IsModule(facts.family); }
    bool RestoresRate() const override;
    bool UndoesFailures() const override { return false; }
    bool TellsLimits() const override { return false; }
    bool RoundsPlace() const override { return false; }
    uint32_t SettlingMs(double frames, double fps) override;
    bool SlowsDownForGood() const override { return false; }
    bool HearsOfBoardBinning() const override { return false; }
    uint32_t BoardBinning() const override { return IsCcd(facts.family) ? 0x2A : 0; }
    uint32_t BoardSubsampling() override { return facts.boardSubsampling; }
    bool YieldsToBoardImages() const override { return false; }
    bool BlackLevelMakesTestImages() const override { return facts.blackLevelMakesTestImages; }

    // ---- Constant answers ----
    int GetSensorInfo(SensorInfoRecord* info) override;
    int GetLinePadding(uint32_t* word) override { return Give(word, facts.linePadding); }
    int GetExtraRows(uint32_t* word) override { return Give(word, facts.extraRows); }
    int GetSupportedCaptureModes(uint32_t* modes) override;
    int GetPixelTypes(uint64_t* pixelTypes) override { return Give(pixelTypes, facts.pixelTypes); }
    bool IsMirrorX() override { return MirrorsInSensor(facts.family); }
    int GetAoi(Rect* area) override; // the whole sensor
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, facts.minWidth); }
    int GetAoiHeightMin(uint32_t* value) override;
    int GetAoiPosXInc(uint32_t* value) override;
    int GetAoiPosYInc(uint32_t* value) override;
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, facts.widthStep); }
    int GetAoiHeightInc(uint32_t* value) override;
    int GetSupportedBinning(uint32_t* modes) override { return Give(modes, facts.binning); }
    int GetSupportedSubsampling(uint32_t* modes) override { return Give(modes, facts.subsampling); }
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, facts.binningKind); }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, facts.subsamplingKind); }
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, facts.gainBoost); }
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override { return Give(bits, facts.blackLevelCaps); }
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, facts.defaultClock); }
    int GetDefaultFrameRate(double* fps) override { return Give(fps, facts.defaultFrameRate); }

    // ---- Mirror ----
    VYRA_HEED int SetColumnMirror(uint32_t mode) override;
    uint32_t GetColumnMirror() const override { return m_isMirrored ? VY_MIRROR_LEFT_RIGHT : 0; }
    int GetMirror(uint32_t*) override { return kInvalidParameter; }

    // ---- Refused by a sensor without a class ----
    VYRA_HEED int InitSensor(uint32_t) override { return kInvalidParameter; }
    VYRA_HEED int BeginStandby() override { return kNotSupportedByCamera; }
    VYRA_HEED int SetTriggerMode(uint32_t) override { return kInvalidParameter; }
    VYRA_HEED int AutoOffsetAdjust() override { return kInvalidParameter; }
    VYRA_HEED int SetAoi(const Rect&, bool) override { return kInvalidParameter; }
    VYRA_HEED int SetBinning(uint32_t) override { return kInvalidParameter; }
    VYRA_HEED int SetSubsampling(uint32_t) override { return kInvalidParameter; }
    VYRA_HEED int SetHardwareGain(uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t) override
    {
        return kInvalidParameter;
    }
    int GetHardwareGain(uint32_t, uint32_t*, uint32_t*, uint32_t*, uint32_t*) override { return kFailure; }
    VYRA_HEED int SetGainBoost(uint32_t) override { return kNotSupportedByCamera; }
    int GetGainBoost(uint32_t* on) override
    {
        return facts.hasGainBoostState ? kSuccess : Give(on, kNotSupportedByCamera);
    }
    VYRA_HEED int SetBlackLevel(uint32_t, uint32_t, uint32_t) override { return kInvalidParameter; }
    VYRA_HEED int ApplyPixelClock(uint32_t clock,
                                  uint32_t reapply) override; // the board gets it all the same
    int GetGlobalShutterState(uint32_t* on) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override
    {
        *minimum = *maximum = 0;
        return kInvalidParameter;
    }
    VYRA_HEED int ExtendPixelClocks(uint8_t) override { return kNotSupportedByCamera; }
    int GetFrameRateRange(double*, double*, double*, const Now&) override { return kInvalidParameter; }
    int GetFrameRate(const Now&, double* fps) override { return Give(fps, 0); }
    VYRA_HEED int SetFrameRate(double, const Now&, double* reached) override { return Give(reached, -1); }
    int GetExposureRangeForTiming(double*, double*, double*, const Now&) override
    {
        return kInvalidParameter;
    }
    int GetExposureRangeForTiming2(double* minimum, double* maximum, double* increment, const Now&) override
    {
        Give3(minimum, maximum, increment);
        return kNotSupported;
    }
    int GetExposureTime(double*, uint32_t) override { return kNotSupported; }
    int GetExposure(const Now&, double* ms) override { return Give(ms, -1); }
    VYRA_HEED int SetExposure(double, const Now&, double* reached) override { return Give(reached, -1); }
    int GetExposureRange(double*, double*, double*, const Now&) override { return kNotSupported; }
    VYRA_HEED int SetLongExposure(uint32_t) override { return kNotSupported; }
    int GetLongExposure(uint32_t*) override { return kNotSupported; }
    VYRA_HEED int SetLongExposureRate(double) override { return kNotSupported; }
    int GetLongExposureRate(double*) override { return kNotSupported; }
    int GetGlobalFlash(uint32_t*, uint32_t*, const Now&) override { return kNotSupportedByCamera; }
    int GetSupportedTestImages(uint32_t*) override { return kNotSupportedByCamera; }
    int GetTestImageValueRange(uint32_t, uint32_t*, uint32_t*) override { return kNotSupportedByCamera; }
    VYRA_HEED int SetTestImage(uint32_t image, uint32_t) override
    {
        return image ? kNotSupportedByCamera : kSuccess;
    }
    VYRA_HEED int SetBadPixelCorrection(uint32_t mode, uint32_t threshold) override;
    int GetHotPixelState(uint32_t*) override { return kNotSupported; }
    bool IsFpnCalibrationBusy() override { return true; }
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetGammaSupport(uint32_t* support) override { return Give(support, !IsModule(facts.family)); }
    VYRA_HEED int ApplyMultiAoi(VY_AOI_LIST*) override { return kFailure; }
    int GetMultiAoiSupport(VY_AOI_LIST* list) override;
    int CheckMultiAoi(VY_AOI_LIST*, uint32_t* valid, uint32_t* width, uint32_t* height) override
    {
        *valid = *width = *height = 0;
        return kFailure;
    }

    // Module functions: no exceptions here, kInvalidParameter for a bad buffer.
    VYRA_HEED int Sharpness(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int Saturation(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int Zoom(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int FaceDetection(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int Focus(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int ImageStabilization(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int ScenePreset(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size) override;
    VYRA_HEED int ImageFormat(uint32_t command, void* buffer, uint32_t size) override;

    VYRA_HEED int SetAutoReference(uint32_t) override { return kNotSupported; }
    int GetAutoReference(uint32_t*) override { return kNotSupported; }
    int GetAutoReferenceDefault(uint32_t*) override { return kNotSupported; }

    VYRA_HEED int SwitchAutomatic(uint32_t function, uint32_t on, const Now& now, uint32_t* gain,
                                  double* fps) override;
    VYRA_HEED int WriteMappedRegister(uint32_t, const uint32_t*, uint32_t) override
    {
        return kNotSupportedByCamera;
    }
    int ReadMappedRegister(uint32_t, uint32_t*, uint32_t) override { return kNotSupportedByCamera; }

protected:
    virtual bool IsColor() const { return IsColorSensorId(m_sensorId); }
    virtual Spectrum NamedSpectrum() const { return IsColor() ? Spectrum::Color : Spectrum::Mono; }
    std::string Name() const; // of the camera

    // For SetColumnMirror of the sensors that turn columns. The first one then has another color: the raw
    // data are read one pixel later, here or by the camera itself.
    virtual int MirrorColumns(bool /*mirrored*/) { return kNotSupported; }
    void SkipFirstColumn(bool skip, bool newBoardsCan = true);
    void RestBeforeStart(uint32_t images); // that some need once they are turned

    bool m_isMirrored = false;

    // For GetPixelClockRange and ApplyPixelClock. No range: the sensor isn't built into this board.
    static int GiveClockRange(std::optional<ClockRange> range, uint32_t* minimum, uint32_t* maximum);
    bool IsClockAllowed(uint32_t clock, std::optional<ClockRange> range) const;
    int ChangeBoardClock(uint32_t clock, std::optional<ClockRange> range); // checks, holds the capture, waits

    // For SetAoi: whether the window is on the sensor and starts at an even pixel, and the answer after its
    // registers were written.
    bool IsWindowValid(const Rect& area) const;
    int FinishWindow(int code);
};
