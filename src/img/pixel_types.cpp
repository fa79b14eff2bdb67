/*
 * Answers questions about pixel formats by finding a row of the table and reading its fields.
 * RowOf turns a colour mode or a mask bit into a row number, where 0 means not found. Row numbers
 * from callers go through TypeAt, which refuses 0 and those past the end. As row 0 holds zeros,
 * the result of a failed search can be used as an index without a check and yields 0.
 */
#include "img/pixel_types.h"

#include "img/color_mode_groups.h"
#include "img/pixel_type_table.h"
#include "oslib/one_of.h"

#include <iterator>

using namespace img;

namespace {

// Row numbers run to 67, the last of img::PixelType, so a new row needs an enumerator and a new
// count here.
static_assert(std::size(kPixelTypes) == 68);

const PixelTypeRow* TypeAt(uint32_t row)
{
    return row >= 1 && row < std::size(kPixelTypes) ? &kPixelTypes[row] : nullptr;
}

// The raw modes are settled first because several rows carry each of them, and the loop would stop
// at the first whatever the flag. For other modes the flag has no effect.
uint32_t RowOf(uint16_t colorMode, bool bayer)
{
    switch (colorMode) {
    case VY_CM_SENSOR_RAW8:
        return bayer ? BayerRG8 : Raw8;
    case VY_CM_SENSOR_RAW10:
        return bayer ? BayerRG10 : Raw10;
    case VY_CM_SENSOR_RAW12:
        return bayer ? BayerRG12 : Raw12;
    case VY_CM_SENSOR_RAW16:
        return bayer ? BayerRG16 : Raw16;
    }
    for (uint32_t row = 1; row < std::size(kPixelTypes); ++row) {
        // Without the first test, 0xFFFF would match row 35, which has no colour mode.
        if (colorMode != kNoColorMode && kPixelTypes[row].colorMode == colorMode)
            return row;
    }
    return 0;
}

uint32_t RowOf(uint64_t pixelType)
{
    for (uint32_t row = 1; row < std::size(kPixelTypes); ++row) {
        // Takes exactly one format's bit: a mask of several matches no row.
        if (pixelType != 0 && kPixelTypes[row].bit == pixelType)
            return row;
    }
    return 0;
}

// For modes that no camera delivers, the format that is stored alike.
uint32_t RowStoredLike(uint16_t colorMode)
{
    if (colorMode == VY_SET_CM_UYVY_MONO || colorMode == VY_SET_CM_UYVY_BAYER)
        return RowOf(VY_CM_UYVY_PACKED, false);
    // The flag can be false, as the raw and the Bayer row of a mode have the same sizes.
    return RowOf(static_cast<uint16_t>(StoredLike(colorMode)), false);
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
    *pixelType = kPixelTypes[RowOf(colorMode, bayer)].bit;
    return *pixelType != 0;
}

bool ColorModeMatchesPixelTypeMask(uint16_t colorMode, bool bayer, uint64_t mask)
{
    return (kPixelTypes[RowOf(colorMode, bayer)].bit & mask) != 0;
}

bool ColorModeOfPixelTypeIndex(uint32_t row, uint16_t* colorMode)
{
    const PixelTypeRow* type = TypeAt(row);
    *colorMode = type ? type->colorMode : kNoColorMode;
    // Also true for a format without a colour mode, such as row 35, with 0xFFFF written.
    return type != nullptr;
}

uint64_t PixelTypeOfIndex(uint32_t row)
{
    const PixelTypeRow* type = TypeAt(row);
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
    const PixelTypeRow* type = TypeAt(row);
    *contained = type && (type->bit & mask) != 0;
    return type != nullptr;
}

bool IsRawPixelType(uint32_t row)
{
    using namespace img;
    return IsOneOf(
        row, {Raw8, Raw10, Raw10p32, Raw12, Raw16, BayerRG8, BayerRG10, BayerRG10p32, BayerRG12, BayerRG16});
}

const char* PixelTypeName(uint64_t pixelType)
{
    const uint32_t row = RowOf(pixelType);
    return row ? kPixelTypes[row].name : "Error: Unknown pixeltype!";
}

bool PixelTypeBytesPerPixel(uint32_t row, uint8_t* bytes)
{
    const PixelTypeRow* type = TypeAt(row);
    *bytes = type && type->IsPlain() ? type->PixelBytes() : 0;
    return *bytes != 0;
}

bool PixelTypeBitsPerPixel(uint32_t row, uint8_t* bits)
{
    const PixelTypeRow* type = TypeAt(row);
    *bits = type && type->IsPlain() ? type->bits : 0;
    return *bits != 0;
}

bool PixelTypeBitsOfType(uint64_t pixelType, uint8_t* bits)
{
    *bits = kPixelTypes[RowOf(pixelType)].bits;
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
    const PixelTypeRow* type = TypeAt(row);
    if (!type || type->pixelsPerUnit == 0)
        return false;
    // Widened before adding, so the sum cannot wrap at 32 bits.
    const uint64_t columns = uint64_t{width} + extraColumns;
    const uint64_t lines = uint64_t{height} + extraLines;
    if (type->IsPlain()) {
        const uint64_t pitch = columns * type->PixelBytes();
        *size = {pitch * lines, static_cast<uint32_t>(pitch), static_cast<uint32_t>(pitch * lineFactor)};
        return true;
    }
    const uint64_t unit = type->unitBytes;
    // Packed pixels are counted over the whole image, not line by line. 5 columns and 3 lines of
    // Mono10p make 15 * 5 / 4 = 18 bytes, which are then rounded up to 4 units, 20 bytes.
    const uint64_t bytes = columns * lines * unit / type->pixelsPerUnit;
    *size = {(bytes + unit - 1) / unit * unit, 0, 0};
    return true;
}
