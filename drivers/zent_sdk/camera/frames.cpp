#include "drivers/zent_sdk/camera/frames.h"

#include "drivers/sim/scene.h"

#include <algorithm>
#include <cstring>

namespace zent_sim {
namespace {

constexpr int kFullScale = 4095;

uint16_t Clip(double level)
{
    return static_cast<uint16_t>(std::clamp<double>(level + 0.5, 0, kFullScale));
}

Light Grey(int level)
{
    return {uint16_t(level), uint16_t(level), uint16_t(level)};
}

Light ColorStripe(int stripe) // white, yellow, cyan, green, magenta, red, blue, black
{
    const auto unless = [&](int bit) { return static_cast<uint16_t>(stripe & bit ? 0 : kFullScale); };
    return {unless(2), unless(4), unless(1)};
}

struct Place
{
    int x, y, width, height, phase;
};

struct TestPattern
{
    std::string_view name;
    bool moves;
    Light (*at)(const Place&);
};

constexpr TestPattern kTestPatterns[] = {
    {"Off", false, nullptr},
    {"GreyHorizontalRamp", false, [](const Place& p) { return Grey(p.x % 256 * 16); }},
    {"GreyDiagonalRampMoving", true, [](const Place& p) { return Grey((p.x + p.y + p.phase) % 256 * 16); }},
    {"SequencePattern1", true, [](const Place& p) { return Grey(p.phase % 2 * kFullScale); }},
    {"SequencePattern2", true, [](const Place& p) { return Grey(p.phase * 16); }},
    {"FPGAWhite", false, [](const Place&) { return Grey(kFullScale); }},
    {"FPGABlack", false, [](const Place&) { return Grey(0); }},
    {"FPGAGrayscale", false, [](const Place& p) { return Grey(p.x * (kFullScale + 1) / p.width); }},
    {"FPGAVerticalGrayscale", false, [](const Place& p) { return Grey(p.y * (kFullScale + 1) / p.height); }},
    {"FPGAChessboard", false, [](const Place& p) { return Grey((p.x / 8 + p.y / 8) % 2 * kFullScale); }},
    {"FPGAColorStripe", false, [](const Place& p) { return ColorStripe(p.x * 8 / p.width); }},
};

const TestPattern& PatternNamed(std::string_view name)
{
    const TestPattern* pattern = std::ranges::find(kTestPatterns, name, &TestPattern::name);
    return pattern == std::end(kTestPatterns) ? kTestPatterns[0] : *pattern;
}

// A colour sensor is less sensitive to red and blue, which gives a white balance something to do.
Scene ChartScene(const FrameRecipe& recipe)
{
    using enum sim::Filter;
    const sim::Chart& chart = sim::Chart::OfSize(recipe.x.sensor, recipe.y.sensor);
    const auto at = [&chart](int x, int y, sim::Filter filter, int sensitivity) {
        return static_cast<uint16_t>(chart.Line(y, filter)[chart.Place(x)] * sensitivity);
    };
    if (!recipe.colorSensor)
        return [at](int x, int y) { return Grey(at(x, y, Clear, 16)); };
    return [at](int x, int y) { return Light{at(x, y, Red, 12), at(x, y, Green, 16), at(x, y, Blue, 10)}; };
}

// Binning takes the mean.
Light Expose(const FrameRecipe& recipe, const Scene& scene, int left, int top)
{
    std::array<int, 3> sum{};
    for (int y = top; y < top + recipe.y.binning; ++y) {
        for (int x = left; x < left + recipe.x.binning; ++x) {
            if (std::ranges::count(recipe.hotPixels, std::pair(x, y)))
                return Grey(kFullScale);
            const Light light = scene(x, y);
            sum = {sum[0] + light.red, sum[1] + light.green, sum[2] + light.blue};
        }
    }
    const double share = 1.0 / (recipe.x.binning * recipe.y.binning);
    const auto level = [&](int color) {
        return Clip(sum[color] * share * recipe.factors[color] + recipe.blackLevel);
    };
    return {level(0), level(1), level(2)};
}

Light Mix(const std::array<double, 9>& matrix, const Light& in)
{
    const auto row = [&](int at) {
        return Clip(matrix[at] * in.red + matrix[at + 1] * in.green + matrix[at + 2] * in.blue);
    };
    return {row(0), row(3), row(6)};
}

Light LookUp(const std::array<int, kLutEntries>& lut, const Light& in)
{
    const auto of = [&](int level) {
        const int begin = lut[level / 64 * 2];
        const int end = lut[level / 64 * 2 + 1];
        return Clip(begin + (end - begin) * (level % 64) / 64.0);
    };
    return {of(in.red), of(in.green), of(in.blue)};
}

void SeeLine(const FrameRecipe& recipe, const Scene& scene, int y, std::span<Light> line)
{
    const int top = recipe.y.FirstOnSensor(y);
    for (int x = 0; x < recipe.x.size; ++x) {
        Light light = Expose(recipe, scene, recipe.x.FirstOnSensor(x), top);
        if (recipe.matrix)
            light = Mix(*recipe.matrix, light);
        line[x] = recipe.lut ? LookUp(*recipe.lut, light) : light;
    }
}

std::vector<uint8_t> PaintFrame(const FrameRecipe& recipe)
{
    const TestPattern& pattern = PatternNamed(recipe.testPattern);
    Scene scene;
    if (!pattern.at)
        scene = recipe.scene ? *recipe.scene : ChartScene(recipe);

    std::vector<uint8_t> bytes(recipe.Bytes());
    std::vector<Light> line(recipe.x.size);
    for (int y = 0; y < recipe.y.size; ++y) {
        if (pattern.at) {
            for (int x = 0; x < recipe.x.size; ++x)
                line[x] = pattern.at({x, y, recipe.x.size, recipe.y.size, recipe.phase});
        } else {
            SeeLine(recipe, scene, y, line);
        }
        recipe.format->EncodeLine(line, y, bytes.data() + y * recipe.format->LineBytes(recipe.x.size));
    }
    return bytes;
}

}

// A test may have set an area that is not on the sensor.
int Axis::FirstOnSensor(int position) const
{
    const int reduced = Reduced();
    const int place = std::max(0, std::min(offset + position, reduced - 1));
    return (reverse ? reduced - 1 - place : place) * binning * decimation;
}

std::vector<std::string> TestPatternNames()
{
    std::vector<std::string> names;
    for (const TestPattern& pattern : kTestPatterns)
        names.emplace_back(pattern.name);
    return names;
}

bool IsMoving(const std::string& testPattern)
{
    return PatternNamed(testPattern).moves;
}

void FramePainter::Paint(const FrameRecipe& recipe, void* memory)
{
    if (m_recipe != recipe) {
        m_bytes = PaintFrame(recipe);
        m_recipe = recipe;
    }
    std::memcpy(memory, m_bytes.data(), m_bytes.size());
}

}
