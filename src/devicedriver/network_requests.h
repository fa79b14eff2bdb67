// Requests to the drivers of network cameras that need no open camera: addresses, adapters, stored blocks.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <span>

namespace devicedriver {

constexpr uint32_t kFirstNetworkId = 1000; // of network cameras, as the library numbers them
constexpr uint32_t kFirstZentId = 2000;    // of cameras of the Zent SDK

// One request to the system driver of any technology.
NtStatus AskDriver(uint32_t technology, uint32_t code, void* buffer, uint32_t size,
                   uint32_t* returned = nullptr);

// A network camera by its number in the driver.
NtStatus ReadNetworkCamera(uint32_t index, DeviceInformationRecord* record);

// Of any technology; the answer names the camera by the library's number.
NtStatus ReadDeviceInformation(uint32_t deviceId, DeviceInformationRecord* record);

// Whom a configuration request concerns: an adapter or camera by its number in the driver, or an adapter by
// its MAC address.
struct NetworkTarget
{
    explicit NetworkTarget(uint32_t index) : number(index) {}
    explicit NetworkTarget(const uint8_t* address);

    static NetworkTarget Device(uint32_t deviceId) { return NetworkTarget(deviceId - kFirstNetworkId); }

    uint32_t number;
    uint8_t mac[6]{};
};

// The driver's answer, if any is wanted, replaces the data.
NtStatus SendConfiguration(uint32_t code, const NetworkTarget& target, std::span<const uint8_t> data,
                           std::span<uint8_t> answer = {});

// Only the target goes out; the answer has the size of the request.
NtStatus QueryAdapter(uint32_t code, const NetworkTarget& target, std::span<uint8_t> answer);

// Bits of the command word tell which way the data goes. deviceId -1: the camera with this MAC address.
NtStatus ConfigureIp(int32_t deviceId, const uint8_t* mac, uint32_t command, std::span<uint8_t> data);

}
