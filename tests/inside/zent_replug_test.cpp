// A camera of the Zent SDK that was gone comes back, whatever happened meanwhile.
#include "tests/inside/zent_camera.h"

#include <functional>

namespace {

struct ZentReplug : ZentCameraTest<>
{
    void SetUp() override { ASSERT_NO_FATAL_FAILURE(OpenZent()); }

    void PutCableBack() override
    {
        whileAway();
        ZentCameraTest<>::PutCableBack();
    }

    void ExpectReturnAfter(const std::function<void()>& something)
    {
        RegisteredEvent again(handle, VY_EV_CONNECTED_AGAIN);
        something();
        ASSERT_EQ(again.Take(kPatienceMs), 1u);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
    }

    std::function<void()> whileAway = [] {};
};

TEST_F(ZentReplug, TriesAgainAfterAFailure)
{
    // Often enough for the first attempt to fail, with the second try that each request gets.
    for (const char* function :
         {"DeviceDescriptor_OpenDevice", "FloatNode_SetValue", "IntegerNode_SetValue"}) {
        SCOPED_TRACE(function);
        const uint32_t before = sdk.Failures();
        sdk.Fail(function, {.times = 4});
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(sdk.Failures(), before + 4);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
    }
}

TEST_F(ZentReplug, ForgetsWhatFailedWhileTheCameraWasGone)
{
    const double exposure = Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
    RegisteredEvent removed(handle, VY_EV_REMOVED);
    PullCable();
    ASSERT_EQ(removed.Take(kPatienceMs), 1u);
    EXPECT_NE(vy_SetFrameRate(handle, 5, nullptr), 0);
    EXPECT_NE(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    ExpectReturnAfter([this] { PutCableBack(); });
    EXPECT_EQ(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), exposure);
}

// The SDK may be unable to tell of a camera for a moment. Then it counts as gone.
TEST_F(ZentReplug, ReturnsToTheList)
{
    ExpectReturnAfter([this] {
        sdk.Fail("DeviceDescriptor_GetAccessStatus", {.times = 4});
        sdk.Plug();
    });
}

// Both tries fail when it is found, when it is listed, or when it is looked up to connect it.
TEST_F(ZentReplug, IsAskedAgainWhenItDoesNotAnswer)
{
    const std::pair<const char*, uint32_t> cases[]{{"DeviceDescriptor_GetVendorName", 0},
                                                   {"DeviceDescriptor_GetAccessStatus", 0},
                                                   {"DeviceDescriptor_GetAccessStatus", 1}};
    for (const auto& [function, after] : cases) {
        SCOPED_TRACE(testing::Message() << function << " after " << after);
        const uint32_t before = sdk.Failures();
        // Not earlier: the library may still be looking at its cameras after the last return.
        whileAway = [&] { sdk.Fail(function, {.after = after, .times = 2}); };
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(sdk.Failures(), before + 2);
    }
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

TEST_F(ZentReplug, HasItsPulsesAgain)
{
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{2000, 0.29}), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(zent->Float("PWMFrequency"), 2000);
    EXPECT_EQ(zent->Integer("PWMDutyCycle"), 29);
}

TEST_F(ZentReplug, ResetsWhatTheLibraryRemembers)
{
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    ASSERT_EQ(vy_SetGamma(handle, 200), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 100);
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), VY_TRIGGER_OFF);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

}
