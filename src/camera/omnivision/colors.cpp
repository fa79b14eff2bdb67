// Gain, black level and what the sensor does to colours.
#include "camera/omnivision/ov5640.h"

#include "base/command_buffer.h"
#include "camera/feature_bits.h"
#include "camera/level_command.h"
#include "camera/omnivision/registers.h"
#include "camera/omnivision/start_tables.h"
#include "camera/register_list_file.h"

#include <algorithm>

using namespace camera::omnivision;

namespace camera {

namespace {

constexpr uint32_t kPercent = 100;
constexpr uint32_t kGainSteps = 110, kLowestGain = 16; // of the register

constexpr int32_t kSoftest = -2, kSharpest = 8;
constexpr uint8_t kSharpnessValues[]{7, 14, 21, 28, 35, 41, 48, 55, 62, 69, 76}; // from the softest on

constexpr int32_t kPalest = -100, kMostColorful = 155;
constexpr int32_t kUsualSaturation = 100; // of the registers

constexpr uint8_t kJpegScales[]{34, 30, 25, 21, 17,
                                13, 9,  5,  1}; // from level 1 on: the last compresses least
constexpr uint32_t kJpegLevels = std::size(kJpegScales);

enum Effect : uint32_t
{
    None,
    Sepia,
    Grey,
    Negative,
};

}

// ---- Gain and black level

int CCameraOmniOV5640::SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t)
{
    if (*master == kKeep)
        return kSuccess;
    *master = static_cast<uint32_t>(std::clamp(static_cast<int32_t>(*master), 0, int32_t{kPercent}));
    return Guarded([&] { ProgramGain(*master); });
}

void CCameraOmniOV5640::ProgramGain(uint32_t percent)
{
    m_registers.WriteRegisterBurst(reg::Gain, std::array<uint8_t, 2>{0, RegisterGain(percent)});
    m_set.gain = percent;
}

uint8_t CCameraOmniOV5640::RegisterGain(uint32_t percent)
{
    return static_cast<uint8_t>((percent * kGainSteps + kPercent / 2) / kPercent + kLowestGain);
}

uint32_t CCameraOmniOV5640::GainPercent(uint32_t registerGain)
{
    const uint32_t steps = std::max(registerGain, kLowestGain) - kLowestGain;
    return (steps * kPercent + kGainSteps / 2) / kGainSteps;
}

int CCameraOmniOV5640::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    const auto level = static_cast<uint8_t>(std::clamp(static_cast<int32_t>(offset), 0, 255));
    return Guarded([&] { m_registers.WriteRegister(reg::BlackLevel, level); });
}

int CCameraOmniOV5640::SetHardwareGamma(uint32_t on)
{
    return Guarded([&] { m_registers.WriteRegisterBits(reg::Processing, on ? 0xFF : 0, bits::GammaOn); });
}

// ---- Sharpness, saturation, effects, compression

int CCameraOmniOV5640::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return AnswerLevel(command, buffer, size, {m_set.sharpness, kSoftest, kSharpest},
                       [&](int32_t level) { SetSharpness(level); });
}

void CCameraOmniOV5640::SetSharpness(int32_t level)
{
    WriteTogether({{reg::Sharpness, kSharpnessValues[level - kSoftest]}});
    m_set.sharpness = level;
}

int CCameraOmniOV5640::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return AnswerLevel(command, buffer, size, {m_set.saturation, kPalest, kMostColorful},
                       [&](int32_t value) { SetSaturation(value); });
}

void CCameraOmniOV5640::SetSaturation(int32_t value)
{
    if (m_set.effect != Effect::Sepia) // has its colours there
        WriteSaturation(value);
    m_set.saturation = value;
}

void CCameraOmniOV5640::WriteSaturation(int32_t value)
{
    const auto factor = static_cast<uint8_t>(value + kUsualSaturation);
    WriteTogether({{reg::SaturationU, factor}, {reg::SaturationV, factor}});
}

int CCameraOmniOV5640::DeviceFeature(uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer word{buffer, size, kNullPointer};
    const auto tell = [&](uint32_t value) {
        word.Put(value);
        return int{kSuccess};
    };
    switch (command) {
    case VY_DEVICE_FEATURE_CAPS:
        return tell(feature::Jpeg | feature::Effect);
    case VY_DEVICE_FEATURE_GET_JPEG:
        return tell(m_set.jpegLevel);
    case VY_DEVICE_FEATURE_JPEG_DEFAULT:
        return tell(kUsualJpegLevel);
    case VY_DEVICE_FEATURE_JPEG_RANGE:
        word.PutRecord(VY_RANGE{1, kJpegLevels, 1});
        return kSuccess;
    case VY_DEVICE_FEATURE_SET_JPEG: {
        const uint32_t level = word.In();
        return Guarded([&] { SetJpegLevel(level); });
    }
    case VY_DEVICE_FEATURE_GET_EFFECT:
        return tell(m_set.effect);
    case VY_DEVICE_FEATURE_EFFECT_DEFAULT:
        return tell(Effect::None);
    case VY_DEVICE_FEATURE_SET_EFFECT: {
        const uint32_t effect = word.In();
        return Guarded([&] { SetEffect(effect); });
    }
    default:
        return kNotSupportedByCamera;
    }
}

void CCameraOmniOV5640::SetJpegLevel(uint32_t level)
{
    CheckRange(level, 1, kJpegLevels, 1);
    const uint8_t scale = kJpegScales[level - 1];
    m_registers.WriteRegisterList(
        {{reg::JpegScale, scale, bits::Scale}, {reg::JpegScale + 1, scale, bits::Scale}});
    m_set.jpegLevel = level;
}

void CCameraOmniOV5640::SetEffect(uint32_t effect)
{
    constexpr uint8_t kBits[]{0, bits::FixedColors, bits::Grey, bits::Negative};
    CheckRange(effect, Effect::None, Effect::Negative, 1);
    if (effect == Effect::Sepia)
        m_registers.WriteRegisterList({{reg::SaturationU, 0x40}, {reg::SaturationV, 0xA0}}); // its colours
    else if (m_set.effect == Effect::Sepia)
        WriteSaturation(m_set.saturation);
    m_registers.WriteRegisterBits(reg::Effects, kBits[effect], bits::AnyEffect);
    m_set.effect = effect;
}

// ---- Kinds of light

int CCameraOmniOV5640::GetColorTemperaturePresets(uint32_t* presets)
{
    *presets = 0;
    for (const ColorPreset& preset : kColorPresets)
        *presets |= preset.id;
    return kSuccess;
}

int CCameraOmniOV5640::ApplyColorTemperature(uint32_t preset)
{
    return Guarded([&] { ProgramColorPreset(preset); }) == kSuccess ? kSuccess : kFailure;
}

void CCameraOmniOV5640::ProgramColorPreset(uint32_t id)
{
    const auto preset = std::ranges::find(kColorPresets, id, &ColorPreset::id);
    Require(preset != kColorPresets.end(), kFailure);
    m_registers.WriteRegisterBurst(reg::LensShading, preset->lensShading);
    m_registers.WriteRegisterBurst(reg::ColorMatrix, kColorMatrix);
    m_set.colorPreset = id;
}

int CCameraOmniOV5640::SetColorTemperatureText(std::wstring path)
{
    std::vector<ListedRegister> listed;
    if (const int code = Guarded([&] { listed = ReadRegisterListFile(path); }); code != kSuccess)
        return code;
    std::vector<RegValue> list;
    for (const auto& [address, value] : listed)
        list.push_back({address, static_cast<uint8_t>(value)});
    return Guarded([&] { m_registers.WriteRegisterList(list); }) == kSuccess ? kSuccess : kFailure;
}

}
