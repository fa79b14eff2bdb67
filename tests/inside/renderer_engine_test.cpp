#include "renderer/converters.h"
#include "renderer/engine.h"
#include "renderer_reference.h"

#include <gtest/gtest.h>

#include <vector>

using namespace renderer;

namespace {

constexpr int kWidth = 40, kHeight = 6;

// A raw image of one colour, and a target memory of the same size.
struct Job : ConversionRequest
{
    Job(uint32_t pixelType, uint32_t colorMode, int bytes, int red, int green, int blue)
        : source(kWidth * kHeight * 2), pixels(kWidth * kHeight * bytes, 0xEE)
    {
        const int size = SampleBytes(pixelType);
        for (int i = 0; i < kWidth * kHeight; ++i) {
            const int y = i / kWidth % 2, x = i % 2, sample = y != x ? green : y ? blue : red;
            std::memcpy(&source[i * size], &sample, size);
        }
        sourceBuffer = source.data();
        sourcePitch = kWidth * size;
        sourcePixelType = pixelType;
        sourceClass = pixelType >= Raw8 || pixelType == Mono8 ? SourceClass::Mono : SourceClass::Bayer;
        target.width = kWidth;
        target.height = kHeight;
        target.bitsPerPixel = 8 * bytes;
        target.pitch = kWidth * bytes;
        target.address = pixels.data();
        targetColorMode = colorMode;
        aoiRight = kWidth - 1;
        aoiBottom = kHeight - 1;
    }

    std::vector<int> Pixel(int y, int x) const
    {
        const uint8_t* first = &pixels[y * target.pitch + x * target.bitsPerPixel / 8];
        return {first, first + target.bitsPerPixel / 8};
    }

    std::vector<uint8_t> source, pixels;
};

TEST(Engine, ConvertsColorGreyAndRawImages)
{
    CEngine engine;
    Job color(BayerRG8, 1, 3, 200, 100, 50);
    EXPECT_EQ(engine.ConvertWithEngine(color), 0);
    EXPECT_EQ(color.Pixel(3, 17), (std::vector{50, 100, 200}));

    Job grey(Raw8, 129, 3, 90, 90, 90);
    EXPECT_EQ(engine.ConvertWithEngine(grey), 0);
    EXPECT_EQ(grey.Pixel(5, 39), (std::vector{90, 90, 90}));

    Job raw(BayerRG12, 27, 2, 0x123, 0x456, 0x789);
    EXPECT_EQ(engine.ConvertWithEngine(raw), 0);
    EXPECT_EQ(raw.pixels, std::vector<uint8_t>(raw.source.begin(), raw.source.end()));
}

TEST(Engine, AreaOutsideTheTargetChangesNothing)
{
    CEngine engine;
    const Job valid(BayerRG8, 1, 3, 200, 100, 50);
    auto refuse = [&](auto change) {
        Job job = valid;
        job.sourceBuffer = job.source.data();
        job.target.address = job.pixels.data();
        change(job);
        EXPECT_EQ(engine.ConvertWithEngine(job), 518);
        EXPECT_EQ(job.pixels, valid.pixels);
    };
    refuse([](Job& job) { job.aoiRight = kWidth; });
    refuse([](Job& job) { job.aoiBottom = kHeight; });
    refuse([](Job& job) { job.aoiRight = -1; });                 // empty
    refuse([](Job& job) { job.aoiTop = 5, job.aoiBottom = 2; }); // inverted
    refuse([](Job& job) { job.sourceDataSize = kWidth; });       // source too short
    refuse([](Job& job) { job.target.pitch = kWidth; });         // lines too short for the mode
    engine.aoiXAbsolute = true;
    refuse([](Job& job) { job.aoiLeft = -2, job.aoiRight = 10; }); // before the image
}

}
