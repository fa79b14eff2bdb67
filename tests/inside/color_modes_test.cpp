#include "renderer/color_modes.h"

#include <gtest/gtest.h>

#include <array>

namespace {

constexpr uint64_t kMono8 = 1, kBayerRG8 = 1ull << 8, kBayerRG12 = 1ull << 16, kJpeg = 1ull << 38;

struct Expected
{
    int32_t mode;
    uint32_t supported, standard;
};

void ExpectOffers(const CColormodeInf& modes, std::initializer_list<Expected> offers)
{
    for (const Expected& offer : offers) {
        const CColmodeInfEl* mode = modes.Find(offer.mode);
        ASSERT_TRUE(mode) << offer.mode;
        EXPECT_EQ(mode->supportedConverters, offer.supported) << offer.mode;
        EXPECT_EQ(mode->selectedConverter, offer.standard) << offer.mode;
    }
}

TEST(ColorModes, FollowSensorAndFormats)
{
    CColormodeInf modes;
    modes.InitColorModeTable(kBayerRG8 | kBayerRG12, 2, 0x60);
    ExpectOffers(modes, {{1, 22, 2}, {8321, 6, 2}, {11, 8, 8}, {27, 8, 8}, {29, 0, 8}, {26, 6, 2}});
    modes.InitColorModeTable(kMono8 | kJpeg, 1, 0x60);
    ExpectOffers(modes, {{0, 257, 256}, {1, 257, 256}, {6, 9, 1}, {32, 8, 0}});
    modes.InitColorModeTable(kMono8, 1, 0xE2);
    ExpectOffers(modes, {{8321, 0, 0}, {12, 0, 0}, {13, 1, 1}});
}

TEST(ColorModes, SelectionsAreCheckedAndKept)
{
    CColormodeInf modes;
    modes.InitColorModeTable(kBayerRG8 | kBayerRG12, 2, 0x60);
    EXPECT_EQ(modes.SetConverterForMode(1, 4), 0);
    EXPECT_EQ(modes.SetConverterForMode(1, 8), 590);
    EXPECT_EQ(modes.SetConverterForMode(11, 8), 0);
    EXPECT_EQ(modes.SetConverterForMode(5, 2), 545);
    EXPECT_EQ(modes.SetConverterForMode(1, 3), 591);

    std::array<uint8_t, 945> record{};
    modes.StoreSelectedConverters(record);
    CSimpleIniA file;
    modes.SaveToIni(file);
    EXPECT_EQ(modes.SetConverterForMode(CColormodeInf::kAllModes, 2), 0);
    ExpectOffers(modes, {{1, 22, 2}, {11, 8, 8}});
    modes.LoadSelectedConverters(record);
    ExpectOffers(modes, {{1, 22, 4}});
    EXPECT_EQ(modes.SetConverterForMode(1, 16), 0);
    file.SetValue("Selected Converter", "VY_SET_CM_RGB32", "no number");
    modes.LoadFromIni(file);
    ExpectOffers(modes, {{1, 22, 4}, {0, 6, 2}});
}

}
