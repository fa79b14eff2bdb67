#include "camera/classic/chip.h"

int Chip::Read(uint8_t address, uint16_t* value)
{
    uint8_t high = 0, low = 0;
    const int code = m_bus.ReadRegister16(m_device, address, &high, &low);
    if (code == 0)
        *value = static_cast<uint16_t>(high << 8 | low);
    return code;
}

int Chip::Write(uint8_t address, uint16_t value)
{
    return m_bus.WriteRegister16(m_device, address, value >> 8, value & 0xFF, 0);
}

int Chip::Modify(uint8_t address, uint16_t clear, uint16_t set)
{
    uint16_t value = 0;
    const int code = Read(address, &value);
    return code != 0 ? code : Write(address, static_cast<uint16_t>((value & ~clear) | set));
}
