/*
 * Reads camera settings from an INI file into a record and writes a record back as such a file.
 * Both directions walk the same table, kParameterFields, which gives each value its section, key,
 * type and place in the record. Reading converts text to numbers, undoes the differences between
 * file and record, and stores a group of values only when it is complete. Writing first asks the
 * camera what it can do and leaves out the entries that don't apply to it. Values that look
 * different in a file are converted in both FromFile and ToText, which have to stay each other's
 * inverse.
 */
#include "parameters/parameter_file.h"

#include "base/errors.h"
#include "base/file_bytes.h"
#include "camera/parameter_fields.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/color_modes.h"
#include "parameters/abilities.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <string_view>

using namespace parameters;

// The byte offset serves as the identity of a field. It is a constant, so it can be a case label.
#define PLACE(member) offsetof(CameraParameterRecord, member)

namespace {

// 1 MiB, the limit handed to ReadFileBytes.
constexpr size_t kLargestFile = 1 << 20;

using Type = ParameterField::Type;

// ---- Reading

std::string_view SkipBlanks(std::string_view text)
{
    // For text of blanks only, the search gives npos; min turns that into the length, so
    // everything is removed and the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    return text;
}

// Whatever the language of the user, numbers have a decimal point. What follows a number is ignored.
template <class T>
bool ParseNumber(std::string_view text, T& value)
{
    // from_chars accepts neither leading blanks nor a plus sign, so both are removed first. "
    // +12abc" gives 12.
    text = SkipBlanks(text);
    if (text.starts_with('+'))
        text.remove_prefix(1);
    return std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc();
}

// Decides how a value is read, not how it is stored: for the integers listed here "2.9" is
// accepted and cut to 2.
bool IsDecimal(const ParameterField& field)
{
    switch (field.offset) {
    case PLACE(StartXAbsolute):
    case PLACE(StartYAbsolute):
    case PLACE(LongExposure):
    case PLACE(DualExposureRatio):
    case PLACE(BrightnessMaxGain):
        return true; // although the record holds integers
    default:
        return field.type == Type::F64;
    }
}

// An integer is there when it is a number of 32 bits; a decimal when there is any text, which then counts 0.
std::optional<double> Parse(std::string_view text, const ParameterField& field)
{
    if (IsDecimal(field)) {
        double value = 0;
        if (SkipBlanks(text).empty())
            return std::nullopt;
        // Text that is no number, is too large or isn't finite counts as 0 and not as missing, so
        // it doesn't make its group incomplete.
        if (!ParseNumber(text, value) || !std::isfinite(value))
            value = 0;
        // Clamped before it is cut, so the result fits 32 bits: "1e12" becomes 2147483647.
        return field.type == Type::F64 ? value : std::trunc(std::clamp(value, -2147483648.0, 2147483647.0));
    }
    // Read with 64 bits so that the range can be checked: 4294967295 passes for an unsigned field
    // and fails for a signed one, and -1 the other way round. A double holds every 32-bit integer
    // exactly.
    int64_t value = 0;
    const bool isUnsigned = field.type == Type::U32;
    const int64_t least = isUnsigned ? 0 : INT32_MIN, most = isUnsigned ? UINT32_MAX : INT32_MAX;
    if (!ParseNumber(text, value) || value < least || value > most)
        return std::nullopt;
    return double(value);
}

// Some values look different in a file.
double FromFile(const ParameterField& field, double value)
{
    switch (field.offset) {
    case PLACE(StartXAbsolute):
    case PLACE(StartYAbsolute):
        return value != 0;
    case PLACE(LongExposure):
        return value == 1;
    // ToText writes six decimals and may have rounded down; half of the last digit makes up for
    // that.
    case PLACE(Exposure):
        return value > 0 ? value + kHalfLastDigit : value; // else it could lose a row; 0 is the longest
    case PLACE(GlobalShutter):
        return value == kNotSupportedByCamera ? 0 : value; // older files have that code
    // The file has this value in the upper 16 bits: 131072 is read as 2. ToText shifts it back.
    case PLACE(FlashStrobe):
        return int32_t(value) >> 16;
    case PLACE(FocusAfAoiCount):
        // Only the low byte counts, and anything above 1 becomes 1: 0x103 gives 1, 0x100 gives 0.
        // The way through int32_t is needed because converting a negative double straight to
        // unsigned is undefined.
        return std::min(uint32_t(int32_t(value)) & 0xFF, 1u);
    default:
        return value;
    }
}

// Of values that belong together, these may be missing: the first two came later, the others are two names of
// one value.
bool IsOptional(const ParameterField& field)
{
    return field.offset == PLACE(AutoImageControlWhiteChannelMode) ||
           field.offset == PLACE(AutoImageControlWhiteGranularity) ||
           field.offset == PLACE(FocusAfSkipFrames);
}

// Values that belong together are taken together or not at all.
void ReadFields(const CSimpleIniA& text, CameraParameterRecord& record)
{
    struct Value
    {
        const ParameterField& field;
        double value;
    };
    // Entries of one group keep the order of the table, so when two names lead to the same place,
    // the later one wins.
    std::multimap<uint16_t, Value> found; // by group
    std::vector<uint16_t> incomplete;
    for (const ParameterField& field : kParameterFields) {
        const char* entry = text.GetValue(field.section, field.key);
        if (const auto value = entry ? Parse(entry, field) : std::nullopt)
            found.insert({field.Group(), {field, FromFile(field, *value)}});
        else if (!IsOptional(field))
            incomplete.push_back(field.Group());
    }
    // Has to wait for the end of the loop, since the missing value may come after others of its
    // group. If one of two is missing, the one that was found is dropped as well.
    for (uint16_t group : incomplete)
        found.erase(group);

    // Set before the values are stored, so a weight from the file would replace it.
    record.FocusAfAoi[0].Weight = kStandardFocusWeight;
    for (const auto& [group, value] : found) {
        value.field.Store(record, value.value);
        // Marks the group as present. Groups that were dropped keep the 0 from the cleared record.
        record.PresenceFlags[PresenceFlagOf(group)] = 1;
    }
}

// ---- Writing

// What the camera can do, as far as values depend on it.
struct Abilities
{
    // Asks the camera once for the whole file. A word stays 0 when its question isn't answered,
    // and 0 means that the entries depending on it are left out.
    explicit Abilities(CDevice& device)
    {
        CSensorBase& sensor = device.sensor;
        constexpr uint32_t kSize = sizeof(uint32_t);
        features = FeaturesOf(device);
        if (sensor->GetSensorAutoSupport(&automatic) != kSuccess)
            automatic = 0;
        uint32_t isOn = 0; // some don't tell that they have it
        // What counts is whether the question succeeds, not the state it returns. The skip frames
        // below are handled the same way.
        levelTrigger =
            device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER, &isOn, kSize) == kSuccess;
        antiFlicker = sensor.GetSensorAutoSupportExt();
        uint32_t frames = 0;
        skipFrames = sensor.GetSensorAutoSkipFrames(&frames) == kSuccess;
        focus = AskModule(sensor, &CSensorBase::Focus, VY_FOCUS_CAPS);
        stabilization = AskModule(sensor, &CSensorBase::ImageStabilization, 0);
        faces = AskModule(sensor, &CSensorBase::FaceDetection, VY_FACE_DETECTION_CAPS);
        scenes = AskModule(sensor, &CSensorBase::ScenePreset, VY_SCENE_PRESET_CAPS);
        zoom = AskModule(sensor, &CSensorBase::Zoom, VY_ZOOM_CAPS);
        saturation = AskModule(sensor, &CSensorBase::Saturation, VY_SATURATION_CAPS);
        sharpness = AskModule(sensor, &CSensorBase::Sharpness, VY_SHARPNESS_CAPS);
        sensor.GetAoiSequenceSupportE2v(&areaSequence);
        sensor->GetHdrMode(&hdr);
        network = device.link.board.IsGigE() || device.link.board.IsMulticast();
    }

    uint32_t features = 0, automatic = 0, antiFlicker = 0, skipFrames = 0, focus = 0, stabilization = 0,
             faces = 0;
    uint32_t scenes = 0, zoom = 0, saturation = 0, sharpness = 0, areaSequence = 0, network = 0, hdr = 0,
             levelTrigger = 0;
    // Stays 0, so a condition on it is never met: such names are read but not written.
    uint32_t none = 0;
};

// A rule for when an entry is written: at least one of the bits has to be set in the given word of
// Abilities.
struct Condition
{
    std::string_view section, key; // no key: the whole section
    uint32_t Abilities::*word;
    uint32_t bits = ~0u; // any of them
};

// An entry may be concerned by several rules and has to meet them all: "Focus AF limit min" needs
// some focus ability, through the rule for its section, and FocusLimits too. An entry without a
// rule isn't held back.
constexpr Condition kConditions[] = {
    {"Processing", "Whitebalance Sensor Mode", &Abilities::automatic, SensorWhiteBalance},
    {"Processing", "Saturation", &Abilities::saturation, 1},
    {"Processing", "Sharpness", &Abilities::sharpness, 1},
    {"Auto features", "Brightness Sensor Correction", &Abilities::automatic, SensorCorrection},
    {"Auto features", "Brightness Sensor use FDT AOI", &Abilities::automatic, SensorFaces},
    {"Auto features", "Brightness Sensor Backlight Compensation", &Abilities::automatic, SensorBacklight},
    {"Auto features", "Anti Flicker Mode", &Abilities::antiFlicker},
    {"Auto features", "Brightness Skip Frames", &Abilities::skipFrames}, // of the sensor's own control
    {"Auto features", "Auto WB Sensor offsetR", &Abilities::automatic, SensorWhiteBalance},
    {"Auto features", "Auto WB Sensor offsetB", &Abilities::automatic, SensorWhiteBalance},
    {"Trigger and Flash", "I2C Repeated Start", &Abilities::features, feature::I2cRestart},
    {"Lens Focus", "", &Abilities::focus},
    {"Lens Focus", "Focus AF sharpness calculation algorithm", &Abilities::focus, FocusMeasure},
    {"Lens Focus", "Focus AF once peak search algorithm", &Abilities::focus, FocusSearch},
    {"Lens Focus", "Focus AF limit min", &Abilities::focus, FocusLimits},
    {"Lens Focus", "Focus AF limit max", &Abilities::focus, FocusLimits},
    {"Lens Focus", "Focus AF lens response time", &Abilities::focus, FocusLensTime},
    {"Lens Focus", "Focus AF hysteresis", &Abilities::focus, FocusHysteresis},
    {"Lens Focus", "Focus AF number of aois", &Abilities::focus, FocusWindow | FocusAreas},
    {"Image Stabilization", "", &Abilities::stabilization},
    {"Face Detection", "", &Abilities::faces},
    {"Scene Preset", "", &Abilities::scenes},
    {"Zoom", "", &Abilities::zoom, 1},
    {"Sequence AOI", "", &Abilities::areaSequence},
    {"Transfer", "", &Abilities::network},
    {"Vertical AOI Merge Mode", "", &Abilities::features, feature::Merge},
    {"Level Controlled Trigger Mode", "", &Abilities::levelTrigger},
    {"Kneepoint HDR", "", &Abilities::hdr},
    // Only read: names of older files.
    {"Parameters", "Brightness", &Abilities::none},
    {"Parameters", "Contrast", &Abilities::none},
    {"Auto features", "Auto WB Skip Frames", &Abilities::none},
    {"Lens Focus", "Focus AF skip frames", &Abilities::none},
};

bool IsWritten(const ParameterField& field, const Abilities& abilities, const CameraParameterRecord& record)
{
    // These two are written only when they aren't zero, and the rules of the table aren't
    // consulted for them.
    if (field.offset == PLACE(SettingsReplacementMethod) || field.offset == PLACE(EdgeEnhancement))
        return field.Load(record) != 0;
    if (field.Group() == PLACE(FocusAfAoi))
        return abilities.focus & (FocusWindow | FocusAreas) && record.FocusAfAoiCount > 0;
    // Unsigned on purpose: a group that lies before the sequence wraps round to a huge number, so
    // the one comparison below checks both ends.
    const size_t inSequence = field.Group() - PLACE(SequenceAoi);
    if (inSequence < sizeof record.SequenceAoi &&
        record.SequenceAoi[inSequence / sizeof(SequenceAoiEntry)].ReadoutCycle == 0)
        return false; // that area follows the main one
    return std::ranges::all_of(kConditions, [&](const Condition& condition) {
        const bool concerns =
            condition.section == field.section && (condition.key.empty() || condition.key == field.key);
        return !concerns || abilities.*condition.word & condition.bits;
    });
}

std::string ToText(const ParameterField& field, const CameraParameterRecord& record)
{
    const double value = field.Load(record);
    // Integers go through int64_t, which holds the signed and the unsigned 32-bit range. The
    // strobe goes back to the upper half, 2 becoming 131072, as FromFile expects.
    if (field.type != Type::F64)
        return std::to_string(field.offset == PLACE(FlashStrobe) ? int32_t(uint32_t(value) << 16)
                                                                 : int64_t(value));
    // Sign, 309 digits, point and six decimals make 317 characters, so to_chars has room for any
    // finite value.
    char text[330]; // the largest double has 309 digits
    const auto end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6).ptr;
    return {text, end};
}

std::string VersionText(uint32_t major, uint32_t minor, uint32_t build)
{
    // Three numbers of up to ten digits, two points and the final zero need 33 characters. 4, 5
    // and 12 give "4.05.0012".
    char text[40];
    std::snprintf(text, sizeof text, "%u.%02u.%04u", major, minor, build);
    return text;
}

void WriteVersions(CSimpleIniA& text, CDevice& device)
{
    constexpr uint32_t version = VYRA_VERSION;
    // One word holds all three parts: 8 bits major, 8 bits minor, 16 bits build. 0x04050010 gives
    // "4.05.0016".
    const std::string library = VersionText(version >> 24, version >> 16 & 0xFF, version & 0xFFFF);
    const bool isNetworkCamera = device.link.board.IsGigE();
    const std::string driver = platform::DriverVersion(isNetworkCamera ? "vyra_eth" : "vyra_usb");
    text.SetValue("Versions", "vyra_api.dll", library.c_str());
    // If the driver's version can't be found out, the library's is written in its place, so the
    // entry isn't left empty.
    text.SetValue("Versions", isNetworkCamera ? "vyra_eth.sys" : "vyra_usb.sys",
                  driver.empty() ? library.c_str() : driver.c_str());
}

// Expects bare line feeds: a carriage return already in the text would be kept and a second one
// added.
std::string WithWindowsLineEnds(std::string_view text)
{
    std::string result;
    for (char c : text) {
        if (c == '\n')
            result += '\r';
        result += c;
    }
    return result;
}

}

// The record is left alone until the file has been loaded and names a sensor, so a failure before
// that costs the caller nothing. The parsed text stays with the caller, who can read further
// sections from it.
int ParameterFileReader(const std::filesystem::path& path, CameraParameterRecord& record, CSimpleIniA& text)
{
    const auto bytes = ReadFileBytes(path, kLargestFile);
    if (!bytes)
        return kCannotOpenFile;
    text.SetUnicode();
    const SI_Error loaded = text.LoadData(reinterpret_cast<const char*>(bytes->data()), bytes->size());
    // Only negative codes are errors; SimpleIni also has positive ones for success.
    if (loaded < 0)
        return loaded == SI_NOMEM ? kOutOfMemory : kCannotOpenFile;
    const std::string_view sensor = text.GetValue("Sensor", "Sensor", "");
    if (sensor.empty())
        return kInvalidCameraType;
    // Clearing the record also ends the name, since the copy leaves the last byte alone, and
    // resets the presence flags that ReadFields sets.
    record = {};
    sensor.copy(record.SensorName, sizeof record.SensorName - 1);
    ReadFields(text, record);
    return kSuccess;
}

int ParameterFileWriter(const std::filesystem::path& path, const CameraParameterRecord& record,
                        CDevice& device)
{
    CSimpleIniA text;
    text.SetUnicode();
    text.SetSpaces(false);
    WriteVersions(text, device);
    text.SetValue("Sensor", "Sensor", record.SensorName);
    const Abilities abilities(device);
    for (const ParameterField& field : kParameterFields) {
        // The colour converters are saved when the table reaches the colour mode, whether or not
        // that entry itself is written.
        if (field.offset == PLACE(ColorMode))
            device.link.ColorModes().SaveToIni(text);
        if (IsWritten(field, abilities, record))
            text.SetValue(field.section, field.key, ToText(field, record).c_str());
    }
    std::string lines;
    // The second argument puts the UTF-8 signature at the start of the text.
    if (text.Save(lines, true) < 0)
        return kOutOfMemory;
    lines = WithWindowsLineEnds(lines);
    const auto* bytes = reinterpret_cast<const uint8_t*>(lines.data());
    // The file is written in one go from the finished text, so a failure while composing it
    // doesn't touch the path. Any failure to write is reported as kCannotOpenFile.
    return WriteFileBytes(path, {bytes, lines.size()}) == kStatusSuccess ? int{kSuccess} : kCannotOpenFile;
}
