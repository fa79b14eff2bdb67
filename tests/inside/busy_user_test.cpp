// A busy user leaves a working camera, whatever its chip. Long runs: VYRA_BUSY_SEEDS=200.
#include "tests/busy_user.h"
#include "tests/inside/zent_camera.h"

#include <array>
#include <cctype>

namespace {

// The sensors of all rows that have the same chip.
struct Chip
{
    // Has at least one sensor once Chips returns: PrintTo and the search in Chips read front(),
    // and Busy::Run divides by the size.
    std::vector<sim::Sensor> sensors;

    friend void PrintTo(const Chip& chip, std::ostream* out) { *out << chip.sensors.front().model->name; }
};

std::vector<Chip> Chips()
{
    std::vector<Chip> chips;
    for (const sim::Sensor& sensor : sim::Sensors()) {
        if (sensor.model->skips == sim::step::All)
            continue;
        // Groups by make, in order of first appearance. A new group gets its sensor in the same
        // statement, so no later search meets an empty one.
        const auto same = std::ranges::find(
            chips, sensor.model->make, [](const Chip& chip) { return chip.sensors.front().model->make; });
        (same == chips.end() ? chips.emplace_back() : *same).sensors.push_back(sensor);
    }
    return chips;
}

std::string NameOf(const testing::TestParamInfo<Chip>& info)
{
    std::string name = testing::PrintToString(info.param);
    // GoogleTest accepts only letters, digits and underscores here. The letter is unsigned because
    // isalnum is undefined for negative values.
    std::erase_if(name, [](unsigned char letter) { return !std::isalnum(letter); });
    return name;
}

struct Busy : SimulatedCameraTest, testing::WithParamInterface<Chip>
{
    // The seeds go round the chip's sensors, and round their boards.
    void Run(uint32_t seed)
    {
        const std::vector<sim::Sensor>& sensors = GetParam().sensors;
        const sim::Sensor& sensor = sensors[(seed - 1) % sensors.size()];
        const sim::Model& model = *sensor.model;
        // The quotient moves the boards on by one after each round of the sensors. With two
        // sensors and two boards, seeds 1 and 2 take boards 0 and 1, seeds 3 and 4 take 1 and 0;
        // without it the first sensor would meet only board 0.
        const size_t board = (seed - 1 + (seed - 1) / sensors.size()) % model.boards.size();
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << ", sensor " << sensor.id << ", board " << board);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensor.id, .board = model.boards[board]}));
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        Take(sim::Tiles); // for sensors that adjust themselves to it
        // The reference is read after a reset and a picture of the tiles. The comparison at the
        // end follows a picture of the tiles too, so a sensor that adjusts itself has seen the
        // same scene both times.
        const auto standard = Programmed();
        camera->Pattern(sim::Flat(60, 50, 40));
        camera->FramePeriod(std::chrono::milliseconds(8));

        BusyUser user(handle, seed, {[this] { camera->Unplug(); }, [this] { camera->Replug(); }});
        const bool isReset = user.RunAndReset();
        ASSERT_TRUE(isReset) << user.History();
        const Picture picture = Take(sim::Tiles);
        EXPECT_TRUE(model.skips & sim::step::Area ? testing::AssertionResult(bool(picture))
                                                  : ShowsTiles(picture, {}))
            << user.History();
        EXPECT_EQ(Programmed(), standard) << user.History();
        camera->ForgetRequests();
    }

    // What the chip does by its registers: period, exposure and the gain of green.
    std::array<float, 3> Programmed() const
    {
        // No output counts as three zeros, in the reference as well as after the run.
        const sim::Output output = camera->Programmed().value_or(sim::Output{});
        return {float(output.periodMs), float(output.exposureMs), float(output.gains.green)};
    }
};

TEST_P(Busy, UserLeavesAWorkingCamera)
{
    for (uint32_t seed : BusySeeds())
        Run(seed);
}

INSTANTIATE_TEST_SUITE_P(, Busy, testing::ValuesIn(Chips()), NameOf);

// Cameras of the Zent SDK. After each return one of its calls fails: most often while the camera is
// connected.
struct BusyZent : ZentCameraTest<>, testing::WithParamInterface<zent_sim::Transport>
{
    void Run(uint32_t seed)
    {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        using zent_sim::Model;
        // All seeds share one fixture, so the camera of the seed before has to go first. There is
        // none at the first seed.
        if (zent)
            zent->Unplug();
        // Four seeds in a row meet all four combinations: 1 is color without coupled binning, 2
        // mono with it, 3 color with it, 4 mono without.
        ASSERT_NO_FATAL_FAILURE(OpenZent({.model = seed % 2 ? Model::Color : Model::Mono,
                                          .transport = GetParam(),
                                          .coupledBinning = seed / 2 % 2 != 0}));
        ASSERT_EQ(vy_ResetToDefault(handle), 0);

        std::mt19937 random(seed);
        const auto plugIn = [&] {
            // Set before the cable is back, so that the failure can also hit the calls that
            // reconnect the camera. The generator starts from the seed, which makes a failing run
            // repeatable.
            sdk.Fail("", {.after = uint32_t(random() % 5000)});
            PutCableBack();
        };
        BusyUser user(handle, seed, {[this] { PullCable(); }, plugIn});
        const bool isReset = user.RunAndReset();
        // A failure still waiting must not spoil the picture that judges the camera.
        sdk.StopFailing();
        ASSERT_TRUE(isReset) << user.History();
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {})) << user.History();
        Close();
        EXPECT_FALSE(zent->IsOpen());
    }
};

TEST_P(BusyZent, UserLeavesAWorkingCamera)
{
    for (uint32_t seed : BusySeeds())
        Run(seed);
}

INSTANTIATE_TEST_SUITE_P(, BusyZent, testing::Values(zent_sim::Transport::Usb, zent_sim::Transport::GigE),
                         [](const auto& info) {
                             return std::string(info.param == zent_sim::Transport::Usb ? "Usb" : "GigE");
                         });

}
