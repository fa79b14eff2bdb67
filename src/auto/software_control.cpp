/*
 * Checks measuring areas against the image and hands them to cameras that measure for themselves,
 * translating sensor coordinates to image coordinates.
 */
#include "auto/software_control.h"

#include "device/driver_base.h"
#include "device/errors.h"

bool ControlArea::FitsInto(const Rect& image) const
{
    // The image's x1 and y1 are inclusive, hence the 1; 64 bits keep the sums from wrapping.
    return !IsSet() || (x >= image.x0 && y >= image.y0 && uint64_t(x) + width <= uint64_t(image.x1) + 1 &&
                        uint64_t(y) + height <= uint64_t(image.y1) + 1);
}

int ProgramStatisticsWindow(CDriverBase& base, Statistics purpose, const ControlArea& area, const Rect& image)
{
    struct Feature
    {
        FeatureHeader header;
        uint32_t one, left, right, top, bottom; // of the image, inclusive
    };
    static_assert(sizeof(Feature) == 32);
    if (!base.queue.HasCapabilities(uint32_t(purpose)))
        return kNotSupported;
    // The area has to be set and to fit into the image, or these unsigned differences would wrap.
    const uint32_t left = area.x - image.x0, top = area.y - image.y0;
    Feature feature{{.group = uint32_t(purpose), .id = 16, .size = 20},
                    1,
                    left,
                    left + area.width - 1,
                    top,
                    top + area.height - 1};
    return base.driver.DeviceIoRequest(request::SetFeature, &feature, sizeof feature);
}
