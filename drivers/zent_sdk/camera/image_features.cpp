// What becomes of the pixels' values.
#include "drivers/zent_sdk/camera/camera.h"

#include <cstdlib>

namespace zent_sim {
namespace {

// At this exposure, with all gains at 1, the factors of a frame are 1.
constexpr double kNominalExposure = 10'000; // microseconds

// In the order of FrameRecipe's factors; FactorsOf finds a colour's gain by its index here.
constexpr const char* kColorGains[] = {"DigitalRed", "DigitalGreen", "DigitalBlue"};
// Row by row: the element in row r and column c has index 3 * r + c, so Gain12 is at 5. MatrixOf
// fills the recipe's matrix in this order.
constexpr const char* kElements[] = {"Gain00", "Gain01", "Gain02", "Gain10", "Gain11",
                                     "Gain12", "Gain20", "Gain21", "Gain22"};

// The camera's own matrices differ in how far they push the colours apart; each leaves grey as it is.
Value PresetElement(const Selected& selected) // like "HQ/Gain01"
{
    // Custom0 falls through to 0 and so begins as the identity matrix.
    const double push = selected.starts_with("HQ")       ? 0.25
                        : selected.starts_with("BG40")   ? 0.1875
                        : selected.starts_with("Normal") ? 0.125
                                                         : 0;
    const bool diagonal = selected.ends_with("00") || selected.ends_with("11") || selected.ends_with("22");
    // Each row adds up to 1 + 2 * push - push - push = 1, which is what keeps grey grey. HQ has
    // 1.5 on the diagonal and -0.25 beside it. Subtracting from 0 keeps a push of 0 from giving a
    // negative zero.
    return diagonal ? 1 + 2 * push : 0 - push;
}

Value StraightLutEntry(const Selected& selected) // like "Raw/17"
{
    const int64_t index = std::atoi(selected.c_str() + selected.find('/') + 1);
    // Entries come in pairs, the begin and end of a piece, and each end equals the next begin:
    // indices 0 to 3 give 0, 64, 64, 128. The last one, 127, gives 4096, so the limit of LUTValue
    // must include 4096.
    return (index + 1) / 2 * 64;
}

void AddGains(Features& f, bool color)
{
    std::vector<std::string> channels = {"AnalogAll"};
    if (color)
        channels.insert(channels.end(), std::begin(kColorGains), std::end(kColorGains));
    f.Enumeration("GainSelector", channels);
    f.Float("Gain", 1)
        .Per("GainSelector")
        .Within([](const Selected& channel) {
            return Limits{1, channel == "AnalogAll" ? 16.0 : 4.0};
        })
        .WritableIf([&f](auto&) { return f.Text("GainAuto") == "Off"; });

    // In the sensor's 4096 levels. The automatic black level without an offset leaves none.
    f.Enumeration("BlackLevelSelector", {"All"});
    f.Float("BlackLevel").Within(0, 255);
    f.Enumeration("BlackLevelAuto", {"Off", "Continuous", "ContinuousWithOffset"}).Locked();
}

// The matrix works on formats with all colours in each pixel.
void AddColorCorrection(Features& f)
{
    f.Enumeration("ColorCorrectionMode", {"Off", "Auto"}).Locked();
    f.Enumeration("ColorCorrectionMatrix", {"HQ", "BG40", "Normal", "Custom0"});
    f.Enumeration("ColorCorrectionMatrixValueSelector", {std::begin(kElements), std::end(kElements)});
    // The order of the two selectors makes the key "matrix/element", which PresetElement takes
    // apart and MatrixOf puts together. All three must agree.
    f.Float("ColorCorrectionMatrixValue")
        .Per("ColorCorrectionMatrix")
        .Per("ColorCorrectionMatrixValueSelector")
        .Within(-4, 4)
        .Initially(PresetElement)
        .WritableIf([](const Selected& selected) { return selected.starts_with("Custom0"); })
        .Locked();
}

void AddLut(Features& f)
{
    f.Enumeration("LUTSelector", {"Raw"});
    f.Boolean("LUTEnable");
    f.Integer("LUTIndex").Within(0, kLutEntries - 1, 1);
    f.Integer("LUTValue").Per("LUTSelector").Per("LUTIndex").Within(0, 4096, 1).Initially(StraightLutEntry);
}

// Exposure and analog gain act on all colours alike, the digital gains on one each. 5000
// microseconds with an analog gain of 4 and a red gain of 1.5 give 0.5 * 4 * 1.5 = 3 for red.
std::array<double, 3> FactorsOf(const CameraState& camera)
{
    const Features& f = camera.features;
    const double all = f.Real("ExposureTime") / kNominalExposure * f.Real("Gain", "AnalogAll");
    const auto of = [&](int color) { return all * f.Real("Gain", kColorGains[color]); };
    return {of(0), of(1), of(2)};
}

// Reads the elements of the chosen matrix by their full keys, so the position of the value
// selector has no influence.
std::array<double, 9> MatrixOf(const Features& f)
{
    std::array<double, 9> matrix;
    for (size_t i = 0; i < matrix.size(); ++i)
        matrix[i] =
            f.Real("ColorCorrectionMatrixValue", f.Text("ColorCorrectionMatrix") + '/' + kElements[i]);
    return matrix;
}

// Like MatrixOf, it goes by full keys and leaves LUTIndex alone.
std::array<int, kLutEntries> LutOf(const Features& f)
{
    std::array<int, kLutEntries> lut;
    for (int i = 0; i < kLutEntries; ++i)
        lut[i] = static_cast<int>(f.Int("LUTValue", "Raw/" + std::to_string(i)));
    return lut;
}

}

void AddImageFeatures(CameraState& camera)
{
    Features& f = camera.features;
    AddGains(f, camera.HasColorSensor());
    if (camera.HasColorSensor())
        AddColorCorrection(f);
    AddLut(f);
    f.Enumeration("TestPattern", TestPatternNames()).Locked();

    // These cameras have no automatic controls and no sequencer; a test can say otherwise.
    for (const char* name : {"ExposureAuto", "GainAuto", "BalanceWhiteAuto"})
        f.Enumeration(name, {"Off", "Once", "Continuous"}).ReadOnly().Kept(Keeping::Setting);
    f.Enumeration("SequencerMode", {"Off", "On"}).ReadOnly().Kept(Keeping::Setting);
}

// Collects the state that decides a frame's bytes. FramePainter goes by what differs between
// recipes, so a new setting that changes the picture must find its way in here, or old frames
// would be shown again.
FrameRecipe RecipeOf(const CameraState& camera)
{
    const Features& f = camera.features;
    const Format& format = FormatNamed(f.Text("PixelFormat"));
    const std::string pattern = f.Text("TestPattern");
    // The sensor is asked first because a camera without colours has no ColorCorrectionMode to
    // read.
    const bool corrected =
        camera.HasColorSensor() && format.IsProcessed() && f.Text("ColorCorrectionMode") != "Off";
    // The phase follows the exposures only for a moving pattern, where exposure 300 gives 300 %
    // 256 = 44. Otherwise it stays 0, so that the count alone doesn't make two recipes differ. The
    // recipe points to the format and doesn't own it.
    return {
        .view = {camera.scene, camera.hotPixels, camera.HasColorSensor(), HorizontalAxis(f), VerticalAxis(f)},
        .factors = FactorsOf(camera),
        .blackLevel = f.Text("BlackLevelAuto") == "Continuous" ? 0 : f.Real("BlackLevel"),
        .matrix = corrected ? std::optional(MatrixOf(f)) : std::nullopt,
        .lut = f.Int("LUTEnable") ? std::optional(LutOf(f)) : std::nullopt,
        .testPattern = pattern,
        .phase = IsMoving(pattern) ? static_cast<int>(camera.Exposed() % 256) : 0,
        .format = &format,
    };
}

}
