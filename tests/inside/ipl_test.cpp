// Formats that only the image-processing library reads, converted by a camera's engine.
#include "base/return_codes.h"
#include "correction/hot_pixels.h"
#include "device/conversion/engine.h"
#include "drivers/ipl_sdk/simulation.h"
#include "img/pixel_types.h"
#include "tests/inside/zent_camera.h"
#include "zent/ipl/library.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <vector>

namespace {

constexpr int kWidth = 16, kHeight = 12;

class WithoutLibrary
{
public:
    ~WithoutLibrary() { m_functions = m_kept; }

private:
    zent::ipl::IplLibrary& m_functions =
        const_cast<zent::ipl::IplLibrary&>(zent::ipl::IplLibrary::Functions());
    const zent::ipl::IplLibrary m_kept = std::exchange(m_functions, {});
};

// What a source sends of a wall that is 200 red, 80 green and 20 blue.
struct Source
{
    const char* name;
    uint32_t pixelType;
    const char* samples; // of a cell of 2 x 2 pixels, or of a pixel
    bool mosaic;
    int lowBits; // beyond the upper eight: 0, 2 or 4
    enum Packing
    {
        None,
        Grouped, // the lower bits in a byte of their own
        Stream,  // the bits of all samples one after the other
    } packing;

    friend void PrintTo(const Source& source, std::ostream* out) { *out << source.name; }

    std::vector<uint8_t> Line(int y) const
    {
        const std::string kinds = mosaic ? std::string(samples).substr(y % 2 * 2, 2) : samples;
        const size_t samplesOfLine = mosaic ? kWidth : kWidth * kinds.size();
        std::vector<uint8_t> bytes;
        uint32_t waiting = 0;
        int count = 0; // of bits that wait
        for (size_t i = 0; i < samplesOfLine; ++i) {
            const char kind = kinds[i % kinds.size()];
            const int value = kind == 'R'   ? 200
                              : kind == 'G' ? 80
                              : kind == 'B' ? 20
                              : kind == 'Y' ? 120
                                            : 255;
            if (packing == Stream) {
                waiting |= uint32_t(value) << (lowBits + count);
                for (count += 8 + lowBits; count >= 8; count -= 8, waiting >>= 8)
                    bytes.push_back(uint8_t(waiting));
                continue;
            }
            if (lowBits && packing == None) {
                bytes.push_back(uint8_t(value << lowBits));
                bytes.push_back(uint8_t(value >> (8 - lowBits)));
                continue;
            }
            bytes.push_back(uint8_t(value));
            if (packing == Grouped && i % (8 / lowBits) == size_t(8 / lowBits - 1))
                bytes.push_back(0);
        }
        return bytes;
    }
};

constexpr Source kSources[]{
    {"BayerBG8", 55, "BGGR", true, 0, Source::None},
    {"BayerGR10", 50, "GRBG", true, 2, Source::None},
    {"BayerGB12", 54, "GBRG", true, 4, Source::None},
    {"BayerRG10g40", 58, "RGGB", true, 2, Source::Grouped},
    {"BayerBG12g24", 65, "BGGR", true, 4, Source::Grouped},
    {"RGBa10", 39, "RGBa", false, 2, Source::None},
    {"BGRa12", 42, "BGRa", false, 4, Source::None},
    {"Mono10g40", 66, "Y", false, 2, Source::Grouped},
    {"Mono12g24", 67, "Y", false, 4, Source::Grouped},
    {"BayerRG10p", 35, "RGGB", true, 2, Source::Stream},
    {"Mono12p", 38, "Y", false, 4, Source::Stream},
    {"BayerGR10p", 47, "GRBG", true, 2, Source::Stream},
    {"BayerBG12p", 44, "BGGR", true, 4, Source::Stream},
};

class Ipl : public testing::Test
{
protected:
    void Load(const Source& source)
    {
        raw.clear();
        for (int y = 0; y < kHeight; ++y) {
            const std::vector<uint8_t> line = source.Line(y);
            raw.insert(raw.end(), line.begin(), line.end());
        }
        sourcePitch = raw.size() / kHeight;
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
        request.sourcePitch = sourcePitch;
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
    size_t sourcePitch = 0;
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
    const WithoutLibrary missing;
    EXPECT_NE(Convert(VY_CM_BGR8_PACKED, 24), kSuccess);
    EXPECT_EQ(std::ranges::count(image, 0xEE), std::ssize(image));
}

INSTANTIATE_TEST_SUITE_P(, IplFormat, testing::ValuesIn(kSources));

TEST_F(Ipl, ShowsRawSamples)
{
    for (const Source& source : kSources) {
        if (!source.mosaic || source.lowBits == 0)
            continue;
        SCOPED_TRACE(source.name);
        Load(source);
        const uint32_t colorMode = source.lowBits == 2 ? VY_CM_SENSOR_RAW10 : VY_CM_SENSOR_RAW12;
        ASSERT_EQ(Convert(colorMode, 16), kSuccess);
        const auto* samples = reinterpret_cast<const uint16_t*>(image.data());
        for (const int place : {0, 1, 2, 3}) {
            const char kind = source.samples[place];
            const int value = kind == 'R' ? 200 : kind == 'G' ? 80 : 20;
            EXPECT_EQ(samples[place / 2 * kWidth + place % 2], value << source.lowBits);
        }
        raw.pop_back();
        EXPECT_EQ(Convert(colorMode, 16), kBufferTooSmall);
    }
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

TEST_F(Ipl, GoesOnAfterEachFailureOfTheLibrary)
{
    Load(kSources[0]);
    engine.SetOwnGamma(2.0);
    const double swap[]{0, 0, 1, 0, 1, 0, 1, 0, 0};
    engine.SetColorCorrection(1, swap);
    engine.SetAutoBrightnessActive(true);
    padding = 4; // so that the library's own memory is copied
    const auto convert = [&] { return Convert(VY_CM_BGR8_PACKED, 24, renderer::Mirrored); };
    ASSERT_EQ(convert(), kSuccess);
    const std::vector<uint8_t> good = image;

    for (const char* needed : {"Image_ConstructFromBuffer", "Image_ConvertTo", "Image_GetData",
                               "ImageTransformer_Construct", "ImageTransformer_MirrorLeftRightInPlace"}) {
        SCOPED_TRACE(needed);
        ipl_sim::FailOnce(needed, 7);
        EXPECT_EQ(convert(), kCannotConvertImage);
        EXPECT_EQ(convert(), kSuccess);
        EXPECT_EQ(image, good);
    }
    for (const char* leftOut :
         {"GammaCorrector_Construct", "GammaCorrector_ProcessInPlace",
          "ColorCorrector_SetColorCorrectionFactors", "ColorCorrector_ProcessInPlace"}) {
        SCOPED_TRACE(leftOut);
        ipl_sim::FailOnce(leftOut, 7);
        EXPECT_EQ(convert(), kSuccess);
        EXPECT_NE(image, good);
        EXPECT_EQ(convert(), kSuccess);
        EXPECT_EQ(image, good);
    }
    ipl_sim::FailOnce("Histogram_Construct", 7);
    EXPECT_EQ(convert(), kSuccess);
    EXPECT_EQ(engine.GetChannelMeans().overall, 0);
    EXPECT_EQ(convert(), kSuccess);
    EXPECT_GT(engine.GetChannelMeans().overall, 0);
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

// ---- The library's failures

template <class Exception>
void ExpectFailure(int32_t code, const std::string& name)
{
    SCOPED_TRACE(code);
    ipl_sim::FailOnce("ImageTransformer_Construct", code);
    try {
        zent::Get<&zent::ipl::IplLibrary::ImageTransformer_Construct>();
        ADD_FAILURE() << "no exception";
    } catch (const zent::ipl::Exception& failure) {
        EXPECT_EQ(typeid(failure), typeid(Exception));
        EXPECT_EQ(failure.what(), "[Error-Code: " + std::to_string(code) + " (" + name +
                                      ") | Error-Description: A simulated failure]");
    }
}

TEST_F(Ipl, TellsItsFailures)
{
    using namespace zent::ipl;
    ExpectFailure<IOException>(3, "ZENT_IPL_RETURN_CODE_IO_ERROR");
    ExpectFailure<Exception>(4, "ZENT_IPL_RETURN_CODE_BUFFER_TOO_SMALL");
    ExpectFailure<InvalidArgumentException>(5, "ZENT_IPL_RETURN_CODE_INVALID_ARGUMENT");
    ExpectFailure<OutOfRangeException>(6, "ZENT_IPL_RETURN_CODE_OUT_OF_RANGE");
    ExpectFailure<ImageFormatNotSupportedException>(7, "ZENT_IPL_RETURN_CODE_IMAGE_FORMAT_NOT_SUPPORTED");
    ExpectFailure<ImageFormatInterpretationException>(8, "");
    ExpectFailure<Exception>(-1, "");
}

// ---- Cameras that send such formats

using Formats = std::vector<std::string>;

class IplCamera : public ZentCameraTest<>
{
protected:
    static constexpr int kBlock = 16;

    void OpenWith(const Formats& formats)
    {
        if (zent)
            zent->Unplug();
        OpenZent({.formats = formats});
        // The library does what the camera can't.
        for (const char* name : {"LUTSelector", "ReverseX", "ReverseY"})
            zent->Remove(name);
        Reopen();
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{64, 64, 128, 64}), 0);
        ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    }

    static zent_sim::Light Blocks(int x, int y) // each of its own colour
    {
        const int column = x / kBlock, row = y / kBlock;
        const auto level = [](int value) { return uint16_t(500 + value % 3000); };
        return {level(611 * column + 101 * row), level(701 * column + 307 * row),
                level(907 * (column + row))};
    }

    // From the middle of each block, where no neighbour has a share.
    std::vector<int> Samples(int32_t mode, int bits)
    {
        Prepare(mode, bits);
        zent->Show(Blocks);
        EXPECT_EQ(vy_FreezeVideo(handle, patience), 0);
        const Picture picture = InMemory();
        const int bytes = bits == 24 ? 1 : 2, channels = std::min(bits / 8 / bytes, 3); // no fourth
        const int surplus = mode == VY_CM_MONO16 ? 4 : 0;
        std::vector<int> samples;
        for (int y = kBlock / 2 - 1; y < picture.height; y += kBlock) {
            for (int x = kBlock / 2 - 1; x < picture.width; x += kBlock) {
                const uint8_t* sample = &picture.bytes[size_t(y) * picture.pitch + x * bits / 8];
                for (int i = 0; i < channels; ++i, sample += bytes)
                    samples.push_back((sample[0] | (bytes == 2 ? sample[1] << 8 : 0)) >> surplus);
            }
        }
        return samples;
    }

    using Images = std::map<int32_t, std::vector<int>>;

    Images AllModes()
    {
        Images images;
        for (const auto& [mode, bits] : {std::pair(VY_CM_BGR8_PACKED, 24),
                                         {VY_CM_RGB8_PACKED, 24},
                                         {VY_CM_MONO10, 16},
                                         {VY_CM_MONO12, 16},
                                         {VY_CM_MONO16, 16},
                                         {VY_CM_BGR10_UNPACKED, 48},
                                         {VY_CM_BGR12_UNPACKED, 48},
                                         {VY_CM_BGRA12_UNPACKED, 64},
                                         {VY_CM_RGB10_UNPACKED, 48},
                                         {VY_CM_RGB12_UNPACKED, 48},
                                         {VY_CM_RGBA12_UNPACKED, 64}})
            images[mode] = Samples(mode, bits);
        return images;
    }

    static void ExpectAlike(const Images& images, const Images& expected)
    {
        for (const auto& [mode, samples] : images) {
            SCOPED_TRACE(mode);
            const std::vector<int>& others = expected.at(mode);
            ASSERT_EQ(samples.size(), others.size());
            for (size_t i = 0; i < samples.size(); ++i)
                ASSERT_NEAR(samples[i], others[i], 16) << "sample " << i; // grey has other weights
        }
    }

    const Formats usual{"BayerRG8", "BayerRG10", "BayerRG12"};
    const std::vector<Formats> others{{"BayerRG8", "BayerRG10g40ORX", "BayerRG12g24ORX"},
                                      {"BayerRG8", "BayerGB10g40ORX", "BayerBG12g24ORX"},
                                      {"BayerRG8", "BayerBG10g40ORX", "BayerGR12g24ORX"},
                                      {"BayerRG8", "BayerGR10", "BayerGB12"},
                                      {"BayerRG8", "BayerRG10p", "BayerRG12p"},
                                      {"BayerRG8", "BayerGB10p", "BayerGR12p"},
                                      {"BayerGB8", "BayerGB10", "BayerBG12"}};
};

TEST_F(IplCamera, GivesTheImagesOfOtherCameras)
{
    const auto change = [&] {
        EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
        EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_3, nullptr), 0);
    };
    OpenWith(usual);
    const Images plain = AllModes();
    change();
    const Images changed = AllModes();
    EXPECT_NE(plain, changed);
    for (const Formats& formats : others) {
        SCOPED_TRACE(formats[1]);
        OpenWith(formats);
        ExpectAlike(AllModes(), plain);
        change();
        ExpectAlike(AllModes(), changed);
    }
}

TEST_F(IplCamera, MaySendOnlySamplesWithoutGaps)
{
    OpenWith(usual);
    const Images expected = AllModes();
    OpenWith({"BayerGR10p", "BayerBG12p"});
    ExpectAlike(AllModes(), expected);
    Reopen();
    EXPECT_FALSE(Samples(VY_CM_BGR8_PACKED, 24).empty()) << "it starts with what it has";

    OpenWith({"Mono10p", "Mono12p"});
    ExpectAlike({{VY_CM_MONO10, Samples(VY_CM_MONO10, 16)}, {VY_CM_MONO12, Samples(VY_CM_MONO12, 16)}},
                expected);
}

TEST_F(IplCamera, MaySendColorsWithAFourthWord)
{
    const struct
    {
        const char* format;
        int32_t mode;
    } cases[]{{"RGBa10", VY_CM_RGB10_UNPACKED},
              {"RGBa12", VY_CM_RGB12_UNPACKED},
              {"BGRa10", VY_CM_BGR10_UNPACKED},
              {"BGRa12", VY_CM_BGR12_UNPACKED}};
    OpenWith(usual);
    Images expected;
    for (const auto& [format, mode] : cases)
        expected[mode] = Samples(mode, 48);
    for (const auto& [format, mode] : cases) {
        SCOPED_TRACE(format);
        OpenWith({"BayerRG8", format});
        ExpectAlike({{mode, Samples(mode, 48)}}, expected);
        EXPECT_EQ(zent->Text("PixelFormat"), format);
    }
}

TEST_F(IplCamera, LosesItsHotPixels)
{
    constexpr int kWall = 60;
    uint16_t list[]{3, 94, 84, 115, 105, 120, 99};
    const struct
    {
        int32_t mode, bits, surplus;
    } modes[]{{VY_CM_SENSOR_RAW10, 16, 2}, {VY_CM_SENSOR_RAW12, 16, 4}, {VY_CM_SENSOR_RAW8, 8, 0}};
    for (const Formats& formats : others) {
        SCOPED_TRACE(formats[1]);
        OpenWith(formats);
        for (int i = 1; i < 7; i += 2)
            zent->AddHotPixel(list[i], list[i + 1]);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
        for (const auto& [mode, bits, surplus] : modes) {
            SCOPED_TRACE(mode);
            const auto brightest = [&] {
                const Picture picture = Take(sim::Wall(kWall, kWall, kWall), mode, bits);
                uint32_t most = 0;
                for (int i = 0; i < picture.width * picture.height; ++i)
                    most = std::max(most, picture.At(i % picture.width, i / picture.width));
                return most >> surplus;
            };
            EXPECT_EQ(brightest(), 255u);
            ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1), 0);
            EXPECT_EQ(brightest(), kWall) << "found";
            ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 0), 0);
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
            EXPECT_EQ(brightest(), kWall) << "listed";
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_OFF, nullptr, 0), 0);
        }
    }
}

TEST_F(IplCamera, KeepsItsColorModeWithoutTheLibrary)
{
    OpenWith(others[0]);
    const std::vector<int> before = Samples(VY_CM_BGR8_PACKED, 24);
    const WithoutLibrary missing;
    for (const int32_t mode : {VY_CM_BGR12_UNPACKED, VY_CM_MONO10, VY_CM_SENSOR_RAW12})
        EXPECT_NE(vy_SetColorMode(handle, mode), 0);
    EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_BGR8_PACKED);
    EXPECT_EQ(Samples(VY_CM_BGR8_PACKED, 24), before);
}

TEST_F(IplCamera, LeavesTheImagesOfAllFormatsToTheLibrary)
{
    for (const auto& [formats, byLibrary] : {std::pair(others[0], true), {usual, false}}) {
        OpenWith(formats);
        const uint64_t before = ipl_sim::CallsOf("Image_ConvertToBuffer");
        Samples(VY_CM_BGR8_PACKED, 24);
        EXPECT_EQ(zent->Text("PixelFormat"), "BayerRG8");
        EXPECT_EQ(ipl_sim::CallsOf("Image_ConvertToBuffer") != before, byLibrary);
    }
}

TEST_F(IplCamera, StaysAsItIsWhenNoFurtherOnesAreWanted)
{
    OpenWith(others[0]);
    const std::vector<int> before = Samples(VY_CM_BGR12_UNPACKED, 48);
    uint32_t wanted = 0;
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &wanted, sizeof wanted), 0);
    EXPECT_EQ(Samples(VY_CM_BGR12_UNPACKED, 48), before);
}

}
