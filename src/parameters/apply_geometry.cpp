// Applying parameters: what the sensor reads out, when, and in which colour mode.
#include "base/errors.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device_support.h"
#include "device/digital_io.h"
#include "img/color_mode_groups.h"
#include "img/pixel_types.h"
#include "parameters/apply.h"
#include "parameters/parameter_file.h"

#include <algorithm>
#include <cmath>
#include <tuple>

using namespace parameters;

void ParameterApplier::SelectTriggerInput()
{
    Check(m_device.link.SetTriggerInput(1));
}

void ParameterApplier::MergeAreas()
{
    const auto mode = Get(&Record::VerticalAoiMergeMode);
    if (!mode || !(m_features & feature::Merge))
        return;
    if (*mode == 0) {
        if (Ask(VY_DEVICE_FEATURE_GET_MERGE) != 0) // switching it restarts sensors
            SeparateAreas();
        return;
    }
    int prepared = kSuccess;
    Insist([&] { return prepared = MergeAreasBy(*mode); });
    if (prepared == kSuccess) {
        Send(VY_DEVICE_FEATURE_SET_MERGE, *mode);
        if (Ask(VY_DEVICE_FEATURE_GET_MERGE) == 0) // it is refused, but the sensor has started for it
            SeparateAreas();
        Insist([&] { return m_sensor.SetPixelClock(m_sensor.GetDefaultPixelClock()); });
    }
}

void ParameterApplier::SetMergedBands()
{
    const MergedBands bands{.position = Get(&Record::VerticalAoiMergePosition),
                            .height = Get(&Record::VerticalAoiMergeHeight),
                            .secondPosition = Get(&Record::VerticalAoiMergeAdditionalPosition)};
    Insist([&] { return m_sensor.SetMergedBands(bands); });
}

void ParameterApplier::SeparateAreas()
{
    SetMergedBands();
    Insist([&] { return m_sensor.ShowWholeSensorAgain(); });
    Send(VY_DEVICE_FEATURE_SET_MERGE, 0);
    if (m_sensor.Traits().separatingNeedsStart)
        Insist([&] { return m_device.RestartSensor(FitToLink::No); });
}

// Some modes take the trigger from GPIO 1 or 2, which then has to be an input.
int ParameterApplier::MergeAreasBy(uint32_t mode)
{
    const int triggered = ApplyTriggerModeFromRecord(m_device, m_record);
    m_sensor.SetMostMergedLines();
    if (m_sensor.Traits().mergingNeedsStart)
        Insist([&] { return m_device.RestartSensor(FitToLink::No); });
    if (mode < 3 || mode > 6)
        return triggered;
    const uint32_t gpio = mode <= 4 ? 1 : 2;
    uint32_t directions = 0;
    const int code = m_device.io.GetGpioDirection(CDigitalIO::kPins, &directions);
    return code != kSuccess
               ? code
               : m_device.io.SetGpioDirection(CDigitalIO::kPins, static_cast<uint8_t>(directions & ~gpio));
}

void ParameterApplier::SetBlackReference()
{
    if (m_features & feature::BlackReference)
        SendIfGiven(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, &Record::BlackReferenceMode);
}

void ParameterApplier::SetClockRange()
{
    With(&Record::ExtendedPixelClockRange, [this](uint32_t range) { UseClockRange(range); });
}

void ParameterApplier::UseClockRange(uint32_t range)
{
    if (!(m_features & feature::WideClock) || range == Ask(VY_DEVICE_FEATURE_GET_WIDE_CLOCK))
        return;
    m_sensor->BeginClockRange(range == 1);
    if (!m_sensor.Traits().clockRangeNeedsStart || m_device.RestartSensor(FitToLink::No) == kSuccess)
        Send(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, range);
    m_sensor->EndClockRange();
}

// 2 or 4 are depths of the sensor's link; 0 lets the colour mode decide. So it does without any, as in the
// camera's smaller set, unless a depth was chosen.
void ParameterApplier::SetBitDepth()
{
    SensorSettings& settings = m_sensor.settings;
    auto depth = Get(&Record::SensorBitDepth);
    if (!depth && settings.outputModeAutomatic)
        depth = 0;
    const auto colorMode = Get(&Record::ColorMode);
    const bool needsStart = m_sensor.Traits().linkNeedsStart;
    if (depth && (needsStart || m_features & feature::BitDepth)) {
        if (*depth == 2 || *depth == 4) {
            settings.outputModeAutomatic = false;
            if (needsStart) {
                settings.outputMode = *depth;
                Insist([&] { return m_device.RestartSensor(FitToLink::Yes); });
            } else {
                Send(VY_DEVICE_FEATURE_SET_BIT_DEPTH, *depth);
            }
        } else if (*depth == 0 && colorMode) {
            settings.outputModeAutomatic = true;
            Insist([&] { return m_device.SetSensorColorMode(*colorMode); });
        }
    }
    With(&Record::DualExposureRatio,
         [&](uint32_t percent) { Insist([&] { return m_sensor.SetDualExposure(percent); }); });
}

void ParameterApplier::SetFpnAndRawLut()
{
    if (m_sensor->CanCorrectFpn())
        With(&Record::FpnCorrectionMode,
             [&](uint32_t on) { Insist([&] { return m_sensor->SetFpnCorrection(on); }); });
    Send(VY_DEVICE_FEATURE_SET_RAW_LUT, m_record.AllowRawWithLut); // 0 when the record has none
}

void ParameterApplier::ResetLineAreas()
{
    if (m_sensor.GetAoiModeFlag() && m_sensor->ResetMultiAoi() == kSuccess)
        Insist([&] {
            return m_device.ApplyImageAoi(0, 0, m_sensor.GetAoiWidthMax(), m_sensor.GetAoiHeightMax(), 0);
        });
}

void ParameterApplier::SetScenePreset()
{
    if (Ask(&CSensorBase::ScenePreset, VY_SCENE_PRESET_CAPS))
        SendIfGiven<uint32_t>(&CSensorBase::ScenePreset, VY_SCENE_PRESET_SET, &Record::ScenePreset);
}

void ParameterApplier::PrepareModule()
{
    if (m_sensor.Traits().regulatesAsOne) {
        if (Get(&Record::ColorMode)) // which comes later
            Insist([&] { return m_sensor.SetColorModeHook(VY_SET_CM_RGB24); });
        const auto exposure = Get(&Record::SensorAutoExposure), gain = Get(&Record::SensorAutoGain);
        if (exposure && gain)
            SwitchSensorAutomatic(VY_AUTO_SET_SENSOR_BOTH, *exposure == 1 && *gain == 1);
        With(&Record::SensorDigitalGain, [&](uint32_t gain) {
            std::ignore = m_sensor->SetDigitalGain(gain); // not all have one
        });
    }
    if (m_sensor.Family() == SensorFamily::BlockCamera) {
        constexpr double kNone = 0;
        Send(&CSensorBase::ImageStabilization, VY_IMAGE_STABILIZATION_OFF);
        Insist([&] { return m_sensor->SetExposureCorrection(kNone); });
        Insist([&] { return m_sensor.SetBacklight(&kNone); });
    }
    if (!m_sensor.IsNotBlockCamera()) {
        constexpr int32_t kWidth = 1280, kHeight = 720; // possible with a trigger and without
        if (Get(&Record::Width))
            Insist([&] { return m_device.ApplyImageAoi(0, 0, kWidth, kHeight, 0); });
        if (Get(&Record::TriggerMode)) {
            Insist([&] { return m_device.capture.SetExternalTrigger(VY_TRIGGER_OFF); });
            Insist([&] { return m_sensor.SetTriggerMode(0, 0); });
        }
    }
}

// These modules take many settings only without a trigger, and their largest sizes only with one.
void ParameterApplier::TriggerModule()
{
    if (m_sensor.IsNotBlockCamera() || Get(&Record::TriggerMode).value_or(VY_TRIGGER_OFF) == VY_TRIGGER_OFF)
        return;
    Insist([&] { return ApplyTriggerModeFromRecord(m_device, m_record); });
    PlaceAreaAgain();
    SetAutomaticAreas();
    SetTiming();
}

void ParameterApplier::SetArea()
{
    Rect before;
    m_device.link.GetSensorGeometry(&before);
    const SensorGeometry kept = m_sensor.geometry;
    const bool isReducedAnew =
        Get(&Record::Binning).value_or(kept.binning.mode) != kept.binning.mode ||
        Get(&Record::Subsampling).value_or(kept.subsampling.mode) != kept.subsampling.mode;
    // Other sensors show all of themselves by now. A narrow area at the edge has no place under another
    // binning.
    const bool mayNotFit = isReducedAnew && m_sensor.Traits().changesByItself;
    if (mayNotFit)
        std::ignore = m_sensor.SetImagePos(0, 0);
    if (!ChooseHalvedSize()) {
        With(&Record::Binning, [&](uint32_t mode) {
            if (m_sensor.Traits().binsWithArea)
                StoreModuleBinning(m_device, mode);
            else
                Insist([&] { return m_sensor.ApplyBinning(mode, 0); });
        });
        With(&Record::Subsampling,
             [&](uint32_t mode) { Insist([&] { return m_sensor.ApplySubsampling(mode, 0); }); });
    }
    if (mayNotFit) // the record's area may be refused
        PlaceNear(kept.x, kept.y);
    const auto scalerMode = Get(&Record::ScalerMode);
    const auto scalerFactor = Get(&Record::ScalerFactor);
    if (scalerMode && scalerFactor)
        Insist([&] { return Guarded([&] { Check(m_sensor.SetSensorScaler(*scalerMode, *scalerFactor)); }); });

    PlaceArea(before);
    if (m_sensor.IsNotBlockCamera())
        Insist([&] { return ApplyTriggerModeFromRecord(m_device, m_record); });
}

// In pixels of the sensor.
void ParameterApplier::PlaceNear(double x, double y)
{
    const auto place = [](double wanted, uint32_t most) {
        return static_cast<int32_t>(std::min(static_cast<uint32_t>(wanted), most));
    };
    std::ignore = m_sensor.SetImagePos(place(x / m_sensor.geometry.FactorX(), m_sensor.GetAoiPosXMax()),
                                       place(y / m_sensor.geometry.FactorY(), m_sensor.GetAoiPosYMax()));
}

// The OV5640 has sizes with half of the pixels, which a file tells as binned and subsampled at once: nobody
// can set both. Its other reductions start from the one size that allows them. Answers whether nothing is
// left to reduce.
bool ParameterApplier::ChooseHalvedSize() const
{
    const auto binning = Get(&Record::Binning), subsampling = Get(&Record::Subsampling);
    if (!m_sensor.Traits().hasFixedSizes || !binning || !subsampling)
        return false;
    const bool isHalvedItself = *binning != 0 && *subsampling != 0;
    const auto width = static_cast<uint32_t>(m_record.Width), height = static_cast<uint32_t>(m_record.Height);
    const int code = isHalvedItself ? ShowFixedSize(m_device, {0, 0, width - 1, height - 1}, 0, *subsampling)
                                    : ShowFixedSize(m_device, kSizeToHalve, 0, 0);
    return isHalvedItself && code == kSuccess;
}

// What the record doesn't tell comes from the area that there was.
void ParameterApplier::PlaceArea(const Rect& before)
{
    const int32_t x = Get(&Record::StartX).value_or(before.x0), y = Get(&Record::StartY).value_or(before.y0);
    const auto embeddedLines = static_cast<int32_t>(m_device.link.embeddedLines); // no part of the record
    const int32_t width = Get(&Record::Width).value_or(before.width());
    const int32_t height = Get(&Record::Height).value_or(before.height() - embeddedLines);

    const bool isRendered = m_device.capture.GetDisplayMode() & kRendererDisplay;
    const renderer::CEngine& conversion = m_device.conversion;
    const auto place = [&](int32_t position, std::optional<uint8_t> wanted, bool current) {
        const bool isAbsolute = !isRendered && (wanted ? *wanted != 0 : current);
        return isAbsolute ? position | VY_AOI_ABSOLUTE : position;
    };
    const auto fit = [](int32_t size, int32_t position, uint32_t most) {
        return static_cast<int32_t>(std::min<int64_t>(size, int64_t{most} - (position & ~VY_AOI_ABSOLUTE)));
    };
    Insist([&] {
        return m_device.ApplyImageAoi(place(x, Get(&Record::StartXAbsolute), conversion.aoiXAbsolute),
                                      place(y, Get(&Record::StartYAbsolute), conversion.aoiYAbsolute),
                                      fit(width, x, m_sensor.geometry.maxWidth),
                                      fit(height, y, m_sensor.geometry.maxHeight) + embeddedLines, 0);
    });
}

// Some colour modes need more rows than others.
void ParameterApplier::PlaceAreaAgain()
{
    Rect now;
    m_device.link.GetSensorGeometry(&now);
    const uint32_t least = m_sensor.GetAoiHeightMin(m_sensor.GetSubsamplingMode(), m_sensor.GetBinningMode());
    const auto height = Get(&Record::Height);
    if (height && *height < static_cast<int32_t>(least))
        InRawMode([&] { PlaceArea(now); });
    else
        PlaceArea(now);
}

// For what colour cameras take in these modes only, but keep in the others.
void ParameterApplier::InRawMode(const std::function<void()>& set)
{
    if (!m_device.IsColorCamera() || camera::IsSensorRawMode(m_device.link.colorMode))
        return set();
    const int32_t mode = m_device.GetColorMode();
    const bool balances = m_device.autoWhiteBalance.IsEnabled(); // which raw modes end
    Insist([&] { return m_device.SetColorMode(VY_CM_SENSOR_RAW8, 1); });
    set();
    Insist([&] { return m_device.SetColorMode(mode, 1); });
    if (balances)
        m_device.autoWhiteBalance.EnableNoThrow(VY_WB_ON);
}

void ParameterApplier::SetLongExposure()
{
    uint32_t supported = 0;
    if (m_sensor->GetLongExposureSupport(&supported) == kSuccess && supported == 1)
        With(&Record::LongExposure,
             [&](uint32_t on) { Insist([&] { return m_sensor.SetLongExposure(on); }); });
    // A limit of the settings before ends; KeepTiming finds that of these.
    if (Get(&Record::LongExposure) == 1 && Get(&Record::FrameRate))
        Insist([&] { return m_sensor.SetLongExposureRate(0); });
    if (m_features & feature::SourceGain) // switching that has changed it
        SendIfGiven(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, &Record::SensorSourceGain);
}

void ParameterApplier::StopAutomaticExposure()
{
    m_device.autoContrast.Enable(CAutoContrastCtrl::FrameRate, false);
    m_device.autoContrast.Enable(CAutoContrastCtrl::Exposure, false);
    m_device.controls.GetAutoImageController().SetMode(0);
}

void ParameterApplier::SetColorMode()
{
    With(&Record::ColorMode, [&](uint32_t mode) {
        Insist([&] { return m_device.SetApplicationsColorMode(static_cast<int32_t>(mode)); });
    });
}

void ParameterApplier::SetTiming()
{
    // A sensor that ends its own control goes on with the rate and exposure that it had reached.
    if (Get(&Record::SensorAutoFrameRate) == 0)
        SwitchSensorAutomatic(VY_AUTO_SET_SENSOR_RATE, false);
    if (Get(&Record::SensorAutoExposure) == 0)
        SwitchSensorAutomatic(VY_AUTO_SET_SENSOR_EXPOSURE, false);
    With(&Record::PixelClock, [this](uint32_t clock) { SetPixelClock(clock); });
    With(&Record::FrameRate, [&](double rate) { m_device.capture.SetFrameRate(SetSavedFrameRate(rate)); });
    if (Get(&Record::AutoExposure) == 0)
        m_device.autoContrast.Enable(CAutoContrastCtrl::Exposure, false);
    SetExposure();
}

// A record that doesn't tell the range, as the camera's smaller set, may hold a clock of the wide one.
void ParameterApplier::SetPixelClock(uint32_t clock)
{
    int code = kSuccess;
    const auto set = [&] { return code = m_sensor.SetPixelClock(clock); };
    Insist(set);
    const bool mayNeedRange = code == kInvalidParameter && !Get(&Record::ExtendedPixelClockRange) &&
                              Ask(VY_DEVICE_FEATURE_GET_WIDE_CLOCK) == 0;
    if (!mayNeedRange)
        return;
    UseClockRange(1);
    Insist(set);
    if (code != kSuccess)
        UseClockRange(0);
}

// A rate that the sensor had before comes back to the row, although a file holds only some of its digits, and
// some sensors take a row less when they hear their own rate again.
double ParameterApplier::SetSavedFrameRate(double rate) const
{
    double shortest = 0, longest = 0, row = 0; // seconds
    m_sensor.GetFrameTimeRange(&shortest, &longest, &row);
    const auto setLonger = [&](double rows) {
        return m_device.autoContrast.SetFrameRate(rows == 0 ? rate : 1 / (1 / rate + rows * row));
    };
    for (const double rows : {0.0, 0.1, -0.1, 1.1}) {
        const double reached = setLonger(rows);
        const bool isAsSaved = std::abs(m_sensor.GetFrameRate() - rate) <= kHalfLastDigit;
        if ((reached > 0 && isAsSaved) || rate <= 0 || row <= 0)
            return reached;
    }
    return setLonger(0); // the sensor has no such rate
}

void ParameterApplier::SetExposure() const
{
    With(&Record::Exposure, [&](double ms) { m_sensor.ApplyExposureAndTrigger(ms, 0); });
}

bool ParameterApplier::HasSavedExposure() const
{
    const double ms = Get(&Record::Exposure).value_or(0);
    double shortest = 0, longest = 0, step = 0;
    m_sensor.GetExposureRange(&shortest, &longest, &step);
    return ms <= 0 || std::abs(m_sensor.GetCurrentExposure() - ms) <= step / 2;
}

// Shutters and knee points have times of their own, and change those that there were.
void ParameterApplier::KeepTiming()
{
    if (IsBrightnessBySensor())
        return;
    const double rate = Get(&Record::FrameRate).value_or(0);
    if (!HasSavedExposure() || (rate > 0 && std::abs(m_sensor.GetFrameRate() - rate) > kHalfLastDigit))
        SetTiming();
    // Images with a long exposure come as fast as they can, up to a limit that only the rate still tells.
    if (Get(&Record::LongExposure) == 1 && rate > 0 && m_sensor.GetFrameRate() > rate * kSurelyFaster)
        Insist([&] { return m_sensor.SlowLongExposures(rate); });
}

void ParameterApplier::SetSensorWhiteBalance()
{
    if (!(m_automaticFunctions & SensorWhiteBalance))
        return;
    const auto send = [&](uint32_t command, auto member) {
        With(member, [&](int32_t value) {
            Insist([&] { return m_sensor.SensorAutoCommand(command, &value, sizeof value); });
        });
    };
    send(SwitchWb, &Record::WhiteBalanceSensorMode);
    send(SetRedOffset, &Record::AutoWbSensorOffsetR);
    send(SetBlueOffset, &Record::AutoWbSensorOffsetB);
}

// Of some sensors each colour mode chooses it anew, and with it the clocks that there are.
void ParameterApplier::KeepBitDepth()
{
    const uint32_t depth = Get(&Record::SensorBitDepth).value_or(0);
    if (depth == 0 || !(m_features & feature::BitDepth) || Ask(VY_DEVICE_FEATURE_GET_BIT_DEPTH) == depth)
        return;
    Send(VY_DEVICE_FEATURE_SET_BIT_DEPTH, depth);
    SetTiming();
}

void ParameterApplier::FollowWithDisplay()
{
    std::ignore = m_device.capture.SetImageSize( // only some displays have a size
        Get(&Record::Width).value_or(0), Get(&Record::Height).value_or(0), true);
}
