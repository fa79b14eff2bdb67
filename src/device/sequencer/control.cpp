/*
 * Drives the camera's sequencer by pairs of command and value, and keeps its own copy of the sets,
 * paths, enabled features and modes. GetPath and GetFeatureValue answer from that copy, and
 * RestoreToCamera replays it. A set is made from the settings the camera has at that moment:
 * StoreSet notes their values, then Recorder passes the register writes behind them to the
 * firmware. The calls go from editing, by way of selecting, adjusting and storing sets, to
 * running; editing and running exclude each other. When the readout has changed since a set was
 * sent, the sets are replayed before the next run.
 */
#include "device/sequencer/control.h"

#include "camera/factors.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/sequencer_control.h"
#include "link/control.h"
#include "link/features/records.h"
#include "link/features/request_manager.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace sequencer {

namespace {

// Serves sensors that bring no request manager of their own. For any other family the throw leaves
// the constructor of Recorder, so no set can be recorded there.
CommandBus BusOfClassicSensor(SensorFamily family)
{
    if (IsE2v(family))
        return {.busType = 0,
                .addressBytes = 1,
                .addressBits = 7,
                .dataBytes = 2,
                .dataBits = 16,
                .command = 0x14};
    if (family == SensorFamily::MT9P001 || family == SensorFamily::MT9V022)
        return {.busType = 1,
                .addressBytes = 1,
                .addressBits = 8,
                .dataBytes = 2,
                .dataBits = 16,
                .command = 0x48,
                .dataOrder = ByteOrder::LowFirst};
    throw VYIErrorException(kNotSupported);
}

CRequestManager SensorChannel(CDevice& device)
{
    if (const auto& channel = device.sensor->GetRequestManager())
        return CRequestManager(*channel);
    return CRequestManager(device.driver, BusOfClassicSensor(FamilyOf(device.GetSensorId())));
}

FeatureValue Scaled(FeatureValue value, double factor)
{
    // Only positions are int32_t; exposure, gains and flash pass unchanged. Rounding matters on
    // the way back: 101 times 3 is 303, and 303 * (1 / 3.0) may come out just below 101, which a
    // plain cast would make 100.
    if (auto* place = std::get_if<int32_t>(&value))
        *place = static_cast<int32_t>(std::lround(*place * factor));
    return value;
}

template <class Value>
Value FirstBytes(std::span<const uint8_t> bytes)
{
    // Starting from 0 lets a record be shorter than Value: the bytes that are missing stay 0. A
    // longer record is cut to the size of Value.
    Value value = 0;
    std::memcpy(&value, bytes.data(), std::min(sizeof value, bytes.size()));
    return value;
}

}

std::shared_ptr<ISequencerControl> CreateSequencerControl(CDevice& device)
{
    if (!device.link.board.Has(capability::Sequencer))
        return std::make_shared<ISequencerControl>();
    return std::make_shared<SequencerControl>(device);
}

SequencerControl::SequencerControl(CDevice& device) : m_device(device)
{
    // If the driver refuses, this throws and no control comes into being.
    Send(kReset, 1);
}

void SequencerControl::Send(Command command, uint32_t value)
{
    Check(m_device.driver.SetFeature(capability::Sequencer, 0, DevFeatureSequencer{command, value}));
}

uint32_t SequencerControl::Ask(Command command)
{
    DevFeatureSequencerStatus status{command, 0};
    Check(m_device.driver.GetFeature(capability::Sequencer, status));
    return status.value;
}

// ---- modes

// It needs a trigger, and a sensor that reads out one area.
bool SequencerControl::CanBeUsed()
{
    // A trigger state that can't be read counts as no trigger.
    uint32_t triggered = 0, areas = 0;
    if (!m_device.link.IsTriggerActive(&triggered) || !triggered)
        return false;
    if (m_device.sensor.AreAreasMerged() || m_device.sensor.GetAoiModeFlag())
        return false;
    // A sensor that fails this command has no sequence of areas, which is fine here. Only a
    // success with a count other than 0 rules the sequencer out.
    return m_device.sensor.AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE, &areas, sizeof areas) != kSuccess ||
           areas == 0;
}

void SequencerControl::SetSequencerEnabled(bool on)
{
    // Editing blocks both directions, but CanBeUsed is asked only for switching on. So a running
    // sequencer can still be stopped after the trigger has been switched off.
    if (m_editing || (on && !CanBeUsed()))
        throw VYIErrorException(kNotSupported);
    uint32_t live = 0;
    if (on && m_device.link.IsCapturing(&live) && live)
        throw VYIErrorException(kCaptureRunning);
    // The registers in a set were computed for the readout of their time, so they have to be
    // renewed before the camera uses them.
    if (on && AreSetsOutdated())
        RestoreToCamera();
    Send(kRun, on);
    if (m_running && !on)
        RepeatSettings();
    // Changed last: if RepeatSettings throws, this stays true, and another call to switch off
    // repeats the settings again.
    m_running = on;
}

void SequencerControl::SetConfigurationMode(bool on)
{
    if (m_running || (on && !CanBeUsed()))
        throw VYIErrorException(kNotSupported);
    Send(kEdit, on);
    m_editing = on;
}

void SequencerControl::RequireConfigurationMode() const
{
    if (!m_editing)
        throw VYIErrorException(kNotSupported);
}

uint32_t SequencerControl::GetFirmwareStatus()
{
    return Ask(kGetStatus);
}

uint32_t SequencerControl::GetCapabilities()
{
    constexpr uint32_t kSupported = 1, kByFirmware = 6;
    const bool asks = m_device.link.board.Has(capability::SequencerFeatures);
    // Bit 0 is set here without asking; the firmware can add only bits 1 and 2. An answer of 0xF
    // gives 1 | 6 = 7, and without SequencerFeatures the result is 1.
    return kSupported | (asks ? Ask(kGetCapabilities) & kByFirmware : 0);
}

void SequencerControl::Reset()
{
    Send(kReset, 1);
    // Has to come before Clear, which empties the list of features that RepeatSettings goes by. A
    // failure is held back until the copy is cleared, then thrown.
    const int repeated = m_running ? Guarded([this] { RepeatSettings(); }) : kSuccess;
    Clear();
    Check(repeated);
}

void SequencerControl::Clear()
{
    m_enabledFeatures.clear();
    for (Set& set : m_sets) {
        // The values in stored and reached are left behind. Nobody uses them while valid is false,
        // and StoreSet clears or refills them.
        set.valid = false;
        set.paths = {};
    }
    m_current = m_startSet = 0;
    m_selectedFeature = 0;
    m_running = m_editing = false;
}

// ---- sets

void SequencerControl::SelectSet(uint32_t index)
{
    if (index >= kSets)
        throw VYIErrorException(kInvalidParameter);
    Send(kSelectSet, index);
    // Follows the camera only after it has accepted the index, so that both work on the same set.
    m_current = index;
}

void SequencerControl::SetStartSet(uint32_t index)
{
    RequireConfigurationMode();
    Send(kStartSet, index);
    m_startSet = index;
}

void SequencerControl::SendCurrentSetCommand()
{
    Send(kCurrentSet, 0);
}

void SequencerControl::SaveCurrentSet()
{
    StoreSet();
}

void SequencerControl::StoreSet()
{
    Send(kStoreSet, 0);
    Set& set = Current();
    // If a later step throws, the set remains valid with an empty sentFor. AreSetsOutdated then
    // reports it, and the next start sends all sets again.
    set.valid = true;
    set.sentFor = {};
    set.stored.clear();
    // Positions are kept in pixels of the sensor and so outlast a change of the factor: 100 at
    // factor 2 is stored as 200, and at factor 4 it comes back as 50.
    for (int32_t feature : m_enabledFeatures)
        if (m_device.sensor->GetSequencer()->HasFeature(feature))
            set.stored[feature] = Scaled(ReadFeature(feature), PixelsOf(feature));
    // Goes through set.stored, which must be filled by now. Only when the firmware has the
    // registers does sentFor name the readout.
    RecordSet();
    set.sentFor = CurrentReadout();
}

// ---- features

void SequencerControl::SelectFeature(uint64_t feature)
{
    if (!m_device.sensor->GetSequencer()->HasFeature(static_cast<int32_t>(feature)))
        throw VYIErrorException(kNotSupported);
    m_selectedFeature = feature;
}

void SequencerControl::SetFeatureEnabled(bool on)
{
    RequireConfigurationMode();
    const auto feature = static_cast<int32_t>(m_selectedFeature);
    // Switching off what isn't on sends nothing; switching on is sent even if the feature is on
    // already.
    if (on || m_enabledFeatures.contains(feature))
        SwitchFeature(feature, on);
}

void SequencerControl::SwitchFeature(int32_t feature, bool on)
{
    // The second command carries only on or off, so the feature has to be selected right before
    // it. This leaves m_selectedFeature, the application's choice, as it is.
    Send(kSelectFeature, static_cast<uint32_t>(feature));
    Send(kSwitchFeature, on);
    if (on)
        m_enabledFeatures.insert(feature);
    else
        m_enabledFeatures.erase(feature);
}

bool SequencerControl::IsFeatureEnabled()
{
    return m_enabledFeatures.contains(static_cast<int32_t>(m_selectedFeature));
}

FeatureValue SequencerControl::GetFeatureValue()
{
    if (!Current().valid)
        throw VYIErrorException(kNotSupported);
    // These are the values the camera had when the set was recorded, with positions in image
    // pixels. They may differ from stored, which keeps what was wanted. A feature that isn't in
    // the set gives a default value, not an error.
    const auto value = Current().reached.find(static_cast<int32_t>(m_selectedFeature));
    return value != Current().reached.end() ? value->second : FeatureValue{};
}

uint64_t SequencerControl::GetSupportedFeatures()
{
    return m_device.sensor->GetSequencer()->GetFeatureMask();
}

uint64_t SequencerControl::GetEnabledFeatures()
{
    uint32_t mask = 0;
    for (int32_t feature : m_enabledFeatures)
        mask |= static_cast<uint32_t>(feature);
    // The numbers of the features are used as bits here, and KeepsImageSize tests the result that
    // way.
    return mask;
}

// Of the sensor for one of the image.
double SequencerControl::PixelsOf(int32_t feature) const
{
    const SensorGeometry& geometry = m_device.sensor.geometry;
    // Features other than the positions get FactorY too, without effect, as Scaled leaves their
    // values alone.
    return feature == AoiOffsetX ? geometry.FactorX() : geometry.FactorY();
}

FeatureValue SequencerControl::InImage(int32_t feature, const FeatureValue& stored) const
{
    return Scaled(stored, 1 / PixelsOf(feature));
}

FeatureValue SequencerControl::NearestPossible(int32_t feature, const FeatureValue& stored)
{
    CSensorBase& sensor = m_device.sensor;
    const auto place = [&](uint32_t most, uint32_t step) {
        // Takes sensor pixels and gives image pixels, ready for ApplyFeature. The limit comes
        // before the step: 107 wanted with 100 at most and a step of 8 becomes 100, then 96.
        const auto wanted = static_cast<uint32_t>(std::get<int32_t>(InImage(feature, stored)));
        return static_cast<int32_t>(camera::RoundDown(std::min(wanted, most), step));
    };
    double shortest = 0, longest = 0, step = 0;
    // When the range can't be read, the exposure drops through to the end and is used as stored.
    if (feature == Exposure && sensor.GetExposureRange(&shortest, &longest, &step) == kSuccess)
        return std::max(std::min(std::get<double>(stored), longest), shortest);
    if (feature == AoiOffsetX)
        return place(sensor.GetAoiPosXMax(), sensor.GetAoiPosXInc());
    if (feature == AoiOffsetY)
        return place(sensor.GetAoiPosYMax(), sensor.GetAoiPosYInc());
    return stored;
}

FeatureValue SequencerControl::ReadFeature(int32_t feature)
{
    CSensorBase& sensor = m_device.sensor;
    switch (feature) {
    case Exposure:
        return sensor.GetCurrentExposure();
    case Gain: {
        GainConfiguration gains{};
        Check(sensor.GetCurrentGains(&gains.master, &gains.red, &gains.green, &gains.blue));
        return gains;
    }
    case AoiOffsetX:
        return static_cast<int32_t>(sensor.geometry.image.x0);
    case AoiOffsetY:
        return static_cast<int32_t>(sensor.geometry.image.y0);
    case Flash: {
        FlashParam flash{};
        uint32_t mode = 0;
        Check(sensor.GetIoModeBits(&mode));
        // The remapping works on the mode in the upper 16 bits, so it comes before the shift down.
        // ApplyFeature goes the other way: mode 3 becomes 0x30000 first and is remapped then.
        m_device.RemapGpioNibble(&mode, 1);
        flash.mode = mode >> 16;
        Check(m_device.link.GetFlashTimes(&flash.delay, &flash.duration));
        return flash;
    }
    default:
        throw VYIErrorException(kNotSupported);
    }
}

// A value of another kind throws.
void SequencerControl::ApplyFeature(int32_t feature, const FeatureValue& value)
{
    CSensorBase& sensor = m_device.sensor;
    const auto move = [&](int32_t x, int32_t y) {
        const Rect& area = sensor.geometry.image;
        const auto left = static_cast<uint32_t>(x), top = static_cast<uint32_t>(y);
        constexpr uint32_t kMoveOnly = 1;
        // Right and bottom belong to the area: left 10 with a width of 100 ends at 109. Leaving
        // out the - 1 would make the image larger with each move.
        Check(sensor.SetImageArea({left, top, left + area.width() - 1, top + area.height() - 1}, kMoveOnly));
    };
    switch (feature) {
    case Exposure:
        // Only a negative result is a failure here, so Check, which compares with success,
        // wouldn't fit.
        if (sensor.ApplyExposureAndTrigger(std::get<double>(value), 0) < 0)
            throw VYIErrorException(kFailure);
        break;
    case Gain: {
        const auto& gains = std::get<GainConfiguration>(value);
        Check(sensor.SetHardwareGain(gains.master, gains.red, gains.green, gains.blue));
        break;
    }
    case AoiOffsetX:
        move(std::get<int32_t>(value), static_cast<int32_t>(sensor.geometry.image.y0));
        break;
    case AoiOffsetY:
        move(static_cast<int32_t>(sensor.geometry.image.x0), std::get<int32_t>(value));
        break;
    case Flash: {
        const auto& flash = std::get<FlashParam>(value);
        uint32_t mode = flash.mode << 16, offset = 0;
        m_device.RemapGpioNibble(&mode, 1);
        Check(sensor.SetIoMode(mode));
        Check(sensor.GetFlashOffset(&offset));
        Check(sensor.SetTimer(flash.delay, flash.duration, offset));
        break;
    }
    }
}

// ---- paths

void SequencerControl::SetPathField(uint32_t path, Command field, uint32_t value)
{
    // The command doesn't name the path; the caller must have sent kSelectPath for the same one.
    // The copy changes only after the camera has accepted the value.
    Send(field, value);
    Path& kept = Current().paths.at(path);
    (field == kNextIndex       ? kept.nextIndex
     : field == kTriggerSource ? kept.triggerSource
                               : kept.triggerActivation) = value;
}

void SequencerControl::SetPath(uint32_t index, const Path& path)
{
    RequireConfigurationMode();
    if (index >= kPaths)
        throw VYIErrorException(kNotSupported);
    Send(kSelectPath, index);
    SetPathField(index, kTriggerSource, path.triggerSource);
    SetPathField(index, kTriggerActivation, path.triggerActivation);
    SetPathField(index, kNextIndex, path.nextIndex);
}

Path SequencerControl::GetPath(uint32_t index)
{
    if (index >= kPaths)
        throw VYIErrorException(kInvalidParameter);
    return Current().paths[index];
}

// ---- the registers that make up a set

// Sends recorded register writes to the firmware, which keeps them with the selected set.
class SequencerControl::Recorder
{
public:
    enum class Registers
    {
        All,
        Written, // by the library since the camera was opened
    };

    explicit Recorder(CDevice& device)
        : m_device(device),
          m_registers(SensorChannel(device)),
          m_features(device.driver, {.busType = 3}),
          m_flash(device.driver, {.busType = 4})
    {
        // From here on AddFeature only collects, and Flush sends everything together.
        for (CRequestManager* channel : {&m_registers, &m_features, &m_flash})
            channel->BeginBatch();
    }

    void AddFeature(int32_t feature, Registers which = Registers::All)
    {
        const RegisterStore& store = m_device.sensor->GetSequencer()->GetRegisterStore(feature);
        // An entry without bytes is a register of the feature for which no write was recorded. All
        // includes it with the value it has now, Written leaves it out.
        for (const auto& [key, bytes] : store)
            if (which == Registers::All || !bytes.empty())
                AddRegister(key, bytes);
        if (store.empty() && feature == Flash)
            AddFlash();
    }

    void Flush(uint8_t flags)
    {
        // All three batches go out before a result is looked at, so one failure doesn't hold back
        // the others. The first one in this order is thrown.
        const int results[]{m_registers.FlushBatch(flags), m_features.FlushBatch(flags),
                            m_flash.FlushBatch(flags)};
        for (int result : results)
            Check(result);
    }

private:
    void AddRegister(const RegisterKey& key, std::span<const uint8_t> recorded)
    {
        if (recorded.empty())
            Check(m_registers.WriteRegister(key.address, ReadNow(key)));
        else if (key.kind == RegisterKind::List || key.kind == RegisterKind::Bus)
            Check(m_registers.WriteRegister(key.address, FirstBytes<uint16_t>(recorded)));
        else if (key.kind == RegisterKind::Feature)
            Check(m_features.Write({}, recorded));
        else
            Check(m_registers.AppendRawRecord(recorded));
    }

    void AddFlash()
    {
        const auto* control = m_device.link.Control();
        if (!control || !control->IsOpen())
            throw VYIErrorException(kFailure);
        const CaptureIoBlock block = control->GetWantedConfig().io;
        Check(m_flash.Write({}, {reinterpret_cast<const uint8_t*>(&block), sizeof block}));
    }

    // For a register that nobody has written since the camera was opened.
    uint32_t ReadNow(const RegisterKey& key)
    {
        uint32_t value = 0;
        // Stays a failure for kinds that can't be read back. The recording then ends with an error
        // instead of putting a 0 into the set.
        int result = kFailure;
        const CommandBus& bus = m_registers.GetBus();
        if (key.kind == RegisterKind::List)
            result = m_device.driver.ReadRegister(static_cast<uint16_t>(key.address), &value);
        else if (key.kind == RegisterKind::Bus)
            result = m_device.driver.ReadI2C(bus.command, key.address,
                                             std::min<uint32_t>(bus.dataBytes, sizeof value),
                                             reinterpret_cast<uint8_t*>(&value), m_device.GetSensorId());
        else if (key.kind == RegisterKind::Command)
            result = SensorChannel(m_device).ReadRegister(key.address, &value);
        if (result != kSuccess)
            throw VYIErrorException(kFailure);
        return value;
    }

    CDevice& m_device;
    CRequestManager m_registers, m_features, m_flash;
};

void SequencerControl::RecordSet()
{
    Set& set = Current();
    set.reached.clear();
    Recorder recorder(m_device);
    for (const auto& [feature, value] : set.stored) {
        // A feature can have been switched off since the set was stored. It is left out here but
        // stays in stored, so reached lists only what was recorded this time.
        if (!m_enabledFeatures.contains(feature))
            continue;
        recorder.AddFeature(feature);
        set.reached[feature] = ReadFeature(feature);
    }
    recorder.Flush(m_device.link.board.Has(capability::SequencerFeatures) ? 0x42 : 0x82);
}

bool SequencerControl::AreSetsOutdated()
{
    const Readout now = CurrentReadout();
    // Of a long exposure more may be possible with the present frame rate.
    const auto isCut = [&](const Set& set) {
        const auto reached = set.reached.find(Exposure);
        if (reached == set.reached.end())
            return false;
        // With 50 ms stored, 33 ms reached and rows of 0.02 ms, a limit that has risen to 40 ms
        // counts as a cut, as 40 > 33.04. The two rows of slack keep mere rounding to whole rows
        // from causing a replay.
        const FeatureValue possible = NearestPossible(Exposure, set.stored.at(Exposure));
        return std::get<double>(possible) > std::get<double>(reached->second) + 2 * now.rowTime;
    };
    return std::ranges::any_of(
        m_sets, [&](const Set& set) { return set.valid && (set.sentFor != now || isCut(set)); });
}

SequencerControl::Readout SequencerControl::CurrentReadout()
{
    CSensorBase& sensor = m_device.sensor;
    double shortest = 0, longest = 0;
    // Any difference in these fields makes every valid set outdated. A new setting that changes
    // the registers of a set has to be added here, or old sets would run on unnoticed.
    Readout now{.scaler = sensor.geometry.scaler,
                .clock = sensor.settings.pixelClock,
                .width = sensor.geometry.sensor.width(),
                .height = sensor.geometry.sensor.height(),
                .binning = sensor.geometry.binning.mode,
                .subsampling = sensor.geometry.subsampling.mode,
                .gainBoost = sensor.GetGainBoost()};
    sensor.GetExposureRange(&shortest, &longest, &now.rowTime); // exposures have the steps of rows
    m_device.GetRopEffect(&now.mirror);
    return now;
}

// The sensor still has what the set of its last image wrote past the library, which believes to know what is
// in there.
void SequencerControl::RepeatSettings()
{
    constexpr uint8_t kAtOnce = 2;
    if (m_enabledFeatures.empty()) // as on sensors that have none
        return;
    const auto registers = m_device.sensor->GetSequencer();
    Recorder recorder(m_device);
    for (int32_t feature : m_enabledFeatures)
        if (registers->HasFeature(feature))
            recorder.AddFeature(feature, Recorder::Registers::Written);
    recorder.Flush(kAtOnce);

    // Some write the place by a way that nobody records.
    const auto isRecorded = [&](int32_t feature) {
        // One register without a recorded write is enough to leave the position in doubt after the
        // flush; the whole area is then applied anew. A position that isn't enabled was never
        // changed by a set and needs nothing.
        return !m_enabledFeatures.contains(feature) ||
               std::ranges::none_of(registers->GetRegisterStore(feature),
                                    [](const auto& entry) { return entry.second.empty(); });
    };
    CSensorBase& sensor = m_device.sensor;
    if (!isRecorded(AoiOffsetX) || !isRecorded(AoiOffsetY))
        Check(sensor.ApplyAoi(sensor.geometry.image, 1));
}

// What the application has stored stays as it is, also after a failure: the next return needs it again.
void SequencerControl::RestoreToCamera()
{
    // Done first, so that a failure on the way leaves the sets outdated and the next start tries
    // again.
    for (Set& set : m_sets)
        set.sentFor = {};
    Send(kReset, 1);
    if (!m_running && !m_editing && m_enabledFeatures.empty() && std::ranges::none_of(m_sets, &Set::valid))
        return;

    // Sent directly, because SetConfigurationMode would refuse while m_running is set and would
    // change m_editing. The mode is closed again before the result is checked, so a failure
    // doesn't leave the camera in it.
    Send(kEdit, true);
    const int restored = Guarded([this] { RestoreSets(); });
    if (!m_editing)
        Send(kEdit, false);
    Check(restored);
    const Readout now = CurrentReadout();
    for (Set& set : m_sets)
        set.sentFor = now;
    if (m_running)
        Send(kRun, true);
}

// A set that fails doesn't keep the others from the camera; the first failure is told.
void SequencerControl::RestoreSets()
{
    int result = kSuccess;
    const auto make = [&](auto step) {
        const int code = Guarded(step);
        result = result != kSuccess ? result : code;
    };
    std::map<int32_t, FeatureValue> present; // the sets go into the camera by way of its settings
    // Walks a copy, as SwitchFeature writes to the original. A failure in this loop ends the
    // restoring at once, since the present settings must be known before the sets overwrite them.
    for (int32_t feature : std::set(m_enabledFeatures)) {
        SwitchFeature(feature, true);
        if (m_device.sensor->GetSequencer()->HasFeature(feature))
            present[feature] = ReadFeature(feature);
    }
    const uint32_t current = m_current;
    for (uint32_t index = 0; index < kSets; ++index)
        make([&] { RestoreSet(index); });
    // RestoreSet has moved m_current from set to set. It is put back here already, in case the
    // SelectSet below fails.
    m_current = current;
    for (const auto& [feature, value] : present) // else the camera would stay as its last set
        make([&] { Check(MakeSurely([&] { return Guarded([&] { ApplyFeature(feature, value); }); })); });
    make([&] { Send(kStartSet, m_startSet); });
    make([&] { SelectSet(current); });
    Check(result);
}

void SequencerControl::RestoreSet(uint32_t index)
{
    if (!m_sets[index].valid)
        return;
    SelectSet(index);
    for (const auto& [feature, value] : Current().stored)
        if (m_enabledFeatures.contains(feature))
            CheckHeard(Guarded([&] { ApplyFeature(feature, NearestPossible(feature, value)); }));
    for (uint32_t path = 0; path < kPaths; ++path) {
        Send(kSelectPath, path);
        // The copy has these values already, so they are sent without SetPathField.
        Send(kNextIndex, Current().paths[path].nextIndex);
        Send(kTriggerActivation, Current().paths[path].triggerActivation);
        Send(kTriggerSource, Current().paths[path].triggerSource);
    }
    Send(kStoreSet, 0);
    // Not StoreSet, which would read the values anew: an exposure cut by the present frame rate
    // would then replace the one the application wanted.
    RecordSet();
}

bool KeepsImageSize(CDevice& device)
{
    constexpr uint64_t kPosition = AoiOffsetX | AoiOffsetY;
    if (!device.sensor.Traits().sequenceHoldsSize)
        return false;
    const auto control = device.GetSequencerControl();
    // IsSupported has to be asked first, since the other two throw on cameras without a sequencer.
    return control->IsSupported() && control->IsSequencerEnabled() &&
           (control->GetEnabledFeatures() & kPosition);
}

}

bool IsSequencerActive(CDevice& device)
{
    const auto control = device.GetSequencerControl();
    // Editing counts as active, too. The order matters here as well: without a sequencer both
    // later questions would throw.
    return control->IsSupported() && (control->IsConfigurationMode() || control->IsSequencerEnabled());
}
