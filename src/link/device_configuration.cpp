#include "link/device_configuration.h"

#include "base/errors.h"
#include "devicedriver/system_drivers.h"

#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kFirstNetworkId = 1000;

// Holds the driver of network cameras open for one request.
class NetworkDriver
{
public:
    NetworkDriver() { devicedriver::SystemDrivers().OpenDrivers(devicedriver::GigE); }
    ~NetworkDriver() { devicedriver::SystemDrivers().CloseDrivers(devicedriver::GigE); }

    int Request(uint32_t code, std::vector<uint8_t>& buffer)
    {
        uint32_t returned = 0;
        const auto driver = devicedriver::SystemDrivers().GetGigEDriver();
        const auto size = static_cast<uint32_t>(buffer.size());
        return driver ? NtStatusToErrorCode(driver->IoControl(code, buffer.data(), size, &returned, nullptr))
                      : kNoCamera;
    }
};

int Exchange(uint32_t code, uint32_t deviceId, const void* block, uint32_t size, void* answer)
{
    deviceId &= ~0x8000u;
    if (deviceId < kFirstNetworkId)
        return kNotSupported;
    ConfigurationHeader header{};
    header.target = deviceId - kFirstNetworkId;
    header.size = size;
    std::vector<uint8_t> buffer(sizeof header + size + ConfigurationHeader::kTail);
    std::memcpy(buffer.data(), &header, sizeof header);
    std::memcpy(buffer.data() + sizeof header, block, size);

    const int result = NetworkDriver().Request(code, buffer);
    if (result == kSuccess && answer)
        std::memcpy(answer, buffer.data(), size); // the answer begins where the header was
    return result;
}

}

int ReadDeviceConfiguration(uint32_t deviceId, void* block, uint32_t size)
{
    return Exchange(request::DeviceConfiguration, deviceId, block, size, block);
}

int WriteDeviceConfiguration(uint32_t deviceId, const void* block, uint32_t size)
{
    return Exchange(request::WriteDeviceConfiguration, deviceId, block, size, nullptr);
}

void UserConfiguration::Read(Data& out, uint32_t selector)
{
    UserConfigurationBlock block{};
    block.selector = selector;
    if (ReadDeviceConfiguration(m_deviceId, &block, UserConfigurationBlock::kSize) != kSuccess)
        throw VYIErrorException(kNotSupported);
    std::memcpy(out.data(), block.data, out.size());
}

void UserConfiguration::Write(const Data& in, uint32_t selector)
{
    UserConfigurationBlock block{};
    block.selector = selector;
    std::memcpy(block.data, in.data(), in.size());
    if (WriteDeviceConfiguration(m_deviceId, &block, UserConfigurationBlock::kSize) != kSuccess)
        throw VYIErrorException(kNotSupported);
}
