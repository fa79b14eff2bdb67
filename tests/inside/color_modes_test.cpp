/*
 * Builds the colour mode table from a mask of pixel types and two further numbers, then checks
 * which converters the modes offer. Converters are single bits, so an offer is a mask such as 22 =
 * 16 + 4 + 2. The table is initialised first, because a later selection is held against what the
 * mode supports. Selections are then changed, refused, or carried to another table through a byte
 * record or an ini file.
 */
#include "img/color_modes.h"

#include <gtest/gtest.h>

#include <array>

namespace {

// Pixel types, as bits: img/pixel_type_table.h has them all.
constexpr uint64_t kMono8 = 1, kBayerRG8 = 1 << 8, kBayerRG12 = 1 << 16, kYuv422 = 1 << 30,
                   kJpeg = uint64_t(1) << 38;

struct Offer
{
    int32_t colorMode;
    uint32_t supported, standard;
};

void ExpectOffers(const CColormodeInf& modes, std::initializer_list<Offer> offers)
{
    for (const Offer& offer : offers) {
        uint32_t supported = 0, selected = 0, standard = 0;
        EXPECT_TRUE(modes.GetConverterInfo(offer.colorMode, &supported, &selected, &standard));
        EXPECT_EQ(supported, offer.supported) << offer.colorMode;
        EXPECT_EQ(standard, offer.standard) << offer.colorMode;
        // After initialising, the selection equals the standard converter even where that one is
        // not supported, as for mode 29 with 0 and 8.
        EXPECT_EQ(selected, standard);
    }
}

TEST(ColorModes, FollowWhatTheCameraDelivers)
{
    CColormodeInf modes;
    modes.InitColorModeTable(kBayerRG8 | kBayerRG12, 2, 0x60);
    ExpectOffers(modes,
                 {{1, 22, 2}, {8321, 6, 2}, {11, 8, 8}, {27, 8, 8}, {29, 0, 8}, {26, 6, 2}, {35, 0, 8}});
    // The same object is initialised again, so nothing of the previous table may remain: mode 8321
    // falls from 6 to 0.
    modes.InitColorModeTable(kBayerRG8 | kBayerRG12, 2, 0xE2);
    ExpectOffers(modes, {{8321, 0, 0}, {12, 0, 0}, {25, 0, 8}, {26, 6, 2}});
    modes.InitColorModeTable(kMono8 | kJpeg, 1, 0x60);
    ExpectOffers(modes, {{0, 257, 256}, {1, 257, 256}, {6, 9, 1}, {32, 8, 0}});
    modes.InitColorModeTable(kYuv422 | kJpeg, 4, 0x40);
    ExpectOffers(modes, {{1, 257, 256}, {12, 8, 8}, {23, 256, 256}, {32, 264, 256}});
}

TEST(ColorModes, RefuseConvertersThatAModeCannotHave)
{
    CColormodeInf modes;
    modes.InitColorModeTable(kBayerRG8 | kBayerRG12, 2, 0x60);
    EXPECT_EQ(modes.SetConverterForMode(1, 4), 0);
    EXPECT_EQ(modes.Find(1)->selectedConverter, 4u);
    // Mode 1 supports 22, which lacks bit 8. The 3 further down fails with another code because it
    // sets two bits, though 2 alone would be accepted.
    EXPECT_EQ(modes.SetConverterForMode(1, 8), 590);
    EXPECT_EQ(modes.SetConverterForMode(5, 2), 545);
    EXPECT_EQ(modes.SetConverterForMode(1, 3), 591);
    EXPECT_EQ(modes.Find(1)->selectedConverter, 4u);
    // Setting all modes succeeds even if some cannot follow; mode 11 supports just 8 and keeps it.
    EXPECT_EQ(modes.SetConverterForMode(CColormodeInf::kAllModes, 2), 0);
    EXPECT_EQ(modes.Find(1)->selectedConverter, 2u);
    EXPECT_EQ(modes.Find(11)->selectedConverter, 8u); // can't
}

TEST(ColorModes, SelectionSurvivesParameterRecordAndFile)
{
    CColormodeInf chosen, fromRecord, fromFile;
    for (CColormodeInf* modes : {&chosen, &fromRecord, &fromFile})
        modes->InitColorModeTable(kBayerRG8 | kBayerRG12, 2, 0x60);
    chosen.SetConverterForMode(1, 16);
    chosen.SetConverterForMode(8321, 4);

    std::array<uint8_t, 945> record{};
    chosen.StoreSelectedConverters(record);
    EXPECT_EQ(record[241], 16);
    fromRecord.LoadSelectedConverters(record);
    CSimpleIniA file;
    chosen.SaveToIni(file);
    // An unknown converter name in the file must not make the load fail for the other modes.
    file.SetValue("Selected Converter", "VY_SET_CM_Y8", "nothing");
    fromFile.LoadFromIni(file);
    for (const CColormodeInf* loaded : {&fromRecord, &fromFile}) {
        EXPECT_EQ(loaded->Find(1)->selectedConverter, 16u);
        EXPECT_EQ(loaded->Find(8321)->selectedConverter, 4u);
        EXPECT_EQ(loaded->Find(6)->selectedConverter, 2u);
    }
}

}
