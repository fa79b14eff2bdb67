// The sets of the camera's own sequencer after other settings, cables and files.
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

#include <functional>

namespace {

// Opens a camera with two sets in its sequencer and compares their images with ones taken without
// sets at the same places, so no test needs fixed pixel values.
struct SequencerSets : CameraFamilyTest
{
    static constexpr int32_t kShift = 32; // pixels of the sensor from the first set to the second
    static constexpr double kMs = 6;      // of the first set; the second has twice as much

    void OpenTriggered(uint16_t sensorId)
    {
        constexpr uint32_t kNeeded =
            sim::capability::Sequencer | sim::capability::Usual | sim::capability::Binning;
        ASSERT_NO_FATAL_FAILURE(Use(sensorId, sim::FastBoard(0x60).With(kNeeded)));
        // The whole area is kept before the small one replaces it. The small one then moves to
        // (256, 128), which leaves room for the shift of the second set.
        whole = {0, 0, width, height};
        area = UseSmallArea();
        area = {256, 128, area.width, area.height};
        ASSERT_EQ(SetArea(area), 0);
        SetRate(10);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    }

    void ExposeAndMove()
    {
        // The places are used only if the camera can sequence the exposure and both coordinates;
        // with one of them missing, the sets hold just exposures.
        const uint64_t all = VY_SEQUENCED_EXPOSURE | VY_SEQUENCED_X | VY_SEQUENCED_Y;
        hasPlaces = (Ask<uint64_t>(vy_Sequencer, VY_SEQUENCER_FEATURES) & all) == all;
        // Set 0 gets 6 ms at the area itself, set 1 gets 12 ms and a place 32 pixels further right
        // and down.
        const auto choose = [&](int32_t set) {
            if (hasPlaces)
                ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{area.x + set * kShift, area.y + set * kShift}),
                          0);
            ASSERT_EQ(Expose(kMs * (set + 1)), 0);
        };
        if (hasPlaces)
            Sequence({VY_SEQUENCED_EXPOSURE, VY_SEQUENCED_X, VY_SEQUENCED_Y}, 2, choose);
        else
            Sequence({VY_SEQUENCED_EXPOSURE}, 2, choose);
        // The camera's own exposure becomes 1 ms, unlike either set, so a picture or exposure from
        // a set can't be mistaken for the camera's own.
        ASSERT_EQ(SwitchOn(0), 0);
        ASSERT_EQ(SetArea(area), 0);
        ASSERT_EQ(Expose(1), 0);
    }

    int32_t SwitchOn(uint32_t on = 1) { return Tell(vy_Sequencer, VY_SEQUENCER_SET, on); }

    // The images are like those without sets, at the same places.
    void ExpectSets()
    {
        const VY_RECT now = Area();
        // At full width nothing can move, so both sets are expected at the same place.
        const int32_t shift = hasPlaces && now.width < whole.width ? kShift : 0;
        // Places count in binned pixels: with binning by 2 the shift of 32 becomes 16.
        const int32_t x = shift / vy_SetBinning(handle, VY_GET_BINNING_X);
        const int32_t y = shift / vy_SetBinning(handle, VY_GET_BINNING_Y);
        std::vector<Picture> expected;
        // Set 1 goes first so that the area ends where it was, at the place of set 0. Inserting at
        // the front still puts set 0 at index 0.
        for (const int32_t set : {1, 0}) {
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{now.x + set * x, now.y + set * y}), 0);
            expected.insert(expected.begin(), Take(sim::Tiles));
        }
        // Read while the sequencer is off, to compare with after it is switched off again.
        const double own = camera->Programmed()->exposureMs;
        ASSERT_EQ(SwitchOn(), 0);
        for (const uint32_t set : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "set " << set);
            EXPECT_EQ(Take(sim::Tiles), expected[set]);
            EXPECT_NEAR(camera->Programmed()->exposureMs, kMs * (set + 1), 0.4);
            EXPECT_NEAR(Value<double>(VY_SEQUENCED_EXPOSURE, set), kMs * (set + 1), 0.4);
        }
        ASSERT_EQ(SwitchOn(0), 0);
        EXPECT_EQ(Take(sim::Tiles), expected[0]) << "as it was";
        EXPECT_NEAR(camera->Programmed()->exposureMs, own, 0.01) << "as it was";
    }

    template <class Kind>
    Kind Value(uint64_t feature, uint32_t set)
    {
        // A value is asked for the selected set and feature, so both selections must come first.
        // They stay changed afterwards.
        EXPECT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT, set), 0);
        EXPECT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, feature), 0);
        return Ask<Kind>(vy_Sequencer, VY_SEQUENCER_VALUE);
    }

    VY_RECT whole{}, area{};
    bool hasPlaces = false; // else only exposures
};

TEST_F(SequencerSets, HoldTheirExposuresAndPlacesUnderOtherSettings)
{
    uint32_t clock = 0;
    // A sensor that can't bin passes unchanged instead of failing the test.
    const auto binBy = [&](int32_t mode) {
        const int32_t code = vy_SetBinning(handle, mode);
        return code == VY_ERROR_NOT_SUPPORTED ? 0 : code;
    };
    const auto mirror = [&](int32_t on) {
        return vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN, on, 0);
    };
    const struct
    {
        const char* name;
        std::function<int32_t()> change, undo;
    } changes[]{
        {"size",
         [&] {
             // This and the whole area need no undo, because the loop sets the small area again
             // after each change.
             return SetArea({area.x, area.y, 2 * area.width, 2 * area.height});
         },
         [] { return 0; }},
        {"all of the sensor", [&] { return SetArea(whole); }, [] { return 0; }},
        {"clock", [&] { return SetClock(Clocks().front()); }, [&] { return SetClock(clock); }},
        {"mirror", [&] { return mirror(1); }, [&] { return mirror(0); }},
        {"binning", [&] { return binBy(VY_BINNING_X2 | VY_BINNING_Y2); }, [&] { return binBy(0); }},
    };
    for (const uint16_t sensorId : {550, 542, 104, 547, 536, 534, 514}) {
        ASSERT_NO_FATAL_FAILURE(OpenTriggered(sensorId));
        // The functions above hold `clock` by reference, so the undo uses the clock of the model
        // just opened.
        clock = Clock();
        ASSERT_NO_FATAL_FAILURE(ExposeAndMove());
        for (const auto& [name, change, undo] : changes) {
            SCOPED_TRACE(name);
            ASSERT_EQ(change(), 0);
            ExpectSets();
            ASSERT_EQ(undo(), 0);
            // The sets are checked twice, under the change and after it is taken back, as either
            // step could leave them with wrong values.
            ASSERT_EQ(SetArea(area), 0);
            ExpectSets();
        }
    }
}

TEST_F(SequencerSets, HaveTheirLongExposuresAgainAfterFasterImages)
{
    constexpr double kLong = 300;
    const SettingsFolder folder;
    std::wstring file = (folder.Path() / "sets.xml").wstring();
    ASSERT_NO_FATAL_FAILURE(OpenTriggered(550));
    const Words clocks = Clocks();
    // 1000 / 300 - 0.3 is about 3.03 images a second, a frame of about 330 ms, long enough for 300
    // ms.
    const auto slowDown = [&] {
        ASSERT_EQ(SetClock(clocks.front()), 0);
        SetRate(1000 / kLong - 0.3);
    };
    slowDown();
    Sequence({VY_SEQUENCED_EXPOSURE}, 2, [&](int) { ASSERT_EQ(Expose(kLong), 0); });
    const std::function<int32_t()> changes[]{
        [&] {
            // The file is saved and loaded while a frame lasts 50 ms, and the shortened exposures
            // must not replace the long ones through it.
            SetRate(20);
            EXPECT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
            EXPECT_EQ(vy_Sequencer(handle, VY_SEQUENCER_SAVE, file.data(), 0), 0);
            EXPECT_EQ(vy_Sequencer(handle, VY_SEQUENCER_LOAD, file.data(), 0), 0);
            return Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 0u);
        },
        [&] { return SetClock(clocks.back()); },
        [&] { return vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0); }, // stays when the rate comes back
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        ASSERT_EQ(SwitchOn(0), 0);
        ASSERT_EQ(change(), 0);
        SetRate(20);
        ASSERT_EQ(SwitchOn(), 0);
        // The exposure the camera has been given is read after an image, when a set has been used.
        Take(sim::Tiles);
        // At 20 images a second a frame has 50 ms, so the 300 ms have to be cut for now, and the
        // reported value follows.
        EXPECT_LT(camera->Programmed()->exposureMs, 51);
        EXPECT_NEAR(Value<double>(VY_SEQUENCED_EXPOSURE, 1), camera->Programmed()->exposureMs, 1)
            << "as it is now";
        ASSERT_EQ(SwitchOn(0), 0);
        slowDown();
        ASSERT_EQ(SwitchOn(), 0);
        Take(sim::Tiles);
        EXPECT_NEAR(camera->Programmed()->exposureMs, kLong, 1);
        EXPECT_NEAR(Value<double>(VY_SEQUENCED_EXPOSURE, 1), kLong, 1);
    }
}

TEST_F(SequencerSets, FollowTheGainBoost)
{
    ASSERT_NO_FATAL_FAILURE(OpenTriggered(550));
    ASSERT_NO_FATAL_FAILURE(Sequence({VY_SEQUENCED_GAIN}, 1, [&](int) { ASSERT_EQ(SetGain(30), 0); }));
    for (const uint32_t boost : {1, 0}) {
        ASSERT_EQ(SwitchOn(0), 0);
        ASSERT_EQ(vy_SetGainBoost(handle, boost), 0);
        // Measured without the sequencer, at gain 30 under the new boost. The camera's own gain
        // then goes to 0, so only the set can make the image as bright again.
        const double expected = Brightness();
        ASSERT_EQ(SetGain(0), 0);
        ASSERT_EQ(SwitchOn(), 0);
        EXPECT_NEAR(Brightness(), expected, 1) << boost;
        ASSERT_EQ(SwitchOn(0), 0);
        ASSERT_EQ(SetGain(30), 0);
    }
}

TEST_F(SequencerSets, CanBeSentAgainWhicheverRequestFails)
{
    ASSERT_NO_FATAL_FAILURE(OpenTriggered(550));
    ASSERT_NO_FATAL_FAILURE(ExposeAndMove());
    bool isMirrored = false;
    // Turning the mirror over before each round means that SwitchOn meets changed settings every
    // time.
    const auto change = [&] {
        isMirrored = !isMirrored;
        EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, isMirrored, 0), 0);
    };
    change();
    // After a failed request the sequencer is switched off and must then work in full, whichever
    // request it was.
    const auto check = [&](int32_t) {
        EXPECT_EQ(SwitchOn(0), 0);
        ExpectSets();
        change();
    };
    ForEachFailingRequest([&] { return SwitchOn(); }, check, 3);
}

TEST_F(SequencerSets, GetNothingFromAQuestionOrAFile)
{
    const SettingsFolder folder;
    std::wstring file = (folder.Path() / "sets.xml").wstring();
    ASSERT_NO_FATAL_FAILURE(OpenTriggered(550));
    ASSERT_NO_FATAL_FAILURE(Sequence({VY_SEQUENCED_EXPOSURE}, 1, [&](int) { ASSERT_EQ(Expose(kMs), 0); }));
    ASSERT_EQ(SwitchOn(0), 0);

    // The first set has no gain and no place.
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
    // These features are added without being given values, so the sets should go on using the
    // camera's own gain and place.
    for (const uint64_t feature : {VY_SEQUENCED_GAIN, VY_SEQUENCED_X, VY_SEQUENCED_Y}) {
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, feature), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_FEATURE, 1u), 0);
    }
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_PATH, VY_PATH{0, 1, 1, 0}), 0);
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT, 1u), 0);
    ASSERT_EQ(Expose(2 * kMs), 0);
    ASSERT_EQ(vy_Sequencer(handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
    // The question answers 0, but this must not become the place of the set: the images below
    // still start at (256, 128).
    EXPECT_EQ(Value<int32_t>(VY_SEQUENCED_X, 0), 0);
    EXPECT_EQ(vy_Sequencer(handle, VY_SEQUENCER_SAVE, file.data(), 0), 0);

    const auto expectSets = [&](const char* when) {
        SCOPED_TRACE(when);
        EXPECT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 0u), 0);
        EXPECT_EQ(SwitchOn(), 0);
        // The path leads from set 0 to set 1, so the images have 6 ms and then 12 ms.
        for (const double ms : {kMs, 2 * kMs}) {
            EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
            EXPECT_NEAR(camera->Programmed()->exposureMs, ms, 0.2);
        }
        EXPECT_EQ(SwitchOn(0), 0);
    };
    expectSets("stored");
    Replug();
    expectSets("after a cable");
    // Loading happens in edit mode, which `expectSets` ends before it switches the sequencer on.
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
    EXPECT_EQ(vy_Sequencer(handle, VY_SEQUENCER_LOAD, file.data(), 0), 0);
    expectSets("from the file");
}

}
