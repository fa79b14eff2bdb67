// Formats that only the image-processing library reads, converted by a camera's engine.
#include "base/return_codes.h"
#include "core/library.h"
#include "correction/hot_pixels.h"
#include "drivers/ipl_sdk/simulation.h"
#include "img/pixel_types.h"
#include "renderer/engine.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr int kWidth = 16, kHeight = 12;
constexpr uint32_t kSupportsSdk = 1;

// What a source sends of a wall that is 200 red, 80 green and 20 blue.
struct Source
{
    const char* name;
    uint32_t pixelType;
    const char* samples; // of a cell of 2 x 2 pixels, or of a pixel
    bool mosaic;
    int lowBits; // beyond the upper eight: 0, 2 or 4
    bool grouped;

    friend void PrintTo(const Source& source, std::ostream* out) { *out << source.name; }

    std::vector<uint8_t> Line(int y) const
    {
        const std::string kinds = mosaic ? std::string(samples).substr(y % 2 * 2, 2) : samples;
        const size_t count = mosaic ? kWidth : kWidth * kinds.size();
        std::vector<uint8_t> bytes;
        for (size_t i = 0; i < count; ++i) {
            const char kind = kinds[i % kinds.size()];
            const int value = kind == 'R'   ? 200
                              : kind == 'G' ? 80
                              : kind == 'B' ? 20
                              : kind == 'Y' ? 120
                                            : 255;
            if (lowBits && !grouped) {
                bytes.push_back(uint8_t(value << lowBits));
                bytes.push_back(uint8_t(value >> (8 - lowBits)));
                continue;
            }
            bytes.push_back(uint8_t(value));
            if (grouped && i % (8 / lowBits) == size_t(8 / lowBits - 1))
                bytes.push_back(0);
        }
        return bytes;
    }
};

constexpr Source kSources[]{
    {"BayerBG8", 55, "BGGR", true, 0, false},    {"BayerGR10", 50, "GRBG", true, 2, false},
    {"BayerGB12", 54, "GBRG", true, 4, false},   {"BayerRG10g40", 58, "RGGB", true, 2, true},
    {"BayerBG12g24", 65, "BGGR", true, 4, true}, {"RGBa10", 39, "RGBa", false, 2, false},
    {"BGRa12", 42, "BGRa", false, 4, false},     {"Mono10g40", 66, "Y", false, 2, true},
    {"Mono12g24", 67, "Y", false, 4, true},
};

class Ipl : public testing::Test
{
protected:
    Ipl() { GetLibrary().SetZentCompatibilityMode(kSupportsSdk, true); }
    ~Ipl() override { GetLibrary().SetZentCompatibilityMode(0, true); }

    void Load(const Source& source)
    {
        raw.clear();
        for (int y = 0; y < kHeight; ++y) {
            const std::vector<uint8_t> line = source.Line(y);
            raw.insert(raw.end(), line.begin(), line.end());
        }
        pixelType = source.pixelType;
        sourceClass = source.mosaic ? renderer::SourceClass::Bayer : renderer::SourceClass::Mono;
    }

    int Convert(uint32_t colorMode, uint32_t bits, uint32_t orientation = 0)
    {
        const uint32_t pitch = kWidth * bits / 8 + padding;
        image.assign(size_t{pitch} * kHeight, 0xEE);
        renderer::ConversionRequest request;
        request.sourceBuffer = raw.data();
        request.sourceDataSize = raw.size();
        request.sourcePitch = raw.size() / kHeight;
        request.sourceClass = sourceClass;
        request.sourcePixelType = pixelType;
        request.target.address = image.data();
        request.target.width = kWidth;
        request.target.height = kHeight;
        request.target.pitch = pitch;
        request.target.bitsPerPixel = bits;
        request.targetColorMode = colorMode;
        request.aoiRight = kWidth - 1;
        request.aoiBottom = kHeight - 1;
        request.orientationFlags = orientation;
        return engine.ConvertWithEngine(request);
    }

    std::array<int, 3> Pixel(int x, int y) const // of a 24-bit image
    {
        const uint8_t* pixel = &image[(image.size() / kHeight) * y + x * 3];
        return {pixel[0], pixel[1], pixel[2]};
    }

    struct LeakCheck // first, so that it looks last
    {
        const int64_t before = ipl_sim::ObjectsInUse();
        ~LeakCheck() { EXPECT_EQ(ipl_sim::ObjectsInUse(), before); }
    } leakCheck;
    renderer::CEngine engine;
    std::vector<uint8_t> raw, image;
    uint32_t pixelType = 0, padding = 0;
    renderer::SourceClass sourceClass{};
};

class IplFormat : public Ipl, public testing::WithParamInterface<Source>
{
};

TEST_P(IplFormat, MakesTheRightColors)
{
    Load(GetParam());
    const bool isGrey = GetParam().samples == std::string("Y");
    for (const uint32_t gap : {0, 5}) {
        padding = gap;
        ASSERT_EQ(Convert(VY_CM_BGR8_PACKED, 24), kSuccess);
        EXPECT_EQ(Pixel(5, 7), (isGrey ? std::array{120, 120, 120} : std::array{20, 80, 200}));
        EXPECT_EQ(Pixel(kWidth - 1, kHeight - 1), Pixel(5, 7));
        EXPECT_EQ(image.back() == 0xEE, gap != 0) << "the gap after a line is not the image's";
    }
}

TEST_P(IplFormat, IsNeverCopiedAsItIsWhenTheLibraryIsMissing)
{
    Load(GetParam());
    GetLibrary().SetZentCompatibilityMode(0, true);
    EXPECT_NE(Convert(VY_CM_BGR8_PACKED, 24), kSuccess);
    EXPECT_EQ(std::ranges::count(image, 0xEE), std::ssize(image));
}

INSTANTIATE_TEST_SUITE_P(, IplFormat, testing::ValuesIn(kSources));

TEST_F(Ipl, UnpacksRawSamples)
{
    Load(kSources[3]);
    ASSERT_EQ(Convert(VY_CM_SENSOR_RAW10, 16), kSuccess);
    const auto* samples = reinterpret_cast<const uint16_t*>(image.data());
    EXPECT_EQ(samples[0], 200 << 2);
    EXPECT_EQ(samples[kWidth + 1], 20 << 2);
}

TEST_F(Ipl, MirrorsAndAppliesGammaAndMatrix)
{
    Load(kSources[5]);
    raw[0] = raw[1] = 0; // the first pixel has no red
    ASSERT_EQ(Convert(VY_CM_BGR8_PACKED, 24, renderer::Mirrored | renderer::BottomUp), kSuccess);
    EXPECT_EQ(Pixel(kWidth - 1, kHeight - 1)[2], 0);
    EXPECT_EQ(Pixel(0, 0)[2], 200);

    engine.SetOwnGamma(2.0);
    ASSERT_EQ(Convert(VY_CM_BGR8_PACKED, 24), kSuccess);
    EXPECT_NEAR(Pixel(3, 3)[1], 143, 1) << "255 * sqrt(80 / 255)";
    engine.SetOwnGamma(1.0);

    const double swap[]{0, 0, 1, 0, 1, 0, 1, 0, 0}; // red and blue
    engine.SetColorCorrection(1, swap);
    ASSERT_EQ(Convert(VY_CM_BGR8_PACKED, 24), kSuccess);
    EXPECT_EQ(Pixel(3, 3), (std::array{200, 80, 20}));
}

TEST_F(Ipl, TellsWhenTheLibraryFailsAndGoesOnAfterwards)
{
    Load(kSources[0]);
    ipl_sim::FailOnce("Image_ConvertToBuffer", 7);
    EXPECT_EQ(Convert(VY_CM_BGR8_PACKED, 24), kCannotConvertImage);
    EXPECT_EQ(Convert(VY_CM_BGR8_PACKED, 24), kSuccess);
}

TEST_F(Ipl, RepairsHotPixels)
{
    Load(kSources[0]);
    engine.SetSensor(nullptr);
    AdaptiveHotPixels& hotPixels = engine.HotPixels().adaptive;
    hotPixels.Set({.enabled = true});
    raw[5 * kWidth + 6] = 255; // a green sample
    renderer::ConversionRequest request;
    request.sourceBuffer = raw.data();
    request.sourcePitch = kWidth;
    request.sourcePixelType = pixelType;
    request.aoiRight = kWidth - 1;
    request.aoiBottom = kHeight - 1;
    const uint64_t before = ipl_sim::CallsOf("AdaptiveHotpixelCorrector_Detect");
    for (int n = 0; n < 5; ++n) {
        raw[5 * kWidth + 6] = 255;
        ASSERT_EQ(hotPixels.Apply(request, 1), kSuccess);
        EXPECT_EQ(raw[5 * kWidth + 6], 80);
    }
    EXPECT_EQ(hotPixels.Pixels(), (std::vector<HotPixel>{{6, 5}}));
    EXPECT_EQ(ipl_sim::CallsOf("AdaptiveHotpixelCorrector_Detect"), before + 3) << "then the list is known";
}

}
