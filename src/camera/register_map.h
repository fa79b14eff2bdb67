// The registers of one chip, as an INI text describes them: section "Map" for the chip, "Register_0x00A" for
// the register at place 10. Callers name a register by a 32-bit identifier, which may ask for conversions.
#pragma once

#include "camera/register.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class CDriver;
class CSPI;

class CRegisterMap
{
public:
    enum Id : uint32_t
    {
        Place = 0x00000FFF,
        ReadOnly = 0x00001000, // writes are dropped
        Offset = 0x00002000,   // the register holds 12 more
        GrayCode = 0x00004000,
        Field = 0x00008000, // from the bit in bits 16 to 23 to the one in bits 24 to 31
        FirstTimingCore = 0xF0000000,
    };

    CRegisterMap() = default;
    CRegisterMap(const CRegisterMap&) = delete;

    int LoadFromText(std::string_view text);
    int LoadFromFile(const std::filesystem::path& path);
    void Unload();
    bool HasRegister(uint32_t place) const;

    // These throw Register::Error. Bits count from the start of the identifier's field.
    uint32_t ReadRegister(uint32_t id, bool direct = false);
    uint32_t ReadBits(uint32_t id, uint32_t lsb, uint32_t msb, bool direct = false);
    uint32_t ReadBit(uint32_t id, uint32_t bit, bool direct = false);
    void WriteRegister(uint32_t id, uint32_t value, bool direct = false);
    void WriteBits(uint32_t id, uint32_t value, uint32_t lsb, uint32_t msb, bool direct = false);
    void WriteBit(uint32_t id, uint32_t value, uint32_t bit, bool direct = false);

    // These answer a return code.
    int TryWriteRegister(uint32_t id, uint32_t value, bool direct = false);
    int WaitForBitsClear(uint32_t id, uint32_t mask, uint32_t tries);
    int WaitForBitsSet(uint32_t id, uint32_t mask, uint32_t tries);
    int WaitForValue(uint32_t id, uint32_t value, uint32_t tries);
    static int ErrorToResult(const Register::Error& error);

protected:
    struct Chip
    {
        uint32_t device = 0;      // I2C address with the direction bit
        uint32_t addressBits = 0; // of a register's address on the bus
        uint32_t registerBits = 0;
        uint32_t wait = 0;
    };

    Chip m_chip;
    std::unique_ptr<Register::Bus> m_bus;

private:
    struct Bits
    {
        uint32_t lsb, msb;
    };

    Register::CRegister& Find(uint32_t id);
    static std::optional<Bits> FieldOf(uint32_t id);
    int WaitUntil(uint32_t id, uint32_t tries, auto condition);

    std::vector<Register::CRegister> m_registers; // by place
};

class CRegisterMapI2C : public CRegisterMap
{
public:
    int SetDevice(CDriver* driver); // after loading
};

// The timing core of cameras with a CCD sensor.
class CRegisterMapTCV2 : public CRegisterMap
{
public:
    int AttachDevice(CSPI* spi);

    // Calls nest; the last release lets the chip take over what was written.
    int SetPreventUpdate(uint32_t enable) { return Nest(0x8C01, m_preventUpdates, enable); }
    int SetPreventUp(uint32_t enable) { return Nest(0x0D0D8017, m_preventUps, enable); }

private:
    int Nest(uint32_t id, uint32_t& depth, uint32_t enable);

    uint32_t m_preventUpdates = 0;
    uint32_t m_preventUps = 0;
};
