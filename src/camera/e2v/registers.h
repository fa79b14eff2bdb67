// The registers that both e2v sensors have: 16 bits each, reached by SPI.
#pragma once

#include "base/errors.h"
#include "camera/classic/chip.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace e2v {

enum Address : uint8_t
{
    AbortFrame = 0x03,
    LineLength = 0x04, // in 8 sensor clocks; above it the kind of readout
    ConversionTime = 0x06,
    Control = 0x07,
    ClockSelect = 0x08,
    Pll = 0x09,
    Readout = 0x0A,
    RunControl = 0x0B,
    BlankRows = 0x0D,
    ExposureWait = 0x10,
    Scaler = 0x1A,
    GreenGains = 0x36,
    BlueRedGains = 0x37,
    BlackLevel = 0x38, // high byte: target of the automatic; low byte: level without it
    ClampControl = 0x39,
    ClampWindow = 0x3A,
    Status = 0x3E,
    PixelBias = 0x46,
    PixelLevels = 0x47,
    SampleTime = 0x49,
    LineScanFirst = 0x75,
    LineScanLast = 0x76,
};

enum ControlBits : uint16_t
{
    LogValue = 0x000F,
    TestPattern = 0x0030,
    FlipRows = 0x0040,
    FlipColumns = 0x0080,
    SingleLine = 0x0100,
    AutoBlackLevel = 0x0200,
    ColorSensor = 0x0400,
    OutputFormat = 0x3000,
};

enum ReadoutBits : uint16_t
{
    Binning = 0x0001,
    Gamma = 0x0010,
    DefectCorrection = 0x0020,
    NamesAreas = 0x0080,
    FurtherAreas = 0x3000, // how many are read in turn with the main one
    FineDivider = 0xC000,  // 8, 16, 32 or 64
};

enum RunBits : uint16_t
{
    Standby = 0x0001,
    Running = 0x0002, // without a trigger
    Continuous = 0x0004,
    StartsGlobally = 0x0010,
    RowByRow = 0x0020,
    ShutterBits = StartsGlobally | RowByRow,
    TriggerPin = 0x0100,
    TriggerLevel = 0x0200,
};

enum StatusBits : uint16_t
{
    StateBits = 0xC0,
    AtRest = 0x80,
    Waking = 0x40,
};

inline constexpr uint16_t kValueField = 0x07FF; // of lengths, places and the master gain

struct WindowRegisters
{
    uint8_t firstRow, rows, firstColumn, columns;
};

// What each area of a sequence has for itself.
struct AreaRegisters
{
    uint8_t exposureRows;
    uint8_t exposureFine; // the high byte counts the area's images, less one
    uint8_t gain;
    WindowRegisters window;
};

inline constexpr AreaRegisters kMainArea{0x0E, 0x0F, 0x11, {0x12, 0x13, 0x14, 0x15}};
inline constexpr WindowRegisters kSecondWindow{0x16, 0x17, 0x18, 0x19};
inline constexpr std::array<AreaRegisters, 3> kFurtherAreas{{
    {0x1B, 0x1C, 0x1E, {0x1F, 0x20, 0x21, 0x22}},
    {0x24, 0x25, 0x27, {0x28, 0x29, 0x2A, 0x2B}},
    {0x2D, 0x2E, 0x30, {0x31, 0x32, 0x33, 0x34}},
}};

struct RegisterValue
{
    uint8_t address;
    uint16_t value;
};

// Keeps a shadow of what was written, so that a field changes without a read. Failures are thrown.
class Registers
{
public:
    explicit Registers(CSPI& spi) : m_chip(spi) {}

    void ResetShadows(std::span<const RegisterValue> values) // all others are 0
    {
        m_shadows = {};
        for (const auto& [address, value] : values)
            m_shadows[address] = value;
    }
    uint16_t Shadow(uint8_t address) const { return m_shadows[address]; }
    void SetShadow(uint8_t address, uint32_t value) { m_shadows[address] = static_cast<uint16_t>(value); }

    void Write(uint8_t address, uint32_t value)
    {
        WritePastShadow(address, value);
        SetShadow(address, value);
    }
    void Write(std::span<const RegisterValue> values)
    {
        for (const auto& [address, value] : values)
            Write(address, value);
    }
    void Change(uint8_t address, uint32_t clear, uint32_t set)
    {
        Write(address, (Shadow(address) & ~clear) | set);
    }
    void Switch(uint8_t address, uint32_t bits, bool on) { Change(address, bits, on ? bits : 0); }
    void WriteField(uint8_t address, int32_t value)
    {
        Change(address, kValueField, std::clamp<int32_t>(value, 0, kValueField));
    }

    // These leave the shadow as it is.
    void WritePastShadow(uint8_t address, uint32_t value) const
    {
        Check(m_chip.Write(address, value & 0xFFFF));
    }
    void ReadAndChange(uint8_t address, uint32_t clear, uint32_t set) const
    {
        Check(m_chip.Modify(address, clear, set));
    }
    uint16_t Read(uint8_t address) const
    {
        uint16_t value = 0;
        Check(m_chip.Read(address, &value));
        return value;
    }

private:
    Chip m_chip;
    std::array<uint16_t, 128> m_shadows{};
};

}
