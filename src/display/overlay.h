// A picture that lies over the live image. The application draws into a pixmap or writes into memory; either
// is a copy, and counts once it has been taken over.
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

    const Picture& GetPicture() const { return m_picture; }
    platform::Size GetSize() const { return m_picture.size; }
    bool IsEmpty() const { return m_picture.pixels.empty(); }

    void Clear(platform::Size size, uint32_t color); // another size ends drawable and memory
    void Paste(const Picture& picture);              // from the first pixel on, as far as there is room

    uint32_t GetDrawable(); // 0: there is none to be had
    bool HasDrawable() const { return m_pixmap != 0; }
    void ReleaseDrawable();
    uint32_t* GetMemory();
    void TakeDrawing();

private:
    uint32_t* MemoryLine(uint32_t y);
    void UpdateDrawable();
    void UpdateMemory();

    const Lines m_lines;
    Picture m_picture;
    uint32_t m_pixmap = 0;
    std::vector<uint32_t> m_memory; // empty until somebody asks for it
    platform::Painter m_painter;
};
