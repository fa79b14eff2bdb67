// Image memories of any format as pixels of the screen: parts of them, stretched, turned and mirrored.
#pragma once

#include "img/image_descriptor.h"
#include "img/memory_format.h"
#include "platform/desktop.h"

#include <cstdint>
#include <vector>

struct WindowPicture
{
    platform::Size size{};
    std::vector<uint32_t> pixels; // 0x00RRGGBB

    const uint32_t* Line(uint32_t y) const { return pixels.data() + size_t{y} * size.width; }
    uint32_t* Line(uint32_t y) { return pixels.data() + size_t{y} * size.width; }

    void Fill(platform::Size newSize, uint32_t color)
    {
        pixels.assign(size_t{newSize.width} * newSize.height, color);
        size = newSize;
    }
};

// Bits that a channel has beyond the 8 that are shown, if it takes a 16-bit word; else 0.
int SurplusBits(uint32_t pixelFormat);

// How an image comes to its target: the part of it that is seen, stretched to the target's size, then turned.
struct Placement
{
    platform::Rect source{};
    platform::Size target{};
    uint32_t turn = 0; // degrees clockwise
    bool upsideDown = false;
    platform::Size
        hidden{}; // the target's first columns and lines, which are left out; not when it is turned

    static Placement Whole(platform::Size image) { return {{0, 0, image.width, image.height}, image}; }
};

// Planes: which planes of a planar image are seen, VY_RENDER_PLANE_..., 0: all. Refuses formats that have no
// pixels to show.
int MakePicture(const ImageMemoryDescriptor& image, const Placement& placement, uint32_t planes,
                WindowPicture& picture);

void Stretch(const WindowPicture& from, platform::Size size, WindowPicture& to);

constexpr uint32_t kNoKeyColor = 0xFF000000; // equals no pixel

// Lays one over the other, or adds it; pixels of the key colour are transparent.
void DrawOver(WindowPicture& picture, const WindowPicture& over, platform::Point at, uint32_t keyColor,
              bool add = false);

// A key colour of the C interface, 0x00BBGGRR, as a pixel, and back.
constexpr uint32_t SwapRedAndBlue(uint32_t color)
{
    return (color & 0xFF00) | (color & 0xFF) << 16 | (color >> 16 & 0xFF);
}
