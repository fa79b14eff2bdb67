#include "renderer/engine_tables.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace renderer {
namespace {

constexpr double kLumaWeights[3] = {0.299, 0.587, 0.114};

// The tone curve of one channel at n points, brought to 0 ... n - 1, then gamma.
std::vector<int32_t> ToneTable(const TableSettings& settings, int channel, int n)
{
    const double highest = n - 1;
    std::vector<int32_t> table(n);
    for (int i = 0; i < n; ++i) {
        table[i] = i;
        if (settings.curve) {
            const int segment = 64 * i / n;
            const double* ends = &settings.curve->channels[channel][2 * segment];
            const double place = i / highest * 64 - segment;
            table[i] = int32_t((place * ends[1] + (1 - place) * ends[0]) * highest + 0.5);
        }
        table[i] = std::clamp(table[i], 0, n - 1);
        if (settings.gammaInTables && settings.gamma != 1.0)
            table[i] = int32_t(std::pow(table[i] / highest, 1 / settings.gamma) * highest);
    }
    return table;
}

// The tables of one depth. Those with the colour correction begin "offset" entries before value 0.
template <class Tone, size_t n, size_t m>
void BuildDepth(const TableSettings& settings, Channels<Tone, n>& tones, Channels<int32_t, n>& lumas,
                Matrix<m>& corrections, int offset)
{
    for (int input = 0; input < 3; ++input) {
        const std::vector<int32_t> tone = ToneTable(settings, input, n);
        for (size_t value = 0; value < n; ++value) {
            tones[input][value] = Tone(tone[value]);
            lumas[input][value] = int32_t(double(tone[value] * int32_t(n)) * kLumaWeights[input] + 0.5);
            for (int output = 0; output < 3; ++output) {
                const int i = 3 * output + input;
                const double factor = settings.colorCorrection ? settings.matrix[i] : input == output;
                corrections[i][value + offset] = int32_t(factor * tone[value]);
            }
        }
    }
}

// The interpolation of some outputs answers with estimates below 0 and above 255.
void ExtendCorrections(const TableSettings& settings, Matrix<650>& corrections)
{
    for (int value = -kTable8Offset; value < 650 - kTable8Offset; ++value) {
        if (value >= 0 && value < 256)
            continue;
        double tone = value;
        if (settings.gamma != 1.0)
            tone = std::pow(std::clamp(value, 0, 255) / 255.0, 1 / settings.gamma) * 255;
        for (int i = 0; i < 9; ++i) {
            const double factor =
                settings.colorCorrection ? int32_t(settings.matrix[i] * 256) / 256.0 : i % 4 == 0;
            corrections[i][value + kTable8Offset] = int32_t(factor * tone);
        }
    }
}

// Grey sources as luma from 16 to 255.
void BuildLumaRange(TableSettings settings, std::array<uint8_t, 256>& range)
{
    const double exponent = settings.gammaInTables ? 1 / settings.gamma : 1.0;
    settings.gammaInTables = false;
    const std::vector<int32_t> curve = ToneTable(settings, 0, 256);
    for (int value = 0; value < 256; ++value) {
        const double tone = exponent == 1.0 ? curve[value] : std::pow(curve[value] / 255.0, exponent) * 255;
        range[value] = uint8_t(tone * 0.9372549057006836 + 16.0);
    }
}

void BuildYuv(const TableSettings& settings, Matrix<256>& yuv)
{
    constexpr double third = 42.66 * 1024; // of the chroma offset, 128
    for (int value = 0; value < 256; ++value) {
        const double u = settings.saturationU * value, v = settings.saturationV * value;
        const float luma = value * 0.9372549f + 16.0f;
        const double entries[9] = {u * 512 + third,      third - u * 429.056,  third - u * 82.944,
                                   third - v * 173.056,  third - v * 338.944,  v * 512 + third,
                                   luma * 306.176 + 0.5, luma * 601.088 + 0.5, luma * 116.736 + 0.5};
        for (int i = 0; i < 9; ++i)
            yuv[i][value] = int32_t(entries[i]);
    }
}

}

void BuildEngineTables(const TableSettings& settings, EngineTables& tables)
{
    BuildDepth(settings, tables.lutGamma8, tables.luma8, tables.ccTable8, kTable8Offset);
    BuildDepth(settings, tables.lutGamma10, tables.luma10, tables.ccTable10, 0);
    BuildDepth(settings, tables.lutGamma12, tables.luma12, tables.ccTable12, 0);
    ExtendCorrections(settings, tables.ccTable8);
    BuildYuv(settings, tables.yuvTable);

    BuildLumaRange(settings, tables.lumaRange8);
    for (int i = 0; i < 9; ++i) {
        tables.ccMatrixInt[i] = int32_t(settings.matrix[i] * 256 + 0.5);
        tables.ccMatrixFloat[i] = float(settings.matrix[i]);
    }
}

void BuildWhiteBalanceTables(const ColorGains& gains, WhiteBalanceTables& tables)
{
    auto build = [](auto& table, double gain) {
        const double highest = double(table.size() - 1);
        for (size_t value = 0; value < table.size(); ++value)
            table[value] =
                std::remove_cvref_t<decltype(table[0])>(std::clamp(value * gain + 0.5, 0.0, highest));
    };
    const double gain[3] = {gains.red, gains.green, gains.blue};
    for (int channel = 0; channel < 3; ++channel) {
        build(tables.samples8[channel], gain[channel]);
        build(tables.samples12[channel], gain[channel]);
    }
}

}
