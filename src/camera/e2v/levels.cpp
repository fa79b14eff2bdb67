// Gains, black level, gamma and test images of the e2v sensors.
#include "camera/e2v/e2v_sensor.h"

#include "camera/truncate.h"
#include "link/control.h"

#include <algorithm>

using camera::kKeep;

namespace e2v {

namespace {

// A stretch of the gains 0 to 100: a stage of the amplifier, and a digital gain of 1 + fine / 64 behind it.
struct GainStretch
{
    uint32_t first, last;
    uint32_t lastFine;
    uint32_t stage, boostedStage;
    uint32_t factor; // of the stage without boost

    // Grows evenly from 0 at the first gain to lastFine at the last. A stretch of a single gain
    // would divide by 0, hence the way out.
    double Fine(uint32_t gain) const
    {
        return last == first ? 0 : double(gain - first) * lastFine / (last - first);
    }
    uint32_t Percent(uint32_t gain) const { return camera::ToU32(factor * (1 + Fine(gain) / 64) * 100); }
};

// Rows must rise without gaps, as StretchOf takes the first whose last gain is not below the one
// sought. Each stretch ends just short of where the next begins: gain 32 gives 1 + 63 / 64, about
// 1.98, and gain 33 gives 2.
constexpr GainStretch kMasterGains[]{
    {0, 32, 63, 0, 2, 1},
    {33, 65, 31, 2, 4, 2},
    {66, 99, 21, 3, 5, 3},
    {100, 100, 0, 4, 7, 4},
};
constexpr GainStretch kColorGains[]{
    {0, 33, 63, 2, 2, 1},
    {34, 100, 63, 3, 3, 2},
};

const GainStretch* StretchOf(std::span<const GainStretch> stretches, uint32_t gain) // null above 100
{
    const auto found =
        std::ranges::find_if(stretches, [gain](const GainStretch& row) { return gain <= row.last; });
    return found != stretches.end() ? &*found : nullptr;
}

// Stage in the two upper bits, fine gain in the six below. Gain 50 is 16 steps into the second
// stretch: 16 * 63 / 66 is 15.3, so the byte is 3 << 6 | 15, or 207. The cut at 100 keeps
// StretchOf from returning null.
uint32_t ColorGainByte(uint32_t gain)
{
    gain = std::min(gain, 100u);
    const GainStretch& stretch = *StretchOf(kColorGains, gain);
    return stretch.stage << 6 | camera::ToU32(stretch.Fine(gain));
}

struct TestImage
{
    uint32_t image;
    uint16_t pattern;
};
constexpr TestImage kTestImages[]{
    {VY_TEST_IMAGE_OFF, 0x00},
    {VY_TEST_IMAGE_WHITE, 0x00}, // made in the pixels, not by the pattern
                                 // generator
    {0x10000000, 0x20},
    {0x20000000, 0x10},
    {VY_TEST_IMAGE_HORIZONTAL_RAMP, 0x30},
};

}

// ---- Gains

int E2vSensor::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    if (m_testImage != 0 || (*master != kKeep && !HasMasterGain()))
        return kNotSupported;
    if (!IsColor())
        *red = *green = *blue = 0;
    return Guarded([&] {
        WriteGains({*master, *red, *green, *blue});
        const auto either = [](uint32_t given, uint32_t old) { return given == kKeep ? old : given; };
        // Gains that were to be kept are filled in from the old ones, so that WriteTestPattern can
        // later write back a full set.
        m_gains = {either(*master, m_gains.master), either(*red, m_gains.red), either(*green, m_gains.green),
                   either(*blue, m_gains.blue)};
        if (*master != kKeep)
            ForEachFollowingArea([&](VY_SEQUENCE_AOI& area, const AreaRegisters&) { area.gain = *master; });
    });
}

// Stage from bit 8 up, fine gain below. Gain 50 lies in the second stretch with a fine gain of 17
// * 31 / 32, or 16.5: the word is 0x210 without boost and 0x410 with it. A gain above 100 gives 0.
uint32_t E2vSensor::GainWord(uint32_t gain) const
{
    const GainStretch* stretch = StretchOf(kMasterGains, gain);
    if (!stretch)
        return 0;
    return (m_gainBoost ? stretch->boostedStage : stretch->stage) << 8 | camera::ToU32(stretch->Fine(gain));
}

void E2vSensor::WriteGains(const Gains& gains)
{
    if (gains.master != kKeep && HasMasterGain())
        WriteMasterGain(gains.master);
    WriteColorGains(gains);
}

void E2vSensor::WriteMasterGain(uint32_t gain)
{
    const uint32_t word = MasterGainWord(gain);
    m_registers.WriteField(kMainArea.gain, word);
    if (keepSettings) // the further areas have just got theirs back
        return;
    ForEachFollowingArea([&](VY_SEQUENCE_AOI&, const AreaRegisters& registers) {
        m_registers.WriteField(registers.gain, word);
    });
}

void E2vSensor::WriteColorGains(const Gains& gains)
{
    if (!IsColor())
        return;
    // Red and blue share a register, red in the low byte. The one to be kept comes from the
    // shadow: with 0xC5A0 there, a new red byte of 0x80 makes 0xC580.
    const uint32_t old = m_registers.Shadow(BlueRedGains);
    if (gains.red != kKeep || gains.blue != kKeep) {
        const uint32_t red = gains.red == kKeep ? old & 0xFF : ColorGainByte(gains.red);
        const uint32_t blue = gains.blue == kKeep ? old >> 8 : ColorGainByte(gains.blue);
        m_registers.Write(BlueRedGains, blue << 8 | red);
    }
    if (gains.green != kKeep)
        m_registers.Write(GreenGains, ColorGainByte(gains.green) * 0x0101);
}

// Tells what a gain setting amounts to in percent and reads nothing from the sensor: 100 gives a
// master of 400. Above 100 the master is left as the caller had it.
int E2vSensor::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                               uint32_t* blue)
{
    if (const GainStretch* stretch = StretchOf(kMasterGains, gain))
        *master = stretch->Percent(gain);
    if (!IsColor())
        *red = *green = *blue = 100;
    else if (const GainStretch* stretch = StretchOf(kColorGains, gain))
        *red = *green = *blue = stretch->Percent(gain);
    return kSuccess;
}

int E2vSensor::SetGainBoost(uint32_t on)
{
    if (!HasMasterGain())
        return kNotSupported;
    // Has to change before the gain is written again, since the stage is picked by it. If that
    // write fails, the flag goes back.
    const bool before = std::exchange(m_gainBoost, on == 1);
    if (const int code = Guarded([&] { WriteMasterGain(MasterGainNow()); })) {
        m_gainBoost = before;
        return code;
    }
    return Guarded([&] {
        FollowGainBoost();
        WriteSequenceAreas(); // those with a gain of their own
    });
}

// ---- Black level and gamma

uint32_t E2vSensor::DefaultBlackLevel() const
{
    if (m_scansLine)
        return m_model.lineScanBlackLevel;
    return HasGlobalShutter() ? m_model.globalBlackLevel : m_model.rollingBlackLevel;
}

int E2vSensor::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 1;
    return Give(offset, DefaultBlackLevel());
}

int E2vSensor::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    // Before the sensor is set up, only the setting that is the default anyway is accepted, and
    // nothing is written.
    if (!m_initialised)
        return automatic == 1 && offset == DefaultBlackLevel() ? kSuccess : kNotSupported;
    return Guarded([&] {
        if (automatic != kKeep) {
            m_registers.Switch(Control, AutoBlackLevel, automatic == 1);
            m_autoBlackLevel = automatic == 1;
        }
        if (offset == kKeep)
            return;
        // Decided after the switch above, so one call can change both. The level without the
        // automatic is stored inverted: an offset of 10 becomes 245, and 255 becomes 0. The other
        // byte stays as it is.
        if (m_autoBlackLevel)
            m_registers.Change(BlackLevel, 0xFF00, BlackTarget(offset) << 8);
        else
            m_registers.Change(BlackLevel, 0x00FF, ~offset & 0xFF);
    });
}

int E2vSensor::SetHardwareGamma(uint32_t on)
{
    return Guarded([&] {
        m_registers.Change(ConversionTime, 0xFF, m_model.gammaWord);
        m_registers.Switch(Readout, Gamma, on == 1);
    });
}

// ---- Test images

int E2vSensor::GetSupportedTestImages(uint32_t* images)
{
    *images = 0;
    for (const TestImage& row : kTestImages)
        *images |= row.image;
    return kSuccess;
}

int E2vSensor::SetTestImage(uint32_t image, uint32_t)
{
    // WriteTestPattern relies on this check: it uses the row it finds without looking whether
    // there is one.
    if (!std::ranges::count(kTestImages, image, &TestImage::image))
        return kNotSupportedByCamera;
    return Guarded([&] {
        const CaptureHold hold(m_link);
        WriteTestImage(image);
        m_testImage = image;
        SendChangeTiming();
    });
}

// Gains would falsify a test image.
void E2vSensor::WriteTestPattern(uint32_t image)
{
    // m_gains still holds the gains from before, as SetHardwareGain refuses changes while a test
    // image is on, so switching the image off brings them back.
    WriteGains(image != 0 ? Gains{0, 0, 0, 0} : m_gains);
    m_registers.Change(Control, TestPattern,
                       std::ranges::find(kTestImages, image, &TestImage::image)->pattern);
}

}
