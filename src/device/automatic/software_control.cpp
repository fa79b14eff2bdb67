/*
 * Works out by feedback how far an exposure or gain has to move, and keeps the settings behind it.
 * A regulator turns each error into a change with the help of its last inputs and outputs, and
 * calls itself settled when the error is small or it merely swings around the goal. Other helpers
 * handle gains that move in coarse steps, where the best step may still miss the reference. The
 * shared settings are guarded by one recursive mutex, which is released before the camera is given
 * a new measuring area.
 */
#include "device/automatic/software_control.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "link/driver_base.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

void CAutoRegulator::SetFactors(float proportional, float integral, float derivative)
{
    m_proportional = proportional;
    m_integral = integral;
    m_derivative = derivative;
}

void CAutoRegulator::FollowSpeed(uint32_t speed)
{
    // Only the proportional part depends on speed: 0 gives 0.05, 50 gives 0.275 and 100 gives 0.5.
    constexpr float kSlowest = 0.05f, kFastest = 0.5f;
    SetFactors(float(kSlowest + (kFastest - kSlowest) / 100.0 * speed), 0.05f, 0.1f);
}

void CAutoRegulator::Reset()
{
    std::ranges::fill(m_inputs, 0);
    std::ranges::fill(m_outputs, 0);
}

void CAutoRegulator::ScaleHistory(double factor)
{
    for (std::vector<int32_t>* history : {&m_inputs, &m_outputs})
        for (int32_t& change : *history)
            change = int32_t(change * factor);
}

int32_t CAutoRegulator::GetCorrection(int32_t measured, int32_t value) const
{
    // With reference 128, measured 64 and value 100, the value should double, so the correction is
    // 100. A measurement of 0 would divide by zero.
    return int32_t(double(m_reference) / measured * value + 0.5) - value;
}

bool CAutoRegulator::Step(int32_t error, int32_t input, int32_t* output)
{
    constexpr int kOscillation = 3; // changes of sign
    // Returns without writing output or touching the history, so callers can't rely on output
    // here.
    if (std::abs(error) <= m_hysteresis)
        return true;
    const int64_t sum = std::accumulate(m_inputs.begin(), m_inputs.end(), int64_t{input});
    const int64_t change = int64_t{input} - m_inputs.front();
    const double wanted =
        double(m_integral) * sum + double(m_proportional) * input + double(m_derivative) * change;
    // A quarter of the range leaves room to add three magnitudes below without overflow.
    auto result = int32_t(std::clamp<double>(wanted, INT32_MIN / 4, INT32_MAX / 4));

    bool isSettled = false;
    // Zero counts as positive. A new 5 after -4, 5 and -6, newest first, makes three changes of
    // sign and so an oscillation.
    int signChanges = (input < 0) != (m_inputs.front() < 0);
    for (size_t i = 1; i < m_inputs.size(); ++i)
        signChanges += (m_inputs[i] < 0) != (m_inputs[i - 1] < 0);
    if (signChanges >= kOscillation) {
        const int32_t mean = (std::abs(m_outputs[0]) + std::abs(result) + std::abs(m_outputs[1])) / 3;
        isSettled = mean <= m_quantum;
        if (isSettled && std::abs(input) <= m_quantum)
            return true; // and remembers the oscillation, else it would begin anew
        // Swings that are still large are damped by averaging with the last output: 8 and then -6
        // give 1.
        if (!isSettled)
            result = (m_outputs[0] + result) / 2;
    }
    std::shift_right(m_inputs.begin(), m_inputs.end(), 1);
    std::shift_right(m_outputs.begin(), m_outputs.end(), 1);
    m_inputs[0] = input;
    m_outputs[0] = *output = result;
    return isSettled;
}

bool TriedSteps::IsBest(int32_t step, int32_t next, int32_t error, int32_t brightness, double coarseStep)
{
    constexpr int32_t kNoise = 2;        // of the brightness, in steady light
    constexpr double kLargestStep = 0.4; // of the brightness; more is another light
    const double usual = kLargestStep * brightness, coarsest = std::max(usual, coarseStep);
    const auto before = std::ranges::find(m_tries, step, &Try::step);
    const bool isSameLight = before != m_tries.end() && std::abs(before->error - error) <= kNoise;
    // The newest try has the same step. While it stays the best its recorded error is kept, so
    // that a slow drift adds up until it exceeds the noise.
    if (before == m_tries.begin()) { // it hasn't moved
        // In another light with the same error, the next step may be closer.
        m_isBest = m_isBest && isSameLight && 2 * (std::abs(error) - kNoise) <= coarsest;
        if (!isSameLight)
            m_tries = {}; // they tell nothing of another light
        if (!m_isBest)
            m_tries[0] = {step, error};
        return m_isBest;
    }
    // The oldest of the eight tries has this step too, as it does when two steps alternate. Only
    // then may the coarse limit apply.
    const bool takeTurns = m_tries.back().step == step;
    const double largest = takeTurns ? coarsest : usual;
    const auto isOneStepTooFar = [&](const Try& since) {
        return since.step == next && (since.error < 0) != (error < 0) &&
               std::abs(since.error) >= std::abs(error) && std::abs(since.error - error) <= largest;
    };
    // Looks only at tries newer than the last one at this step. Say step 5 had error 10, step 6
    // then gave -15, and 5 has 10 again at brightness 100: 6 is farther off on the other side, and
    // the difference of 25 is within 40, so 5 is best.
    m_isBest = isSameLight && std::any_of(m_tries.begin(), before, isOneStepTooFar);
    std::shift_right(m_tries.begin(), m_tries.end(), 1);
    m_tries[0] = {step, error};
    return m_isBest;
}

int32_t AtLeastOneStep(int32_t change, int32_t wholeWay, int32_t step, int32_t least)
{
    // With step 10 and least 5, a change of 4 on a whole way of 35 becomes 10, and one of 2 on a
    // way of 7 becomes 7. The step must not be negative, or the clamp has no valid range.
    const bool isCloser = std::abs(wholeWay) > least;
    const bool isNext = std::abs(wholeWay) < 2 * step, isTooLittle = std::abs(change) < step;
    return isCloser && (isNext || isTooLittle) ? std::clamp(wholeWay, -step, step) : change;
}

int32_t GainQuantum(int32_t below, int32_t factor, int32_t above)
{
    if (above <= 0 || below == 0)
        return 0;
    // Half the distance between both neighbours: 100 and 124 give 12. At the lowest step only the
    // upper neighbour counts.
    return below > 0 ? (above - below) / 2 : above - factor;
}

bool SkipCounter::Skip()
{
    // A count of 4 leaves out four images and processes the fifth. If the count is lowered
    // meanwhile, the next image is processed at once.
    if (m_frames < Get()) {
        ++m_frames;
        return true;
    }
    m_frames = 0;
    return false;
}

bool ControlArea::FitsInto(const Rect& image) const
{
    // The sums use 64 bits so that a huge width can't wrap around, and 1 is added because x1 and
    // y1 are inclusive.
    return !IsSet() || (x >= image.x0 && y >= image.y0 && uint64_t(x) + width <= uint64_t(image.x1) + 1 &&
                        uint64_t(y) + height <= uint64_t(image.y1) + 1);
}

int ProgramStatisticsWindow(CDriverBase& base, Statistics purpose, const ControlArea& area, const Rect& image)
{
    struct Window
    {
        uint32_t one, left, right, top, bottom; // of the image, inclusive
    };
    if (!base.link.board.Has(uint32_t(purpose)))
        return kNotSupported;
    // Relative to the image, with inclusive ends: left 20 and width 100 give right 119. The area
    // must be set, since a width of 0 would put right before left.
    const uint32_t left = area.x - image.x0, top = area.y - image.y0;
    const Window window{1, left, left + area.width - 1, top, top + area.height - 1};
    return base.driver.SetFeature(uint32_t(purpose), FeatureHeader::kOn, window);
}

void SoftwareControl::SetHysteresis(int32_t value)
{
    std::lock_guard lock(m_mutex);
    m_hysteresis = value < 0 || value > 10 ? 10 : value;
    FollowSpeed();
}

void SoftwareControl::GetHysteresisRange(int32_t* minimum, int32_t* maximum) const
{
    *minimum = 0;
    *maximum = 10;
}

void SoftwareControl::SetSkipFrames(uint32_t count)
{
    std::lock_guard lock(m_mutex);
    m_skip.Set(count);
}

uint32_t SoftwareControl::GetSkipFrames() const
{
    std::lock_guard lock(m_mutex);
    return m_skip.Get();
}

void SoftwareControl::GetSkipFramesRange(uint32_t* minimum, uint32_t* maximum) const
{
    *minimum = 0;
    *maximum = 1000;
}

void SoftwareControl::SetSkipCounts(const SkipCounts& counts)
{
    std::lock_guard lock(m_mutex);
    m_skip.counts = counts;
}

int SoftwareControl::OnTriggerModeChanged()
{
    uint32_t mode = 0;
    // Asked before the lock is taken, so the capture engine isn't called with it held. A failed
    // query counts as triggered.
    const bool isFreeRunning = m_device.capture.GetExternalTrigger(&mode) == kSuccess && mode == 0;
    std::lock_guard lock(m_mutex);
    m_skip.SelectTriggered(!isFreeRunning);
    return kSuccess;
}

int32_t SoftwareControl::FactorAt(uint32_t table, uint32_t gain) const
{
    uint32_t factor = 0;
    return m_device.sensor.GetGainFactorTable(table, gain, &factor) == kSuccess ? int32_t(factor) : -1;
}

int32_t SoftwareControl::NextFactor(uint32_t table, uint32_t gain, int32_t direction) const
{
    const int32_t factor = FactorAt(table, gain);
    int32_t next = factor;
    // Passes over gains with an equal factor: from the first of 100, 100, 104 upwards it finds
    // 104. Below gain 0 the unsigned number wraps to a huge one, and the loop relies on the table
    // refusing that. A direction of 0 could never end.
    while (next == factor && next >= 0)
        next = FactorAt(table, gain += direction);
    return next;
}

int SoftwareControl::ChangeArea(const ControlArea& area, Statistics purpose, bool cameraMeasures)
{
    const Rect image = m_device.sensor.geometry.image;
    if (!area.FitsInto(image))
        return kInvalidParameter;
    {
        // Stored even if the camera can't measure or refuses the window afterwards; an area that
        // doesn't fit leaves the old one in place.
        std::lock_guard lock(m_mutex);
        m_area = area;
    }
    if (!cameraMeasures || !m_device.link.board.Has(uint32_t(purpose)))
        return kSuccess;
    return ProgramStatisticsWindow(m_device.base, purpose, area.OrWhole(image), image);
}

ControlArea SoftwareControl::GetAoi() const
{
    std::lock_guard lock(m_mutex);
    return m_area.OrWhole(m_device.sensor.geometry.image);
}
