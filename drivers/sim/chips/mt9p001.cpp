// The MT9P001: a rolling shutter, with registers of 16 bits on the camera's bus. It handles pixels in pairs.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <array>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x48;

enum Register : uint32_t
{
    Version = 0x00,
    RowStart = 0x01,
    ColumnStart = 0x02,
    RowSize = 0x03, // less one, as the next
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    OutputControl = 0x07,
    ShutterWidth = 0x09, // rows
    Restart = 0x0B,
    ReadMode1 = 0x1E,
    ReadMode2 = 0x20,
    RowMode = 0x22, // skipped rows, and above them the binned ones
    ColumnMode = 0x23,
    GreenGain = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    TestData = 0x32,
    GlobalGain = 0x35,
    GainBoost = 0x42,
    BlackLevelTarget = 0x49,
    GreenOffset = 0x60,
    BlackLevelControl = 0x62,
    TestPattern = 0xA0,
    TestGreen = 0xA1,
    TestRed = 0xA2,
    TestBlue = 0xA3,
    TestBarWidth = 0xA4,
};

constexpr int kHoldsChanges = 0x1;     // of OutputControl
constexpr int kPaused = 0x2;           // of Restart
constexpr int kSnapshot = 0x100;       // of ReadMode1
constexpr int kMirrorColumns = 0x4000; // of ReadMode2
constexpr int kManualBlackLevel = 0x1; // of BlackLevelControl
constexpr int kShowsTest = 0x1;        // of TestPattern
constexpr int kWidth = 2560, kHeight = 1920;
constexpr int kFirstColumn = 32, kFirstRow = 64; // before them are dark pixels
constexpr uint32_t kUsualClockMHz = 24;
constexpr Gains kTint{1 / 1.33, 1, 1 / 1.33}; // the library's default gains make up for it

// Registers are the whole state, apart from one kept Output. Frame computes an image's geometry,
// timing and levels afresh from them; Describe decides whether there is an image at all and
// whether the kept Output stands in for a fresh one.
class Mt9p001 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        // The sizes are stored less one and Frame adds it back, so these values give 2560 by 1920
        // pixels starting at the first one that is not dark.
        Set(kBus, Version, 0x1801);
        Set(kBus, RowStart, kFirstRow);
        Set(kBus, ColumnStart, kFirstColumn);
        Set(kBus, RowSize, kHeight - 1);
        Set(kBus, ColumnSize, kWidth - 1);
        Set(kBus, ReadMode2, 0x0040);
    }

    // A word for its analog part.
    void Calibrate(MemoryKind kind, Buffer memory) const override
    {
        if (kind == FactoryBlocks)
            Store(memory, 0x1000,
                  std::array<uint8_t, 13>{'N', 'F', '1', 0, 4, 0, 0, 0, 0, 0x34, 0x4D, 0x12, 0x34});
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        const bool holds = device == kBus && address == OutputControl && (value & kHoldsChanges);
        // The frame has to be taken before Chip::Write, and only when the bit goes from 0 to 1. A
        // further write with the bit still set would otherwise replace it with registers that are
        // meant to wait.
        if (holds && !(Value(OutputControl) & kHoldsChanges))
            m_held = Frame();
        Chip::Write(device, address, value);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        // In snapshot mode there is no image without a trigger, however the other registers stand.
        const bool waitsInVain = (Value(ReadMode1) & kSnapshot) && !situation.IsTriggered();
        if ((Value(Restart) & kPaused) || waitsInVain)
            return std::nullopt;
        return Value(OutputControl) & kHoldsChanges ? m_held : Frame();
    }

private:
    Output Frame() const
    {
        Output output;
        // The lowest bit of the start is dropped, so that an odd start does not swap the colours
        // of a pair: 33 counts as 32, which is place 0 here. A skip of 1 reduces by a factor of 2.
        output.columns = Axis((Value(ColumnStart) & ~1) - kFirstColumn, Value(ColumnSize) + 1)
                             .Reduced(Skipped(ColumnMode) + 1, kInPairs)
                             .Mirrored(Value(ReadMode2) & kMirrorColumns);
        output.rows =
            Axis(Value(RowStart) - kFirstRow, Value(RowSize) + 1).Reduced(Skipped(RowMode) + 1, kInPairs);

        // Two pixel clocks in milliseconds, as 1000 times the MHz is the clocks in one: 2 / 24000
        // at 24 MHz. A board clock of 0 falls back to the usual one, which also avoids a division
        // by zero.
        const double pairMs = 2 / (1000.0 * (BoardClockMHz() ? BoardClockMHz() : kUsualClockMHz));
        const double rowMs = RowPairs(output.columns.Count() / 2) * pairMs;
        const int read = output.rows.Count(), shutter = std::max(Value(ShutterWidth), 1);
        // At least 9 rows of blanking follow the rows read. A longer shutter stretches the period:
        // 1920 rows read with a shutter of 2000 need max(8, 80) + 1 = 81 more, so 2001 rows.
        output.periodMs = (read + std::max(Value(VerticalBlanking), std::max(8, shutter - read) + 1)) * rowMs;
        // Without row binning the part taken off is 208 - 92 = 116 pairs, with one binned row 416
        // - 92 = 324.
        output.exposureMs = (shutter - 1) * rowMs - ((Binned(RowMode) + 1) * 208 - 92) * pairMs;
        output.gains = sensor.colour ? kTint * Gains{Gain(RedGain), Gain(GreenGain), Gain(BlueGain)}
                                     : AllColours(Gain(GlobalGain));
        output.black = Black();
        if (Value(TestPattern) & kShowsTest)
            output.testImage = TestImage();
        return output;
    }

    // Signed, because callers subtract from it and the result may fall below zero, as with a start
    // before the first visible row.
    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }
    int Skipped(Register mode) const { return Value(mode) & 7; }
    int Binned(Register mode) const { return Value(mode) >> 4 & 3; }

    int RowPairs(int columnPairs) const
    {
        // The time of a row in pairs of pixels. With no binning, a small blanking and 1280 pairs:
        // 346 + 64 + 40 + 1280 = 1730. The second bound does not depend on the width and matters
        // for narrow images: with one binned row and column, 320 pairs make 692 + 64 + 20 + 320 =
        // 1096, but 692 + 288 + 140 = 1120 is the least.
        const int reset = 346 * (Binned(RowMode) + 1), settling = 80 / (Binned(ColumnMode) + 1) / 2;
        return std::max(std::max(Value(HorizontalBlanking) + 1, reset + 64 + settling) + columnPairs,
                        reset + 288 + 140 * Binned(RowMode));
    }

    // An analog gain in eighths, a stage that doubles it, and a digital gain of eighths above one.
    double Gain(Register address) const
    {
        const int value = Value(address);
        // By the formula below, 0 would turn the image black; it counts as a gain of one instead.
        if (value == 0)
            return 1;
        const double boost = Value(GainBoost) == 7 ? 1.5 : 1;
        // For example 0x0148: 8 / 8 = 1 from the low six bits, doubled by 0x40, times 1 + 1 / 8,
        // which is 2.25 before the boost.
        return (value & 0x3F) / 8.0 * (value & 0x40 ? 2 : 1) * (1 + (value >> 8 & 0x7F) / 8.0) * boost;
    }

    double Black() const
    {
        // The manual offset at which black is 0. An offset of 460 gives 8 * 13 = 104 of 4095;
        // smaller ones than 447 end at 0 by the limit below.
        constexpr int kOffsetOfZero = 447;
        const int level = Value(BlackLevelControl) & kManualBlackLevel
                              ? 8 * (Value(GreenOffset) - kOffsetOfZero)
                              : Value(BlackLevelTarget);
        return std::max(level, 0) / 4095.0;
    }

    std::function<double(int, int)> TestImage() const
    {
        // The functions returned here hold copies of numbers, not the chip. So an Output that is
        // kept while changes are held shows the old test image even if the registers are written
        // meanwhile.
        const auto ramp = [](int place) { return place % 256 / 255.0; };
        const auto level = [this](Register address) { return (Value(address) & 0xFFF) / 4095.0; };
        // One is added to the width, so a register of 0 gives bars of one pixel and no division by
        // zero. With 15, places 0 to 15 are dark and 16 to 31 bright.
        const auto bars = [dark = level(TestGreen), bright = level(TestBlue),
                           width = Value(TestBarWidth) + 1](int place) {
            return place / width % 2 ? bright : dark;
        };
        const std::array colours{level(TestRed), level(TestGreen), level(TestBlue)};
        switch (Value(TestPattern) >> 3 & 0xF) {
        case 0: // one colour
            // The sum of the two parities picks the colour: 0 is red, 1 is green in either kind of
            // row, 2 is blue.
            return [colours](int x, int y) { return colours[x % 2 + y % 2]; };
        case 1:
            return [ramp](int x, int) { return ramp(x); };
        case 2:
            return [ramp](int, int y) { return ramp(y); };
        case 3:
            return [ramp](int x, int y) { return ramp(x + y); };
        case 4:
            return [value = level(TestData)](int, int) { return value; };
        case 6:
            return [bars](int, int y) { return bars(y); };
        case 7:
            return [bars](int x, int) { return bars(x); };
        default: // white, then stripes that lack more and more colours
            // The number of the stripe, 64 columns wide, is a mask of missing colours: bit 0 for
            // red, 1 for green, 2 for blue. Stripe 0 is white, stripe 3 keeps blue alone, stripe 7
            // is black, and stripe 8 begins again.
            return [](int x, int y) { return x / 64 >> (x % 2 + y % 2) & 1 ? 0 : 1; };
        }
    }

    // Filled by Write and valid only while kHoldsChanges is set; Describe ignores it otherwise.
    Output m_held; // as it was when the sensor began to hold changes back
};

std::vector<Model> Rows()
{
    return {{
        .name = "mt9p001",
        .monoIds = {11, 46, 56, 72, 90, 92, 96, 536},
        .colourIds = {12, 47, 57, 73, 91, 93, 97, 537},
        .width = kWidth,
        .height = kHeight,
        .boards = {FastBoard(0x60),
                   {0x80},
                   {0x40},
                   {0x41},
                   {0x42},
                   {0x60},
                   SlowBoard(0x60),
                   FastBoard(0x62),
                   {0x62},
                   FastBoard(0x64),
                   FastBoard(0x65),
                   {0x65},
                   {0x81},
                   {0x82},
                   {0x84},
                   {0x86},
                   {0x8A},
                   {0x8B},
                   {0x8C}},
        .make = Make<Mt9p001>,
        .busAddress = kBus,
        .exposureMs = 100,
    }};
}

const ChipGroup group(Rows);

}
}
