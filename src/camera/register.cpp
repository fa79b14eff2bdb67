#include "camera/register.h"

#include "base/errors.h"
#include "link/bus_address.h"
#include "link/driver_base.h"

namespace Register {

namespace {

constexpr int kSpiAttempts = 3;

constexpr uint32_t BitMask(uint32_t lsb, uint32_t msb)
{
    return ((2u << (msb - lsb)) - 1) << lsb;
}

}

I2CBus::I2CBus(CDriver& driver, uint8_t device, uint32_t addressBits, uint32_t dataBytes, uint32_t wait)
    : m_driver(driver),
      m_device(device),
      m_addressFlags(addressBits == 16  ? bus_address::kOf16Bits
                     : addressBits == 0 ? bus_address::kNone
                                        : 0),
      m_dataBytes(dataBytes),
      m_wait(wait)
{
}

bool I2CBus::Read(uint32_t number, uint32_t* value)
{
    uint8_t bytes[4]{};
    if (m_dataBytes > sizeof bytes)
        return false;
    if (m_driver.ReadI2C(m_device, number | m_addressFlags, m_dataBytes, bytes, 0) != kSuccess)
        return false;
    *value = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | static_cast<uint32_t>(bytes[3]) << 24;
    return true;
}

bool I2CBus::Write(uint32_t number, uint32_t value)
{
    uint8_t bytes[4];
    if (m_dataBytes > sizeof bytes)
        return false;
    for (uint8_t& byte : bytes) {
        byte = static_cast<uint8_t>(value);
        value >>= 8;
    }
    return m_driver.WriteI2C(m_device, number | m_addressFlags, m_dataBytes, bytes, m_wait, 0) == kSuccess;
}

bool SpiBus::Read(uint32_t number, uint32_t* value)
{
    for (int attempt = 0; attempt < kSpiAttempts; ++attempt) {
        if (m_spi.ReadRegister(static_cast<uint16_t>(number), value) == kSuccess)
            return true;
    }
    return false;
}

bool SpiBus::Write(uint32_t number, uint32_t value)
{
    for (int attempt = 0; attempt < kSpiAttempts; ++attempt) {
        if (m_spi.WriteRegister(static_cast<uint16_t>(number), value) == kSuccess)
            return true;
    }
    return false;
}

void CRegister::CheckThat(bool condition, ErrorCode otherwise) const
{
    if (!condition)
        throw Error{otherwise, m_params.number, m_name};
}

void CRegister::CheckBits(uint32_t lsb, uint32_t msb) const
{
    CheckThat(lsb <= msb && msb < m_params.width, BadValue);
}

uint32_t CRegister::Read(Bus& bus, uint32_t access)
{
    CheckThat(!m_deferred, WritePending);
    if (!m_transferred || (access & ReadDirect)) {
        uint32_t value = 0;
        CheckThat(bus.Read(m_params.number, &value), TransferFailed);
        m_cached = value;
        m_transferred = true;
    }
    return m_cached;
}

void CRegister::Write(Bus& bus, uint32_t value, uint32_t access)
{
    if (access == Usual)
        access = WriteChanged;
    m_pending = value;
    if (m_transferred && !(access & WriteDirect)) {
        CheckThat(access & (WriteChanged | Defer), BadFlags);
        if (!(access & WriteChanged)) {
            m_deferred = true;
            return;
        }
        if (value == m_cached) {
            m_deferred = false;
            return;
        }
    }
    CheckThat(bus.Write(m_params.number, value), TransferFailed);
    m_cached = value;
    m_transferred = true;
    m_deferred = false;
}

uint32_t CRegister::ReadBits(Bus& bus, uint32_t lsb, uint32_t msb, uint32_t access)
{
    CheckBits(lsb, msb);
    return (Read(bus, access) & BitMask(lsb, msb)) >> lsb;
}

void CRegister::WriteBits(Bus& bus, uint32_t value, uint32_t lsb, uint32_t msb, uint32_t access)
{
    CheckBits(lsb, msb);
    CheckThat(value <= BitMask(0, msb - lsb), BadValue);
    const uint32_t others = !m_transferred ? 0 : m_deferred ? m_pending : m_cached;
    const uint32_t mask = BitMask(lsb, msb);
    Write(bus, (value << lsb & mask) | (others & ~mask), access);
}

}
