// Image files of every kind from bytes to memory and back.
#include "pictures/image_formats.h"

#include "pictures/image_file.h"

#include <gtest/gtest.h>
#include <png.h>

namespace {

// A picture that owns its pixels. The descriptor points into the vector, so a copied Picture would
// still describe the pixels of the first one; the tests build each in its place.
struct Picture
{
    // Rounds up to whole bytes, so 15 bits take 2. Rows follow each other without padding: 19
    // pixels of 24 bits make a pitch of 57, which is no multiple of four, so a BMP, whose rows are
    // padded to four, has to add and remove bytes.
    Picture(int32_t width, int32_t height, int32_t bits, uint32_t pixelFormat)
        : bytes(size_t(width) * height * ((bits + 7) / 8))
    {
        memory.width = width;
        memory.height = height;
        memory.bitsPerPixel = bits;
        memory.pixelFormat = pixelFormat;
        memory.pitch = width * memory.BytesPerPixel();
        memory.address = bytes.data();
    }

    // Samples of 16 bits, as many of them significant.
    void PaintWords(int significant)
    {
        auto* words = reinterpret_cast<uint16_t*>(bytes.data());
        // The factor is odd, so no value repeats within 2^significant samples. The bits above stay
        // zero: with 10 of them, sample 1 is 7919 & 1023 = 751.
        for (size_t i = 0; i < bytes.size() / 2; ++i)
            words[i] = uint16_t((i * 7919) & ((1u << significant) - 1));
    }

    Bytes bytes;
    ImageMemoryDescriptor memory;
};

// Gives the encoder the single parameter that the table of formats below calls it with.
Bytes EncodeStandardPng(const ImageMemoryDescriptor& memory)
{
    return EncodePng(memory, kDefaultQuality);
}

Bytes EncodeStandardJpeg(const ImageMemoryDescriptor& memory)
{
    return EncodeJpeg(memory, kDefaultQuality);
}

TEST(ImageFormatFiles, PicturesComeBackAsTheyWere)
{
    const struct
    {
        const char* name;
        Bytes (*encode)(const ImageMemoryDescriptor&);
        void (*decode)(std::span<const uint8_t>, const ImageMemoryDescriptor&);
        // Greatest difference of a byte. Zero for formats without loss; JPEG may be off by 3.
        int tolerance;
        std::vector<std::pair<int32_t, uint32_t>> kinds; // bits of a pixel, pixel format
    } rows[] = {
        {"BMP", EncodeBmp, DecodeBmp, 0, {{8, 5}, {15, 2}, {16, 2}, {24, 1}, {24, 2}, {32, 1}, {32, 2}}},
        {"PNG", EncodeStandardPng, DecodePng, 0, {{8, 5}, {24, 1}, {24, 2}, {32, 1}, {32, 2}}},
        {"JPEG", EncodeStandardJpeg, DecodeJpeg, 3, {{8, 5}, {24, 1}, {24, 2}}},
    };
    for (const auto& row : rows) {
        for (const auto& [bits, pixelFormat] : row.kinds) {
            Picture picture(19, 7, bits, pixelFormat), loaded(19, 7, bits, pixelFormat);
            // Brightness rises by 4 from row to row and is even along a row, which JPEG keeps
            // well. In colour the channels lie 10 apart, 90, 100, 110 in the first row, so
            // exchanged channels would show. Below 24 bits the bytes stay under 128, which leaves
            // the unused top bit of a 15-bit pixel zero.
            for (size_t i = 0; i < picture.bytes.size(); ++i)
                picture.bytes[i] =
                    uint8_t(90 + i / picture.memory.pitch * 4 + (bits >= 24 ? i % (bits / 8) * 10 : 0));
            row.decode(row.encode(picture.memory), loaded.memory);
            for (size_t i = 0; i < picture.bytes.size(); ++i) {
                // Concerns PNG, the only other format here with 32 bits. A BMP must give the
                // fourth byte back as well.
                if (bits == 32 && i % 4 == 3 && row.encode != EncodeBmp)
                    continue; // no colour
                ASSERT_NEAR(loaded.bytes[i], picture.bytes[i], row.tolerance) << row.name << " of " << bits;
            }
        }
    }
    // 14 bytes of file header, 40 of picture header, 256 palette entries of 4 bytes and 640 * 480
    // pixels.
    EXPECT_EQ(EncodeBmp(Picture(640, 480, 8, 5).memory).size(), 308278u);
}

// A PNG sample has 16 bits, while most of these formats use 10 or 12. The whole buffer is compared
// without tolerance, so samples must return at their old place in the word, neither shifted nor
// scaled.
TEST(ImageFormatFiles, DeepPicturesComeBackWithTheirOwnBits)
{
    const struct
    {
        int32_t bits;
        uint32_t pixelFormat;
        int significant;
    } rows[] = {{16, 21, 10}, {16, 22, 10}, {48, 23, 10}, {48, 24, 10}, {16, 11, 12}, {16, 12, 12},
                {48, 16, 12}, {48, 17, 12}, {64, 18, 12}, {64, 19, 12}, {16, 14, 16}, {16, 15, 16}};
    for (const auto& row : rows) {
        Picture picture(9, 5, row.bits, row.pixelFormat), loaded(9, 5, row.bits, row.pixelFormat);
        picture.PaintWords(row.significant);
        DecodePng(EncodePng(picture.memory, kDefaultQuality), loaded.memory);
        EXPECT_EQ(loaded.bytes, picture.bytes) << "format " << row.pixelFormat;
    }
}

// One pixel: the second colour of a palette, or dark.
Bytes MakePng(int colorType)
{
    Bytes file;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    // libpng hands over the file in pieces, and each is appended to the vector. There is nothing
    // to flush, hence the null.
    png_set_write_fn(
        png, &file,
        [](png_structp writer, png_bytep data, size_t size) {
            auto& bytes = *static_cast<Bytes*>(png_get_io_ptr(writer));
            bytes.insert(bytes.end(), data, data + size);
        },
        nullptr);
    const png_color palette[] = {{0, 0, 0}, {200, 200, 200}};
    png_set_IHDR(png, info, 1, 1, 8, colorType, PNG_INTERLACE_NONE, 0, 0);
    // A PNG with palette pixels must have its palette before the pixels; png_write_info writes it
    // out.
    if (colorType == PNG_COLOR_TYPE_PALETTE)
        png_set_PLTE(png, info, palette, 2);
    png_write_info(png, info);
    // Read by colour type: with a palette the first byte is index 1 and the second goes unused,
    // with grey and alpha it is a grey of 1 that is opaque.
    const uint8_t samples[]{1, 255};
    png_write_row(png, samples);
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return file;
}

TEST(ImageFormatFiles, PalettesAreLookedUp)
{
    Picture picture(1, 1, 8, 5);
    DecodePng(MakePng(PNG_COLOR_TYPE_PALETTE), picture.memory);
    // The index is 1, so a decoder that took it for a brightness would give 1 and not 200.
    EXPECT_EQ(picture.bytes[0], 200);
}

// Eight bits of grey and eight of alpha take 16 bits, just like one deep sample. The size of a
// pixel alone would let them pass as a word, so decoding has to refuse them.
TEST(ImageFormatFiles, GreyWithAlphaIsNoWord)
{
    for (const uint32_t format : {kNoFormat, kBgrFormat, kMono16Format}) {
        Picture picture(1, 1, 16, format);
        EXPECT_THROW(DecodePng(MakePng(PNG_COLOR_TYPE_GRAY_ALPHA), picture.memory), FileError) << format;
    }
}

// Whether a camera or a file has filled the fourth byte of each pixel.
TEST(ImageFormatFiles, SavedPicturesAreVisible)
{
    // The buffers start as zeros, so in the first round the fourth byte is 0, as if never filled.
    // The saved PNG must be opaque all the same.
    Picture picture(5, 2, 24, 2), loaded(5, 2, 32, 2), again(5, 2, 32, 2);
    for (const bool fromFile : {false, true}) {
        if (fromFile)
            DecodeJpeg(EncodeStandardJpeg(picture.memory), loaded.memory);
        DecodePng(EncodeStandardPng(loaded.memory), again.memory);
        EXPECT_EQ(again.bytes[3], 255) << "alpha, from a file " << fromFile;
    }
}

TEST(ImageFormatFiles, BitmapsOf16BitsWithoutMasksHave15)
{
    Picture picture(4, 4, 16, 2);
    for (const bool hasMasks : {true, false}) {
        Bytes file = EncodeBmp(picture.memory);
        constexpr size_t kCompression = 30;
        // The compression field of the BMP header. Zero means no colour masks, and 16 bits without
        // masks are by definition 5 for each colour.
        if (!hasMasks)
            file[kCompression] = 0;
        ImageMemoryDescriptor image;
        DescribeBmp(file, image);
        EXPECT_EQ(image.bitsPerPixel, hasMasks ? 16 : 15);
    }
}

TEST(ImageFormatFiles, FramesOfOddWidthStayInTheirBuffer)
{
    Picture picture(5, 2, 24, 2);
    for (uint8_t& byte : picture.bytes)
        byte = 100;
    const Bytes frame = EncodeJpeg(picture.memory, 90);
    Picture target(5, 2, 16, 6);
    // The picture takes 5 * 2 * 2 = 20 bytes; four more with the value 7 stand behind it, to show
    // whether anything is written past the end.
    Bytes guarded(target.bytes.size() + 4, 7);
    target.memory.address = guarded.data();
    ASSERT_EQ(Decompress(frame, target.memory, 23), kStatusSuccess);
    // First and last pixel of both rows. The last has no partner to share its colour with, as the
    // width is odd. Grey gives a neutral colour byte of 128 in front of a brightness of 100.
    for (size_t pixel : {0, 4, 5, 9}) {
        EXPECT_NEAR(guarded[pixel * 2], 128, 2) << pixel;
        EXPECT_NEAR(guarded[pixel * 2 + 1], 100, 2) << pixel;
    }
    EXPECT_EQ(guarded[20], 7);
}

}
