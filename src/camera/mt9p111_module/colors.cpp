// Gain, black level and what the module does to colours.
#include "camera/mt9p111_module/mt9p111.h"

#include "camera/level_command.h"
#include "camera/mt9p111_module/color_presets.h"
#include "camera/register_list_file.h"
#include "camera/truncate.h"
#include "link/control.h"

#include <algorithm>

using namespace mt9p111;

namespace {

constexpr int32_t kSoftest = -2, kSharpest = 8;
constexpr uint8_t kSharpnessValues[]{0, 1, 2, 3, 4, 5, 6, 7, 9, 10, 11}; // from the softest on

constexpr int32_t kPalest = -100, kMostColorful = 155;

constexpr uint16_t kJpegScales[]{0xFFFF, 0x8000, 0x6000, 0x5000, 0x4000,
                                 0x3000, 0x2000, 0x1000, 0x0800}; // from level 1 on

constexpr uint32_t kSepia = 1, kSolarized = 4; // effects
constexpr uint8_t kEffectValues[]{0, 2, 1, 3, 0};

constexpr uint16_t kWithColorPresets = 523;

}

uint32_t GainCode(uint32_t gain)
{
    return camera::ToU32(gain * 4.32 + 76);
}

// ---- Levels

int MT9P111::SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t)
{
    if (*master == camera::kKeep)
        return kSuccess;
    return Guarded([&] {
        m_registers.Write(reg::ManualGain, GainCode(*master));
        m_set.gain = *master;
    });
}

int MT9P111::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const double g = gain;
    *master = camera::ToU32((g * 0.04125 - g * g * 0.000198 + 1) * 100);
    *red = *green = *blue = 100;
    return kSuccess;
}

int MT9P111::SetDigitalGain(uint32_t gain)
{
    return Guarded([&] { ProgramDigitalGain(gain); });
}

void MT9P111::ProgramDigitalGain(uint32_t gain)
{
    constexpr uint32_t kLeast = 1, kMost = 1023;
    const uint32_t possible = std::clamp(gain, kLeast, kMost);
    m_registers.Write(reg::DigitalGain, possible);
    m_set.digitalGain = possible;
}

int MT9P111::GetDigitalGain(uint32_t* gain, bool refresh)
{
    const int code =
        refresh ? Guarded([&] { m_set.digitalGain = m_registers.Read(reg::DigitalGain); }) : int{kSuccess};
    return Give(gain, m_set.digitalGain, code);
}

int MT9P111::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    constexpr uint32_t kMost = 255, kMostOfRegister = 65;
    if (offset > kMost)
        return kInvalidParameter;
    const uint32_t level = offset * kMostOfRegister / kMost;
    return Guarded([&] { m_registers.Write(reg::BlackLevel, level << 8 | level); });
}

// ---- Processing

int MT9P111::SetHardwareGamma(uint32_t on)
{
    constexpr uint32_t kGamma = 0x0080;
    const CaptureHold hold(m_device.link);
    return Guarded([&] { m_registers.Modify(reg::Processing, kGamma, on == 1 ? kGamma : 0); });
}

int MT9P111::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return camera::AnswerLevel(command, buffer, size, {m_set.sharpness, kSoftest, kSharpest},
                               [&](int32_t level) {
                                   m_registers.Run({
                                       Byte(reg::Sharpness, kSharpnessValues[level - kSoftest]),
                                       Byte(reg::SharpnessThreshold, 0),
                                   });
                                   m_set.sharpness = level;
                               });
}

int MT9P111::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return camera::AnswerLevel(
        command, buffer, size, {m_set.saturation, kPalest, kMostColorful}, [&](int32_t value) {
            const auto level = static_cast<uint32_t>(value - kPalest);
            m_registers.Run({Byte(reg::Saturation, level), Byte(reg::SaturationLimit, level)});
            m_set.saturation = value;
        });
}

void MT9P111::ProgramJpegLevel(uint32_t level)
{
    const uint32_t scale = kJpegScales[level - 1];
    m_registers.Run(
        {{reg::JpegScale, scale}, {reg::JpegScalePreview, scale}, {reg::JpegScaleCapture, scale}});
}

void MT9P111::ProgramEffect(uint32_t effect)
{
    Require(effect < std::size(kEffectValues));
    const CaptureHold hold(m_device.link);
    const uint32_t level = effect == kSolarized ? 3 : 0;
    m_registers.Run(
        {{reg::EffectLevel1, level}, {reg::EffectLevel2, level}, {reg::Effect, kEffectValues[effect]}});
    if (effect == kSepia)
        m_registers.Write(reg::EffectTint, 0xE617);
    m_set.effect = effect;
}

// ---- The kind of light

int MT9P111::GetColorTemperaturePresets(uint32_t* presets)
{
    return m_sensorId == kWithColorPresets ? Give(presets, kColorPresets) : Give(presets, 0, kNotSupported);
}

int MT9P111::GetColorTemperaturePreset(uint32_t* preset)
{
    return m_sensorId == kWithColorPresets ? Give(preset, m_set.colorPreset) : int{kNotSupported};
}

int MT9P111::GetColorTemperaturePresetDefault(uint32_t* preset)
{
    return m_sensorId == kWithColorPresets ? Give(preset, kUsualColorPreset) : int{kNotSupported};
}

int MT9P111::ApplyColorTemperature(uint32_t preset)
{
    if (m_sensorId != kWithColorPresets)
        return kNotSupported;
    const std::vector<Chip::Step> list = ColorPreset(preset);
    if (list.empty())
        return kFailure;
    return Guarded([&] {
        ApplyRegisterList(list);
        m_set.colorPreset = preset;
    });
}

int MT9P111::SetColorTemperatureText(std::wstring path)
{
    if (m_sensorId != kWithColorPresets)
        return kNotSupported;
    return Guarded([&] {
        std::vector<Chip::Step> list;
        for (const auto& [address, value] : camera::ReadRegisterListFile(path))
            list.push_back({address, value});
        ApplyRegisterList(list);
    });
}

// The correction rests meanwhile, and goes on whatever has failed.
void MT9P111::ApplyRegisterList(std::span<const Chip::Step> list)
{
    constexpr uint32_t kShading = 0x0008;
    const CaptureHold hold(m_device.link);
    m_registers.Modify(reg::Processing, kShading, 0);
    const int written = Guarded([&] { m_registers.Run(list); });
    m_registers.Modify(reg::Processing, 0, kShading);
    Check(written);
}
