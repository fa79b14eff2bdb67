/*
 * Finds out which feature bits a camera has, in two 32-bit words, and changes them. Some boards
 * are asked through the driver, and one type gets a fixed mask instead. A change is first checked
 * against that answer, then goes to the firmware as bits or, on other GigE cameras, through
 * SelectGigETestImage.
 */
#include "link/features/feature_bits.h"

#include "base/board_types.h"
#include "link/driver_base.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

struct FeatureBits // low word, high word
{
    uint32_t change[2]{}, supported[2]{}, state[2]{};
};

}

int GetDeviceFeatureCapabilities(CDriverBase& base, uint32_t out[2])
{
    out[0] = out[1] = 0;
    if (!base.link.board.Has(capability::TestImages))
        return kSuccess;
    if (base.link.board.HasFeatureBits()) {
        FeatureBits bits;
        uint32_t id = FeatureHeader::kOn;
        // A failed question counts as no features: out stays zero and the answer is still
        // kSuccess.
        if (base.driver.GetFeature(capability::TestImages, bits, &id) == kSuccess)
            std::copy_n(bits.supported, 2, out);
    } else if (base.link.board.Is(board::kGigEKD)) {
        out[0] = kGigETestImages;
    }
    return kSuccess;
}

// One common bit is enough: if 0xC081E0 is supported, lowMask 0x21 passes because of 0x20.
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
    if (base.link.board.HasFeatureBits()) {
        const FeatureBits bits{
            .change = {lowMask, highMask}, .supported = {}, .state = {lowState, highState}};
        return base.driver.SetFeature(capability::TestImages, FeatureHeader::kOn, bits);
    }
    if (base.link.board.IsGigE())
        return SelectGigETestImage(base.driver, lowMask);
    return lowMask || highMask ? kFailure : kSuccess;
}

// The mask 0xC081E0 has bits 5, 6, 7, 8, 15, 22 and 23. Image 0x8000 is bit 15 with four of them
// below it, so its place is 4; 0x20 gets place 0.
int SelectGigETestImage(CDriver& driver, uint32_t image)
{
    constexpr uint32_t off = 0, on = 2;
    if (image == 0)
        return driver.SetFeature(capability::TestImages, FeatureHeader::kOff, std::array{off, 0u});
    // The camera calls it by its place among the images; several at once are the first.
    const auto place =
        static_cast<uint32_t>(std::has_single_bit(image) ? std::popcount(kGigETestImages & (image - 1)) : 0);
    return driver.SetFeature(capability::TestImages, FeatureHeader::kOn, std::array{on, place});
}
