// A cable loses a single request, or only its answer, in the middle of a setting: nobody notices.
#include "devicedriver/lost_requests.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

namespace {

using Command = int32_t(uint32_t camera, uint32_t command, void* parameter, uint32_t size);

// One row of the table below. `set` gets false for the usual value and true for the other one, and
// returns the code of the C interface. Without a `get`, StateAfter() puts 0 in the value's place.
struct Setting
{
    const char* name;
    std::function<int32_t(uint32_t camera, bool other)> set;
    std::function<double(uint32_t camera)> get = {}; // of those that no image shows
};

// For functions that take a command, a pointer and a size. The type of the two values decides the
// size that is sent, so 20.0 goes as a double and 0u as 32 bits.
template <class Value>
Setting Word(const char* name, Command* function, uint32_t set, uint32_t get, Value usual, Value other)
{
    return {name,
            [=](uint32_t camera, bool isOther) {
                Value value = isOther ? other : usual;
                return function(camera, set, &value, sizeof value);
            },
            [=](uint32_t camera) {
                // The code of the query is dropped, so the value begins at 0 and is defined
                // whatever happens.
                Value value{};
                function(camera, get, &value, sizeof value);
                return double(value);
            }};
}

// Of a function that answers the value when it gets `get` in its place.
Setting Plain(const char* name, auto function, int32_t get, int32_t usual, int32_t other)
{
    return {name, [=](uint32_t camera, bool isOther) { return function(camera, isOther ? other : usual); },
            [=](uint32_t camera) { return double(function(camera, get)); }};
}

// The usual clock is the fastest and the other the slowest. The range is asked at each call, as
// each sensor has its own.
int32_t SetClock(uint32_t camera, bool other)
{
    uint32_t least = 0, most = 0;
    vy_GetPixelClockRange(camera, &least, &most);
    return vy_SetPixelClock(camera, int32_t(other ? least : most));
}

// The rate comes back through the pointer; VY_GET_FRAME_RATE takes the place of a rate to set.
double Rate(uint32_t camera)
{
    double rate = 0;
    vy_SetFrameRate(camera, VY_GET_FRAME_RATE, &rate);
    return rate;
}

// The other place is four steps from the corner, so it fits the grid of each sensor: steps of 8
// and 2 give 32, 8.
int32_t SetPosition(uint32_t camera, bool other)
{
    VY_PAIR place{}, step{};
    vy_AOI(camera, VY_AOI_POS_INC, &step, sizeof step);
    if (other)
        place = {4 * step.x, 4 * step.y};
    return vy_AOI(camera, VY_AOI_SET_POS, &place, sizeof place);
}

int32_t SetTestImage(uint32_t camera, bool other)
{
    uint32_t images = 0;
    vy_GetSupportedTestImages(camera, &images);
    // Picks the lowest bit that is set, so 0b0110 gives 0b0010. A sensor without test images gives
    // 0, and then both values are the same.
    return vy_SetSensorTestImage(camera, other ? images & -images : 0, 0);
}

// The camera's own set, too.
int32_t SaveAndLoad(uint32_t camera, bool)
{
    const int32_t code = vy_SaveParameters(camera, "/cam/set1");
    return code ? code : vy_LoadParameters(camera, "/cam/set1");
}

// The order matters: StateAfter() stores the values by their place in this table, and Difference()
// takes the names from the same place.
const Setting kSettings[]{
    {"clock", SetClock, [](uint32_t camera) { return double(vy_SetPixelClock(camera, VY_GET_PIXEL_CLOCK)); }},
    {"rate", [](uint32_t camera, bool other) { return vy_SetFrameRate(camera, other ? 4 : 5, nullptr); },
     Rate},
    Word("exposure", vy_Exposure, VY_EXPOSURE_SET, VY_EXPOSURE_GET, 20.0, 10.0),
    Word("long exposure", vy_Exposure, VY_EXPOSURE_SET_LONG, VY_EXPOSURE_GET_LONG, 0u, 1u),
    {"position", SetPosition},
    Plain("colour mode", vy_SetColorMode, VY_GET_COLOR_MODE, VY_CM_SENSOR_RAW8, VY_CM_SENSOR_RAW12),
    Plain("binning", vy_SetBinning, VY_GET_BINNING, 0, VY_BINNING_X2 | VY_BINNING_Y2),
    Plain("subsampling", vy_SetSubSampling, VY_GET_BINNING, 0, VY_BINNING_X2 | VY_BINNING_Y2),
    Plain(
        "mirror",
        [](uint32_t camera, int32_t value) {
            // Usual means switching the mirror off, which needs the name of the effect with a 0
            // behind it. So 0 is turned into VY_MIRROR_UP_DOWN, and the third argument says on or
            // off.
            return vy_SetRopEffect(camera, value ? value : VY_MIRROR_UP_DOWN, value != 0, 0);
        },
        VY_GET_MIRROR, 0, VY_MIRROR_UP_DOWN),
    Plain(
        "gain",
        [](uint32_t camera, int32_t gain) {
            return vy_SetHardwareGain(camera, gain, VY_KEEP, VY_KEEP, VY_KEEP);
        },
        VY_GET_GAIN, 0, 40),
    Plain("gain boost", vy_SetGainBoost, VY_GET_GAIN_BOOST, 0, 1),
    Word("black level", vy_Blacklevel, VY_BLACKLEVEL_SET, VY_BLACKLEVEL_GET, 20, 90),
    {"test image", SetTestImage},
    Plain("hardware gamma", vy_SetHardwareGamma, VY_GET_HARDWARE_GAMMA, 0, 1),
    Plain("trigger", vy_SetExternalTrigger, VY_GET_TRIGGER, VY_TRIGGER_OFF, VY_TRIGGER_SOFTWARE),
    Plain("trigger delay", vy_SetTriggerDelay, VY_GET_TRIGGER_DELAY, 0, 100),
    Plain("flash", vy_SetFlashStrobe, VY_GET_FLASH, VY_FLASH_LIVE_LOW, VY_FLASH_LIVE_HIGH),
    Plain("outputs", vy_SetIO, VY_GET_IO, 0, 1),
    {"the camera's set", SaveAndLoad},
    {"all",
     [](uint32_t camera, bool) {
         // The answer is that of the reset. The area after it brings back a small image for the
         // pictures that follow.
         const int32_t code = vy_ResetToDefault(camera);
         vy_SetImageAOI(camera, 0, 0, 320, 120);
         return code;
     }},
};

// What a call answered and what it left behind: the settings as the interface tells them, the
// registers of the camera, and an image.
struct State
{
    int32_t code;
    std::vector<double> values;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> registers;
    Picture picture;
};

struct SingleLoss : SimulatedCameraTest, testing::WithParamInterface<uint16_t>
{
    // The registers are copied before the image is prepared and taken, so that what the capture
    // itself writes stays out of the comparison. The image uses the colour mode and depth in
    // force, since setting another mode would hide a difference.
    State StateAfter(int32_t code)
    {
        State state{.code = code};
        for (const Setting& setting : kSettings)
            state.values.push_back(setting.get ? setting.get(handle) : 0);
        state.registers = camera->Registers();
        Prepare(vy_SetColorMode(handle, VY_GET_COLOR_MODE), vy_SetColorMode(handle, VY_GET_BITS_PER_PIXEL));
        state.picture = TakePrepared(sim::Scene);
        return state;
    }

    // An empty text means that nothing differs. A register that `is` lacks counts as changed and
    // is printed as 0.
    static std::string Difference(const State& expected, const State& is)
    {
        std::ostringstream text;
        if (expected.code != is.code)
            text << "answer " << expected.code << " -> " << is.code << "; ";
        for (size_t i = 0; i < expected.values.size(); ++i)
            if (expected.values[i] != is.values[i])
                text << kSettings[i].name << ' ' << expected.values[i] << " -> " << is.values[i] << "; ";
        for (const auto& [place, value] : expected.registers)
            if (const auto now = is.registers.find(place); now == is.registers.end() || now->second != value)
                text << std::hex << "register " << place.first << ':' << place.second << ' ' << value
                     << " -> " << (now == is.registers.end() ? 0 : now->second) << "; " << std::dec;
        if (expected.picture != is.picture)
            text << "another picture";
        return text.str();
    }

    // Of the call's answer and what it leaves, whichever request or answer gets lost.
    void ExpectNoDifference(const std::function<void()>& begin, const std::function<int32_t()>& call)
    {
        // This first round is not compared. It lets the measured round start as the later ones do,
        // from a camera that has been through the change and an image.
        begin();
        StateAfter(call());
        begin();
        // From here the list holds the requests of the call alone, so place n in `sent` is request
        // n + 1 of the call.
        camera->ForgetRequests();
        const int32_t code = call();
        // A copy, because the rounds below send requests of their own.
        const std::vector<sim::Request> sent = camera->Requests();
        const State expected = StateAfter(code);
        // `way` is a member function of the camera that gets the number of the request to lose,
        // counted from 1. It is set after begin(), whose requests should arrive, and taken back
        // with 0 before StateAfter() asks the camera.
        const auto lose = [&](auto way, size_t n) {
            begin();
            (camera->*way)(uint32_t(n + 1));
            const int32_t again = call();
            (camera->*way)(0);
            EXPECT_EQ(Difference(expected, StateAfter(again)), "") << std::hex << sent[n].code;
        };
        // What starts the sensor anew sends up to 200 requests each time, so some of them stand for all.
        constexpr size_t kMostLosses = 20;
        // With up to 19 requests the step is 1 and each gets lost once. With 200 it is 1 + 200 /
        // 20 = 11, which makes 19 rounds.
        for (size_t n = 0; n < sent.size(); n += 1 + sent.size() / kMostLosses) {
            SCOPED_TRACE(n);
            lose(&sim::Camera::LoseRequest, n);
            // When the answer is lost, the camera has had the request already, and a repetition
            // reaches it a second time. So this is tried just with requests that may come twice.
            if (devicedriver::MayComeTwice(sent[n].code, sent[n].bytes))
                lose(&sim::Camera::LoseAnswer, n);
        }
    }

    const SettingsFolder folder;
};

TEST_P(SingleLoss, ChangesNoSetting)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    UseSmallArea();
    for (const Setting& setting : kSettings) {
        SCOPED_TRACE(setting.name);
        // Runs before each round, so every call starts from the usual value and makes a real
        // change.
        const auto begin = [&] {
            setting.set(handle, false);
            vy_SetExposureTime(handle, 10, nullptr); // which clocks and rates may have cut
        };
        ExpectNoDifference(begin, [&] { return setting.set(handle, true); });
        // The last round left the other value. The settings after this one should be tried on the
        // usual ones.
        setting.set(handle, false);
    }
}

TEST_P(SingleLoss, ChangesNoOpening)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    // Close() also sets the handle to 0, which is what `open` hands to vy_InitCamera().
    const auto plugIn = [&] {
        Close();
        camera->Replug(); // so that no register is right from the last time
    };
    const auto open = [&] {
        const int32_t code = vy_InitCamera(&handle, 0);
        // Belongs to the call, so the requests that set the area are among those that get lost.
        UseSmallArea();
        return code;
    };
    ExpectNoDifference(plugIn, open);
}

constexpr uint16_t kOneOfEachFamily[]{
    4,   // National
    8,   // MT9D001
    12,  // MT9P001
    21,  // MT9M131
    105, // CMV2000
    109, // EV76C570
    129, // ICX204
    393, // ICX274, newer
    543, // PYTHON 1300
    551, // IMX249
};
// The ids become the ends of the test names, as in SingleLoss.ChangesNoOpening/543. Another id in
// the list adds one run of each test above.
INSTANTIATE_TEST_SUITE_P(, SingleLoss, testing::ValuesIn(kOneOfEachFamily),
                         testing::PrintToStringParamName());

}
