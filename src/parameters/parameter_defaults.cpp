// A camera's standard settings: a record of them is applied like any other, then what no record holds is
// reset.
#include "base/errors.h"
#include "camera/parameter_record.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/automatic/color_temperature.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/kept_settings.h"
#include "device/sequencer/control.h"
#include "img/color_modes.h"
#include "parameters/abilities.h"
#include "parameters/feature_values.h"
#include "parameters/parameter_sets.h"
#include "renderer/color_correction.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <tuple>
#include <utility>
#include <vector>

using namespace parameters;

namespace {

using Record = CameraParameterRecord;

// Builds the record in two layers: fixed values, and what this camera reports or proposes for
// itself. The answers depend on the mode the sensor is in when Make runs, so a record made before
// a mode change can differ from one made after it; ApplyStandards relies on that.
class Standards
{
public:
    explicit Standards(CDevice& device) : m_device(device), m_sensor(device.sensor), m_info(InfoOf(device)) {}

    // The steps fill one shared record, and a later Set of the same member replaces an earlier
    // one. Members that no step touches stay zero from the initialisation of m_record.
    Record Make()
    {
        // Copies a fixed number of characters without looking for an end, so the model must hold
        // at least that many. The last byte of SensorName is left at the zero it started with and
        // ends the text.
        std::copy_n(m_info.model, sizeof m_record.SensorName - 1, m_record.SensorName);
        ProvideArea();
        ProvideTiming();
        ProvideProcessing();
        ProvideSensor();
        ProvideAutomatic();
        ProvideSensorAutomatic();
        ProvideTrigger();
        ProvideStandardFeatures(m_device, m_record);
        ProvideFocus();
        ProvideModule();
        ProvidePins();
        return m_record;
    }

private:
    // Static, because it runs in the initialiser list to fill a const member. The name is adjusted
    // here, before Make copies it into the record.
    static SensorInfoRecord InfoOf(CDevice& device)
    {
        SensorInfoRecord info{};
        device.sensor.GetSensorInfo(&info);
        FixupSensorInfoName(device, info);
        return info;
    }

    // type_identity_t keeps the value out of deduction, so T comes from the member alone and an
    // int or double argument converts to the type of the field.
    template <class T>
    void Set(T Record::*member, std::type_identity_t<T> value)
    {
        Provide(m_record, member, value);
    }

    // Members may have different types; the one int is cast to the type of each in turn.
    template <class... T>
    void SetAll(int value, T Record::*... members)
    {
        (Set(members, static_cast<T>(value)), ...);
    }

    // The camera's own proposal; without one the setting is left alone.
    template <class Wire = uint32_t, class T>
    void SetProposed(T Record::*member, int (CSensorBase::*function)(uint32_t, void*, uint32_t),
                     uint32_t command)
    {
        // Wire is the type the sensor writes, and its size goes along with the command. It is
        // named where the answer isn't 4 bytes: uint16_t for the lens time, uint8_t for the
        // hysteresis, double for the zoom. The cast to the field's own type comes afterwards.
        Wire value{};
        // A failure ends as a code here and not in the caller, so a setting the sensor refuses
        // doesn't stop the rest of the record.
        if (Guarded([&] { Check((m_sensor.*function)(command, &value, sizeof value)); }) == kSuccess)
            Set(member, static_cast<T>(value));
    }

    // For questions that take nothing but a pointer. Wire is deduced from the function's
    // signature, so the buffer has the type that the question expects.
    template <class Wire, class T>
    void SetProposed(T Record::*member, int (CSensorBase::*question)(Wire*))
    {
        Wire value{};
        if ((m_sensor.*question)(&value) == kSuccess)
            Set(member, static_cast<T>(value));
    }

    void ProvideArea()
    {
        // The corners are inclusive, hence the minus 1: a sensor of 1280 by 1024 ends at x1 = 1279
        // and y1 = 1023.
        Rect area{0, 0, m_info.width - 1, m_info.height - 1};
        if (uint32_t width = 0, height = 0;
            m_device.link.mergeMode && m_sensor->GetSensorArraySize(&width, &height) == kSuccess)
            area.y1 = height - 1; // not that of a merged image
        // Comes last because it outranks both guesses above: when the sensor can name its whole
        // area, nothing computed from the info is used.
        if (Rect whole; m_sensor->GetSensorAoiAbsolute(&whole) == kSuccess)
            area = whole;
        Set(&Record::StartX, area.x0);
        Set(&Record::StartY, area.y0);
        Set(&Record::Width, area.width());
        Set(&Record::Height, area.height());
        SetAll(0, &Record::StartXAbsolute, &Record::StartYAbsolute, &Record::Binning, &Record::Subsampling,
               &Record::MultiAoiEnabled, &Record::MultiAoiX1, &Record::ScalerMode);
        Set(&Record::MultiAoiMode, 1);
        Set(&Record::ScalerFactor, 1);
    }

    void ProvideTiming()
    {
        Set(&Record::ShutterMode, feature::GlobalShutter);
        Set(&Record::LogMode, feature::kLogModeAutomatic);
        SetAll(0, &Record::LogModeManualValue, &Record::LogModeManualGain, &Record::LongExposure,
               &Record::ExtendedPixelClockRange);
        // These three come from the sensor and not from constants. They may change with the mode
        // that the first record sets, which is one reason for the second round in ApplyStandards.
        Set(&Record::PixelClock, m_sensor.GetDefaultPixelClock());
        Set(&Record::FrameRate, m_sensor.GetDefaultFrameRate());
        Set(&Record::Exposure, m_sensor.GetDefaultExposure());
        Set(&Record::DualExposureRatio, 100);
    }

    void ProvideProcessing()
    {
        // Zero is what goes into the record for a value the call doesn't fill in.
        uint32_t brightness = 0, contrast = 0, gammaPercent = 0;
        m_sensor.GetDefaultProcessingValues(&brightness, &contrast, &gammaPercent);
        // The colour mode follows the kind of sensor: Bayer gives BGRA8, YCbCr gives UYVY, and any
        // other kind counts as monochrome.
        Set(&Record::ColorMode, m_info.colour == VY_SENSOR_BAYER   ? VY_CM_BGRA8_PACKED
                                : m_info.colour == VY_SENSOR_YCBCR ? VY_CM_UYVY_PACKED
                                                                   : VY_CM_MONO8);
        Set(&Record::Brightness, brightness);
        Set(&Record::Contrast, contrast);
        // The sensor speaks in percent, the record in a factor: 160 becomes 1.6. Dividing by 100.0
        // and not by 100 keeps the fraction.
        Set(&Record::Gamma, gammaPercent / 100.0);
        SetAll(0, &Record::EdgeEnhancement, &Record::EdgeEnhancementFactor, &Record::RopEffect,
               &Record::WhiteBalance);
        Set(&Record::AutoWbType, VY_WB_KIND_COLOR_TEMPERATURE);
        Set(&Record::AutoWbRgbColorModel, VY_COLOR_MODEL_SRGB_D50);
        Set(&Record::AutoWbRgbColorTemperature, ColorTemperatureCtrl::kDefault);
        SetAll(1, &Record::WhiteBalanceRed, &Record::WhiteBalanceGreen, &Record::WhiteBalanceBlue,
               &Record::BayerConversion, &Record::ColorCorrectionFactor);
        SetAll(100, &Record::ColorCorrectionSatU, &Record::ColorCorrectionSatV);
        // Unlike the other lines of this method, this one also changes the device. The result may
        // be dropped because the same mode is in the record and gets applied with it.
        const uint32_t correction = m_device.conversion.ColorCorrection().GetDefaultMode();
        Set(&Record::ColorCorrection, correction);
        std::ignore = // and once more with all other values
            m_device.SetColorCorrection(static_cast<int32_t>(correction), nullptr);
    }

    void ProvideSensor()
    {
        uint32_t blackMode = 0, blackOffset = 0, master = 0, red = 0, green = 0, blue = 0;
        m_sensor->GetBlackLevelMode(&blackMode, &blackOffset);
        Set(&Record::BlackLevelMode, blackMode);
        Set(&Record::BlackLevelOffset, blackOffset);
        m_device.GetDefaultHardwareGains(&master, &red, &green, &blue);
        Set(&Record::MasterGain, master);
        Set(&Record::RedGain, red);
        Set(&Record::GreenGain, green);
        Set(&Record::BlueGain, blue);
        SetAll(0, &Record::GainBoost, &Record::GlobalShutter, &Record::SensorBitDepth,
               &Record::BlackReferenceMode);
        ProvideKneepoints();
        // The two switches below depend on the camera: gamma starts on where the sensor's traits
        // say so, and the correction of fixed pattern noise is on wherever the sensor can do it.
        Set(&Record::HardwareGamma, m_sensor.Traits().startsWithGamma);
        Set(&Record::FpnCorrectionMode, m_sensor->CanCorrectFpn());

        Set(&Record::HotPixelMode, VY_HOT_PIXEL_CAMERA_LIST);
        Set(&Record::HotPixelThreshold, 0);
        Set(&Record::SensorHotPixel, 1);
        Set(&Record::AdaptiveHotPixelEnable, CDevice::kAdaptiveDefaultEnable);
        Set(&Record::AdaptiveHotPixelMode, CDevice::kAdaptiveDefaultMode);
        Set(&Record::AdaptiveHotPixelSensitivity, CDevice::kAdaptiveDefaultLevel);
        // Takes what the link reports instead of a constant, so the record carries the camera's
        // own memory mode.
        Set(&Record::CameraMemoryMode, m_device.link.GetMemoryMode());
    }

    void ProvideKneepoints()
    {
        // The mode is set to 0 before the question, so it is in the record even when the sensor
        // knows no kneepoints.
        Set(&Record::KneepointHdrMode, 0);
        VY_KNEEPOINT_INFO info{};
        if (m_sensor->GetHdrKneepointInfo(&info) != kSuccess)
            return;
        // In each pair x is the time and y the level. These four are stored directly and not
        // through Set; they stay zero when the sensor gave no info.
        m_record.Kneepoint1ResetTime = info.defaults[0].x;
        m_record.Kneepoint1ResetLevel = info.defaults[0].y;
        m_record.Kneepoint2ResetTime = info.defaults[1].x;
        m_record.Kneepoint2ResetLevel = info.defaults[1].y;
    }

    void ProvideAutomatic()
    {
        SetAll(0, &Record::AutoFrameRate, &Record::AutoExposure, &Record::AutoGain,
               &Record::BrightnessControlOnce, &Record::AutoWhiteBalance, &Record::AutoWbOnce,
               &Record::AutoWbOffsetR, &Record::AutoWbOffsetB, &Record::AutoWbGainMin);
        Set(&Record::AutoWbSpeed, 50);
        Set(&Record::AutoWbGainMax, 100);
        SetAll(2, &Record::BrightnessHysteresis, &Record::AutoWbHysteresis);
        SetAll(4, &Record::BrightnessSkipFramesTrigger, &Record::BrightnessSkipFramesFreerun,
               &Record::AutoWbSkipFramesTrigger, &Record::AutoWbSkipFramesFreerun);
    }

    void ProvideSensorAutomatic()
    {
        // One trait decides on both: the sensor's own control of exposure and gain start together,
        // either both on or both off.
        SetAll(m_sensor.Traits().regulatesAtFirst, &Record::SensorAutoExposure, &Record::SensorAutoGain);
        Set(&Record::SensorAutoFrameRate, 0);
        Set(&Record::WhiteBalanceSensorMode, 1);
        SetAll(0, &Record::AutoWbSensorOffsetR, &Record::AutoWbSensorOffsetB,
               &Record::SensorBrightnessUseFdtAoi);
        // Has to follow the SetAll above: the zero is the fallback, and the sensor's proposal
        // replaces it only when the question succeeds.
        SetProposed(&Record::AutoWbSensorOffsetR, &CSensorBase::SensorAutoCommand, RedOffsetDefault);
        SetProposed(&Record::AutoWbSensorOffsetB, &CSensorBase::SensorAutoCommand, BlueOffsetDefault);
        SetProposed(&Record::SensorBrightnessCorrection, &CSensorBase::GetExposureCorrectionDefault);
        SetProposed(&Record::SensorBacklightCompensation, &CSensorBase::GetBacklightDefault);
        SetProposed(&Record::AntiFlickerMode, &CSensorBase::GetAntiFlickerDefault);
        Set(&Record::SensorAutoExposurePhotometry, m_sensor.GetExposureMeteringDefault());
        Set(&Record::SensorAutoGainPhotometry, m_sensor.GetGainMeteringDefault());
    }

    void ProvideTrigger()
    {
        CDrvQueueMgr& link = m_device.link;
        // A link that can't answer counts as 0, for the mode as well as for the delay.
        const auto debounce = [&](uint32_t command) {
            uint32_t value = 0;
            return link.TriggerDebounce(command, &value, sizeof value) == kSuccess ? value : 0;
        };
        // Takes the standard value out of a range. Without an answer it gives 1, not 0, since
        // burst size and prescaler are counts.
        const auto standard = [&](int (CDrvQueueMgr::*question)(ValueRange*)) {
            ValueRange range{};
            return (link.*question)(&range) == kSuccess ? range.standard : 1;
        };
        Set(&Record::TriggerDebounceMode, debounce(VY_TRIGGER_DEBOUNCE_MODE_DEFAULT));
        Set(&Record::TriggerDebounceDelayTime, debounce(VY_TRIGGER_DEBOUNCE_DELAY_DEFAULT));
        Set(&Record::TriggerBurstSize, standard(&CDrvQueueMgr::GetImagesPerTriggerRange));
        // One answer serves both prescalers, for frames and for lines.
        SetAll(standard(&CDrvQueueMgr::GetTriggerPrescalerRange), &Record::TriggerPrescalerFrame,
               &Record::TriggerPrescalerLine);
        Set(&Record::TriggerInput, 1);
        SetAll(0, &Record::TriggerDelay, &Record::FlashStrobe, &Record::FlashDelay, &Record::FlashDuration,
               &Record::FlashAutoFreerun, &Record::ImageDelayUs, &Record::PacketIntervalUs);
    }

    void ProvideFocus()
    {
        constexpr auto kFocus = &CSensorBase::Focus;
        const uint32_t abilities = Abilities(kFocus);
        // Without any focus ability no focus member is provided at all, not even as zero.
        if (abilities == 0)
            return;
        Set(&Record::FocusAfUseFdtAoi, 0);
        // Autofocus starts on, except on boards with a liquid lens, where it is provided as off.
        if (abilities & FocusAutomatic)
            Set(&Record::FocusAfEnable, !m_device.link.board.Has(capability::LiquidLens));
        if (abilities & FocusMeasure)
            SetProposed(&Record::FocusAfSharpnessAlgorithm, kFocus, VY_FOCUS_MEASURE_DEFAULT);
        if (abilities & FocusSearch)
            SetProposed(&Record::FocusAfOnceSearchAlgorithm, kFocus, VY_FOCUS_SEARCH_DEFAULT);
        // Both limits arrive in one answer, the lower one first, so they are set as a pair or not
        // at all.
        int32_t limits[2]{};
        if (abilities & FocusLimits &&
            m_sensor.Focus(VY_FOCUS_LIMITS_DEFAULT, limits, sizeof limits) == kSuccess) {
            Set(&Record::FocusAfLimitMin, limits[0]);
            Set(&Record::FocusAfLimitMax, limits[1]);
        }
        if (abilities & FocusLensTime)
            SetProposed<uint16_t>(&Record::FocusAfSkipFrames, kFocus, VY_FOCUS_LENS_MS_DEFAULT);
        if (abilities & FocusHysteresis)
            SetProposed<uint8_t>(&Record::FocusAfHysteresis, kFocus, VY_FOCUS_HYSTERESIS_DEFAULT);
        // No ability bit is tested for this one; SetProposed leaves the member alone if the sensor
        // refuses the question.
        SetProposed(&Record::FocusAfZonePreset, kFocus, VY_FOCUS_PRESET_DEFAULT);
    }

    void ProvideModule()
    {
        // Bits of the ability words below. kCanEnable is used for image stabilisation and for face
        // detection, the others for face detection only.
        enum : uint32_t
        {
            kCanEnable = 0x1,
            kHasAngle = 0x2,
            kHasMarks = 0x1000,
            kHasLineWidth = 0x2000,
        };
        if (Abilities(&CSensorBase::ImageStabilization) & kCanEnable)
            Set(&Record::ImageStabilizationEnable, 0);
        if (Abilities(&CSensorBase::Zoom) & 1) {
            // The factor 1 stands when the proposal on the next line fails, so a camera with zoom
            // has a factor in its record either way.
            Set(&Record::DigitalZoomFactor, 1);
            SetProposed<double>(&Record::DigitalZoomFactor, &CSensorBase::Zoom, VY_ZOOM_DEFAULT);
        }
        if (Abilities(&CSensorBase::Sharpness) & 1)
            SetProposed(&Record::Sharpness, &CSensorBase::Sharpness, VY_SHARPNESS_DEFAULT);
        if (Abilities(&CSensorBase::Saturation) & 1)
            SetProposed(&Record::Saturation, &CSensorBase::Saturation, VY_SATURATION_DEFAULT);
        SetProposed(&Record::ScenePreset, &CSensorBase::ScenePreset, VY_SCENE_PRESET_DEFAULT);

        const uint32_t faces = Abilities(&CSensorBase::FaceDetection);
        if (faces & kCanEnable)
            Set(&Record::FaceDetectionEnable, 0);
        if (faces & kHasAngle)
            SetAll(0, &Record::FaceDetectionSearchAngle, &Record::FaceDetectionSearchAngleEnable);
        if (faces & kHasLineWidth)
            Set(&Record::FaceDetectionOverlayLineWidth, 2);
        if (faces & kHasMarks)
            SetProposed(&Record::FaceDetectionMaxOverlays, &CSensorBase::FaceDetection,
                        VY_FACE_DETECTION_MARKS_MAX);

        // The answer is a mask and the record wants the number of its lowest set bit: 0x4 becomes
        // 2. For an empty mask countr_zero would give 32, the width of the word, so 0 is chosen
        // there.
        uint32_t shading = 0;
        if (IsAutomaticModule(m_sensor.Family()) &&
            m_sensor.ColorTemperatureCommand(VY_COLOR_TEMPERATURE_PRESET_DEFAULT, &shading, sizeof shading) ==
                kSuccess)
            Set(&Record::LscModel, shading ? std::countr_zero(shading) : 0);
    }

    void ProvidePins()
    {
        if (m_sensor.Traits().resetsPins)
            SetAll(0, &Record::PwmMode, &Record::GpioState, &Record::Gpio1Config);
    }

    // The result is a mask of bits; callers treat 0 as a module that isn't there.
    uint32_t Abilities(Function function) { return AskModule(m_sensor, function, 0); }

    CDevice& m_device;
    CSensorBase& m_sensor;
    const SensorInfoRecord m_info;
    Record m_record{};
};

// ---- What no record holds

void ResetSequences(CDevice& device)
{
    // Two independent mechanisms are reset here. The result of the first is dropped, so a
    // sequencer that fails doesn't keep the AOI sequence below from being reset.
    const auto sequencer = device.GetSequencerControl();
    if (sequencer && sequencer->IsSupported())
        Guarded([&] { sequencer->Reset(); });

    uint32_t supported = 0;
    if (device.sensor.GetAoiSequenceSupportE2v(&supported) != kSuccess || supported == 0)
        return;
    // Areas are named by single bits, so the third is 4 and not 3. Each is read first and written
    // back with three members changed, which preserves its other settings. One that can't be read
    // is skipped.
    for (uint32_t id : {1, 2, 4}) {
        VY_SEQUENCE_AOI area{};
        area.area = id;
        if (device.sensor.AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE_AREA, &area, sizeof area) != kSuccess)
            continue;
        area.cycles = 1;
        area.gain = area.own = 0;
        Insist([&] {
            return device.sensor.AoiSequenceCommandE2v(VY_AOI_SET_SEQUENCE_AREA, &area, sizeof area);
        });
    }
    // Leaving the sequence mode comes after the areas have been rewritten. Guarded turns a failure
    // of Check into a code, which is what Insist expects from the function it is given.
    Insist([&] { return Guarded([&] { Check(device.SetAoiSequence(0)); }); });
}

void ResetMultiExposure(CDevice& device)
{
    // Together they bound the buffer below: 1024 times 16 bytes, 16 KiB at most.
    constexpr uint32_t kMostExposures = 1024, kBytes = 16; // of each
    const auto call = [&](uint32_t feature, auto& value) {
        return device.DeviceFeatureCommand(feature, &value, sizeof value) == kSuccess;
    };
    uint32_t capabilities = 0;
    if (!call(VY_DEVICE_FEATURE_CAPS, capabilities) || !(capabilities & feature::MultiExposure))
        return;
    // Switched off before the limits are asked for, so the mode is already off when the method
    // returns early below and leaves the list as it is.
    Insist([&] {
        uint32_t off = 0;
        return device.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, &off, sizeof off);
    });
    // The layout is the device's: 23 words, then the count at byte 92, then 8 more words, 32 words
    // or 128 bytes in all. The assertion catches a change that would shift the count.
    struct
    {
        uint32_t reserved[23], count, more[8];
    } limits{};
    static_assert(sizeof limits == 128);
    // The count comes from the device and sizes the next buffer, so one above the bound is treated
    // like no answer.
    if (!call(VY_DEVICE_FEATURE_MULTI_EXPOSURE_LIMITS, limits) || limits.count > kMostExposures)
        return;
    // A list of the full length with every byte zero replaces the old exposures; a count of 4
    // makes 64 bytes.
    std::vector<uint8_t> none(limits.count * kBytes);
    Insist([&] {
        return device.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES, none.data(), none.size());
    });
}

// What the lens is focused for.
void ResetFocusRegion(CSensorBase& sensor)
{
    // Writes only when both questions succeed and the present value differs from the standard, so
    // a lens that is already right gets no new command. The types are arrays because those bring
    // the != needed here and a size that fits the command; the rectangle is handled as a row of
    // integers.
    const auto reset = [&](auto standard, uint32_t getStandard, uint32_t get, uint32_t set) {
        auto now = standard;
        if (sensor.Focus(getStandard, &standard, sizeof standard) == kSuccess &&
            sensor.Focus(get, &now, sizeof now) == kSuccess && now != standard)
            Insist([&] { return sensor.Focus(set, &standard, sizeof standard); });
    };
    using Window = std::array<int32_t, sizeof(VY_RECT) / sizeof(int32_t)>;
    using Zones = std::array<uint32_t, 25>;
    reset(Window{}, VY_FOCUS_WINDOW_DEFAULT, VY_FOCUS_GET_WINDOW, VY_FOCUS_SET_WINDOW);
    reset(Zones{}, VY_FOCUS_ZONES_DEFAULT, VY_FOCUS_GET_ZONES, VY_FOCUS_SET_ZONES);
}

// Some modes of a sensor have a pixel clock, gain or black level of their own, so it may take a second set:
// that of the mode which the first has set.
void ApplyStandards(CDevice& device)
{
    const Record first = Standards(device).Make();
    int code = ApplyParameterSet(device, first);
    // A new object and not the old one, because the sensor has to be asked again in the mode it is
    // now in. When nothing differs, the second round is skipped.
    const Record now = Standards(device).Make();
    if (std::memcmp(&now, &first, sizeof now) != 0)
        code = ApplyParameterSet(device, now);
    Require(code != kIoFailed, kIoFailed); // not every camera takes all that others have
}

// What the library's control of the brightness works with, and what the sensor's own does: the record has one
// place for both.
void ResetBrightnessControls(CDevice& device)
{
    using enum CAutoContrastCtrl::Channel;
    constexpr uint32_t kReference = 128, kSpeed = 50, kHighestGain = 100;
    // For an exposure limit 0 means the longest possible, not none.
    constexpr double kLongest = 0;
    CAutoContrastCtrl& control = device.autoContrast;
    control.SetReference(Exposure, kReference);
    control.SetReference(Gain, kReference);
    control.SetSpeed(kSpeed);
    control.SetMaximum(Gain, kHighestGain);
    control.SetMaximum(Exposure, kLongest);

    CSensorBase& sensor = device.sensor;
    // The library's control has been set by now. If the sensor can reset its own control in one
    // call, the single steps below aren't needed.
    if (sensor->ResetAutoSettings() == kSuccess)
        return;
    uint32_t reference = 0;
    // A reference of 0 is treated like no answer, and the sensor then keeps the one it has.
    if (sensor.GetAutoReferenceDefault(&reference) == kSuccess && reference != 0)
        Insist([&] { return sensor.SetSensorAutoReference(reference); });
    Insist([&] { return sensor.SetSensorAutoGainMax(kHighestGain); });
    Insist([&] { return sensor.SetSensorAutoExposureMax(kLongest); });
}

// An image that has its whole size already doesn't make them so.
void MeasureWholeImage(CDevice& device)
{
    // Four zeros stand for the whole image, for the library's brightness and white balance and for
    // the sensor's own metering. This runs after ApplyStandards, when the image has its final
    // size.
    device.autoContrast.SetAoi(0, 0, 0, 0);
    device.autoWhiteBalance.SetAoi(0, 0, 0, 0);
    Insist([&] { return device.sensor->SetAoiExt(0, 0, 0, 0); });
}

void ResetTimingRules(CDevice& device)
{
    // Both rules are cleared before ApplyStandards sets pixel clock, frame rate and exposure, so
    // that they don't bear on those values.
    uint32_t keepsRate = 0;
    Insist([&] {
        return device.sensor.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_KEEP_RATE, &keepsRate,
                                                  sizeof keepsRate);
    });
    Insist([&] { return device.sensor.SetLongExposureRate(0); });
}

// A sensor that still waits for triggers would give no images.
int SwitchTriggerOff(CDevice& device)
{
    // Kept for the way back: the driver is switched first, and if the sensor then refuses, the
    // driver returns to this mode. If the driver itself refuses, the sensor isn't touched.
    const uint32_t before = device.capture.GetTriggerMode();
    if (const int code = MakeSurely([&] { return device.capture.SetExternalTrigger(VY_TRIGGER_OFF); }))
        return code;
    const int code = MakeSurely([&] { return SwitchSensorTriggerOff(device.sensor); });
    if (code != kSuccess) // driver and sensor have to agree, also when the camera is back
        std::ignore = device.capture.SetExternalTrigger(before);
    return code;
}

// It goes on when the sensor hasn't heard of its end.
int EndTestImage(CSensorBase& sensor)
{
    // The note of the running image is cleared first and its number put back on failure, so a
    // later call tries again. With 0 no image is running, and the sensor isn't asked.
    const uint32_t image = std::exchange(sensor.testImage, {}).image;
    const int code = image != 0 ? sensor.SetSensorTestImage(VY_TEST_IMAGE_OFF, 0) : kSuccess;
    if (code != kSuccess)
        sensor.testImage.image = image;
    return code;
}

void ResetAutomaticImage(AutoImageControl::AutoImageController& controller)
{
    // Selected first, so the default configuration is asked for with this evaluation already in
    // place.
    controller.SelectEvaluation(MeanLevel);
    controller.SetConfiguration(controller.GetDefaultConfiguration());
}

void ResetLut(CLut& lut)
{
    LutDefinition definition{};
    // The table is built before anything is changed; if that fails, table, mode and switch all
    // stay as they were.
    if (BuildPresetLut(VY_LUT_PRESET_IDENTITY, &definition) != kSuccess)
        return;
    lut.SetUserLut(&definition);
    lut.SetMode(0);
    lut.SetEnabled(0);
}

}

// Brings the camera to its standard state and returns the first failure, or kSuccess. The order
// matters: sequences, trigger and timing rules are out of the way before the record is applied,
// and what depends on the size of the image follows it.
int ApplyDefaultParameterSet(CDevice& device)
{
    int lost = kSuccess; // the first failure, which keeps nothing else from being reset
    // Guarded turns whatever goes wrong in a step into a code, and only the first such code is
    // kept.
    const auto reset = [&](auto step, auto& what) {
        const int code = Guarded([&] { step(what); });
        lost = lost != kSuccess ? lost : code;
    };
    reset(ResetMultiExposure, device); // which needs the trigger
    // Kept apart from lost, because a failure here isn't final: the second try after the standards
    // may replace it with success.
    int untriggered = SwitchTriggerOff(device);
    reset(ResetSequences, device);
    reset(ResetTimingRules, device);
    // Precedes the record, so the colour mode in it is applied with the standard converters
    // selected.
    device.link.ColorModes().SelectStandardConverters();
    reset(ApplyStandards, device);
    if (untriggered != kSuccess) // the image may have been too large to come without a trigger
        untriggered = SwitchTriggerOff(device);
    reset(ResetBrightnessControls, device);
    reset(MeasureWholeImage, device);
    reset(ResetFocusRegion, device.sensor);

    ResetAutomaticImage(device.controls.GetAutoImageController());
    const int shown = EndTestImage(device.sensor);
    ResetLut(*device.sensor.GetLut());
    device.keepSettingsOnLoad = false;
    // Added last, so a failure of one of the steps above takes precedence over these two.
    for (const int code : {untriggered, shown})
        lost = lost != kSuccess ? lost : code;
    return lost;
}
