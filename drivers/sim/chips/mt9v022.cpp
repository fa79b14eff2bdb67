// The MT9V022: a global shutter, with registers of 16 bits on the camera's bus. It can choose exposure and
// gain itself, and bends its response at up to two knee points.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x48;

enum Register : uint32_t
{
    Version = 0x00,
    ColumnStart = 0x01,
    RowStart = 0x02,
    RowSize = 0x03,
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    ChipControl = 0x07,
    FirstKneeRows = 0x08,
    SecondKneeRows = 0x09,
    ShutterControl = 0x0A,
    ShutterWidth = 0x0B, // rows
    ReadMode = 0x0D,
    PixelMode = 0x0F,
    Companding = 0x1C,
    AdcReference = 0x2C,
    FirstKneeLevel = 0x31,
    SecondKneeLevel = 0x32,
    AnalogGain = 0x35,
    HighestAutoGain = 0x36,
    DarkLevel = 0x72,
    TestPattern = 0x7F,
    AutoReference = 0xA5,
    AutoControl = 0xAF,
    GainInUse = 0xBA,
    ShutterInUse = 0xBB,
    Brightness = 0xBC,
    LongestAutoShutter = 0xBD,
};

constexpr int kSnapshot = 0x10;                    // of ChipControl
constexpr int kSingleKnee = 0x200;                 // of ShutterControl
constexpr int kMirrorColumns = 0x20;               // of ReadMode
constexpr int kHighDynamicRange = 0x40;            // of PixelMode
constexpr int kShutterRuns = 0x1, kGainRuns = 0x2; // of AutoControl
constexpr int kShowsTest = 0x2000;                 // of TestPattern
constexpr int kWidth = 752, kHeight = 480;
constexpr int kFirstColumn = 1, kFirstRow = 5;
constexpr uint32_t kUsualClockMHz = 20;
constexpr double kUsualExposureMs = 30;
constexpr Gains kTint{1 / 1.52, 1, 1 / 1.28}; // the library's default gains make up for it

// The automatic control is calculated when asked for, not run over time: Shutter and Gain derive
// their values from the registers and the light of the last scene. Gain builds on Shutter, and
// Shutter must not depend on Gain. Describe, the brightness register and the values in use all
// draw on these two.
class Mt9v022 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        Set(kBus, Version, 0x1313);
        Set(kBus, ColumnStart, kFirstColumn);
        Set(kBus, RowStart, kFirstRow);
        Set(kBus, ColumnSize, kWidth);
        Set(kBus, RowSize, kHeight);
        // At 20 MHz these make a row of (752 + 94) / 20000 = 0.0423 ms and a period of 480 + 45 =
        // 525 rows, about 22.2 ms.
        Set(kBus, HorizontalBlanking, 94);
        Set(kBus, VerticalBlanking, 45);
        Set(kBus, ChipControl, 0x0388);
        Set(kBus, ShutterControl, 0x0164);
        Set(kBus, ShutterWidth, kHeight);
        Set(kBus, FirstKneeLevel, 27);
        Set(kBus, SecondKneeLevel, 26);
        Set(kBus, AnalogGain, 16);
        Set(kBus, HighestAutoGain, 64);
        Set(kBus, AutoReference, 58);
        Set(kBus, LongestAutoShutter, kHeight);
    }

    // New values come into use with the next image. While the sensor runs free, there is one between any two
    // readings.
    void ImageSent() override
    {
        m_shutterInUse = Shutter();
        m_gainInUse = Gain();
    }
    uint32_t Read(uint32_t device, uint32_t address) override
    {
        const bool runsFree = !(Value(ChipControl) & kSnapshot);
        // The old value is returned and the new one takes its place for the next read. With
        // snapshots, the value is exchanged for itself, so that only ImageSent moves it on.
        if (device == kBus && address == ShutterInUse)
            return std::exchange(m_shutterInUse, runsFree ? Shutter() : m_shutterInUse);
        if (device == kBus && address == GainInUse)
            return std::exchange(m_gainInUse, runsFree ? Gain() : m_gainInUse);
        // From 0 to 63, the scale of AutoReference too. An exposed level of 0.5 reads as 31; what
        // is brighter than full reads as 63.
        if (device == kBus && address == Brightness)
            return static_cast<uint32_t>(std::min(Exposed(Shutter(), Gain()), 1.0) * 63);
        return Get(device, address);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const bool waitsInVain = (Value(ChipControl) & kSnapshot) && !situation.IsTriggered();
        if (SuppliesOff() || waitsInVain)
            return std::nullopt;
        // Has to come before the calculations below, since the automatic shutter and gain use it.
        // Shutter divides by it, so a level of 0 is not taken over.
        if (situation.sceneLevel > 0)
            m_sceneLevel = situation.sceneLevel;

        Output output;
        output.columns = Axis(Value(ColumnStart) - kFirstColumn, Value(ColumnSize))
                             .Reduced(Binning(2), kSingly)
                             .Mirrored(Value(ReadMode) & kMirrorColumns);
        output.rows = Axis(Value(RowStart) - kFirstRow, Value(RowSize)).Reduced(Binning(0), kSingly);
        output.mixesColours = Binning(2) > 1 || Binning(0) > 1;
        // A shutter longer than the rows read and their blanking stretches the period. Row binning
        // shortens the reading but not the blanking.
        output.periodMs =
            std::max(Value(RowSize) / Binning(0) + Value(VerticalBlanking), Shutter()) * RowMs();
        output.exposureMs = ExposureMs(Shutter());
        // A gain register of 16 is a factor of one. An AdcReference of 0 adds half as much again.
        output.gains = kTint * (Gain() / 16.0 * (Value(AdcReference) ? 1 : 1.5));
        output.black = Value(DarkLevel) / 255.0;
        output.response = Response();
        if (Value(TestPattern) & kShowsTest)
            output.testImage = TestImage();
        return output;
    }

private:
    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }
    // Two bits from the given place: 0 for rows, 2 for columns. Their values 0 to 3 mean 1, 2, 4
    // and 8, so a ReadMode of 5 bins by two both ways.
    int Binning(int bit) const { return 1 << (Value(ReadMode) >> bit & 3); }

    double RowMs() const
    {
        const uint32_t clock = BoardClockMHz() ? BoardClockMHz() : kUsualClockMHz;
        return (Value(ColumnSize) + Value(HorizontalBlanking)) / (1000.0 * clock);
    }

    double ExposureMs(int rows) const
    {
        const uint32_t clock = BoardClockMHz() ? BoardClockMHz() : kUsualClockMHz;
        // With the values of PowerUp at 20 MHz: 481 * 0.0423 - 0.01275, about 20.33 ms.
        return (rows + 1) * RowMs() - 255 / (1000.0 * clock);
    }

    // ---- Automatic control: the longest exposure first, then gain

    double Exposed(int rows, int gain) const
    {
        // A scene of 1 at the usual exposure and a gain of 16 gives exactly 1.
        return m_sceneLevel * ExposureMs(rows) / kUsualExposureMs * gain / 16;
    }

    int Shutter() const
    {
        if (!(Value(AutoControl) & kShutterRuns))
            return Value(ShutterWidth);
        // Solves for the rows that reach the reference at a gain of one. With a reference of 58
        // and rows of 0.0423 ms, a scene of 2 needs 13.8 ms, so 326 rows; a scene of 0.5 would
        // need 1305 and is held to the longest, 480.
        const double wanted = Value(AutoReference) / 63.0 / m_sceneLevel * kUsualExposureMs / RowMs();
        // The limit of 1e6 keeps the conversion to int in range, and the inner max keeps the upper
        // bound of the clamp from falling below the lower.
        return std::clamp(static_cast<int>(std::min(wanted, 1e6)), 1, std::max(Value(LongestAutoShutter), 1));
    }

    int Gain() const
    {
        if (!(Value(AutoControl) & kGainRuns))
            return Value(AnalogGain);
        // Exposed with a gain of 1 is what one step of the register yields, so the quotient is the
        // register's value. In the dark example above, 480 rows yield 0.0212 a step, and 0.92 /
        // 0.0212 gives 43, a factor of about 2.7. Where the shutter suffices, the result stays at
        // or near 16.
        const double wanted = Value(AutoReference) / 63.0 / Exposed(Shutter(), 1);
        return std::clamp(static_cast<int>(std::min(wanted, 1e6)), 16, std::max(Value(HighestAutoGain), 16));
    }

    // ---- Levels

    // A knee lies at a share of the exposure. What a pixel has above its level by then is lost, but it goes
    // on to gather light.
    std::function<double(double)> Response() const
    {
        // Companding comes first: with it on, the knees have no effect.
        if (Value(Companding) & 1)
            return [](double level) { return std::sqrt(level); };
        if (!(Value(PixelMode) & kHighDynamicRange))
            return {};
        struct Knee
        {
            double share, level;
        };
        const auto knee = [&](Register rows, Register level) {
            // The share is of ShutterWidth, even if the automatic shutter is on, and ends at 1.
            // Level registers of 31 and 16 give 0.57 and 1; the 27 of PowerUp gives about 0.685.
            return Knee{std::min(Value(rows) / double(std::max(Value(ShutterWidth), 1)), 1.0),
                        0.57 + (31 - Value(level)) / 15.0 * 0.43};
        };
        const std::array knees{knee(FirstKneeRows, FirstKneeLevel), knee(SecondKneeRows, SecondKneeLevel)};
        const size_t count = Value(ShutterControl) & kSingleKnee ? 1 : 2;
        return [knees, count](double light) {
            double level = 0, share = 0;
            for (size_t n = 0; n < count; ++n) {
                // Take one knee at a share of 0.8 and a level of 0.685. A light of 2 gathers 1.6
                // by then, is cut to 0.685 and gains 0.4 in the rest: 1.085 instead of 2. A light
                // of 0.5 stays below the knee and is unchanged. The shares have to rise from knee
                // to knee, as each stretch is the difference of two.
                level = std::min(level + light * (knees[n].share - share), knees[n].level);
                share = knees[n].share;
            }
            return level + light * (1 - share);
        };
    }

    std::function<double(int, int)> TestImage() const
    {
        const auto ramp = [](int place) { return place % 256 / 255.0; };
        // Bits 11 and 12 choose the ramp. With both clear, the low ten bits are the level of an
        // even image.
        switch (Value(TestPattern) >> 11 & 3) {
        case 1:
            return [ramp](int x, int) { return ramp(x); };
        case 2:
            return [ramp](int, int y) { return ramp(y); };
        case 3:
            return [ramp](int x, int y) { return ramp(x + y); };
        default:
            return [level = (Value(TestPattern) & 0x3FF) / 1023.0](int, int) { return level; };
        }
    }

    mutable double m_sceneLevel = 0.5; // as it was last seen
    // What the next read of each register returns; a gain of 16 is a factor of one.
    int m_shutterInUse = 0, m_gainInUse = 16;
};

std::vector<Model> Rows()
{
    return {{
        .name = "mt9v022",
        .monoIds = {18, 24, 34, 82, 534},
        .colourIds = {19, 25, 35, 83},
        .width = kWidth,
        .height = kHeight,
        .boards = {{0x40},
                   {0x80},
                   {0x41},
                   {0x42},
                   {0x60},
                   FastBoard(0x60),
                   SlowBoard(0x60),
                   FastBoard(0x62),
                   FastBoard(0x64),
                   FastBoard(0x65),
                   {0x81},
                   {0x84},
                   {0x86},
                   {0x8A},
                   {0x8B},
                   {0x8C}},
        .make = Make<Mt9v022>,
        .busAddress = kBus,
        .exposureMs = kUsualExposureMs,
    }};
}

const ChipGroup group(Rows);

}
}
