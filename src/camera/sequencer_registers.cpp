/*
 * Creates a Sequencer, tells it which registers belong to which image feature, and attaches it to
 * the observers that report writes. The two MakeSequencer overloads share Declare and differ in
 * what they listen to: the command channel together with the driver's features, or the driver
 * alone. The caller gets the recorder as a shared pointer.
 */
#include "camera/sequencer_registers.h"

#include "camera/camera.h"
#include "link/features/request_manager.h"
#include "link/recording.h"

namespace camera {

using namespace sequencer;

namespace {

// Answers the store of the gains.
RegisterStore& Declare(Sequencer& recorder, RegisterKind kind, const SequencerRegisters& registers)
{
    const auto declare = [&](Feature feature, std::span<const uint16_t> addresses) -> RegisterStore& {
        RegisterStore& store = recorder.AddFeature(feature);
        for (uint32_t address : addresses)
            recorder.AddRegister(store, kind, address);
        return store;
    };
    // Flash is declared without addresses, so its feature exists in the recorder with an empty
    // store.
    declare(Flash, {});
    declare(Exposure, registers.exposure);
    RegisterStore& gain = declare(Gain, registers.gain);
    declare(AoiOffsetX, registers.x);
    declare(AoiOffsetY, registers.y);
    return gain;
}

}

std::shared_ptr<Sequencer> MakeSequencer(CDriverBase& device, CRequestManager& channel,
                                         const SequencerRegisters& registers)
{
    const auto recorder = std::make_shared<Sequencer>();
    channel.GetSequencerObserver().Attach(recorder);
    // The second attachment is for the color gains, which are registered below as a feature and
    // not as a command.
    device.driver.GetSequencerObserver().AttachWithMask(recorder, SequencerObserver::Features);
    RegisterStore& gain = Declare(*recorder, RegisterKind::Command, registers);
    if (device.link.board.Has(capability::ColourGains))
        recorder->AddRegister(gain, RegisterKind::Feature, capability::ColourGains);
    return recorder;
}

std::shared_ptr<Sequencer> MakeSequencer(CDriverBase& device, RegisterKind kind,
                                         const SequencerRegisters& registers)
{
    const auto recorder = std::make_shared<Sequencer>();
    // The kind chooses the mask: Bus listens to bus registers, any other kind to register lists.
    device.driver.GetSequencerObserver().AttachWithMask(recorder, kind == RegisterKind::Bus
                                                                      ? SequencerObserver::BusRegisters
                                                                      : SequencerObserver::RegisterLists);
    Declare(*recorder, kind, registers);
    return recorder;
}

}
