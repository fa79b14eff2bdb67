// The memory in which a network camera keeps its images until they are asked for.
#pragma once

#include "devicedriver/requests.h"

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

namespace sim {

class ImageMemory
{
public:
    static constexpr uint32_t kFeatures = 0x20000; // their group

    struct Part // a frame
    {
        uint32_t buffer; // the number by which the library asks for it
        std::vector<uint8_t> bytes;
        ImageTrailer trailer;
    };

    // Answers the part that is to be sent, if the command asks for one.
    std::optional<Part> Command(std::span<const uint8_t> parameters);
    bool IsOn() const { return m_isOn; }

    // The report that the library gets in place of the image. The last frame that a trigger took completes
    // its image.
    CompletionRecord Keep(std::vector<uint8_t> bytes, const ImageTrailer& trailer, bool isLast);

private:
    static constexpr size_t kRoom = 6;

    bool m_isOn = false;
    std::deque<Part> m_parts; // oldest first
    uint32_t m_lastBuffer = 0, m_image = 1, m_number = 0;
};

}
