// What a camera's sensor can do. A model overrides what it has; the answers here stand for the rest.
#pragma once

#include "base/errors.h"
#include "base/now.h"
#include "img/color_matrix.h"
#include "link/driver_base.h"

#include <vyra/vyra.h>

#include <array>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

class CImageFormatList;
class CRequestManager;
struct CapturedImage;
struct ImageInformation;

namespace camera {
namespace cfg {
class CCfg;
}
namespace sequencer {
class Sequencer;
}

inline constexpr uint32_t kKeep = ~0u; // in place of a setting that is to stay as it is

// Results are return codes: kNotSupported where the model lacks the operation, kNotSupportedByCamera where it
// cannot take the value.
// Clocks are in MHz, exposures in ms, frame times in s, flash times in us, gains 0 to 100.
class CCamera
{
public:
    CCamera(uint16_t sensorId, CDriverBase& device);
    virtual ~CCamera();
    CCamera(const CCamera&) = delete;
    CCamera& operator=(const CCamera&) = delete;

    uint16_t GetSensorId() const { return m_sensorId; }
    CImageFormatList& GetImageFormatList() { return *m_formats; }
    std::shared_ptr<CRequestManager>& GetRequestManager() { return m_requestManager; }
    std::shared_ptr<sequencer::Sequencer>& GetSequencer(); // throws kNotSupported without one

    // Set while the sensor is initialised again: what it holds is to survive.
    bool keepSettings = false;

    // ---- Start and stop ----
    // At a new start of the sensor, in place of a new object that takes over what this one was set to.
    virtual bool StaysAtStart() const { return false; }
    // What the sensor needs before its reset, when the board has just switched its supplies on.
    VYRA_HEED virtual int PrepareReset(uint32_t /*clock*/) { return kSuccess; }
    VYRA_HEED virtual int InitFromModelConfig(cfg::CCfg* /*config*/) { return kSuccess; }
    VYRA_HEED virtual int ResetSensor(uint32_t /*keep*/) { return kSuccess; }
    VYRA_HEED virtual int PrepareDevice() { return kSuccess; }
    virtual void BeginInit() {} // a new object is about to take its place
    VYRA_HEED virtual int InitSensor(uint32_t /*keep*/) { return kSuccess; }
    virtual bool StartsReduced() const { return false; } // binned or the like, for whoever had it before
    virtual bool RestoresRate() const { return false; }  // of its images, at a start that keeps its settings
    VYRA_HEED virtual int WriteRestart(uint32_t /*bits*/) { return kSuccess; } // a new frame, after the start
    // The bus addresses of the chips that the model drives.
    virtual int AddFeatureIdentifiers(std::set<int>& /*i2cAddresses*/) { return kSuccess; }
    virtual int ReadSensorRegisterWord(uint16_t* chip) { return Give(chip, 0); }
    virtual int GetSensorInfo(SensorInfoRecord* info);
    virtual int GetLinePadding(uint32_t* word) { return Give(word, 0); }
    virtual int GetExtraRows(uint32_t* word) { return Give(word, 0); }
    VYRA_HEED virtual int BeginStandby() { return kSuccess; }
    VYRA_HEED virtual int EndStandby() { return kSuccess; }
    virtual int GetSupportedCaptureModes(uint32_t* modes) { return Give(modes, 0); }
    VYRA_HEED virtual int SetTriggerMode(uint32_t /*triggered*/) { return kSuccess; }
    virtual bool CanDelayTrigger() const { return true; }
    virtual int GetReadoutDelay(uint32_t* captureWord, const Now&) { return Give(captureWord, 0); }
    VYRA_HEED virtual int FreezeBegin() { return kSuccess; }
    VYRA_HEED virtual int FreezeEnd() { return kSuccess; }
    VYRA_HEED virtual int AutoOffsetAdjust() { return kSuccess; }
    virtual void StopWorkers() {}
    VYRA_HEED virtual int PrepareExit() { return kSuccess; } // the camera is about to be closed
    virtual void OnBoardClose() {}
    virtual void StopLiveVideo() {}
    VYRA_HEED virtual int SetExternalTrigger() { return kSuccess; }
    // Whether it has gone back by itself when a change got lost half way. Else the former value is set again.
    virtual bool UndoesFailures() const { return true; }

    // CMOSIS models send 10 or 12 bits a pixel: output modes 2 and 4. Each has clocks of its own, and another
    // mode or clock needs a new start. Mode 0 stands for the current one.
    VYRA_HEED virtual int InitCmosis(uint32_t /*keep*/, uint32_t /*clock*/, uint32_t /*mode*/,
                                     uint32_t /*slow*/)
    {
        return kNotSupported; // not with this clock
    }
    virtual bool IsPixelClockInModeList(uint32_t /*clock*/, uint32_t /*mode*/) { return true; }
    // kNotSupported: no entry.
    virtual int LookupClockTable(uint32_t /*clock*/, uint32_t /*mode*/) { return kSuccess; }
    virtual int GetDefaultPixelClockForMode(uint32_t /*mode*/, uint32_t* /*clock*/) { return kNotSupported; }
    VYRA_HEED virtual int StreamStartFollowUp() { return kSuccess; }

    // ---- Area of interest: inclusive corners in sensor pixels ----
    VYRA_HEED virtual int SetAoi(const Rect& /*area*/, bool /*moveOnly*/) { return kSuccess; }
    virtual int GetAoi(Rect* area) { return Give(area, {}); }
    virtual int GetAoiPosXMin(uint32_t* value) { return Give(value, 0); }
    virtual int GetAoiPosYMin(uint32_t* value) { return Give(value, 0); }
    virtual int GetAoiPosXMax(uint32_t* value) { return Give(value, 0); }
    virtual int GetAoiPosYMax(uint32_t* value) { return Give(value, 0); }
    virtual bool TellsLimits() const { return true; } // else they follow from the sizes of sensor and image
    virtual int GetAoiWidthMin(uint32_t* value) { return Give(value, 0); }
    virtual int GetAoiHeightMin(uint32_t* value) { return Give(value, 0); }
    virtual int GetBinnedWidthMin(uint32_t /*binning*/, uint32_t* value) { return GetAoiWidthMin(value); }
    virtual int GetScaledWidthMin(double /*factor*/, uint32_t* value) { return GetAoiWidthMin(value); }
    virtual int GetAoiWidthMax(uint32_t* value) { return Give(value, 0); }
    virtual int GetAoiHeightMax(uint32_t* value) { return Give(value, 0); }
    virtual int GetAoiPosXInc(uint32_t* value) { return Give(value, 4); }
    virtual int GetAoiPosYInc(uint32_t* value) { return Give(value, 2); }
    virtual uint32_t PositionStepTaken(uint32_t told) const { return told; } // of columns, maybe a finer one
    // Down to these steps; where that doesn't happen, the colors of a mosaic would change places.
    virtual bool RoundsPlace() const { return true; }
    virtual int GetAoiWidthInc(uint32_t* value) { return Give(value, 4); }
    virtual int GetAoiHeightInc(uint32_t* value) { return Give(value, 2); }
    virtual int GetSensorAoiAbsolute(Rect* /*area*/) { return kNotSupported; }
    virtual int GetSensorArraySize(uint32_t* width, uint32_t* height)
    {
        *width = *height = 0;
        return kNotSupported;
    }
    virtual int IsMultiAoiOn(uint32_t* several) { return Give(several, 0, kNotSupported); }
    virtual int GetMultiAoiSizeMin(uint32_t* pair) // two values
    {
        pair[0] = pair[1] = 0;
        return kFailure;
    }
    virtual int IsAoiMergeSupported() { return false; }
    virtual void SetLineCount(uint32_t /*lines*/) {} // the most that a merged image has
    VYRA_HEED virtual int SetAoiExt(uint32_t /*x*/, uint32_t /*y*/, uint32_t /*width*/, uint32_t /*height*/)
    {
        return kNotSupported; // the area of the sensor's own automatic functions
    }
    virtual int GetAutoAoi(uint32_t* /*x*/, uint32_t* /*y*/, uint32_t* /*width*/, uint32_t* /*height*/)
    {
        return kNotSupported; // the same
    }
    // Images that still come with the old area after a change, and the time to wait for them.
    virtual double FramesUntilSettled(bool triggered) { return triggered ? 2 : 1; }
    virtual uint32_t SettlingMs(double /*frames*/, double /*fps*/) { return 0; }
    // The rate that a high image allows stays for lower ones.
    virtual bool SlowsDownForGood() const { return true; }

    // Several areas at once. A list's areas get a status each, of VY_AOI_AREA_...; all are free, that is
    // unused, where the model has only one.
    virtual int GetMultiAoiCount(uint32_t* count) { return Give(count, 0); }
    virtual int GetMultiAoiSupport(VY_AOI_LIST* list);
    virtual int GetDefaultMultiAoi(VY_AOI_LIST* list);
    VYRA_HEED virtual int ApplyMultiAoi(VY_AOI_LIST* list);
    VYRA_HEED virtual int ResetMultiAoi() { return kNotSupported; }
    virtual int CheckMultiAoi(VY_AOI_LIST* /*list*/, uint32_t* valid, uint32_t* width, uint32_t* height)
    {
        *valid = *width = *height = 0;
        return kSuccess;
    }

    // Windows of whole rows, a list of 32 or 64 bytes.
    virtual int GetLineAoiSupport(uint32_t* support) { return Give(support, 0); }
    virtual int GetLineAoiList(void* /*list*/, uint32_t /*size*/) { return kNotSupported; }
    VYRA_HEED virtual int SetLineAoiList(const void* /*list*/, uint32_t /*size*/) { return kNotSupported; }
    virtual int CheckLineAoiList(const void* /*list*/, uint32_t /*size*/) { return kNotSupported; }

    // Areas that follow each other by themselves, with the commands of vy_AOI.
    VYRA_HEED virtual int AoiSequenceCommand(uint32_t /*command*/, void* /*buffer*/, uint32_t /*size*/)
    {
        return kNotSupported;
    }

    // ---- Binning and subsampling: horizontal bits 0x2AAA, vertical bits 0x1555 ----
    virtual bool HearsOfBoardBinning() const { return true; } // its modes come with the sensor's own
    virtual uint32_t BoardBinning() const { return ~0u; }     // modes that the board may add
    virtual uint32_t BoardSubsampling() { return IsAoiMergeSupported() ? ~0u : 0; } // the same
    VYRA_HEED virtual int SetBinning(uint32_t /*mode*/) { return kSuccess; }
    virtual int GetBinning(uint32_t* mode) { return Give(mode, 0); }
    virtual int GetSupportedBinning(uint32_t* modes) { return Give(modes, 0); }
    virtual int GetBinningFactor(uint32_t* kind) { return Give(kind, 0); }
    VYRA_HEED virtual int SetSubsampling(uint32_t /*mode*/) { return kSuccess; }
    virtual int GetSubsampling(uint32_t* mode) { return Give(mode, 0); }
    virtual int GetSupportedSubsampling(uint32_t* modes) { return Give(modes, 0); }
    virtual int GetSubsamplingFactor(uint32_t* kind) { return Give(kind, 0); }

    // ---- Smaller images of the same area ----
    virtual int GetScalerInfo(VY_SENSOR_SCALER*) { return kNotSupported; }
    VYRA_HEED virtual int SetScaler(uint32_t /*mode*/, double /*factor*/) { return kNotSupported; }

    // ---- Mirror ----
    VYRA_HEED virtual int SetMirror(uint32_t /*mode*/) { return kNotSupported; }
    virtual int GetMirror(uint32_t* mode) { return Give(mode, 0); }
    virtual bool IsMirrorX() { return false; } // the sensor mirrors, not the board
    // Of sensors that turn only their columns, where the library does the rest: VY_MIRROR_LEFT_RIGHT or 0.
    VYRA_HEED virtual int SetColumnMirror(uint32_t /*mode*/) { return kNotSupported; }
    virtual uint32_t GetColumnMirror() const { return 0; }

    // ---- Gain and black level. kKeep leaves its channel as it is. ----
    virtual int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
    {
        *master = *red = *green = *blue = 0;
        return kSuccess;
    }
    VYRA_HEED virtual int SetHardwareGain(uint32_t* /*master*/, uint32_t* /*red*/, uint32_t* /*green*/,
                                          uint32_t* /*blue*/, uint32_t /*clock*/)
    {
        return kSuccess;
    }
    // The factors, in hundredths, that a gain of 0 to 100 gives.
    virtual int GetHardwareGain(uint32_t /*gain*/, uint32_t* /*master*/, uint32_t* /*red*/,
                                uint32_t* /*green*/, uint32_t* /*blue*/)
    {
        return kSuccess;
    }
    VYRA_HEED virtual int SetHardwareGamma(uint32_t on) { return on ? kNotSupportedByCamera : kSuccess; }
    virtual int GetHardwareGammaSupport(uint32_t* support) { return Give(support, 0); }
    virtual int GetGammaSupport(uint32_t* support) { return Give(support, 1); }
    VYRA_HEED virtual int SetGainBoost(uint32_t /*on*/) { return kSuccess; }
    virtual int GetGainBoost(uint32_t* on) { return Give(on, 0); } // comes with the one set last
    virtual int GetGainBoostSupport(uint32_t* support) { return Give(support, 0); }
    VYRA_HEED virtual int SetBlackLevel(uint32_t /*automatic*/, uint32_t /*offset*/, uint32_t /*clock*/)
    {
        return kSuccess;
    }
    virtual int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
    {
        *automatic = *offset = 0;
        return kSuccess;
    }
    // Of a camera with two sensors side by side: the one that is selected (0: both), and the level of 1 or 2.
    virtual bool HasTwoHalves() const { return false; }
    virtual uint32_t GetSensorHalf() { return 0; }
    VYRA_HEED virtual int SetBlackLevelHalf(uint32_t automatic, uint32_t offset, uint32_t clock,
                                            uint32_t /*half*/)
    {
        return SetBlackLevel(automatic, offset, clock);
    }
    static constexpr uint32_t kBlackLevelModeCanChange = 0x1, kBlackLevelCanChange = 0x20;
    virtual int GetBlackLevelCaps(uint32_t* bits) { return Give(bits, 0); }
    virtual int StopsForBlackLevel() { return false; } // live images have to stop for a change
    // A gain that the sensor's automatic exposure moves. Without refresh, the value last read or written.
    VYRA_HEED virtual int SetDigitalGain(uint32_t) { return kNotSupported; }
    virtual int GetDigitalGain(uint32_t*, bool /*refresh*/) { return kNotSupported; }

    // ---- Pixel clock, frame rate, exposure ----
    VYRA_HEED virtual int ApplyPixelClock(uint32_t /*clock*/, uint32_t /*reapply*/) { return kSuccess; }
    virtual bool TakesClockTwice() const { return false; } // and the board doesn't hear of it
    virtual bool ForgetsAreaWithClock() const { return false; }
    virtual int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
    {
        *minimum = *maximum = 10;
        return kSuccess;
    }
    virtual int GetDefaultPixelClock(uint32_t* clock) { return Give(clock, 10); }
    VYRA_HEED virtual int ExtendPixelClocks(uint8_t) { return kSuccess; }
    // Around the starts by which some sensors take another range of clocks.
    virtual void BeginClockRange(bool /*extended*/) {}
    virtual void EndClockRange() {}
    virtual bool HasSettled() const { return true; } // at its last start
    virtual int GetPixelClockStep(uint32_t* free) { return Give(free, 1); }
    virtual int GetPixelClockCount(uint32_t* /*count*/) { return kNotSupported; }
    virtual int GetPixelClockList(uint32_t* /*clocks*/) { return kNotSupported; }
    virtual int HasDiscretePixelClocks() { return false; }
    virtual int GetDeviceClockFrequency(uint32_t* clock) { return Give(clock, 0, kNotSupported); }
    virtual int GetGlobalResetTime(uint32_t* triggerWord) { return Give(triggerWord, 0); }
    virtual int GetTimingWord() { return 0; }
    VYRA_HEED virtual int WriteTimingRegister(int32_t /*value*/, uint32_t /*address*/, int32_t /*extra*/)
    {
        return kInvalidParameter;
    }
    // Shortest and longest frame time and its step, in s.
    virtual int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
    {
        return Give3(minimum, maximum, increment);
    }
    virtual int GetDefaultFrameRate(double* fps) { return Give(fps, 0); }
    virtual int GetFrameRate(const Now&, double* fps) { return Give(fps, 1); }
    VYRA_HEED virtual int SetFrameRate(double /*fps*/, const Now&, double* reached)
    {
        return Give(reached, 1);
    }
    virtual int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&)
    {
        return Give3(minimum, maximum, increment);
    }
    virtual int GetExposureRangeForTiming2(double* minimum, double* maximum, double* increment, const Now&)
    {
        return Give3(minimum, maximum, increment); // with the fine increment
    }
    virtual int GetExposureTime(double* fineIncrement, uint32_t /*clock*/)
    {
        return fineIncrement ? Give(fineIncrement, 0) : kInvalidParameter;
    }
    virtual int GetDefaultExposure(double* ms) { return Give(ms, 0); }
    virtual int GetExposure(const Now&, double* ms) { return Give(ms, 0); }
    VYRA_HEED virtual int SetExposure(double /*ms*/, const Now&, double* reached) { return Give(reached, 0); }
    virtual int GetFineExposureSupport(uint32_t* fineSupport) { return Give(fineSupport, 0); }
    virtual int GetLongExposureSupport(uint32_t* longSupport) { return Give(longSupport, 0); }
    // Of the long exposure; the area is in image pixels.
    virtual int GetExposureRange(double* minimum, double* maximum, double* increment, const Now&)
    {
        return Give3(minimum, maximum, increment);
    }
    VYRA_HEED virtual int SetLongExposure(uint32_t on) { return on ? kNotSupportedByCamera : kSuccess; }
    virtual int GetLongExposure(uint32_t* on) { return Give(on, 0); }
    VYRA_HEED virtual int SetLongExposureRate(double) { return kNotSupportedByCamera; }
    virtual int GetLongExposureRate(double*) { return kNotSupportedByCamera; }
    // The one that comes back after long exposures, of a camera that forgets it while it is away.
    virtual int GetUsualFrameRate(const Now&, double*) { return kNotSupported; }
    // A second exposure for every other row, in percent of the first.
    virtual int GetDualExposureSupport(uint32_t* support) { return Give(support, 0); }
    VYRA_HEED virtual int SetDualExposure(uint32_t /*percent*/) { return kNotSupported; }
    virtual int GetDualExposure(uint32_t* /*percent*/) { return kNotSupported; }
    virtual int GetDualExposureDefault(uint32_t* /*percent*/) { return kNotSupported; }
    virtual int GetDualExposureRange(uint32_t* /*minimumMaximumIncrement*/) { return kNotSupported; }

    // ---- Shutter, flash, inputs and outputs ----
    VYRA_HEED virtual int SetGlobalShutter(uint32_t /*on*/) { return kNotSupportedByCamera; }
    virtual int GetGlobalShutterState(uint32_t* on) // comes with the one set last
    {
        return Give(on, 0, kNotSupported);
    }
    virtual int GetGlobalShutterSupport(uint32_t* support) { return Give(support, 0); }
    VYRA_HEED virtual int SetShutterMode(uint32_t /*mode*/) { return kNotSupportedByCamera; }
    virtual int GetShutterMode(uint32_t* mode) { return Give(mode, 0, kNotSupported); }
    virtual int GetFlashOffset(uint32_t* offset, const Now&) { return Give(offset, 0); }
    virtual int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now&) // while all rows expose
    {
        *delay = *duration = 0;
        return kSuccess;
    }
    VYRA_HEED virtual int SetTimer(uint32_t /*delay*/, uint32_t /*duration*/, uint32_t /*offset*/)
    {
        return kSuccess;
    }
    virtual int GetTimerDurationRange(uint32_t* minimum, uint32_t* maximum)
    {
        *minimum = *maximum = 0;
        return kNotSupported;
    }
    virtual int GetTimerDelayRange(uint32_t* minimum, uint32_t* maximum)
    {
        *minimum = *maximum = 0;
        return kNotSupported;
    }
    virtual int GetIoMode(uint32_t* /*bits*/) { return kSuccess; }
    VYRA_HEED virtual int SetIoMode(uint32_t /*bits*/) { return kSuccess; }

    // ---- High dynamic range ----
    VYRA_HEED virtual int EnableHdr(uint32_t on) { return on == 1 ? kNotSupportedByCamera : kSuccess; }
    virtual int GetHdrMode(uint32_t* mode) { return Give(mode, 0); }
    VYRA_HEED virtual int SetHdrKneepoints(const VY_KNEEPOINTS&) { return kNotSupportedByCamera; }
    virtual int GetHdrKneepoints(VY_KNEEPOINTS*) { return kNotSupportedByCamera; }
    virtual int GetHdrKneepointInfo(VY_KNEEPOINT_INFO*) { return kNotSupportedByCamera; }

    // ---- Color, formats, lookup table, test images ----
    virtual int GetColorCorrectionFactorBits(uint32_t* bits) { return Give(bits, 4); }
    virtual int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets);
    virtual int GetColorTemperaturePresets(uint32_t* /*presets*/) { return kNotSupported; }
    VYRA_HEED virtual int SetColorTemperatureText(std::wstring) { return kNotSupported; }
    VYRA_HEED virtual int ApplyColorTemperature(uint32_t /*preset*/) { return kNotSupported; }
    virtual int GetColorTemperaturePreset(uint32_t* /*preset*/) { return kNotSupported; }
    virtual int GetColorTemperaturePresetDefault(uint32_t* /*preset*/) { return kNotSupported; }
    virtual int GetPixelTypes(uint64_t* pixelTypes) { return Give(pixelTypes, 0); }
    VYRA_HEED virtual int SetPixelFormat(uint64_t /*pixelType*/) { return kNotSupportedByCamera; }
    // Whether it has formats that only the image-processing library reads. Known after GetPixelTypes.
    virtual bool GetPixelFormatFlag() const { return false; }
    virtual int ColorConverter(uint32_t /*colorMode*/, uint32_t* /*converters*/) { return kSuccess; }
    VYRA_HEED virtual int SetOutputFormat(uint32_t /*colorMode*/, uint32_t /*converter*/) { return kSuccess; }
    VYRA_HEED virtual int SetColorMode(uint32_t /*mode*/) { return kSuccess; } // of modules that deliver it
    VYRA_HEED virtual int ImageFormat(uint32_t command, void* buffer, uint32_t size);
    virtual int HasHardwareLut() { return false; }
    VYRA_HEED virtual int SetHardwareLut(uint32_t /*on*/, uint32_t /*load*/, const int16_t* /*table*/,
                                         uint32_t /*entries*/)
    {
        return kNotSupportedByCamera;
    }
    virtual int GetLutEntries(uint32_t* count) { return Give(count, 1024); }
    virtual int GetSupportedTestImages(uint32_t* images) { return Give(images, 0); }
    virtual int GetTestImageValueRange(uint32_t /*image*/, uint32_t* /*minimum*/, uint32_t* /*maximum*/)
    {
        return kSuccess;
    }
    VYRA_HEED virtual int SetTestImage(uint32_t /*image*/, uint32_t /*value*/) { return kSuccess; }
    virtual int GetTestImage(uint32_t* image) { return Give(image, 0); } // of models that keep theirs
    virtual bool YieldsToBoardImages() const { return true; } // its own end for a test image of the board
    virtual bool BlackLevelMakesTestImages() const { return false; } // and is set again behind them

    // ---- Pixel defects ----
    VYRA_HEED virtual int SetBadPixelCorrection(uint32_t /*mode*/, uint32_t /*threshold*/)
    {
        return kSuccess;
    }
    virtual int IsHotPixelSupported(uint32_t* support) { return Give(support, 0); }
    virtual int GetHotPixelState(uint32_t* on) { return Give(on, 0); }
    VYRA_HEED virtual int SetHotPixelMode(uint32_t /*on*/) { return kNotSupported; }
    virtual int IsFpnCorrectionActive() { return false; }
    virtual bool CanCorrectFpn() { return false; }
    VYRA_HEED virtual int BeginFpnCalibration(uint32_t) { return kSuccess; }
    VYRA_HEED virtual int DarkenForFpnCalibration() { return kSuccess; }
    VYRA_HEED virtual int BrightenForFpnCalibration() { return kSuccess; }
    VYRA_HEED virtual int FpnCalibrationStep(std::vector<double> /*gains*/, std::vector<double> /*offsets*/,
                                             uint32_t /*force*/, uint32_t /*pass*/)
    {
        return kNotSupported;
    }
    virtual bool IsFpnCalibrationBusy() { return false; }

    // ---- Functions of camera modules: a command with its buffer. Command 0 asks what there is. ----
    // Once they know the command they throw kInvalidParameter for a wrong size, kNullPointer for no buffer.
    VYRA_HEED virtual int Sharpness(uint32_t command, void* buffer, uint32_t size);
    VYRA_HEED virtual int Saturation(uint32_t command, void* buffer, uint32_t size);
    VYRA_HEED virtual int Zoom(uint32_t command, void* buffer, uint32_t size);
    virtual bool CanZoom() { return true; } // with the output that it has now
    VYRA_HEED virtual int FaceDetection(uint32_t command, void* buffer, uint32_t size);
    VYRA_HEED virtual int DeviceFeature(uint32_t command, void* buffer, uint32_t size); // command 1 asks
    VYRA_HEED virtual int Focus(uint32_t command, void* buffer, uint32_t size);
    VYRA_HEED virtual int ImageStabilization(uint32_t command, void* buffer, uint32_t size);
    // Runs on the capture thread for every image; tells lens position and movement with it.
    virtual void FocusOnImage(const CapturedImage&, uint64_t /*time*/, ImageInformation*) {}
    VYRA_HEED virtual int ScenePreset(uint32_t /*command*/, void* /*buffer*/, uint32_t /*size*/)
    {
        return kNotSupportedByCamera;
    }
    VYRA_HEED virtual int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size); // 3 and 4 ask

    // ---- The sensor's own automatic functions; numbers as those of vy_SetAutoParameter ----
    virtual int GetSensorAutoSupport(uint32_t* functions) { return Give(functions, 0); }
    virtual int GetSensorAutoSupportExt(uint32_t* functions) { return Give(functions, 0); }
    virtual int GetSensorAutoState(uint32_t* functions) { return Give(functions, 0); }
    VYRA_HEED virtual int SetSensorAutoEnable(uint32_t /*function*/, uint32_t /*on*/)
    {
        return kNotSupportedByCamera;
    }
    // The same, for sensors that tell the gain and the frame rate which the function had reached at its end.
    VYRA_HEED virtual int SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t* /*gain*/,
                                          double* /*fps*/)
    {
        return SetSensorAutoEnable(function, on);
    }
    // The library controls some of it now, or the sensor may go on after a new start.
    VYRA_HEED virtual int TakeControl(uint32_t /*functions*/) { return kSuccess; }
    VYRA_HEED virtual int ResumeAutomaticControl() const { return kSuccess; }
    VYRA_HEED virtual int SetAutoSpeed(uint32_t) { return kNotSupported; }
    virtual int GetAutoSpeed(uint32_t*) { return kNotSupported; }
    VYRA_HEED virtual int SetAutoSkipFrames(uint32_t) { return kNotSupported; }
    virtual int GetAutoSkipFrames(uint32_t*) { return kNotSupported; }
    virtual int GetAutoSkipFramesRange(uint32_t* /*minimum*/, uint32_t* /*maximum*/) { return kNotSupported; }
    VYRA_HEED virtual int ResetAutoSettings() { return kNotSupported; } // to those of a new camera
    virtual int GetAutoInfo(uint32_t*, uint32_t*) { return kNotSupported; }
    VYRA_HEED virtual int SetAutoReference(uint32_t /*brightness*/) { return kSuccess; }
    virtual int GetAutoReference(uint32_t* brightness) { return Give(brightness, 0); }
    virtual int GetAutoReferenceDefault(uint32_t* brightness) { return Give(brightness, 0); }
    VYRA_HEED virtual int SetAutoGainMax(uint32_t) { return kNotSupported; }
    virtual int GetAutoGainMax(uint32_t*) { return kNotSupported; }
    VYRA_HEED virtual int SetAutoExposureMax(double, const Now&) { return kNotSupported; }
    virtual int GetAutoExposureMax(double*, const Now&) { return kNotSupported; }
    VYRA_HEED virtual int SetAutoMetering(uint32_t) { return kNotSupported; }
    virtual int GetExposureMeteringDefault(uint32_t* value) { return Give(value, 0); }
    virtual int GetGainMeteringDefault(uint32_t* value) { return Give(value, 0); }
    VYRA_HEED virtual int SetExposureCorrection(double) { return kNotSupportedByCamera; }
    virtual int GetExposureCorrection(double*) { return kNotSupportedByCamera; }
    virtual int GetExposureCorrectionRange(double*, double*) { return kNotSupportedByCamera; }
    virtual int GetExposureCorrectionStep(double*) { return kNotSupportedByCamera; }
    virtual int GetExposureCorrectionDefault(double*) { return kNotSupportedByCamera; }
    VYRA_HEED virtual int SetFaceMetering(uint32_t) { return kNotSupportedByCamera; }
    virtual int GetFaceMetering(uint32_t*) { return kNotSupportedByCamera; }
    VYRA_HEED virtual int SetBacklight(double) { return kNotSupportedByCamera; }
    virtual int GetBacklight(double*) { return kNotSupportedByCamera; }
    virtual int GetBacklightRange(double*, double*) { return kNotSupportedByCamera; }
    virtual int GetBacklightStep(double*) { return kNotSupportedByCamera; }
    virtual int GetBacklightDefault(double*) { return kNotSupportedByCamera; }
    VYRA_HEED virtual int SetAntiFlicker(uint32_t) { return kNotSupportedByCamera; }
    virtual int GetAntiFlicker(uint32_t* value) { return Give(value, 0); }
    virtual int GetAntiFlickerDefault(uint32_t* value) { return Give(value, 0); }
    virtual int GetAutoGainReached(uint32_t* /*gain*/) { return kNotSupported; }
    virtual int GetExposureMeterings(uint32_t* value) { return Give(value, 0); }
    virtual int GetGainMeterings(uint32_t* value) { return Give(value, 0); }

    // ---- Registers and board features ----
    VYRA_HEED virtual int WriteFpgaRegister(uint32_t /*address*/, uint32_t /*value*/)
    {
        return kNotSupported;
    }
    virtual int ReadFpgaRegister(uint32_t /*address*/, uint32_t* /*value*/) { return kNotSupported; }
    // Of a register map, with the size of the value in bytes.
    VYRA_HEED virtual int WriteMappedRegister(uint32_t /*id*/, const uint32_t* value, uint32_t size)
    {
        return value && size == sizeof *value ? kNotSupportedByCamera : kInvalidParameter;
    }
    virtual int ReadMappedRegister(uint32_t /*id*/, uint32_t* value, uint32_t size)
    {
        return value && size == sizeof *value ? kNotSupportedByCamera : kInvalidParameter;
    }
    VYRA_HEED virtual int SetExtendedRegister(uint32_t /*index*/, uint16_t /*value*/) { return kFailure; }
    virtual int GetExtendedRegister(uint32_t /*index*/, uint16_t* value)
    {
        return value ? Give(value, 0xBEEF, kFailure) : kFailure;
    }
    VYRA_HEED virtual int CallBoardFeature(uint32_t a, uint32_t b, uint32_t c, uint32_t d);

    // ---- Words whose meaning lies with the models ----
    VYRA_HEED virtual int Operation131(uint32_t, uint32_t, uint32_t) { return kNotSupported; }
    virtual int GetScaling(uint32_t* word) { return Give(word, 0); }
    VYRA_HEED virtual int FollowColorMode(uint32_t /*colorMode*/, uint32_t /*converter*/) { return kSuccess; }
    VYRA_HEED virtual int SetFpnCorrection(uint32_t) { return kNotSupported; }

    // Lets frames pass that may still be on their way with the old settings.
    int WaitForBoard(uint32_t frames = 1);

protected:
    template <class T>
    static int Give(T* out, std::type_identity_t<T> value, int code = kSuccess)
    {
        *out = value;
        return code;
    }
    static int Give3(double* a, double* b, double* c)
    {
        *a = *b = *c = 0;
        return kSuccess;
    }

    static constexpr uint32_t kShortestFormatList = 24 + sizeof(VY_IMAGE_FORMAT);

    // Not one whose size was 0 or whose place was negative.
    static bool HasPixels(const Rect& area)
    {
        return area.x0 <= area.x1 && area.y0 <= area.y1 && area.x1 <= INT32_MAX && area.y1 <= INT32_MAX;
    }
    int FillFormat(void* buffer) const;             // a VY_IMAGE_FORMAT that names its id
    void ChangeCaptureWord(uint32_t bit, bool set); // the capture configuration's extra word; throws

    // For GetSensorInfo of sensors with a master gain, and with one for each color of a mosaic.
    struct SensorInfo
    {
        std::string model;
        uint8_t color = VY_SENSOR_YCBCR;
        uint32_t width, height;
        uint16_t pixelSize; // hundredths of a micron
        bool globalShutter = false;
        int8_t firstPixel = 0;
    };
    int FillSensorInfo(SensorInfoRecord* info, const SensorInfo& sensor) const;

    CDriverBase& m_device;
    std::unique_ptr<CImageFormatList> m_formats;
    std::shared_ptr<CRequestManager> m_requestManager;
    std::shared_ptr<sequencer::Sequencer> m_sequencer;
    uint16_t m_sensorId;
};
}
