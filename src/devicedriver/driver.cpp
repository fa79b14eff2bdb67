#include "devicedriver/driver.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <vector>

namespace devicedriver {
namespace {

// A memory request in one block: header, data, tail.
class MemoryBlock
{
public:
    MemoryBlock(uint32_t kind, uint32_t address, uint32_t size, uint32_t device)
        : m_bytes(sizeof(DeviceMemoryHeader) + size + DeviceMemoryHeader::kTail)
    {
        DeviceMemoryHeader header{};
        header.device = device;
        header.kind = kind;
        header.address = address;
        header.size = size;
        std::memcpy(m_bytes.data(), &header, sizeof header);
    }

    uint8_t* Data() { return m_bytes.data() + sizeof(DeviceMemoryHeader); }

    NtStatus Send(IDriver& driver, uint32_t code)
    {
        const auto size = static_cast<uint32_t>(m_bytes.size());
        const NtStatus status = driver.IoControl(code, m_bytes.data(), size, nullptr, nullptr);
        return status ? status : Header().status;
    }

    DeviceMemoryHeader Header() const
    {
        DeviceMemoryHeader header;
        std::memcpy(&header, m_bytes.data(), sizeof header);
        return header;
    }

private:
    std::vector<uint8_t> m_bytes;
};

bool IsValid(const uint8_t* buffer, uint32_t size)
{
    constexpr uint32_t overhead = sizeof(DeviceMemoryHeader) + DeviceMemoryHeader::kTail;
    return buffer && size > 0 && size <= std::numeric_limits<uint32_t>::max() - overhead;
}

}

NtStatus CDriver::Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex,
                       uint32_t mode)
{
    if (!IsValid(buffer, size))
        return kStatusInvalidParameter;
    const uint32_t step = mode == 1 && kind == FactoryBlocks ? 1 : size;
    for (uint32_t at = 0; at < size; at += step) {
        const NtStatus status = ReadOnce(kind, address + at, buffer + at, step, deviceIndex);
        if (Failed(status))
            return status;
    }
    return 0;
}

NtStatus CDriver::ReadOnce(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size,
                           uint32_t deviceIndex)
{
    MemoryBlock block(kind, address, size, deviceIndex ? deviceIndex : GetDeviceIndex());
    const NtStatus status = block.Send(*this, request::ReadMemory);
    if (!Failed(status))
        std::copy_n(block.Data(), std::min(size, block.Header().size), buffer);
    return status;
}

NtStatus CDriver::Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                        uint32_t deviceIndex, bool verify)
{
    if (!IsValid(buffer, size))
        return kStatusInvalidParameter;
    MemoryBlock block(kind, address, size, deviceIndex ? deviceIndex : GetDeviceIndex());
    std::copy_n(buffer, size, block.Data());
    NtStatus status = block.Send(*this, request::WriteMemory);
    if (Failed(status) || !verify)
        return status;

    std::vector<uint8_t> readBack(size);
    status = Read(kind, address, readBack.data(), size, deviceIndex, 0);
    if (Failed(status))
        return status;
    return std::equal(readBack.begin(), readBack.end(), buffer) ? kStatusSuccess : kStatusDataDiffers;
}

NtStatus CDriver::QueryDriverValue(uint32_t selector, uint32_t* value)
{
    if (!value)
        return kStatusInvalidParameter;
    DriverValueRequest query{};
    query.selector = selector;
    const NtStatus status = IoControl(request::DriverValue, &query, sizeof query, nullptr, nullptr);
    if (Failed(status))
        return status;
    if (Failed(query.status))
        return query.status;
    *value = query.value;
    return 0;
}

}
