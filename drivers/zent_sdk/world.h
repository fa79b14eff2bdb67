// What there is for the SDK to find.
#pragma once

#include "drivers/zent_sdk/camera/camera.h"

namespace zent_sim {

struct WorldState;

// A network adapter or a bus. Its features tell of the cameras behind it, one at a time.
struct Adapter
{
    Adapter(const WorldState& world, Transport transport);

    std::vector<std::shared_ptr<CameraState>> Cameras() const;

    const WorldState& world;
    const Transport transport;
    const std::string name;
    bool present = true;
    uint32_t life = 0; // counts the times that it has gone
    Features features;
};

struct WorldState
{
    WorldState() { Clear(); }

    void Clear();
    std::shared_ptr<CameraState> Plug(const CameraOptions& options);
    void PlugFromEnvironment(); // once, unless a test has a World

    std::vector<std::shared_ptr<CameraState>> cameras; // also those without power
    std::map<Transport, std::shared_ptr<Adapter>> adapters;
    std::vector<ProducerFile> producers;
    std::array<uint32_t, 3> version;
    bool furnished = false;
};

std::vector<CameraOptions> ParseCameraList(const std::string& list);

const char* TransportLayerType(Transport transport);

}
