// The MT9D001: a rolling shutter, with registers of 16 bits on the camera's bus.
#include "drivers/sim/chip.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x5D;

enum Register : uint32_t
{
    RowStart = 0x01,
    ColumnStart = 0x02,
    RowSize = 0x03, // less one, as the next
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    OutputControl = 0x07,
    ShutterWidth = 0x09, // rows
    Reset = 0x0D,
    ReadMode1 = 0x1E,
    ReadMode2 = 0x20,
    GreenGain = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    TestData = 0x32,
    GlobalGain = 0x35,
    BlackLevelTarget = 0x49,
};

constexpr uint32_t kChipEnable = 0x02, kTestPattern = 0x04, kTestValue = 0x40; // of OutputControl
constexpr uint32_t kSnapshot = 0x0100;                                         // of ReadMode1
constexpr uint32_t kMirrorColumns = 0x4000;                                    // of ReadMode2

constexpr int kWidth = 1600, kHeight = 1200;
constexpr int kFirstColumn = 24, kFirstRow = 12; // before them are dark pixels
constexpr uint32_t kUsualClockMHz = 21;

class Mt9d001 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        Set(kBus, RowStart, kFirstRow);
        Set(kBus, ColumnStart, kFirstColumn);
        Set(kBus, RowSize, kHeight - 1);
        Set(kBus, ColumnSize, kWidth - 1);
        Set(kBus, OutputControl, kChipEnable);
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        if (device == kBus && address == Reset && value == 1) {
            Forget(kBus);
            PowerUp();
        }
        Chip::Write(device, address, value);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const bool waitsInVain = Value(ReadMode1) & kSnapshot && !situation.IsTriggered();
        if (!(Value(OutputControl) & kChipEnable) || waitsInVain)
            return std::nullopt;

        Output output;
        output.columns = Axis(Value(ColumnStart) - kFirstColumn, Value(ColumnSize) + 1)
                             .Reduced(Skip(0x08, 0x04, 0x10), kInPairs)
                             .Mirrored(Value(ReadMode2) & kMirrorColumns);
        output.rows =
            Axis(Value(RowStart) - kFirstRow, Value(RowSize) + 1).Reduced(Skip(0x10, 0x08, 0x20), kInPairs);

        const double rowMs = RowMs(output.columns.Count());
        output.periodMs = (output.rows.Count() + Value(VerticalBlanking) + 3) * rowMs;
        output.exposureMs = Value(ShutterWidth) * rowMs;
        output.gains = sensor.colour ? Gains{Gain(RedGain), Gain(GreenGain), Gain(BlueGain)}
                                     : AllColours(Gain(GlobalGain));
        output.black = Value(BlackLevelTarget) / 1023.0;

        if (Value(OutputControl) & (kTestPattern | kTestValue)) {
            const double level = Value(OutputControl) & kTestValue ? Value(TestData) / 4095.0 : 0;
            output.testImage = [level](int, int) { return level; };
        }
        return output;
    }

private:
    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }

    // The bit for a half is in ReadMode2, those for a quarter and an eighth are in ReadMode1.
    int Skip(int half, int quarter, int eighth) const
    {
        if (Value(ReadMode1) & eighth)
            return 8;
        if (Value(ReadMode1) & quarter)
            return 4;
        return Value(ReadMode2) & half ? 2 : 1;
    }

    double RowMs(int columns) const
    {
        const int clocks = std::max(columns + Value(HorizontalBlanking) - 19, 295) + 322;
        return clocks / (1000.0 * (BoardClockMHz() ? BoardClockMHz() : kUsualClockMHz));
    }

    // Eighths, from 96 on whole steps.
    double Gain(Register address) const
    {
        const int value = Value(address);
        if (value == 0)
            return 1;
        return value < 64 ? value / 8.0 : value - 88.0;
    }
};

std::vector<Model> Rows()
{
    return {{
        .name = "mt9d001",
        .monoIds = {7, 42, 52},
        .colourIds = {8, 43, 53},
        .width = kWidth,
        .height = kHeight,
        .boards = {{0x40}, {0x80}, {0x41}, {0x42}, {0x81}, {0x84}, {0x86}},
        .make = Make<Mt9d001>,
        .busAddress = kBus,
        .exposureMs = 100,
    }};
}

const ChipGroup group(Rows);

}
}
