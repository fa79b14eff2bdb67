// Gain, black level, gamma, high dynamic range, and pixel defects.
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"

#include <atomic>

using camera::CCamera;
using camera::kKeep;

namespace {

// Of two steps that enclose a factor, the nearer one; the lower on a tie.
uint32_t Nearer(const std::array<uint32_t, 101>& table, uint32_t step, int32_t factor)
{
    // With steps of 100 and 110, a factor of 104 is 4 above the lower and 6 below the upper, so
    // the lower one is taken. 105 is a tie and stays low, 107 goes up. The step must be below 100,
    // since its successor is read.
    const int32_t below = factor - static_cast<int32_t>(table[step]);
    const int32_t above = static_cast<int32_t>(table[step + 1]) - factor;
    return above < below ? step + 1 : step;
}

bool Encloses(const std::array<uint32_t, 101>& table, uint32_t step, int32_t factor)
{
    // The casts to signed let a negative factor compare as negative. Just pairs that rise or stay
    // level can enclose a factor; a falling pair is passed over.
    return factor >= static_cast<int32_t>(table[step]) && factor <= static_cast<int32_t>(table[step + 1]);
}

}

// ---- Gain

int CSensorBase::SetHardwareGain(uint32_t master, uint32_t red, uint32_t green, uint32_t blue)
{
    // Handed to the camera by address, so KeepGains stores what the camera made of the request.
    // Channels left at kKeep don't overwrite the settings.
    std::array<uint32_t, 4> gains{master, red, green, blue};
    int code = kSuccess;
    if (Traits().hasOneGainForColors && IsColorSensorId(m_sensorId))
        code = SetGainsWithBoard(gains);
    else
        code = camera->SetHardwareGain(&gains[0], &gains[1], &gains[2], &gains[3], settings.pixelClock);
    if (code != kSuccess)
        return code;
    KeepGains(settings, gains);
    // In manual mode the offset of these sensors counts behind the master gain, so a new gain
    // means that the same offset has to be sent again.
    if (Traits().blackLevelFollowsGain && settings.blackLevelMode == 0)
        return camera->SetBlackLevel(0, settings.blackLevelOffset, settings.gains[0]);
    return code;
}

// The board multiplies each color, or else the conversion does.
int CSensorBase::SetGainsWithBoard(const std::array<uint32_t, 4>& gains)
{
    // The sensor gets the master gain alone, with the colors at kKeep. If it refuses, the colors
    // aren't touched.
    if (gains[0] != kKeep) {
        uint32_t master = gains[0], red = kKeep, green = kKeep, blue = kKeep;
        const int code = camera->SetHardwareGain(&master, &red, &green, &blue, settings.pixelClock);
        if (code != kSuccess)
            return code;
    }
    if (gains[1] == kKeep && gains[2] == kKeep && gains[3] == kKeep)
        return kSuccess;

    if (!m_base.link.IsOpen())
        return kFailure;
    // A board that can't multiply leaves the colors to the conversion of the device, and without a
    // device there is nobody to do it.
    if (!m_base.link.board.Has(capability::ColourGains))
        return m_device ? m_device->conversion.SetWhiteBalanceOffsets(static_cast<int32_t>(gains[1]),
                                                                      static_cast<int32_t>(gains[2]),
                                                                      static_cast<int32_t>(gains[3]))
                        : kFailure;
    // Steps from 0 to 100 become factors from 1.0 to 5.0: 25 gives 25 * 4 / 100 + 1 = 2.0. The
    // factors are remembered because the link takes all three at once, and a color at kKeep is
    // sent with its former one.
    for (size_t i = 0; i < 3; ++i)
        if (gains[i + 1] != kKeep)
            settings.firmwareGains[i] = gains[i + 1] * 4 / 100.0 + 1.0;
    return m_base.link.SetFirmwareRgbGains(settings.firmwareGains[0], settings.firmwareGains[1],
                                           settings.firmwareGains[2]);
}

int CSensorBase::LoadGainFactorTables()
{
    // Fills the tables that the factor methods below search, one entry for each of the 101 steps.
    // A factor of zero or less leaves the former entry in place. The first step the camera fails
    // to tell ends the loading, with the earlier ones already stored.
    for (uint32_t gain = 0; gain <= 100; ++gain) {
        std::array<int32_t, 4> factors{};
        const auto word = [&](size_t channel) { return reinterpret_cast<uint32_t*>(&factors[channel]); };
        if (camera->GetHardwareGain(gain, word(0), word(1), word(2), word(3)) != kSuccess)
            return kFailure;
        for (size_t channel = 0; channel < 4; ++channel)
            if (factors[channel] > 0)
                m_gainFactors[channel][gain] = static_cast<uint32_t>(factors[channel]);
    }
    return kSuccess;
}

int CSensorBase::GetGainFactorTable(uint32_t command, uint32_t index, uint32_t* factor) const
{
    if (index > 100) {
        *factor = kKeep;
        return kFailure;
    }
    const uint32_t channel = command - 0x8000;
    // A mono sensor has no color gains, so its three color channels read as 100, the neutral
    // factor that SetHwGainFactor also accepts for them.
    if (channel < m_gainFactors.size())
        *factor = channel != 0 && !m_color ? 100 : m_gainFactors[channel][index];
    return kSuccess;
}

int32_t CSensorBase::SetHwGainFactor(uint32_t command, int32_t factor, int32_t direction)
{
    // 0x8005 gives channel 1. The subtraction is unsigned, so a smaller command wraps to a huge
    // number and fails the range check too.
    const uint32_t channel = command - 0x8004;
    if (channel >= m_gainFactors.size())
        return -1;
    if (channel != 0 && !m_color) // a mono sensor's colors stay as they are
        return factor == 100 ? factor : -1;
    // Both stay at kKeep if no pair of steps encloses the factor, and the method then answers -1
    // without sending anything. A negative direction takes the match nearest the top of the table,
    // any other the one nearest the bottom.
    uint32_t fromTop = kKeep, fromBottom = kKeep;
    FindGainStep(VY_GAIN_FACTOR_GET + channel, factor, &fromTop, &fromBottom);
    const uint32_t step = direction < 0 ? fromTop : fromBottom;
    if (step == kKeep)
        return -1;
    std::array<uint32_t, 4> gains{kKeep, kKeep, kKeep, kKeep};
    gains[channel] = step;
    if (SetHardwareGain(gains[0], gains[1], gains[2], gains[3]) != kSuccess)
        return -1;
    // The factor of the step that was set, which may differ from the one asked for.
    return static_cast<int32_t>(m_gainFactors[channel][step]);
}

// Tables need not rise everywhere, so the search goes from both ends.
int32_t CSensorBase::FindGainStep(uint32_t table, int32_t factor, uint32_t* fromTop,
                                  uint32_t* fromBottom) const
{
    const uint32_t channel = table - 0x8000;
    if (channel >= m_gainFactors.size())
        return -1;
    const auto& factors = m_gainFactors[channel];
    int32_t result = -1;
    // With entries 100, 120, 110, 130 and a factor of 115, the search from the bottom stops at the
    // first pair and gives step 1. The one from the top stops at the last pair and gives step 2.
    for (uint32_t step = 0; step < 100 && result == -1; ++step)
        if (Encloses(factors, step, factor)) {
            *fromBottom = Nearer(factors, step, factor);
            result = static_cast<int32_t>(factors[*fromBottom]);
        }
    // The decrement in the condition makes this run from 99 down to 0, so step + 1 stays within
    // the table.
    for (uint32_t step = 100; step-- > 0;)
        if (Encloses(factors, step, factor)) {
            *fromTop = Nearer(factors, step, factor);
            return static_cast<int32_t>(factors[*fromTop]);
        }
    return result;
}

int CSensorBase::GetCurrentGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    // The settings are read atomically because another thread may be storing gains at the same
    // time.
    uint32_t* const answers[]{master, red, green, blue};
    for (size_t channel = 0; channel < settings.gains.size(); ++channel)
        *answers[channel] = std::atomic_ref(settings.gains[channel]);
    constexpr uint32_t kAutomaticGain = 0x300;
    uint32_t running = 0;
    // While the sensor regulates its own gain, the master in the settings is out of date and the
    // sensor's answer takes its place. Either bit of 0x300 is enough. The colors come from the
    // settings in any case.
    if (Traits().tellsAutomaticGain && camera->GetSensorAutoState(&running) == kSuccess &&
        (running & kAutomaticGain))
        GetSensorAutoGain(master);
    return kSuccess;
}

int CSensorBase::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = 0;
    return camera->GetDefaultGains(master, red, green, blue);
}

int CSensorBase::GetSensorAutoGain(uint32_t* gain)
{
    return camera->GetAutoGainReached(gain);
}

int CSensorBase::SetGainBoost(uint32_t on)
{
    const int code = camera->SetGainBoost(on);
    if (code != kSuccess)
        return code;
    // Remembered once the camera has taken it. Where the row time depends on such levels, a
    // failure to follow it is what the caller gets, although the boost is on.
    settings.gainBoost = on;
    return Traits().rowTimeFollowsLevels ? FollowRowTime() : kSuccess;
}

uint32_t CSensorBase::GetGainBoost()
{
    uint32_t on = settings.gainBoost; // stays where the sensor itself can't tell
    return camera->GetGainBoost(&on) == kSuccess ? on : 0;
}

uint32_t CSensorBase::GetGainBoostSupport()
{
    return Value(&CCamera::GetGainBoostSupport, 0);
}

// ---- Black level

int CSensorBase::SetBlackLevel(uint32_t automatic, uint32_t offset)
{
    // Some sensors have to stop for this. From here each path has to reach ResumeLiveCapture,
    // which is why failures are carried in a code and not returned early.
    if (camera->StopsForBlackLevel() == 1)
        SuspendLiveCapture();
    // A manual one that counts behind the master gain needs that in place of the clock.
    const uint32_t clockOrGain = Traits().blackLevelFollowsGain ? settings.gains[0] : settings.pixelClock;
    const auto send = [&](uint32_t mode, uint32_t level) {
        return camera->HasTwoHalves() ? SetBlackLevelOfHalves(mode, level)
                                      : camera->SetBlackLevel(mode, level, clockOrGain);
    };
    const int code = send(automatic, offset);
    // The settings change on success alone, so after a lost request they still hold the former
    // level, which is sent again. The result remains the first failure, whatever becomes of that.
    if (code == kSuccess) {
        settings.blackLevelMode = automatic;
        settings.blackLevelOffset = offset;
    } else if (!IsRefusal(code)) { // it may be half way
        send(settings.blackLevelMode, settings.blackLevelOffset);
    }
    return ResumeLiveCapture(code);
}

// Each half has an offset of its own. The one that was selected is selected again, whatever has failed.
int CSensorBase::SetBlackLevelOfHalves(uint32_t automatic, uint32_t offset)
{
    const auto select = [&](uint32_t half) {
        return DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_SENSOR_HALF, &half, sizeof half);
    };
    // Read before the loop changes the selection. Guarded catches a failure in either half, so the
    // line that selects the former one is reached, and its own failure is told just when both
    // halves went well.
    const uint32_t selected = camera->GetSensorHalf();
    const int code = Guarded([&] {
        for (const uint32_t half : {1u, 2u}) {
            Check(select(half));
            Check(camera->SetBlackLevelHalf(automatic, offset, settings.pixelClock, half));
        }
    });
    const int back = select(selected);
    return code != kSuccess ? code : back;
}

uint32_t CSensorBase::GetBlackLevelCaps()
{
    return Value(&CCamera::GetBlackLevelCaps, 0);
}

// ---- Gamma and high dynamic range

int CSensorBase::SetHardwareGamma(uint32_t on)
{
    const int code = camera->SetHardwareGamma(on);
    if (code == kSuccess)
        settings.hardwareGamma = on;
    return code;
}

uint32_t CSensorBase::GetHardwareGammaSupport()
{
    return Value(&CCamera::GetHardwareGammaSupport, 0);
}

uint32_t CSensorBase::GetGammaSupport()
{
    return Value(&CCamera::GetGammaSupport, 0);
}

int CSensorBase::EnableHdr(uint32_t on)
{
    const int code = camera->EnableHdr(on);
    if (code == kSuccess)
        settings.hdr = on;
    // Done even if the switch has failed.
    FollowExposureWithFlash(); // which may begin some rows earlier or later
    return code;
}

int CSensorBase::SetHdrKneepoints(const VY_KNEEPOINTS& points)
{
    const int code = camera->SetHdrKneepoints(points);
    if (code == kSuccess)
        settings.kneepoints = points;
    return code;
}

int CSensorBase::AutoOffsetAdjustment()
{
    const int code = camera->AutoOffsetAdjust();
    // A refused parameter ends here with nothing sent again. After any other result the area,
    // gains and black level are set once more from the settings, even if the adjustment failed.
    if (code == kInvalidParameter)
        return code;
    const auto& gains = settings.gains;
    // Mode 1 is used if the camera can change its black level mode, otherwise the mode that was
    // set.
    const uint32_t automatic =
        GetBlackLevelCaps() & CCamera::kBlackLevelModeCanChange ? 1 : settings.blackLevelMode;
    const int placed = MakeSurely([&] { return ApplyAoi(geometry.image, 0); });
    const int amplified = MakeSurely([&] { return SetHardwareGain(gains[0], gains[1], gains[2], gains[3]); });
    const int levelled = MakeSurely([&] { return SetBlackLevel(automatic, settings.blackLevelOffset); });
    if (code != kSuccess)
        return code;
    // The adjustment's own failure comes first, then a lost area or gain, then the black level. A
    // refused area or gain is passed over.
    return placed == kIoFailed || amplified == kIoFailed ? int{kIoFailed} : levelled;
}

// ---- Pixel defects

int CSensorBase::SetBadPixelCorrection(uint32_t mode, uint32_t threshold)
{
    // kKeep stands for the current value, so one of the two can be changed alone. The settings
    // take both once the camera has accepted them.
    mode = mode == kKeep ? settings.badPixelMode : mode;
    threshold = threshold == kKeep ? settings.badPixelThreshold : threshold;
    const int code = camera->SetBadPixelCorrection(mode, threshold);
    if (code == kSuccess) {
        settings.badPixelMode = mode;
        settings.badPixelThreshold = threshold;
    }
    return code;
}

int CSensorBase::SetHotPixelMode(uint32_t on)
{
    // Where the mode changes the row time, capture pauses until the timing has followed. That is
    // done even after a failure, and the failure of the mode itself is told first.
    if (!Traits().rowTimeFollowsLevels)
        return camera->SetHotPixelMode(on);
    SuspendLiveCapture();
    const int code = camera->SetHotPixelMode(on);
    const int told = FollowRowTime();
    return ResumeLiveCapture(code != kSuccess ? code : told);
}

int CSensorBase::GetSensorHotPixelState(uint32_t* on)
{
    return camera->GetHotPixelState(on);
}

int CSensorBase::IsSensorHotPixelSupported(uint32_t* support)
{
    return camera->IsHotPixelSupported(support);
}

int CSensorBase::SetCameraLut(uint32_t mode, uint32_t count, double* red, double* green, double* blue)
{
    if (count != 64)
        return kNotSupported;
    constexpr uint32_t kFirstPreset = 0x100, kPresets = 12, kApply = 0x2;
    LutDefinition curve{};
    int code = kFailure;
    uint32_t preset = 0;
    // The lowest preset bit wins: 0x400 gives preset 2, and 0x500 gives preset 0 because 0x100 is
    // set as well. Without such a bit the loop ends at 12 and the caller's three arrays are used,
    // which must then all be there.
    while (preset < kPresets && !(mode & (kFirstPreset << preset)))
        ++preset;
    if (preset < kPresets)
        code = BuildPresetLut(static_cast<int32_t>(preset), &curve);
    else
        code = red && green && blue ? LutDefinitionFromArrays(red, green, blue, &curve) : kInvalidParameter;
    // The arrays also receive the resulting curve, so a preset can be read back. Without the
    // kApply bit nothing goes to the lookup table, and the call just computes.
    if (code == kSuccess && red && green && blue)
        code = LutDefinitionToArrays(&curve, red, green, blue);
    return code == kSuccess && (mode & kApply) ? m_lut->SetUserLut(&curve) : code;
}

int CSensorBase::SetHardwareLut(uint32_t on, uint32_t load, const int16_t* table, uint32_t bytes)
{
    // The camera counts entries, not bytes: 128 bytes are 64 values of 16 bits. sizeof doesn't
    // read through the pointer, so a null table does no harm in this line.
    return camera->SetHardwareLut(on, load, table, bytes / sizeof *table);
}

int CSensorBase::FpnCalibrationStep(std::vector<double> gains, std::vector<double> offsets, uint32_t force,
                                    uint32_t pass)
{
    return camera->FpnCalibrationStep(std::move(gains), std::move(offsets), force, pass);
}
