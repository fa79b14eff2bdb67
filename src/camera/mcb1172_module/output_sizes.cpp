/*
 * Holds the constant table of image sizes and gives it out whole, or finds one row by the module's
 * code or by width and height. Both searches go through Find, which walks the rows in order. The
 * span and the pointers refer to the table itself, so they stay valid while the program runs and
 * must not be freed.
 */
#include "camera/mcb1172_module/output_sizes.h"

#include <algorithm>
#include <iterator>

namespace camera::mcb1172 {
namespace {

// clang-format off
constexpr OutputSize kSizes[]{
    {17,  288,  352, 20, false, true,  false, { 8,  8}, { 8,  8}, { 1,  2}, "288x352 (CIF Portrait)"},
    {18,  320,  240, 21, false, true,  false, { 8,  8}, { 8,  8}, { 1,  2}, "320x240 (QVGA)"},
    {16,  352,  288, 19, false, true,  false, { 8,  8}, { 8,  8}, { 1,  2}, "352x288 (CIF)"},
    {15,  400,  240, 18, false, true,  false, { 8,  8}, { 8,  8}, { 1,  2}, "400x240 (WQVGA)"},
    {14,  640,  360, 16, false, true,  false, { 8, 16}, { 8, 16}, { 1,  2}, "640x360 (VGA 16:9)"},
    {13,  640,  480, 15, false, true,  true,  {16, 32}, {16, 32}, { 8,  8}, "640x480 (VGA)"},
    {12,  800,  480, 14, false, true,  true,  {16, 32}, {16, 32}, { 8,  8}, "800x480 (WVGA)"},
    {11,  960,  480, 12, false, true,  true,  {16, 32}, {16, 32}, { 8,  8}, "960x480 (WVGA 2:1)"},
    { 9, 1280,  720, 11, true,  true,  true,  {32, 32}, { 8, 16}, { 8, 16}, "1280x720 (HD 16:9)"},
    { 8, 1280,  960, 10, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "1280x960 (1.2M 4:3)"},
    {20, 1600, 1200, 33, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "1600x1200 (UXGA)"},
    { 7, 1632, 1224,  9, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "1632x1224 (2M)"},
    { 6, 1920, 1080,  8, false, false, true,  { 0,  0}, { 8,  8}, { 8,  8}, "1920x1080 (HD 16:9)"},
    { 5, 2048, 1536,  6, false, false, true,  { 0,  0}, { 8, 16}, { 8, 16}, "2048x1536 (3M)"},
    { 4, 2592, 1944,  5, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "2592x1944 (5M)"},
    { 3, 3264, 1836,  3, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "3264x1836 (8M 16:9)"},
    { 2, 3264, 2176,  2, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "3264x2176 (8M 3:2)"},
    { 1, 3264, 2448,  1, false, false, true,  { 0,  0}, {16, 32}, {16, 32}, "3264x2448 (8M)"},
};
// clang-format on

const OutputSize* Find(auto matches)
{
    const OutputSize* found = std::ranges::find_if(kSizes, matches);
    // find_if gives the end of the table when no row matches; callers get null for that.
    return found == std::end(kSizes) ? nullptr : found;
}

}

std::span<const OutputSize> OutputSizes()
{
    return kSizes;
}

const OutputSize* FindByCode(uint8_t code)
{
    // Code and id are different columns: code 9 is 1632x1224, while the row with id 9 is 1280x720.
    return Find([&](const OutputSize& size) { return size.code == code; });
}

const OutputSize* FindBySize(uint32_t width, uint32_t height)
{
    // One side isn't enough: 1280 goes with 720 and with 960. The table's 16-bit sides are widened
    // to compare, so an argument above 65535 matches no row.
    return Find([&](const OutputSize& size) { return size.width == width && size.height == height; });
}

}
