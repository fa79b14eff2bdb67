// ON Semiconductor PYTHON sensors: registers of 16 bits on the command channel. With a trigger a timer in the
// camera exposes them, and the camera corrects the pattern of their columns by a table.
#include "drivers/sim/chips/python.h"

#include "base/board_types.h"
#include "drivers/sim/chip.h"
#include "drivers/sim/column_table.h"

#include <algorithm>
#include <array>
#include <map>

namespace sim {
namespace {

// Works out the images of a family of sensors together with the camera around them: its supply,
// trigger timer, receiver and column correction. Messages, features and register writes leave the
// state from which Describe builds an image. It asks in turn whether the sensor runs, which
// windows it reads and whether the receiver expects just that, and only then adds times, gains,
// response and correction. The link's clock, taken from the supply message, underlies both the
// timing and the tests of the receiver. One class serves five models, which differ by their Size.
enum Register : uint32_t
{
    Variant = 1,
    ChipConfiguration = 2,
    AnalogReset = 10,
    ClockGenerator = 32,
    LogicEnable = 34,
    ColumnPower = 40,
    KneeLevels = 41,
    FrontEndPower = 48,
    BiasPower = 64,
    LvdsPower = 112,
    TrainingWord = 126,
    BlackTarget = 128,
    BlackControl = 129,
    TestControl = 144,
    TestLowBytes = 146,
    TestHighBits = 150,
    Sequencer = 192,
    Integration = 194,
    ActiveWindows = 195,
    TimeUnit = 199,
    FrameLength = 200,
    Exposure = 201,
    AfterKnees = 202,
    AnalogGain = 204,
    DigitalGain = 205,
    FirstWindow = 256,
    Program = 384,
};

enum TimerWord : uint32_t
{
    Exposed = 0,
    AfterExposure = 1,
    ToKnees = 2, // and 4
    Prescaler = 6,
};

constexpr uint32_t kReceiverWidth = 0x126; // in the board's FPGA

constexpr Gains kTint{1 / 1.16, 1, 1 / 1.64}; // the library's default gains make up for it

// What sets the models apart. Columns of a window count in units of the kernel, except that a size
// with one lane has its own layout of window registers.
struct Size
{
    uint32_t variant;
    int kernel, lanes, windows;
    int closingPeriods; // of the clock, at the end of each exposure
};

struct Window
{
    int left, columns, top, rows;
};

class Python : public Chip
{
public:
    Python(const Socket& socket, const Size& size) : Chip(socket), m_size(size) {}

    // The reset register starts with a value other than 0, and IsRunning wants 0, so there is no
    // image until the driver clears it.
    void PowerUp() override
    {
        Set(Camera::SensorChip, Variant, m_size.variant);
        Set(Camera::SensorChip, AnalogReset, 0x999);
    }

    // The clock comes with the power. Without that it forgets everything.
    bool Message(uint16_t number, Buffer message) override
    {
        if (number == kSupplyMessage && Load<uint8_t>(message, 3) & kMainSupply) {
            // The clock counts only if byte 2 is 1: a word of 31 then gives (31 + 5) * 10 = 360
            // MHz. Otherwise it is 0, which IsRunning takes for no clock.
            m_lvdsClock = Load<uint8_t>(message, 2) == 1 ? (Load<uint16_t>(message, 4) + 5) * 10 : 0;
            // Registers written before this message are lost, so the driver has to switch the
            // supply first and set up the sensor after it. PowerUp then puts the variant back.
            Forget(Camera::SensorChip);
            PowerUp();
        }
        return false;
    }

    bool Feature(FeatureHeader& header, Buffer parameters, bool write) override
    {
        if (header.group == capability::CropY && write) // these boards can only keep one line of a window
            m_keepsOneLine = Load<uint16_t>(parameters, 2) == 1;
        else if (header.group == capability::FixedPatternCorrection)
            m_correction.Feature(parameters, write);
        else
            return false;
        return true;
    }

    std::optional<Output> Describe(const Situation&) const override
    {
        Output output;
        // The order matters: ReadOut fills in the columns that IsUnderstood compares with the
        // receiver's width.
        if (!IsRunning() || !ReadOut(output) || !IsUnderstood(output))
            return std::nullopt;
        Time(output);
        output.awaitsAllRows = true;
        output.gains = (sensor.colour ? kTint : Gains{}) * Gain() * Lamp();
        output.black = Black();
        output.response = Response();
        output.testImage = TestImage();
        // The pattern repeats after two kernels: with a kernel of 8, columns 0 and 16 get the same
        // offset. At a strength of 0 no function is set.
        if (const double strength = Get(python::kBench, python::PatternPercent) / 100.0; strength != 0)
            output.columnOffset = [strength, period = 2 * m_size.kernel](int column) {
                return strength * ColumnPatternValue(column % period);
            };
        if (m_correction.isOn)
            output.alter = Correction();
        return output;
    }

private:
    int Word(uint32_t address) const { return Get(Camera::SensorChip, address); }
    double Timer(uint32_t word) const { return Get(Camera::TimerWords, word); }
    // Both bits have to be set. The register decides here, and Describe leaves its situation
    // aside.
    bool IsTriggered() const { return (Word(Sequencer) & 0x30) == 0x30; }
    bool HasEightBits() const { return Word(ClockGenerator) & 0x8; }
    double Lamp() const { return std::max(Get(python::kBench, python::LampFactor), 1u); }

    // The registers are compared with exact values, so a power-up that stops halfway or sets
    // further bits gives no image. The last condition is that the sequencer itself is switched on.
    bool IsRunning() const
    {
        const bool powered = Word(ColumnPower) == 3 && Word(FrontEndPower) == 1 && Word(BiasPower) == 1 &&
                             Word(LvdsPower) == 7 && Word(AnalogReset) == 0;
        const bool clocked = m_lvdsClock != 0 && (Word(ClockGenerator) & 7) == 3 && Word(LogicEnable) == 1;
        return powered && clocked && Word(Program) == 0xC800 && Word(Sequencer) & 1;
    }

    // Each step of the code halves the lanes, down to one: 8 lanes with code 1 leave 4.
    int Lanes() const { return std::max(m_size.lanes >> (Word(ClockGenerator) >> 4 & 3), 1); }

    // The receiver is on, and expects the lanes, bits and columns that the sensor sends.
    bool IsUnderstood(const Output& output) const
    {
        const uint32_t control = Get(Camera::Fpga, kReceiverControl);
        // The receiver holds the lanes as a power of two, so code 2 stands for 4. Its bit 8 is
        // clear for eight bits and set for ten, the opposite of the sensor's bit.
        const bool sameFormat = 1 << (control >> 12 & 3) == Lanes() && !(control & 0x100) == HasEightBits();
        const uint32_t line = Get(Camera::Fpga, kReceiverWidth);
        // Halving turns 1, 2 or 4 pixels at a time into the codes 0, 1 and 2. All parts have to
        // agree, or the image does not arrive at all.
        return control & 1 && sameFormat && Word(TrainingWord) == 0x3A6 && HasRightBand() &&
               int(control >> 16 & 3) == PixelsAtATime() / 2 && int(line & 0xF) == LineFormat() &&
               int(line >> 16) == output.columns.Count();
    }

    // The sensor has to be told how fast its link is.
    bool HasRightBand() const
    {
        const int told = Word(ClockGenerator) >> 12 & 3;
        if (m_size.lanes == 1)
            return told == 0;
        // A clock of 360 MHz has to be told as 2, one of 380 or more as 3.
        return told == (m_lvdsClock >= 380 ? 3 : m_lvdsClock >= 250 ? 2 : m_lvdsClock >= 200 ? 1 : 0);
    }

    int PixelsAtATime() const // that the board has to take
    {
        // A sample of ten bits takes five clocks on a lane, one of eight takes four. So 4 lanes at
        // 360 MHz with ten bits bring 288 million pixels a second, which the board takes two at a
        // time.
        const int clock = Lanes() * m_lvdsClock / (HasEightBits() ? 4 : 5);
        const bool isNewerGigE = board.type == board::kNewGigEKA || board.type == board::kNewGigEKG;
        return clock > 400 ? 4 : clock > (isNewerGigE ? 131 : 200) ? 2 : 1;
    }

    int LineFormat() const // the order in which the columns come
    {
        const int order = m_size.kernel == 16 ? 8 : m_size.kernel == 8 ? 4 : 0;
        const bool halved = IsReduced(0x400, 0x1000);
        // For example a kernel of 16, halved and in colour, gives 8 + 1 + 2 = 11.
        return order | (halved ? 1 : 0) | (halved && sensor.colour ? 2 : 0);
    }

    // ---- Pixels

    Window WindowAt(int index) const
    {
        // The low byte is the first unit and the high byte the last, both included: 0x9F00 in
        // units of 8 means 1280 columns from 0.
        const auto band = [](int word, int unit) {
            return std::pair((word & 0xFF) * unit, ((word >> 8) - (word & 0xFF) + 1) * unit);
        };
        if (m_size.lanes == 1) { // the 480 counts both ways in fours
            const auto [left, columns] = band(Word(FirstWindow + 2 * index), 4);
            const auto [top, rows] = band(Word(FirstWindow + 2 * index + 1), 4);
            return {left, columns, top, rows};
        }
        // Here a window has three registers: its columns, its first row and its last row. Rows
        // count singly, and m_keepsOneLine overrides the last one.
        const uint32_t first = FirstWindow + 3 * index;
        const auto [left, columns] = band(Word(first), m_size.kernel);
        return {left, columns, Word(first + 1), m_keepsOneLine ? 1 : Word(first + 2) - Word(first + 1) + 1};
    }

    // False: the windows leave holes in their grid, so that the lines differ in length.
    bool ReadOut(Output& output) const
    {
        // Keyed by where they begin, so windows that share a left or top edge count as one band.
        std::map<int, int> columns, rows;
        size_t windows = 0;
        for (int index = 0; index < m_size.windows; ++index) {
            if (!(Word(ActiveWindows) >> index & 1))
                continue;
            const Window window = WindowAt(index);
            columns[window.left] = window.columns;
            rows[window.top] = window.rows;
            ++windows;
        }
        output.columns = Joined(columns, 0x400, 0x1000);
        output.rows = Joined(rows, 0x800, 0x2000);
        // A full grid has a window for each pair of bands: two lefts and two tops need four
        // windows, and three leave a hole. No window at all is refused too.
        return windows != 0 && windows == columns.size() * rows.size();
    }

    // Each way needs its bit in both registers. Skipping and binning together still only halve
    // once.
    bool IsReduced(int skipBit, int binBit) const
    {
        const bool skips = Word(Sequencer) & 0x80 && Word(Integration) & skipBit;
        const bool bins = Word(Sequencer) & 0x100 && Word(Integration) & binBit;
        return skips || bins;
    }

    Axis Joined(const std::map<int, int>& bands, int skipBit, int binBit) const
    {
        Axis axis;
        // The map goes by position, so the bands join in the order of the sensor, however the
        // windows are numbered.
        for (const auto& [first, count] : bands)
            axis = axis + Axis(first, count);
        return axis.Reduced(IsReduced(skipBit, binBit) ? 2 : 1,
                            Word(ChipConfiguration) & 1 ? kInPairs : kSingly);
    }

    // ---- Light

    bool HasKneeProgram() const { return Word(Program + 1) != 0xFB1F; }

    void Time(Output& output) const
    {
        // One period in ms: five clocks at 360 MHz are about 13.9 ns with all lanes in use, and
        // twice that with half of them.
        const double period = (HasEightBits() ? 4.0 : 5.0) * (m_size.lanes / Lanes()) / m_lvdsClock / 1000;
        const double closing = (HasKneeProgram() ? 800 : m_size.closingPeriods) * period;
        if (IsTriggered()) {
            // The prescaler divided by 1000 is one count in ms, so 100 makes counts of 0.1 ms. The
            // exposure here comes from the timer and not from the sensor's own registers.
            const double count = Timer(Prescaler) / 1000;
            output.exposureMs = Timer(Exposed) * count + 2000 * period;
            output.periodMs = (Timer(Exposed) + Timer(AfterExposure)) * count + closing;
            return;
        }
        // At 360 MHz and ten bits a unit of 720 periods lasts 0.01 ms. An exposure of 1000 units
        // is then 10 ms, plus 3100 - 612 periods without knees on the smaller sizes: about 10.035
        // ms.
        const double unit = Word(TimeUnit) * period;
        const int unitsBetweenFrames = m_size.kernel == 16 ? 8 : 0;
        output.exposureMs = Word(Exposure) * unit + closing - 612 * period;
        output.periodMs = (Word(FrameLength) + unitsBetweenFrames) * unit + closing;
    }

    double Gain() const
    {
        constexpr std::array kOfColumnCode{0.0, 2.0, 4.0, 1.33, 0.0, 1.57, 2.67, 1.14}; // and 15 is 1
        // Bits 5 to 8 choose the column gain and the five below them the first stage. So 0x21
        // gives 2 * 1.98 while shortLines is false, and a DigitalGain of 128 leaves that as it is.
        const int column = Word(AnalogGain) >> 5 & 0xF, first = Word(AnalogGain) & 0x1F;
        const bool shortLines = (Word(Sequencer) & 0xC) == 0xC;
        const bool doubles = first == (shortLines ? 4 : 1);
        return (column < 8 ? kOfColumnCode[column] : 1) * (doubles ? 1.98 : 1) * Word(DigitalGain) / 128;
    }

    double Black() const
    {
        // Bit 0 hands the level to the target register. Without it bits 1 to 9 are an offset and
        // bit 10 its sign: 0x40A gives -5/1023.
        const int control = Word(BlackControl), offset = control >> 1 & 0x1FF;
        return (control & 1 ? Word(BlackTarget) & 0xFF : control & 0x400 ? -offset : offset) / 1023.0;
    }

    // At each knee the pixels that are brighter than its level are drained to it.
    std::function<double(double)> Response() const
    {
        struct Knee
        {
            double time, level;
        };
        std::vector<Knee> knees;
        // Stops at the first knee that is off, so the second one counts only together with the
        // first.
        for (int n = 0; n < 2 && HasKneeProgram() && Word(Integration) >> n & 1; ++n) {
            // Times are shares of the exposure. The sensor's registers hold what is left after a
            // knee, hence the difference: 100 of 1000 puts it at 0.9. The timer holds the time up
            // to the knee and needs none.
            const double time = IsTriggered() ? Timer(ToKnees + 2 * n) / Timer(Exposed)
                                              : 1 - double(Word(AfterKnees + n)) / Word(Exposure);
            // Higher codes drain deeper: 15 gives a level of 0.34, 10 gives 0.82 and 0 gives 1.78.
            knees.push_back({time, 0.34 + (15 - (Word(KneeLevels) >> 4 * n & 0xF)) * 0.096});
        }
        if (knees.empty())
            return {};
        // With one knee at 0.9 and level 0.82, a light of 0.5 stays 0.5. A light of 2 is held at
        // 0.82 and gains 0.2 in the rest of the time: 1.02 instead of 2.
        return [knees](double light) {
            double level = 0, time = 0;
            for (const Knee& knee : knees) {
                level = std::min(level + light * (knee.time - time), knee.level);
                time = knee.time;
            }
            return level + light * (1 - time);
        };
    }

    std::function<double(int, int)> TestImage() const
    {
        if ((Word(TestControl) & 9) != 9)
            return {};
        std::vector<double> levels;
        for (int lane = 0; lane < m_size.lanes; ++lane) {
            // Two lanes share a register of low bytes, and each has two bits in TestHighBits. Lane
            // 3 takes the upper byte of register 147 and bits 6 and 7 of 150. A size with one lane
            // has its whole level in TestControl.
            const int low = Word(TestLowBytes + lane / 2) >> lane % 2 * 8 & 0xFF;
            const int high = Word(TestHighBits) >> 2 * lane & 3;
            levels.push_back((m_size.lanes == 1 ? Word(TestControl) >> 4 : high << 8 | low) / 1023.0);
        }
        return [levels](int x, int) { return levels[x % levels.size()]; };
    }

    // ---- The camera's correction: a gain and an offset for each column of the image

    std::function<void(const Line&)> Correction() const
    {
        return [table = m_correction.entries](const Line& line) {
            const double white = (1 << line.bits) - 1;
            // Columns beyond the end of the table stay as they are.
            for (size_t x = 0; x < std::min(line.samples.size(), table.size()); ++x) {
                // The low 18 bits are the gain, where 0x10000 is 1. The bits above are the offset
                // in sixteenths of a step of 12 bits: 160 means 10 of 4096, or 2.5 in samples of
                // ten bits.
                const double gain = (table[x] & 0x3FFFF) / 65536.0, offset = (table[x] >> 18) / 16.0 / 4096;
                const double sample = gain * (line.samples[x] - offset * (white + 1));
                // Half a step is added because the conversion cuts off fractions. The limits keep
                // the result within the line's bits.
                line.samples[x] = static_cast<uint16_t>(std::clamp(sample + 0.5, 0.0, white));
            }
        };
    }

    // Only a reference, so the Size has to outlive the chip. The constants passed by MakePython
    // last as long as the program.
    const Size& m_size;
    int m_lvdsClock = 0; // MHz
    bool m_keepsOneLine = false;
    ColumnTable m_correction;
};

// ---- Rows

constexpr Size k480{0x300, 2, 1, 4, 3100}, k500{0x200, 8, 4, 8, 3100}, k1300{0, 8, 4, 8, 3100};
constexpr Size k2000{0x100, 16, 8, 16, 3500}, k5000{0, 16, 8, 16, 3500};

// The Size is a template argument so that each model gets a function of its own that needs nothing
// but the socket.
template <const Size& Which>
std::unique_ptr<Chip> MakePython(const Socket& socket)
{
    return std::make_unique<Python>(socket, Which);
}

std::vector<Model> Rows()
{
    Board full = FastBoard(0x60).With(capability::Sequencer);
    // Set on this one entry only; the other boards in the list go without it.
    full.blockFlags |= Board::kCalibrates;
    const std::vector<Board> boards{full, {0x8B}, SlowBoard(0x60), FastBoard(0x62), {0x8A}, {0x40}};

    std::vector<Model> rows{
        {"python480", {572}, {573}, 808, 608, boards, MakePython<k480>},
        {"python500", {554}, {555}, 800, 600, boards, MakePython<k500>},
        {"python1300", {542, 544}, {543}, 1280, 1024, boards, MakePython<k1300>},
        {"python2000", {556, 586}, {557, 587}, 1920, 1200, boards, MakePython<k2000>},
        {"python5000", {558, 584}, {559, 585}, 2592, 2048, boards, MakePython<k5000>},
    };
    for (Model& row : rows) {
        // Up to 1280 columns, so for the first three models, it is 20 ms, and 40 ms for the two
        // larger ones.
        row.exposureMs = row.width <= 1280 ? 20 : 40; // as long as their usual frames
        row.capabilities |= capability::FixedPatternCorrection;
    }
    return rows;
}

const ChipGroup group(Rows);

}
}
