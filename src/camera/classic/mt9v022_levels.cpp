// Gain, black level, knee points, colors and test images of the MT9V022.
#include "camera/classic/mt9v022.h"

#include "camera/classic/mt9v022_registers.h"
#include "camera/color_sets.h"
#include "camera/truncate.h"

#include <algorithm>

using namespace mt9v022;
using camera::kKeep;
using camera::ToU32;

namespace {

// Each row of a matrix adds up to 1, so grey stays grey. Keep that when changing a factor.
constexpr std::array<ColorCorrectionSet, 3> kColorSets{{
    {{1.1, 0.0, -0.1, -0.4, 1.6, -0.2, -0.2, -0.5, 1.7}, 13, 0, 7},
    {{1.3, -0.2, -0.1, -0.37, 1.5, -0.13, -0.2, -0.55, 1.75}, 11, 0, 12},
    {{1.1, -0.08, -0.02, -0.37, 1.5, -0.13, -0.2, -0.55, 1.75}, 4, 0, 13},
}};

// The grey value goes into the low ten bits, which 0x2400 leaves free; 1023 makes 0x27FF, the same
// word as the white image.
constexpr uint32_t kGreyImage = 0x20000, kHighestGrey = 1023;

struct TestImage
{
    // The supported images are joined by OR into one mask, so each needs bits of its own.
    uint32_t image;
    uint16_t pattern;
    bool isBlackBehind = false; // nothing is added to the pattern
};
constexpr TestImage kTestImages[]{
    {VY_TEST_IMAGE_WHITE, 0x27FF, true},
    {VY_TEST_IMAGE_BLACK, ShowsTest, true},
    {0x4, 0x2800},
    {VY_TEST_IMAGE_VERTICAL_GREYS, 0x3000},
    {0x10, 0x3800},
    {kGreyImage, 0x2400},
};

// Knee points lie between these, in % of the exposure and of the brightness.
constexpr double kHighestKnee = 100, kDarkestKnee = 57, kBrightestKnee = 100;

// The barrier that holds the charge back falls by 15 steps from the darkest knee to the brightest.
constexpr uint16_t kHighestBarrier = 31;
// Barriers therefore run from 31 at 57 % down to 16 at 100 %.
constexpr double kBarrierSteps = 15;

uint32_t BarrierFor(double brightness)
{
    constexpr double kLostDigits = 1e-6; // a brightness that was told, or is in a file, is rounded
    // 63 % gives 31 - 6 / 43 * 15 = 28.9 and so 28.
    return ToU32(kHighestBarrier + kLostDigits -
                 (brightness - kDarkestKnee) / (kBrightestKnee - kDarkestKnee) * kBarrierSteps);
}

double BrightnessOf(uint16_t barrier)
{
    // 28 gives 65.6 %, so a brightness can come back higher than it was set. Setting 65.6 again
    // must give 28, which the small addition in BarrierFor sees to.
    return (kHighestBarrier - barrier) / kBarrierSteps * (kBrightestKnee - kDarkestKnee) + kDarkestKnee;
}

}

// ---- Gain

// In sixteenths.
uint32_t MT9V022::GainWord(uint32_t gain)
{
    // 0 gives 16, a factor of 1; 48 gives 40, a factor of 2.5; 96 and more give 64, a factor of 4.
    // Odd gains end up on the even one below.
    return std::min(gain, 96u) / 2 + 16;
}

int MT9V022::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    // kKeep leaves the register alone, though the call still succeeds and answers 0 for the
    // colors.
    if (*master != kKeep)
        if (const int code = m_chip.Write(AnalogGain, GainWord(*master)); code != kSuccess)
            return code;
    *red = *green = *blue = 0;
    return kSuccess;
}

// The colors are the board's to multiply, or the conversion's.
int MT9V022::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    // Works out what a gain would give, in %, without asking the sensor: the same steps as in
    // GainWord, so 100 ends at 64 and thus 400 %.
    const uint32_t sixteenths = std::min(gain / 2 + 16, 64u);
    // The inner division is one of whole numbers and drops the odd sixteenth: gain 50 gives 41,
    // then 20 eighths, so 250 %.
    const double factor = sixteenths < 32 ? sixteenths / 16.0 : (sixteenths / 2) / 8.0; // above 2 in eighths
    *master = ToU32(factor * 100 + 0.5);
    *red = *green = *blue = IsColor() ? ToU32((gain / 25.0 + 1) * 100 + 0.5) : 100;
    return kSuccess;
}

int MT9V022::SetGainBoost(uint32_t on)
{
    return m_chip.Write(AdcReference, on == 1 ? 0x0000 : 0x0006);
}

int MT9V022::SetHardwareGamma(uint32_t on)
{
    return m_chip.Modify(Companding, 1, on == 1);
}

// ---- Black level and colors

int MT9V022::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    int code = kSuccess;
    // Any value but 0 and 1 leaves the choice between manual and automatic as it is, so the offset
    // can be set alone.
    if (automatic <= 1)
        code = m_chip.Modify(BlackLevelControl, ManualBlackLevel, automatic ? 0 : ManualBlackLevel);
    if (code == kSuccess && automatic == 0)
        code = m_chip.Write(BlackLevelValue, 0x007F);
    if (code != kSuccess || offset == kKeep)
        return code;
    // Four steps of the offset make one of the register, starting at 1: 0 gives 1 and 255 gives
    // 64.
    const auto level = static_cast<uint16_t>(offset / 4 + 1);
    code = m_chip.Write(DarkLevel, level);
    // Remembered because SetTestImage writes 0 over this register for some images and needs the
    // level to end them.
    if (code == kSuccess)
        m_blackLevel = level;
    return code;
}

int MT9V022::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets = kColorSets;
    // The sets are filled in for a monochrome sensor too; kind 0 tells that none applies.
    return Give(kind, IsColor() ? camera::kAllColorSets : 0);
}

// ---- Test images

int MT9V022::GetSupportedTestImages(uint32_t* images)
{
    *images = 0;
    for (const TestImage& row : kTestImages)
        *images |= row.image;
    return kSuccess;
}

int MT9V022::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 0;
    // Only the grey image takes a value. For the others SetTestImage ignores it.
    return image == kGreyImage ? Give(maximum, kHighestGrey) : Give(maximum, 0, kNotSupportedByCamera);
}

int MT9V022::SetTestImage(uint32_t image, uint32_t value)
{
    // Puts back both registers that a test image may have changed, from the values kept in memory.
    if (image == VY_TEST_IMAGE_OFF)
        return m_chip.Run({{DarkLevel, m_blackLevel}, {TestPattern, m_testPattern}});
    const auto row = std::ranges::find(kTestImages, image, &TestImage::image);
    if (row == std::end(kTestImages))
        return kNotSupportedByCamera;
    // A larger value would carry into the bits that choose the pattern: 0x2400 + 1024 is 0x2800,
    // which belongs to another image.
    if (image == kGreyImage && value > kHighestGrey)
        return kInvalidParameter;
    const int code = m_chip.Write(TestPattern, row->pattern + (image == kGreyImage ? value : 0));
    return code == kSuccess && row->isBlackBehind ? m_chip.Write(DarkLevel, 0) : code;
}

// ---- High dynamic range: from a knee point on, bright pixels get only the rest of the exposure

int MT9V022::EnableHdr(uint32_t on)
{
    constexpr uint16_t kBiasWithKnees = 0x2800, kBiasWithout = 0x8000;
    const bool withKnees = on == 1;
    // The correction of row noise is switched off while knee points are in use and comes back with
    // the plain response.
    const int code = m_chip.Run({
        Chip::Step::Modify(ColumnBias, 0xFF00, withKnees ? kBiasWithKnees : kBiasWithout),
        Chip::Step::Modify(RowNoiseControl, CorrectsRowNoise, withKnees ? 0 : CorrectsRowNoise),
        Chip::Step::Modify(PixelMode, HighDynamicRange, withKnees ? HighDynamicRange : 0),
        {LastKneeLevel, withKnees ? 0x0000u : 0x0004u},
    });
    if (code != kSuccess)
        return code;
    // Has to be set before either call below, as both look at it. With knees, MoveKnees first
    // finds the lowest place for the present exposure; without, PlaceKnees parks them.
    m_hasKnees = withKnees;
    return withKnees ? MoveKnees() : PlaceKnees();
}

int MT9V022::PlaceKnees()
{
    constexpr uint32_t kNowhere = 0x01E0, kNowhereForAutomatic = 0x3FFE;
    constexpr double kRoundingError = 1e-6;
    const auto rows = [&](const VY_POINT& knee) {
        if (!m_hasKnees)
            return m_automatic & AutoShutter ? kNowhereForAutomatic : kNowhere;
        // With 480 rows, a knee at 87 % is placed at row 417 and one at 93 % at row 446. If the
        // lowest knee is at 90 %, the first moves to 432.
        return ToU32(m_shutterRows * std::max(knee.x, m_lowestKnee) / 100 + kRoundingError);
    };
    // The sensor may adjust the knees itself only if none are in use and the shutter is manual.
    const bool adjusts = !m_hasKnees && !(m_automatic & AutoShutter);
    return m_chip.Run({Chip::Step::Modify(ShutterControl, AdjustsKnees, adjusts ? AdjustsKnees : 0),
                       {FirstKneeRows, rows(m_knees[0])},
                       {SecondKneeRows, rows(m_knees[1])}});
}

// With a new exposure, which the sensor takes over together with them.
int MT9V022::MoveKnees()
{
    if (!m_hasKnees)
        return kSuccess;
    const int code = FindLowestKnee();
    return code == kSuccess ? PlaceKnees() : code;
}

// While it still reads the last image, the sensor can't hold anything back.
int MT9V022::FindLowestKnee()
{
    // The rows last set by hand serve unless the sensor controls the shutter; then the read below
    // replaces them with those in use.
    auto shutter = static_cast<uint16_t>(m_shutterRows);
    uint16_t blank = 0;
    uint32_t triggered = 0;
    if ((ControlsShutter() && m_chip.Read(ShutterInUse, &shutter) != kSuccess) ||
        m_chip.Read(VerticalBlanking, &blank) != kSuccess || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    // Signed, as a shutter shorter than the blanking makes it negative and then sets no limit of
    // its own.
    const int32_t readWhileExposed = shutter - blank + 10;
    double lowest = 0;
    if (!triggered && readWhileExposed > 0 && blank != 0 && shutter != 0)
        lowest = readWhileExposed * 100.0 / shutter;
    else if (!triggered && shutter < 4)
        lowest = 67;
    // The upper bound matters when fewer than 10 rows are blank, as the overlap is then longer
    // than the shutter.
    m_lowestKnee = std::clamp(lowest, kDarkestKnee, kHighestKnee);
    return kSuccess;
}

int MT9V022::GetHdrKneepointInfo(VY_KNEEPOINT_INFO* info)
{
    // x_min depends on the exposure of the moment, so it is found anew on each call.
    if (FindLowestKnee() != kSuccess)
        return kFailure;
    *info = {.count = 2,
             .value = m_kneeCount,
             .x_min = m_lowestKnee,
             .x_max = kHighestKnee,
             .y_min = kDarkestKnee,
             .y_max = kBrightestKnee,
             .defaults = {{87, kDarkestKnee}, {93, 63}},
             .r = {}};
    return kSuccess;
}

int MT9V022::GetHdrKneepoints(VY_KNEEPOINTS* points)
{
    uint16_t control = 0, barriers[2]{};
    if (m_chip.Read(ShutterControl, &control) != kSuccess ||
        m_chip.Read(FirstKneeLevel, &barriers[0]) != kSuccess ||
        m_chip.Read(SecondKneeLevel, &barriers[1]) != kSuccess)
        return kFailure;
    points->count = control & SingleKnee ? 1 : 2;
    // Brightness comes from the sensor in its 15 steps, the place on the exposure from memory,
    // raised to the lowest knee while knees are in use.
    for (uint32_t n = 0; n < points->count; ++n)
        points->points[n] = {m_hasKnees ? std::max(m_knees[n].x, m_lowestKnee) : m_knees[n].x,
                             BrightnessOf(barriers[n])};
    return kSuccess;
}

int MT9V022::SetHdrKneepoints(const VY_KNEEPOINTS& points)
{
    if (points.count != 1 && points.count != 2)
        return kFailure;
    const bool isSingle = points.count == 1;
    // Starts from the present knees, so that setting a single one keeps the second for later.
    VY_POINT knees[2]{m_knees[0], m_knees[1]};
    for (uint32_t n = 0; n < points.count; ++n) // m_lowestKnee limits them later, as the exposure may change
        knees[n] = {std::clamp(points.points[n].x, kDarkestKnee, kHighestKnee),
                    std::clamp(points.points[n].y, kDarkestKnee, kBrightestKnee)};
    // The level after the last knee gets 0x0010, the barrier for 100 %. With one knee that is the
    // second level, with two the third, so the second knee's own level is written separately
    // further down.
    const int code = m_chip.Run({
        Chip::Step::Modify(ShutterControl, SingleKnee, isSingle ? SingleKnee : 0),
        {isSingle ? SecondKneeLevel : ThirdKneeLevel, 0x0010},
        {FirstKneeLevel, BarrierFor(knees[0].y)},
    });
    if (code != kSuccess)
        return code;
    std::ranges::copy(knees, m_knees);
    m_kneeCount = points.count;
    if (!isSingle)
        if (const int second = m_chip.Write(SecondKneeLevel, BarrierFor(knees[1].y)); second != kSuccess)
            return second;
    // While high dynamic range is off, the places are only stored; EnableHdr writes them when it
    // is switched on.
    return m_hasKnees ? PlaceKnees() : kSuccess;
}
