#include "renderer_reference.h"

#include "renderer/kernels/kernel_table.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

using namespace renderer;
using reference::GuardedImage;
using reference::Mosaic;
using reference::Rgb;

namespace {

struct BgrOutput
{
    Output output;
    int bits, words;
};
constexpr BgrOutput kBgrOutputs[] = {{Output::Bgr24, 8, 3},     {Output::Bgr32, 8, 4},
                                     {Output::BgrPlanar, 8, 1}, {Output::Bgr10, 10, 3},
                                     {Output::Bgr12, 12, 3},    {Output::Bgr12x4, 12, 4}};

int VectorBytes(const KernelLevel& level)
{
    return level.code >= kAvx512Level ? 64
           : level.code >= kAvx2Level ? 32
           : level.code >= kSse2Level ? 16
                                      : 0;
}

// Columns of a line that go through vectors: from 2 on, in whole steps, and never the last two.
int VectorColumns(const KernelLevel& level, int width, int sampleBytes)
{
    const int step = VectorBytes(level) / sampleBytes;
    return step && width > 4 ? (width - 4) / step * step : 0;
}

// Any image can be told from its seed: noise, black and white, or nearly flat.
template <class Sample>
void Paint(const GuardedImage<Sample>& image, int highest, uint32_t seed)
{
    std::mt19937 random(seed);
    for (Sample& sample : image)
        switch (seed % 3) {
        case 0:
            sample = Sample(random() % (highest + 1));
            break;
        case 1:
            sample = random() % 2 ? Sample(highest) : Sample(0);
            break;
        default:
            sample = Sample(highest / 2 + random() % 20);
        }
}

template <class Sample>
void CompareWithReference(const BgrOutput& row, int width, int height, uint32_t seed)
{
    const int highest = (1 << row.bits) - 1;
    const GuardedImage<Sample> source(size_t(width) * height);
    Paint(source, highest, seed);

    const bool planar = row.output == Output::BgrPlanar;
    const int gap = planar ? 0 : int(seed % 3); // samples between the lines of the target
    const int linesWords = width * row.words + gap;
    const size_t words =
        planar ? size_t(3) * width * height : size_t(linesWords) * (height - 1) + width * row.words;
    ConversionRequest request;
    request.sourceBuffer = source.bytes();
    request.sourcePitch = width * sizeof(Sample);
    request.target.pitch = uint32_t(linesWords * sizeof(Sample));
    request.aoiRight = width - 1;
    request.aoiBottom = height - 1;
    request.targetColorMode = seed & 4 ? RgbOrder : 0;
    request.orientationFlags = (seed & 8 ? BottomUp : 0u) | (seed & 16 ? Mirrored : 0u);
    RenderParameters parameters{.needColorStats = true};

    for (Demosaic demosaic : {Demosaic::Gradient, Demosaic::QuadCentre, Demosaic::Nearest, Demosaic::Grey}) {
        const Mosaic<Sample> mosaic{source.begin(), width, height, highest};
        const int written =
            demosaic == Demosaic::Grey ? height : height & ~1; // a mosaic's odd last line is not
        uint64_t sums[3] = {};
        for (const KernelLevel& level : kKernelLevels) {
            const Kernel kernel = level.Find(row.output, demosaic, false);
            if (!kernel || !level.CanRun())
                continue;
            std::vector<Sample> expected(words, Sample(0xEEEE));
            std::fill(std::begin(sums), std::end(sums), 0);
            for (int y = 0; y < written; ++y)
                for (int x = 0; x < width; ++x) {
                    const Rgb color = mosaic.Color(demosaic, y, x);
                    const int line = seed & 8 ? height - 1 - y : y, column = seed & 16 ? width - 1 - x : x;
                    const size_t first = planar ? size_t(line) * width + column
                                                : size_t(line) * linesWords + column * row.words;
                    const size_t next = planar ? size_t(width) * height : 1;
                    expected[first + (seed & 4 ? 0 : 2 * next)] = Sample(color.red);
                    expected[first + next] = Sample(color.green);
                    expected[first + (seed & 4 ? 2 * next : 0)] = Sample(color.blue);
                    if (row.words == 4 && demosaic != Demosaic::Grey && x >= 2 &&
                        x < 2 + VectorColumns(level, width, sizeof(Sample)))
                        expected[first + 3] = 0;
                    sums[0] += color.red;
                    sums[1] += color.green;
                    sums[2] += color.blue;
                }

            const GuardedImage<Sample> target(words, Sample(0xEEEE));
            request.target.address = target.bytes();
            const ChannelMeans means = kernel(request, parameters);
            const auto [wrong, right] = std::mismatch(target.begin(), target.end(), expected.begin());
            ASSERT_EQ(wrong, target.end())
                << level.name << " output " << int(row.output) << " interpolation " << int(demosaic) << " "
                << width << " x " << height << " seed " << seed << ": word " << wrong - target.begin()
                << " is " << int(*wrong) << ", not " << int(*right);
            const double pixels = double(width) * height;
            ASSERT_EQ(means.red, double(sums[0] >> (row.bits - 8)) / pixels) << level.name;
            ASSERT_EQ(means.green, double(sums[1] >> (row.bits - 8)) / pixels) << level.name;
            ASSERT_EQ(means.blue, double(sums[2] >> (row.bits - 8)) / pixels) << level.name;
        }
    }
}

TEST(RendererKernels, ColorPixelsEqualTheReferenceAtEveryLevel)
{
    uint32_t seed = 1;
    for (int width = 4; width <= 200; width += 2)
        for (const BgrOutput& row : kBgrOutputs)
            for (int i = 0; i < 3; ++i) {
                const int height = 2 + int(++seed * 7 % 6);
                if (row.bits == 8)
                    CompareWithReference<uint8_t>(row, width, height, seed);
                else
                    CompareWithReference<uint16_t>(row, width, height, seed);
                if (HasFatalFailure())
                    return;
            }
}

}
