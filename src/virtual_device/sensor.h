// The camera object of the SDK's cameras: it says the settings of the C interface in GenICam features, and
// asks the camera for all that it tells itself.
#pragma once

#include "camera/camera.h"
#include "virtual_device/features.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

struct CameraParameterRecord;

namespace virtual_device::zent {

class Device;
struct AutomaticControl;

// Unless noted otherwise a feature that the camera lacks gives kNotSupported, and what the SDK refuses
// kFailure.
class Sensor : public camera::CCamera
{
public:
    Sensor(uint16_t sensorId, CDriverBase& device, const Sensor* previous);
    ~Sensor() override;

    // Asks the camera anew for what it is set to, and tells it. What the camera lacks stays out of the
    // record.
    int RefreshSensorState(CameraParameterRecord& record);

    // The camera may control itself, and then refuses what it controls. That ends where the library begins to
    // use the camera. What a loaded set has on stays on, also after a return, until others take control of
    // these functions (VY_AUTO_CAN_SENSOR_...). A sequencer controls them all, so it ends with any.
    int EndAutomaticControl() const;
    int TakeControl(uint32_t functions) override;
    int ResumeAutomaticControl() const override;
    bool GetPixelFormatFlag() const override { return m_formats && m_formats->packed; }

    void BeginInit() override;
    int PrepareDevice() override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size) override;

    // ---- Area of interest
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override; // the greatest that there is room for now
    int GetSensorAoiAbsolute(Rect* area) override;
    int GetAoiPosXMin(uint32_t* value) override { return Limit(value, "OffsetX", &IntegerNode::Minimum); }
    int GetAoiPosYMin(uint32_t* value) override { return Limit(value, "OffsetY", &IntegerNode::Minimum); }
    int GetAoiPosXMax(uint32_t* value) override { return Limit(value, "OffsetX", &IntegerNode::Maximum); }
    int GetAoiPosYMax(uint32_t* value) override { return Limit(value, "OffsetY", &IntegerNode::Maximum); }
    int GetAoiWidthMin(uint32_t* value) override { return Limit(value, "Width", &IntegerNode::Minimum); }
    int GetAoiHeightMin(uint32_t* value) override { return Limit(value, "Height", &IntegerNode::Minimum); }
    int GetAoiWidthMax(uint32_t* value) override { return Limit(value, "Width", &IntegerNode::Maximum); }
    int GetAoiHeightMax(uint32_t* value) override { return Limit(value, "Height", &IntegerNode::Maximum); }
    int GetAoiPosXInc(uint32_t* value) override { return Step(value, "OffsetX", kStepX); }
    int GetAoiPosYInc(uint32_t* value) override { return Step(value, "OffsetY", kStepY); }
    int GetAoiWidthInc(uint32_t* value) override { return Step(value, "Width", kStepX); }
    int GetAoiHeightInc(uint32_t* value) override { return Step(value, "Height", kStepY); }

    // ---- Binning, subsampling and mirror. A camera has either binning or subsampling.
    int SetBinning(uint32_t mode) override; // one of these when the other direction has followed
    static constexpr int kHorizontalForBoth = kCancelled, kVerticalForBoth = kEndOfList;
    int GetBinning(uint32_t* mode) override;
    int GetSupportedBinning(uint32_t* modes) override;
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, m_state.color ? 1 : 2); }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override;
    int GetSupportedSubsampling(uint32_t* modes) override;
    int GetSubsamplingFactor(uint32_t* kind) override { return GetBinningFactor(kind); }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override;
    bool IsMirrorX() override;

    // ---- Pixel clock, which can't be changed, frame rate and exposure
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, m_state.pixelClock); }
    int GetDeviceClockFrequency(uint32_t* clock) override; // writes nothing when the camera doesn't tell
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultFrameRate(double* fps) override { return Give(fps, m_state.frameRate); }
    int GetFrameRate(const Now&, double* fps) override;
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultExposure(double* ms) override { return Give(ms, m_state.exposure); }
    int GetExposure(const Now&, double* ms) override;
    int SetExposure(double ms, const Now&, double* reached) override;

    // ---- Timer of the flash; without one these succeed
    int SetTimer(uint32_t delay, uint32_t duration, uint32_t offset) override;
    int GetTimerDurationRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetTimerDelayRange(uint32_t* minimum, uint32_t* maximum) override;

    // ---- Gain and black level. Without the latter these succeed.
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override;
    int SetGainBoost(uint32_t on) override { return on ? kNotSupported : kSuccess; }

    // ---- Pixel formats, colour matrices, lookup table, test images. Without the feature these succeed.
    int GetPixelTypes(uint64_t* pixelTypes) override;
    // kFailure when the camera has none for it, kIoFailed when it refuses.
    int SetPixelFormat(uint64_t pixelType) override;
    int GetColorCorrectionMatrix(uint32_t* kinds, std::array<ColorCorrectionSet, 3>& sets) override;
    int HasHardwareLut() override;
    int SetHardwareLut(uint32_t on, uint32_t load, const int16_t* table, uint32_t entries) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    // The C interface counts areas in such steps at least.
    static constexpr int64_t kStepX = 4, kStepY = 2;

    enum Channel : uint8_t
    {
        Master,
        Red,
        Green,
        Blue,
    };

    // What the camera was set to when it was last asked for everything; the mirror also follows SetMirror.
    struct State
    {
        bool color = false;
        bool mirrors = false; // it can
        uint32_t pixelClock = 0;
        std::array<uint32_t, 4> gains{}; // by Channel; kKeep: not known
        uint32_t blackLevel = 0;
        uint32_t mirror = 0;
        double frameRate = 0, exposure = 0;
        uint32_t width = 0, height = 0;                                         // see SensorLength
        std::vector<std::pair<const AutomaticControl*, std::string>> automatic; // and what they are at
    };

    struct LengthFeatures
    {
        const char *sensor, *offset, *size, *binning, *decimation;
        uint32_t State::*known;
    };

    struct GainRange
    {
        double minimum = 1, maximum = 1;
    };

    struct Formats
    {
        std::vector<std::string> names; // those that are available
        uint64_t pixelTypes = 0;
        bool packed = false;
    };

    // The code that the work throws. What the SDK refuses gets another try: the network may have lost it.
    static int Answer(const auto& work, int whenRefused = kFailure)
    {
        int code = Guarded(work);
        if (code == kException)
            code = Guarded(work);
        return code == kException ? whenRefused : code;
    }

    std::shared_ptr<Device> Camera() const; // throws while the camera isn't open
    NodeMap Features() const;               // as this does

    template <class Kind>
    Kind Needed(const std::string& name) const // throws kNotSupported without it
    {
        Require(Features().HasNode(name), kNotSupported);
        return Features().FindNodeAs<Kind>(name);
    }

    bool IsAt(const std::string& name, const std::string& entry) const; // false without the feature
    bool IsOn(const std::string& name) const;                           // at anything but "Off"

    // Stops the camera for the change if the node is locked while it sends images.
    void WriteStopped(const Node& node, const std::function<void()>& write);

    void EndInitialSettings();
    int ShowWholeSensor();
    void AskForAutomaticControl();
    void AskForFormat(CameraParameterRecord& record);
    void AskForArea(CameraParameterRecord& record);
    void AskForTiming(CameraParameterRecord& record);
    void AskForLevels(CameraParameterRecord& record);
    void AskForTriggerAndFlash(CameraParameterRecord& record);
    void AskForInputFilter(CameraParameterRecord& record) const;
    void AskForLines(CameraParameterRecord& record, bool triggered) const;
    void AskForGamma(CameraParameterRecord& record) const;
    uint32_t AskForGain(Channel channel) const; // kKeep: the camera doesn't tell
    const Formats& AskForFormats();
    uint32_t SensorLength(const LengthFeatures& names);

    void SetFactor(const IntegerNode& node, int64_t factor);
    int Limit(uint32_t* value, const char* feature, int64_t (IntegerNode::*limit)() const) const;
    int Step(uint32_t* value, const char* feature, int64_t step) const;
    int TimerRange(const char* feature, uint32_t* minimum, uint32_t* maximum) const;
    bool SelectGain(Channel channel) const; // false: the camera has none
    std::array<GainRange, 4> AskForGainRanges() const;

    State m_state;
    bool m_starting = false;          // the library is about to give the camera its settings back
    bool m_whiteBalance = false;      // see SensorAutoCommand
    std::weak_ptr<Device> m_camera;   // its driver decides how long it stays open
    std::optional<Formats> m_formats; // asked for once
    std::optional<std::array<GainRange, 4>> m_gainRanges; // by Channel; see GetHardwareGain
};

}
