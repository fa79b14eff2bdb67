// Blocks that network cameras keep for the library; they travel through the system driver.
#pragma once

#include "devicedriver/requests.h"

#include <array>
#include <cstdint>

// The block's tag says which one; the answer of a read replaces it. 0 or an internal return code.
int ReadDeviceConfiguration(uint32_t deviceId, void* block, uint32_t size);
int WriteDeviceConfiguration(uint32_t deviceId, const void* block, uint32_t size);

template <class Block>
int ReadDeviceConfiguration(uint32_t deviceId, Block& block)
{
    return ReadDeviceConfiguration(deviceId, &block, sizeof block);
}

template <class Block>
int WriteDeviceConfiguration(uint32_t deviceId, const Block& block)
{
    return WriteDeviceConfiguration(deviceId, &block, sizeof block);
}

// The 512 bytes that parameter sets and applications use. Failures are thrown as 5.
class UserConfiguration
{
public:
    using Data = std::array<uint8_t, 512>;

    explicit UserConfiguration(uint32_t deviceId) : m_deviceId(deviceId) {}

    void Read(Data& out, uint32_t selector = 0);
    void Write(const Data& in, uint32_t selector = 0);

private:
    uint32_t m_deviceId;
};
