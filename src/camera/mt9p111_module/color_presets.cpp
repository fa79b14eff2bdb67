#include "camera/mt9p111_module/color_presets.h"

#include <algorithm>
#include <array>

namespace mt9p111 {

namespace {

constexpr uint32_t kBlocks[]{0x3640, 0x3680, 0x36C0, 0x3700, 0x3740};
constexpr uint32_t kBlockWords = 20;
constexpr uint32_t kCenter = 0x3782; // two words

// The maker's measurements. Of each preset only these values are known; the rest are 0.
struct Preset
{
    uint32_t id;
    std::array<uint16_t, std::size(kBlocks) * kBlockWords> blocks;
    std::array<uint16_t, 2> center;
};
constexpr Preset kPresets[]{
    {1, {0x00B0, 0x56CC, 0x5B71}, {0x0404, 0x04CC}},
    {2, {0x0150, 0x7D4D, 0x57D1}, {0x0418, 0x0508}},
    {4, {0x0130, 0x06EE, 0x70F1}, {0x0404, 0x0508}},
    {8, {0x0130, 0x074E, 0x7BD1}, {0x03A0, 0x0508}},
};

}

std::vector<Chip::Step> ColorPreset(uint32_t id)
{
    const auto preset = std::ranges::find(kPresets, id, &Preset::id);
    std::vector<Chip::Step> program;
    if (preset == std::end(kPresets))
        return program;
    for (uint32_t n = 0; n < preset->blocks.size(); ++n)
        program.push_back({kBlocks[n / kBlockWords] + 2 * (n % kBlockWords), preset->blocks[n]});
    for (uint32_t n = 0; n < preset->center.size(); ++n)
        program.push_back({kCenter + 2 * n, preset->center[n]});
    return program;
}

}
