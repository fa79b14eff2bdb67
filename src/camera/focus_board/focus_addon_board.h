// A board with a liquid lens in front of the sensor: it answers vy_Focus, and focuses by itself.
#pragma once

#include "base/command_buffer.h"
#include "base/rect.h"
#include "camera/focus.h"
#include "camera/focus_board/lens.h"
#include "focus/focus_search.h"
#include "focus/sharpness.h"

#include <vyra/vyra.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace focus {

class focus_addon_board : public iface
{
public:
    // The area is read while the application calls. Throws when the lens doesn't answer.
    focus_addon_board(CDriverBase& device, const Rect& imageArea);
    ~focus_addon_board() override;

    int Focus(uint32_t command, void* buffer, uint32_t size) override;
    int SaveState() override;
    int RestoreState() override;
    void EndSearch() override;
    bool focusing() override;
    bool focused() override;
    void OnImage(const CapturedImage& image, uint64_t time, bool parallel) override;
    void TellSharpness() override;

private:
    struct Algorithms
    {
        uint32_t measure, search; // each a bit of those that there are
    };
    struct Limits
    {
        int32_t low, high; // -1: the lens's own
    };
    using Run = Action; // Set: none

    int Set(uint32_t command, const CommandBuffer& buffer);
    int Get(uint32_t command, const CommandBuffer& buffer);
    VY_RECT WholeImage() const;
    bool IsAcceptable(const VY_FOCUS_AREA& area) const;
    int SetArea(const VY_FOCUS_AREA& area);
    int SetMiddleArea();
    int SetLimits(const Limits& limits);
    int Start(Run run, uint8_t measure, uint8_t strategy);
    void Stop();
    void Cancel();
    void Step(int32_t sharpness);
    void NoteProgress();

    CDriverBase& m_device;
    Lens m_lens;
    const Rect& m_imageArea;
    const std::function<void()> m_onFinished;

    Algorithms m_algorithms{1, 1};
    VY_FOCUS_AREA m_area{}; // all 0: not set
    Limits m_limits{-1, -1};
    uint8_t m_hysteresis = 8;

    std::mutex m_stepMutex; // of the next ones
    VY_RECT m_region{};     // of the run, on the sensor
    std::unique_ptr<auto_focus::sharpness::Imeasure_sharpness> m_measure;
    std::unique_ptr<auto_focus::search_peak::Isearch_peak> m_search;
    std::atomic<Run> m_run = Run::Set;
    std::atomic<bool> m_stopping = false, m_searching = false, m_found = false;
    std::atomic<uint32_t> m_lastState = 0; // of a single run

    std::mutex m_callbackMutex;
    VY_SHARPNESS_CALLBACK m_callback{};
    struct Measured
    {
        uint32_t focus;
        int32_t sharpness;
    };
    std::optional<Measured> m_untold; // for the capture thread alone

    struct
    {
        VY_FOCUS_AREA area;
        Run run;
    } m_saved{};
};

}
