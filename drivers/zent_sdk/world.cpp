/*
 * Models what the SDK can find: cameras, and one adapter per transport that filters the world's
 * camera list afresh on each query. Most adapter features are computed on reading, so they follow
 * the cameras and DeviceSelector without being updated. Clear tells cameras and adapters that they
 * are gone before it replaces them; the Plug functions fill the list again. Adapters refer back to
 * their WorldState, which has to outlive their use.
 */
#include "drivers/zent_sdk/world.h"

#include <cstdlib>
#include <sstream>
#include <utility>

namespace zent_sim {
namespace {

constexpr int64_t kHostMacAddress = 0x020000A1B100;

CameraState& SelectedCamera(const Adapter& adapter)
{
    const auto cameras = adapter.Cameras();
    // A negative selector becomes a huge index in the cast, so the one comparison below refuses it
    // too. With no cameras, index 0 already fails.
    const auto index = static_cast<size_t>(adapter.features.Int("DeviceSelector"));
    if (index >= cameras.size())
        throw Failure(ZENT_RETURN_CODE_NOT_AVAILABLE, "No device is selected");
    return *cameras[index];
}

void AddAdapterAddresses(Features& f)
{
    f.Integer("GevInterfaceMACAddress", kHostMacAddress).ReadOnly();
    f.Integer("GevInterfaceSubnetIPAddress", kHostAddress).ReadOnly();
    f.Integer("GevInterfaceSubnetMask", kHostMask).ReadOnly();
    f.Integer("GevInterfaceGateway", (kHostAddress & kHostMask) + 254).ReadOnly();
    f.Boolean("AdapterDHCPEnabled", true).ReadOnly();
    f.Integer("AdapterAutoconfigIPRangeBegin", (kHostAddress & kHostMask) + 100).ReadOnly();
    f.Integer("AdapterAutoconfigIPRangeEnd", (kHostAddress & kHostMask) + 249).ReadOnly();
}

void AddCameraAddresses(Adapter& adapter)
{
    Features& f = adapter.features;
    // The inner lambda takes of by value, because add has returned long before a feature is read.
    // The adapter is held by reference and has to stay in place.
    const auto add = [&](const char* name, int64_t (*of)(const CameraState&)) {
        f.Integer(name).Computed([&adapter, of](auto&) { return of(SelectedCamera(adapter)); });
    };
    add("GevDeviceMACAddress", [](auto& camera) -> int64_t { return camera.macAddress; });
    add("GevDeviceIPAddress", [](auto& camera) -> int64_t { return camera.ip.address; });
    add("GevDeviceSubnetMask", [](auto& camera) -> int64_t { return camera.ip.mask; });
    add("DevicePersistentIPAddress",
        [](auto& camera) { return camera.features.Int("GevPersistentIPAddress"); });
    add("DevicePersistentSubnetMask",
        [](auto& camera) { return camera.features.Int("GevPersistentSubnetMask"); });
    add("DevicePairedHostIPAddress", [](auto& camera) -> int64_t { return camera.open ? kHostAddress : 0; });
    add("DevicePairedHostMACAddress", [](auto& camera) { return camera.open ? kHostMacAddress : 0; });
    f.Enumeration("GevDeviceIPConfigurationStatus", {"DHCP", "PersistentIP", "ForceIP"})
        .Computed([&adapter](auto&) { return SelectedCamera(adapter).ip.origin; });

    for (const char* name : {"GevDeviceForceIPAddress", "GevDeviceForceSubnetMask", "GevDeviceForceGateway"})
        f.Integer(name).Within(0, UINT32_MAX, 1);
    f.Command("GevDeviceForceIP", [&] {
        SelectedCamera(adapter).ip = {static_cast<uint32_t>(f.Int("GevDeviceForceIPAddress")),
                                      static_cast<uint32_t>(f.Int("GevDeviceForceSubnetMask")), "ForceIP"};
    });
}

}

const char* TransportLayerType(Transport transport)
{
    return transport == Transport::GigE ? "GEV" : "U3V";
}

Adapter::Adapter(const WorldState& world, Transport transport)
    : world(world), transport(transport), name(transport == Transport::GigE ? "eth0" : "usb0")
{
    // The features capture this, so an Adapter must not be copied or moved; WorldState keeps it
    // behind a shared_ptr.
    features.Integer("DeviceCount").Computed([this](auto&) { return std::ssize(Cameras()); });
    features.Integer("DeviceSelector").Within([this](auto&) {
        return Limits(0, std::ssize(Cameras()) - 1, 1);
    });
    features.String("DeviceSerialNumber").Computed([this](auto&) {
        return SelectedCamera(*this).options.serial;
    });
    if (transport == Transport::GigE) {
        AddAdapterAddresses(features);
        AddCameraAddresses(*this);
    }
}

std::vector<std::shared_ptr<CameraState>> Adapter::Cameras() const
{
    std::vector<std::shared_ptr<CameraState>> behind;
    for (const auto& camera : world.cameras) {
        // An adapter that has gone shows no camera, even when the world has new ones of its
        // transport.
        if (present && camera->powered && camera->options.transport == transport)
            behind.push_back(camera);
    }
    return behind;
}

// The SDK may be open all the while, and then finds everything lost and new.
void WorldState::Clear()
{
    // Others may still hold these shared pointers, so the cameras are switched off rather than
    // just forgotten.
    for (const auto& camera : cameras)
        camera->PowerOff();
    cameras.clear();
    for (const Transport transport : {Transport::GigE, Transport::Usb}) {
        // Empty on the first call, from the constructor. Later the old adapter may live on with a
        // holder and must find itself absent.
        if (adapters[transport])
            adapters[transport]->present = false;
        adapters[transport] = std::make_shared<Adapter>(*this, transport);
    }
    producers = {{"/simulated/orx_gevgentl.cti", Transport::GigE},
                 {"/simulated/orx_u3vgentl.cti", Transport::Usb}};
    version = {1, 8, 0};
    furnished = false;
}

std::shared_ptr<CameraState> WorldState::Plug(const CameraOptions& options)
{
    return cameras.emplace_back(std::make_shared<CameraState>(options, cameras.size() + 1));
}

void WorldState::PlugFromEnvironment()
{
    // exchange returns the old value, so only the first call after Clear gets past this line.
    if (std::exchange(furnished, true))
        return;
    const char* list = std::getenv("ORX_ZENT_SIMULATE");
    for (CameraOptions options : ParseCameraList(list ? list : "mono:gige,color")) {
        options.width = 1936;
        options.height = 1216;
        Plug(options);
    }
}

std::vector<CameraOptions> ParseCameraList(const std::string& list)
{
    const std::map<std::string, Model> models = {{"color", Model::Color},
                                                 {"mono", Model::Mono},
                                                 {"packed-color", Model::PackedColor},
                                                 {"packed-mono", Model::PackedMono}};
    std::vector<CameraOptions> cameras;
    std::istringstream items(list);
    for (std::string item; std::getline(items, item, ',');) {
        // mono:gige is cut at its last colon to mono and becomes GigE; plain color is looked up
        // whole and becomes Usb. Spaces aren't trimmed, and an empty item between commas finds no
        // model and throws.
        const bool gigE = item.ends_with(":gige");
        const auto model = models.find(gigE ? item.substr(0, item.rfind(':')) : item);
        if (model == models.end())
            throw Failure(ZENT_RETURN_CODE_INVALID_ARGUMENT, "There is no simulated camera " + item);
        cameras.push_back({.model = model->second, .transport = gigE ? Transport::GigE : Transport::Usb});
    }
    return cameras;
}

}
