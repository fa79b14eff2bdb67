// How the X server lays out the pixels of windows and pixmaps of one depth.
#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

// Our own pixels are 0x00RRGGBB.
struct ScreenFormat
{
    uint32_t bitsPerPixel;
    uint32_t linePadding;      // lines are multiples of this many bits
    uint32_t red, green, blue; // masks

    bool operator==(const ScreenFormat&) const = default;

    size_t Pitch(uint32_t width) const;
    uint32_t KeptBits() const; // of our pixels: 0xF8FCF8 where the screen has 5, 6 and 5

    void PackLine(const uint32_t* from, size_t width, uint8_t* to) const;
    void UnpackLine(const uint8_t* from, size_t width, uint32_t* to) const;
};

}
