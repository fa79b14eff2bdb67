#include "drivers/zent_sdk/sdk/device.h"

#include <utility>

namespace zent_sim {
namespace {

enum Status : int32_t
{
    Free = 1,
    NoAccess = 3,
    Busy = 4,
    OpenHere = 5,
};

enum Role : int32_t
{
    UserDefinedNameRole = 6,
    AccessStatusRole = 8,
};

constexpr int32_t kReadOnlyAccess = 2;

std::shared_ptr<Connection> Connect(const DeviceDescriptor& descriptor, int32_t accessType)
{
    const auto& camera = descriptor.camera;
    if (!descriptor.IsThere() || !camera->linked)
        throw Failure(ZENT_RETURN_CODE_NOT_AVAILABLE, "The device has gone");
    if (descriptor.AccessStatus() != Free)
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The device is in use or out of reach");
    camera->open = true;
    return std::make_shared<Connection>(Connection{camera, camera->life, accessType != kReadOnlyAccess});
}

}

DeviceDescriptor::DeviceDescriptor(const std::string& interfaceKey, std::shared_ptr<CameraState> camera)
    : Descriptor(interfaceKey, std::to_string(camera->macAddress) + '-' + camera->options.serial),
      camera(camera),
      m_life(camera->life),
      m_toldStatus(AccessStatus()),
      m_toldName(UserDefinedName())
{
}

int32_t DeviceDescriptor::AccessStatus() const
{
    if (!IsThere())
        return NoAccess;
    if (camera->open)
        return OpenHere;
    if (!camera->IsReachable())
        return NoAccess;
    return camera->usedElsewhere ? Busy : Free;
}

void DeviceDescriptor::TellChanges()
{
    std::vector<int32_t> roles;
    if (std::exchange(m_toldName, UserDefinedName()) != UserDefinedName())
        roles.push_back(UserDefinedNameRole);
    if (std::exchange(m_toldStatus, AccessStatus()) != AccessStatus())
        roles.push_back(AccessStatusRole);
    if (roles.empty())
        return;
    Notify<ZENT_INFORMATION_CHANGED>(Event::Changed, [roles](auto callback, void* context) {
        callback(roles.data(), roles.size(), context);
    });
}

void Connection::Check(bool write) const
{
    if (!IsAlive() || !camera->linked)
        throw Failure(ZENT_RETURN_CODE_IO, "The device does not answer");
    if (write && !mayWrite)
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The device is open for reading only");
}

Device::Device(const DeviceDescriptor& descriptor, int32_t accessType)
    : Module(descriptor.key),
      connection(Connect(descriptor, accessType)),
      camera(*connection->camera),
      remote(key),
      stream(key, connection)
{
    remote.map.emplace(std::shared_ptr<Features>(connection->camera, &camera.features),
                       [this](bool write) { connection->Check(write); });
}

Device::~Device()
{
    if (connection->IsAlive())
        camera.Close();
    connection->closed = true;
}

}
