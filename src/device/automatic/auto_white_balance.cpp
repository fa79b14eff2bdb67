/*
 * Balances colours by moving the sensor's red, green and blue gains until mean red and blue match
 * green plus an offset, or by passing the means to a colour temperature tracker. Images enter
 * through ProcessImage; regulating gains, it adjusts one colour per image, and a balance wanted
 * once ends by switching the control off and signalling an event. Gains are read back from the
 * sensor each time, while each channel keeps its regulator, mean, error and status between images.
 * Enable comes first, as it puts the gains where regulation starts. Settings and images share one
 * mutex, and an image that finds it taken is dropped.
 */
#include "device/automatic/auto_white_balance.h"

#include "base/errors.h"
#include "device/automatic/auto_controls.h"
#include "device/automatic/light_color.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/color_mode_groups.h"
#include "img/conversion_request.h"
#include "link/event_record.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace {

using camera::kKeep;

// Status of a channel. Balanced also covers one that rests at a limit or has no closer step, so a
// single balance can end there too. Neither is set after switching off.
constexpr uint32_t kMoving = 1, kBalanced = 2;
// For gains these must be balanced images in a row, for the colour temperature it is the longest
// wait.
constexpr uint32_t kImagesForOnce = 12;

int32_t Reference(int32_t value)
{
    return std::clamp(value, 0, 255);
}

}

CAutoWBCtrl::CAutoWBCtrl(CDevice& device) : SoftwareControl(device), m_temperature(device)
{
    m_temperature.estimator.SetDevice(&device);
    FollowSpeed();
}

// ---- one image

int CAutoWBCtrl::ProcessImage(const CapturedImage& image, int32_t red, int32_t green, int32_t blue)
{
    std::unique_lock lock(m_mutex, std::try_to_lock);
    if (!lock || !IsEnabled())
        return kFailure;
    if (m_speed == 0)
        return kSuccess;
    if (m_skip.Skip())
        return kFailure;

    const ColorMeans means = Measure(image, {red, green, blue});
    bool isDone = false;
    if (m_kind == VY_WB_KIND_COLOR_TEMPERATURE) {
        isDone = TrackTemperature(means);
    } else {
        // Stored before the exposure test, which reads them from the channels. An image that fails
        // it leaves the turn of the colours and the count for a single balance as they were.
        m_channels[Red].info.mean = means.red;
        m_channels[Green].info.mean = means.green;
        m_channels[Blue].info.mean = means.blue;
        if (!IsExposedWell())
            return kFailure;
        isDone = RegulateGains();
    }
    if (!isDone)
        return kSuccess;
    // Switching off leaves the gains alone, so the balance found stays in force. Enable locks
    // m_mutex again while it is held here, which the mutex has to permit.
    EnableNoThrow(VY_WB_OFF);
    // Enable clears this only if it had set it itself; a wish from SetOnce is cleared here.
    m_once = 0;
    m_onceImages = 0;
    // Signalled without the mutex, so that whoever reacts to the event doesn't find it held by
    // this thread.
    lock.unlock();
    m_device.events.Signal(VY_MSG_WB_DONE);
    return kSuccess;
}

ColorMeans CAutoWBCtrl::Measure(const CapturedImage& image, const ColorMeans& ofWholeImage) const
{
    // An area as large as the image counts as the whole image, for which the means passed in are
    // already right.
    const bool isPart = m_area.IsSet() && (m_area.width != uint32_t(image.width()) ||
                                           m_area.height != uint32_t(image.height()));
    if (!isPart || image.statusFlags & renderer::ColorMeansGiven)
        return ofWholeImage;
    return IsAwbColorModeSupported(image.colorMode) ? MeasureColors(image, m_area) : ColorMeans{};
}

bool CAutoWBCtrl::TrackTemperature(const ColorMeans& means)
{
    m_temperature.Step(means.red, means.green, means.blue);
    // The count runs only while a single balance is wanted; otherwise tracking goes on without
    // end.
    return m_once == 1 && (++m_onceImages >= kImagesForOnce || m_temperature.IsSettled());
}

// In the dark and where all is white, colours tell nothing. A single dark one may be dark only for its gain
// and the colour correction, and comes back by being regulated. Exposure by white pixels makes an even wall
// as bright as it can be below white, also where it has ended since.
bool CAutoWBCtrl::IsExposedWell() const
{
    const int32_t belowWhite = ImageController(m_device).GetSelectedEvaluation() == WhiteLevel ? 254 : 250;
    // With the limited range, means of 251, 252 and 253 are too bright at a limit of 250 but count
    // at 254. Means of 3, 90 and 100 count too, since not all are dark. With the full range, no
    // mean from 0 to 255 is refused.
    const int32_t darkest = m_fullRange ? 0 : 5, brightest = m_fullRange ? 255 : belowWhite;
    const auto all = [&](auto is) {
        return std::ranges::all_of(m_channels, [&](const Channel& c) { return is(c.info.mean); });
    };
    return !all([&](int32_t mean) { return mean < darkest; }) &&
           !all([&](int32_t mean) { return mean > brightest; });
}

// Red and blue follow green. Green moves only to keep all gains low, or when another can't follow.
bool CAutoWBCtrl::RegulateGains()
{
    const Color color = m_next;
    // The turn goes red, blue, green, so green is judged after both others have had theirs.
    m_next = color == Red ? Blue : color == Blue ? Green : Red;
    const Gains gains = CurrentGains();
    int32_t change = 0;
    const bool isSettled =
        color == Green ? RegulateGreen(gains, &change) : FollowGreen(color, gains, &change);
    // A gain can lie outside the range, for instance after SetGainRange has lowered the maximum.
    // It is then applied even if settled, because Apply pulls it back to the limit.
    const bool isAllowed = gains[color] >= m_minimumGain && gains[color] <= m_maximumGain;
    if (isSettled && isAllowed)
        m_channels[color].info.status = kBalanced;
    // Asked before Apply, so that no gain changes any more once the balance has been accepted.
    if (FinishOnce())
        return true;
    if (!isSettled || !isAllowed)
        Apply(color, gains[color], change);
    return false;
}

bool CAutoWBCtrl::FollowGreen(Color color, const Gains& gains, int32_t* change)
{
    Channel& channel = m_channels[color];
    CAutoRegulator& regulator = channel.regulator;
    // With a green mean of 120 and an offset of -10 the channel aims at 110.
    regulator.SetReference(Reference(m_channels[Green].info.mean + channel.offset));
    regulator.SetQuantum(Quantum(color, gains[color]));
    channel.info.error = regulator.GetError(channel.info.mean);
    // A black channel counts as 1, else the effect of a step would come out as 0.
    const int32_t mean = std::max(1, channel.info.mean), factor = Factor(color, gains[color]);
    const int32_t next =
        NextFactor(VY_GAIN_FACTOR_GET_RED + uint32_t{color}, gains[color], channel.info.error < 0 ? -1 : 1);
    const int32_t step = next > 0 ? std::abs(next - factor) : 0;
    // For a mean of 100, a factor of 200 and a step of 10 that is 10, twice the proportional
    // change of 5.
    const double effect = 2.0 * mean * step / factor; // at most: the colour correction adds to it
    const int32_t input = regulator.GetCorrection(mean, factor);
    // Settled if no neighbouring step promises to be better, or if the regulator sees nothing to
    // do. In the first case the regulator isn't stepped at all.
    if (channel.tried.IsBest(factor, next, channel.info.error, mean, effect) ||
        regulator.Step(channel.info.error, input, change))
        return true;
    *change = AtLeastOneStep(*change, input, step, step * 3 / 4);
    return false;
}

bool CAutoWBCtrl::RegulateGreen(const Gains& gains, int32_t* change)
{
    const Channel &red = m_channels[Red], &blue = m_channels[Blue];
    Channel& green = m_channels[Green];
    const bool isRedDone = red.info.status == kBalanced, isBlueDone = blue.info.status == kBalanced;
    const int32_t factor = Factor(Green, gains[Green]);
    // While no gain rests on the minimum, all can sink together: green goes down and the others
    // follow it. With a minimum of 0, gains of 20, 12 and 35 sink until one of them is 0.
    const bool canAllSink = std::ranges::find(gains, m_minimumGain) == gains.end();
    int32_t input = 0;
    if (isRedDone && isBlueDone && canAllSink) {
        green.regulator.SetReference(0);
        // Reference 0 and the whole distance to the lowest factor pull green down, whatever its
        // mean is.
        input = m_minimumFactor - factor;
    } else if ((isRedDone && IsAtLimit(gains[Red])) || (isBlueDone && IsAtLimit(gains[Blue]))) {
        // Green meets the others halfway. Blue at 90 without an offset and red at 110 with an
        // offset of 10 give (90 + 100) / 2 = 95.
        const int32_t wanted = (blue.info.mean - blue.offset + red.info.mean - red.offset) / 2;
        green.regulator.SetReference(Reference(wanted));
        input = green.regulator.GetCorrection(std::max(1, green.info.mean), factor);
    } else {
        return true;
    }
    green.regulator.SetQuantum(Quantum(Green, gains[Green]));
    green.info.error = green.regulator.GetError(green.info.mean);
    return green.regulator.Step(green.info.error, input, change);
}

bool CAutoWBCtrl::FinishOnce()
{
    if (m_once != 1)
        return false;
    const bool isBalanced =
        std::ranges::all_of(m_channels, [](const Channel& c) { return c.info.status == kBalanced; });
    // One unbalanced channel starts the count again. As the colours take turns, 12 images give
    // each of them four.
    m_onceImages = isBalanced ? m_onceImages + 1 : 0;
    if (isBalanced)
        m_skip.TakeNext();
    return m_onceImages >= kImagesForOnce;
}

void CAutoWBCtrl::Apply(Color color, uint32_t gain, int32_t change)
{
    CSensorBase& sensor = m_device.sensor;
    // A gain that gets lost shows in the next image, here and below, and is made up for.
    Channel& channel = m_channels[color];
    const int32_t factor = Factor(color, gain);
    // The change is in units of the factor, not in gain steps.
    int32_t wanted = factor + change;
    uint32_t high = 0, low = 0; // several gains can have the same factor
    const uint32_t table = VY_GAIN_FACTOR_GET_RED + uint32_t{color};
    sensor.FindGainStep(table, factor, &high, &low);
    uint32_t target = kKeep;
    if (wanted < m_minimumFactor || wanted > m_maximumFactor)
        channel.regulator.Reset(); // what can't be done must not add up
    if (wanted <= m_minimumFactor) {
        wanted = m_minimumFactor;
        channel.info.status = kBalanced;
        // The present factor also belongs to the minimum gain, so setting a factor couldn't tell
        // the two apart. If gains 0 to 2 share one, gain 0 is set directly; RegulateGreen and
        // StartGains look for exactly the minimum.
        if (low <= m_minimumGain && m_minimumGain < high)
            target = m_minimumGain;
    }
    if (wanted >= m_maximumFactor) {
        wanted = m_maximumFactor;
        channel.info.status = kBalanced;
        if (low < m_maximumGain && m_maximumGain <= high)
            target = m_maximumGain;
    }
    // Overwrites high and low, which until here describe the present factor; the limits above must
    // be compared first.
    const int32_t nearest = sensor.FindGainStep(table, wanted, &high, &low); // -1: the table has ended
    if (target != kKeep) {
        Gains gains{kKeep, kKeep, kKeep};
        gains[color] = target;
        std::ignore = sensor.SetHardwareGain(kKeep, gains[Red], gains[Green], gains[Blue]);
    } else if (nearest == factor || nearest < 0) { // no step comes closer
        channel.info.status = kBalanced;
    } else {
        std::ignore =
            sensor.SetHwGainFactor(VY_GAIN_FACTOR_SET_RED + uint32_t{color}, wanted, change < 0 ? -1 : 1);
        channel.info.status = kMoving;
    }
}

// ---- the sensor's gains

CAutoWBCtrl::Gains CAutoWBCtrl::CurrentGains() const
{
    uint32_t master = 0;
    Gains gains{};
    m_device.sensor.GetCurrentGains(&master, &gains[Red], &gains[Green], &gains[Blue]);
    return gains;
}

int32_t CAutoWBCtrl::Factor(Color color, uint32_t gain) const
{
    // The colour's number is added to that of the red table, so the order of Color must match that
    // of the sensor's tables.
    return FactorAt(VY_GAIN_FACTOR_GET_RED + uint32_t{color}, gain);
}

int32_t CAutoWBCtrl::Quantum(Color color, uint32_t gain) const
{
    return GainQuantum(Factor(color, gain - 1), Factor(color, gain), Factor(color, gain + 1));
}

// ---- on and off

void CAutoWBCtrl::CheckPossible() const
{
    SensorInfoRecord sensor{};
    m_device.sensor.GetSensorInfo(&sensor);
    if (!sensor.blueGain)
        throw VYIErrorException(kNotSupportedByCamera);
    if (m_kind == VY_WB_KIND_OFF)
        throw VYIErrorException(kNotSupported);
}

void CAutoWBCtrl::Enable(uint32_t mode)
{
    std::lock_guard lock(m_mutex);
    // Throws before anything has changed, so a refused start leaves the former state.
    if (mode != VY_WB_OFF)
        CheckPossible();
    m_next = Red;
    m_isStarted = true;
    m_maximumFactor = Factor(Red, m_maximumGain);
    // Only a single balance that Enable began is ended here. After SetOnce(1), a continuous start
    // still stops once balanced.
    if (std::exchange(m_isOnceByMode, false))
        m_once = 0;
    if (mode == VY_WB_OFF) {
        m_enabled = 0;
        for (Channel& channel : m_channels)
            channel.info = {};
        return;
    }
    if (mode == VY_WB_ONCE) {
        m_once = 1;
        m_isOnceByMode = true;
        m_onceImages = 0;
    }
    StartGains();
    m_enabled = 1;
}

// At least one gain rests on the lowest: the others need no more than the difference.
void CAutoWBCtrl::StartGains()
{
    constexpr uint32_t kHighestGreen = 10;
    const Gains before = CurrentGains();
    Gains gains{};
    const bool oneRests = std::ranges::find(before, m_minimumGain) != before.end();
    for (Color color : {Red, Green, Blue}) {
        const bool isTooHigh = color == Green && before[color] > kHighestGreen;
        // With a minimum of 0, gains of 0, 15 and 30 keep red and blue but reset green, which is
        // above 10. Of 5, 8 and 30 none rests, so all go to 0.
        gains[color] = !oneRests || isTooHigh || before[color] < m_minimumGain ? m_minimumGain : kKeep;
    }
    std::ignore = m_device.sensor.SetHardwareGain(kKeep, gains[Red], gains[Green], gains[Blue]);
    // What the regulators have added up belongs to the former gains.
    ResetRegulators();
    m_temperature.Start();
}

void CAutoWBCtrl::ResetRegulators()
{
    for (Channel& channel : m_channels)
        channel.regulator.Reset();
}

int CAutoWBCtrl::EnableNoThrow(uint32_t mode)
{
    return Guarded([&] { Enable(mode); });
}

// ---- settings

void CAutoWBCtrl::SetKind(uint32_t kind)
{
    std::lock_guard lock(m_mutex);
    m_kind = kind;
}

int CAutoWBCtrl::SetOffsets(const double* red, const double* blue)
{
    // A null pointer keeps the offset in force. Fractions are cut off: 12.7 becomes 12, and -80
    // becomes -50.
    std::lock_guard lock(m_mutex);
    const auto set = [](int32_t& offset, const double* value) {
        if (value)
            offset = int32_t(std::clamp(*value, -50.0, 50.0));
    };
    set(m_channels[Red].offset, red);
    set(m_channels[Blue].offset, blue);
    return kSuccess;
}

int CAutoWBCtrl::GetOffsets(double* red, double* blue) const
{
    std::lock_guard lock(m_mutex);
    if (red)
        *red = m_channels[Red].offset;
    if (blue)
        *blue = m_channels[Blue].offset;
    return kSuccess;
}

int CAutoWBCtrl::SetGainRange(const double* minimum, const double* maximum)
{
    std::lock_guard lock(m_mutex);
    // Going from 40..100 to 10..30, the old minimum would otherwise hold the new maximum at 40.
    if (minimum && maximum)
        m_minimumGain = 0; // both are new: the old one doesn't limit them
    if (maximum) {
        m_maximumGain = uint32_t(std::clamp<double>(*maximum, m_minimumGain, 100));
        m_maximumFactor = Factor(Red, m_maximumGain);
    }
    // Comes after the maximum, which limits it: a minimum of 60 with a maximum of 30 becomes 30.
    if (minimum) {
        m_minimumGain = uint32_t(std::clamp<double>(*minimum, 0, m_maximumGain));
        m_minimumFactor = Factor(Red, m_minimumGain);
    }
    if ((!minimum && !maximum) || !IsEnabled())
        return kSuccess;
    Gains gains = CurrentGains();
    for (uint32_t& gain : gains)
        gain = std::max(gain, m_minimumGain);
    // With a minimum of 10, gains of 4, 20 and 30 become 10, 20 and 30. Gains of 12, 20 and 30
    // have none at rest, so all start again from 10.
    if (std::ranges::find(gains, m_minimumGain) == gains.end())
        gains.fill(m_minimumGain);
    std::ignore = m_device.sensor.SetHardwareGain(kKeep, gains[Red], gains[Green], gains[Blue]);
    ResetRegulators();
    return kSuccess;
}

int CAutoWBCtrl::GetGainRange(double* minimum, double* maximum) const
{
    std::lock_guard lock(m_mutex);
    if (minimum)
        *minimum = m_minimumGain;
    if (maximum)
        *maximum = m_maximumGain;
    return kSuccess;
}

int CAutoWBCtrl::SetSpeed(uint32_t speed)
{
    if (speed > 100)
        return kInvalidParameter;
    std::lock_guard lock(m_mutex);
    // At 0 the control stays enabled, but ProcessImage passes over the images and the gains stand
    // still.
    m_speed = speed;
    FollowSpeed();
    return kSuccess;
}

void CAutoWBCtrl::FollowSpeed()
{
    for (Channel& channel : m_channels) {
        channel.regulator.FollowSpeed(m_speed);
        channel.regulator.SetHysteresis(m_hysteresis);
    }
}

int CAutoWBCtrl::SetOnce(uint8_t once)
{
    std::lock_guard lock(m_mutex);
    m_once = once;
    // Makes the wish outlast the next Enable, which drops only what it set itself.
    m_isOnceByMode = false;
    m_onceImages = 0;
    return kSuccess;
}

int CAutoWBCtrl::SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    // The camera measures only what it delivers as the application gets it.
    const bool isDirect = m_device.link.IsDirectColorMode(m_device.link.colorMode);
    return ChangeArea({x, y, width, height}, Statistics::WhiteBalance, isDirect);
}

int CAutoWBCtrl::SetFullRange(uint32_t on)
{
    std::lock_guard lock(m_mutex);
    m_fullRange = on;
    return kSuccess;
}

int CAutoWBCtrl::SetColorModel(uint32_t model)
{
    std::lock_guard lock(m_mutex);
    if (m_kind != VY_WB_KIND_COLOR_TEMPERATURE)
        return kNotSupported;
    return m_temperature.estimator.SetColorModel(model);
}

int CAutoWBCtrl::GetColorModel(uint32_t* model) const
{
    std::lock_guard lock(m_mutex);
    if (m_kind != VY_WB_KIND_COLOR_TEMPERATURE)
        return kNotSupported;
    *model = m_temperature.estimator.GetColorModel();
    return kSuccess;
}

int CAutoWBCtrl::GetSupportedColorModels(uint32_t kind, uint32_t* models) const
{
    *models = 0;
    // Answers for the kind asked about, not the one in force, and so needs no lock. Gains are a
    // valid kind without any model.
    if (kind == VY_WB_KIND_COLOR_TEMPERATURE)
        *models = ColorTemperature::AllColorModels;
    const bool isKind = kind == VY_WB_KIND_GAINS || kind == VY_WB_KIND_COLOR_TEMPERATURE;
    return isKind ? kSuccess : kNotSupported;
}

// ---- what applications are told

AutoChannelInfo CAutoWBCtrl::GetInfo(uint32_t channel) const
{
    std::lock_guard lock(m_mutex);
    return m_channels[channel].info;
}

int CAutoWBCtrl::GetActiveChannel() const
{
    std::lock_guard lock(m_mutex);
    // One bit for the colour whose turn is next, or -1 before the first call of Enable, even one
    // that switches off.
    return m_isStarted ? 8 << m_next : -1;
}

bool IsAwbColorMode(uint32_t colorMode)
{
    // Wider than IsAwbColorModeSupported, which Measure asks before it reads the samples of an
    // area itself.
    return IsAwbColorModeSupported(colorMode) || img::HasChroma(colorMode);
}

// Others are measured by the conversion alone.
bool IsAwbColorModeSupported(uint32_t colorMode)
{
    return img::HasColorSamples(colorMode);
}
