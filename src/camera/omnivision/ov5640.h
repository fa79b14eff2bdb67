// The camera module with the 5-megapixel sensor OV5640. It controls exposure and colours itself, compresses
// its images to JPEG and has a lens that can be moved.
#pragma once

#include "camera/camera.h"
#include "camera/omnivision/autofocus.h"
#include "camera/omnivision/lens.h"
#include "camera/omnivision/register_access.h"
#include "camera/omnivision/sensor_modes.h"

// Used below by reference only, so the declaration is enough; a file that looks into a buffer
// needs the definition.
struct CommandBuffer;

namespace camera {

// The public operations answer a return code; the others throw it.
class CCameraOmniOV5640 : public CCamera
{
public:
    CCameraOmniOV5640(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    // ---- Start, standby and what it is (ov5640.cpp)
    int InitSensor(uint32_t keep) override;
    int AddFeatureIdentifiers(std::set<int>& i2cAddresses) override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int BeginStandby() override;
    int EndStandby() override;
    void StopWorkers() override;
    int GetSupportedCaptureModes(uint32_t* modes) override { return Give(modes, 1); }

    // ---- Area, mirror and format (image.cpp)
    int SetAoi(const Rect& area, bool) override;
    // Leaves room for the smallest area at the right edge: 2592 - 16 = 2576. In the same way the
    // lowest position is 1944 - 16 = 1928.
    int GetAoiPosXMax(uint32_t* value) override { return Give(value, kWidth - kSmallest); }
    int GetAoiPosYMax(uint32_t* value) override { return Give(value, kHeight - kSmallest); }
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, kSmallest); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, kSmallest); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, kWidth); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, kHeight); }
    int GetAoiPosXInc(uint32_t* value) override { return Give(value, 2); }
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, 2); }
    // That it begins with.
    int GetSensorAoiAbsolute(Rect* area) override { return Give(area, {0, 0, 1279, 719}); }
    int SetBinning(uint32_t mode) override;
    // Answered from m_set without a request on the bus, as are the other getters that name a
    // member of it. A setter therefore has to keep m_set up to date.
    int GetBinning(uint32_t* mode) override { return Give(mode, m_set.binning); }
    // The same pair of bits that the constructor gives to a halved format: both directions
    // together.
    int GetSupportedBinning(uint32_t* modes) override { return Give(modes, VY_BINNING_X2 | VY_BINNING_Y2); }
    int GetBinningFactor(uint32_t*) override { return kNotSupportedByCamera; }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override { return Give(mode, m_set.subsampling); }
    int GetSupportedSubsampling(uint32_t* modes) override
    {
        return Give(modes, VY_BINNING_X2 | VY_BINNING_Y2);
    }
    int GetSubsamplingFactor(uint32_t*) override { return kNotSupportedByCamera; }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, m_set.mirror); }
    bool IsMirrorX() override { return true; }
    int GetPixelTypes(uint64_t* pixelTypes) override;
    int SetOutputFormat(uint32_t colorMode, uint32_t converter) override;
    int ImageFormat(uint32_t command, void* buffer, uint32_t size) override;
    int Zoom(uint32_t command, void* buffer, uint32_t size) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t, uint32_t*, uint32_t*) override { return kNotSupportedByCamera; }
    int SetTestImage(uint32_t image, uint32_t) override;

    // ---- Pixel clock, frame rate, exposure (timing.cpp)
    int ApplyPixelClock(uint32_t clock, uint32_t) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, kUsualClock); }
    // The clock can't be moved in steps. LookupSensorMode() finds only the clocks of its table,
    // 35, 30, 18 and 9, and throws for others.
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultFrameRate(double* fps) override { return Give(fps, 15); }
    int GetFrameRate(const Now&, double* fps) override;
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    // Fits the default frame rate: at 15 images a second each has about 67 ms.
    int GetDefaultExposure(double* ms) override { return Give(ms, 23); }
    int GetExposure(const Now&, double* ms) override;
    int SetExposure(double ms, const Now&, double* reached) override;

    // ---- Gain and colours (colors.cpp)
    int SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t) override;
    bool CanDelayTrigger() const override { return false; }
    int SetGainBoost(uint32_t) override { return kNotSupportedByCamera; }
    int GetGainBoost(uint32_t*) override { return kNotSupportedByCamera; }
    int SetBlackLevel(uint32_t, uint32_t offset, uint32_t) override;
    int GetBlackLevelCaps(uint32_t* bits) override { return Give(bits, kBlackLevelCanChange); }
    int SetHardwareGamma(uint32_t on) override;
    int GetHardwareGammaSupport(uint32_t* support) override { return Give(support, 1); }
    int GetGammaSupport(uint32_t* support) override { return Give(support, 0); }
    int GetLutEntries(uint32_t* count) override { return Give(count, 512); }
    int GetHotPixelState(uint32_t* on) override { return Give(on, 1); }
    int Sharpness(uint32_t command, void* buffer, uint32_t size) override;
    int Saturation(uint32_t command, void* buffer, uint32_t size) override;
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;
    int GetColorTemperaturePresets(uint32_t* presets) override;
    int ApplyColorTemperature(uint32_t preset) override;
    int GetColorTemperaturePreset(uint32_t* preset) override { return Give(preset, m_set.colorPreset); }
    int GetColorTemperaturePresetDefault(uint32_t* preset) override
    {
        return Give(preset, kUsualColorPreset);
    }
    int SetColorTemperatureText(std::wstring path) override;

    // ---- The sensor's automatic functions (automatic.cpp)
    int GetSensorAutoSupport(uint32_t* functions) override;
    int GetSensorAutoState(uint32_t* functions) override;
    int SetSensorAutoEnable(uint32_t function, uint32_t on) override;
    int SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t* gain, double*) override;
    int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size) override;
    int SetAutoReference(uint32_t brightness) override;
    int GetAutoReference(uint32_t* brightness) override { return Give(brightness, m_set.autoReference); }
    // Also what Program() sets at a start that keeps nothing.
    int GetAutoReferenceDefault(uint32_t* brightness) override { return Give(brightness, kUsualReference); }
    int SetAutoGainMax(uint32_t highestGain) override;
    int GetAutoGainMax(uint32_t* highestGain) override { return Give(highestGain, m_set.highestGain); }
    int GetAutoGainReached(uint32_t* gain) override;

    // ---- Lens (focus.cpp)
    int Focus(uint32_t command, void* buffer, uint32_t size) override;
    void FocusOnImage(const CapturedImage& image, uint64_t time, ImageInformation* information) override;

private:
    static constexpr uint32_t kWidth = 2592, kHeight = 1944, kSmallest = 16;
    // Each of these three is both the default that a getter reports and the value that Settings
    // begins with. The clock has to be one that the table of sensor modes has for every format, or
    // Mode() would throw.
    static constexpr uint32_t kUsualClock = 30, kUsualReference = 55, kUsualColorPreset = 4;
    static constexpr uint32_t kUsualJpegLevel = 2;
    // In the middle of the fields: 95 before it, 65 across and 95 after it make 255.
    static constexpr VY_RECT kUsualFocusWindow{95, 95, 65, 65};

    // What survives a new start of the sensor.
    struct Settings
    {
        // These three belong together: format 9 is the one of 1280 x 720. GetSensorAoiAbsolute()
        // names the same area with its last pixels, 1279 and 719.
        uint32_t formatId = 9, width = 1280, height = 720;
        uint32_t binning = 0, subsampling = 0, mirror = 0;
        bool jpeg = true;
        double zoom = 1;

        uint32_t pixelClock = kUsualClock;
        uint32_t gain = 0, highestGain = 100; // percent

        // RestoreImage() hands autoExposure to SetSensorAutoEnable() as its switch, so a start
        // with keep leaves the exposure automatic or manual as it was.
        bool autoExposure = false, autoWhite = true;
        uint32_t autoReference = kUsualReference;
        uint32_t whiteRed = 79, whiteBlue = 63; // as the registers have them

        int32_t saturation = 0, sharpness = 0;
        uint32_t jpegLevel = kUsualJpegLevel, effect = 0, colorPreset = kUsualColorPreset;

        // When true, a start with keep begins a continuous focus run again, after the lens has
        // been put back to lensPosition.
        bool autofocus = false;
        VY_RECT focusWindow = kUsualFocusWindow; // of 255 x 255 fields over the image
        uint32_t lensPosition = 0;               // 0: it hasn't moved yet
    };

    // ---- ov5640.cpp
    void Program(uint32_t keep);
    void ResetBlocks();
    void WriteGammaCurve();
    void RestoreImage();
    void FallAsleep();
    void WakeUp();

    // The sensor sleeps while this works, and wakes up whatever becomes of it.
    void WhileAsleep(auto work)
    {
        // An error of the work is caught here, because WakeUp() has to follow each FallAsleep() or
        // the count would never get back to 0. Within a standby the count goes from 1 to 2 and
        // back to 1, so the sensor isn't woken in the middle of it.
        const int worked = Guarded([&] {
            FallAsleep();
            work();
        });
        const int woken = Guarded([&] { WakeUp(); });
        // If both failed, the code of the work is thrown, as it came first.
        Check(worked);
        Check(woken);
    }

    // With the next image; at once in a sensor that sleeps and makes none.
    void WriteTogether(std::span<const omnivision::RegValue> list);
    void WriteTogether(std::initializer_list<omnivision::RegValue> list)
    {
        // The span makes this call the other overload instead of itself. The list lives until the
        // caller's statement ends, which is long enough, since the registers are written before
        // this returns.
        WriteTogether(std::span(list.begin(), list.size()));
    }

    // ---- image.cpp
    const omnivision::SensorFormat& Format() const { return omnivision::FindFormat(m_set.formatId); }
    uint32_t ChooseFormat(const Rect& area) const;
    void ShowArea();
    void SetJpegOutput(bool on);
    void ProgramMirror(uint32_t mode);
    double HighestZoom() const;
    void SetZoom(double factor);

    // ---- timing.cpp
    const omnivision::SensorModeTiming& Mode() const
    {
        // Format, clock and JPEG select the row together, so a change of one of them needs a new
        // look here before the timing is used. It throws if no row has all three. The reference
        // itself stays valid, as the table is a constant.
        return omnivision::LookupSensorMode(m_set.formatId, m_set.pixelClock, m_set.jpeg);
    }
    void ApplySensorMode();
    void SetFrameLength(uint32_t lines);
    void ApplyFrameTiming();
    double ReadPixelClockHz();
    double GetLinePeriod(); // s
    double ReadFrameRate();
    void ProgramFrameRate(double fps);
    double ReadExposure();             // ms
    double ProgramExposure(double ms); // the one that was reached

    // ---- colors.cpp
    static uint8_t RegisterGain(uint32_t percent);
    static uint32_t GainPercent(uint32_t registerGain);
    void ProgramGain(uint32_t percent);
    void SetSharpness(int32_t level);
    void SetSaturation(int32_t value);
    void WriteSaturation(int32_t value);
    void SetJpegLevel(uint32_t level);
    void SetEffect(uint32_t effect);
    void ProgramColorPreset(uint32_t preset);

    // ---- automatic.cpp
    void SwitchExposureAndGain(bool on);
    void SwitchWhiteBalance(bool on);
    void CaptureAutoResults();
    void SetWhiteGain(const CommandBuffer& buffer, bool red);
    uint32_t GetWhiteGain(bool red);

    // ---- focus.cpp
    void FocusCommand(uint32_t command, const CommandBuffer& buffer);
    void SetFocusWindow(const VY_RECT& window);
    void StartFocusRun(omnivision::Autofocus::Run run);
    VY_RECT FocusRegion() const; // in pixels of the image

    // Built with its beginning values first; the body of the constructor then replaces them if
    // there was a previous camera of this kind.
    Settings m_set;
    // The order of these three matters. Members are built as they are declared, and the lens is
    // given the registers and the autofocus the lens. They are destroyed the other way round, so
    // the autofocus goes while the lens and the registers still exist.
    omnivision::RegisterAccess m_registers;
    omnivision::Lens m_lens;
    omnivision::Autofocus m_autofocus;
    // Set by InitSensor() once the sensor has been programmed and woken without an error.
    bool m_started = false;
    // Counts the FallAsleep() calls that no WakeUp() has answered yet. More than 0 also makes
    // WriteTogether() write without a batch.
    uint32_t m_sleepers = 0; // it wakes up when the last one has gone
};

}
