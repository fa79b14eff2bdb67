/*
 * Keeps image brightness at a reference by correcting exposure or master gain, and lets the frame
 * rate follow the exposure if that is switched on. ProcessImage measures an image, has the active
 * regulator work out a correction, applies it and then selects the regulator for the next image.
 * Exposure is used first; gain takes over when exposure has no room left, and returns to 0 before
 * exposure takes over again. Settings and image processing share their state under one mutex, and
 * an image that finds it taken is passed over. The exposure range is read anew for each evaluated
 * image, since timing changes move it.
 */
#include "device/automatic/auto_contrast.h"

#include "base/errors.h"
#include "device/automatic/pixel_statistics.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/conversion_request.h"
#include "link/event_record.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cmath>
#include <tuple>

namespace {

using camera::kKeep;

// WriteGain treats factors up to this one as gain index 0.
constexpr int32_t kSmallestGainFactor = 100;
// A tenth of a microsecond, so that floating-point noise doesn't count as a change of exposure.
constexpr double kTolerance = 0.0001; // ms

int32_t Microseconds(double ms)
{
    return int32_t(std::clamp(ms * 1000 + 0.5, 0.0, 2e9));
}

}

CAutoContrastCtrl::CAutoContrastCtrl(CDevice& device) : SoftwareControl(device)
{
    FollowSpeed();
}

// ---- what the camera can do, and where it measures

int CAutoContrastCtrl::InitSupportedFeatures()
{
    // Exposure is assumed at first; the sensor's traits or an empty exposure range take it away
    // below.
    m_supportedFeatures = VY_AUTO_CAN_EXPOSURE;
    SensorInfoRecord sensor{};
    if (m_device.sensor.GetSensorInfo(&sensor) != kSuccess)
        return kFailure;
    const Regulated regulated = TraitsOf(sensor.sensorId).regulated;
    if (regulated == Regulated::Nothing) {
        m_supportedFeatures = 0;
    } else if (regulated == Regulated::OnlyItsGain) {
        m_supportedFeatures = VY_AUTO_CAN_GAIN;
    } else {
        if (sensor.masterGain)
            m_supportedFeatures |= VY_AUTO_CAN_GAIN;
        if (sensor.redGain && sensor.greenGain && sensor.blueGain)
            m_supportedFeatures |= VY_AUTO_CAN_WB;
        if (regulated != Regulated::NotItsRate)
            m_supportedFeatures |= VY_AUTO_CAN_RATE;
    }
    std::lock_guard lock(m_mutex);
    ReadExposureRange();
    if (m_exposureMax == 0) // the camera tells none, and chooses it itself
        m_supportedFeatures &= ~(VY_AUTO_CAN_EXPOSURE | VY_AUTO_CAN_RATE);
    return kSuccess;
}

int CAutoContrastCtrl::OnAoiChanged(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    // The area can change the timing, and with it the longest exposure.
    ReadExposureRange();
    return SetAoi(x, y, width, height);
}

int CAutoContrastCtrl::SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    return ChangeArea({x, y, width, height}, Statistics::Brightness, true);
}

// ---- settings

uint8_t CAutoContrastCtrl::IsEnabled(uint32_t channel) const
{
    // Reads without the lock, so a caller needn't wait for an image in progress. Index 2 is within
    // the array, but Enable refuses it, so it stays 0.
    return channel < m_enabled.size() ? m_enabled[channel].load() : 0;
}

int CAutoContrastCtrl::Enable(uint32_t channel, uint8_t on)
{
    if (channel != Gain && channel != Exposure && channel != FrameRate)
        return kFailure;
    std::lock_guard lock(m_mutex);
    Switch(channel, on);
    return kSuccess;
}

// Runs under the lock, from Enable or from FinishOnce. Switching a channel on starts its regulator
// afresh, so it isn't free of effects to switch on what is on already.
void CAutoContrastCtrl::Switch(uint32_t channel, uint8_t on)
{
    m_enabled[channel] = on;
    if (on)
        ReadExposureRange();
    const double exposure = m_device.sensor.GetCurrentExposure();
    if (channel == Exposure && on) {
        m_exposureRegulator.Reset();
        m_active = &m_exposureRegulator;
        // While exposure is still below the sensor's maximum, it has to do the work, so gain goes
        // back to 0.
        if (IsOn(Gain) && exposure - m_exposureMax < -kTolerance) {
            m_gainRegulator.Reset();
            SetMasterGain(0);
        }
    }
    if (channel == Gain && on) {
        // Otherwise WriteGain could take the first new factor for a repetition of an old one.
        m_lastGainFactor = 0;
        m_gainRegulator.Reset();
        if (IsOn(Exposure) && exposure - ExposureLimit() < -kTolerance / 10)
            SetMasterGain(0);
        LimitGain();
    }
    if (channel == Exposure && !on && IsOn(Gain)) // what is off now must not change once more
        m_active = &m_gainRegulator;
    if (channel == Gain && !on && IsOn(Exposure))
        m_active = &m_exposureRegulator;
    // Frame rate alone counts as Off, because it only follows the exposure.
    m_status = IsOn(Gain) || IsOn(Exposure) ? Regulating : Off;
}

// The gain's factor tables come with the sensor, so its limit is looked up anew.
void CAutoContrastCtrl::LimitGain()
{
    m_gainFactorLimit = GainFactor(m_gainMax);
    if (!m_active || !IsOn(Exposure))
        m_active = &m_gainRegulator;
}

int CAutoContrastCtrl::SetReference(uint32_t channel, uint32_t value)
{
    std::lock_guard lock(m_mutex);
    if (channel != Gain && channel != Exposure)
        return kFailure;
    (channel == Gain ? m_gainRegulator : m_exposureRegulator).SetReference(int32_t(value));
    return kSuccess;
}

int CAutoContrastCtrl::GetReference(uint32_t channel) const
{
    std::lock_guard lock(m_mutex);
    if (channel != Gain && channel != Exposure)
        return kFailure;
    return (channel == Gain ? m_gainRegulator : m_exposureRegulator).GetReference();
}

// Takes 0 to 100. At 0 the channels stay enabled, but ProcessImage no longer regulates.
int CAutoContrastCtrl::SetSpeed(uint32_t speed)
{
    if (speed > 100)
        return kFailure;
    std::lock_guard lock(m_mutex);
    m_speed = speed;
    FollowSpeed();
    return kSuccess;
}

void CAutoContrastCtrl::FollowSpeed()
{
    for (CAutoRegulator* regulator : {&m_gainRegulator, &m_exposureRegulator}) {
        regulator->FollowSpeed(m_speed);
        regulator->SetHysteresis(m_hysteresis);
    }
}

int CAutoContrastCtrl::SetOnce(uint8_t once)
{
    std::lock_guard lock(m_mutex);
    m_once = once;
    return kSuccess;
}

// A gain maximum is an index, clamped to 0 to 100. An exposure maximum is in ms, and 0 removes it.
// With a range of 0.05 to 30 ms, 40 is stored as 30 and 0.01 as 0.05.
int CAutoContrastCtrl::SetMaximum(uint32_t channel, double value)
{
    std::lock_guard lock(m_mutex);
    ReadExposureRange();
    if (channel == Gain) {
        m_gainMax = int32_t(std::clamp(value, 0.0, 100.0));
        LimitGain();
        return kSuccess;
    }
    if (channel != Exposure)
        return kFailure;
    m_userExposureMax = value == 0 ? 0 : std::max(m_exposureMin, std::min(value, m_exposureMax));
    return kSuccess;
}

// Gives the exposure limit now in force, which can differ from the one set, and -1 for other
// channels.
double CAutoContrastCtrl::GetMaximum(uint32_t channel)
{
    std::lock_guard lock(m_mutex);
    ReadExposureRange();
    return channel == Gain ? m_gainMax : channel == Exposure ? ExposureLimit() : -1.0;
}

double CAutoContrastCtrl::SetFrameRate(double framesPerSecond)
{
    const double reached = m_device.sensor.ApplyTiming(framesPerSecond);
    std::lock_guard lock(m_mutex);
    // Has to follow ApplyTiming: the new frame time moves the longest exposure.
    ReadExposureRange();
    return reached;
}

int CAutoContrastCtrl::SetExternalTrigger(uint32_t mode, uint32_t flags)
{
    const int result = m_device.sensor.SetTriggerMode(mode, flags);
    std::lock_guard lock(m_mutex);
    // Read even if the trigger mode was refused; the range then simply stays current.
    ReadExposureRange();
    return result;
}

uint32_t CAutoContrastCtrl::GetActiveChannel() const
{
    std::lock_guard lock(m_mutex);
    // Also gives 2 while no regulator is active.
    return m_active == &m_exposureRegulator ? 1 : 2;
}

// ---- the sensor's values

void CAutoContrastCtrl::ReadExposureRange()
{
    double minimum = 0, maximum = 0, increment = 0;
    // A failed read keeps the last known range.
    if (m_device.sensor.GetExposureRange(&minimum, &maximum, &increment) != kSuccess)
        return;
    // Several callers hold this mutex already, so it has to be one that a thread can lock again.
    std::lock_guard lock(m_mutex);
    m_exposureMin = minimum;
    m_exposureMax = maximum;
    m_exposureInc = increment;
}

// The user's limit counts only while the frame rate isn't automatic and the limit isn't above the
// sensor's maximum. A limit of 20 ms applies at a maximum of 33 ms; if the maximum falls to 10, 10
// applies, and the stored 20 counts again once there is room.
double CAutoContrastCtrl::ExposureLimit() const
{
    const bool byUser =
        m_userExposureMax != 0 && !IsOn(FrameRate) && m_userExposureMax - m_exposureMax <= kTolerance;
    return byUser ? m_userExposureMax : m_exposureMax;
}

int32_t CAutoContrastCtrl::GainFactor(uint32_t index) const
{
    return FactorAt(VY_GAIN_FACTOR_GET, index);
}

uint32_t CAutoContrastCtrl::MasterGain() const
{
    uint32_t master = 0, red = 0, green = 0, blue = 0;
    m_device.sensor.GetCurrentGains(&master, &red, &green, &blue);
    return master;
}

// What gets lost here shows in the next image, and is made up for.
void CAutoContrastCtrl::SetMasterGain(uint32_t index)
{
    // kKeep leaves the three colour gains alone.
    std::ignore = m_device.sensor.SetHardwareGain(index, kKeep, kKeep, kKeep);
}

// ---- one image

int CAutoContrastCtrl::ProcessImage(const CapturedImage& image, int32_t converterBrightness)
{
    // Never waits: while a setting is being changed, this image is passed over and a later one is
    // measured.
    std::unique_lock lock(m_mutex, std::try_to_lock);
    if (!lock)
        return kSuccess;
    if (!IsOn(Gain) && !IsOn(Exposure)) {
        m_status = Off;
        return kFailure;
    }
    if (m_speed == 0 || m_skip.Skip())
        return kSuccess;

    ReadExposureRange(); // the pixel clock and much else move it
    const bool isPart = m_area.IsSet() && (m_area.width != uint32_t(image.width()) ||
                                           m_area.height != uint32_t(image.height()));
    const bool measuresHere = isPart && !(image.statusFlags & renderer::OverallMeanGiven);
    // Measures here only if the area is a true part of the image and no overall mean was given. If
    // that yields nothing, the converter's value is used.
    const std::optional<int32_t> ofPart = measuresHere ? MeasureBrightness(image, m_area) : std::nullopt;
    // Even a black image counts as 1, so the regulators don't get a brightness of 0.
    m_brightness = std::max(1, ofPart.value_or(converterBrightness));
    m_error = m_gainRegulator.GetError(m_brightness);
    const Correction correction = Regulate();
    // Must come after Regulate, whose status it counts, and before Apply, since it may switch off
    // the channels the correction was meant for.
    const bool finished = FinishOnce();
    Apply(finished ? Correction{} : correction); // what is off now must not change once more
    // Apply can set Regulating when the active regulator changes, so Off has to be written last.
    if (finished)
        m_status = Off;
    // Released before the event, so whoever waits for it can call in here at once.
    lock.unlock();
    if (finished)
        m_device.events.Signal(VY_MSG_BRIGHTNESS_DONE);
    return kSuccess;
}

CAutoContrastCtrl::Correction CAutoContrastCtrl::Regulate()
{
    if (!m_active)
        return {};
    return m_active == &m_exposureRegulator ? RegulateExposure() : RegulateGain();
}

CAutoContrastCtrl::Correction CAutoContrastCtrl::RegulateExposure()
{
    const double exposure = m_device.sensor.GetCurrentExposure();
    const int32_t step = Microseconds(m_exposureInc);
    m_exposureRegulator.SetQuantum(step);
    const int32_t input = m_exposureRegulator.GetCorrection(m_brightness, Microseconds(exposure));
    int32_t change = 0;
    // A negative error means too bright. At the shortest exposure nothing more can be done about
    // that, so it counts as reached.
    const bool isShortest = m_exposureMin >= exposure && m_error < 0;
    // An exposure above the limit isn't settled, however good the brightness is: a correction must
    // still go out for ApplyExposure to bring it down.
    if (isShortest || (m_exposureRegulator.Step(m_error, input, &change) && exposure <= ExposureLimit())) {
        m_status = Reached;
        return {};
    }
    return {&m_exposureRegulator, AtLeastOneStep(change, input, step, step * 3 / 4)};
}

CAutoContrastCtrl::Correction CAutoContrastCtrl::RegulateGain()
{
    const uint32_t gain = MasterGain();
    // Regulates by factor, not index, as neighbouring indexes needn't lie equally far apart.
    const int32_t factor = GainFactor(gain);
    const int32_t next = NextFactor(VY_GAIN_FACTOR_GET, gain, m_error < 0 ? -1 : 1);
    const int32_t quantum = GainQuantum(GainFactor(gain - 1), factor, GainFactor(gain + 1));
    m_gainRegulator.SetQuantum(quantum);
    const int32_t input = m_gainRegulator.GetCorrection(m_brightness, factor);
    int32_t change = 0;
    // If the present gain is already the best one, Step isn't called and change stays 0. That
    // matters when the gain is above m_gainMax and the correction goes out all the same.
    const bool isSettled = m_triedGains.IsBest(factor, next, m_error, m_brightness) ||
                           m_gainRegulator.Step(m_error, input, &change);
    if (isSettled && int32_t(gain) <= m_gainMax) {
        m_status = Reached;
        return {};
    }
    // The distance to the next factor in the wanted direction; without a next one, the quantum
    // from both neighbours serves.
    const int32_t step = next > 0 ? std::abs(next - factor) : quantum;
    return {&m_gainRegulator, AtLeastOneStep(change, input, step, step / 2)};
}

// Once means: until the reference held for some images in a row.
bool CAutoContrastCtrl::FinishOnce()
{
    constexpr uint32_t kImagesToHold = 4;
    if (m_once != 1)
        return false;
    // A single image off the reference starts the count again.
    if (m_status != Reached) {
        m_reachedImages = 0;
        return false;
    }
    m_skip.TakeNext();
    // Three reached images in a row return here; the fourth switches everything off.
    if (++m_reachedImages < kImagesToHold)
        return false;
    for (uint32_t channel : {Exposure, Gain, FrameRate})
        Switch(channel, 0);
    m_reachedImages = 0;
    // Used up: a channel enabled later runs on until SetOnce is called again.
    m_once = 0;
    return true;
}

// Runs for an empty correction too, because the frame rate and the choice of regulator still have
// to follow the image. Exposure corrections arrive in microseconds: 2500 is passed on as 2.5 ms.
void CAutoContrastCtrl::Apply(const Correction& correction)
{
    if (correction.regulator == &m_exposureRegulator)
        ApplyExposure(correction.value / 1000.0);
    else if (correction.regulator)
        ApplyGain(correction.value);
    RaiseFrameRate();

    const CAutoRegulator* former = m_active;
    SelectRegulator();
    if (m_active != former && std::abs(m_error) > m_hysteresis)
        m_status = Regulating; // it's the other's turn
}

// A frame rate that follows the exposure rises while the exposure leaves room.
void CAutoContrastCtrl::RaiseFrameRate()
{
    const double exposure = m_device.sensor.GetCurrentExposure();
    // MakeRoomFor changes the frame rate, so it must stay the last condition. At a limit of 33 ms,
    // an exposure of 32.6 is within half a millisecond and leaves the rate alone.
    if (!IsOn(FrameRate) || ExposureLimit() - 0.5 <= exposure || !MakeRoomFor(exposure))
        return;
    if (m_device.sensor.GetCurrentExposure() < exposure) // the first try had too little room
        m_device.sensor.ApplyExposureAndTrigger(exposure, 0);
}

// False: the frame rate is as good as it was.
bool CAutoContrastCtrl::MakeRoomFor(double exposure)
{
    constexpr double kBesideExposure = 0.25;         // ms; some sensors need more
    double shortest = 0, longest = 0, increment = 0; // s
    if (m_device.sensor.GetFrameTimeRange(&shortest, &longest, &increment) != kSuccess || shortest <= 0)
        return false;
    // Skips differences up to 0.1 percent, which spares the sensor needless timing changes. A
    // frame of 10.25 ms at 50 per second gives 0.01025 * 50 = 0.5125, far from 1, so about 97.6
    // per second is requested.
    const auto change = [&](double ms) {
        const double wanted = std::max(shortest, std::min(ms / 1000, longest));
        const bool isOther = std::abs(wanted * m_device.sensor.GetFrameRate() - 1) > 0.001;
        if (isOther)
            SetFrameRate(1000 / ms);
        return isOther;
    };
    const double frame = exposure + kBesideExposure;
    const bool isChanged = change(frame);
    // SetFrameRate has read the range anew, so this is what the first try left short. For an
    // exposure of 10 ms and a limit of 9.9, the second try asks for a frame of 10.25 + 0.1 ms.
    const double missing = exposure - ExposureLimit();
    return (missing > 0 && change(frame + missing)) || isChanged;
}

void CAutoContrastCtrl::ApplyExposure(double change)
{
    const double before = m_device.sensor.GetCurrentExposure();
    // A rise gets a quarter increment more, so that rounding to the sensor's steps is less likely
    // to swallow it: 10 + 0.5 ms with an increment of 0.02 asks for 10.505.
    double exposure = before + change + (change > 0 ? m_exposureInc / 4 : 0);
    // Evaluated twice, because MakeRoomFor can raise the limit in between.
    const auto isLongest = [&] { return exposure - ExposureLimit() > -kTolerance; };
    if (IsOn(FrameRate) && isLongest())
        MakeRoomFor(exposure);
    if (isLongest()) {
        exposure = ExposureLimit();
        m_exposureRegulator.Reset(); // what can't be done must not add up
    }
    // Applied after the limit, so the sensor's minimum wins if the two conflict.
    exposure = std::max(exposure, m_exposureMin);
    if (std::abs(exposure - before) > kTolerance) // some sensors take their time for each
        m_device.sensor.ApplyExposureAndTrigger(exposure, 0);
    const double now = m_device.sensor.GetCurrentExposure();
    m_status = now == before ? Reached : Regulating; // no step comes closer, or it is at its limit
    // Fits the remembered corrections to the shorter exposure: from 20 to 15 ms they shrink to
    // 0.75.
    if (now < before)
        m_exposureRegulator.ScaleHistory(now / before);
}

void CAutoContrastCtrl::ApplyGain(int32_t change)
{
    const uint32_t before = MasterGain();
    const int32_t factor = GainFactor(before);
    WriteGain(factor + change, change < 0 ? -1 : 1);
    const uint32_t now = MasterGain();
    m_status = now == before ? Reached : Regulating; // no step comes closer, or it is at its limit
    // Scales by the ratio of the factors; the indexes aren't proportional to brightness.
    if (now < before)
        m_gainRegulator.ScaleHistory(double(GainFactor(now)) / factor);
}

void CAutoContrastCtrl::WriteGain(int32_t factor, int32_t direction)
{
    const bool isLowest = factor <= kSmallestGainFactor, isHighest = factor >= m_gainFactorLimit;
    if (isLowest || isHighest) {
        m_gainRegulator.Reset(); // what can't be done must not add up
        m_lastGainFactor = 0;
        const auto present = int32_t(MasterGain());
        // Without this test, a lower index with the same factor would be moved to m_gainMax for no
        // gain in brightness.
        const bool isAtMaximum = GainFactor(present) == m_gainFactorLimit && present <= m_gainMax;
        if (isLowest)
            SetMasterGain(0);
        else if (!isAtMaximum) // several steps can have its factor
            SetMasterGain(m_gainMax);
        return;
    }
    // If 150 is asked for again after a rise, 151 is sent instead, and so on from the changed
    // factor.
    if (factor == m_lastGainFactor) { // the last change was too small for the sensor's steps
        direction = m_lastGainDirection;
        factor += direction;
    }
    m_lastGainDirection = direction;
    m_lastGainFactor = factor;
    // The result isn't needed here: ApplyGain reads the gain back and sees whether it moved.
    std::ignore = m_device.sensor.SetHwGainFactor(VY_GAIN_FACTOR_SET, factor, direction);
}

// The exposure goes first. The gain takes over when the exposure can't grow, and goes back before it shrinks.
void CAutoContrastCtrl::SelectRegulator()
{
    if (!IsOn(Gain)) {
        m_active = IsOn(Exposure) ? &m_exposureRegulator : nullptr;
        return;
    }
    if (!IsOn(Exposure)) {
        m_active = &m_gainRegulator;
        return;
    }
    // Compared in whole microseconds. A user's limit next to the sensor's may have lost one to rounding.
    const auto micros = [](double ms) { return int64_t(ms * 1000); };
    const double betweenLimits = std::abs(m_userExposureMax - m_exposureMax);
    const bool isRounded = betweenLimits > 1e-8 && betweenLimits < kTolerance;
    // Limit 10 ms, exposure 9.75 and increment 0.25 leave 250 microseconds, which is just one
    // increment and counts as no room. The rounding case takes one microsecond off.
    const int64_t room = micros(ExposureLimit()) - micros(m_device.sensor.GetCurrentExposure()) - isRounded;
    const uint32_t gain = MasterGain();
    // Gain also keeps its turn when images are too bright, until it is down to 0. Only then may
    // exposure shrink.
    if (room <= micros(m_exposureInc) && (m_error >= 0 || gain != 0)) {
        m_active = &m_gainRegulator;
        return;
    }
    // Exposure has room again, so what gain contributed is given back for exposure to make up.
    if (gain != 0)
        SetMasterGain(0);
    if (m_active != &m_exposureRegulator) { // neither remembers what the other has done since
        m_gainRegulator.Reset();
        m_exposureRegulator.Reset();
    }
    m_active = &m_exposureRegulator;
}
