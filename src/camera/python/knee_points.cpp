// High dynamic range. At one or two moments of the exposure, x, the sensor drains all pixels that are
// brighter than a level, y; what light comes later adds to that. Both are in percent.
#include "camera/python/python_camera.h"

#include "camera/truncate.h"
#include "img/color_mode_groups.h"

#include <algorithm>

namespace camera::python {

namespace {

// Very short exposures leave no room between the limits; then the upper one holds.
VY_POINT Limited(VY_POINT point, const VY_KNEEPOINT_INFO& limits)
{
    // The lower limit is applied first and the upper one last, so x_max wins when x_min lies above
    // it. std::clamp would not do here, as it is undefined for a low bound above the high one.
    return {std::min(std::max(limits.x_min, point.x), limits.x_max),
            std::min(std::max(limits.y_min, point.y), limits.y_max)};
}

// Turns a level in percent into the four-bit code of the sensor, which runs the other way: a
// higher level gives a lower code. With low 0, high 1020 and lowestCode 0, 50 percent is 511.5 of
// 1020, a height of 0.501, so the code is 0.499 * 15 + 0.5 = 7.98, cut to 7.
uint32_t LevelCode(double percent, const KneeLevels& levels)
{
    constexpr uint32_t kHighestCode = 15;
    // Equal limits would make the next line divide by zero.
    if (levels.high == levels.low)
        return kHighestCode;
    const double height = (percent / 100 * 1023 - levels.low) / (levels.high - levels.low);
    const double code = (1 - height) * (kHighestCode - levels.lowestCode) + levels.lowestCode + 0.5;
    // ProgramKneePoints packs two codes into one byte, so none may exceed four bits. A level below
    // levels.low, such as the 0 of an unused second point where low is above 0, would come out
    // over 15 without this.
    return std::clamp(ToU32(code), levels.lowestCode, kHighestCode);
}

}

// The limits follow from the present exposure, line time and levels, so they are worked out at
// each call and not stored.
VY_KNEEPOINT_INFO CCameraOnSemiPython::KneeLimits() const
{
    const double exposure = m_set.exposure, line = GetTiming().line;
    const KneeLevels levels = GetKneeLevels();
    VY_KNEEPOINT_INFO limits{};
    limits.count = kDefaultKnees.size();
    limits.value = 1; // in use by default
    limits.y_min = 100.0 * levels.low / 1024;
    limits.y_max = 100.0 * levels.high / 1024;
    limits.x_min =
        std::max({1.0, limits.y_min, 100 * (exposure - m_set.overlapLimit + 52 * line) / exposure});
    limits.x_max = 100 - 100 * 7 * line / exposure;
    for (size_t n = 0; n < kDefaultKnees.size(); ++n)
        limits.defaults[n] = Limited(kDefaultKnees[n], limits);
    return limits;
}

int CCameraOnSemiPython::GetHdrKneepointInfo(VY_KNEEPOINT_INFO* info)
{
    return Give(info, KneeLimits());
}

// As they were set, as far as exposure and clock allow it now.
CCameraOnSemiPython::Knees CCameraOnSemiPython::PossibleKnees() const
{
    // m_set.knees keeps what was asked for. Only this result is limited, so a longer exposure
    // later brings the original points back.
    const VY_KNEEPOINT_INFO limits = KneeLimits();
    const auto& [first, second] = m_set.knees;
    // An unused second point passes unchanged. Limiting would lift its zero x to x_min and make it
    // look like a real one.
    return {Limited(first, limits), IsUsed(second) ? Limited(second, limits) : second};
}

int CCameraOnSemiPython::GetHdrKneepoints(VY_KNEEPOINTS* points)
{
    // With HDR off no limits apply, and the points come back as they were stored.
    const Knees knees = m_set.hdr ? PossibleKnees() : m_set.knees;
    points->count = IsUsed(knees[1]) ? 2 : 1;
    std::copy_n(knees.begin(), points->count, points->points);
    return kSuccess;
}

int CCameraOnSemiPython::SetHdrKneepoints(const VY_KNEEPOINTS& points)
{
    return Apply([&] {
        Require(OffersHdr(), kNotSupported);
        Require(points.count != 0);
        // The order in which the caller gives two points doesn't matter: they are swapped so that
        // the first is the earlier. A second one with x at or below 0 counts as absent and becomes
        // zero, which also passes the checks below.
        VY_POINT first = points.points[0], second = points.points[1];
        if (points.count == 1 || second.x <= 0)
            second = {};
        else if (first.x > second.x)
            std::swap(first, second);
        // A point at 60 percent of the time and a level of 40 is accepted, one at 40 and 60 is
        // refused.
        Require(first.y <= first.x && second.y <= second.x);
        // The level may not fall from the first knee to the second.
        Require(!IsUsed(second) || first.y <= second.y);
        m_set.knees = {first, second};
        ProgramKneePoints();
    });
}

int CCameraOnSemiPython::EnableHdr(uint32_t on)
{
    return Apply([&] {
        if (m_set.hdr == (on == 1)) // also where it could no longer be switched on, as in another colour mode
            return;
        const bool isPlain =
            m_set.testImage == VY_TEST_IMAGE_OFF && m_set.binning == 0 && !m_set.merge.IsOn();
        Require(on == 0 || (isPlain && (!m_color || IsSensorRawMode(m_link.colorMode))), kFailure);
        Require(on != 1 || OffersHdr(), kNotSupported);
        // SwitchClock refuses the same pair from the other side, a change to such a clock while
        // HDR is on.
        Require(on != 1 || !Record().topOfRange, kNotSupported);

        if (m_set.knees[0].x == 0 && m_set.knees[0].y == 0)
            m_set.knees = kDefaultKnees;
        WhileStopped([&] {
            // Set before the programming, which depends on it: ProgramSettings, called by
            // Reprogram, uploads the HDR program again if the flag is still on.
            m_set.hdr = on == 1;
            if (m_set.hdr) {
                UploadHdrProgram();
                ProgramTiming(m_set.frameRate, m_set.exposure);
            } else { // the usual program comes back only with a new start
                Reprogram();
                ProgramKneePoints();
            }
        });
    });
}

void CCameraOnSemiPython::UploadHdrProgram()
{
    // Overwrites the usual program from the same start address, so it has to come after
    // PowerUpSensor, which loads that one.
    for (const auto& [address, value, mask] : m_model.tables.hdrFields)
        WriteField(address, mask, value);
    for (uint32_t address = reg::Program; const uint16_t word : m_model.tables.hdrProgram)
        Write(address++, word);
}

void CCameraOnSemiPython::ProgramKneePoints()
{
    // With a trigger the knee times sit in timer words, which are cleared here. Otherwise nothing
    // is written.
    if (!m_set.hdr) {
        if (m_set.triggered)
            for (const TimerWord word :
                 {kFirstKneeWord, kAfterFirstKneeWord, kSecondKneeWord, kAfterSecondKneeWord})
                WriteTimer(word, 0);
        return;
    }
    const Knees knees = PossibleKnees();
    SetBits(reg::Integration, bits::FirstKnee, true);
    SetBits(reg::Integration, bits::SecondKnee, UsesSecondKnee());
    SetBits(reg::Integration, bits::FinishFrameAtStop, false);
    WriteKneeTimes(knees);
    const KneeLevels levels = GetKneeLevels();
    // The second knee takes the upper four bits: codes 3 for the second and 9 for the first give
    // 0x39.
    WriteField(reg::KneeLevels, 0xFF, LevelCode(knees[1].y, levels) << 4 | LevelCode(knees[0].y, levels));
}

void CCameraOnSemiPython::WriteKneeTimes(const Knees& knees)
{
    const double first = knees[0].x / 100, second = knees[1].x / 100;
    if (m_set.triggered) {
        // Each knee needs two counts, from the start to the knee and from there to the end of the
        // frame. With exposureCount 1000 and afterExposureCount 200, knees at 50 and 75 percent
        // give 500 and 700, then 750 and 450. A second knee that isn't later gives zeros.
        const uint32_t frame = m_set.exposureCount + m_set.afterExposureCount;
        const uint32_t toFirst = ToU32(first * m_set.exposureCount),
                       toSecond = ToU32(second * m_set.exposureCount);
        WriteTimer(kFirstKneeWord, toFirst);
        WriteTimer(kAfterFirstKneeWord, frame - toFirst);
        WriteTimer(kSecondKneeWord, second > first ? toSecond : 0);
        WriteTimer(kAfterSecondKneeWord, second > first ? frame - toSecond : 0);
        return;
    }
    const Timing timing = GetTiming();
    const uint32_t lines = ToU32((m_set.exposure - timing.exposureOffset) / timing.line);
    // Without a trigger the sensor counts the lines that remain after a knee, hence 1 - first. Of
    // 1000 lines, a knee at 75 percent leaves 250, which is written doubled as 500 unless
    // LinesAfterKnees changes it.
    const auto [afterFirst, afterSecond] =
        LinesAfterKnees(ToU32((1 - first) * lines), ToU32((1 - second) * lines));
    Write(reg::AfterFirstKnee, 2 * afterFirst);
    Write(reg::AfterSecondKnee, 2 * afterSecond);
}

}
