/*
 * Runs the autofocus of a lens drive: commands come in through Focus, images through OnImage.
 * Start makes a measure and a search for the set area and limits and sends the lens to a first
 * position. OnImage measures an image taken with the lens at its target, and Step gives the result
 * to the search and moves the lens on, until the run ends. m_run tells which run is on, with
 * Run::Set for none. m_stepMutex guards measure and search between the capture thread and the
 * commands, while m_stopping reaches a measurement without that lock.
 */
#include "camera/focus_board/focus_addon_board.h"

#include "link/event_record.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace focus {
namespace {

using namespace auto_focus::search_peak;

constexpr uint32_t kCapabilities = 0x1FC3;
constexpr uint32_t kWeight = 66; // the only one
// In pixels, for each side of an area.
constexpr int32_t kLeastSize = 20;
// In the limits of a command this stands for the lens's own end on that side.
constexpr int32_t kLensLimit = -1;

// In the order of their bits.
constexpr uint8_t kMeasures[]{1, 2, 3};
// Bit n of a choice picks entry n, so the order is part of the interface.
constexpr Strategy kSearches[]{GoldenRatioSearch, HillClimbingSearch, GlobalSearch, FullScan};

constexpr uint32_t AllOf(const auto& list)
{
    // Four entries give 15, the bits 0 to 3.
    return (1u << std::size(list)) - 1;
}

// Takes exactly one possible bit and leaves the old choice alone otherwise. The lookup by
// countr_zero in Set relies on that.
int Choose(uint32_t* choice, uint32_t wanted, uint32_t possible)
{
    if (!std::has_single_bit(wanted) || !(wanted & possible))
        return kInvalidParameter;
    *choice = wanted;
    return kSuccess;
}

struct Part
{
    int32_t start, size;
};

// A fifth of the middle third of an axis, or as much of its middle as an area needs.
std::optional<Part> MiddleOf(int32_t start, int32_t size)
{
    constexpr int32_t parts = 5;
    // Of 1280 pixels the third is 426 and the part 85, which fits five times, so the part starts
    // 595 after the start. Of 240 the third is 80 and the part is raised to 20, which fits four
    // times: it is centered on the whole axis instead, at 110.
    const int32_t third = size / 3, part = std::max(third / parts, kLeastSize);
    const bool isLarge = third / part >= parts;
    const int32_t first = isLarge ? start - 1 + third + parts / 2 * part : start + (size - part) / 2;
    if (size < part || first < 0)
        return std::nullopt;
    return Part{first, part};
}

bool Shows(const CapturedImage& image, const VY_RECT& region)
{
    // The image's right and bottom still belong to it, while x + width is one past the region.
    // Hence the two kinds of comparison.
    return region.x <= image.right && region.x + region.width > image.left && region.y <= image.bottom &&
           region.y + region.height > image.top;
}

bool IsUnset(const VY_FOCUS_AREA& area)
{
    return !area.x && !area.y && !area.width && !area.height;
}

}

focus_addon_board::focus_addon_board(CDriverBase& device, const Rect& imageArea)
    : m_device(device),
      m_lens(device),
      m_imageArea(imageArea),
      m_onFinished([&events = device.link.Events()] { events.Signal(VY_MSG_FOCUS_DONE); })
{
}

focus_addon_board::~focus_addon_board() = default;

// ---- Commands

int focus_addon_board::Focus(uint32_t command, void* data, uint32_t size)
{
    // A command that Set does not know is tried as a question. Start also answers kNotSupported,
    // but Get has no case for its commands, so that answer stays.
    const CommandBuffer buffer{data, size, kNullPointer};
    const int result = Set(command, buffer);
    return result == kNotSupported ? Get(command, buffer) : result;
}

int focus_addon_board::Set(uint32_t command, const CommandBuffer& buffer)
{
    switch (command) {
    case VY_FOCUS_SET:
        m_lens.SetFocus(buffer.In<uint32_t>());
        return kSuccess;
    case VY_FOCUS_AUTO_OFF:
        Stop();
        return kSuccess;
    case VY_FOCUS_AUTO_ON:
        // A continuous run uses the first measure and its own search, whatever was chosen; the
        // choices count for the single run.
        return Start(Run::Continuous, kMeasures[0], ContinuousSearch);
    case VY_FOCUS_ONCE:
        return Start(Run::SingleRun, kMeasures[std::countr_zero(m_algorithms.measure)],
                     kSearches[std::countr_zero(m_algorithms.search)]);
    case VY_FOCUS_SET_MEASURE:
        return Choose(&m_algorithms.measure, buffer.In<uint32_t>(), AllOf(kMeasures));
    case VY_FOCUS_SET_SEARCH:
        return Choose(&m_algorithms.search, buffer.In<uint32_t>(), AllOf(kSearches));
    case VY_FOCUS_SET_AREA:
        return SetArea(buffer.In<VY_FOCUS_AREA>());
    case VY_FOCUS_SET_AREA_PRESET:
        return buffer.In<uint32_t>() == 1 ? SetMiddleArea() : kInvalidParameter;
    case VY_FOCUS_SET_LIMITS:
        return SetLimits(buffer.In<Limits>());
    case VY_FOCUS_SET_LENS_MS:
        m_lens.responseMs = buffer.In<uint16_t>();
        return kSuccess;
    case VY_FOCUS_SET_HYSTERESIS:
        m_hysteresis = buffer.In<uint8_t>();
        return kSuccess;
    case VY_FOCUS_SET_CALLBACK: {
        const std::lock_guard lock(m_callbackMutex);
        m_callback = buffer.In<VY_SHARPNESS_CALLBACK>();
        return kSuccess;
    }
    default:
        return kNotSupported;
    }
}

int focus_addon_board::Get(uint32_t command, const CommandBuffer& buffer)
{
    const auto give = [&](const auto& value) {
        buffer.PutRecord(value);
        return int{kSuccess};
    };
    // Answered before the lens is read, so this question works without one.
    if (command == VY_FOCUS_CAPS)
        return give(kCapabilities);
    const LiquidLensStatus lens =
        m_lens.ReadStatus(); // whatever the question: a lens that is gone is noticed
    const LensRange& range = m_lens.Range();
    const Limits whole{int32_t(range.minimum), int32_t(range.maximum)};
    switch (command) {
    case VY_FOCUS_GET:
        return give(uint32_t{lens.focus});
    case VY_FOCUS_MIN:
        return give(uint32_t{lens.minimum});
    case VY_FOCUS_MAX:
        return give(uint32_t{lens.maximum});
    case VY_FOCUS_INC:
        return give(uint32_t{lens.increment});
    case VY_FOCUS_GET_AUTO:
        return give(uint32_t{m_run == Run::Continuous});
    case VY_FOCUS_ONCE_STATE:
        return give(m_lastState.load());
    case VY_FOCUS_MEASURE_CAPS:
        return give(AllOf(kMeasures));
    case VY_FOCUS_GET_MEASURE:
        return give(m_algorithms.measure);
    case VY_FOCUS_SEARCH_CAPS:
        return give(AllOf(kSearches));
    case VY_FOCUS_GET_SEARCH:
        return give(m_algorithms.search);
    case VY_FOCUS_MEASURE_DEFAULT:
    case VY_FOCUS_SEARCH_DEFAULT:
    case VY_FOCUS_AREA_COUNT:
        return give(uint32_t{1});
    case VY_FOCUS_GET_AREA:
        // The buffer is input first, for the number of the area, and then takes the answer.
        if (buffer.In<VY_FOCUS_AREA>().number > 0)
            return kInvalidParameter;
        return give(m_area);
    case VY_FOCUS_AREA_SIZE_MIN:
        return give(VY_PAIR{kLeastSize, kLeastSize});
    case VY_FOCUS_GET_LIMITS:
        // A negative limit was not set yet; the end of the lens's range stands in for it.
        return give(Limits{m_limits.low < 0 ? whole.low : m_limits.low,
                           m_limits.high < 0 ? whole.high : m_limits.high});
    case VY_FOCUS_LIMITS_DEFAULT:
        return give(whole);
    case VY_FOCUS_GET_LENS_MS:
        return give(m_lens.responseMs.load());
    case VY_FOCUS_LENS_MS_DEFAULT:
        return give(Lens::kUsualResponseMs);
    case VY_FOCUS_GET_HYSTERESIS:
        return give(m_hysteresis);
    case VY_FOCUS_HYSTERESIS_DEFAULT:
        return give(uint8_t{8});
    default:
        return kNotSupported;
    }
}

int focus_addon_board::SaveState()
{
    m_saved = {m_area, m_run};
    return kSuccess;
}

int focus_addon_board::RestoreState()
{
    // Start refuses while a run is on, so the old one has to end first. A continuous run is taken
    // up again; a single run is not.
    Stop();
    m_area = m_saved.area;
    // The image may have left it behind meanwhile; the camera comes back all the same.
    const bool goesOn = m_saved.run == Run::Continuous && IsAcceptable(m_area);
    return Guarded([&] {
        if (goesOn)
            Check(Focus(VY_FOCUS_AUTO_ON, nullptr, 0));
        else
            m_lens.SetFocus(m_lens.Focus());
    });
}

void focus_addon_board::EndSearch()
{
    // A continuous run stays on, so that SaveState can still note it.
    if (m_run == Run::SingleRun)
        Stop();
}

// ---- Where it looks

VY_RECT focus_addon_board::WholeImage() const
{
    return {int32_t(m_imageArea.x0), int32_t(m_imageArea.y0), int32_t(m_imageArea.width()),
            int32_t(m_imageArea.height())};
}

bool focus_addon_board::IsAcceptable(const VY_FOCUS_AREA& area) const
{
    const auto fits = [](uint64_t start, uint64_t size, uint32_t first, uint32_t last) {
        // The last pixel belongs to the image: with a last of 1279, a start of 1260 and a size of
        // 20 just fit. In 64 bits the sum of two 32-bit values cannot wrap round.
        return size >= kLeastSize && start >= first && start + size <= uint64_t{last} + 1;
    };
    return fits(area.x, area.width, m_imageArea.x0, m_imageArea.x1) &&
           fits(area.y, area.height, m_imageArea.y0, m_imageArea.y1);
}

int focus_addon_board::SetArea(const VY_FOCUS_AREA& area)
{
    const bool isSaved = IsUnset(area) && !area.weight; // as it was before the first was set
    if (area.number > 0 || (area.weight != kWeight && !isSaved) || !(IsUnset(area) || IsAcceptable(area)))
        return kInvalidParameter;
    // An area of zeros is stored as well and means none: Start then refuses, because its size is
    // below the least.
    m_area = area;
    return kSuccess;
}

int focus_addon_board::SetMiddleArea()
{
    const VY_RECT image = WholeImage();
    const auto x = MiddleOf(image.x, image.width), y = MiddleOf(image.y, image.height);
    if (!x || !y)
        return kInvalidParameter;
    return SetArea(
        {0, uint32_t(x->start), uint32_t(y->start), uint32_t(x->size), uint32_t(y->size), kWeight});
}

int focus_addon_board::SetLimits(const Limits& limits)
{
    const LensRange& range = m_lens.Range();
    const int64_t least = range.minimum, most = range.maximum;
    // 64 bits hold the unsigned range of the lens and negative input alike, so the comparisons
    // below are right for both. The ends are stored as found here, not as -1.
    const int64_t low = limits.low == kLensLimit ? least : limits.low,
                  high = limits.high == kLensLimit ? most : limits.high;
    if (low >= high || low < least || high > most)
        return kInvalidParameter;
    m_limits = {int32_t(low), int32_t(high)};
    return kSuccess;
}

// ---- Autofocus

int focus_addon_board::Start(Run run, uint8_t measure, uint8_t strategy)
{
    if (m_run != Run::Set)
        return kNotSupported;
    if (!IsAcceptable(m_area))
        return kInvalidImageParameter;

    // Images may still be in OnImage from an earlier run. m_stopping is cleared before the measure
    // and the search are made, since both are given it to watch.
    const std::lock_guard lock(m_stepMutex);
    m_stopping = false;
    m_region = {int32_t(m_area.x), int32_t(m_area.y), int32_t(m_area.width), int32_t(m_area.height)};
    m_measure = CreateSharpnessMeasure(measure, {{m_region, m_area.weight}}, 0, m_stopping);
    if (!m_measure->supports_color_mode(m_device.link.colorMode))
        return kNotSupported;

    const LensRange& range = m_lens.Range();
    const uint32_t low = m_limits.low < 0 ? range.minimum : uint32_t(m_limits.low),
                   high = m_limits.high < 0 ? range.maximum : uint32_t(m_limits.high);
    m_search = CreateSearchPeak(strategy, m_lens.Focus(), low, high, range.increment, m_hysteresis,
                                m_onFinished, &m_stopping);
    const Search_result first = m_search->start();
    m_lastState = static_cast<uint32_t>(first.state);
    m_lens.MoveTo(run, first.position);
    NoteProgress();
    // Comes last: OnImage does nothing until m_run is set, and by then the search has its first
    // position.
    m_run = run;
    return kSuccess;
}

void focus_addon_board::Stop()
{
    if (m_run == Run::Set)
        return;
    // Set before the lock is taken: OnImage holds the lock while it measures, and this would
    // otherwise wait for the whole measurement.
    m_stopping = true; // also ends a measurement
    const std::lock_guard lock(m_stepMutex);
    Cancel();
}

// While m_stepMutex is held.
void focus_addon_board::Cancel()
{
    m_stopping = true;
    // The search first notices that it is cancelled, and then tells where the lens shall stay.
    for (int steps = 0; steps < 2 && m_run != Run::Set; ++steps)
        Step(0);
}

bool focus_addon_board::focusing()
{
    return m_run != Run::Set && m_searching;
}

bool focus_addon_board::focused()
{
    return m_run != Run::Set && m_found;
}

void focus_addon_board::OnImage(const CapturedImage& image, uint64_t time, bool parallel)
{
    // An image from before the lens reached its target would give the sharpness of another
    // position.
    if (m_run == Run::Set || !m_lens.ShowsTarget(time))
        return;
    // The capture thread does not wait for a command that holds the lock; it lets this image go.
    const std::unique_lock lock(m_stepMutex, std::try_to_lock);
    // The run may have ended between the first check and the lock.
    if (!lock || m_run == Run::Set || m_stopping)
        return;
    // A live image may have been moved away from the region, and would measure 0 wherever the lens is.
    if (!Shows(image, m_region)) {
        // No image would bring a single run to its end, so it is cancelled. A continuous run waits
        // for the image to come back.
        if (m_run == Run::SingleRun)
            Cancel();
        return;
    }
    const VY_RECT area{image.left, image.top, image.width(), image.height()};
    const double measured = m_measure->measure(image.address, int(image.pitch), image.colorMode, area,
                                               image.xAbsolute, image.yAbsolute, parallel);
    // The search counts in whole thousandths: 0.1234 becomes 123.
    const auto sharpness = static_cast<int32_t>(std::lround(measured * 1000));
    // Noted before Step, which moves the target on. A measurement that was broken off is not told.
    if (m_run == Run::SingleRun && !m_stopping)
        m_untold = {m_lens.Target(), sharpness};
    Step(sharpness);
}

void focus_addon_board::TellSharpness()
{
    // Taken out, so that a value is told once. The callback is copied under its mutex and called
    // after that is released, so the function may itself set another callback.
    const std::optional<Measured> measured = std::exchange(m_untold, std::nullopt);
    VY_SHARPNESS_CALLBACK callback{};
    {
        const std::lock_guard lock(m_callbackMutex);
        callback = m_callback;
    }
    if (measured && callback.function)
        callback.function(measured->focus, measured->sharpness, callback.context);
}

// Needs m_stepMutex and a run that is on. In states other than Init and Focusing the lens is set
// to the position the search names, and the run is over.
void focus_addon_board::Step(int32_t sharpness)
{
    const Run run = m_run;
    const auto [state, position] = m_search->step(sharpness);
    if (run == Run::SingleRun)
        m_lastState = static_cast<uint32_t>(state);
    if (state == State_id::Init || state == State_id::Focusing) {
        m_lens.MoveTo(run, position);
    } else {
        Guarded([&, where = position] { m_lens.SetFocus(where); }); // the run ends all the same
        m_run = Run::Set;
        m_search->reset();
    }
    NoteProgress();
}

void focus_addon_board::NoteProgress()
{
    // Copies for focusing() and focused(), which answer without m_stepMutex and so do not touch
    // the search.
    m_searching = m_search->focusing();
    m_found = m_search->focused();
}

}
