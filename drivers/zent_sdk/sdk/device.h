// A camera as the SDK lists and opens it.
#pragma once

#include "drivers/zent_sdk/sdk/node_map.h"
#include "drivers/zent_sdk/world.h"

namespace zent_sim {

class DeviceDescriptor : public Descriptor
{
public:
    DeviceDescriptor(const std::string& interfaceKey, std::shared_ptr<CameraState> camera);

    bool IsThere() const { return camera->life == m_life; }
    int32_t AccessStatus() const;
    std::string UserDefinedName() const { return camera->features.Text("DeviceUserID"); }
    void TellChanges(); // of these two

    const std::shared_ptr<CameraState> camera;

private:
    uint32_t m_life;
    int32_t m_toldStatus;
    std::string m_toldName;
};

// From opening a camera to closing it, or until it loses its power.
struct Connection
{
    bool IsAlive() const { return !closed && camera->life == life; }
    void Check(bool write) const; // throws when the camera doesn't answer

    const std::shared_ptr<CameraState> camera;
    const uint32_t life;
    const bool mayWrite;
    bool closed = false;
    bool hasStream = false;
};

struct StreamDescriptor : Descriptor
{
    StreamDescriptor(const std::string& deviceKey, std::shared_ptr<Connection> connection)
        : Descriptor(deviceKey, "Stream0"), connection(std::move(connection))
    {
    }

    const std::shared_ptr<Connection> connection;
};

struct Device : Module
{
    Device(const DeviceDescriptor& descriptor, int32_t accessType);
    ~Device() override;

    const std::shared_ptr<Connection> connection;
    CameraState& camera;
    Module remote;
    StreamDescriptor stream;
};

}
