// What a Tb3 camera does to its pixels: analog gain and black level in the front end, then in the timing core
// color gains, the lookup table, or a test image in their place.
#include "camera/tb3/tb3_camera.h"

#include "camera/truncate.h"

#include <algorithm>
#include <cmath>

namespace camera {

namespace {

namespace t3 = ccd::t3;

constexpr double kGainHeadroom = 12.0; // the greatest master gain lies about that much above the least

enum class Sensors
{
    All,
    Mono,
    Color,
};

struct TestImage
{
    uint32_t image;
    Sensors sensors;
    uint32_t type; // of the core's generator
    bool moves;
};

// Those that the C interface has no name for.
constexpr uint32_t kStillRamp = 0x20, kMovingStripes = 0x100;
constexpr uint32_t kFirstOwnPattern = 0x400000, kSecondOwnPattern = 0x800000;

constexpr TestImage kTestImages[]{
    {VY_TEST_IMAGE_OFF, Sensors::All, 0, false},
    {VY_TEST_IMAGE_WHITE, Sensors::All, 5, false},
    {VY_TEST_IMAGE_BLACK, Sensors::All, 6, false},
    {kStillRamp, Sensors::Mono, 0, false},
    {VY_TEST_IMAGE_COLOR_STRIPES, Sensors::Color, 1, false},
    {VY_TEST_IMAGE_MOVING_RAMP, Sensors::Mono, 0, true},
    {kMovingStripes, Sensors::Color, 1, true},
    {kFirstOwnPattern, Sensors::All, 3, false},
    {kSecondOwnPattern, Sensors::All, 4, false},
};

bool IsOffered(const TestImage& test, bool color)
{
    return test.sensors != (color ? Sensors::Mono : Sensors::Color);
}

// The raw value that lies so many percent into the gain's range.
uint32_t RawGainAt(const MappedRegisterDescriptor& gain, double percent)
{
    return gain.rawMinimum + ToU32(percent / 100.0 * (gain.rawMaximum - gain.rawMinimum) + 0.5);
}

}

// ---- Gain

uint32_t CCameraTb3::DefaultRawGainCap() const
{
    constexpr double kGreatestFactor = 12.062726176115802, kPercentPerNeper = 32.341526520051744;
    return RawGainAt(m_config.masterGain, std::log(kGreatestFactor) * kPercentPerNeper);
}

void CCameraTb3::ApplyGainDefaults()
{
    m_masterGain = {m_registers, m_config.masterGain};
    m_masterGain.SetRawMaximum(DefaultRawGainCap());
    m_masterGain.ApplyDefault();

    m_colorGains = {
        {m_registers, m_config.redGain},
        {m_registers, m_config.greenGain},
        {m_registers, m_config.blueGain},
    };
    if (IsColorSensor()) {
        const ColorCorrectionSet& balance = m_config.colourSettings[0];
        m_colorGains[0].SetDefault(balance.red);
        m_colorGains[1].SetDefault(balance.green);
        m_colorGains[2].SetDefault(balance.blue);
    }
}

// The calibration tells from which gain on the sensor reaches white; the greatest gain moves along.
void CCameraTb3::SetLowestRawGain(uint32_t raw)
{
    const uint32_t gain = m_masterGain.GetValue();
    m_masterGain.SetRawMinimum(raw);

    const MappedRegisterDescriptor& full = m_config.masterGain;
    const double scale = m_config.sensor.gainCurveScale, rate = m_config.sensor.gainCurveRate;
    const double lowest = raw;
    const double least =
        std::exp((lowest - full.rawMinimum) * lowest / (full.rawMaximum - full.rawMinimum) * rate);
    const double greatest = ((least * scale + 1.0) / 100.0 + kGainHeadroom) * 100.0 / scale - 5.0;
    m_masterGain.SetRawMaximum(RawGainAt(full, std::log(greatest) * (1.0 / rate)));
    m_masterGain.SetValue(gain);
}

int CCameraTb3::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = m_masterGain.GetDefault();
    *red = m_colorGains[0].GetDefault();
    *green = m_colorGains[1].GetDefault();
    *blue = m_colorGains[2].GetDefault();
    return kSuccess;
}

int CCameraTb3::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    const auto set = [](Register::CMappedRegisterT3& gain, uint32_t value) {
        if (value != kKeep)
            gain.SetValue(value);
    };
    return Guarded([&] {
        if (IsColorSensor()) {
            set(m_colorGains[0], *red);
            set(m_colorGains[1], *green);
            set(m_colorGains[2], *blue);
        }
        set(m_masterGain, *master);
    });
}

// The same curve for all models.
int CCameraTb3::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                uint32_t* blue)
{
    const MappedRegisterDescriptor& full = m_config.masterGain;
    const double percent = double(gain) * m_masterGain.GetRawSpan() / (full.rawMaximum - full.rawMinimum);
    *master = ToU32(std::exp(percent * 0.03099) * 99.0 + 0.5) + 1;
    *red = *green = *blue = 4 * gain + 100;
    return kSuccess;
}

// ---- Black level

int CCameraTb3::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    return Guarded([&] {
        if (automatic != kKeep) {
            Require(automatic == 1);
            m_registers.Write(t3::CLAMP_ENABLE, 1);
        }
        if (offset != kKeep) {
            Require(offset == 0 || !IsColorSensor(), kNotSupported);
            m_blackLevel.SetValue(offset);
        }
    });
}

int CCameraTb3::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 1;
    return Give(offset, m_blackLevel.GetDefault());
}

int CCameraTb3::GetBlackLevelCaps(uint32_t* bits)
{
    return Give(bits, IsColorSensor() ? 0 : kBlackLevelCanChange);
}

// ---- Color, format, lookup table

int CCameraTb3::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    return Give(kind, m_config.GetColorCorrections(sets));
}

int CCameraTb3::SetPixelFormat(uint64_t pixelType)
{
    return Guarded([&] {
        m_format->SelectFormat(pixelType);
        SizeTestImage();
    });
}

int CCameraTb3::SetHardwareLut(uint32_t on, uint32_t load, const int16_t* table, uint32_t entries)
{
    return Guarded([&] {
        if (load) {
            Require(table, kFailure);
            Require(entries <= t3::kLutEntries);
            LoadLut({table, entries & ~1u});
        }
        m_registers.Write(t3::LUT_ON, on);
    });
}

// Into a bank that is neither in use nor about to be, so that no image meets half a table.
void CCameraTb3::LoadLut(std::span<const int16_t> table) const
{
    const uint32_t active = m_registers.ReadNow(t3::ACTIVE_LUT_BANK);
    const uint32_t selected = m_registers.Read(t3::LUT_BANK);
    uint32_t bank = 0;
    while (bank == active || bank == selected)
        ++bank;
    for (uint32_t entry = 0; entry < table.size(); ++entry)
        m_registers.Write(t3::HPP_LUT(bank, entry), table[entry] & t3::kLutValueMask);
    m_registers.Write(t3::LUT_BANK, bank);
}

// ---- Test images

int CCameraTb3::GetSupportedTestImages(uint32_t* images)
{
    *images = 0;
    for (const TestImage& test : kTestImages)
        *images |= IsOffered(test, IsColorSensor()) ? test.image : 0;
    return kSuccess;
}

// Those in color are shown without the color gains.
int CCameraTb3::SetTestImage(uint32_t image, uint32_t)
{
    return Guarded([&] {
        const TestImage* test = std::ranges::find(kTestImages, image, &TestImage::image);
        Require(test != std::end(kTestImages) && IsOffered(*test, IsColorSensor()));
        const bool inColor = test->sensors == Sensors::Color;
        if (!inColor) {
            for (auto& gain : m_colorGains)
                gain.Reapply();
        }
        m_registers.Write({{t3::IMG_GEN_TYPE, test->type}, {t3::IMG_GEN_STYPE, inColor}});
        SizeTestImage();
        m_registers.Write({
            {t3::IMG_GEN_ON, image != VY_TEST_IMAGE_OFF},
            {t3::IMG_GEN_ONGO, test->moves},
        });
        if (inColor) {
            for (uint32_t gain : {t3::GAIN_RED, t3::GAIN_GREEN, t3::GAIN_BLUE})
                m_registers.Write(gain, t3::kGainOfOne);
        }
    });
}

// Its samples have to be as large as those of the images.
void CCameraTb3::SizeTestImage() const
{
    m_registers.Write(t3::IMG_GEN_SIZE, m_registers.Read(t3::PP_PIXEL_DEPTH) != 0);
}

}
