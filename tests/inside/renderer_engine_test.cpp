/*
 * Tests the conversion of camera images to pixels, mostly through CEngine::ConvertWithEngine. A
 * Job is a request that owns its source and target; tests change its fields, convert it and
 * compare return code, pixels or channel means. The target is filled with 0xEE beforehand, which
 * shows where nothing was written. Settings stay in an engine from one conversion to the next, so
 * the order of calls matters where a test converts several times. Further tests call the table
 * builder, the line orders, the Bayer correction and the choice of SIMD level directly.
 */
#include "device/conversion/engine.h"
#include "platform/registry.h"
#include "renderer/converters.h"
#include "renderer/engine_tables.h"
#include "renderer/kernels/kernel_table.h"
#include "renderer/source_preparation.h"
#include "renderer_reference.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <random>
#include <tuple>
#include <vector>

using namespace renderer;

namespace {

constexpr int kWidth = 40, kHeight = 50; // several bands for the threads

// A raw image of one colour, and a target memory of the same size.
struct Job : ConversionRequest
{
    // The addresses set here belong to this object's vectors. A copied Job still points to the
    // memory of the one it was copied from, until somebody sets them again.
    Job(uint32_t pixelType, uint32_t colorMode, int bytes, int red, int green, int blue)
        : source(kWidth * kHeight * 2), pixels(kWidth * kHeight * bytes, 0xEE)
    {
        const int size = SampleBytes(pixelType);
        for (int i = 0; i < kWidth * kHeight; ++i) {
            // Even lines run red, green and odd ones green, blue. The column's parity is taken
            // from i, which works because the width is even.
            const int y = i / kWidth % 2, x = i % 2, sample = y != x ? green : y ? blue : red;
            std::memcpy(&source[i * size], &sample, size);
        }
        sourceBuffer = source.data();
        sourceDataSize = source.size();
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

// Which kernel a colour mode gets in each quality, 0 to 4: Gradient, Quad centre, Nearest, or none.
struct Choice
{
    uint32_t colorMode, pixelType;
    int bytes;
    Output output;
    // One letter a quality: "GQG-N" takes Gradient at 0 and 2 and refuses 3.
    const char* interpolations;
};

constexpr Choice kChoices[] = {
    {0, BayerRG8, 4, Output::Bgr32, "GQG-N"},          {129, BayerRG8, 3, Output::Bgr24, "GQG-N"},
    {8321, BayerRG8, 3, Output::BgrPlanar, "GQG--"},   {2, BayerRG8, 2, Output::Bgr565, "QQQQQ"},
    {3, BayerRG8, 2, Output::Bgr555, "QQQQQ"},         {6, BayerRG8, 1, Output::Y8, "GQG-G"},
    {34, BayerRG10, 2, Output::Y10, "GQG-G"},          {26, BayerRG12, 2, Output::Y12, "GQG-G"},
    {28, BayerRG12, 2, Output::Y16, "GQG-G"},          {12, BayerRG8, 2, Output::Uyvy, "QQG-Q"},
    {23, BayerRG8, 2, Output::Uyvy, "QQG-Q"},          {13, BayerRG8, 2, Output::UyvyGrey, "QQG-Q"},
    {15, BayerRG8, 2, Output::GreyBgr555, "QQQQQ"},    {17, BayerRG8, 2, Output::GreyBgr565, "QQQQQ"},
    {19, BayerRG8, 3, Output::GreyBgr24, "QQG-Q"},     {21, BayerRG8, 4, Output::GreyBgr32, "QQG-Q"},
    {153, BayerRG12, 4, Output::Bgr10Packed, "GQG--"}, {35, BayerRG10, 6, Output::Bgr10, "GQG--"},
    {30, BayerRG12, 6, Output::Bgr12, "GQG--"},        {159, BayerRG12, 8, Output::Bgr12x4, "GQG--"},
    {30, BayerRG8, 6, Output::Bgr12, "-----"}, // would be read as words
};

// Converts the same random image twice, by the engine and by calling the expected kernel directly,
// and compares bytes and overall mean. The engine's own tables are thereby checked against tables
// built here from equal settings.
void CheckChoice(const Choice& choice, uint32_t quality, bool corrects, bool balances)
{
    static const TableSettings correction{.colorCorrection = true,
                                          .matrix = {1.4, -0.3, -0.1, -0.2, 1.3, -0.1, 0, -0.4, 1.4}};
    // Kept for all calls: one engine and one set of tables without colour correction, and one of
    // each with it. The matrix must be the same on both sides.
    static CEngine engines[2];
    static const auto tables = [] {
        auto both = std::make_unique<EngineTables[]>(2);
        BuildEngineTables({}, both[0]);
        BuildEngineTables(correction, both[1]);
        engines[1].SetColorCorrection(1, correction.matrix.data());
        return both;
    }();
    CEngine& engine = engines[corrects];
    engine.SetBayerConversionMode(quality);
    engine.SetWhiteBalancePreset(balances);
    engine.SetAutoBrightnessActive(true);

    Job job(choice.pixelType, choice.colorMode, choice.bytes, 0, 0, 0), direct = job;
    // For 10 and 12 bit types, odd bytes are the high ones and stay below 4, so samples stay below
    // 1024. The generator starts from its fixed default seed, so a failure can be repeated.
    std::ranges::generate(job.source, [random = std::minstd_rand(), i = 0, &choice]() mutable {
        return uint8_t(choice.pixelType != BayerRG8 && i++ % 2 ? random() % 4 : random());
    });
    // Turning and mirroring ride on the two other switches, which keeps it to four cases a
    // quality.
    job.orientationFlags = direct.orientationFlags = (corrects ? BottomUp : 0u) | (balances ? Mirrored : 0u);
    const char letter = choice.interpolations[quality];
    ASSERT_EQ(engine.ConvertWithEngine(job), letter == '-' ? 32 : 0);

    // Copied from job, direct shares its source, which is needed here, but must get a target of
    // its own.
    direct.target.address = direct.pixels.data();
    // The engine does not mirror with the nearest kernel, so the direct call must not either.
    if (letter == 'N')
        direct.orientationFlags &= ~Mirrored;
    if (letter != '-') {
        // Grey BGR of 24 or 32 bits takes the kernel's flag from the white balance, the 16-bit
        // grey ones get none, and the others follow the colour correction.
        const bool isGreyBgr = choice.output == Output::GreyBgr24 || choice.output == Output::GreyBgr32;
        const bool isGreyWord = choice.output == Output::GreyBgr565 || choice.output == Output::GreyBgr555;
        const ChannelMeans means = RunKernel(
            choice.output,
            letter == 'G'   ? Demosaic::Gradient
            : letter == 'Q' ? Demosaic::QuadCentre
                            : Demosaic::Nearest,
            isGreyBgr ? balances : corrects && !isGreyWord, direct,
            {.tables = &tables[corrects], .needBrightnessStats = true, .colorCorrectionActive = corrects});
        EXPECT_EQ(engine.GetChannelMeans().overall, int(means.overall));
    }
    // Holds for refused modes too: both targets are then still 0xEE.
    EXPECT_TRUE(job.pixels == direct.pixels);
}

TEST(Engine, GivesEveryModeAndQualityItsKernel)
{
    for (const Choice& choice : kChoices)
        for (uint32_t i = 0; i < 5 * 4; ++i) {
            SCOPED_TRACE(testing::Message()
                         << "mode " << choice.colorMode << ", quality " << i / 4 << ", case " << i % 4);
            // The two low bits of i are the case, the rest is the quality: 13 is quality 3 with
            // colour correction and without white balance.
            CheckChoice(choice, i / 4, i & 1, i & 2);
        }
}

TEST(Engine, MeansOfImagesThatAreNotInterpolated)
{
    struct
    {
        uint32_t pixelType, colorMode;
        int bytes, red, green, blue;
        // Scaled to 8 bits. Samples 403, 402 and 7 of 10 bits give 100, 100 and 1, and overall 201
        // / 3 = 67. Raw samples are cut before they are summed: 31 and 47 of 12 bits count as 1
        // and 2, so a cell gives 5 / 4, cut to 1. With 16-bit colour the stored bits count: 103 is
        // 96 in five bits and 100 in six.
        std::array<int, 4> means; // overall, red, green, blue
    } const cases[] = {
        {BayerRG8, 11, 1, 8, 10, 12, {10, 8, 10, 12}},      {BayerRG8, 14, 2, 8, 10, 12, {10, 8, 10, 12}},
        {BayerRG10, 33, 2, 403, 402, 7, {67, 100, 100, 1}}, {BayerRG12, 27, 2, 31, 31, 31, {1, 1, 1, 1}},
        {Raw12, 26, 2, 1600, 1600, 1600, {100, 0, 0, 0}},   {Raw12, 28, 2, 1600, 1600, 1600, {100, 0, 0, 0}},
        {Raw12, 30, 6, 31, 31, 47, {1, 0, 0, 0}},           {Raw8, 2, 2, 103, 103, 103, {97, 96, 100, 96}},
        {Raw8, 12, 2, 50, 50, 50, {50, 0, 0, 0}},
    };
    CEngine engine;
    engine.SetAutoBrightnessActive(true);
    for (const auto& test : cases) {
        Job job(test.pixelType, test.colorMode, test.bytes, test.red, test.green, test.blue);
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        const ImageMeans means = engine.GetChannelMeans();
        EXPECT_EQ((std::array{means.overall, means.red, means.green, means.blue}), test.means)
            << test.colorMode;
    }

    // Sums brought along replace the image's own: 900 / 9 = 100, although the samples are 9. A
    // colorCount of 0 gives a mean of 0 instead of a division by zero.
    const ChannelSums sums{.luma = 900, .red = 10, .green = 20, .blue = 30, .lumaCount = 9, .colorCount = 0};
    EXPECT_EQ(
        engine.ConvertWithEngine(Job(BayerRG8, 1, 3, 9, 9, 9), ColorMeansGiven | OverallMeanGiven, &sums), 0);
    EXPECT_EQ(engine.GetChannelMeans().overall, 100);
    EXPECT_EQ(engine.GetChannelMeans().red, 0);
}

TEST(Engine, CopiesAreTurnedAndMirrored)
{
    struct
    {
        uint32_t pixelType, colorMode;
        int bytes;
        std::vector<uint8_t> lastFour; // bytes of the target, from 1 2 3 4 5 6 ... at the source's start
    } const cases[] = {{BayerRG8, 11, 1, {4, 3, 2, 1}},
                       {BayerRG12, 27, 2, {3, 4, 1, 2}},
                       {Mono8, 6, 1, {4, 3, 2, 1}},
                       {YCbCr422, 23, 2, {1, 4, 3, 2}}};
    CEngine engine;
    for (const auto& test : cases) {
        Job job(test.pixelType, test.colorMode, test.bytes, 0, 0, 0);
        // Turned and mirrored, the start of the source comes last in the target, pixel by pixel:
        // bytes 1 2 3 4 become 4 3 2 1, or 3 4 1 2 as words. In a YCbCr pair the two brightnesses
        // swap and the colour bytes stay: 1 4 3 2.
        std::iota(job.source.begin(), job.source.end(), 1);
        job.orientationFlags = BottomUp | Mirrored;
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        EXPECT_EQ(std::vector(job.pixels.end() - 4, job.pixels.end()), test.lastFour) << test.colorMode;
    }
}

TEST(Engine, BuildsItsTablesOnceAfterAChangeOfThem)
{
    CEngine engine;
    Job job(BayerRG8, 12, 2, 200, 100, 50);
    // Converts twice, so 1 means that the tables were built for the first image and reused for the
    // second.
    auto builds = [&] {
        const uint64_t before = engine.GetTableBuilds();
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        return engine.GetTableBuilds() - before;
    };
    EXPECT_EQ(builds(), 1u);
    EXPECT_EQ(job.Pixel(3, 16), (std::vector{86, 132}));
    engine.SetAutoBrightnessActive(true);
    engine.SetBayerConversionMode(2);
    EXPECT_EQ(builds(), 0u);
    engine.SetSaturation(0, 0);
    EXPECT_EQ(builds(), 1u);
    // Without saturation the colour byte is neutral at 127, while the brightness stays 132.
    EXPECT_EQ(job.Pixel(3, 16), (std::vector{127, 132}));
    const double black[9] = {};
    engine.SetColorCorrection(1, black);
    EXPECT_EQ(builds(), 1u);
    EXPECT_EQ(job.Pixel(3, 16), (std::vector{127, 16}));
}

TEST(Engine, AreaOutsideTheTargetChangesNothing)
{
    CEngine engine;
    const Job valid(BayerRG8, 1, 3, 200, 100, 50);
    // Points a copy of the valid job to its own memory, breaks one thing and expects 518 with the
    // target untouched.
    auto refuse = [&](auto change) {
        Job job = valid;
        job.sourceBuffer = job.source.data();
        job.target.address = job.pixels.data();
        change(job);
        EXPECT_EQ(engine.ConvertWithEngine(job), 518);
        EXPECT_EQ(job.pixels, valid.pixels);
    };
    // Right and bottom are inclusive, so kWidth is already one past the end.
    refuse([](Job& job) { job.aoiRight = kWidth; });
    refuse([](Job& job) { job.aoiBottom = kHeight; });
    refuse([](Job& job) { job.aoiRight = -1; });                 // empty
    refuse([](Job& job) { job.aoiTop = 5, job.aoiBottom = 2; }); // inverted
    refuse([](Job& job) { job.sourceDataSize = kWidth; });       // source too short
    refuse([](Job& job) { job.sourceDataSize = 0; });            // nothing of it came
    refuse([](Job& job) { job.target.pitch = kWidth; });         // lines too short for the mode
    engine.aoiXAbsolute = true;
    refuse([](Job& job) { job.aoiLeft = -2, job.aoiRight = 10; }); // before the image
}

TEST(Engine, KeepsTheAreasPlaceInTheTargetIfAsked)
{
    CEngine engine;
    Job job(BayerRG8, 1, 3, 200, 100, 50);
    job.aoiLeft = 10;
    job.aoiTop = 2;
    engine.aoiXAbsolute = engine.aoiYAbsolute = true;
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    // The area keeps its distance of 10 columns and 2 lines in the target; what lies above it and
    // to its left remains 0xEE.
    EXPECT_EQ(job.Pixel(1, 20), (std::vector{0xEE, 0xEE, 0xEE}));
    EXPECT_EQ(job.Pixel(2, 9), (std::vector{0xEE, 0xEE, 0xEE}));
    EXPECT_EQ(job.Pixel(2, 10), (std::vector{50, 100, 200}));
    EXPECT_EQ(job.Pixel(5, 39), (std::vector{50, 100, 200}));
}

TEST(Engine, AutomaticWhiteBalanceMakesTheSecondImageGrey)
{
    for (const auto& [pixelType, colorMode, bytes, scale] :
         {std::tuple(BayerRG8, 1, 3, 1), std::tuple(BayerRG12, 30, 6, 16)}) {
        CEngine engine;
        EXPECT_EQ(engine.SetWhiteBalancePreset(4), 0); // once
        Job job(pixelType, colorMode, bytes, 60 * scale, 120 * scale, 30 * scale);
        // The first image is measured and gives the gains 120 / 60 = 2 for red and 120 / 30 = 4
        // for blue; the second one is converted with them.
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        EXPECT_EQ(engine.GetChannelMeans().green, 120);
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        // At 12 bits, 120 * 16 = 1920 is stored as the bytes 128 and 7 in turn; at 8 bits there is
        // just 120.
        const std::vector<int> pixel = job.Pixel(3, 17), low{120 * scale & 255, 120 * scale >> 8};
        for (int i = 0; i < bytes; ++i)
            EXPECT_EQ(pixel[i], low[bytes == 3 ? 0 : i % 2]);

        Job other(pixelType, colorMode, bytes, 10 * scale, 10 * scale, 10 * scale); // it stays at that
        engine.SetAutoWhiteBalanceActive(true); // somebody else wants the means
        EXPECT_EQ(engine.ConvertWithEngine(other), 0);
        // A grey image would have given gains of 1 if it had been measured again.
        const ColorGains gains = engine.GetWhiteBalanceMultipliers();
        EXPECT_NEAR(gains.red, 2, 0.01);
        EXPECT_EQ(gains.green, 1);
        EXPECT_NEAR(gains.blue, 4, 0.01);
    }
}

TEST(Engine, PresetsAndOffsetsOfWhiteBalanceAct)
{
    CEngine engine;
    Job job(BayerRG8, 1, 3, 100, 100, 100);
    EXPECT_EQ(engine.SetWhiteBalancePreset(257), 0);
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    EXPECT_EQ(job.Pixel(3, 17), (std::vector{121, 100, 91}));
    EXPECT_EQ(engine.SetWhiteBalancePreset(0), 0);
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    EXPECT_EQ(job.Pixel(3, 17), (std::vector{100, 100, 100}));
    EXPECT_EQ(engine.SetWhiteBalanceOffsets(25, 0, -1), 0); // 4 % each
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    // 25 * 4 % doubles red to 200; the -1 leaves blue where it was.
    EXPECT_EQ(job.Pixel(3, 17), (std::vector{100, 100, 200}));
    EXPECT_EQ(engine.SetWhiteBalancePreset(3), 32);
}

TEST(Engine, ColorCorrectionReachesTheWholeNextImage)
{
    CEngine engine;
    Job job(BayerRG8, 1, 3, 200, 100, 50);
    const double redOnly[9] = {0.5, 0, 0, 0, 0, 0, 0, 0, 0};
    auto expect = [&](std::vector<int> color) {
        EXPECT_EQ(engine.ConvertWithEngine(job), 0);
        // Looks at the whole line, because pixels at its edges lack neighbours on one side and may
        // take another path than the middle.
        for (int x = 0; x < kWidth; ++x)
            EXPECT_EQ(job.Pixel(3, x), color) << x;
    };
    engine.SetColorCorrection(1, redOnly);
    expect({0, 0, 100});
    engine.SetColorCorrection(0x80, redOnly); // the camera applies it: neither middle nor edges may
    expect({50, 100, 200});
}

TEST(Engine, OneAndManyThreadsGiveTheSameImage)
{
    for (uint32_t mode : {0, 1, 2, 4}) {
        std::vector<uint8_t> pixels[2];
        ImageMeans means[2];
        for (int threads = 0; threads < 2; ++threads) {
            CEngine engine;
            engine.SetAutoBrightnessActive(true);
            engine.SetBayerConversionMode(mode);
            Job job(BayerRG8, 1, 3, 0, 0, 0);
            // A pattern of changing steps, so that a wrong line at the border between two bands
            // would show.
            for (size_t i = 0; i < job.source.size(); ++i)
                job.source[i] = uint8_t(i * i >> 3);
            job.useOpenMp = threads;
            EXPECT_EQ(engine.ConvertWithEngine(job), 0);
            pixels[threads] = job.pixels;
            means[threads] = engine.GetChannelMeans();
        }
        EXPECT_EQ(pixels[0], pixels[1]);
        EXPECT_EQ(means[0].overall, means[1].overall);
        EXPECT_GT(means[0].overall, 0);
    }
}

TEST(Engine, CompressedAndYCbCrImages)
{
    CEngine engine;
    Job job(YCbCr422, 1, 3, 0, 0, 0);
    job.sourceClass = SourceClass::Other;
    job.sourcePitch = 2 * kWidth;
    job.source.resize(2 * kWidth * kHeight);
    // The bytes are blue difference, brightness, red difference, brightness. With 128 for both
    // differences the pixel is grey; the other two pairs are cut off in blue, at 0 and at 255.
    const uint8_t pairs[][4] = {{128, 100, 128, 100}, {90, 60, 200, 60}, {160, 235, 100, 235}};
    const std::vector<int> colors[] = {{99, 99, 99}, {0, 21, 157}, {255, 243, 196}};
    for (int i = 0; i < 3; ++i)
        std::memcpy(&job.source[4 * i], pairs[i], 4);
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(job.Pixel(0, 2 * i + 1), colors[i]);

    const uint8_t lumaFirst[] = {100, 128, 100, 90,
                                 60,  200, 60}; // the first pair borrows the next one's blue
    std::memcpy(job.source.data(), lumaFirst, sizeof lumaFirst);
    job.lumaFirst = true;
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    // Just red is compared: with 90 as its blue difference, this pair is no longer grey.
    EXPECT_EQ(job.Pixel(0, 0)[2], 99);
    EXPECT_EQ(job.Pixel(0, 3), colors[1]);

    const double halfRed[9] = {0.5, 0, 0, 0, 1, 0, 0, 0, 1};
    engine.SetColorCorrection(1, halfRed);
    engine.aoiXAbsolute = true; // these images begin at the target's start all the same
    job.aoiLeft = 3;
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    // Red is halved from 157 to 78, and the pixel is still in column 3 despite aoiLeft.
    EXPECT_EQ(job.Pixel(0, 3), (std::vector{0, 21, 78}));

    Job jpeg(Jpeg, 1, 3, 0xFF, 0, 0); // no frame marks
    jpeg.sourceClass = SourceClass::Other;
    jpeg.sourceDataSize = 100;
    EXPECT_EQ(engine.ConvertWithEngine(jpeg), 548);
    EXPECT_EQ(jpeg.Pixel(0, 0), (std::vector{0xEE, 0xEE, 0xEE}));
    jpeg.targetColorMode = 32;
    jpeg.source.resize(jpeg.sourceDataSize = jpeg.pixels.size() + 1);
    // resize may have moved the vector's memory, so the address is set again.
    jpeg.sourceBuffer = jpeg.source.data();
    EXPECT_EQ(engine.ConvertWithEngine(jpeg), 518); // the frame is longer than the memory
}

TEST(EngineTables, FollowGammaAndSaturation)
{
    const auto tables = std::make_unique<EngineTables>();
    BuildEngineTables({}, *tables);
    EXPECT_EQ(tables->lutGamma12[1][1234], 1234);
    // 0.299 * 256 * 100 = 7654.4, cut to a whole number: the weight of red in the brightness, as
    // fixed point with 8 bits.
    EXPECT_EQ(tables->luma8[0][100], 7654);
    // Inputs may be negative, which kTable8Offset makes room for. Without correction the matrix is
    // the identity, so table 0 passes the value on and table 1 gives 0.
    EXPECT_EQ(tables->ccTable8[0][kTable8Offset - 50], -50);
    EXPECT_EQ(tables->ccTable8[1][kTable8Offset + 300], 0);
    BuildEngineTables({.gamma = 2.0, .gammaInTables = true, .saturationU = 0}, *tables);
    // 255 * sqrt(64 / 255) is about 127.7, cut to 127.
    EXPECT_EQ(tables->lutGamma8[2][64], 127);
    EXPECT_EQ(tables->yuvTable[0][200], 43683);
    // With gamma in the tables, 300 is limited to 255.
    EXPECT_EQ(tables->ccTable8[8][kTable8Offset + 300], 255);
}

TEST(SourcePreparation, PutsLinesInTheirOrder)
{
    struct
    {
        LineOrder order;
        int linesPerBlock;
        // The source line for each line in turn. Lines that fill no complete group stay where they
        // are: with seven lines alternating, six become 0 2 4 1 3 5 and the last keeps its place.
        std::vector<int> lines;
    } const cases[] = {
        {LineOrder::BlocksFromBelow, 2, {4, 5, 2, 3, 0, 1, 6}},
        {LineOrder::SplitBlocksFromBelow, 4, {4, 5, 0, 1, 6, 7, 2, 3}},
        {LineOrder::SplitBlocks, 4, {0, 1, 4, 5, 2, 3, 6, 7, 8}},
        {LineOrder::Alternating, 0, {0, 2, 4, 1, 3, 5, 6}},
        {LineOrder::AlternatingPairs, 0, {2, 3, 6, 7, 0, 1, 4, 5}},
        {LineOrder::AlternatingPairs, 0, {0}},
    };
    for (const auto& test : cases)
        for (int y = 0; y < int(test.lines.size()); ++y)
            EXPECT_EQ(LineAsRead(test.order, test.linesPerBlock, int(test.lines.size()), y), test.lines[y])
                << int(test.order) << ", line " << y;
}

TEST(SourcePreparation, UnpacksThreeSamplesOfAWord)
{
    CEngine engine;
    Job job(BayerRG10p32, 33, 2, 0, 0, 0);
    for (int i = 0; i < kWidth * kHeight / 3; ++i) {
        // The samples count upwards, the first one in the lowest bits; the two top bits are set
        // and must not reach a pixel. Pixel (5, 39) is sample 5 * 40 + 39 = 239, the third one of
        // word 79, so samples run on across the ends of lines.
        const uint32_t word = uint32_t(3 * i) | (3 * i + 1) << 10 | (3 * i + 2) << 20 | 3u << 30;
        std::memcpy(&job.source[4 * i], &word, 4);
    }
    EXPECT_EQ(engine.ConvertWithEngine(job), 0);
    EXPECT_EQ(job.Pixel(5, 39), (std::vector{239, 0}));
}

TEST(SourcePreparation, CorrectsTheColorsOfBayerCellsInPlace)
{
    Job job(BayerRG8, VY_CM_SENSOR_RAW8, 1, 100, 60, 20);
    job.source[1] = 80; // a green one
    // 32 in the matrix stands for 1. Red is 2 * 100 minus 70, the mean of the cell's greens, which
    // gives 130. Each green keeps its own value plus half of blue, 80 + 10 and 60 + 10. Blue would
    // be 20 - 100 and becomes 0.
    CorrectBayerColors(job, {{{64, -32, 0}, {0, 32, 16}, {-32, 0, 32}}});
    const auto cell = [&](int x) {
        return std::vector<int>{job.source[x], job.source[x + 1], job.source[kWidth + x],
                                job.source[kWidth + x + 1]};
    };
    EXPECT_EQ(cell(0), (std::vector{130, 90, 70, 0}));
    EXPECT_EQ(cell(kWidth - 2), (std::vector{140, 70, 70, 0}));
}

TEST(ConverterCodes, AreTheLibrarysOrTheCameras)
{
    std::vector<uint32_t> codes;
    // Goes through all codes up to 66, so refused ones such as 3 and 8 are checked too.
    for (uint32_t code = 0; code <= 66; ++code)
        if (MayLibraryConvertBy(code))
            codes.push_back(code);
    EXPECT_EQ(codes, (std::vector<uint32_t>{0, 1, 2, 4, 16, 32, 64, 65, 66}));
}

TEST(SimdLevels, TheSettingCapsThem)
{
    const SettingsFolder folder;
    platform::RegistryKey key(platform::Root::User, "Software\\Orx\\vyra");
    EXPECT_EQ(GetForcedSimdLevel(), kNoLevelCap);
    const std::pair<uint32_t, SimdLevel> caps[] = {{0, kGenericLevel}, {2, kSse2Level},   {4, kSsse3Level},
                                                   {5, kSse41Level},   {9, kAvx2Level},   {11, kAvx512Level},
                                                   {12, kNoLevelCap},  {~0u, kNoLevelCap}};
    for (const auto& [value, level] : caps) {
        // The setting is read again at the next call, so a change acts at once. 12 and the largest
        // number give no cap.
        key.WriteDword("Parameters", "ForceSimdInstructionSet", value);
        EXPECT_EQ(GetForcedSimdLevel(), level) << value;
        // A cap cannot raise the choice above what the processor has, so the choice is compared
        // just up to that level.
        if (level <= DetectCpuSimdLevel()) {
            EXPECT_EQ(ChooseKernelLevel().code, level) << value;
        }
    }
}

}
