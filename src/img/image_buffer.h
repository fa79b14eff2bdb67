// Memory of images whose format is known. Images (typed_image.h) are windows on it and keep it alive.
#pragma once

#include "img/pixel_format.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace img {

struct Point
{
    uint32_t x = 0, y = 0;
    bool operator==(const Point&) const = default;
};

struct Size
{
    uint32_t width = 0, height = 0; // pixels
    bool operator==(const Size&) const = default;
};

class ImageBuffer
{
public:
    // Over memory that stays with its owner, who keeps it in place. Without a length, lines have no gaps.
    ImageBuffer(uint32_t pixelFormat, const Size& size, uint8_t* data, size_t lineLength = 0);
    // Over memory of its own.
    ImageBuffer(uint32_t pixelFormat, const Size& size);

    const Size& GetSize() const { return m_size; }
    uint32_t PixelFormat() const { return m_format.pixelFormat; }
    uint8_t* Data() const { return m_data; }
    size_t LineSizeInBytes() const { return m_lineLength; }
    size_t SizeInBytes() const { return m_lineLength * m_size.height; }
    uint8_t* Pixel(uint32_t x, uint32_t y) const
    {
        return m_data + y * m_lineLength + x * size_t{m_format.bytesPerPixel};
    }

private:
    const PixelFormatDescriptor& m_format;
    Size m_size;
    size_t m_lineLength;
    std::unique_ptr<uint8_t[]> m_own;
    uint8_t* m_data;
};

using ImageBufferPtr = std::shared_ptr<ImageBuffer>;

}
