// What the classes of the sensors share: access to their chips, clocks, row timing, names and formats.
#include "camera/classic/chip.h"
#include "camera/classic/rolling_shutter.h"
#include "camera/formats.h"
#include "platform/system.h"
#include "tests/inside/capture_fixture.h"

#include <cstring>

namespace {

using Step = Chip::Step;

struct ClassicFrame : testing::Test
{
    static constexpr uint8_t kBusDevice = 0x33; // no chip of the camera: mere memory

    // Copies the raw bytes of the latest request into the request's struct. At least one request
    // must have been made before, as the last element is taken without a check.
    BusRegisterRequest LastAccess() const
    {
        BusRegisterRequest access{};
        std::memcpy(&access, board.Requests().back().bytes.data(), sizeof access);
        return access;
    }

    // Members are built from top to bottom and destroyed in reverse: the board refers into the
    // world, the device uses the host and the events, and the chip uses the device's bus. The
    // order has to stay.
    platform::TimeLapse noWaits;
    sim::World world;
    sim::Camera& board = world.Plug({.sensorId = 7});
    DeviceHost host;
    CEventHandler events;
    CDriverBase device{host, events, std::make_unique<ModuleDriver>("vyra_usb-1")};
    const Chip chip{device.bus, kBusDevice};
};

TEST_F(ClassicFrame, ChipSendsAddressesAndValuesInTheirWidths)
{
    constexpr uint8_t kTwoAddressBytes = 4;
    const Chip wide(device.bus, kBusDevice, Chip::Bits::k16, Chip::Bits::k16);
    ASSERT_EQ(wide.Write(0x301A, 0x1234), 0);
    BusRegisterRequest sent = LastAccess();
    // Flag 4 marks an address of two bytes; the same field is 0 for the chip with short addresses
    // below.
    EXPECT_EQ(sent.flags, kTwoAddressBytes);
    EXPECT_EQ(sent.address, 0x301A);
    // Values go out high byte first.
    EXPECT_EQ(std::vector(sent.data, sent.data + sent.length), (std::vector<uint8_t>{0x12, 0x34}));

    // AsByte narrows this one step to a single data byte; the chip itself keeps its width for
    // other steps.
    ASSERT_EQ(chip.Run({Step{0x1B, 0x56}.AsByte()}), 0);
    sent = LastAccess();
    EXPECT_EQ(sent.flags, 0);
    EXPECT_EQ(std::vector(sent.data, sent.data + sent.length), std::vector<uint8_t>{0x56});

    const Chip spi(device.spi);
    uint32_t word = 0;
    // Modify reads, clears the bits of its second argument and sets those of its third: 0x0C001234
    // without 0x04000004 is 0x08001230, and with 1 it becomes 0x08001231. Bits to set needn't lie
    // within the cleared ones.
    EXPECT_EQ(spi.Run({{9, 0x0C001234}, Step::Modify(9, 0x04000004, 1)}), 0);
    EXPECT_EQ(spi.Read(9, &word), 0);
    EXPECT_EQ(word, 0x08001231u);
}

TEST_F(ClassicFrame, ProgramEndsAtAPollThatNeverComesTrue)
{
    const uint64_t start = platform::TickMs();
    // The count below must begin with the program itself.
    board.ForgetRequests();
    // Register 1 holds 0x81, so the first poll sees bit 0x80 at its first read. The second wants
    // bit 0 to be clear, which never happens, and gives up after three reads; the final write is
    // not reached.
    EXPECT_EQ(chip.Run({{1, 0x81},
                        Step::Poll(1, 0x80, 0x80, 5, 100),
                        Step::Wait(1000),
                        Step::Poll(1, 1, 0, 3, 500),
                        {2, 7}}),
              kTimeout);
    // One write, one read of the first poll and three of the second.
    EXPECT_EQ(board.Requests().size(), 1u + 1 + 3);
    // 1000 ms of waiting and at least two pauses of 500 ms between the three reads.
    EXPECT_GE(platform::TickMs() - start, 2000u);
    EXPECT_EQ(board.Register(kBusDevice, 2), 0u);
}

TEST_F(ClassicFrame, ExtendedRegisterKeepsTheBitsOutsideItsMask)
{
    // The second entry owns all bits but the lowest. Writing 0x0010 over 0x0F01 therefore keeps
    // only bit 0 of the old value and gives 0x0011, while reading masks that bit away again.
    constexpr ExtendedRegister kTable[]{{0x62}, {0x01, 0xFFFE}};
    uint16_t value = 0;
    ASSERT_EQ(chip.Write(0x01, 0x0F01), 0);
    EXPECT_EQ(WriteExtended(chip, kTable, 1, 0x0010), 0);
    EXPECT_EQ(board.Register(kBusDevice, 0x01), 0x0011u);
    EXPECT_EQ(ReadExtended(chip, kTable, 1, &value), 0);
    EXPECT_EQ(value, 0x0010);
    // The table has the indexes 0 and 1, so 2 is refused.
    EXPECT_EQ(WriteExtended(chip, kTable, 2, 0), kFailure);
}

// Rounds to the nearest row, and loses a part of each exposure.
struct RoundingSensor : RowTimedSensor
{
    using RowTimedSensor::RowTimedSensor;

    RowTiming Timing(const Rect& area) const override
    {
        // For 1280 x 1024 pixels a row takes 1602 clocks, which is 66.75 µs at 24 MHz, and 1025
        // rows are read.
        return {.rowClocks = area.width() + 322.0,
                .readRows = area.height() + 1,
                .minBlank = 48,
                .maxBlank = 2047,
                .shutterLostClocks = 240,
                .roundsBlank = true,
                .roundsShutter = true};
    }
    // The row counts are kept for the test to compare instead of going to a chip.
    int WriteBlankRows(uint32_t rows) override { return Give(&blank, rows); }
    int WriteShutterRows(uint32_t rows) override { return Give(&shutter, rows); }

    uint32_t blank = 0, shutter = 0;
};

TEST_F(ClassicFrame, RowsAreRoundedAndLimited)
{
    RoundingSensor sensor(40, device);
    // The corners belong to the area: 0 to 1279 is a width of 1280.
    const Now now{.clock = 24, .rect = {0, 0, 1279, 1023}};
    double reached = 0;
    // 10 fps is 100000 / 66.75 = 1498.1 rows, less the 1025 that are read: 473. 20 fps would need
    // fewer than none and gets the minimum, 1 fps gets the maximum. 10 has to stay last, because
    // its result is checked below and its frame limits the exposures.
    for (const auto& [fps, rows] : {std::pair{20.0, 48u}, {1.0, 2047u}, {9.99, 475u}, {10.0, 473u}}) {
        EXPECT_EQ(sensor.SetFrameRate(fps, now, &reached), 0);
        EXPECT_EQ(sensor.blank, rows) << fps;
    }
    EXPECT_NEAR(reached, 10.00085, 1e-5);
    // The frame now has 1025 + 473 = 1498 rows, and the shutter may use one less. Zero asks for
    // the longest exposure. For 10 ms the 240 lost clocks add 10 µs: 10010 / 66.75 is rounded to
    // 150 rows, which really expose 10002.5 µs.
    for (const auto& [ms, rows] : {std::pair{0.0, 1497u}, {500.0, 1497u}, {0.001, 1u}, {10.0, 150u}}) {
        EXPECT_EQ(sensor.SetExposure(ms, now, &reached), 0);
        EXPECT_EQ(sensor.shutter, rows) << ms;
    }
    EXPECT_NEAR(reached, 10.0025, 1e-9);
}

TEST_F(ClassicFrame, NameTellsBoardAndSpectrum)
{
    device.link.SetBoardType(0x62);
    // The result is neither of the two names as given, so the board's type has to be set before
    // the call.
    EXPECT_EQ(ModelName(device.link.board, {"VY124", "VY524"}, Spectrum::NearInfrared), "VY324KB-NIR");
}

TEST(CenteredFormats, LieInTheMiddleOnTheSensorsSteps)
{
    // The 0x3 halves the sensor and the 0xC quarters it before the format is centered. Format 13
    // then has (968 - 640) / 2 = 164 columns to its left, which go down to 160, a multiple of 8.
    constexpr CenteredFormat kFormats[]{{ImageFormatRecord::kMaximum}, {6}, {13, 0x3}, {18, 0, 0xC}};
    CImageFormatList list;
    list.AddCentered(kFormats, 1936, 1216, 8, 2);
    const std::pair<uint32_t, Rect> expected[]{{36, {0, 0, 1935, 1215}},
                                               {6, {8, 68, 1927, 1147}},
                                               {13, {160, 64, 799, 543}},
                                               {18, {80, 32, 399, 271}}};
    // Looking up by area and by id must lead to the same entry.
    for (const auto& [id, area] : expected)
        EXPECT_EQ(list.GetFormatByRect(area), list.GetFormat(id)) << id;
    EXPECT_EQ(list.GetCount(), 4u);
}

}
