#include "device/automatic/auto_image_controller.h"

#include "base/errors.h"
#include "device/automatic/pixel_statistics.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "process/process.h"

#include <algorithm>
#include <cmath>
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
        return sum;
    default:
        if (configuration.channel == 7)
            return isTop ? counts.mean[value] : sum;
        return configuration.channel == 2 ? second : third;
    }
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
    range.minimum = range.Limited(configuration.exposure_min);
    if (const double longest = configuration.exposure_max; longest != 0) // packed: no reference to it
        range.maximum = std::min(range.maximum, longest);
    return range;
}

constexpr double kVisible = 0.02; // of an exposure: smaller steps can't be seen

struct Exposure // ms
{
    double ms = 0, increment = 0;
    double gamma = 1;     // of the image
    double tooBright = 0; // the last one that was, perhaps in another light

    // Lets values grow by that much. A gamma below 1 makes them grow faster than the exposure; one above 1
    // may not apply to raw images.
    double For(double growth) const { return ms * std::pow(growth, std::min(1.0, gamma)); }

    double Next() const { return ms + 1.25 * increment; } // is not rounded back to the present one
    double NextVisible() const { return std::max(Next(), (1 + kVisible) * ms); }

    // A limit may lie between two exposures: the present one is next to it, and isn't set again for each
    // image.
    bool IsAnother(double exposure) const { return std::abs(exposure - ms) > 0.49 * increment; }

    // Less far if that was too bright: dark colours can grow faster than the exposure.
    double HalfWayTo(double longer) const
    {
        const double limit = tooBright > ms ? std::min(longer, tooBright) : longer;
        return std::max(std::sqrt(ms * limit), NextVisible());
    }

    bool WasTooBright(double exposure) const
    {
        return std::abs(exposure - tooBright) < std::max(kVisible * tooBright, increment);
    }
};

struct WhiteShare // of all pixels, in percent
{
    const ValueCounts& counts;
    const VY_PEAK_WHITE& configuration;
    const uint32_t top = uint32_t(counts.channels[0].size()) - 1;
    const double steps = StepsPerPercent(configuration.granularity);
    const double target = configuration.target / steps, band = configuration.tolerance / steps;
    const double least = target - band / 2, most = target + band / 2;

    double Present() const { return Percent(PixelsAt(counts, top, configuration, true)); }

    // The highest value that enough pixels reach, else 0. Counted as white, they tell how large the share
    // would be if all of them were.
    uint32_t ValueReachedBy(auto isEnough, bool asWhite) const
    {
        uint32_t value = top;
        uint64_t pixels = PixelsAt(counts, top, configuration, true);
        while (value > 0 && !isEnough(Percent(pixels)))
            pixels += PixelsAt(counts, --value, configuration, asWhite);
        return value;
    }

    double Percent(uint64_t pixels) const { return double(pixels) / double(counts.pixels) * 100; }
};

constexpr double kLargeExcess = 50; // percent of the pixels

double ShorterExposure(const Exposure& exposure, double excess)
{
    const double factor = excess < 3 ? 0.99 : excess < kLargeExcess ? 0.75 : 0.5;
    return exposure.ms * factor - exposure.increment / 2;
}

constexpr double kBelowWhite = 0.97; // of the highest value

// Often no exposure has the wanted share of white pixels: on an evenly bright wall none or all of them are
// white. Then it ends below white, where neither noise nor a lamp's ripple makes it white.
double ExposureBelowWhite(const Exposure& exposure, double top, double value)
{
    const double longest = exposure.For(kBelowWhite * top / value);
    if (exposure.NextVisible() > longest)
        return exposure.ms;
    return exposure.HalfWayTo(longest); // safe with any tone curve
}

// Or the present one, if none is better. One that was too bright isn't tried again. The picture then still
// comes near to white by what it shows itself, so little is lost if that was in another light.
double LongerExposure(const Exposure& exposure, const WhiteShare& share)
{
    const double top = share.top;

    // The wanted value becomes white. Of a black picture nothing is known but that it may be twice as long.
    const uint32_t wanted = share.ValueReachedBy([&](double now) { return now >= share.target; }, false);
    const double white = wanted == 0 ? exposure.HalfWayTo(4 * exposure.ms) : exposure.For(top / wanted);
    const double better = std::max(white + exposure.increment / 2, exposure.Next());

    // If all pixels from these values on became white, that would be too many, or most of the picture.
    const uint32_t tooMany = share.ValueReachedBy([&](double now) { return now > share.most; }, true);
    const uint32_t nearlyAll =
        share.ValueReachedBy([&](double now) { return now > share.target + kLargeExcess; }, true);
    const bool isBlack = tooMany == 0;
    const bool isEven = nearlyAll > kBelowWhite * wanted;
    const bool reachWhiteTogether = tooMany > kBelowWhite * wanted; // noise sets them a little apart
    const bool wasTooBright = reachWhiteTogether && exposure.WasTooBright(better);
    if (!isBlack && (isEven || wasTooBright))
        return ExposureBelowWhite(exposure, top, tooMany);
    const bool nextIsTooBright =
        tooMany < wanted && exposure.ms + exposure.increment > exposure.For(top / (tooMany + 1));
    if (nextIsTooBright)
        return exposure.ms;
    return better;
}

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
    double judged = 0, tooBright = 0; // the last exposures that were, ms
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
    CSensorBase& sensor = s.device.sensor;
    const double ms = sensor.GetCurrentExposure();
    const uint32_t outdated = ms != s.judged; // an image was on its way when the exposure changed
    if (s.images++ < std::max(s.configuration.skip_frames, outdated))
        return;
    s.images = 0;

    const VY_RECT& part = s.configuration.area;
    const ControlArea area{uint32_t(part.x), uint32_t(part.y), uint32_t(part.width), uint32_t(part.height)};
    const ValueCounts counts = CountValues(image, area, GetProcess().IsOpenMPEnabled());
    const std::optional<ExposureRange> range = AllowedExposures(sensor, s.configuration);
    if (!range)
        return;
    const Exposure present{ms, range->increment, s.device.GetGamma(), s.tooBright};
    const WhiteShare share{counts, s.configuration};
    const double white = share.Present();
    const bool isNew = std::exchange(s.judged, present.ms) != present.ms;
    const bool isTooBright = white > share.most, isTooDark = white < share.least;
    double exposure = range->Limited(present.ms);
    if (isTooBright) {
        s.tooBright = present.ms;
        exposure = range->Limited(ShorterExposure(present, white - share.target));
    } else if (isTooDark) {
        exposure = range->Limited(LongerExposure(present, share));
    }
    if (present.IsAnother(exposure)) {
        lock.unlock(); // nobody waits for the sensor
        if (present.IsAnother(sensor.ApplyExposureAndTrigger(exposure, 0)))
            return;
        lock.lock(); // a limit was rounded to the present exposure
    }
    const bool mayBeOutdated = (isTooBright || isTooDark) && isNew; // taken before the exposure changed
    if (s.once == 0 || mayBeOutdated)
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
