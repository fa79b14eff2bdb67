// Color temperature, color correction and the color modes that concern the sensor.
#include "device/sensor/sensor_base.h"

#include "base/command_buffer.h"
#include "base/errors.h"
#include "device/automatic/color_temperature.h"
#include "device/automatic/light_color.h"
#include "device/device.h"
#include "img/color_mode_groups.h"

using camera::CCamera;
using camera::kKeep;

namespace {

// Single bits of the 64-bit pixel type mask: GetFormatMask fills such a mask and SetPixelFormat
// takes one bit of it, so the same constant serves as test and as request.
constexpr uint64_t kBayer8 = 1ull << 8, kBayer10 = 1ull << 16, kMono8 = 1ull << 55, kMono10 = 1ull << 57;

// The buffer is written only when the question could be answered.
int Answer(const CommandBuffer& buffer, auto question)
{
    // The caller's word is read first and handed on as the starting value, so the buffer counts as
    // input even for a pure question.
    uint32_t value = buffer.In();
    const int code = question(&value);
    if (code == kSuccess)
        buffer.Put(value);
    return code;
}

// YCbCr sensors count as well as Bayer ones. For the rest ColorTemperatureCommand ends with
// kNotSupported before it looks at the command.
bool IsColor(const SensorInfoRecord& info)
{
    return info.colour == VY_SENSOR_BAYER || info.colour == VY_SENSOR_YCBCR;
}

}

// ---- Color temperature

int CSensorBase::ColorTemperatureCommand(uint32_t command, void* buffer, uint32_t size)
{
    SensorInfoRecord info;
    if (int code = GetSensorInfo(&info); code != kSuccess)
        return code;
    if (!IsColor(info))
        return kNotSupported;
    // Either one hardware gain or one preset is enough to go on. The code of the question is kept
    // for command numbers beyond the last known one.
    uint32_t presets = 0;
    const int gate = camera->GetColorTemperaturePresets(&presets);
    if (!info.redGain && !info.greenGain && !info.blueGain && !presets)
        return kNotSupported;

    // Handled before the CommandBuffer is made, because here the buffer is a wide string and no
    // 32-bit word. The size is not passed on.
    if (command == VY_COLOR_TEMPERATURE_LOAD_PRESET)
        return buffer ? camera->SetColorTemperatureText(static_cast<const wchar_t*>(buffer))
                      : kInvalidParameter;
    // Numbers above the last command get the code of the presets question and leave the buffer
    // alone. A new command with a higher number needs this limit moved.
    if (command > VY_COLOR_TEMPERATURE_PRESET_DEFAULT)
        return gate;

    const CommandBuffer word{buffer, size, kNullPointer};
    const auto tell = [&](uint32_t value) { return word.Out<uint32_t>([&] { return value; }); };
    // Commands that the camera object answers go through here, those that m_colorTemperature or a
    // constant answers go through tell.
    const auto sensor = [&](Question<uint32_t> question) {
        return Answer(word, [&](uint32_t* out) { return (camera.get()->*question)(out); });
    };
    switch (command) {
    case VY_COLOR_TEMPERATURE_SET:
        return SetColorTemperature(word.In());
    case VY_COLOR_TEMPERATURE_SET_MODEL:
        return SetColorTemperatureModel(word.In());
    case VY_COLOR_TEMPERATURE_MODELS:
        return tell(ColorTemperature::AllColorModels);
    case VY_COLOR_TEMPERATURE_GET:
        return tell(m_colorTemperature->GetTemperature());
    case VY_COLOR_TEMPERATURE_GET_MODEL:
        return tell(m_colorTemperature->GetColorModel());
    case VY_COLOR_TEMPERATURE_MIN:
        return Answer(word, [&](uint32_t* out) { return m_colorTemperature->GetMinimumTemperature(out); });
    case VY_COLOR_TEMPERATURE_MAX:
        return tell(ColorTemperatureCtrl::kMaximum);
    case VY_COLOR_TEMPERATURE_INC:
        return tell(ColorTemperatureCtrl::kIncrement);
    case VY_COLOR_TEMPERATURE_DEFAULT:
        return tell(ColorTemperatureCtrl::kDefault);
    case VY_COLOR_TEMPERATURE_MODEL_DEFAULT:
        return tell(VY_COLOR_MODEL_SRGB_D50);
    case VY_COLOR_TEMPERATURE_SET_PRESET:
        return camera->ApplyColorTemperature(word.In());
    case VY_COLOR_TEMPERATURE_GET_PRESET:
        return sensor(&CCamera::GetColorTemperaturePreset);
    case VY_COLOR_TEMPERATURE_PRESETS:
        return sensor(&CCamera::GetColorTemperaturePresets);
    default:
        // The preset default itself ends here, as larger numbers have left above the switch.
        return sensor(&CCamera::GetColorTemperaturePresetDefault);
    }
}

int CSensorBase::SetColorTemperature(uint32_t kelvin)
{
    // The lower limit is asked each time since it can differ between color models, while the upper
    // one is a constant. Both ends are allowed values.
    uint32_t minimum = 0;
    if (int code = m_colorTemperature->GetMinimumTemperature(&minimum))
        return code;
    if (kelvin < minimum || kelvin > ColorTemperatureCtrl::kMaximum)
        return kInvalidParameter;
    // The temperature is stored only once the gains are set, so after a failure the old one is
    // still reported.
    if (int code = ApplyColorTemperatureGains(kelvin))
        return code;
    m_colorTemperature->SetTemperature(kelvin);
    return kSuccess;
}

int CSensorBase::SetColorTemperatureModel(uint32_t model)
{
    // Read before the model changes. If 2500 is set and the new model begins at 3000, 3000 is
    // stored and applied; the maximum needs no such test because it is the same for all models.
    uint32_t kelvin = m_colorTemperature->GetTemperature(), minimum = 0;
    if (int code = m_colorTemperature->SetColorModel(model))
        return code;
    if (int code = m_colorTemperature->GetMinimumTemperature(&minimum))
        return code;
    if (kelvin < minimum)
        m_colorTemperature->SetTemperature(kelvin = minimum);
    // Needed even if the temperature stays, since another model gives other gains for it.
    return ApplyColorTemperatureGains(kelvin);
}

int CSensorBase::ApplyColorTemperatureGains(uint32_t kelvin)
{
    std::array<uint32_t, 3> factors{}; // percent
    if (int code = m_colorTemperature->ComputeGains(kelvin, &factors[0], &factors[1], &factors[2]);
        code != kSuccess)
        return code;
    // The first argument of SetHardwareGain stays kKeep too, so nothing but the three color gains
    // can change here.
    std::array<uint32_t, 3> gains{kKeep, kKeep, kKeep};
    for (uint32_t i = 0; i < 3; ++i) {
        uint32_t fromTop = kKeep, fromBottom = kKeep;
        // Counts on the factor commands for red, green and blue having consecutive numbers in the
        // order of factors.
        FindGainStep(VY_GAIN_FACTOR_GET_RED + i, static_cast<int32_t>(factors[i]), &fromTop, &fromBottom);
        gains[i] = fromBottom; // a factor out of reach leaves its color
    }
    return SetHardwareGain(kKeep, gains[0], gains[1], gains[2]);
}

int CSensorBase::GetColorTemperatureMode(uint32_t* mode)
{
    *mode = m_colorTemperature->GetColorModel();
    return kSuccess;
}

// Only remembers the value: no range check and no new gains, unlike SetColorTemperature.
void CSensorBase::StoreColorTemperature(uint32_t kelvin)
{
    m_colorTemperature->SetTemperature(kelvin);
}

void CSensorBase::StoreColorTemperatureMode(uint32_t mode)
{
    m_colorTemperature->SetColorModelValue(mode);
}

int CSensorBase::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    *kind = 0;
    return camera->GetColorCorrectionMatrix(kind, sets);
}

void CSensorBase::GetDefaultProcessingValues(uint32_t* first, uint32_t* second, uint32_t* gammaPercent) const
{
    *first = 100;
    *second = 215;
    *gammaPercent = 100;
}

// ---- Color modes

int CSensorBase::ApplyColorModeToSensor(uint32_t colorMode, uint32_t converter)
{
    // The sensor's output comes first and the link's converter last, so a failure on the way
    // leaves the link with its old converter.
    if (int code = camera->SetOutputFormat(colorMode, converter); code != kSuccess)
        return code;
    // Only another converter for the mode in force renews the timing here. A change of the mode
    // itself gets it in SetColorModeHook.
    if (Traits().timingFollowsFormat && colorMode == m_base.link.colorMode) {
        if (converter == VY_CONVERTER_JPEG)
            settings.pixelClock = m_base.link.GetPixelClock();
        const double fps = GetFrameRate();
        // The negated form refuses NaN along with zero and negative rates.
        if (!(fps > 0))
            return kInvalidParameter;
        m_base.link.SetFrameRate(fps);
    }
    if (BinsColorOnBoard()) {
        const bool inCamera =
            converter == VY_CONVERTER_CAMERA && m_base.link.IsDirectColorMode(m_base.link.colorMode);
        // Called with false as well, so the suspension ends as soon as one of the conditions no
        // longer holds.
        SuspendHotPixelCorrection(m_color && geometry.binning.mode != 0 && inCamera);
    }
    return m_base.link.SetConverter(colorMode, converter);
}

int CSensorBase::SetColorModeHook(uint32_t colorMode)
{
    if (Traits().timingFollowsFormat) {
        const int code = camera->SetColorMode(colorMode);
        // The timing is applied even if the camera has refused the mode, and only then is the code
        // looked at. The link takes the mode after success alone.
        ApplyTiming(GetFrameRate());
        if (code != kSuccess)
            return code;
    }
    return m_base.link.SetColorMode(colorMode);
}

int CSensorBase::ForwardColorModeToCamera(uint32_t colorMode, uint32_t converter)
{
    const int code = camera->FollowColorMode(colorMode, converter);
    const int clocked = code == kSuccess ? FollowDeviceClock() : code;
    FollowExposureWithFlash(); // other pixels may take another time
    return clocked;
}

int CSensorBase::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    camera->ColorConverter(colorMode, converters);
    return kSuccess;
}

int CSensorBase::GetPixelTypes(uint64_t* pixelTypes)
{
    *pixelTypes = 0;
    return camera->GetPixelTypes(pixelTypes);
}

int CSensorBase::ApplyPixelFormat(uint64_t pixelType)
{
    // The first failing step ends the sequence and gives the result, so a refused format leaves
    // the stored clock and the area untouched.
    return Guarded([&] {
        Check(camera->SetPixelFormat(pixelType));
        uint32_t clock = 0;
        // kNotSupported means that the camera does not tell its clock, and the stored one stays.
        // Other failures are reported.
        if (const int known = camera->GetDeviceClockFrequency(&clock); known != kNotSupported) {
            Check(known);
            settings.pixelClock = clock;
        }
        Check(RenewForgottenArea());
    });
}

// Deep modes get 10 bits from the sensor, others don't.
int CSensorBase::SelectPixelFormatForColourMode()
{
    uint64_t available = 0;
    SensorInfoRecord info;
    if (!m_base.link.GetFormatMask(&available, false))
        return kFailure;
    if (int code = GetSensorInfo(&info); code != kSuccess)
        return code;
    // Without a 10-bit format there is nothing to choose between, which is no error.
    if (!(available & (kBayer10 | kMono10)))
        return kSuccess;
    const bool deep = camera::IsDeepMode(m_base.link.colorMode);
    // Sensors that are not Bayer, YCbCr included, are asked for a mono format. A Bayer sensor in a
    // deep mode wants bit 16, otherwise bit 8.
    const uint64_t wanted =
        info.colour == VY_SENSOR_BAYER ? (deep ? kBayer10 : kBayer8) : (deep ? kMono10 : kMono8);
    return available & wanted ? ApplyPixelFormat(wanted) : kSuccess;
}
