// The colour mode of an open camera: what the sensor sends for it, and the settings that go with it.
#include "base/errors.h"
#include "camera/feature_bits.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_white_balance.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/functions/functions.h"
#include "device/sensor/sensor_base.h"
#include "device/watched_stream.h"
#include "img/color_mode_groups.h"
#include "img/color_modes.h"
#include "img/pixel_types.h"
#include "oslib/one_of.h"
#include "platform/desktop.h"
#include "renderer/color_correction.h"

#include <array>
#include <tuple>
#include <utility>

namespace {

// The engine has one mode for all colour modes; converters that aren't its own leave it.
void UseBayerModeOf(uint32_t converter, renderer::CEngine& conversion)
{
    if (IsOneOf(converter, {VY_CONVERTER_MONO, VY_CONVERTER_BAYER_SIMPLE, kUnconvertedSimple}))
        conversion.SetBayerConversionMode(VY_BAYER_SIMPLE);
    else if (IsOneOf(converter, {VY_CONVERTER_BAYER_BEST, kUnconvertedBest}))
        conversion.SetBayerConversionMode(VY_BAYER_BEST);
    else if (converter == VY_CONVERTER_BAYER_NEAREST)
        conversion.SetBayerConversionMode(VY_BAYER_NEAREST);
}

// Settings that depend on the conversion, kept across its change.
class ConversionSettings
{
public:
    // Has to be made before the converter changes, as it reads the areas and the correction that
    // Apply() sets again afterwards. Both callers pass whether a gamma is kept, that is, whether
    // the second-order correction is on; the mode that the conversion reports isn't used then.
    explicit ConversionSettings(CDevice& device, bool linearLut) : m_device(device)
    {
        m_white = device.autoWhiteBalance.GetAoi();
        m_brightness = device.autoContrast.GetAoi();
        const CColorCorrection& correction = device.conversion.ColorCorrection();
        constexpr int32_t kLinearLutMode = 64;
        m_correction = linearLut ? kLinearLutMode : static_cast<int32_t>(correction.GetApiMode());
        m_factor = correction.GetFactor();
    }

    // The first step that fails ends it, and its code is returned; what was set before that stays
    // set.
    int Apply(uint32_t converter)
    {
        return Guarded([&] {
            Check(m_device.autoWhiteBalance.SetAoi(m_white.x, m_white.y, m_white.width, m_white.height));
            Check(m_device.autoContrast.SetAoi(m_brightness.x, m_brightness.y, m_brightness.width,
                                               m_brightness.height));
            if (m_device.IsColorCamera())
                Check(m_device.SetColorCorrection(m_correction, &m_factor));
            CSensorBase& sensor = m_device.sensor;
            if (sensor.Traits().timingFollowsFormat) {
                // The format goes first, because the timing of these sensors depends on it; the
                // frame rate is then applied anew.
                Check(sensor->SetOutputFormat(m_device.link.colorMode, converter));
                sensor.ApplyTiming(sensor.GetFrameRate());
            }
        });
    }

private:
    CDevice& m_device;
    ControlArea m_white, m_brightness;
    int32_t m_correction = 0;
    double m_factor = 0;
};

// After a failed change such a sensor would go on with what it had already taken.
void ReturnTiming(CSensorBase& sensor, uint32_t colorMode, uint32_t converter, double rate)
{
    if (!sensor.Traits().timingFollowsFormat)
        return;
    std::ignore = sensor.SetColorModeHook(colorMode); // the change has told its failure already
    std::ignore = sensor.ApplyColorModeToSensor(colorMode, converter);
    sensor.ApplyTiming(rate); // the other may have been slower
}

// The third set decides alone; otherwise the infrared filter does. A newer filter gives set 1 to a
// sensor of the first set and set 3 to another, no filter gives no correction, and any other
// filter gives set 1. InitColorCorrection() still compares the answer with what the sensor offers.
uint32_t FirstCorrection(ColorSet set, uint16_t filter)
{
    if (set == ColorSet::Third)
        return VY_COLOR_CORRECTION_SET_3;
    if (filter == infrared_filter::kNewer)
        return set == ColorSet::First ? VY_COLOR_CORRECTION_SET_1 : VY_COLOR_CORRECTION_SET_3;
    return filter == infrared_filter::kNone ? VY_COLOR_CORRECTION_OFF : VY_COLOR_CORRECTION_SET_1;
}

// What the sensor can send for a colour mode, best first: rows of the table of pixel types.
std::vector<uint32_t> TypesFor(int32_t colorMode, bool bayer, bool byCamera)
{
    using namespace img;
    const auto mode = static_cast<uint16_t>(colorMode);
    const Samples samples = SamplesOf(mode);
    std::vector<uint32_t> rows;
    uint32_t exact = 0;
    // An exact match is of use only when the camera converts; otherwise the host needs raw
    // samples, which the rows below ask for.
    if (byCamera && samples != Samples::Uyvy && samples != Samples::None &&
        PixelTypeIndexOfColorMode(mode, bayer, &exact))
        rows.push_back(exact);
    const uint32_t bits = SourceBits(mode);
    // On a Bayer sensor a mode with 12 source bits gives BayerRG12, then BayerRG10; one with 10
    // gives only BayerRG10, and one with 8 only BayerRG8. So a deep mode doesn't fall back to 8
    // bits.
    if (bits >= 12)
        rows.push_back(bayer ? BayerRG12 : Raw12);
    if (bits >= 10) // also in place of 12, which some sensors don't have
        rows.push_back(bayer ? BayerRG10 : Raw10);
    else
        rows.push_back(bayer ? BayerRG8 : Raw8);
    return rows;
}

// It can't work in some modes, and measures only whole images in others.
void LimitWhiteBalance(CAutoWBCtrl& control, int32_t colorMode)
{
    if (!IsAwbColorMode(colorMode))
        control.EnableNoThrow(VY_WB_OFF);
    else if (!IsAwbColorModeSupported(colorMode))
        control.SetAoi(0, 0, 0, 0);
}

// Most sensors have no say in it, and of a watched camera its host decides.
void ChangeSensorPixelType(CDevice& device, int32_t colorMode, uint32_t converter)
{
    const int code = device.ChooseSensorPixelType(colorMode, converter);
    if (!IsOneOf(code, {kNotSupported, kNotSupportedByCamera}) && !device.link.board.IsMulticast())
        Check(code);
}

}

// The flag for packed transfer is put back in, so that the value can be given to SetColorMode()
// again without loss, as remembering and restoring a mode do.
int32_t CDevice::GetColorMode() const
{
    return static_cast<int32_t>(link.colorMode) | (link.packsTenBits ? VY_CM_PACKED_TRANSFER : 0);
}

// Two special values only ask, and are answered with the mode or its bits instead of a result
// code. Any other value changes sensor, conversion and capture format together, or tries to return
// to the old mode when a step fails. Force is set by the functions that serve a display: without
// it a DirectDraw display keeps its mode and the call still reports success.
int CDevice::SetColorMode(int32_t wanted, uint32_t force)
{
    if (wanted == VY_GET_COLOR_MODE)
        return GetColorMode();
    if (wanted == VY_GET_BITS_PER_PIXEL) {
        uint8_t bits = 0;
        return BitsPerPixelOfColorMode(static_cast<uint16_t>(link.colorMode), &bits) ? bits : 255;
    }
    if ((capture.GetDisplayMode() & kDirectDrawDisplay) && !force)
        return kSuccess;
    if (link.GetStandbyState())
        return kStandby;
    const int32_t mode = wanted & ~VY_CM_PACKED_TRANSFER;
    if (!img::IsColorMode(mode))
        return kInvalidParameter;

    uint32_t running = 0;
    if (link.IsCapturing(&running) && running)
        return kCaptureRunning;
    if (const int code = FollowStream(*this); code != kSuccess)
        return code;

    const auto old = static_cast<int32_t>(link.colorMode);
    // Noted now, because a failed change may leave another rate in the settings by the time
    // ReturnTiming() needs it.
    const double rate = sensor.settings.frameRate;
    uint32_t supported, standard, oldConverter, converter;
    if (int result = link.GetConverterInfo(old, &supported, &oldConverter, &standard))
        return result;
    if (int result = link.GetConverterInfo(mode, &supported, &converter, &standard))
        return result;
    const bool bothByCamera = oldConverter == VY_CONVERTER_CAMERA && converter == VY_CONVERTER_CAMERA;
    // With the camera converting before and after, the converter stays the same, yet a change
    // between raw and finished images still moves the work. The settings are kept across that as
    // well.
    const bool rawChanges = camera::IsSensorRawMode(old) != camera::IsSensorRawMode(mode);

    // Packing needs the flag in the wanted mode, a ten-bit mode and a link that can do it. If one
    // is missing, the flag is dropped without an error, and GetColorMode() then answers without
    // it.
    const bool packs = mode != wanted && camera::IsTenBitMode(mode) && link.CanPackTenBits();
    const bool packed = link.packsTenBits.exchange(packs);
    int result = Guarded([&] {
        std::optional<ConversionSettings> kept;
        if (oldConverter != converter || (bothByCamera && rawChanges))
            kept.emplace(*this, m_keptGamma.has_value());
        // The order counts: the sensor's pixel type and the direct flag come before the kept
        // settings, since putting the colour correction back depends on who corrects.
        ChangeSensorPixelType(*this, mode, converter);
        Check(sensor.SetColorModeHook(mode));
        link.UpdateDirectFlag(mode); // decides who corrects the colours
        if (kept)
            Check(kept->Apply(converter));
        ApplyGamma();
        Check(sensor.ApplyColorModeToSensor(mode, converter));
        Check(sensor.ForwardColorModeToCamera(mode, converter));
        // Comes last, so that a failure in a step above leaves the engine with the Bayer mode of
        // the old converter.
        if (converter != oldConverter)
            UseBayerModeOf(converter, conversion);
    });
    if (result != kSuccess) {
        link.packsTenBits = packed;
        std::ignore = ChooseSensorPixelType(old, oldConverter); // the first failure counts
        ReturnTiming(sensor, static_cast<uint32_t>(old), oldConverter, rate);
    }
    // Done after a failure too, with the old mode, so that the capture format agrees with what the
    // sensor was returned to.
    int updated = UpdateCaptureFormat(result == kSuccess ? mode : old);
    if (sensor.Traits().capabilitiesFollowSize) {
        int read = link.ReadCapabilities();
        // One failed read is tried again, and only the second answer counts. A failure of the
        // capture format goes before it in the result.
        if (read != kSuccess)
            read = link.ReadCapabilities();
        updated = updated != kSuccess ? updated : read;
    }
    std::ignore = UpdateHotPixelGeometry(); // the mode is set
    // The remembered mode and the limits of the white balance change only when both sensor and
    // capture format have taken the mode.
    if (result == kSuccess && updated == kSuccess) {
        displacedColorMode.reset();
        if (!force)
            m_rememberedColorMode = -1; // no display may bring back what the application has replaced
        LimitWhiteBalance(autoWhiteBalance, mode);
    }
    return result == kSuccess ? updated : result;
}

// While a display has its own mode in the camera, this is still the one that the application chose
// and will get back.
int32_t CDevice::GetApplicationsColorMode() const
{
    return m_rememberedColorMode >= 0 ? m_rememberedColorMode : GetColorMode();
}

// Without a display's mode in the way it is set at once. Otherwise it only replaces the remembered
// mode, and RestoreColorMode() sets it later; the camera is given its present mode again.
int CDevice::SetApplicationsColorMode(int32_t mode)
{
    if (m_rememberedColorMode < 0)
        return SetColorMode(mode, 1);
    // Checked now, so that the caller learns of a mode that the camera refuses here and not when
    // the display ends.
    if (const int code = link.CheckColorMode(mode & ~VY_CM_PACKED_TRANSFER); code != kSuccess)
        return code;
    m_rememberedColorMode = mode;
    return SetColorMode(GetColorMode(), 1); // the sensor may have started anew
}

// Sets only the depth of the sensor's link for a mode, not the mode itself. Sensors whose link
// needs a start are restarted with the new depth; others get it by a command, if they have one.
int CDevice::SetSensorColorMode(int32_t colorMode)
{
    const int32_t mode = colorMode & ~VY_CM_PACKED_TRANSFER;
    if (link.GetStandbyState())
        return kStandby;
    uint32_t running = 0;
    if (link.IsCapturing(&running) && running)
        return kCaptureRunning;
    if (int result = link.CheckColorMode(mode)) // it will be refused, and clock and rate have to stay
        return result;

    // Depth of the sensor's link, as VY_DEVICE_FEATURE_SET_BIT_DEPTH has it
    const uint32_t depth = camera::IsDeepMode(mode) || link.IsDirectColorMode(mode) ? 4 : 2;

    uint32_t clock = 0;
    if (sensor.Traits().linkNeedsStart) {
        // A restart is spared when the depth is already right.
        if (sensor.settings.outputMode == depth)
            return kSuccess;
        // Put into the settings before the restart, which isn't given the depth as an argument.
        // The old value is kept for the second restart after a failure.
        const uint32_t before = std::exchange(sensor.settings.outputMode, depth);
        const int result = RestartSensor(FitToLink::Yes);
        if (result != kSuccess) { // a lost request: the sensor has to run, and can be asked again
            sensor.settings.outputMode = before;
            std::ignore = RestartSensor(FitToLink::Yes);
        }
        return result;
    }
    uint32_t features = 0;
    // A sensor that can't be asked, or has no choice of depth, counts as success: there is nothing
    // to set.
    if (sensor.DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &features, sizeof features) != kSuccess ||
        !(features & camera::feature::BitDepth) || sensor.Family() == SensorFamily::Aptina)
        return kSuccess; // the latter's is chosen by hand, as 12 bits limit its clock
    uint32_t wanted = depth;
    if (int result = sensor.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_BIT_DEPTH, &wanted, sizeof wanted))
        return result;
    // Read after the depth has changed and then set again, so that the clock is fitted to the new
    // limits.
    if (int result = sensor.GetDeviceClockFrequency(&clock))
        return result;
    return sensor.SetPixelClock(clock); // its limits depend on the load of the link
}

// Without the DirectDraw bit the display has ended, and the application's mode comes back. With
// it, mono goes before Bayer, and the depth of the desktop decides only if neither is asked for.
int CDevice::SetColorModeFromDesktop(uint32_t displayMode)
{
    if (!(displayMode & kDirectDrawDisplay))
        return RestoreColorMode();
    int32_t mode = -1;
    if (displayMode & kMonoDisplay)
        mode = VY_CM_MONO8;
    else if (displayMode & kBayerDisplay)
        mode = VY_CM_SENSOR_RAW8;
    else
        switch (platform::Desktop::Get()->BitsPerPixel()) {
        // 15 and 16 bits need different modes: five bits for each colour, or six for green.
        case 15:
            mode = VY_CM_BGR5_PACKED;
            break;
        case 16:
            mode = VY_CM_BGR565_PACKED;
            break;
        case 24:
            mode = VY_CM_BGR8_PACKED;
            break;
        case 32:
            mode = VY_CM_BGRA8_PACKED;
            break;
        default:
            // Leaves before RememberColorMode(), so an unknown depth changes neither the camera
            // nor what is remembered.
            return kFailure;
        }
    RememberColorMode();
    return SetColorMode(mode, 1);
}

// Bayer goes before mono here, other than in SetColorModeFromDesktop(): with both bits set,
// 0x1800, this chooses UYVY from Bayer, the other one the 8-bit mono mode.
int CDevice::SetColorModeForDisplayMode(uint32_t displayMode)
{
    if (!(displayMode & kOverlayDisplay))
        return RestoreColorMode();
    constexpr uint32_t kUyvyDisplay = 0x4000;
    const int32_t mode = displayMode & kBayerDisplay  ? int32_t{VY_SET_CM_UYVY_BAYER}
                         : displayMode & kMonoDisplay ? int32_t{VY_SET_CM_UYVY_MONO}
                         : displayMode & kUyvyDisplay ? VY_CM_CBYCRY_PACKED
                                                      : VY_CM_UYVY_PACKED;
    RememberColorMode();
    return SetColorMode(mode, 1);
}

void CDevice::RememberColorMode()
{
    // Only the first display stores the mode. If another follows without a return in between,
    // GetColorMode() would give the mode of the former display, not the application's.
    if (m_rememberedColorMode < 0)
        m_rememberedColorMode = GetColorMode();
}

// None is remembered unless a display has changed it, or has tried to. While the camera is away, the display
// stays, and takes another call to end. But it also ends when its camera no longer takes the mode.
int CDevice::RestoreColorMode()
{
    const int code = m_rememberedColorMode < 0 ? kSuccess : SetColorMode(m_rememberedColorMode, 1);
    const bool isFinal = IsOneOf(code, {kSuccess, kInvalidParameter, kNotSupported, kNotSupportedByCamera});
    // In standby, for example, the mode stays remembered while the DirectDraw bit is set, and a
    // later call can try again. Without that bit it is forgotten whatever the result, as
    // SetColorMode() doesn't clear it when forced.
    if (isFinal || !(capture.GetDisplayMode() & kDirectDrawDisplay))
        m_rememberedColorMode = -1;
    return code;
}

// Chooses the converter for one mode, or with 65535 for all. Sensor and conversion are touched
// only if the current mode is among them; for another mode the choice is stored in the link.
int CDevice::SetColorConverter(int32_t colorMode, uint32_t converterMode)
{
    constexpr int32_t kAllModes = 65535;
    uint32_t running = 0;
    if (link.IsCapturing(&running) && running)
        return kCaptureRunning;
    const auto current = static_cast<int32_t>(link.colorMode);
    uint32_t supported, selected, standard;
    if (int result = link.GetConverterInfo(current, &supported, &selected, &standard))
        return result;

    const bool isCurrent = colorMode == current || colorMode == kAllModes;
    // Selected is read anew after the change, so the old converter needs a copy for the way back.
    const uint32_t before = selected;
    const double rate = sensor.settings.frameRate;
    const int result = Guarded([&] {
        std::optional<ConversionSettings> kept;
        if (isCurrent && selected != converterMode)
            kept.emplace(*this, m_keptGamma.has_value());
        Check(link.SetConverter(colorMode, converterMode));
        // Of all modes, those that lack the converter have kept theirs.
        Check(link.GetConverterInfo(current, &supported, &selected, &standard));
        if (isCurrent)
            UseBayerModeOf(selected, conversion);
        if (kept) {
            Check(kept->Apply(selected));
            Check(sensor.SetColorModeHook(current));
            ChangeSensorPixelType(*this, current, selected);
            Check(sensor.ApplyColorModeToSensor(current, selected));
            Check(sensor.ForwardColorModeToCamera(current, selected));
        }
        ApplyGamma();
    });
    if (result != kSuccess && isCurrent) {                // the sensor still sends what it sent
        std::ignore = link.SetConverter(current, before); // the first failure counts
        UseBayerModeOf(before, conversion);
        std::ignore = ChooseSensorPixelType(current, before);
        ReturnTiming(sensor, static_cast<uint32_t>(current), before, rate);
    }
    return result;
}

// Takes the first row of TypesFor() that the sensor has in its mask. If applying that one fails,
// its code is returned and no further row is tried. Cameras on GigE answer that it isn't
// supported, which ChangeSensorPixelType() lets pass.
int CDevice::ChooseSensorPixelType(int32_t colorMode, uint32_t converter)
{
    if (link.board.IsGigE())
        return kNotSupported;
    SensorInfoRecord info{};
    uint64_t available = 0;
    if (int result = sensor.GetSensorInfo(&info))
        return result;
    if (int result = sensor.GetPixelTypes(&available))
        return result;
    const bool bayer = info.colour == VY_SENSOR_BAYER || info.colour == VY_SENSOR_YCBCR;
    for (uint32_t row : TypesFor(colorMode, bayer, converter == VY_CONVERTER_CAMERA)) {
        uint32_t contained = 0;
        if (PixelTypeIndexInMask(row, available, &contained) && contained)
            return sensor.ApplyPixelFormat(PixelTypeOfIndex(row));
    }
    return kNotSupported;
}

// ---- colour correction

// The second-order correction needs linear samples: the conversion takes over the gamma, and applies it last.
// Only of images that the camera has finished, the lookup table still has it.
void CDevice::ApplyGamma()
{
    // With a kept gamma of 2.2 the table gets 2.2 if the camera finishes the images or the mode is
    // raw from the sensor, else 1.0. With none kept the table's own value stays. If the value
    // stays or is refused, the table is applied as it is.
    const auto lut = sensor.GetLut();
    const double now = lut->GetGamma();
    const bool isFinished = link.ConvertsInCamera() || camera::IsSensorRawMode(link.colorMode);
    const double wanted = !m_keptGamma ? now : isFinished ? *m_keptGamma : 1.0;
    if (wanted == now || lut->SetGamma(wanted) != kSuccess)
        lut->Apply();
}

void CDevice::SwitchSecondOrderCorrection(bool on)
{
    // An optional with a value means that the second-order correction is on, so asking for the
    // present state does nothing and doesn't disturb live images.
    if (on == m_keptGamma.has_value())
        return;
    PausedLive paused(this);
    paused.Pause();
    const auto lut = sensor.GetLut();
    if (on) {
        // The ordinary correction is switched off first. The gamma then has to be read before
        // ApplyGamma(), which may set the table to 1.0.
        Check(capture.ApplyColorCorrection(0, nullptr));
        m_keptGamma = lut->GetGamma();
        ApplyGamma();
    } else {
        // Empties the kept gamma and gives its value back to the table in one step.
        lut->SetGamma(*std::exchange(m_keptGamma, std::nullopt));
    }
    // The conversion is told the gamma to apply, or 0 when there is none.
    conversion.SetSecondOrderCorrection(m_keptGamma.value_or(0));
}

double CDevice::GetGamma() const
{
    // The table may stand at 1.0 while the conversion applies the gamma, so the kept value is the
    // one to report.
    return m_keptGamma.value_or(sensor.GetLut()->GetGamma());
}

int CDevice::SetGamma(double gamma)
{
    constexpr double kLowest = 0.01, kHighest = 10;
    // Written as a negation so that NaN is refused too: every comparison with it is false.
    if (!(gamma >= kLowest && gamma <= kHighest)) // images would be black or white
        return kInvalidParameter;
    if (!m_keptGamma)
        return sensor.GetLut()->SetGamma(gamma);
    m_keptGamma = gamma;
    ApplyGamma();
    conversion.SetSecondOrderCorrection(gamma);
    return kSuccess;
}

// The second-order correction and the ordinary ones exclude each other: choosing one ends the
// other, and the factor is used only by the ordinary ones. Loading leaves that choice alone and
// only passes its request to the capture engine.
int CDevice::SetColorCorrection(int32_t mode, const double* factor)
{
    const bool isSecondOrder = (mode & ~VY_COLOR_CORRECTION_WITH_FACTOR) == VY_COLOR_CORRECTION_SECOND_ORDER;
    const bool onlyLoads = mode == VY_COLOR_CORRECTION_LOAD; // what is on stays on
    return Guarded([&] {
        if (!onlyLoads)
            SwitchSecondOrderCorrection(isSecondOrder);
        if (!isSecondOrder)
            Check(capture.ApplyColorCorrection(mode, factor));
    });
}

int CDevice::ReapplyColorCorrection()
{
    return capture.ReapplyColorCorrection();
}

// Gives the conversion the sensor's correction sets and switches on the one that suits set and
// infrared filter. Without the revision, which names the filter, nothing is set up.
int CDevice::InitColorCorrection()
{
    std::array<ColorCorrectionSet, 3> sets{};
    uint32_t modes = 0;
    sensor.GetColorCorrectionMatrix(&modes, sets);
    VY_REVISION_INFO revision{};
    int result = functions.GetRevisionInfo(&revision, false, m_deviceId);

    const uint16_t filter = revision.filter;
    const uint32_t mode = FirstCorrection(TraitsOf(ReportedSensorId()).colorSet, filter);
    if (result != kSuccess)
        return result;

    result = conversion.ColorCorrection().Init(filter, modes, mode, sets);
    // A sensor that has corrections, but not the chosen one, is left without a change of mode, and
    // this counts as success.
    if (modes != 0 && mode != 0 && !(modes & mode))
        return kSuccess;
    // Modes of 0 make this 0 whatever the filter suggests, so a sensor without sets is given no
    // correction.
    return result == kSuccess ? SetColorCorrection(static_cast<int32_t>(modes & mode), nullptr) : result;
}
