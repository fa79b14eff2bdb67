// How fast images of 5 megapixels are converted: beside other libraries, and beside copying the result.
//
//   bench_conversions [--rounds N] [WORD...]
//
// Only the rows run whose name, with that of their table, has all the words: "peers one", "copies UYVY".
// Fails when a ratio is below its floor.
#include "renderer/converters.h"
#include "renderer/engine_tables.h"
#include "renderer/kernels/kernel_table.h"
#include "renderer/source_preparation.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#ifdef HAS_PEERS
#include <dc1394/dc1394.h>
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#endif

using namespace renderer;

namespace {

// 2448 x 2048 are 5,013,504 pixels.
constexpr int kWidth = 2448, kHeight = 2048;
constexpr size_t kPixels = size_t(kWidth) * kHeight;

using Work = std::function<void()>; // empty: there is no such thing

struct Options
{
    int rounds = 15;
    std::vector<std::string> words;

    // Each word must occur somewhere in the row's name, in any order and with the same capitals.
    // Without words all_of is true, and every row runs.
    bool Wants(const std::string& row) const
    {
        return std::ranges::all_of(words, [&](const auto& word) { return row.find(word) != row.npos; });
    }
};

double Milliseconds(const Work& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// The best time of each, in milliseconds. They take turns, so that what else the machine does hits all alike,
// and each runs twice in its turn, so that none depends on what the one before left in the caches. With a
// rest, each run begins when all threads have gone to sleep.
std::vector<double> BestTimes(const std::vector<Work>& works, int rounds, std::chrono::milliseconds rest = {})
{
    // An empty work is never timed and stays at infinity. Whoever prints the times must look at
    // the work first.
    std::vector<double> best(works.size(), INFINITY);
    for (int round = 0; round < rounds; ++round)
        for (size_t i = 0; i < works.size(); ++i)
            for (int run = 0; run < 2 && works[i]; ++run) {
                // The rest lies outside the measured time and comes before both runs of a turn.
                std::this_thread::sleep_for(rest);
                best[i] = std::min(best[i], Milliseconds(works[i]));
            }
    return best;
}

struct Source
{
    SourceClass sourceClass;
    uint32_t pixelType;
    // How many bits of noise a 16-bit word of the source gets, and the pitch with it: 8 means one
    // byte a pixel, all else two. Packed and YCbCr sources have 16, so that no bit of their words
    // is masked away.
    int bits;
};

constexpr Source kBayer8{SourceClass::Bayer, BayerRG8, 8}, kBayer10{SourceClass::Bayer, BayerRG10, 10},
    kBayer12{SourceClass::Bayer, BayerRG12, 12}, kPacked10{SourceClass::Bayer, BayerRG10p32, 16},
    kMono8{SourceClass::Mono, Raw8, 8}, kMono10{SourceClass::Mono, Raw10, 10},
    kMono12{SourceClass::Mono, Raw12, 12}, kYCbCr{SourceClass::Other, YCbCr422, 16};

// A raw image of noise, room for every result, and the tables of a usual correction.
class Images
{
public:
    Images()
    {
        // Each row of the matrix adds up to 1, as 1.4 - 0.3 - 0.1 does, so that grey stays grey.
        // The tables are built once, and all parameters point to them.
        const TableSettings settings{.gamma = 2.2,
                                     .gammaInTables = true,
                                     .colorCorrection = true,
                                     .matrix = {1.4, -0.3, -0.1, -0.2, 1.3, -0.1, 0.0, -0.4, 1.4}};
        BuildEngineTables(settings, *m_tables);
    }

    // The request points into source and target instead of holding pixels. A later request with
    // other bits therefore changes what an earlier one reads, so works have to run before the next
    // kind of source is asked for.
    ConversionRequest Request(const Source& from, uint32_t colorMode, int bytesPerPixel)
    {
        // New noise is made only when the bits differ from those of the last request. The
        // generator starts from its default seed each time, so a given number of bits always gets
        // the same image.
        if (std::exchange(m_bits, from.bits) != from.bits) {
            // With 8 bits a word holds two pixels, hence the full mask. With 12 bits it is (1 <<
            // 12) - 1 = 4095, which keeps samples in their range.
            const uint32_t mask = from.bits == 8 ? 0xFFFF : (1 << from.bits) - 1;
            std::ranges::generate(source,
                                  [mask, random = std::mt19937()]() mutable { return random() & mask; });
        }
        ConversionRequest request;
        request.sourceBuffer = reinterpret_cast<uint8_t*>(source.data());
        request.sourceDataSize = source.size() * sizeof source[0];
        request.sourcePitch = kWidth * (from.bits == 8 ? 1 : 2);
        request.sourceClass = from.sourceClass;
        request.sourcePixelType = from.pixelType;
        request.target.address = target.data();
        request.target.bitsPerPixel = 8 * bytesPerPixel;
        request.target.pitch = kWidth * bytesPerPixel;
        request.targetColorMode = colorMode;
        // The edges are inclusive: the last column is 2447, the last row 2047.
        request.aoiRight = kWidth - 1;
        request.aoiBottom = kHeight - 1;
        request.useOpenMp = areShared;
        return request;
    }

    // The result points to the tables of this object and must not outlive it. Without colour the
    // tables count as identity, and all steps that need them are off together.
    RenderParameters Parameters(bool withColor) const
    {
        return {.tables = m_tables.get(),
                .tablesAreIdentity = !withColor,
                .lutPathNeeded = withColor,
                .colorCorrectionActive = withColor,
                .whiteBalanceActive = withColor};
    }

    Work Copy(int bytesPerPixel)
    {
        return
            [this, bytesPerPixel] { std::memcpy(target.data(), m_original.data(), kPixels * bytesPerPixel); };
    }

    // Request copies this, so it has to be set before the requests are made; works that exist
    // already keep the old value.
    bool areShared = false; // among threads
    std::vector<uint16_t> source = std::vector<uint16_t>(kPixels);
    // Eight bytes a pixel are the most that a row of kConversions needs: the one with 4 words of
    // 16 bits.
    std::vector<uint8_t> target = std::vector<uint8_t>(kPixels * 8);

private:
    std::vector<uint8_t> m_original = std::vector<uint8_t>(kPixels * 8, 1);
    std::unique_ptr<EngineTables> m_tables = std::make_unique<EngineTables>();
    // No source has 0 bits, so the first request fills the image.
    int m_bits = 0;
};

// ---- Beside copying ----

struct Conversion
{
    const char* name;
    Source source;
    uint32_t colorMode;
    // Of all planes together: the planar row has 3, like the interleaved one. It also sets how
    // much the copy beside it moves.
    int bytesPerPixel;
    // Only rows with 1 get the variants with gradient, which put 2 in its place. The nearest row
    // brings 4.
    uint32_t bayerMode = 1;
    double secondOrderGamma = 0;
};

// Values left out at the end of a row take the defaults of Conversion. The second order row has to
// spell out its bayerMode of 1 to reach the gamma behind it.
constexpr Conversion kConversions[] = {
    {"Bayer to BGR, 24 bits", kBayer8, 1, 3},
    {"Bayer to BGR, 24 bits, nearest", kBayer8, 1, 3, 4},
    {"Bayer to BGR, 32 bits", kBayer8, 0, 4},
    {"Bayer to BGR, planes", kBayer8, 1 | Planar, 3},
    {"Bayer to BGR, 5-6-5", kBayer8, 2, 2},
    {"Bayer to BGR, 10 bits in 32", kBayer12, 25, 4},
    {"Bayer to BGR, second order", kBayer12, 25, 4, 1, 2.2},
    {"Bayer to BGR, 10 bits", kBayer10, 35, 6},
    {"Bayer to BGR, 12 bits", kBayer12, 30, 6},
    {"Bayer to BGR, 12 bits, 4 words", kBayer12, 31, 8},
    {"Bayer to grey, 8 bits", kBayer8, 6, 1},
    {"Bayer to grey, 10 bits", kBayer10, 34, 2},
    {"Bayer to grey, 12 bits", kBayer12, 26, 2},
    {"Bayer to grey, 16 bits", kBayer12, 28, 2},
    {"Bayer to grey in 24 bits", kBayer8, 19, 3},
    {"Bayer to grey in 32 bits", kBayer8, 21, 4},
    {"Bayer to grey in 5-6-5", kBayer8, 17, 2},
    {"Bayer to UYVY", kBayer8, 12, 2},
    {"Bayer to UYVY, grey", kBayer8, 13, 2},
    {"Bayer to UYVY, raw", kBayer8, 14, 2},
    {"Bayer to raw, 8 bits", kBayer8, 11, 1},
    {"Bayer to raw, 12 bits", kBayer12, 27, 2},
    {"mono to grey, 8 bits", kMono8, 6, 1},
    {"mono to grey, 12 bits", kMono12, 26, 2},
    {"mono to BGR, 24 bits", kMono8, 1, 3},
    {"mono to BGR, 32 bits", kMono8, 0, 4},
    {"mono to BGR, 5-6-5", kMono8, 2, 2},
    {"mono to BGR, 10 bits in 32", kMono12, 25, 4},
    {"mono to BGR, 10 bits", kMono10, 35, 6},
    {"mono to UYVY", kMono8, 12, 2},
    {"YCbCr to BGR, 24 bits", kYCbCr, 1, 3},
    {"YCbCr to BGR, 32 bits", kYCbCr, 0, 4},
    {"YCbCr to YCbCr", kYCbCr, 23, 2},
};

// As it is; with one thing changed; with gradient and colour step.
std::vector<Work> Variants(Images& images, const Conversion& conversion)
{
    // One bit each, so that changes combine: Gradient | Color is 12 and passes both tests below.
    enum Change
    {
        Means = 1,
        Mirror = 2,
        Gradient = 4,
        Color = 8
    };
    // Gradient is a way to interpolate a Bayer image. Mono and YCbCr sources have nothing to
    // interpolate, a raw target keeps the pattern, and a row with its own bayerMode would lose it.
    const bool hasGradient = conversion.source.sourceClass == SourceClass::Bayer &&
                             conversion.bayerMode == 1 && !IsSensorRawMode(conversion.colorMode);
    std::vector<Work> works;
    // The order is that of the columns in the heading of CompareWithCopying. The plus signs turn
    // enumerators into int, as the elements of a braced list must share one type with the 0.
    for (int changes : {0, +Means, +Mirror, +Gradient, +Color, Gradient | Color}) {
        ConversionRequest request =
            images.Request(conversion.source, conversion.colorMode, conversion.bytesPerPixel);
        request.orientationFlags = changes & Mirror ? Mirrored : 0u;
        RenderParameters parameters = images.Parameters(changes & Color);
        parameters.bayerConversionMode = changes & Gradient ? 2 : conversion.bayerMode;
        parameters.secondOrderGamma = conversion.secondOrderGamma;
        parameters.needBrightnessStats = changes & Means;
        // Request and parameters are captured by value, since both end with this turn of the loop.
        // The converter is chosen anew in each run, so the choice is part of the time.
        works.push_back([=] { ChooseConverter(request)(request, parameters); });
        // An emptied work keeps its place, so that the later columns don't shift. It is neither
        // run nor divided, and prints as a dash.
        if (changes & Gradient && !hasGradient)
            works.back() = nullptr;
    }
    return works;
}

void PrintCopies(const char* name, Work copy, std::vector<Work> works, int rounds)
{
    // The copy goes last, where times.back() finds it, and takes its turns among the conversions.
    // The first work is the plain conversion, whose milliseconds are printed too.
    works.push_back(copy);
    const std::vector<double> times = BestTimes(works, rounds);
    std::printf("%-32s%7.2f%7.2f", name, times.back(), times.front());
    // With a copy of 0.50 ms, a conversion of 1.25 ms prints as 2.5. The bound leaves out the copy
    // itself.
    for (size_t i = 0; i + 1 < works.size(); ++i)
        works[i] ? std::printf("%10.1f", times[i] / times.back()) : std::printf("%10s", "-");
    std::printf("\n");
}

void CompareWithCopying(Images& images, const Options& options)
{
    images.areShared = false;
    bool hasHeading = false;
    // Prints the heading before the first row that is wanted, and none if no row is. exchange
    // answers the old value, so only the first call finds false.
    auto wants = [&](const std::string& name) {
        if (!options.Wants("copies " + name))
            return false;
        if (!std::exchange(hasHeading, true))
            std::printf("\nIn copies of the result, one thread\n%-32s%7s%7s%10s%10s%10s%10s%10s%10s\n",
                        "ms:", "copy", "plain", "plain", "means", "mirrored", "gradient", "colour", "both");
        return true;
    };
    for (const Conversion& conversion : kConversions)
        if (wants(conversion.name))
            PrintCopies(conversion.name, images.Copy(conversion.bytesPerPixel), Variants(images, conversion),
                        options.rounds);

    // The works hold a reference to this object. PrintCopies runs them before it returns, so it
    // outlives them.
    SourcePreparation preparation;
    auto prepare = [&](const char* name, const Source& source, auto step) {
        if (!wants(name))
            return;
        const int bytes = source.bits == 8 ? 1 : 2;
        const ConversionRequest request = images.Request(source, 0, bytes);
        // There is just one work, so the row ends after the plain column.
        PrintCopies(name, images.Copy(bytes), {[&] { step(request); }}, options.rounds);
    };
    // The image comes by value: whatever a step changes in the request, the next run begins with
    // the original one.
    auto balance = [&](ConversionRequest image) { preparation.WhiteBalance(image, {1.3, 1.0, 1.7}); };
    prepare("white balance, 8 bits", kBayer8, balance);
    prepare("white balance, 12 bits", kBayer12, balance);
    prepare("unpacking 10 bits", kPacked10,
            [&](ConversionRequest image) { preparation.UnpackTenBitPacked(image); });
}

// ---- Beside other libraries ----

#ifdef HAS_PEERS

enum class Peer
{
    Bilinear,        // OpenCV
    EdgeAware,       // OpenCV
    EdgeAwareColors, // OpenCV, then its LUT and transform
    HighQuality      // libdc1394, the same filters as our gradient
};

// The least ratio that we accept, at each of these levels; 0: any.
constexpr const char* kLevels[] = {"ssse3", "sse41", "avx2", "avx512", "avx512vbmi"};
using Floors = std::array<double, std::size(kLevels)>;

struct Comparison
{
    const char* name;
    Source source;
    Demosaic demosaic;
    Peer peer;
    // One floor for each entry of kLevels, in its order: the third is for avx2. A comparison
    // without manyThreads has zeros there and is left out of that table.
    Floors oneThread, manyThreads = {};
};

// clang-format off
constexpr Comparison kComparisons[] = {
    {"8 bits, quad centre : OpenCV bilinear", kBayer8, Demosaic::QuadCentre, Peer::Bilinear,
     {0.95, 0.95, 1.5, 2, 2}, {1, 1, 1.5, 1.5, 1.5}},
    {"8 bits, gradient : OpenCV edge-aware", kBayer8, Demosaic::Gradient, Peer::EdgeAware,
     {0.8, 0.8, 1.4, 2, 2}, {0.55, 0.55, 1, 1.3, 1.3}},
    {"8 bits, gradient : libdc1394", kBayer8, Demosaic::Gradient, Peer::HighQuality,
     {5, 5, 8, 12, 12}},
    {"12 bits, quad centre : OpenCV bilinear", kBayer12, Demosaic::QuadCentre, Peer::Bilinear,
     {1.25, 1.25, 1.7, 2, 2}},
    {"12 bits, gradient : OpenCV edge-aware", kBayer12, Demosaic::Gradient, Peer::EdgeAware,
     {2, 2.7, 4.5, 6, 6}},
    {"8 bits, gradient, tone, matrix : OpenCV", kBayer8, Demosaic::Gradient, Peer::EdgeAwareColors,
     {1.2, 1.2, 1.6, 0, 3}},
};
// clang-format on

Work PeerWork(Images& images, const Comparison& comparison)
{
    const bool bytes = comparison.source.bits == 8;
    // Both wrap the buffers of Images without copying. A const Mat as output can't be given
    // another size or type, so OpenCV writes into the target in place. Samples above 8 bits travel
    // in 16-bit words.
    const cv::Mat source(kHeight, kWidth, bytes ? CV_8U : CV_16U, images.source.data());
    const cv::Mat target(kHeight, kWidth, bytes ? CV_8UC3 : CV_16UC3, images.target.data());
    switch (comparison.peer) {
    case Peer::Bilinear:
        // The lambda copies only the headers; the pixels stay shared with Images, which must live
        // longer than the work.
        return [=] { cv::cvtColor(source, target, cv::COLOR_BayerRG2BGR); };
    case Peer::EdgeAware:
        return [=] { cv::cvtColor(source, target, cv::COLOR_BayerRG2BGR_EA); };
    case Peer::HighQuality:
        // This function takes samples of one byte, so a comparison with this peer needs a source
        // of 8 bits.
        return [=] {
            dc1394_bayer_decoding_8bit(source.data, target.data, kWidth, kHeight, DC1394_COLOR_FILTER_RGGB,
                                       DC1394_BAYER_METHOD_HQLINEAR);
        };
    case Peer::EdgeAwareColors:
        break;
    }
    // Only the peer with colours gets here; the others have returned, and need neither table nor
    // second image.
    cv::Mat tone(1, 256, CV_8UC3), corrected(kHeight, kWidth, CV_8UC3);
    // The same gamma of 2.2 as in the tables of Images, for all three channels: 128 becomes 255 *
    // (128 / 255) ^ (1 / 2.2) = 186.4, cut to 186.
    for (int i = 0; i < 256; ++i)
        tone.at<cv::Vec3b>(i) = cv::Vec3b::all(uint8_t(std::pow(i / 255.0, 1 / 2.2) * 255));
    // The matrix of Images with rows and columns in reverse, as OpenCV's pixels come as B, G, R:
    // the last row there, 0.0, -0.4, 1.4, is the first one here, 1.4, -0.4, 0.
    const cv::Mat matrix = (cv::Mat_<float>(3, 3) << 1.4, -0.4, 0, -0.1, 1.3, -0.2, -0.1, -0.3, 1.4);
    return [=] {
        cv::cvtColor(source, target, cv::COLOR_BayerRG2BGR_EA);
        cv::LUT(target, tone, target);
        cv::transform(target, corrected, matrix);
    };
}

Work OwnWork(Images& images, const Comparison& comparison, std::string_view levelName)
{
    // The result of find is used unchecked, so each name in kLevels must also exist in
    // kKernelLevels.
    const KernelLevel& level = *std::ranges::find(kKernelLevels, levelName, &KernelLevel::name);
    // An empty work marks a level that can't run on this machine. It shows as a dash and can't
    // miss its floor.
    if (!level.CanRun())
        return nullptr;
    const bool bytes = comparison.source.bits == 8, withColor = comparison.peer == Peer::EdgeAwareColors;
    // Taken straight from the table of its level, not through ChooseConverter as in Variants, so
    // that one machine can measure several levels side by side.
    const Kernel kernel = level.Find(bytes ? Output::Bgr24 : Output::Bgr12, comparison.demosaic, withColor);
    // The result has the size of the peer's: 3 bytes a pixel for 8 bits, otherwise 6.
    const ConversionRequest request = images.Request(comparison.source, bytes ? 1 : 30, bytes ? 3 : 6);
    const RenderParameters parameters = images.Parameters(withColor);
    return [=] { kernel(request, parameters); };
}

// Answers how many floors were missed.
int PrintRatios(Images& images, const Comparison& comparison, const char* name, const Floors& floors,
                int rounds, std::chrono::milliseconds rest = {})
{
    std::vector<Work> works;
    for (const char* level : kLevels)
        works.push_back(OwnWork(images, comparison, level));
    // The peer goes last, so that index i means the same level in works, times and floors, and
    // back() is the peer.
    works.push_back(PeerWork(images, comparison));
    const std::vector<double> times = BestTimes(works, rounds, rest);

    int misses = 0;
    std::printf("%-40s%8.2f", name, times.back());
    for (size_t i = 0; i < floors.size(); ++i) {
        // Above 1 ours is faster: 6 ms for the peer and 3 ms for ours give 2.00. A level that
        // didn't run has an infinite time and a ratio of 0, which is why missed asks for the work
        // first.
        const double ratio = times.back() / times[i];
        const bool missed = works[i] && ratio < floors[i];
        misses += missed;
        char floor[32] = "";
        if (floors[i] != 0)
            std::snprintf(floor, sizeof floor, "(%g)%s", floors[i], missed ? " MISS" : "");
        works[i] ? std::printf("%7.2f %-11s", ratio, floor) : std::printf("%7s%12s", "-", "");
    }
    std::printf("\n");
    return misses;
}

int CompareWithPeers(Images& images, const Options& options, bool shared)
{
    // Has to come before PrintRatios, whose requests copy it. The peer is given threads to match,
    // or the ratio would compare unlike things.
    images.areShared = shared;
    cv::setNumThreads(shared ? -1 : 1); // -1: its default
    int rows = 0, misses = 0;
    for (const Comparison& comparison : kComparisons) {
        const Floors& floors = shared ? comparison.manyThreads : comparison.oneThread;
        const std::string table = shared ? "peers many threads " : "peers one thread ";
        // Floors that are all 0 mean that the comparison has no row in this table.
        if (floors == Floors() || !options.Wants(table + comparison.name))
            continue;
        if (rows++ == 0) {
            std::printf("\nThe peer's time : ours (its floor), %s\n%48s",
                        shared ? "all processors" : "one thread", "peer, ms");
            for (const char* level : kLevels)
                std::printf("   %-16s", level);
            std::printf("\n");
        }
        // With the default of 15 that makes 120 rounds, each running every work twice.
        const int rounds = options.rounds * (shared ? 8 : 1); // many threads are less steady
        misses += PrintRatios(images, comparison, comparison.name, floors, rounds);
        // The second row shows what waking the threads costs. It has no floors, so its answer is
        // always 0 and may be dropped. At 120 rounds the rests alone take up to 120 x 2 x 6 x 5 ms
        // = 7.2 s.
        if (shared)
            PrintRatios(images, comparison, "  each after a rest", Floors(), rounds,
                        std::chrono::milliseconds(5));
    }
    return misses;
}

#endif

// A number below 1, or text that atoi reads as 0, becomes one round, as BestTimes needs at least
// one to have a time. A --rounds with nothing behind it counts as a word.
Options ReadOptions(int count, char** arguments)
{
    Options options;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--rounds" && i + 1 < count)
            options.rounds = std::max(std::atoi(arguments[++i]), 1);
        else
            options.words.push_back(argument);
    }
    return options;
}

}

int main(int count, char** arguments)
{
    const Options options = ReadOptions(count, arguments);
    Images images;
    int misses = 0;
#ifdef HAS_PEERS
    misses += CompareWithPeers(images, options, false);
    misses += CompareWithPeers(images, options, true);
#else
    std::printf("Built without OpenCV and libdc1394: no comparison with them. bench/run installs both.\n");
#endif
    CompareWithCopying(images, options);
    if (misses != 0)
        std::printf("\nFloors missed: %d\n", misses);
    // Becomes exit code 1 however many floors were missed. Comparing with copies has no floors and
    // doesn't count.
    return misses != 0;
}
