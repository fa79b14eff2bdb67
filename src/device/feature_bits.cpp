// Feature bits of the camera's firmware, and how much power a USB camera asks for.
#include "base/errors.h"
#include "device/device.h"

#include <algorithm>
#include <bit>

namespace {

// The number that selects a test image on most network cameras, by its feature bit.
constexpr uint32_t kTestImages[]{0x20, 0x40, 0x80, 0x100, 0x8000, 0x400000, 0x800000};
// All of kTestImages together: 0x1E0 from the first four, 0x8000, and 0xC00000 from the last two.
// Change both at once.
constexpr uint32_t kAllTestImages = 0xC081E0;

constexpr uint32_t kFeatureBits = 0x400, kPowerDelivery = 0x1000000; // groups
constexpr uint32_t kPowerProfiles = 0x3F;

// The last number in the header is the count of bytes after it, here six words or 24 bytes. The
// records below follow the same rule.
struct FeatureBitsRecord
{
    FeatureHeader header{kFeatureBits, 16, 24};
    uint32_t change[2]{}, supported[2]{}, state[2]{}; // low word, high word
};
// The record goes to the driver as raw bytes, so its layout must not change: a header of 12 bytes
// and 24 of data.
static_assert(sizeof(FeatureBitsRecord) == 36);

// Sent with these defaults when no test image is wanted.
struct TestImageRecord
{
    FeatureHeader header{kFeatureBits, 0, 8};
    uint32_t mode = 0;
    uint32_t image = 0;
};
static_assert(sizeof(TestImageRecord) == 20);

struct PowerStateRecord
{
    FeatureHeader header{kPowerDelivery, 0, 16};
    uint32_t reserved = 0;
    uint32_t capabilities = 0, state = 0, third = 0;
};
static_assert(sizeof(PowerStateRecord) == 28);

struct PowerProfileRecord
{
    FeatureHeader header{kPowerDelivery, 16, 4};
    uint32_t value = 0;
};
static_assert(sizeof(PowerProfileRecord) == 16);

bool AsksFirmware(const CDrvQueueMgr& queue)
{
    return queue.IsBoardFamily60() || queue.IsBoardType8A8B8C();
}

bool HasPowerDelivery(const CDrvQueueMgr& queue)
{
    return queue.IsBoardType(0x60) || queue.IsBoardType(0x62);
}

int SelectTestImage(CDriver& driver, uint32_t lowMask, uint32_t highMask)
{
    TestImageRecord record;
    if (lowMask != 0 || highMask != 0) {
        record.header.id = 16;
        record.mode = 2;
        // The place in the table is the image number: 0x100 is number 3 and 0x8000 number 4. A
        // mask that isn't a single entry, such as 0x60, leaves number 0.
        const auto* place = std::find(std::begin(kTestImages), std::end(kTestImages), lowMask);
        if (place != std::end(kTestImages) && highMask == 0)
            record.image = static_cast<uint32_t>(place - kTestImages);
    }
    return driver.DeviceIoRequest(request::SetFeature, &record, sizeof record);
}

}

int GetDeviceFeatureCapabilities(CDriverBase& base, uint32_t out[2])
{
    // Cleared first because the result is kSuccess in any case: a camera without the group and a
    // failed request both show up as no features.
    out[0] = out[1] = 0;
    if (!base.queue.HasCapabilities(kFeatureBits))
        return kSuccess;
    if (AsksFirmware(base.queue)) {
        FeatureBitsRecord record;
        if (base.driver.DeviceIoRequest(request::GetFeature, &record, sizeof record) == kSuccess)
            std::copy_n(record.supported, 2, out);
    } else if (base.queue.IsBoardType(0x80)) {
        // These boards aren't asked; the fixed set stands for them.
        out[0] = kAllTestImages;
    }
    return kSuccess;
}

bool IsDeviceFeatureSupported(CDriverBase& base, uint32_t lowMask, uint32_t highMask)
{
    // Empty masks must pass, since SetDeviceFeatureBits uses them to switch the test image off.
    if (lowMask == 0 && highMask == 0)
        return true;
    uint32_t supported[2];
    GetDeviceFeatureCapabilities(base, supported);
    // One supported bit is enough: 0x60 passes if only 0x20 is supported.
    return (supported[0] & lowMask) || (supported[1] & highMask);
}

int SetDeviceFeatureBits(CDriverBase& base, uint32_t lowMask, uint32_t highMask, uint32_t lowState,
                         uint32_t highState)
{
    if (!IsDeviceFeatureSupported(base, lowMask, highMask))
        return kInvalidParameter;
    if (AsksFirmware(base.queue)) {
        FeatureBitsRecord record;
        // The change words say which bits are meant, the state words what they become. Bits
        // outside the masks aren't marked for change.
        record.change[0] = lowMask;
        record.change[1] = highMask;
        record.state[0] = lowState;
        record.state[1] = highState;
        return base.driver.DeviceIoRequest(request::SetFeature, &record, sizeof record);
    }
    // The states play no part here: the masks alone choose the image, and empty masks end it.
    if (base.queue.IsBoardFamily80())
        return SelectTestImage(base.driver, lowMask, highMask);
    return lowMask || highMask ? kFailure : kSuccess;
}

int GetPowerDeliveryInfo(CDriverBase& base, uint32_t* capabilities, uint32_t* state, uint32_t* third)
{
    if (!HasPowerDelivery(base.queue))
        return kNotSupported;
    PowerStateRecord record;
    const int result = base.driver.DeviceIoRequest(request::GetFeature, &record, sizeof record);
    // Leaves before the outputs are touched, so they keep their values on failure. Each of them
    // may be null.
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
    if (!HasPowerDelivery(base.queue))
        return kNotSupported;
    PowerProfileRecord record;
    record.value = value;
    return base.driver.DeviceIoRequest(request::SetFeature, &record, sizeof record);
}

bool CDevice::IsPowerDeliverySupported()
{
    // Any other error still counts as supported, since only kNotSupported says that the board
    // lacks the group.
    return GetPowerDeliveryInfo(base, nullptr, nullptr, nullptr) != kNotSupported;
}

uint32_t CDevice::GetPowerDeliveryCapabilities()
{
    uint32_t capabilities = 0;
    Check(GetPowerDeliveryInfo(base, &capabilities, nullptr, nullptr));
    // The word may carry more than the profiles; only the six lowest bits are handed on.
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
    // Exactly one profile may be chosen: 0 and 3 both throw, as they have no bit or two bits set.
    if (std::popcount(profile) != 1)
        throw VYIErrorException(kInvalidParameter);
    return SetPowerDeliveryValue(base, profile & kPowerProfiles);
}
