// Moves the lens to where the images are sharpest. It has no thread: each captured image is a step.
#pragma once

#include "camera/omnivision/lens.h"
#include "focus/focus_search.h"
#include "focus/sharpness.h"
#include "img/captured_image.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace camera::omnivision {

class Autofocus
{
public:
    enum class Run : uint8_t
    {
        None,
        Once,       // ends at the peak
        Continuous, // stays there and watches the image
    };

    Autofocus(Lens& lens, std::function<void()> onFinished)
        : m_lens(lens), m_onFinished(std::move(onFinished))
    {
    }

    void Start(Run run, const VY_RECT& region); // in pixels of the image. Ends the run before; throws.
    void BeginAnew(const VY_RECT& region);      // what runs, in images of another size; throws
    void Stop();
    bool SearchAgain();                        // false: there is no continuous run
    uint32_t State() const { return m_state; } // of VY_FOCUS_ONCE_STATE
    bool IsSearching() const { return m_searching; }

    // On the capture thread. The length is that of a compressed image. Never waits for the other operations.
    void OnImage(const CapturedImage& image, uint64_t time, uint32_t compressedSize);

private:
    void Begin(Run run, const VY_RECT& region);
    void Step(int32_t sharpness);
    double Measure(const CapturedImage& image, uint32_t compressedSize);
    bool IsSettled(uint64_t time) const;

    Lens& m_lens;
    const std::function<void()> m_onFinished;

    std::mutex m_mutex; // of the run
    std::atomic<Run> m_run = Run::None;
    std::atomic<bool> m_stopping = false, m_searching = false;
    std::atomic<uint32_t> m_state = 0;
    std::unique_ptr<auto_focus::search_peak::Isearch_peak> m_search;
    std::unique_ptr<auto_focus::sharpness::Imeasure_sharpness> m_measure;
    VY_RECT m_region{};
    uint64_t m_settledAt = 0; // local file time
    std::vector<uint8_t> m_decoded;
};

}
