/*
 * Moves the lens to the sharpest image, one captured image at a time. Begin creates a sharpness
 * measure and a peak search; OnImage then measures each image taken after the lens has settled,
 * and Step feeds the result to the search and moves the lens where it says. m_mutex guards the
 * measure, the search and their state, and m_run is None when no run is active. Stop raises
 * m_stopping before it asks for the mutex.
 */
#include "camera/omnivision/autofocus.h"

#include "base/errors.h"
#include "img/jpeg_reader.h"
#include "platform/system.h"

#include <algorithm>
#include <cmath>

namespace camera::omnivision {

namespace {

using namespace auto_focus::search_peak;

constexpr uint8_t kSquaredGradients = 1; // way to measure
constexpr uint32_t kWeight = 66;

constexpr uint64_t kMs = 10'000; // of file times
// File times count 100 ns, so 150 ms are 1,500,000 units.
constexpr uint64_t kStartDelay = 150 * kMs, kLensDelay = 120 * kMs;

}

void Autofocus::Start(Run run, const VY_RECT& region)
{
    Stop();
    const std::lock_guard lock(m_mutex);
    Begin(run, region);
}

void Autofocus::BeginAnew(const VY_RECT& region)
{
    const std::lock_guard lock(m_mutex);
    if (m_run != Run::None)
        Begin(m_run, region);
}

void Autofocus::Begin(Run run, const VY_RECT& region)
{
    const uint32_t position = m_lens.ReadPosition();
    // Cleared before the measure and the search are created, as both are given this flag. Callers
    // hold m_mutex.
    m_stopping = false;
    m_region = region;
    m_measure = CreateSharpnessMeasure(kSquaredGradients, {{region, kWeight}}, 0, m_stopping);
    m_search = CreateSearchPeak(run == Run::Once ? GoldenRatioSearch : ContinuousTriggeredSearch, position,
                                Lens::kNearest, Lens::kFarthest, 1, 1, m_onFinished, &m_stopping);
    const Search_result first = m_search->start();
    m_state = static_cast<uint32_t>(first.state);
    m_lens.SetPosition(first.position);
    m_settledAt = platform::LocalFileTime() + kStartDelay;
    m_searching = m_search->focusing();
    // Set last: if a step above throws during Start, the run stays None and OnImage ignores the
    // images.
    m_run = run;
}

void Autofocus::Stop()
{
    if (m_run == Run::None)
        return;
    // OnImage holds the mutex while it measures, so raising the flag after locking would mean
    // waiting for the whole measurement.
    m_stopping = true; // also ends a measurement
    const std::lock_guard lock(m_mutex);
    // The search first notices that it is cancelled, and then tells where the lens shall stay.
    for (int steps = 0; steps < 2 && m_run != Run::None; ++steps)
        Step(0);
    m_run = Run::None;
    m_searching = false;
}

bool Autofocus::SearchAgain()
{
    if (m_run != Run::Continuous)
        return false;
    m_search->trigger();
    return true;
}

void Autofocus::Step(int32_t sharpness)
{
    const auto [state, position] = m_search->step(sharpness);
    m_state = static_cast<uint32_t>(state);
    // A failed move doesn't end the step; the search's state is still taken over below.
    if (position != m_lens.LastPosition())
        Guarded([&, where = position] { m_lens.SetPosition(where); });

    // A continuous run stays active once focused, so that SearchAgain can trigger it; a single run
    // ends there.
    const bool watches = state == State_id::Focused && m_run == Run::Continuous && !m_stopping;
    const bool goesOn = state == State_id::Init || state == State_id::Focusing || watches;
    if (!goesOn)
        m_search->reset();
    m_settledAt = platform::LocalFileTime() + (m_run == Run::Once ? kLensDelay : 0);
    m_searching = m_search->focusing();
    if (!goesOn)
        m_run = Run::None;
}

void Autofocus::OnImage(const CapturedImage& image, uint64_t time, uint32_t compressedSize)
{
    if (m_run == Run::None)
        return;
    // The image is dropped rather than waiting for Begin or Stop. m_run is checked again since the
    // run may have ended before the lock was taken.
    const std::unique_lock lock(m_mutex, std::try_to_lock);
    if (!lock || m_run == Run::None || !IsSettled(time))
        return;
    double sharpness = 0;
    // The search takes whole numbers, so 0.4567 is passed as 457. A failed measurement skips the
    // step, and the next image tries again.
    if (Guarded([&] { sharpness = Measure(image, compressedSize); }) == kSuccess)
        Step(static_cast<int32_t>(std::lround(sharpness * 1000)));
}

// An image that was taken while the lens moved tells nothing. When the clock was set back meanwhile, no image
// would be late enough.
bool Autofocus::IsSettled(uint64_t time) const
{
    // No delay exceeds 150 ms, so a settling time further ahead than that means the clock went
    // back, and the image is accepted.
    return time > m_settledAt || platform::LocalFileTime() + kStartDelay < m_settledAt;
}

double Autofocus::Measure(const CapturedImage& image, uint32_t compressedSize)
{
    const VY_RECT area{0, 0, image.width(), image.height()};
    if (image.colorMode != VY_CM_JPEG)
        return m_measure->measure(image.address, static_cast<int>(image.pitch), image.colorMode, area, false,
                                  false, false);

    // Its brightness is enough, down to the end of the region.
    JpegReader jpeg({image.address, compressedSize});
    jpeg.jpeg.out_color_space = JCS_GRAYSCALE;
    jpeg.Start();
    const uint32_t width = jpeg.jpeg.output_width;
    const uint32_t lines =
        std::min<uint32_t>(jpeg.jpeg.output_height, static_cast<uint32_t>(m_region.y + m_region.height));
    m_decoded.resize(size_t{width} * lines);
    for (uint32_t y = 0; y < lines; ++y)
        std::ranges::copy(jpeg.NextLine(), m_decoded.begin() + size_t{y} * width);
    return m_measure->measure(m_decoded.data(), static_cast<int>(width), VY_CM_MONO8,
                              {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(lines)}, false, false,
                              false);
}

}
