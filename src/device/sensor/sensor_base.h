// The sensor of an open camera. Operations that concern more than the sensor are functions of this class, as
// in sensor.SetPixelClock(); what the sensor answers or does alone is asked by an arrow:
// sensor->GetPixelClockRange().
// Whoever drops the answer of a setter says why: std::ignore = sensor.SetMirror(before); // the first counts
#pragma once

#include "base/sensor_traits.h"
#include "camera/camera.h"
#include "camera/factors.h"

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

class CDevice;
class CImageFormatEl;
class CLut;
class ColorTemperatureCtrl;
struct CapturedImage;
struct ImageInformation;

struct CommandBuffer;
namespace focus {
struct iface;
}

// The last accepted settings, which a new initialisation puts back. ~0 and 0.0 stand for: take the default.
struct SensorSettings
{
    uint32_t pixelClock = 0;                           // MHz
    double frameRate = 0, exposure = 0;                // per second, ms
    std::array<uint32_t, 4> gains{~0u, ~0u, ~0u, ~0u}; // master, red, green, blue: 0 to 100
    std::array<double, 3> firmwareGains{1, 1, 1};      // color factors that the board applies
    uint32_t gainBoost = 0, hardwareGamma = 0;
    uint32_t blackLevelMode = ~0u, blackLevelOffset = ~0u;
    uint32_t triggerMode = 0;
    uint32_t globalShutter = 0, shutterMode = 0;
    uint32_t badPixelMode = 0, badPixelThreshold = 0;
    uint32_t hdr = 0;
    VY_KNEEPOINTS kneepoints{};
    uint32_t mirror = 0;
    uint32_t shutterPhotometry = 0, gainPhotometry = 0; // of the sensor's own automatic functions
    bool flashFollowsExposure = false;
    uint32_t lutOnRawImages = 0;
    int32_t mostMergedLines = -1;               // of an image; -1: not set
    uint32_t savedHotPixelMode = kNothingSaved; // suspended while the board bins color images
    // CMOSIS models: output mode 2 or 4, and whether it follows the color mode.
    uint32_t outputMode = 2;
    bool outputModeAutomatic = true;
    bool keepsOutputMode = false; // at the next initialisation
    bool slowStart = false;       // on a slow link

    static constexpr uint32_t kNothingSaved = 666;
};

// The area of interest in its three forms, and how much smaller than the sensor an image is.
struct SensorGeometry
{
    Rect image;                                 // image pixels
    Rect sensor;                                // the same area without what the board bins
    double x = 0, y = 0, width = 0, height = 0; // the same area at full resolution
    uint32_t maxWidth = 0, maxHeight = 0;       // of an image
    double scaler = 1;

    struct Reduction
    {
        uint32_t mode = 0, inSensor = 0, onBoard = 0; // bits of the whole and of the two parts
        double x = 1, y = 1;                          // factors of the whole
    } binning, subsampling;

    double FactorX() const { return scaler * binning.x * subsampling.x; }
    double FactorY() const { return scaler * binning.y * subsampling.y; }
};

// What decides in which order a sensor's rows arrive.
struct RowReadout
{
    uint32_t merge = 0, rowsPerBlock = 0; // of merged areas
    std::optional<uint32_t> secondBlock;  // first row of a second one; none: the sensor can't tell
    bool hasTwoBlocks = false;            // a capability
    uint32_t secondExposure = 100;        // of every other row, in percent of the first
};

// The rows that merging reads again and again: one band, or two halves of it at different places.
struct MergedBands
{
    std::optional<uint32_t> position, height, secondPosition; // none: stays as it is
};

// What a test image has suspended.
struct TestImageState
{
    uint32_t image = 0;                                 // 0: none
    std::optional<std::array<uint32_t, 4>> gainsBefore; // of sensors whose gains would colour it
    bool automaticGainBefore = false;
};

enum class StartWith : bool
{
    Defaults,
    Settings // those that the sensor had
};

// Whether a start on a slow link takes the clock and the format that this carries. Few sensors need that.
enum class FitToLink : bool
{
    No,
    Yes
};

class CSensorBase
{
public:
    // Without a device it still computes: for cameras whose object only borrows sensor data.
    explicit CSensorBase(CDriverBase& base, CDevice* device = nullptr);
    ~CSensorBase();
    CSensorBase(const CSensorBase&) = delete;
    CSensorBase& operator=(const CSensorBase&) = delete;

    camera::CCamera* operator->() { return camera.get(); }

    // ---- Selection and initialisation ----
    void InitFromDevice();          // once the parts of the device can be reached
    void SelectSensor(uint32_t id); // only to be asked about: for a camera that another host drives
    // keep 0: first start, 1: settings survive
    [[nodiscard]] int SensorBaseReinit(StartWith with, FitToLink fit);
    [[nodiscard]] int StartAnew(FitToLink fit); // likewise, with a fresh capture control
    void StopWorkers();                         // the camera is gone
    [[nodiscard]] int SaveFocusBoardState();
    [[nodiscard]] int RestoreFocusBoardState();
    [[nodiscard]] int PrepareCmosisExit() { return camera->PrepareExit(); } // others need it, too
    void SetCmosisModeRequest(uint32_t keep) { settings.keepsOutputMode = keep != 0; }

    // ---- Identity ----
    uint16_t GetSensorId() const { return m_sensorId; }
    SensorFamily Family() const { return FamilyOf(m_sensorId); }
    const SensorTraits& Traits() const { return TraitsOf(m_sensorId); }
    int GetSensorInfo(SensorInfoRecord* info);
    uint32_t GetColorFlag() const { return m_color; }
    uint32_t IsCcdCamera() const; // with a mono CCD
    bool IsColorCcdSensor() const;
    uint32_t IsCcdSensor() const;
    uint32_t IsNotBlockCamera() const;
    uint32_t IsStreamingSensor() const; // live images under a trigger
    bool SupportsHotPixelCorrection() const;
    int GetCcdTimingWord();
    uint16_t ReadSensorRegisterWord();
    std::shared_ptr<CLut> GetLut() const { return m_lut; }

    // ---- Area of interest (aoi.cpp) ----
    [[nodiscard]] int ApplyAoi(const Rect& area, uint32_t moveOnly); // image pixels
    int CheckAoi(const Rect& area, uint32_t maxWidth, uint32_t maxHeight);
    [[nodiscard]] int SetImageArea(const Rect& area, uint32_t moveOnly); // goes back when it can't be set
    [[nodiscard]] int SetImagePos(int32_t x, int32_t y);
    [[nodiscard]] int ShowWholeSensorAgain(); // at the end of merging
    void SetImageAoiScaled(uint32_t x, uint32_t y, uint32_t width, uint32_t height);
    void UpdateMaxImageSize();
    uint32_t GetAoiPosXMin();
    uint32_t GetAoiPosYMin();
    uint32_t GetAoiPosXMax();
    uint32_t GetAoiPosYMax();
    uint32_t GetAoiWidthMin(uint32_t subsampling, uint32_t binning);
    uint32_t GetAoiHeightMin(uint32_t subsampling, uint32_t binning);
    uint32_t GetAoiWidthMax();
    uint32_t GetAoiHeightMax();
    uint32_t GetAoiPosXInc();
    uint32_t GetAoiPosYInc();
    uint32_t GetAoiWidthInc();
    uint32_t GetAoiHeightInc();
    int GetAutoAoiMt9v022(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height);

    int GetMultiAoiSupport(VY_AOI_LIST* list);
    int GetDefaultMultiAoi(VY_AOI_LIST* list);
    [[nodiscard]] int ApplyMultiAoi(VY_AOI_LIST* list);
    int IsMultiAoiApplied(uint32_t* applied);
    uint32_t GetAoiModeFlag();
    [[nodiscard]] int SetLineAoiList(const void* list, uint32_t size);
    [[nodiscard]] int AoiSequenceCommandE2v(uint32_t command, void* buffer, uint32_t size);
    int GetAoiSequenceSupportE2v(uint32_t* support);

    int GetSensorScalerInfo(void* info, uint32_t size);
    // Throws kInvalidParameter for a factor that is not offered.
    [[nodiscard]] int SetSensorScaler(uint32_t mode, double factor);

    // ---- Binning, subsampling, mirror (binning.cpp) ----
    [[nodiscard]] int ApplyBinning(uint32_t mode, uint32_t force);
    [[nodiscard]] int ApplySubsampling(uint32_t mode, uint32_t force);
    uint32_t GetBinningMode();
    uint32_t GetSubsamplingMode();
    uint32_t GetSupportedBinning();
    uint32_t GetSupportedBinningLegacy();
    uint32_t GetSupportedSubsampling();
    uint32_t GetSupportedSubsamplingAll();
    uint32_t GetBinningFactor();
    uint32_t GetSubsamplingFactor();
    static uint32_t BinningFactorX(uint32_t mode) { return camera::FactorX(mode); }
    static uint32_t BinningFactorY(uint32_t mode) { return camera::FactorY(mode); }
    static uint32_t SubsamplingFactorX(uint32_t mode) { return BinningFactorX(mode); }
    static uint32_t SubsamplingFactorY(uint32_t mode) { return BinningFactorY(mode); }
    static uint32_t FactorToHorizontalBit(uint32_t factor);
    static uint32_t FactorToVerticalBit(uint32_t factor);
    [[nodiscard]] int SetMirror(uint32_t mode);
    bool IsSensorMirror();
    uint32_t* MirrorToCome(); // waits for the next start since one has failed; else null
    uint32_t GetSupportedRopEffects() const { return 72; }

    // ---- Gain, black level, gamma, HDR, pixel defects (levels.cpp) ----
    // ~0 keeps a gain.
    [[nodiscard]] int SetHardwareGain(uint32_t master, uint32_t red, uint32_t green, uint32_t blue);
    [[nodiscard]] int LoadGainFactorTables();
    int GetGainFactorTable(uint32_t command, uint32_t index, uint32_t* factor) const;
    [[nodiscard]] int32_t SetHwGainFactor(uint32_t command, int32_t factor, int32_t direction);
    int32_t FindGainStep(uint32_t table, int32_t factor, uint32_t* fromTop, uint32_t* fromBottom) const;
    int GetCurrentGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue);
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue);
    int GetSensorAutoGain(uint32_t* gain);
    [[nodiscard]] int SetGainBoost(uint32_t on);
    uint32_t GetGainBoost();
    uint32_t GetGainBoostSupport();
    [[nodiscard]] int SetBlackLevel(uint32_t automatic, uint32_t offset);
    uint32_t GetBlackLevelCaps();
    [[nodiscard]] int SetHardwareGamma(uint32_t on);
    uint32_t GetHardwareGammaSupport();
    uint32_t GetGammaSupport();
    [[nodiscard]] int EnableHdr(uint32_t on);
    [[nodiscard]] int SetHdrKneepoints(const VY_KNEEPOINTS& points);
    [[nodiscard]] int AutoOffsetAdjustment();

    [[nodiscard]] int SetBadPixelCorrection(uint32_t mode, uint32_t threshold); // ~0 keeps
    [[nodiscard]] int SetHotPixelMode(uint32_t on);
    int GetSensorHotPixelState(uint32_t* on);
    int IsSensorHotPixelSupported(uint32_t* support);
    [[nodiscard]] int SetCameraLut(uint32_t mode, uint32_t count, double* red, double* green, double* blue);
    [[nodiscard]] int SetHardwareLut(uint32_t on, uint32_t load, const int16_t* table, uint32_t bytes);
    [[nodiscard]] int FpnCalibrationStep(std::vector<double> gains, std::vector<double> offsets,
                                         uint32_t force, uint32_t pass);

    // ---- Pixel clock, frame rate, exposure, shutter (timing.cpp) ----
    [[nodiscard]] int SetPixelClock(uint32_t clock, bool reapply = false);
    [[nodiscard]] int ReapplyPixelClock() { return SetPixelClock(settings.pixelClock, true); }
    int GetDeviceClockFrequency(uint32_t* clock);
    uint32_t GetDefaultPixelClock();
    uint32_t GetPixelClockStep();
    double ApplyTiming(double fps); // the rate reached, 0.0 on failure
    double GetFrameRate();
    int GetFrameTimeRange(double* minimum, double* maximum, double* increment); // s
    double GetDefaultFrameRate();
    double ApplyExposureAndTrigger(double ms, uint32_t keep); // the exposure reached, -1.0 on failure
    double GetCurrentExposure();
    double GetDefaultExposure();
    int GetExposureRange(double* minimum, double* maximum, double* increment); // with the present timing
    int GetExposureIncrement(double* minimum, double* maximum, double* increment);
    int GetExposureTime(double* fineIncrement); // the finest step of an exposure
    int GetFineExposureSupport(uint32_t* fineSupport);
    int GetExposureRangeCurrent(double* minimum, double* maximum, double* increment); // of long exposure
    [[nodiscard]] int SetLongExposure(uint32_t on);
    [[nodiscard]] int SetLongExposureRate(double value);
    [[nodiscard]] int SlowLongExposures(double fps); // those that are on, with the exposure that there is
    [[nodiscard]] int SetDualExposure(uint32_t percent);
    [[nodiscard]] int SetGlobalShutter(uint32_t on);
    uint32_t GetGlobalShutterState(); // kNotSupportedByCamera without one
    uint32_t GetGlobalShutterSupport();
    [[nodiscard]] int SetShutterMode(uint32_t mode);
    uint32_t GetShutterMode();
    int GetGlobalResetTime(uint32_t* triggerWord);
    int GetReadoutDelay(uint32_t* captureWord);
    bool IsTriggerDelaySupported();
    void SetMostMergedLines();
    [[nodiscard]] int WriteTimingRegister(int32_t value, uint32_t address, int32_t extra);

    // ---- Capture, trigger, flash, inputs and outputs (capture.cpp) ----
    int GetStandbyModes(uint32_t* modes);               // a refusal: the sensor has no standby
    [[nodiscard]] int PrepareCapture(uint32_t standby); // 1 puts the sensor to sleep, 0 wakes it
    [[nodiscard]] int BeginStandby();
    [[nodiscard]] int EndStandby();
    void StopLiveVideo();
    [[nodiscard]] int SetTriggerMode(uint32_t mode, uint32_t force);
    [[nodiscard]] int SetExternalTriggerMcb1172();
    [[nodiscard]] int TriggerCommand(uint32_t* supported);
    uint32_t GetSupportedTriggerModes();
    uint32_t AreAreasMerged();
    [[nodiscard]] int SendBoardTiming(Supplies state, uint32_t mask);
    int GetFlashOffset(uint32_t* offset); // us, as all flash times
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration);
    uint32_t GetFlashDelayMax();
    uint32_t GetFlashDurationMax();
    uint32_t GetFlashDelayMin();
    uint32_t GetFlashDurationMin();
    [[nodiscard]] int SetTimer(uint32_t delay, uint32_t duration, uint32_t offset);
    [[nodiscard]] int SetIoMode(uint32_t bits);
    int GetIoModeBits(uint32_t* bits);
    uint32_t GetIoLines(); // a mask
    int32_t CheckIoLines();
    uint32_t GetInputLines();
    uint32_t GetOutputLines();
    uint32_t GetFlashStrobeIoSupport();
    [[nodiscard]] int SetAgc(uint32_t) { return kInvalidParameter; }

    // ---- Color (color.cpp) ----
    [[nodiscard]] int ColorTemperatureCommand(uint32_t command, void* buffer, uint32_t size);
    int GetColorTemperatureMode(uint32_t* mode);
    void StoreColorTemperature(uint32_t kelvin);
    void StoreColorTemperatureMode(uint32_t mode);
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets);
    [[nodiscard]] int ApplyColorModeToSensor(uint32_t colorMode, uint32_t converter);
    [[nodiscard]] int SetColorModeHook(uint32_t colorMode);
    [[nodiscard]] int ForwardColorModeToCamera(uint32_t colorMode, uint32_t converter);
    [[nodiscard]] int ApplyPixelFormat(uint64_t pixelType);
    [[nodiscard]] int SelectPixelFormatForColourMode();
    int ColorConverter(uint32_t colorMode, uint32_t* converters);
    int GetPixelTypes(uint64_t* pixelTypes);
    void GetDefaultProcessingValues(uint32_t* first, uint32_t* second, uint32_t* gammaPercent) const;

    // ---- The sensor's own automatic functions and module functions (automatic.cpp) ----
    uint32_t GetSensorAutoSupportExt();
    [[nodiscard]] int SetSensorAutoEnable(uint32_t function, uint32_t on);
    [[nodiscard]] int SetSensorAutoReference(uint32_t brightness);
    int GetSensorAutoReference(uint32_t* brightness);
    int GetAutoReferenceDefault(uint32_t* brightness);
    [[nodiscard]] int SetSensorAutoGainMax(uint32_t value);
    int GetSensorAutoGainMax(uint32_t* value);
    [[nodiscard]] int SetSensorAutoExposureMax(double value);
    int GetSensorAutoExposureMax(double* value);
    [[nodiscard]] int SetSensorAutoSpeed(uint32_t speed);
    int GetSensorAutoSpeed(uint32_t* speed);
    [[nodiscard]] int SetSensorAutoSkipFrames(uint32_t count);
    int GetSensorAutoSkipFrames(uint32_t* count);
    int GetSensorAutoSkipFramesRange(uint32_t* minimum, uint32_t* maximum);
    [[nodiscard]] int SetExposureMetering(uint32_t value);
    [[nodiscard]] int SetGainMetering(uint32_t value);
    uint32_t GetExposureMeteringDefault();
    uint32_t GetGainMeteringDefault();
    int GetExposureCorrection(double* value);
    int GetExposureCorrectionRange(double* first, double* second);
    int GetExposureCorrectionStep(double* value);
    int GetExposureCorrectionDefault(double* value);
    [[nodiscard]] int SetBacklight(const double* value);
    int GetBacklight(double* value);
    int GetBacklightRange(double* first, double* second);
    int GetBacklightStep(double* value);
    int GetBacklightDefault(double* value);
    int GetAntiFlicker(uint32_t* value);
    int GetAntiFlickerDefault(uint32_t* value);
    uint32_t GetExposureMeterings();
    uint32_t GetGainMeterings();
    int GetAutoInfoMt9v022(uint32_t* first, uint32_t* second);
    [[nodiscard]] int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size);

    [[nodiscard]] int Focus(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int Zoom(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int Sharpness(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int Saturation(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int FaceDetection(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int ImageStabilization(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int ScenePreset(uint32_t command, void* buffer, uint32_t size);
    void FocusPerImage(const CapturedImage& image, uint64_t time, ImageInformation* information);
    void TellSharpness(); // afterwards, see focus::iface

    // ---- Device features (device_feature.cpp) ----
    [[nodiscard]] int DeviceFeatureCommand(uint32_t command, void* buffer, uint32_t size);
    [[nodiscard]] int SetMergedBands(const MergedBands& bands); // in the order that they need
    RowReadout GetRowReadout() const;                           // at any time, also on the capture thread

    // ---- Registers, test images, formats (registers_formats.cpp) ----
    int ReadFpgaRegister(uint32_t address, uint32_t* value, uint32_t size);
    [[nodiscard]] int WriteFpgaRegister(uint32_t address, const uint32_t* value, uint32_t size);
    int ReadFpgaRegisterCamera(uint32_t address, uint32_t* value);
    [[nodiscard]] int WriteFpgaRegisterCamera(uint32_t address, uint32_t value);
    int GetExtendedRegister(uint32_t index, uint16_t* value);
    int CheckI2cAddress(uint32_t device) const; // kInvalidBusAddress: the library's own
    int GetSupportedTestImageMask(uint32_t* images);
    int GetSupportedTestImages(uint32_t* images); // with the board's; throws
    [[nodiscard]] int SetSensorTestImage(uint32_t image, uint32_t value);
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum);
    [[nodiscard]] int ImageFormat(uint32_t command, void* buffer, uint32_t size);
    int GetImageFormatElement(uint32_t formatId, CImageFormatEl* element);

    SensorSettings settings;
    SensorGeometry geometry;
    TestImageState testImage;
    std::unique_ptr<camera::CCamera> camera; // never null

    // Makes it at each initialisation; the new one takes over what the previous one was set to.
    using CameraMaker = std::unique_ptr<camera::CCamera>(uint16_t id, CDriverBase& device,
                                                         const camera::CCamera* previous);
    static CameraMaker MakeCamera;
    std::function<CameraMaker> makeCamera = MakeCamera;

private:
    struct Kept; // what an initialisation of a running camera puts back

    // selection.cpp
    [[nodiscard]] int CreateCameraForSensor();
    void AttachFocusBoard(); // throws

    // initialise.cpp; those without an answer throw
    [[nodiscard]] int StartWithDefaults(FitToLink fit);
    [[nodiscard]] int Restart(FitToLink fit);
    void Start(Kept& kept, bool keep, FitToLink fit);
    void PowerUp(bool keep);
    void FetchDefaults(Kept& kept);
    void FetchDefaultGains();
    void StartSensor(Kept& kept, bool keep);
    void StartWithBoard(Kept& kept, bool keep, FitToLink fit);
    void SwitchAsBefore();
    void ReapplyAll(const Kept& kept);
    void RestoreDiscreteClock(Kept& kept);
    int GetWholeSensor(Rect* area);
    void ConfigureCapture(Kept& kept, bool keep);
    void ApplySettings(Kept& kept, bool keep);
    bool IsLogarithmic();
    void BuildReservedI2cAddresses();
    [[nodiscard]] int WriteBoardInitRegisters();

    // restore.cpp
    void Save(Kept& kept);
    void SaveFeatures(Kept& kept);
    void SaveMultiExposure(Kept& kept);
    void SaveAreas(Kept& kept);
    [[nodiscard]] int RestoreSensorSettings(const Kept& kept);
    template <class T, class... More>
    void Reapply(int (camera::CCamera::*get)(T*, More...), int (camera::CCamera::*set)(T, More...),
                 More... more);
    void RestoreMirror(const Kept& kept);
    void RestoreImageAndTiming(const Kept& kept);
    void RestoreAutomatic(const Kept& kept);
    void SwitchAutomaticAgain(const Kept& kept, uint32_t support);
    void RestoreWhiteBalance();
    void RestoreAreas(const Kept& kept);
    void RestoreLevels(const Kept& kept);
    void RestoreSequence(const Kept& kept);
    void RestoreHdr();
    void RestoreFeatures(const Kept& kept);
    void RestoreMultiExposure(const Kept& kept);

    // aoi.cpp
    [[nodiscard]] int ProgramAoi(const Rect& onSensor, bool move);
    [[nodiscard]] int FollowAoiWithExposure(double frames);
    [[nodiscard]] int ResetDependentAreas(bool changed);
    void RestartFocus();
    uint32_t BoardFactorX() const; // what the board leaves out or bins
    uint32_t BoardFactorY() const;
    [[nodiscard]] int ApplyScaler(uint32_t mode, double factor);
    [[nodiscard]] int FollowScaler(double factor, uint32_t width, uint32_t height);

    // binning.cpp
    bool BinsColorOnBoard() const;
    bool ConvertsColorInCamera() const;
    [[nodiscard]] int ChangeBinning(uint32_t mode, uint32_t force, double rate);
    [[nodiscard]] int ChangeSubsampling(uint32_t mode, uint32_t force, double rate);
    int SplitBinning(uint32_t mode, SensorGeometry::Reduction* parts);
    void SuspendHotPixelCorrection(bool suspend);
    Rect BinnedArea(const SensorGeometry::Reduction& wanted);
    int CheckBinnedSize(const SensorGeometry::Reduction& wanted);
    [[nodiscard]] int ProgramBinning(SensorGeometry::Reduction* wanted);
    [[nodiscard]] int TellBinning(SensorGeometry::Reduction* wanted);
    [[nodiscard]] int KeepRateReachable(double rate, double margin);
    [[nodiscard]] int MoveMirror(uint32_t flags);
    bool IsHighEnough(uint32_t sensorPart);
    [[nodiscard]] int ProgramSubsampling(uint32_t sensorPart);
    int SplitSubsampling(uint32_t mode, SensorGeometry::Reduction* parts);
    Rect SubsampledArea(const SensorGeometry::Reduction& wanted);
    [[nodiscard]] int FollowSubsampling(const SensorGeometry::Reduction& wanted);
    std::optional<VY_AOI_ROWS> RowsRead();
    [[nodiscard]] int LimitPixelClock();

    // levels.cpp
    [[nodiscard]] int SetBlackLevelOfHalves(uint32_t automatic, uint32_t offset);
    [[nodiscard]] int SetGainsWithBoard(const std::array<uint32_t, 4>& gains);

    // automatic.cpp
    [[nodiscard]] int SetMetering(uint32_t value, uint32_t* told);

    // timing.cpp
    [[nodiscard]] int ProgramPixelClock(uint32_t clock, bool reapply);
    [[nodiscard]] int StartWithClock(uint32_t clock);
    [[nodiscard]] int RenewForgottenArea();
    void FollowModuleClock();
    void FollowExposureWithFlash();

    // capture.cpp
    struct Limits
    {
        uint32_t minimum = 0, maximum = 0;
    };
    using TimerRange = int (camera::CCamera::*)(uint32_t*, uint32_t*);
    Limits FlashLimits(TimerRange range, Limits board);
    [[nodiscard]] int PutToSleep(uint32_t modes);
    [[nodiscard]] int WakeUp(uint32_t modes);

    // color.cpp
    [[nodiscard]] int SetColorTemperature(uint32_t kelvin);
    [[nodiscard]] int SetColorTemperatureModel(uint32_t model);
    [[nodiscard]] int ApplyColorTemperatureGains(uint32_t kelvin);

    // device_feature.cpp
    void RenewRowReadout(); // after every change that can concern it
    bool AnswerFeature(uint32_t command, const CommandBuffer& buffer);
    bool PrepareFeature(uint32_t command, const CommandBuffer& buffer);
    [[nodiscard]] int FinishFeature(uint32_t command, const CommandBuffer& buffer, int code);
    void SelectSensorHalf(uint32_t command, const CommandBuffer& buffer);
    uint32_t GetShutterKind();
    uint32_t GetAddedCapabilities();
    [[nodiscard]] int SwitchShutter(uint32_t kind);
    [[nodiscard]] int FollowDeviceClock();
    bool IsLevelTriggered();
    bool IsLevelTriggerPossible();
    uint32_t GetDeviceTriggerMode();
    uint32_t TriggerCapabilityNow();
    uint32_t GetMergeCapability();
    bool IsInputDebounced();
    bool PrepareMerge(const CommandBuffer& buffer);
    void CheckMergePossible(uint32_t mode);
    void AnnounceMerge(uint32_t mode);
    [[nodiscard]] int FollowMergedTiming();
    [[nodiscard]] int FinishMerge();
    [[nodiscard]] int LeaveHighImages();
    void RestoreMerge(uint32_t mode); // throws

    // registers_formats.cpp
    [[nodiscard]] int SetOwnTestImage(uint32_t image, uint32_t value);
    [[nodiscard]] int SetGigeTestImage(uint32_t* image);
    int GetBoardTestImageRange(uint32_t image, uint32_t* minimum, uint32_t* maximum);

    bool IsLiveEndless();
    void SuspendLiveCapture(); // throws the stop's code
    [[nodiscard]] int ResumeLiveCapture(int result);

    // What the driver has to know after a change of the timing.
    [[nodiscard]] int UpdateTriggerWord();
    [[nodiscard]] int FollowRowTime(); // with the flash
    [[nodiscard]] int UpdateCaptureWord();
    [[nodiscard]] int UpdateTimeouts();

    void SetSensorId(uint16_t id);

    template <class T = uint32_t>
    using Question = int (camera::CCamera::*)(T*);

    // The answer, or what stands for a sensor that has none.
    template <class T>
    T Value(Question<T> question, std::type_identity_t<T> failed)
    {
        T value{};
        return (camera.get()->*question)(&value) == kSuccess ? value : failed;
    }
    uint32_t CameraLimit(Question<> question, uint32_t boardFactor, uint32_t step);

    Now CurrentTiming() const;

    CDriverBase& m_base;
    CDevice* m_device;
    std::shared_ptr<CLut> m_lut;
    std::unique_ptr<ColorTemperatureCtrl> m_colorTemperature;
    std::unique_ptr<focus::iface> m_focus;
    std::shared_ptr<Kept> m_unrestored; // after a start that failed: the sensor's object has only defaults
    struct
    {
        double wanted = 0, reached = 0; // ms
    } m_followedExposure;               // with the last new area
    uint16_t m_sensorId = 0;
    uint32_t m_color = 0;
    std::array<std::array<uint32_t, 101>, 4> m_gainFactors; // hundredths, for each gain of 0 to 100
    std::set<int> m_reservedI2cAddresses;
    bool m_multiAoiApplied = false;
    bool m_livePaused = false;
    bool m_isRestoring = false; // the sensor starts anew and gets its settings back
    // Neither a change nor the way back has reached the sensor: it is told at the next opportunity.
    bool m_isBinningUnsure = false, m_isSubsamplingUnsure = false;
    mutable std::mutex m_rowReadoutLock;
    RowReadout m_rowReadout;
};
