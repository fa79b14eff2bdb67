#include "link/features/feature_bits.h"

#include "base/board_types.h"
#include "link/driver_base.h"

#include <algorithm>

namespace {

// The number that selects a test image on most network cameras, by its feature bit.
constexpr uint32_t kTestImages[]{0x20, 0x40, 0x80, 0x100, 0x8000, 0x400000, 0x800000};
constexpr uint32_t kAllTestImages = 0xC081E0;

struct FeatureBitsRecord
{
    FeatureHeader header{capability::TestImages, 16, 24};
    uint32_t change[2]{}, supported[2]{}, state[2]{}; // low word, high word
};
static_assert(sizeof(FeatureBitsRecord) == 36);

struct TestImageRecord
{
    FeatureHeader header{capability::TestImages, 0, 8};
    uint32_t mode = 0;
    uint32_t image = 0;
};
static_assert(sizeof(TestImageRecord) == 20);

bool AsksFirmware(const CDrvQueueMgr& queue)
{
    return queue.board.IsUsb3() || queue.board.IsNewGigE();
}

int SelectTestImage(CDriver& driver, uint32_t lowMask, uint32_t highMask)
{
    TestImageRecord record;
    if (lowMask != 0 || highMask != 0) {
        record.header.id = 16;
        record.mode = 2;
        const auto* place = std::find(std::begin(kTestImages), std::end(kTestImages), lowMask);
        if (place != std::end(kTestImages) && highMask == 0)
            record.image = static_cast<uint32_t>(place - kTestImages);
    }
    return driver.DeviceIoRequest(request::SetFeature, &record, sizeof record);
}

}

int GetDeviceFeatureCapabilities(CDriverBase& base, uint32_t out[2])
{
    out[0] = out[1] = 0;
    if (!base.queue.board.Has(capability::TestImages))
        return kSuccess;
    if (AsksFirmware(base.queue)) {
        FeatureBitsRecord record;
        if (base.driver.DeviceIoRequest(request::GetFeature, &record, sizeof record) == kSuccess)
            std::copy_n(record.supported, 2, out);
    } else if (base.queue.board.Is(board::kGigEKD)) {
        out[0] = kAllTestImages;
    }
    return kSuccess;
}

bool IsDeviceFeatureSupported(CDriverBase& base, uint32_t lowMask, uint32_t highMask)
{
    if (lowMask == 0 && highMask == 0)
        return true;
    uint32_t supported[2];
    GetDeviceFeatureCapabilities(base, supported);
    return (supported[0] & lowMask) || (supported[1] & highMask);
}

int SetDeviceFeatureBits(CDriverBase& base, uint32_t lowMask, uint32_t highMask, uint32_t lowState,
                         uint32_t highState)
{
    if (!IsDeviceFeatureSupported(base, lowMask, highMask))
        return kInvalidParameter;
    if (AsksFirmware(base.queue)) {
        FeatureBitsRecord record;
        record.change[0] = lowMask;
        record.change[1] = highMask;
        record.state[0] = lowState;
        record.state[1] = highState;
        return base.driver.DeviceIoRequest(request::SetFeature, &record, sizeof record);
    }
    if (base.queue.board.IsGigE())
        return SelectTestImage(base.driver, lowMask, highMask);
    return lowMask || highMask ? kFailure : kSuccess;
}
