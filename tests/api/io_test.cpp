// Pins, flash, pulse-width output, LED and power profiles.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

namespace {

// Drives the pins, flash, LED, pulse output and power profiles of a simulated camera through the
// public vy_ calls and reads the outcome back, often through a different command than the one that
// set it. Io opens one kind of sensor for the tests that build on it, Power puts a simulated USB
// port on top, and tests for other sensors open their own camera from the plain fixture. Within a
// test the order of steps counts, because pins, flash and trigger stay as the step before left
// them. Pins are named by bits in all of this, so 1 and 2 are the two pins and 3 means both.
struct Io : CameraTest
{
    void SetUp() override { Open(world.Plug({.sensorId = 550})); }

    // Sets one pin as a whole, use and level together. The pin is given by its bit, so the second
    // one is 2, and the field between pin and config stays 0.
    int32_t Use(uint32_t gpio, uint32_t config, uint32_t level)
    {
        return Tell(vy_IO, VY_IO_SET_GPIO, VY_GPIO{gpio, 0, config, level, {}});
    }
};

TEST_F(Io, PinsAreInputsOrOutputs)
{
    // The answer is a mask and not a number of pins: 3 = 1 | 2.
    EXPECT_EQ(vy_SetIO(handle, VY_GET_IO_PORTS), 3);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 2u), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_DIRECTION), 2u);
    // Bit 4 would be a third pin, which the mask of 3 above doesn't have. It is refused, not
    // ignored.
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 4u), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetIOMask(handle, 3), 0);
    EXPECT_EQ(vy_SetIOMask(handle, VY_GET_IO_MASK), 3);
    // Both pins are outputs since the mask of 3, so the level that is written can be read back.
    EXPECT_EQ(vy_SetIO(handle, 1), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 1u);
    EXPECT_EQ(vy_SetIO(handle, VY_GET_IO), 1);
}

TEST_F(Io, APinIsConfiguredByItself)
{
    VY_GPIO pin{};
    pin.gpio = 2;
    ASSERT_EQ(vy_IO(handle, VY_IO_GET_GPIO, &pin, sizeof pin), 0);
    EXPECT_EQ(pin.caps & 3, 3u);
    pin.config = 2;
    pin.state = 1;
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    // This 2 is the bit of the pin that was configured, and has nothing to do with the config of
    // 2.
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 2u);
    // A level is 0 or 1 here. Any other state is refused for the pin, even though its config was
    // accepted a moment ago.
    pin.state = 2;
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), VY_ERROR_NOT_SUPPORTED);
    pin.config = 3;
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), VY_ERROR_NOT_SUPPORTED);
    pin.gpio = 3;
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(Io, LedIsSwitched)
{
    EXPECT_EQ(vy_SetLED(handle, 0), 0);
    EXPECT_EQ(vy_SetLED(handle, VY_GET_LED), 0);
    EXPECT_EQ(vy_IO(handle, VY_IO_TOGGLE_LED, nullptr, 0), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_LED), 1u);
    // The camera toggles but its answer is lost. Whoever repeats a toggle blindly switches twice,
    // 1 to 0 and back to 1. So either the caller hears of an error, or the LED must read 0.
    camera->LoseAnswer(1);
    const bool isTold = vy_IO(handle, VY_IO_TOGGLE_LED, nullptr, 0) != 0;
    EXPECT_TRUE(isTold || Ask(vy_IO, VY_IO_GET_LED) == 0u);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_LED, 7u), VY_ERROR_PARAMETER);
    // The newer command tells a known value that this camera can't do (3) from one that is no LED
    // value (7). The older call below gives the parameter error for 3.
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_LED, 3u), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(vy_SetLED(handle, 3), VY_ERROR_PARAMETER);
}

TEST_F(Io, FlashFollowsTriggerOrLiveImages)
{
    // No trigger is set after opening, and a flash that waits for one is refused with an error of
    // its own. Further down the opposite case has its own error too.
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_TRIGGERED_HIGH}), VY_ERROR_TRIGGER_OFF);
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH), 0);
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_GET_FLASH), VY_FLASH_LIVE_HIGH);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_LOW), VY_ERROR_TRIGGER_ON);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_TRIGGERED_LOW}), 0);

    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_GPIO_1 | VY_FLASH_HIGH}), 0);
    // The second pin joins the first: the mode read back holds both pin bits, though each call
    // named one.
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_GPIO_2 | VY_FLASH_HIGH}), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_FLASH_MODE), uint32_t{VY_FLASH_GPIO_1 | VY_FLASH_GPIO_2 | VY_FLASH_HIGH});
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_GPIO_3 | VY_FLASH_HIGH), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, 7u), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, 1015u), VY_ERROR_PARAMETER);
}

// This is also the longest duration that is accepted, as 4000001 is refused in
// FlashHasDelayAndDuration. A level read at any moment between two flashes then still finds the
// pin high.
constexpr int32_t kLongFlashUs = 4'000'000; // lasts until the next one while images come

TEST_F(Io, APinFollowsTheFlashUntilItGetsAnotherUse)
{
    PrepareSmallImages();
    ASSERT_EQ(vy_SetFlashDelay(handle, 0, kLongFlashUs), 0);
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH), 0);
    // Pin 1 is a plain output that stays high, as a yardstick. The levels read 1 before any flash
    // and 3 = 1 | 2 once pin 2 follows it.
    ASSERT_EQ(Use(1, VY_GPIO_OUTPUT, 1), 0);
    ASSERT_EQ(Use(2, VY_GPIO_FLASH, 0), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 1u);
    // Waiting for the first image makes sure that the flash has begun before the levels are read.
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 3u);
    VY_GPIO pin{2, 0, 0, 0, {}};
    ASSERT_EQ(vy_IO(handle, VY_IO_GET_GPIO, &pin, sizeof pin), 0);
    EXPECT_EQ(pin.config, uint32_t{VY_GPIO_FLASH});
    // The use as trigger can't be taken up while images run. Which error comes is left open, but
    // the pin must not be switched silently.
    EXPECT_NE(Use(2, VY_GPIO_TRIGGER, 0), 0) << "images come";
    // A plain use does work during live images and ends the tie to the flash: pin 2 falls at once,
    // and 3 becomes 1.
    ASSERT_EQ(Use(2, VY_GPIO_OUTPUT, 0), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 1u);
}

TEST_F(Io, PinsFlashOnWhenLiveImagesGetATrigger)
{
    PrepareSmallImages();
    ASSERT_EQ(vy_SetFlashDelay(handle, 0, kLongFlashUs), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 1u), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_GPIO_1 | VY_FLASH_LIVE_HIGH}), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // The start has turned the live mode into the triggered one, because a trigger is set by now.
    // The polarity and the bit of the pin have to survive that.
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_FLASH_MODE), uint32_t{VY_FLASH_GPIO_1 | VY_FLASH_TRIGGERED_HIGH});
    // The capture was started without waiting, so a first trigger may come too early to count. It
    // is therefore repeated until the pin is seen high.
    EXPECT_TRUE(Eventually([&] {
        camera->Trigger();
        return Ask(vy_IO, VY_IO_GET) == 1;
    }));
}

TEST_F(Io, FlashHasDelayAndDuration)
{
    EXPECT_EQ(vy_SetFlashDelay(handle, 100, 2000), 0);
    EXPECT_EQ(vy_SetFlashDelay(handle, VY_GET_FLASH_DELAY, 0), 100);
    EXPECT_EQ(vy_SetFlashDelay(handle, VY_GET_FLASH_DURATION, 0), 2000);
    EXPECT_EQ(vy_SetFlashDelay(handle, 4000001, 0), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetFlashDelay(handle, -9, 0), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetFlashDelay(handle, VY_GET_FLASH_DELAY_MAX, 7), 4000000);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_FLASH, VY_PAIR{200, 3000}), 0);
    const auto now = Ask<VY_PAIR>(vy_IO, VY_IO_GET_FLASH);
    EXPECT_EQ(now.x, 200);
    EXPECT_EQ(now.y, 3000);
    // Each pair breaks one limit and keeps the other value at a harmless 40, so a check that looks
    // at one field alone would let two of the four through. Both commands have to refuse all of
    // them.
    for (const VY_PAIR wrong : {VY_PAIR{4000001, 40}, {40, 4000001}, {-1, 40}, {40, -1}})
        for (const uint32_t command : {VY_IO_SET_FLASH, VY_IO_SET_FLASH_BLOCK})
            EXPECT_EQ(Tell(vy_IO, command, wrong), VY_ERROR_PARAMETER) << wrong.x << ", " << wrong.y;

    // The exposure is fixed first, so that the times asked for and the times put to use below
    // belong to the same one.
    ASSERT_EQ(vy_SetExposureTime(handle, 10, nullptr), 0);
    uint32_t delay = 7, duration = 7;
    EXPECT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    // Either output may be null, even both.
    EXPECT_EQ(vy_GetGlobalFlashDelays(handle, nullptr, nullptr), 0);
    // Has to arrive at the duration that was told above, which is compared with what the flash is
    // set to now.
    EXPECT_EQ(vy_IO(handle, VY_IO_USE_GLOBAL_FLASH, nullptr, 0), 0);
    EXPECT_EQ(uint32_t(vy_SetFlashDelay(handle, VY_GET_FLASH_DURATION, 0)), duration);
}

TEST_F(CameraTest, TheFlashMayBeginBeforeASlowSensor)
{
    Open(world.Plug({.sensorId = 542}));
    VY_PAIR times{};
    // For this sensor the earliest start is negative, that is before the exposure. The limit
    // itself must be accepted, and 100 less than it refused.
    ASSERT_EQ(vy_IO(handle, VY_IO_FLASH_MIN, &times, sizeof times), 0);
    ASSERT_LT(times.x, 0);
    EXPECT_EQ(vy_IO(handle, VY_IO_SET_FLASH, &times, sizeof times), 0);
    times.x -= 100;
    EXPECT_EQ(vy_IO(handle, VY_IO_SET_FLASH, &times, sizeof times), VY_ERROR_PARAMETER);
}

TEST_F(Io, PulseWidthGoesToPins)
{
    // The limit is asked for, not written down, so twice its frequency is too much whatever the
    // camera offers. x is the frequency and y the share of the time that is high.
    const auto most = Ask<VY_POINT>(vy_IO, VY_IO_PWM_MAX);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{most.x * 2, 0.5}), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{1000, 0.25}), 0);
    const auto now = Ask<VY_POINT>(vy_IO, VY_IO_GET_PWM);
    // The tolerances leave room for rounding, as the camera needn't hit the frequency and the
    // share exactly.
    EXPECT_NEAR(now.x, 1000, 1);
    EXPECT_NEAR(now.y, 0.25, 0.01);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 2u), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_PWM_GPIOS), 2u);
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 4u), VY_ERROR_PARAMETER);
}

// They are steadily high until they get a frequency.
TEST_F(Io, PulsesComeOutWhereTheyAreWantedAlone)
{
    // The flash output has a bit in the same mask as the pins, far above theirs: with pin 2 the
    // mask is 0x8000 | 2 = 0x8002.
    constexpr uint32_t kFlashOutput = 0x8000;
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_HIGH), 0);
    ASSERT_EQ(Use(1, VY_GPIO_FLASH, 0), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 1u);
    // Pin 1 isn't in the new mask and goes low, though it was high with the flash until now. Pin 2
    // is in it and goes high, so the levels change from 1 to 2.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, kFlashOutput | 2u), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 2u);

    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_OFF), 0);
    ASSERT_EQ(Use(2, VY_GPIO_OUTPUT, 0), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 0u);
    EXPECT_EQ(Ask(vy_IO, VY_IO_RAW), 1u) << "the flash output has lost them";
    // Configuring a single pin for pulses is another way into the same mask: emptying that mask
    // below makes pin 1 fall again.
    ASSERT_EQ(Use(1, VY_GPIO_PWM, 1), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 1u);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 0u), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 0u);
}

TEST_F(Io, PinsFlashAndPulseOnAfterAReplug)
{
    constexpr uint32_t kLongMs = 60000;
    // Both pins are high, each for its own reason: pin 1 follows a flash that is steadily on, pin
    // 2 gets pulses without a frequency. If either use were forgotten after the replug, the levels
    // wouldn't read 3.
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_HIGH), 0);
    ASSERT_EQ(Use(1, VY_GPIO_FLASH, 0), 0);
    ASSERT_EQ(Use(2, VY_GPIO_PWM, 0), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 3u);
    // Registered before the cable is pulled, or the event could pass unheard.
    RegisteredEvent again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 3u);
}

TEST_F(CameraTest, ImagesTellTheLevelsOfThePins)
{
    Open(world.Plug({.sensorId = 550, .fastLink = true}));
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 3u), 0);
    // From 2 to 1 both bits change, so levels that are stale or never filled in can't pass both
    // rounds.
    for (const uint32_t levels : {2, 1}) {
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET, levels), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        VY_IMAGE_INFO info{};
        ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
        EXPECT_EQ(info.gpios, levels);
    }
}

TEST_F(CameraTest, SomeBoardsCountTheirPinsInAnotherOrder)
{
    // What callers know as the second pin, bit 2, is the fourth on this board, bit 8. Callers see
    // their own order, and the raw read shows that of the board.
    constexpr uint32_t kSecond = 2, kFourthOfBoard = 8;
    Open(world.Plug({.sensorId = 516}));
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, kSecond), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET, kSecond), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), kSecond);
    EXPECT_EQ(Ask(vy_IO, VY_IO_RAW_GPIOS), kFourthOfBoard);
    // Everything is low first, so the 8 read afterwards can come from nothing but the flash. That
    // path has to translate the pin as well.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET, 0u), 0);
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_HIGH | VY_FLASH_GPIO_2), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_RAW_GPIOS), kFourthOfBoard);
}

TEST_F(Io, OtherCommandsAreRefused)
{
    uint32_t value = 0;
    // A command that exists but doesn't fit the board gives -1, while an unknown number or a null
    // buffer is a parameter error.
    EXPECT_EQ(vy_IO(handle, VY_IO_BOARD_CHANNELS, &value, sizeof value), -1) << "not such a board";
    EXPECT_EQ(vy_IO(handle, 36, &value, sizeof value), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_IO(handle, VY_IO_GET, nullptr, sizeof value), VY_ERROR_PARAMETER);
}

// A USB port that offers three profiles.
struct Power : Io
{
    static constexpr uint32_t kGetFeature = 0x222214, kSetFeature = 0x222210, kPowerDelivery = 0x1000000;

    void SetUp() override
    {
        // The camera has to be open first, since the answers below are installed on it.
        Io::SetUp();
        camera->Answer(kGetFeature, [this](std::span<uint8_t> record) {
            if (IsPower(record)) {
                // 7 = 1 | 2 | 4 are the three profiles on offer, followed by the one in use.
                // Records of other groups come back untouched.
                const uint32_t state[] = {7, profile};
                std::memcpy(record.data() + 16, state, sizeof state);
            }
            return 0;
        });
        camera->Answer(kSetFeature, [this](std::span<uint8_t> record) -> uint32_t {
            if (IsPower(record)) {
                // A refusal returns before the copy, so the port keeps the profile it had.
                if (isStuck)
                    return 0xC00000E9;
                std::memcpy(&profile, record.data() + 12, sizeof profile);
            }
            return 0;
        });
    }

    static bool IsPower(std::span<const uint8_t> record)
    {
        uint32_t group = 0;
        std::memcpy(&group, record.data(), sizeof group);
        return group == kPowerDelivery;
    }

    int32_t Select(uint32_t wanted)
    {
        return vy_PowerDelivery(handle, VY_POWER_DELIVERY_SET, &wanted, sizeof wanted);
    }

    uint32_t profile = 1;
    bool isStuck = false;
};

TEST_F(Power, ProfilesAreSelectedWhileImagesRun)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(Select(4), 0);
    uint32_t now = 0;
    EXPECT_EQ(vy_PowerDelivery(handle, VY_POWER_DELIVERY_GET, &now, sizeof now), 0);
    EXPECT_EQ(now, 4u);
    // 3 = 1 | 2 asks for two profiles at once, and 8 lies outside the 7 on offer.
    EXPECT_EQ(Select(3), VY_ERROR_PARAMETER) << "one at a time";
    EXPECT_EQ(Select(8), VY_ERROR_PARAMETER) << "not offered";
    EXPECT_EQ(vy_PowerDelivery(handle, VY_POWER_DELIVERY_GET, nullptr, sizeof now), VY_ERROR_NULL_POINTER);
    // The port refuses from here on. The failure must reach the caller, and yet the live images
    // have to go on and the camera must still take settings.
    isStuck = true;
    EXPECT_NE(Select(2), 0) << "the camera refused";
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
    EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, 320, 240), 0) << "awake";
}

}
