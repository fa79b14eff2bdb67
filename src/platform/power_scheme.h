// Whether the processor may enter deep idle states, which can delay image transfers.
#pragma once

#include <cstdint>

namespace platform {

// One value for mains power (AC) and one for battery power (DC): 0 idle states allowed, 1 disabled. They are
// kept in the user's settings; this process holds the states off while the value for the present source says
// so.
class PowerScheme
{
public:
    static bool IsSupported();

    // Whether the idle states are allowed, and both values as (AC << 16) + DC.
    void Query(bool* acAllowed, bool* dcAllowed, uint32_t* packed) const;
    void Apply(bool acAllowed, bool dcAllowed);
    void Restore(uint32_t packed);
};

}
