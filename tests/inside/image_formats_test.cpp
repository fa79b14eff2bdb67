/*
 * Adds a few formats to a list and checks in which order and with which values they come out, and
 * that buffers are turned away whose size, entry size or count doesn't fit.
 */
#include "camera/formats.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

struct List
{
    uint32_t entrySize = sizeof(VY_IMAGE_FORMAT), count = 2;
    uint8_t reserved[16] = {};
    VY_IMAGE_FORMAT entries[2] = {};
};

TEST(ImageFormats, ListIsSortedBySizeWhenAskedFor)
{
    for (bool sorted : {false, true}) {
        CImageFormatList formats(sorted);
        formats.AddFormat({.id = 25, .position = 0});
        formats.AddFormat({.id = 6, .x = 4, .y = 8, .position = 1});
        formats.AddFormat({.id = 6, .x = 9, .position = 0}); // the first one stays
        List list;
        ASSERT_EQ(formats.FillFormatList(&list, sizeof list), 0);
        // By position this format is the second, by size the first.
        const VY_IMAGE_FORMAT& fullHd = list.entries[sorted ? 0 : 1];
        EXPECT_STREQ(fullHd.caption, "1920 x 1080  (Full HD 16:9)");
        EXPECT_EQ(fullHd.x, 4);
        // The numbers are edges, with the last pixel included: 4 + 1920 - 1 = 1923 and 8 + 1080 -
        // 1 = 1087.
        EXPECT_TRUE(formats.HasFormatWithRect({4, 8, 1923, 1087}));
        EXPECT_FALSE(formats.HasFormatWithRect({4, 8, 1923, 1086}));
    }
}

TEST(ImageFormats, RefusesListsThatDontFit)
{
    CImageFormatList formats;
    formats.AddFormat({.id = ImageFormatRecord::kMaximum, .position = 0});
    formats.SetMaxFormatSize(4000, 3000);
    EXPECT_EQ(formats.GetFormat(ImageFormatRecord::kMaximum)->width, 4000u);

    List list;
    EXPECT_EQ(formats.FillFormatList(&list, sizeof list - 1), 32);
    list.entrySize = 191;
    EXPECT_EQ(formats.FillFormatList(&list, sizeof list), 32);
    list.entrySize = 192;
    // 22369622 entries of 192 bytes are 4294967424 bytes. Cut to 32 bits that is 128, which would
    // seem to fit.
    list.count = 0x01555556; // entries of more than 4 GiB
    EXPECT_EQ(formats.FillFormatList(&list, sizeof list), 32);
    list.count = 2;
    formats.AddFormat({.id = 7, .position = 0});
    EXPECT_EQ(formats.FillFormatList(&list, sizeof list), -1) << "two formats at one place";
}

}
