// Whether the processor may enter deep idle states, which can delay image transfers.
#pragma once

#include <cstdint>

namespace platform {

// The user's power scheme has one value for mains power (AC) and one for battery power (DC): 0 idle states
// allowed, 1 disabled. While the value for the present source says disabled, this process keeps them off,
// until it ends. That needs write access to /dev/cpu_dma_latency: without it the values stay as they are.
class PowerScheme
{
public:
    struct State
    {
        bool acAllowed, dcAllowed;
        uint32_t packed; // both values, AC in the high 16 bits
    };
    State Query() const;
    void Apply(bool acAllowed, bool dcAllowed);
    void Restore(uint32_t packed);
};

}
