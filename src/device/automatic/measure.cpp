/*
 * Keeps up to five regions of an image and measures the sharpness in one of them. SelectImage
 * comes first, as regions are checked against its area and a different image drops them together
 * with the buffer. MeasureSharpness then builds a measure for the chosen algorithm and runs it
 * over the buffer, which is borrowed and has to stay valid until then.
 */
#include "device/automatic/measure.h"

#include "base/errors.h"
#include "focus/sharpness.h"

namespace {

struct AlgorithmBit
{
    uint32_t bit;
    uint8_t id; // of CreateSharpnessMeasure
    uint32_t threshold;
};

// Bit and id are different numbers: bit 4 selects id 3, bit 16 selects id 6. That last one alone
// has a threshold.
constexpr AlgorithmBit kAlgorithms[]{{1, 1, 0}, {2, 2, 0}, {4, 3, 0}, {16, 6, 30}};

const AlgorithmBit* Find(uint32_t bit)
{
    for (const AlgorithmBit& each : kAlgorithms) {
        if (each.bit == bit)
            return &each;
    }
    return nullptr;
}

// An extent of 0 marks a region as unused. Negative extents count as set, so that the check of the
// area rejects them.
bool IsSet(const VY_RECT& region)
{
    return region.width != 0 && region.height != 0;
}

bool IsRegionInsideArea(const VY_RECT& region, const VY_RECT& area)
{
    // Lets SetRegion clear a region with an empty rectangle, whatever its position.
    if (!IsSet(region))
        return true;
    // The sums are taken in 64 bits, since position plus size can exceed 32.
    return region.width > 0 && region.height > 0 && region.x >= area.x && region.y >= area.y &&
           int64_t{region.x} + region.width <= int64_t{area.x} + area.width &&
           int64_t{region.y} + region.height <= int64_t{area.y} + area.height;
}

bool operator==(const VY_RECT& a, const VY_RECT& b)
{
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

}

void CMeasure::SelectImage(const VY_RECT& area, bool xAbsolute, bool yAbsolute)
{
    // Selecting the same image again must not lose regions and buffer, so nothing is touched then.
    if (m_area == area && m_xAbsolute == xAbsolute && m_yAbsolute == yAbsolute)
        return;
    *this = CMeasure(m_algorithm);
    m_area = area;
    m_xAbsolute = xAbsolute;
    m_yAbsolute = yAbsolute;
}

void CMeasure::SetImageBuffer(const void* address, uint32_t pitch)
{
    m_address = address;
    m_pitch = pitch;
}

int CMeasure::SetRegion(uint32_t index, VY_RECT region)
{
    // Before SelectImage the area is empty, and just unused regions are accepted.
    if (index >= m_regions.size() || !IsRegionInsideArea(region, m_area))
        return kInvalidParameter;
    m_regions[index] = region;
    return kSuccess;
}

int CMeasure::GetRegion(uint32_t index, VY_RECT* region) const
{
    if (index >= m_regions.size())
        return kInvalidParameter;
    *region = m_regions[index];
    return kSuccess;
}

// The middle third, a pixel larger on each side, and the corners.
int CMeasure::SetDefaultRegions(uint32_t value)
{
    if (value != 1)
        return kInvalidParameter;
    const auto [x, y, width, height] = m_area;
    // For a width of 100, w is 33: the corners are 33 wide and the middle one runs from 32 to 68,
    // 36 wide.
    const int32_t w = width / 3, h = height / 3;
    const VY_RECT regions[]{
        {x + w - 1, y + h - 1, width - 2 * w + 2, height - 2 * h + 2},
        {x, y, w, h},
        {x + width - w, y, w, h},
        {x, y + height - h, w, h},
        {x + width - w, y + height - h, w, h},
    };
    for (uint32_t i = 0; i < m_regions.size(); ++i)
        SetRegion(i, regions[i]); // those of a tiny area may not fit: they stay
    return kSuccess;
}

int CMeasure::SetAlgorithm(uint32_t bit)
{
    if (!Find(bit))
        return kInvalidParameter;
    // MeasureSharpness dereferences what Find returns for this value, so an unknown bit must not
    // get in.
    m_algorithm = bit;
    return kSuccess;
}

MeasureResult CMeasure::MeasureSharpness(uint32_t index, uint32_t colorMode, bool fromStart,
                                         bool parallel) const
{
    if (!m_address || m_pitch == 0)
        return {0, kNoActiveMemory};
    if (index >= m_regions.size() || !IsRegionInsideArea(m_regions[index], m_area))
        return {0, kInvalidParameter};
    // An unused region is no error; its sharpness is 0.
    if (!IsSet(m_regions[index]))
        return {0, kSuccess};

    // Declared ahead of the measure, which gets it by argument, so that it is destroyed after it.
    const std::atomic<bool> neverCancelled = false;
    const AlgorithmBit& algorithm = *Find(m_algorithm);
    const auto measure = CreateSharpnessMeasure(algorithm.id, {{m_regions[index], 1, 1, 1}},
                                                algorithm.threshold, neverCancelled);
    if (!measure->supports_color_mode(colorMode))
        return {0, kNotSupported};
    // fromStart overrides both flags, so the buffer's first byte is then the image's first pixel.
    return {measure->measure(m_address, static_cast<int>(m_pitch), colorMode, m_area,
                             m_xAbsolute && !fromStart, m_yAbsolute && !fromStart, parallel),
            kSuccess};
}
