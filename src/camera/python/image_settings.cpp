// Gain, color, black level and test images.
#include "camera/python/python_camera.h"

#include "camera/color_sets.h"
#include "camera/truncate.h"

#include <bit>

namespace camera::python {

namespace {

constexpr GainCurves kGainCurves{kFourfoldMasterGain, kFourfoldColorGain};

// The numbers of each matrix row add up to about 1, so grey stays nearly grey.
constexpr ColorCorrectionSet kColors{
    .matrix = {1.076442717864164, -0.15944885000734668, 0.08450613214318277, //
               -0.1835439637735864, 1.142778888748544, 0.041665075025042415, //
               -0.01838379877790417, -0.9471532913513454, 1.9655370901292495},
    .red = 8,
    .green = 0,
    .blue = 32,
};

// The amplifier has two stages. The codes of the second are in the order of Figures::columnGains.
constexpr double kFirstStageGain = 1.98;
// The step found in ProgramGains indexes this table, so Figures::columnGains can have at most
// these seven entries.
constexpr uint16_t kColumnGainCodes[]{0x1E0, 0x0E0, 0x060, 0x0A0, 0x020, 0x0C0, 0x040};

constexpr uint32_t FirstStageCode(bool amplifies, bool shortLines)
{
    if (shortLines)
        return amplifies ? 4 : 1;
    return amplifies ? 1 : 3;
}

}

// ---- Gain and color

int CCameraOnSemiPython::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = 0;
    *red = kColors.red;
    *green = kColors.green;
    return Give(blue, kColors.blue);
}

int CCameraOnSemiPython::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    // The middle set is left as it was passed in; kOuterColorSets goes with the two that are
    // filled.
    sets[0] = sets[2] = kColors;
    return Give(kind, m_color ? camera::kOuterColorSets : 0);
}

int CCameraOnSemiPython::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                         uint32_t* blue)
{
    return kGainCurves.Tell(gain, m_color, master, red, green, blue);
}

int CCameraOnSemiPython::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                         uint32_t)
{
    return Apply([&] {
        m_set.gains = kGainCurves.Change(m_set.gains, m_link, m_color, *master, red, green, blue);
        ProgramGains();
    });
}

int CCameraOnSemiPython::SetGainBoost(uint32_t on)
{
    return Apply([&] {
        Require(on != 1 || IsOn(AllowGainBoost), kNotSupported);
        if (m_set.gainBoost == (on == 1))
            return;
        m_set.gainBoost = on == 1;
        ProgramGains();
    });
}

// Grows to a quarter more at a second, which is what long exposures always get.
double CCameraOnSemiPython::AutomaticSourceGain() const
{
    // The growth runs from 100 to 1000 ms: 550 ms add 0.125 to the base gain. Long exposures are
    // left out because ProgramGains multiplies their 1.25 in itself.
    const bool grows = !m_set.longExposure && m_set.exposure > 100;
    return BaseGain() + (grows ? (m_set.exposure - 100) / 900 * 0.25 : 0);
}

void CCameraOnSemiPython::ProgramGains()
{
    const GainFactors& gains = m_set.gains;
    Check(m_link.SetFirmwareRgbGains(gains.red, gains.green, gains.blue));

    // A manual source gain is in percent above 1, so 50 means 1.5.
    const double source =
        m_set.sourceGain == Settings::kAutomatic ? AutomaticSourceGain() : 1 + m_set.sourceGain * 0.01;
    double total = gains.master * (m_set.gainBoost ? 2 : 1) * (m_set.longExposure ? 1.25 : 1) * source;
    // With knees the total stays at 1 unless HasGainWithKnees, whatever the master gain, boost and
    // source gain say.
    if (m_set.hdr && !HasGainWithKnees())
        total = 1;

    const bool amplifies = total >= kFirstStageGain;
    const double first = amplifies ? kFirstStageGain : 1;
    const auto& columnGains = m_figures.columnGains;
    size_t step = 0;
    // Takes the highest column step that isn't above what the first stage leaves, which needs
    // columnGains in ascending order. The digital gain makes up the rest, with 128 as 1: a total
    // of 3 leaves 1.515, and a step of 1.4 then leaves 1.082, written as 138.
    while (step + 1 < columnGains.size() && total / first >= columnGains[step + 1])
        ++step;
    Write(reg::AnalogGain, kColumnGainCodes[step] | FirstStageCode(amplifies, Record().topOfRange) |
                               (m_set.triggered ? 0 : bits::GainWithNextFrame));
    Write(reg::DigitalGain, ToU32(total / (first * columnGains[step]) * 128));
}

// ---- Black level. The correction of the fixed pattern counts on the automatic one.

int CCameraOnSemiPython::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 1;
    return Give(offset, 0);
}

int CCameraOnSemiPython::GetBlackLevelCaps(uint32_t* bits)
{
    // As long as a correction with data is wanted, the mode is fixed, and SetBlackLevel refuses to
    // turn the automatic off.
    const bool needsAutomatic = m_set.fpnWanted && m_hasFpnData == true;
    return Give(bits, kBlackLevelCanChange | (needsAutomatic ? 0 : kBlackLevelModeCanChange));
}

int CCameraOnSemiPython::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    return Apply([&] {
        m_set.automaticBlack = automatic & 1;
        m_set.blackOffset = offset;
        Require(m_set.automaticBlack || !m_set.fpnWanted || m_hasFpnData != true, kNotSupported);
        ProgramBlackLevel();
    });
}

void CCameraOnSemiPython::ProgramBlackLevel()
{
    constexpr uint32_t kTargetField = 0xFF, kMiddle = 256;
    // Spreads 0 to 255 over the register's range with rounding: an offset of 128 in a range of
    // 0x7F gives 63.7 + 0.5, cut to 64.
    const auto scaled = [&](uint32_t usual, uint32_t wide) {
        return ToU32(double(IsOn(WideBlackLevel) ? wide : usual) * m_set.blackOffset / 255 + 0.5);
    };
    SetBits(reg::BlackControl, bits::AutomaticBlack, m_set.automaticBlack);
    if (m_set.automaticBlack)
        return WriteField(reg::BlackTarget, kTargetField, scaled(0x7F, 0x100));

    const uint32_t level = scaled(0x1FF, 0x3FF);
    // Without the automatic the offset is a distance with a direction bit, shifted past bit 0.
    // Level 200 goes down by 55 and level 300 up by 44; 255 and 256 both mean no offset.
    const uint32_t offset = level < kMiddle ? (kMiddle - 1 - level) << 1 | bits::BlackOffsetDown
                                            : (level - kMiddle) << 1 & bits::BlackOffsetField;
    WriteField(reg::BlackControl, bits::BlackOffsetField | bits::BlackOffsetDown, offset);
    WriteField(reg::BlackTarget, kTargetField, 0);
}

// ---- Test images

uint32_t CCameraOnSemiPython::TestImages() const
{
    return VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK | kGreyImage | kStepsImage | kCalibrationImage;
}

int CCameraOnSemiPython::GetSupportedTestImages(uint32_t* images)
{
    // The calibration image is offered only during a calibration; at other times SetTestImage
    // refuses it too, by the kNotSupported of its value range.
    return Give(images, m_set.calibrating ? TestImages() : TestImages() & ~kCalibrationImage);
}

int CCameraOnSemiPython::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 0;
    if (image == kGreyImage)
        return Give(maximum, kWhite);
    if (image == kCalibrationImage && m_set.calibrating)
        return Give(maximum, 2);
    return Give(maximum, 0, kNotSupported);
}

int CCameraOnSemiPython::SetTestImage(uint32_t image, uint32_t value)
{
    return Apply([&] {
        if (image == m_set.testImage && value == m_set.testValue)
            return;
        Require(image != kCalibrationImage || !(m_set.hdr && OffersHdr()), kFailure);
        // Off is let through by itself; other values need exactly one bit, and a supported one.
        Require(image == VY_TEST_IMAGE_OFF || (std::has_single_bit(image) && (image & TestImages())));
        uint32_t minimum = 0, maximum = 0;
        // The other images skip the query, so both limits stay 0 and 0 is the only value they
        // take.
        if (image == kGreyImage || image == kCalibrationImage)
            Check(GetTestImageValueRange(image, &minimum, &maximum));
        CheckRange(value, minimum, maximum, 1);
        m_set.testImage = image;
        m_set.testValue = value;
        ShowTestImage();
    });
}

// The calibration image is no pattern: it lets the columns show what they make of a fixed voltage.
bool CCameraOnSemiPython::ShowsTestPattern() const
{
    return m_set.testImage != VY_TEST_IMAGE_OFF && m_set.testImage != kCalibrationImage;
}

uint32_t CCameraOnSemiPython::TestLevel() const
{
    return m_set.testImage == VY_TEST_IMAGE_WHITE ? kWhite
           : m_set.testImage == kGreyImage        ? m_set.testValue
                                                  : 0;
}

void CCameraOnSemiPython::WriteTestPattern(std::span<const uint32_t> steps)
{
    const auto valueOf = [&](size_t lane) {
        return m_set.testImage == kStepsImage ? steps[lane] : TestLevel();
    };
    Write(reg::TestControl, ShowsTestPattern() ? bits::TestPatternOn : 0);
    uint32_t highBits = 0;
    // Lanes go in pairs, so steps needs an even count. Lanes 2 and 3 with 0x3FF and 0x155 put
    // 0x55FF into the second register of low bytes, and their upper bits, 1 << 2 | 3 = 7, land at
    // bit 4 as 0x70.
    for (size_t lane = 0; lane < steps.size(); lane += 2) {
        const uint32_t even = valueOf(lane), odd = valueOf(lane + 1);
        Write(reg::TestLowBytes + lane / 2, (odd & 0xFF) << 8 | (even & 0xFF));
        highBits |= (odd >> 8 << 2 | even >> 8) << 2 * lane;
    }
    Write(reg::TestHighBits, highBits);
}

}
