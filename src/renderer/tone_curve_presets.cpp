// Tone curves that come with the library.
#include "renderer/tone_curve.h"

#include "base/errors.h"

#include <algorithm>
#include <array>
#include <optional>

namespace {

constexpr int kPieces = 32;

// A curve's heights at both sides of its 33 nodes, which differ only where it jumps.
struct Nodes
{
    std::array<double, kPieces + 1> left{}, right{};
};

struct DrawnCurve
{
    std::array<double, kPieces + 1> heights;
    std::optional<double> afterJump = {}; // at the node in the middle
};

// False colours: red, green and blue of each.
constexpr int32_t kFirstColorPreset = 2, kTintedPreset = 8;
// clang-format off
constexpr DrawnCurve kColorPresets[][3] = {
    {{{0, .1, .2, .3, .4, .5, .6, .7, .8, .9, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
       1, 1, 1, 1}},
     {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .1, .2, .3, .4, .5, .6, .7, .8, .9, 1, 1, 1, 1, 1, 1, 1, 1,
       1, 1, 1, 1}},
     {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .1, .2, .3, .4, .5, .6, .7,
       .8, .9, 1}}},

    {{{0, .0625, .125, .1875, .25, .3125, .375, .4375, .5, .5625, .625, .6875, .75, .8125, .875, .9375,
       1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
     {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .143, .286, .429, .571, .714, .857, 1, 1,
       1, 1, 1, 1, 1, 1, 1}},
     {{0, .0625, .125, .1875, .25, .3125, .375, .4375, .5, .5, .4375, .375, .3125, .25, .1875, .125,
       .0625, 0, 0, 0, 0, 0, 0, 0, 0, 0, .143, .286, .429, .571, .714, .857, 1}}},

    {{{0, .143, .286, .429, .571, .714, .857, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
       .971, .941, .912, .883, .853, .824, .794, .765}},
     {{0, 0, 0, 0, 0, 0, 0, 0, 0, .143, .286, .429, .571, .714, .857, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
       .909, .819, .728, .637, .547, .456, .366, .275}},
     {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .143, .286, .429, .571, .714, .857, 1, 1,
       1, 1, 1, 1, 1, 1, 1}}},

    {{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .2, .4, .6, .8, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
       1, 1}},
     {{0, 0, 0, 0, 0, 0, .182, .364, .546, .728, .91, .925, .94, .955, .97, .985, 1, .8, .6, .4, .2, 0,
       0, 0, 0, 0, 0, 0, .2, .4, .6, .8, 1}},
     {{0, .2, .4, .6, .8, 1, 1, .8, .6, .4, .2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .2, .4, .6, .8, 1,
       1, 1, 1, 1, 1}}},

    {{{.25, .313, .375, .438, .5, .375, .25, .125, 0, 0, 0, 0, 0, 0, 0, 0, 0, .25, .5, .75, 1, 1, 1, 1,
       1, 1, 1, 1, 1, 1, 1, 1, 1}},
     {{0, 0, 0, 0, 0, 0, 0, 0, 0, .157, .313, .47, .627, .69, .754, .818, .882, .911, .941, .971, 1,
       .875, .75, .625, .5, .375, .25, .125, 0, .2, .4, .6, .8}},
     {{.25, .313, .375, .438, .5, .563, .625, .688, .75, .719, .689, .658, .627, .47, .314, .157, 0, 0,
       0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, .2, .4, .6, .8}}},

    {{{.745, .652, .558, .465, .372, .278, .185, .091, 0, 0, 0, 0, 0, 0, 0, 0, 0, .366, .456, .547,
       .637, .728, .819, .909, 1, 1, 1, 1, 1, 1, 1, 1, 1}, .275},
     {{.745, .652, .558, .465, .372, .278, .185, .091, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
       0, .091, .185, .278, .372, .465, .558, .652, .745}},
     {{1, 1, 1, 1, 1, 1, 1, 1, 1, .909, .819, .728, .637, .547, .456, .366, .275, 0, 0, 0, 0, 0, 0, 0,
       0, .091, .185, .278, .372, .465, .558, .652, .745}, 0}},
};
// clang-format on

Nodes NodesOf(const DrawnCurve& curve)
{
    Nodes nodes{curve.heights, curve.heights};
    if (curve.afterJump)
        nodes.right[kPieces / 2] = *curve.afterJump;
    return nodes;
}

Nodes Calculate(auto height)
{
    Nodes nodes;
    for (int node = 0; node <= kPieces; ++node)
        nodes.left[node] = nodes.right[node] = std::min(1.0, height(node / double{kPieces}));
    return nodes;
}

std::array<Nodes, 3> CurvesOf(int32_t preset)
{
    const auto line = [](double slope, double start = 0) {
        return Calculate([=](double input) { return input * slope + start; });
    };
    const auto alike = [](const Nodes& curve) { return std::array{curve, curve, curve}; };
    switch (preset) {
    case VY_LUT_PRESET_IDENTITY:
        return alike(line(1));
    case VY_LUT_PRESET_NEGATIVE:
        return alike(line(-1, 1));
    case kTintedPreset:
        return {line(1, 0.118), line(1, 0.059), line(1)};
    case VY_LUT_PRESET_ONLY_RED:
        return {line(1), line(0), line(0)};
    case VY_LUT_PRESET_ONLY_GREEN:
        return {line(0), line(1), line(0)};
    case VY_LUT_PRESET_ONLY_BLUE:
        return {line(0), line(0), line(1)};
    case VY_LUT_PRESET_TIMES_2:
        return alike(line(2));
    case VY_LUT_PRESET_TIMES_4:
        return alike(line(4));
    case VY_LUT_PRESET_TIMES_8:
        return alike(line(8));
    default: {
        const auto& [red, green, blue] = kColorPresets[preset - kFirstColorPreset];
        return {NodesOf(red), NodesOf(green), NodesOf(blue)};
    }
    }
}

}

int BuildPresetLut(int32_t preset, LutDefinition* definition)
{
    if (!definition)
        return kFailure;
    if (preset < 0 || preset > VY_LUT_PRESET_TIMES_8)
        return kInvalidParameter;
    *definition = {};
    const auto curves = CurvesOf(preset);
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < kPieces; ++k)
            definition->points[channel][k] = {curves[channel].right[k], curves[channel].left[k + 1]};
    definition->equal = preset <= VY_LUT_PRESET_NEGATIVE || preset >= VY_LUT_PRESET_TIMES_2;
    return kSuccess;
}
