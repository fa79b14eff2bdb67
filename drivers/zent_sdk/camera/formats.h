// The pixel formats that a simulated camera can send.
#pragma once

#include "drivers/zent_sdk/simulation.h"

#include <span>
#include <string_view>

namespace zent_sim {

enum class Packing
{
    Whole,   // a byte or two for each sample
    Stream,  // the samples' bits one after the other, the lowest first
    Grouped, // the upper 8 bits of 4 (or 2) samples, then a byte with their lower bits
    Word32,  // three samples of 10 bits in a word
};

struct Format
{
    std::string_view name;
    uint32_t id;
    // R, G, B, a (opaque) or Y (grey): the samples of a pixel, or with `mosaic` of a cell of 2 by 2 pixels.
    std::string_view samples;
    bool mosaic;
    int bits;
    Packing packing;

    bool IsProcessed() const { return !mosaic && samples != "Y"; }
    size_t LineBytes(int width) const;
    void EncodeLine(std::span<const Light> pixels, int y, uint8_t* line) const;
};

const Format& FormatNamed(std::string_view name); // throws Failure
const Format* FindFormat(uint32_t id);            // null: there is none
std::vector<std::string> FormatsOf(Model model);

}
