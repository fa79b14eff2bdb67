// Sharpens converted images in place.
#pragma once

#include "img/conversion_request.h"

#include <atomic>
#include <cstdint>
#include <vector>

class CEdgeEnhancement
{
public:
    uint32_t SetFactor(uint8_t factor); // 0 to 32, else kInvalidParameter
    uint32_t SetLevel(uint32_t kind);   // 0 off, 1 strong, 2 weak
    uint32_t GetLevel() const { return m_kind; }
    uint8_t GetFactor() const { return m_factor; }

    // Target address: the area's first pixel, wherever it lies in the image memory. Fails only with
    // kOutOfMemory.
    uint32_t Apply(const renderer::ConversionRequest& image);

private:
    std::atomic<uint32_t> m_kind = 0; // these two may change while an image is sharpened
    std::atomic<uint8_t> m_factor = 0;
    std::vector<uint8_t> m_buffer; // unfiltered lines; the memory stays from one image to the next
};
