// The MT9J001: a rolling shutter, with registers of 8 and 16 bits on the camera's bus, a clock generator of
// its own and a scaler.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <array>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x10;

enum Register : uint32_t // of 16 bits, unless said otherwise
{
    ModelId = 0x0000,
    Revision = 0x0002,  // 8 bits
    GroupHold = 0x0104, // 8 bits: changes wait while it is 1
    VideoPixelDivider = 0x0300,
    VideoSystemDivider = 0x0302,
    PllDivider = 0x0304,
    PllMultiplier = 0x0306,
    OutputPixelDivider = 0x0308,
    OutputSystemDivider = 0x030A,
    OutputWidth = 0x034C,
    OutputHeight = 0x034E,
    ScalingMode = 0x0400,
    ScaleFactor = 0x0404, // sixteenths
    FirstRow = 0x3002,
    FirstColumn = 0x3004,
    LastRow = 0x3006,
    LastColumn = 0x3008,
    FrameRows = 0x300A,
    LineClocks = 0x300C,
    ShutterRows = 0x3012,
    ResetControl = 0x301A,
    Orientation = 0x301C,
    BlackLevel = 0x301E,
    ReadMode = 0x3040,
    GreenGain = 0x3056,
    BlueGain = 0x3058,
    RedGain = 0x305A,
    TestPattern = 0x3070,
    TestRed = 0x3072,
    TestGreen = 0x3074,
    TestBlue = 0x3076,
};

constexpr int kStreams = 0x4;       // of ResetControl
constexpr int kMirrorColumns = 0x1; // of Orientation
constexpr int kScales = 0x2;        // of ScalingMode
constexpr int kWidth = 3840, kHeight = 2748;
constexpr int kFirstColumn = 32, kFirstRow = 8; // before them are dark pixels
constexpr double kInputClockMHz = 24;
constexpr Gains kTint{1 / 1.52, 1, 1 / 1.4}; // the library's default gains make up for it

class Mt9j001 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        SetHighFirst(kBus, ModelId, 2, 0x2C01);
        Set(kBus, Revision, 0x30);
        for (const Register gain : {GreenGain, BlueGain, RedGain})
            SetHighFirst(kBus, gain, 2, 0x1040);
    }

    // What evens out the pixels of a mono sensor: gains for the colours that it doesn't have.
    void Calibrate(MemoryKind kind, Buffer memory) const override
    {
        if (kind == FactoryBlocks && !sensor.colour)
            Store(memory, 0x1000, std::array<uint8_t, 14>{'N', 'F', '1', 0, 6, 0, 0, 0, 0, 0xC5, 4, 5, 6, 7});
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        if (device == kBus && address == GroupHold && value && !Get(kBus, GroupHold))
            m_held = Frame();
        Chip::Write(device, address, value);
    }

    std::optional<Output> Describe(const Situation&) const override
    {
        return Get(kBus, GroupHold) ? m_held : Frame();
    }

private:
    std::optional<Output> Frame() const
    {
        if (!(Value(ResetControl) & kStreams) || VideoClockMHz() == 0 ||
            VideoClockMHz() != 2 * OutputClockMHz())
            return std::nullopt;
        Output output;
        output.columns = Axis(Value(FirstColumn) - kFirstColumn, Value(LastColumn) - Value(FirstColumn) + 1)
                             .Reduced(((Value(ReadMode) >> 6 & 7) + 1) / 2, kInPairs);
        output.rows = Axis(Value(FirstRow) - kFirstRow, Value(LastRow) - Value(FirstRow) + 1)
                          .Reduced(((Value(ReadMode) & 0x3F) + 1) / 2, kInPairs);
        output.columns =
            Sent(output.columns, Value(OutputWidth)).Mirrored(Value(Orientation) & kMirrorColumns);
        output.rows = Sent(output.rows, Value(OutputHeight));

        const double lineMs = Value(LineClocks) / (1000 * VideoClockMHz());
        const int shortestLine = 2 * Value(OutputWidth); // the output has half the clock
        if (Value(LineClocks) < shortestLine || Value(FrameRows) <= Value(OutputHeight))
            return std::nullopt;
        output.periodMs = Value(FrameRows) * lineMs;
        output.exposureMs = Value(ShutterRows) * lineMs;
        output.gains = sensor.colour ? kTint * Gains{Gain(RedGain), Gain(GreenGain), Gain(BlueGain)}
                                     : AllColours(Gain(GreenGain));
        output.black = Value(BlackLevel) / 4095.0;
        output.testImage = TestImage();
        return output;
    }

    int Value(Register address) const { return static_cast<int>(GetHighFirst(kBus, address, 2)); }

    double PllMHz() const { return kInputClockMHz * Value(PllMultiplier) / std::max(Value(PllDivider), 1); }
    double VideoClockMHz() const
    {
        return PllMHz() / std::max(Value(VideoSystemDivider) * Value(VideoPixelDivider), 1);
    }
    double OutputClockMHz() const
    {
        return PllMHz() / std::max(Value(OutputSystemDivider) * Value(OutputPixelDivider), 1);
    }

    Axis Sent(const Axis& read, int count) const
    {
        const int sixteenths = Value(ScalingMode) & kScales ? std::max(Value(ScaleFactor), 16) : 16;
        const int scaled = read.Count() * 16 / sixteenths / 2 * 2;
        return (sixteenths == 16 ? read : read.Scaled(scaled, kInPairs)).Cut(0, count);
    }

    // Two stages that all colours share, and nine bits of its own.
    double Gain(Register address) const
    {
        const int word = Value(address), own = word & 0x1FF;
        const double column = std::max(word >> 12 & 7, 1), adc = 8.0 / (8 - (word >> 9 & 3));
        return column * adc * (own & 0x7F) / 64.0 * (own & 0x80 ? 2 : 1) * (own & 0x100 ? 2 : 1);
    }

    std::function<double(int, int)> TestImage() const
    {
        const auto level = [this](Register address) { return (Value(address) & 0xFFF) / 4095.0; };
        switch (Value(TestPattern)) {
        case 0:
            return {};
        case 1:
            return [colours = std::array{level(TestRed), level(TestGreen), level(TestBlue)}](int x, int y) {
                return colours[x % 2 + y % 2];
            };
        case 2: // white, then stripes that lack more and more colours
            return [](int x, int y) { return x / 64 >> (x % 2 + y % 2) & 1 ? 0 : 1; };
        default: // the same, fading
            return
                [](int x, int y) { return (x / 64 >> (x % 2 + y % 2) & 1 ? 0 : 1) * (1 - y % 256 / 255.0); };
        }
    }

    std::optional<Output> m_held; // as it was when the sensor began to hold changes back
};

std::vector<Model> Rows()
{
    return {{
        .name = "mt9j001",
        .monoIds = {62, 64, 516},
        .colourIds = {63, 65, 78, 79, 517, 524, 525, 526, 527, 548, 549},
        .width = kWidth,
        .height = kHeight,
        .boards = {{0x40}, {0x80}, {0x41}, {0x42}, {0x81}, {0x84}, {0x86}},
        .make = Make<Mt9j001>,
        .busAddress = kBus,
        .busRegisters = BusRegisters::Bytes,
        .exposureMs = 200,
    }};
}

const ChipGroup group(Rows);

}
}
