// Producers, systems and interfaces. An update tells its caller what this handle has not been told yet.
#pragma once

#include "drivers/zent_sdk/sdk/device.h"

namespace zent_sim {

struct SystemDescriptor : Descriptor
{
    explicit SystemDescriptor(const ProducerFile& file);

    const ProducerFile file;
};

struct Producer : Object
{
    explicit Producer(const std::string& path);

    SystemDescriptor system;
};

struct InterfaceDescriptor : Descriptor
{
    InterfaceDescriptor(const std::string& systemKey, std::shared_ptr<Adapter> adapter);

    bool IsThere() const { return adapter->present && adapter->life == life; }

    const std::shared_ptr<Adapter> adapter;
    const uint32_t life;
};

class System : public Module
{
public:
    explicit System(const SystemDescriptor& descriptor);

    void UpdateInterfaces();

private:
    Transport m_transport;
    std::shared_ptr<InterfaceDescriptor> m_told;
};

class Interface : public Module
{
public:
    explicit Interface(const InterfaceDescriptor& descriptor);

    const std::string& ID() const { return m_adapter->name; }
    void UpdateDevices();

    // All interfaces that know the camera tell that its link has gone or is back.
    static void TellOfLink(const CameraState& camera);

private:
    bool TellLost();
    bool TellFound();

    std::shared_ptr<Adapter> m_adapter;
    std::vector<std::shared_ptr<DeviceDescriptor>> m_told;
};

}
