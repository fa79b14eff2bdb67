// Image buffers as the drivers in this process see them: memory of the device layer, or a notice without any.
#pragma once

#include "device/requests.h"

#include <cstdint>
#include <memory>

namespace devicedriver {

class ImageBuffer
{
public:
    explicit ImageBuffer(const DriverBufferRecord& memory, uint32_t position)
        : information{.tag = position, .sequence = 0, .rest = {}}, m_memory(memory), m_position(position)
    {
    }
    explicit ImageBuffer(const CompletionRecord& notice) : information(notice) {}

    // The trailer lies inside the buffer.
    static bool IsSound(const DriverBufferRecord& memory);

    bool IsNotice() const { return m_memory.image == nullptr; }
    uint32_t Position() const { return m_position; }
    uint8_t* Data() const { return m_memory.image; }
    uint32_t ImageSize() const { return m_memory.bytes - sizeof(ImageTrailer); }
    ImageTrailer& Trailer() const
    {
        return *reinterpret_cast<ImageTrailer*>(m_memory.image + m_memory.trailerOffset);
    }
    const DriverBufferRecord& Memory() const { return m_memory; }

    CompletionRecord information; // what the device layer is told about the image

private:
    DriverBufferRecord m_memory{};
    uint32_t m_position = 0;
};

using ImageBufferPtr = std::shared_ptr<ImageBuffer>;

}
