#include "device/conversion/engine.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "correction/hot_pixels.h"
#include "device/conversion/lut.h"
#include "device/sensor/sensor_base.h"
#include "img/color_modes.h"
#include "img/pixel_types.h"
#include "renderer/color_correction.h"
#include "renderer/converters.h"
#include "renderer/edge_enhancement.h"
#include "renderer/engine_tables.h"
#include "renderer/ipl_converter.h"
#include "renderer/source_preparation.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <optional>

namespace renderer {
namespace {

enum WhiteBalanceMode : uint32_t
{
    WhiteBalanceOff = 0,
    WhiteBalanceOn = 1,
    WhiteBalanceAuto = 2,
    WhiteBalanceAutoOnce = 4
};

constexpr uint32_t kNoConversion = kUnconvertedSimple | kUnconvertedBest;
constexpr uint32_t kByLists = CSoftwareBadPixel::CameraList | CSoftwareBadPixel::SoftwareList;

// What the application sets. A conversion works with a copy, so nobody waits for it to end.
struct Settings
{
    bool autoBrightness = false, autoWhiteBalance = false; // who needs the means
    uint32_t bayerConversionMode = 1;
    uint32_t colorCorrectionMode = 0;
    std::array<double, 9> matrix{};
    double secondOrderGamma = 0;
    std::optional<double> ownGamma;
    double saturationU = 1.0, saturationV = 1.0;
    uint32_t whiteBalanceMode = WhiteBalanceOff;
    bool wbOnceDone = false;
    ColorGains gains;
    std::array<int32_t, 3> whiteBalanceOffsets{-1, -1, -1}; // -1: never set
    bool offsetsActive = false;
    uint32_t selectedConverter = 2;
    bool byIpl = false;
};

bool ActsOnImage(const ColorGains& gains)
{
    return gains.red != 1.0 || gains.green != 1.0 || gains.blue != 1.0;
}

bool BalancesWhite(const Settings& settings)
{
    return settings.whiteBalanceMode != WhiteBalanceOff && ActsOnImage(settings.gains);
}

// The polynomial is one for linear samples and packed 10-bit pixels, and takes the place of every other
// correction.
bool AllowsSecondOrder(const ConversionRequest& image, const Settings& settings)
{
    return settings.secondOrderGamma != 0 && image.baseMode() == VY_CM_BGR10_PACKED &&
           image.sourceClass == SourceClass::Bayer &&
           !(settings.colorCorrectionMode & kColorCorrectionChoices) && !BalancesWhite(settings);
}

// Without tone curve. Raw samples in words of 15 and 16 bits do pass through it.
bool ShowsRawSamples(uint32_t baseMode)
{
    return IsSensorRawMode(baseMode) || IsAnyOf(baseMode, {VY_SET_CM_UYVY_BAYER, RawBgr8, RawBgra8});
}

// What the camera has summed up goes before what the converter measured.
ChannelMeans WithSumsOfCamera(ChannelMeans means, uint32_t flags, const ChannelSums* sums)
{
    auto mean = [](uint32_t sum, uint32_t count) { return count ? double(sum) / count : 0.0; };
    if (sums && flags & ColorMeansGiven) {
        means.red = mean(sums->red, sums->colorCount);
        means.green = mean(sums->green, sums->colorCount);
        means.blue = mean(sums->blue, sums->colorCount);
    }
    if (sums && flags & OverallMeanGiven)
        means.overall = mean(sums->luma, sums->lumaCount);
    return means;
}

LineOrder OrderOf(const RowReadout& readout, bool fromBelow, SourceClass sourceClass)
{
    if (readout.merge) {
        if (readout.rowsPerBlock == 0 || !readout.secondBlock)
            return LineOrder::Straight;
        if (fromBelow)
            return *readout.secondBlock ? LineOrder::SplitBlocksFromBelow : LineOrder::BlocksFromBelow;
        return *readout.secondBlock && readout.hasTwoBlocks ? LineOrder::SplitBlocks : LineOrder::Straight;
    }
    if (!fromBelow || readout.secondExposure == 100)
        return LineOrder::Straight;
    return sourceClass == SourceClass::Mono ? LineOrder::Alternating : LineOrder::AlternatingPairs;
}

}

struct CEngine::State
{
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
    bool lutPathNeeded = false; // the tone curve in the tables is not straight
    double gammaInTables = 1;
    bool allowsSecondOrder = false;     // in the image that the tables were built for
    bool correctsBySecondOrder = false; // which needs straight tables
    std::atomic<uint64_t> tableBuilds = 0;
    SourcePreparation preparation;

    template <class Function>
    void Change(Function change)
    {
        std::scoped_lock lock(settingsMutex);
        change(settings);
    }
    template <class Function>
    void ChangeTables(Function change)
    {
        std::scoped_lock lock(settingsMutex);
        change(settings);
        tablesDirty = true;
    }
    template <class T>
    T Get(T Settings::*member) const
    {
        std::scoped_lock lock(settingsMutex);
        return settings.*member;
    }

    int Convert(ConversionRequest image, uint32_t flags, const ChannelSums* sums);
    Settings SnapshotParameters(const ConversionRequest& image);
    void BuildTables(const Settings& current);
    int PrepareSource(ConversionRequest& image, const Settings& current, uint32_t flags);
    void OrderLines(ConversionRequest& image);
    bool CorrectsHotPixels() const;
    void FindHotPixels(ConversionRequest& image, bool byIpl);
    RenderParameters BuildRenderParameters(uint32_t baseMode, const Settings& current, uint32_t flags) const;
    void AdjustWhiteBalanceFromMeans(const ConversionRequest& image, uint32_t mode,
                                     const ChannelMeans& measured);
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
    InvalidateTables();
}

CSensorBase* CEngine::GetSensor() const
{
    return m_state->sensor;
}

void CEngine::InvalidateTables()
{
    m_state->ChangeTables([](Settings&) {});
}

uint64_t CEngine::GetTableBuilds() const
{
    return m_state->tableBuilds;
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

void CEngine::SetConvertedByIpl(bool on)
{
    m_state->Change([&](Settings& s) { s.byIpl = on; });
}

bool CEngine::IsConvertedByIpl() const
{
    return m_state->Get(&Settings::byIpl);
}

void CEngine::SetAutoWhiteBalanceActive(bool active)
{
    m_state->Change([&](Settings& s) { s.autoWhiteBalance = active; });
}

int CEngine::SetBayerConversionMode(uint32_t mode)
{
    if (mode > 4)
        return kInvalidParameter;
    m_state->Change([&](Settings& s) { s.bayerConversionMode = mode; });
    return kSuccess;
}

uint32_t CEngine::GetBayerConversionMode() const
{
    return m_state->Get(&Settings::bayerConversionMode);
}

int CEngine::SetColorCorrection(uint32_t mode, const double* matrix)
{
    std::scoped_lock lock(m_state->settingsMutex);
    Settings& settings = m_state->settings;
    const auto before = std::pair(settings.colorCorrectionMode, settings.matrix);
    settings.colorCorrectionMode = mode;
    if (matrix)
        std::copy_n(matrix, 9, settings.matrix.begin());
    // vy_Convert sets it for every image.
    m_state->tablesDirty |= before != std::pair(settings.colorCorrectionMode, settings.matrix);
    return kSuccess;
}

uint32_t CEngine::GetColorCorrectionMode() const
{
    return m_state->Get(&Settings::colorCorrectionMode);
}

void CEngine::SetSecondOrderCorrection(double gamma)
{
    m_state->ChangeTables([&](Settings& s) { s.secondOrderGamma = gamma; });
}

void CEngine::SetOwnGamma(double gamma)
{
    std::scoped_lock lock(m_state->settingsMutex);
    m_state->tablesDirty |= std::exchange(m_state->settings.ownGamma, gamma) != gamma;
}

void CEngine::SetSaturation(double u, double v)
{
    if (m_state->sensor && m_state->sensor->Traits().saturatesItself)
        return;
    m_state->ChangeTables([&](Settings& s) {
        s.saturationU = u;
        s.saturationV = v;
    });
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

int CEngine::SetActiveColorMode(int32_t, uint32_t selectedConverter)
{
    m_state->Change([&](Settings& s) { s.selectedConverter = selectedConverter; });
    return kSuccess;
}

// ---- White balance ----

int CEngine::SetWhiteBalancePreset(uint32_t code)
{
    struct Preset
    {
        uint32_t code;
        ColorGains gains;
    };
    static constexpr Preset presets[] = {{257, {0.91, 1.0, 1.21}},
                                         {258, {0.96, 1.0, 1.74}},
                                         {259, {0.92, 1.0, 1.53}},
                                         {260, {0.65, 1.0, 1.63}},
                                         {261, {0.57, 1.0, 1.76}}};
    const Preset* preset = std::ranges::find(presets, code, &Preset::code);
    const bool isAuto = code == WhiteBalanceAuto || code == WhiteBalanceAutoOnce;

    m_state->Change([&](Settings& s) {
        s.whiteBalanceMode = code; // even one that is refused
        s.wbOnceDone = false;
        s.autoWhiteBalance = isAuto || s.offsetsActive;
        if (preset != std::end(presets))
            s.gains = preset->gains;
        else if (code == WhiteBalanceOff && !s.offsetsActive)
            s.gains = {};
    });
    return isAuto || code <= WhiteBalanceOn || preset != std::end(presets) ? kSuccess : kInvalidParameter;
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
                s.whiteBalanceOffsets[i] = offsets[i];
                *gains[i] = offsets[i] * 4 / 100.0 + 1.0;
            }
        s.offsetsActive =
            std::ranges::any_of(s.whiteBalanceOffsets, [](int32_t offset) { return offset != 0; });
    });
    return kSuccess;
}

// Makes the means of red, green and blue equal: the strongest keeps its level.
void CEngine::State::AdjustWhiteBalanceFromMeans(const ConversionRequest& image, uint32_t mode,
                                                 const ChannelMeans& measured)
{
    if (image.sourceClass != SourceClass::Bayer || !img::HasColors(image.baseMode()) ||
        image.targetColorMode & Planar || (mode != WhiteBalanceAuto && mode != WhiteBalanceAutoOnce))
        return;

    std::scoped_lock lock(settingsMutex);
    if (settings.whiteBalanceMode != mode || !settings.autoWhiteBalance || settings.wbOnceDone)
        return; // changed meanwhile, or done
    auto raw = [](double mean, double gain) { return (mean == 0 ? 1.0 : mean) / (gain > 0 ? gain : 1.0); };
    const ColorGains& now = settings.gains;
    const double red = raw(measured.red, now.red), green = raw(measured.green, now.green),
                 blue = raw(measured.blue, now.blue);
    const double strongest = std::max({red, green, blue});
    auto gain = [&](double mean) { return strongest / mean; };
    const ColorGains next{gain(red), gain(green), gain(blue)};

    auto limited = [](double value) { return std::clamp(value, 1.0, 255.0); };
    auto isNear = [](double a, double b) { return std::abs(a - b) <= 0.01; };
    if (!isNear(next.red, now.red) || !isNear(next.green, now.green) || !isNear(next.blue, now.blue))
        settings.gains = {limited(next.red), limited(next.green), limited(next.blue)};
    if (mode == WhiteBalanceAutoOnce) {
        settings.wbOnceDone = true;
        settings.autoWhiteBalance = false;
    }
}

// ---- Conversion ----

namespace {

int CheckRequest(const ConversionRequest& image, bool xAbsolute, bool yAbsolute)
{
    const int64_t width = int64_t(image.aoiRight) - image.aoiLeft + 1,
                  height = int64_t(image.aoiBottom) - image.aoiTop + 1;
    if (width < 1 || height < 1 || (xAbsolute && image.aoiLeft < 0) || (yAbsolute && image.aoiTop < 0))
        return kBufferTooSmall;
    if ((xAbsolute ? image.aoiRight + int64_t(1) : width) > image.target.width ||
        (yAbsolute ? image.aoiBottom + int64_t(1) : height) > image.target.height)
        return kBufferTooSmall;
    return image.sourceBuffer && image.target.address ? kSuccess : kInvalidParameter;
}

// From here on, the target begins with the area's first pixel.
int PlaceTarget(ConversionRequest& image, bool xAbsolute, bool yAbsolute)
{
    const size_t bytes = BytesPerTargetPixel(image);
    if (FillsTargetFromStart(image))
        xAbsolute = yAbsolute = false;
    const size_t left = xAbsolute ? image.aoiLeft * bytes : 0;
    if (left + image.width() * bytes > image.target.pitch)
        return kBufferTooSmall;
    image.target.address += left + (yAbsolute ? size_t(image.aoiTop) * image.target.pitch : 0);
    return kSuccess;
}

bool HoldsWholeImage(const ConversionRequest& image)
{
    uint8_t bytes = 0;
    if (image.sourcePixelType == Jpeg)
        return true;
    if (PixelTypeBytesPerPixel(image.sourcePixelType, &bytes))
        return (image.height() - 1) * image.sourcePitch + size_t(image.width()) * bytes <=
               image.sourceDataSize;
    PixelTypeSize packed{};
    return PixelTypeImageSize(image.width(), image.height(), image.sourcePixelType, 0, 0, 1, &packed) &&
           packed.size <= image.sourceDataSize;
}

}

int CEngine::ConvertWithEngine(const ConversionRequest& request, uint32_t convertFlags,
                               const ChannelSums* sums)
{
    std::scoped_lock lock(m_state->conversion);
    ConversionRequest image = request;
    const bool xAbsolute = aoiXAbsolute, yAbsolute = aoiYAbsolute; // what is checked must be what is used
    if (int result = CheckRequest(image, xAbsolute, yAbsolute))
        return result;
    if (int result = PlaceTarget(image, xAbsolute, yAbsolute))
        return result;
    try {
        return m_state->Convert(image, convertFlags, sums);
    } catch (...) {
        return ErrorCodeFromCurrentException();
    }
}

Settings CEngine::State::SnapshotParameters(const ConversionRequest& image)
{
    std::unique_lock lock(settingsMutex);
    const Settings current = settings;
    const bool build = std::exchange(tablesDirty, false);
    lock.unlock();
    const bool allowed = std::exchange(allowsSecondOrder, AllowsSecondOrder(image, current));
    if (build || allowed != allowsSecondOrder)
        BuildTables(current);
    return current;
}

void CEngine::State::BuildTables(const Settings& current)
{
    LutTable curve;
    TableSettings build{.colorCorrection = (current.colorCorrectionMode & kColorCorrectionChoices) != 0,
                        .matrix = current.matrix};
    if (!build.colorCorrection) { // the matrix has it already
        build.saturationU = current.saturationU;
        build.saturationV = current.saturationV;
    }
    if (const std::shared_ptr<CLut> lut = sensor ? sensor->GetLut() : nullptr) {
        const VY_LUT_INFO state = lut->GetState();
        build.gamma = lut->GetGamma();
        build.gammaInTables = (state.place & lut_place::InConversion) && (state.place & lut_place::WithGamma);
        const bool isForLiveImages = lut->IsEnabled() && (state.place & lut_place::InConversion) &&
                                     (state.place & lut_place::WithCurve);
        if (current.ownGamma ? lut->IsForStoredImages() : isForLiveImages) {
            lut->CopyUserTable(&curve);
            build.curve = &curve;
        }
    }
    if (current.ownGamma) {
        build.gamma = *current.ownGamma;
        build.gammaInTables = true;
    }
    correctsBySecondOrder = allowsSecondOrder && !build.curve;
    // Which would apply the gamma that the lookup table lacks for it.
    if (current.secondOrderGamma != 0 && !correctsBySecondOrder && build.gamma == 1.0) {
        build.gamma = current.secondOrderGamma;
        build.gammaInTables = true;
    }
    lutPathNeeded = build.curve || (build.gammaInTables && build.gamma != 1.0);
    gammaInTables = build.gammaInTables ? build.gamma : 1.0;
    BuildEngineTables(build, tables);
    ++tableBuilds;
}

void CEngine::State::OrderLines(ConversionRequest& image)
{
    const RowOrder rows = TraitsOf(sensor->GetSensorId()).rowOrder;
    if (rows == RowOrder::FromAbove)
        return;
    const RowReadout readout = sensor->GetRowReadout();
    preparation.OrderLines(image, OrderOf(readout, rows == RowOrder::FromBelow, image.sourceClass),
                           int(readout.rowsPerBlock));
}

bool CEngine::State::CorrectsHotPixels() const
{
    return hotPixels.GetCorrectionMode() & kByLists || hotPixels.adaptive.IsEnabled();
}

void CEngine::State::FindHotPixels(ConversionRequest& image, bool byIpl)
{
    if (!hotPixels.adaptive.IsEnabled() || !sensor)
        return;
    uint32_t master = 0, red = 0, green = 0, blue = 0, factor = 100;
    sensor->GetCurrentGains(&master, &red, &green, &blue);
    sensor->GetGainFactorTable(VY_GAIN_FACTOR_GET, master, &factor);
    hotPixels.adaptive.Apply(image, factor / 100.0, byIpl);
}

int CEngine::State::PrepareSource(ConversionRequest& image, const Settings& current, uint32_t flags)
{
    if (!HoldsWholeImage(image))
        return kBufferTooSmall;
    preparation.UnpackTenBitPacked(image);
    const bool correct = !(flags & SkipHotPixels) && CorrectsHotPixels();
    if (correct ||
        IsSensorRawMode(image.baseMode())) // what else is packed, the image-processing library reads
        preparation.UnpackGroups(image);
    preparation.FitDepth(image);
    if (correct && hotPixels.GetCorrectionMode() & kByLists) // which tell where the sensor reads them
        if (int result = hotPixels.CorrectHotPixels(image))
            return result;
    if (sensor && !image.linesAreOrdered)
        OrderLines(image);
    if (correct)
        FindHotPixels(image, current.byIpl);
    if (IsUyvy(image.baseMode())) // which the image-processing library, that reads any mosaic, doesn't make
        preparation.BeginWithRed(image);

    const bool isWanted = current.offsetsActive ||
                          (current.whiteBalanceMode != WhiteBalanceOff && img::HasColors(image.baseMode()));
    const bool isMosaic = image.sourceClass == SourceClass::Bayer && IsRaw(image.sourcePixelType);
    if (isWanted && isMosaic && ActsOnImage(current.gains) && !(flags & SkipWhiteBalance))
        preparation.WhiteBalance(image, current.gains);
    return kSuccess;
}

RenderParameters CEngine::State::BuildRenderParameters(uint32_t baseMode, const Settings& current,
                                                       uint32_t flags) const
{
    const bool tone = lutPathNeeded && !ShowsRawSamples(baseMode);
    const bool matrix = current.colorCorrectionMode & kColorCorrectionChoices && !ShowsRawSamples(baseMode);
    return {.tables = &tables,
            .bayerConversionMode = current.bayerConversionMode,
            .secondOrderGamma = correctsBySecondOrder ? current.secondOrderGamma : 0,
            .gamma = gammaInTables,
            .needBrightnessStats = current.autoBrightness && !(flags & OverallMeanGiven),
            .needColorStats = current.autoWhiteBalance && !(flags & ColorMeansGiven),
            .tablesAreIdentity = !tone && !matrix,
            .lutPathNeeded = tone,
            .colorCorrectionActive = matrix,
            .whiteBalanceActive = current.whiteBalanceMode != WhiteBalanceOff};
}

int CEngine::State::Convert(ConversionRequest image, uint32_t flags, const ChannelSums* sums)
{
    const Settings current = SnapshotParameters(image);
    if (int result = PrepareSource(image, current, flags))
        return result;

    const bool byIpl = current.byIpl && !correctsBySecondOrder && CanConvertByIpl(image);
    const Converter convert = current.selectedConverter & kNoConversion ? nullptr
                              : byIpl                                   ? ConvertByIpl
                                                                        : ChooseConverter(image);
    if (!convert)
        return kInvalidParameter;
    const RenderParameters parameters = BuildRenderParameters(image.baseMode(), current, flags);
    const Converted converted = convert(image, parameters);
    if (converted.result != kSuccess)
        return converted.result;

    const ChannelMeans measured = WithSumsOfCamera(converted.means, flags, sums);
    {
        std::scoped_lock lock(settingsMutex);
        means = {int32_t(measured.overall), int32_t(measured.red), int32_t(measured.green),
                 int32_t(measured.blue)};
    }
    if (parameters.needColorStats)
        AdjustWhiteBalanceFromMeans(image, current.whiteBalanceMode, measured);
    if (edgeEnhancement.GetLevel() != 0 && !IsSensorRawMode(image.baseMode()) &&
        image.baseMode() != VY_SET_CM_UYVY_BAYER)
        edgeEnhancement.Apply(image); // whatever happens, the image is converted
    return kSuccess;
}

}
