// What the camera's own sequencer has to change in a sensor.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

class CRequestManager;
struct CDriverBase;

namespace sequencer {
enum class RegisterKind : uint32_t;
}

namespace camera {

namespace sequencer {
class Sequencer;
}

// The registers and timer words of each feature.
struct SequencerRegisters
{
    std::span<const uint16_t> exposure, gain, x, y;
};

// Records what is written to them by the command channel, and the color gains of a board that has them.
std::shared_ptr<sequencer::Sequencer> MakeSequencer(CDriverBase& device, CRequestManager& channel,
                                                    const SequencerRegisters& registers);

// Records what is written to them on the bus, or by register lists.
std::shared_ptr<sequencer::Sequencer> MakeSequencer(CDriverBase& device, ::sequencer::RegisterKind kind,
                                                    const SequencerRegisters& registers);

}
