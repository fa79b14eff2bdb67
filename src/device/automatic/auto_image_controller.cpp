#include "device/automatic/auto_image_controller.h"

#include "base/errors.h"
#include "device/automatic/pixel_statistics.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "process/process.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>
#include <optional>
#include <utility>

namespace AutoImageControl {

namespace {

constexpr uint32_t kMaxSkippedImages = 1000;

// White pixels: their share aimed at, and how far it may be off.
constexpr uint32_t kMaxTarget = 20, kMaxTolerance = 10; // %

uint32_t StepsPerPercent(uint32_t granularity)
{
    return granularity == 0 ? 1 : granularity == 1 ? 10 : 100;
}

bool FitsInto(const VY_RECT& area, const Rect& image)
{
    if (area.width == 0 || area.height == 0)
        return true;
    return area.width > 0 && area.height > 0 && area.x >= int32_t(image.x0) && area.y >= int32_t(image.y0) &&
           int64_t{area.x} + area.width <= int64_t{image.x1} + 1 &&
           int64_t{area.y} + area.height <= int64_t{image.y1} + 1;
}

// Exposure limits, 0 for none. The minimum is set first: it must also lie below the maximum in force.
bool AreInOrder(double minimum, double maximum, double maximumInForce)
{
    const auto isBelow = [&](double limit) { return limit == 0 || minimum < limit; };
    return !std::isnan(minimum) && !std::isnan(maximum) && isBelow(maximumInForce) &&
           (minimum == 0 || isBelow(maximum));
}

bool IsValid(const VY_PEAK_WHITE& c, const VY_PEAK_WHITE& inForce, const Rect& image)
{
    const uint32_t steps = StepsPerPercent(c.granularity);
    const bool isChannel = c.channel == 1 || c.channel == 2 || c.channel == 4 || c.channel == 7;
    return c.granularity <= 2 && c.channel_mode <= 2 && isChannel && c.skip_frames <= kMaxSkippedImages &&
           c.tolerance <= kMaxTolerance * steps && c.target >= 1 && c.target <= kMaxTarget * steps &&
           FitsInto(c.area, image) && AreInOrder(c.exposure_min, c.exposure_max, inForce.exposure_max);
}

// Pixels that count as having a value; at the top value the channels are looked at more closely.
uint64_t PixelsAt(const ValueCounts& counts, uint32_t value, const VY_PEAK_WHITE& configuration, bool isTop)
{
    const uint64_t first = counts.channels[0][value];
    if (counts.IsGrey() || configuration.channel == 1)
        return first;
    const uint64_t second = counts.channels[1][value], third = counts.channels[2][value];
    const uint64_t sum = first + second + third;
    switch (configuration.channel_mode) {
    case 1:
        return isTop ? std::max({first, second, third}) : sum;
    case 2:
        return isTop ? sum : sum / 3;
    default:
        if (configuration.channel == 7)
            return isTop ? counts.mean[value] : sum;
        return configuration.channel == 2 ? second : third;
    }
}

// What the exposure must be multiplied with; none when the share of white pixels is right.
std::optional<double> CorrectionOf(const ValueCounts& counts, const VY_PEAK_WHITE& configuration)
{
    const double steps = StepsPerPercent(configuration.granularity);
    const double target = configuration.target / steps, band = configuration.tolerance / steps; // %
    const auto share = [&](uint64_t pixels) { return double(pixels) / double(counts.pixels) * 100; };

    const uint32_t top = uint32_t(counts.channels[0].size()) - 1;
    uint64_t pixels = PixelsAt(counts, top, configuration, true);
    const double white = share(pixels);
    if (white > target + band / 2) {
        const double excess = white - target;
        return excess < 3 ? 0.99 : excess < 50 ? 0.75 : 0.5;
    }
    if (white >= target - band / 2)
        return std::nullopt;
    // The value that the wanted share of the pixels reaches becomes white.
    uint32_t value = top;
    while (value > 0 && share(pixels) < target)
        pixels += PixelsAt(counts, --value, configuration, false);
    return value == 0 ? 2.0 : double(top) / value;
}

struct ExposureRange // ms
{
    double minimum = 0, maximum = 0, increment = 0;

    double Limited(double exposure) const { return std::max(minimum, std::min(exposure, maximum)); }
};

std::optional<ExposureRange> AllowedExposures(CSensorBase& sensor, const VY_PEAK_WHITE& configuration)
{
    ExposureRange range;
    if (sensor.GetExposureRange(&range.minimum, &range.maximum, &range.increment) != kSuccess)
        return std::nullopt;
    if (configuration.exposure_min != 0)
        range.minimum = std::max(range.minimum, configuration.exposure_min);
    if (configuration.exposure_max != 0)
        range.maximum = std::min(range.maximum, configuration.exposure_max);
    return range;
}

// Often no exposure has the wanted share of white pixels: on an evenly bright wall none or all of them are
// white. So what was too dark and what was too bright limit the next steps, until these are too small to see.
// In another light they are wrong, which costs some steps.
class TriedExposures
{
public:
    // Where to go from an exposure that has to be multiplied with the factor. None: it stays, as the next
    // longer one is too bright.
    std::optional<double> Next(double exposure, double factor, double increment)
    {
        return factor < 1 ? Shorter(exposure, exposure * factor - increment / 2)
                          : Longer(exposure, exposure * factor + increment / 2, increment);
    }

private:
    double Shorter(double exposure, double wanted)
    {
        m_tooBright = exposure;
        if (m_tooDark >= exposure)
            m_tooDark = 0;
        return std::max(wanted, m_tooDark);
    }

    std::optional<double> Longer(double exposure, double wanted, double increment)
    {
        constexpr double kVisible = 0.02; // the least change of the exposure that can be seen
        m_tooDark = exposure;
        if (m_tooBright - exposure < std::max(kVisible * exposure, 1.5 * increment)) {
            // A gamma may let the brightness grow with up to the square of the exposure. Where even that
            // leaves it darker, the light has changed.
            const double growth = m_tooBright / exposure;
            if (wanted < exposure * growth * growth * (1 + kVisible))
                return std::nullopt;
            m_tooBright = kNone;
        }
        const double halfWay = std::sqrt(exposure * m_tooBright) + increment / 2;
        return std::max(std::min(wanted, halfWay), exposure + increment);
    }

    static constexpr double kNone = std::numeric_limits<double>::infinity();
    double m_tooDark = 0, m_tooBright = kNone; // ms
};

}

struct AutoImageController::State
{
    explicit State(CDevice& device) : device(device) {}

    CDevice& device;
    std::mutex mutex; // of all below
    uint32_t mode = 0, once = 0;
    uint32_t evaluation = MeanLevel;
    uint32_t images = 0; // left out since the last one that counted
    VY_PEAK_WHITE configuration = GetDefaultConfiguration();
    TriedExposures tried;
    std::function<void()> finished;
};

AutoImageController::AutoImageController(CDevice& device) : m_state(std::make_unique<State>(device)) {}

AutoImageController::~AutoImageController() = default;

void AutoImageController::ProcessImage(const CapturedImage& image)
{
    State& s = *m_state;
    // An image that arrives while settings change is left out.
    std::unique_lock lock(s.mutex, std::try_to_lock);
    if (!lock || s.evaluation != WhiteLevel || !CanCountValues(image.colorMode))
        return;
    if (s.images++ < s.configuration.skip_frames)
        return;
    s.images = 0;

    const VY_RECT& part = s.configuration.area;
    const ControlArea all{uint32_t(image.left), uint32_t(image.top), uint32_t(image.width()),
                          uint32_t(image.height())};
    const ControlArea area{uint32_t(part.x), uint32_t(part.y), uint32_t(part.width), uint32_t(part.height)};
    const ValueCounts counts = CountValues(image, area.IsSet() ? area : all, GetProcess().IsOpenMPEnabled());
    CSensorBase& sensor = s.device.sensor;
    const std::optional<ExposureRange> range = AllowedExposures(sensor, s.configuration);
    if (counts.pixels == 0 || !range)
        return;
    std::optional<double> exposure;
    if (const std::optional<double> factor = CorrectionOf(counts, s.configuration))
        exposure = s.tried.Next(sensor.GetCurrentExposure(), *factor, range->increment);
    if (exposure) {
        lock.unlock(); // nobody waits for the sensor
        sensor.ApplyExposureAndTrigger(range->Limited(*exposure), 0);
        return;
    }
    if (s.once == 0)
        return;
    s.once = s.mode = 0;
    const auto finished = s.finished;
    lock.unlock();
    if (finished)
        finished();
}

uint32_t AutoImageController::GetMode() const
{
    std::lock_guard lock(m_state->mutex);
    return m_state->mode;
}

void AutoImageController::SetMode(uint32_t mode)
{
    std::lock_guard lock(m_state->mutex);
    m_state->mode = mode;
    m_state->tried = {};
}

uint32_t AutoImageController::GetSubMode() const
{
    std::lock_guard lock(m_state->mutex);
    return m_state->once;
}

void AutoImageController::SetSubMode(uint32_t once)
{
    std::lock_guard lock(m_state->mutex);
    m_state->once = once;
}

void AutoImageController::SelectEvaluation(uint32_t evaluation)
{
    if (evaluation != WhiteLevel && evaluation != MeanLevel)
        throw VYIErrorException(kInvalidParameter);
    std::lock_guard lock(m_state->mutex);
    m_state->evaluation = evaluation;
}

uint32_t AutoImageController::GetSelectedEvaluation() const
{
    std::lock_guard lock(m_state->mutex);
    return m_state->evaluation;
}

void AutoImageController::SetFinishedCallback(std::function<void()> call)
{
    std::lock_guard lock(m_state->mutex);
    m_state->finished = std::move(call);
}

uint32_t AutoImageController::GetSkipFrames() const
{
    std::lock_guard lock(m_state->mutex);
    return m_state->configuration.skip_frames;
}

void AutoImageController::SetSkipFrames(uint32_t count)
{
    if (count > kMaxSkippedImages)
        throw VYIErrorException(kInvalidParameter);
    std::lock_guard lock(m_state->mutex);
    m_state->configuration.skip_frames = m_state->images = count;
}

VY_PEAK_WHITE AutoImageController::GetConfiguration() const
{
    std::lock_guard lock(m_state->mutex);
    return m_state->configuration;
}

VY_PEAK_WHITE AutoImageController::GetDefaultConfiguration()
{
    VY_PEAK_WHITE configuration{};
    configuration.version = kVersion;
    configuration.skip_frames = 4;
    configuration.tolerance = 1;
    configuration.target = kMaxTarget;
    configuration.channel = 7;
    return configuration;
}

int AutoImageController::SetConfiguration(VY_PEAK_WHITE wanted)
{
    wanted.channel &= 0xFF;
    wanted.channel_mode &= 0xFF;
    wanted.granularity &= 0xFF;
    State& s = *m_state;
    std::lock_guard lock(s.mutex);
    if (wanted.version != kVersion || !IsValid(wanted, s.configuration, s.device.sensor.geometry.image))
        return kInvalidParameter;
    s.configuration = wanted;
    s.tried = {};
    s.images = wanted.skip_frames; // the next image counts
    return kSuccess;
}

VY_PEAK_WHITE_RANGES AutoImageController::GetRanges() const
{
    VY_PEAK_WHITE_RANGES answer{};
    answer.version = kVersion;
    std::lock_guard lock(m_state->mutex);
    const uint32_t steps = StepsPerPercent(m_state->configuration.granularity);
    answer.skip_frames = {0, kMaxSkippedImages, 1};
    answer.tolerance = {0, kMaxTolerance * steps, 1};
    answer.target = {1, kMaxTarget * steps, 1};
    return answer;
}

}
