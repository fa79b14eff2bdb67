// The way to the sensor's registers. Everything here throws the code of a request that fails.
#pragma once

#include "link/driver.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <mutex>
#include <span>

namespace camera::omnivision {

struct RegValue
{
    uint16_t address;
    uint8_t value;
    uint8_t mask = 0;     // the bits that change; 0: the whole register
    uint32_t delayMs = 0; // to wait afterwards
};

// The application's thread and the capture thread take turns, so that a lens that moves gets into nobody's
// batch.
class RegisterAccess
{
public:
    RegisterAccess(CDriver& driver, uint16_t sensorId) : m_driver(driver), m_sensorId(sensorId) {}

    uint8_t ReadRegister(uint16_t address) { return ReadRegisterBlock<1>(address)[0]; }
    template <size_t Count>
    std::array<uint8_t, Count> ReadRegisterBlock(uint16_t address)
    {
        std::array<uint8_t, Count> bytes{};
        const std::lock_guard turn(m_mutex);
        Read(address, bytes);
        return bytes;
    }
    uint16_t ReadWord(uint16_t address);

    // Some registers are closed: kAccessDenied.
    void WriteRegister(uint16_t address, uint8_t value) { WriteRegisterList({{address, value}}); }
    void WriteRegisterBits(uint16_t address, uint8_t value, uint8_t mask)
    {
        WriteRegisterList({{address, value, mask}});
    }
    void WriteRegisterList(std::span<const RegValue> list);
    void WriteRegisterList(std::initializer_list<RegValue> list)
    {
        WriteRegisterList(std::span(list.begin(), list.size()));
    }

    // Side by side, in one piece.
    void WriteRegisterBurst(uint16_t address, std::span<const uint8_t> bytes)
    {
        const std::lock_guard turn(m_mutex);
        Write(address, bytes);
    }

    // All of them take effect with the same image. Waits for it.
    void WriteRegisterListBatched(std::span<const RegValue> list);

    bool
    VerifyRegisterList(std::span<const RegValue> list); // false: something else is there, or nobody answers

private:
    void Read(uint16_t address, std::span<uint8_t> bytes);
    void Write(uint16_t address, std::span<const uint8_t> bytes);
    uint8_t Merged(const RegValue& entry);
    void WriteRuns(std::span<const RegValue> list);
    void LaunchBatch();

    CDriver& m_driver;
    const uint16_t m_sensorId;
    std::mutex m_mutex;
};

}
