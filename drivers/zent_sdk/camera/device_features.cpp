// Who the camera is, and how it is connected.
#include "drivers/zent_sdk/camera/camera.h"

namespace zent_sim {
namespace {

// The features' rules and actions outlive this call, so what they capture matters: `color` is
// copied, while the reset command keeps a reference to the camera. The names are copied into the
// rows as they are now; a later change of the options doesn't show.
void AddIdentity(CameraState& camera)
{
    Features& f = camera.features;
    const CameraOptions& options = camera.options;
    const bool color = camera.HasColorSensor();

    f.Add("Root", ZENT_NODE_TYPE_CATEGORY, 0).ReadOnly();
    f.String("DeviceVendorName", options.vendor).ReadOnly();
    f.String("DeviceModelName", options.modelName).ReadOnly();
    f.String("DeviceSerialNumber", options.serial).ReadOnly();
    // Permanent, so the name survives LosePower and stays out of Save; unlike its neighbours it
    // can be written.
    f.String("DeviceUserID", options.userName).Kept(Keeping::Permanent);
    f.String("DeviceFirmwareVersion", "2.11.1234").ReadOnly();
    f.Float("DeviceTemperature", 41.5).ReadOnly();
    f.Command("DeviceReset", [&camera] { camera.PowerOn(); });

    Feature& filter =
        f.Enumeration("DeviceOpticalFilterType", {"HQ", "GL", "DL", "Normal", "RED", "GU", "None"});
    // Replaces the first entry, "HQ", as the value and makes the row read-only.
    filter.Computed([color](auto&) { return color ? "HQ" : "GL"; });

    f.String("DeviceFamilyName", "XN-KG").ReadOnly();
    f.String("SensorName", color ? "Sony IMX174LQJ-C" : "Sony IMX174LLJ-C").ReadOnly();
    f.Integer("LogicBoardQuillfox", 2).ReadOnly();
    f.Integer("ConnectorBoardType", 3).ReadOnly();
    f.Integer("ConnectorBoardQuillfox", 4).ReadOnly();
    f.Integer("SensorBoardQuillfox", 5).ReadOnly();

    // Only the GigE models have the numbers of their boards besides the names.
    if (options.transport == Transport::GigE) {
        f.Integer("LogicBoardType", 17).ReadOnly();
        f.Integer("SensorBoard", color ? 0x1000008 : 0x1000009).ReadOnly();
    }
}

void AddNetwork(CameraState& camera)
{
    Features& f = camera.features;
    f.Integer("GevMACAddress", camera.macAddress).ReadOnly();
    // At first DHCP is on and the persistent address off; both can be written and outlast a loss
    // of power.
    f.Boolean("GevCurrentIPConfigurationDHCP", true).Kept(Keeping::Permanent);
    f.Boolean("GevCurrentIPConfigurationPersistentIP").Kept(Keeping::Permanent);
    for (const char* name :
         {"GevPersistentIPAddress", "GevPersistentSubnetMask", "GevPersistentDefaultGateway"})
        f.Integer(name).Within(0, UINT32_MAX).Kept(Keeping::Permanent);
}

}

void AddDeviceFeatures(CameraState& camera)
{
    Features& f = camera.features;
    const bool gigE = camera.options.transport == Transport::GigE;
    AddIdentity(camera);
    if (gigE)
        AddNetwork(camera);

    // Bytes a second
    f.Integer("DeviceLinkSpeed", gigE ? 125'000'000 : 500'000'000).ReadOnly();
    // Worked out at each reading, so the two features may be added later than this one, but must
    // exist by then. With a payload of 2,000,000 bytes at 50 frames a second it gives 100,000,000.
    f.Integer("DeviceLinkCalculatedThroughput").Computed([&f](auto&) {
        return static_cast<int64_t>(f.Int("PayloadSize") * f.Real("AcquisitionFrameRate"));
    });
}

}
