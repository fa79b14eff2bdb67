// What the camera's own sequencer has to change in a sensor on the command channel.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

class CRequestManager;
struct CDriverBase;

namespace camera {

namespace sequencer {
class Sequencer;
}

// The registers and timer words of each feature.
struct SequencerRegisters
{
    std::span<const uint16_t> exposure, gain, x, y;
};

// Records what is written to them, and the color gains of a board that has them.
std::shared_ptr<sequencer::Sequencer> MakeSequencer(CDriverBase& device, CRequestManager& channel,
                                                    const SequencerRegisters& registers);

}
