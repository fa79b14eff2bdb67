// Micron's rolling shutters without an image processor, with registers of 16 bits on the camera's bus. They
// share window, blanking and shutter, and differ in how they skip, in their gains and in their black level.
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
    RowMode = 0x22, // MT9T001
    ColumnMode = 0x23,
    GreenGain = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    TestData = 0x32,
    GlobalGain = 0x35,
    GainBoost = 0x42,
    TestReference = 0x3C, // MT9T001
    BlackLevelTarget = 0x49,
    BlackLevelOffset = 0x60, // MT9M001
    BlackLevelControl = 0x62,
};

constexpr uint32_t kSynchronize = 0x01, kChipEnable = 0x02, kTestPattern = 0x04,
                   kTestValue = 0x40;       // of OutputControl
constexpr uint32_t kSnapshot = 0x0100;      // of ReadMode1
constexpr uint32_t kMirrorColumns = 0x4000; // of ReadMode2

class MicronImager : public Chip
{
public:
    struct Layout
    {
        int width, height;
        int firstColumn, firstRow; // before them are dark pixels
        uint32_t usualClockMHz;
    };
    MicronImager(const Socket& socket, const Layout& layout) : Chip(socket), m_layout(layout) {}

    void PowerUp() override
    {
        Set(kBus, RowStart, m_layout.firstRow);
        Set(kBus, ColumnStart, m_layout.firstColumn);
        Set(kBus, RowSize, m_layout.height - 1);
        Set(kBus, ColumnSize, m_layout.width - 1);
        Set(kBus, OutputControl, kChipEnable);
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        if (device == kBus && address == Reset && value == 1) {
            Forget(kBus);
            PowerUp();
        }
        const bool beginsToHold = value & kSynchronize && !HoldsChangesBack();
        if (device == kBus && address == OutputControl && beginsToHold)
            for (uint32_t at = 0; at <= BlackLevelControl; ++at)
                Set(kInUse, at, Get(kBus, at));
        Chip::Write(device, address, value);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const bool waitsInVain = Value(ReadMode1) & kSnapshot && !situation.IsTriggered();
        if (!(Value(OutputControl) & kChipEnable) || SuppliesOff() || waitsInVain)
            return std::nullopt;

        Output output;
        const auto evenStart = [this](Register start) { return Value(start) & ~1; }; // keeps the colours
        output.columns = Axis(evenStart(ColumnStart) - m_layout.firstColumn, Value(ColumnSize) + 1)
                             .Reduced(FactorX(), kInPairs)
                             .Mirrored(Value(ReadMode2) & kMirrorColumns);
        output.rows =
            Axis(evenStart(RowStart) - m_layout.firstRow, Value(RowSize) + 1).Reduced(FactorY(), kInPairs);

        const uint32_t clock = SensorClockMHz() ? SensorClockMHz() : m_layout.usualClockMHz;
        const double rowMs = RowClocks(output.columns.Count() - 2) / (1000.0 * clock);
        output.periodMs = (output.rows.Count() + Value(VerticalBlanking) + ExtraRows()) * rowMs;
        output.exposureMs = Value(ShutterWidth) * rowMs;
        output.gains = Tint() * GainsNow() * (Value(GainBoost) == 7 ? 1.5 : 1);
        output.black = Black();
        if (const auto level = TestLevel())
            output.testImage = [level](int, int) { return *level; };
        return output;
    }

protected:
    int Value(Register address) const
    {
        return static_cast<int>(Get(HoldsChangesBack() ? kInUse : kBus, address));
    }

    virtual int FactorX() const { return Skip(0x08, 0x04, 0x10); }
    virtual int FactorY() const { return Skip(0x10, 0x08, 0x20); }
    virtual int RowClocks(int width) const = 0; // of the image
    virtual int ExtraRows() const { return 3; }
    virtual double Gain(Register address) const = 0;
    virtual Gains Tint() const = 0; // the library's default gains make up for it
    virtual Gains GainsNow() const
    {
        return sensor.colour ? Gains{Gain(RedGain), Gain(GreenGain), Gain(BlueGain)}
                             : AllColours(Gain(GlobalGain));
    }
    virtual double Black() const = 0;
    virtual std::optional<double> TestLevel() const
    {
        if (Value(OutputControl) & kTestValue)
            return Value(TestData) / 4095.0;
        return Value(OutputControl) & kTestPattern ? std::optional(0.0) : std::nullopt;
    }

private:
    static constexpr uint32_t kInUse = Camera::OwnDevices; // the registers while changes are held back
    bool HoldsChangesBack() const { return Get(kBus, OutputControl) & kSynchronize; }

    // The bit for a half is in ReadMode2, those for a quarter and an eighth are in ReadMode1.
    int Skip(int half, int quarter, int eighth) const
    {
        if (Value(ReadMode1) & eighth)
            return 8;
        if (Value(ReadMode1) & quarter)
            return 4;
        return Value(ReadMode2) & half ? 2 : 1;
    }

    const Layout m_layout;
};

class Mt9d001 : public MicronImager
{
public:
    explicit Mt9d001(const Socket& socket) : MicronImager(socket, {1600, 1200, 24, 12, 21}) {}

private:
    int RowClocks(int width) const override
    {
        return std::max(width + Value(HorizontalBlanking) - 17, 295) + 322;
    }

    // Eighths, from 96 on whole steps.
    Gains Tint() const override { return {1 / 1.4, 1, 1 / 1.3}; }
    double Gain(Register address) const override
    {
        const int value = Value(address);
        if (value == 0)
            return 1;
        return value < 64 ? value / 8.0 : value - 88.0;
    }

    double Black() const override { return Value(BlackLevelTarget) / 1023.0; }
};

class Mt9m001 : public MicronImager
{
public:
    explicit Mt9m001(const Socket& socket) : MicronImager(socket, {1280, 1024, 20, 12, 24}) {}

private:
    int RowClocks(int width) const override { return width > 230 ? width + 322 : 552; }
    int ExtraRows() const override { return 1; }

    Gains Tint() const override { return {1 / 1.5, 1, 1 / 1.4}; }
    double Gain(Register address) const override
    {
        constexpr int kTwice = 0x0200;
        const int value = Value(address) & ~kTwice;
        const double factor = value <= 64 ? (value - 1) / 8.0 : value - 87.75;
        return Value(address) & kTwice ? 2 * factor : factor;
    }

    // Nine bits with a sign, in the manual mode only.
    double Black() const override
    {
        if (!(Value(BlackLevelControl) & 1))
            return 0;
        const int value = Value(BlackLevelOffset) & 0x1FF;
        return (value & 0x100 ? value - 0x200 : value) / 255.0;
    }
};

class Mt9t001 : public MicronImager
{
public:
    explicit Mt9t001(const Socket& socket) : MicronImager(socket, {2048, 1536, 32, 20, 24}) {}

    void PowerUp() override
    {
        MicronImager::PowerUp();
        for (const Register gain : {GreenGain, BlueGain, RedGain})
            Set(kBus, gain, 0x0008);
        Set(kBus, 0x2E, 0x0008); // the other green
    }

private:
    int FactorX() const override { return (Value(ColumnMode) & 7) + 1; }
    int FactorY() const override { return (Value(RowMode) & 7) + 1; }

    // Binning takes time.
    int RowClocks(int width) const override
    {
        const int binsX = Value(ColumnMode) >> 4 & 3, binsY = Value(RowMode) >> 4 & 3;
        const int start = binsY == 0 ? 331 : binsY == 1 ? 673 : 999;
        const int pause = binsX == 0 ? 38 : binsX == 1 ? 22 : 14;
        const int shortest = binsX == 0 ? 316 : binsX == 1 ? 632 : 948;
        return std::max(width + start + pause + Value(HorizontalBlanking), start + shortest);
    }

    // The low byte is the colour's own gain, the high byte that of the whole sensor; both count eighths.
    Gains Tint() const override { return {1 / 1.25, 1, 1 / 1.13}; }
    double Gain(Register address) const override
    {
        const int value = Value(address);
        return ((value & 0xFF) + 1) / 8.0 * (1 + (value >> 8) / 8.0);
    }
    Gains GainsNow() const override { return {Gain(RedGain), Gain(GreenGain), Gain(BlueGain)}; }

    double Black() const override { return Value(BlackLevelTarget) / 4095.0; }

    std::optional<double> TestLevel() const override
    {
        if (Value(OutputControl) & kTestValue)
            return Value(TestData) / 4095.0;
        return Value(TestReference) == 0 ? std::optional(0.0) : std::nullopt;
    }
};

std::vector<Model> Rows()
{
    const std::vector<Board> boards{{0x40}, {0x80}, {0x41}, {0x42}, {0x81}, {0x84}, {0x86}};
    std::vector<Board> withBlock = boards;
    withBlock.push_back({.type = 0x40, .blockStatus = 1});
    return {{
                .name = "mt9d001",
                .monoIds = {7, 42, 52},
                .colourIds = {8, 43, 53},
                .width = 1600,
                .height = 1200,
                .boards = boards,
                .make = Make<Mt9d001>,
                .busAddress = kBus,
                .exposureMs = 100,
            },
            {
                .name = "mt9m001",
                .monoIds = {40, 48, 50, 58, 60, 88, 94},
                .colourIds = {41, 49, 51, 59, 61, 89, 95},
                .width = 1280,
                .height = 1024,
                .boards = withBlock,
                .make = Make<Mt9m001>,
                .busAddress = kBus,
                .exposureMs = 80,
            },
            {
                .name = "mt9t001",
                .monoIds = {9, 44, 54, 68, 520, 552},
                .colourIds = {10, 45, 55, 69, 521, 553},
                .width = 2048,
                .height = 1536,
                .boards = withBlock,
                .make = Make<Mt9t001>,
                .busAddress = kBus,
                .exposureMs = 150,
            }};
}

const ChipGroup group(Rows);

}
}
