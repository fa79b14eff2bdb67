// The MT9V403: a global shutter, with registers of 16 bits on the camera's bus.
#include "drivers/sim/chip.h"

namespace sim {
namespace {

// Works out the image that a sensor sends from the registers the driver has written. Describe
// first tests that the Control register suits the trigger state and that there is a clock, then
// derives window, times, gains and black level. Rows lists the model with its boards and hands it
// over through the group at the end.
constexpr uint8_t kBus = 0x5C;

enum Register : uint32_t
{
    FirstRow = 0x01,
    FirstColumn = 0x02,
    LastRow = 0x03,
    LastColumn = 0x04,
    VerticalBlanking = 0x06,
    Control = 0x07,
    ShutterWidth = 0x09, // rows
    BlackLevelOffset = 0x17,
    BlueGain = 0x2B,
    GreenGain = 0x2C,
    RedGain = 0x2E,
};
constexpr uint32_t kRunsFree = 5, kWaitsForTrigger = 3; // of Control

constexpr int kDarkColumns = 10, kDarkRows = 8; // before the image
constexpr double kClocksInRow = 671;

class Mt9v403 : public Chip
{
public:
    using Chip::Chip;

    std::optional<Output> Describe(const Situation& situation) const override
    {
        // The whole register is compared, so one more bit set in it also means no image.
        const uint32_t wanted = situation.IsTriggered() ? kWaitsForTrigger : kRunsFree;
        if (Get(kBus, Control) != wanted || SensorClockMHz() == 0)
            return std::nullopt;

        Output output;
        // With 10 as first and 648 as last column this gives 640 columns from 0.
        output.columns = Axis(Value(FirstColumn) - kDarkColumns, Value(LastColumn) - Value(FirstColumn) + 2);
        output.rows = Axis(Value(FirstRow) - kDarkRows, Value(LastRow) - Value(FirstRow) + 1);
        // Clocks over 1000 times MHz are milliseconds. The test above has ruled out a clock of 0.
        const double rowMs = kClocksInRow / (1000.0 * SensorClockMHz());
        output.periodMs = (output.rows.Count() + Value(VerticalBlanking)) * rowMs;
        output.exposureMs = Value(ShutterWidth) * rowMs;
        output.gains = {Value(RedGain) / 2.0, Value(GreenGain) / 2.0, Value(BlueGain) / 2.0};
        const int offset = Value(BlackLevelOffset);
        // Bit 6 is the sign and the six bits below it the amount: 0x45 gives -5/255.
        output.black = (offset & 0x40 ? -(offset & 0x3F) : offset) / 255.0;
        return output;
    }

private:
    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }
};

std::vector<Model> Rows()
{
    return {{
        .name = "mt9v403",
        .monoIds = {16},
        .colourIds = {17},
        .width = 640,
        .height = 480,
        .boards = {{0x40}, {0x80}, {0x41}, {0x42}, {0x81}, {0x84}, {0x86}, FastBoard(0x60), {0x8A}},
        .make = Make<Mt9v403>,
        .busAddress = kBus,
        .exposureMs = 20,
    }};
}

const ChipGroup group(Rows);

}
}
