// Many features of a camera can't be written while it sends images.
#pragma once

#include "virtual_device/capture_engine.h"
#include "virtual_device/features.h"

#include <optional>

namespace virtual_device::zent {

// Images that are wanted go on at its end.
class AcquisitionStopGuard
{
public:
    explicit AcquisitionStopGuard(CaptureEngine& engine) : m_engine(engine) { m_engine.Pause(); }
    ~AcquisitionStopGuard() { m_engine.Resume(); }
    AcquisitionStopGuard(const AcquisitionStopGuard&) = delete;

private:
    CaptureEngine& m_engine;
};

// Carries out an action that writes the node; stops images only when the node is locked.
void WriteStopped(CaptureEngine& engine, const Node& node, const auto& write)
{
    std::optional<AcquisitionStopGuard> stopped;
    if (IsNodeLocked(node))
        stopped.emplace(engine);
    write();
}

}
