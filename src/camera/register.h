// A chip's register with a copy of its value, so that it is read only once and written only when it changes.
#pragma once

#include <cstdint>
#include <string>

class CDriver;
class CSPI;

namespace Register {

enum ErrorCode : uint32_t
{
    BadValue = 0, // or bits outside the register
    TransferFailed = 1,
    WritePending = 2, // a deferred write is still to be done
    BadFlags = 3,
    NotThere = 4,
    Ignored = 5, // a register of the first timing core, which this one lacks
};

struct Error
{
    ErrorCode code;
    uint32_t number; // of the register, or the identifier that was looked up
    std::string text;
};

enum Access : uint32_t
{
    Usual = 0,      // what is known is not read again, what is equal not written
    ReadDirect = 1, // from the chip in any case
    WriteDirect = 16,
    WriteChanged = 32,
    Defer = 64, // keep the value for the next write
};

// The way to a chip; false: the transfer failed.
struct Bus
{
    virtual ~Bus() = default;
    virtual bool Read(uint32_t number, uint32_t* value) = 0;
    virtual bool Write(uint32_t number, uint32_t value) = 0;
};

class I2CBus : public Bus
{
public:
    // addressBits: 8, 16, or 0 for chips without register addresses.
    I2CBus(CDriver& driver, uint8_t device, uint32_t addressBits, uint32_t dataBytes, uint32_t wait);
    bool Read(uint32_t number, uint32_t* value) override;
    bool Write(uint32_t number, uint32_t value) override;

private:
    CDriver& m_driver;
    uint8_t m_device;
    uint32_t m_addressFlags;
    uint32_t m_dataBytes;
    uint32_t m_wait;
};

class SpiBus : public Bus // tries each transfer three times
{
public:
    explicit SpiBus(CSPI& spi) : m_spi(spi) {}
    bool Read(uint32_t number, uint32_t* value) override;
    bool Write(uint32_t number, uint32_t value) override;

private:
    CSPI& m_spi;
};

struct CRegisterParams
{
    static constexpr uint32_t kAbsent = 4095;

    uint32_t flags = 0;
    uint32_t number = kAbsent; // on the chip
    uint32_t width = 0;        // bits
    uint32_t standard = 0;
    uint32_t maximum = 0;
};

// All faults are thrown as Error.
class CRegister
{
public:
    CRegister(const CRegisterParams& params, std::string name) : m_params(params), m_name(std::move(name)) {}

    const CRegisterParams& GetParams() const { return m_params; }
    uint32_t Read(Bus& bus, uint32_t access = Usual);
    void Write(Bus& bus, uint32_t value, uint32_t access = Usual);
    uint32_t ReadBits(Bus& bus, uint32_t lsb, uint32_t msb, uint32_t access = Usual);
    // The other bits of a register that was never read or written go out as 0.
    void WriteBits(Bus& bus, uint32_t value, uint32_t lsb, uint32_t msb, uint32_t access = Usual);
    void Reset() { m_transferred = m_deferred = false; } // as never read or written

private:
    void CheckThat(bool condition, ErrorCode otherwise) const;
    void CheckBits(uint32_t lsb, uint32_t msb) const;

    CRegisterParams m_params;
    std::string m_name;
    uint32_t m_pending = 0; // last asked for
    uint32_t m_cached = 0;  // last read or written
    bool m_transferred = false;
    bool m_deferred = false;
};

}
