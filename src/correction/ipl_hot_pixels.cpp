/*
 * Finds wrong pixels in the image itself with the IPL library and repairs them in place. Correct
 * sets up the corrector, runs Detect when the kept pixels may no longer fit, and lets the library
 * repair the image by them. The pixels, the number of detections and the key of the last detected
 * image carry over from one image to the next.
 */
#include "correction/ipl_hot_pixels.h"

#include "base/errors.h"
#include "img/pixel_types.h"

#include <cstring>

namespace ipl_utils {

using namespace zent;
using ipl::IplLibrary;

// The corrector is made at the first use and then kept; level and gain are passed on for each
// image.
void Hotpixel::Prepare(uint32_t level, uint32_t gainFactorPercent)
{
    if (!m_corrector)
        m_corrector.reset(Get<&IplLibrary::AdaptiveHotpixelCorrector_Construct>());
    Call<&IplLibrary::AdaptiveHotpixelCorrector_SetSensitivity>(m_corrector.get(), int32_t(level));
    Call<&IplLibrary::AdaptiveHotpixelCorrector_SetGainFactorPercent>(m_corrector.get(), gainFactorPercent);
}

// The first call, with a null pointer, asks for the count, and the second fills the buffer and
// updates the count. m_pixels is replaced only after both, and the minimum keeps the size within
// what was allocated.
void Hotpixel::Detect(ZENT_IPL_IMAGE* image)
{
    using Points = ZENT_IPL_POINT*;
    Call<&IplLibrary::AdaptiveHotpixelCorrector_Detect>(m_corrector.get(), image);
    uint32_t count = Get<&IplLibrary::AdaptiveHotpixelCorrector_GetHotpixels>(m_corrector.get(), Points{});
    std::vector<ZENT_IPL_POINT> pixels(count);
    if (count)
        Call<&IplLibrary::AdaptiveHotpixelCorrector_GetHotpixels>(m_corrector.get(), pixels.data(), &count);
    pixels.resize(std::min<size_t>(count, pixels.size()));
    m_pixels = std::move(pixels);
    ++m_detections;
}

int Hotpixel::Correct(const renderer::ConversionRequest& request, const AdaptiveHotPixelSettings& settings,
                      uint32_t gainFactorPercent)
{
    constexpr uint32_t kDetectionsAfterAChange = 3;
    uint8_t bytes = 0;
    const bool isPacked = !PixelTypeBytesPerPixel(request.sourcePixelType, &bytes);
    if (isPacked || request.sourcePitch != size_t(request.width()) * bytes) // the library knows no gaps
        return kNotSupported;
    try {
        const uint32_t pixelFormat = ipl::PixelFormatOf(request.sourcePixelType, request.sourceClass);
        const ipl::Image image =
            ipl::ImageOver(pixelFormat, request.sourceBuffer, request.width(), request.height());
        Prepare(settings.level, gainFactorPercent);

        const Key key{pixelFormat, request.width(), request.height(),
                      (request.orientationFlags & renderer::Mirrored) != 0};
        // Pixels found at another size, format or mirroring lie elsewhere. With the count at 0 the
        // next three images are all searched, and from the fourth on the kept pixels serve, unless
        // there are none or each image is to be searched.
        if (key != m_key)
            m_detections = 0;
        if (m_pixels.empty() || settings.detectInEveryImage || m_detections < kDetectionsAfterAChange) {
            Detect(image.get());
            m_key = key;
        }

        const ipl::Image repaired(Get<&IplLibrary::AdaptiveHotpixelCorrector_Correct>(
            m_corrector.get(), image.get(), static_cast<const ZENT_IPL_POINT*>(m_pixels.data()),
            uint32_t(m_pixels.size())));
        const size_t size = Get<&IplLibrary::Image_GetByteCount>(repaired.get());
        // The repaired image is a separate one, so its size must match the source buffer before it
        // is copied back.
        if (size != request.sourcePitch * request.height())
            return kFailure;
        std::memcpy(request.sourceBuffer, Get<&IplLibrary::Image_GetData>(repaired.get()), size);
        return kSuccess;
    } catch (const std::exception&) {
        TellSlip();
        return kFailure;
    }
}

// The key may stay: with no pixels and a count of 0 the next image is searched anyway.
void Hotpixel::ResetHotpixels()
{
    m_pixels.clear();
    m_detections = 0;
}

// A copy of what the last detection found, in coordinates of the image and not of the sensor.
std::vector<HotPixel> Hotpixel::GetHotpixels() const
{
    std::vector<HotPixel> pixels;
    for (const ZENT_IPL_POINT& point : m_pixels)
        pixels.push_back({uint16_t(point.x), uint16_t(point.y)});
    return pixels;
}

}
