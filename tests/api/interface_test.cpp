// What holds for all functions and commands of the public header.
#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"

#include <vyra/vys.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace {

// ---- Commands: a buffer of the wrong size, or none, is refused and left alone

using Function = int32_t (*)(uint32_t, uint32_t, void*, uint32_t);

// One command with the function that takes it. `size` is the buffer size that the tests
// deliberately miss by one byte, and `name` serves both for messages and for looking up
// exceptions.
struct Command
{
    Function function;
    uint32_t number;
    uint32_t size;
    std::string name;
};

// The type of the function picks the overload, so the list below can name any command function
// without saying which shape it has.
[[maybe_unused]] constexpr Function AsFunction(Function function)
{
    return function;
}

// vy_Configuration concerns no camera.
[[maybe_unused]] constexpr Function AsFunction(int32_t (*)(uint32_t, void*, uint32_t))
{
    // A lambda without captures converts to a plain function pointer, so it fits into Command. It
    // drops the camera handle.
    return [](uint32_t, uint32_t command, void* parameter, uint32_t size) {
        return vy_Configuration(command, parameter, size);
    };
}

const std::vector<Command>& Commands()
{
// Makes one list entry, with its trailing comma. The # turns the command into text before any
// macro replacement, so the name stays as written in the list.
#define COMMAND(function, command, type) {AsFunction(function), command, sizeof(type), #command},
    static const std::vector<Command> commands{
#include "commands.inc"
        // clang-format off
        // Their buffers have several sizes, but none of five bytes.
        COMMAND(vy_ImageFormat, VY_IMAGE_FORMAT_LIST, uint32_t)
        COMMAND(vy_Sequencer, VY_SEQUENCER_VALUE, uint32_t)
        COMMAND(vy_DirectRenderer, VY_DIRECT_RENDERER_OVERLAY_MEMORY, uint32_t)
        // clang-format on
    };
#undef COMMAND
    return commands;
}

// These need no buffer, take a larger one, or write into it although they fail.
const std::set<std::string> kTakeAnything{
    "VY_CALIBRATE_FPN_LOCKED",    "VY_CONFIGURATION_CAPS",      "VY_DIRECT_RENDERER_CHECK",
    "VY_HOT_PIXEL_FOUND_COUNT",   "VY_HOT_PIXEL_CLUSTER_COUNT", "VY_IMAGE_QUEUE_COUNT",
    "VY_IMAGE_QUEUE_KEEP_NEWEST", "VY_IO_BOARD_CAPS",
};

constexpr uint16_t kMultiIoBoard = 0x800;

struct Plug
{
    uint16_t sensorId;
    bool gige;
};

// Its tests run once for each camera of the instantiation below, each time with a newly plugged
// one.
struct EveryCommand : CameraTest, testing::WithParamInterface<Plug>
{
    void SetUp() override
    {
        const auto [id, gige] = GetParam();
        Open(gige ? world.PlugGigE({.sensorId = id}) : world.Plug({.sensorId = id}));
    }
};

TEST_P(EveryCommand, RefusesAWrongBuffer)
{
    // With an empty or much shortened list the loops would pass without testing anything.
    ASSERT_GT(Commands().size(), 500u) << "the list is made from the types that the header's comments name";
    for (const Command& command : Commands()) {
        if (kTakeAnything.contains(command.name))
            continue;
        // One byte more than right: a uint32_t command gets five. The buffer really has that size,
        // so a command that wrongly accepts it does no harm beyond a failed check.
        std::vector<uint8_t> buffer(command.size + 1, 0xA5);
        const std::vector<uint8_t> before = buffer;
        const auto size = static_cast<uint32_t>(buffer.size());
        EXPECT_NE(command.function(handle, command.number, buffer.data(), size), 0) << command.name;
        EXPECT_EQ(buffer, before) << command.name;
        // The size is right this time, so the missing buffer is the only reason to refuse.
        EXPECT_NE(command.function(handle, command.number, nullptr, command.size), 0)
            << command.name << " without a buffer";
    }
    // After hundreds of refused calls an ordinary one must still succeed; the multi I/O board is
    // left out of this check.
    if (GetParam().sensorId != kMultiIoBoard)
        EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, 320, 240), 0) << "the camera works";
}

TEST_P(EveryCommand, WritesNoFurtherThanItMay)
{
    // Sets up the image queue before its commands are tried, as Counts does before it asks for the
    // number of images.
    vy_InitImageQueue(handle, 0);
    for (const Command& command : Commands()) {
        // The buffer has the full size but the command is told one byte less, so a write of the
        // full record lands in the last byte and shows. sizeof is at least 1, so the subtraction
        // can't wrap.
        std::vector<uint8_t> buffer(command.size, 0xA5);
        // The answer is ignored because commands that take any size are included here too; what
        // counts is only where they write.
        command.function(handle, command.number, buffer.data(), command.size - 1);
        EXPECT_EQ(buffer.back(), 0xA5) << command.name;
    }
}

INSTANTIATE_TEST_SUITE_P(Cameras, EveryCommand,
                         testing::Values(Plug{550, false}, Plug{551, false}, Plug{551, true}, Plug{7, false},
                                         Plug{8, true}, Plug{kMultiIoBoard, false}),
                         [](const auto& info) {
                             // Test names must be unique and may hold only letters, digits and
                             // underscores. Sensor 551 appears twice, so the bus is added: 551usb
                             // and 551gige.
                             return std::to_string(info.param.sensorId) + (info.param.gige ? "gige" : "usb");
                         });

using Counts = CameraTest;

TEST_F(Counts, NeedNoSize)
{
    Open(world.Plug({}));
    ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    // Starts at 1 so that the 0 expected afterwards must have been written by the call, even
    // though the size given is 0. This is why these three commands are among the exceptions above.
    uint32_t count = 1;
    EXPECT_EQ(vy_ImageQueue(handle, VY_IMAGE_QUEUE_COUNT, &count, 0), 0);
    EXPECT_EQ(count, 0u);
    for (const uint32_t command : {VY_HOT_PIXEL_FOUND_COUNT, VY_HOT_PIXEL_CLUSTER_COUNT}) {
        count = 1;
        EXPECT_EQ(vy_HotPixel(handle, command, &count, 0), 0);
        EXPECT_EQ(count, 0u);
    }
}

// ---- Functions: without a camera they say so

template <class... Arguments>
int32_t CallWithZeros(int32_t (*function)(Arguments...))
{
    // Each argument is value-initialised: numbers become 0 and pointers null, whatever the
    // function's signature.
    return function(Arguments{}...);
}

// A function with an ellipsis has a type that the template above doesn't match, so it needs its
// own overload.
int32_t CallWithZeros(int32_t (*function)(uint32_t, ...))
{
    return function(0);
}

constexpr int32_t Version(int32_t major, int32_t minor, int32_t build)
{
    // Major goes into the top byte, minor into the next, build into the lower 16 bits: 1, 2, 3
    // gives 0x01020003. A build above 65535 would spill into minor.
    return (major << 24) + (minor << 16) + build;
}

// All others answer VY_ERROR_HANDLE.
const std::map<std::string, int32_t> kNeedNoCamera{
    {"vy_GetDLLVersion", Version(VYRA_RELEASE)},
    {"vy_GetOsVersion", 15},
    {"vy_GetNumberOfDevices", 0},
    {"vy_SetErrorReport", 0},
    {"vy_InitBoard", -1},
    {"vy_InitTorvil", -1},
    {"vy_InitCamera", VY_ERROR_PARAMETER},
    {"vy_GetCameraList", VY_ERROR_PARAMETER},
    {"vy_GetNumberOfBoards", VY_ERROR_PARAMETER},
    {"vy_GetNumberOfCameras", VY_ERROR_PARAMETER},
    {"vy_GetDuration", VY_ERROR_PARAMETER},
    {"vy_Configuration", VY_ERROR_PARAMETER},
    {"vy_Event", VY_ERROR_PARAMETER},
    {"vy_Func", VY_ERROR_PARAMETER},
    {"vy_SetStarterFirmware", VY_ERROR_PARAMETER},
    {"vy_ComportWrite", VY_ERROR_PARAMETER},
    {"vy_SetComportConfig", VY_ERROR_PARAMETER},
    // Cameras on the network, and the driver itself
    {"vy_Multicast", 0},
    {"vy_FetchRegistryValues", 0},
    {"vy_FetchTCPIP_Setup", 0},
    {"vy_SetPacketFilter", 0},
    {"vy_GetBusSpeed", -1},
    {"vy_AccessAdapterCfg", VY_ERROR_NOT_SUPPORTED},
    {"vy_AccessDeviceCfg", VY_ERROR_NOT_SUPPORTED},
    {"vy_SetCameraID_Eth", VY_ERROR_NOT_SUPPORTED},
    {"vy_SetDebugOutMask", VY_ERROR_NOT_SUPPORTED},
    {"vy_BootBoost", VY_ERROR_NOT_SUPPORTED},
    {"vy_AccessAdapterCfgByMAC", VY_ERROR_PARAMETER},
    {"vy_DeviceInfo", VY_ERROR_PARAMETER},
    {"vy_GetDebugOutMask", VY_ERROR_PARAMETER},
    {"vy_GetEthDeviceInfo", VY_ERROR_PARAMETER},
    {"vy_IpConfig", VY_ERROR_PARAMETER},
    {"vy_SetAutoCfgIpSetup", VY_ERROR_PARAMETER},
    {"vy_SetDHCP_Status", VY_ERROR_PARAMETER},
    {"vy_SetPersistentIpCfg", VY_ERROR_PARAMETER},
};

TEST(EveryFunction, AnswersWithoutACamera)
{
    // A world without cameras, kept alive for all the calls, so that handle 0 can't meet a camera.
    const sim::World empty;
    // A function missing from the table must answer VY_ERROR_HANDLE, so a new one that behaves
    // differently fails until it gets an entry.
    const auto check = [](const std::string& name, int32_t answer) {
        const auto own = kNeedNoCamera.find(name);
        EXPECT_EQ(answer, own == kNeedNoCamera.end() ? VY_ERROR_HANDLE : own->second) << name;
    };
// Uses the name twice, as text for the table and as the function to call. The included list
// expands to one check after another in this test's body.
#define FUNCTION(name) check(#name, CallWithZeros(name));
#include "functions.inc"
#undef FUNCTION
}

TEST(OldNames, CallTheSameFunctionsAlsoFromCpp)
{
    // The version needs no camera, so the two names can be compared without any setup.
    EXPECT_EQ(vys_GetDLLVersion(), vy_GetDLLVersion());
}

// ---- Figures that applications rely on

struct Figures : CameraTest
{
};

TEST_F(Figures, OfAMonoSensor)
{
    Open(world.Plug({.sensorId = 7}));
    VY_RANGE clocks{}, black{};
    // 5000 is below the 10000 that the colour sensor accepts in the next test, so a refusal here
    // comes from the sensor having no colour.
    uint32_t count = 0, kelvin = 5000;
    VY_KNEEPOINTS points{};
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_RANGE, &clocks, sizeof clocks), 0);
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_COUNT, &count, sizeof count), 0);
    ASSERT_EQ(vy_Blacklevel(handle, VY_BLACKLEVEL_RANGE, &black, sizeof black), 0);
    // One place more than the 39 clocks, so that the call with too long a list still has real
    // memory behind its size.
    std::vector<uint32_t> list(40);

    // The calls in the rows run in order while the table is built, using the ranges read above.
    // Clocks from 5 to 43 in steps of 1 make 39, so the list takes exactly 39 * 4 bytes and one
    // entry more is refused.
    const struct
    {
        const char* what;
        // 64 bits hold unsigned figures and negative answers alike, so both kinds fit in one
        // table.
        int64_t is, shallBe;
    } figures[] = {
        {"slowest clock", clocks.min, 5},
        {"fastest clock", clocks.max, 43},
        {"clocks", count, 39},
        {"list of clocks", vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, list.data(), 39 * 4), 0},
        {"too long a list", vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, list.data(), 40 * 4), 125},
        {"short HDR record", vy_GetHdrKneepoints(handle, &points, 167), 125},
        {"no HDR record", vy_GetHdrKneepoints(handle, nullptr, 168), 123},
        {"least trigger delay", vy_SetTriggerDelay(handle, VY_GET_TRIGGER_DELAY_MIN), 15},
        {"delay below it", vy_SetTriggerDelay(handle, 14), 125},
        {"least black level", black.min, 0},
        {"greatest black level", black.max, 255},
        {"step of the black level", black.inc, 1},
        {"colour temperature", vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_SET, &kelvin, 4), 155},
    };
    for (const auto& figure : figures)
        EXPECT_EQ(figure.is, figure.shallBe) << figure.what;
}

TEST_F(Figures, OfAColorSensor)
{
    Open(world.Plug({.sensorId = 8}));
    // The highest value accepted and the one just above it.
    uint32_t highest = 10000, tooHigh = 10001;
    EXPECT_EQ(vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_SET, &highest, 4), 0);
    EXPECT_EQ(vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_SET, &tooHigh, 4), 125);
}

// ---- The few calls that every application makes

TEST(FirstProgram, SavesAPicture)
{
    const SettingsFolder folder;
    sim::World world;
    world.Plug().Pattern(sim::Flat(90, 90, 90));
    uint32_t camera = 0;
    VY_SENSOR_INFO sensor{};
    char* memory = nullptr;
    int32_t id = 0;
    double ms = 20;
    ASSERT_EQ(vy_InitCamera(&camera, 0), 0);
    EXPECT_EQ(vy_GetSensorInfo(camera, &sensor), 0);
    // The order matters from here: the mode fits the 8 bits of the memory, the memory is set
    // before the image is taken, and VY_WAIT makes sure the image is there before it is saved.
    EXPECT_EQ(vy_SetColorMode(camera, VY_CM_MONO8), 0);
    EXPECT_EQ(vy_AllocImageMem(camera, int32_t(sensor.width), int32_t(sensor.height), 8, &memory, &id), 0);
    EXPECT_EQ(vy_SetImageMem(camera, memory, id), 0);
    EXPECT_EQ(vy_Exposure(camera, VY_EXPOSURE_SET, &ms, sizeof ms), 0);
    EXPECT_EQ(vy_FreezeVideo(camera, VY_WAIT), 0);
    EXPECT_EQ(vy_SaveImage(camera, (folder.Path() / "first.bmp").c_str()), 0);
    EXPECT_EQ(vy_ExitCamera(camera), 0);

    // A BMP has a file header of 14 bytes, an info header of 40 and, at 8 bits, a palette of 256
    // entries of 4 bytes.
    constexpr size_t kHeadersAndPalette = 14 + 40 + 1024;
    const std::string file = folder.Read("first.bmp");
    // BMP lines are padded to multiples of four bytes, so this sum holds only for a width
    // divisible by four. It is an ASSERT because the checks below index into the file.
    ASSERT_EQ(file.size(), kHeadersAndPalette + sensor.width * sensor.height);
    EXPECT_EQ(file.substr(0, 2), "BM");
    // A byte from the middle of the file, well past the palette. The cast keeps it from being read
    // as a negative char.
    EXPECT_NEAR(uint8_t(file[file.size() / 2 + 100]), 90, 2);
}

}
