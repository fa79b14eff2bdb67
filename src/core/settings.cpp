#include "core/library.h"

#include "base/errors.h"
#include "devicedriver/system_drivers.h"
#include "platform/parallel.h"
#include "platform/registry.h"
#include "platform/system.h"
#include "virtual_device/system_driver.h"

#include <algorithm>
#include <string>

using platform::LibrarySetting;
using platform::Root;

namespace {

bool StartOpenMP()
{
    constexpr const char* kPolicies[] = {"static", "dynamic", "guided", "auto"};
    const uint32_t policy =
        std::clamp(LibrarySetting(Root::User, "ForceOpenMPSchedulePolicy").value_or(2), 1u, 4u);
    const auto chunkSize =
        static_cast<int32_t>(LibrarySetting(Root::User, "ForceOpenMPScheduleChunkSize").value_or(1));
    const std::string schedule =
        std::string(kPolicies[policy - 1]) + "," + std::to_string(std::max(chunkSize, 1));
    return platform::StartOpenMP(schedule.c_str());
}

void HandToZentDriver(uint32_t compatibilityMode)
{
    const auto driver = devicedriver::SystemDrivers().GetZentDriver();
    dynamic_cast<devicedriver::ZentSystemDriver&>(*driver).SetCompatibilityMode(compatibilityMode != 0);
}

}

void CLibrary::ReadSettings()
{
    m_openMPDefault = StartOpenMP() && platform::ProcessorCount() > 1 &&
                      LibrarySetting(Root::Machine, "OpenMPDefault").value_or(1) != 0;
    m_starterUploadAllowed = LibrarySetting(Root::Machine, "AllowAutoStarterFwUpload").value_or(0) != 0;
    m_i2cLockDisabled = LibrarySetting(Root::Machine, "DisableI2CLock") == 1;
    m_zentCompatibilityMode = LibrarySetting(Root::Machine, "ZentCompatibilityModeEnabled").value_or(0) != 0;
    HandToZentDriver(m_zentCompatibilityMode);
    m_openMP = m_openMPDefault;
}

int CLibrary::SetOpenMPEnable(uint32_t enable)
{
    if (enable > 1 || !platform::HasOpenMP())
        return kNotSupported;
    m_openMP = enable == 1;
    return kSuccess;
}

int CLibrary::SetZentCompatibilityMode(uint32_t value, bool onlyNow)
{
    m_zentCompatibilityMode = value;
    HandToZentDriver(m_zentCompatibilityMode);
    devicedriver::SystemDrivers().SignalListeners(); // there may be cameras now
    if (onlyNow)
        return kSuccess;
    return platform::RegistryKey(Root::Machine, platform::kLibraryKey)
        .WriteDword("Parameters", "ZentCompatibilityModeEnabled", value != 0);
}
