// The back buffer that shows live images in the application's window, an overlay over it that the application
// draws into, and the timer that shows both.
#pragma once

#include "display/overlay.h"
#include "display/pixels.h"
#include "oslib/periodic_timer.h"
#include "platform/desktop.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

class CMemoryElement;

class CDisplayManager
{
public:
    CDisplayManager();
    ~CDisplayManager();

    void SetWindow(uint32_t window);

    static int CheckDesktop(); // kNoDisplay without one, which the log is told
    int CreateSurface(CMemoryElement& memory);
    int FreeSurface(CMemoryElement& memory);
    int CopyToSurface(CMemoryElement& memory);
    int ShowSurface(); // no failure without a window

    // Black pixels of the overlay are transparent. While the application draws into it, no image is shown.
    int EnableOverlay(bool on);
    int ShowOverlay(bool on); // only while it is enabled
    int GetOverlayDC(uint32_t* drawable);
    int ReleaseOverlayDC();
    int LockOverlayMemory(void** address, int32_t* pitch);
    int UnlockOverlayMemory();
    int SetUpdateTimer(uint32_t ms);
    void StopUpdateTimer();

private:
    void StartTimer();

    std::atomic<uint32_t> m_window = 0;

    std::mutex m_timerMutex; // of timer and period; the timer's call takes only the next
    std::unique_ptr<oslib::PeriodicTimer> m_timer;
    uint32_t m_period = 40; // ms

    std::mutex m_mutex; // guards all below
    WindowPicture m_surface, m_mixed;
    platform::Size m_shownSize{}; // of the last image, also of the surface before
    Overlay m_overlay{Overlay::Lines::TopDown};
    bool m_overlayEnabled = true, m_overlayShown = true;
    platform::Painter m_painter;
};
