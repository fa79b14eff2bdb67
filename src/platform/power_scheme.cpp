#include "platform/power_scheme.h"

#include "oslib/periodic_timer.h"
#include "platform/registry.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <string>
#include <unistd.h>

namespace platform {
namespace {

constexpr uint32_t kLookForSourceMs = 5000;
constexpr const char* kLatencyDevice = "/dev/cpu_dma_latency";

RegistryKey SchemeKey()
{
    return {Root::User, kLibraryKey};
}

uint32_t ReadValue(const char* name)
{
    uint32_t value = 0;
    SchemeKey().ReadDword("PowerScheme", name, &value);
    return value & 0xFFFF;
}

std::string FirstWord(const std::filesystem::path& file)
{
    std::string word;
    std::ifstream(file) >> word;
    return word;
}

// A machine without a mains supply in its list and without a battery runs on mains.
bool IsOnMains()
{
    std::error_code failed;
    bool hasMains = false;
    for (const auto& supply : std::filesystem::directory_iterator("/sys/class/power_supply", failed)) {
        if (FirstWord(supply.path() / "type") != "Mains")
            continue;
        if (FirstWord(supply.path() / "online") == "1")
            return true;
        hasMains = true;
    }
    return !hasMains;
}

// Keeps the kernel from choosing an idle state that takes time to leave.
class IdleStates
{
public:
    void Set(bool disabledOnMains, bool disabledOnBattery)
    {
        std::unique_ptr<oslib::PeriodicTimer> old; // ends without the lock, which its call takes
        std::lock_guard lock(m_mutex);
        old.swap(m_timer);
        m_onMains = disabledOnMains;
        m_onBattery = disabledOnBattery;
        Update();
        if (m_onMains != m_onBattery)
            m_timer = std::make_unique<oslib::PeriodicTimer>(kLookForSourceMs, [this] {
                std::lock_guard updating(m_mutex);
                Update();
            });
    }

private:
    void Update()
    {
        const bool disable = m_onMains == m_onBattery ? m_onMains : IsOnMains() ? m_onMains : m_onBattery;
        if (disable && m_request < 0) {
            const int32_t latency = 0;
            m_request = open(kLatencyDevice, O_WRONLY | O_CLOEXEC);
            if (m_request >= 0 && write(m_request, &latency, sizeof latency) != sizeof latency)
                Release();
        } else if (!disable) {
            Release();
        }
    }

    void Release()
    {
        if (m_request >= 0)
            close(m_request);
        m_request = -1;
    }

    std::mutex m_mutex;
    bool m_onMains = false, m_onBattery = false;
    int m_request = -1;
    std::unique_ptr<oslib::PeriodicTimer> m_timer;
};

IdleStates& ThisProcess()
{
    static IdleStates& states = *new IdleStates;
    return states;
}

}

PowerScheme::State PowerScheme::Query() const
{
    const uint32_t ac = ReadValue("AC");
    const uint32_t dc = ReadValue("DC");
    return {ac == 0, dc == 0, ac << 16 | dc};
}

void PowerScheme::Apply(bool acAllowed, bool dcAllowed)
{
    Restore(uint32_t{!acAllowed} << 16 | uint32_t{!dcAllowed});
}

void PowerScheme::Restore(uint32_t packed)
{
    const uint32_t ac = packed >> 16;
    const uint32_t dc = packed & 0xFFFF;
    if (packed != 0 && faccessat(AT_FDCWD, kLatencyDevice, W_OK, AT_EACCESS) != 0)
        return;
    if (ac != ReadValue("AC"))
        SchemeKey().WriteDword("PowerScheme", "AC", ac);
    if (dc != ReadValue("DC"))
        SchemeKey().WriteDword("PowerScheme", "DC", dc);
    ThisProcess().Set(ac != 0, dc != 0);
}

}
