// The MT9D001 alone: what its operations leave in the sensor's registers.
#include "camera/classic/mt9d001.h"
#include "tests/inside/board_of.h"
#include "tests/inside/recording_driver.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <optional>

namespace {

// Runs one sensor object against a device whose bus is answered from a map of registers, so a test
// can call an operation and then look at what reached the chip. Make sets the board type, builds
// the sensor and initialises it; its register requests end in Answer, which stores writes, serves
// reads and can refuse one chosen access. The map and the chosen failure last for the whole test,
// so what one call leaves behind is the starting point of the next.
constexpr uint8_t kSensorAddress = 0x5D;

class Mt9d001Test : public testing::Test
{
protected:
    // A sensor that remembers what is written to it.
    NtStatus Answer(uint32_t code, std::span<uint8_t> buffer)
    {
        // Requests other than register accesses succeed with their buffer untouched.
        if (code != request::BusRegister)
            return 0;
        auto& access = reinterpret_cast<BusRegisterRequest&>(*buffer.data());
        EXPECT_EQ(access.device, kSensorAddress);
        // An empty optional equals no pair, so nothing fails until a test chooses an access.
        // Returning before the map is touched means that a refused write keeps the old value and a
        // refused read creates no entry.
        if (failing == std::pair<uint32_t, bool>{access.address, access.operation == 1})
            return 0xC00000E9;
        // The lookup creates a missing register as 0, so a mere read leaves an entry behind.
        uint16_t& value = registers[access.address];
        // Values travel high byte first: 979 is 0x03D3 and arrives as 0x03, 0xD3.
        if (access.operation == 1)
            value = static_cast<uint16_t>(access.data[0] << 8 | access.data[1]);
        access.data[0] = value >> 8;
        access.data[1] = value & 0xFF;
        return 0;
    }

    // The board type has to be set first, so that construction and InitSensor already meet the
    // board that the test is about.
    std::unique_ptr<MT9D001> Make(uint16_t id, uint8_t boardType = 0x40)
    {
        device.base.link.SetBoardType(boardType);
        auto sensor = std::make_unique<MT9D001>(id, device.base);
        EXPECT_EQ(sensor->InitSensor(0), 0);
        return sensor;
    }

    std::map<uint32_t, uint16_t> registers;
    std::optional<std::pair<uint32_t, bool>> failing; // register, and whether it is writing that fails
    // Declared after the map and the failure because its callback uses both: members are built in
    // this order and destroyed in reverse, so they outlast the device.
    RecordedDevice device{[this](uint32_t code, std::span<uint8_t> buffer) { return Answer(code, buffer); }};
};

// The corners are inclusive: 0 to 1599 are 1600 columns and 0 to 1199 are 1200 rows.
constexpr Now kWhole{.clock = 21, .rect = {0, 0, 1599, 1199}};

TEST_F(Mt9d001Test, ExposureCountsRows)
{
    const auto sensor = Make(7);
    const double row = 1924 / 21e3; // ms; a narrow area still takes 617 clocks a row
    double reached = 0, fps = 0, minimum = 0, maximum = 0, step = 0;
    EXPECT_EQ(sensor->SetFrameRate(5, kWhole, &fps), 0);
    EXPECT_NEAR(fps, 5, 0.01);
    // 1200 rows of image and 979 more make 2179 rows of 0.0916 ms, or 199.6 ms, close to the 200
    // ms of 5 frames a second. The same sum limits the exposure below.
    EXPECT_EQ(registers[6], 979);
    EXPECT_EQ(sensor->GetExposureRangeForTiming(&minimum, &maximum, &step, kWhole), 0);
    EXPECT_DOUBLE_EQ(minimum, row);
    EXPECT_DOUBLE_EQ(maximum, row * (1200 + 979));

    // Exposures become whole rows: 10 ms / 0.0916 ms is 109.15, so 109 rows are written and 9.99
    // ms reported. 0.001 ms is raised to one row, 0 asks for the longest, and 1000 ms is cut to
    // the same 2179 rows.
    const struct
    {
        double wanted;
        uint16_t rows;
    } cases[]{{10, 109}, {0.001, 1}, {0, 2179}, {1000, 2179}};
    for (const auto& one : cases) {
        EXPECT_EQ(sensor->SetExposure(one.wanted, kWhole, &reached), 0);
        EXPECT_EQ(registers[9], one.rows) << one.wanted;
        EXPECT_DOUBLE_EQ(reached, row * one.rows);
    }
    // The sensor still holds the 2179 rows of the last case. Their time follows from the clock and
    // area passed in, so with 617 clocks a row they now last 64.02 ms.
    EXPECT_EQ(sensor->GetExposure({.clock = 21, .rect = {0, 0, 63, 63}}, &reached), 0);
    EXPECT_DOUBLE_EQ(reached, 2179 * 617 / 21e3);

    // Without a clock a row has no length. Both setters must return an error, and the exposure is
    // reported as -1.
    EXPECT_NE(sensor->SetExposure(10, {.clock = 0, .rect = kWhole.rect}, &reached), 0);
    EXPECT_EQ(reached, -1.0);
    EXPECT_NE(sensor->SetFrameRate(10, {.clock = 0, .rect = kWhole.rect}, &fps), 0);
}

TEST_F(Mt9d001Test, ClockRangeFollowsBoardAndSubsampling)
{
    // Board 0x40 allows a higher clock once subsampling is on, but also needs a higher one: 5 to
    // 43 becomes 8 to 50 or 32 to 50. Board 0x80 keeps 5 to 60. For 0x60 the minimum is filled in
    // although the call returns 554.
    const struct
    {
        uint8_t board;
        uint32_t subsampling, minimum, maximum;
        int code;
    } cases[]{
        {0x40, 0, 5, 43, 0}, {0x40, 0x2, 8, 50, 0}, {0x40, 0x800, 32, 50, 0},
        {0x80, 0, 5, 60, 0}, {0x80, 0x3, 5, 60, 0}, {0x60, 0, 5, 0, 554},
    };
    for (const auto& one : cases) {
        const auto sensor = Make(7, 0x80); // takes any subsampling at any clock
        EXPECT_EQ(sensor->SetSubsampling(one.subsampling), 0);
        // Switched only now, because board 0x40 could refuse the subsampling for its clock, as the
        // end of this test shows.
        device.base.link.SetBoardType(one.board);
        uint32_t minimum = 0, maximum = 0;
        EXPECT_EQ(sensor->GetPixelClockRange(&minimum, &maximum), one.code);
        EXPECT_EQ(minimum, one.minimum);
        EXPECT_EQ(maximum, one.maximum);
    }
    const auto sensor = Make(7, 0x40);
    // 44 is one above the 43 of board 0x40, and the unlocking flag alone makes the same value
    // acceptable.
    EXPECT_EQ(sensor->ApplyPixelClock(44, 0), 32);
    BoardOf(device.base.link).unlockMaxPixelClock = true;
    EXPECT_EQ(sensor->ApplyPixelClock(44, 0), 0);
    EXPECT_EQ(sensor->SetSubsampling(0x2), 519) << "needs a clock of 8 MHz";
}

TEST_F(Mt9d001Test, WindowSkipsTheDarkPixels)
{
    const auto sensor = Make(7, 0x80);
    // The image starts at row 12 and column 24 of the chip. The sizes are written as 1200 - 1 and
    // 1600 + 1.
    EXPECT_EQ(sensor->SetAoi({0, 0, 1599, 1199}, false), 0);
    EXPECT_EQ(registers[1], 12);
    EXPECT_EQ(registers[2], 24);
    EXPECT_EQ(registers[3], 1199);
    EXPECT_EQ(registers[4], 1601);
    EXPECT_EQ(sensor->SetSubsampling(0x3), 0);
    EXPECT_EQ(registers[0x20], 0x18);
    // With subsampling by two the area is given in image pixels and written in sensor pixels: 50 *
    // 2 + 12 = 112, 100 * 2 + 24 = 224, 300 * 2 - 2 = 598 and 400 * 2 + 2 = 802.
    EXPECT_EQ(sensor->SetAoi({100, 50, 499, 349}, false), 0);
    EXPECT_EQ(registers[1], 112);
    EXPECT_EQ(registers[2], 224);
    EXPECT_EQ(registers[3], 598);
    EXPECT_EQ(registers[4], 802);
    EXPECT_EQ(registers[7] & 1, 0) << "the sensor uses the new window";

    // Too wide, too high, odd left edge, odd top edge, right edge before the left. The last one
    // wraps: 99 - (0u - 2) + 1 is 102 in unsigned arithmetic, a plausible width, so checking the
    // width alone would let it through.
    const Rect refused[]{{0, 0, 1600, 1199}, {0, 0, 1599, 1200}, {1, 0, 100, 99},
                         {0, 1, 99, 100},    {100, 0, 50, 99},   {0u - 2, 0, 99, 99}};
    for (const Rect& area : refused)
        EXPECT_EQ(sensor->SetAoi(area, false), 32);
}

TEST_F(Mt9d001Test, ColorAndMonoHaveTheirOwnGains)
{
    for (uint16_t id : {7, 8}) {
        const bool color = id == 8;
        const auto sensor = Make(id);
        // The all-ones blue means that this gain is to be kept, which is why 0x2C must still hold
        // 7. Gains that the sensor lacks come back as 0: master on color, red on mono.
        uint32_t master = 52, red = 100, green = 0, blue = ~0u;
        registers[0x2C] = 7;
        EXPECT_EQ(sensor->SetHardwareGain(&master, &red, &green, &blue, 21), 0);
        EXPECT_EQ(registers[0x35], color ? 0 : 62);
        EXPECT_EQ(registers[0x2D], color ? 103 : 0);
        EXPECT_EQ(registers[0x2B], color ? 10 : 0);
        EXPECT_EQ(registers[0x2C], 7) << "left as it was";
        EXPECT_EQ(master, color ? 0u : 52u);
        EXPECT_EQ(red, color ? 100u : 0u);

        // Up to 52 each step averages 10 percent, so 52 gives 620; the next step adds 20. The gain
        // that a sensor lacks reads as 100 percent, which is no amplification.
        const std::pair<uint32_t, uint32_t> factors[]{{0, 100}, {52, 620}, {53, 640}, {100, 1200}};
        for (const auto& [gain, percent] : factors) {
            sensor->GetHardwareGain(gain, &master, &red, &green, &blue);
            EXPECT_EQ(color ? red : master, percent);
            EXPECT_EQ(color ? master : red, 100u);
        }
        // Otherwise the 62 that the mono sensor left in 0x35 would still be there when the color
        // one is checked for 0.
        registers.clear();
    }
}

TEST_F(Mt9d001Test, TestImagesReplaceTheBlackLevel)
{
    // Set before the sensor is made, so that 40 is the level it starts with and has to return to.
    registers[0x49] = 40;
    const auto sensor = Make(7);
    // The cases build on each other. Images 1 and 2 are made by forcing the level to 0x3FF or 0,
    // and the next image brings 40 back. The refused value 4096 and the unknown image 4 must leave
    // the registers of the image before them.
    const struct
    {
        uint32_t image, value;
        int code;
        uint16_t level, control;
    } cases[]{
        {1, 0, 0, 0x3FF, 0},           {2, 0, 0, 0, 4},     {0x10000, 4095, 0, 40, 0x40},
        {0x10000, 4096, 32, 40, 0x40}, {4, 0, 7, 40, 0x40}, {0, 0, 0, 40, 0},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(sensor->SetTestImage(one.image, one.value), one.code) << one.image;
        EXPECT_EQ(registers[0x49], one.level) << one.image;
        EXPECT_EQ(registers[7], one.control) << one.image;
    }
    EXPECT_EQ(registers[0x32], 4095);
    EXPECT_EQ(sensor->SetBlackLevel(0, 100, 0), 0);
    EXPECT_EQ(registers[0x49], 25);
    EXPECT_EQ(registers[0x62], 0x201) << "manual";
    // Switching the test image off writes the level again: an offset of 100 returns as 100 / 4 =
    // 25, while an offset of 0 gives way to the original 40.
    for (const auto& [offset, afterwards] : {std::pair{100u, 25u}, {0u, 40u}}) {
        EXPECT_EQ(sensor->SetBlackLevel(1, offset, 0), 0);
        EXPECT_EQ(registers[0x49], offset / 4);
        EXPECT_EQ(sensor->SetTestImage(0, 0), 0);
        EXPECT_EQ(registers[0x49], afterwards);
    }
}

TEST_F(Mt9d001Test, FailedAccessIsReportedAndNothingIsBuiltOnIt)
{
    constexpr bool kRead = false, kWrite = true;
    const auto sensor = Make(7, 0x80);
    double reached = 0;
    // Where reading fails, the operation wanted the old register value to build the new one, and
    // must not write a value made from nothing. The test image also involves the black level, so a
    // failure at 0x07 must not leave a changed 0x49.
    const struct
    {
        const char* name;
        std::pair<uint32_t, bool> failing;
        std::function<int()> operation;
    } cases[]{
        {"window",
         {0x01, kWrite},
         [&] {
             return sensor->SetAoi({2, 2, 101, 101}, false);
         }},
        {"rate", {0x06, kWrite}, [&] { return sensor->SetFrameRate(5, kWhole, &reached); }},
        {"exposure", {0x09, kWrite}, [&] { return sensor->SetExposure(10, kWhole, &reached); }},
        {"trigger", {0x1E, kRead}, [&] { return sensor->SetTriggerMode(1); }},
        {"subsampling", {0x20, kRead}, [&] { return sensor->SetSubsampling(0xC); }},
        {"boost", {0x42, kWrite}, [&] { return sensor->SetGainBoost(1); }},
        {"black level", {0x62, kRead}, [&] { return sensor->SetBlackLevel(0, 100, 0); }},
        {"test image", {0x07, kWrite}, [&] { return sensor->SetTestImage(1, 0); }},
    };
    const auto state = [&] {
        double fps = 0, ms = 0;
        sensor->GetFrameRate(kWhole, &fps);
        sensor->GetExposure(kWhole, &ms);
        auto written = registers;
        // Reads add registers with the value 0 to the map; without dropping them a harmless read
        // would look like a change.
        std::erase_if(written, [](const auto& entry) { return entry.second == 0; });
        return std::tuple(written, fps, ms);
    };
    const auto before = state();
    for (const auto& one : cases) {
        failing = one.failing;
        EXPECT_NE(one.operation(), 0) << one.name;
        EXPECT_EQ(state(), before) << one.name;
    }
}

TEST_F(Mt9d001Test, NameTellsBoardAndColor)
{
    // The id decides the ending, 7 for M and 8 or 43 for C, and the board type decides the rest of
    // the name.
    const struct
    {
        uint16_t id;
        uint8_t board;
        const char* name;
    } cases[]{
        {7, 0x40, "VY122KA-M"}, {8, 0x41, "VY122KC-C"}, {43, 0x60, "VY322KA-C"}, {7, 0x86, "VY522KA PoE-M"}};
    for (const auto& one : cases) {
        SensorInfoRecord info{};
        EXPECT_EQ(Make(one.id, one.board)->GetSensorInfo(&info), 0);
        EXPECT_STREQ(info.model, one.name);
        EXPECT_EQ(info.width, 1600u);
    }
}

}
