// The cameras of a simulated world, as the driver module sees them.
#pragma once

#include "devicedriver/requests.h"
#include "drivers/sim/camera.h"
#include "drivers/sim/sim.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace sim {

class WorldState
{
public:
    explicit WorldState(bool recording) : m_recording(recording) {}

    std::shared_ptr<CameraState> Plug(CameraOptions options, bool gigE);
    std::vector<std::shared_ptr<CameraState>> Plug(const std::string& list);
    void PullOut(CameraState& camera);
    void Replug(CameraState& camera);
    void End(); // pulls all out

    std::vector<CameraInfoRecord> List(bool gigE) const;
    std::shared_ptr<CameraState> Find(bool gigE, uint32_t index) const; // null: none is plugged in
    std::shared_ptr<Session> Open(bool gigE, uint32_t index);           // null: no such camera, or not free
    void Trigger(const CameraState& camera);

    // For tests of what goes to the system drivers
    void Override(uint32_t code, CameraState::OwnAnswer answer);
    std::optional<NtStatus> TestAnswer(uint32_t code, std::span<uint8_t> buffer); // also notes the request
    std::vector<Request> Requests() const;

private:
    std::shared_ptr<Session> SessionOf(const CameraState& camera) const;

    const bool m_recording;
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<CameraState>> m_cameras;
    std::map<uint32_t, CameraState::OwnAnswer> m_overrides;
    std::vector<Request> m_requests;
};

// The world that the library sees now.
std::shared_ptr<WorldState> CurrentWorld();
void EnterWorld(std::shared_ptr<WorldState> world); // null: back to the one that VYRA_SIMULATE describes

// Tells the library to look at the cameras again.
void SignalDevicesChanged(bool gigE);

}
