#pragma once
#include "device/memory/image_descriptor.h"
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
    RgbOrder = 0x80,
    Planar = 0x2000
};
enum ConvertFlag : uint32_t
{
    SkipHotPixels = 1,
    SkipWhiteBalance = 2,
    ColorMeansGiven = 0x100,
    OverallMeanGiven = 0x200
};
enum class SourceClass : uint8_t
{
    None,
    Mono = 1,
    Bayer = 2,
    Other = 4
};
struct ConversionRequest
{
    uint8_t* sourceBuffer = nullptr;    // first sample of the area, which is all the source holds; source
                                        // preparation corrects it in place
    size_t sourceDataSize = 0;          // readable bytes; of a JPEG frame its length
    size_t sourcePitch = 0;             // BYTES from one source line to the next
    int32_t xPadding = 0, yPadding = 0; // for slots and driver only, as extraDataWords
    uint32_t extraDataWords = 0;
    SourceClass sourceClass = SourceClass::None;
    uint32_t sourcePixelType = 0; // row of PixelTypeTable
    bool lumaFirst = false;       // YCbCr order; sensors 76, 77, 118, 119, 522, 523
    ImageMemoryDescriptor target; // width, height, bitsPerPixel, pitch, address
    uint32_t targetColorMode = 0; // low 7 bits: base mode; TargetFlag
    int32_t aoiLeft = 0, aoiTop = 0, aoiRight = -1, aoiBottom = -1; // inclusive
    uint32_t orientationFlags = 0;
    bool useOpenMp = false;
    int width() const { return aoiRight - aoiLeft + 1; }
    int height() const { return aoiBottom - aoiTop + 1; }
    uint32_t baseMode() const { return targetColorMode & 0x7F; }
};
struct ChannelSums
{
    uint32_t luma, red, green, blue, lumaCount, colorCount;
}; // from the camera: six words in this order
}
