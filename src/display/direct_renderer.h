// The two renderers with a thread of their own: kind 0 draws by software surfaces, kind 1 by OpenGL.
#pragma once

#include <cstdint>
#include <memory>

class CEventHandler;
class CMemoryElement;

class DirectRendererBackends
{
public:
    DirectRendererBackends();
    ~DirectRendererBackends();

    int Initialize(uint32_t kind, uint32_t width, uint32_t height, uint32_t pixelFormat,
                   uint32_t bitsPerPixel, uint32_t window);
    int Exit();
    int RenderImage(CMemoryElement& memory);
    int CheckSupport(uint32_t width, uint32_t height, uint32_t window, uint32_t selector);
    int CheckFormatConversion(uint32_t source, uint32_t target);
    void SetEventHandler(CEventHandler* events); // borrowed
    void SignalDisplayReset();
    void MarkDirty(uint32_t flag);

    int GetOverlayDC(uint32_t* drawable);
    int ReleaseOverlayDC();
    int GetMaxOverlaySize(uint32_t* width, uint32_t* height);
    int GetOverlaySize(uint32_t* width, uint32_t* height);
    int SetOverlaySize(uint32_t width, uint32_t height);
    int SetOverlayPosition(uint32_t x, uint32_t y);
    int ShowOverlay(uint32_t on);
    int ClearOverlay();
    int SetOverlayAlpha(uint32_t on);
    int RefreshOverlay();
    int GetOverlayMemory(void** address);
    int LoadOverlayFromFile(const char* file);
    int GetKeyColor(uint32_t* red, uint32_t* green, uint32_t* blue);
    int SetKeyColor(uint32_t red, uint32_t green, uint32_t blue);
    int SetWindow(uint32_t window);
    int SetFitToWindow();
    int SetNativeSize();
    int SetScaledBackBuffer();
    int EnableVsync();
    int DisableVsync();
    int SetScanline(uint32_t line);
    int GetScanlineRange(uint32_t* first, uint32_t* last);
    int SetStealColorMode(uint32_t mode);
    int GetStealColorMode(uint32_t* mode);

private:
    struct State;
    std::unique_ptr<State> m_state;
};
