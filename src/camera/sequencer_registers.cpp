#include "camera/sequencer_registers.h"

#include "camera/camera.h"
#include "link/features/request_manager.h"
#include "link/recording.h"

namespace camera {

std::shared_ptr<sequencer::Sequencer> MakeSequencer(CDriverBase& device, CRequestManager& channel,
                                                    const SequencerRegisters& registers)
{
    using namespace camera::sequencer;
    constexpr uint32_t kColorGainsFeature = 2; // of the board
    const auto recorder = std::make_shared<Sequencer>();
    channel.GetSequencerObserver().Attach(recorder);
    device.driver.GetSequencerObserver().AttachWithMask(recorder, SequencerObserver::Features);

    const auto declare = [&](Feature feature, std::span<const uint16_t> addresses) -> RegisterStore& {
        RegisterStore& store = recorder->AddFeature(feature);
        for (uint32_t address : addresses)
            recorder->AddRegister(store, RegisterKind::Command, address);
        return store;
    };
    declare(Flash, {});
    declare(Exposure, registers.exposure);
    RegisterStore& gain = declare(Gain, registers.gain);
    if (device.queue.HasCapabilities(kBoardAppliesGains))
        recorder->AddRegister(gain, RegisterKind::Feature, kColorGainsFeature);
    declare(AoiOffsetX, registers.x);
    declare(AoiOffsetY, registers.y);
    return recorder;
}

}
