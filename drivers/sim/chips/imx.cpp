// Sony IMX sensors: registers of 8 bits on the command channel, and a timer in the camera that paces them.
#include "base/board_types.h"
#include "drivers/sim/chip.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace sim {
namespace {

// Two of these words hold less than they mean. With LineClocks at 728 a line takes 740 clocks,
// which is 0.01 ms, and with FrameLines at 1249 an image takes 1250 such lines, so 12.5 ms.
enum TimerWord : uint32_t
{
    FrameLines = 0, // less one
    LineClocks = 1, // less twelve
    ExposedLines = 2,
};

constexpr double kTimerClocksPerMs = 74'000;

constexpr uint32_t kLinkSwitch = 0x1A1; // of the board's receiver, in its FPGA

constexpr uint32_t kRowsReversed = 1, kColumnsReversed = 2; // in each design's mirror register

// Silicon sees less red and blue, by so many times. The library's default gains make up for it.
struct Tint
{
    double red, blue;
};

// What the sensor's generator shows.
enum class Drawing
{
    UprightBars,
    LyingBars,
    Wedge,
    OneRow,
    OneColumn,
    Stripes,
    Chequers,
};

// Where a design has the registers that all have.
struct Layout
{
    // The defaults hold for designs that set nothing else. Fields without a default have to be
    // named in each kLayout, or they stay at address 0.
    uint32_t device = Camera::SensorChip;
    uint32_t standby = 0x200, standbyBits = 0x01;
    uint32_t twelveBits; // in the lowest bit
    uint32_t divider;    // of the link's clock, in two bits: how often it is halved
    uint32_t blackLevel;
    uint32_t testControl, testColumn, testRow, testValue1, testValue2;
    uint32_t testCodeBits = 0xF8;
    // TestImage turns the position of a code in this list into a Drawing, so the order has to be
    // that of the enumeration, in every design that brings its own list.
    std::array<uint32_t, 7> testCodes = {0x08, 0x10, 0x18, 0x20, 0x28, 0x38, 0x40}; // for each Drawing
    int darkColumns = 0, darkRows = 10; // that the generator counts before the image
};

class Imx : public Chip
{
public:
    // The layout is kept by reference and has to outlive the chip. The designs pass their static
    // kLayout.
    Imx(const Socket& socket, const Layout& layout, Tint tint) : Chip(socket), m_at(layout), m_tint(tint) {}

    // It wakes in standby, so Describe yields nothing until the program has cleared these bits.
    void PowerUp() override { Set(m_at.device, m_at.standby, m_at.standbyBits); }

    // Without power it forgets everything.
    bool Message(uint16_t number, Buffer message) override
    {
        // Byte 3 is a mask of supplies and byte 2 their new state. Only switching off the main
        // supply costs the registers.
        if (number == kSupplyMessage && Load<uint8_t>(message, 2) == 0 &&
            Load<uint8_t>(message, 3) & kMainSupply) {
            Forget(m_at.device);
            // This comes after Forget, which would otherwise wipe the values it sets. The call is
            // virtual, so a design that has more to set at power-up gets that back too.
            PowerUp();
        }
        return false;
    }

    std::optional<Output> Describe(const Situation& situation) const final
    {
        // A single standby bit left set is enough to stop the images, and so is a receiver whose
        // settings differ from the sensor's.
        if (Byte(m_at.standby) & m_at.standbyBits || SuppliesOff() & kMainSupply || !IsUnderstood())
            return std::nullopt;

        Output output;
        ReadOut(output, situation);
        output.awaitsAllRows = true;
        const double lineMs = (Timer(LineClocks) + 12) / kTimerClocksPerMs;
        output.periodMs = (Timer(FrameLines) + 1) * lineMs;
        // The shutter line may lie at or behind the end of the frame, which would give no lines or
        // a negative number; one line is the least.
        output.exposureMs = std::max(LinesExposed(), 1) * lineMs;
        // The gains are divided by the tint, so that a library gain of the same size brings the
        // colours level again: a tint of 1.68 leaves red at about 0.6. A mono sensor has only its
        // own gain.
        output.gains = (sensor.colour ? Gains{1 / m_tint.red, 1, 1 / m_tint.blue} : Gains{}) * Gain();
        output.black = Level(m_at.blackLevel);
        // The lowest bit switches the generator on; the code of the drawing is in the bits above
        // it.
        if (Byte(m_at.testControl) & 1)
            output.testImage = TestImage();
        return output;
    }

protected:
    virtual void ReadOut(Output& output, const Situation& situation) const = 0; // its columns and rows
    virtual int Lanes() const = 0;                                              // 0: no valid setting
    virtual int LinesExposed() const = 0;
    virtual double Gain() const = 0;

    uint32_t Byte(uint32_t address) const { return Get(m_at.device, address); }
    int Word(uint32_t address, int bytes = 2) const { return GetLowFirst(m_at.device, address, bytes); }
    int Timer(TimerWord word) const { return Get(Camera::TimerWords, word); }
    // Exposure runs from the shutter line to the end of the frame. With FrameLines at 1249 and a
    // shutter line of 250 that makes 1000 lines.
    int LinesAfter(uint32_t shutterLine) const { return Timer(FrameLines) + 1 - Word(shutterLine, 3); }
    // It is an amplitude, so 20 decibels, or 200 tenths, are a factor of ten. 60 tenths give about
    // 2.
    static double OfTenthsOfDecibel(int tenths) { return std::pow(10, tenths / 200.0); }

private:
    bool HasTwelveBits() const { return Byte(m_at.twelveBits) & 1; }
    // The same number means another brightness in each depth: 60 of 1023 is about as much as 240
    // of 4095.
    double Level(uint32_t address) const { return Word(address) / (HasTwelveBits() ? 4095.0 : 1023.0); }

    // Each setting of the receiver reaches up to a clock.
    int ReceiverRange() const
    {
        // The two bits halve the clock up to three times: 296, 148, 74 or 37 MHz.
        const double linkMHz = 296 >> (Byte(m_at.divider) & 3);
        const bool large = board.type >= board::kNewGigEKH && board.type <= board::kNewGigEKG;
        const auto highest = large ? std::array{162, 250, 325} : std::array{125, 250, 400};
        // The range is the number of limits that the clock exceeds. 148 MHz is above 125 alone and
        // gives 1 on most boards, but 0 on the large ones, whose first limit is 162.
        return int(std::ranges::count_if(highest, [&](int mhz) { return linkMHz > mhz; }));
    }

    // The receiver is on, and expects as many lanes and bits as the sensor sends, and as fast.
    bool IsUnderstood() const
    {
        // Bit 0 switches the receiver on, bits 4 and 5 hold its range, bit 9 stands for twelve
        // bits, and bits 12 and 13 for the lanes. 0x1211 is on, at range 1, with twelve bits and
        // four lanes.
        const uint32_t control = Get(Camera::Fpga, kReceiverControl);
        // This is 2, 4, 8 or 16, so a sensor whose Lanes() is 0 can't match and sends no image.
        const int lanes = 2 << (control >> 12 & 3);
        const bool twelveBits = control & 0x200;
        return control & Get(Camera::Fpga, kLinkSwitch) & 1 && lanes == Lanes() &&
               twelveBits == HasTwelveBits() && int(control >> 4 & 3) == ReceiverRange();
    }

    // The registers are read here, once, and the function returned holds copies. Later writes show
    // only after the next call of Describe.
    std::function<double(int, int)> TestImage() const
    {
        constexpr int barWidth = 128, bars = 8;
        // The mask removes the switch and other bits that are not part of the code. A code that
        // isn't listed gives an empty function.
        const auto code = std::ranges::find(m_at.testCodes, Byte(m_at.testControl) & m_at.testCodeBits);
        if (code == m_at.testCodes.end())
            return {};
        const auto drawing = static_cast<Drawing>(code - m_at.testCodes.begin());
        const double first = Level(m_at.testValue1), second = Level(m_at.testValue2);
        // The generator counts from before the image. With ten dark rows, 110 in the register is
        // row 100 of the image.
        const int column = Word(m_at.testColumn) - m_at.darkColumns, row = Word(m_at.testRow) - m_at.darkRows;
        return [=](int x, int y) {
            switch (drawing) {
            case Drawing::UprightBars:
            case Drawing::LyingBars:
                // Integer division gives the bar, and only the last division is in floating point.
                // Pixel 300 is in bar 2 and has 2/7 of full brightness; after 1024 pixels the bars
                // begin again.
                return (drawing == Drawing::UprightBars ? x : y) / barWidth % bars / (bars - 1.0);
            case Drawing::Wedge:
                return x % 1024 / 1023.0;
            case Drawing::OneRow:
                return y == row ? first : second;
            case Drawing::OneColumn:
                return x == column ? first : second;
            case Drawing::Chequers:
                return (x + y) % 2 == 0 ? first : second;
            // This is Stripes: even columns have the first value and odd ones the second.
            default:
                return x % 2 == 0 ? first : second;
            }
        };
    }

    const Layout& m_at;
    const Tint m_tint;
};

// ---- Global shutter

class GlobalShutter : public Imx
{
protected:
    using Imx::Imx;

    // The values are bits, since Windowed tests them against the switches of a window.
    enum Direction // also the bit of a window that says that it cuts this way
    {
        Columns = 1,
        Rows = 2,
    };

    struct Window
    {
        // Bits above the two of Direction may be set here; Windowed masks them out.
        uint32_t cuts;
        uint32_t address; // of x, y, width and height, in two registers each
    };
    virtual std::vector<Window> Windows() const = 0;

    // Triggered it is exposed for as long as the camera's pulse lasts, else from its shutter line to the end.
    int LinesBy(uint32_t triggerControl, uint32_t shutterLine) const
    {
        return Byte(triggerControl) & 1 ? Timer(ExposedLines) : LinesAfter(shutterLine);
    }

    // What the windows leave in one direction; all, when none of them cuts it. They count reduced pixels, and
    // begin at even ones.
    Axis Windowed(Direction direction, int margin = 0, int factor = 1) const
    {
        Axis axis;
        for (const auto& [cuts, address] : Windows()) {
            // The layout is x, y, width, height in two bytes each, so rows start two registers
            // later and each size is four behind its start.
            const uint32_t start = direction == Columns ? address : address + 2;
            if (cuts & direction)
                axis = axis + Axis(((Word(start) & ~1) - margin) * factor, Word(start + 4) * factor);
        }
        // The size of the model is in pixels of the sensor already and takes neither margin nor
        // factor.
        if (axis.Count() == 0)
            axis = Axis(0, direction == Columns ? sensor.model->width : sensor.model->height);
        // A colour sensor is reduced in pairs, because neighbouring pixels have different colours.
        return axis.Reduced(factor, sensor.colour ? kInPairs : kSingly);
    }

    int Lanes() const override
    {
        constexpr uint32_t kLaneMode = 0x21C;
        const uint32_t mode = Byte(kLaneMode) >> 4;
        // The codes don't follow the number of lanes. An unknown one gives 0, which no receiver
        // setting equals.
        return mode == 4 ? 2 : mode == 3 ? 4 : mode == 1 ? 8 : 0;
    }

    double Gain() const override
    {
        constexpr uint32_t kAnalogGain = 0x402, kDigitalGain = 0x404;
        // Adding decibels multiplies the gains: 120 and 60 tenths make 18 decibels, about 7.9
        // times.
        return OfTenthsOfDecibel(Word(kAnalogGain) + Word(kDigitalGain));
    }
};

// Each window of this design carries its own switches, and its readout neither reduces nor
// mirrors.
class Generation1 : public GlobalShutter
{
public:
    explicit Generation1(const Socket& socket) : GlobalShutter(socket, kLayout, {1.68, 2.03}) {}

private:
    static constexpr Layout kLayout{
        .twelveBits = 0x214,
        .divider = 0x221,
        .blackLevel = 0x458,
        .testControl = 0x43D,
        .testColumn = 0x43E,
        .testRow = 0x440,
        .testValue1 = 0x447,
        .testValue2 = 0x449,
    };

    std::vector<Window> Windows() const override
    {
        constexpr uint32_t kFirst = 0x300, kEach = 9, kCount = 4;
        std::vector<Window> windows;
        // A window takes nine registers: one for its switches, then the eight that Window::address
        // points to. They begin at 0x300, 0x309, 0x312 and 0x31B.
        for (uint32_t address = kFirst; address < kFirst + kCount * kEach; address += kEach)
            windows.push_back({Byte(address), address + 1});
        return windows;
    }

    int LinesExposed() const override
    {
        constexpr uint32_t kTriggerControl = 0x213, kShutterLine = 0x29A;
        return LinesBy(kTriggerControl, kShutterLine);
    }

    void ReadOut(Output& output, const Situation&) const override
    {
        output.columns = Windowed(Columns);
        output.rows = Windowed(Rows);
    }
};

// This design adds reduction, mirroring and a margin before the image, and has the switches of all
// its windows in one word.
class Generation2 : public GlobalShutter
{
public:
    Generation2(const Socket& socket, uint32_t number, Tint tint)
        : GlobalShutter(socket, kLayout, tint), m_number(number)
    {
    }

    void PowerUp() override
    {
        Imx::PowerUp();
        // The number stands above six bits and has to stay below 512 to leave the top bit for
        // mono. For 264 that is 0x4200 in colour and 0xC200 in mono, stored low byte first.
        const uint32_t identification = (sensor.colour ? 0 : 0x8000) | m_number << 6;
        Set(Camera::SensorChip, kIdentification, identification & 0xFF);
        Set(Camera::SensorChip, kIdentification + 1, identification >> 8);
    }

private:
    static constexpr uint32_t kReadoutMode = 0x20D, kMirror = 0x20E, kIdentification = 0x348;
    static constexpr uint32_t kSkipsRows = 0x01, kBinsRows = 0x02, kSkipsColumns = 0x10, kBinsColumns = 0x20;
    // Both the layout's test column and the windows are corrected by this, so that they refer to
    // the same first column.
    static constexpr int kMargin = 4; // columns before the image
    static constexpr Layout kLayout{
        .twelveBits = 0x20C,
        .divider = 0x21B,
        .blackLevel = 0x454,
        .testControl = 0x438,
        .testColumn = 0x439,
        .testRow = 0x43C,
        .testValue1 = 0x444,
        .testValue2 = 0x446,
        .darkColumns = kMargin,
    };

    std::vector<Window> Windows() const override
    {
        constexpr uint32_t kSwitches = 0x500, kFirst = 0x510, kEach = 8, kCount = 8;
        std::vector<Window> windows;
        // Each window has two bits, the lower one for columns. With 0x000B the first window cuts
        // both ways and the second only rows. Bits of later windows remain above and do no harm.
        for (uint32_t n = 0; n < kCount; ++n)
            windows.push_back({uint32_t(Word(kSwitches)) >> 2 * n, kFirst + n * kEach});
        return windows;
    }

    int LinesExposed() const override
    {
        constexpr uint32_t kTriggerControl = 0x20B, kShutterLine = 0x28D;
        return LinesBy(kTriggerControl, kShutterLine);
    }

    void ReadOut(Output& output, const Situation& situation) const override
    {
        const uint32_t mode = Byte(kReadoutMode);
        // Such a board keeps the margin in its picture, so a window at 4 stays at 4; with other
        // boards it begins at column 0.
        const bool boardShowsMargin = board.blockStatus == 2;
        // Skipping and binning both halve the columns and are treated alike here; setting both
        // bits doesn't halve them twice.
        output.columns =
            Windowed(Columns, boardShowsMargin ? 0 : kMargin, mode & (kSkipsColumns | kBinsColumns) ? 2 : 1)
                .Mirrored(Byte(kMirror) & kColumnsReversed);
        output.rows = Windowed(Rows, 0, mode & (kSkipsRows | kBinsRows) ? 2 : 1)
                          .Mirrored(Byte(kMirror) & kRowsReversed);

        // A board that cuts off the margin and is told of reversed columns starts one later, which keeps the
        // order of the colours.
        constexpr uint32_t kToldOfMirror = 8;
        if (!boardShowsMargin && situation.config.aoiMode & kToldOfMirror)
            output.columns = output.columns.Cut(1, output.columns.Count());
    }

    const uint32_t m_number;
};

// ---- Rolling shutter. When they mirror, they start three columns further or earlier, and so keep the order
// of the colours.

class RollingShutter : public Imx
{
protected:
    using Imx::Imx;

    double Boosted(bool boost, double gain) const { return boost ? 2 * gain : gain; }
};

class Imx178 : public RollingShutter
{
public:
    explicit Imx178(const Socket& socket) : RollingShutter(socket, kLayout, {1.97, 1.93}) {}

private:
    enum Register : uint32_t
    {
        LaneMode = 0x3004,
        Mirror = 0x300F,
        GainBoost = 0x301B,
        AnalogGain = 0x301F, // tenths of a decibel
        ShutterLine = 0x3034,
        OutputMode = 0x3059,
        WindowX = 0x319C,
        WindowWidth = 0x319E,
        WindowY = 0x31A0,
        WindowHeight = 0x31A2,
    };
    // They count in the height register and in the rows of the test generator, so kLayout and
    // ReadOut both allow for them.
    static constexpr int kDummyRows = 2; // of the window's height, which carry no image
    static constexpr Layout kLayout{
        .device = 0x1A,
        .standby = 0x3000,
        .standbyBits = 0x07,
        .twelveBits = 0x300D,
        .divider = 0x3101,
        .blackLevel = 0x3015,
        .testControl = 0x3099,
        .testColumn = 0x309A,
        .testRow = 0x309C,
        .testValue1 = 0x30A3,
        .testValue2 = 0x30A5,
        .darkRows = 10 + kDummyRows,
    };

    void ReadOut(Output& output, const Situation&) const override
    {
        // Mirrored, it counts from elsewhere, and the rows from the window's end.
        const bool leftRight = Byte(Mirror) & kColumnsReversed, upDown = Byte(Mirror) & kRowsReversed;
        // Four for the other origin, less the three columns of the shift: mirrored, 104 in the
        // register starts at column 103.
        const int left = Word(WindowX) - (leftRight ? 4 - 3 : 0);
        // Mirrored, the register names the last row, from an origin of 2018. With a height of
        // 1082, a value of 3199 gives 3199 - 2018 - 1081 = 100 as the top.
        const int top = Word(WindowY) - (upDown ? 2018 + Word(WindowHeight) - 1 : 0);
        output.columns = Axis(left, Word(WindowWidth)).Mirrored(leftRight);
        output.rows = Axis(top, Word(WindowHeight) - kDummyRows).Mirrored(upDown);
    }

    int Lanes() const override
    {
        const uint32_t mode = Byte(LaneMode) & 0x0F;
        // The lane mode is set in two registers, and unless they agree there is no valid setting
        // and so no image.
        return mode != (Byte(OutputMode) >> 4 & 7) ? 0 : mode == 3 ? 4 : mode == 1 ? 8 : 0;
    }
    int LinesExposed() const override { return LinesAfter(ShutterLine); }
    // Any bit in the boost register doubles the gain.
    double Gain() const override { return Boosted(Byte(GainBoost), OfTenthsOfDecibel(Word(AnalogGain))); }
};

class Imx290 : public RollingShutter
{
public:
    explicit Imx290(const Socket& socket) : RollingShutter(socket, kLayout, {1.65, 2.06}) {}

private:
    enum Register : uint32_t
    {
        Mirror = 0x207,
        // The divider of the link's clock has the two lowest bits of this same register, so a
        // write for one of them has to keep the other.
        Speed = 0x209,      // with the gain boost
        AnalogGain = 0x214, // steps of 0.3 decibel
        ShutterLine = 0x220,
        WindowY = 0x23C,
        WindowHeight = 0x23E,
        WindowX = 0x240,
        WindowWidth = 0x242,
        LaneMode = 0x246,
    };
    static constexpr Layout kLayout{
        .twelveBits = 0x205,
        .divider = 0x209,
        .blackLevel = 0x20A,
        .testControl = 0x28C,
        .testColumn = 0x288,
        .testRow = 0x28A,
        .testValue1 = 0x292,
        .testValue2 = 0x294,
        .testCodeBits = 0xF0,
        .testCodes = {0x10, 0x20, 0x50, 0x90, 0xA0, 0xC0, 0xD0},
    };

    void ReadOut(Output& output, const Situation&) const override
    {
        const bool leftRight = Byte(Mirror) & kColumnsReversed;
        // Only the columns move by three when mirrored; the rows keep their start.
        output.columns = Axis(Word(WindowX) - (leftRight ? 3 : 0), Word(WindowWidth)).Mirrored(leftRight);
        output.rows = Axis(Word(WindowY), Word(WindowHeight)).Mirrored(Byte(Mirror) & kRowsReversed);
    }

    int Lanes() const override
    {
        const uint32_t mode = Byte(LaneMode) >> 4;
        // 0xD, 0xE and 0xF stand for 2, 4 and 8 lanes, and anything lower is invalid.
        return mode >= 0xD ? 2 << (mode - 0xD) : 0;
    }
    // This design exposes one line less than its shutter line suggests. Describe still makes it at
    // least one.
    int LinesExposed() const override { return LinesAfter(ShutterLine) - 1; }
    double Gain() const override
    {
        // A step is three tenths of a decibel: 20 steps are 6 decibels, about 2 times, or 4 with
        // the boost.
        return Boosted(Byte(Speed) & 0x10, OfTenthsOfDecibel(3 * Byte(AnalogGain)));
    }
};

// ---- Rows

constexpr Tint kTint250{1.76, 2.32}, kTint253{1.6, 2.4}, kTint273{1.48, 2.36};

// Number and tint are bound at compile time, so that what remains is a function of the socket
// alone, as a row needs it. The tint is a reference parameter and needs a constant with static
// storage.
template <uint32_t Number, const Tint& Filter>
std::unique_ptr<Chip> MakeGeneration2(const Socket& socket)
{
    return std::make_unique<Generation2>(socket, Number, Filter);
}

std::vector<Model> Rows()
{
    constexpr uint32_t reduces = capability::Binning | capability::Subsampling;
    // These are boards that several rows share; a change here reaches every model whose list
    // contains them.
    const Board full = FastBoard(0x60).With(reduces | capability::Sequencer);
    const Board largeGige = Board{0x8B}.With(reduces | capability::Sequencer);
    const Board compact{.type = 0x62, .blockStatus = 2, .fastLink = true}; // crops by itself

    const std::vector<Board> each{
        {0x60},
        {0x84},
        FastBoard(0x60),
        SlowBoard(0x60).With(reduces),
        FastBoard(0x62),
        FastBoard(0x64).With(reduces),
        Board{0x8A}.With(reduces),
        {0x8B},
        Board{0x8C}.With(reduces),
    };
    const std::vector<Board> usual{full, largeGige, SlowBoard(0x60), {0x84}};
    const std::vector<Board> compactToo{full,   largeGige, SlowBoard(0x64),
                                        {0x8C}, compact,   compact}; // the last for mono and for colour

    // The colour model takes the identifier after the mono one, so a new row needs two free
    // numbers in succession.
    const auto row = [](const char* name, uint16_t monoId, int width, int height,
                        const std::vector<Board>& boards, decltype(Model::make) make,
                        double exposureMs = 40) {
        return Model{.name = name,
                     .monoIds = {monoId},
                     .colourIds = {uint16_t(monoId + 1)},
                     .width = width,
                     .height = height,
                     .boards = boards,
                     .make = make,
                     .exposureMs = exposureMs};
    };
    return {
        row("imx174", 538, 1936, 1216, usual, Make<Generation1>, 20), // at first it sends 50 images a second
        row("imx249", 550, 1936, 1216, each, Make<Generation1>),
        row("imx250", 560, 2456, 2054, usual, MakeGeneration2<250, kTint250>),
        row("imx252", 570, 2056, 1542, usual, MakeGeneration2<252, kTint250>),
        row("imx253", 578, 4104, 3006, usual, MakeGeneration2<253, kTint253>),
        row("imx255", 576, 4104, 2174, usual, MakeGeneration2<255, kTint253>),
        row("imx264", 562, 2456, 2054, usual, MakeGeneration2<264, kTint250>),
        row("imx265", 568, 2056, 1542, compactToo, MakeGeneration2<265, kTint250>),
        row("imx267", 574, 4104, 2174, usual, MakeGeneration2<267, kTint253>),
        row("imx304", 580, 4104, 3006, usual, MakeGeneration2<304, kTint253>),
        row("imx273", 582, 1448, 1086, compactToo, MakeGeneration2<273, kTint273>),
        row("imx287", 592, 720, 540, compactToo, MakeGeneration2<287, kTint273>),
        row("imx178", 566, 3088, 2076, compactToo, Make<Imx178>),
        row("imx290", 564, 1936, 1096, compactToo, Make<Imx290>),
    };
}

// No other code here names this object. Its constructor receives the table, so it has to stay.
const ChipGroup group(Rows);

}
}
