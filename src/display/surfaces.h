// Display surfaces beside the image memories, the overlay over them, and their redraw timer.
#pragma once

#include <cstdint>
#include <memory>

class CMemoryElement;

class CDisplayManager
{
public:
    CDisplayManager();
    ~CDisplayManager();

    void SetWindow(uint32_t window);
    int ReleaseDirectDraw();

    int CreateSurface(CMemoryElement& memory);
    int FreeSurface(CMemoryElement& memory);
    bool AcquireOverlaySlot();
    bool ReleaseOverlaySlot();
    int CopyToSurface(CMemoryElement& memory);

    int EnableOverlay(uint32_t on);
    int ShowOverlay(uint32_t on); // 542 unless enabled
    int GetOverlayDC(uint32_t* drawable);
    int ReleaseOverlayDC();
    int LockOverlayMemory(uint32_t zero, void** address, int32_t* pitch);
    int UnlockOverlayMemory(uint32_t zero);
    int SetUpdateTimer(uint32_t ms);
    void StopUpdateTimer();
    void Redraw();

private:
    struct State;
    std::unique_ptr<State> m_state;
};
