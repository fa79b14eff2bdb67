/*
 * Keeps one picture and up to two copies of it that the application can draw on, a pixmap and a
 * block of memory. Changes of the picture go out to the copies, and TakeDrawing brings drawings
 * back. It finds what was written into memory by comparing with the picture, which therefore must
 * not change without UpdateMemory.
 */
#include "display/overlay.h"

#include <algorithm>
#include <utility>

using platform::Desktop;

void Overlay::Clear(platform::Size size, uint32_t color)
{
    // The old pixmap is set aside first, so that the update below can't draw a picture of the new
    // size into it.
    if (size != m_picture.size) {
        EndDrawable();
        m_hasMemory = false;
    }
    m_picture.Fill(size, color);
    UpdateDrawable();
    UpdateMemory();
}

void Overlay::Paste(const WindowPicture& picture)
{
    DrawOver(m_picture, picture, {0, 0}, kNoKeyColor);
    UpdateDrawable();
    UpdateMemory();
}

uint32_t Overlay::GetDrawable()
{
    if (m_pixmap == 0) {
        m_pixmap = Desktop::Get()->CreatePixmap(m_picture.size);
        UpdateDrawable();
    }
    return m_pixmap;
}

void Overlay::EndDrawable()
{
    if (m_pixmap != 0)
        m_endedPixmaps.push_back(std::exchange(m_pixmap, 0));
}

void Overlay::ReleaseDrawable()
{
    ReleaseEndedDrawables();
    if (m_pixmap != 0) // else there may be no connection to the X server, and none is made here
        Desktop::Get()->FreePixmap(std::exchange(m_pixmap, 0));
}

void Overlay::ReleaseEndedDrawables()
{
    for (uint32_t pixmap : m_endedPixmaps)
        Desktop::Get()->FreePixmap(pixmap);
    m_endedPixmaps.clear();
}

uint32_t* Overlay::GetMemory()
{
    const size_t pixels = m_picture.pixels.size();
    // A block that is too small stays as it is and a larger one is added, since the application
    // may still hold a pointer into it. Growth of the outer vector moves the blocks without
    // changing the addresses of their pixels.
    if (m_memories.empty() || m_memories.back().size() < pixels)
        m_memories.emplace_back(pixels);
    if (!std::exchange(m_hasMemory, true))
        UpdateMemory();
    return m_memories.back().data();
}

// Where the application has changed both copies, the memory counts.
void Overlay::TakeDrawing()
{
    const auto [width, height] = m_picture.size;
    WindowPicture taken{m_picture.size, Desktop::Get()->Grab(m_pixmap, {0, 0, width, height})};
    // When the grab brings nothing, the picture stands in for it, and only changes in memory
    // count.
    if (taken.pixels.empty())
        taken = m_picture;
    for (uint32_t y = 0; y < height && m_hasMemory; ++y) {
        const uint32_t* written = MemoryLine(y);
        for (uint32_t x = 0; x < width; ++x) {
            // A pixel equal to the picture was not changed in memory, so the one from the pixmap
            // stays.
            if (const uint32_t pixel = written[x] & platform::kColorBits; pixel != m_picture.Line(y)[x])
                taken.Line(y)[x] = pixel;
        }
    }
    m_picture = std::move(taken);
    if (HasDrawable() && m_hasMemory) {
        UpdateDrawable();
        UpdateMemory();
    }
}

uint32_t* Overlay::MemoryLine(uint32_t y)
{
    const size_t line = m_lines == Lines::TopDown ? y : m_picture.size.height - 1 - y;
    return m_memories.back().data() + line * m_picture.size.width;
}

void Overlay::UpdateDrawable()
{
    m_painter.Draw(m_pixmap, m_picture.pixels.data(), m_picture.size, {0, 0});
}

void Overlay::UpdateMemory()
{
    for (uint32_t y = 0; y < m_picture.size.height && m_hasMemory; ++y)
        std::copy_n(m_picture.Line(y), m_picture.size.width, MemoryLine(y));
}
