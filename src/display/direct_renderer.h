// Shows live images from a thread of its own, with an overlay over them that the application draws into.
#pragma once

#include "display/drawing_thread.h"
#include "display/overlay.h"
#include "display/pixels.h"
#include "platform/desktop.h"

#include <vyra/vyra.h>

#include <atomic>
#include <cstdint>
#include <future>
#include <mutex>
#include <string>

class CEventHandler;
class CMemoryElement;
class Presenter;

class DirectRendererBackends
{
public:
    enum Kind : uint32_t
    {
        Direct3d = 0, // drawn by software here
        OpenGl = 1,
        None = 1000, // until the first Initialize
    };
    enum class Scaling
    {
        Native,
        FitToWindow,
        Canvas, // the image fills the window, the overlay keeps its size; with OpenGL the same as FitToWindow
    };

    explicit DirectRendererBackends(CEventHandler& events) : m_events(events) {}
    ~DirectRendererBackends();

    int Initialize(uint32_t kind, platform::Size image, uint32_t pixelFormat, uint32_t bitsPerPixel,
                   uint32_t window);
    int Exit();
    Kind GetKind() const { return m_kind; }
    int SetWindow(uint32_t window); // 0: pause
    int RenderImage(const CMemoryElement& memory);

    int CheckSupport(platform::Size image, uint32_t window, Kind kind);
    static int CheckFormatConversion(uint32_t source, uint32_t target);

    int SetScaling(Scaling scaling); // not while the application draws into the overlay
    int SetVsync(bool on);
    void SetStealColorMode(uint32_t mode) { m_stealColorMode = mode; }
    uint32_t GetStealColorMode() const { return m_stealColorMode; } // of images taken out of the display

    // The overlay. Its pixels of the key colour are transparent.
    int GetOverlayDC(uint32_t* drawable);
    int ReleaseOverlayDC();               // with OpenGL the drawable stays, as long as the overlay's size
    int GetOverlayMemory(void** address); // OpenGL only: from the last line to the first
    int RefreshOverlay();                 // takes over what was drawn or written since
    int LoadOverlayFromFile(const std::string& name);
    int ClearOverlay();
    int ShowOverlay(bool on);
    int SetOverlayAlpha(bool on); // added to the image instead of covering it
    int SetKeyColor(VY_KEY_COLOR color);
    VY_KEY_COLOR GetKeyColor() const;
    int GetMaxOverlaySize(platform::Size* size) const;
    platform::Size GetOverlaySize() const;
    int SetOverlaySize(platform::Size size);
    int SetOverlayPosition(uint32_t x, uint32_t y);

private:
    int Start();
    void Run(std::promise<int>& opened);
    uint32_t Cycle(Presenter& presenter);
    bool FollowWindow(platform::Size window);
    void Compose();
    platform::Size MaxOverlaySize() const;
    platform::Size OverlayLimit() const;
    void MakeOverlay(platform::Size size);
    void OverlayChanged();
    bool IsDrawnInto() const { return m_kind == Direct3d && m_overlay.HasDrawable(); }
    uint32_t KeyPixel() const;

    CEventHandler& m_events;
    std::atomic<Kind> m_kind = None;
    std::atomic<uint32_t> m_stealColorMode = 0;

    std::recursive_mutex m_startMutex; // held while the thread starts and ends
    DrawingThread m_thread;
    WindowPicture m_shown, m_widenedOverlay; // the thread's

    mutable std::mutex m_mutex; // guards all below
    uint32_t m_window = 0;      // changes only while the thread doesn't run
    bool m_isPaused = false;
    uint32_t m_pixelFormat = 0, m_bitsPerPixel = 32;
    platform::Size m_imageSize{}, m_canvasSize{};
    WindowPicture m_image;
    bool m_hasImage = false;
    bool m_changed = false; // compose again
    Scaling m_scaling = Scaling::Native;
    bool m_vsync = true;

    Overlay m_overlay{Overlay::Lines::BottomUp};
    platform::Point m_overlayPosition{};
    VY_KEY_COLOR m_keyColor{};
    bool m_overlayVisible = false, m_overlayAdds = false;
};
