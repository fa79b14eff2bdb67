/*
 * Reads the machine-wide settings of the library from the registry and changes the Zent
 * compatibility mode while the program runs. ReadSettings and SetZentCompatibilityMode both store
 * the mode in the member first and then hand it to the Zent driver.
 */
#include "core/library.h"

#include "base/errors.h"
#include "devicedriver/system_drivers.h"
#include "platform/registry.h"
#include "virtual_device/system_driver.h"

using platform::LibrarySetting;
using platform::Root;

namespace {

void HandToZentDriver(uint32_t compatibilityMode)
{
    const auto driver = devicedriver::SystemDrivers().GetZentDriver();
    dynamic_cast<devicedriver::ZentSystemDriver&>(*driver).SetCompatibilityMode(compatibilityMode != 0);
}

}

void CLibrary::ReadSettings()
{
    m_starterUploadAllowed = LibrarySetting(Root::Machine, "AllowAutoStarterFwUpload").value_or(0) != 0;
    m_i2cLockDisabled = LibrarySetting(Root::Machine, "DisableI2CLock") == 1;
    m_zentCompatibilityMode = LibrarySetting(Root::Machine, "ZentCompatibilityModeEnabled").value_or(0) != 0;
    HandToZentDriver(m_zentCompatibilityMode);
}

int CLibrary::SetZentCompatibilityMode(uint32_t value, bool onlyNow)
{
    m_zentCompatibilityMode = value;
    HandToZentDriver(m_zentCompatibilityMode);
    devicedriver::SystemDrivers().SignalListeners(); // there may be cameras now
    if (onlyNow)
        return kSuccess;
    // The mode is already in effect here, so after a failed write the caller gets the error
    // although this run uses the new value.
    return platform::RegistryKey(Root::Machine, platform::kLibraryKey)
        .WriteDword("Parameters", "ZentCompatibilityModeEnabled", value != 0);
}
