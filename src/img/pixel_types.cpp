#include "img/pixel_types.h"

#include "img/color_mode_groups.h"

#include <iterator>

namespace {

struct PixelType
{
    const char* name;
    uint16_t colorMode;
    uint8_t bits;          // of one pixel in memory; 0 for packed formats
    uint8_t memoryBytes;   // where a pixel takes more room than its data, else 0
    uint8_t unitBytes;     // of one pixel, or of several that are packed together
    uint8_t pixelsPerUnit; // 0: no image has this format
    uint64_t bit;          // the format in pixel-type masks

    bool IsPlain() const { return pixelsPerUnit == 1; }
    uint8_t PixelBytes() const { return memoryBytes ? memoryBytes : unitBytes; }
};

constexpr uint16_t kNone = 0xFFFF;

// clang-format off
constexpr PixelType kTypes[] = {
    {"Pixeltype_Invalid", kNone, 0, 0, 0, 0, 0},
    {"Pixeltype_Mono8", 6, 8, 0, 1, 1, 1ull << 0},
    {"Pixeltype_Mono10", 34, 16, 0, 2, 1, 1ull << 2},
    {"Pixeltype_Mono12", 26, 16, 0, 2, 1, 1ull << 4},
    {"Pixeltype_Mono16", 28, 16, 0, 2, 1, 1ull << 6},
    {"Pixeltype_BayerRG8", 11, 8, 0, 1, 1, 1ull << 8},
    {"Pixeltype_BayerRG10", 33, 16, 0, 2, 1, 1ull << 12},
    {"Pixeltype_BayerRG12", 27, 16, 0, 2, 1, 1ull << 16},
    {"Pixeltype_RGB8", 129, 24, 0, 3, 1, 1ull << 19},
    {"Pixeltype_BGR8", 1, 24, 0, 3, 1, 1ull << 20},
    {"Pixeltype_RGB8a32", 128, 32, 4, 3, 1, 1ull << 21},
    {"Pixeltype_BGR8a32", 0, 32, 4, 3, 1, 1ull << 22},
    {"Pixeltype_RGB10", 163, 48, 0, 6, 1, 1ull << 23},
    {"Pixeltype_BGR10", 35, 48, 0, 6, 1, 1ull << 24},
    {"Pixeltype_RGB12", 158, 48, 0, 6, 1, 1ull << 25},
    {"Pixeltype_BGR12", 30, 48, 0, 6, 1, 1ull << 26},
    {"Pixeltype_BGR10p32", 25, 32, 0, 4, 1, 1ull << 28},
    {"Pixeltype_YUV422_8", 12, 16, 0, 2, 1, 1ull << 30},
    {"Pixeltype_RGB8Planar", 8321, 24, 0, 3, 1, 1ull << 32},
    {"Pixeltype_RGB12a64", 159, 64, 8, 6, 1, 1ull << 36},
    {"Pixeltype_BGR12a64", 31, 64, 8, 6, 1, 1ull << 37},
    {"Pixeltype_JPEG", 32, 24, 0, 3, 1, 1ull << 38},
    {"Pixeltype_Raw10p32", 33, 0, 0, 4, 3, 1ull << 49},
    {"Pixeltype_BayerRG10p32", 33, 0, 0, 4, 3, 1ull << 50},
    {"Pixeltype_Raw16", 29, 16, 0, 2, 1, 1ull << 51},
    {"Pixeltype_BayerRG16", 29, 16, 0, 2, 1, 1ull << 52},
    {"Pixeltype_RGBY8", 152, 32, 0, 4, 1, 1ull << 53},
    {"Pixeltype_BGRY8", 24, 32, 0, 4, 1, 1ull << 54},
    {"Pixeltype_Raw8", 11, 8, 0, 1, 1, 1ull << 55},
    {"Pixeltype_Raw10", 33, 16, 0, 2, 1, 1ull << 56},
    {"Pixeltype_Raw12", 27, 16, 0, 2, 1, 1ull << 57},
    {"Pixeltype_RGB10p32", 153, 32, 0, 4, 1, 1ull << 59},
    {"Pixeltype_YCbCr422_8", 23, 16, 0, 2, 1, 1ull << 60},
    {"Pixeltype_BGR555p16", 3, 16, 0, 2, 1, 1ull << 61},
    {"Pixeltype_BGR565p", 2, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerRG10p", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerRG12p", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_Mono10p", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_Mono12p", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_RGBa10", kNone, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_RGBa12", kNone, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_BGRa10", kNone, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_BGRa12", kNone, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_BayerBG10p", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerBG12p", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGB10p", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGB12p", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGR10p", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGR12p", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGR8", kNone, 8, 0, 1, 1, 1ull << 63},
    {"Pixeltype_BayerGR10", kNone, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerGR12", kNone, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerGB8", kNone, 8, 0, 1, 1, 1ull << 63},
    {"Pixeltype_BayerGB10", kNone, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerGB12", kNone, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerBG8", kNone, 8, 0, 1, 1, 1ull << 63},
    {"Pixeltype_BayerBG10", kNone, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerBG12", kNone, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerRG10g40ORX", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGB10g40ORX", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGR10g40ORX", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerBG10g40ORX", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerRG12g24ORX", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGB12g24ORX", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGR12g24ORX", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerBG12g24ORX", kNone, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_Mono10g40ORX", kNone, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_Mono12g24ORX", kNone, 0, 0, 3, 2, 1ull << 63},
};
// clang-format on
static_assert(std::size(kTypes) == 68);

const PixelType* TypeAt(uint32_t row)
{
    return row >= 1 && row < std::size(kTypes) ? &kTypes[row] : nullptr;
}

uint32_t RowOf(uint16_t colorMode, bool bayer)
{
    switch (colorMode) {
    case VY_CM_SENSOR_RAW8:
        return bayer ? img::BayerRG8 : img::Raw8;
    case VY_CM_SENSOR_RAW10:
        return bayer ? img::BayerRG10 : img::Raw10;
    case VY_CM_SENSOR_RAW12:
        return bayer ? img::BayerRG12 : img::Raw12;
    case VY_CM_SENSOR_RAW16:
        return bayer ? img::BayerRG16 : img::Raw16;
    }
    for (uint32_t row = 1; row < std::size(kTypes); ++row) {
        if (colorMode != kNone && kTypes[row].colorMode == colorMode)
            return row;
    }
    return 0;
}

uint32_t RowOf(uint64_t pixelType)
{
    for (uint32_t row = 1; row < std::size(kTypes); ++row) {
        if (pixelType != 0 && kTypes[row].bit == pixelType)
            return row;
    }
    return 0;
}

// For modes that no camera delivers, the format that is stored alike.
uint32_t RowStoredLike(uint16_t colorMode)
{
    if (colorMode == VY_SET_CM_UYVY_MONO || colorMode == VY_SET_CM_UYVY_BAYER)
        return RowOf(VY_CM_UYVY_PACKED, false);
    return RowOf(static_cast<uint16_t>(img::StoredLike(colorMode)), false);
}

}

bool PixelTypeIndexOfColorMode(uint16_t colorMode, bool bayer, uint32_t* row)
{
    *row = RowOf(colorMode, bayer);
    return *row != 0;
}

bool PixelTypeOfColorMode(uint16_t colorMode, bool bayer, uint64_t* pixelType)
{
    if (!pixelType)
        return false;
    *pixelType = kTypes[RowOf(colorMode, bayer)].bit;
    return *pixelType != 0;
}

bool ColorModeMatchesPixelTypeMask(uint16_t colorMode, bool bayer, uint64_t mask)
{
    return (kTypes[RowOf(colorMode, bayer)].bit & mask) != 0;
}

bool ColorModeOfPixelTypeIndex(uint32_t row, uint16_t* colorMode)
{
    const PixelType* type = TypeAt(row);
    *colorMode = type ? type->colorMode : kNone;
    return type != nullptr;
}

uint64_t PixelTypeOfIndex(uint32_t row)
{
    const PixelType* type = TypeAt(row);
    return type ? type->bit : 0;
}

bool FindPixelTypeIndex(uint64_t pixelType, uint32_t* row)
{
    if (!row)
        return false;
    *row = RowOf(pixelType);
    return *row != 0;
}

bool PixelTypeIndexInMask(uint32_t row, uint64_t mask, uint32_t* contained)
{
    const PixelType* type = TypeAt(row);
    *contained = type && (type->bit & mask) != 0;
    return type != nullptr;
}

const char* PixelTypeName(uint64_t pixelType)
{
    const uint32_t row = RowOf(pixelType);
    return row ? kTypes[row].name : "Error: Unknown pixeltype!";
}

bool PixelTypeBytesPerPixel(uint32_t row, uint8_t* bytes)
{
    const PixelType* type = TypeAt(row);
    *bytes = type && type->IsPlain() ? type->PixelBytes() : 0;
    return *bytes != 0;
}

bool PixelTypeBitsPerPixel(uint32_t row, uint8_t* bits)
{
    const PixelType* type = TypeAt(row);
    *bits = type && type->IsPlain() ? type->bits : 0;
    return *bits != 0;
}

bool PixelTypeBitsOfType(uint64_t pixelType, uint8_t* bits)
{
    *bits = kTypes[RowOf(pixelType)].bits;
    return *bits != 0;
}

bool BytesPerPixelOfColorMode(uint16_t colorMode, uint8_t* bytes)
{
    return PixelTypeBytesPerPixel(RowStoredLike(colorMode), bytes);
}

bool BitsPerPixelOfColorMode(uint16_t colorMode, uint8_t* bits)
{
    return PixelTypeBitsPerPixel(RowStoredLike(colorMode), bits);
}

bool PixelTypeImageSize(uint32_t width, uint32_t height, uint32_t row, uint32_t extraColumns,
                        uint32_t extraLines, uint32_t lineFactor, PixelTypeSize* size)
{
    const PixelType* type = TypeAt(row);
    if (!type || type->pixelsPerUnit == 0)
        return false;
    const uint64_t columns = uint64_t{width} + extraColumns;
    const uint64_t lines = uint64_t{height} + extraLines;
    if (type->IsPlain()) {
        const uint64_t pitch = columns * type->PixelBytes();
        *size = {pitch * lines, static_cast<uint32_t>(pitch), static_cast<uint32_t>(pitch * lineFactor)};
        return true;
    }
    const uint64_t unit = type->unitBytes;
    const uint64_t bytes = columns * lines * unit / type->pixelsPerUnit;
    *size = {(bytes + unit - 1) / unit * unit, 0, 0};
    return true;
}
