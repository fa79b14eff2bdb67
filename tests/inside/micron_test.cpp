// What Micron's smaller sensors do with window, time, trigger and flash, seen in images and registers.
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "tests/inside/board_of.h"
#include "tests/inside/micron_camera.h"

#include <cstring>

namespace {

using namespace micron;

// ---- Window and timing

TEST_F(Micron, StartsWithTheWholeSensorAtItsDefaultRate)
{
    // Default exposure fills the frame: register 9, the exposure in rows, is the image height plus
    // the blanking in register 6. For kM001 register 3 holds 1023, so 1023 + 1 + 473 = 1497, and
    // for kT001 1535 + 1 + 429 = 1965. Whoever changes a default blanking has to change register 9
    // with it.
    const struct
    {
        uint16_t id;
        double rate; // the default, as nearly as the sensor reaches it
        Registers registers;
    } starts[]{
        {kV403, 30.0207, {{1, 8}, {2, 10}, {3, 0x1EA}, {4, 0x288}, {6, 212}, {7, 5}, {9, 483}}},
        {kM001, 10.0009, {{1, 12}, {2, 20}, {3, 0x3FF}, {4, 0x501}, {6, 473}, {9, 1497}}},
        {kT001, 5.0001, {{1, 20}, {2, 32}, {3, 1535}, {4, 2049}, {6, 429}, {9, 1965}}},
        {kD131, 10.0040, {{1, 22}, {2, 54}, {3, 1200}, {4, 1602}, {5, 302}, {6, 60}, {9, 1260}}},
        {kM131, 10.0009, {{1, 8}, {2, 26}, {3, 1026}, {4, 1282}, {6, 576}, {9, 1600}, {0x3F, 0x1020}}},
    };
    for (const auto& start : starts) {
        SCOPED_TRACE(start.id);
        ASSERT_NO_FATAL_FAILURE(Start(start.id));
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        EXPECT_NEAR(rate, start.rate, 0.0001);
        ExpectRegisters(start.registers);
    }
    // The camera of the last round is still open here, so kM131 has to stay the last entry of the
    // table. The new clock must change 0x3F from the 0x1020 of the start to 0x1720.
    ASSERT_EQ(SetClock(40), 0);
    ExpectRegisters({{0x3F, 0x1720}, {0x3B, 28}});
}

TEST_F(Micron, ClockHasItsLimitsOnEachBoard)
{
    // The upper limit depends on sensor, board and reduction together: kM001 reaches 43 on kUsb2,
    // 48 there with subsampling by two across, and 61 on kGigE. Sensors 60 and 69 have one clock
    // only, so their lowest and highest are both 24.
    const struct
    {
        uint16_t id;
        sim::Board board;
        int32_t subsampling;
        uint32_t lowest, highest;
    } cases[]{
        {kV403, kUsb2, 0, 5, 22},  {kM001, kUsb2, 0, 5, 43}, {kM001, kUsb2, VY_BINNING_X2, 5, 48},
        {kM001, kGigE, 0, 2, 61},  {60, kUsb2, 0, 24, 24},   {kT001, kUsb2, 0, 5, 43},
        {kT001, kGigE, 0, 3, 60},  {69, kGigE, 0, 24, 24},   {kD131, kUsb2, VY_BINNING_X4, 5, 60},
        {kD131, {0x84}, 0, 3, 56}, {kM131, kGigE, 0, 5, 40}, {520, kUsb2, 0, 5, 43},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id, one.board));
        ASSERT_EQ(vy_SetSubSampling(handle, one.subsampling), 0);
        // The range is asked for after the subsampling is set, because the subsampling can move
        // the upper limit.
        const auto range = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
        EXPECT_EQ(range.min, one.lowest);
        EXPECT_EQ(range.max, one.highest);
        // One step above the range has to be refused, not cut down to the limit. With a fixed
        // clock of 24 that means 25 already fails.
        EXPECT_NE(SetClock(one.highest + 1), 0);
    }
}

// Slow computers want more time between two images.
TEST_F(Micron, TimingLevelSetsTheLeastBlanking)
{
    const struct
    {
        uint16_t id;
        uint32_t relaxed, usual; // rows
    } cases[]{{kM001, 148, 48}, {kT001, 176, 31}, {kD001, 157, 32}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        // Levels 1 and 2 share the relaxed blanking and only level 3 gets the usual one, so kM001
        // goes 148, 148, 48.
        for (const auto& [level, rows] : {std::pair{1u, one.relaxed}, {2u, one.relaxed}, {3u, one.usual}}) {
            BoardOf(GetLibrary().GetDevice(handle)->link).timingLevel = level;
            // No sensor here reaches 1000 images per second, so the blanking drops to the least
            // that the level allows.
            ASSERT_EQ(vy_SetFrameRate(handle, 1000, nullptr), 0);
            EXPECT_EQ(Register(6), rows) << "level " << level;
            // A slow rate moves the blanking away from its minimum again. Without it, level 2
            // would find the value of level 1 still in the register and pass even if nothing had
            // been written.
            ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
        }
    }
}

// Whatever the factor is, the image shows the part of the sensor that it is told to.
TEST_F(Micron, EachFactorShowsTheSamePartOfTheSensor)
{
    // The area counts pixels of the reduced image, not of the sensor. With factor 2, column 16 of
    // the image therefore lies at column 32 of the sensor.
    constexpr VY_RECT kArea{16, 8, 64, 32};
    // Compares the sensor position behind the first, the middle and the last but one line with the
    // expected one. For 64 columns from 16 and factor 2 these are 32, 96 and 156, each give or
    // take 8.
    const auto expectPlaces = [](const sim::Axis& axis, int first, int count, int factor) {
        // Guards the indexing below. A failed ASSERT leaves only this lambda, so the test itself
        // goes on with the next axis.
        ASSERT_GE(axis.Count(), count);
        for (const int n : {0, count / 2, count - 2})
            EXPECT_NEAR(axis[n], (first + n) * factor, 8) << n;
    };
    int modes = 0;
    for (const uint16_t id : {kM001Color, kT001Color, kD001Color, kD131Color, kM131Color}) {
        ASSERT_NO_FATAL_FAILURE(Start(id, kGigE));
        // Both functions have the same signature and answer the same questions, so one loop body
        // serves binning and subsampling.
        for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
            const int32_t caps = reduce(handle, VY_GET_BINNING_CAPS);
            // Each factor has two neighbouring bits, the higher one for across and the lower one
            // for down. Shifting by two goes to the next factor, and mode joins both bits so that
            // columns and rows shrink alike.
            for (int32_t across = VY_BINNING_X2; across <= VY_BINNING_X16; across <<= 2) {
                const int32_t mode = across | across >> 1;
                // A factor that the sensor offers in one direction only, or not at all, is passed
                // over. The count at the end makes sure that this doesn't skip too much.
                if ((caps & mode) != mode)
                    continue;
                SCOPED_TRACE(testing::Message() << "sensor " << id << ", mode " << mode);
                ASSERT_EQ(reduce(handle, mode), 0);
                ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, kArea), 0);
                EXPECT_TRUE(Take(sim::Tiles));
                const auto output = camera->Programmed();
                const int factor = reduce(handle, VY_GET_BINNING_X);
                expectPlaces(output->columns, kArea.x, kArea.width, factor);
                expectPlaces(output->rows, kArea.y, kArea.height, factor);
                // Mirrored comes first and upright second, so the mirror is off again when the
                // next mode begins.
                for (const int on : {1, 0}) {
                    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, on, 0), 0);
                    // A mirrored readout reverses the colour pattern of the sensor. If the window
                    // didn't move to make up for it, the colours would be taken for one another,
                    // and red 200, green 80 and blue 20 would no longer come out in that order.
                    // The bytes are blue, green, red, so index 2 is red.
                    const Picture orange = Take(sim::Flat(200, 80, 20), VY_CM_BGR8_PACKED, 24);
                    EXPECT_GT(orange.Mean(2), orange.Mean(1) + 50) << (on ? "mirrored" : "upright");
                    EXPECT_GT(orange.Mean(1), orange.Mean(0) + 20);
                }
                // Each mode starts from the unreduced sensor, and binning is off before
                // subsampling has its turn.
                ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
                ++modes;
            }
        }
    }
    // The terms follow the order of the sensors and add up to 23. A capability that gets lost
    // would otherwise only make the loops shorter and the test would still pass.
    EXPECT_EQ(modes, 3 + (4 + 6) + 3 + (1 + 4) + 2);
}

TEST_F(Micron, BinnedImageCanBeMirrored)
{
    ASSERT_NO_FATAL_FAILURE(Start(kT001Color));
    // The start column has to move by an amount that depends on the factor: 2 for two, 6 for four,
    // 3 for three. Since it isn't a plain multiple of the factor, each one is listed.
    for (const auto& [mode, shift] : {std::pair{VY_BINNING_X2 | VY_BINNING_Y2, 2u},
                                      {VY_BINNING_X4 | VY_BINNING_Y4, 6u},
                                      {VY_BINNING_X3 | VY_BINNING_Y3, 3u}}) {
        ASSERT_EQ(vy_SetBinning(handle, mode), 0);
        const uint32_t upright = Register(2);
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        EXPECT_EQ(Register(2), upright + shift);
        // With a question in place of a mode, the function returns the present factor across and
        // leaves the mode alone.
        const int factor = vy_SetBinning(handle, VY_GET_BINNING_X);
        const View view{
            .factorX = double(factor), .factorY = double(factor), .leftRight = true, .tolerance = 7};
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), view));
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 0, 0), 0);
        // The start column must be exactly the old one, or it would creep further with every turn
        // of the mirror.
        EXPECT_EQ(Register(2), upright);
    }
}

TEST_F(Micron, ImageFormatsGiveTheirSize)
{
    for (const uint16_t id : {kM001, kT001, kD131, kM131}) {
        ASSERT_NO_FATAL_FAILURE(Start(id));
        const std::vector<VY_IMAGE_FORMAT> formats = ImageFormats();
        // An empty or short list would let the loop below pass without checking much.
        EXPECT_GT(formats.size(), 15u);
        for (const VY_IMAGE_FORMAT& format : formats) {
            SCOPED_TRACE(testing::Message() << "sensor " << id << ": " << format.caption);
            // Each format is set on top of the one before, so changes between sizes are tested as
            // well, not only the way from the full sensor.
            ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format.id), 0);
            EXPECT_EQ(Area().width, int(format.width));
            EXPECT_EQ(Area().height, int(format.height));
            EXPECT_TRUE(Take(sim::Tiles));
        }
    }
}

// ---- Trigger and flash

TEST_F(Micron, TriggerChangesTheSensorAndBack)
{
    // In these rows a trigger mostly takes the blanking away or sets it to a fixed value. For
    // kT001 the exposure follows it: 64 rows of the small area plus 3 of blanking make 67 in
    // register 9.
    const struct
    {
        uint16_t id;
        Registers triggered;
    } cases[]{
        {kV403, {{6, 0}, {7, 3}}},
        {kM001, {{0x1E, 0x0700}}},
        {kT001, {{0x1E, 0x8140}, {6, 3}, {9, 64 + 3}}},
        {kD131, {{6, 0x7FFF}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        UseSmallArea();
        ASSERT_EQ(vy_SetFrameRate(handle, 60, nullptr), 0);
        // An exposure of 0 stands for as long as the frame allows, which is why register 9 follows
        // the blanking.
        ASSERT_EQ(SetExposure(0), 0);
        // Holds just the registers that the trigger is expected to change, read after rate and
        // exposure are set, so that it is the state to come back to.
        Registers before;
        for (const auto& [address, value] : one.triggered)
            before[address] = Register(address);
        ASSERT_EQ(SetTrigger(VY_TRIGGER_SOFTWARE), 0);
        // An image is taken before the registers are compared, so they are those with which the
        // sensor really exposes in this mode.
        EXPECT_TRUE(Take(sim::Tiles));
        ExpectRegisters(one.triggered);
        ASSERT_EQ(SetTrigger(VY_TRIGGER_OFF), 0);
        EXPECT_TRUE(Take(sim::Tiles));
        ExpectRegisters(before);
    }
}

TEST_F(Micron, RateThatIsSetWhileTriggeredCountsAfterwards)
{
    for (const uint16_t id : {kV403, kD131}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        ASSERT_EQ(SetTrigger(VY_TRIGGER_SOFTWARE), 0);
        EXPECT_TRUE(Take(sim::Tiles));
        const uint32_t triggered = Register(6);
        double reached = 0;
        // The call succeeds and reports the rate, but the sensor has to keep its triggered
        // blanking. The new rate must be remembered and written only once the trigger is off.
        ASSERT_EQ(vy_SetFrameRate(handle, 8, &reached), 0);
        EXPECT_EQ(Register(6), triggered);
        ASSERT_EQ(SetTrigger(VY_TRIGGER_OFF), 0);
        EXPECT_TRUE(Take(sim::Tiles));
        // At about 8 images per second the period is near 125 ms. The rate reached is compared,
        // not the one asked for, because the sensor can only come close to it.
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / reached, 1);
    }
}

TEST_F(Micron, RateOfBeforeATriggerComesBackAfterAReplug)
{
    for (const uint16_t id : {kV403, kM001, kT001, kD001}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        UseSmallArea();
        double rate = 0;
        ASSERT_EQ(vy_SetFrameRate(handle, 60, &rate), 0);
        ASSERT_EQ(SetTrigger(VY_TRIGGER_SOFTWARE), 0);
        // The sensor starts anew while the trigger is still on. The rate has to come from what the
        // library remembers, since the triggered registers no longer tell it: 60 images per second
        // are a period of about 16.7 ms.
        ASSERT_NO_FATAL_FAILURE(Replug());
        ASSERT_EQ(SetTrigger(VY_TRIGGER_OFF), 0);
        EXPECT_TRUE(Take(sim::Tiles));
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 0.1);
    }
}

// Such a trigger allows no other exposure, but a new start has to set the old one.
TEST_F(Micron, ExposureComesBackUnderASynchronousTrigger)
{
    ASSERT_NO_FATAL_FAILURE(Start(kT001));
    ASSERT_EQ(SetExposure(20), 0);
    const uint32_t rows = Register(9);
    // The mode is given to the link directly, below the vy_ calls that the other tests use.
    ASSERT_EQ(GetLibrary().GetDevice(handle)->link.ApplyTriggerMode(VY_TRIGGER_SYNC_FALLING, false), 0);
    // The refused 40 ms must leave no trace: neither in the register nor in what is written after
    // the replug, where the rows of the 20 ms have to appear.
    EXPECT_NE(SetExposure(40), 0);
    EXPECT_EQ(Register(9), rows);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(9), rows);
}

// All rows collect light from the start of the last one to the end of the first.
TEST_F(Micron, FlashWindowCoversAllRows)
{
    // The offsets are computed in integers and so lose their fraction before anything is
    // subtracted. For kM001 this gives 8 * 552 / 24 = 184, for kD131 7236 / 24 = 301 and then 275,
    // for kM131 28 and then 2.
    const struct
    {
        uint16_t id;
        double rowUs; // of 128 columns, with the usual clock
        uint32_t offset;
    } cases[]{
        {kM001, 552 / 24.0, uint32_t(8 * 552 / 24)},
        {kT001, (331 + 316) / 24.0, uint32_t(4 * 647 / 24)},
        {kD131, 603 / 24.0, uint32_t(12 * 603 / 24 - 26)},
        {kM131, 346 / 24.0, uint32_t(2 * 346 / 24 - 26)},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        UseSmallArea();
        ASSERT_EQ(vy_SetFrameRate(handle, 20, nullptr), 0);
        ASSERT_EQ(SetExposure(0), 0);
        const double rows = Register(9);
        uint32_t delay = 0, duration = 0, offset = 0;
        ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
        // Of an exposure of so many rows, the 64 that the area is high pass before the last one
        // has started. What is left is the common time, here with two rows of tolerance.
        EXPECT_NEAR(duration, (rows - 64) * one.rowUs, 2 * one.rowUs) << "runs free";
        ASSERT_EQ(SetTrigger(VY_TRIGGER_SOFTWARE), 0);
        Take(sim::Tiles);
        ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
        // With a trigger the delay runs until the last row has started: for kM001 a row takes 23
        // us, so (64 + 2) * 23 = 1518. The comparison is exact, so the library has to cut the
        // fraction off in the same way.
        EXPECT_EQ(delay, uint32_t((64 + 2) * one.rowUs));
        // Register 9 is read again because the trigger may have changed the exposure since rows
        // was taken.
        EXPECT_EQ(duration, uint32_t((Register(9) - 64 + 3) * one.rowUs));
        EXPECT_EQ(GetLibrary().GetDevice(handle)->sensor.GetFlashOffset(&offset), 0);
        EXPECT_EQ(offset, one.offset);
    }
}

TEST_F(Micron, GlobalShutterNeedsNoFlashWindow)
{
    // A global shutter exposes all rows at once, so there is no common time to work out. The call
    // has to return an error and not a window of zero.
    uint32_t delay = 0, duration = 0;
    ASSERT_NO_FATAL_FAILURE(Start(kV403));
    EXPECT_NE(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
}

TEST_F(Micron, TriggerPinGetsAPulseWhenTheSensorRunsFreeAgain)
{
    constexpr uint16_t kPulseMessage = 0x0F40;
    ASSERT_NO_FATAL_FAILURE(Start(kM001));
    ASSERT_EQ(SetTrigger(VY_TRIGGER_SOFTWARE), 0);
    Take(sim::Tiles);
    // Drops what was sent for opening and for the trigger, so that only the requests of the way
    // back are counted.
    camera->ForgetRequests();
    ASSERT_EQ(SetTrigger(VY_TRIGGER_OFF), 0);
    Take(sim::Tiles);
    std::vector<uint8_t> levels;
    for (const sim::Request& request : camera->Requests()) {
        uint16_t number = 0;
        constexpr size_t message = 12; // behind the lengths
        // Number and level lie at bytes 12 and 16, and 18 bytes are enough for both. Shorter
        // requests keep number at 0 and so never match.
        if (request.bytes.size() >= message + 6)
            std::memcpy(&number, &request.bytes[message], sizeof number);
        if (number == kPulseMessage)
            levels.push_back(request.bytes[message + 4]);
    }
    // The level has to go up once and end low. Order and count matter, as a missing last 0 would
    // leave the pin up.
    EXPECT_EQ(levels, (std::vector<uint8_t>{0, 4, 0}));
}

// ---- Names and single registers

TEST_F(Micron, NamesTellTheModel)
{
    const struct
    {
        uint16_t id;
        sim::Board board;
        const char* name;
    } cases[]{
        {kV403Color, kUsb2, "VY107KA-C"}, {58, kUsb2, "VY109KA-M-B"}, {95, {0x81}, "VY511KA-C-S"},
        {520, kUsb2, "VY121KA-M"},        {553, kGigE, "VY526KD-C"},  {71, {0x41}, "VY133KC-C-B"},
        {588, kUsb2, "VY134KA-C"},        {86, {0x60}, "VY336KA-M"},
    };
    for (const auto& one : cases) {
        ASSERT_NO_FATAL_FAILURE(Start(one.id, one.board));
        // Cleared for each sensor, so a name that wasn't filled in shows up as empty.
        VY_SENSOR_INFO info{};
        ASSERT_EQ(vy_GetSensorInfo(handle, &info), 0);
        EXPECT_STREQ(info.model, one.name);
    }
}

TEST_F(Micron, ExtendedRegistersAreThoseOfTheTable)
{
    // For kM001 bit 0 is kept: writing 0x0011 to register 1, which holds 12 after the start,
    // leaves 0x0010 there, and 0x0010 is also what reading returns. The old value is read
    // beforehand for this reason.
    const struct
    {
        uint16_t id;
        uint32_t count, index, address;
        uint16_t value, kept; // bits that stay as they were
    } cases[]{{kM001, 12, 6, 0x01, 0x0011, 0x0001},
              {kT001, 8, 6, 0x08, 0x1234, 0},
              {kD131, 1, 0, 0x20, 0x0100, 0},
              {kM131, 12, 10, 0x41, 0x00C7, 0}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        const uint32_t before = Register(one.address);
        ASSERT_EQ(vy_SetExtendedRegister(handle, one.index, one.value), 0);
        EXPECT_EQ(Register(one.address), uint32_t((one.value & ~one.kept) | (before & one.kept)));
        uint16_t value = 0;
        EXPECT_EQ(vy_GetExtendedRegister(handle, one.index, &value), 0);
        EXPECT_EQ(value, one.value & ~one.kept);
        // The index counts from zero, so count is the first one behind the table and has to be
        // refused.
        EXPECT_NE(vy_GetExtendedRegister(handle, one.count, &value), 0);
    }
}

// ---- Failures

class FailingMicron : public Micron, public testing::WithParamInterface<uint16_t>
{
};

INSTANTIATE_TEST_SUITE_P(, FailingMicron,
                         testing::Values(kV403Color, kM001Color, kT001Color, kD131Color, kM131Color));

TEST_P(FailingMicron, RequestGivesAnErrorOrImages)
{
    ASSERT_NO_FATAL_FAILURE(Start(GetParam()));
    // The small area is both the starting state and what the second function goes back to; the
    // other one differs in size, so the change reaches the sensor's window.
    const VY_RECT area = UseSmallArea(), other{0, 0, 64, 32};
    ExpectChangeToFailCleanly([&] { return Tell(vy_AOI, VY_AOI_SET, other); },
                              [&] { return Tell(vy_AOI, VY_AOI_SET, area); });
    ExpectOpenToFailCleanly();
}

}
