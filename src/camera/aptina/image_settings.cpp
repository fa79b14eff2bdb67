// Gain, color, black level, test images and the sensor's own correction of defects.
#include "camera/aptina/aptina1590.h"
#include "camera/aptina/gain_code.h"

#include "camera/truncate.h"

#include <algorithm>

namespace camera::aptina {

namespace {

constexpr uint32_t kHighestGain = 100;

constexpr double ColorFactor(uint32_t gain)
{
    return 1 + 0.03 * gain;
}

constexpr ColorCorrectionSet kLvdsColors{
    .matrix = {1.3298279007515192, -0.3235973268817804, -0.006230573869739052, //
               -0.2724388666166805, 1.370517894786883, -0.09807902817020252,   //
               0.07969719753399303, -1.1166911646112605, 2.0369939670772674},
    .red = 14,
    .green = 0,
    .blue = 32,
};
constexpr ColorCorrectionSet kLvdsColorsWithoutGains{
    .matrix = {1.209796029949339, -0.474709796594212, 0.2649137666448727,   //
               0.02865302500269797, 0.7671672674157557, 0.2041797075815463, //
               0.20959086659574314, -0.7868097012318671, 1.577218834636124},
};
constexpr ColorCorrectionSet kMipiColors{
    .matrix = {1.4227312274504915, -0.24720350201695618, -0.1755277254335354,  //
               -0.3348384682950275, 1.3500470781517184, -0.015208609856690923, //
               -0.027346378169689253, -0.5806595353134989, 1.608005913483188},
    .red = 23,
    .green = 0,
    .blue = 31,
};

// Test images that the C interface has no name for. The last three have a value.
enum TestImage : uint32_t
{
    ColorBars = 0x400,
    FadingBars = 0x2000,
    RedPixels = 0x1000000,
    GreenPixels = 0x2000000,
    BluePixels = 0x4000000,
};
constexpr uint32_t kWithValue = RedPixels | GreenPixels | BluePixels;

}

// ---- Gain and color

int CCameraAptina1590::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const ColorCorrectionSet& colors = m_onMipi ? kMipiColors : kLvdsColors;
    *master = 0;
    *red = colors.red;
    *green = colors.green;
    return Give(blue, colors.blue);
}

int CCameraAptina1590::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets[0] = sets[2] = m_onMipi ? kMipiColors : kLvdsColors;
    if (!m_onMipi)
        sets[1] = kLvdsColorsWithoutGains;
    return Give(kind, 0x105);
}

int CCameraAptina1590::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                       uint32_t* blue)
{
    if (gain > kHighestGain)
        return kInvalidParameter;
    const GainSteps& steps = m_onMipi ? StepsOnMipi() : StepsOnLvds();
    *master = ToU32(steps[gain].Factor() * 100 + 0.5);
    *red = *green = ToU32(ColorFactor(gain) * 100 + 0.5);
    return Give(blue, *red);
}

int CCameraAptina1590::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                       uint32_t)
{
    return Apply([&] {
        Gains& gains = m_set.gains;
        const auto take = [](uint32_t& kept, uint32_t* given) {
            kept = *given = *given == kKeep ? kept : std::min(*given, kHighestGain);
        };
        take(gains.master, master);
        take(gains.red, red);
        take(gains.green, green);
        take(gains.blue, blue);
        ProgramGains();
    });
}

void CCameraAptina1590::ProgramGains()
{
    const Gains& gains = m_set.gains;
    const GainCode master = (m_onMipi ? StepsOnMipi() : StepsOnLvds())[gains.master];
    const double red = ColorFactor(gains.red), green = ColorFactor(gains.green),
                 blue = ColorFactor(gains.blue);
    if (!m_onMipi) {
        // The amplifier's bias, as the sensor's maker wants it for low, high and the highest gains.
        constexpr uint32_t kBias[][3]{
            {0x7386, 0x0F04, 0x0C0C}, {0x7586, 0x1E1E, 0x0708}, {0x7586, 0x1919, 0x0708}};
        const auto& [first, second, third] = kBias[master.coarse < 4 ? 0 : master.digital < 128 ? 1 : 2];
        WriteAtOnce({{0x3ED2, 0x449D},
                     {0x3EE0, 0x1558},
                     {0x3EDC, 0x01C9},
                     {0x3EC8, 0x0074},
                     {0x3ED8, 0x60A0},
                     {0x3ECC, first},
                     {0x3F1A, second},
                     {0x3F44, third},
                     {reg::MasterGain, master.Word()}});
    }
    if (m_set.boardMultipliesColors)
        return Check(m_link.SetFirmwareRgbGains(red, green, blue));
    WriteAtOnce({{reg::MasterGain, master.Word()},
                 {reg::RedGain, master.Times(red).Word()},
                 {reg::GreenOfRedGain, master.Times(green).Word()},
                 {reg::GreenOfBlueGain, master.Times(green).Word()},
                 {reg::BlueGain, master.Times(blue).Word()}});
}

// ---- Black level

int CCameraAptina1590::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 1;
    return Give(offset, 0);
}

int CCameraAptina1590::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    if (automatic == 0)
        return kInvalidParameter;
    if (offset == kKeep)
        return kSuccess;
    return Apply([&] { Write(reg::BlackLevel, 2 * offset & 0xFFFF); });
}

// ---- Test images

int CCameraAptina1590::GetSupportedTestImages(uint32_t* images)
{
    return Give(images, VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK | ColorBars | FadingBars | kWithValue);
}

int CCameraAptina1590::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    const bool hasValue = image & kWithValue;
    *minimum = 0;
    return Give(maximum, hasValue ? 0xFFF : 0, hasValue ? kSuccess : kNotSupportedByCamera);
}

int CCameraAptina1590::SetTestImage(uint32_t image, uint32_t value)
{
    constexpr uint32_t kColors = 1, kBars = 2, kFading = 3;
    const auto showAll = [&](uint32_t level) {
        WriteAtOnce({{reg::TestPattern, kColors},
                     {reg::TestRed, level},
                     {reg::TestGreenOfRed, level},
                     {reg::TestGreenOfBlue, level},
                     {reg::TestBlue, level}});
    };
    return Apply([&] {
        switch (image) {
        case VY_TEST_IMAGE_OFF:
            return Write(reg::TestPattern, 0);
        case VY_TEST_IMAGE_WHITE:
            return showAll(0xFFFF);
        case VY_TEST_IMAGE_BLACK:
            return showAll(0);
        case ColorBars:
            return Write(reg::TestPattern, kBars);
        case FadingBars:
            return Write(reg::TestPattern, kFading);
        // One color; the others stay as they are.
        case RedPixels:
            return WriteAtOnce({{reg::TestPattern, kColors}, {reg::TestRed, value}});
        case GreenPixels:
            return WriteAtOnce(
                {{reg::TestPattern, kColors}, {reg::TestGreenOfRed, value}, {reg::TestGreenOfBlue, value}});
        case BluePixels:
            return WriteAtOnce({{reg::TestPattern, kColors}, {reg::TestBlue, value}});
        }
    });
}

// ---- Defects

int CCameraAptina1590::SetHotPixelMode(uint32_t on)
{
    return Apply([&] {
        m_set.defectCorrection = on;
        ProgramDefectCorrection();
    });
}

void CCameraAptina1590::ProgramDefectCorrection()
{
    const bool on = m_set.defectCorrection != 0;
    Check(m_registers->Write(reg::Defects, on ? 0x0741 : 0x0081, true));
    Check(m_registers->Write(reg::DefectThreshold, on ? 0x1000 : 0x13FC, true));
}

}
