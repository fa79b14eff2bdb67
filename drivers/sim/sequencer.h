// A board's sequencer: sets of register writes, of which each image gets the next.
#pragma once

#include "devicedriver/requests.h"
#include "drivers/sim/bytes.h"

#include <array>
#include <cstdint>
#include <vector>

namespace sim {

class Sequencer
{
public:
    using CommandBuffers = std::vector<std::vector<uint8_t>>;

    static bool IsForASet(const CommandBufferHeader& header) { return header.flags & 0xC0; }

    void Command(uint32_t command, uint32_t value);
    void Keep(std::span<const uint8_t> commandBuffer); // with the selected set

    uint32_t CurrentSet() const { return m_current; }
    CommandBuffers ForNextImage() const; // none while it is off

    // Every signal counts as the end of an image: the first path that has one is taken.
    void ImageSent();

private:
    struct Path
    {
        uint32_t next = 0, signal = 0;
    };
    struct Set
    {
        CommandBuffers buffers;
        std::array<Path, 2> paths;
    };

    std::array<Set, 32> m_sets;
    uint32_t m_selected = 0, m_path = 0, m_start = 0, m_current = 0;
    bool m_running = false, m_edited = false; // one ends the other
};

}
