// Image buffers as the drivers in this process see them: memory of the device layer, or a notice without any.
#pragma once

#include "devicedriver/requests.h"

#include <cstdint>
#include <cstring>
#include <memory>

namespace devicedriver {

class ImageBuffer
{
public:
    ImageBuffer(const DriverBufferRecord& memory, uint32_t position)
        : information{.tag = position, .sequence = 0, .rest = {}}, m_memory(memory), m_position(position)
    {
    }
    explicit ImageBuffer(const CompletionRecord& notice) : information(notice) {}

    // The image's first line and the trailer lie inside the buffer.
    static bool IsSound(const DriverBufferRecord& memory);

    uint32_t Position() const { return m_position; } // in the device layer's table of buffers
    const VyraImageLayout& Layout() const { return *m_memory.layout; }
    uint8_t* Data() const { return Layout().firstLine; }
    size_t Room() const { return TrailerPlace() - Data(); }                           // for the image
    uint8_t* TrailerPlace() const { return m_memory.image + m_memory.trailerOffset; } // at any address
    void SetTrailer(const ImageTrailer& trailer) const
    {
        std::memcpy(TrailerPlace(), &trailer, sizeof trailer);
    }

    CompletionRecord information; // what the device layer is told about the image

private:
    friend class VirtualCaptureEngine;
    enum class Place
    {
        Free,
        Filling,
        Ready,
        DeviceLayer,
    };

    DriverBufferRecord m_memory{};
    uint32_t m_position = 0;
    Place m_place = Place::Free;
};

using ImageBufferPtr = std::shared_ptr<ImageBuffer>;

}
