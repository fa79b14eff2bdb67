/*
 * Sets up images over borrowed or own memory; the owning constructor delegates first, because
 * SizeInBytes needs line length and height before it can allocate.
 */
#include "img/image_buffer.h"

namespace img {

ImageBuffer::ImageBuffer(uint32_t pixelFormat, const Size& size, uint8_t* data, size_t lineLength)
    : m_format(DescriptorOf(pixelFormat)),
      m_size(size),
      m_lineLength(lineLength ? lineLength : size_t{size.width} * m_format.bytesPerPixel),
      m_data(data)
{
}

ImageBuffer::ImageBuffer(uint32_t pixelFormat, const Size& size) : ImageBuffer(pixelFormat, size, nullptr)
{
    m_own = std::make_unique<uint8_t[]>(SizeInBytes());
    m_data = m_own.get();
}

}
