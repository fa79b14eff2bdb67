// Applying parameters: what happens to an image, and what follows the images by itself.
#include "base/errors.h"
#include "camera/feature_bits.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/automatic/color_temperature.h"
#include "device/board.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "parameters/apply.h"
#include "parameters/parameter_file.h"
#include "renderer/color_correction.h"
#include "renderer/edge_enhancement.h"
#include "renderer/edge_levels.h"

#include <cmath>
#include <tuple>

namespace {

using camera::kKeep;

// The record has one place for what the library's control of the brightness and the sensor's own work with:
// it tells of the one that regulates. The other has values of its own, until somebody changes the first's.
template <class Insist>
struct OneOfTwoControls
{
    // Both the question and the order in Change go to this sensor, so the object must not outlive
    // it.
    CSensorBase& sensor;
    // Decided once when the object is made, so several changes made through one object are all
    // judged against the same control.
    bool isBySensor;
    Insist insist; // see ParameterApplier

    // Compares the wanted value with the one in force at the control that regulates. If they
    // differ, both controls get the new value, not only the regulating one; if they agree, neither
    // is touched and the other keeps its own. T has to come out the same from the value and from
    // both member pointers.
    template <class T>
    void Change(T value, double ofLibrary, int (CSensorBase::*ask)(T*), int (CSensorBase::*tell)(T),
                auto tellLibrary) const
    {
        T ofSensor{};
        // A sensor that regulates but fails to tell its value is treated as if it had the
        // library's.
        const double before = isBySensor && (sensor.*ask)(&ofSensor) == kSuccess ? ofSensor : ofLibrary;
        // The subtraction is done in double because before is one, so an unsigned value below it
        // doesn't wrap: 3 against 5 gives -2, and abs makes it 2. Differences up to the tolerance
        // count as unchanged.
        if (std::abs(value - before) <= 2 * kHalfLastDigit)
            return;
        tellLibrary();
        insist([&] { return (sensor.*tell)(value); });
    }
};

}

void ParameterApplier::SetGamma()
{
    With(&Record::Gamma, [&](double gamma) { SetLutGamma(gamma); });
    With(&Record::HardwareGamma, [&](uint32_t on) { Insist([&] { return m_sensor.SetHardwareGamma(on); }); });
}

void ParameterApplier::SetLutGamma(double gamma)
{
    uint32_t supported = 0, converter = 0, standard = 0;
    const uint32_t colorMode = m_device.link.colorMode;
    // The converter is asked for only where the sensor has this trait, and a failed answer skips
    // the colour mode, not the gamma below.
    if (m_sensor.Traits().takesToneWithJpeg &&
        m_device.link.GetConverterInfo(colorMode, &supported, &converter, &standard) == kSuccess)
        Insist([&] { return m_sensor.ApplyColorModeToSensor(colorMode, converter); });

    Insist([&] { return m_device.SetGamma(gamma); });
    // The table is applied last, after the device has been given the new gamma.
    m_sensor.GetLut()->Apply();
}

void ParameterApplier::SetBlackLevel()
{
    constexpr int32_t kHighest = 255;
    const auto mode = Get(&Record::BlackLevelMode);
    const auto offset = Get(&Record::BlackLevelOffset);
    const SensorSettings& current = m_sensor.settings;
    // An offset outside 0 to 255 counts as missing. With -1 or 256 and no mode nothing is sent;
    // with a mode, the mode is sent beside the offset that is already set.
    const bool isPossible = offset && *offset >= 0 && *offset <= kHighest;
    if (mode || isPossible)
        Insist([&] {
            // The sensor takes mode and offset in one call, so the half that the record lacks is
            // filled in from the sensor's present settings. As current is a reference, it is read
            // when the call is made.
            return m_sensor.SetBlackLevel(mode ? *mode : current.blackLevelMode,
                                          isPossible ? *offset : current.blackLevelOffset);
        });
}

void ParameterApplier::SetHotPixels()
{
    const auto mode = Get(&Record::HotPixelMode);
    const auto threshold = Get(&Record::HotPixelThreshold);
    const SensorSettings& current = m_sensor.settings;
    if (mode || threshold)
        Insist([&] {
            // Mode and threshold also travel together, and a missing one is repeated from the
            // present settings so that setting one doesn't reset the other.
            return m_device.SetHotPixelCorrection(mode ? *mode : current.badPixelMode,
                                                  threshold ? *threshold : current.badPixelThreshold, nullptr,
                                                  1);
        });
    // Just 1 asks for on here; any other number asks for off.
    With(&Record::SensorHotPixel,
         [&](uint32_t on) { Insist([&] { return m_sensor.SetHotPixelMode(on == 1); }); });
    const auto adapt = [&](auto member, auto set) { // what a file can't mean is passed over
        // The result is dropped instead of going through Insist, so a refused value doesn't stop
        // the settings that follow.
        With(member, [&](uint32_t value) { std::ignore = (m_device.*set)(value); });
    };
    adapt(&Record::AdaptiveHotPixelEnable, &CDevice::SetAdaptiveHotPixelEnable);
    adapt(&Record::AdaptiveHotPixelMode, &CDevice::SetAdaptiveHotPixelMode);
    adapt(&Record::AdaptiveHotPixelSensitivity, &CDevice::SetAdaptiveHotPixelLevel);
}

void ParameterApplier::SetEdgeEnhancement()
{
    constexpr uint32_t kWeak = 2; // the last of the older kinds
    // A level above 0 takes precedence over the older kinds. With level 3 the factor is set and
    // EdgeEnhancement isn't looked at; with level 0 the factor is set for 0 and the older kind may
    // still follow; without a level just the older kind counts.
    const auto level = Get(&Record::EdgeEnhancementFactor);
    if (level)
        m_device.conversion.EdgeEnhancement().SetFactor(EdgeFactorOfLevel(*level));
    if (level.value_or(0) == 0)
        With(&Record::EdgeEnhancement, [&](uint32_t kind) {
            // A higher kind is passed over and leaves the present one in place.
            if (kind <= kWeak)
                m_device.SetEdgeEnhancement(kind);
        });
}

void ParameterApplier::SetMirror()
{
    With(&Record::RopEffect, [&](uint32_t effect) { Insist([&] { return m_device.SetRopEffect(effect); }); });
}

void ParameterApplier::SetWhiteBalance()
{
    renderer::CEngine& conversion = m_device.conversion;
    With(&Record::WhiteBalance, [&](uint32_t preset) { conversion.SetWhiteBalancePreset(preset); });
    const auto red = Get(&Record::WhiteBalanceRed), green = Get(&Record::WhiteBalanceGreen);
    const auto blue = Get(&Record::WhiteBalanceBlue);
    // Read after the preset has been set, so a colour that the record lacks keeps what the preset
    // left. If the record has only red 1.5 and the multipliers are now 1.0, 1.2 and 1.4, the
    // result is 1.5, 1.2 and 1.4.
    const renderer::ColorGains current = conversion.GetWhiteBalanceMultipliers();
    if (red || green || blue)
        conversion.SetWhiteBalanceMultipliers(red.value_or(current.red), green.value_or(current.green),
                                              blue.value_or(current.blue));
}

void ParameterApplier::SetColorCorrection()
{
    constexpr int32_t kHighestSaturation = 200; // %
    renderer::CEngine& conversion = m_device.conversion;
    With(&Record::ColorCorrection, [&](int32_t mode) {
        const bool lacksMatrix = // which no record holds
            mode & VY_COLOR_CORRECTION_LOADED && !conversion.ColorCorrection().HasLoadedMatrix();
        // A mode that needs a loaded matrix is replaced by off as a whole when there is none,
        // including its other bits.
        Insist([&] {
            return m_device.SetColorCorrection(lacksMatrix ? int32_t{VY_COLOR_CORRECTION_OFF} : mode,
                                               nullptr);
        });
    });
    With(&Record::ColorCorrectionFactor, [&](double factor) {
        // The factor is stored first, since the correction is then applied again to take it in.
        conversion.ColorCorrection().SetFactor(factor);
        Insist([&] { return m_device.ReapplyColorCorrection(); });
    });
    const auto u = Get(&Record::ColorCorrectionSatU), v = Get(&Record::ColorCorrectionSatV);
    const auto isPossible = [&](std::optional<int32_t> percent) {
        return percent && *percent >= 0 && *percent <= kHighestSaturation;
    };
    // The two saturations are set as a pair: if one is missing or outside 0 to 200, the other is
    // ignored too.
    if (isPossible(u) && isPossible(v)) {
        // Percent becomes a multiplier, 150 giving 1.5. Dividing by 100.0 keeps the fraction,
        // which whole numbers would lose.
        conversion.SetSaturation(*u / 100.0, *v / 100.0);
        Insist([&] { return m_device.ReapplyColorCorrection(); });
    }
    With(&Record::BayerConversion, [&](uint32_t mode) {
        if (mode != VY_BAYER_MODE_3) // most colour modes would get no image
            conversion.SetBayerConversionMode(mode);
    });
}

// Also called by FollowWithConversion, so it has to stay harmless when it runs more than once for
// the same record.
void ParameterApplier::SetGains()
{
    // A manual logarithmic response refuses gains; the mode that is wanted comes with the features.
    if (Get(&Record::LogMode) && Ask(VY_DEVICE_FEATURE_GET_LOG_MODE) == camera::feature::kLogModeManual)
        Send(VY_DEVICE_FEATURE_SET_LOG_MODE, camera::feature::kLogModeAutomatic);
    const auto gain = [&](auto member) {
        constexpr uint32_t kHighest = 100;
        // A missing gain becomes 101, which fails the check below just as a recorded gain above
        // 100 does. Both end as kKeep, so one test covers both cases.
        const uint32_t value = Get(member).value_or(kHighest + 1);
        return value <= kHighest ? value : kKeep;
    };
    const uint32_t master = gain(&Record::MasterGain), red = gain(&Record::RedGain);
    const uint32_t green = gain(&Record::GreenGain), blue = gain(&Record::BlueGain);
    // One call carries all four gains, with kKeep for those to be left alone. When all are kKeep
    // there is nothing to send.
    if (master != kKeep || red != kKeep || green != kKeep || blue != kKeep)
        Insist([&] { return m_sensor.SetHardwareGain(master, red, green, blue); });
}

void ParameterApplier::SetBoostAndShutter()
{
    const uint32_t boostBefore = m_sensor.GetGainBoost();
    With(&Record::GainBoost, [&](uint32_t on) { Insist([&] { return m_sensor.SetGainBoost(on); }); });
    // The sensor's own answers before and after are compared, not the record's value, so a boost
    // that was already set, or that didn't take effect, doesn't cause the timing to be set again.
    if (m_sensor.GetGainBoost() != boostBefore) // which makes the rows of some sensors longer
        SetTiming();
    With(&Record::GlobalShutter, [&](uint32_t on) { Insist([&] { return m_sensor.SetGlobalShutter(on); }); });
}

// ---- Exposure and gain

void ParameterApplier::SetAutomaticImage()
{
    if (!IsByWhitePixels()) // whose configuration waits for its area
        ConfigureAutomaticContrast();
    With(&Record::AutoFrameRate,
         [&](uint32_t on) { m_device.autoContrast.Enable(CAutoContrastCtrl::FrameRate, on != 0); });
}

// The camera's smaller set doesn't tell the control. Speed and gain's limit are those of the other one, and
// 0 while white pixels decide.
bool ParameterApplier::IsByWhitePixels() const
{
    // A recorded mode decides alone. Otherwise both speed and maximum gain must be there and be 0:
    // an empty optional never equals 0, so a record that lacks either one gives false.
    const auto mode = Get(&Record::AutoImageControlMode);
    return mode ? *mode == WhiteLevel
                : Get(&Record::BrightnessSpeed) == 0 && Get(&Record::BrightnessMaxGain) == 0;
}

void ParameterApplier::ConfigureAutomaticImage() const
{
    const Record& r = m_record;
    auto& controller = m_device.controls.GetAutoImageController();
    // Starts from the configuration in force, so whatever isn't assigned below is kept. Without
    // AutoImageControlMode that includes the channel, its mode, the granularity and the shortest
    // exposure.
    VY_PEAK_WHITE configuration = controller.GetConfiguration();
    configuration.area = {r.BrightnessAoiLeft, r.BrightnessAoiTop, r.BrightnessAoiWidth,
                          r.BrightnessAoiHeight};
    configuration.skip_frames = r.BrightnessSkipFramesFreerun;
    configuration.tolerance = r.BrightnessHysteresis;
    configuration.target = r.BrightnessReference;
    configuration.exposure_max = r.BrightnessMaxExposure;
    if (Get(&Record::AutoImageControlMode)) {
        configuration.channel = r.AutoImageControlWhiteChannel;
        configuration.exposure_min = r.AutoImageControlExposureMinimum;
        configuration.channel_mode = r.AutoImageControlWhiteChannelMode;
        configuration.granularity = r.AutoImageControlWhiteGranularity;
    }
    controller.SetConfiguration(configuration);
    controller.SetSubMode(r.BrightnessControlOnce);
    controller.SelectEvaluation(WhiteLevel);
    // The mode comes last, when area, limits and evaluation are in place. A single run needs the
    // controller on as well, so BrightnessControlOnce switches it on even with AutoExposure 0.
    controller.SetMode(r.AutoExposure != 0 || r.BrightnessControlOnce != 0);
}

bool ParameterApplier::IsBrightnessBySensor() const
{
    // One recorded switch is enough to decide: exposure 0 with no gain gives false, because an
    // empty optional doesn't equal 1. The functions running in the sensor are consulted only when
    // the record has neither.
    const auto exposure = Get(&Record::SensorAutoExposure), gain = Get(&Record::SensorAutoGain);
    return exposure || gain ? exposure == 1 || gain == 1
                            : RunningSensorFunctions(m_device) & kSensorBrightness;
}

void ParameterApplier::SwitchSensorAutomatic(uint32_t function, bool on)
{
    Insist([&] { return m_sensor.SetSensorAutoEnable(function, on); });
}

void ParameterApplier::ConfigureAutomaticContrast()
{
    using enum CAutoContrastCtrl::Channel;
    CAutoContrastCtrl& control = m_device.autoContrast;
    // The counterpart of WhiteLevel in ConfigureAutomaticImage: here the mean brightness is
    // evaluated.
    m_device.controls.GetAutoImageController().SelectEvaluation(MeanLevel);
    const OneOfTwoControls controls{m_sensor, IsBrightnessBySensor(), [this](auto set) { Insist(set); }};
    With(&Record::BrightnessReference, [&](uint32_t value) {
        // Exposure's reference stands for both channels in the comparison, and a change sets both
        // to the same value.
        controls.Change(value, control.GetReference(Exposure), &CSensorBase::GetSensorAutoReference,
                        &CSensorBase::SetSensorAutoReference, [&] {
                            control.SetReference(Exposure, value);
                            control.SetReference(Gain, value);
                        });
    });
    With(&Record::BrightnessSpeed, [&](uint32_t value) {
        controls.Change(value, control.GetSpeed(), &CSensorBase::GetSensorAutoSpeed,
                        &CSensorBase::SetSensorAutoSpeed, [&] { control.SetSpeed(value); });
    });
    With(&Record::BrightnessMaxGain, [&](uint32_t value) {
        controls.Change(value, control.GetMaximum(Gain), &CSensorBase::GetSensorAutoGainMax,
                        &CSensorBase::SetSensorAutoGainMax, [&] { control.SetMaximum(Gain, value); });
    });
    // A gain that is switched on stays only where the exposure has reached its limit.
    if (!controls.isBySensor)
        With(&Record::BrightnessMaxExposure, [&](double ms) { control.SetMaximum(Exposure, ms); });
    // The channels are enabled after reference, speed and limits, so that they don't begin to
    // regulate with the former ones.
    With(&Record::AutoExposure, [&](uint32_t on) { control.Enable(Exposure, on != 0); });
    With(&Record::AutoGain, [&](uint32_t on) { control.Enable(Gain, on != 0); });
    With(&Record::BrightnessHysteresis, [&](int32_t value) { control.SetHysteresis(value); });
    With(&Record::BrightnessControlOnce, [&](uint32_t on) { control.SetOnce(on != 0); });
}

// Without a limit the record has the longest exposure, which all of the timing has decided only now.
void ParameterApplier::SetExposureLimit()
{
    using enum CAutoContrastCtrl::Channel;
    const auto ms = Get(&Record::BrightnessMaxExposure);
    // With white pixels the limit is part of the controller's configuration, as exposure_max, and
    // isn't set here.
    if (!ms || IsByWhitePixels())
        return;
    CAutoContrastCtrl& control = m_device.autoContrast;
    const OneOfTwoControls controls{m_sensor, IsBrightnessBySensor(), [this](auto set) { Insist(set); }};
    if (!controls.isBySensor)
        control.SetMaximum(Exposure, 0); // it tells the longest exposure then
    // GetMaximum runs after the reset above, so the library's side of the comparison is the
    // longest exposure. If that is 40 ms and the record has 40, the limit stays 0 and goes on
    // following the timing; if the record has 20, both controls are limited to 20.
    controls.Change(*ms, control.GetMaximum(Exposure), &CSensorBase::GetSensorAutoExposureMax,
                    &CSensorBase::SetSensorAutoExposureMax, [&] { control.SetMaximum(Exposure, *ms); });
}

void ParameterApplier::SetSensorAutomatic()
{
    const auto enable = [&](uint32_t function, uint8_t Record::*member) {
        With(member, [&](uint32_t on) { SwitchSensorAutomatic(function, on != 0); });
    };
    // The frame rate comes before the return below, so sensors that regulate as one get this
    // switch too.
    enable(VY_AUTO_SET_SENSOR_RATE, &Record::SensorAutoFrameRate);
    if (m_sensor.Traits().regulatesAsOne)
        return;
    enable(VY_AUTO_SET_SENSOR_EXPOSURE, &Record::SensorAutoExposure);
    enable(VY_AUTO_SET_SENSOR_GAIN, &Record::SensorAutoGain);

    const auto master = Get(&Record::MasterGain);
    // Sends the manual master gain again once automatic gain has been switched off above. The
    // record must expressly have 0: a missing SensorAutoGain doesn't trigger it. The colour gains
    // are kept.
    if (m_sensor.Traits().keepsAutoGain && master && Get(&Record::SensorAutoGain) == 0)
        Insist([&] { return m_sensor.SetHardwareGain(*master, kKeep, kKeep, kKeep); });
}

void ParameterApplier::SetSensorBrightness()
{
    // Each bit of m_automaticFunctions admits its own setting, so a recorded value is passed over
    // where the bit isn't set.
    if (m_automaticFunctions & SensorCorrection)
        With(&Record::SensorBrightnessCorrection,
             [&](double value) { Insist([&] { return m_sensor->SetExposureCorrection(value); }); });
    if (m_automaticFunctions & SensorFaces)
        With(&Record::SensorBrightnessUseFdtAoi,
             [&](uint32_t on) { Insist([&] { return m_sensor->SetFaceMetering(on == 1); }); });
    if (m_automaticFunctions & SensorBacklight)
        With(&Record::SensorBacklightCompensation,
             [&](double value) { Insist([&] { return m_sensor.SetBacklight(&value); }); });
    // Anti-flicker depends on a different question to the sensor, not on the bits used above.
    if (m_sensor.GetSensorAutoSupportExt())
        With(&Record::AntiFlickerMode,
             [&](uint32_t mode) { Insist([&] { return m_sensor->SetAntiFlicker(mode); }); });
}

// ---- White balance

void ParameterApplier::SetAutomaticWhiteBalance()
{
    CAutoWBCtrl& control = m_device.autoWhiteBalance;
    // Getter and setter handle two values at once, so the one that the record lacks is taken from
    // the control. With only a first offset of 5 recorded and 2 and 3 in force, 5 and 3 are set.
    // With neither recorded, the control isn't touched.
    const auto setPair = [&](auto first, auto second, auto get, auto set) {
        const auto a = Get(first);
        const auto b = Get(second);
        double oldA = 0, oldB = 0;
        if (!a && !b)
            return;
        (control.*get)(&oldA, &oldB);
        const double newA = a ? *a : oldA, newB = b ? *b : oldB;
        (control.*set)(&newA, &newB);
    };
    setPair(&Record::AutoWbOffsetR, &Record::AutoWbOffsetB, &CAutoWBCtrl::GetOffsets,
            &CAutoWBCtrl::SetOffsets);
    setPair(&Record::AutoWbGainMin, &Record::AutoWbGainMax, &CAutoWBCtrl::GetGainRange,
            &CAutoWBCtrl::SetGainRange);
    With(&Record::AutoWbSpeed, [&](uint32_t value) { control.SetSpeed(value); });
    With(&Record::AutoWbHysteresis, [&](int32_t value) { control.SetHysteresis(value); });

    With(&Record::AutoWbType, [&](uint32_t kind) {
        if (IsWbKind(kind))
            control.SetKind(kind);
    });
    With(&Record::AutoWbRgbColorModel, [&](uint32_t model) {
        if (!IsColorModel(model))
            return;
        // The model goes to two places, the running control and the sensor's stored mode, which
        // have to stay in step. An unknown model changes neither.
        control.SetColorModel(model);
        m_sensor.StoreColorTemperatureMode(model);
    });
    With(&Record::AutoWbRgbColorTemperature,
         [&](uint32_t kelvin) { m_sensor.StoreColorTemperature(kelvin); });
    // Switched on after kind, model, speed and ranges, so that it starts with the record's values.
    With(&Record::AutoWhiteBalance, [&](uint32_t mode) {
        if (IsWbEnableMode(mode))
            control.EnableNoThrow(mode);
    });
    With(&Record::AutoWbOnce, [&](uint32_t on) { control.SetOnce(on != 0); });
}

// Must run after the automatic functions have been set, because it reads from the controls what is
// really enabled, not what the record asks for.
void ParameterApplier::FollowWithConversion()
{
    const CAutoContrastCtrl& contrast = m_device.autoContrast;
    const bool balances = m_device.autoWhiteBalance.IsEnabled();
    // White balance, exposure and gain each need the brightness measured, so one of them is
    // enough. An automatic frame rate alone doesn't count.
    const bool measures = balances || contrast.IsEnabled(CAutoContrastCtrl::Exposure) ||
                          contrast.IsEnabled(CAutoContrastCtrl::Gain);
    m_device.conversion.SetAutoBrightnessActive(measures);
    m_device.conversion.SetAutoWhiteBalanceActive(balances);
    // While white balance is running the gains are left to it; sending the recorded ones would
    // overwrite its work.
    if (!balances)
        SetGains(); // the end of an automatic white balance may have changed them
}
