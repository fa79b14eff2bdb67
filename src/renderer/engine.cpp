/*
 * Converts images under one lock and keeps the settings that steer this. ConvertWithEngine checks
 * the request, moves the target to the area's first pixel and calls State::Convert. That takes a
 * copy of the settings, rebuilds tables marked as dirty, prepares the source, runs the chosen
 * converter, stores the means and sharpens the result. State::Change locks only settingsMutex, so
 * setters that use it do not wait for a running conversion. Automatic white balance closes a loop:
 * the means of one image set the gains for later ones.
 */
#include "renderer/engine.h"

#include "api/pixel_types.h"
#include "auto/color_correction.h"
#include "auto/edge_enhancement.h"
#include "camera/sensor_base.h"
#include "correction/hot_pixels.h"
#include "renderer/converters.h"
#include "renderer/engine_tables.h"
#include "renderer/source_preparation.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace renderer {
namespace {

// The setting whiteBalanceMode holds these codes and also those of the presets, from 257 on.
enum WhiteBalanceMode : uint32_t
{
    WhiteBalanceOff = 0,
    WhiteBalanceOn = 1,
    WhiteBalanceAuto = 2,
    WhiteBalanceAutoOnce = 4
};

// Bits 0, 1, 2, 5 and 6; any one of them is enough.
constexpr uint32_t kColorCorrectionModes = 0x67; // those in which the software applies the matrix

// What the application sets. A conversion works with a copy, so nobody waits for it to end.
struct Settings
{
    bool autoBrightness = false, autoWhiteBalance = false; // who needs the means
    uint32_t bayerConversionMode = 1;
    uint32_t colorCorrectionMode = 0;
    std::array<double, 9> matrix{};
    double secondOrderGamma = 0;
    double saturationU = 1.0, saturationV = 1.0;
    uint32_t whiteBalanceMode = WhiteBalanceOff;
    ColorGains gains;
    std::array<int32_t, 3> whiteBalanceOffsets{-1, -1, -1}; // -1: never set
    bool offsetsActive = false;
    uint32_t selectedConverter = 2;
};

// Lets Convert leave out the balancing step when it would multiply by one throughout.
bool ActsOnImage(const ColorGains& gains)
{
    return gains.red != 1.0 || gains.green != 1.0 || gains.blue != 1.0;
}

// Grey and raw targets keep the camera's balance.
bool TakesWhiteBalance(uint32_t baseMode)
{
    constexpr uint32_t others[] = {6, 11, 13, 14, 26, 27, 28, 29, 33, 34};
    return std::ranges::find(others, baseMode) == std::end(others);
}

// For such targets, Convert switches off tone and colour correction.
bool ShowsRawSamples(uint32_t baseMode)
{
    return IsRawMode(baseMode) || baseMode == 14 || baseMode == 20 || baseMode == 22;
}

}

// Two locks divide the work. The tables, the tone flag and the preparation are used during a
// conversion, which holds the first; what setters may change meanwhile is under settingsMutex.
// Where both are needed, the conversion lock is taken first.
struct CEngine::State
{
    // Recursive, because Mutex() hands it out: a thread that already holds it can still call
    // ConvertWithEngine.
    std::recursive_mutex conversion;
    CEdgeEnhancement edgeEnhancement;
    CSoftwareBadPixel hotPixels;
    CColorCorrection colorCorrection;
    CSensorBase* sensor = nullptr;

    mutable std::mutex settingsMutex; // of the next three
    Settings settings;
    ImageMeans means;
    bool tablesDirty = true;

    EngineTables tables;
    WhiteBalanceTables whiteBalance;
    bool toneActive = false;
    SourcePreparation preparation;

    template <class Function>
    void Change(Function change)
    {
        std::scoped_lock lock(settingsMutex);
        change(settings);
        // Set under the same lock as the change, so TakeSettings cannot see one without the other.
        // Each change costs a rebuild at the next image, even if the tables do not depend on it.
        tablesDirty = true;
    }
    template <class T>
    T Get(T Settings::*member) const
    {
        // Returns a copy, as a reference would be read after the lock is gone.
        std::scoped_lock lock(settingsMutex);
        return settings.*member;
    }

    Settings TakeSettings();
    void BuildTables(const Settings& current);
    int Convert(ConversionRequest image, uint32_t flags, const ChannelSums* sums);
    int CorrectHotPixels(ConversionRequest& image);
    void AdjustWhiteBalance(const ConversionRequest& image, uint32_t mode,
                            const renderer::ChannelMeans& measured);
};

CEngine::CEngine() : m_state(std::make_unique<State>()) {}

CEngine::~CEngine() = default;

CEdgeEnhancement& CEngine::EdgeEnhancement()
{
    return m_state->edgeEnhancement;
}

CSoftwareBadPixel& CEngine::HotPixels()
{
    return m_state->hotPixels;
}

CColorCorrection& CEngine::ColorCorrection()
{
    return m_state->colorCorrection;
}

std::recursive_mutex& CEngine::Mutex()
{
    return m_state->conversion;
}

void CEngine::SetSensor(CSensorBase* sensor)
{
    m_state->sensor = sensor;
    // Gamma and curve come from the sensor's LUT, so tables built for another sensor no longer
    // hold.
    InvalidateTables();
}

CSensorBase* CEngine::GetSensor() const
{
    return m_state->sensor;
}

void CEngine::InvalidateTables()
{
    // An empty change is enough, since Change marks the tables as dirty in any case.
    m_state->Change([](Settings&) {});
}

// ---- Settings ----

ImageMeans CEngine::GetChannelMeans() const
{
    std::scoped_lock lock(m_state->settingsMutex);
    return m_state->means;
}

void CEngine::SetAutoBrightnessActive(bool active)
{
    m_state->Change([&](Settings& s) { s.autoBrightness = active; });
}

void CEngine::SetAutoWhiteBalanceActive(bool active)
{
    m_state->Change([&](Settings& s) { s.autoWhiteBalance = active; });
}

int CEngine::SetBayerConversionMode(uint32_t mode)
{
    // Modes 0 to 4 are accepted; with any other the earlier one stays in force.
    if (mode > 4)
        return 32;
    m_state->Change([&](Settings& s) { s.bayerConversionMode = mode; });
    return 0;
}

uint32_t CEngine::GetBayerConversionMode() const
{
    return m_state->Get(&Settings::bayerConversionMode);
}

int CEngine::SetColorCorrection(uint32_t mode, const double* matrix)
{
    m_state->Change([&](Settings& s) {
        s.colorCorrectionMode = mode;
        // Null keeps the earlier matrix; otherwise nine values are read.
        if (matrix)
            std::copy_n(matrix, 9, s.matrix.begin());
    });
    return 0;
}

uint32_t CEngine::GetColorCorrectionMode() const
{
    return m_state->Get(&Settings::colorCorrectionMode);
}

void CEngine::SetSecondOrderCorrection(double gamma)
{
    m_state->Change([&](Settings& s) { s.secondOrderGamma = gamma; });
}

void CEngine::SetSaturation(double u, double v)
{
    constexpr uint16_t own[] = {76, 77, 522, 523}; // these sensors saturate by themselves
    if (m_state->sensor && std::ranges::find(own, m_state->sensor->GetSensorId()) != std::end(own))
        return;
    m_state->Change([&](Settings& s) {
        s.saturationU = u;
        s.saturationV = v;
    });
    // The object for colour correction is told separately, as it does not read these settings.
    m_state->colorCorrection.SetSaturation(u, v);
}

double CEngine::GetSaturationU() const
{
    return m_state->Get(&Settings::saturationU);
}

double CEngine::GetSaturationV() const
{
    return m_state->Get(&Settings::saturationV);
}

// The first argument has no influence; only the selection of the converter is kept.
int CEngine::SetActiveColorMode(int32_t, uint32_t selectedConverter)
{
    m_state->Change([&](Settings& s) { s.selectedConverter = selectedConverter; });
    return 0;
}

// ---- White balance ----

int CEngine::SetWhiteBalancePreset(uint32_t code)
{
    struct Preset
    {
        uint32_t code;
        ColorGains gains;
    };
    // Gains for red, green and blue; green stays at 1.0 throughout, so a preset only moves the
    // other two against it.
    static constexpr Preset presets[] = {{257, {0.91, 1.0, 1.21}},
                                         {258, {0.96, 1.0, 1.74}},
                                         {259, {0.92, 1.0, 1.53}},
                                         {260, {0.65, 1.0, 1.63}},
                                         {261, {0.57, 1.0, 1.76}}};
    const Preset* preset = std::ranges::find(presets, code, &Preset::code);
    const bool isAuto = code == WhiteBalanceAuto || code == WhiteBalanceAutoOnce;

    m_state->Change([&](Settings& s) {
        s.whiteBalanceMode = code; // even one that is refused
        // Active offsets keep the measuring of means switched on, even if the mode itself is not
        // automatic.
        s.autoWhiteBalance = isAuto || s.offsetsActive;
        if (preset != std::end(presets))
            s.gains = preset->gains;
        else if (code == WhiteBalanceOff && !s.offsetsActive)
            s.gains = {};
    });
    return isAuto || code <= WhiteBalanceOn || preset != std::end(presets) ? 0 : 32;
}

uint32_t CEngine::GetWhiteBalanceMode() const
{
    return m_state->Get(&Settings::whiteBalanceMode);
}

void CEngine::SetWhiteBalanceMultipliers(double red, double green, double blue)
{
    m_state->Change([&](Settings& s) { s.gains = {red, green, blue}; });
}

ColorGains CEngine::GetWhiteBalanceMultipliers() const
{
    return m_state->Get(&Settings::gains);
}

int CEngine::SetWhiteBalanceOffsets(int32_t red, int32_t green, int32_t blue)
{
    m_state->Change([&](Settings& s) {
        const int32_t offsets[3] = {red, green, blue};
        double* gains[3] = {&s.gains.red, &s.gains.green, &s.gains.blue};
        for (int i = 0; i < 3; ++i)
            if (offsets[i] != -1) {
                // An argument of -1 leaves its colour alone. Others count in steps of 4 percent:
                // 25 gives 25 * 4 / 100 + 1 = 2.0.
                s.whiteBalanceOffsets[i] = offsets[i];
                *gains[i] = offsets[i] * 4 / 100.0 + 1.0;
            }
        // Inactive only when all three are 0; an offset still at -1 counts as active.
        s.offsetsActive =
            std::ranges::any_of(s.whiteBalanceOffsets, [](int32_t offset) { return offset != 0; });
    });
    return 0;
}

// Makes the means of red, green and blue equal: the strongest keeps its level.
void CEngine::State::AdjustWhiteBalance(const ConversionRequest& image, uint32_t mode,
                                        const renderer::ChannelMeans& measured)
{
    // Only a mosaic shown in colour can be adjusted, and only in the two automatic modes. Presets
    // and fixed gains end here.
    if (image.sourceClass != SourceClass::Bayer || !TakesWhiteBalance(image.baseMode()) ||
        image.targetColorMode & Planar || (mode != WhiteBalanceAuto && mode != WhiteBalanceAutoOnce))
        return;

    std::scoped_lock lock(settingsMutex);
    // The conversion ran with a copy of the settings, so a setter may have chosen another mode
    // since. Its choice must not be overwritten.
    if (settings.whiteBalanceMode != mode || !settings.autoWhiteBalance)
        return; // changed meanwhile
    // Takes the gain out of the measured mean again, so the loop does not build upon its own
    // effect. A mean of 0 counts as 1, which avoids a division by zero below.
    auto raw = [](double mean, double gain) { return (mean == 0 ? 1.0 : mean) / gain; };
    const ColorGains& now = settings.gains;
    const double red = raw(measured.red, now.red), green = raw(measured.green, now.green),
                 blue = raw(measured.blue, now.blue);
    const double strongest = std::max({red, green, blue});
    // Means of 50, 100 and 80 at gains of 1 give gains of 2.0, 1.0 and 1.25. The next image then
    // measures 100 for red, divides by 2.0 and arrives at the same gains.
    auto gain = [&](double mean) { return std::clamp(strongest / mean, 1.0, 255.0); };
    const ColorGains next{gain(red), gain(green), gain(blue)};

    // Small variations from image to image would otherwise force a rebuild of the tables each
    // time.
    auto isNear = [](double a, double b) { return std::abs(a - b) <= 0.01; };
    if (!isNear(next.red, now.red) || !isNear(next.green, now.green) || !isNear(next.blue, now.blue)) {
        settings.gains = next;
        tablesDirty = true;
    }
    // Ends the measuring, but the mode stays, so Convert goes on applying the gains found.
    if (mode == WhiteBalanceAutoOnce)
        settings.autoWhiteBalance = false;
}

// ---- Conversion ----

namespace {

int CheckRequest(const ConversionRequest& image, bool xAbsolute, bool yAbsolute)
{
    // The borders belong to the area: left 10 and right 19 make a width of 10. 64 bits keep
    // extreme values from overflowing.
    const int64_t width = int64_t(image.aoiRight) - image.aoiLeft + 1,
                  height = int64_t(image.aoiBottom) - image.aoiTop + 1;
    if (width < 1 || height < 1 || (xAbsolute && image.aoiLeft < 0) || (yAbsolute && image.aoiTop < 0))
        return 518;
    // An absolute area must fit at its own position, a relative one only by its size. With a
    // target 15 pixels wide, pixels 10 to 19 pass as relative but fail as absolute, as 20 is more
    // than 15.
    if ((xAbsolute ? image.aoiRight + int64_t(1) : width) > image.target.width ||
        (yAbsolute ? image.aoiBottom + int64_t(1) : height) > image.target.height)
        return 518;
    return image.sourceBuffer && image.target.address ? 0 : 32;
}

// From here on, the target begins with the area's first pixel.
int PlaceTarget(ConversionRequest& image, bool xAbsolute, bool yAbsolute)
{
    const size_t bytes = BytesPerTargetPixel(image);
    if (image.targetColorMode & Planar || image.baseMode() == 32 || bytes == 0)
        return 0; // planes and JPEG files fill the memory from its start
    const size_t left = xAbsolute ? image.aoiLeft * bytes : 0;
    // The test before this counted pixels; here the line must also fit into the pitch in bytes.
    if (left + image.width() * bytes > image.target.pitch)
        return 518;
    // A relative area starts at the first line and column, whatever its own position.
    image.target.address += left + (yAbsolute ? size_t(image.aoiTop) * image.target.pitch : 0);
    return 0;
}

bool HoldsWholeImage(const ConversionRequest& image)
{
    uint8_t bytes = 0;
    // A size of 0 passes untested, and the length of a JPEG file does not follow from its
    // dimensions.
    if (image.sourceDataSize == 0 || image.sourcePixelType == Jpeg)
        return true;
    if (PixelTypeBytesPerPixel(image.sourcePixelType, &bytes))
        return (image.height() - 1) * image.sourcePitch + size_t(image.width()) * bytes <=
               image.sourceDataSize;
    const size_t pixels = size_t(image.width()) * image.height(); // packed: three in 32 bits
    // Rounded up to whole groups of three: 10 pixels take 4 groups, or 16 bytes.
    return (pixels + 2) / 3 * 4 <= image.sourceDataSize;
}

}

int CEngine::ConvertWithEngine(const ConversionRequest& request, uint32_t convertFlags,
                               const ChannelSums* sums)
{
    std::scoped_lock lock(m_state->conversion);
    // PlaceTarget moves the target address, which must not show in the caller's request.
    ConversionRequest image = request;
    if (int result = CheckRequest(image, aoiXAbsolute, aoiYAbsolute))
        return result;
    if (int result = PlaceTarget(image, aoiXAbsolute, aoiYAbsolute))
        return result;
    // Standard exceptions, such as failed allocations, become a result code here and do not reach
    // the caller.
    try {
        return m_state->Convert(image, convertFlags, sums);
    } catch (const std::exception&) {
        return 31;
    }
}

Settings CEngine::State::TakeSettings()
{
    std::unique_lock lock(settingsMutex);
    const Settings current = settings;
    // Copy and mark are taken under one lock. A change that comes during the build sets the mark
    // again, and the next image builds anew.
    const bool build = std::exchange(tablesDirty, false);
    // Released before the build, so that setters do not wait for it. The tables themselves are
    // covered by the conversion lock.
    lock.unlock();
    if (build)
        BuildTables(current);
    return current;
}

void CEngine::State::BuildTables(const Settings& current)
{
    constexpr uint32_t bySoftware = 0x20, withGamma = 0x100, withCurve = 0x200;
    // build.curve may point to this, so it must live until BuildEngineTables has returned.
    LutTable curve;
    TableSettings build{.colorCorrection = (current.colorCorrectionMode & kColorCorrectionModes) != 0,
                        .matrix = current.matrix,
                        .saturationU = current.saturationU,
                        .saturationV = current.saturationV};
    // Without a sensor or a LUT, the gamma and curve of TableSettings keep their defaults.
    if (const std::shared_ptr<CLut> lut = sensor ? sensor->GetLut() : nullptr) {
        VY_LUT_INFO state{};
        lut->GetState(&state);
        build.gamma = lut->GetGamma();
        build.gammaInTables = (state.place & bySoftware) && (state.place & withGamma);
        if (lut->IsEnabled() && (state.place & bySoftware) && (state.place & withCurve)) {
            lut->CopyUserTable(&curve);
            build.curve = &curve;
        }
    }
    // A gamma of 1.0 changes nothing, so it alone does not make the converters apply a tone table.
    toneActive = build.curve || (build.gammaInTables && build.gamma != 1.0);
    BuildEngineTables(build, tables);
    BuildWhiteBalanceTables(current.gains, whiteBalance);
}

int CEngine::State::CorrectHotPixels(ConversionRequest& image)
{
    // Pixels known from lists are corrected first, and a failure there ends the conversion. The
    // adaptive search follows on what is left.
    if (hotPixels.GetCorrectionMode() & (CSoftwareBadPixel::CameraList | CSoftwareBadPixel::SoftwareList))
        if (int result = hotPixels.CorrectHotPixels(image))
            return result;
    // The adaptive correction needs the sensor's present gain, so it is left out when there is no
    // sensor.
    if (!hotPixels.adaptive.IsEnabled() || !sensor)
        return 0;
    uint32_t master = 0, red = 0, green = 0, blue = 0, factor = 100;
    sensor->GetCurrentGains(&master, &red, &green, &blue);
    sensor->GetGainFactorTable(0x8000, master, &factor);
    // The factor counts in hundredths: 250 becomes 2.5, and the starting value of 100 stands for
    // 1.0.
    hotPixels.adaptive.Apply(image, factor / 100.0);
    return 0;
}

int CEngine::State::Convert(ConversionRequest image, uint32_t flags, const ChannelSums* sums)
{
    const Settings current = TakeSettings();
    const bool balance = current.offsetsActive ||
                         (current.whiteBalanceMode != WhiteBalanceOff && TakesWhiteBalance(image.baseMode()));

    // Tested before the steps below work on the source, which rely on its size.
    if (!HoldsWholeImage(image))
        return 518;
    preparation.Unpack(image);
    if (sensor)
        preparation.OrderLines(image, *sensor);
    // Hot pixels go before the conversion, as interpolation would spread each of them over its
    // neighbours.
    if (!(flags & SkipHotPixels))
        if (int result = CorrectHotPixels(image))
            return result;
    // The gains apply to the single colour sites of a mosaic, so this must happen while the source
    // is still raw.
    if (balance && ActsOnImage(current.gains) && !(flags & SkipWhiteBalance) &&
        image.sourceClass == SourceClass::Bayer && IsRaw(image.sourcePixelType))
        preparation.WhiteBalance(image, whiteBalance);

    // Chosen only now, because the preparation works on this same request and the choice must fit
    // what it leaves behind.
    const Converter convert = current.selectedConverter & 0x60 ? nullptr : ChooseConverter(image);
    if (!convert)
        return 32;

    const bool isRawTarget = ShowsRawSamples(image.baseMode());
    // Statistics are measured only if an automatic control needs them and the caller has not
    // supplied the matching sums.
    RenderParameters parameters{.tables = &tables,
                                .bayerConversionMode = current.bayerConversionMode,
                                .secondOrderGamma = current.secondOrderGamma,
                                .needBrightnessStats = current.autoBrightness && !(flags & OverallMeanGiven),
                                .needColorStats = current.autoWhiteBalance && !(flags & ColorMeansGiven),
                                .toneActive = toneActive && !isRawTarget,
                                .colorCorrectionActive =
                                    (current.colorCorrectionMode & kColorCorrectionModes) && !isRawTarget,
                                .whiteBalanceActive = current.whiteBalanceMode != WhiteBalanceOff};
    // Depends on two fields that the initializer above has just set, hence a step of its own.
    parameters.tablesAreIdentity = !parameters.toneActive && !parameters.colorCorrectionActive;

    Converted converted = convert(image, parameters);
    if (converted.result != 0)
        return converted.result;

    // Starts with measured means or defaults; sums that came with the image then replace those
    // they cover.
    ChannelMeans means = parameters.statistics() ? converted.means : ChannelMeans();
    // A count of 0 gives a mean of 0 instead of a division by zero.
    auto mean = [](uint32_t sum, uint32_t count) { return count ? double(sum) / count : 0.0; };
    if (sums && flags & ColorMeansGiven) {
        means.red = mean(sums->red, sums->colorCount);
        means.green = mean(sums->green, sums->colorCount);
        means.blue = mean(sums->blue, sums->colorCount);
    }
    if (sums && flags & OverallMeanGiven)
        means.overall = mean(sums->luma, sums->lumaCount);
    {
        std::scoped_lock lock(settingsMutex);
        // Fractions are cut off: 127.9 is stored as 127. The white balance below still works with
        // the exact values.
        this->means = {int32_t(means.overall), int32_t(means.red), int32_t(means.green), int32_t(means.blue)};
    }

    // Must stay outside the block above: AdjustWhiteBalance locks settingsMutex itself, and that
    // mutex is not recursive.
    if (parameters.needColorStats)
        AdjustWhiteBalance(image, current.whiteBalanceMode, means);
    // Comes last, so the means describe the image before sharpening. Raw targets keep their
    // samples untouched.
    if (edgeEnhancement.GetLevel() != 0 && !IsRawMode(image.baseMode()) && image.baseMode() != 14)
        edgeEnhancement.Apply(image); // whatever happens, the image is converted
    return 0;
}

// ---- Choice of the converter ----

// Whether the source already is what the target shall hold. So are all types that no converter reads.
static bool IsPassThrough(uint32_t pixelType, uint32_t baseMode)
{
    switch (pixelType) {
    case Mono8:
        return baseMode == 6;
    case BayerRG8:
    case Raw8:
        return baseMode == 11;
    case BayerRG10:
    case Raw10:
        return baseMode == 33;
    case BayerRG12:
    case Raw12:
        return baseMode == 27;
    case Jpeg:
        return baseMode == 32;
    case BayerRG16:
        return baseMode == 29;
    case YCbCr422:
        return baseMode == 23;
    default:
        return true;
    }
}

Converter ChooseConverter(const ConversionRequest& request)
{
    const uint32_t type = request.sourcePixelType;
    // Asked first, so that a source already in the target's format is copied whatever its class.
    if (IsPassThrough(type, request.baseMode()))
        return CopyImage;
    auto isAnyOf = [&](std::initializer_list<uint32_t> modes) {
        return std::ranges::find(modes, request.baseMode()) != modes.end();
    };
    switch (request.sourceClass) {
    case SourceClass::Mono:
        // The comparison relies on the codes from Raw8 to Raw12 lying next to one another.
        if (type != Mono8 && !(type >= Raw8 && type <= Raw12))
            return nullptr;
        return isAnyOf({6, 11, 26, 28, 34}) ? CopyImage : ConvertMonoImage;
    case SourceClass::Bayer:
        if (isAnyOf({11}))
            return CopyImage;
        return isAnyOf({14, 16, 18, 20, 22}) ? ConvertMonoImage : ConvertBayerImage;
    default:
        break;
    }
    if (type == Jpeg)
        return DecodeJpegImage;
    // Of the classes not handled by the switch, only Other goes on; the rest have no converter.
    if (request.sourceClass != SourceClass::Other)
        return nullptr;
    return type == Mono8 || type == BayerRG8 ? ConvertBayerImage : ConvertYCbCrImage;
}

}
