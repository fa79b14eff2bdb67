// The image-processing library's own search for hot pixels, in formats that only it reads.
#pragma once

#include "correction/adaptive_hot_pixels.h"
#include "zent/ipl/library.h"

#include <tuple>

namespace ipl_utils {

class Hotpixel
{
public:
    // Repairs the raw image in place. kNotSupported for packed formats, kFailure when the library fails,
    // which leaves the image as it was.
    int Correct(const renderer::ConversionRequest& image, const AdaptiveHotPixelSettings& settings,
                uint32_t gainFactorPercent);

    void ResetHotpixels(); // the next images are looked through again
    std::vector<HotPixel> GetHotpixels() const;

private:
    using Key = std::tuple<uint32_t, int, int, bool>; // pixel format, width, height, mirrored

    void Prepare(uint32_t level, uint32_t gainFactorPercent);
    void Detect(ZENT_IPL_IMAGE* image);

    zent::ipl::HotpixelCorrector m_corrector;
    std::vector<ZENT_IPL_POINT> m_pixels;
    Key m_key{};
    uint32_t m_detections = 0;
};

}
