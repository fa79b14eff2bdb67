/*
 * Turns a recipe into the bytes of an image. Paint has Prepare fill m_bytes, which a recipe equal
 * to the last one skips, and copies them out. The light comes either from a test pattern or, in
 * PaintScene, from the scene as the view shows it, after which factors, matrix and lookup table
 * are applied. It has 12 bits until Encode hands it line by line to the recipe's format. What See
 * gathered is kept while the view stays the same, so new factors don't need another look at the
 * scene.
 */
#include "drivers/zent_sdk/camera/frames.h"

#include "drivers/sim/scene.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace zent_sim {
namespace {

constexpr int kFullScale = 4095;
// One above full scale, so that a hot pixel differs from a merely bright one. Curves have an entry
// for it, as they are indexed by level.
constexpr int kHot = kFullScale + 1; // in place of the light on a hot pixel

using Curve = std::array<uint16_t, kHot + 1>;

uint16_t Clip(double level)
{
    // The half makes the conversion round instead of cut. Clamping comes first because a double
    // outside the range of the integer must not be converted.
    return static_cast<uint16_t>(std::clamp<double>(level + 0.5, 0, kFullScale));
}

Light Grey(int level)
{
    return {uint16_t(level), uint16_t(level), uint16_t(level)};
}

Light ColorStripe(int stripe) // white, yellow, cyan, green, magenta, red, blue, black
{
    // Bit 1 takes away blue, bit 2 red and bit 4 green: stripe 3 lacks blue and red, which leaves
    // green.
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
    // Null for "Off", which sends Prepare to the scene.
    Light (*at)(const Place&);
};

// Levels are 12 bits wide whatever the format: the ramps go up to 255 * 16 = 4080. The first row
// must stay "Off", as PatternNamed falls back to it.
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
class ChartScene
{
public:
    explicit ChartScene(const View& view)
        : m_chart(sim::Chart::OfSize(view.x.sensor, view.y.sensor)), m_color(view.colorSensor)
    {
    }

    Light operator()(int x, int y)
    {
        // The lines of the chart are fetched when the row changes, not for each pixel. The row
        // starts at -1, so the first call with a row of the sensor fetches them too.
        if (std::exchange(m_row, y) != y) {
            for (const sim::Filter filter : {sim::Red, sim::Green, sim::Blue, sim::Clear})
                m_lines[filter] = m_chart.Line(y, filter);
        }
        // A chart byte of 255 becomes 4080 in green or grey, 3060 in red and 2550 in blue.
        const auto at = [&](sim::Filter filter, int sensitivity) {
            return static_cast<uint16_t>(m_lines[filter][m_chart.Place(x)] * sensitivity);
        };
        return m_color ? Light{at(sim::Red, 12), at(sim::Green, 16), at(sim::Blue, 10)}
                       : Grey(at(sim::Clear, 16));
    }

private:
    const sim::Chart& m_chart;
    bool m_color;
    int m_row = -1;
    const uint8_t* m_lines[sim::kFilters] = {};
};

// Binning takes the mean.
Light Gather(const View& view, const Scene& scene, int left, int top)
{
    int red = 0, green = 0, blue = 0;
    for (int y = top; y < top + view.y.binning; ++y) {
        for (int x = left; x < left + view.x.binning; ++x) {
            // A single hot pixel makes the whole bin hot. The mark skips Clip, which would turn it
            // into ordinary full scale.
            if (std::ranges::count(view.hotPixels, std::pair(x, y)))
                return Grey(kHot);
            const Light light = scene(x, y);
            red += light.red;
            green += light.green;
            blue += light.blue;
        }
    }
    const double share = 1.0 / (view.x.binning * view.y.binning);
    return {Clip(red * share), Clip(green * share), Clip(blue * share)};
}

std::vector<Light> See(const View& view)
{
    const Scene scene = view.scene ? *view.scene : ChartScene(view);
    // The columns are the same for each row, so they are worked out once.
    std::vector<int> columns;
    for (int x = 0; x < view.x.size; ++x)
        columns.push_back(view.x.FirstOnSensor(x));

    std::vector<Light> seen;
    seen.reserve(columns.size() * view.y.size);
    for (int y = 0; y < view.y.size; ++y) {
        const int top = view.y.FirstOnSensor(y);
        for (const int left : columns)
            seen.push_back(Gather(view, scene, left, top));
    }
    return seen;
}

Curve Amplification(double factor, double blackLevel)
{
    Curve curve;
    for (int level = 0; level <= kFullScale; ++level)
        curve[level] = Clip(level * factor + blackLevel);
    // A hot pixel is white whatever the factor, even one below 1. After this curve no level
    // exceeds full scale.
    curve[kHot] = kFullScale;
    return curve;
}

// The matrix lies row by row: its first three numbers make the new red. Negative sums become 0.
Light Mix(const std::array<double, 9>& matrix, const Light& in)
{
    const auto row = [&](int at) {
        return Clip(matrix[at] * in.red + matrix[at + 1] * in.green + matrix[at + 2] * in.blue);
    };
    return {row(0), row(3), row(6)};
}

Curve CurveOf(const std::array<int, kLutEntries>& lut)
{
    Curve curve{};
    for (int level = 0; level <= kFullScale; ++level) {
        // The table has a begin and an end for each stretch of 64 levels, with straight lines
        // between them. Level 100 is 36 steps into stretch 1, so entries 2 and 3 of 64 and 128
        // give 64 + 64 * 36 / 64 = 100.
        const int begin = lut[level / 64 * 2];
        const int end = lut[level / 64 * 2 + 1];
        curve[level] = Clip(begin + (end - begin) * (level % 64) / 64.0);
    }
    return curve;
}

// `bytes` must already have room for all lines; they follow each other at LineBytes.
void Encode(const FrameRecipe& recipe, std::vector<uint8_t>& bytes, auto pixelAt)
{
    std::vector<Light> line(recipe.view.x.size);
    for (int y = 0; y < recipe.view.y.size; ++y) {
        for (int x = 0; x < std::ssize(line); ++x)
            line[x] = pixelAt(x, y);
        recipe.format->EncodeLine(line, y, bytes.data() + y * recipe.format->LineBytes(line.size()));
    }
}

}

// A test may have set an area that is not on the sensor.
int Axis::FirstOnSensor(int position) const
{
    const int reduced = Reduced();
    const int place = std::max(0, std::min(offset + position, reduced - 1));
    // The place counts in binned and decimated pixels and is mirrored before it is scaled. With
    // binning 2, no decimation and 960 reduced pixels, place 15 is sensor pixel 30, or 1888 in
    // reverse.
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

void FramePainter::PaintScene(const FrameRecipe& recipe)
{
    // Looking at the scene is the costly part and depends on the view alone.
    if (m_view != recipe.view) {
        m_seen = See(recipe.view);
        m_view = recipe.view;
    }
    const Curve red = Amplification(recipe.factors[0], recipe.blackLevel);
    const Curve green = Amplification(recipe.factors[1], recipe.blackLevel);
    const Curve blue = Amplification(recipe.factors[2], recipe.blackLevel);
    const Curve lut = recipe.lut ? CurveOf(*recipe.lut) : Curve();
    Encode(recipe, m_bytes, [&](int x, size_t y) {
        const Light& seen = m_seen[y * recipe.view.x.size + x];
        // The order counts: the factors' curves first bring hot pixels down to full scale, so that
        // matrix and lookup table work with ordinary levels.
        Light light{red[seen.red], green[seen.green], blue[seen.blue]};
        if (recipe.matrix)
            light = Mix(*recipe.matrix, light);
        return recipe.lut ? Light{lut[light.red], lut[light.green], lut[light.blue]} : light;
    });
}

void FramePainter::Prepare(const FrameRecipe& recipe)
{
    if (m_recipe == recipe)
        return;
    // The zeros matter, as a grouped format leaves the bytes of a cut-off group untouched.
    m_bytes.assign(recipe.Bytes(), 0);
    if (const auto patternAt = PatternNamed(recipe.testPattern).at) {
        Encode(recipe, m_bytes, [&](int x, int y) {
            return patternAt({x, y, recipe.view.x.size, recipe.view.y.size, recipe.phase});
        });
    } else {
        PaintScene(recipe);
    }
    m_recipe = recipe;
}

// The memory needs room for the whole image, recipe.Bytes().
void FramePainter::Paint(const FrameRecipe& recipe, void* memory)
{
    Prepare(recipe);
    std::memcpy(memory, m_bytes.data(), m_bytes.size());
}

}
