/*
 * Turns a tone curve, a gamma, a colour matrix and two saturations into integer tables, so that a
 * conversion can look up and add instead of calculating. BuildEngineTables is the way in and works
 * in two stages: it fills the plain tables for 8, 10 and 12 bits, YUV and grey, then recasts some
 * of them into packed words, XOR differences and straight lines with small rests. The second stage
 * reads what the first wrote, so the order of the calls matters. No state is kept between runs;
 * the results go into the caller's EngineTables.
 */
#include "renderer/engine_tables.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace renderer {
namespace {

// The tone curve of one channel at n points, brought to 0 ... n - 1, then gamma.
std::vector<int32_t> ToneTable(const TableSettings& settings, int channel, int n)
{
    const double highest = n - 1;
    std::vector<int32_t> table(n);
    for (int i = 0; i < n; ++i) {
        table[i] = i;
        if (settings.curve) {
            // The curve is 64 segments, each with a value for its left and right end. At n = 256,
            // i = 255 falls in segment 63 with place 1, which yields exactly the last right end.
            const int segment = 64 * i / n;
            const double* ends = &settings.curve->channels[channel][2 * segment];
            const double place = i / highest * 64 - segment;
            table[i] = int32_t((place * ends[1] + (1 - place) * ends[0]) * highest + 0.5);
        }
        // The clamp has to precede the gamma: a curve value below 0 would make pow return NaN,
        // which has no defined conversion to an integer.
        table[i] = std::clamp(table[i], 0, n - 1);
        // Unlike the curve, this rounds down: 64 of 255 at gamma 2 gives 127.75 and is stored as
        // 127.
        if (settings.gammaInTables && settings.gamma != 1.0)
            table[i] = int32_t(std::pow(table[i] / highest, 1 / settings.gamma) * highest);
    }
    return table;
}

// The tables of one depth. Those with the colour correction begin "offset" entries before value 0.
template <class ToneTables, size_t n, size_t m>
void BuildDepth(const TableSettings& settings, ToneTables& tones, Channels<int32_t, n>& lumas,
                Matrix<m>& corrections, int offset)
{
    for (int input = 0; input < 3; ++input) {
        const std::vector<int32_t> tone = ToneTable(settings, input, n);
        for (size_t value = 0; value < n; ++value) {
            tones[input][value] = tone[value];
            // The shares are scaled by n, so a sum of three is divided by n to get back to the
            // depth. At 12 bits the product stays below 2^24 and fits the integer.
            lumas[input][value] = int32_t(double(tone[value] * int32_t(n)) * kLumaWeights[input] + 0.5);
            for (int output = 0; output < 3; ++output) {
                // The matrix lies row by row, a row for each output. Without colour correction the
                // comparison stands in as the identity, 1 on the diagonal and 0 elsewhere.
                const int i = 3 * output + input;
                const double factor = settings.colorCorrection ? settings.matrix[i] : input == output;
                corrections[i][value + offset] = int32_t(factor * tone[value]);
            }
        }
    }
}

// The interpolation of some outputs answers with estimates below 0 and above 255. Nothing but a straight line
// goes beyond.
void ExtendCorrections(const TableSettings& settings, const std::array<ByteTable, 3>& tones,
                       Matrix<650>& corrections)
{
    const bool isStraight = !settings.curve && settings.gamma == 1.0;
    for (int value = -kTable8Offset; value < 650 - kTable8Offset; ++value) {
        if (value >= 0 && value < 256)
            continue;
        for (int i = 0; i < 9; ++i) {
            // Beyond a bent curve the tone stays at that of the nearest end, 0 or 255. This reads
            // the finished tones, so BuildDepth must have run for 8 bits.
            const int tone = isStraight ? value : tones[i % 3][std::clamp(value, 0, 255)];
            // The factor is cut to steps of 1/256 here, while BuildDepth uses it in full: 1.3
            // becomes 332/256, or 1.296875.
            const double factor =
                settings.colorCorrection ? int32_t(settings.matrix[i] * 256) / 256.0 : i % 4 == 0;
            corrections[i][value + kTable8Offset] = int32_t(factor * tone);
        }
    }
}

// Grey sources as luma from 16 to 255.
void BuildLumaRange(TableSettings settings, std::array<uint8_t, 256>& range)
{
    // The gamma is taken out of the copied settings and applied below in floating point, so that
    // the tone isn't cut to a whole number before it is scaled to the range.
    const double exponent = settings.gammaInTables ? 1 / settings.gamma : 1.0;
    settings.gammaInTables = false;
    const std::vector<int32_t> curve = ToneTable(settings, 0, 256);
    for (int value = 0; value < 256; ++value) {
        const double tone = exponent == 1.0 ? curve[value] : std::pow(curve[value] / 255.0, exponent) * 255;
        // 0 becomes 16 and 255 becomes 255. The factor lies a trace above 239/255, so cutting off
        // the fraction doesn't turn 255 into 254.
        range[value] = uint8_t(tone * 0.9372549057006836 + 16.0);
    }
}

void BuildYuv(const TableSettings& settings, Matrix<256>& yuv)
{
    constexpr double third = 42.66 * 1024; // of the chroma offset, 128
    auto usable = [](double saturation) {
        return std::abs(saturation) < 6 ? saturation : 6;
    }; // vectors overflow at 7
    const double u = usable(settings.saturationU), v = usable(settings.saturationV);
    // Scaled by 1024. The three slopes of either saturation add up to 0, so equal inputs cancel
    // out and leave the three thirds, about 127.98.
    const double chromaSlopes[6] = {u * 512, -u * 429.056, -u * 82.944, -v * 173.056, -v * 338.944, v * 512};
    for (int value = 0; value < 256; ++value) {
        for (int i = 0; i < 6; ++i)
            yuv[i][value] = int32_t(chromaSlopes[i] * value + third);
        const float luma = value * 0.9372549f + 16.0f;
        for (int input = 0; input < 3; ++input)
            yuv[kLumaTables + input][value] = int32_t(luma * (kLumaWeights[input] * 1024) + 0.5);
    }
}

// ---- The same in forms that are faster to look up ----

void NoteChanges(ByteTable& table)
{
    // XOR of the entries at i, i - 16, i - 32 and so on down to the start of the block of 128
    // gives back table[i]: for 40, the entries 40, 24 and 8. The differences go stale when the
    // table changes, so this runs after the last write to it.
    for (size_t i = 0; i < table.size(); ++i)
        table.changes[i] = i % 128 < 16 ? table[i] : table[i] ^ table[i - 16];
}

void CombineColorTables(const Matrix<650>& corrections, Channels<uint64_t, 650>& shares)
{
    constexpr int32_t largest = INT16_MAX / 3; // three fit in a word; it takes factors above 24 to get there
    for (int input = 0; input < 3; ++input)
        for (size_t i = 0; i < shares[input].size(); ++i) {
            int64_t words = 0;
            // Output 0 ends up in the highest of the three words. A negative value borrows from
            // the word above, which evens out once the shares of the three inputs are added as
            // whole integers. Only input 0 carries the bias, so the sum holds it once.
            for (int output = 0; output < 3; ++output)
                words = words * 0x10000 + std::clamp(corrections[3 * output + input][i], -largest, largest) +
                        (input == 0 ? kShareBias : 0);
            shares[input][i] = uint64_t(words);
        }
}

// Adds what the lines leave over to the rests, at a bit.
StraightTables Straighten(const std::array<int32_t, 256>* three, std::array<ByteTable, 3>& rests, int bit)
{
    StraightTables lines{};
    for (int input = 0; input < 3; ++input) {
        std::array<int32_t, 256> left = three[input];
        // The slope has 8 fractional bits and is split so that coarse * 8192 + fine restores it,
        // also when negative. For a chroma slope of 512 it is 131072, split into 16 and 0.
        const auto slope = int32_t(std::lround((left[255] - left[0]) * 256 / 255.0));
        lines.coarse[input] = int16_t(slope >> 13);
        lines.fine[input] = int16_t(slope & 8191);
        for (int value = 0; value < 256; ++value)
            left[value] -= (value * slope + 128) >> 8;
        // Taking out the least makes the rests start at 0, and the three constants can be added up
        // into one start.
        const int32_t least = std::ranges::min(left);
        lines.start += least;
        for (int value = 0; value < 256; ++value)
            rests[input][value] |= (left[value] - least) << bit;
    }
    return lines;
}

void StraightenYuv(EngineTables& tables)
{
    for (int i = 0; i < 2; ++i) {
        std::array<ByteTable, 3>& rests = tables.yuvRests[i];
        // Straighten only sets bits, so the rests have to be cleared first. Luma takes the lower
        // four bits and chroma the upper four, which requires rests below 16. Luma is repeated in
        // both rounds because either set of rests carries it.
        rests = {};
        tables.lumaLines = Straighten(&tables.yuvTable[kLumaTables], rests, 0);
        tables.chromaLines[i] = Straighten(&tables.yuvTable[i == 0 ? kCbTables : kCrTables], rests, 4);
        std::ranges::for_each(rests, NoteChanges);
    }
}

}

void BuildEngineTables(const TableSettings& settings, EngineTables& tables)
{
    // Only the 8 bit corrections have room on both sides of 0 to 255, which ExtendCorrections
    // fills afterwards.
    BuildDepth(settings, tables.lutGamma8, tables.luma8, tables.ccTable8, kTable8Offset);
    BuildDepth(settings, tables.lutGamma10, tables.luma10, tables.ccTable10, 0);
    BuildDepth(settings, tables.lutGamma12, tables.luma12, tables.ccTable12, 0);
    ExtendCorrections(settings, tables.lutGamma8, tables.ccTable8);
    BuildYuv(settings, tables.yuvTable);
    BuildLumaRange(settings, tables.lumaRange8);
    for (int i = 0; i < 9; ++i) {
        tables.ccMatrixInt[i] = int32_t(settings.matrix[i] * 256 + 0.5);
        tables.ccMatrixFloat[i] = float(settings.matrix[i]);
    }

    // From here on the plain tables are final; the forms derived from them would not follow a
    // later change.
    for (ByteTable& table : tables.lutGamma8)
        NoteChanges(table);
    NoteChanges(tables.lumaRange8);
    CombineColorTables(tables.ccTable8, tables.colorShares8);
    StraightenYuv(tables);
}

}
