// Which camera a parameter record is for, and the order in which its values are set.
#include "parameters/apply.h"

#include "base/errors.h"
#include "base/sensor_family.h"
#include "device/device_support.h"
#include "parameters/parameter_sets.h"

#include <cstring>
#include <string>
#include <string_view>

using namespace parameters;

namespace {

std::string_view Text(const char (&characters)[32])
{
    // A name may fill all 32 characters without a terminating zero, so strnlen sets the limit.
    return {characters, strnlen(characters, sizeof characters)};
}

// Models of one camera line carry its code in their name, which files need not have.
bool MatchesWithoutLineCode(std::string_view wanted, const std::string& model)
{
    // Written as a sum because size() - 2 would wrap for a shorter name. Each place is tried,
    // since the two letters may occur elsewhere too: the model AB12KD-C fits the wanted AB12-C,
    // but not the other way round.
    for (size_t i = 0; i + 2 <= model.size(); ++i) {
        const std::string_view code = std::string_view(model).substr(i, 2);
        if ((code == "KD" || code == "KA") && wanted == std::string(model).erase(i, 2))
            return true;
    }
    return false;
}

// The characters that say nothing about the sensor: housing, filter, connectors.
std::string Pattern(std::string_view name, bool otherHasDash)
{
    constexpr size_t kLength = 11;
    std::string pattern(name.substr(0, kLength));
    // Filled with zeros to twelve places, so that short names can be indexed below.
    pattern.resize(kLength + 1);
    for (size_t i : {2, 5, 6, 7})
        pattern[i] = '*';
    const bool hasDash = pattern[8] == '-';
    if (hasDash && otherHasDash) {
        // With a dash at index 8 in both, the first ten characters are compared, up to and
        // including the one behind the dash.
        pattern.resize(10);
        return pattern;
    }
    pattern[8] = '*';
    if (hasDash) { // the part after the dash stands one place further
        // AB-12345-CD becomes AB*12****-C, which is also what AB-123456-CD gives: its dash stands
        // at index 9 and its D is cut off. The move has to come first, or the dash would overwrite
        // the C.
        pattern[10] = pattern[9];
        pattern[9] = '-';
    }
    return pattern;
}

bool MatchesPattern(std::string_view wanted, std::string_view model)
{
    const auto hasDash = [](std::string_view name) { return name.size() > 8 && name[8] == '-'; };
    const std::string a = Pattern(wanted, hasDash(model)), b = Pattern(model, hasDash(wanted));
    return a == b;
}

// The module with 8 megapixels, on USB 3 boards.
bool MatchesFormerName(std::string_view wanted, std::string_view model)
{
    constexpr std::string_view kFormer = "VY388", kNow = "VY188";
    return wanted.starts_with(kFormer) && model.starts_with(kNow) &&
           wanted.substr(kFormer.size()) == model.substr(kNow.size());
}

// An MT9P111 module with the lower of its ids was once taken for a mono camera.
std::string NameNow(std::string wanted, uint16_t sensorId)
{
    if (FamilyOf(sensorId) == SensorFamily::MT9P111 && wanted.ends_with("-M"))
        wanted.back() = 'C';
    return wanted;
}

bool IsSameModel(std::string_view wanted, std::string model)
{
    if (wanted == model || MatchesFormerName(wanted, model))
        return true;
    bool matches = MatchesWithoutLineCode(wanted, model);
    constexpr std::string_view kPowered = "KP PoE", kShort = "KPP";
    // The short form replaces the long one, as in AB12KP PoE-C to AB12KPP-C, and from here on
    // stands for the model: the result of the line code is dropped, and the pattern test sees the
    // short form too.
    if (const size_t at = model.find(kPowered); at != model.npos && at > 0) {
        model.replace(at, kPowered.size(), kShort);
        matches = wanted == model;
    }
    // A leading * asks for the tolerant comparison and isn't part of the name.
    if (!matches && wanted.starts_with('*'))
        matches = MatchesPattern(wanted.substr(1), model);
    return matches || wanted.starts_with('#'); // made from the camera's own state
}

}

// Only compares and sets nothing. A wrong model is reported before a wrong memory mode.
int CheckParameterSet(CDevice& device, const CameraParameterRecord& record)
{
    SensorInfoRecord info{};
    device.sensor.GetSensorInfo(&info);
    FixupSensorInfoName(device, info);
    const std::string wanted = NameNow(std::string(Text(record.SensorName)), info.sensorId);
    if (!IsSameModel(wanted, std::string(Text(info.model))))
        return kInvalidCameraType;

    // No value in the record, or a board without memory modes, means no objection; the link is
    // asked for its mode only when both are there.
    const auto memoryMode = Given(record, &CameraParameterRecord::CameraMemoryMode);
    const bool isOther = memoryMode && device.link.board.Has(capability::MemoryModes) &&
                         *memoryMode != device.link.GetMemoryMode();
    return isOther ? kIncompatibleSetting : int{kSuccess};
}

int ApplyParameterSet(CDevice& device, const CameraParameterRecord& record)
{
    // The applier asks the camera in its constructor already, so it is made only after the check
    // has passed.
    const int code = CheckParameterSet(device, record);
    return code != kSuccess ? code : ParameterApplier(device, record).Run();
}

// Run takes the steps from top to bottom, so a step's place decides which settings it finds and
// which may still change after it. A step can stand here more than once, like SetColorMode.
const ParameterApplier::Step ParameterApplier::kSteps[] = {
    &ParameterApplier::MergeAreas,
    &ParameterApplier::SetBlackReference,
    &ParameterApplier::SelectTriggerInput,
    &ParameterApplier::SetBitDepth,
    &ParameterApplier::SetFpnAndRawLut,
    &ParameterApplier::SetClockRange,
    &ParameterApplier::ResetLineAreas,
    &ParameterApplier::SetScenePreset,
    &ParameterApplier::PrepareModule,
    &ParameterApplier::SetArea,
    &ParameterApplier::SetLongExposure,
    &ParameterApplier::StopAutomaticExposure,
    &ParameterApplier::SetColorMode,
    &ParameterApplier::PlaceAreaAgain,
    &ParameterApplier::SetTiming,
    &ParameterApplier::SetSensorWhiteBalance,
    &ParameterApplier::SetColorMode, // again, with the final clock
    &ParameterApplier::KeepBitDepth,
    &ParameterApplier::FollowWithDisplay,

    &ParameterApplier::SetGamma,
    &ParameterApplier::SetBlackLevel,
    &ParameterApplier::SetHotPixels,
    &ParameterApplier::SetEdgeEnhancement,
    &ParameterApplier::SetMirror,
    &ParameterApplier::SetWhiteBalance,
    &ParameterApplier::SetColorCorrection,
    &ParameterApplier::SetGains,
    &ParameterApplier::SetBoostAndShutter,
    &ParameterApplier::SetAutomaticImage,
    &ParameterApplier::SetSensorAutomatic,
    &ParameterApplier::SetSensorBrightness,
    &ParameterApplier::SetAutomaticWhiteBalance,
    &ParameterApplier::FollowWithConversion,

    &ParameterApplier::SetTrigger,
    &ParameterApplier::SetFlash,
    &ParameterApplier::SetSkipFrames,
    &ParameterApplier::SetPwm,
    &ParameterApplier::SetGpios,
    &ParameterApplier::SetTriggerInput,
    &ParameterApplier::SetFocus,
    &ParameterApplier::SetModuleFunctions,
    &ParameterApplier::SetFaceDetection,
    &ParameterApplier::SetModuleImage,
    &ParameterApplier::SetLineAreas,
    &ParameterApplier::SetAreaSequence,
    &ParameterApplier::SetAutomaticAreas,
    &ParameterApplier::SetShutter,
    &ParameterApplier::SetFeatures,
    &ParameterApplier::SetTransfer,
    &ParameterApplier::SetMergedAreasAgain,
    &ParameterApplier::SetGpioUses,
    &ParameterApplier::SetKneepoints,
    &ParameterApplier::KeepTiming,
    &ParameterApplier::SetFlashTimes, // which follow each exposure that is set
    &ParameterApplier::TriggerModule,
    &ParameterApplier::SetExposureLimit,
};

ParameterApplier::ParameterApplier(CDevice& device, const Record& record)
    : m_device(device), m_sensor(device.sensor), m_record(record), m_features(FeaturesOf(device))
{
    // A camera that can't answer counts as one without automatic functions.
    if (m_sensor->GetSensorAutoSupport(&m_automaticFunctions) != kSuccess)
        m_automaticFunctions = 0;
    uint32_t merge = 0;
    // FeaturesOf sees merging only when it is told or in use already. A record that wants it
    // prompts this further question, where the return code alone counts and the value isn't looked
    // at.
    if (Get(&Record::VerticalAoiMergeMode).value_or(0) != 0 &&
        device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MERGE, &merge, sizeof merge) == kSuccess)
        m_features |= feature::Merge; // told or not
}

int ParameterApplier::Run()
{
    int result = kSuccess;
    // A failed step doesn't hold up the others. If the second and the fourth fail, the second's
    // code is returned; m_lost comes up only when none failed.
    for (const Step step : kSteps) {
        // Steps return nothing, so they fail by throwing; Guarded makes a code of it.
        const int code = Guarded([&] { (this->*step)(); });
        if (result == kSuccess)
            result = code;
    }
    return result != kSuccess ? result : m_lost;
}

uint32_t ParameterApplier::Ask(uint32_t feature) const
{
    // No answer and the answer 0 look the same to the caller.
    uint32_t value = 0;
    return m_device.DeviceFeatureCommand(feature, &value, sizeof value) == kSuccess ? value : 0;
}

void ParameterApplier::Send(Function function, uint32_t command)
{
    // The inner Guarded gives Insist a code to judge instead of an exception. Such commands carry
    // no data, hence null and 0.
    Insist([&] { return Guarded([&] { Check((m_sensor.*function)(command, nullptr, 0)); }); });
}

uint32_t ParameterApplier::Ask(Function function, uint32_t command) const
{
    return AskModule(m_sensor, function, command);
}
