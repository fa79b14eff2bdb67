#include "camera/classic/micron_soc.h"

#include "link/control.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr uint32_t kPlaces = 9;
constexpr uint32_t kStageBits = 0x0380, kColorBits = 0x007F, kLastStageBit = 0x0080, kBoost = 0x0400;

uint32_t ColorGain(uint32_t gain)
{
    return std::min(gain + 38, kColorBits);
}

}

MicronSocSensor::MicronSocSensor(uint16_t sensorId, CDriverBase& device, const MicronModel& model,
                                 const Levels& levels)
    : MicronSensor(sensorId, device, model), m_levels(levels)
{
}

// Whatever fails, the first page is selected again.
int MicronSocSensor::RunOnSecondPage(std::initializer_list<Chip::Step> program)
{
    constexpr uint8_t kPage = 0xF0;
    int code = m_chip.Write(kPage, 1);
    if (code == kSuccess)
        code = m_chip.Run(program);
    const int back = m_chip.Write(kPage, 0);
    return code != kSuccess ? code : back;
}

int MicronSocSensor::MirrorColumns(bool mirrored)
{
    constexpr uint16_t kMirrorsColumns = 0x0002;
    const CaptureHold hold(m_device.link);
    return m_chip.Modify(ReadMode, kMirrorsColumns, mirrored ? kMirrorsColumns : 0);
}

// ---- Gain

MicronSocSensor::MasterStep MicronSocSensor::StepOf(uint32_t masterGain) const
{
    const uint32_t step = masterGain / m_levels.gainsPerStep;
    const uint32_t stage = std::min(step / kPlaces, 2u);
    return {stage, step - stage * kPlaces};
}

int MicronSocSensor::WriteMasterGain(uint32_t gain)
{
    constexpr uint32_t kStages[]{0x0000, 0x0080, 0x0180};
    constexpr uint8_t kPlaceCodes[]{0xD7, 0xC7, 0xC8, 0xB8, 0xB9, 0xA9, 0xAA, 0x9A, 0x9B};
    const auto [stage, place] = StepOf(gain);
    uint16_t red = 0, green = 0, blue = 0;
    int code = m_chip.Read(RedGain, &red);
    if (code == kSuccess)
        code = m_chip.Read(GreenGain1, &green);
    if (code == kSuccess)
        code = m_chip.Read(BlueGain, &blue);
    if (code != kSuccess)
        return code;
    const auto staged = [bits = kStages[stage]](uint32_t value) { return (value & ~kStageBits) | bits; };
    code = staged(red) == staged(green) && staged(green) == staged(blue)
               ? m_chip.Write(AllGains, staged(red))
               : m_chip.Run({{GreenGain1, staged(green)},
                             {GreenGain2, staged(green)},
                             {RedGain, staged(red)},
                             {BlueGain, staged(blue)}});
    return code == kSuccess ? m_chip.Write(AnalogGain, kPlaceCodes[std::min(place, kPlaces - 1)]) : code;
}

// Both greens are to be in the same stage.
int MicronSocSensor::WriteGreenGain(uint32_t gain)
{
    uint16_t first = 0;
    int code = m_chip.Read(GreenGain1, &first);
    if (code == kSuccess)
        code = m_chip.Write(GreenGain1, (first & ~kColorBits) | ColorGain(gain));
    return code == kSuccess ? m_chip.Modify(GreenGain2, kColorBits, ColorGain(gain) | (first & kLastStageBit))
                            : code;
}

int MicronSocSensor::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                     uint32_t)
{
    using camera::kKeep;
    int code = *master != kKeep ? WriteMasterGain(*master) : kSuccess;
    if (IsColor()) {
        if (code == kSuccess && *red != kKeep)
            code = m_chip.Modify(RedGain, kColorBits, ColorGain(*red));
        if (code == kSuccess && *green != kKeep)
            code = WriteGreenGain(*green);
        if (code == kSuccess && *blue != kKeep)
            code = m_chip.Modify(BlueGain, kColorBits, ColorGain(*blue));
    }
    return FinishGains(code, {master, red, green, blue});
}

int MicronSocSensor::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                     uint32_t* blue)
{
    const auto [stage, place] = StepOf(gain);
    const double position = 1.0 + 0.1 * place + 0.9 * stage;
    *master =
        static_cast<uint32_t>(100 * (m_levels.gainScale * std::exp(m_levels.gainGrowth * position) + 0.05));
    *red = *green = *blue = gain <= 90 ? static_cast<uint32_t>(100 + 2.33 * gain + 0.5) : 310;
    return kSuccess;
}

int MicronSocSensor::SetGainBoost(uint32_t on)
{
    if (!IsColor())
        return on == 1 ? kNotSupportedByCamera : kSuccess;
    const auto boost = [on](uint8_t address) {
        return Chip::Step::Modify(address, kBoost, on == 1 ? kBoost : 0);
    };
    return m_chip.Run({boost(RedGain), boost(GreenGain1), boost(GreenGain2), boost(BlueGain)});
}

// ---- Black level

int MicronSocSensor::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    constexpr uint32_t kManual = 0x0400;
    if (offset > 255)
        return kInvalidParameter;
    const uint32_t level = kManual | (offset / 2 + m_levels.leastBlackLevel);
    const int code = m_testImage == VY_TEST_IMAGE_WHITE ? kSuccess : m_chip.Write(BlackLevel, level);
    if (code == kSuccess)
        m_blackLevel = static_cast<uint16_t>(level);
    return code;
}
