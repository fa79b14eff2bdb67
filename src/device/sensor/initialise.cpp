// Brings the sensor of an open camera into a defined state: all defaults, or the settings it had before.
#include "base/board_types.h"
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "camera/feature_bits.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/automatic_areas.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/test_image.h"
#include "device/watched_stream.h"
#include "link/settings_together.h"
#include "link/timing.h"
#include "platform/system.h"

#include <algorithm>
#include <tuple>
#include <utility>

using camera::CCamera;

namespace {

// Marks a black level mode or a master gain that has not been fetched yet. FetchDefaults and
// StartSensor ask the camera for defaults just where they find this value, so settings that are
// already known survive.
constexpr uint32_t kUnset = ~0u;

// The sensor may still reduce its images for whoever had the camera before.
void EndReductions(CCamera& sensor)
{
    // CheckHeard lets a refusal pass, so a sensor without subsampling or binning gets through
    // here, while a request that got lost still throws and ends the start.
    CheckHeard(sensor.SetSubsampling(0));
    CheckHeard(sensor.SetBinning(0));
    if (VY_SENSOR_SCALER scaler{}; sensor.GetScalerInfo(&scaler) == kSuccess && scaler.inc != 0)
        CheckHeard(sensor.SetScaler(0, 1));
}

}

int CSensorBase::SensorBaseReinit(StartWith with, FitToLink fit)
{
    // One path serves both kinds of start: with Settings it goes through Restart, which saves and
    // restores, otherwise through StartWithDefaults. Board information is refreshed first, since
    // the sensor id is taken from it.
    const bool keep = with == StartWith::Settings;
    if (const int code = m_base.host.RefreshBoardInfo(); code != kSuccess)
        return code;
    const SettingsTogether together(m_base.driver);
    SetSensorId(m_base.host.ReportedSensorId());
    BuildReservedI2cAddresses();
    // Stays empty for a start with defaults or without a device. Otherwise the areas are taken
    // before the start and put back after it, even if it has failed.
    std::optional<AutomaticAreas> areas;
    if (keep && m_device)
        areas.emplace(*m_device);
    int result = keep ? Restart(fit) : StartWithDefaults(fit);
    if (result == kSuccess && !keep && m_device && !IsSensorMirror())
        result = Guarded([&] { CheckHeard(m_device->SetRopEffect(0)); }); // also for an earlier program
    if (areas)
        areas->PutBack(*m_device);

    if (!keep)
        settings.savedHotPixelMode = SensorSettings::kNothingSaved;
    // The link of this board is started even after a failed sensor start, and gets a second
    // attempt. The first failure is the one that is returned: a code from here counts if the
    // sensor start went well.
    if (m_base.link.board.Is(board::kRobotic)) {
        int code = WriteBoardInitRegisters();
        if (code != kSuccess)
            code = WriteBoardInitRegisters();
        result = result != kSuccess ? result : code;
    }
    // ApplySettings has cleared this flag in the middle of the start, so it is set again for the
    // handling of the test image and cleared once that is done.
    camera->keepSettings = keep;
    const bool hasTestImage = Value(&CCamera::GetTestImage, 0) != VY_TEST_IMAGE_OFF; // one that was kept
    // A test image that came back with the settings must not be switched off here, so that case
    // counts as success without a request.
    const int plain = hasTestImage ? kSuccess : SetSensorTestImage(VY_TEST_IMAGE_OFF, 0);
    if (!keep)
        testImage = {}; // the gains are new ones, too
    else if (result == kSuccess && !hasTestImage && m_device)
        result = EndTestImage(*m_device);
    camera->keepSettings = false;
    RenewRowReadout();
    // For a CCD, failing to switch the test image off makes the whole start fail. For other
    // sensors that code is dropped.
    return result == kSuccess && IsCcdSensor() ? plain
                                               : result; // that stops a CCD's timing core for a moment
}

// Half a start leaves no images, so a lost request gets another attempt.
int CSensorBase::StartAnew(FitToLink fit)
{
    // The capture control is closed and loaded anew before the sensor is touched. If loading
    // fails, its code is returned and the sensor isn't initialised.
    const auto start = [&] {
        m_base.link.CloseCaptureControl();
        const int reloaded = m_base.link.ReloadCaptureControl();
        return reloaded != kSuccess ? reloaded : SensorBaseReinit(StartWith::Settings, fit);
    };
    // Check inside Guarded turns a code into an exception and back, so codes and exceptions from
    // the start end up as one result. kInvalidPixelClock, a refusal, is returned at once;
    // kIoFailed leads to a second and last attempt.
    const int code = Guarded([&] { Check(start()); });
    return code == kSuccess || IsRefusal(code) ? code : Guarded([&] { Check(start()); });
}

int CSensorBase::StartWithDefaults(FitToLink fit)
{
    // Nothing that waited for a restart may reach a start with defaults. Of the kept values just
    // rate and exposure are filled in, and where they are 0 FetchDefaults asks for the defaults.
    // The area stays zero, which stands for the whole sensor.
    m_unrestored.reset();
    testImage = {};
    Kept kept;
    kept.frameRate = settings.frameRate;
    kept.exposure = settings.exposure;
    return Guarded([&] { Start(kept, false, fit); });
}

// A start that fails leaves the sensor with defaults. What it was set to then waits for the next attempt,
// unless the camera has refused it: that would keep it from ever starting again.
int CSensorBase::Restart(FitToLink fit)
{
    // Start writes to the settings as it goes, so this copy is what they are compared with and,
    // after a lost request, put back to.
    const SensorSettings before = settings;
    std::shared_ptr<Kept> wanted = std::move(m_unrestored);
    m_isRestoring = true;
    const int result = Guarded([&] {
        Kept kept;
        Save(kept);
        // After a failed attempt the sensor holds defaults, and Save would take those for the
        // user's settings. The record from before that failure therefore wins over what has just
        // been read.
        if (wanted)
            kept = *wanted;
        else
            wanted = std::make_shared<Kept>(kept);
        // A usual rate, if there is one, replaces the last one. If a long exposure had brought the
        // rate down to 0.5 and the usual rate is 25, the start uses 25.
        kept.frameRate = kept.usualRate != 0 ? kept.usualRate : before.frameRate;
        kept.exposure = before.exposure;
        Start(kept, true, fit);
        if (settings.blackLevelOffset != before.blackLevelOffset) // a shutter that came back brought its own
            Check(SetBlackLevel(before.blackLevelMode, before.blackLevelOffset));
    });
    m_isRestoring = false;
    const bool hasNewTimes = settings.pixelClock != before.pixelClock ||
                             settings.exposure != before.exposure; // as on a slower link
    // The flash takes its times from the exposure if it is set to follow and the clock or the
    // exposure has changed. Otherwise it is told to keep its own.
    if (result == kSuccess)
        RenewFlash(*this, m_base.link, settings.flashFollowsExposure && hasNewTimes);
    // After a lost request the settings go back to what they were and the record waits in
    // m_unrestored for the next Restart. After a refusal the record is dropped and the settings
    // stay as the start left them.
    if (result != kSuccess && !IsRefusal(result)) {
        settings = before;
        m_unrestored = std::move(wanted);
    }
    return result;
}

uint32_t* CSensorBase::MirrorToCome()
{
    // Points into the waiting record, so a mirror written through it is part of what the next
    // Restart restores. The pointer must not be held across a start, which takes or drops the
    // record.
    return m_unrestored ? &m_unrestored->mirror : nullptr;
}

// Throws the first failure.
void CSensorBase::Start(Kept& kept, bool keep, FitToLink fit)
{
    if (!keep && m_base.link.board.Is(board::kRobotic)) {
        uint32_t bothHalves[8]{};
        std::ignore =
            MakeSurely([&] { // it had them from the beginning, unless another program has changed it
                return m_base.driver.DeviceIoRequest(request::SensorFeatureSet, bothHalves,
                                                     sizeof bothHalves);
            });
    }
    // Each start gets a new camera object. Everything below works through it, so a sensor without
    // one ends here with kNotSupported.
    Check(CreateCameraForSensor());
    // Both ways leave the sensor initialised and fill kept.sensor if it was zero. ConfigureCapture
    // relies on that when it derives the geometry.
    if (Traits().powersBoard)
        StartWithBoard(kept, keep, fit);
    else {
        PowerUp(keep);
        StartSensor(kept, keep);
        if (!keep && camera->StartsReduced())
            EndReductions(*camera);
    }
    ConfigureCapture(kept, keep);

    // A failure is held back until the lookup table has been applied, and thrown after that.
    // Without this a refused setting would also cost the camera its table.
    const int applied = Guarded([&] { ApplySettings(kept, keep); });
    const bool lutInCamera =
        m_base.link.board.IsGigE() || m_base.link.board.IsUsb3() || camera->HasHardwareLut();
    if (!keep && lutInCamera)
        m_lut->Apply();
    Check(applied);
    // The restart comes after the general settings and before the individual ones in
    // RestoreSensorSettings. ReapplyAll goes last, for sensors that take their area at the end.
    Check(camera->WriteRestart(1));
    if (keep)
        Check(RestoreSensorSettings(kept));
    ReapplyAll(kept);

    // The driver counts the load on the bus by the clock. Those that power their board have told it that of
    // their link; others may have started at theirs without its being set.
    if (uint32_t clock = settings.pixelClock; !Traits().powersBoard)
        std::ignore = MakeSurely(
            [&] { return m_base.driver.DeviceIoRequest(request::PixelClock, &clock, sizeof clock); });
}

void CSensorBase::PowerUp(bool keep)
{
    const SensorTraits& traits = Traits();
    if (settings.pixelClock == 0)
        settings.pixelClock = GetDefaultPixelClock();
    // A sensor with a fixed input clock gets that one from the board, whatever its pixel clock is.
    // The request takes 16 bits.
    const auto clock = static_cast<uint16_t>(traits.inputClock ? traits.inputClock : settings.pixelClock);

    if (traits.needsPowerCut) {
        // Supplies go off and the switch is set before the pause, so that the sensor is without
        // power for those 20 ms. Neither result is checked, and the start goes on to switch the
        // supplies on.
        m_base.SendControlBits(Supplies::Off, 7, clock);
        m_base.SetSwitchState(true);
        platform::SleepMs(20);
    }
    if (!camera->HasDiscretePixelClocks())
        Check(m_base.SendControlBits(Supplies::On, 7, clock));
    Check(camera->PrepareReset(settings.pixelClock));
    Check(camera->ResetSensor(keep));
    // With a switch this makes a pulse: set, 20 ms, cleared, and another 20 ms before the focus
    // board and the sensor are spoken to. Without one, just the clearing is sent.
    if (traits.hasSwitch) {
        platform::SleepMs(20);
        Check(m_base.SetSwitchState(true));
    }
    platform::SleepMs(20);
    Check(m_base.SetSwitchState(false));
    platform::SleepMs(20);
    AttachFocusBoard();
    Check(camera->PrepareDevice());
    // Sensors with a processor, Zent boards and sensors with discrete clocks don't get their clock
    // here. For discrete clocks a kept start does it in RestoreDiscreteClock.
    if (!traits.hasProcessor && !m_base.link.board.IsZent() && !camera->HasDiscretePixelClocks())
        Check(ReapplyPixelClock());
    platform::SleepMs(30);
}

void CSensorBase::FetchDefaults(Kept& kept)
{
    // Each value is fetched just where none is known: kUnset for the black level, 0 for rate and
    // exposure. Values of an earlier start pass through unchanged.
    if (settings.blackLevelMode == kUnset)
        camera->GetBlackLevelMode(&settings.blackLevelMode, &settings.blackLevelOffset);
    if (kept.frameRate == 0)
        kept.frameRate = GetDefaultFrameRate();
    if (kept.exposure == 0)
        kept.exposure = GetDefaultExposure();
}

void CSensorBase::FetchDefaultGains()
{
    // The defaults are read into a copy, and KeepGains then stores each channel atomically,
    // because the capture thread may read them meanwhile. kNoIrFilter counts as success, and the
    // gains that came with it are kept.
    std::array gains = settings.gains;
    const int code = GetDefaultGains(&gains[0], &gains[1], &gains[2], &gains[3]);
    KeepGains(settings, gains);
    Check(code == kNoIrFilter ? kSuccess : code);
}

void CSensorBase::StartSensor(Kept& kept, bool keep)
{
    const SensorTraits& traits = Traits();
    FetchDefaults(kept);
    if (settings.gains[0] == kUnset)
        FetchDefaultGains();
    m_base.link.SetIoModeNibble(0);
    // These sensors need their clock running before InitSensor, and 30 ms for it to settle. A
    // refused clock doesn't end the start, a lost request does.
    if (traits.needsClockBefore) {
        CheckHeard(ReapplyPixelClock());
        platform::SleepMs(30);
    }

    Check(camera->InitSensor(keep));
    if (traits.mergesBeyondItself && settings.mostMergedLines > 0)
        camera->SetLineCount(static_cast<uint32_t>(settings.mostMergedLines));
    // A zero area means that no image area was kept, so the sensor is asked for its full one. This
    // has to follow InitSensor and precede ConfigureCapture.
    if (kept.sensor.isZero())
        Check(GetWholeSensor(&kept.sensor));
    Check(camera->AddFeatureIdentifiers(m_reservedI2cAddresses));

    if (traits.triggeredImagesMissed)
        m_base.link.GetTimeoutControl()->SetTriggerFactor(traits.triggeredImagesMissed);
    if (traits.imagesMissed)
        m_base.link.SetTimeoutParameter(7000);
    if (!keep && Traits().startsWithGamma)
        settings.hardwareGamma = 1;
    if (keep && traits.startsAutomatic)
        SwitchAsBefore();
    // Must follow InitSensor and comes before any exposure or rate is set, since those depend on
    // the clock.
    if (keep && camera->HasDiscretePixelClocks())
        RestoreDiscreteClock(kept);
}

// The module has its gamma and its automatic functions on.
void CSensorBase::SwitchAsBefore()
{
    constexpr uint32_t kExposureAndGain = 0x200;
    uint32_t running = 0, gain = 0;
    double fps = 0;
    if (camera->GetSensorAutoState(&running) == kSuccess) {
        // Tests a single bit of the state: 0x200 gives on, 0x100 gives off. If the state can't be
        // read, nothing is switched.
        const bool on = running & kExposureAndGain;
        // It is switched again at the end of the start.
        std::ignore = camera->SwitchAutomatic(VY_AUTO_SET_SENSOR_BOTH, on, CurrentTiming(), &gain, &fps);
    }
    Check(camera->SetHardwareGamma(settings.hardwareGamma));
}

void CSensorBase::StartWithBoard(Kept& kept, bool keep, FitToLink fit)
{
    constexpr uint32_t kSlowClock = 33, kSlowOutputMode = 4;
    // A reference into the settings, so every correction to the clock below is also the one that
    // is remembered.
    uint32_t& clock = settings.pixelClock;
    if (clock == 0)
        clock = GetDefaultPixelClock();
    if (!camera->IsPixelClockInModeList(clock, settings.outputMode))
        camera->GetDefaultPixelClockForMode(settings.outputMode, &clock);
    FetchDefaults(kept);

    const bool onSlowLink = m_base.link.board.IsUsb3() && !m_base.link.board.fastLink;
    // A move is noticed by comparing the link with the one of the last start. From slow to fast,
    // slowStart is still true while onSlowLink is false: the output mode becomes automatic again
    // and the slow start ends.
    const bool hasMoved = keep && onSlowLink != settings.slowStart; // to another port
    // The request for a certain output mode holds for one start, so reading it clears it. After a
    // move to another port it no longer counts.
    const bool requested = std::exchange(settings.keepsOutputMode, false) && !hasMoved;
    if (hasMoved && !onSlowLink) {
        settings.outputModeAutomatic = true;
        settings.slowStart = false;
    }
    // On a slow link clock and output mode are replaced by a fixed pair, unless the user asked for
    // a mode on this same link or the caller doesn't want the fit.
    if (onSlowLink && !requested && fit == FitToLink::Yes) {
        clock = kSlowClock;
        settings.outputMode = kSlowOutputMode;
        settings.outputModeAutomatic = false;
        settings.slowStart = true;
    }
    int code = camera->InitCmosis(keep, clock, settings.outputMode, settings.slowStart);
    // The mode may not take this clock. The mode's own default clock gets one more attempt, and if
    // that fails as well its code ends the start.
    if (code == kNotSupported) {
        camera->GetDefaultPixelClockForMode(settings.outputMode, &clock);
        code = camera->InitCmosis(keep, clock, settings.outputMode, settings.slowStart);
    }
    Check(code);

    if (settings.mostMergedLines > 0)
        camera->SetLineCount(static_cast<uint32_t>(settings.mostMergedLines));
    if (kept.sensor.isZero())
        Check(camera->GetAoi(&kept.sensor));
    Check(camera->AddFeatureIdentifiers(m_reservedI2cAddresses));
    if (settings.gains[0] == kUnset)
        FetchDefaultGains();
}

// What these sensors take only when everything else is set.
void CSensorBase::ReapplyAll(const Kept& kept)
{
    // ApplySettings leaves out area and trigger for these sensors, so they are set here: trigger,
    // clock, then area.
    if (Traits().takesAreaLast) {
        Check(SetTriggerMode(settings.triggerMode, 1));
        Check(SetPixelClock(settings.pixelClock));
        Check(ApplyAoi(kept.sensor, 0));
    }
    RestoreMultiExposure(kept);
}

// The clocks on offer depend on the depth of the pixels.
void CSensorBase::RestoreDiscreteClock(Kept& kept)
{
    if (kept.features & camera::feature::WideClock)
        CheckHeard(
            camera->DeviceFeature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, &kept.wideClock, sizeof kept.wideClock));
    const uint32_t wanted = settings.pixelClock;
    // Some clocks are there for long exposures only.
    const auto restore = [&](auto setClock) {
        // The clock is tried as it is first. Long exposure is switched on just when that fails and
        // the camera had it on before, and then the clock is tried once more.
        const int code = setClock();
        if (code == kSuccess || !kept.longExposure)
            return code;
        CheckHeard(SetLongExposure(1));
        return setClock();
    };
    // Without a choice of depth the wanted clock is sent directly and remembered even if the
    // camera refuses it.
    if (!(kept.features & camera::feature::BitDepth)) {
        CheckHeard(restore([&] { return camera->ApplyPixelClock(wanted, 0); }));
        settings.pixelClock = wanted;
        return;
    }
    CheckHeard(camera->DeviceFeature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, &kept.bitDepth, sizeof kept.bitDepth));
    // Setting the depth may have changed the clock, so it is read back. If 200 is wanted, the
    // camera tells 100, and 200 then gives kInvalidParameter, the clock in the settings is set
    // instead. Zero means the camera couldn't tell, and the failure stands.
    settings.pixelClock = Value(&CCamera::GetDeviceClockFrequency, 0);
    int code = restore([&] { return SetPixelClock(wanted); });
    if (code == kInvalidParameter && settings.pixelClock != 0) // it came back on a slower link
        code = SetPixelClock(settings.pixelClock);
    Check(code);
}

int CSensorBase::GetWholeSensor(Rect* area)
{
    const int code = camera->GetSensorAoiAbsolute(area);
    // Just a sensor that doesn't know the absolute area falls back to its current one. Other
    // failures are returned as they are.
    return code == kNotSupported ? camera->GetAoi(area) : code;
}

void CSensorBase::ConfigureCapture(Kept& kept, bool keep)
{
    CDrvQueueMgr& link = m_base.link;
    SensorInfoRecord info;
    Check(GetSensorInfo(&info));
    // Replaces what SelectSensor had concluded from the id by what the sensor's information says.
    m_color = info.colour == VY_SENSOR_BAYER || info.colour == VY_SENSOR_YCBCR;
    if (link.board.IsZent() || link.board.IsUsb2()) {
        uint64_t board = 0, model = 0;
        // The formats of the board and those of the model are joined, so one that either of them
        // offers is allowed.
        link.GetFormatMask(&board, false);
        GetPixelTypes(&model);
        link.SetFormatMask(board | model);
        if (keep)
            CheckHeard(SelectPixelFormatForColourMode());
        else if (IsSensorMirror()) // it may start mirrored
            camera->GetMirror(&settings.mirror);
    }

    uint32_t linePadding = 0, extraRows = 0;
    Check(camera->GetLinePadding(&linePadding));
    Check(camera->GetExtraRows(&extraRows));
    const uint32_t lutEntries = Value(&CCamera::GetLutEntries, 1024);
    Check(link.InitSensorGeometry(info, linePadding, extraRows, keep, lutEntries));
    if (link.board.IsMulticast() && !keep) {
        ChooseColorModeOfStream(link, link.colorMode);
        // The corners are inclusive: 1920 by 1080 gives 1919 and 1079 for the far one.
        kept.sensor = {0, 0, info.width - 1, info.height - 1}; // its own host may have changed the image
    }
    geometry.maxWidth = info.width;
    geometry.maxHeight = info.height;
    // A restart keeps its former geometry, which may be that of a reduced image. A start with
    // defaults takes it from the area at full resolution.
    if (!keep) {
        geometry.x = kept.sensor.x0;
        geometry.y = kept.sensor.y0;
        geometry.width = kept.sensor.width();
        geometry.height = kept.sensor.height();
    }
}

void CSensorBase::ApplySettings(Kept& kept, bool keep)
{
    const SensorTraits& traits = Traits();
    // The order matters: first an area at full resolution, then the reduction, then the image
    // area, which is given in reduced pixels. For the OV5640 the first is 1280 by 960, which
    // halved gives 640 by 480.
    if (!traits.takesAreaLast) {
        // A small area has no place between the limits of both sizes, so the whole sensor is reduced.
        const bool reduced = kept.binning || kept.subsampling;
        Rect first = kept.sensor;
        if (reduced && Family() == SensorFamily::OV5640)
            first = kSizeToHalve;
        else if (reduced)
            Check(GetWholeSensor(&first));
        if (reduced && kept.scaler.inc != 0 &&
            !traits.readsMoreToScale) { // the whole sensor has no room in it
            Check(camera->SetScaler(0, 1));
            geometry.scaler = 1;
        }
        Check(ApplyAoi(first, 0));
        // If it is unclear whether the sensor still reduces and no reduction is to be kept,
        // switching it off explicitly makes its state known again.
        if (m_isBinningUnsure && !kept.binning)
            Check(ApplyBinning(0, 1));
        if (m_isSubsamplingUnsure && !kept.subsampling)
            Check(ApplySubsampling(0, 1));
        if (kept.subsampling)
            Check(ApplySubsampling(kept.subsampling, 1));
        if (kept.binning)
            Check(ApplyBinning(kept.binning, 1));
        if (reduced && !kept.image.isZero())
            Check(ApplyAoi(kept.image, 0));
    }
    camera->keepSettings = false;

    // These sensors come back with their rate, so the one they report replaces the kept one before
    // it is applied.
    if (keep && camera->RestoresRate())
        kept.frameRate = GetFrameRate();
    // Not every sensor has a rate to set, so a failure doesn't end the start. A lost request gets another
    // try.
    if ((!keep || !traits.exposureLengthensFrame) && ApplyTiming(kept.frameRate) == 0.0 && keep)
        ApplyTiming(kept.frameRate);
    if (!traits.takesAreaLast)
        Check(SetTriggerMode(settings.triggerMode, 1));
    // Follows the rate, whose frame time limits the exposure. Unlike a failed rate, a result of
    // -1.0 ends the start.
    if (ApplyExposureAndTrigger(kept.exposure, 0) == -1.0)
        throw VYIErrorException(kFailure);
    Check(SetBlackLevel(settings.blackLevelMode, settings.blackLevelOffset));
    if (!keep && traits.gainsFollowVariant)
        FetchDefaultGains();
    const auto gains = settings.gains;
    if (!IsLogarithmic())
        Check(SetHardwareGain(gains[0], gains[1], gains[2], gains[3]));
    Check(LoadGainFactorTables());
    if (SupportsHotPixelCorrection())
        Check(SetBadPixelCorrection(settings.badPixelMode, settings.badPixelThreshold));

    // The scaler comes back after area, reductions and timing. It may have been switched off above
    // to make room for the whole sensor.
    if (kept.scaler.inc != 0)
        Check(SetSensorScaler(kept.scaler.mode, kept.scaler.factor));
    if (!keep) {
        settings.shutterPhotometry = GetExposureMeteringDefault();
        settings.gainPhotometry = GetGainMeteringDefault();
    }
}

// Such a sensor has no gain to set.
bool CSensorBase::IsLogarithmic()
{
    uint32_t mode = 0;
    // A camera that doesn't know the feature makes Check throw, Guarded turns that into a code,
    // and the answer is false. Such a sensor has its gains set as usual.
    const int code =
        Guarded([&] { Check(camera->DeviceFeature(VY_DEVICE_FEATURE_GET_LOG_MODE, &mode, sizeof mode)); });
    return code == kSuccess && mode == camera::feature::kLogModeManual;
}

// Chips on the camera's bus that the library drives itself: the API may not reach them.
void CSensorBase::BuildReservedI2cAddresses()
{
    auto& addresses = m_reservedI2cAddresses;
    // Assigned anew at each start, so addresses that belonged to another board or module don't
    // stay reserved. The later insertions add to this base.
    addresses = {82, 105, 85, 92, 93, 72, 16, 60, 80};
    if (m_device)
        addresses.insert(m_device->link.board.information.sensorBusAddress);
    // At most one of the two addresses is added. A compact board gets 0x21 even if it also has
    // block status or persistent memory.
    if (m_base.link.board.isCompact)
        addresses.insert(0x21);
    else if (m_base.link.board.blockStatus || m_base.link.board.hasPersistentMemory)
        addresses.insert(0x20);
    if (m_base.link.board.IsUsb3())
        addresses.insert(0x49);
    if (const uint8_t module = Traits().moduleAddress)
        addresses.insert(module);
}

// Starts the link between the two halves of the robotic board.
int CSensorBase::WriteBoardInitRegisters()
{
    constexpr uint32_t kRegisters = 4; // kind of device memory
    constexpr uint32_t kLinkState = 0x0A090000, kLinkControl = 0x0A090004, kReset = 0x0A0A0004;
    constexpr uint32_t kStart = 0x0A0B0004, kPower = 0xF0000062, kOption = 0xF0000084;
    constexpr uint32_t kLinkReady = 0xC0;
    constexpr int kTries = 20;

    const uint32_t device = m_base.driver.GetDeviceId();
    const auto read = [&](uint32_t address) {
        uint32_t value = 0;
        Check(m_base.driver.DeviceRead(kRegisters, address, &value, sizeof value, device));
        return value;
    };
    const auto write = [&](uint32_t address, uint32_t value) {
        Check(m_base.driver.DeviceWrite(kRegisters, address, &value, sizeof value, device, 0));
    };
    const auto train = [&] {
        // Each attempt sets the low two control bits, then adds the next two to whatever is read
        // back: 3 becomes 0xF. After 100 ms both bits of 0xC0 must be set, so a state of 0x80
        // doesn't count as ready.
        write(kLinkControl, 3);
        write(kLinkControl, read(kLinkControl) | 0xC);
        platform::SleepMs(100);
        return (read(kLinkState) & kLinkReady) == kLinkReady;
    };
    return Guarded([&] {
        write(kStart, 0);
        write(kReset, 0);
        write(kPower, 9);
        write(kLinkControl, 0);
        read(kLinkState);
        // The 20th failure throws, so a link that stays down takes at least 2 s, and twice that as
        // SensorBaseReinit calls this again. Between attempts the control is cleared, so that each
        // begins from zero.
        int tries = kTries;
        while (!train()) {
            if (--tries == 0)
                throw VYIErrorException(kTimeout);
            write(kLinkControl, 0);
        }
        // The steps from here need the link to be up. Option and power are read first so that
        // their other bits are preserved, and the start bit is read back to see that it was taken.
        write(kReset, 1);
        write(kOption, read(kOption) | 1);
        write(kPower, read(kPower) | 0x10);
        write(kStart, 2);
        if (!(read(kStart) & 2))
            throw VYIErrorException(kFailure);
    });
}
