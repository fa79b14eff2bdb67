// The addresses that network cameras of the SDK keep.
#pragma once

#include "oslib/nt_status.h"
#include "virtual_device/device_list.h"

#include <cstdint>
#include <span>

namespace virtual_device::zent {

// Carries out an IpConfigurationHeader with its data and writes the answer over it. A camera that can't be
// reached gets the wanted address by its network adapter first, which may take several seconds.
// std::out_of_range without the camera.
NtStatus ConfigureGigEAddress(DeviceList& devices, std::span<uint8_t> request);

}
