/*
 * Opens, closes and reopens a camera and carries out what concerns several of its parts at once.
 * The device owns the parts in one structure and offers them as references, through which they
 * reach each other. InitDevice opens the driver, learns the board and starts it; after a removal,
 * ReopenDevice resumes the capture, sends the kept settings and restarts live images. RecoverLater
 * and Recover send the same settings when a camera that stayed connected has missed some. Steps of
 * a restore report failure by exceptions, which Guarded turns into codes. PausedLive stops live
 * images around a change and resumes them.
 */
#include "device/device.h"

#include "base/board_types.h"
#include "base/errors.h"
#include "camera/feature_bits.h"
#include "correction/hot_pixels.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_white_balance.h"
#include "device/automatic/automatic_areas.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/digital_io.h"
#include "device/functions/eeprom.h"
#include "device/functions/functions.h"
#include "device/level_monitor.h"
#include "device/sensor/kept_settings.h"
#include "device/sequencer/control.h"
#include "device/standby.h"
#include "devicedriver/network_requests.h"
#include "display/display.h"
#include "display/surfaces.h"
#include "link/control.h"
#include "link/device_configuration.h"
#include "link/event_record.h"
#include "link/outage.h"
#include "link/settings_together.h"
#include "pictures/image_memory.h"
#include "platform/registry.h"
#include "platform/system.h"
#include "process/process.h"
#include "renderer/color_correction.h"
#include "renderer/edge_enhancement.h"
#include "virtual_device/open_camera_info.h"

#include <algorithm>
#include <bit>
#include <tuple>
#include <utility>

// Each part may keep the references that it is given, but not use them before all are there.
struct CDevice::Parts
{
    explicit Parts(CDevice& device)
        : base(device, events),
          sequence(memory),
          display(memory, surfaces),
          capture(device, memory),
          functions(base),
          eeprom(base, functions),
          io(base),
          sensor(base, &device),
          controls(device),
          autoContrast(device),
          autoWhiteBalance(device)
    {
    }

    // Members are built in this order and destroyed in reverse, whatever the constructor's list
    // says. A part that takes another as an argument, such as the display with the memory and the
    // surfaces, has to stand below it.
    CEventHandler events;
    CDriverBase base;
    renderer::CEngine conversion;
    CMemory memory;
    CSequence sequence;
    CDisplayManager surfaces;
    CDisplay display;
    CCaptureEngine capture;
    CFunctions functions;
    CEEProm eeprom;
    CDigitalIO io;
    CSensorBase sensor;
    CBoard controls;
    CAutoContrastCtrl autoContrast;
    CAutoWBCtrl autoWhiteBalance;
};

namespace {

// All that a camera tells of, the removal (128) included.
constexpr uint32_t kEvents[]{6,  0,  1,  2,  4,  14, 5,  3,  8,  15, 10,  11, 12, 13,
                             16, 17, 18, 19, 20, 22, 23, 21, 24, 9,  128, 25, 26};

// A setting that the sensor refuses at every start would keep the camera away for good, so it then comes back
// with its defaults.
int StartSensorAgain(CSensorBase& sensor, CDrvQueueMgr& link)
{
    // Up to three starts: two with the kept settings, then one with defaults. Failures that are no
    // refusal, such as a camera that has gone, return at once and leave the settings alone.
    int code = sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes);
    if (IsRefusal(code)) // often the next start does without what was refused
        code = sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes);
    if (!IsRefusal(code))
        return code;
    // Only the trigger mode survives; all other settings and the geometry fall back to their
    // initial values.
    sensor.settings = {.triggerMode = sensor.settings.triggerMode}; // the link has the same
    sensor.geometry = {};
    link.ReapplyBinning(0);
    link.ReapplySubsampling(0);
    // Cleared along with the calls above, so that the link's own record agrees with a sensor
    // without binning or subsampling.
    link.sensorBinning = link.sensorSubsampling = 0;
    sensor.SelectSensor(0); // its object, too, forgets what it was told
    return sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes);
}

}

CDevice::CDevice(uint8_t boardType, uint16_t sensorId)
    : parts(std::make_unique<Parts>(*this)),
      events(parts->events),
      base(parts->base),
      driver(base.driver),
      link(base.link),
      messages(base.messages),
      bus(base.bus),
      conversion(parts->conversion),
      memory(parts->memory),
      sequence(parts->sequence),
      display(parts->display),
      surfaces(parts->surfaces),
      capture(parts->capture),
      functions(parts->functions),
      eeprom(parts->eeprom),
      io(parts->io),
      sensor(parts->sensor),
      controls(parts->controls),
      autoContrast(parts->autoContrast),
      autoWhiteBalance(parts->autoWhiteBalance),
      m_sequencer(std::make_shared<sequencer::ISequencerControl>()),
      m_eventManager(std::make_shared<event_mgr::Event_manager>(kEvents))
{
    link.SetBoardType(boardType);
    link.SetSensorId(sensorId);
    sensor.InitFromDevice();
    conversion.HotPixels().SetStore(&functions);
    events.SetEventManager(m_eventManager);
}

CDevice::~CDevice()
{
    // Detached first, so that closing the device no longer signals through a manager whose events
    // are being closed.
    events.SetEventManager(nullptr);
    m_eventManager->CloseAll();
    // A destructor must not let an exception out, and closing talks to a camera that may be gone.
    // A device that was never opened, or is closed already, skips this.
    if (m_deviceId != 0 || driver.IsOpen())
        Guarded([this] { CloseDevice(0); });
    // Both may hold references to this device, so they go while its parts still exist.
    m_temperature.reset();
    m_sequencer.reset();
}

// ---- open and close

int CDevice::InitDevice(uint32_t& deviceId, const CameraInfoRecord& camera)
{
    std::lock_guard lock(m_mutex);
    m_camera = camera;
    int result = functions.OpenDevice(deviceId);
    // Until the driver is open there is nothing to undo. Failures after this point leave the
    // device open, with its number kept, and the destructor closes it.
    if (result != kSuccess)
        return result;
    m_deviceId = deviceId;

    // The board has to be known first: the steps below choose by its type and capabilities.
    result = RefreshBoardInfo();
    if (result == kSuccess) {
        ReadEepromImage(deviceId); // a camera that can't be asked for it opens all the same
        result = controls.InitBoard();
    }
    if (result == kSuccess) {
        uint32_t allowed = 0;
        const platform::RegistryKey usbDriver(platform::Root::Machine, platform::kUsbDriverKey);
        // Starts at 0, so without a value in the registry such links are not allowed.
        usbDriver.ReadDword("Parameters", "AllowNonHighSpeed", &allowed);
        allowNonHighSpeed = allowed != 0;

        // Replaces the plain object from the constructor, so m_sequencer can be called without a
        // test on boards that have no sequencer.
        if (link.board.Has(capability::Sequencer))
            m_sequencer = sequencer::CreateSequencerControl(*this);
        // Read as a signed number, a status with its top bit set is negative and counts as a
        // failure.
        if (link.board.HasTransferControl() && static_cast<int32_t>(link.StartTransfer(false)) < 0)
            result = kFailure;
        if (result == kSuccess && link.board.temperature)
            StartTemperatureMonitor();
    }
    // Reached after failures as well, because the driver is open by then and the camera is taken.
    SetInUse(1);
    return result;
}

void CDevice::CloseDevice(uint32_t flag)
{
    // ReopenDevice calls this with m_mutex already held, so the mutex has to let one thread lock
    // it twice.
    std::lock_guard lock(m_mutex);
    // The monitor stops before the board is shut down, so it doesn't go on asking a camera that is
    // closing.
    StopTemperatureMonitor();
    SetInUse(0);
    link.StopTransfer();
    controls.ExitBoard(flag != 0);
    m_deviceId = 0;
}

// Without it, the list of cameras offers an open one as free.
void CDevice::SetInUse(uint32_t inUse)
{
    std::ignore = // not every driver keeps the account
        MakeSurely([&] { return driver.DeviceIoRequest(request::InUse, &inUse, sizeof inUse); });
}

void CDevice::WithCameraLocked(const std::atomic<bool>& cancelled, const std::function<void()>& work)
{
    // The handle is read once, so the same camera is unlocked as was locked even if the handle
    // changes meanwhile.
    const uint32_t handle = events.CameraHandle();
    Process& process = GetProcess();
    if (handle == 0 || !process.InterruptAndLockDevice(handle, cancelled))
        return;
    // An exception from the work ends here, so the unlocking below is always reached. Without a
    // handle or a lock the work is not done at all, and the caller isn't told.
    Guarded(work);
    process.UnlockDevice(handle);
}

void CDevice::OnDeviceRemoved()
{
    // The workers stop before the flag is set. The kept settings stay untouched, since Restore
    // needs them when the camera returns.
    StopTemperatureMonitor();
    sensor.StopWorkers();
    removed = true;
}

int CDevice::CheckPresence()
{
    // Two sources count: the removal that was reported, and a driver that has noticed it before
    // the report came.
    return removed || driver.IsGone() ? kCameraRemoved : kSuccess;
}

int CDevice::ReopenDevice(uint32_t deviceId, const CameraInfoRecord& camera)
{
    std::lock_guard lock(m_mutex);
    m_camera = camera;
    int result = functions.OpenDevice(deviceId);
    if (result == kSuccess) {
        m_deviceId = deviceId;
        // Cleared before Restore, because CheckPresence would otherwise report a missing camera
        // and RestoreSetting would end the reopening at the first refused setting.
        removed = false;
        result = Guarded([&] { Restore(); });
        if (result == kSuccess)
            SetInUse(1);
        else
            CloseDevice(1);
    }
    // After any failure the device counts as removed, also when OpenDevice itself failed, so a
    // later reopening starts from the same state.
    removed = result != kSuccess;
    return result;
}

// The parts kept their settings while the camera was away; now the camera gets them again. Throws.
void CDevice::Restore()
{
    if (link.board.HasTransferControl() && static_cast<int32_t>(link.StartTransfer(true)) < 0)
        throw VYIErrorException(kFailure);
    sensor.SetCmosisModeRequest(1);

    // Remembered so that the end of the restore can tell whether the camera came back on a link of
    // another speed.
    const uint32_t speedBefore = busSpeed;
    // The capture has to be there before the settings, and a failure here ends the reopening,
    // unlike a refused single setting.
    Check(capture.ResumeCapture());
    SendSettings();
    RestoreDriverEvents();
    if (m_temperature)
        m_temperature->Start();
    // Runs once. It is cleared only after it has returned, so if the camera goes again in the
    // middle, it stays for the next return.
    if (atReturn) {
        RestoreSetting(atReturn);
        atReturn = nullptr;
    }
    // If restarting throws, the flag below stays set and live images are tried again at the next
    // return.
    if (liveAtRemoval)
        RestartLive();
    liveAtRemoval = false;
    // Sent after settings and live images are back, so a listener finds a camera that works.
    events.Signal(VY_MSG_CONNECTED_AGAIN);

    if (busSpeed != speedBefore)
        events.Signal(VY_MSG_LINK_CHANGED);
}

void CDevice::SendSettings()
{
    // Both live to the end of this function. The automatic areas are taken before the sensor
    // starts, which could change them, and are put back after it.
    const SettingsTogether together(driver);
    const AutomaticAreas areas(*this);
    // The state of the focus board is saved before the sensor's start and restored after it.
    Check(sensor.SaveFocusBoardState());
    Check(StartSensorAgain(sensor, link));
    Check(sensor.RestoreFocusBoardState());
    // Steps in RestoreSetting may be refused without ending the restore, while a bare Check ends
    // it at the first failure.
    RestoreSetting([this] { RestoreMirror(); });

    if (sensor.Traits().linkNeedsStart && sensor.settings.outputModeAutomatic) // a slower port had another
        RestoreSetting([this] { Check(SetSensorColorMode(static_cast<int32_t>(link.colorMode))); });
    RestoreSetting([this] { Check(link.PushIoBlock()); });
    // Comes after the sensor's start and the choice of its output mode, as the color mode builds
    // on both.
    Check(sensor.SetColorModeHook(link.colorMode));
    if (link.board.IsZent())
        RestoreSetting([this] {
            uint32_t supported = 0, converter = 0, standard = 0;
            Check(link.GetConverterInfo(link.colorMode, &supported, &converter, &standard));
            Check(ChooseSensorPixelType(static_cast<int32_t>(link.colorMode), converter));
        });
    RestoreSetting([&] { areas.PutBack(*this); });
    if (IsColorCamera())
        RestoreSetting([this] { Check(capture.ReapplyColorCorrection()); });
    RestoreHotPixels();
    // The result is ignored: a curve that can't be written is no reason to lose the camera.
    if (sensor->HasHardwareLut() || link.board.Has(capability::LookupTable))
        sensor.GetLut()->Apply();
    RestoreIo();
    RestoreSetting([this] { Check(link.RestoreBoardFeatures()); });
    if (sensor.IsCcdSensor())
        RestoreCcdExposure();
    RestoreSetting([this] { m_sequencer->RestoreToCamera(); });
    // Standby comes last, since the settings above need a camera that is awake.
    if (link.GetStandbyState() != 0)
        RestoreSetting([this] { Check(StopLiveAndForwardSwitch(this, 1)); });
    // Reached only if nothing above has thrown, so a broken run leaves the settings marked as
    // missed.
    missedSettings = false;
}

void CDevice::RecoverLater()
{
    if (removed || !link.IsOpen() || link.board.IsZent()) // whose features are set one by one
        return;
    // Only notes the loss. The settings are sent by Recover, which CaptureVideo calls before it
    // starts images between settings.
    missedSettings = true;
    Rect area;
    if (link.GetSensorGeometry(&area) == kSuccess && area.isZero())  // half of one was written
        std::ignore = link.SetCaptureAoiSize(sensor.geometry.image); // by the next image it is whole
    // Endless live images are asked to start later, so that the stream doesn't stay away after the
    // loss.
    uint32_t live = 0;
    if (link.IsLiveEndless(&live) && live)
        link.Control()->StartLiveLater();
}

int CDevice::Recover()
{
    uint32_t running = 0;
    // While images run nothing is sent and the mark stays, so the settings follow at a later
    // start.
    if (!missedSettings || (link.IsCapturing(&running) && running))
        return kSuccess;
    // Keeps other changes of settings out until both rounds are through.
    const std::lock_guard inTurn(controls.settingsLock);
    const auto send = [this] {
        // Clears outages from before this round, so that the test after it sees only those that
        // happened while sending.
        TakeOutage();
        return Guarded([this] {
            if (!link.Control()->IsOpen()) // the driver didn't answer when it was opened anew
                Check(link.ReloadCaptureControl());
            SendSettings();
        });
    };
    int code = send();
    // One more round at most. Without a limit, a camera that loses a setting each time would keep
    // this going forever.
    if (code == kSuccess && TakeOutage()) // it has missed some again
        code = send();
    TakeOutage(); // others it refuses, which would never end
    // After a failure the mark is set again, even if SendSettings cleared it in an earlier round,
    // and the next start tries once more.
    missedSettings = code != kSuccess;
    return code;
}

// What a camera refuses twice it would refuse at every return, so it comes back without that. Only a camera
// that has gone again ends the reopening.
void CDevice::RestoreSetting(const std::function<void()>& restore)
{
    // The second try runs only if the first failed. After two failures CheckPresence decides: a
    // present camera goes on without the setting, a missing one makes Check throw.
    if (Guarded(restore) != kSuccess && Guarded(restore) != kSuccess)
        Check(CheckPresence());
}

void CDevice::RestoreMirror()
{
    // Reads the effect that is in force and sets the same value again, which sends it to the
    // camera.
    uint32_t mirror = 0;
    Check(GetRopEffect(&mirror));
    Check(SetRopEffect(mirror));
}

void CDevice::RestoreCcdExposure()
{
    uint32_t triggered = 0;
    // The sensor gets its trigger mode before the exposure, which is applied below.
    if (link.IsTriggerActive(&triggered) && triggered)
        RestoreSetting([this] { Check(sensor->SetTriggerMode(1)); });
    // It is no new exposure, so flash times that were set after it stay.
    const uint32_t follows = std::exchange(sensor.settings.flashFollowsExposure, 0);
    sensor.ApplyExposureAndTrigger(sensor.GetCurrentExposure(), 0);
    // Put back after the exposure, so later changes of exposure carry the flash times along as
    // before.
    sensor.settings.flashFollowsExposure = follows;
}

// Nothing here ends the reopening.
void CDevice::RestoreHotPixels()
{
    if (!sensor.SupportsHotPixelCorrection() || !link.board.Has(capability::HotPixelCorrection))
        return;
    using enum CSoftwareBadPixel::Mode;
    const uint32_t mode = sensor.settings.badPixelMode;
    // Values from this constant on are queries, not modes. A mode that asks for the software list
    // and the sensor's own correction at once isn't sent either.
    if (mode >= VY_GET_HOT_PIXEL_MODE || ((mode & SoftwareList) && (mode & InSensor)))
        return;
    std::ignore = MakeSurely([&] { return ApplyHotPixelMode(mode); });
    // The sensor learns the mode that the conversion has now, after the call above may have
    // changed it.
    std::ignore = sensor.SetBadPixelCorrection(conversion.HotPixels().GetCorrectionMode(),
                                               sensor.settings.badPixelThreshold);
}

void CDevice::RestoreIo()
{
    RestoreSetting([this] { Check(io.RestorePins()); });
    if (link.board.IsZent())
        RestoreSetting([this] { Check(link.PushIoBlock()); }); // makes the pins that flash outputs again
    const bool pulsesExpose = GetMultiExposure() == 1;
    // When the pulses make the exposure, the PWM mode is left alone. A mode that can't be read is
    // skipped, not replaced by a default.
    if (uint32_t mode = 0; !pulsesExpose && io.GetPwmMode(&mode) == kSuccess)
        RestoreSetting([&] { Check(io.SetPwmMode(mode)); }); // the pulses go with it

    if (uint8_t exchanged = 0; io.GetGpioMode(1, &exchanged) == kSuccess && exchanged != 0)
        RestoreSetting([&] { Check(io.SetGpioMode(1, exchanged)); });
    // Each pin is restored on its own, so a refusal of one doesn't keep the other from its
    // configuration.
    for (uint32_t gpio : {1u, 2u}) {
        uint32_t word = 0;
        if (io.GetGpioConfigWord(gpio, &word) == kSuccess)
            RestoreSetting([&] { Check(io.SetGpioConfigWord(gpio, word)); });
    }
}

// The driver reports event 20 only while somebody listens.
void CDevice::RestoreDriverEvents()
{
    // Three kinds of listeners count: a window message, an event, and the event manager. One is
    // enough to switch the driver's report on again.
    uint32_t hasWindow = 0, isEnabled = 0;
    events.IsMessageEnabled(&hasWindow, CEventHandler::kDriverMessage);
    events.IsEventEnabled(&isEnabled, CEventHandler::kDriverEvent);
    if (!hasWindow && !isEnabled && !m_eventManager->IsEventEnabled(CEventHandler::kDriverEvent))
        return;
    EventConfigurationRecord on{};
    on.on = 1;
    RestoreSetting([&] { Check(driver.DeviceIoRequest(request::EventConfiguration, &on, sizeof on)); });
}

void CDevice::RestartLive()
{
    // This board gets a pause before its first image, with a length that depends on the sensor.
    if (link.board.Is(board::kUsb3KB))
        platform::SleepMs(sensor.Traits().compactBoardRestMs);
    if (Guarded([this] { Check(capture.CaptureVideo(0, false)); }) == kSuccess)
        return;
    // Throws if the camera has gone, so the start below is only asked of one that is present.
    Check(CheckPresence());
    link.Control()->StartLiveLater(); // the camera may have missed it, or is about to go again
}

// ---- what the camera tells about itself

// At first, and whenever it may have changed: a camera can come back at another port.
int CDevice::RefreshBoardInfo()
{
    // A failure leaves the bus speed as it was.
    if (const int code = link.LearnBoard())
        return code;
    // Needs the board's information from the call above, because the kind of link and its flags
    // decide how the speed is found.
    busSpeed = LinkSpeed();
    if (!link.board.IsGigE())
        controls.hotPixelFlag = link.board.information.flags & 1;
    return kSuccess;
}

void CDevice::ReadEepromImage(uint32_t deviceId)
{
    if (link.board.IsGigE()) {
        // A failed read is ignored: the camera then has no board information to show but works.
        std::ignore = MakeSurely([&] { return ReadNetworkEepromImage(deviceId); });
        return;
    }
    BoardEepromRecord image{};
    auto* bytes = reinterpret_cast<uint8_t*>(&image);
    constexpr int32_t kStructured = -2;
    // Tried twice, and the stored image changes only after a complete read, so a failed one leaves
    // no half-filled record.
    if (eeprom.ReadEeprom(0, bytes, kStructured) == kSuccess ||
        eeprom.ReadEeprom(0, bytes, kStructured) == kSuccess)
        m_eeprom = image;
}

uint32_t CDevice::LinkSpeed()
{
    constexpr uint8_t kHighSpeed = 0x08;
    // The order matters: the flags for USB speeds are read only after network and virtual cameras
    // have been sorted out.
    if (link.board.HasTransferControl())
        return ReadNetworkSpeed();
    if (link.board.IsZent())
        return virtual_device::zent::GetZentLinkSpeed(m_deviceId);
    if (!(link.board.information.flags & kHighSpeed))
        return VY_BUS_USB_1;
    return link.board.fastLink ? VY_BUS_USB_3 : VY_BUS_USB_2;
}

uint32_t CDevice::ReadNetworkSpeed()
{
    DeviceInformationRecord record{};
    // If the device can't be asked, gigabit is assumed.
    if (devicedriver::ReadDeviceInformation(GetDeviceId(), &record) != kStatusSuccess)
        return VY_BUS_ETHERNET_1000;
    // std::bit_cast compiles only if both structures have the same size, so the two can't drift
    // apart unnoticed in their length.
    const auto info = std::bit_cast<VY_DEVICE_INFO>(record);
    // The slower end limits the link: a camera at 1000 behind an adapter at 100 counts as 100.
    switch (std::min<uint32_t>(info.link, info.adapter_link)) { // Mbit/s
    case 10:
        return VY_BUS_ETHERNET_10;
    case 100:
        return VY_BUS_ETHERNET_100;
    case 10000:
        return VY_BUS_ETHERNET_10000;
    // Covers 1000 and speeds without a constant here, so 2500 is reported as gigabit.
    default:
        return VY_BUS_ETHERNET_1000;
    }
}

int CDevice::QueryDeviceInfoRecord(DeviceInformationRecord* out)
{
    const uint32_t id = GetDeviceId();
    const auto* technology = devicedriver::FindTechnology(devicedriver::TechnologyOfDeviceId(id));
    DeviceInformationRecord record{};
    // The driver counts from its own start, so the offset of the technology is taken off: with an
    // offset of 1000, device 1003 is asked for as 3. An unknown technology keeps the number.
    record.device = technology ? id - technology->idOffset : id;
    uint32_t returned = 0;
    const int result = driver.DeviceIoRequest(request::DeviceInformation, &record, sizeof record, &returned);
    if (result != kSuccess)
        return result;
    // A shorter answer would leave zeros in the rest of the record, so it fails, and the caller's
    // record stays unchanged.
    if (returned != sizeof record)
        return kIoFailed;
    *out = record;
    return kSuccess;
}

int CDevice::CopyBoardInfo(BoardEepromRecord* out) const
{
    if (!out)
        return kFailure;
    *out = m_eeprom;
    // Ends the text fields of the copy with a zero, so callers can read them as strings; m_eeprom
    // itself keeps what the camera sent.
    for (char* end : {std::end(out->maker), std::end(out->version), std::end(out->date)})
        end[-1] = 0; // the camera's memory may never have been written
    out->reserved[7] = 0;
    return kSuccess;
}

// ---- temperature

void CDevice::StartTemperatureMonitor()
{
    m_temperature = std::make_shared<LevelMonitor>(*this);
    constexpr uint32_t kWatches = 3, kOwnGroup = 3;
    // All three watches lead to the same message, so a listener has to ask for the level to know
    // what changed.
    for (uint32_t watch = 0; watch < kWatches; ++watch)
        m_temperature->Connect(watch, kOwnGroup, [this] { events.Signal(VY_MSG_TEMPERATURE); });
    m_temperature->Start();
}

void CDevice::StopTemperatureMonitor()
{
    // The monitor is stopped but kept, so Restore can start it again with its connections.
    if (m_temperature)
        m_temperature->Stop();
}

int CDevice::GetTemperatureValue(uint32_t* level)
{
    // Tells a camera without a sensor for temperature from one whose monitor wasn't started, for
    // instance because opening failed before that.
    if (!link.board.temperature)
        return kNotSupportedByCamera;
    if (!m_temperature)
        return kFailure;
    *level = m_temperature->GetState();
    return kSuccess;
}

// ---- features and gains

int CDevice::LeaveStandby()
{
    // A camera that isn't in standby succeeds without its live images being touched.
    return link.GetStandbyState() != 0 ? StopLiveAndForwardSwitch(this, 0) : kSuccess;
}

int CDevice::RestartSensor(FitToLink fit)
{
    return sensor.StartAnew(fit);
}

int CDevice::DeviceFeatureCommand(uint32_t command, void* buffer, uint32_t size)
{
    const int result = sensor.DeviceFeatureCommand(command, buffer, size);
    constexpr uint32_t kSupportedFeatures = 1;
    // Only a successful query for the supported features goes on to the board; other commands
    // return the sensor's result unchanged.
    if (result != kSuccess || command != kSupportedFeatures || link.board.IsUsb2())
        return result;

    // Some boards add a feature of their own.
    CameraMessage message{0xAB40, {}};
    constexpr uint16_t kBoardFeature = 4;
    // The answer must carry 0xAB in its high byte, whatever the low byte is. Without a valid
    // answer the feature is simply not added and the sensor's result stands.
    if (driver.ExchangeMessage(&message, 14, 14, 3) != kSuccess || message.number >> 8 != 0xAB ||
        !(message.data[4] & kBoardFeature))
        return result;
    // Checked only here, since the buffer is written by this function; these errors are thrown,
    // not returned.
    if (!buffer)
        throw VYIErrorException(kNullPointer);
    if (size != sizeof(uint32_t))
        throw VYIErrorException(kInvalidParameter);
    *static_cast<uint32_t*>(buffer) |= camera::feature::BoardFeature;
    return result;
}

int CDevice::GetDefaultHardwareGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const int result = sensor.GetDefaultGains(master, red, green, blue);
    // A missing infrared filter is no error for the caller, but the gains then stay as the sensor
    // left them.
    if (result != kSuccess)
        return result == kNoIrFilter ? kSuccess : result;
    // Replaces the three color gains by those of the color correction; the master gain stays the
    // sensor's.
    std::tie(*red, *green, *blue) = conversion.ColorCorrection().GetSetGains();
    return kSuccess;
}

uint32_t CDevice::GetEdgeEnhancement()
{
    return conversion.EdgeEnhancement().GetLevel();
}

uint32_t CDevice::SetEdgeEnhancement(uint32_t level)
{
    return conversion.EdgeEnhancement().SetLevel(level);
}

int CDevice::StealVideo(uint32_t wait)
{
    uint32_t live = 0;
    // An image can be taken from the display only while live images run and the library does the
    // displaying.
    if (!link.IsCapturing(&live) || !live || !(capture.GetDisplayMode() & kLibraryDisplay))
        return kInvalidParameter;
    if (link.ConvertsInCamera() && capture.GetStealColorMode() != link.colorMode)
        return kInvalidParameter; // no raw image arrives to make another mode of
    const SettingsLock::Loan loan(controls.settingsLock);
    capture.RequestSteal();
    // Without waiting, success means only that the request was made, not that the image has been
    // shown.
    return wait == 1 ? capture.WaitForDisplayDone(link.GetWantedTimeout()) : kSuccess;
}

// ---- what the parts ask

int CDevice::GetSensorInfo(SensorInfoRecord& out)
{
    return sensor.GetSensorInfo(&out);
}

uint16_t CDevice::ReadSensorRegisterWord()
{
    return sensor.ReadSensorRegisterWord();
}

void CDevice::SetSourceFormat(uint16_t, uint32_t colorMode, uint32_t converter)
{
    conversion.SetActiveColorMode(static_cast<int32_t>(colorMode), converter);
}

uint32_t CDevice::ExternalTrigger()
{
    uint32_t mode = 0;
    capture.GetExternalTrigger(&mode);
    return mode;
}

uint32_t CDevice::GetLongExposure()
{
    uint32_t on = 0;
    sensor->GetLongExposure(&on);
    return on;
}

double CDevice::GetLongestExposure()
{
    double minimum = 0, maximum = 0, increment = 0;
    // Returns 0 if the range can't be read, so callers have to treat 0 as unknown.
    return sensor.GetExposureRangeCurrent(&minimum, &maximum, &increment) == kSuccess ? maximum : 0;
}

// With a second try: a request that gets lost must not end the images. When that gets lost as well, images
// that ran before a setting start later.
int CDevice::CaptureVideo(int wait, int mode)
{
    const bool checksMemories = mode == 1;
    const auto start = [&] {
        // Missed settings are sent only when the caller says that this start lies between
        // settings. A failed recovery counts as a failed start, so the second try repeats both.
        const bool mayRecover = mode == CapEng::CaptureControl::kBetweenSettings;
        const int ready = mayRecover ? Recover() : kSuccess;
        return ready != kSuccess ? ready : capture.CaptureVideo(wait, checksMemories);
    };
    int code = start();
    if (code != kSuccess)
        code = start();
    uint32_t live = 0;
    // A refusal, or a start that the trigger forbids, would come out the same later, so no later
    // start is asked for.
    const bool isFinal = code == kSuccess || IsRefusal(code) || code == kNotWithTrigger;
    if (!checksMemories && !isFinal && !link.IsLiveEndless(&live))
        link.Control()->StartLiveLater();
    // The caller still gets the error, even if a later start has been arranged.
    return code;
}

// ---- live capture, paused

PausedLive::PausedLive(PausedLive&& other) noexcept
    : m_device(std::exchange(other.m_device, nullptr)),
      m_stopped(std::exchange(other.m_stopped, false)),
      m_wait(other.m_wait)
{
}

int PausedLive::Stop()
{
    // Pause notes in m_stopped whether images were stopped, and Resume depends on that. An object
    // that was moved from has no device and fails.
    return m_device ? m_device->capture.Pause(&m_stopped) : kInvalidParameter;
}

void PausedLive::Pause()
{
    Check(Stop());
}

int PausedLive::Resume()
{
    if (!m_device)
        return kInvalidParameter;
    // The flag is cleared before resuming, so a second call does nothing, even if the first one
    // failed. Images that weren't stopped here aren't started.
    return std::exchange(m_stopped, false) ? m_device->capture.Resume(m_wait) : kSuccess;
}
