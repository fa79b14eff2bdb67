// Images of the formats that the hot-pixel correction works on, and what they refuse.
#include "base/module_exception.h"
#include "img/typed_image.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

using namespace img;

template <class Work>
utilx::ModuleException FailureOf(Work work)
{
    testing::internal::CaptureStderr();
    try {
        work();
    } catch (const utilx::ModuleException& failure) {
        EXPECT_NE(testing::internal::GetCapturedStderr().find(failure.GetText()), std::string::npos);
        return failure;
    }
    ADD_FAILURE() << "nothing was refused";
    return {0, 0};
}

ImageBufferPtr Numbered(uint32_t format, const Size& size)
{
    const auto buffer = std::make_shared<ImageBuffer>(format, size);
    std::iota(buffer->Data(), buffer->Data() + buffer->SizeInBytes(), uint8_t{0});
    return buffer;
}

TEST(TypedImage, PartsOfPartsShowTheSamePixels)
{
    const TImage<pfnc::Mono10> whole(Numbered(pfnc::Mono10, {10, 8}));
    const auto part = whole.Region({2, 1}, {6, 5}).Region({1, 2}, {3, 2});
    EXPECT_EQ(part.GetRect(), (Rect{3, 3, 3, 2}));
    EXPECT_EQ(part.Pixel(1, 1), whole.Pixel(4, 4));
    EXPECT_EQ(part.SizeInBytes(), 12u);

    const auto copy = part.Clone();
    EXPECT_EQ(*copy.Pixel(2, 1), *part.Pixel(2, 1));
    *copy.Pixel(2, 1) = 0xFF;
    EXPECT_EQ(*part.Pixel(2, 1), uint8_t(4 * 20 + 5 * 2)) << "a copy has its own memory";
}

TEST(TypedImage, RefusesWhatLiesOutsideOrHasAnotherFormat)
{
    const auto buffer = Numbered(pfnc::Mono8, {640, 48});
    const TImage<pfnc::Mono8> edge({600, 0}, {40, 48}, buffer);
    EXPECT_EQ(edge.Region({40, 48}, {}).SizeInBytes(), 0u);

    const auto tooWide = FailureOf([&] { TImage<pfnc::Mono8>({600, 0}, {41, 48}, buffer); });
    EXPECT_EQ(tooWide.GetLocation(), "img::TImage<17301505>::TImage()@35");
    EXPECT_STREQ(tooWide.what(),
                 "error: type=InvalidParameter[-1009], module_id=9000, txt=Image buffer is to small.");
    EXPECT_EQ(FailureOf([&] { TImage<pfnc::Mono8>({~0u, 0}, {2, 1}, buffer); }).GetText(), tooWide.GetText());
    EXPECT_EQ(FailureOf([&] { TImage<pfnc::BayerRG8>{buffer}; }).GetText(),
              "Image buffer has wrong pixel format.");
    EXPECT_EQ(FailureOf([&] { edge.Region({40, 0}, {1, 1}); }).GetText(), "Invalid region!");
    EXPECT_EQ(FailureOf([&] { TImage<pfnc::Mono8>{nullptr}; }).GetText(), "Invalid buffer set.");
    EXPECT_EQ(FailureOf([] { DescriptorOf(~0u); }).GetText(), "Unknown formatId: 4294967295");
}

TEST(PixelFormats, GoWithColorModes)
{
    const auto& mono10 = DescriptorOf(PixelFormatFromColorMode(VY_CM_MONO10));
    EXPECT_EQ(mono10.BytesPerPixel(), 2u);
    EXPECT_EQ(mono10.MaxValue(), 1023u);
    EXPECT_EQ(PixelFormatFromColorMode(VY_CM_SENSOR_RAW12), pfnc::BayerRG12);
    EXPECT_EQ(DescriptorOf(PixelFormatFromColorMode(VY_CM_MONO16)).PixelFormat(), pfnc::Unnamed);
}

TEST(ModuleErrors, HaveNames)
{
    EXPECT_EQ(utilx::ModuleErrorName(0), "Success[0]");
    EXPECT_EQ(utilx::ModuleErrorName(-1016), "BufferToSmall[-1016]");
    EXPECT_EQ(utilx::ModuleErrorName(-1022), "Busy[-1022]");
    EXPECT_EQ(utilx::ModuleErrorName(-10000), "CustomId[-10000]");
    EXPECT_EQ(utilx::ModuleErrorName(-999), "Unknown[-999]");
    EXPECT_EQ(utilx::ModuleErrorName(-1023), "Unknown[-1023]");
}

}
