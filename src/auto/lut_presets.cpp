// Tone curves that come with the library.
#include "auto/lut.h"

#include "base/errors.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

// Pieces between neighbouring nodes. Node k stands for the input k / 32, so node 0 is the input 0
// and node 32 the input 1.
constexpr int kPieces = 32;

// A curve's heights at both sides of its 33 nodes, which differ only where it jumps.
struct Nodes
{
    std::array<double, kPieces + 1> left{}, right{};
};

// False colours by node; x repeats a height, a bar separates the two sides of a jump.
struct ColorPreset
{
    // Each string has to add up to 33 nodes, the size of the arrays that ReadNodes fills: ten
    // single heights and 1x23 do.
    const char *red, *green, *blue;
};

constexpr int32_t kFirstColorPreset = 2;
// CurvesOf finds a row by its position: the first belongs to preset 2, the sixth to preset 7. A
// row put in between would renumber those behind it.
constexpr ColorPreset kColorPresets[] = {
    {"0 .1 .2 .3 .4 .5 .6 .7 .8 .9 1x23", "0x12 .1 .2 .3 .4 .5 .6 .7 .8 .9 1x12",
     "0x23 .1 .2 .3 .4 .5 .6 .7 .8 .9 1"},
    {"0 .0625 .125 .1875 .25 .3125 .375 .4375 .5 .5625 .625 .6875 .75 .8125 .875 .9375 1x17",
     "0x18 .143 .286 .429 .571 .714 .857 1x9",
     "0 .0625 .125 .1875 .25 .3125 .375 .4375 .5x2 .4375 .375 .3125 .25 .1875 .125 .0625 "
     "0x9 .143 .286 .429 .571 .714 .857 1"},
    {"0 .143 .286 .429 .571 .714 .857 1x18 .971 .941 .912 .883 .853 .824 .794 .765",
     "0x9 .143 .286 .429 .571 .714 .857 1x10 .909 .819 .728 .637 .547 .456 .366 .275",
     "0x18 .143 .286 .429 .571 .714 .857 1x9"},
    {"0x12 .2 .4 .6 .8 1x17",
     "0x6 .182 .364 .546 .728 .91 .925 .94 .955 .97 .985 1 .8 .6 .4 .2 0x7 .2 .4 .6 .8 1",
     "0 .2 .4 .6 .8 1x2 .8 .6 .4 .2 0x12 .2 .4 .6 .8 1x6"},
    {".25 .313 .375 .438 .5 .375 .25 .125 0x9 .25 .5 .75 1x13",
     "0x9 .157 .313 .47 .627 .69 .754 .818 .882 .911 .941 .971 1 .875 .75 .625 .5 .375 .25 .125 0 "
     ".2 .4 .6 .8",
     ".25 .313 .375 .438 .5 .563 .625 .688 .75 .719 .689 .658 .627 .47 .314 .157 0x13 .2 .4 .6 .8"},
    {".745 .652 .558 .465 .372 .278 .185 .091 0x9|.275 .366 .456 .547 .637 .728 .819 .909 1x9",
     ".745 .652 .558 .465 .372 .278 .185 .091 0x17 .091 .185 .278 .372 .465 .558 .652 .745",
     "1x9 .909 .819 .728 .637 .547 .456 .366 .275|0x9 .091 .185 .278 .372 .465 .558 .652 .745"},
};

// Heights are written as hundredths and the like: whole digits, so every locale reads them alike.
double ReadHeight(const char** text)
{
    char* end = nullptr;
    // Base 10 makes the number end at the x of 0x12, which another base could take for
    // hexadecimal. For .143 there are no digits yet, so the end stays at the point.
    double height = double(std::strtol(*text, &end, 10));
    if (*end == '.') {
        const char* const digits = end + 1;
        const long fraction = std::strtol(digits, &end, 10);
        long scale = 1;
        // The scale follows the number of digits, not the value, so leading zeros count: .0625
        // gives 625 / 10000.
        for (const char* digit = digits; digit < end; ++digit)
            scale *= 10;
        height = double(fraction) / double(scale);
    }
    *text = end;
    return height;
}

Nodes ReadNodes(const char* text)
{
    Nodes nodes;
    for (size_t node = 0; *text;) {
        const bool isJump = *text == '|';
        // The space has to go first, or ReadHeight would find neither a digit nor a point at the
        // start of " .1".
        if (isJump || *text == ' ')
            ++text;
        const double height = ReadHeight(&text);
        long count = 1;
        if (*text == 'x') {
            char* end = nullptr;
            count = std::strtol(text + 1, &end, 10);
            text = end;
        }
        if (isJump) {
            // A height behind a bar belongs to the node just written and replaces only its right
            // side. In .275|0x9 node 16 keeps .275 on the left and gets 0 on the right; the other
            // eight zeros fill nodes 17 to 24.
            nodes.right[node - 1] = height;
            --count;
        }
        for (; count > 0; --count, ++node)
            nodes.left[node] = nodes.right[node] = height;
    }
    return nodes;
}

Nodes Calculate(auto height)
{
    Nodes nodes;
    // Only the upper end is limited, as none of the lines in CurvesOf falls below 0. With slope 8
    // the curve reaches 1 at node 4 and stays there.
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
    case 0:
        return alike(line(1));
    case 1:
        return alike(line(-1, 1));
    case 8:
        return {line(1, 0.118), line(1, 0.059), line(1)};
    case 9:
        return {line(1), line(0), line(0)};
    case 10:
        return {line(0), line(1), line(0)};
    case 11:
        return {line(0), line(0), line(1)};
    case 12:
        return alike(line(2));
    case 13:
        return alike(line(4));
    case 14:
        return alike(line(8));
    default: {
        // Presets 2 to 7 get here; BuildPresetLut has refused numbers outside 0 to 14, which would
        // miss the table.
        const ColorPreset& colors = kColorPresets[preset - kFirstColorPreset];
        return {ReadNodes(colors.red), ReadNodes(colors.green), ReadNodes(colors.blue)};
    }
    }
}

}

int BuildPresetLut(int32_t preset, LutDefinition* definition)
{
    if (!definition)
        return kFailure;
    if (preset < 0 || preset > 14)
        return kInvalidParameter;
    *definition = {};
    const auto curves = CurvesOf(preset);
    // A piece starts at the right side of its first node and ends at the left side of the next,
    // which keeps jumps sharp: in the red curve of preset 7, piece 15 ends at 0 and piece 16
    // starts at .275.
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < kPieces; ++k)
            definition->points[channel][k] = {curves[channel].right[k], curves[channel].left[k + 1]};
    // These are the presets for which CurvesOf uses alike, so a new one with three equal curves
    // has to be added here too.
    definition->equal = preset <= 1 || preset >= 12;
    return kSuccess;
}
