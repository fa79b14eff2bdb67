/*
 * Sends requests to camera drivers, which find their target by number or MAC address, and brings
 * the answers back. AskDriver opens the drivers of a technology just for one call and works in the
 * buffer it is given. The functions above it lay the request out in a buffer of their own, which
 * also receives the answer, and write to the caller's record or data only after success.
 */
#include "devicedriver/network_requests.h"

#include "devicedriver/system_drivers.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace devicedriver {
namespace {

constexpr uint32_t kAll = 0xFFFFFFFF;

NtStatus Ask(uint32_t technology, uint32_t code, std::span<uint8_t> buffer, uint32_t* returned)
{
    return AskDriver(technology, code, buffer.data(), static_cast<uint32_t>(buffer.size()), returned);
}

}

NtStatus AskDriver(uint32_t technology, uint32_t code, void* buffer, uint32_t size, uint32_t* returned)
{
    SystemDriverMap& drivers = SystemDrivers();
    drivers.OpenDrivers(technology);
    const auto driver = drivers.GetDriver(technology);
    const NtStatus status =
        driver ? driver->IoControl(code, buffer, size, returned, nullptr) : NtStatus{kStatusNoSuchDevice};
    // Matches OpenDrivers on the path without a driver too, and comes last because the driver is
    // in use until IoControl returns.
    drivers.CloseDrivers(technology);
    return status;
}

NtStatus ReadNetworkCamera(uint32_t index, DeviceInformationRecord* record)
{
    DeviceInformationRecord answer{};
    answer.device = index;
    const NtStatus status =
        Ask(GigE, request::DeviceInformation, {reinterpret_cast<uint8_t*>(&answer), sizeof answer}, nullptr);
    if (!Failed(status))
        *record = answer;
    return status;
}

NtStatus ReadDeviceInformation(uint32_t deviceId, DeviceInformationRecord* record)
{
    constexpr size_t deviceIdAt = 248;
    const TechnologyInfo* const technology = FindTechnology(TechnologyOfDeviceId(deviceId));
    if (!technology)
        return kStatusNoSuchDevice;
    DeviceInformationRecord answer{};
    // With an idOffset of 1000, camera 1003 is number 3 to its driver.
    answer.device = deviceId - technology->idOffset;
    uint32_t returned = 0;
    auto* const bytes = reinterpret_cast<uint8_t*>(&answer);
    const NtStatus status =
        Ask(technology->technology, request::DeviceInformation, {bytes, sizeof answer}, &returned);
    if (Failed(status))
        return status;
    if (returned != sizeof answer)
        return kStatusDataDiffers;
    // The driver was asked by its own number, so the library's is put in afterwards, at byte 248.
    std::memcpy(bytes + deviceIdAt, &deviceId, sizeof deviceId);
    *record = answer;
    return status;
}

NetworkTarget::NetworkTarget(const uint8_t* address) : number(kAll)
{
    std::copy_n(address, sizeof mac, mac);
}

NtStatus SendConfiguration(uint32_t code, const NetworkTarget& target, std::span<const uint8_t> data,
                           std::span<uint8_t> answer)
{
    ConfigurationHeader header{};
    header.target = target.number;
    std::ranges::copy(target.mac, header.mac);
    header.size = static_cast<uint32_t>(data.size());
    // The tail follows the data and goes out as zeros; header.size doesn't count it.
    std::vector<uint8_t> buffer(sizeof header + data.size() + ConfigurationHeader::kTail);
    std::memcpy(buffer.data(), &header, sizeof header);
    std::ranges::copy(data, buffer.begin() + sizeof header);

    const NtStatus status = Ask(GigE, code, buffer, nullptr);
    // The copy starts at the first byte, where the header lay in the request, and stops at the
    // shorter of the two.
    if (!Failed(status))
        std::copy_n(buffer.begin(), std::min(answer.size(), buffer.size()), answer.begin());
    return status;
}

NtStatus QueryAdapter(uint32_t code, const NetworkTarget& target, std::span<uint8_t> answer)
{
    ConfigurationHeader header{};
    header.target = target.number;
    std::ranges::copy(target.mac, header.mac);
    std::vector<uint8_t> buffer(answer.size());
    // If the answer is shorter than the header, only the part of the header that fits goes out.
    std::memcpy(buffer.data(), &header, std::min(sizeof header, buffer.size()));
    const NtStatus status = Ask(GigE, code, buffer, nullptr);
    if (!Failed(status))
        std::ranges::copy(buffer, answer.begin());
    return status;
}

static NtStatus ConfigureIpOf(uint32_t technology, uint32_t number, const uint8_t* mac, uint32_t command,
                              std::span<uint8_t> data)
{
    constexpr uint32_t sends = 0x01000000, answers = 0x06000000, anyWay = 0xFF000000;
    constexpr uint32_t setsAddress = 0x00040000;
    constexpr size_t gatewayAt = 8, addressRecord = 12;
    IpConfigurationHeader header{};
    header.target = number;
    std::copy_n(mac, sizeof header.mac, header.mac);
    header.command = command;
    header.size = static_cast<uint32_t>(data.size());
    std::vector<uint8_t> buffer(sizeof header + data.size() + ConfigurationHeader::kTail);
    std::memcpy(buffer.data(), &header, sizeof header);
    const auto body = buffer.begin() + sizeof header;
    if (command & sends)
        std::ranges::copy(data, body);
    // Has to follow the copy, or the caller's bytes 8 to 11 would overwrite the ones set here.
    if (command & setsAddress && data.size() == addressRecord)
        std::fill_n(body + gatewayAt, sizeof(uint32_t), uint8_t{0xFF});

    uint32_t returned = 0;
    const NtStatus status = Ask(technology, request::IpConfiguration, buffer, &returned);
    if (Failed(status))
        return status;
    if (returned != buffer.size())
        return kStatusIoError;
    std::memcpy(&header, buffer.data(), sizeof header);
    // 0x02000000 and a command with an empty top byte bring data back, 0x01000000 alone doesn't.
    // The size in the answer may exceed the caller's room: of 16 bytes, 12 go into 12.
    if (!Failed(header.status) && (command & answers || !(command & anyWay)))
        std::copy_n(body, std::min<size_t>(header.size, data.size()), data.begin());
    // Ask has only told that the request got through; its outcome stands in the header.
    return header.status;
}

NtStatus ConfigureIp(int32_t deviceId, const uint8_t* mac, uint32_t command, std::span<uint8_t> data)
{
    // 2005 goes to Zent as 5, 1003 to GigE as 3.
    if (deviceId >= static_cast<int32_t>(kFirstZentId))
        return ConfigureIpOf(Zent, deviceId - kFirstZentId, mac, command, data);
    if (deviceId >= 0)
        return ConfigureIpOf(GigE, deviceId - kFirstNetworkId, mac, command, data);
    // A negative id leaves only the MAC address to go by. GigE is tried first; a failure there
    // leaves data untouched, so Zent gets the same request. If there is no Zent driver, the
    // failure from GigE is returned, as it tells more.
    const NtStatus status = ConfigureIpOf(GigE, kAll, mac, command, data);
    const NtStatus ofZent = Failed(status) ? ConfigureIpOf(Zent, kAll, mac, command, data) : status;
    return ofZent == kStatusNoSuchDevice ? status : ofZent;
}

}
