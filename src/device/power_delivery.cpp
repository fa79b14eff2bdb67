// How much power a USB camera asks for.
#include "base/board_types.h"
#include "base/errors.h"
#include "device/device.h"

#include <bit>

namespace {

constexpr uint32_t kPowerProfiles = 0x3F;

struct PowerState
{
    uint32_t reserved = 0;
    uint32_t capabilities = 0, state = 0, third = 0;
};

bool HasPowerDelivery(const CDrvQueueMgr& link)
{
    return link.board.Is(board::kUsb3KA) || link.board.Is(board::kUsb3KB);
}

}

// Each output may be null when the caller has no use for it. Outputs are written only after the
// driver has answered, so a failure leaves the caller's values as they were.
int GetPowerDeliveryInfo(CDriverBase& base, uint32_t* capabilities, uint32_t* state, uint32_t* third)
{
    if (!HasPowerDelivery(base.link))
        return kNotSupported;
    PowerState record;
    const int result = base.driver.GetFeature(capability::PowerDelivery, record);
    if (result != kSuccess)
        return result;
    if (capabilities)
        *capabilities = record.capabilities;
    if (state)
        *state = record.state;
    if (third)
        *third = record.third;
    return kSuccess;
}

int SetPowerDeliveryValue(CDriverBase& base, uint32_t value)
{
    if (!HasPowerDelivery(base.link))
        return kNotSupported;
    return base.driver.SetFeature(capability::PowerDelivery, FeatureHeader::kOn, value);
}

bool CDevice::IsPowerDeliverySupported()
{
    // Only kNotSupported means no. A camera of the right board whose driver reports another
    // failure still counts as supported.
    return GetPowerDeliveryInfo(base, nullptr, nullptr, nullptr) != kNotSupported;
}

uint32_t CDevice::GetPowerDeliveryCapabilities()
{
    uint32_t capabilities = 0;
    Check(GetPowerDeliveryInfo(base, &capabilities, nullptr, nullptr));
    // Bits beyond the six profiles are cut off, so callers can test the result against profile
    // bits alone.
    return capabilities & kPowerProfiles;
}

uint32_t CDevice::GetPowerDeliveryState()
{
    uint32_t state = 0;
    Check(GetPowerDeliveryInfo(base, nullptr, &state, nullptr));
    return state & kPowerProfiles;
}

int CDevice::SetPowerDeliveryProfile(uint32_t profile)
{
    // Exactly one profile can be asked for: 4 has one bit and passes, 0 and 3 throw. Failures of
    // the driver come back as a code instead.
    if (std::popcount(profile) != 1)
        throw VYIErrorException(kInvalidParameter);
    return SetPowerDeliveryValue(base, profile & kPowerProfiles);
}
