// What all focus searches have in common: their states and the limits of the lens.
#pragma once

#include "focus/focus_search.h"

#include <algorithm>

namespace auto_focus::search_peak {

struct Search_setup
{
    uint32_t startPosition, minPosition, maxPosition, step;
    std::function<void()> onFinished;
    // Not owned, and read without a test for null at each change of state through SwitchTo.
    const std::atomic<bool>* cancel;
};

inline uint32_t MoveUp(uint32_t position, uint64_t stride, uint32_t high)
{
    // The 64-bit stride makes the sum 64 bits wide, so it can't wrap around before it is limited.
    return static_cast<uint32_t>(std::min<uint64_t>(high, position + stride));
}

inline uint32_t MoveDown(uint32_t position, uint32_t stride, uint32_t low)
{
    // Signed arithmetic lets the result go below zero: 5 less 8 is -3, which becomes the lower
    // limit.
    return static_cast<uint32_t>(std::max<int64_t>(low, int64_t{position} - stride));
}

class Search_peak : public Isearch_peak
{
public:
    explicit Search_peak(Search_setup setup) : m_setup(std::move(setup)) {}

    Search_result start() final
    {
        // Read before Start changes it, as the result reports the state before the call. In other
        // states nothing is started and the position is 0.
        const State_id state = m_state;
        return {state, state == State_id::Init ? Start() : 0};
    }

    Search_result step(int32_t sharpness) final
    {
        // A change made during this step shows in the result of the next one.
        const State_id state = m_state;
        switch (state) {
        case State_id::Init:
            return {state, FirstStep(sharpness)};
        case State_id::Focusing:
            return {state, FocusingStep(sharpness)};
        case State_id::Focused:
            return {state, FocusedStep(sharpness)};
        default:
            return {state, PositionAfterFailure()};
        }
    }

    void reset() final
    {
        // A run in progress isn't interrupted; only Focused, Error and Cancel lead back to Init.
        if (m_state == State_id::Init || m_state == State_id::Focusing)
            return;
        Finished();
        m_state = State_id::Init;
    }

    bool focusing() const override { return m_state == State_id::Focusing; }
    bool focused() const final { return m_state == State_id::Focused; }
    void trigger() override {}

protected:
    // Each returns the position to measure next.
    virtual uint32_t Start() = 0;
    virtual uint32_t FirstStep(int32_t sharpness) = 0;
    virtual uint32_t FocusingStep(int32_t sharpness) = 0;
    virtual uint32_t FocusedStep(int32_t sharpness) = 0;
    virtual uint32_t PositionAfterFailure() const = 0;
    // Empty by default, so a search that doesn't override it never calls onFinished.
    virtual void Finished() {}

    bool IsCancelled() const { return *m_setup.cancel; }
    // A cancellation takes precedence over whichever state was asked for.
    void SwitchTo(State_id state) { m_state = IsCancelled() ? State_id::Cancel : state; }

    const Search_setup m_setup;
    uint32_t m_position = 0; // named last
    std::atomic<State_id> m_state = State_id::Init;
};

std::unique_ptr<Isearch_peak> CreateContinuousSearch(Search_setup setup);
std::unique_ptr<Isearch_peak> CreateContinuousTriggeredSearch(Search_setup setup);

}
