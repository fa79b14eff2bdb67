// Brings raw images into the form that the converters take: unpacked, lines in their order, white-balanced.
// The camera's own buffer stays as it is.
#pragma once

#include "pictures/image_memory.h"
#include "renderer/conversion.h"

#include <array>
#include <vector>

namespace renderer {

// In which order a sensor reads its lines out.
enum class LineOrder : uint8_t
{
    Straight,
    BlocksFromBelow,      // the last block of lines comes first
    SplitBlocksFromBelow, // so do they, but half of each belongs to the image's lower part
    SplitBlocks,          // from above; half of each block belongs to the lower part
    Alternating,          // the upper and the lower half by turns
    AlternatingPairs      // the same with pairs of lines, the lower half first
};

// The line of the source that belongs at line y of the image. Lines left over by whole blocks keep their
// place.
int LineAsRead(LineOrder order, int linesPerBlock, int height, int y);

// Red, green and blue of the result, each made of red, green and blue in 32nds.
using BayerMatrix = std::array<std::array<int, 3>, 3>;

// Of 8-bit Bayer images, in place: the four samples of a cell count as one pixel, but each green keeps its
// own.
void CorrectBayerColors(const ConversionRequest& image, const BayerMatrix& matrix);

FirstRed FirstRedOf(uint32_t pixelType);

// Copies an image turned round, so that its mosaic begins with red, and lets the conversion turn it back. An
// odd last column or line, which has no partner, stays out.
void BeginWithRed(ConversionRequest& image, FirstRed red, std::vector<uint8_t>& copy);

class SourcePreparation
{
public:
    void UnpackTenBitPacked(ConversionRequest& image); // three 10-bit samples in 32 bits
    void UnpackGroups(ConversionRequest& image);       // whole bytes with two or four samples
    void FitDepth(ConversionRequest& image);           // samples of 10 and 12 bits as the target takes them
    void OrderLines(ConversionRequest& image, LineOrder order, int linesPerBlock);
    void BeginWithRed(ConversionRequest& image); // if it has 8 bits
    void WhiteBalance(ConversionRequest& image, const ColorGains& gains);

private:
    uint8_t* BufferFor(const ConversionRequest& image, size_t pitch);
    std::vector<uint8_t> m_buffers[2]; // a step reads one and writes the other
};

}
