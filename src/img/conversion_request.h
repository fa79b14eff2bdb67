// One conversion job: where the raw image lies, and which memory receives it in which colour mode.
#pragma once

#include "img/image_descriptor.h"

#include <cstddef>
#include <cstdint>

namespace renderer {

enum Orientation : uint32_t
{
    BottomUp = 0x08,
    Mirrored = 0x80
};

enum TargetFlag : uint32_t
{
    RgbOrder = 0x80, // red in the first byte or word, in the highest bits of packed words
    Planar = 0x2000
};

enum ConvertFlag : uint32_t
{
    SkipHotPixels = 1,
    SkipWhiteBalance = 2,    // done by the camera
    ColorMeansGiven = 0x100, // red, green, blue means come from ChannelSums
    OverallMeanGiven = 0x200
};

enum class SourceClass : uint8_t
{
    None,
    Mono = 1,
    Bayer = 2,
    Other = 4 // YCbCr, JPEG
};

struct ConversionRequest
{
    uint8_t* sourceBuffer = nullptr;    // first sample of the area, which is all the source holds. Listed hot
                                        // pixels are repaired in place.
    size_t sourceDataSize = 0;          // readable bytes; of a JPEG frame its length
    size_t sourcePitch = 0;             // bytes from one source line to the next
    int32_t xPadding = 0, yPadding = 0; // for image slots and driver only, as extraDataWords
    uint32_t extraDataWords = 0;
    SourceClass sourceClass = SourceClass::None;
    uint32_t sourcePixelType = 0; // img::PixelType
    bool lumaFirst = false;       // order of YCbCr samples; sensors 76, 77, 118, 119, 522, 523
    ImageMemoryDescriptor target;
    uint32_t targetColorMode = 0; // base mode in the low 7 bits, and TargetFlag
    int32_t aoiLeft = 0, aoiTop = 0, aoiRight = -1, aoiBottom = -1; // inclusive
    uint32_t orientationFlags = 0;
    bool useOpenMp = false;
    bool linesAreOrdered = false; // not as the sensor reads them out, but from top to bottom

    int width() const { return int(uint32_t(aoiRight) - aoiLeft + 1); } // cameras may tell anything
    int height() const { return int(uint32_t(aoiBottom) - aoiTop + 1); }
    uint32_t baseMode() const { return targetColorMode & 0x7F; }
};

// What the camera summed up itself: six words in this order.
struct ChannelSums
{
    uint32_t luma, red, green, blue, lumaCount, colorCount;
};

}
