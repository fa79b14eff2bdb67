// Remembers a chip's register values, so that only what changes travels to the camera.
// Refresh, SetCacheMode, Clear, GetCount, Dump and TemporaryModification are for calling from a debugger: the
// library itself doesn't.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

class CDrvRegisterIO;
class CRequestManager;

namespace RegisterIO {

// The way to the chip.
struct RegisterIO_Intf
{
    virtual ~RegisterIO_Intf() = default;
    virtual int Read(uint32_t address, uint32_t* value) = 0;
    virtual int Write(uint32_t address, uint32_t value) = 0;
    virtual int BeginBatch();
    virtual int FlushBatch(uint8_t mode);
};

class CRegisterIO_I2C : public RegisterIO_Intf
{
public:
    CRegisterIO_I2C(uint8_t device, uint8_t dataBytes, bool wideAddress, CDrvRegisterIO& bus);
    int Read(uint32_t address, uint32_t* value) override;
    int Write(uint32_t address, uint32_t value) override;

private:
    uint32_t AddressWord(uint32_t address) const;

    uint8_t m_device;
    uint8_t m_dataBytes; // 1 or 2
    bool m_wideAddress;
    CDrvRegisterIO& m_bus;
};

class CRegisterIO_RequestMgr : public RegisterIO_Intf
{
public:
    explicit CRegisterIO_RequestMgr(std::shared_ptr<CRequestManager> channel);
    int Read(uint32_t address, uint32_t* value) override;
    int Write(uint32_t address, uint32_t value) override;
    int BeginBatch() override;
    int FlushBatch(uint8_t mode) override;

private:
    std::shared_ptr<CRequestManager> m_channel;
};

// All operations answer a return code. "direct" goes to the chip even when the value is known or unchanged.
class CRegisterCache
{
public:
    explicit CRegisterCache(std::unique_ptr<RegisterIO_Intf> transport);

    int Read(uint32_t address, uint32_t* value, bool direct = false);
    int Write(uint32_t address, uint32_t value, bool direct = false);
    int SetBits(uint32_t address, uint32_t mask, bool set, bool direct = false);
    int WriteMasked(uint32_t address, uint32_t value, uint32_t mask, bool direct = false);

    // Forget what is known: the next access goes to the chip.
    int Invalidate(uint32_t address);
    int InvalidateAll();

    // Read again what is known.
    int Refresh(uint32_t address, bool* changed = nullptr);
    int RefreshAll(uint32_t* changedCount = nullptr);

    // Write again what is known, as after a reset of the chip.
    int WriteBack(uint32_t address, bool readIfInvalid);
    int WriteBackAll();

    // Between these two, writes are collected into one request, and operations that read answer
    // kNotSupported.
    int BeginBatch();
    int FlushBatch(uint8_t mode);

    void SetCacheMode(bool readThrough, bool writeThrough);
    void EnableCache(bool enable) { SetCacheMode(!enable, !enable); }
    int SetRegisterCached(uint32_t address, bool cached);
    int SetRegisterCacheMode(uint32_t address, bool cacheReads, bool cacheWrites);

    int Clear();
    uint32_t GetCount() const { return static_cast<uint32_t>(m_registers.size()); }
    std::string Dump() const;

private:
    struct CachedRegister
    {
        uint32_t value = 0;
        bool alwaysRead = false;
        bool alwaysWrite = false;
        bool invalid = true;
        bool batched = false; // written in the open batch, so not yet known to have arrived
    };

    int Refresh(uint32_t address, CachedRegister& entry, bool* changed);
    int WriteBack(uint32_t address, CachedRegister& entry, bool readIfInvalid);

    std::unique_ptr<RegisterIO_Intf> m_transport;
    std::map<uint32_t, CachedRegister> m_registers;
    bool m_writeThrough = false;
    bool m_readThrough = false;
    bool m_batchOpen = false;
};

// A register value for the length of one operation. The first error ends all further writing.
class TemporaryModification
{
public:
    TemporaryModification(CRegisterCache& cache, uint32_t address, uint32_t value);
    TemporaryModification(const TemporaryModification&) = delete;
    TemporaryModification& operator=(const TemporaryModification&) = delete;
    ~TemporaryModification();

    int GetError() const { return m_error; }
    int ClearError() { return m_error = 0; }
    void Apply(uint32_t value);      // written back by Restore
    void WriteValue(uint32_t value); // written back only when Apply has succeeded too
    int ReadOld();
    void Restore();

private:
    CRegisterCache& m_cache;
    uint32_t m_address;
    uint32_t m_oldValue = 0;
    bool m_applied = false;
    int m_error = 0;
};
}
