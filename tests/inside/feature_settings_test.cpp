// Each setting of vy_DeviceFeature comes back after the cable was out, from a file and from the camera's own
// memory, and ends with a reset. docs/adding-a-setting.md tells where to look when one doesn't.
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <array>
#include <cmath>
#include <map>
#include <string>

namespace {

enum SensorId : uint16_t // colour ones, where nothing else is said
{
    kMt9d001 = 7,
    kMt9p001 = 12,
    kMonoEv76c560 = 80,
    kEv76c560 = 81,
    kCmv2000 = 105,
    kMonoEv76c570 = 108,
    kEv76c570 = 109,
    kOv5640 = 119,
    kMt9p111 = 523,
    kImx174 = 539,
    kBlockCamera = 541,
    kPython1300 = 543,
    kAptina = 546,
    kImx249 = 551,
    kPython2000 = 557,
    kImx250 = 561,
    kImx178 = 567,
};

constexpr sim::Board kUsb2Board{0x42}, kTwoSensors{0x88};
constexpr sim::Board kBoardWithMemory = sim::FastBoard(0x60).With(sim::capability::MemoryModes);

using Bytes = std::vector<uint8_t>;

// Copies the object's bytes as they lie in memory, so the type of the argument decides how many
// bytes the camera is asked for. BytesOf(1) gives the 4 bytes of an int; an array of 128 doubles
// gives 1024.
template <class T>
Bytes BytesOf(const T& value)
{
    const auto* const first = reinterpret_cast<const uint8_t*>(&value);
    return {first, first + sizeof value};
}

int32_t Set(uint32_t camera, uint32_t command, uint32_t value)
{
    return vy_DeviceFeature(camera, command, &value, sizeof value);
}

// What a setting needs before.
template <uint32_t command, uint32_t value>
int32_t Feature(uint32_t camera)
{
    // A template, so that each command with its value becomes a plain function whose address fits
    // Setting::prepare, which can't hold a capture.
    return Set(camera, command, value);
}
constexpr auto kMerge = Feature<VY_DEVICE_FEATURE_SET_MERGE, 1>;
constexpr auto kScanLines = Feature<VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN>;
constexpr auto kManualLog = Feature<VY_DEVICE_FEATURE_SET_LOG_MODE, 2>;

int32_t MergeTallBand(uint32_t camera)
{
    // The || makes a bool: the height is not sent when merging failed, and any error code comes
    // out as 1. Callers may only compare the result with 0.
    return kMerge(camera) || Set(camera, VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 8);
}

int32_t Trigger(uint32_t camera)
{
    return vy_SetExternalTrigger(camera, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE);
}

int32_t CalibrateColumns(uint32_t camera)
{
    // 8192 zero bytes. The correction is written first and switched on second; the row of FPN then
    // tests the value 0, which switches it off again.
    std::array<uint8_t, 2048 * 4> flat{};
    return vy_DeviceFeature(camera, VY_DEVICE_FEATURE_WRITE_FPN, flat.data(), flat.size()) ||
           Set(camera, VY_DEVICE_FEATURE_SET_FPN, 1);
}

// Bits that are joined with |, so a new one has to be the next power of two. Setting keeps them as
// uint32_t because joined enumerators are no longer of the enum's type.
enum Exceptions : uint32_t
{
    None = 0,
    NotSaved = 1, // neither in a file nor in the camera
    OutlivesReset = 2,
};

// One row of the table. A name may have several rows where different sensors need different
// values, as NOISE has with 0 and 1. A row without cameras passes without opening one, which is
// why such rows carry a remark that tells the reason.
struct Setting
{
    std::vector<sim::CameraOptions> cameras; // that have it, one of each family
    // Its size is also the size with which the value is read back, so it must be exactly what the
    // get command expects.
    Bytes value;                             // another than a reset leaves
    uint32_t exceptions = None;
    // Null where nothing is needed. Runs twice for each camera, so it must also work after it has
    // run before.
    int32_t (*prepare)(uint32_t camera) = nullptr;
};

// By the name in the header: VY_DEVICE_FEATURE_SET_...
const std::multimap<std::string, Setting> kSettings{
    {"RAW_LUT", {{{kMt9d001}, {kImx249}}, BytesOf(1)}},
    {"KEEP_RATE", {{{kImx249}}, BytesOf(1), NotSaved}}, // vyra.h says so
    {"WIDE_CLOCK", {{{kImx249}, {kPython2000}}, BytesOf(1)}},
    {"SHUTTER",
     {{{kMt9p001}, {kEv76c560}, {kEv76c570}, {kAptina}, {kImx178}}, BytesOf(VY_FEATURE_GLOBAL_START)}},
    {"SHUTTER_MODE", {{{kImx178}}, BytesOf(1), NotSaved}}, // vyra.h says so
    {"LEVEL_TRIGGER", {{{kImx249}, {kPython1300}}, BytesOf(1)}},
    {"MULTI_EXPOSURE", {{{kEv76c570}}, BytesOf(1), NotSaved, Trigger}},
    {"MULTI_EXPOSURES", {{{kEv76c570}}, BytesOf(std::array<double, 128>{10, 5, 5, 5}), NotSaved, Trigger}},
    {"LINE_SCAN", {{{kMonoEv76c560}, {kMonoEv76c570}}, BytesOf(VY_FEATURE_LINE_SCAN)}},
    {"LINE_SCAN_ROW", {{{kMonoEv76c560}, {kMonoEv76c570}}, BytesOf(512), None, kScanLines}},
    {"MERGE", {{{kEv76c560}, {kCmv2000}, {kEv76c570}, {kImx249}, {kPython1300}}, BytesOf(1)}},
    {"MERGE_POS",
     {{{kEv76c560}, {kCmv2000}, {kEv76c570}, {kImx249}, {kPython1300}}, BytesOf(20), None, kMerge}},
    {"MERGE_HEIGHT",
     {{{kEv76c560}, {kCmv2000}, {kEv76c570}, {kImx249}, {kPython1300}}, BytesOf(4), None, kMerge}},
    {"SECOND_POS", {{{kCmv2000}, {kImx174}, {kPython1300}}, BytesOf(500), None, MergeTallBand}},
    {"LOG_MODE", {{{kEv76c560}, {kEv76c570}}, BytesOf(2)}},
    {"LOG_VALUE", {{{kEv76c560}, {kEv76c570}}, BytesOf(5), None, kManualLog}},
    {"LOG_GAIN", {{{kEv76c560}, {kEv76c570}}, BytesOf(2), None, kManualLog}},
    {"BIT_DEPTH", {{{kCmv2000}, {kAptina}, {kImx249}}, BytesOf(4)}},
    {"SOURCE_GAIN", {{{kCmv2000}, {kImx250}, {kPython1300}}, BytesOf(1)}},
    {"BLACK_REFERENCE", {{{kCmv2000}}, BytesOf(1)}},
    {"BLACK_REFERENCE", {{{kImx249}, {kPython1300}}, BytesOf(2)}},
    {"BLACK_OFFSETS",
     {{{.sensorId = kMonoEv76c560, .board = kTwoSensors}}, BytesOf(0x1E0004), NotSaved | OutlivesReset}},
    {"FPN", {{{kCmv2000}}, BytesOf(0), None, CalibrateColumns}},
    {"FPN_STORED", {}}, // is stored in the camera, and needs a calibration that takes long
    {"JPEG", {{{kOv5640}, {kMt9p111}}, BytesOf(5)}},
    {"NOISE", {{{kMt9p111}}, BytesOf(0)}},
    {"NOISE", {{{kBlockCamera}}, BytesOf(1)}},
    {"EFFECT", {{{kOv5640}, {kMt9p111}}, BytesOf(1)}},
    {"WIDE_RANGE", {{{kBlockCamera}}, BytesOf(1)}},
    {"I2C_RESTART", {{{.sensorId = kEv76c560, .board = kUsb2Board}}, BytesOf(1)}},
    {"BUS_DEVICE", {{{kImx249}}, BytesOf(std::array<uint8_t, 22>{1, 2, 3}), NotSaved | OutlivesReset}},
    {"MEMORY_SWITCH", {}}, // the camera keeps it, and takes it only while it isn't open
    {"MEMORY_MODE",
     {{{.sensorId = kImx249, .board = kBoardWithMemory}}, BytesOf(1), NotSaved | OutlivesReset}},
};

// Where to look when one doesn't come back.
constexpr const char* kKept = "see src/device/sensor/restore.cpp";
constexpr const char* kSaved = "see src/parameters/feature_values.cpp";

// Of Aptina's sensors: its value after a start differs from that after a change of the clock.
constexpr std::pair<uint32_t, uint32_t> kOtherAfterStart{0x37, 0x3154};

struct Command
{
    std::string name;
    uint32_t set, get;

    // googletest finds this by the type of its argument and prints the name in place of the raw
    // bytes of the struct.
    friend void PrintTo(const Command& command, std::ostream* out) { *out << command.name; }
};

// Each FEATURE line of features.inc becomes a name with its set and get commands, and so a test of
// its own. A feature that is added there fails in ComesBack until kSettings has a row for it.
const Command kCommands[]{
#define FEATURE(name) {#name, VY_DEVICE_FEATURE_SET_##name, VY_DEVICE_FEATURE_GET_##name},
#include "features.inc"
#undef FEATURE
};

struct FeatureSetting : SimulatedCameraTest, testing::WithParamInterface<Command>
{
    // Nothing: the camera has no such value now.
    std::optional<Bytes> Now(size_t size)
    {
        // An error becomes an empty optional. Two of these are equal, so a value that can't be
        // read after the first reset must be unreadable after the later ones too, unless it
        // outlives them.
        Bytes value(size);
        const int32_t code = vy_DeviceFeature(handle, GetParam().get, value.data(), uint32_t(size));
        return code == 0 ? std::optional(value) : std::nullopt;
    }

    // What the sensor does by its registers.
    std::vector<double> Programmed() const
    {
        // With nothing programmed the figures of an empty Output stand in, so the comparison still
        // works and shows the difference.
        const sim::Output chip = camera->Programmed().value_or(sim::Output{});
        std::vector<double> figures{chip.periodMs,   chip.exposureMs, chip.gains.red,
                                    chip.gains.blue, chip.black,      double(chip.jpegQuality)};
        // Adds a figure only where there is a response curve. A curve that got lost makes the list
        // shorter, and lists of different length are unequal.
        if (chip.response)
            figures.push_back(chip.response(0.4));
        for (const sim::Axis* axis : {&chip.columns, &chip.rows})
            figures.push_back(axis->Count());
        // The lists are compared with ==, so figures are cut to three decimals first: 33.33341 and
        // 33.33338 both become 33.333.
        for (double& figure : figures)
            figure = std::round(figure * 1000) / 1000;
        return figures;
    }

    using Registers = std::map<std::pair<uint32_t, uint32_t>, uint32_t>; // by device and address

    // Keeps registers that are new or hold another value than before. That leaves the traces of
    // the one setting, so a replug is not blamed for registers the setting has nothing to do with.
    Registers ChangedSince(const Registers& before) const
    {
        Registers changed = camera->Registers();
        std::erase_if(changed, [&](const auto& entry) {
            const auto former = before.find(entry.first);
            // Entries are compared with device, address and value together; the one register that
            // is known to differ after a start is dropped whatever it holds.
            return entry.first == kOtherAfterStart || (former != before.end() && *former == entry);
        });
        return changed;
    }

    // Goes through the wanted registers only. Others may have changed in the meantime without
    // failing the test.
    void ExpectRegisters(const Registers& wanted) const
    {
        for (const auto& [place, value] : wanted)
            EXPECT_EQ(camera->Register(place.first, place.second), value)
                << "register " << place.second << " after the cable was out: " << kKept;
    }

    // Takes a setting from its standard through a replug, then through a reset and a load for each
    // place. The order matters: both saves happen while the value is known to be in force. A
    // failed ASSERT leaves only this method, and the caller goes on with the next camera.
    void ExpectToComeBack(const Setting& setting)
    {
        const std::string file = folder.Path() / "camera.ini";
        const size_t size = setting.value.size();
        // Runs before the first reset too, so that whatever it leaves behind is already part of
        // the standard value read below.
        if (setting.prepare)
            ASSERT_EQ(setting.prepare(handle), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        const auto standard = Now(size);
        // If the standard were the tested value, every later check would pass though nothing had
        // been restored.
        ASSERT_NE(standard, setting.value) << "would not be missed";
        // The reset may have undone what the setting needs, so it is prepared again.
        if (setting.prepare)
            ASSERT_EQ(setting.prepare(handle), 0);
        // Taken after the preparation, so that ChangedSince finds only what the setting itself
        // changes.
        const Registers before = camera->Registers();
        // A copy, because the call takes a pointer it may write through, and the row is const.
        Bytes value = setting.value;
        ASSERT_EQ(vy_DeviceFeature(handle, GetParam().set, value.data(), uint32_t(size)), 0);
        ASSERT_EQ(Now(size), setting.value);
        const auto programmed = Programmed();
        const Registers registers = ChangedSince(before);
        // Saved to both places before the replug, so that a setting lost by the replug still gets
        // a fair test of saving.
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_SAVE, nullptr, 0), 0);

        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(Now(size), setting.value) << "after the cable was out: " << kKept;
        EXPECT_EQ(Programmed(), programmed) << "after the cable was out: " << kKept;
        ExpectRegisters(registers);

        for (const char* const place : {file.c_str(), "/cam/set1"}) {
            // A reset before each load. Without it the value that came from the file would still
            // be there and hide that the camera's memory gave nothing.
            ASSERT_EQ(vy_ResetToDefault(handle), 0);
            EXPECT_EQ(Now(size), setting.exceptions & OutlivesReset ? setting.value : standard)
                << "after a reset: " << kSaved;
            ASSERT_EQ(vy_LoadParameters(handle, place), 0);
            // For a setting that isn't saved, loading must still succeed, but what it leaves in
            // the setting is not checked.
            if (!(setting.exceptions & NotSaved)) {
                EXPECT_EQ(Now(size), setting.value) << "from " << place << ": " << kSaved;
                EXPECT_EQ(Programmed(), programmed) << "from " << place << ": " << kSaved;
            }
        }
    }

    const SettingsFolder folder;
};

TEST_P(FeatureSetting, ComesBack)
{
    ASSERT_TRUE(kSettings.contains(GetParam().name)) << "a new one? It needs a row in the table above";
    // All rows of a name are tried, and in each row every camera, opened anew for its turn.
    for (auto [row, end] = kSettings.equal_range(GetParam().name); row != end; ++row)
        for (const sim::CameraOptions& options : row->second.cameras) {
            SCOPED_TRACE("sensor " + std::to_string(options.sensorId));
            ASSERT_NO_FATAL_FAILURE(OpenSensor(options));
            ExpectToComeBack(row->second);
        }
}

// The name becomes part of the test's name, so features.inc may hold each name only once, and
// googletest takes only letters, digits and underscores there.
INSTANTIATE_TEST_SUITE_P(, FeatureSetting, testing::ValuesIn(kCommands),
                         [](const auto& info) { return info.param.name; });

}
