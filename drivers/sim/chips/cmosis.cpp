// CMOSIS CMV2000 and CMV4000: registers of 8 bits on SPI, by register lists and by the command channel. The
// sensor is built in upside down and always sends whole rows.
#include "base/board_types.h"
#include "drivers/sim/chip.h"
#include "drivers/sim/column_table.h"

#include <algorithm>
#include <span>

namespace sim {
namespace {

enum Register : uint32_t
{
    Lines = 1,
    WindowRow = 3,
    WindowHeight = 19,
    SkippedInPair = 35,
    SkippedAfterPair = 37,
    SinglePixels = 39,
    ExposureControl = 41,
    Exposure = 42,
    SecondExposure = 56,
    LaneCode = 72,
    OverheadRows = 73,
    BlackLevel = 100,
    ConverterGain = 103,
    DepthConverter = 111,
    DepthOutput = 112,
    GainControl = 121,
    Temperature = 126,
};

constexpr int kWindows = 8;
constexpr uint32_t kFrameDelay = 0;      // a timer word
constexpr uint32_t kTestImageCode = 131; // in the board's FPGA

constexpr Gains kTint{1 / 1.2475, 1, 1 / 1.3575}; // the library's default gains make up for it

// Boards differ in how they switch the sensor's supplies: by an expander that wants them in this order, or
// all at once.
struct PowerSwitch
{
    uint32_t device;
    uint8_t strap; // what the pins read while nobody drives them; also: all are off
    std::span<const uint8_t> order;
};
constexpr uint8_t kOneByOne[]{0xF2, 0xF3, 0xF7, 0xFF}, kActiveLow[]{0xFB, 0xF9, 0xF8, 0xF0}, kLast[]{0xFF};
constexpr uint32_t kExpander = 0x41, kOtherExpander = 0x24;

PowerSwitch SwitchOf(uint8_t boardType)
{
    switch (boardType) {
    case board::kUsb3KA:
    case board::kUsb3KB:
        return {kExpander, 0xF0, kOneByOne};
    case board::kUsb3KG:
        return {kExpander, 0xF7, kLast};
    case board::kGigEKG:
    case board::kNewGigEKH:
        return {kOtherExpander, 0xFF, kActiveLow};
    default:
        return {0, 0, {}};
    }
}

class Cmv : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        Set(Camera::Spi, Temperature, 0x34);
        Set(Camera::Spi, Temperature + 1, 0x02);
    }

    // The clock comes with the supplies. Without them the sensor forgets everything.
    bool Message(uint16_t number, Buffer message) override
    {
        if (number == kSupplyMessage) {
            m_laneClock = Load<uint8_t>(message, 2) == 1 ? Load<uint16_t>(message, 4) : 0;
            Forget(Camera::Spi);
            PowerUp();
        }
        return false;
    }

    bool Transfer(const Access& access) override
    {
        if (access.device != kExpander && access.device != kOtherExpander)
            return Chip::Transfer(access);
        if (access.device != m_switch.device)
            return false;
        constexpr uint8_t kInputs = 0, kOutputs = 1;
        const bool hasRegisters = access.device == kExpander;
        if (!access.write)
            access.data[0] = hasRegisters && access.address != kInputs ? 0xFF : m_switch.strap;
        else if (!hasRegisters || access.data[0] == kOutputs)
            SwitchPins(access.data.back());
        return true;
    }

    bool Feature(FeatureHeader& header, Buffer parameters, bool write) override
    {
        if (header.group == capability::FixedPatternCorrection)
            m_correction.Feature(parameters, write);
        else if (header.group == capability::TestImages)
            BoardImage(parameters, write);
        else
            return false;
        return true;
    }

    std::optional<Output> Describe(const Situation&) const override
    {
        if (!IsRunning())
            return std::nullopt;
        Output output{.columns = Axis(0, sensor.model->width), .rows = Rows()};
        output.redRow = sensor.model->height - 1; // the first that the sensor sends
        Time(output);
        output.gains = (sensor.colour ? kTint : Gains{}) * Gain();
        output.black = Black();
        output.testImage = TestImage();
        output.alter = [exposed = SecondRows(), corrected = Correction()](const Line& line) {
            exposed(line);
            corrected(line);
        };
        return output;
    }

private:
    int Value(uint32_t address, int bytes = 1) const { return GetLowFirst(Camera::Spi, address, bytes); }

    // ---- Power and link

    void SwitchPins(uint8_t pins)
    {
        if (pins == m_switch.strap)
            m_suppliesOn = 0;
        else if (m_suppliesOn < m_switch.order.size() && pins == m_switch.order[m_suppliesOn])
            ++m_suppliesOn;
    }

    int Bits() const // of a pixel; 0: converter and output don't fit each other
    {
        const int converter = Value(DepthConverter), output = Value(DepthOutput);
        return converter == 1 && output == 0 ? 10 : converter == 0 && output == 2 ? 12 : 0;
    }

    int Lanes() const { return Value(LaneCode) ? 16 >> Value(LaneCode) : 0; }
    double ClockMHz() const { return double(m_laneClock) / Bits(); }

    // The receiver is on, and expects the lanes and bits that the sensor sends.
    bool IsRunning() const
    {
        if (m_suppliesOn < m_switch.order.size() || SuppliesOff() || !m_laneClock || !Bits() || !Lanes())
            return false;
        const uint32_t control = Get(Camera::Fpga, kReceiverControl);
        const uint32_t lanes = Lanes() == 8 ? 0x2000 : Lanes() == 4 ? 0x1000 : 0;
        const uint32_t bits = Bits() == 12 ? 0x200 : 0x100;
        const uint32_t twoAtATime = ClockMHz() * Lanes() > 200 ? 0x10000 : 0;
        return control & 1 && (control & 0x13300) == (lanes | bits | twoAtATime) &&
               Value(SinglePixels) == !sensor.colour;
    }

    // ---- Rows

    Axis Window(int first, int count) const
    {
        const int inPair = Value(SkippedInPair, 2), afterPair = Value(SkippedAfterPair, 2);
        const bool keepsPairs = inPair == 0 && afterPair != 0;
        const int factor = keepsPairs ? afterPair / 2 + 1 : inPair + 1;
        const int top = sensor.model->height - first - count * factor;
        return Axis(top, count * factor).Mirrored().Reduced(factor, keepsPairs ? kInPairs : kSingly);
    }

    Axis Rows() const
    {
        const int lines = Value(Lines, 2);
        Axis rows;
        for (int n = 0; n < 2 * kWindows; n += 2)
            rows = rows + Window(Value(WindowRow + n, 2), Value(WindowHeight + n, 2));
        if (rows.Count() == 0)
            return Window(Value(WindowRow, 2), lines);
        return rows.Count() == lines ? rows : Axis();
    }

    // ---- Light

    double RowMs() const { return 129 / ClockMHz() / 1000; }
    double ExposureMs(uint32_t address) const
    {
        return (Value(address, 3) + 0.43 * Value(OverheadRows)) * RowMs();
    }

    // The board waits after each exposure, but the next frame can't begin before this one is read.
    void Time(Output& output) const
    {
        const double unit = Lanes() == 2 ? 8 : 4, least = (Lanes() == 2 ? 0.5 : 0.125) / ClockMHz();
        const double wait = Get(Camera::TimerWords, kFrameDelay) * unit * RowMs() + least;
        const double readout = 16.0 / Lanes() * Value(Lines, 2) * RowMs();
        const double overhead = (32.0 / Lanes() + Value(OverheadRows)) * RowMs();
        output.exposureMs = ExposureMs(Exposure);
        output.periodMs = std::max(Value(Exposure, 3) * RowMs() + wait, readout) + overhead;
    }

    // The faster the converter runs, the less it needs for the same gain.
    double Gain() const
    {
        const double usual = 64 - ClockMHz() / 3.2;
        return (1 + 0.06 * (Value(ConverterGain) - usual)) * (Value(GainControl) & 1 ? 2 : 1);
    }

    double Black() const
    {
        const int level = Value(BlackLevel, 2), offset = level >= 0x2000 ? level - 0x4000 : level;
        return Bits() == 12 ? (offset + 640) / 4095.0 : (offset + 108) / 1023.0;
    }

    // With two exposures the rows take turns, or pairs of them under color filters.
    std::function<void(const Line&)> SecondRows() const
    {
        if (!(Value(ExposureControl) & 2))
            return [](const Line&) {};
        const int together = sensor.colour ? 2 : 1, last = sensor.model->height - 1;
        return [=, share = ExposureMs(SecondExposure) / ExposureMs(Exposure)](const Line& line) {
            if ((last - line.row) / together % 2 == 1)
                for (uint16_t& sample : line.samples)
                    sample = static_cast<uint16_t>(sample * share);
        };
    }

    // ---- What the board adds

    // An entry is an offset, in 65536ths of white, for a column of the sensor.
    std::function<void(const Line&)> Correction() const
    {
        if (!m_correction.isOn)
            return [](const Line&) {};
        return [table = m_correction.entries](const Line& line) {
            for (size_t x = 0; x < line.samples.size(); ++x) {
                const size_t column = line.columns[x];
                const int offset = column < table.size() ? (table[column] & 0xFFFF) >> (16 - line.bits) : 0;
                line.samples[x] = static_cast<uint16_t>(std::max(line.samples[x] - offset, 0));
            }
        };
    }

    // Of the newer boards: greys that go by the row, beginning with one that the library tells.
    void BoardImage(Buffer parameters, bool write)
    {
        constexpr uint32_t kGreys = 8;
        constexpr size_t kSupported = 8, kState = 20;
        if (!write)
            return Store(parameters, kSupported, kGreys);
        m_greyRow = std::nullopt;
        if (Load<uint32_t>(parameters, 0) == kGreys)
            m_greyRow = static_cast<int>(Load<uint32_t>(parameters, kState));
    }

    std::function<double(int, int)> TestImage() const
    {
        if (m_greyRow)
            return [first = *m_greyRow](int, int y) { return ((first + y + 1024) % 1024) / 1023.0; };
        switch (Get(Camera::Fpga, kTestImageCode)) {
        case 0:
            return {};
        case 1:
            return [](int, int) { return 1.0; };
        case 49:
            return [](int, int) { return 0.0; };
        default:
            return [](int x, int y) { return (x + y) % 256 / 255.0; };
        }
    }

    const PowerSwitch m_switch = SwitchOf(board.type);
    size_t m_suppliesOn = 0;
    int m_laneClock = 0; // MHz
    ColumnTable m_correction;
    std::optional<int> m_greyRow;
};

std::vector<Model> Rows()
{
    const uint32_t boardImages = capability::TestImages | capability::SubsamplingX;
    const std::vector<Board> boards{FastBoard(0x60).With(boardImages | capability::Sequencer),
                                    {0x84},
                                    {.type = 0x60, .fastLink = true},
                                    SlowBoard(0x60),
                                    FastBoard(0x62),
                                    FastBoard(0x64),
                                    {0x8A},
                                    Board{0x8B}.With(boardImages),
                                    {0x8C}};
    std::vector<Model> rows{
        {"cmv2000", {104, 530}, {105}, 2048, 1088, boards, Make<Cmv>},
        {"cmv4000", {106, 532}, {107}, 2048, 2048, boards, Make<Cmv>},
    };
    for (Model& row : rows) {
        row.hasSpi = true;
        row.capabilities |= capability::FixedPatternCorrection;
    }
    return rows;
}

const ChipGroup group(Rows);

}
}
