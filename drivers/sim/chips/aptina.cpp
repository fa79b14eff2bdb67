// The 18-megapixel sensor: registers of 16 bits on the command channel. Boards with an information block of
// status 2 receive its lines by MIPI, as they are; the others by LVDS, and crop them.
#include "base/board_types.h"
#include "drivers/sim/chip.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace sim {
namespace {

// The registers are kept under kBus whichever address the board uses; Transfer translates.
constexpr uint8_t kBus = 0x37, kOtherBus = 0x36;

enum Register : uint32_t
{
    Identification = 0x0000,
    BlackLevel = 0x0008,
    DataFormat = 0x0112,
    ExposureLines = 0x0202,
    PixelDivider = 0x0300,
    SystemDivider = 0x0302,
    PreDivider = 0x0304,
    Multiplier = 0x0306,
    OutputSystemDivider = 0x030A,
    FrameLength = 0x0340,
    LineLength = 0x0342,
    FirstColumn = 0x0344,
    FirstRow = 0x0346,
    LastColumn = 0x0348,
    LastRow = 0x034A,
    OutputWidth = 0x034C,
    OutputHeight = 0x034E,
    TestPattern = 0x0600,
    TestColours = 0x0602, // red, green, blue, green
    FirstLimit = 0x1140,
    ShortestLine = 0x1144,
    LineBlanking = 0x1148,
    FrameBlanking = 0x114A,
    LastLimit = 0x114C,
    Revision = 0x3000,
    Control = 0x301A,
    ReadMode = 0x3040,
    GreenGain = 0x3056,
    BlueGain = 0x3058,
    RedGain = 0x305A,
    OtherGreenGain = 0x305C,
    MasterGain = 0x305E, // writes the others, too
    ClockHalving = 0x3064,
    Temperature = 0x30B2,
    Shutter = 0x3158,
    Link = 0x31AE,
    Defects = 0x31E0,
};

constexpr int kRestart = 0x2, kStream = 0x4, kHold = 0x8000;   // of Control
constexpr int kReverseColumns = 0x4000, kReverseRows = 0x8000; // of ReadMode
constexpr int kRollingStart = 0x2000, kBySoftware = 0x1000;    // of Shutter
constexpr int kCorrectsDefects = 0x0741;

constexpr uint16_t kLaneMessage = 0xA940;
constexpr uint32_t kSoftwareTrigger = 7;
constexpr uint32_t kSkipsFirstPixel = 0x8; // of the capture configuration's extra word

// Of the array, the first pixel of the upright, whole image. A mirrored readout lies two columns further.
constexpr int kImageColumn = 9, kMirroredImageColumn = 7, kImageRow = 8;

constexpr Gains kTint{1 / 1.5, 1, 1 / 1.95}; // the library's default gains make up for it

// Messages bring the power and the clocks, transfers fill the registers, and Describe derives
// window, timing, gains and test image from both for each image. It keeps no result between calls,
// so a changed register shows in the next image. Settings that don't fit together, or don't fit
// the receiver, give no image instead of a distorted one.
class Aptina : public Chip
{
public:
    using Chip::Chip;

    // Also called when the main supply goes off. Control begins without kStream, so no image comes
    // until that bit is written.
    void PowerUp() override
    {
        const std::pair<Register, uint32_t> values[]{
            {Identification, 0x0050}, {ShortestLine, 3600}, {LineBlanking, 144},  {FrameBlanking, 76},
            {Revision, 0x0021},       {Control, 0x0058},    {Temperature, 362},   {ReadMode, 0x0041},
            {FrameLength, 3761},      {LineLength, 5096},   {MasterGain, 0x2001},
        };
        for (const auto& [address, value] : values)
            Set(kBus, address, value);
    }

    // The clock comes with the power. Without that it forgets everything.
    bool Message(uint16_t number, Buffer message) override
    {
        // Byte 3 tells which supplies are meant and byte 2 whether they go on; a message about
        // other supplies changes nothing here.
        if (number == kSupplyMessage && Load<uint8_t>(message, 3) & kMainSupply) {
            const bool on = Load<uint8_t>(message, 2) == 1;
            if (!on) {
                Forget(kBus);
                PowerUp();
            }
            m_isOn = on;
        } else if (number == kClockMessage && Load<uint8_t>(message, 2) == 0) {
            m_boardClock = Load<uint16_t>(message, 4);
        } else if (number == kLaneMessage) {
            m_linkClock = Load<uint32_t>(message, 10);
            m_fillsLines = Load<uint16_t>(message, 28) == 24;
        }
        // The message is only listened to, so the board still gets it.
        return false;
    }

    bool Transfer(const Access& access) override
    {
        if (access.device != kBus && access.device != kOtherBus)
            return Chip::Transfer(access);
        // Without power, or at the address that this board doesn't use, nobody answers on the bus.
        if (!m_isOn || access.device != (board.type == board::kUsb3KG ? kOtherBus : kBus))
            return false;
        Access onChip = access;
        onChip.device = kBus;
        return Chip::Transfer(onChip);
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        if (device != kBus)
            return Chip::Write(device, address, value);
        // The identification and the limits can only be read; writing them is ignored, not
        // refused.
        if (address == Identification || (address >= FirstLimit && address <= LastLimit))
            return;
        // The colours take the value at once, so a colour written afterwards differs from the
        // master until the master is written again.
        if (address == MasterGain) {
            for (const uint32_t colour : {RedGain, GreenGain, BlueGain, OtherGreenGain})
                Set(kBus, colour, value);
        }
        // The restart bit clears itself: 0x005E is kept as 0x005C.
        Set(kBus, address, address == Control ? value & ~kRestart : value);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const int shutter = Value(Shutter);
        // Only boards with block status 1 start all rows together, and only for a trigger and
        // without kRollingStart.
        const bool startsTogether =
            situation.IsTriggered() && board.blockStatus == 1 && !(shutter & kRollingStart);
        const bool bySoftware = TriggerKind(situation.config) == kSoftwareTrigger;
        // Streaming must be on and hold must be off. Asked before the timing is worked out, since
        // the dividers are 0 until they are written.
        if (!m_isOn || (Value(Control) & (kStream | kHold)) != kStream)
            return std::nullopt;
        if (startsTogether && bySoftware != ((shutter & kBySoftware) != 0))
            return std::nullopt; // it waits for the other kind of start

        Output output;
        // Must come before the check of the lengths, which needs the counts of columns and rows as
        // they are after reduction and cutting.
        ReadOut(output, situation);
        // The rate is in MHz, so times 1000 it is pixels per ms: 5096 pixels at 392 MHz take 0.013
        // ms.
        const double lineMs = Value(LineLength) / (PixelRate() * 1000);
        // Line and frame must have room for the blanking. The whole image just fits the values
        // from power-up: 4912 + 144 is 5056 of 5096, and 3684 + 76 is 3760 of 3761.
        const bool isPossible = Value(LineLength) >= output.columns.Count() + Value(LineBlanking) &&
                                Value(FrameLength) >= output.rows.Count() + Value(FrameBlanking);
        if (!isPossible || !IsUnderstood(situation))
            return std::nullopt;

        // An exposure longer than the frame stretches it: with lines of 0.013 ms, 5000 exposure
        // lines give 65 ms, though a frame of 3761 lines takes about 49.
        output.periodMs = std::max(Value(FrameLength), Value(ExposureLines)) * lineMs;
        output.exposureMs = Value(ExposureLines) * lineMs;
        output.gains = kTint * Gains{Gain(RedGain), Gain(GreenGain), Gain(BlueGain)};
        output.black = Value(BlackLevel) / 1023.0;
        output.hidesHotPixels = Value(Defects) == kCorrectsDefects;
        output.testImage = TestImage(output);
        // With 1000 exposure lines, row 500 gets 1.5 times the light, limited to the largest value
        // of its bits, such as 1023 for 10.
        if (startsTogether) // each row goes on collecting light until its turn
            output.alter = [share = 1.0 / Value(ExposureLines)](const Line& line) {
                for (uint16_t& sample : line.samples)
                    sample = static_cast<uint16_t>(
                        std::min(sample * (1 + line.y * share), std::exp2(line.bits) - 1));
            };
        return output;
    }

private:
    int Value(uint32_t address) const { return static_cast<int>(Get(kBus, address)); }
    bool IsOnMipi() const { return board.blockStatus == 2; }
    int Lanes() const { return Value(Link) & 0xF; }
    int Bits() const { return Value(DataFormat) & 0xFF; }

    // In floating point, as a divided clock need not be whole. 24 MHz with divider 3 and
    // multiplier 98 gives 784.
    double Generator() const { return double(m_boardClock) / Value(PreDivider) * Value(Multiplier); } // MHz
    double PixelRate() const
    {
        // Each of the two bits halves the clock. A generator of 784 with dividers 1 and 8, no
        // halving and 4 lanes gives 392.
        const int halvings = (Value(ClockHalving) >> 13 & 1) + (Value(ClockHalving) >> 6 & 1);
        return Generator() / Value(SystemDivider) / Value(PixelDivider) / (1 << halvings) * Lanes();
    }

    void ReadOut(Output& output, const Situation& situation) const
    {
        const int mode = Value(ReadMode);
        const bool mirrored = mode & kReverseColumns;
        const int first = Value(FirstColumn) - (mirrored ? kMirroredImageColumn : kImageColumn);
        const int skipped = !IsOnMipi() && situation.config.aoiMode & kSkipsFirstPixel;
        // The codes 1, 3 and 7 in bits 6 to 8 mean factors 1, 2 and 4. Cutting comes after
        // mirroring, so the skipped pixel is the first one sent, whichever side of the array it is
        // from.
        output.columns = Axis(first, Value(LastColumn) - Value(FirstColumn) + 1)
                             .Reduced(((mode >> 6 & 7) + 1) / 2, kInPairs)
                             .Mirrored(mirrored)
                             .Cut(skipped, Value(OutputWidth));
        output.rows = Axis(Value(FirstRow) - kImageRow, Value(LastRow) - Value(FirstRow) + 1)
                          .Reduced(((mode & 0x1F) + 1) / 2, kInPairs)
                          .Mirrored(mode & kReverseRows)
                          .Cut(0, Value(OutputHeight));
    }

    // The receiver is set up for what comes. On MIPI the lines must be as long as those in memory.
    bool IsUnderstood(const Situation& situation) const
    {
        const double linkClock = Generator() / Value(OutputSystemDivider) / 2;
        if (!IsOnMipi()) {
            // Bit 0 switches the receiver on, bits 4 and 5 hold the speed range, 8 and 9 the
            // depth, and 20 tells of eight lanes. Eight lanes at 300 MHz with 12 bits need
            // 0x100221 in these bits.
            const uint32_t control = Get(Camera::Fpga, kReceiverControl);
            const uint32_t range = linkClock < 125.5 ? 0 : linkClock < 250.5 ? 1 : 2;
            return control & 1 && (control >> 20 & 1) == (Lanes() == 8) && (control >> 4 & 3) == range &&
                   int(control >> 8 & 3) == (Bits() - 8) / 2;
        }
        // Filled lines are rounded up to a multiple of 12 pixels: 1000 become 1008.
        const int unit = m_fillsLines ? 12 : 1, sent = (Value(OutputWidth) + unit - 1) / unit * unit;
        // Samples of more than 8 bits take two bytes, so 2016 bytes are 1008 pixels. A situation
        // without a line length gives 0, which fits any width.
        const int expected = situation.lineBytes / (Bits() > 8 ? 2 : 1);
        return m_linkClock == linkClock && (expected == 0 || expected == sent);
    }

    double Gain(Register address) const
    {
        const int code = Value(address);
        // Bits 0 to 2 are a power of two, 3 to 6 a fine step, and the rest a factor in 64ths.
        // 0x2001 is 1 * 1 * 64 / 64, a gain of 1; 0x2042 is 2 / 0.75, about 2.67.
        return std::exp2((code & 7) - 1) / (1 - (code >> 3 & 0xF) / 32.0) * (code >> 7) / 64;
    }

    std::function<double(int, int)> TestImage(const Output& output) const
    {
        enum
        {
            None,
            OneColour,
            Bars,
            FadingBars,
        };
        const int pattern = Value(TestPattern);
        // An empty function stands for the normal scene.
        if (pattern == None)
            return {};
        std::array<double, 4> colours{};
        for (uint32_t n = 0; n < colours.size(); ++n)
            colours[n] = std::min(Value(TestColours + 2 * n) / 4095.0, 1.0);
        // Captures copies, because the function outlives this call. The colour follows from the
        // place on the array, so it stays right when the readout is mirrored or reduced.
        return [=, columns = output.columns, rows = output.rows](int x, int y) {
            // Red and green, green and blue
            const int colour = (columns[x] & 1) + 2 * (rows[y] & 1);
            // The registers have blue before the second green, the mosaic has it after; hence 2
            // and 3 change places.
            if (pattern == OneColour)
                return colours[colour == 2 ? 3 : colour == 3 ? 2 : colour];
            // Bar 0 has all colours, bar 1 lacks blue and is yellow, and bar 7 has none. Pattern
            // codes other than 0, 1 and 3 give these bars without fading.
            const int bar = x * 8 / columns.Count(); // from white to black
            const bool has[]{!(bar & 2), !(bar & 4), !(bar & 4), !(bar & 1)};
            const double fading = pattern == FadingBars ? 1 - double(y) / rows.Count() : 1;
            // A missing colour rises from 0 at the top towards 0.5 at the bottom when the bars
            // fade, so half-way down it is 0.25.
            return has[colour] ? 1.0 : 0.5 * (1 - fading);
        };
    }

    bool m_isOn = false, m_fillsLines = false;
    uint32_t m_boardClock = 0, m_linkClock = 0; // MHz
};

std::vector<Model> Rows()
{
    // For the boards that receive by LVDS; the two with block status 2 go without these
    // capabilities.
    const auto withFpga = [](const Board& board) { return board.With(capability::Usual); };
    const Board usual = withFpga(FastBoard(0x60)).With(capability::Sequencer),
                large = withFpga(FastBoard(0x64));
    const Board small{.type = 0x62, .blockStatus = 2, .fastLink = true};
    const Board smallWithTrigger{
        .type = 0x60, .blockStatus = 2, .blockFlags = Board::kFastLink, .fastLink = true};
    return {{
        .name = "aptina18m",
        .colourIds = {546, 547},
        .width = 4912,
        .height = 3684,
        // Most are here for each of the sensors.
        .boards = {usual, small, small, large, large, withFpga(FastBoard(0x62)), withFpga(SlowBoard(0x60)),
                   withFpga({0x60}), smallWithTrigger},
        .make = Make<Aptina>,
        .busAddress = kBus,
        .exposureMs = 50,
        .capabilities = 0,
    }};
}

// Its constructor puts it at the head of the list in ChipGroup::first, so the row is found without
// being named elsewhere.
const ChipGroup group(Rows);

}
}
