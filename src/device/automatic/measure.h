// Sharpness of the regions that vy_Measure watches.
#pragma once

#include <vyra/vyra.h>

#include <array>
#include <cstdint>

struct MeasureResult
{
    double value = 0;
    int32_t code = 0;
};

class CMeasure
{
public:
    explicit CMeasure(uint32_t algorithm = 16) : m_algorithm(algorithm) {}

    // Another image than before forgets regions and buffer.
    void SelectImage(const VY_RECT& area, bool xAbsolute, bool yAbsolute);
    void SetImageBuffer(const void* address, uint32_t pitch);
    int SetRegion(uint32_t index, VY_RECT region);
    int GetRegion(uint32_t index, VY_RECT* region) const;
    int SetDefaultRegions(uint32_t value);
    int SetAlgorithm(uint32_t bit); // 1, 2, 4 or 16
    // From start: the image begins with the buffer even when positions are absolute.
    MeasureResult MeasureSharpness(uint32_t index, uint32_t colorMode, bool fromStart, bool parallel) const;

private:
    VY_RECT m_area{};
    bool m_xAbsolute = false, m_yAbsolute = false;
    const void* m_address = nullptr;
    uint32_t m_pitch = 0;
    uint32_t m_algorithm;
    std::array<VY_RECT, 5> m_regions{};
};
