// The kernels for single lines, at every level, between guard pages.
#include "renderer_reference.h"

#include "renderer/kernels/kernel_table.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

using namespace renderer;
using reference::GuardedImage;

namespace {

// The length of the image seeds the generator, so images of equal length get the same noise in
// each run and at each level, and a failure can be repeated.
template <class T>
void FillWithNoise(const GuardedImage<T>& image)
{
    std::ranges::generate(image, std::mt19937(uint32_t(image.end() - image.begin())));
}

// check(kernels, count), for counts around those of whole vectors.
template <class Check>
void AtEveryLevel(Check check)
{
    for (const KernelLevel& level : kKernelLevels)
        for (const int count : {1, 2, 7, 23, 24, 25, 95, 96, 97, 200, 1001}) {
            SCOPED_TRACE(testing::Message() << level.name << ", count " << count);
            // A level whose CanRun() is false is passed over without a failure.
            if (level.CanRun())
                check(level.lineKernels, count);
        }
}

TEST(LineKernels, UnpackThreeSamplesOfAWord)
{
    AtEveryLevel([](const LineKernels& kernels, int samples) {
        // Rounded up to whole words: 7 samples need 3 words, the last of which holds one sample.
        // Reading a fourth word would touch the guard page.
        const GuardedImage<uint32_t> words((samples + 2) / 3);
        const GuardedImage<uint16_t> unpacked(samples);
        FillWithNoise(words);
        kernels.unpackTenBits(unpacked.begin(), words.bytes(), samples);
        // The lowest ten bits come first: sample 4 is in bits 10 to 19 of word 1. The top two bits
        // of a word belong to no sample, but the noise sets them too, so a kernel has to drop
        // them.
        for (int i = 0; i < samples; ++i)
            ASSERT_EQ(unpacked[i], words[i / 3] >> 10 * (i % 3) & 1023) << i;
    });
}

template <class Sample>
void CheckBalance(LineKernels::Balance balance, int width, int bits)
{
    const GuardedImage<Sample> source(width), target(width);
    FillWithNoise(source);
    for (int x = 0; x < width && bits < 16; ++x)
        source[x] &= x % 10 ? (1 << bits) - 1 : 0xFFFF; // some are above their depth
    const double gains[2] = {0.57, 1.5};
    balance(target.begin(), source.begin(), width, gains[0], gains[1]);
    const int highest = (1 << std::min(bits, 12)) - 1;
    for (int x = 0; x < width; ++x) {
        // The limit applies before the gain as well as after it: at 10 bits, 5000 in an even
        // column becomes 1023 and then 583, while limiting just the product would give 1023. Words
        // of 16 bits are balanced by their upper twelve.
        const int sample = bits == 16 ? source[x] >> 4 : std::min<int>(source[x], highest);
        const int balanced = std::min(int(sample * gains[x % 2] + 0.5), highest);
        // The upper four of the twelve bits are repeated at the bottom, so 0xABC becomes 0xABCA
        // and 4095 reaches 65535.
        ASSERT_EQ(target[x], bits == 16 ? balanced << 4 | balanced >> 8 : balanced) << bits << " bits, " << x;
    }
}

TEST(LineKernels, BalanceRoundsAndLimits)
{
    AtEveryLevel([](const LineKernels& kernels, int width) {
        CheckBalance<uint8_t>(kernels.balance8, width, 8);
        CheckBalance<uint16_t>(kernels.balance10, width, 10);
        CheckBalance<uint16_t>(kernels.balance12, width, 12);
        CheckBalance<uint16_t>(kernels.balance16, width, 16);
    });
}

TEST(LineKernels, SumsOfCellsDropTheBitsOfEach)
{
    AtEveryLevel([](const LineKernels& kernels, int cells) {
        // With a shift of 4, a 15 alone gives 0 and a 47 alone gives 2, but the two middle samples
        // of a cell are added first: 62 >> 4 is 3. Shifting the totals instead would leave
        // something in the first sum from 2 cells on.
        const GuardedImage<uint16_t> upper(2 * cells, 15), lower(2 * cells, 47);
        uint64_t sums[3] = {};
        kernels.sumCellsOfWords(upper.begin(), lower.begin(), cells, 4, sums);
        EXPECT_EQ(std::vector(sums, sums + 3), (std::vector<uint64_t>{0, 3u * cells, 2u * cells}));
    });
}

TEST(LineKernels, YCbCrEqualsItsFormula)
{
    AtEveryLevel([](const LineKernels& kernels, int pairs) {
        // The filling of 0xEE shows whether the fourth byte of each pixel is really written as 0.
        const GuardedImage<uint8_t> source(4 * pairs), three(6 * pairs), four(8 * pairs, 0xEE);
        FillWithNoise(source);
        for (int x = 0; x < 2 * pairs; x += 5)
            source[x / 2 * 4 + x % 2 * 2] = x % 3 ? 0 : 255; // the strongest colours
        kernels.yCbCrToBgr24(three.begin(), source.begin(), pairs);
        kernels.yCbCrToBgr32(four.begin(), source.begin(), pairs);
        for (int x = 0; x < 2 * pairs; ++x) {
            // Luma 1 becomes 0, and luma 0 becomes -1, because the conversion to int cuts towards
            // zero.
            const int luma = int(source[2 * x + 1] * 255.0 / 253.0 - 255.0 / 253.0) * 65536;
            const int cb = source[x / 2 * 4] - 128, cr = source[x / 2 * 4 + 2] - 128;
            // Blue, green and red, in units of 1/65536. The shift below rounds down: luma 255 with
            // cb -128 gives 33.3 for blue, hence 33.
            const int sums[3] = {luma + 113508 * cb, luma - 22020 * cb - 45744 * cr, luma + 89849 * cr};
            for (int i = 0; i < 3; ++i) {
                ASSERT_EQ(three[3 * x + i], std::clamp(sums[i] >> 16, 0, 255)) << x;
                ASSERT_EQ(four[4 * x + i], three[3 * x + i]) << x;
            }
            ASSERT_EQ(four[4 * x + 3], 0) << x;
        }
    });
}

TEST(LineKernels, SecondOrderCorrectionThenTone)
{
    auto word = [](int a, int b, int c) { return uint32_t(a << 20 | b << 10 | c); };
    const struct
    {
        uint32_t given, rounded, cutOff;
    } cases[] = {{word(0, 0, 0), word(0, 0, 0), word(0, 0, 0)},
                 {word(1023, 0, 0), word(1023, 0, 0), word(1023, 0, 0)},
                 {word(500, 400, 300), word(589, 423, 247), word(589, 423, 247)},
                 {word(100, 600, 900), word(0, 423, 1023), word(0, 422, 1023)}};
    std::vector<uint32_t> negative(1024);
    // Filled from the back, entry i is 1023 - i, which equals i ^ 1023. The tone step thus inverts
    // all bits of a sample, and the expected words are inverted likewise.
    std::iota(negative.rbegin(), negative.rend(), 0);
    AtEveryLevel([&](const LineKernels& kernels, int width) {
        const GuardedImage<uint32_t> words(width);
        for (int x = 0; x < width; ++x)
            words[x] = cases[x % 4].given;
        // The level is recognised by the address of its kernels, so they must be passed on by
        // reference. Its arithmetic decides between 423 and 422 in the last case.
        const bool rounds = std::ranges::any_of(kKernelLevels, [&](const KernelLevel& level) {
            return &level.lineKernels == &kernels && level.code >= kAvx2Level;
        });
        kernels.correctBySecondOrder(words.begin(), width, negative.data());
        for (int x = 0; x < width; ++x)
            ASSERT_EQ(words[x],
                      (rounds ? cases[x % 4].rounded : cases[x % 4].cutOff) ^ word(1023, 1023, 1023))
                << x;
    });
}

}
