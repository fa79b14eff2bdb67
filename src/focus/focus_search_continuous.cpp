/*
 * Two searches that go on after the peak is found, each fed one sharpness per call and answering
 * with the next lens position. The first stays in Focusing and varies its stride: wide where the
 * image hardly changes, narrow after a turn at a peak. The second sweeps to and fro with a stride
 * that shrinks to 3, switches to Focused, and from then on compares new samples with a reference
 * until a lasting change or a trigger starts new sweeps. In both, a sample belongs to the position
 * returned last, so it must be evaluated before the position is moved.
 */
#include "focus/focus_search_state.h"

#include <array>
#include <cmath>
#include <optional>

namespace auto_focus::search_peak {

namespace {

template <class T, size_t N>
class Latest // the last N values
{
public:
    void Add(const T& value)
    {
        // The oldest value is overwritten once the array is full. Clear resets both counters, so
        // the valid values always fill the slots from 0 to m_count - 1, which is what Least and
        // Greatest look through.
        m_values[m_next] = value;
        m_next = (m_next + 1) % N;
        m_count = std::min(m_count + 1, N);
    }

    void Clear() { m_count = m_next = 0; }
    // Needs at least one value since Clear; the searches add their sample before they ask.
    const T& Least() const { return *std::min_element(m_values.begin(), m_values.begin() + m_count); }
    const T& Greatest() const { return *std::max_element(m_values.begin(), m_values.begin() + m_count); }

private:
    std::array<T, N> m_values{};
    size_t m_next = 0, m_count = 0;
};

// A search that never ends.
class Endless_search : public Search_peak
{
public:
    using Search_peak::Search_peak;

protected:
    uint32_t PositionAfterFailure() const final { return m_position; }

    uint32_t StartPosition() const
    {
        // The upper limit is applied last and so wins if the limits cross, where std::clamp would
        // be undefined.
        return std::min(std::max(m_setup.startPosition, m_setup.minPosition), m_setup.maxPosition);
    }

    uint32_t Low() const { return m_setup.minPosition; }
    uint32_t High() const { return m_setup.maxPosition; }

    uint32_t MoveFrom(uint32_t position, uint32_t stride) const
    {
        return m_downwards ? MoveDown(position, stride, Low()) : MoveUp(position, stride, High());
    }

    // Only the limit ahead counts: at the upper one this is true while moving up, and false after
    // Reverse, unless both limits are the same.
    bool IsAtEnd() const { return m_downwards ? m_position <= Low() : m_position >= High(); }
    void Reverse() { m_downwards = !m_downwards; }

private:
    bool m_downwards = false;
};

// Keeps the lens moving: in small strides around the peak, in large ones far from it.
class Continuous_search : public Endless_search
{
public:
    using Endless_search::Endless_search;

    // The state stays Focusing for the whole run, so the stride tells whether the search is still
    // far from the peak.
    bool focusing() const override { return m_stride > 10; }

private:
    static constexpr int kLargestStride = 32;

    struct Sample
    {
        int32_t sharpness = 0;
        uint32_t position = 0;

        // Compares the sharpness first, so Greatest finds the sharpest sample, and the higher
        // position among equals.
        auto operator<=>(const Sample&) const = default;
    };

    uint32_t Start() override
    {
        m_isClimbing = true;
        m_stride = 1;
        m_position = StartPosition();
        SwitchTo(State_id::Init);
        return m_position;
    }

    // The first sample is not used; the same position is measured again for FocusingStep.
    uint32_t FirstStep(int32_t) override
    {
        SwitchTo(State_id::Focusing);
        return m_position;
    }

    uint32_t FocusedStep(int32_t) override { return m_position; }

    // The order matters: the sample is stored with the position it was taken at, before Move
    // changes that. The rise and the percentage feed all later decisions, and m_lastSharpness is
    // replaced only after TurnWhenFallen and Move have compared with it.
    uint32_t FocusingStep(int32_t sharpness) override
    {
        m_recent.Add({sharpness, m_position});
        m_cooldown = std::max(0, m_cooldown - 1);
        m_rise = static_cast<double>(sharpness) - m_lastSharpness;
        m_percent = ChangeInPercent(sharpness);
        NoteRise();
        WidenWhileQuiet();
        const uint32_t base = TurnWhenFallen(sharpness);
        Move(base, sharpness);
        m_lastSharpness = sharpness;
        SwitchTo(State_id::Focusing);
        return m_position;
    }

    double ChangeInPercent(int32_t sharpness) const
    {
        // Avoids a division by zero: any change from 0 counts as 100 percent. Otherwise 200
        // followed by 190 gives 5.
        if (m_lastSharpness == 0)
            return sharpness != 0 ? 100 : 0;
        return std::abs(m_rise) * 100 / m_lastSharpness;
    }

    void NoteRise()
    {
        if (m_rise > 0) {
            m_hasRisen = true;
            if (m_percent > 2)
                m_isClimbing = true;
        }
        // Until a rise of more than 2 percent is seen, each step doubles the stride; after a deep
        // fall this alone takes it from 6 to 12, 24 and 32.
        if (!m_isClimbing)
            DoubleStride();
    }

    // Changes below 1 percent say little about the direction, so the stride grows. By this rule
    // alone a stride of 1 becomes 4, 7, 10 and 13 in the four quiet steps, then 26 and 32. The
    // place where doubling starts is kept in m_hold, so that Move can return there if the end
    // brings nothing better.
    void WidenWhileQuiet()
    {
        if (m_percent >= 1) {
            m_quietSteps = 4;
        } else if (m_quietSteps > 0) {
            // A stride above 16 is also brought down to 16 here.
            m_stride = std::min(16, m_stride + 3);
            m_quietSteps--;
        } else {
            DoubleStride();
            if (!m_hold)
                m_hold = m_position;
        }
    }

    // Returns the position from which the lens moves on.
    uint32_t TurnWhenFallen(int32_t sharpness)
    {
        // The current sample is among the three, so a new maximum can't count as a fall.
        const Sample best = m_recent.Greatest();
        // Wider strides must see a larger fall: 0.13 percent at stride 1, 2 percent at 15 and 6.4
        // percent at 32, where the factor 1.5 applies.
        const double allowed = m_stride / 750.0 * (m_stride > 16 ? 1.5 : 1.0);
        const bool isIgnored = m_cooldown > 0 && m_stride >= 10;
        uint32_t base = m_position;
        if (!isIgnored && best.sharpness * (1 - allowed) > sharpness) {
            // Compares the previous sample with the one noted at the last turn. If 1000 was noted
            // and the previous sample is 790, the peak has moved away, and small strides would
            // take too long to find it.
            const bool isDeep = m_sharpnessBeforeTurn * 0.8 > m_lastSharpness && m_stride < 4;
            m_sharpnessBeforeTurn = m_lastSharpness;
            Reverse();
            if (isDeep) {
                m_stride = 6;
                m_isClimbing = m_hasRisen = false;
                // Leaves before SettleOrWiden, so that the next move is made with the stride of 6.
                // The lens goes on from where it is, as the best position is no longer worth
                // returning to.
                return base;
            }
            ReturnToBest();
            // The next position is counted from the best one in the new direction. With samples at
            // 100, 104 and 108, the best at 104 and the stride halved from 4 to 2, the lens goes
            // to 102.
            base = best.position;
        }
        SettleOrWiden();
        return base;
    }

    void ReturnToBest()
    {
        ForgetQuiet();
        // Halves the stride only when a clear change follows a clear rise, the sign of a real
        // peak; turns caused by noise leave it as it is.
        if (m_stride > 1 && m_percent > 1 && m_isClimbing && m_hasRisen) {
            m_stride = m_stride / 2;
            if (m_stride > 1)
                m_settleSteps = m_strongRises = 4;
        }
        // FocusingStep lowers this before it is tested, so wide strides ignore a fall in just the
        // next step.
        m_cooldown = 2;
        m_recent.Clear();
    }

    void SettleOrWiden()
    {
        // Once settled, a stride below 10 doubles in every third step, and a wider one in each
        // step up to 32.
        if (m_settleSteps == 0) {
            if (m_slowSteps < 2 && m_stride < 10) {
                m_slowSteps++;
            } else if (m_stride < kLargestStride) {
                DoubleStride();
                m_slowSteps = 0;
            }
            return;
        }
        if (m_cooldown > 0)
            return;
        // The increment cancels the decrement below, so a strong rise delays the end of settling
        // by one step, at most four times. A fall after settling has begun to count down ends
        // these delays.
        if (m_rise > 0 && m_percent > 5 && m_strongRises > 0) {
            m_strongRises--;
            m_settleSteps++;
        } else if (m_rise < 0 && m_settleSteps < 4) {
            m_strongRises = 0;
        }
        m_settleSteps--;
    }

    void Move(uint32_t base, int32_t sharpness)
    {
        if (!IsAtEnd()) {
            m_position = MoveFrom(base, m_stride);
            return;
        }
        if (sharpness >= m_lastSharpness * 1.015) { // the peak is at this end: stay near it
            m_stride = 1;
            ForgetQuiet();
            // The direction still points at the limit here, so a lens that stands there is
            // measured there once more.
            m_position = MoveFrom(base, m_stride);
        } else if (m_hold) {
            m_position = *m_hold;
            m_hold.reset();
        }
        // Must come last, since IsAtEnd and MoveFrom above need the old direction.
        Reverse();
    }

    void ForgetQuiet()
    {
        m_hold.reset();
        m_slowSteps = 0;
        m_quietSteps = 4;
    }

    void DoubleStride() { m_stride = std::min(kLargestStride, 2 * m_stride); }

    // Atomic because focusing reads it from other threads.
    std::atomic<int> m_stride = 1;
    int32_t m_lastSharpness = 0, m_sharpnessBeforeTurn = 0;
    double m_rise = 0, m_percent = 0;         // of this sample over the last
    bool m_isClimbing = true;                 // a clear rise since the last deep fall
    bool m_hasRisen = false;                  // any rise since then
    int m_settleSteps = 4, m_strongRises = 4; // before the stride may grow; rises that may still delay it
    int m_quietSteps = 0, m_slowSteps = 0;    // before the stride doubles
    int m_cooldown = 0;                       // after a turn
    std::optional<uint32_t> m_hold;           // where the sharpness became flat
    Latest<Sample, 3> m_recent;
};

// Sweeps until the peak is passed in the finest stride, then stays there and watches the image.
class Continuous_triggered_search : public Endless_search
{
public:
    using Endless_search::Endless_search;

    // Only sets a flag, which the next FocusedStep picks up. StayAtBest clears it, so a request
    // made during a sweep lapses when that sweep finds the peak.
    void trigger() override { m_isTriggered = true; }

private:
    static constexpr int kFinestStride = 3, kLargestStride = 8, kFirstStride = 6;
    static constexpr int kFramesOfSweep = 10, kFramesBetweenTurns = 3;

    uint32_t Start() override
    {
        m_position = StartPosition();
        m_focusSpread = 1;
        BeginSweeps();
        SwitchTo(State_id::Focusing);
        return m_position;
    }

    // Used by Start and by a restart from Focused. The best position begins at the current one, so
    // it is valid before a sample has been rated.
    void BeginSweeps()
    {
        m_stride = kFirstStride;
        m_focusPeak = m_bestSharpness = m_previousBest = 0;
        m_frames = 0;
        m_bestPosition = m_position;
        m_recent.Clear();
    }

    uint32_t FirstStep(int32_t) override { return m_position; }

    uint32_t FocusingStep(int32_t sharpness) override
    {
        // Both counters stop at their limits, which is why later code can test them with ==.
        m_frames = std::min(kFramesOfSweep, m_frames + 1);
        m_framesSinceTurn = std::min(kFramesBetweenTurns, m_framesSinceTurn + 1);
        State_id next = State_id::Focusing;
        if (sharpness != 0) { // 0: nothing was measured
            Observe(sharpness);
            CountRisesAndFalls(sharpness);
            next = Decide();
            m_position = MoveFrom(m_position, m_stride);
        }
        m_lastSharpness = sharpness;
        SwitchTo(next);
        return m_position;
    }

    // Without any light the spread is no number, and no comparison with it holds.
    void Observe(int32_t sharpness)
    {
        m_recent.Add(sharpness);
        const double greatest = m_recent.Greatest();
        m_spread = (greatest - m_recent.Least()) / greatest;
    }

    void CountRisesAndFalls(int32_t sharpness)
    {
        const bool isFine = m_stride == kFinestStride;
        // A change must exceed 2 percent and 4000, or 0.5 percent and 1000 in the finest stride.
        // In wide strides 100000 needs a change above 4000, and 300000 one above 6000.
        const double threshold = std::max(sharpness * (isFine ? 0.005 : 0.02), isFine ? 1000.0 : 4000.0);
        const double rise = static_cast<double>(sharpness) - m_lastSharpness;
        if (rise > threshold) {
            m_rises = std::min(4, m_rises + 1);
            m_hasRisen = true;
        } else {
            // Counts down instead of starting over, so a single noisy sample doesn't wipe out a
            // trend.
            m_rises = std::max(0, m_rises - 1);
        }
        if (rise < -threshold) {
            m_falls = std::min(3, m_falls + 1);
        } else {
            m_falls = std::max(0, m_falls - 1);
            // A fall leaves this count alone. Above position 170 it is capped at 9, so it can't
            // reach the 10 at which Decide widens the stride.
            m_stepsWithoutFall = std::min(m_position > 170 ? 9 : 10, m_stepsWithoutFall + 1);
        }
        // After several rises a sample replaces the best even if it is lower, so the search
        // follows the slope it is on rather than an old maximum.
        if (sharpness > m_bestSharpness || (m_rises >= 3 && rise > 0)) {
            m_bestPosition = m_position;
            m_bestSharpness = sharpness;
        }
    }

    State_id Decide()
    {
        if (IsAtEnd()) {
            Reverse();
            // Falls seen on the way to the limit must not count as a passed peak after the turn.
            m_falls = 0;
        }
        if (m_falls >= 2 && m_hasRisen) {
            // Guards against settling on a lesser peak: after a sweep with 1000, this one needs
            // more than 800. In the first sweep the previous best is 0.
            const bool isAsGoodAsBefore = m_bestSharpness > m_previousBest * 0.8;
            if (m_stride == kFinestStride && isAsGoodAsBefore) {
                StayAtBest();
                return State_id::Focused;
            }
            if (m_framesSinceTurn == kFramesBetweenTurns)
                BeginNextSweep(isAsGoodAsBefore);
        }
        if (m_stepsWithoutFall >= 10)
            m_stride = std::min(kLargestStride, m_stride + 2);
        return State_id::Focusing;
    }

    void StayAtBest()
    {
        Reverse();
        m_position = m_bestPosition;
        m_needsRestart = m_isTriggered = false;
        m_settleSteps = 3;
        m_focusSpread = m_spread;
        // Starts 5 percent below the best, 9500 for 10000; a higher sample at the end of settling
        // replaces it.
        m_reference = m_focusPeak = static_cast<int32_t>(m_bestSharpness * 0.95);
        m_isPeakRising = true;
    }

    void BeginNextSweep(bool isAsGoodAsBefore)
    {
        Reverse();
        // The first ten frames keep the stride. Later a good sweep halves it, from 8 to 4 and then
        // to 3, and a worse one doubles it up to 8.
        if (m_frames == kFramesOfSweep)
            m_stride = isAsGoodAsBefore ? std::max(kFinestStride, m_stride / 2)
                                        : std::min(kLargestStride, 2 * m_stride);
        m_previousBest = m_bestSharpness;
        m_bestSharpness = 0;
        m_framesSinceTurn = m_falls = m_stepsWithoutFall = 0;
        m_hasRisen = false;
    }

    uint32_t FocusedStep(int32_t sharpness) override
    {
        Observe(sharpness);
        // Can only shrink: 0.2 with a new spread of 0.1 becomes 0.15, while a larger spread
        // changes nothing.
        m_focusSpread = std::min(m_focusSpread, (m_focusSpread + m_spread) * 0.5);
        // The step that ends settling only fixes the reference; watching begins with the next
        // sample.
        if (m_settleSteps == 0)
            Watch(sharpness);
        else if (--m_settleSteps == 0 && sharpness > m_reference)
            m_focusPeak = m_reference = sharpness;

        if ((m_needsRestart && m_spread <= 1) || m_isTriggered) {
            m_needsRestart = m_isTriggered = false;
            BeginSweeps();
            m_rises = m_falls = m_stepsWithoutFall = 0;
            // Lets the first turn of the new sweeps happen without a wait.
            m_framesSinceTurn = kFramesBetweenTurns;
            m_state = State_id::Focusing;
        } else if (m_settleSteps == 0) {
            // Raised after Watch, which has to compare the sample with the earlier reference.
            m_reference = std::max(m_reference, sharpness);
        }
        m_lastSharpness = sharpness;
        return m_position;
    }

    void Watch(int32_t sharpness)
    {
        // Follows only the first unbroken rise after focusing, while m_reference goes on growing.
        // A reference more than 33 percent above this peak, such as 1331 over 1000, therefore
        // shows that the image has become sharper since.
        if (m_isPeakRising && sharpness > m_focusPeak)
            m_focusPeak = sharpness;
        else
            m_isPeakRising = false;
        const double greatest = m_recent.Greatest();
        const double noise = std::floor(std::max(greatest * 0.01, greatest - m_recent.Least()));
        // With a reference of 10000 and samples from 6900 to 7000 the noise is 100, and 8000 >
        // 7100 is a drop. It counts only while the spread is at most 10 percent, so that brief
        // disturbances don't start a search.
        const bool hasDropped = m_reference * 0.8 > greatest + noise;
        const bool hasRisen = sharpness > m_reference * 1.1;
        const bool isSteady = m_spread <= 0.1;
        const bool isOvershoot = m_reference > m_focusPeak * 1.33;
        const bool isUnsteady = m_spread > m_focusSpread + 0.5;
        if (((hasDropped || hasRisen) && isSteady) || isOvershoot || isUnsteady)
            m_needsRestart = true;
    }

    int m_stride = kLargestStride;
    int32_t m_lastSharpness = 0;
    int32_t m_bestSharpness = 0, m_previousBest = 0; // of this sweep and the one before
    uint32_t m_bestPosition = 0;
    int m_rises = 0, m_falls = 0, m_stepsWithoutFall = 0;
    int m_frames = 0, m_framesSinceTurn = 0;
    bool m_hasRisen = false; // in this sweep
    Latest<int32_t, 5> m_recent;
    double m_spread = 0, m_focusSpread = 1; // of the last samples, relative; when the peak was found

    int m_settleSteps = 3; // before the watch begins
    int32_t m_reference = 0, m_focusPeak = 0;
    bool m_isPeakRising = true, m_needsRestart = false;
    std::atomic<bool> m_isTriggered = false;
};

}

std::unique_ptr<Isearch_peak> CreateContinuousSearch(Search_setup setup)
{
    return std::make_unique<Continuous_search>(std::move(setup));
}

std::unique_ptr<Isearch_peak> CreateContinuousTriggeredSearch(Search_setup setup)
{
    return std::make_unique<Continuous_triggered_search>(std::move(setup));
}

}
