/*
 * Holds up to six frames in a queue until a command names them by buffer number. Keep queues a
 * frame and builds the report that tells its number, by which Command finds it again. A frame that
 * was sent stays queued until it is forgotten, the memory is switched or newer frames push it out.
 */
#include "drivers/sim/image_memory.h"

#include "drivers/sim/bytes.h"

#include <algorithm>
#include <utility>

namespace sim {

std::optional<ImageMemory::Part> ImageMemory::Command(std::span<const uint8_t> parameters)
{
    enum : uint32_t
    {
        Send = 1,
        Forget = 2,
        Switch = 3,
    };
    constexpr size_t valueAt = 8, countAt = 8, buffersAt = 9;
    std::optional<Part> wanted;
    switch (const auto command = Load<uint32_t>(parameters, 0)) {
    case Switch:
        m_isOn = Load<uint32_t>(parameters, valueAt) == 1;
        m_parts.clear();
        break;
    case Send:
    case Forget:
        for (size_t n = 0; n < Load<uint8_t>(parameters, countAt); ++n) {
            // The numbers follow the count byte without padding: the second one is read at 9 + 4 =
            // 13.
            const auto buffer = Load<uint32_t>(parameters, buffersAt + 4 * n);
            const auto part = std::ranges::find(m_parts, buffer, &Part::buffer);
            // A number that is no longer queued is skipped.
            if (part == m_parts.end())
                continue;
            // If a Send names several buffers, the last one found is answered.
            if (command == Send)
                wanted = *part;
            else
                m_parts.erase(part);
        }
        break;
    }
    return wanted;
}

CompletionRecord ImageMemory::Keep(std::vector<uint8_t> bytes, const ImageTrailer& trailer, bool isLast)
{
    constexpr uint32_t complete = 1, overwrites = 0x100;
    uint32_t state = isLast ? complete : 0, overwritten = 0;
    // The report names the buffer that is lost, so that nobody waits for it.
    if (m_parts.size() == kRoom) {
        state |= overwrites;
        overwritten = m_parts.front().buffer;
        m_parts.pop_front();
    }
    m_parts.push_back({++m_lastBuffer, std::move(bytes), trailer});
    const CompletionRecord report{.tag = CompletionRecord::Event,
                                  .sequence = trailer.sequence,
                                  .rest = {m_lastBuffer, m_image, m_number, state, overwritten}};
    m_image += isLast;
    m_number = isLast ? 0 : m_number + 1;
    return report;
}

}
