// Draws image memories into the application's window or into something that it draws into.
#pragma once

#include "display/pixels.h"
#include "platform/desktop.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

class CDisplayManager;
class CEventHandler;
class CMemory;
class CMemoryElement;
class DirectRendererBackends;

class CDisplay
{
public:
    CDisplay(CMemory& memory, CDisplayManager& surfaces);
    ~CDisplay();

    // Mode: VY_RENDER_..., one of the low four bits at least. A memory without a window is no failure.
    int RenderImage(int32_t memoryId, uint32_t mode);

    // The same, into this window or drawable, whatever others do with the memory meanwhile.
    int RenderInto(uint32_t target, int32_t memoryId, uint32_t mode);

    // A live image, as the application has chosen; at first live images are not drawn.
    int RenderLive(uint32_t memoryId, uint32_t window);
    void SetRenderMode(uint32_t mode) { m_liveMode = mode; }
    uint32_t GetRenderMode() const { return m_liveMode; }

    void SetDisplayPosition(int32_t x, int32_t y) { m_position = {x, y}; } // of the image in the window
    platform::Point GetDisplayPosition() const { return m_position; }

    DirectRendererBackends& GetRenderer(CEventHandler& events); // made when somebody asks for it

    int UpdateSurfaceMemory(CMemoryElement& memory); // a surface has a new image
    int HookDisplayWindow(uint32_t window, int32_t memoryId, bool on, uint32_t memoryType);
    void FinishDrawing(); // afterwards nobody draws a memory that was freed before

private:
    int DrawBitmap(const CMemoryElement& memory);
    int DrawOverlay(const CMemoryElement& memory);
    bool StartOverlay(uint32_t window);
    void EndOverlay();
    bool LearnBackground(uint32_t window); // false: it can't be seen
    uint32_t FreePixel() const;
    void ReplaceOverlay();

    CMemory& m_memory;
    CDisplayManager& m_surfaces;
    std::atomic<uint32_t> m_liveMode = 0;
    std::atomic<platform::Point> m_position{};

    std::recursive_mutex m_mutex; // held for each drawing; guards all below
    uint32_t m_mode = 1;          // of the last image drawn
    std::unique_ptr<DirectRendererBackends> m_renderer;
    WindowPicture m_picture;
    platform::Painter m_painter;

    // An overlay surface shows through where its window has the key colour.
    bool m_hasOverlay = false;
    bool m_isHidden = false; // it starts when its window is seen
    WindowPicture m_overlay; // as last drawn
    uint32_t m_overlayWindow = 0, m_overlayKey = 0;
    std::optional<uint32_t> m_background; // that the application has given this window
    platform::Desktop::Watch m_watch;
};
