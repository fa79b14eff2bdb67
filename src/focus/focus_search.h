// Finds the lens position at which the image is sharpest, one measured image after the other.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

namespace auto_focus::search_peak {

enum class State_id : uint32_t // applications see the numbers
{
    Init = 0,
    Error = 1, // too many samples
    Focused = 2,
    Focusing = 4,
    Cancel = 16,
};

struct Search_result
{
    State_id state; // before the call
    uint32_t position;

    bool operator==(const Search_result&) const = default;
};

// The owner moves the lens to the position that start or step names, and hands the sharpness measured there
// to step, until the state is neither Init nor Focusing: then the position is the result, and reset ends the
// run.
class Isearch_peak
{
public:
    virtual ~Isearch_peak() = default;
    virtual Search_result start() = 0;
    virtual Search_result step(int32_t sharpness) = 0;
    virtual void reset() = 0;

    // These may be called from any thread.
    virtual bool focusing() const = 0;
    virtual bool focused() const = 0;
    virtual void trigger() = 0; // search again, for those that go on watching the image
};

enum Strategy : uint8_t
{
    GoldenRatioSearch,
    HillClimbingSearch,
    GlobalSearch,
    FullScan,
    FullScanReverse,
    RuleBasedSearch,
    ContinuousSearch,
    ContinuousTriggeredSearch,
};

// Step is the stride of scans and the tolerance of the other searches. The cancel flag stays the owner's and
// must outlive the search; onFinished is called by the reset that ends a run, but not by continuous searches.
// An unknown strategy gives none.
std::unique_ptr<Isearch_peak> CreateSearchPeak(uint8_t strategy, uint32_t startPosition, uint32_t minPosition,
                                               uint32_t maxPosition, uint32_t increment, uint32_t step,
                                               std::function<void()> onFinished,
                                               const std::atomic<bool>* cancel);

}
