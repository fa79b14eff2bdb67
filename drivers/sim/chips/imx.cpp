// Sony IMX sensors: registers of 8 bits on the command channel, and a timer in the camera that paces them.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <cmath>

namespace sim {
namespace {

enum Register : uint32_t
{
    Standby = 0x200,
    TwelveBits = 0x214,
    Windows = 0x300,    // of each: what it cuts, then x, y, width and height in two registers each
    AnalogGain = 0x402, // tenths of a decibel, as the next
    DigitalGain = 0x404,
    TestControl = 0x43D,
    TestColumn = 0x43E,
    TestRow = 0x440,
    TestValue1 = 0x447,
    TestValue2 = 0x449,
    BlackLevel = 0x458,
};

constexpr uint32_t kWindowCount = 16, kWindowRegisters = 9;
constexpr uint32_t kCutsColumns = 1, kCutsRows = 2;

enum TimerWord : uint32_t
{
    FrameLines = 0, // less one
    LineClocks = 1, // less twelve
    ExposedLines = 2,
};

constexpr double kTimerClocksPerMs = 74'000;
constexpr uint32_t kMainSupply = 1;

// Silicon sees less red and blue. The library's default gains make up for it.
constexpr Gains kSensitivity{1 / 1.68, 1, 1 / 2.03};

class Generation1 : public Chip
{
public:
    using Chip::Chip;

    std::optional<Output> Describe(const Situation&) const override
    {
        if (Byte(Standby) & 1 || SuppliesOff() & kMainSupply)
            return std::nullopt;

        Output output;
        output.columns = Windowed(kCutsColumns, 1, sensor.model->width);
        output.rows = Windowed(kCutsRows, 3, sensor.model->height);
        if (Timer(FrameLines) != 0 && Timer(LineClocks) != 0) {
            const double lineMs = (Timer(LineClocks) + 12) / kTimerClocksPerMs;
            output.periodMs = (Timer(FrameLines) + 1) * lineMs;
            output.exposureMs = Timer(ExposedLines) * lineMs;
        }
        const double gain = std::pow(10, (Word(AnalogGain) + Word(DigitalGain)) / 200.0);
        output.gains = (sensor.colour ? kSensitivity : Gains{}) * gain;
        output.black = Level(BlackLevel);
        if (Byte(TestControl) & 1)
            output.testImage = TestImage();
        return output;
    }

private:
    uint32_t Byte(uint32_t address) const { return Get(Camera::SensorChip, address); }
    int Word(uint32_t address) const { return static_cast<int>(GetLowFirst(Camera::SensorChip, address, 2)); }
    uint32_t Timer(TimerWord word) const { return Get(Camera::TimerWords, word); }
    double Level(Register address) const { return Word(address) / (Byte(TwelveBits) & 1 ? 4095.0 : 1023.0); }

    // What the windows leave in one direction; all, when none of them cuts it.
    Axis Windowed(uint32_t direction, uint32_t startAt, int all) const
    {
        Axis axis;
        for (uint32_t n = 0; n < kWindowCount; ++n) {
            const uint32_t window = Windows + n * kWindowRegisters;
            if (Byte(window) & direction)
                axis = axis + Axis(Word(window + startAt), Word(window + startAt + 4));
        }
        return axis.Count() > 0 ? axis : Axis(0, all);
    }

    std::function<double(int, int)> TestImage() const
    {
        enum : uint32_t
        {
            UprightBars = 0x08,
            LyingBars = 0x10,
            Wedge = 0x18,
            OneRow = 0x20,
            OneColumn = 0x28,
            Chequers = 0x40,
        };
        constexpr int darkRows = 10, barWidth = 128, bars = 8;
        const uint32_t pattern = Byte(TestControl) & 0xF8;
        const double first = Level(TestValue1), second = Level(TestValue2);
        const int column = Word(TestColumn), row = Word(TestRow) - darkRows;
        return [=](int x, int y) {
            switch (pattern) {
            case UprightBars:
            case LyingBars:
                return (pattern == UprightBars ? x : y) / barWidth % bars / (bars - 1.0);
            case Wedge:
                return x % 1024 / 1023.0;
            case OneRow:
                return y == row ? first : second;
            case OneColumn:
                return x == column ? first : second;
            case Chequers:
                return (x + y) % 2 == 0 ? first : second;
            default:
                return x % 2 == 0 ? first : second;
            }
        };
    }
};

std::vector<Model> Rows()
{
    constexpr uint32_t reduces = capability::Binning | capability::Subsampling;
    return {{
        .name = "imx249",
        .monoIds = {550},
        .colourIds = {551},
        .width = 1936,
        .height = 1216,
        .boards = {{0x60},
                   {0x84},
                   FastBoard(0x60),
                   SlowBoard(0x60).With(reduces),
                   FastBoard(0x62),
                   FastBoard(0x64).With(reduces),
                   Board{0x8A}.With(reduces),
                   {0x8B},
                   Board{0x8C}.With(reduces)},
        .make = Make<Generation1>,
    }};
}

const ChipGroup group(Rows);

}
}
