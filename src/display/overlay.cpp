#include "display/overlay.h"

#include <algorithm>
#include <utility>

using platform::Desktop;

void Overlay::Clear(platform::Size size, uint32_t color)
{
    if (size != m_picture.size) {
        ReleaseDrawable();
        m_memory = {};
    }
    m_picture.Fill(size, color);
    UpdateDrawable();
    UpdateMemory();
}

void Overlay::Paste(const Picture& picture)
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

void Overlay::ReleaseDrawable()
{
    Desktop::Get()->FreePixmap(std::exchange(m_pixmap, 0));
}

uint32_t* Overlay::GetMemory()
{
    if (m_memory.empty()) {
        m_memory.resize(m_picture.pixels.size());
        UpdateMemory();
    }
    return m_memory.data();
}

// Where the application has changed both copies, the memory counts.
void Overlay::TakeDrawing()
{
    const auto [width, height] = m_picture.size;
    Picture taken{m_picture.size, Desktop::Get()->Grab(m_pixmap, {0, 0, width, height})};
    if (taken.pixels.empty())
        taken = m_picture;
    for (uint32_t y = 0; y < height && !m_memory.empty(); ++y) {
        const uint32_t* written = MemoryLine(y);
        for (uint32_t x = 0; x < width; ++x) {
            if (const uint32_t pixel = written[x] & platform::kColorBits; pixel != m_picture.Line(y)[x])
                taken.Line(y)[x] = pixel;
        }
    }
    m_picture = std::move(taken);
    if (HasDrawable() && !m_memory.empty()) {
        UpdateDrawable();
        UpdateMemory();
    }
}

uint32_t* Overlay::MemoryLine(uint32_t y)
{
    const size_t line = m_lines == Lines::TopDown ? y : m_picture.size.height - 1 - y;
    return m_memory.data() + line * m_picture.size.width;
}

void Overlay::UpdateDrawable()
{
    m_painter.Draw(m_pixmap, m_picture.pixels.data(), m_picture.size, {0, 0});
}

void Overlay::UpdateMemory()
{
    for (uint32_t y = 0; y < m_picture.size.height && !m_memory.empty(); ++y)
        std::copy_n(m_picture.Line(y), m_picture.size.width, MemoryLine(y));
}
