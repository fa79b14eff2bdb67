/*
 * Checks CEdgeEnhancement against pixels worked out by hand and, on random images, against a plain
 * formula written out here. Image ties a buffer to the ConversionRequest that describes it: a test
 * fills the buffer, sets a factor or level, calls Apply on the request and reads the result from
 * the same buffer, since the filter works in place.
 */
#include "renderer/edge_enhancement.h"
#include "tests/inside/both_levels.h"

#include <gtest/gtest.h>
#include <vyra/vyra.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

namespace {

// An image that fills its memory, in a colour mode with so many bytes a pixel.
struct Image
{
    // The request points into `bytes`, so a copied Image would still filter the first one's
    // memory. Right and bottom name the last pixel inside.
    Image(int32_t width, int32_t height, uint32_t mode, uint32_t pixelBytes)
        : bytes(size_t(width) * height * pixelBytes)
    {
        request.target.width = width;
        request.target.height = height;
        request.target.pitch = width * pixelBytes;
        request.target.address = bytes.data();
        request.targetColorMode = mode;
        request.aoiRight = width - 1;
        request.aoiBottom = height - 1;
    }

    template <class Word>
    Word* As()
    {
        return reinterpret_cast<Word*>(bytes.data());
    }

    std::vector<uint8_t> bytes;
    renderer::ConversionRequest request;
};

TEST(EdgeEnhancement, LiftsAPointAndLowersItsNeighbours)
{
    // With factor 4 a pixel becomes (13 * itself - the sum of its 3x3 field) / 4. The point gives
    // (1820 - 940) / 4 = 220, each neighbour (1300 - 940) / 4 = 90. Index 33 is two pixels away
    // and 9 lies on the edge, so both keep 100.
    Image image(10, 10, 6, 1);
    std::memset(image.bytes.data(), 100, 100);
    image.bytes[55] = 140;
    CEdgeEnhancement filter;
    filter.SetFactor(4);
    EXPECT_EQ(filter.Apply(image.request), 0u);
    EXPECT_EQ(image.bytes[55], 220);
    for (int neighbour : {44, 45, 46, 54, 56, 64, 65, 66})
        EXPECT_EQ(image.bytes[neighbour], 90) << neighbour;
    EXPECT_EQ(image.bytes[33], 100);
    EXPECT_EQ(image.bytes[9], 100);
}

template <class Word>
void ExpectThePlainFormula(uint32_t mode, int channels, int maximum)
{
    constexpr int kWidth = 34, kHeight = 131; // two bands and a line
    const int pitch = kWidth * channels;
    std::vector<Word> before(pitch * kHeight);
    std::minstd_rand random;
    std::ranges::generate(before, [&] { return Word(random() % (maximum + 1)); });
    for (const uint8_t factor : {1, 2, 3, 9, 16, 31, 32}) {
        // The copy keeps the edge pixels as they were; sums read only `before`, so no finished
        // result enters its neighbour's.
        std::vector<Word> expected = before;
        for (int y = 1; y < kHeight - 1; ++y) {
            for (int at = y * pitch + channels; at < (y + 1) * pitch - channels; ++at) {
                int64_t value = (factor + 9) * before[at];
                for (const int line : {at - pitch, at, at + pitch})
                    value -= before[line - channels] + before[line] + before[line + channels];
                // The other cases multiply by a rounded-down reciprocal, which the filter must
                // match exactly: a flat 100 with factor 3 gives 300 * 21844 / 65536 = 99, not 100.
                const bool isExact = sizeof(Word) == 1 && std::has_single_bit(factor);
                value = isExact ? value / factor : value * ((65536 - factor) / factor) / 65536;
                expected[at] = Word(std::clamp<int64_t>(value, 0, maximum));
            }
        }
        WithAndWithoutAvx2([&] {
            Image image(kWidth, kHeight, mode, channels * sizeof(Word));
            std::ranges::copy(before, image.As<Word>());
            image.request.useOpenMp = factor == 9;
            CEdgeEnhancement filter;
            filter.SetFactor(factor);
            filter.Apply(image.request);
            EXPECT_TRUE(std::equal(expected.begin(), expected.end(), image.As<Word>()))
                << "mode " << mode << ", factor " << int{factor};
        });
    }
}

TEST(EdgeEnhancement, EqualsThePlainFormula)
{
    ExpectThePlainFormula<uint8_t>(VY_CM_MONO8, 1, 255);
    ExpectThePlainFormula<uint8_t>(VY_CM_RGB8_PACKED, 3, 255);
    ExpectThePlainFormula<uint8_t>(VY_CM_BGRA8_PACKED, 4, 255);
    ExpectThePlainFormula<uint16_t>(VY_CM_MONO16, 1, 65535);
    ExpectThePlainFormula<uint16_t>(VY_CM_BGR12_UNPACKED, 3, 4095);
}

TEST(EdgeEnhancement, WideSamplesStayInTheirRange)
{
    for (const auto& [mode, maximum] : {std::pair{34u, 1023}, {26u, 4095}, {28u, 65535}}) {
        Image image(3, 3, mode, 2);
        // The only inner pixel of a 3x3 image. For 1023 it comes to 11 * 1023 / 3, about 3750, and
        // has to stop at 1023, not at the limit of the 16-bit word.
        image.As<uint16_t>()[4] = static_cast<uint16_t>(maximum);
        CEdgeEnhancement filter;
        filter.SetFactor(3);
        filter.Apply(image.request);
        EXPECT_EQ(image.As<uint16_t>()[4], maximum) << mode;
    }
}

TEST(EdgeEnhancement, ChannelsDoNotMix)
{
    // One bright sample of the middle channel, then the same in a field of a 5-6-5 word.
    Image wide(10, 3, 1, 3);
    // Comes to (11 * 80 - 80) / 2 = 400, cut to 255, while neighbours in the same channel fall
    // below 0 and are cut to 0. So the total is 255.
    wide.bytes[30 + 3 * 4 + 1] = 80;
    CEdgeEnhancement filter;
    filter.SetFactor(2);
    filter.Apply(wide.request);
    EXPECT_EQ(std::accumulate(wide.bytes.begin(), wide.bytes.end(), 0), 255);

    Image packed(10, 3, 2, 2);
    // (11 * 10 - 10) / 2 = 50 still fits the six bits. The neighbour's negative result must end at
    // 0 without borrowing from the fields beside it.
    packed.As<uint16_t>()[10 + 4] = 10 << 5;
    filter.Apply(packed.request);
    EXPECT_EQ(packed.As<uint16_t>()[10 + 4], 50 << 5);
    EXPECT_EQ(packed.As<uint16_t>()[10 + 3], 0);
}

TEST(EdgeEnhancement, TooSmallAreasAndUnknownModesStay)
{
    CEdgeEnhancement filter;
    filter.SetLevel(1);
    for (const auto& [width, height, mode] : {std::tuple{2, 9, 6u}, {9, 2, 6u}, {9, 9, 32u}}) {
        Image image(width, height, mode, 1);
        std::iota(image.bytes.begin(), image.bytes.end(), 0);
        const auto before = image.bytes;
        filter.Apply(image.request);
        EXPECT_EQ(image.bytes, before);
    }
    // A refused factor leaves the one in force, here the 4 that SetLevel(1) chose.
    EXPECT_EQ(filter.SetFactor(33), 32u);
    EXPECT_EQ(filter.GetFactor(), 4);
}

}
