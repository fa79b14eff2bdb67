// A picture that lies over the live image. The application draws into a pixmap or writes into memory; either
// is a copy, and counts once it has been taken over. A new size ends both, but the application may not know
// yet: what it was lent stays, without effect, the pixmap until it is released and memory as long as this.
#pragma once

#include "display/pixels.h"
#include "platform/desktop.h"

#include <cstdint>
#include <vector>

class Overlay
{
public:
    enum class Lines // of the memory
    {
        TopDown,
        BottomUp,
    };

    explicit Overlay(Lines lines) : m_lines(lines) {}
    ~Overlay() { ReleaseDrawable(); }

    const WindowPicture& GetPicture() const { return m_picture; }
    platform::Size GetSize() const { return m_picture.size; }
    bool IsEmpty() const { return m_picture.pixels.empty(); }

    void Clear(platform::Size size, uint32_t color);
    void Paste(const WindowPicture& picture); // from the first pixel on, as far as there is room

    uint32_t GetDrawable(); // 0: there is none to be had
    bool HasDrawable() const { return m_pixmap != 0; }
    void EndDrawable(); // the application may still have it
    void ReleaseDrawable();
    void ReleaseEndedDrawables();
    uint32_t* GetMemory();
    void TakeDrawing();

private:
    uint32_t* MemoryLine(uint32_t y);
    void UpdateDrawable();
    void UpdateMemory();

    const Lines m_lines;
    WindowPicture m_picture;
    uint32_t m_pixmap = 0;
    std::vector<uint32_t> m_endedPixmaps;
    std::vector<std::vector<uint32_t>> m_memories; // the last one is the largest
    bool m_hasMemory = false;                      // somebody has asked for it
    platform::Painter m_painter;
};
