// Settings that the camera refuses while live images run, or doesn't hear of.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"

#include <chrono>
#include <cmath>
#include <memory>
#include <ostream>
#include <set>
#include <tuple>
#include <vector>

namespace {

// Passed to camera->Register in whatIsHeard, so that the comparison there also covers this value,
// which the Reference row is to change.
constexpr uint32_t kMt9v022Bus = 0x48, kMt9v022Reference = 0xA5;

// A row of kSetters. The name becomes part of the test's name, and a row that leaves out its
// sensors runs on both 550 and 7.
struct Setter
{
    const char* name;
    // Returns 0 for success, like the calls that it wraps. The two values have to differ, because
    // the tests need a real change that makes the library ask something of the camera. The lambdas
    // capture nothing, or they wouldn't convert to this pointer.
    int32_t (*set)(uint32_t camera, bool other); // one of two values
    std::vector<uint16_t> sensors{550, 7};       // that have the setting
};

// Googletest prints a parameter with this operator when a test fails; without it the report would
// show the bytes of the record.
std::ostream& operator<<(std::ostream& out, const Setter& setter)
{
    return out << setter.name;
}

// Takes the value by copy, so that a temporary has an address to pass, and derives the size from
// its type. The type of the argument therefore matters: an int sends 4 bytes, a bool would send 1.
template <class Value>
int32_t Tell(int32_t (*function)(uint32_t, uint32_t, void*, uint32_t), uint32_t camera, uint32_t command,
             Value value)
{
    return function(camera, command, &value, sizeof value);
}

const Setter kSetters[] = {
    {"PixelClock",
     [](uint32_t camera, bool other) {
         // Asks for the range at each call, so the same row suits sensors with different clocks.
         uint32_t least = 0, most = 0;
         vy_GetPixelClockRange(camera, &least, &most);
         return vy_SetPixelClock(camera, other ? least : most);
     }},
    {"FrameRate",
     [](uint32_t camera, bool other) { return vy_SetFrameRate(camera, other ? 4 : 5, nullptr); }},
    {"Exposure",
     [](uint32_t camera, bool other) { return vy_SetExposureTime(camera, other ? 10 : 20, nullptr); }},
    {"Gain",
     [](uint32_t camera, bool other) {
         // Changes the first gain alone; VY_KEEP leaves the three colours as they are.
         return vy_SetHardwareGain(camera, other ? 10 : 20, VY_KEEP, VY_KEEP, VY_KEEP);
     }},
    {"BlackLevel",
     [](uint32_t camera, bool other) { return vy_SetBlCompensation(camera, VY_KEEP, other ? 100 : 50); }},
    {"Area",
     [](uint32_t camera, bool other) { return vy_SetImageAOI(camera, 0, 0, other ? 320 : 640, 240); }},
    {"Size", [](uint32_t camera, bool other) { return vy_SetImageSize(camera, other ? 320 : 640, 240); }},
    {"Position",
     [](uint32_t camera, bool other) { return vy_SetImageAOI(camera, other ? 32 : 64, 32, 320, 240); }},
    {"Mirror",
     [](uint32_t camera, bool other) { return vy_SetRopEffect(camera, VY_MIRROR_LEFT_RIGHT, other, 0); }},
    {"TestImage",
     [](uint32_t camera, bool other) {
         uint32_t images = 0;
         vy_GetSupportedTestImages(camera, &images);
         // images & -images keeps the lowest bit that is set: 0x60000 gives 0x20000. So the row
         // takes a test image that the sensor offers, whichever that is.
         return vy_SetSensorTestImage(camera, other ? images & -images : 0, 0);
     }},
    {"Flash",
     [](uint32_t camera, bool other) {
         return vy_SetFlashStrobe(camera, other ? VY_FLASH_LIVE_HIGH : VY_FLASH_LIVE_LOW);
     }},
    {"FlashDelay",
     [](uint32_t camera, bool other) { return vy_SetFlashDelay(camera, other ? 100 : 200, 1000); }},
    {"Pins", [](uint32_t camera, bool other) { return vy_SetIO(camera, other); }},
    {"Led", [](uint32_t camera, bool other) { return vy_SetLED(camera, other); }},
    {"Directions", [](uint32_t camera, bool other) { return vy_SetIOMask(camera, other); }, {550}},
    {"Pulses",
     [](uint32_t camera, bool other) {
         return Tell(vy_IO, camera, VY_IO_SET_PWM, VY_POINT{other ? 100.0 : 200.0, 0.5});
     },
     {550}},
    {"TriggerDelay",
     [](uint32_t camera, bool other) { return vy_SetTriggerDelay(camera, other ? 100 : 200); },
     {550}},
    {"Debounce",
     [](uint32_t camera, bool other) {
         return Tell(vy_TriggerDebounce, camera, VY_TRIGGER_DEBOUNCE_SET_MODE, other ? 8 : 0);
     },
     {550}},
    {"GainFactor",
     [](uint32_t camera, bool other) {
         // This call answers with the factor that it has set, not with 0. An answer of 200 becomes
         // 0 here and a negative one -1, so that the tests can treat it like the others.
         return vy_SetHWGainFactor(camera, VY_GAIN_FACTOR_SET, other ? 200 : 100) < 0 ? -1 : 0;
     }},
    {"GainBoost", [](uint32_t camera, bool other) { return vy_SetGainBoost(camera, other); }, {7}},
    {"ColorTemperature",
     [](uint32_t camera, bool other) {
         return Tell(vy_ColorTemperature, camera, VY_COLOR_TEMPERATURE_SET, other ? 4000 : 7000);
     },
     {8}},
    {"Subsampling",
     [](uint32_t camera, bool other) {
         return vy_SetSubSampling(camera, other ? VY_BINNING_X2 | VY_BINNING_Y2 : VY_BINNING_OFF);
     },
     {7}},
    {"LongExposure",
     [](uint32_t camera, bool other) {
         // The conversion to uint32_t makes Tell pass 4 bytes; a plain bool would go with a size
         // of 1.
         return Tell(vy_Exposure, camera, VY_EXPOSURE_SET_LONG, uint32_t{other});
     },
     {550}},
    {"BitDepth",
     [](uint32_t camera, bool other) {
         return Tell(vy_DeviceFeature, camera, VY_DEVICE_FEATURE_SET_BIT_DEPTH, other ? 4 : 2);
     },
     {550}},
    {"Reference",
     [](uint32_t camera, bool other) {
         double reference = other ? 100 : 200;
         return vy_SetAutoParameter(camera, VY_AUTO_SET_REFERENCE, &reference, nullptr);
     },
     {18}},
};

// Flattens the table into one case for each pair of setter and sensor: a row with the default
// sensors gives two cases, a row with {550} gives one.
std::vector<std::tuple<Setter, uint16_t>> SettersOfEachSensor()
{
    std::vector<std::tuple<Setter, uint16_t>> cases;
    for (const Setter& setter : kSetters)
        for (uint16_t sensor : setter.sensors)
            cases.emplace_back(setter, sensor);
    return cases;
}

// Each test gets a camera with the sensor of its case, opened and with image memory set, but not
// yet live. Tests that need live images start them themselves.
struct FailingSetter : CameraTest, testing::WithParamInterface<std::tuple<Setter, uint16_t>>
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = std::get<1>(GetParam())}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        const Memory memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        // Short frames keep the wait in ImagesArrive short, which some tests call after each
        // failed request.
        camera->FramePeriod(std::chrono::milliseconds(10));
        camera->Pattern(sim::Flat(1, 2, 3)); // nobody looks
    }

    // Compares the count of frames with a first reading instead of looking at pictures: with 12
    // before, 13 is enough. A failing query counts as no image yet.
    bool ImagesArrive()
    {
        int32_t before = 0, now = 0;
        vy_GetVsyncCount(handle, &before, nullptr);
        return Eventually([&] { return vy_GetVsyncCount(handle, &now, nullptr) == 0 && now > before; });
    }

    int32_t Set(bool other) { return std::get<0>(GetParam()).set(handle, other); }

    // Whether the camera got that far.
    bool SetWithFailure(uint32_t request)
    {
        // Starts from the other value, or Set(true) might find nothing to change and send nothing.
        EXPECT_EQ(Set(false), 0);
        // Forgetting comes right before the failure is set, so that the size of the record below
        // can be compared with the number of the request.
        camera->ForgetRequests();
        camera->FailRequest(request);
        // The result is left out on purpose of the check: a setter that tries again may succeed in
        // spite of the failure.
        Set(true);
        // Callers number requests from 1, so 0 stands for no failure, and what follows runs
        // undisturbed.
        camera->FailRequest(0);
        // False means that fewer requests went out than the number chosen, so none has failed and
        // the caller's loop can end. While images are live, the requests that move them count as
        // well.
        return camera->Requests().size() >= request;
    }

    // What the setter has asked of the camera, without the requests that move images. A setting that the
    // camera itself never hears of needs an interruption, or goes with the timing.
    std::set<uint32_t> RequestsOfSetter() const
    {
        using namespace request;
        std::set<uint32_t> codes;
        for (const sim::Request& asked : camera->Requests())
            codes.insert(asked.code);
        for (Code code :
             {CaptureState, CaptureTiming, CaptureEvents, CaptureConfiguration, RegisterBuffers, Completions})
            codes.erase(code);
        // With nothing but CaptureState and Completions on record, for example, the set is empty
        // by now, and the two codes that stand in for it are among those just erased.
        return codes.empty() ? std::set<uint32_t>{CaptureState, CaptureTiming} : codes;
    }
};

// Some setters try a second time, so a single failure need not show.
TEST_P(FailingSetter, TellsItAndImagesGoOn)
{
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // Begins at a known value before anything is recorded. Both directions are then recorded,
    // since they may need different requests, and the last one ends at false, so that the failing
    // Set(true) is a change again.
    ASSERT_EQ(Set(false), 0);
    camera->ForgetRequests();
    ASSERT_EQ(Set(true), 0);
    ASSERT_EQ(Set(false), 0);

    const std::set<uint32_t> codes = RequestsOfSetter();
    // Fails each request with one of these codes, however often it is sent, so a second try can't
    // hide the error as it can with FailRequest.
    for (uint32_t code : codes)
        camera->Answer(code, [](std::span<uint8_t>) { return kStatusIoError; });
    EXPECT_NE(Set(true), 0);
    // Takes the failing answers back before images are awaited, since these may need the same
    // codes.
    for (uint32_t code : codes)
        camera->Answer(code, nullptr);
    EXPECT_TRUE(ImagesArrive());
    // The value that was refused must be accepted now, so the failure has left nothing behind that
    // blocks the setting.
    EXPECT_EQ(Set(true), 0);
}

// Moves a single failure along the setter's requests: if a call leaves five on record, numbers 1
// to 5 are tried and 6 ends the loop. The result of the setter doesn't matter here, only that
// images still come after each failure.
TEST_P(FailingSetter, LetsImagesGoOnWhicheverRequestFails)
{
    constexpr uint32_t kMost = 60; // more than any setter sends
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    for (uint32_t request = 1; request <= kMost && SetWithFailure(request); ++request)
        ASSERT_TRUE(ImagesArrive()) << "after request " << request;
}

// A lost request must not count as done.
TEST_P(FailingSetter, IsHeardWhenItIsRepeated)
{
    constexpr uint32_t kMost = 60;
    // Shared, because the camera keeps the answering function, which writes into the bytes
    // whenever a block arrives.
    const auto flash = std::make_shared<std::vector<uint8_t>>(); // as the board has it
    camera->Answer(request::IoBlock, [flash](std::span<uint8_t> block) {
        flash->assign(block.begin(), block.end());
        return 0u;
    });
    // One comparable picture of what the camera has been told. Fractions are rounded to whole
    // numbers first, so 33.333 ms counts as 3333, and differences in the last digits of a double
    // don't matter.
    const auto whatIsHeard = [&] {
        const sim::Output chip = camera->Programmed().value_or(sim::Output{});
        return std::tuple(*flash, chip.columns, chip.rows, std::lround(chip.periodMs * 100),
                          std::lround(chip.gains.green * 100), std::lround(chip.black * 1000),
                          bool(chip.testImage), camera->Register(kMt9v022Bus, kMt9v022Reference));
    };
    // Kept out of whatIsHeard, as it is compared with a tolerance and not for equality.
    const auto exposure = [&] { return camera->Programmed().value_or(sim::Output{}).exposureMs; };
    // Tries 1 to 10 one by one, then 17, 24 and so on up to 59; the next, 66, is beyond kMost.
    const auto next = [](uint32_t request) {
        return request < 10 ? request + 1 : request + 7;
    }; // long starts
    for (uint32_t request = 1; request <= kMost && SetWithFailure(request); request = next(request)) {
        SCOPED_TRACE(request);
        // Repeats the value whose request was lost. Had the library noted it as done, it would
        // send nothing now, and the camera would stay at the old state.
        ASSERT_EQ(Set(true), 0);
        const auto heard = whatIsHeard();
        const double exposed = exposure();
        // Going to the other value and back without failures gives the state to compare with. Both
        // snapshots must agree.
        ASSERT_EQ(Set(false), 0);
        ASSERT_EQ(Set(true), 0);
        ASSERT_TRUE(heard == whatIsHeard());
        ASSERT_NEAR(exposed, exposure(), exposed * 0.02) << "whole rows";
    }
}

// Builds names such as Gain550. Googletest wants them unique and without spaces or punctuation,
// which holds for the names in kSetters too.
INSTANTIATE_TEST_SUITE_P(Live, FailingSetter, testing::ValuesIn(SettersOfEachSensor()), [](const auto& info) {
    return std::get<0>(info.param).name + std::to_string(std::get<1>(info.param));
});

}
