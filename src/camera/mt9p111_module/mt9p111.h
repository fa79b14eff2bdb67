// The camera module with the 5-megapixel sensor MT9P111. Its processor controls exposure and colours, scales
// the image, compresses it to JPEG and focuses.
#pragma once

#include "camera/classic/classic_sensor.h"
#include "camera/mt9p111_module/lens.h"
#include "camera/mt9p111_module/module_registers.h"
#include "camera/mt9p111_module/thermometer.h"

// Used only by reference in this header, so its definition is not needed here.
struct CommandBuffer;

// The public operations answer a return code; the others throw it.
class MT9P111 : public ClassicSensor
{
public:
    // Fills the list of formats; the start program runs later, in InitSensor.
    MT9P111(uint16_t sensorId, CDriverBase& device);

    // ---- Start, standby and what it is (mt9p111.cpp)
    int InitSensor(uint32_t keep) override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int BeginStandby() override; // into standby
    // Waits until the processor runs again and about two seconds more, then programs the exposure
    // anew.
    int EndStandby() override;
    int SetTriggerMode(uint32_t) override { return kSuccess; } // it has none
    void StopWorkers() override;
    // Leaves the switch in the state with which Configure begins a start.
    int PrepareExit() override { return m_device.SetSwitchState(true); }
    // The lens thread works on the registers, so it has to end before the board is closed.
    void OnBoardClose() override { StopWorkers(); }
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;

    // ---- Area, mirror, zoom and format (image.cpp)
    int GetSensorAoiAbsolute(Rect* area) override // that it begins with
    {
        // The last column and row are inclusive: a width of 2592 gives 2591.
        return Give(area, {0, 0, facts.width - 1u, facts.height - 1u});
    }
    int SetAoi(const Rect& area, bool) override;
    int SetBinning(uint32_t mode) override;
    // Answered from m_set without asking the module, like the other getters here that use it.
    int GetBinning(uint32_t* mode) override { return Give(mode, m_set.binning); }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, m_set.mirror); }
    int Zoom(uint32_t command, void* buffer, uint32_t size) override;
    int SetColorMode(uint32_t mode) override;
    int SetOutputFormat(uint32_t colorMode, uint32_t converter) override;
    bool CanZoom() override { return m_set.output == Output::Jpeg; }
    int GetLutEntries(uint32_t* count) override { return Give(count, 1280); }

    // ---- Pixel clock, frame rate, exposure (timing.cpp)
    int ApplyPixelClock(uint32_t clock, uint32_t) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, kUsualClock); }
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultFrameRate(double* fps) override;
    int GetFrameRate(const Now&, double* fps) override;
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetExposure(const Now&, double* ms) override;
    int SetExposure(double ms, const Now&, double* reached) override;

    // ---- Gain and colours (colors.cpp)
    int SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetDigitalGain(uint32_t gain) override;
    int GetDigitalGain(uint32_t* gain, bool refresh) override;
    int SetBlackLevel(uint32_t, uint32_t offset, uint32_t) override;
    int SetHardwareGamma(uint32_t on) override;
    int GetHardwareGammaSupport(uint32_t* support) override { return Give(support, 1); }
    int GetHotPixelState(uint32_t* on) override { return Give(on, 1); }
    int Sharpness(uint32_t command, void* buffer, uint32_t size) override;
    int Saturation(uint32_t command, void* buffer, uint32_t size) override;
    int GetColorTemperaturePresets(uint32_t* presets) override;
    int ApplyColorTemperature(uint32_t preset) override;
    int GetColorTemperaturePreset(uint32_t* preset) override;
    int GetColorTemperaturePresetDefault(uint32_t* preset) override;
    int SetColorTemperatureText(std::wstring path) override;

    // ---- The module's automatic functions (automatic.cpp)
    int GetSensorAutoSupport(uint32_t* functions) override;
    int GetSensorAutoState(uint32_t* functions) override;
    int SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t*, double*) override;
    int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size) override;
    int SetAutoReference(uint32_t brightness) override;
    int GetAutoReference(uint32_t* brightness) override { return Give(brightness, m_set.autoReference); }
    int GetAutoReferenceDefault(uint32_t* brightness) override { return Give(brightness, kUsualReference); }
    int SetAutoGainMax(uint32_t highestGain) override;
    int GetAutoGainMax(uint32_t* highestGain) override { return Give(highestGain, m_set.highestGain); }
    int SetAutoExposureMax(double longestExposure, const Now&) override;
    int GetAutoExposureMax(double* longestExposure, const Now&) override;
    int GetAutoGainReached(uint32_t* gain) override;
    int SetBacklight(double backlight) override;
    int GetBacklight(double* backlight) override { return Give(backlight, m_set.backlight); }
    int GetBacklightRange(double* minimum, double* maximum) override;
    int GetBacklightStep(double* increment) override { return Give(increment, 1); }
    int GetBacklightDefault(double* standard) override { return Give(standard, 0); }
    int GetAntiFlickerDefault(uint32_t* standard) override { return Give(standard, 1); }
    int SetAutoMetering(uint32_t) override { return kSuccess; } // these are accepted and do nothing
    int SetAntiFlicker(uint32_t) override { return kSuccess; }

    // ---- The lens (focus.cpp)
    int Focus(uint32_t command, void* buffer, uint32_t size) override;

private:
    // Decides what happens around a command. Jpeg and Raw hold the capture meanwhile, Converted
    // does not. Jpeg also holds the module's output, and Raw writes the pixel order afterwards and
    // switches OutputMode off and on again.
    enum class Output : uint8_t
    {
        Converted, // YCbCr, RGB565 or RGB555
        Jpeg,
        Raw,
    };

    struct ColorFormat // values of registers
    {
        // TellProcessor writes pixelOrder after a command while the output is Raw.
        uint16_t format, sampleOrder, pixelOrder;
    };

    // Incomplete here, which is enough for a pointer and for declaring an array of unknown length.
    struct Size;
    static const Size kSizes[];

    // Fresh settings begin with these, and the getters for the default clock and reference answer
    // them too, so that both agree.
    static constexpr uint32_t kUsualClock = 30, kUsualReference = 55, kUsualColorPreset = 8;
    static constexpr uint32_t kUsualJpegLevel = 2;
    // In hundredths like Settings::zoom: 100 is a factor of 1, and the highestZoom of 400 one of
    // 4.
    static constexpr uint32_t kUnzoomed = 100;
    static constexpr VY_RECT kUsualFocusWindow{32, 32, 191, 191};
    // Holds 25 pairs of bits, nine of them 3 and sixteen of them 1. Counted in fives from the
    // lowest pair, the 3s form the middle 3 by 3.
    static constexpr uint64_t kUsualFocusZones = 0x0001557F5FD7F555;

    // What survives a new start of the module.
    struct Settings
    {
        // A start without keep therefore sends its first commands along the JPEG path of
        // TellProcessor.
        Output output = Output::Jpeg;
        ColorFormat colors{};
        // Program makes it null even when the other settings are kept.
        const Size* size = nullptr; // null: the module has not been told one
        uint32_t binning = 0, mirror = 0;
        uint32_t zoom = kUnzoomed, highestZoom = 400; // hundredths

        uint32_t pixelClock = kUsualClock;
        double frameRate = 15;
        // Kept in lines, so the time it stands for changes with the line time. While it is 0,
        // RestoreManualExposure programs no exposure.
        uint32_t exposureLines = 0;
        // GainCode turns it into the value of the register.
        uint32_t gain = 0;          // 0 to 100
        // Taken from the register before a command and written back after it while the exposure is
        // manual.
        uint32_t digitalGain = 128; // as the register has it

        // The automatic exposure is off in fresh settings; Program switches it on after the start
        // commands.
        bool autoExposure = false, autoWhite = true;
        uint32_t autoReference = kUsualReference;
        uint32_t highestGain = 100;
        double longestExposure = 664; // ms
        bool limitsChanged = false;   // while the automatic exposure was off
        double backlight = 0;
        uint32_t whiteRed = 79, whiteBlue = 63;

        int32_t saturation = 0, sharpness = 0;
        // The effect is programmed again after a command, and the level too if the output is JPEG.
        uint32_t jpegLevel = kUsualJpegLevel, effect = 0, colorPreset = kUsualColorPreset;
        // True stands for the 9 that LoadProcessing writes to the register.
        bool noiseReduction = true;

        // Switched on by Program at the end of a start without keep.
        bool autofocus = false;
        VY_RECT focusWindow = kUsualFocusWindow; // of 255 x 255 fields over the image
        uint64_t focusZones = kUsualFocusZones;  // 2 bits for each
    };

    // ---- mt9p111.cpp
    bool IsColor() const override { return true; } // with either id
    // With keep at 0 it starts from default settings; otherwise m_set stays, apart from the size.
    void Program(uint32_t keep);
    void Configure();
    // Throws a failure of TellProcessor only after it has cleared the JPEG output's hold and sent
    // the timed command.
    void SendCommand(mt9p111::Command command);
    // To be called through SendCommand, which holds the capture and tidies up after a failure.
    void TellProcessor(mt9p111::Command command);
    // Relies on m_set.digitalGain having been read before the command.
    void RestoreManualExposure();
    void FeatureCommand(uint32_t command, const CommandBuffer& buffer);

    // ---- image.cpp
    int ChangeImage(auto change);
    uint32_t FormatId() const;
    void ProgramSize();
    void ProgramMirror();
    void ProgramFormat(Output output);
    void SwitchOutput(Output output);
    void SetZoom(double factor);
    void ProgramCenter();

    // ---- timing.cpp
    const mt9p111::SensorTiming& Timing() const { return m_registers.Timing(); }
    uint32_t ShortestFrame() const; // lines
    void ApplyClock(uint32_t clock, bool jpeg);
    void ReachSlowestRate();
    double FrameRate() const;
    double ProgramFrameRate(double fps);
    void WriteFrameLength(uint32_t lines);
    uint32_t ExposureLines(double ms) const;
    // Uses the timing of the moment: 1000 lines of 22.6 us are 22.6 ms. It is 0 until a clock and
    // a line length have been written.
    double ExposureMs() const { return m_set.exposureLines * Timing().lineSeconds * 1000; }
    double ReadExposure();
    double ProgramExposure(double ms);
    // Timing() refers to values that change with the next write, so a caller has to copy them
    // first to have the timing from before.
    uint32_t SameExposure(uint32_t lines, const mt9p111::SensorTiming& before) const;

    // ---- colors.cpp
    void ApplyRegisterList(std::span<const Chip::Step> list);
    void ProgramDigitalGain(uint32_t gain);
    void ProgramJpegLevel(uint32_t level);
    void ProgramEffect(uint32_t effect);

    // ---- automatic.cpp
    void SwitchAutoExposure(bool on);
    // The auto parameter makes it a template, as with ChangeImage, so its body has to be visible
    // to the code that calls it.
    int ChangeLimit(auto change);
    void ProgramHighestGain();
    void ProgramLongestExposure();
    void RenewLongestExposure(); // after a change of timing
    void SwitchAutoWhite(bool on);
    void WhiteBalanceCommand(uint32_t command, const CommandBuffer& buffer);

    // ---- focus.cpp
    void FocusCommand(uint32_t command, void* buffer, uint32_t size);
    void SetFocusWindow(const VY_RECT& window);
    void SetFocusZones(uint64_t zones);
    // Program calls it and ProgramFocusZones after ChangeMode and before Start, with or without
    // kept settings.
    void ProgramFocusWindow();
    void ProgramFocusZones();
    // Region is deduced from both arguments, so wanted must have the very type that region points
    // to.
    template <class Region>
    void ChangeFocusRegion(Region* region, Region wanted, void (MT9P111::*program)());
    void SwitchAutofocus(bool on);
    void SetFocusMode(uint8_t mode);
    void TriggerFocus();

    // Not cleared by a start with keep, which programs the module from it.
    Settings m_set;
    bool m_focusing = false; // the autofocus is on in the module; m_set.autofocus, that it shall be
    // Also holds the values behind Timing(), so clock, line and frame registers have to be written
    // through it.
    mt9p111::ModuleRegisters m_registers;
    // Gets the bus itself and does not go through m_registers.
    mt9p111::Thermometer m_thermometer;
    mt9p111::Lens m_lens; // the last: its thread uses the others
};

// Makes the value for reg::ManualGain from a gain of 0 to 100.
uint32_t GainCode(uint32_t gain);
