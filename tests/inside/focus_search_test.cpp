/*
 * Runs the searches for the sharpest lens position against computed sharpness curves, without a
 * camera. A search and its caller take turns: start names the first position, the caller measures
 * there and hands the sharpness to step, and step names the next position until the state is no
 * longer Init or Focusing. Trial plays the caller and notes each position that it measures, so
 * tests can check the path as well as the result. Continuous searches don't end by themselves on a
 * flat image, so their tests limit the number of samples.
 */
#include "focus/focus_search.h"
#include "focus/sharpness.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

using namespace auto_focus::search_peak;

namespace {

using Positions = std::vector<uint32_t>;

// A lens whose image is sharpest at one position.
struct Lens
{
    uint32_t low, high, peak;

    // The distance is a fraction of the range, so the curve has the same shape for each width:
    // 100000000 at the peak and 7407407 half a range away. low and high must differ. The cast
    // comes before the subtraction, which would otherwise wrap round below the peak.
    int32_t SharpnessAt(uint32_t position) const
    {
        const double distance = (static_cast<double>(position) - peak) / (high - low);
        return static_cast<int32_t>(std::lround(1e8 / (1 + 50 * distance * distance)));
    }
};

// The search keeps a pointer to cancel, and its callback points to this object. Both members are
// declared before search, so they are ready before it is created and are destroyed after it.
struct Trial
{
    std::atomic<bool> cancel = false;
    int finished = 0;
    std::unique_ptr<Isearch_peak> search;
    Positions measured;

    Trial(uint8_t strategy, uint32_t start, uint32_t low, uint32_t high, uint32_t step)
        : search(CreateSearchPeak(
              strategy, start, low, high, 1, step, [this] { finished++; }, &cancel))
    {
    }

    // The limit counts all samples of the trial, not those of this call, because measured is not
    // cleared. The position in the result has not been measured yet when the limit ends the loop.
    Search_result Until(size_t samples, const auto& sharpnessAt)
    {
        Search_result result = search->start();
        while (measured.size() < samples &&
               (result.state == State_id::Init || result.state == State_id::Focusing)) {
            measured.push_back(result.position);
            result = search->step(sharpnessAt(result.position));
        }
        return result;
    }
};

Search_result Find(Trial& run, const Lens& lens)
{
    return run.Until(2000, [&](uint32_t position) { return lens.SharpnessAt(position); });
}

Positions First(const Trial& run, size_t count)
{
    return {run.measured.begin(), run.measured.begin() + std::min(count, run.measured.size())};
}

TEST(FocusSearch, FindsThePeakWhereverItLies)
{
    struct Case
    {
        Strategy strategy;
        uint32_t tolerance, widest = 1000;
    };
    constexpr Case kCases[] = {
        {GoldenRatioSearch, 2}, {HillClimbingSearch, 1}, {GlobalSearch, 1},
        {FullScan, 0},          {FullScanReverse, 0},    {RuleBasedSearch, 5, 300},
    };
    for (const auto& [strategy, tolerance, widest] : kCases) {
        for (const auto& [low, high] : {std::pair{112u, 240u}, {0u, 1000u}, {0u, 9u}, {5u, 17u}}) {
            if (high - low > widest)
                continue;
            // Tries about 37 peaks in a wide range: from 112 to 240 the stride is 128 / 37 = 3. In
            // a range of 9 the division gives 0, and without the max the loop would never end.
            for (uint32_t peak = low; peak <= high; peak += std::max(1u, (high - low) / 37)) {
                Trial run(strategy, low, low, high, 1);
                const Search_result result = Find(run, {low, high, peak});
                EXPECT_EQ(result.state, State_id::Focused) << int{strategy} << ' ' << high << ' ' << peak;
                EXPECT_NEAR(result.position, peak, tolerance) << int{strategy} << ' ' << high;
            }
        }
    }
}

TEST(FocusSearch, ForgetsThePeakOfTheRunBefore)
{
    for (const uint8_t strategy : {GoldenRatioSearch, HillClimbingSearch, GlobalSearch, FullScan}) {
        Trial run(strategy, 0, 0, 200, 1);
        Find(run, {0, 200, 150});
        run.search->reset();
        // The second curve reaches a tenth of the first one's height. A search that kept its old
        // maximum would see nothing better and stay at 150.
        const Lens darker{0, 200, 40};
        const auto sharpness = [&](uint32_t position) { return darker.SharpnessAt(position) / 10; };
        EXPECT_NEAR(run.Until(2000, sharpness).position, 40, 2) << int{strategy};
    }
}

TEST(FocusSearch, StaysInARangeThatIsNarrowFromTheStart)
{
    for (const auto& [high, step] : {std::pair{302u, 1u}, {500u, 255u}}) {
        for (const bool seesSomething : {true, false}) {
            Trial run(GlobalSearch, 300, 300, high, step);
            const Lens lens{300, high, 301};
            const Search_result result =
                run.Until(10, [&](uint32_t at) { return seesSomething ? lens.SharpnessAt(at) : 0; });
            EXPECT_EQ(result.state, State_id::Focused);
            EXPECT_NEAR(result.position, 301, 1);
            EXPECT_NEAR(run.search->step(0).position, 301, 1);
        }
    }
}

TEST(FocusSearch, MeasuresWhereTheStrategySays)
{
    struct Case
    {
        Strategy strategy;
        uint32_t high, step, peak;
        Positions first;
    };
    // The last stride of a scan is cut to meet the end: 9 is followed by 10, and 2 by 0. The
    // golden ratio search keeps the part with the better sample: with the peak at 300 it goes on
    // in 0 to 618 at 236, with 700 in 382 to 1000 at 763. The global search returns to 300, one
    // stride before its best sample, 400.
    const Case cases[] = {
        {FullScan, 10, 3, 4, {0, 3, 6, 9, 10}},
        {FullScanReverse, 10, 4, 4, {10, 6, 2, 0}},
        {GoldenRatioSearch, 1000, 1, 300, {618, 382, 236}},
        {GoldenRatioSearch, 1000, 1, 700, {618, 382, 763}},
        {GlobalSearch, 1000, 1, 437, {0, 100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 300}},
        {RuleBasedSearch, 1000, 1, 999, {0, 1, 2, 3, 4, 5, 6, 7}},
    };
    for (const Case& c : cases) {
        Trial run(c.strategy, 0, 0, c.high, c.step);
        Find(run, {0, c.high, c.peak});
        EXPECT_EQ(First(run, c.first.size()), c.first) << int{c.strategy};
    }
}

TEST(FocusSearch, HillClimbingNarrowsItsRange)
{
    Trial run(HillClimbingSearch, 0, 0, 1000, 1);
    EXPECT_EQ(Find(run, {0, 1000, 437}), (Search_result{State_id::Focused, 437}));
    // A pass ends after two samples beyond its best one, and the next begins one stride before
    // that best one with a finer stride. The first finds 400 and ends at 600, so the second starts
    // at 300 in strides of 20; it finds 440, and the third starts at 420 in strides of 4.
    const Positions passes[] = {{0, 100, 200, 300, 400, 500, 600},
                                {300, 320, 340, 360, 380, 400, 420, 440, 460, 480},
                                {420, 424, 428, 432, 436, 440, 444},
                                {432, 433, 434, 435, 436, 437, 438, 439},
                                {437}}; // between 436 and 438
    Positions expected;
    for (const Positions& pass : passes)
        expected.insert(expected.end(), pass.begin(), pass.end());
    EXPECT_EQ(run.measured, expected);
}

TEST(FocusSearch, FindsWhereImagesAreSharpest)
{
    constexpr int kSize = 64, kSharpest = 437;
    const VY_RECT all{0, 0, kSize, kSize};
    for (const Strategy strategy : {GoldenRatioSearch, HillClimbingSearch, GlobalSearch}) {
        Trial run(strategy, 0, 0, 1000, 1);
        const auto measure = CreateSharpnessMeasure(1, {{all, 1, 1, 1}}, 0, run.cancel);
        const Search_result result = run.Until(2000, [&](uint32_t position) {
            // The edge of a disc of radius 16 gets softer with the distance from the peak: its
            // blur is 1 pixel at 437 and 2 pixels at 487. The cast to int keeps the difference
            // from wrapping round below 437.
            const double blur = 1 + std::abs(int(position) - kSharpest) / 50.0; // pixels
            std::vector<uint8_t> disc;
            for (int y = -kSize / 2; y < kSize / 2; ++y)
                for (int x = -kSize / 2; x < kSize / 2; ++x)
                    disc.push_back(uint8_t(128 + 120 * std::erf((std::hypot(x, y) - kSize / 4) / blur)));
            return int32_t(measure->measure(disc.data(), kSize, VY_CM_MONO8, all, false, false, false));
        });
        EXPECT_EQ(result.state, State_id::Focused) << int{strategy};
        EXPECT_NEAR(result.position, kSharpest, 2) << int{strategy};
    }
}

TEST(FocusSearch, RulesWidenTheStrideBehindThePeak)
{
    Trial run(RuleBasedSearch, 0, 0, 100, 1);
    // The sharpness falls from the first sample on, so the peak lies at the start. After eight
    // samples the stride grows from 1 to 5: 7, 12, 17.
    const auto falling = [](uint32_t position) { return static_cast<int32_t>(10000 - 10 * position); };
    run.Until(10, falling);
    EXPECT_EQ(run.measured, (Positions{0, 1, 2, 3, 4, 5, 6, 7, 12, 17}));
}

TEST(FocusSearch, AFlatImageStaysInsideTheRange)
{
    for (const uint8_t strategy : {GoldenRatioSearch, HillClimbingSearch, GlobalSearch, FullScan}) {
        Trial run(strategy, 200, 112, 240, 1);
        const Search_result result = run.Until(2000, [](uint32_t) { return 50; });
        EXPECT_EQ(result.state, State_id::Focused) << int{strategy};
        EXPECT_TRUE(result.position >= 112 && result.position <= 240) << int{strategy} << result.position;
    }
}

TEST(FocusSearch, GivesUpAfterTooManySamples)
{
    // Each count is below the 5000 that Until allows, so the search itself gives up. It then
    // answers with its start position, 7, and reports its end once; reset does not report it
    // again.
    for (const auto& [strategy, samples] : {std::pair{GoldenRatioSearch, 22u},
                                            {GlobalSearch, 302u},
                                            {HillClimbingSearch, 302u},
                                            {FullScan, 1026u}}) {
        Trial run(strategy, 7, 0, 10'000'000, 0);
        const Search_result result = run.Until(5000, [](uint32_t) { return 0; });
        EXPECT_EQ(result, (Search_result{State_id::Error, 7})) << int{strategy};
        EXPECT_EQ(run.measured.size(), samples) << int{strategy};
        run.search->reset();
        EXPECT_EQ(run.finished, 1);
        EXPECT_FALSE(run.search->focused() || run.search->focusing());
    }
}

TEST(FocusSearch, CancelReturnsToTheStart)
{
    Trial run(FullScan, 70, 0, 100, 10);
    run.search->start();
    run.search->step(5);
    EXPECT_TRUE(run.search->focusing());
    run.search->reset(); // not while it runs
    EXPECT_EQ(run.finished, 0);
    EXPECT_EQ(run.search->start(), (Search_result{State_id::Focusing, 0}));
    run.cancel = true;
    // The flag takes effect one step late: this step still goes on to 20, and only the next one
    // answers Cancel with the start position, 70.
    EXPECT_EQ(run.search->step(0), (Search_result{State_id::Focusing, 20}));
    EXPECT_EQ(run.search->step(0), (Search_result{State_id::Cancel, 70}));
    EXPECT_EQ(CreateSearchPeak(8, 0, 0, 1, 1, 1, {}, &run.cancel), nullptr);
}

TEST(ContinuousFocus, WidensItsStridesOverAFlatImage)
{
    Trial run(ContinuousSearch, 100, 0, 1000, 0);
    run.Until(9, [](uint32_t) { return 5000; });
    // After the first sample is repeated, the strides are 1, 4, 7, 10, 13, 32 and 32.
    EXPECT_EQ(run.measured, (Positions{100, 100, 101, 105, 112, 122, 135, 167, 199}));
    EXPECT_TRUE(run.search->focusing());
}

TEST(ContinuousFocus, FollowsThePeak)
{
    Trial run(ContinuousSearch, 100, 0, 1000, 0);
    Lens lens{0, 1000, 400};
    const auto sharpness = [&](uint32_t position) { return lens.SharpnessAt(position) / 1000; };
    Search_result result = run.Until(300, sharpness);
    for (const uint32_t peak : {400u, 650u}) {
        lens.peak = peak;
        double distance = 0;
        // A continuous search keeps moving around the peak, so its mean distance is checked
        // instead of one position. The first 300 steps let it settle and don't count.
        for (int i = 0; i < 600; i++) {
            result = run.search->step(sharpness(result.position));
            distance += i < 300 ? 0 : std::abs(static_cast<double>(result.position) - peak) / 300;
        }
        EXPECT_LT(distance, 60) << peak;
    }
}

TEST(TriggeredFocus, StaysAtThePeakUntilTheImageChanges)
{
    Trial run(ContinuousTriggeredSearch, 150, 112, 240, 1);
    Lens lens{112, 240, 180};
    const auto sharpness = [&](uint32_t position) { return lens.SharpnessAt(position) / 100; };
    const auto isFocused = [&](Search_result result) {
        for (int i = 0; i < 300 && !run.search->focused(); i++)
            result = run.search->step(sharpness(result.position));
        return result.position;
    };
    uint32_t position = isFocused(run.search->start());
    ASSERT_TRUE(run.search->focused());
    EXPECT_NEAR(position, 180, 4);

    for (int i = 0; i < 50; i++)
        EXPECT_EQ(run.search->step(sharpness(position)), (Search_result{State_id::Focused, position}));

    lens.peak = 130;
    // The lens stays where it is while the sharpness there drops. The search has to notice this
    // within 50 steps and begin anew.
    for (int i = 0; i < 50 && run.search->focused(); i++)
        run.search->step(sharpness(position));
    ASSERT_TRUE(run.search->focusing());
    position = isFocused({State_id::Focusing, position});
    EXPECT_NEAR(position, 130, 4);

    // The image is unchanged here, so only the trigger can start this search.
    run.search->trigger();
    run.search->step(sharpness(position));
    EXPECT_TRUE(run.search->focusing());
}

}
