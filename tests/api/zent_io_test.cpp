// Triggers, flash, lines, buses and memory of the Zent SDK's cameras: what the camera makes of the settings.
#include "tests/api/zent_fixture.h"
#include "tests/eventually.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <numeric>
#include <vector>

namespace {

using namespace std::chrono_literals;

// Makes settings for triggers, flash, pins, pulses, I2C and user memory through the library and
// then asks the simulated camera which features, levels and counts have come of them. Line0 is the
// trigger input and Line1 the flash output; Line2 and Line3 are the two pins, bits 0 and 1 in the
// library's masks and numbers 1 and 2 in VY_GPIO. Several uses can claim the same line, so many
// tests bring settings in a certain order and check which one has won and what remains when it
// leaves.
struct ZentIo : OpenZentCamera
{
    // How often the outputs have flashed for one image.
    std::vector<uint64_t> Flashes()
    {
        const auto count = [&] {
            return std::vector{zent->Flashes("Line1"), zent->Flashes("Line2"), zent->Flashes("Line3")};
        };
        // The camera's counts run on through the test, so they are read before and after the image
        // and subtracted. The results are in the order Line1, Line2, Line3.
        std::vector<uint64_t> flashes = count();
        const Memory memory = PrepareSmallImages();
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The memory is given back, so this can be called as often as a test likes.
        EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
        std::ranges::transform(count(), flashes, flashes.begin(), std::minus());
        return flashes;
    }
};

TEST_F(ZentIo, FlashFollowsTheExposure)
{
    using Counts = std::vector<uint64_t>;
    EXPECT_EQ(Flashes(), Counts({0, 0, 0}));
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH), 0);
    EXPECT_EQ(Flashes(), Counts({1, 0, 0}));
    EXPECT_EQ(zent->Integer("LineInverter", "Line1"), 0);
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_LOW | VY_FLASH_GPIO_2), 0);
    EXPECT_EQ(Flashes(), Counts({1, 0, 1}));
    EXPECT_EQ(zent->Integer("LineInverter", "Line1"), 1);
    // Line3 goes on flashing although only GPIO_1 is named, so this call adds a pin to those of
    // the call before.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_LIVE_HIGH | VY_FLASH_GPIO_1}), 0);
    EXPECT_EQ(Flashes(), Counts({1, 1, 1}));
    EXPECT_EQ(vy_SetFlashDelay(handle, 100, 500), 0);
    EXPECT_EQ(zent->Float("FlashStartDelay"), 100);
    EXPECT_EQ(zent->Float("FlashDuration"), 500);
    EXPECT_EQ(vy_SetFlashDelay(handle, 0, 0), 0);
    // A duration of 0 has to reach the camera as 0 and replace the 500 from above.
    EXPECT_EQ(zent->Float("FlashDuration"), 0);

    // This mode holds the output steadily at a level, so the line itself is read and no flash is
    // counted.
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_HIGH), 0);
    EXPECT_EQ(zent->Integer("LineStatus", "Line1"), 1);
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LOW), 0);
    EXPECT_EQ(zent->Integer("LineStatus", "Line1"), 0);
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_OFF), 0);
    EXPECT_EQ(Flashes(), Counts({0, 0, 0}));
}

TEST_F(ZentIo, PinsAreInputsOrOutputs)
{
    EXPECT_EQ(Ask(vy_IO, VY_IO_INPUTS), 3u);
    EXPECT_EQ(Ask(vy_IO, VY_IO_OUTPUTS), 3u);
    // The mask 2 has only the second bit set: Line3 becomes an output and Line2 an input.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 2u), 0);
    EXPECT_EQ(zent->Text("LineMode", "Line2"), "Input");
    EXPECT_EQ(zent->Text("LineMode", "Line3"), "Output");
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_DIRECTION), 2u);

    ASSERT_EQ(Tell(vy_IO, VY_IO_SET, 2u), 0);
    EXPECT_EQ(zent->Integer("LineStatus", "Line3"), 1);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 2u);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET, 0u), 0);
    EXPECT_EQ(zent->Integer("LineStatus", "Line3"), 0);

    zent->SetLine("Line2", true);
    // Line2 is high from outside and Line3 was last set low, which leaves bit 0 alone.
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 1u);
    // Line2 is high at this point, but the trigger input is Line0, so the answer is still 0.
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER_INPUT), 0);
    zent->SetLine("Line0", true);
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER_INPUT), 1);
}

TEST_F(ZentIo, APinIsTheTriggerInput)
{
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    const auto takesImageOf = [&](const char* line) {
        const uint64_t before = zent->Exposed();
        EXPECT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
        // The trigger must not come before the camera waits for it. The source is read at that
        // time too, when the settings for the image have been made.
        EXPECT_TRUE(Eventually([&] { return zent->IsAcquiring(); }));
        EXPECT_EQ(zent->Text("TriggerSource"), line);
        zent->Trigger(line);
        const auto isRunning = [&] {
            int32_t running = 0;
            // A failed question counts as still running, so an error cannot pass for a finished
            // image.
            return vy_HasVideoStarted(handle, &running) != 0 || running != 0;
        };
        return Eventually([&] { return zent->Exposed() > before && !isRunning(); });
    };
    VY_GPIO pin{.gpio = 2, .caps = 0, .config = VY_GPIO_TRIGGER, .state = 0, .r = {}};
    // The external trigger is already on, and the new pin has to become its source without that
    // being set again.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    EXPECT_TRUE(takesImageOf("Line3"));
    EXPECT_EQ(vy_IO(handle, VY_IO_GET_GPIO, &pin, sizeof pin), 0);
    EXPECT_EQ(pin.config, VY_GPIO_TRIGGER);

    // As a mere input the pin gives the trigger back to Line0.
    pin.config = VY_GPIO_INPUT;
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    EXPECT_TRUE(takesImageOf("Line0"));
}

// Something else drives it.
TEST_F(ZentIo, ThePinOfTheTriggerStaysAnInputUntilItGetsAnotherUse)
{
    VY_GPIO pin{.gpio = 2, .caps = 0, .config = VY_GPIO_TRIGGER, .state = 0, .r = {}};
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    // All three ask for both pins as outputs. They must succeed for Line2 and pass over Line3, and
    // report no error for that.
    const std::function<int32_t()> settings[]{
        [&] { return Tell(vy_IO, VY_IO_SET_DIRECTION, 3u); },
        [&] { return Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 3u); },
        [&] { return vy_SetFlashStrobe(handle, VY_FLASH_HIGH | VY_FLASH_GPIO_1 | VY_FLASH_GPIO_2); },
    };
    for (const auto& set : settings) {
        EXPECT_EQ(set(), 0);
        EXPECT_EQ(zent->Text("LineMode", "Line2"), "Output");
        EXPECT_EQ(zent->Text("LineMode", "Line3"), "Input") << &set - settings;
    }
    // Giving this very pin another use is what ends its time as the trigger's input.
    pin.config = VY_GPIO_OUTPUT;
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    EXPECT_EQ(zent->Text("LineMode", "Line3"), "Output");
}

TEST_F(ZentIo, PulsesGoToOutputs)
{
    EXPECT_EQ(Ask(vy_IO, VY_IO_PWM_PORTS), 3u);
    // The second value is the share of the time that the line is high, in percent for the camera.
    // As a double, 0.29 * 100 lies just below 29, so cutting off the fraction would give 28.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{2000, 0.29}), 0);
    EXPECT_EQ(zent->Float("PWMFrequency"), 2000);
    EXPECT_EQ(zent->Integer("PWMDutyCycle"), 29);
    // Bit 15 stands for the flash output Line1 and bit 0 for Line2.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 0x8001u), 0);
    EXPECT_EQ(zent->Text("LineSource", "Line1"), "PWM0");
    EXPECT_EQ(zent->Text("LineSource", "Line2"), "PWM0");
    EXPECT_NE(zent->Text("LineSource", "Line3"), "PWM0");
    const auto isHigh = [&] { return zent->Integer("LineStatus", "Line1") == 1; };
    // Seeing the line both high and low shows that it really pulses and is not just connected.
    EXPECT_TRUE(Eventually(isHigh));
    EXPECT_TRUE(Eventually([&] { return !isHigh(); }));
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{1e9, 0.5}), VY_ERROR_PARAMETER);

    // The new mask replaces the old one. The lines that it no longer names fall back: Line1 to
    // nothing, as no flash is set, and Line2 to its own output level.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 2u), 0);
    EXPECT_EQ(Ask(vy_IO, VY_IO_GET_PWM_GPIOS), 2u);
    EXPECT_EQ(zent->Text("LineSource", "Line1"), "Off");
    EXPECT_EQ(zent->Text("LineSource", "Line2"), "UserOutput2");
    EXPECT_EQ(zent->Text("LineSource", "Line3"), "PWM0");

    constexpr const char* file = "vyra_zent_pulses.ini";
    for (const double frequency : {2000, 3000}) { // the file counts whole ticks
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{frequency, 0.29}), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file), 0);
        // Other values in between, so that the loading has something to change.
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{500, 0.5}), 0);
        EXPECT_EQ(vy_LoadParameters(handle, file), 0);
        std::remove(file);
        EXPECT_NEAR(zent->Float("PWMFrequency"), frequency, 1);
        EXPECT_EQ(zent->Integer("PWMDutyCycle"), 29);
    }
}

TEST_F(ZentIo, PinsGoFromOneUseToTheNext)
{
    const auto level = [&](const char* line) { return zent->Integer("LineStatus", line); };
    const auto use = [&](VY_GPIO pin) { return Tell(vy_IO, VY_IO_SET_GPIO, pin); };
    const auto expectPinsFollow = [&] {
        // High comes first and low last, so the pin is left low for what follows.
        for (const uint32_t high : {1u, 0u}) {
            ASSERT_EQ(Tell(vy_IO, VY_IO_SET, high), 0);
            EXPECT_EQ(level("Line2"), high);
        }
    };
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 1u), 0);
    // The three leave different traces on a line: one flashes inverted, the others hold it high or
    // low.
    for (const int32_t flash : {VY_FLASH_LIVE_LOW, VY_FLASH_HIGH, VY_FLASH_LOW}) {
        SCOPED_TRACE(flash);
        ASSERT_EQ(vy_SetFlashStrobe(handle, flash | VY_FLASH_GPIO_1), 0);
        ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_OFF), 0);
        // Whatever the flash has left behind, such as an inverted line, must be gone when it is
        // turned off.
        EXPECT_EQ(level("Line2"), 0);
        expectPinsFollow();
        ASSERT_EQ(vy_SetFlashStrobe(handle, flash | VY_FLASH_GPIO_1), 0);
        // This time the pin goes straight from the flash to an output, without the flash being
        // turned off first, and must still show the state asked for.
        ASSERT_EQ(use({.gpio = 1, .caps = 0, .config = VY_GPIO_OUTPUT, .state = 1, .r = {}}), 0);
        EXPECT_EQ(level("Line2"), 1);
        expectPinsFollow();
    }
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_LOW | VY_FLASH_GPIO_1), 0);
    ASSERT_EQ(use({.gpio = 1, .caps = 0, .config = VY_GPIO_INPUT, .state = 0, .r = {}}), 0);
    // An inversion left over from the flash would make a low input read as high, and the high one
    // below as low.
    EXPECT_EQ(level("Line2"), 0);
    zent->SetLine("Line2", true);
    EXPECT_EQ(level("Line2"), 1);
}

TEST_F(ZentIo, PinsKeepTheirOwnLevelWhateverDrivesThemMeanwhile)
{
    constexpr const char* file = "vyra_zent_levels.ini";
    // Three ways to hold Line2 high without setting its own level, each with the way to let go of
    // it.
    const std::pair<const char*, std::function<void(bool on)>> drivers[]{
        {"flash",
         [&](bool on) {
             const int32_t mode = on ? VY_FLASH_HIGH | VY_FLASH_GPIO_1 : VY_FLASH_OFF;
             EXPECT_EQ(vy_SetFlashStrobe(handle, mode), 0);
         }},
        {"pulses",
         [&](bool on) {
             // With a share of 1 the line is high all the time, so reading its level cannot hit a
             // gap.
             EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{1000, 1}), 0);
             EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, uint32_t{on}), 0);
         }},
        {"light barrier", [&](bool on) { zent->SetLine("Line2", on); }},
    };
    const auto expectLowOutput = [&] {
        // Both pins become outputs here, and Line2 must show its own level, which no step of this
        // test has set high.
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 3u), 0);
        EXPECT_EQ(zent->Integer("LineStatus", "Line2"), 0);
    };
    for (const auto& [name, drive] : drivers) {
        SCOPED_TRACE(name);
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 0u), 0);
        drive(true);
        ASSERT_EQ(zent->Integer("LineStatus", "Line2"), 1);
        // Setting Line3 while Line2 is held high must not take the present level of Line2 for its
        // own. The file is saved in the same state, for the same reason.
        const VY_GPIO other{.gpio = 2, .caps = 0, .config = VY_GPIO_OUTPUT, .state = 1, .r = {}};
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, other), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file), 0);
        drive(false);
        expectLowOutput();
        EXPECT_EQ(vy_LoadParameters(handle, file), 0);
        // Loading the file may bring the driver back, as it was saved while it was on, so it has
        // to let go once more.
        drive(false);
        expectLowOutput();
        EXPECT_EQ(zent->Integer("LineStatus", "Line3"), 1);
    }
    std::remove(file);
}

TEST_F(ZentIo, PinsStayOutputsWhenTheFlashLeavesThem)
{
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH | VY_FLASH_GPIO_1), 0);
    // The flash stays on for Line1 but no longer names the pin, which must not turn into an input
    // because of that, not even after the camera was away.
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH), 0);
    EXPECT_EQ(zent->Text("LineMode", "Line2"), "Output");
    Replug();
    EXPECT_EQ(zent->Text("LineMode", "Line2"), "Output");
}

TEST_F(ZentIo, ANewOutputNeverShowsItsFormerLevel)
{
    VY_GPIO pin{.gpio = 1, .caps = 0, .config = VY_GPIO_OUTPUT, .state = 1, .r = {}};
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    pin.config = VY_GPIO_INPUT;
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    // From here on just the writes of the next change are recorded.
    zent->ForgetWrites();
    pin.config = VY_GPIO_OUTPUT;
    pin.state = 0;
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
    const std::vector<std::string> writes = zent->Writes();
    // The level has to be written before the line becomes an output, or the pin would be high for
    // a moment from its earlier use. If the level is not written at all, the search ends behind
    // the last write and the check fails as well.
    EXPECT_LT(std::ranges::find(writes, "UserOutputValue=0"), std::ranges::find(writes, "LineMode=Output"));
    EXPECT_EQ(zent->Integer("LineStatus", "Line2"), 0);
}

// A light that was on steadily goes out when it shall flash.
TEST_F(ZentIo, APinIsLowBetweenFlashesAndPulses)
{
    VY_GPIO pin{.gpio = 1, .caps = 0, .config = 0, .state = 0, .r = {}};
    const auto level = [&](uint32_t use, uint32_t state) {
        pin.config = use;
        pin.state = state;
        EXPECT_EQ(Tell(vy_IO, VY_IO_SET_GPIO, pin), 0);
        return zent->Integer("LineStatus", "Line2");
    };
    EXPECT_EQ(level(VY_GPIO_OUTPUT, 1), 1);
    // The pin was high as an output a moment ago; between flashes it has to rest low.
    EXPECT_EQ(level(VY_GPIO_FLASH, 0), 0);
    EXPECT_EQ(level(VY_GPIO_OUTPUT, 1), 1);
    // The level is not looked at here, since pulses may be high or low at any moment. It counts
    // once they are taken away.
    level(VY_GPIO_PWM, 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 0u), 0);
    EXPECT_EQ(zent->Integer("LineStatus", "Line2"), 0);
}

// What drives an input from outside must not meet the camera's own level.
TEST_F(ZentIo, InputsStayInputsWhateverTheyCarriedBefore)
{
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH | VY_FLASH_GPIO_1), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 2u), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_LIVE_HIGH | VY_FLASH_GPIO_1}), 0);
    // Makes sure that flash and pulses have turned both pins into outputs, or the next step would
    // change nothing.
    ASSERT_EQ(Ask(vy_IO, VY_IO_GET_DIRECTION), 3u);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_DIRECTION, 0u), 0);
    // The image and the new frequency are both occasions on which a use of before could take its
    // pin back.
    EXPECT_EQ(Flashes(), std::vector<uint64_t>({1, 0, 0}));
    EXPECT_EQ(Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{1000, 0.5}), 0);
    EXPECT_EQ(zent->Text("LineMode", "Line2"), "Input");
    EXPECT_EQ(zent->Text("LineMode", "Line3"), "Input");
}

// The images and the settings of a file come after them.
TEST_F(ZentIo, PulsesStayWhereTheyAre)
{
    constexpr const char* file = "vyra_zent_pins.ini";
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_HIGH | VY_FLASH_GPIO_2), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 0x8001u), 0);
    // The flash asks for Line1 and Line3 again, although pulses hold Line1 by now; they must keep
    // it.
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_LIVE_HIGH | VY_FLASH_GPIO_2}), 0);
    const auto expectUses = [&] {
        EXPECT_EQ(zent->Text("LineSource", "Line1"), "PWM0");
        EXPECT_EQ(zent->Text("LineSource", "Line2"), "PWM0");
        EXPECT_EQ(zent->Text("LineSource", "Line3"), "FlashActive");
    };
    // Line1 does not flash because it pulses, Line2 pulses too, and Line3 alone follows the
    // exposure.
    EXPECT_EQ(Flashes(), std::vector<uint64_t>({0, 0, 1}));
    expectUses();
    ASSERT_EQ(vy_SaveParameters(handle, file), 0);
    EXPECT_EQ(vy_LoadParameters(handle, file), 0);
    std::remove(file);
    expectUses();

    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 0u), 0);
    EXPECT_EQ(zent->Text("LineSource", "Line1"), "FlashActive") << "it is still wanted";
    EXPECT_EQ(zent->Text("LineSource", "Line2"), "UserOutput2");
}

TEST_F(ZentIo, TriggersAreDelayedFilteredAndDivided)
{
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FALLING), 0);
    ASSERT_EQ(vy_SetTriggerDelay(handle, 500), 0);
    // Every second trigger gives an image.
    uint32_t divider = 2;
    ASSERT_EQ(vy_Trigger(handle, VY_TRIGGER_SET_FRAME_PRESCALER, &divider, sizeof divider), 0);
    uint32_t mode = 1, delay = 100;
    EXPECT_EQ(vy_TriggerDebounce(handle, VY_TRIGGER_DEBOUNCE_SET_MODE, &mode, sizeof mode), 0);
    EXPECT_EQ(vy_TriggerDebounce(handle, VY_TRIGGER_DEBOUNCE_SET_DELAY, &delay, sizeof delay), 0);
    EXPECT_EQ(zent->Float("LineNoiseFilterDuration", "Line0"), 100);

    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_TRUE(Eventually([&] { return zent->IsAcquiring(); }));
    EXPECT_EQ(zent->Text("TriggerActivation"), "FallingEdge");
    EXPECT_EQ(zent->Float("TriggerDelay"), 500);
    const uint64_t before = zent->Exposed();
    // 50 microseconds are less than the 100 of the filter, so this one must not count for the
    // divider either. The next trigger is thus the first of two and gives no image yet.
    zent->Trigger("Line0", 50us); // too short
    zent->Trigger();
    // This is far longer than the delay of 500 microseconds, so an image that came by mistake
    // would be seen.
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(zent->Exposed(), before);
    // The second of two, which starts the image.
    zent->Trigger();
    int32_t done = 0;
    EXPECT_TRUE(Eventually([&] { return vy_IsVideoFinish(handle, &(done = 0)) == 0 && done == 1; }));
    EXPECT_EQ(zent->Exposed(), before + 1);

    mode = 0;
    EXPECT_EQ(vy_TriggerDebounce(handle, VY_TRIGGER_DEBOUNCE_SET_MODE, &mode, sizeof mode), 0);
    EXPECT_EQ(zent->Float("LineNoiseFilterDuration", "Line0"), 0);
}

TEST_F(ZentIo, ATriggerStartsSeveralImages)
{
    PrepareSmallImages();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    uint32_t images = 3;
    ASSERT_EQ(vy_Trigger(handle, VY_TRIGGER_SET_BURST, &images, sizeof images), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_TRUE(Eventually([&] { return zent->IsAcquiring(); }));
    const uint64_t before = zent->Exposed();
    zent->Trigger();
    EXPECT_TRUE(Eventually([&] { return zent->Exposed() == before + 3; }));
    // Time for a fourth image to show up, which must not happen after a burst of three.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(zent->Exposed(), before + 3);
}

TEST_F(ZentIo, WhatIsMissingIsRefused)
{
    uint8_t answer = 0;
    EXPECT_EQ(vy_SetLED(handle, 1), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(vy_SetGainBoost(handle, 1), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(vy_SPIExchangeByte(handle, 1, &answer), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(ZentIo, ChipsOnTheBusAreReadAndWritten)
{
    // The camera knows the chip by its 7-bit address, while the library takes it shifted left by
    // one: 0x29 becomes 0x52. The 0x54 further down is therefore chip 0x2A.
    constexpr uint8_t chip = 0x29, longest = 8;
    zent->SetI2cRegister(chip, 7, 0x11);
    zent->SetI2cRegister(chip, 8, 0x22);
    uint8_t data[longest + 1] = {};
    ASSERT_EQ(vy_ReadI2C(handle, chip << 1, 7, data, 2), 0);
    EXPECT_EQ(data[0], 0x11);
    EXPECT_EQ(data[1], 0x22);
    uint8_t written[longest + 1] = {1, 2, 3};
    // The three bytes go to registers 8, 9 and 10 in turn, so the last one is found in register
    // 10.
    ASSERT_EQ(vy_WriteI2C(handle, chip << 1, 8, written, 3), 0);
    EXPECT_EQ(zent->I2cRegister(chip, 8), 1);
    EXPECT_EQ(zent->I2cRegister(chip, 10), 3);

    EXPECT_NE(vy_ReadI2C(handle, 0x54, 7, data, 2), 0) << "nobody there";
    // The camera's own limit for the length now allows 9 bytes, so the refusal has to come from
    // elsewhere than that limit.
    zent->SetLimits("I2CDataLength", 1, 16);
    EXPECT_NE(vy_WriteI2C(handle, chip << 1, 8, written, longest + 1), 0) << "it would be cut";
    EXPECT_EQ(zent->I2cRegister(chip, 10), 3);
}

TEST_F(ZentIo, MemoryOfTheApplicationSurvivesClosing)
{
    // The first value names the area of memory, and the second comes back as its size.
    VY_PAIR size{2, 0};
    ASSERT_EQ(vy_Memory(handle, VY_MEMORY_SIZE, &size, sizeof size), 0);
    EXPECT_EQ(size.y, 65536);
    // The 7 must be overwritten: an area without memory has to answer 0 and not leave the field as
    // it was.
    VY_PAIR userArea{1, 7};
    ASSERT_EQ(vy_Memory(handle, VY_MEMORY_SIZE, &userArea, sizeof userArea), 0);
    EXPECT_EQ(userArea.y, 0);
    uint8_t bytes[] = {1, 2, 3, 4};
    VY_MEMORY memory{2, 10, bytes, sizeof bytes};
    PrepareSmallImages();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_EQ(vy_Memory(handle, VY_MEMORY_WRITE, &memory, sizeof memory), 0);
    EXPECT_TRUE(zent->IsAcquiring()) << "images go on";
    // Four bytes from 65533 would end one byte behind the 65536 that there are.
    memory.offset = uint32_t(size.y) - 3;
    EXPECT_NE(vy_Memory(handle, VY_MEMORY_WRITE, &memory, sizeof memory), 0) << "beyond the end";
    Close();

    OpenFirst();
    uint8_t again[4]{};
    // Reading goes into a fresh array, so the values must come from the camera and not from the
    // bytes written before.
    memory = {2, 10, again, sizeof again};
    ASSERT_EQ(vy_Memory(handle, VY_MEMORY_READ, &memory, sizeof memory), 0);
    EXPECT_EQ(std::to_array(again), std::to_array(bytes));
    // The byte just before offset 10 is untouched, so the write began exactly where it was told
    // to.
    EXPECT_EQ(zent->File("UserData1").at(9), 0xFF);
}

}
