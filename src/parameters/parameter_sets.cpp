/*
 * Moves all settings of a camera at once between the camera, a text file and the camera's own
 * sets, with a CameraParameterRecord as the form in between. A load sorts the name with Classify,
 * reads and checks the record, and applies it inside ChangeAllSettings, which wakes the camera and
 * holds live images back. A save collects the record from the camera first and then writes it. The
 * free functions answer with codes, while the ParameterSet class turns the same codes into
 * exceptions. ParameterSetCommand maps the public commands to whichever implementation
 * CreateParameterSet picks.
 */
#include "parameters/parameter_sets.h"

#include "base/command_buffer.h"
#include "base/errors.h"
#include "base/file_bytes.h"
#include "camera/parameter_record.h"
#include "device/automatic/auto_controls.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/functions/functions.h"
#include "img/color_modes.h"
#include "link/outage.h"
#include "link/settings_together.h"
#include "parameters/parameter_file.h"
#include "parameters/zent_parameter_set.h"
#include "platform/dialogs.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <tuple>
#include <utility>

namespace {

constexpr const char* kFirstSet = "/cam/set1";

// A file, or one of the camera's own sets.
struct Place
{
    std::filesystem::path file;
    // Apply and Save treat 0 as "this is a file", so file has a meaning only then.
    uint32_t set = 0; // ParameterSet1, ParameterSet2 or 0
};

Place Classify(const std::filesystem::path& name)
{
    // Only these exact names mean a set. "/cam/set3", for example, falls through and is treated as
    // a file name.
    if (name == kFirstSet || name == "\\cam\\set1")
        return {{}, ParameterSet1};
    if (name == "/cam/set2" || name == "\\cam\\set2")
        return {{}, ParameterSet2};
    return {WholePath(name)};
}

std::optional<std::filesystem::path> AskIniFile(CDevice& device, platform::Purpose purpose)
{
    const platform::Filter filter{"Ini-File (*.ini)", "*.ini"};
    const auto choice = platform::AskFile(purpose, {&filter, 1}, 0, "ini", device.capture.GetDisplayWindow());
    return choice ? std::optional(choice->path) : std::nullopt;
}

// Settings that a file doesn't name become the standard ones, unless it says that they stay.
bool KeepsOtherSettings(const CameraParameterRecord& record)
{
    // Both conditions must hold. A record without SettingsReplacementMethod doesn't keep the
    // others, and one without VerticalAoiMergeMode counts as 0 there. Method 1 with merge mode 2
    // therefore still brings the standard settings.
    return Given(record, &CameraParameterRecord::SettingsReplacementMethod) == 1 &&
           Given(record, &CameraParameterRecord::VerticalAoiMergeMode).value_or(0) == 0;
}

struct Source
{
    CameraParameterRecord record{};
    CSimpleIniA text; // of a file
};

// Changes nothing.
int Read(CDevice& device, const Place& place, Source& source)
{
    // Only a file fills source.text; for a set it stays empty, which is why Apply has to tell the
    // two apart. A record that was read well can still be refused here, before anything is set.
    const int code = place.set ? device.functions.ReadEepromSet(place.set, source.record)
                               : ParameterFileReader(place.file, source.record, source.text);
    return code == kSuccess ? CheckParameterSet(device, source.record) : code;
}

int Apply(CDevice& device, const Place& place, const Source& source)
{
    const CameraParameterRecord& record = source.record;
    // The order matters: the standard settings come first and the record goes over them, since the
    // other way round they would wipe out what was loaded. If the standard ones fail, the record
    // is applied all the same, and the earlier failure is the one answered.
    TakeControlFromCamera(device, kSensorBrightness | SensorWhiteBalance);
    const bool keep = KeepsOtherSettings(record);
    const int code = keep ? int{kSuccess} : ApplyDefaultParameterSet(device);
    device.keepSettingsOnLoad = keep;
    CColormodeInf& colorModes = device.link.ColorModes();
    // The record of a set carries the chosen converters in its own bytes, while a file has them in
    // its text.
    if (place.set)
        colorModes.LoadSelectedConverters({reinterpret_cast<const uint8_t*>(&record), sizeof record});
    else
        colorModes.LoadFromIni(source.text);
    const int applied = ApplyParameterSet(device, record);
    return code != kSuccess ? code : applied;
}

// Settings that a camera lacks are passed over, so their failures don't tell whether it is there at all.
int ChangeAllSettings(CDevice& device, auto change)
{
    // Runs change at most once, with the camera present, awake and its live images stopped. The
    // first failure ends it, and a failure of change itself goes before the last look at whether
    // the camera is still there.
    if (int code = device.CheckPresence())
        return code;
    if (int code = device.LeaveStandby())
        return code;
    PausedLive paused(&device);
    if (paused.Stop() != kSuccess)
        return kIoFailed; // live images refuse many settings
    // Declared after paused and so destroyed before it: the grouping of settings ends while the
    // pause still holds.
    const SettingsTogether together(device.driver);
    const int code = change();
    return code != kSuccess ? code : device.CheckPresence();
}

// Files have no place for it, so loading leaves it as it is.
void ResetShutterMode(CDevice& device)
{
    uint32_t mode = 0;
    const auto call = [&](uint32_t feature) {
        return device.DeviceFeatureCommand(feature, &mode, sizeof mode);
    };
    // One variable serves both calls. If the camera answers 2, the exchange compares the 2 and
    // leaves 0 behind, which the second call then sets. A mode of 0, or a failed question, sends
    // nothing more, and a refusal to set it is ignored.
    if (call(VY_DEVICE_FEATURE_GET_SHUTTER_MODE) == kSuccess && std::exchange(mode, 0) != 0)
        call(VY_DEVICE_FEATURE_SET_SHUTTER_MODE);
}

// Values that only the camera knows are 0 when their request got lost, so all are asked for once more.
int Collect(CDevice& device, CameraParameterRecord& record)
{
    // Compares a running count: 5 before and 7 after means that two requests got lost, and the
    // record is collected again. There is no third round, so the second answer stands even if more
    // are lost.
    const uint32_t before = LostRequests();
    const int code = CollectCameraParameters(device, record);
    return LostRequests() == before ? code : CollectCameraParameters(device, record);
}

int Save(CDevice& device, const Place& place, bool overSecondSet)
{
    CameraParameterRecord record{};
    const int collected = Collect(device, record);
    if (int code = device.CheckPresence()) // what only the camera knows is missing
        return code;
    PausedLive paused(&device);
    std::ignore = paused.Stop(); // spares the link, no more
    if (place.set)
        return device.functions.WriteEepromSet(place.set, record, overSecondSet);
    // The file may be complete and the answer still a failure, namely the one from collecting.
    // When writing fails, the answer is kFailure whatever the writer's reason was.
    return ParameterFileWriter(place.file, record, device) == kSuccess ? collected : int{kFailure};
}

}

std::optional<std::filesystem::path> AskIniFileToOpen(CDevice& device)
{
    return AskIniFile(device, platform::Purpose::Open);
}

std::optional<std::filesystem::path> AskIniFileToSave(CDevice& device)
{
    return AskIniFile(device, platform::Purpose::Save);
}

int LoadParametersFromSource(CDevice& device, const std::filesystem::path& name)
{
    // A dialog that is closed without a choice leaves this empty, and the load ends with kFailure
    // before the camera is asked anything.
    const auto chosen = name.empty() ? AskIniFileToOpen(device) : name;
    if (!chosen)
        return kFailure;
    const Place place = Classify(*chosen);
    const bool isFile = place.set == 0; // a set can only be read when the camera is awake
    Source source;
    int code = device.CheckPresence();
    // A file is read and checked before live images are stopped, so a bad one doesn't interrupt
    // them. A set has to wait until ChangeAllSettings has woken the camera; if it can't be read
    // then, Apply is not reached.
    if (code == kSuccess && isFile)
        code = Read(device, place, source);
    if (code != kSuccess)
        return code;
    return ChangeAllSettings(device, [&] {
        const int read = isFile ? int{kSuccess} : Read(device, place, source);
        return read == kSuccess ? Apply(device, place, source) : read;
    });
}

int ResetParameters(CDevice& device)
{
    const auto reset = device.link.board.IsZent() ? ResetZentToDefault : ApplyDefaultParameterSet;
    return ChangeAllSettings(device, [&] {
        // Check throws when the reset fails, which skips the camera memory mode, and Guarded makes
        // a code of it again, as ChangeAllSettings expects.
        return Guarded([&] {
            ResetShutterMode(device);
            Check(reset(device));
            device.capture.SetCameraMemoryMode(VY_TRANSFER_AT_ONCE, device.link.board.IsGigE());
        });
    });
}

int SaveParametersToTarget(CDevice& device, const std::filesystem::path& name)
{
    const auto chosen = name.empty() ? AskIniFileToSave(device) : name;
    // Unlike SaveToCameraSet, this leaves the second set its place, as false is passed for it.
    return chosen ? Save(device, Classify(*chosen), false) : int{kFailure};
}

namespace parameter_set::vyra {

namespace {

// Holds only a reference, so the device must outlive it. The file methods pass their name on to
// Classify, so "/cam/set2" reaches the second set through them, although the camera set methods
// know just the first.
class ParameterSet : public IParameterSetImpl
{
public:
    explicit ParameterSet(CDevice& device) : m_device(device) {}

    void LoadFromCameraSet() override { Check(LoadParametersFromSource(m_device, kFirstSet)); }
    // The set is complete, and takes the place of the second one for that.
    void SaveToCameraSet() override { Check(Save(m_device, Classify(kFirstSet), true)); }
    void EraseCameraSet() override { Check(m_device.functions.DeleteEepromBlock(ParameterSet1)); }
    bool IsCameraSetAvailable() override { return m_device.functions.HasEepromBlock(ParameterSet1); }
    void LoadFromFile(const std::filesystem::path& file) override
    {
        Check(LoadParametersFromSource(m_device, file));
    }
    void SaveToFile(const std::filesystem::path& file) override
    {
        Check(SaveParametersToTarget(m_device, file));
    }
    uint32_t GetCameraSetCount() override { return 1; }

private:
    CDevice& m_device;
};

}

}

std::shared_ptr<parameter_set::IParameterSetImpl> CreateParameterSet(CDevice& device)
{
    if (device.link.board.IsZent())
        return CreateZentParameterSet(device);
    return std::make_shared<parameter_set::vyra::ParameterSet>(device);
}

int ParameterSetCommand(CDevice& device, uint32_t command, void* parameter, uint32_t size)
{
    // The methods of the set report failures by throwing, so a caller has to expect exceptions
    // besides the returned codes.
    const auto set = CreateParameterSet(device);
    const CommandBuffer answer{parameter, size, kNullPointer};
    const auto file = [&] {
        // A null parameter becomes an empty path, for which a dialog asks. The size isn't used for
        // names, so the text must end with a zero.
        return parameter ? platform::ToPath(static_cast<const wchar_t*>(parameter)) : std::filesystem::path();
    };
    switch (command) {
    case VY_PARAMETER_SET_LOAD:
        set->LoadFromCameraSet();
        return kSuccess;
    case VY_PARAMETER_SET_LOAD_FILE:
        set->LoadFromFile(file());
        return kSuccess;
    case VY_PARAMETER_SET_SAVE:
        set->SaveToCameraSet();
        return kSuccess;
    case VY_PARAMETER_SET_SAVE_FILE:
        set->SaveToFile(file());
        return kSuccess;
    case VY_PARAMETER_SET_COUNT:
        return answer.Out<uint32_t>([&] { return set->GetCameraSetCount(); });
    case VY_PARAMETER_SET_EXISTS:
        return answer.Out<uint32_t>([&] { return set->IsCameraSetAvailable(); });
    case VY_PARAMETER_SET_ERASE:
        set->EraseCameraSet();
        return kSuccess;
    default:
        return kInvalidParameter;
    }
}
