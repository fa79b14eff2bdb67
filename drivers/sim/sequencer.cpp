/*
 * Turns numbered commands into stored sets of command buffers and says which set the next image
 * gets. The selected set and path are what storing and linking act on, while the current set moves
 * separately: ImageSent follows the first path with a signal to its next set.
 */
#include "drivers/sim/sequencer.h"

#include <algorithm>

namespace sim {

void Sequencer::Command(uint32_t command, uint32_t value)
{
    enum : uint32_t
    {
        Reset = 0,
        Run = 1,
        Edit = 2,
        SelectSet = 5,
        StoreSet = 6, // its command buffers follow
        StartSet = 9,
        SelectPath = 10,
        NextSet = 11,
        Signal = 12,
    };
    Set& set = m_sets[m_selected];
    // Set numbers wrap around, so 33 means set 1 of the 32 and no value can index outside the
    // array.
    const auto asSet = static_cast<uint32_t>(value % m_sets.size());
    switch (command) {
    case Reset:
        *this = {};
        break;
    case Run:
        // Run while editing leaves the sequencer off, yet the current set still returns to the
        // start.
        m_running = value != 0 && !m_edited;
        m_current = m_start;
        break;
    case Edit:
        m_edited = value != 0;
        break;
    case SelectSet:
        m_selected = asSet;
        break;
    case StoreSet:
        set.buffers.clear();
        break;
    case StartSet:
        m_start = asSet;
        break;
    case SelectPath:
        m_path = value % set.paths.size();
        break;
    case NextSet:
        set.paths[m_path].next = asSet;
        break;
    case Signal:
        set.paths[m_path].signal = value;
        break;
    }
}

void Sequencer::Keep(std::span<const uint8_t> commandBuffer)
{
    m_sets[m_selected].buffers.emplace_back(commandBuffer.begin(), commandBuffer.end());
}

Sequencer::CommandBuffers Sequencer::ForNextImage() const
{
    return m_running ? m_sets[m_current].buffers : CommandBuffers();
}

void Sequencer::ImageSent()
{
    const auto& paths = m_sets[m_current].paths;
    const auto taken = std::ranges::find_if(paths, &Path::signal);
    if (m_running && taken != paths.end())
        m_current = taken->next;
}

}
