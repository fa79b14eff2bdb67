// How an image memory uses the bits of its pixels. It follows from the colour mode of the last image, and is
// stored in RAW files.
#pragma once

#include <cstdint>

// The name's first colour has the lowest address, or the lowest bits.
enum MemoryFormat : uint32_t
{
    kNoFormat = 0,  // it has held no image yet; taken like kBgrFormat
    kRgbFormat = 1, // laid out by the bits per pixel, as the next
    kBgrFormat = 2,
    kUyvyFormat = 3,  // luma from 16 to 235
    kGrey8Format = 5, // mono or raw
    kCbYCrYFormat = 6,
    kRgbyFormat = 7,
    kBgryFormat = 8,
    kRgb10PackedFormat = 9, // in 32 bits, as the next
    kBgr10PackedFormat = 10,
    kMono12Format = 11,
    kRaw12Format = 12,
    kRaw16Format = 14,
    kMono16Format = 15,
    kRgb12Format = 16, // a 16-bit word for each channel, as the next three
    kBgr12Format = 17,
    kRgba12Format = 18,
    kBgra12Format = 19,
    kPlanarFormat = 20,
    kMono10Format = 21,
    kRaw10Format = 22,
    kBgr10Format = 23, // a 16-bit word for each channel, as the next
    kRgb10Format = 24,
    kJpegFormat = 26,
};

// Plain grey, or colours of at most 8 bits: what every kind of file can hold.
constexpr bool IsPlainFormat(uint32_t format)
{
    return format <= kGrey8Format && format != kUyvyFormat;
}

constexpr bool IsRedFirstFormat(uint32_t format)
{
    return format == kRgbFormat || format == kRgbyFormat || format == kRgb10PackedFormat ||
           format == kRgb12Format || format == kRgba12Format || format == kRgb10Format;
}

int BitsInWord(uint32_t format); // of the formats with a 16-bit word for each sample; 0 for the others
bool IsGreyWordFormat(uint32_t format);

uint32_t PixelFormatOfColorMode(uint32_t colorMode); // kNoFormat for an unknown one
uint32_t ColorModeOfPixelFormat(uint32_t format);    // the first that has it; 0xFFFF: none

// How the bits of a pixel are used; follows from bits per pixel and format.
struct PixelLayout
{
    uint32_t bits = 0; // as bitmap files tell it: 24 and 32 also for 16 bits a channel
    bool grey = false; // 8 bits of brightness, no masks
    bool masked = false;
    uint32_t red = 0, green = 0, blue = 0;
};

PixelLayout GetPixelLayout(int32_t bitsPerPixel, uint32_t format);
