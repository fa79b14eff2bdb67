/*
 * Maps technologies and device identifiers to system drivers. kTechnologies holds one row for each
 * technology with the offset at which its identifiers begin, and the lookups read nothing else.
 * CreateDeviceDriverById finds the technology of an identifier, then asks that technology's system
 * driver for the device driver. GetDeviceList goes the other way and adds the offset to the
 * identifiers the driver reports.
 */
#include "devicedriver/driver.h"
#include "devicedriver/network_requests.h"
#include "devicedriver/system_drivers.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <stdexcept>

namespace devicedriver {
namespace {

constexpr TechnologyInfo kTechnologies[] = {
    {Usb, 0, "vyra_usb", ListenerKind::ReleasesDriver},
    {GigE, kFirstNetworkId, "vyra_eth", ListenerKind::Reopens},
    {PassiveMulticast, 1500, "vyrapcm", ListenerKind::Permanent},
    {Zent, kFirstZentId, "vyrazent", ListenerKind::Permanent},
};

}

const TechnologyInfo* FindTechnology(uint32_t technologyBit)
{
    const auto found = std::ranges::find(kTechnologies, technologyBit, &TechnologyInfo::technology);
    return found == std::end(kTechnologies) ? nullptr : found;
}

Technology TechnologyOfDeviceId(uint32_t deviceId)
{
    // The last row whose offset lies below the identifier wins, so the rows must stay in ascending
    // order of offset. The comparison is strict: 1501 passes the row with offset 1500, 1500 itself
    // does not. Identifier 0 passes no row and gives the zero value.
    Technology technology{};
    for (const TechnologyInfo& each : kTechnologies) {
        if (deviceId > each.idOffset)
            technology = each.technology;
    }
    return technology;
}

std::unique_ptr<CDriver> CreateDeviceDriverById(uint32_t deviceId)
{
    const auto system = SystemDrivers().GetDriver(TechnologyOfDeviceId(deviceId));
    return system ? system->CreateDeviceDriver(deviceId) : nullptr;
}

CSystemDriver::CSystemDriver(const TechnologyInfo& technology)
    : listener(*this, technology.listener), m_technology(technology)
{
}

uint32_t CSystemDriver::GetDeviceCount()
{
    CameraListRecord list{};
    const NtStatus status = IoControl(request::DeviceList, &list, sizeof list, nullptr, nullptr);
    return status == kStatusSuccess ? list.cameraCount : 0;
}

NtStatus CSystemDriver::GetDeviceList(CameraListRecord* list, uint32_t* size)
{
    // Read before the request, which overwrites cameraCount with the number of cameras. Room for 2
    // and 5 cameras found means that 2 records are adjusted.
    const uint32_t room = list ? list->cameraCount : 0;
    const NtStatus status = IoControl(request::DeviceList, list, *size, size, nullptr);
    if (status != kStatusSuccess || !list)
        return status;
    // The count tells all cameras, also those that there was no room for.
    for (CameraInfoRecord& camera : std::span(list->cameras, std::min(room, list->cameraCount)))
        camera.deviceId += m_technology.idOffset;
    return status;
}

}
