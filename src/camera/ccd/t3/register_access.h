// The way to the registers of one camera's T3 core. Copies share the map.
// Here, and in all that is built on this, a failure is thrown as VYIErrorException.
#pragma once

#include "base/errors.h"
#include "camera/register_map.h"

#include <cstdint>
#include <initializer_list>
#include <memory>

// Runs the last step whatever becomes of the work, and throws the first failure.
void WithLastStep(auto work, auto last)
{
    const int result = Guarded(work);
    const int lastResult = Guarded(last);
    Check(result);
    Check(lastResult);
}

class CRegisterMapT3Access
{
public:
    struct Setting
    {
        uint32_t id;
        int64_t value; // its low 32 bits count
    };

    explicit CRegisterMapT3Access(std::shared_ptr<CRegisterMapTCV2> map) : m_map(std::move(map)) {}

    CRegisterMapTCV2& GetRegisterMap() const { return *m_map; }

    // What the map knows is not read again, and what is equal not written.
    uint32_t Read(uint32_t id) const { return Fetch(id, false); }
    void Write(uint32_t id, int64_t value) const { Send({id, value}, false); }
    void Write(std::initializer_list<Setting> settings) const;
    // These go to the core in any case.
    uint32_t ReadNow(uint32_t id) const { return Fetch(id, true); }
    void WriteNow(uint32_t id, int64_t value) const { Send({id, value}, true); }
    void WriteNow(std::initializer_list<Setting> settings) const;

    // The core takes over all that the work writes at once. Calls nest.
    void WriteTogether(auto work) const
    {
        Check(m_map->SetPreventUpdate(1));
        WithLastStep(work, [&] { Release(&CRegisterMapTCV2::SetPreventUpdate); });
    }
    // The same, and the analog front end waits too.
    void WriteTogetherWithFrontEnd(auto work) const
    {
        Check(m_map->SetPreventUp(1));
        WithLastStep([&] { WriteTogether(work); }, [&] { Release(&CRegisterMapTCV2::SetPreventUp); });
    }

private:
    void Release(int (CRegisterMapTCV2::*hold)(uint32_t enable)) const;
    uint32_t Fetch(uint32_t id, bool direct) const;
    void Send(Setting setting, bool direct) const;

    std::shared_ptr<CRegisterMapTCV2> m_map;
};
