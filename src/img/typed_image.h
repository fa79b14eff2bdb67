// A window on an image buffer, of a format that is known when the program is compiled.
#pragma once

#include "img/image_buffer.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <type_traits>
#include <utility>

namespace img {

struct Rect
{
    uint32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};

template <uint32_t Format>
class TImage
{
public:
    static constexpr PixelFormatDescriptor kFormat =
        *std::ranges::find(kPixelFormats, Format, &PixelFormatDescriptor::pixelFormat);
    static constexpr bool kIsBayer =
        Format == pfnc::BayerRG8 || Format == pfnc::BayerRG10 || Format == pfnc::BayerRG12;
    using Sample = std::conditional_t<(kFormat.maxValue > 255), uint16_t, uint8_t>; // of a channel

    // Buffers of another format and windows that reach over their edge are refused with an exception.
    TImage(const Point& offset, const Size& size, ImageBufferPtr buffer)
        : m_rect{offset.x, offset.y, size.width, size.height}, m_buffer(std::move(buffer))
    {
        const std::string here = Location("TImage");
        if (!m_buffer)
            Fail(here + "29", "Invalid buffer set.");
        if (!IsWithin(offset, size, m_buffer->GetSize()))
            Fail(here + "35", "Image buffer is to small.");
        if (m_buffer->PixelFormat() != Format)
            Fail(here + "41", "Image buffer has wrong pixel format.");
    }
    explicit TImage(const ImageBufferPtr& buffer) : TImage({}, buffer ? buffer->GetSize() : Size{}, buffer) {}

    const Rect& GetRect() const { return m_rect; }
    static constexpr uint32_t PixelFormat() { return Format; }
    uint8_t* Pixel(uint32_t x, uint32_t y) const { return m_buffer->Pixel(m_rect.x + x, m_rect.y + y); }
    size_t LineSizeInBytes() const { return size_t{m_rect.width} * kFormat.bytesPerPixel; } // its own part
    size_t SizeInBytes() const { return LineSizeInBytes() * m_rect.height; }
    size_t LineDistance() const { return m_buffer->LineSizeInBytes(); } // bytes from a pixel to that below

    TImage Region(const Point& offset, const Size& size) const // of the same buffer
    {
        if (!IsWithin(offset, size, {m_rect.width, m_rect.height}))
            Fail(Location("Region") + "93", "Invalid region!");
        return TImage({m_rect.x + offset.x, m_rect.y + offset.y}, size, m_buffer);
    }

    TImage Clone() const // with a buffer of its own
    {
        const TImage copy(std::make_shared<ImageBuffer>(Format, Size{m_rect.width, m_rect.height}));
        for (uint32_t y = 0; y < m_rect.height; ++y)
            std::memcpy(copy.Pixel(0, y), Pixel(0, y), LineSizeInBytes());
        return copy;
    }

private:
    static std::string Location(const char* function)
    {
        return "img::TImage<" + std::to_string(Format) + ">::" + function + "()@";
    }

    static bool IsWithin(const Point& offset, const Size& size, const Size& whole)
    {
        return uint64_t{offset.x} + size.width <= whole.width &&
               uint64_t{offset.y} + size.height <= whole.height;
    }

    Rect m_rect;
    ImageBufferPtr m_buffer;
};

}
