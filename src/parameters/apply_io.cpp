// Applying parameters: trigger, flash, pins, lens, several areas, and what only some cameras have.
#include "base/errors.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_white_balance.h"
#include "device/capture/engine.h"
#include "device/digital_io.h"
#include "link/control.h"
#include "parameters/apply.h"
#include "parameters/feature_values.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>

using namespace parameters;

namespace {

// Fills in only what the record tells. The callers read the present values first and pass each of
// them through here, so a member that the record lacks keeps what the device had.
template <class T>
void ReplaceIfGiven(T& value, const auto& given)
{
    if (given)
        value = static_cast<T>(*given);
}

}

// ---- Trigger and flash

void ParameterApplier::SetTrigger()
{
    CDrvQueueMgr& link = m_device.link;
    With(&Record::TriggerTimeout, [&](uint32_t timeout) {
        // The record counts in tens of milliseconds: 50 becomes 500 ms. Where the sensor needs
        // longer, leastTimeoutMs wins, so a record with 0 ends at that least value.
        const uint32_t ms = std::max<uint32_t>(timeout * 10, m_sensor.Traits().leastTimeoutMs);
        Insist([&] { return link.SetUserTimeout(ms); }, kFailure);
    });
    With(&Record::TriggerDelay, [&](int32_t delay) {
        if (delay >= 0) // else it could not be read
            Insist([&] { return link.SetTriggerDelay(delay); }, kFailure);
    });
    // These two commands report a lost setting as kIoFailed, the default of Insist, while the
    // neighbouring calls to the link have to name kFailure. With the wrong code a lost setting
    // would pass for a refused one and not be sent again.
    const auto setDebounce = [&](uint32_t command, int32_t Record::*member) {
        With(member, [&](int32_t value) {
            Insist([&] { return link.TriggerDebounce(command, &value, sizeof value); });
        });
    };
    setDebounce(VY_TRIGGER_DEBOUNCE_SET_MODE, &Record::TriggerDebounceMode);
    setDebounce(VY_TRIGGER_DEBOUNCE_SET_DELAY, &Record::TriggerDebounceDelayTime);
    With(&Record::TriggerBurstSize, [&](uint32_t images) {
        if (images != 0) // which only triggers have that no file brings back
            Insist([&] { return link.SetImagesPerTrigger(images); }, kFailure);
    });
    // Both counts travel in one call. A record with only one of them changes neither, since there
    // is nothing to send for the other.
    const auto frames = Get(&Record::TriggerPrescalerFrame), lines = Get(&Record::TriggerPrescalerLine);
    if (frames && lines)
        Insist([&] { return link.SetTriggerPrescalers(*frames, *lines); });
}

void ParameterApplier::SetFlash()
{
    // The strobe mode belongs in the upper 16 bits of the word: 2 is sent as 0x20000.
    With(&Record::FlashStrobe,
         [&](uint32_t mode) { Insist([&] { return m_sensor.SetIoMode(mode << 16); }, kFailure); });
}

void ParameterApplier::SetFlashTimes()
{
    const auto newDelay = Get(&Record::FlashDelay), newDuration = Get(&Record::FlashDuration);
    if (newDelay || newDuration) {
        // Starts from the times that were last wanted, so a record with a delay alone keeps the
        // duration. The offset is no part of the record and comes from the sensor.
        CapEng::FlashTimes flash = m_device.link.Control()->GetWantedFlash();
        ReplaceIfGiven(flash.delay, newDelay);
        ReplaceIfGiven(flash.duration, newDuration);
        m_sensor.GetFlashOffset(&flash.offset);
        const auto set = [&] { // also in a sensor that switches the flash itself
            // The names are bound by position: delay, duration and offset must stay in the order
            // in which CapEng::FlashTimes declares them, or the values change places without an
            // error.
            const auto& [delay, duration, offset] = flash;
            return m_device.link.board.IsZent() ? m_device.link.SetFlashDelayDuration(delay, duration, offset)
                                                : m_sensor.SetTimer(delay, duration, offset);
        };
        Insist(set, kFailure);
    }
    With(&Record::FlashAutoFreerun, [&](bool on) { m_sensor.settings.flashFollowsExposure = on; });
}

void ParameterApplier::SetSkipFrames()
{
    // The common count goes to both cases first, then the specific ones replace it. With 4 for
    // both and 2 for triggered images, triggered ones skip 2 and free-running ones 4. Counts that
    // the record doesn't tell stay as the control had them.
    const auto set = [&](auto& control, int32_t Record::*both, int32_t Record::*triggered,
                         int32_t Record::*freeRunning) {
        uint32_t least = 0, most = 0;
        control.GetSkipFramesRange(&least, &most);
        SkipCounts counts = control.GetSkipCounts();
        const auto take = [&](uint32_t& count, int32_t Record::*member) {
            // Clamping in 64 bits keeps the sign: -1 becomes the least count, where an unsigned
            // comparison would take it for a huge number and choose the most.
            With(member, [&](int32_t value) { count = std::clamp<int64_t>(value, least, most); });
        };
        take(counts.triggered, both);
        take(counts.freeRunning, both);
        take(counts.triggered, triggered);
        take(counts.freeRunning, freeRunning);
        control.SetSkipCounts(counts);
    };
    set(m_device.autoContrast, &Record::BrightnessSkipFrames, &Record::BrightnessSkipFramesTrigger,
        &Record::BrightnessSkipFramesFreerun);
    set(m_device.autoWhiteBalance, &Record::AutoWbSkipFrames, &Record::AutoWbSkipFramesTrigger,
        &Record::AutoWbSkipFramesFreerun);
    // The sensor's own control gets the common count as well, without the limits above, which are
    // those of the software's controls.
    With(&Record::BrightnessSkipFrames,
         [&](uint32_t count) { Insist([&] { return m_sensor.SetSensorAutoSkipFrames(count); }); });
}

// ---- Pins

void ParameterApplier::SetPwm()
{
    const auto mode = Get(&Record::PwmMode);
    if (!mode)
        return;
    const auto setTicks = [&](uint32_t period, uint32_t highTime) {
        Insist([&] { return m_device.io.SetPwmTicks(period, highTime); });
    };
    if (*mode == 0) {
        const auto period = Get(&Record::PwmFrequency), highTime = Get(&Record::PwmDutyCycle);
        // The two values are used together or not at all: without a high time, or with a period of
        // 0, both fall back to the default. A high time of 0 beside a valid period is kept.
        const bool isKnown = period && *period != 0 && highTime;
        Insist([&] { return m_device.io.SetPwmMode(0); });
        setTicks(isKnown ? *period : CDigitalIO::kDefaultTicks,
                 isKnown ? *highTime : CDigitalIO::kDefaultTicks);
        return;
    }
    // Choosing the pins takes the flash from all of them.
    uint32_t flash = 0;
    // Has to be read before SetPwmGpios, which clears it. A word of 0 means that there is nothing
    // to bring back.
    const bool hasFlash = m_sensor.GetIoModeBits(&flash) == kSuccess && flash != 0;
    int code = kSuccess;
    Insist([&] {
        // The answer is needed twice. Insist repeats only what looks like kIoFailed, so kFailure
        // is translated for it, while code keeps the untranslated answer of the last attempt. The
        // flash returns only if that attempt succeeded.
        code = Guarded([&] { Check(m_device.SetPwmGpios(*mode)); });
        return code == kFailure ? int{kIoFailed} : code; // the flash's answer
    });
    if (code == kSuccess && hasFlash)
        Insist([&] { return m_sensor.SetIoMode(flash); }, kFailure);
    setTicks(m_record.PwmFrequency, m_record.PwmDutyCycle);
}

void ParameterApplier::SetGpios()
{
    if (!Get(&Record::GpioState))
        return;
    uint32_t directions = m_record.GpioDirection;
    // With directions 01 and states 11 only 01 remains, as the second pin is an input. This has to
    // happen before the renumbering below, while both masks still count the pins as the record
    // does; after it both have moved in the same way.
    uint32_t states = m_record.GpioState & directions; // older files have what inputs showed, too
    m_device.RemapGpioMask(&directions);
    m_device.RemapGpioMask(&states);
    Insist([&] {
        return m_device.io.SetOutputs(static_cast<uint8_t>(directions),
                                      static_cast<uint8_t>(m_sensor.GetOutputLines()),
                                      static_cast<uint8_t>(states));
    });
}

void ParameterApplier::SetTriggerInput()
{
    // Check stands here without Insist: a refusal leaves the step as an exception, and its code
    // can become the answer of Run. Refusals inside Insist don't get that far.
    With(&Record::TriggerInput, [&](uint32_t input) { Check(m_device.link.SetTriggerInput(input)); });
}

void ParameterApplier::SetGpioUses()
{
    SendIfGiven(VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, &Record::LevelControlledTriggerMode);
    SendIfGiven(VY_DEVICE_FEATURE_SET_I2C_RESTART, &Record::I2cRepeatedStart);
    if (!Get(&Record::Gpio1Config))
        return;
    const uint32_t uses[]{uint32_t(m_record.Gpio1Config), uint32_t(m_record.Gpio2Config)};
    // A use counts only if the record asks for exactly this one and the pin is able to do it. The
    // index gpio - 1 allows pins 1 and 2 and no others.
    const auto has = [&](uint32_t gpio, uint32_t use) {
        VY_GPIO pin{};
        pin.gpio = gpio;
        return uses[gpio - 1] == use && m_device.GetGpioConfig(&pin) == kSuccess && pin.caps & use;
    };
    // CDevice::SetGpioConfig would take flash and pulses, which are set already, from both pins.
    const uint32_t exchanged = has(1, kFollowsSecond) ? uint32_t{kFollowsSecond} : 0;
    Insist([&] { return m_device.io.SetGpioMode(1, exchanged); });
    // Both pins get a word in either case: their own number if they have this use, else 0. So a
    // record that no longer asks for it also replaces what was set before.
    for (const uint32_t gpio : {1, 2}) {
        const uint32_t word = has(gpio, kConfigWord) ? gpio : 0;
        Insist([&] { return m_device.io.SetGpioConfigWord(gpio, word); });
    }
}

// ---- Lens and module

void ParameterApplier::SetFocus()
{
    constexpr Function kFocus = &CSensorBase::Focus;
    // Ask gives 0 when there is no answer, so a sensor without a focus leaves here before anything
    // is sent to it. The bits decide below which settings it is offered.
    const uint32_t abilities = Ask(kFocus, VY_FOCUS_CAPS);
    if (abilities == 0)
        return;

    With(&Record::FocusManualValue, [&](uint32_t position) {
        // A position outside the lens's range is dropped, not moved to the nearest end. Both ends
        // themselves are allowed.
        if (position >= Ask(kFocus, VY_FOCUS_MIN) && position <= Ask(kFocus, VY_FOCUS_MAX))
            Send(kFocus, VY_FOCUS_SET, position);
    });
    With(&Record::FocusAfUseFdtAoi,
         [&](uint32_t on) { Send(kFocus, on ? VY_FOCUS_FACES_ON : VY_FOCUS_FACES_OFF); });
    if (abilities & FocusMeasure)
        SendIfGiven<uint32_t>(kFocus, VY_FOCUS_SET_MEASURE, &Record::FocusAfSharpnessAlgorithm);
    if (abilities & FocusSearch)
        SendIfGiven<uint32_t>(kFocus, VY_FOCUS_SET_SEARCH, &Record::FocusAfOnceSearchAlgorithm);
    // Both limits go in one block, and only the presence of the lower one is looked at: the upper
    // one is taken from the record as it stands.
    if (abilities & FocusLimits && Get(&Record::FocusAfLimitMin))
        Send(kFocus, VY_FOCUS_SET_LIMITS,
             std::array<int32_t, 2>{m_record.FocusAfLimitMin, m_record.FocusAfLimitMax});
    // The type in brackets decides how many bytes are sent, as Send passes the size of the value:
    // two here, one for the hysteresis, four for the measure and the search. Changing it changes
    // the command's length.
    if (abilities & FocusLensTime)
        SendIfGiven<uint16_t>(kFocus, VY_FOCUS_SET_LENS_MS, &Record::FocusAfSkipFrames);
    if (abilities & FocusHysteresis)
        SendIfGiven<uint8_t>(kFocus, VY_FOCUS_SET_HYSTERESIS, &Record::FocusAfHysteresis);
    if (abilities & FocusAreas) {
        // Three cases: no count in the record chooses preset 1, a positive count sends the first
        // entry as area 0, and a count of 0 sends nothing. Further entries are not used.
        const auto count = Get(&Record::FocusAfAoiCount);
        FocusAfAoiEntry area = m_record.FocusAfAoi[0];
        area.Number = 0;
        if (!count)
            Send(kFocus, VY_FOCUS_SET_AREA_PRESET, uint32_t{1});
        else if (*count > 0)
            Send(kFocus, VY_FOCUS_SET_AREA, area);
    }
    // The switch follows the measure, search, limits and area, so that the automatic focus finds
    // this record's values when it is turned on.
    With(&Record::FocusAfEnable,
         [&](uint32_t on) { Send(kFocus, on ? VY_FOCUS_AUTO_ON : VY_FOCUS_AUTO_OFF); });
    SendIfGiven<uint32_t>(kFocus, VY_FOCUS_SET_PRESET, &Record::FocusAfZonePreset);
    if (abilities & FocusWindow && Get(&Record::FocusAfAoiCount) == 1) {
        const FocusAfAoiEntry& area = m_record.FocusAfAoi[0];
        // Insist passes over a refusal, so a sensor without this switch still gets the window in
        // the next line.
        Send(kFocus, VY_FOCUS_SET_WINDOW_ON, uint32_t{1}); // where it has that switch
        Send(kFocus, VY_FOCUS_SET_WINDOW, VY_RECT{area.PosX, area.PosY, area.Width, area.Height});
    }
}

void ParameterApplier::SetModuleFunctions()
{
    constexpr Function kStabilization = &CSensorBase::ImageStabilization;
    if (Ask(kStabilization, VY_IMAGE_STABILIZATION_CAPS))
        With(&Record::ImageStabilizationEnable, [&](uint32_t on) {
            Send(kStabilization, on ? VY_IMAGE_STABILIZATION_ON : VY_IMAGE_STABILIZATION_OFF);
        });
    With(&Record::SensorAutoExposurePhotometry,
         [&](uint32_t value) { Insist([&] { return m_sensor.SetExposureMetering(value); }); });
    // Where only the exposure has one, that of the gain would take its place.
    if (m_sensor.GetGainMeterings() || !m_sensor.GetExposureMeterings())
        With(&Record::SensorAutoGainPhotometry,
             [&](uint32_t value) { Insist([&] { return m_sensor.SetGainMetering(value); }); });
}

void ParameterApplier::SetFaceDetection()
{
    constexpr Function kFaces = &CSensorBase::FaceDetection;
    if (!Ask(kFaces, VY_FACE_DETECTION_CAPS))
        return;
    With(&Record::FaceDetectionSearchAngle, [&](uint32_t quarters) {
        const uint32_t angle = quarters == 1 ? 90 : quarters == 3 ? 270 : quarters;
        Send(kFaces, VY_FACE_DETECTION_SET_ANGLE, angle);
    });
    With(&Record::FaceDetectionSearchAngleEnable, [&](uint32_t on) {
        Send(kFaces, on ? VY_FACE_DETECTION_ANGLE_ON : VY_FACE_DETECTION_ANGLE_OFF, on);
    });
    SendIfGiven<uint32_t>(kFaces, VY_FACE_DETECTION_SET_MARKS, &Record::FaceDetectionMaxOverlays);
    SendIfGiven<uint32_t>(kFaces, VY_FACE_DETECTION_SET_LINE_WIDTH, &Record::FaceDetectionOverlayLineWidth);
    // Comes last, when the angle, marks and line width are set. Unlike the focus switches, these
    // commands carry the value along with them.
    With(&Record::FaceDetectionEnable,
         [&](uint32_t on) { Send(kFaces, on ? VY_FACE_DETECTION_ON : VY_FACE_DETECTION_OFF, on); });
}

void ParameterApplier::SetModuleImage()
{
    constexpr Function kZoom = &CSensorBase::Zoom, kSaturation = &CSensorBase::Saturation;
    constexpr Function kSharpness = &CSensorBase::Sharpness;
    // Only the lowest bit of each answer is tested. The zoom is sent as a double of eight bytes,
    // saturation and sharpness as four-byte integers.
    if (Ask(kZoom, VY_ZOOM_CAPS) & 1)
        SendIfGiven<double>(kZoom, VY_ZOOM_SET, &Record::DigitalZoomFactor);
    if (Ask(kSaturation, VY_SATURATION_CAPS) & 1)
        SendIfGiven<uint32_t>(kSaturation, VY_SATURATION_SET, &Record::Saturation);
    if (Ask(kSharpness, VY_SHARPNESS_CAPS) & 1)
        SendIfGiven<uint32_t>(kSharpness, VY_SHARPNESS_SET, &Record::Sharpness);
}

// ---- Several areas

void ParameterApplier::SetLineAreas()
{
    // A missing member differs from every number in these comparisons, so a record without the
    // switch or the mode ends here too. Which of the two forms is used depends on the sensor's
    // windows, not on the mode.
    const auto mode = Get(&Record::MultiAoiMode);
    if (Get(&Record::MultiAoiEnabled) != 1 || (mode != 1 && mode != 2))
        return;
    if (m_sensor.Traits().windows == JoinedWindows::Grid)
        SetLineAreaPair();
    else if (m_sensor.Traits().windows == JoinedWindows::Rows)
        SetLineAreaList();
}

namespace {

uint32_t RoundDown(uint32_t value, uint32_t step)
{
    // 1023 in steps of 8 gives 1016. A step of 0 leaves the value alone instead of dividing by it.
    return step ? value / step * step : value;
}

struct Span // end: the first line or column behind it
{
    // The size is counted from the rounded start. From 10 to 101, with steps of 4 and 8, the start
    // is 8; of the 93 that remain 88 are kept, and the end is 96. An end at or before the start
    // gives an empty span.
    Span(uint32_t from, uint32_t to, uint32_t positionStep, uint32_t sizeStep)
        : start(RoundDown(from, positionStep)),
          end(start + (to > start ? RoundDown(to - start, sizeStep) : 0))
    {
    }

    uint32_t size() const { return end - start; }

    // The order matters: members are initialised as they are declared, and end is calculated from
    // start.
    uint32_t start, end;
};

}

// Two areas, which are read out as one image.
void ParameterApplier::SetLineAreaPair()
{
    const Record& r = m_record;
    const uint32_t xStep = m_sensor.GetAoiPosXInc(), yStep = m_sensor.GetAoiPosYInc();
    const uint32_t widthStep = m_sensor.GetAoiWidthInc(), heightStep = m_sensor.GetAoiHeightInc();
    const Span x1(r.MultiAoiX1, r.MultiAoiX2, xStep, widthStep),
        x2(r.MultiAoiX3, r.MultiAoiX4, xStep, widthStep);
    const Span y1(r.MultiAoiY1, r.MultiAoiY2, yStep, heightStep),
        y2(r.MultiAoiY3, r.MultiAoiY4, yStep, heightStep);
    // The sums have 64 bits so that two large spans can't wrap round and slip under the limits.
    // Only the first area has to reach the least size; the second may be empty in either
    // direction. Columns of 640 and 320 make an image 960 wide.
    const uint64_t width = uint64_t{x1.size()} + x2.size(), height = uint64_t{y1.size()} + y2.size();
    if (x1.size() < m_sensor.GetAoiWidthMin(0, 0) || y1.size() < m_sensor.GetAoiHeightMin(0, 0) ||
        width == 0 || height == 0 || width > m_sensor.GetAoiWidthMax() || height > m_sensor.GetAoiHeightMax())
        return;
    const uint32_t words[]{x1.start, x1.end, x2.start, x2.end, y1.start, y1.end, y2.start, y2.end};
    // The image gets the joint size first, and the list follows only if that was accepted.
    if (m_device.ApplyImageAoi(0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height), 0) ==
        kSuccess)
        Insist([&] { return m_sensor.SetLineAoiList(words, sizeof words); });
}

// Up to eight bands of whole lines; the record holds start and end of each in one word.
void ParameterApplier::SetLineAreaList()
{
    const Record& r = m_record;
    const uint32_t words[]{uint32_t(r.MultiAoiX1), uint32_t(r.MultiAoiX2), uint32_t(r.MultiAoiX3),
                           uint32_t(r.MultiAoiX4), uint32_t(r.MultiAoiY1), uint32_t(r.MultiAoiY2),
                           uint32_t(r.MultiAoiY3), uint32_t(r.MultiAoiY4)};
    VY_AOI_ROWS list{};
    uint32_t height = 0;
    for (size_t i = 0; i < std::size(words); ++i) {
        const Span band(words[i] & 0xFFFF, words[i] >> 16, m_sensor.GetAoiPosYInc(),
                        m_sensor.GetAoiHeightInc());
        list.rows[i][0] = band.start;
        list.rows[i][1] = band.end;
        if (band.start != 0 && band.size() < m_sensor.GetAoiHeightMin(0, 0))
            break;
        height += band.size();
    }
    // The order of the conditions protects the present area: it is changed only after the sensor
    // has accepted the list and the height is within its limits.
    if (m_sensor->CheckLineAoiList(&list, sizeof list) == kSuccess && height != 0 &&
        height <= m_sensor.GetAoiHeightMax() &&
        m_device.ApplyImageAoi(0, 0, m_sensor.GetAoiWidthMax(), height, 0) == kSuccess)
        Insist([&] { return m_sensor.SetLineAoiList(&list, sizeof list); });
}

// Areas that the sensor reads out in turn, each with an exposure of its own.
void ParameterApplier::SetAreaSequence()
{
    uint32_t supported = 0;
    if (m_sensor.GetAoiSequenceSupportE2v(&supported) != kSuccess || supported == 0)
        return;
    Insist([&] {
        return Guarded([&] { Check(m_device.SetAoiSequence(Get(&Record::SequenceAoiCount).value_or(0))); });
    });
    // Areas without an entry follow the main one only from now on.
    With(&Record::MasterGain, [&](uint32_t gain) {
        Insist([&] { return m_sensor.SetHardwareGain(gain, VY_KEEP, VY_KEEP, VY_KEEP); });
    });
    for (uint32_t i = 0; i < std::size(m_record.SequenceAoi); ++i) {
        const SequenceAoiEntry& entry = m_record.SequenceAoi[i];
        VY_SEQUENCE_AOI area{};
        area.area = 1u << i;
        const size_t offset = offsetof(Record, SequenceAoi) + i * sizeof entry;
        // Each entry has a presence flag of its own, found through its offset in the record: entry
        // 1 lies one entry's size behind the beginning of the array. No readout cycles count as
        // not set, too.
        const bool isSet = m_record.PresenceFlags[PresenceFlagOf(offset)] && entry.ReadoutCycle != 0;
        if (!isSet || !(supported & area.area))
            continue;
        area.cycles = entry.ReadoutCycle;
        area.x = entry.StartX;
        area.y = entry.StartY;
        area.exposure = entry.Exposure;
        // The entry holds the gain in 16 bits, so VY_KEEP is recognised by its shortened form and
        // handed on in full width. Simply widened, it could arrive as an ordinary gain.
        area.gain = entry.Gain == static_cast<uint16_t>(VY_KEEP) ? uint32_t(VY_KEEP) : entry.Gain;
        area.binning = entry.BinningMode;
        area.subsampling = entry.SubsamplingMode;
        area.own = entry.DetachImageParameter;
        area.scaler = entry.ScalerFactor;
        Insist([&] { return m_sensor.AoiSequenceCommandE2v(VY_AOI_SET_SEQUENCE_AREA, &area, sizeof area); });
    }
}

void ParameterApplier::SetAutomaticAreas()
{
    // Returns the area that was asked for, with the gaps filled from the control, so that the
    // sensor can be given the same one below.
    const auto change = [&](auto& control, int32_t Record::*x, int32_t Record::*y, int32_t Record::*width,
                            int32_t Record::*height) {
        ControlArea area = control.GetAoi();
        ReplaceIfGiven(area.x, Get(x));
        ReplaceIfGiven(area.y, Get(y));
        ReplaceIfGiven(area.width, Get(width));
        ReplaceIfGiven(area.height, Get(height));
        control.SetAoi(area.x, area.y, area.width, area.height);
        return area;
    };
    if (IsByWhitePixels()) {
        ConfigureAutomaticImage();
    } else {
        const ControlArea area =
            change(m_device.autoContrast, &Record::BrightnessAoiLeft, &Record::BrightnessAoiTop,
                   &Record::BrightnessAoiWidth, &Record::BrightnessAoiHeight);
        Insist([&] { return m_sensor->SetAoiExt(area.x, area.y, area.width, area.height); });
    }
    change(m_device.autoWhiteBalance, &Record::AutoWbAoiLeft, &Record::AutoWbAoiTop, &Record::AutoWbAoiWidth,
           &Record::AutoWbAoiHeight);
}

// ---- Shutter and features

void ParameterApplier::SetShutter()
{
    const auto mode = Get(&Record::ShutterMode);
    if (!mode)
        return;
    // Has to be asked before either branch switches line scan, since the answer decides afterwards
    // whether exposure and black level are set again.
    const bool wasLineScan = Ask(VY_DEVICE_FEATURE_GET_LINE_SCAN) == feature::LineScan;
    if (*mode == feature::LineScan) {
        StartLineScan();
    } else {
        Send(VY_DEVICE_FEATURE_SET_LINE_SCAN, 0);
        Send(VY_DEVICE_FEATURE_SET_SHUTTER, *mode);
        if (wasLineScan)
            SetExposure();
    }
    if (wasLineScan || m_sensor.Traits().blackLevelFollowsShutter)
        SetBlackLevel();
}

void ParameterApplier::StartLineScan()
{
    // HasSavedExposure is also true when the record has no exposure, so the value used here is
    // above 0. Line scan goes off while the exposure is set and on again after it; the row comes
    // last.
    if (!HasSavedExposure()) {
        Send(VY_DEVICE_FEATURE_SET_LINE_SCAN, 0);
        ExposeForLineScan(m_sensor, m_record.Exposure);
    }
    Send(VY_DEVICE_FEATURE_SET_LINE_SCAN, feature::LineScan);
    Send(VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW, m_record.LinescanNumber);
}

void ParameterApplier::SetFeatures()
{
    ForEachFeature(m_record, [this](uint32_t command, uint32_t value) { Send(command, value); });
    With(&Record::LscModel, [&](uint32_t model) {
        // The model is the number of a bit: 3 sends 8. The mask keeps the shift below 32, beyond
        // which its result would be undefined.
        Send(&CSensorBase::ColorTemperatureCommand, VY_COLOR_TEMPERATURE_SET_PRESET, 1u << (model & 31));
    });
}

void ParameterApplier::SetTransfer()
{
    CDrvQueueMgr& link = m_device.link;
    if (!link.board.HasTransferControl())
        return;
    const auto set = [&](uint32_t command, uint32_t Record::*member) {
        With(member,
             [&](uint32_t us) { Insist([&] { return link.Transfer(command, &us, sizeof us); }, kFailure); });
    };
    set(VY_TRANSFER_SET_DELAY, &Record::ImageDelayUs);
    set(VY_TRANSFER_SET_INTERVAL, &Record::PacketIntervalUs);
}

// The limits of these values depended on what has been set in between.
void ParameterApplier::SetMergedAreasAgain()
{
    if (!(m_features & feature::Merge))
        return;
    SetMergedBands();
    if (m_sensor.AreAreasMerged() == 1)
        SetExposure();
}

void ParameterApplier::SetKneepoints()
{
    uint32_t current = 0;
    const auto mode = Get(&Record::KneepointHdrMode);
    // Reading the mode only serves to find out whether the sensor has one; the value itself is not
    // used.
    if (!mode || m_sensor->GetHdrMode(&current) != kSuccess)
        return;
    // Tried in the present colour mode first. After a refusal InRawMode makes the second attempt
    // and brings the colour mode back.
    if (m_sensor.EnableHdr(*mode) != kSuccess)
        InRawMode([&] { Insist([&] { return m_sensor.EnableHdr(*mode); }); });
    VY_KNEEPOINTS points{};
    const auto add = [&](double time, double level) {
        // Points are packed: if only the second is filled, it takes the first place and the count
        // is 1. One value above 0 is enough to make a point, and with none the empty list is sent
        // all the same.
        if (time > 0 || level > 0)
            points.points[points.count++] = {time, level};
    };
    add(m_record.Kneepoint1ResetTime, m_record.Kneepoint1ResetLevel);
    add(m_record.Kneepoint2ResetTime, m_record.Kneepoint2ResetLevel);
    Insist([&] { return m_sensor.SetHdrKneepoints(points); });
}
