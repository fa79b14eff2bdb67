// The block camera FCB-MA130 with 13 megapixels. Its own processor controls exposure, colours and focus,
// finds faces, and sends either live images or, each on request, stills of full size.
#pragma once

#include "camera/block_camera/module.h"
#include "camera/camera.h"
#include "oslib/stopwatch.h"
#include "oslib/timer_thread.h"

#include <atomic>
#include <memory>

struct CommandBuffer;

namespace camera {

// The public operations answer a return code; the others throw it.
class CCameraSonyFCBMA130 : public CCamera
{
public:
    CCameraSonyFCBMA130(uint16_t sensorId, CDriverBase& device, const CCamera* previous);
    ~CCameraSonyFCBMA130() override;

    // ---- Start, and what it is (fcbma130.cpp)
    int PrepareDevice() override;
    int InitSensor(uint32_t keep) override;
    void BeginInit() override { StopWorkers(); }
    void StopWorkers() override;
    int PrepareExit() override { return m_device.SetSwitchState(true); }
    int AddFeatureIdentifiers(std::set<int>& i2cAddresses) override;
    int GetSensorInfo(SensorInfoRecord* info) override;

    // ---- Capture mode, area, frame rate (modes.cpp)
    int SetTriggerMode(uint32_t triggered) override;
    int FreezeBegin() override;
    int FreezeEnd() override;
    int SetAoi(const Rect& area, bool) override;
    int GetAoi(Rect* area) override { return Give(area, {0, 0, kWidth - 1, kHeight - 1}); }
    int GetSensorAoiAbsolute(Rect* area) override // that it begins with
    {
        return Give(area, {0, 0, kUsualSize.width - 1u, kUsualSize.height - 1u});
    }
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, 640); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, 480); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, kWidth); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, kHeight); }
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, 0); }
    int GetAoiHeightInc(uint32_t* value) override { return Give(value, 0); }
    int SetBinning(uint32_t) override { return kNotSupportedByCamera; }
    int GetBinning(uint32_t* mode) override { return Give(mode, 0, kNotSupportedByCamera); }
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, 0, kNotSupportedByCamera); }
    int SetSubsampling(uint32_t) override { return kNotSupportedByCamera; }
    int GetSubsampling(uint32_t* mode) override { return Give(mode, 0, kNotSupportedByCamera); }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, 0, kNotSupportedByCamera); }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, m_set.mirror); }
    bool IsMirrorX() override { return true; }
    int ApplyPixelClock(uint32_t clock, uint32_t) override { return clock == kClock ? kSuccess : kFailure; }
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, kClock); }
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultFrameRate(double* fps) override { return Give(fps, kFastest); }
    int GetFrameRate(const Now&, double* fps) override { return Give(fps, m_set.frameRate); }
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int ImageStabilization(uint32_t command, void* buffer, uint32_t size) override;
    int ImageFormat(uint32_t command, void* buffer, uint32_t size) override;

    // ---- Exposure, gain and the automatic functions (exposure.cpp)
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetExposure(const Now&, double* ms) override { return Give(ms, m_set.exposure); }
    int SetExposure(double ms, const Now&, double* reached) override;
    int SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int GetGammaSupport(uint32_t* support) override { return Give(support, 0); }
    int SetGainBoost(uint32_t) override { return kNotSupportedByCamera; }
    int GetGainBoost(uint32_t* on) override { return Give(on, 0, kNotSupportedByCamera); }
    int SetBlackLevel(uint32_t, uint32_t offset, uint32_t) override;
    int GetBlackLevelCaps(uint32_t* bits) override { return Give(bits, kBlackLevelCanChange); }
    int SetBadPixelCorrection(uint32_t, uint32_t) override { return kInvalidParameter; }
    int GetTestImageValueRange(uint32_t, uint32_t*, uint32_t*) override { return kNotSupportedByCamera; }
    int SetTestImage(uint32_t, uint32_t) override { return kNotSupportedByCamera; }
    int GetIoMode(uint32_t* bits) override { return Give(bits, m_set.flash); }
    int SetIoMode(uint32_t bits) override;

    int GetSensorAutoSupport(uint32_t* functions) override { return Give(functions, 0x50980); }
    int GetSensorAutoSupportExt(uint32_t* modes) override { return Give(modes, 7); } // against flicker
    int GetSensorAutoState(uint32_t* functions) override;
    int SetSensorAutoEnable(uint32_t function, uint32_t on) override;
    int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size) override;
    int GetAutoGainReached(uint32_t* gain) override { return Give(gain, 0); } // it doesn't tell
    int SetAutoExposureMax(double longestMs, const Now&) override;
    int GetAutoExposureMax(double* longestMs, const Now&) override;
    int SetAutoMetering(uint32_t metering) override;
    int GetExposureMeterings(uint32_t* meterings) override { return Give(meterings, 1 | 2 | 16); }
    int GetExposureMeteringDefault(uint32_t* standard) override { return Give(standard, 1); }
    int GetGainMeteringDefault(uint32_t*) override { return kNotSupported; }
    int SetExposureCorrection(double correction) override;
    int GetExposureCorrection(double* correction) override { return Give(correction, m_set.correction); }
    int GetExposureCorrectionRange(double* least, double* greatest) override;
    int GetExposureCorrectionStep(double* step) override { return Give(step, 1.0 / 3); }
    int GetExposureCorrectionDefault(double* standard) override { return Give(standard, 0); }
    int SetBacklight(double backlight) override;
    int GetBacklight(double* backlight) override { return Give(backlight, m_set.backlight); }
    int GetBacklightRange(double* least, double* greatest) override;
    int GetBacklightStep(double* step) override { return Give(step, 1); }
    int GetBacklightDefault(double* standard) override { return Give(standard, 0); }
    int SetAntiFlicker(uint32_t antiFlicker) override;
    int GetAntiFlicker(uint32_t* antiFlicker) override { return Give(antiFlicker, m_set.antiFlicker); }
    int GetAntiFlickerDefault(uint32_t* standard) override { return Give(standard, kUsualAntiFlicker); }

    // ---- Lens, faces, and its own processing (focus.cpp, faces.cpp, picture.cpp)
    int Focus(uint32_t command, void* buffer, uint32_t size) override;
    int FaceDetection(uint32_t command, void* buffer, uint32_t size) override;
    int Zoom(uint32_t command, void* buffer, uint32_t size) override;
    int Sharpness(uint32_t command, void* buffer, uint32_t size) override;
    int Saturation(uint32_t command, void* buffer, uint32_t size) override;
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;

private:
    struct Size
    {
        uint16_t width, height;
        bool operator==(const Size&) const = default;
    };

    // As the module tells them; one more while it stabilises the image.
    enum State : uint8_t
    {
        Ready = 16, // for stills
        Live = 18,
        StillTaken = 32,
        StillSent = 48,
    };

    enum FocusRun : uint32_t // as VY_FOCUS_ONCE_STATE has it
    {
        kNoFocusRun = 0,
        kFocusFailed = 1,
        kFocusFound = 2,
        kFocusRuns = 4,
        kFocusTimedOut = 8,
    };

    enum FocusMode : uint8_t // for the module
    {
        kFocusContinuously = 0,
        kFocusOnce = 1,
        kFocusByHand = 0x80,
    };

    static constexpr uint32_t kWidth = 4192, kHeight = 3104, kClock = 81;
    static constexpr Size kUsualSize{1280, 720}, kNotSent{0, 0};
    static constexpr double kSlowest = 1, kFastest = 30; // frames a second
    static constexpr uint32_t kUsualAntiFlicker = 1;
    static constexpr uint32_t kNearest = 1, kFarthest = 120; // positions of the lens
    static constexpr VY_RECT kCentre{101, 62, 27, 27};       // of the focus windows
    static constexpr double kLostDigits = 1e-6;              // parameter files round after six decimals

    // What survives a new start of the module.
    struct Settings
    {
        uint8_t state = Live;
        Size size = kUsualSize;
        double frameRate = kFastest;
        uint32_t mirror = 0;
        bool stabilised = false;

        bool autoExposure = true, autoGain = true;
        double exposure = 0, longestAutoExposure = 1000; // ms
        double correction = 0, backlight = 0;
        uint32_t antiFlicker = kUsualAntiFlicker;
        uint32_t whiteBalance = 1;
        int32_t redOffset = 0, blueOffset = 0;
        uint32_t flash = 0;

        VY_RECT focusWindow = kCentre;
        bool focusWindowOn = false;
        uint32_t focusPreset = 0;

        bool detectsFaces = false;
        uint8_t faceSearch = 8, faceMarks = 8, faceLineWidth = 0x11;

        double zoom = 1;
        int32_t sharpness = 0, saturation = 0;
        uint32_t reducesNoise = 0, wideRange = 0;
    };

    // ---- modes.cpp
    bool IsReady() const { return (m_set.state & ~1) == Ready; }
    bool IsLive() const { return (m_set.state & ~1) == Live; }
    bool HasSizeIn(Size size, State state) const;
    void ChangeState(block_camera::Command command, uint8_t parameter, State state, uint32_t timeoutMs);
    void SendFrameRate();
    void ApplyMode(uint8_t state);
    void ProgramMirror(uint32_t mode);
    void SendStillSize();

    // A change that fails half way is taken back, so that images go on.
    int ChangeMode(auto change)
    {
        const Settings before = m_set;
        const int result = Guarded(change);
        if (result != kSuccess) {
            m_set = before;
            Guarded([&] { ApplyMode(before.state); });
        }
        return result;
    }

    void Settle();

    // ---- exposure.cpp
    double LongestExposure() const;
    uint8_t AutomaticMode(bool exposure, bool gain) const;
    void ReadExposure();
    void SwitchControls(bool exposure, bool gain);
    void SetWhiteBalance(uint32_t preset);
    void SetColourOffset(bool red, int32_t value);

    // ---- focus.cpp
    void FocusCommand(uint32_t command, const CommandBuffer& buffer);
    void FocusWindowCommand(uint32_t command, const CommandBuffer& buffer);
    void SwitchFocus(bool automatic);
    void ReadFocusPosition();
    void FocusOnce();
    void FollowFocusRun();
    uint32_t AwaitFocusRun();
    void MoveFocus(int32_t way);
    void SetFocusPosition(uint32_t position);
    void SetFocusWindow(const VY_RECT& window);

    // ---- faces.cpp
    void FaceCommand(uint32_t command, const CommandBuffer& buffer);
    void SetFaceSearch(uint32_t bits);
    void SwitchFaceDetection(bool on);
    void ReadFaces();
    void ListFaces(const CommandBuffer& buffer);

    // picture.cpp
    int AdjustLevel(uint32_t command, const CommandBuffer& buffer, block_camera::Command setter,
                    int32_t& level, int32_t most);
    void FeatureCommand(uint32_t command, const CommandBuffer& buffer);

    block_camera::Module m_module;
    Settings m_set;
    Size m_liveSize = kUsualSize, m_stillSize = kNotSent; // as the module has them
    std::vector<VY_FACE> m_faces;                         // as they were last read
    oslib::Stopwatch m_sinceFaces;

    // The worker has its part in these.
    std::atomic<bool> m_autofocus = true;
    std::atomic<uint32_t> m_focusPosition = kFarthest;
    std::atomic<uint32_t> m_focusRun = kNoFocusRun;
    std::atomic<bool> m_stopping = false;
    std::unique_ptr<oslib::TimerThread> m_worker;
};

}
