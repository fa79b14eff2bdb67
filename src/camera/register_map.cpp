/*
 * Builds a chip's register table from INI text and carries out reads and writes on it. An
 * identifier passes through Find, which picks the register, and FieldOf, which narrows the access
 * to some bits; FromRegister and ToRegister convert the values on the way. The bus is made
 * separately by the derived classes, and for I2C only after loading, because it takes its widths
 * and address from m_chip. Reads and writes throw Register::Error, which TryWriteRegister and the
 * waiting methods turn into return codes.
 */
#include "camera/register_map.h"

#include "base/errors.h"
#include "oslib/ini.h"
#include "platform/system.h"

#include <SimpleIni.h>

#include <cstdio>
#include <fstream>
#include <iterator>

using Register::CRegister;
using Register::CRegisterParams;
using Register::Error;

namespace {

constexpr uint32_t kOffset = 12;

// Undoes ToRegister in reverse order: first the Gray code, then the offset. With both flags, 4 is
// stored as 16 ^ 8 = 24; here the shifts by 4, 2 and 1 turn 24 into 25, 31 and 16, and 16 - 12
// gives 4 again.
uint32_t FromRegister(uint32_t id, uint32_t value)
{
    if (id & CRegisterMap::GrayCode) {
        for (int shift : {16, 8, 4, 2, 1})
            value ^= value >> shift;
    }
    return id & CRegisterMap::Offset ? value - kOffset : value;
}

uint32_t ToRegister(uint32_t id, uint32_t value)
{
    if (id & CRegisterMap::Offset)
        value += kOffset;
    return id & CRegisterMap::GrayCode ? value ^ value >> 1 : value;
}

uint32_t ReadAccess(bool direct)
{
    return direct ? Register::ReadDirect : Register::Usual;
}

uint32_t WriteAccess(bool direct)
{
    return direct ? Register::WriteDirect : Register::Usual;
}

CRegister MakeRegister(const CSimpleIniA& file, uint32_t place, uint32_t width)
{
    char section[24];
    // Place 10 gives "Register_0x00a"; CSimpleIniA ignores case in section names, so
    // "Register_0x00A" is found as well.
    std::snprintf(section, sizeof section, "Register_0x%03x", place);
    // Shifting a 32-bit number by 32 is undefined, hence the separate case. A width of 16 gives
    // 65535 as the default maximum.
    const uint32_t highest = width < 32 ? (1u << width) - 1 : UINT32_MAX;
    const CRegisterParams params{
        .flags = oslib::IniGetTypedValue(file, section, "Flags", 0u),
        .number = oslib::IniGetTypedValue(file, section, "Nr", CRegisterParams::kAbsent),
        .width = width,
        .standard = oslib::IniGetTypedValue(file, section, "Default", 0u),
        .maximum = oslib::IniGetTypedValue(file, section, "Max", highest),
    };
    return CRegister(params, file.GetValue(section, "Name", ""));
}

}

int CRegisterMap::LoadFromText(std::string_view text)
{
    // Whatever fails below, no registers of an earlier description remain.
    Unload();
    CSimpleIniA file(true, false, false);
    if (text.empty() || file.LoadData(text.data(), text.size()) < 0)
        return kFailure;

    const auto number = [&](const char* key) { return oslib::IniGetTypedValue(file, "Map", key, 0u); };
    const bool isNamed = *file.GetValue("Map", "Name", "") != 0;
    m_chip = {
        .device = number("DeviceAddress"),
        .addressBits = number("AddressWidth"),
        .registerBits = number("RegisterWidth"),
        .wait = number("Wait"),
    };
    const uint32_t count = number("NumberOfRegisters");
    // An identifier has 12 bits for the place, so at most 4096 registers can be reached.
    if (!isNamed || count == 0 || count > Id::Place + 1 || m_chip.registerBits == 0)
        return kFailure;

    m_registers.reserve(count);
    for (uint32_t place = 0; place < count; ++place)
        m_registers.push_back(MakeRegister(file, place, m_chip.registerBits));
    return kSuccess;
}

int CRegisterMap::LoadFromFile(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    // A file that can't be opened gives an empty text, which LoadFromText refuses.
    const std::string text(std::istreambuf_iterator<char>(file), {});
    return LoadFromText(file.bad() ? std::string_view() : text);
}

void CRegisterMap::Unload()
{
    m_registers.clear();
}

bool CRegisterMap::HasRegister(uint32_t place) const
{
    return place < m_registers.size() && m_registers[place].GetParams().number != CRegisterParams::kAbsent;
}

// Once this returns, m_bus is set, so callers may dereference it afterwards; in
// Find(id).ReadBits(*m_bus, ...) the call to Find is evaluated first. The timing core check comes
// before the others, so such identifiers are ignored even without a bus or a description.
CRegister& CRegisterMap::Find(uint32_t id)
{
    if ((id & Id::FirstTimingCore) == Id::FirstTimingCore)
        throw Error{Register::Ignored, id, "TC V1 register ignored!"};
    const uint32_t place = id & Id::Place;
    if (!m_bus || !HasRegister(place))
        throw Error{Register::NotThere, id, "Register does not exist!"};
    return m_registers[place];
}

std::optional<CRegisterMap::Bits> CRegisterMap::FieldOf(uint32_t id)
{
    if (!(id & Id::Field))
        return {};
    // 0x0D0D8017 names place 0x17 and has 0x0D as both ends, so it stands for bit 13 alone.
    return Bits{id >> 16 & 0xFF, id >> 24};
}

uint32_t CRegisterMap::ReadRegister(uint32_t id, bool direct)
{
    CRegister& found = Find(id);
    const auto field = FieldOf(id);
    const uint32_t value = field ? found.ReadBits(*m_bus, field->lsb, field->msb, ReadAccess(direct))
                                 : found.Read(*m_bus, ReadAccess(direct));
    return FromRegister(id, value);
}

uint32_t CRegisterMap::ReadBits(uint32_t id, uint32_t lsb, uint32_t msb, bool direct)
{
    // Without a field the start is 0, and the bits count from the register's own bit 0.
    const uint32_t start = FieldOf(id).value_or(Bits{}).lsb;
    return FromRegister(id, Find(id).ReadBits(*m_bus, start + lsb, start + msb, ReadAccess(direct)));
}

// A single bit is handed over as it is in the register, without the Gray code or offset
// conversion.
uint32_t CRegisterMap::ReadBit(uint32_t id, uint32_t bit, bool direct)
{
    bit += FieldOf(id).value_or(Bits{}).lsb;
    return Find(id).ReadBits(*m_bus, bit, bit, ReadAccess(direct));
}

void CRegisterMap::WriteRegister(uint32_t id, uint32_t value, bool direct)
{
    // Returns before Find, so a read-only identifier raises no error even when its register
    // doesn't exist.
    if (id & Id::ReadOnly)
        return;
    value = ToRegister(id, value);
    CRegister& found = Find(id);
    if (const auto field = FieldOf(id))
        found.WriteBits(*m_bus, value, field->lsb, field->msb, WriteAccess(direct));
    else
        found.Write(*m_bus, value, WriteAccess(direct));
}

void CRegisterMap::WriteBits(uint32_t id, uint32_t value, uint32_t lsb, uint32_t msb, bool direct)
{
    if (id & Id::ReadOnly)
        return;
    const uint32_t start = FieldOf(id).value_or(Bits{}).lsb;
    Find(id).WriteBits(*m_bus, ToRegister(id, value), start + lsb, start + msb, WriteAccess(direct));
}

void CRegisterMap::WriteBit(uint32_t id, uint32_t value, uint32_t bit, bool direct)
{
    if (id & Id::ReadOnly)
        return;
    bit += FieldOf(id).value_or(Bits{}).lsb;
    Find(id).WriteBits(*m_bus, value, bit, bit, WriteAccess(direct));
}

int CRegisterMap::ErrorToResult(const Error& error)
{
    switch (error.code) {
    case Register::BadValue:
        return kInvalidParameter;
    case Register::TransferFailed:
        return kIoFailed;
    // A write to an ignored register counts as done, and a wait on one succeeds at its first read.
    case Register::Ignored:
        return kSuccess;
    default:
        return kFailure;
    }
}

int CRegisterMap::TryWriteRegister(uint32_t id, uint32_t value, bool direct)
{
    try {
        WriteRegister(id, value, direct);
        return kSuccess;
    } catch (const Error& error) {
        return ErrorToResult(error);
    }
}

// Reads past any remembered value, as only the chip can bring the change. With tries = 3 there are
// up to three reads, each followed by a pause of 1 ms when the condition isn't met; 0 and 1 both
// mean a single read. A transfer error ends the wait at once.
int CRegisterMap::WaitUntil(uint32_t id, uint32_t tries, auto condition)
{
    try {
        do {
            if (condition(ReadRegister(id, true)))
                return kSuccess;
            platform::SleepMs(1);
        } while (tries > 1 && --tries);
        return kFailure;
    } catch (const Error& error) {
        return ErrorToResult(error);
    }
}

int CRegisterMap::WaitForBitsClear(uint32_t id, uint32_t mask, uint32_t tries)
{
    return WaitUntil(id, tries, [&](uint32_t value) { return (value & mask) == 0; });
}

int CRegisterMap::WaitForBitsSet(uint32_t id, uint32_t mask, uint32_t tries)
{
    return WaitUntil(id, tries, [&](uint32_t value) { return (value & mask) == mask; });
}

int CRegisterMap::WaitForValue(uint32_t id, uint32_t value, uint32_t tries)
{
    return WaitUntil(id, tries, [&](uint32_t read) { return read == value; });
}

int CRegisterMapI2C::SetDevice(CDriver* driver)
{
    if (!driver)
        return kFailure;
    // Halving drops the direction bit: 0x90 becomes the 7-bit address 0x48. The register width
    // goes over in bytes.
    m_bus = std::make_unique<Register::I2CBus>(*driver, m_chip.device / 2, m_chip.addressBits,
                                               m_chip.registerBits / 8, m_chip.wait);
    return kSuccess;
}

int CRegisterMapTCV2::AttachDevice(CSPI* spi)
{
    if (!spi)
        return kFailure;
    m_bus = std::make_unique<Register::SpiBus>(*spi);
    return kSuccess;
}

// Any enable other than 1 is a release. A request counts only when its write succeeded, so a
// failed one must not be released. Two requests and two releases write 1, 1 and, at the second
// release, 0. A release at depth 0 writes 0 too, which lets a caller repeat a last release that
// failed.
int CRegisterMapTCV2::Nest(uint32_t id, uint32_t& depth, uint32_t enable)
{
    if (enable == 1) {
        const int result = TryWriteRegister(id, 1, true);
        depth += result == kSuccess;
        return result;
    }
    if (depth > 0)
        --depth;
    return depth == 0 ? TryWriteRegister(id, 0, true) : kSuccess;
}
