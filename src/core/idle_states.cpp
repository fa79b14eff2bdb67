#include "core/library.h"

#include "base/errors.h"
#include "devicedriver/driver.h"
#include "platform/power_scheme.h"
#include "platform/registry.h"

#include <algorithm>
#include <cstring>

using platform::PowerScheme;
using platform::RegistryKey;

namespace {

constexpr uint32_t kBothSources = 3; // bit 0: off on mains power, bit 1: off on battery power
constexpr const char* kPolicy = "CpuIdleStatesDisable";
constexpr const char* kOldValue = "CpuIdleStatesOldValue";
constexpr const char* kResetRequired = "CpuIdleStatesResetRequired"; // 1: changed and not restored yet

RegistryKey UserKey()
{
    return {platform::Root::User, platform::kLibraryKey};
}

uint32_t Read(const char* name, uint32_t standard)
{
    return platform::LibrarySetting(platform::Root::User, name).value_or(standard);
}

int SwitchOff(uint32_t policy)
{
    PowerScheme scheme;
    const PowerScheme::State now = scheme.Query();
    // A process that ended early left its own values behind; what the user had is still noted.
    const uint32_t old = Read(kResetRequired, 0) == 1 ? Read(kOldValue, now.packed) : now.packed;
    if (UserKey().WriteDword("Parameters", kOldValue, old) != 0)
        return kIdleStatesFailed;
    const bool isAnyAllowed = now.acAllowed || now.dcAllowed; // if not, they stay off
    const bool acAllowed = isAnyAllowed && !(policy & 1);
    const bool dcAllowed = isAnyAllowed && !(policy & 2);
    scheme.Apply(acAllowed, dcAllowed);
    if (acAllowed != now.acAllowed || dcAllowed != now.dcAllowed)
        UserKey().WriteDword("Parameters", kResetRequired, 1);
    return kSuccess;
}

int SwitchBack()
{
    const auto old = platform::LibrarySetting(platform::Root::User, kOldValue);
    if (!old)
        return kSuccess;
    PowerScheme().Restore(*old);
    UserKey().WriteDword("Parameters", kResetRequired, 0);
    return kSuccess;
}

}

// Only the first USB camera in use changes the scheme, and only after the last one it is as before.
int CLibrary::ApplyCpuIdleStatePolicy(bool opening)
{
    std::lock_guard lock(m_idleStatesMutex);
    const uint32_t policy = Read(kPolicy, 0) & kBothSources;
    // What was switched off comes back also when the user no longer wants that.
    if (policy == 0 && (opening || Read(kResetRequired, 0) == 0))
        return kSuccess;
    const std::vector<CameraInfoRecord> cameras = ListCameras(devicedriver::Usb);
    const auto inUse =
        std::count_if(cameras.begin(), cameras.end(), [](const auto& camera) { return camera.inUse != 0; });
    if (opening)
        return inUse == 1 ? SwitchOff(policy) : kSuccess;
    return inUse == 0 ? SwitchBack() : kSuccess;
}

int CLibrary::CpuIdleStatesCommand(uint32_t command, void* parameter, uint32_t size)
{
    if (!parameter || size != sizeof(uint32_t))
        return kInvalidParameter;
    uint32_t value = 0;
    int32_t code = kSuccess;
    switch (command) {
    case 1: // supported
        value = 1;
        break;
    case 2: {
        const PowerScheme::State now = PowerScheme().Query();
        value = now.acAllowed | now.dcAllowed << 1;
        break;
    }
    case 4:
        std::memcpy(&value, parameter, sizeof value);
        value &= kBothSources;
        code = UserKey().WriteDword("Parameters", kPolicy, value);
        break;
    case 5:
        value = Read(kPolicy, 0);
        break;
    default:
        return kInvalidParameter;
    }
    std::memcpy(parameter, &value, sizeof value);
    return code;
}
