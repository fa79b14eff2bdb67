// Brings a camera into the state that a parameter record describes.
#pragma once

#include "base/errors.h"
#include "camera/parameter_record.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "parameters/abilities.h"

#include <cstdint>
#include <functional>
#include <optional>

// The steps, in groups as in the files that begin with apply_. Their order matters: what starts the sensor
// anew or changes the image's area comes first, timing follows area and colour mode, and automatic functions
// come after the values that they regulate. A setting that the camera refuses stays as it was.
class ParameterApplier
{
public:
    ParameterApplier(CDevice& device, const CameraParameterRecord& record);

    int Run(); // the first exception's code; the steps after it run all the same

private:
    using Record = CameraParameterRecord;
    using Step = void (ParameterApplier::*)();

    // ---- geometry and timing
    void SelectTriggerInput();
    void MergeAreas();
    void SetBlackReference();
    void SetClockRange();
    void SetBitDepth();
    void SetFpnAndRawLut();
    void ResetLineAreas();
    void SetScenePreset();
    void PrepareModule();
    void SetArea();
    void PlaceAreaAgain();
    void SetLongExposure();
    void StopAutomaticExposure();
    void SetColorMode();
    void SetTiming();
    void SetSensorWhiteBalance();
    void KeepBitDepth();
    void KeepTiming();
    void FollowWithDisplay();

    // ---- processing and automatic functions
    void SetGamma();
    void SetBlackLevel();
    void SetHotPixels();
    void SetEdgeEnhancement();
    void SetMirror();
    void SetWhiteBalance();
    void SetColorCorrection();
    void SetGains();
    void SetBoostAndShutter();
    void SetAutomaticImage();
    void SetSensorAutomatic();
    void SetSensorBrightness();
    void SetAutomaticWhiteBalance();
    void SetExposureLimit();
    void FollowWithConversion();

    // ---- inputs, outputs, lens and special features
    void SetTrigger();
    void SetFlash();
    void SetFlashTimes();
    void SetSkipFrames();
    void SetPwm();
    void SetGpios();
    void SetTriggerInput();
    void SetFocus();
    void SetModuleFunctions();
    void SetFaceDetection();
    void SetModuleImage();
    void SetLineAreas();
    void SetAreaSequence();
    void SetAutomaticAreas();
    void SetShutter();
    void SetFeatures();
    void SetTransfer();
    void SetMergedAreasAgain();
    void SetGpioUses();
    void SetKneepoints();
    void TriggerModule();

    // ---- helpers
    template <class T>
    std::optional<T> Get(T Record::*member) const
    {
        return Given(m_record, member);
    }

    // Hands the value on if the record holds it.
    template <class T>
    void With(T Record::*member, auto use) const
    {
        if (const auto value = Get(member))
            use(*value);
    }

    // A setting that gets lost on the way is sent once more, and then told. Parts of the link answer
    // kFailure for it. After the first that never arrived the camera may be gone: the others get one attempt.
    void Insist(auto set, int lost = kIoFailed)
    {
        if ((m_lost != kSuccess ? set() : MakeSurely(set)) == lost)
            m_lost = kIoFailed;
    }

    void Send(uint32_t feature, uint32_t value) // VY_DEVICE_FEATURE_SET_...
    {
        Insist([&] { return m_device.DeviceFeatureCommand(feature, &value, sizeof value); });
    }

    template <class T>
    void SendIfGiven(uint32_t feature, T Record::*member)
    {
        With(member, [&](T value) { Send(feature, static_cast<uint32_t>(value)); });
    }

    uint32_t Ask(uint32_t feature) const; // VY_DEVICE_FEATURE_GET_..., 0 when there is no answer

    using Function = parameters::Function;

    template <class T>
    void Send(Function function, uint32_t command, T value)
    {
        Insist([&] { return Guarded([&] { Check((m_sensor.*function)(command, &value, sizeof value)); }); });
    }

    template <class Sent, class T>
    void SendIfGiven(Function function, uint32_t command, T Record::*member)
    {
        With(member, [&](T value) { Send(function, command, static_cast<Sent>(value)); });
    }

    void Send(Function function, uint32_t command);          // without a value
    uint32_t Ask(Function function, uint32_t command) const; // 0 when there is no answer
    void UseClockRange(uint32_t range);
    void SetPixelClock(uint32_t clock);
    int MergeAreasBy(uint32_t mode);
    void SetMergedBands();
    void SeparateAreas();
    void SetLutGamma(double gamma);
    bool IsByWhitePixels() const;
    void ConfigureAutomaticImage() const;
    void ConfigureAutomaticContrast();
    void SwitchSensorAutomatic(uint32_t function, bool on); // VY_AUTO_SET_SENSOR_...
    bool IsBrightnessBySensor() const;
    void SetLineAreaPair();
    void SetLineAreaList();
    bool ChooseHalvedSize() const;
    void PlaceArea(const Rect& before);
    void PlaceNear(double x, double y);
    void InRawMode(const std::function<void()>& set);
    double SetSavedFrameRate(double rate) const; // answers the rate reached
    void SetExposure() const;
    bool HasSavedExposure() const;
    void StartLineScan();

    static const Step kSteps[];

    CDevice& m_device;
    CSensorBase& m_sensor;
    const Record& m_record;
    uint32_t m_features = 0;           // VY_DEVICE_FEATURE_CAPS
    uint32_t m_automaticFunctions = 0; // that the sensor has
    int m_lost = kSuccess;
};
