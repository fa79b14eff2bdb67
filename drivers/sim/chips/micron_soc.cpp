// MT9D131 and MT9M131: rolling shutters with an image processor, whose registers are on a second page. The
// board gives them twice the clock of their pixels.
#include "drivers/sim/chip.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x5D;

enum Register : uint32_t
{
    RowStart = 0x01,
    ColumnStart = 0x02,
    RowSize = 0x03,
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    ShutterWidth = 0x09, // rows
    ReadMode = 0x20,
    TestControl = 0x22, // MT9M131
    GreenGain1 = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    GreenGain2 = 0x2E,
    AllGains = 0x2F,
    BlackLevel = 0x30,
    TestPattern = 0x32, // MT9D131
    AnalogGain = 0x41,
    Page = 0xF0,
};
constexpr uint32_t kSecondPage = 0x100; // where its registers are kept

constexpr uint32_t kMirrorColumns = 0x0002; // of ReadMode
constexpr uint32_t kShowsScene = 0x0100;    // of TestControl
constexpr uint32_t kBlackImage = 0x8000;    // of TestPattern

class MicronSoc : public Chip
{
public:
    struct Layout
    {
        int firstColumn, firstRow; // before them are dark pixels
        double lostClocks;         // by which an exposure is shorter than its rows
        Gains tint;                // the library's default gains make up for it
    };
    MicronSoc(const Socket& socket, const Layout& layout) : Chip(socket), m_layout(layout) {}

    void PowerUp() override
    {
        Write(kBus, AllGains, 38);
        Set(kBus, AnalogGain, 0xD7);
        Set(kBus, TestControl, kShowsScene);
    }

    uint32_t Read(uint32_t device, uint32_t address) override { return Get(device, OnPage(address)); }
    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        if (address == AllGains && Get(kBus, Page) == 0) {
            for (const Register gain : {GreenGain1, BlueGain, RedGain, GreenGain2})
                Set(device, gain, value);
        }
        Set(device, OnPage(address), value);
    }

    std::optional<Output> Describe(const Situation&) const override
    {
        const double clock = SensorClockMHz() / 2.0;
        if (SuppliesOff() || clock == 0)
            return std::nullopt;

        Output output;
        output.columns =
            Axis(Value(ColumnStart) - m_layout.firstColumn, Value(ColumnSize)).Reduced(FactorX(), kInPairs);
        if (Value(ReadMode) & kMirrorColumns) // from a column that keeps the colours in their order
            output.columns = output.columns.Mirrored().Cut(output.columns.Count() % 2 ? 0 : 1, 1 << 15);
        output.rows = Axis(Value(RowStart) - m_layout.firstRow, Value(RowSize)).Reduced(FactorY(), kInPairs);

        const double clocksInRow = RowClocks(output.columns.Count() - 2);
        output.periodMs = (output.rows.Count() + Value(VerticalBlanking)) * clocksInRow / (1000 * clock);
        output.exposureMs = (Value(ShutterWidth) * clocksInRow - m_layout.lostClocks) / (1000 * clock);
        output.gains = m_layout.tint * Gains{Gain(RedGain), Gain(GreenGain1), Gain(BlueGain)};
        output.black = (Value(BlackLevel) & 0x3FF) / 1023.0;
        if (ShowsBlack())
            output.testImage = [](int, int) { return 0.0; };
        return output;
    }

protected:
    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }

    virtual int FactorX() const = 0;
    virtual int FactorY() const = 0;
    virtual int RowClocks(int width) const = 0; // of the image
    virtual bool ShowsBlack() const = 0;

private:
    uint32_t OnPage(uint32_t address) const
    {
        return address != Page && Get(kBus, Page) == 1 ? address | kSecondPage : address;
    }

    // The colour's own gain, three stages that double it, and places between them.
    double Gain(Register address) const
    {
        constexpr uint32_t places[]{0xD7, 0xC7, 0xC8, 0xB8, 0xB9, 0xA9, 0xAA, 0x9A, 0x9B};
        const auto place = std::ranges::find(places, Get(kBus, AnalogGain)) - places;
        const int value = Value(address);
        const double boost = value & 0x400 ? 2 : 1, stage = (value & 0x80 ? 2 : 1) * (value & 0x100 ? 2 : 1);
        return std::max(1 + 0.0233 * ((value & 0x7F) - 38), 0.0) * stage * (1 + 0.09 * place) * boost;
    }

    const Layout m_layout;
};

class Mt9d131 : public MicronSoc
{
public:
    explicit Mt9d131(const Socket& socket) : MicronSoc(socket, {54, 22, 262, {1 / 1.23, 1, 1 / 1.35}}) {}

private:
    int FactorX() const override { return Factor(0x80, 5); }
    int FactorY() const override { return Factor(0x10, 2); }
    int Factor(int on, int shift) const
    {
        constexpr int binned = 0x8000;
        if (Value(ReadMode) & binned)
            return 2;
        return Value(ReadMode) & on ? 2 << (Value(ReadMode) >> shift & 3) : 1;
    }
    int RowClocks(int width) const override { return Value(HorizontalBlanking) + 2 + width; }
    bool ShowsBlack() const override { return Value(TestPattern) & kBlackImage; }
};

class Mt9m131 : public MicronSoc
{
public:
    explicit Mt9m131(const Socket& socket) : MicronSoc(socket, {26, 8, 0, {1 / 1.35, 1, 1 / 1.58}}) {}

private:
    int FactorX() const override { return Factor(0x08, 0x20); }
    int FactorY() const override { return Factor(0x04, 0x10); }
    int Factor(int half, int quarter) const
    {
        return Value(ReadMode) & half ? 2 : Value(ReadMode) & quarter ? 4 : 1;
    }
    int RowClocks(int width) const override { return std::max(width, 107) + 218; }
    bool ShowsBlack() const override { return !(Value(TestControl) & kShowsScene); }
};

std::vector<Model> Rows()
{
    return {
        {
            .name = "mt9d131",
            .monoIds = {22, 38, 70},
            .colourIds = {23, 39, 71},
            .width = 1600,
            .height = 1200,
            .boards =
                {{0x40}, {0x80}, {0x41}, {0x42}, {0x81}, {0x84}, {0x86}, {.type = 0x40, .blockStatus = 1}},
            .make = Make<Mt9d131>,
            .busAddress = kBus,
            .exposureMs = 80,
        },
        {
            .name = "mt9m131",
            .monoIds = {20, 36, 86},
            .colourIds = {21, 37, 66, 67, 87, 588, 589},
            .width = 1280,
            .height = 1024,
            .boards = {{0x40},
                       {0x80},
                       {0x41},
                       {0x42},
                       {0x81},
                       {0x84},
                       {0x86},
                       {0x87},
                       FastBoard(0x60),
                       FastBoard(0x62),
                       {.type = 0x40, .blockStatus = 1}},
            .make = Make<Mt9m131>,
            .busAddress = kBus,
            .exposureMs = 80,
        }};
}

const ChipGroup group(Rows);

}
}
