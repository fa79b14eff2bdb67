// The 8-megapixel module MCB1172. It makes its pictures itself: the library tells its processor what it
// wants.
#pragma once

#include "base/command_buffer.h"
#include "camera/classic/classic_sensor.h"
#include "camera/mcb1172_module/faces.h"
#include "camera/mcb1172_module/output_sizes.h"
#include "camera/mcb1172_module/processor.h"

#include <algorithm>

namespace camera::mcb1172 {

// For commands that also take a larger buffer than their number needs.
inline CommandBuffer NumberIn(void* data, uint32_t size)
{
    // A larger size is cut to 4 and a smaller one stays: 16 becomes 4, while 2 stays 2.
    return {data, std::min<uint32_t>(size, sizeof(uint32_t))};
}

// Sends settings to the module and keeps copies of them, from which many getters answer without
// asking the module. Private methods such as SwitchModuleClock() throw on failure, while the
// overrides return codes, so a new override that calls them needs Guarded() around the call.
class CSonyMCB1172 : public ClassicSensor
{
public:
    // The id passed in isn't used; the base class gets a fixed one.
    CSonyMCB1172(uint16_t sensorId, CDriverBase& device);

    // ---- mcb1172.cpp
    int GetSensorInfo(SensorInfoRecord* info) override;
    // A keep other than 0 leaves the picture settings alone and puts the focus back; 0 sets the
    // defaults.
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override; // a pair with the next one; they can be nested
    int EndStandby() override;
    int FreezeBegin() override;
    int SetTriggerMode(uint32_t mode) override;
    int SetExternalTrigger() override; // fails for sizes that need a trigger
    void StopWorkers() override;
    void OnBoardClose() override { StopWorkers(); }

    // ---- geometry.cpp
    int SetAoi(const Rect& area, bool moveOnly) override;
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, m_mirror); }
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    // Follows the clock now chosen, as the next method does, so this default can change with size
    // and trigger.
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, CurrentClock()); }
    int GetDeviceClockFrequency(uint32_t* clock) override { return Give(clock, CurrentClock()); }
    // A size has just a low and a high clock, so one step leads from one to the other: 6 and 12
    // give 6, and two equal clocks give 0.
    int GetPixelClockStep(uint32_t* step) override { return Give(step, Clocks().high - Clocks().low); }
    int ImageFormat(uint32_t command, void* buffer, uint32_t size) override;
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;

    // ---- exposure.cpp
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultExposure(double* ms) override { return Give(ms, 0); }
    int GetExposure(const Now&, double* ms) override { return Give(ms, m_exposure); }
    int SetExposure(double ms, const Now&, double* reached) override;
    int GetDefaultFrameRate(double* fps) override { return Give(fps, kUsualRate); }
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t) override;

    // ---- lens.cpp
    int Focus(uint32_t command, void* buffer, uint32_t size) override;
    int Zoom(uint32_t command, void* buffer, uint32_t size) override;
    int ImageStabilization(uint32_t command, void* buffer, uint32_t size) override;

    // ---- faces.cpp
    int FaceDetection(uint32_t command, void* buffer, uint32_t size) override;

    // ---- picture.cpp
    int GetSensorAutoSupport(uint32_t* functions) override;
    int GetSensorAutoSupportExt(uint32_t* functions) override { return Give(functions, 7); }
    int GetSensorAutoState(uint32_t* functions) override { return Give(functions, m_automatic); }
    int SwitchAutomatic(uint32_t function, uint32_t on, const Now& now, uint32_t* gain, double* fps) override;
    int SetAutoMetering(uint32_t photometry) override;
    int GetExposureMeteringDefault(uint32_t* photometry) override { return Give(photometry, 1); }
    int GetGainMeteringDefault(uint32_t* photometry) override { return Give(photometry, 1); }
    int GetExposureMeterings(uint32_t* modes) override { return Give(modes, kPhotometryModes); }
    int GetGainMeterings(uint32_t* modes) override { return Give(modes, kPhotometryModes); }
    int GetAutoGainReached(uint32_t* gain) override { return Give(gain, 0); }
    int SetExposureCorrection(double ev) override;
    int GetExposureCorrection(double* ev) override { return Give(ev, m_compensation); }
    int GetExposureCorrectionRange(double* minimum, double* maximum) override;
    int GetExposureCorrectionStep(double* increment) override { return Give(increment, 1.0 / 3); }
    int GetExposureCorrectionDefault(double* ev) override { return Give(ev, 0); }
    int SetFaceMetering(uint32_t on) override;
    int GetFaceMetering(uint32_t* on) override { return Give(on, (m_faceSwitches & ExposeFaces) != 0); }
    int SetBacklight(double on) override;
    int GetBacklight(double* on) override { return Give(on, m_backlight); }
    int GetBacklightRange(double* minimum, double* maximum) override;
    int GetBacklightStep(double* increment) override { return Give(increment, 1); }
    int GetBacklightDefault(double* on) override { return Give(on, 0); }
    int SetAntiFlicker(uint32_t flicker) override;
    int GetAntiFlicker(uint32_t* flicker) override { return Give(flicker, m_flicker); }
    int GetAntiFlickerDefault(uint32_t* flicker) override { return Give(flicker, 1); }
    int SensorAutoCommand(uint32_t command, void* buffer, uint32_t size) override; // white balance
    int ScenePreset(uint32_t command, void* buffer, uint32_t size) override;
    int Sharpness(uint32_t command, void* buffer, uint32_t size) override;
    int Saturation(uint32_t command, void* buffer, uint32_t size) override;

private:
    static constexpr uint8_t kSlow = 12, kFast = 24; // MHz of the processor's clock
    static constexpr double kUsualRate = 15;
    static constexpr uint8_t kFreeFocus = 129; // positions go from 1 to this
    static constexpr uint32_t kPhotometryModes = 15;

    // These bits are sent together in one byte: finding faces and focusing on them is 0x80 | 0x01
    // = 0x81.
    enum FaceSwitch : uint8_t // of command Faces
    {
        FocusFaces = 0x01,
        ExposeFaces = 0x02,
        HoldFaces = 0x08,
        FindFaces = 0x80,
    };

    // Any mode but 0 counts as triggered; sizes, clocks and mirroring then follow other rules.
    bool IsTriggered() const { return m_triggerMode != 0; }

    // ---- mcb1172.cpp
    void Initialise(bool keep);
    void SetUpPicture();
    void ApplyMonitoringMode(bool stabilized, bool restore = false);
    // Follows the kept choice. StartOutput() uses the other overload to switch stabilization off
    // for a while without touching m_stabilized, and StopOutput() comes back through this one.
    void ApplyMonitoringMode() { ApplyMonitoringMode(m_stabilized); }
    void ApplyTriggerSetup();
    void ReadState();
    void ReturnToMonitoring();
    void WriteStillSize();
    // Each successful call needs a StopOutput(). One that throws has already called it, so its
    // caller must not.
    void StartOutput();
    void StopOutput();
    void RestoreFocus();
    void SwitchModuleClock(uint8_t clock);

    // ---- geometry.cpp
    void SetOrientation(uint8_t orientation);
    const OutputSize& Size() const;
    bool UsesRegisterSetB() const;
    ClockPair ClocksOf(const OutputSize& size) const;
    ClockPair Clocks() const { return ClocksOf(Size()); }
    // The application's clock, not the processor's. m_lowClock only picks one of the size's pair,
    // so the number can change with the size even when the choice stays.
    uint8_t CurrentClock() const { return m_lowClock ? Clocks().low : Clocks().high; }
    uint8_t ClockForSize() const; // of the processor
    void UseSize(const OutputSize& size);

    // ---- exposure.cpp
    double LongestExposure() const;
    double ReadExposure();
    void WriteExposure(double ms);
    double HighestRate(const Now& now) const;

    // ---- lens.cpp
    void SetAutoFocus(bool on);
    void SetManualFocus(uint32_t position);
    uint32_t ReadFocusRange();
    void SetZoom(double factor);

    // ---- faces.cpp
    void SetFaceSwitch(FaceSwitch which, bool on);
    void WriteFaceRegister(SettingRegister address, uint8_t* kept, uint8_t value);
    void ListFaces(const CommandBuffer& buffer);

    // ---- picture.cpp
    void SetExposureMode(uint8_t mode);
    void SetExposureMode(); // by the automatic functions that are on
    void SetWhiteBalance(uint32_t mode);
    void SetWhiteBalanceOffset(SettingRegister address, int32_t offset, int32_t* kept, int32_t other);
    void SetScenePreset(uint32_t preset);

    Processor m_processor;
    uint8_t m_state = Unknown;
    // Stays at 1 when the output can't be turned off, so that the next StopOutput() tries again.
    int32_t m_outputs = 0; // how often it was started
    uint32_t m_triggerMode = 0;

    uint8_t m_formatCode = 11;
    uint8_t m_stillSizes[2]{}; // as last written
    // Must match the last clock that the board accepted: SwitchModuleClock() sends nothing when
    // the wanted clock equals it.
    uint8_t m_moduleClock = kSlow;
    bool m_lowClock = true;
    // The first is the choice for the sizes from code 9 on; the second records what the last
    // ApplyTriggerSetup() wrote and may lag behind it.
    bool m_smallSizesUseSetB = true, m_triggerUsedSetB = false;
    // The mode as the caller gave it, for GetMirror(), not the orientation number sent to the
    // processor.
    uint32_t m_mirror = 0;

    // 30 half-frames are 15 frames a second, the same as kUsualRate. The saved number matters only
    // while the output is on.
    uint8_t m_halfFrames = 30, m_savedHalfFrames = 30; // a second
    double m_exposure = 0;
    uint8_t m_exposureMode = 0;
    uint32_t m_automatic = 0; // VY_AUTO_CAN_... of what is on

    bool m_autoFocus = false, m_stabilized = false;
    uint32_t m_focusPosition = kFreeFocus; // 0: none is held
    uint32_t m_zoomStep = 0;

    // The getters answer from these copies. In m_faceMarks the lower four bits count the marks and
    // the upper four hold half the line width: 0x34 is four marks and a width of 6.
    uint8_t m_faceSwitches = 0, m_faceMarks = 0, m_faceAngle = 0;
    // Must stay below m_processor: members are destroyed from the last to the first, so the
    // reader's timer stops while the processor it reads from still exists.
    FaceReader m_faces{m_processor};

    uint32_t m_whiteBalance = 0, m_scene = 0, m_flicker = 1;
    int32_t m_redOffset = 0, m_blueOffset = 0;
    // Zeroed by a start without keep; with keep they stay as they were set.
    int32_t m_sharpness = 0, m_saturation = 0;
    double m_compensation = 0, m_backlight = 0; // EV; 0 or 1
};

}
