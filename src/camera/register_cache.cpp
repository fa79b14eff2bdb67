#include "camera/register_cache.h"

#include "base/errors.h"
#include "link/bus_address.h"
#include "link/driver_base.h"
#include "link/features/request_manager.h"

#include <cstdio>

namespace RegisterIO {

int RegisterIO_Intf::BeginBatch()
{
    return kNotSupported;
}

int RegisterIO_Intf::FlushBatch(uint8_t)
{
    return kNotSupported;
}

CRegisterIO_I2C::CRegisterIO_I2C(uint8_t device, uint8_t dataBytes, bool wideAddress, CDrvRegisterIO& bus)
    : m_device(device), m_dataBytes(dataBytes), m_wideAddress(wideAddress), m_bus(bus)
{
}

uint32_t CRegisterIO_I2C::AddressWord(uint32_t address) const
{
    return m_wideAddress ? address | bus_address::kOf16Bits : address;
}

int CRegisterIO_I2C::Read(uint32_t address, uint32_t* value)
{
    uint8_t high = 0;
    uint8_t low = 0;
    int result = kInvalidParameter;
    if (m_dataBytes == 1)
        result = m_bus.ReadRegister8(m_device, AddressWord(address), &low);
    else if (m_dataBytes == 2)
        result = m_bus.ReadRegister16(m_device, AddressWord(address), &high, &low);
    if (result == kSuccess)
        *value = high << 8 | low;
    return result;
}

int CRegisterIO_I2C::Write(uint32_t address, uint32_t value)
{
    const auto high = static_cast<uint8_t>(value >> 8);
    const auto low = static_cast<uint8_t>(value);
    if (m_dataBytes == 1)
        return m_bus.WriteRegister8(m_device, AddressWord(address), low, 0);
    if (m_dataBytes == 2)
        return m_bus.WriteRegister16(m_device, AddressWord(address), high, low, 0);
    return kInvalidParameter;
}

CRegisterIO_RequestMgr::CRegisterIO_RequestMgr(std::shared_ptr<CRequestManager> channel)
    : m_channel(std::move(channel))
{
}

int CRegisterIO_RequestMgr::Read(uint32_t address, uint32_t* value)
{
    return m_channel ? m_channel->ReadRegister(address, value) : kFailure;
}

int CRegisterIO_RequestMgr::Write(uint32_t address, uint32_t value)
{
    return m_channel ? m_channel->WriteRegister(address, value) : kFailure;
}

int CRegisterIO_RequestMgr::BeginBatch()
{
    if (!m_channel)
        return kFailure;
    m_channel->BeginBatch();
    return kSuccess;
}

int CRegisterIO_RequestMgr::FlushBatch(uint8_t mode)
{
    return m_channel ? m_channel->FlushBatch(mode) : kFailure;
}

CRegisterCache::CRegisterCache(std::unique_ptr<RegisterIO_Intf> transport) : m_transport(std::move(transport))
{
}

int CRegisterCache::Read(uint32_t address, uint32_t* value, bool direct)
{
    if (m_batchOpen)
        return kNotSupported;
    CachedRegister& entry = m_registers[address];
    if (direct || m_readThrough || entry.alwaysRead || entry.invalid) {
        uint32_t read = 0;
        if (int result = m_transport->Read(address, &read); result != kSuccess)
            return result;
        entry.value = read;
        entry.invalid = false;
    }
    *value = entry.value;
    return kSuccess;
}

int CRegisterCache::Write(uint32_t address, uint32_t value, bool direct)
{
    CachedRegister& entry = m_registers[address];
    if (!direct && !m_writeThrough && !entry.alwaysWrite && !entry.invalid && entry.value == value)
        return kSuccess;
    if (int result = m_transport->Write(address, value); result != kSuccess)
        return result;
    entry.value = value;
    entry.invalid = false;
    entry.batched = m_batchOpen;
    return kSuccess;
}

int CRegisterCache::SetBits(uint32_t address, uint32_t mask, bool set, bool direct)
{
    return WriteMasked(address, set ? mask : 0, mask, direct);
}

int CRegisterCache::WriteMasked(uint32_t address, uint32_t value, uint32_t mask, bool direct)
{
    uint32_t old = 0;
    if (int result = Read(address, &old, direct); result != kSuccess)
        return result;
    return Write(address, (old & ~mask) | (value & mask), direct);
}

int CRegisterCache::Invalidate(uint32_t address)
{
    m_registers[address].invalid = true;
    return kSuccess;
}

int CRegisterCache::InvalidateAll()
{
    for (auto& [address, entry] : m_registers)
        entry.invalid = true;
    return kSuccess;
}

int CRegisterCache::Refresh(uint32_t address, bool* changed)
{
    return Refresh(address, m_registers[address], changed);
}

int CRegisterCache::Refresh(uint32_t address, CachedRegister& entry, bool* changed)
{
    uint32_t value = 0;
    if (int result = m_transport->Read(address, &value); result != kSuccess)
        return result;
    if (changed)
        *changed = entry.invalid || entry.value != value;
    entry.value = value;
    entry.invalid = false;
    return kSuccess;
}

int CRegisterCache::RefreshAll(uint32_t* changedCount)
{
    uint32_t count = 0;
    int result = kSuccess;
    for (auto& [address, entry] : m_registers) {
        bool changed = false;
        result = Refresh(address, entry, &changed);
        if (result != kSuccess)
            break;
        count += changed;
    }
    if (changedCount)
        *changedCount = count;
    return result;
}

int CRegisterCache::WriteBack(uint32_t address, bool readIfInvalid)
{
    return WriteBack(address, m_registers[address], readIfInvalid);
}

int CRegisterCache::WriteBack(uint32_t address, CachedRegister& entry, bool readIfInvalid)
{
    if (entry.invalid) {
        if (!readIfInvalid)
            return kFailure;
        if (int result = m_transport->Read(address, &entry.value); result != kSuccess)
            return result;
    }
    const int result = m_transport->Write(address, entry.value);
    if (result == kSuccess)
        entry.invalid = false;
    return result;
}

int CRegisterCache::WriteBackAll()
{
    for (auto& [address, entry] : m_registers) {
        if (entry.invalid)
            continue;
        if (int result = WriteBack(address, entry, false); result != kSuccess)
            return result;
    }
    return kSuccess;
}

int CRegisterCache::BeginBatch()
{
    const int result = m_transport->BeginBatch();
    if (result == kSuccess)
        m_batchOpen = true;
    return result;
}

int CRegisterCache::FlushBatch(uint8_t mode)
{
    const int result = m_transport->FlushBatch(mode);
    m_batchOpen = false;
    for (auto& [address, entry] : m_registers) {
        // What did not arrive must be written again next time.
        if (entry.batched && result != kSuccess)
            entry.invalid = true;
        entry.batched = false;
    }
    return result;
}

void CRegisterCache::SetCacheMode(bool readThrough, bool writeThrough)
{
    m_readThrough = readThrough;
    m_writeThrough = writeThrough;
}

int CRegisterCache::SetRegisterCached(uint32_t address, bool cached)
{
    return SetRegisterCacheMode(address, cached, cached);
}

int CRegisterCache::SetRegisterCacheMode(uint32_t address, bool cacheReads, bool cacheWrites)
{
    m_registers[address].alwaysRead = !cacheReads;
    m_registers[address].alwaysWrite = !cacheWrites;
    return kSuccess;
}

int CRegisterCache::Clear()
{
    m_registers.clear();
    return kSuccess;
}

std::string CRegisterCache::Dump() const
{
    std::string text;
    for (const auto& [address, entry] : m_registers) {
        char line[128];
        std::snprintf(line, sizeof line, "(0x%08x):  0x%08x %c\n", address, entry.value,
                      entry.invalid ? 'D' : ' ');
        text += line;
    }
    return text;
}

TemporaryModification::TemporaryModification(CRegisterCache& cache, uint32_t address, uint32_t value)
    : m_cache(cache), m_address(address)
{
    ReadOld();
    Apply(value);
}

TemporaryModification::~TemporaryModification()
{
    Restore();
}

void TemporaryModification::Apply(uint32_t value)
{
    if (m_error != kSuccess)
        return;
    WriteValue(value);
    m_applied = m_error == kSuccess;
}

void TemporaryModification::WriteValue(uint32_t value)
{
    if (m_error == kSuccess)
        m_error = m_cache.Write(m_address, value);
}

int TemporaryModification::ReadOld()
{
    const int result = m_cache.Read(m_address, &m_oldValue);
    if (result != kSuccess)
        m_error = result;
    return result;
}

void TemporaryModification::Restore()
{
    if (m_error != kSuccess || !m_applied)
        return;
    WriteValue(m_oldValue);
    m_applied = m_error != kSuccess;
}
}
