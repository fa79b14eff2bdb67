// The driver module: system drivers and opened cameras behind the three functions that the library loads.
#include "drivers/sim/world.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <string_view>
#include <utility>

namespace sim {
namespace {

// What a handle of the module points to. The exported functions cast it back to exactly this type,
// so VyraDriverOpen must hand out a Port pointer, not one to a derived class.
struct Port
{
    virtual ~Port() = default;
    virtual NtStatus Control(uint32_t code, Buffer buffer) = 0;
};

class SystemPort;

// The mutex guards the other members. An entered world hides the standing one, which stays for
// later.
struct Module
{
    std::mutex mutex;
    std::shared_ptr<WorldState> entered;  // by a test
    std::shared_ptr<WorldState> standing; // for programs that say nothing
    std::vector<SystemPort*> systemPorts;
};

Module& TheModule()
{
    // Never deleted, so that ports that close while the process ends still find the mutex and the
    // list.
    static Module& module = *new Module;
    return module;
}

// Answers requests that need no opened camera. It asks for the current world each time, so a port
// that was opened before EnterWorld serves the new world afterwards. While it lives it is listed
// in the module, where SignalDevicesChanged finds it.
class SystemPort : public Port
{
public:
    explicit SystemPort(bool gigE) : gigE(gigE)
    {
        const std::lock_guard lock(TheModule().mutex);
        TheModule().systemPorts.push_back(this);
    }

    ~SystemPort() override
    {
        // This runs before the members are destroyed and waits for a signal that is under way, so
        // the events are not signalled once they are gone.
        const std::lock_guard lock(TheModule().mutex);
        std::erase(TheModule().systemPorts, this);
    }

    NtStatus Control(uint32_t code, Buffer buffer) override
    {
        const auto world = CurrentWorld();
        // An answer from TestAnswer takes the place of all the handling below.
        if (const auto status = world->TestAnswer(code, buffer))
            return *status;
        switch (code) {
        case request::DeviceList:
            return ListCameras(*world, buffer);
        case request::DeviceInformation:
            return gigE ? DeviceInformation(*world, buffer) : kStatusNotImplemented;
        case request::DeviceConfiguration:
        case request::WriteDeviceConfiguration:
            return gigE ? Configuration(*world, code, buffer) : kStatusNotImplemented;
        case request::IpConfiguration:
            return gigE ? ConfigureIp(*world, buffer) : kStatusNotImplemented;
        case request::NetworkCameraId:
            return gigE ? SetCameraId(*world, buffer) : kStatusNotImplemented;
        case request::ReadMemory:
        case request::WriteMemory:
            return Memory(*world, code, buffer);
        case request::RegisterEvent:
        case request::UnregisterEvent:
            return RemoteEvent(code, buffer);
        case request::InUse:
        case request::FetchRegistry:
            return kStatusSuccess;
        case request::FetchIpSetup:
        case request::AutomaticIp:
        case request::PacketFilter:
        case request::DhcpState:
        case request::AdapterSpeed:
        case request::AdapterOption:
        case request::AdapterSwitch:
            return gigE ? kStatusSuccess : kStatusNotImplemented;
        default:
            return kStatusNotImplemented;
        }
    }

    const bool gigE;
    // They belong to the port and not to a world, so registrations outlast a change of worlds.
    RemoteEvents events;

private:
    // The buffer begins with the number of records that the caller has room for. It is replaced by
    // the number of cameras present, which can exceed the records copied, so the caller can tell
    // that the list was cut.
    NtStatus ListCameras(const WorldState& world, Buffer buffer)
    {
        uint32_t room;
        if (buffer.size() < sizeof room)
            return kStatusInvalidParameter;
        std::memcpy(&room, buffer.data(), sizeof room);
        const auto cameras = world.List(gigE);
        const auto count = static_cast<uint32_t>(cameras.size());
        // The operand of sizeof is not evaluated, so this holds for an empty list, too.
        const size_t fits = (buffer.size() - sizeof room) / sizeof cameras[0];
        // With 3 cameras, a room of 5 and bytes for 2 records, 2 are copied and the count says 3.
        const size_t told = std::min({cameras.size(), size_t{room}, fits});
        std::memcpy(buffer.data(), &count, sizeof count);
        std::copy_n(reinterpret_cast<const uint8_t*>(cameras.data()), told * sizeof cameras[0],
                    buffer.begin() + sizeof count);
        return kStatusSuccess;
    }

    NtStatus DeviceInformation(const WorldState& world, Buffer buffer)
    {
        DeviceInformationRecord record;
        if (buffer.size() != sizeof record)
            return kStatusInvalidParameter;
        // The copy only serves to learn the device; the camera works on the buffer itself.
        std::memcpy(&record, buffer.data(), sizeof record);
        const auto camera = world.Find(gigE, record.device);
        return camera ? camera->DeviceInformation(buffer) : NtStatus{kStatusInvalidParameter};
    }

    NtStatus ConfigureIp(const WorldState& world, Buffer buffer)
    {
        IpConfigurationHeader header;
        if (buffer.size() < sizeof header)
            return kStatusInvalidParameter;
        std::memcpy(&header, buffer.data(), sizeof header);
        const auto camera = world.Find(gigE, header.target);
        // A missing camera shows in the header's status, while the request as such succeeds.
        header.status = camera ? camera->ConfigureIp(buffer) : NtStatus{kStatusNoSuchDevice};
        // This comes after the camera's work and overwrites whatever it left in the header's
        // bytes; there, only the status differs from what the caller sent.
        std::memcpy(buffer.data(), &header, sizeof header);
        return kStatusSuccess;
    }

    NtStatus Configuration(const WorldState& world, uint32_t code, Buffer buffer)
    {
        ConfigurationHeader header;
        if (buffer.size() < sizeof header)
            return kStatusInvalidParameter;
        std::memcpy(&header, buffer.data(), sizeof header);
        const auto camera = world.Find(gigE, header.target);
        return camera ? camera->Configuration(buffer, code == request::WriteDeviceConfiguration)
                      : kStatusNoSuchDevice;
    }

    NtStatus SetCameraId(const WorldState& world, Buffer buffer)
    {
        ConfigurationHeader header;
        // The id is the byte behind the header, so a buffer of just the header's size is too
        // short.
        if (buffer.size() <= sizeof header)
            return kStatusInvalidParameter;
        std::memcpy(&header, buffer.data(), sizeof header);
        const auto camera = world.Find(gigE, header.target);
        if (!camera)
            return kStatusNoSuchDevice;
        camera->SetCameraId(buffer[sizeof header]);
        return kStatusSuccess;
    }

    NtStatus Memory(const WorldState& world, uint32_t code, Buffer buffer)
    {
        DeviceMemoryHeader header;
        if (buffer.size() < sizeof header)
            return kStatusInvalidParameter;
        std::memcpy(&header, buffer.data(), sizeof header);
        const auto camera = world.Find(gigE, header.device);
        return camera ? camera->MemoryRequest(buffer, code == request::WriteMemory) : kStatusNoSuchDevice;
    }

    NtStatus RemoteEvent(uint32_t code, Buffer buffer)
    {
        RemoteEventDescriptor event;
        if (buffer.size() < sizeof event)
            return kStatusInvalidParameter;
        std::memcpy(&event, buffer.data(), sizeof event);
        return code == request::RegisterEvent ? events.Register(event) : events.Unregister(event);
    }
};

// Passes requests to the one session that it was opened with, whichever world is entered later.
// Sharing the session keeps it alive as long as the handle.
class CameraPort : public Port
{
public:
    explicit CameraPort(std::shared_ptr<Session> session) : m_session(std::move(session)) {}

    // Others may still hold the session, so it has to be told that this handle is gone.
    ~CameraPort() override { m_session->SetInUse(false); }

    NtStatus Control(uint32_t code, Buffer buffer) override { return m_session->Control(code, buffer); }

private:
    const std::shared_ptr<Session> m_session;
};

std::shared_ptr<WorldState> DescribedWorld()
{
    const char* cameras = std::getenv("VYRA_SIMULATE");
    const auto world = std::make_shared<WorldState>(false);
    // A description that can't be used is reported on stderr, and the world is returned all the
    // same.
    try {
        world->Plug(cameras ? cameras : "imx249-color");
    } catch (const std::exception& error) {
        std::fprintf(stderr, "VYRA_SIMULATE: %s\n", error.what());
    }
    return world;
}

// A USB driver is there as soon as the first camera is.
std::unique_ptr<Port> OpenSystem(bool gigE)
{
    // VyraDriverOpen turns the null into kStatusNoSuchDevice. The network driver opens without any
    // camera.
    if (!gigE && CurrentWorld()->List(gigE).empty())
        return nullptr;
    return std::make_unique<SystemPort>(gigE);
}

std::unique_ptr<Port> OpenCamera(bool gigE, std::string_view number)
{
    uint32_t index = 0;
    const char* const end = number.data() + number.size();
    // The digits must reach the end: "12" is an index, "1a" is turned down.
    if (std::from_chars(number.data(), end, index).ptr != end)
        return nullptr;
    auto session = CurrentWorld()->Open(gigE, index);
    return session ? std::make_unique<CameraPort>(std::move(session)) : nullptr;
}

// "vyra_eth" opens the network's system driver, "vyra_usb-2" the USB camera with index 2. Other
// names give null.
std::unique_ptr<Port> Open(std::string_view device)
{
    for (const auto& [name, gigE] : {std::pair(std::string_view("vyra_usb"), false), {"vyra_eth", true}}) {
        if (device == name)
            return OpenSystem(gigE);
        // A device that starts with the name but isn't equal to it is longer, so the character
        // behind the name exists.
        if (device.starts_with(name) && device[name.size()] == '-')
            return OpenCamera(gigE, device.substr(name.size() + 1));
    }
    return nullptr;
}

}

std::shared_ptr<WorldState> CurrentWorld()
{
    Module& module = TheModule();
    {
        const std::lock_guard lock(module.mutex);
        if (module.entered)
            return module.entered;
        if (module.standing)
            return module.standing;
    }
    const auto described = DescribedWorld(); // signals, which takes the lock
    const std::lock_guard lock(module.mutex);
    // Two threads can get here with a world each. The first one's is kept, and both return it.
    if (!module.standing)
        module.standing = described;
    return module.standing;
}

// A null world ends the test's one and brings back the standing world.
void EnterWorld(std::shared_ptr<WorldState> world)
{
    {
        // The lock must end with this block, as the signals below take the same mutex, which can't
        // be locked twice by one thread.
        const std::lock_guard lock(TheModule().mutex);
        TheModule().entered = std::move(world);
    }
    SignalDevicesChanged(false);
    SignalDevicesChanged(true);
}

void SignalDevicesChanged(bool gigE)
{
    // Ports need this lock to leave the list, so none goes away during the walk.
    const std::lock_guard lock(TheModule().mutex);
    for (SystemPort* port : TheModule().systemPorts) {
        if (port->gigE == gigE)
            port->events.Signal(DevicesChanged);
    }
}

}

void* VyraDriverOpen(const char* device, uint32_t* status)
{
    auto port = sim::Open(device);
    *status = port ? kStatusSuccess : kStatusNoSuchDevice;
    // The caller owns the port from here on and gives it back through VyraDriverClose.
    return port.release();
}

uint32_t VyraDriverControl(void* device, uint32_t code, void* buffer, uint32_t size, uint32_t* returned)
{
    // A null buffer counts as empty whatever its size says, so the size checks of the ports see 0.
    const uint32_t status =
        static_cast<sim::Port*>(device)->Control(code, {static_cast<uint8_t*>(buffer), buffer ? size : 0});
    // Success reports the whole size, however many bytes were written.
    if (returned)
        *returned = status == kStatusSuccess ? size : 0;
    return status;
}

void VyraDriverClose(void* device)
{
    // The virtual destructor takes a system port off the list or frees the camera's session.
    delete static_cast<sim::Port*>(device);
}
