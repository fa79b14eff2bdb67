// The registers of a chip in the camera: one on its bus, or one that register lists reach (SPI).
#pragma once

#include "base/return_codes.h"
#include "link/driver_base.h"

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>

class Chip
{
public:
    enum class Bits : uint8_t
    {
        k8,
        k16, // high byte first
    };

    // A line of a register program. {address, value} is a write.
    struct Step
    {
        enum class Kind : uint8_t
        {
            Write,
            Modify,
            Wait,
            Poll,
        };

        uint32_t address = 0, value = 0;
        Kind kind = Kind::Write;
        uint32_t mask = 0;
        uint32_t tries = 0, ms = 0;
        bool byte = false; // an 8-bit access, whatever the chip's width

        static constexpr Step Modify(uint32_t address, uint32_t clear, uint32_t set)
        {
            return {address, set, Kind::Modify, clear};
        }
        static constexpr Step Wait(uint32_t ms) { return {.kind = Kind::Wait, .ms = ms}; }
        static constexpr Step Poll(uint32_t address, uint32_t mask, uint32_t value, uint32_t tries,
                                   uint32_t ms)
        {
            return {address, value, Kind::Poll, mask, tries, ms};
        }
        constexpr Step AsByte() const { return {address, value, kind, mask, tries, ms, true}; }
    };

    Chip(CDrvRegisterIO& bus, uint8_t device, Bits values = Bits::k16, Bits addresses = Bits::k8)
        : m_bus(&bus), m_device(device), m_values(values), m_addresses(addresses)
    {
    }
    explicit Chip(CSPI& spi) : m_spi(&spi) {} // values of up to 32 bits

    Chip Bytes() const; // the same chip by 8-bit accesses

    // A failed read leaves the value as it is. A write drops the bits that the register lacks.
    template <std::unsigned_integral Value>
    int Read(uint32_t address, Value* value) const
    {
        uint32_t word = 0;
        const int code = ReadWord(address, &word);
        if (code == kSuccess)
            *value = static_cast<Value>(word);
        return code;
    }
    int Write(uint32_t address, uint32_t value) const;
    int Modify(uint32_t address, uint32_t clear, uint32_t set) const; // writes nothing when it can't be read

    // Reads until the masked bits have the value, with a wait between two reads. kTimeout when they never do.
    int Poll(uint32_t address, uint32_t mask, uint32_t value, uint32_t tries, uint32_t ms) const;

    // Runs what writes registers while bits are set, such as the one by which a sensor holds changes back
    // until all are written. They are cleared whatever has failed, and get a second try: a sensor that goes
    // on holding would show nothing new.
    template <class Writes>
    int RunWithBits(uint32_t address, uint32_t bits, const Writes& writes) const
    {
        Modify(address, 0, bits);
        const int code = writes();
        int cleared = Modify(address, bits, 0);
        if (cleared != kSuccess)
            cleared = Modify(address, bits, 0);
        return code != kSuccess ? code : cleared;
    }

    // Stops at the first failure.
    int Run(std::span<const Step> program) const;
    int Run(std::initializer_list<Step> program) const { return Run(std::span(program)); }

private:
    int ReadWord(uint32_t address, uint32_t* value) const;
    int RunStep(const Step& step) const;
    uint32_t BusAddress(uint32_t address) const;

    CDrvRegisterIO* m_bus = nullptr; // one of these two
    CSPI* m_spi = nullptr;
    uint8_t m_device = 0;
    Bits m_values = Bits::k16, m_addresses = Bits::k8;
};

// The registers that applications may reach, by their index in a sensor's table; another index is kFailure.
struct ExtendedRegister
{
    uint16_t address;
    uint16_t mask = 0xFFFF;
};
int ReadExtended(const Chip& chip, std::span<const ExtendedRegister> table, uint32_t index, uint16_t* value);
int WriteExtended(const Chip& chip, std::span<const ExtendedRegister> table, uint32_t index, uint16_t value);
