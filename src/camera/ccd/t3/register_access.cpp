#include "camera/ccd/t3/register_access.h"

// A core that goes on waiting would take nothing over any more, so a lost request gets another try.
void CRegisterMapT3Access::Release(int (CRegisterMapTCV2::*hold)(uint32_t enable)) const
{
    if ((m_map.get()->*hold)(0) != kSuccess)
        Check((m_map.get()->*hold)(0));
}

uint32_t CRegisterMapT3Access::Fetch(uint32_t id, bool direct) const
{
    try {
        return m_map->ReadRegister(id, direct);
    } catch (const Register::Error& error) {
        Check(CRegisterMap::ErrorToResult(error));
        return 0; // a register of the first timing core
    }
}

void CRegisterMapT3Access::Send(Setting setting, bool direct) const
{
    Check(m_map->TryWriteRegister(setting.id, static_cast<uint32_t>(setting.value), direct));
}

void CRegisterMapT3Access::Write(std::initializer_list<Setting> settings) const
{
    for (const Setting& setting : settings)
        Send(setting, false);
}

void CRegisterMapT3Access::WriteNow(std::initializer_list<Setting> settings) const
{
    for (const Setting& setting : settings)
        Send(setting, true);
}
