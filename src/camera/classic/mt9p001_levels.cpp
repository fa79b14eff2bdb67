// Gains, black level, colors and test images of the MT9P001.
#include "camera/classic/mt9p001.h"

#include "camera/classic/mt9p001_registers.h"
#include "camera/color_sets.h"
#include "camera/truncate.h"

#include <algorithm>

using namespace mt9p001;
using camera::kKeep;
using camera::ToU32;

namespace {

// Each row of three factors sums to 1, as in -0.3 + 1.55 - 0.25, so grey stays grey. The last
// three numbers are gains of red, green and blue.
constexpr std::array<ColorCorrectionSet, 3> kColorSets{{
    {{1.1, -0.1, 0.0, -0.3, 1.55, -0.25, -0.1, -0.6, 1.7}, 6, 0, 6},
    {{1.28, -0.23, -0.05, -0.33, 1.71, -0.38, -0.07, -0.67, 1.74}, 14, 0, 8},
    {{1.14, -0.08, -0.06, -0.38, 1.76, -0.38, -0.09, -0.67, 1.76}, 8, 0, 10},
}};
constexpr ColorCorrectionSet kNewerColors{
    {1.35, -0.3, -0.05, -0.37, 1.39, -0.02, -0.05, -0.7, 1.75}, 2, 0, 12};

constexpr uint32_t kLastSingleGain = 8; // above it the newer amplifiers double the colors
constexpr uint32_t kDoubled = 0x40;     // in the gain register of a color

constexpr uint16_t kNormalImage = 0x0040; // in ReadMode2
constexpr uint32_t kHighestTestValue = 4095, kWidestBar = 255;

// Tells SetTestImage how to make an image. pattern goes to TestPattern; a highestValue of 0 means
// that the image takes no value, a valueGoesTo of 0 that none is written.
struct TestImage
{
    uint32_t image;
    uint8_t pattern;
    bool needsColor = false;
    uint32_t highestValue = 0;
    uint8_t valueGoesTo = 0;
    bool hasBars = false;
};
// Rows with the same pattern 0x01 differ only by the levels that go to TestRed, TestGreen and
// TestBlue.
constexpr TestImage kTestImages[]{
    {VY_TEST_IMAGE_WHITE, 0x01},
    {VY_TEST_IMAGE_BLACK, 0x01},
    {0x4, 0x09},
    {VY_TEST_IMAGE_VERTICAL_GREYS, 0x11},
    {0x10, 0x19},
    {0x400, 0x41, true},
    {0x10000, 0x21, false, kHighestTestValue, TestData},
    {0x40000, 0x31, false, kWidestBar, TestBarWidth, true},
    {0x80000, 0x39, false, kWidestBar, TestBarWidth, true},
    {0x1000000, 0x01, true, kHighestTestValue, TestRed},
    {0x2000000, 0x01, true, kHighestTestValue, TestGreen},
    {0x4000000, 0x01, true, kHighestTestValue, TestBlue},
};

const TestImage* FindTestImage(uint32_t image)
{
    const auto found = std::ranges::find(kTestImages, image, &TestImage::image);
    return found != std::end(kTestImages) ? found : nullptr;
}

}

// ---- Gains

int MT9P001::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    if (!HasNewerGains())
        return ClassicSensor::GetDefaultGains(master, red, green, blue);
    *master = *green = 0;
    *red = kNewerColors.red;
    *blue = kNewerColors.blue;
    return kSuccess;
}

int MT9P001::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    if (IsColor())
        return WriteColorGains(*master, *red, *green, *blue);
    *red = *green = *blue = 0;
    // kKeep is tested before the clamp, so that it isn't taken for a gain.
    return *master == kKeep ? kSuccess : WriteMonoGain(std::min(*master, 100u));
}

// An analog gain up to 63 eighths; from then on a digital one grows in the high byte.
int MT9P001::WriteMonoGain(uint32_t master)
{
    // 0 gives 0x010E, 48 gives 0x013E and 49 gives 0x013F, the last analog step. From there each
    // step adds 0x100: 50 gives 0x023F and 100 gives 0x343F.
    return m_chip.Write(GlobalGain, master < 49 ? master + 270 : (master << 8) - 12225);
}

// The master gain is the digital one in the high byte of each color.
int MT9P001::WriteColorGains(uint32_t master, uint32_t red, uint32_t green, uint32_t blue)
{
    // If the master gain is kept, the doubling stays as the last call left it.
    bool doubled = m_doublesColors;
    uint32_t digital = master + 1;
    if (HasNewerGains() && master != kKeep) {
        doubled = master > kLastSingleGain;
        // Two master gains share a digital step once the colors are doubled: 9 and 10 give 1, 11
        // and 12 give 2.
        digital = doubled ? (master - kLastSingleGain - 1) / 2 + 1 : digital;
    }
    const std::pair<Address, uint32_t> writes[]{
        {RedGain, red}, {GreenGain1, green}, {GreenGain2, green}, {BlueGain, blue}};
    for (const auto& [address, gain] : writes) {
        if (master == kKeep && gain == kKeep)
            continue;
        uint16_t value = 0;
        // The register holds both the digital and the analog gain, so the half that is to stay has
        // to be read first.
        if (const int code = m_chip.Read(address, &value); code != kSuccess)
            return code;
        const uint32_t high = master == kKeep ? value >> 8 : digital & 0xFF;
        // A gain of 20 gives 19, or 20 with the newer amplifiers; an odd gain equals the even one
        // below it.
        const uint32_t analog = gain == kKeep ? value : gain / 2 + 9 + HasNewerGains();
        // The doubling bit is taken out and set anew, since a value just read may still have the
        // old one.
        const uint32_t low = (analog & 0xFF & ~kDoubled) | (doubled ? kDoubled : 0);
        if (const int code = m_chip.Write(address, high << 8 | low); code != kSuccess)
            return code;
    }
    m_doublesColors = doubled;
    return kSuccess;
}

int MT9P001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const auto percent = [](double factor) { return ToU32(factor * 100 + 0.5); };
    // Follows WriteMonoGain, whose low byte begins at 14: a gain of 14 doubles that and gives 200
    // percent. At 49 it is 63 / 14 = 4.5, and the digital part multiplies this, so 58 gives 900.
    if (!IsColor()) {
        *master = percent(gain < 49 ? 1 + gain / 14.0 : 4.5 * (1 + (gain - 49) / 9.0));
        *red = *green = *blue = 100;
        return kSuccess;
    }
    // Matches the pairs in WriteColorGains: 12 is taken as 11, and both give 222 percent, or 224
    // after the measured correction.
    const bool inPairs = HasNewerGains() && gain > kLastSingleGain;
    const uint32_t step = inPairs ? gain - (gain % 2 == 0) : gain;
    const uint32_t least = 9 + HasNewerGains();
    *master = percent(((step + 1) / 8.0 + 1) / 1.125);
    *green = percent(double(gain / 2 + least) / least);
    if (HasNewerGains()) { // as measured
        *master = ToU32((*master - 100.0) * 1.02 + 100);
        *green = ToU32((*green - 100.0) / 1.04 + 100);
    }
    *red = *blue = *green;
    return kSuccess;
}

int MT9P001::SetGainBoost(uint32_t on)
{
    if (!IsColor())
        return kFailure;
    // A number other than 1 switches the boost off, back to what InitSensor wrote.
    return on == 1 ? m_chip.Run({{AnalogA, 0x0007}, {AnalogB, 0x0000}})
                   : m_chip.Run({{AnalogA, 0x0002}, {AnalogB, 0x0003}});
}

// ---- Black level and colors

int MT9P001::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    if (automatic != 0) {
        // Bit 0 is set for the manual mode and cleared for the automatic one, which takes the
        // offset as a doubled target. kKeep leaves the target alone.
        const int code = m_chip.Modify(BlackLevelControl, 1, 0);
        return code != kSuccess || offset == kKeep ? code : m_chip.Write(BlackLevelTarget, offset * 2);
    }
    if (!IsColor() || offset == kKeep)
        return kInvalidParameter;
    // An offset of 0 gives 447, and 255 gives 64 + 447 = 511. All four registers get the same
    // level, so no color is shifted against another.
    const uint32_t level = (offset + 1) / 4 + 447;
    return m_chip.Run({
        {BlackLevelTarget, 0},
        Chip::Step::Modify(BlackLevelControl, 0, 1),
        {GreenOffset1, level},
        {GreenOffset2, level},
        {RedOffset, level},
        {BlueOffset, level},
    });
}

int MT9P001::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    // A monochrome sensor gets the sets too, but a kind of 0. The newer sensors have a single set,
    // repeated in all three places.
    sets = kColorSets;
    if (HasNewerGains())
        sets.fill(kNewerColors);
    return Give(kind, !IsColor() ? 0 : HasNewerGains() ? camera::kOuterColorSets : camera::kAllColorSets);
}

// ---- Test images

int MT9P001::GetSupportedTestImages(uint32_t* images)
{
    *images = 0;
    for (const TestImage& row : kTestImages)
        if (IsColor() || !row.needsColor)
            *images |= row.image;
    return kSuccess;
}

int MT9P001::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    *minimum = *maximum = 0;
    const TestImage* const row = FindTestImage(image);
    if (row && row->needsColor && !IsColor())
        return kNotSupported;
    // An image that takes no value is refused like an unknown one, and the range stays 0 to 0.
    if (!row || row->highestValue == 0)
        return kNotSupportedByCamera;
    return Give(maximum, row->highestValue);
}

int MT9P001::SetTestImage(uint32_t image, uint32_t value)
{
    // Handled first, because the table has no row for it.
    if (image == VY_TEST_IMAGE_OFF)
        return m_chip.Run({Chip::Step::Modify(ReadMode2, 0, kNormalImage), {TestPattern, 0}});
    const TestImage* const row = FindTestImage(image);
    if (!row)
        return kNotSupportedByCamera;
    if (row->needsColor && !IsColor())
        return kNotSupported;
    if (row->highestValue && value > kHighestTestValue)
        return kInvalidParameter;

    // kNormalImage is cleared while a test image is on and set again by VY_TEST_IMAGE_OFF.
    int code = m_chip.Run({Chip::Step::Modify(ReadMode2, kNormalImage, 0),
                           Chip::Step::Modify(TestPattern, 0xFF, row->pattern)});
    // Written each time, as an earlier image may have left other levels in these registers.
    if (code == kSuccess && image <= VY_TEST_IMAGE_BLACK) {
        const uint32_t level = image == VY_TEST_IMAGE_WHITE ? 0xFFFF : 0;
        code = m_chip.Run({{TestGreen, level}, {TestRed, level}, {TestBlue, level}});
    }
    if (code == kSuccess && row->hasBars)
        code = m_chip.Run({{TestGreen, 0x0000}, {TestBlue, 0xFFFF}});
    return code == kSuccess && row->valueGoesTo ? m_chip.Write(row->valueGoesTo, value) : code;
}
