// The pixel formats that the library knows, with their sizes and their bits in pixel-type masks.
#pragma once

#include <cstdint>

namespace img {

// Rows of the table that code has to tell apart.
enum PixelType : uint32_t
{
    Mono8 = 1,
    Mono10 = 2,
    Mono12 = 3,
    BayerRG8 = 5,
    BayerRG10 = 6,
    BayerRG12 = 7,
    RGB8 = 8,
    BGR8 = 9,
    RGBa8 = 10,
    BGRa8 = 11,
    RGB10 = 12,
    BGR10 = 13,
    RGB12 = 14,
    BGR12 = 15,
    BGR10p32 = 16,
    BGR12a64 = 20,
    Jpeg = 21,
    Raw10p32 = 22,
    BayerRG10p32 = 23,
    Raw16 = 24,
    BayerRG16 = 25,
    Raw8 = 28,
    Raw10 = 29,
    Raw12 = 30,
    RGB10p32 = 31,
    YCbCr422 = 32,

    // What cameras of the Zent SDK send besides, up to the last.
    BayerRG10p = 35, // packed: the samples' bits one after the other, like all with a p at the end
    BayerRG12p,
    Mono10p,
    Mono12p,
    RGBa10,
    RGBa12,
    BGRa10,
    BGRa12,
    BayerBG10p,
    BayerBG12p,
    BayerGB10p,
    BayerGB12p,
    BayerGR10p,
    BayerGR12p,
    BayerGR8,
    BayerGR10,
    BayerGR12,
    BayerGB8,
    BayerGB10,
    BayerGB12,
    BayerBG8,
    BayerBG10,
    BayerBG12,
    BayerRG10g40, // packed: the upper 8 bits of four samples, then a byte with the lower ones
    BayerGB10g40,
    BayerGR10g40,
    BayerBG10g40,
    BayerRG12g24, // packed: likewise two samples
    BayerGB12g24,
    BayerGR12g24,
    BayerBG12g24,
    Mono10g40,
    Mono12g24
};

}

// Rows 1 to 67 of the table are formats. A colour mode of the C interface (VY_CM_...) can stand for two of
// them; the Bayer flag, and for raw 10 bits the packed switch, select one. Functions answer false when there
// is no such format; what they write then is 0 unless stated.

bool PixelTypeIndexOfColorMode(uint16_t colorMode, bool bayer, uint32_t* row);
bool PixelTypeOfColorMode(uint16_t colorMode, bool bayer, uint64_t* pixelType);
bool ColorModeMatchesPixelTypeMask(uint16_t colorMode, bool bayer, uint64_t mask);
bool ColorModeOfPixelTypeIndex(uint32_t row, uint16_t* colorMode); // 0xFFFF: no colour mode

uint64_t PixelTypeOfIndex(uint32_t row); // its bit; 0: no such format
bool FindPixelTypeIndex(uint64_t pixelType, uint32_t* row);
bool PixelTypeIndexInMask(uint32_t row, uint64_t mask, uint32_t* contained);
bool IsRawPixelType(uint32_t row); // of those that cameras with our own drivers send
const char* PixelTypeName(uint64_t pixelType);

// Of one pixel in memory. Packed formats have neither.
bool PixelTypeBytesPerPixel(uint32_t row, uint8_t* bytes);
bool PixelTypeBitsPerPixel(uint32_t row, uint8_t* bits);
bool PixelTypeBitsOfType(uint64_t pixelType, uint8_t* bits);
bool BytesPerPixelOfColorMode(uint16_t colorMode, uint8_t* bytes);
bool BitsPerPixelOfColorMode(uint16_t colorMode, uint8_t* bits);

struct PixelTypeSize
{
    uint64_t size;  // bytes of the image
    uint32_t pitch; // bytes of a line; 0 for packed formats, like block
    uint32_t block; // pitch * lineFactor
};

// Writes nothing when it answers false.
bool PixelTypeImageSize(uint32_t width, uint32_t height, uint32_t row, uint32_t extraColumns,
                        uint32_t extraLines, uint32_t lineFactor, PixelTypeSize* size);
