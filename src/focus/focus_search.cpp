/*
 * Looks for the position with the highest sharpness, one sample at a time: each step takes the
 * sharpness measured at the current position and returns where to measure next. Finite_search
 * leads from Start through FirstStep and repeated FocusingStep calls to FocusedStep, which gives
 * the result. The classes derived from it choose the positions and say when the peak is found.
 * Scans cross the range once, while the other searches shrink the window from m_low to m_high
 * until it is within tolerance. CreateSearchPeak picks the search by strategy.
 */
#include "focus/focus_search.h"

#include "focus/focus_search_state.h"

#include <iterator>
#include <map>
#include <optional>

namespace auto_focus::search_peak {

namespace {

// A search that ends: with a result, or after too many samples.
class Finite_search : public Search_peak
{
public:
    Finite_search(Search_setup setup, uint32_t sampleLimit)
        : Search_peak(std::move(setup)), m_sampleLimit(sampleLimit)
    {
    }

protected:
    virtual uint32_t Begin() = 0; // names the first position
    // Gets the sharpness at m_position and leaves the next position there, which FocusingStep
    // returns unless the peak is found.
    virtual void Update(int32_t sharpness) = 0;
    // FirstStep calls it for the second position; all later moves are up to Update.
    virtual uint32_t NextPosition() = 0;
    virtual bool IsFound() const = 0;
    virtual uint32_t LastPosition() const { return m_position; } // to measure once more when it is found

    virtual void TakeFirst(int32_t sharpness) { m_bestSharpness = sharpness; }

    uint32_t FocusedStep(int32_t sharpness) override
    {
        TakeIfBetter(sharpness);
        return m_bestPosition;
    }

    void TakeIfBetter(int32_t sharpness)
    {
        // Equal sharpness keeps the earlier position. Hill_climbing_search relies on this to have
        // the start of a plateau as its best.
        if (sharpness <= m_bestSharpness)
            return;
        m_bestPosition = m_position;
        m_bestSharpness = sharpness;
    }

    uint32_t SampleCount() const { return m_sampleCount; }
    // A step of 4 accepts a width of 5 but not of 6. In 64 bits, the largest step plus 1 can't
    // wrap to 0.
    bool IsWithinTolerance(uint32_t width) const { return width <= uint64_t{m_setup.step} + 1; }

    int32_t m_bestSharpness = 0;
    uint32_t m_bestPosition = 0;
    uint32_t m_low = 0, m_high = 0; // where the peak is searched now

private:
    uint32_t Start() final
    {
        // Begin works with these limits, so they must be set before it is called.
        m_low = m_setup.minPosition;
        m_high = m_setup.maxPosition;
        m_bestSharpness = 0;
        m_position = m_bestPosition = Begin();
        return m_position;
    }

    uint32_t FirstStep(int32_t sharpness) final
    {
        m_sampleCount = 1;
        TakeFirst(sharpness);
        m_position = NextPosition();
        SwitchTo(State_id::Focusing);
        return m_position;
    }

    uint32_t FocusingStep(int32_t sharpness) final
    {
        // Update runs before the count goes up, so SampleCount leaves out the sample in hand.
        // Cancelling comes before a result, and a result before the limit: with a limit of 20, the
        // twenty-first sample ends in Error unless the peak is found with it.
        Update(sharpness);
        m_sampleCount++;
        if (IsCancelled())
            SwitchTo(State_id::Cancel);
        else if (IsFound()) {
            m_position = LastPosition();
            SwitchTo(State_id::Focused);
        } else if (m_sampleCount > m_sampleLimit)
            SwitchTo(State_id::Error);
        return m_position;
    }

    uint32_t PositionAfterFailure() const final { return m_setup.startPosition; }
    void Finished() final { m_setup.onFinished(); }

    const uint32_t m_sampleLimit;
    uint32_t m_sampleCount = 0;
};

// ---- scans: once over the whole range

class Full_scan : public Finite_search
{
public:
    Full_scan(Search_setup setup, bool downwards)
        : Finite_search(std::move(setup), 1024), m_downwards(downwards)
    {
    }

private:
    uint32_t Begin() override { return m_downwards ? m_high : m_low; }
    // True as soon as Update has moved to the far end, whose sample is then taken by FocusedStep.
    // From 0 to 10 with step 4, the samples at 0, 4 and 8 come first and the one at 10 ends the
    // scan.
    bool IsFound() const override { return m_position == (m_downwards ? m_low : m_high); }

    uint32_t NextPosition() override
    {
        // With a stride of 0 the scan would stay at its first position.
        const uint32_t stride = std::max(m_setup.step, 1u);
        return m_downwards ? MoveDown(m_position, stride, m_low) : MoveUp(m_position, stride, m_high);
    }

    void Update(int32_t sharpness) override
    {
        TakeIfBetter(sharpness);
        m_position = NextPosition();
    }

    const bool m_downwards;
};

// Looks closely only where the sharpness rises.
class Rule_based_search : public Finite_search
{
public:
    // m_fine is read from m_setup because setup has already been moved into the base.
    explicit Rule_based_search(Search_setup setup)
        : Finite_search(std::move(setup), 300), m_fine(std::max(m_setup.step, 1u))
    {
    }

private:
    static constexpr uint32_t kSamplesBeforeRules = 5;
    static constexpr int kFallsBeforeMedium = 3;

    uint32_t Begin() override
    {
        m_stride = m_fine;
        return m_low;
    }

    uint32_t NextPosition() override { return MoveUp(m_position, m_stride, m_high); }
    bool IsFound() const override { return m_position >= m_high; }

    void TakeFirst(int32_t sharpness) override
    {
        m_lastSharpness = sharpness;
        TakeIfBetter(sharpness);
    }

    void Update(int32_t sharpness) override
    {
        // The sixth sample is the first to be judged. ChooseStride compares it with the sample
        // before and the best so far, so it must run before both are updated.
        if (SampleCount() >= kSamplesBeforeRules)
            ChooseStride(sharpness);
        m_lastSharpness = sharpness;
        TakeIfBetter(sharpness);
        m_position = NextPosition();
    }

    // With a best of 1000, a sharpness of 250 or less takes the coarse stride. Otherwise a rise by
    // more than a quarter takes the fine one: after 400, 501 does. A smaller rise keeps a fine
    // stride but turns a coarse one to medium, and so does no change at any stride. Falls at wider
    // strides change nothing; at the fine stride the third in a row gives medium.
    void ChooseStride(double sharpness)
    {
        const double rise = sharpness - m_lastSharpness;
        const uint64_t medium = 5 * m_fine, coarse = 10 * m_fine;
        if (m_bestSharpness * 0.25 >= sharpness)
            m_stride = coarse;
        else if (rise > m_lastSharpness * 0.25 || (rise > 0 && m_stride == m_fine))
            m_stride = m_fine;
        else if (rise >= 0)
            m_stride = medium;
        else if (m_stride == m_fine && ++m_falls == kFallsBeforeMedium)
            m_stride = medium;
        else
            return;
        // Reached whenever a rule has chosen a stride, so a rise between falls starts the count
        // again.
        m_falls = 0;
    }

    const uint64_t m_fine;
    uint64_t m_stride = 0;
    int32_t m_lastSharpness = 0;
    int m_falls = 0; // in a row, at the fine stride
};

// ---- searches that narrow an interval around the peak

class Golden_ratio_search : public Finite_search
{
public:
    explicit Golden_ratio_search(Search_setup setup) : Finite_search(std::move(setup), 20) {}

private:
    uint32_t PointAt(uint32_t permille) const
    {
        // The product needs 64 bits: a width above about 7 million times 618 no longer fits in 32.
        return m_low + static_cast<uint32_t>(uint64_t{m_high - m_low} * permille / 1000);
    }

    uint32_t LowerPoint() const { return PointAt(382); }
    uint32_t UpperPoint() const { return PointAt(618); }

    uint32_t Begin() override { return UpperPoint(); }
    uint32_t NextPosition() override { return LowerPoint(); }
    bool IsFound() const override { return IsWithinTolerance(m_high - m_low); }

    // Compares the new point with the best and makes the worse one the window's new edge. From 0
    // to 1000, 618 is measured first, then 382. If 382 is better, 618 becomes m_high and the next
    // point is 236; if not, 382 becomes m_low and the next is 763. The better point already lies
    // near the other inner point of the new window, so one sample per round is enough.
    void Update(int32_t sharpness) override
    {
        const bool isBetter = sharpness > m_bestSharpness;
        const uint32_t worse = isBetter ? m_bestPosition : m_position;
        // Must be worked out before TakeIfBetter, which may move m_bestPosition to the new point.
        const bool keepLowerPart = isBetter == (m_position < m_bestPosition);
        TakeIfBetter(sharpness);
        (keepLowerPart ? m_high : m_low) = worse;
        m_position = keepLowerPart ? LowerPoint() : UpperPoint();
    }
};

uint32_t TenthOf(uint32_t width)
{
    // At least 1, or a pass over a window narrower than 10 would never move on.
    return std::max(1u, width / 10);
}

// Passes over a window, the next always around the best of the last.
class Global_search : public Finite_search
{
public:
    explicit Global_search(Search_setup setup) : Finite_search(std::move(setup), 300) {}

private:
    uint32_t Begin() override
    {
        m_stride = TenthOf(m_high - m_low);
        m_sharpnessOfRun = 0;
        return m_low;
    }

    uint32_t NextPosition() override { return MoveUp(m_position, m_stride, m_high); }

    void Update(int32_t sharpness) override
    {
        TakeIfBetter(sharpness);
        if (m_position < m_high) {
            m_position = NextPosition();
            return;
        }
        // A pass without sharpness doesn't tell where the peak is, so the same window is sampled
        // again at half the stride.
        if (m_bestSharpness > 0)
            Narrow();
        else
            m_stride = std::max(1u, m_stride / 2);
        // The next pass is judged on its own; the best of all passes stays in m_bestOfRun.
        m_bestPosition = 0;
        m_bestSharpness = 0;
        m_position = m_low;
    }

    void Narrow()
    {
        KeepBestOfRun();
        // At stride 1 no finer pass is possible, so the window shrinks to the best position, and
        // its width of 0 makes IsFound true.
        if (m_stride == 1) {
            m_low = m_high = m_bestOfRun;
            return;
        }
        const double width = m_high - m_low;
        m_low = MoveDown(m_bestPosition, m_stride, m_setup.minPosition);
        m_high = MoveUp(m_bestPosition, m_stride, m_setup.maxPosition);
        // The stride shrinks in proportion to the window. From 0 to 1000 with stride 100 and the
        // best at 400, the window becomes 300 to 500 and the stride 200 / 1000 * 100 = 20.
        m_stride = std::max(1u, static_cast<uint32_t>((m_high - m_low) / width * m_stride));
    }

    void KeepBestOfRun()
    {
        if (m_bestSharpness <= m_sharpnessOfRun)
            return;
        m_bestOfRun = m_bestPosition;
        m_sharpnessOfRun = m_bestSharpness;
    }

    bool IsFound() const override { return IsWithinTolerance(m_high - m_low); }

    // In a range that is narrow from the start, no pass has ended.
    uint32_t LastPosition() const override
    {
        // After a pass without sharpness m_bestPosition is 0, which may lie below the range; m_low
        // is the least that is returned.
        return m_sharpnessOfRun > 0 ? m_bestOfRun : std::max(m_bestPosition, m_low);
    }

    uint32_t FocusedStep(int32_t sharpness) override
    {
        TakeIfBetter(sharpness);
        KeepBestOfRun();
        return LastPosition();
    }

    uint32_t m_stride = 0;
    int32_t m_sharpnessOfRun = 0;
    uint32_t m_bestOfRun = 0;
};

// Passes from below that end as soon as the peak lies behind.
class Hill_climbing_search : public Finite_search
{
public:
    explicit Hill_climbing_search(Search_setup setup) : Finite_search(std::move(setup), 300) {}

private:
    using Samples = std::map<uint32_t, int32_t>; // sharpness by position
    using Sample = Samples::const_iterator;

    uint32_t Begin() override
    {
        m_samples.clear();
        m_refinedBest.reset();
        m_stride = TenthOf(m_high - m_low);
        return m_low;
    }

    uint32_t NextPosition() override { return MoveUp(m_position, m_stride, m_high); }

    void TakeFirst(int32_t sharpness) override
    {
        m_samples[m_position] = sharpness;
        m_bestSharpness = sharpness;
    }

    void Update(int32_t sharpness) override
    {
        m_samples[m_position] = sharpness;
        TakeIfBetter(sharpness);
        if (m_position >= m_high)
            EndPass();
        else if (IsPeakPassed())
            NarrowAround(m_samples.find(m_bestPosition), std::next(m_samples.find(m_bestPosition)));
        else {
            m_position = NextPosition();
            return;
        }
        // Only now, because NarrowAround works with iterators into the map.
        m_samples.clear();
        // The best must survive here: LastPosition returns its position, and FocusedStep compares
        // the last sample with its sharpness.
        if (IsWithinTolerance(m_high - m_low))
            return;
        m_bestPosition = 0;
        m_bestSharpness = 0;
        m_position = m_low;
    }

    // Two samples after the best, and each lower than the one before.
    bool IsPeakPassed() const
    {
        // Without a positive sharpness, m_bestPosition may be the 0 set between passes, for which
        // the map need not hold a sample.
        if (m_bestSharpness <= 0)
            return false;
        const Sample best = m_samples.find(m_bestPosition);
        // Sharpness 5, 9, 7, 4 has passed its peak; 9, 7, 7 has not. A plateau such as 9, 9, 7
        // fails as well, since the equal neighbour counts as staying, and is left to EndPass.
        const auto risesOrStays = [](const auto& a, const auto& b) { return b.second >= a.second; };
        return std::distance(best, m_samples.end()) >= 3 &&
               std::adjacent_find(best, m_samples.end(), risesOrStays) == m_samples.end();
    }

    void EndPass()
    {
        const auto differs = [this](const auto& sample) { return sample.second != m_bestSharpness; };
        const bool isFlat = std::none_of(m_samples.begin(), m_samples.end(), differs);
        const bool isFine = IsWithinTolerance(m_stride);
        // Nothing to aim at: no sharpness, or equal samples at a stride that may have stepped over
        // the peak. The window stays and is passed again more densely; if that never helps, the
        // sample limit ends the search.
        if (m_bestSharpness <= 0 || (isFlat && !isFine)) {
            m_stride = std::max(1u, m_stride / 2);
            return;
        }
        // Even fine samples are all equal, so the position that the last narrowing chose is kept,
        // or the first of the pass if there was none.
        if (isFlat) {
            CollapseOnto(m_refinedBest.value_or(m_bestPosition));
            return;
        }
        Sample best = m_samples.find(m_bestPosition);
        // With equal best samples at 40, 50 and 60 and a lower one at 70, the distance is 3 and
        // the best moves by 3 / 2 = 1 to 50. A plateau that reaches the end of the pass keeps its
        // first sample.
        Sample after = std::find_if(best, m_samples.cend(), differs);
        if (after != m_samples.end()) // the middle of a plateau
            std::advance(best, std::distance(best, after) / 2);
        else
            after = std::next(best);
        m_bestPosition = best->first;
        if (isFine)
            CollapseOnto(m_bestPosition);
        else
            NarrowAround(best, after);
    }

    void NarrowAround(Sample best, Sample after)
    {
        // The neighbours of the best become the edges; where there is none, the old edge stays.
        // With the best at 300 between samples at 200 and 400, the new stride is 20.
        if (best != m_samples.begin())
            m_low = std::prev(best)->first;
        if (after != m_samples.end())
            m_high = after->first;
        m_stride = TenthOf(m_high - m_low);
        m_refinedBest = best->first;
    }

    void CollapseOnto(uint32_t position)
    {
        m_refinedBest = position;
        m_low = m_high = position;
    }

    bool IsFound() const override { return IsWithinTolerance(m_high - m_low); }
    uint32_t LastPosition() const override { return m_bestPosition; }

    uint32_t FocusedStep(int32_t sharpness) override
    {
        // The last sample replaces the result only if it is sharper. Without any narrowing, as in
        // a range within tolerance from the start, the position just measured is the result.
        if (sharpness > m_bestSharpness) {
            m_refinedBest = m_position;
            m_bestSharpness = sharpness;
        }
        return m_refinedBest.value_or(m_position);
    }

    uint32_t m_stride = 0;
    Samples m_samples;                     // of this pass
    std::optional<uint32_t> m_refinedBest; // around which the window was narrowed last
};

}

std::unique_ptr<Isearch_peak> CreateSearchPeak(uint8_t strategy, uint32_t startPosition, uint32_t minPosition,
                                               uint32_t maxPosition, uint32_t /*increment*/, uint32_t step,
                                               std::function<void()> onFinished,
                                               const std::atomic<bool>* cancel)
{
    // The cancel flag is passed on as a plain pointer, so what it points to must outlive the
    // search.
    Search_setup setup{startPosition, minPosition, maxPosition, step, std::move(onFinished), cancel};
    switch (strategy) {
    case GoldenRatioSearch:
        return std::make_unique<Golden_ratio_search>(std::move(setup));
    case HillClimbingSearch:
        return std::make_unique<Hill_climbing_search>(std::move(setup));
    case GlobalSearch:
        return std::make_unique<Global_search>(std::move(setup));
    case FullScan:
        return std::make_unique<Full_scan>(std::move(setup), false);
    case FullScanReverse:
        return std::make_unique<Full_scan>(std::move(setup), true);
    case RuleBasedSearch:
        return std::make_unique<Rule_based_search>(std::move(setup));
    case ContinuousSearch:
        return CreateContinuousSearch(std::move(setup));
    case ContinuousTriggeredSearch:
        return CreateContinuousTriggeredSearch(std::move(setup));
    // An unknown strategy gives null, which the caller has to check.
    default:
        return nullptr;
    }
}

}
