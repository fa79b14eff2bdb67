// The e2v sensors EV76C560 and EV76C570, and the board that carries two EV76C560 side by side.
//
// Pixels pass the window, the scaler, the defect correction, which uses up two at each edge, and the binning.
#include "base/board_types.h"
#include "drivers/sim/chip.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

namespace sim {
namespace {

// Turns register contents into the image that the sensor would send: place, timing, levels and
// test pattern. Write stores what the host sets. Describe first asks Runs whether the sensor is
// clocked and started, because the times divide by the clock. Up to four areas, each with a
// window, exposure and gain, can take turns: m_area says whose turn it is, ImageSent moves it on
// and a write to Readout sets it back. On the board with two sensors, writes go to one register
// set or both, and Describe puts the second image beside the first.
enum Register : uint32_t
{
    LineLength = 0x04, // in 16 clocks of the sensor; above it the kind of readout
    Control = 0x07,
    Pll = 0x09,
    Readout = 0x0A,
    RunControl = 0x0B,
    BlankRows = 0x0D,
    SecondWindow = 0x16,
    Scaler = 0x1A,
    GreenGains = 0x36,
    BlueRedGains = 0x37,
    BlackLevel = 0x38,
    Status = 0x3E,
    SampleTime = 0x49,
    LineScanRow = 0x75,
    PixelTest570 = 0x77,
    PixelTest560 = 0x7B,
};

// From the first register of an area, and from that of a window.
constexpr uint32_t kAreas[]{0x0E, 0x1B, 0x24, 0x2D};
// Offsets add up: the first column of the first area is at 0x0E + 4 + 2 = 0x14 and its count at
// 0x15.
constexpr uint32_t kExposureRows = 0, kExposureFine = 1, kGain = 3, kWindow = 4;
constexpr uint32_t kFirstRow = 0, kFirstColumn = 2; // each with its count behind it

constexpr uint32_t kFlipRows = 0x40, kFlipColumns = 0x80, kSingleLine = 0x100,
                   kAutoBlack = 0x200;                                                          // of Control
constexpr uint32_t kBinning = 0x01, kGamma = 0x10, kCorrectsDefects = 0x20, kNamesAreas = 0x80; // of Readout
constexpr uint32_t kStandby = 0x01, kRunning = 0x02, kShutter = 0x30, kTriggerPin = 0x100; // of RunControl
constexpr uint32_t kAtRest = 0x80;                                                         // of Status
// Registers with an 11-bit number may use the bits above it for something else, as LineLength
// does.
constexpr uint32_t kValueField = 0x7FF;

constexpr int kDarkPixels = 8; // before the image, in both directions; a colour sensor has one row more
constexpr int kEdge = 2;

constexpr uint32_t kSecondSensor = Camera::OwnDevices;   // its registers
constexpr std::array<uint16_t, 2> kBlackDeficits{4, 10}; // of the two, which their calibration makes up for

class E2v : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        // This goes through Write, not Set, so that both sensors of the double board get it. The
        // value includes the standby bit, so no image comes until the host clears it.
        Write(Camera::Spi, RunControl, 0x0005);
        Write(Camera::Spi, SampleTime, 0x7878);
    }

    void Calibrate(MemoryKind kind, Buffer memory) const override
    {
        if (kind != FactoryBlocks || !HasTwoSensors())
            return;
        // The deficits stand right behind the four bytes of the mark. They are the same numbers
        // that Describe takes off the black levels, so the two must stay in step.
        Store(memory, 0x6800, std::array<uint8_t, 4>{'B', 'L', 'D', 4});
        Store(memory, 0x6804, kBlackDeficits);
    }

    uint32_t Read(uint32_t device, uint32_t address) override
    {
        // Worked out from the standby bit at each read, so whatever was written to Status doesn't
        // show.
        if (device == Camera::Spi && address == Status)
            return Value(RunControl) & kStandby ? 0 : kAtRest;
        return Get(device, address);
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        // With 1 selected a write reaches the first set, with 2 the second, with 0 both. Other
        // devices aren't affected by the selection, and on a board with one sensor it stays 0.
        if (device != Camera::Spi || m_selected != 2)
            Set(device, address, value);
        if (device == Camera::Spi && HasTwoSensors() && m_selected != 1)
            Set(kSecondSensor, address, value);
        // Begins the sequence anew, even if the value is the same. The register also tells the
        // number of areas, so an old m_area might lie beyond the new last one.
        if (device == Camera::Spi && address == Readout)
            m_area = m_imagesOfArea = 0;
    }

    // The board's pulses for several exposures: mode, count, then period and length of each, in ticks.
    bool Feature(FeatureHeader& header, Buffer parameters, bool write) override
    {
        constexpr double kTickMs = 50e-6;
        if (header.group != capability::MultiExposure || !write)
            return false;
        m_pulsesMs = 0;
        // The lengths stand at 12, 20, 28 and so on, each behind its period. A tick is 50 ns, so
        // 20000 of them make 1 ms. More than 64 pulses aren't counted.
        for (uint32_t n = 0; n < std::min(Load<uint32_t>(parameters, 4), 64u); ++n)
            m_pulsesMs += Load<uint32_t>(parameters, 12 + 8 * n) * kTickMs;
        // This method just listens: it notes the sum and still reports the request as not handled.
        return false;
    }

    std::optional<NtStatus> Request(uint32_t code, Buffer buffer) override
    {
        if (!HasTwoSensors())
            return std::nullopt;
        // The request to get is the one that carries the selection, which Write then follows.
        if (code == request::SensorFeatureGet)
            m_selected = Load<uint32_t>(buffer, 8);
        if (code == request::SensorFeatureGet || code == request::SensorFeatureSet)
            return kStatusSuccess;
        // LinkRegister declines addresses of ordinary memory, and its empty result is passed on as
        // it is.
        if (code == request::ReadMemory || code == request::WriteMemory)
            return LinkRegister(buffer, code == request::WriteMemory);
        return std::nullopt;
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        if (!Runs(situation))
            return std::nullopt;
        const uint32_t area = kAreas[m_area];
        Output output;
        output.columns = Columns(area);
        output.rows = Rows(area);
        // At one pixel per clock of the board, a line must last at least as long as its pixels
        // take. The columns are those of one sensor here, as the second is added further down.
        if (output.columns.Count() > LineMs() * 1000 * BoardClockMHz()) // the board can't keep up
            return std::nullopt;

        output.periodMs = FrameRows(area) * LineMs();
        output.exposureMs = ExposureMs(area);
        output.gains = ColourGains() * MasterGain(area);
        output.black = Black(Camera::Spi, HasTwoSensors() ? kBlackDeficits[0] : 0);
        // The square root brightens the dark tones: 0.25 becomes 0.5.
        if (Value(Readout) & kGamma)
            output.response = [](double level) { return std::sqrt(level); };
        output.testImage = TestImage();

        // One row of the sensor is repeated to the full height. This has to come before NameArea,
        // which puts its own rows in front.
        if (Value(Control) & kSingleLine)
            output.rows = Axis((Value(LineScanRow) & kValueField) - 24, 1).RepeatedTo(output.rows.Count());
        if (Value(Readout) & kNamesAreas)
            NameArea(output, situation);
        if (HasTwoSensors())
            AddSecondSensor(output);
        return output;
    }

    void ImageSent() override
    {
        // The upper byte of the fine exposure register counts repetitions: with 2 there, the area
        // sends three images before the next has its turn.
        if (++m_imagesOfArea <= Value(kAreas[m_area] + kExposureFine) >> 8)
            return;
        m_imagesOfArea = 0;
        // Two bits of Readout hold the number of areas less one, so the index stays within the
        // four of kAreas.
        m_area = (m_area + 1) % ((Value(Readout) >> 12 & 3) + 1);
    }

private:
    int Value(uint32_t address) const { return static_cast<int>(Get(Camera::Spi, address)); }
    int Field(uint32_t address) const { return Value(address) & kValueField; }
    bool IsLarger() const { return sensor.model->width > 1280; }
    bool HasTwoSensors() const { return board.type == board::kRobotic; }

    // ---- Time

    double ClockMHz() const
    {
        // Any other word counts as no clock. Runs then refuses, which keeps LineMs from dividing
        // by zero.
        switch (Value(Pll)) {
        case 0x6125:
            return 114;
        case 0x634F:
            return 120;
        case 0x6361:
            return 147;
        case 0x6371:
            return 171;
        default:
            return 0;
        }
    }

    bool ReadsFewRows() const { return Value(LineLength) >> 12 == 1; }

    // While it merges, the board gives the triggers.
    bool Runs(const Situation& situation) const
    {
        const bool isTriggered =
            (Value(RunControl) & kTriggerPin) && (situation.IsTriggered() || ReadsFewRows());
        const bool linkIsUp = !HasTwoSensors() || m_link.contains(kLinkStart);
        // Standby outranks both ways to run, freely or by trigger.
        return !(Value(RunControl) & kStandby) && ((Value(RunControl) & kRunning) || isTriggered) &&
               ClockMHz() != 0 && linkIsUp;
    }

    // For example 750 units of 16 clocks at 120 MHz are 12000 clocks, or 0.1 ms.
    double LineMs() const { return Field(LineLength) * 16 / (1000 * ClockMHz()); }

    double FrameRows(uint32_t area) const
    {
        const int kind = Value(LineLength) >> 12;
        const int overhead = ReadsFewRows() ? 3 : kind + 1;
        const int read = Field(area + kWindow + kFirstRow + 1) + Field(SecondWindow + kFirstRow + 1);
        // Both windows are read one after the other, and the scaler shortens the sum. 1024 rows at
        // scale 1, with readout kind 0 and no blank rows, take 1024 + 9 + 1 = 1034 row times.
        return read / Scale() + 9 + overhead + Value(BlankRows);
    }

    double ExposureMs(uint32_t area) const
    {
        // The pulses of the board replace the exposure registers if both shutter bits are set and
        // a sum has been noted.
        if ((Value(RunControl) & kShutter) == kShutter && m_pulsesMs > 0)
            return m_pulsesMs;
        // The top bits of Readout make the fine steps coarser: a line length of 750 shifted by 1
        // gives 375 steps per row, so 75 of them add 0.2 rows. The upper byte of the fine register
        // is masked out because ImageSent uses it.
        const double fineSteps = Field(LineLength) >> (Value(Readout) >> 14);
        return (Value(area + kExposureRows) + (Value(area + kExposureFine) & 0xFF) / fineSteps) * LineMs();
    }

    // ---- Place

    double Scale() const { return 1 + (Value(Scaler) & 0xFF) / 8.0; }

    // A mirrored window counts from the other side, where the margin is smaller.
    Axis Processed(uint32_t area, uint32_t direction, int dark, bool flipped, int smaller) const
    {
        const int whole = direction == kFirstColumn ? sensor.model->width : sensor.model->height;
        const int together = sensor.colour ? kInPairs : kSingly;
        const int binning = Value(Readout) & kBinning ? 2 : 1;
        const auto scaled = [&](uint32_t window) {
            const int count = Field(window + direction + 1), step = together * binning;
            const int first = Field(window + direction) - dark;
            // Unflipped, the whole width starts at register value 8, which is 0 after the dark
            // pixels. Flipped, it starts at 2: 2 - 8 = -6, and 1280 + 6 - 1280 - 6 = 0.
            const Axis read =
                flipped ? Axis(whole - first - count - smaller, count).Mirrored() : Axis(first, count);
            // Rounds down to whole steps, so that colour pairs and the partners for binning stay
            // complete. In colour with binning the step is 4: 1280 / 1.375 = 930.9 becomes 928.
            return read.Scaled(static_cast<int>(count / Scale() / step) * step, together);
        };
        // The windows are joined before the cut, so the defect correction costs pixels at the
        // outer edges and not at the seam. Binning comes last: 1284 pixels are cut to 1280 and
        // become 640.
        Axis axis = scaled(area + kWindow) + scaled(SecondWindow);
        if (Value(Readout) & kCorrectsDefects)
            axis = axis.Cut(kEdge, axis.Count() - 2 * kEdge);
        return axis.Reduced(binning, together);
    }

    // Binned columns come late.
    Axis Columns(uint32_t area) const
    {
        // The delay makes up for part of the dark margin: 6 pixels at scale 1 leave 2 of the 8,
        // and 8 pixels at scale 2 leave none.
        const int delay = Value(Readout) & kBinning ? 6 + 2 * static_cast<int>(Scale() - 1) : 0;
        return Processed(area, kFirstColumn, kDarkPixels - delay, Value(Control) & kFlipColumns, 6);
    }

    Axis Rows(uint32_t area) const
    {
        // The additional dark row of a colour sensor moves the start by one. Counted from the
        // other side the margin is 8 - 4 = 4 rows in mono and 9 - 6 = 3 in colour.
        const int later = sensor.colour ? 1 : 0;
        return Processed(area, kFirstRow, kDarkPixels + later, Value(Control) & kFlipRows, 4 + 2 * later);
    }

    // A board with a header tells the area there. With the others, two lines before the image tell its
    // height.
    void NameArea(Output& output, const Situation& situation) const
    {
        constexpr size_t kAreaInHeader = 14;
        constexpr int kNamingRows = 2;
        if (board.blockStatus || (board.type & 0xF0) != 0x40) {
            output.header = [area = m_area](std::span<uint8_t> header) {
                Store<uint8_t>(header, kAreaInHeader, area);
            };
            return;
        }
        // The number of rows is taken before the two are added below. Samples 5 to 8 of the first
        // line get two numbers, high byte first: the pixels to skip and the rows of the image. For
        // 1280 x 1024 these are 2560, as 10 and 0, and 1024, as 4 and 0.
        output.alter = [rows = output.rows.Count()](const Line& line) {
            const size_t skipped = kNamingRows * line.samples.size();
            if (line.y == 0 && line.samples.size() > 8)
                std::ranges::copy(std::array<size_t, 4>{skipped >> 8, skipped & 0xFF, size_t(rows >> 8),
                                                        size_t(rows & 0xFF)},
                                  line.samples.begin() + 5);
        };
        // The added rows count towards the requested height, so the end of the image is cut off if
        // it doesn't fit.
        output.rows = (Axis(0, kNamingRows) + output.rows).Cut(0, situation.height);
    }

    // ---- Levels

    double MasterGain(uint32_t area) const
    {
        constexpr double kStages[]{1, 1.5, 2, 3, 4, 6, 8, 8};
        const int word = Field(area + kGain);
        // Field leaves 11 bits, so the stage is at most 7 and fits the table. 0x220 means stage 2
        // and 32 / 64 more: 2 * 1.5 = 3.
        return kStages[word >> 8] * (1 + (word & 0xFF) / 64.0);
    }

    // Silicon sees less red and blue; the library's default gains make up for it.
    Gains ColourGains() const
    {
        const auto factor = [](int byte) {
            // The top two bits choose 1/4, 1/2, 1 or 2, and the lower six add 64ths: 0x80 gives 1
            // and 0xA0 gives 1.5.
            return std::ldexp(1 + (byte & 0x3F) / 64.0, (byte >> 6 & 3) - 2);
        };
        if (!sensor.colour)
            return {};
        const Gains tint = IsLarger() ? Gains{1 / 1.32, 1, 1 / 1.41} : Gains{1 / 1.35, 1, 1 / 1.53};
        return tint * Gains{factor(Value(BlueRedGains)), factor(Value(GreenGains)),
                            factor(Value(BlueRedGains) >> 8)};
    }

    // A global shutter lifts the level by itself. A single line has a zero of its own without the automatic.
    double Black(uint32_t device, int deficit) const
    {
        // The black level comes from the given register set; the bits that say how to read it come
        // from the first sensor's.
        const uint32_t word = Get(device, BlackLevel);
        const int zero = Value(Control) & kSingleLine ? 231 : 128;
        // The automatic takes the signed upper byte as it is. Otherwise the lower byte counts
        // downwards: 0x7F gives 128 - 128 = 0 and 0x75 gives 10.
        const int level = Value(Control) & kAutoBlack ? int8_t(word >> 8) : int(~word & 0xFF) - zero;
        const int lift = Value(RunControl) & kShutter ? 0 : IsLarger() ? 38 : 8;
        return std::max(level + lift - deficit, 0) / 255.0;
    }

    std::function<double(int, int)> TestImage() const
    {
        // Full white goes before the patterns of Control. Each of the two types has its own
        // register and bit for it.
        if (IsLarger() ? Value(PixelTest570) & 0x1000 : Value(PixelTest560) & 0x04)
            return [](int, int) { return 1; };
        switch (Value(Control) >> 4 & 3) {
        case 1:
            return [](int x, int y) { return (x + y) % 256 / 255.0; };
        case 2:
            return [](int, int y) { return y % 256 / 255.0; };
        case 3:
            return [](int x, int) { return x % 256 / 255.0; };
        default:
            return {};
        }
    }

    // ---- The board with two sensors

    static constexpr uint32_t kLinkState = 0x0A090000, kLinkControl = 0x0A090004, kLinkStart = 0x0A0B0004;

    // Both look at the same scene.
    void AddSecondSensor(Output& output) const
    {
        // With equal registers the difference is 4 - 10 = -6 of 255, unless a level has reached 0.
        // At 10 bits that takes 24 off each sample of the right half.
        const double brighter = Black(kSecondSensor, kBlackDeficits[1]) - output.black;
        // The width of one sensor must be captured before the columns are doubled below. Clamping
        // keeps the samples from wrapping around in their 16 bits.
        output.alter = [brighter, half = size_t(output.columns.Count())](const Line& line) {
            const int white = (1 << line.bits) - 1;
            for (size_t x = half; x < std::min(2 * half, line.samples.size()); ++x)
                line.samples[x] = std::clamp(line.samples[x] + static_cast<int>(brighter * white), 0, white);
        };
        output.columns = output.columns + output.columns;
    }

    // They lie far beyond the parameter sets, in the same kind of memory. The link is ready once it has
    // trained.
    std::optional<NtStatus> LinkRegister(Buffer request, bool write)
    {
        constexpr uint32_t kFirstAddress = 0x0A000000, kTrained = 0xF, kReady = 0xC0;
        auto header = Load<DeviceMemoryHeader>(request, 0);
        if (header.kind != ParameterSets || header.address < kFirstAddress)
            return std::nullopt;
        // Brought up to date before each access, so a read finds the state that follows from the
        // last control word. A value written to the state itself lasts until the next access.
        m_link[kLinkState] = m_link[kLinkControl] == kTrained ? kReady : 0;
        if (write)
            m_link[header.address] = Load<uint32_t>(request, sizeof header);
        else
            Store(request, sizeof header, m_link[header.address]);
        header.status = kStatusSuccess;
        // The status goes back in the header, and the value stays behind it, where it was stored
        // or read.
        Store(request, 0, header);
        return kStatusSuccess;
    }

    int m_area = 0, m_imagesOfArea = 0; // of the sequence
    double m_pulsesMs = 0;
    uint32_t m_selected = 0; // the sensor that hears writes; 0: both
    std::map<uint32_t, uint32_t> m_link;
};

// The board with two sensors is in no row, because it takes whole lines only: "ev76c560:0x88".
std::vector<Model> Rows()
{
    const std::vector<Board> boards{
        FastBoard(0x60), {0x84},          {0x40},          {0x41},          {0x42}, {0x45},
        SlowBoard(0x60), FastBoard(0x62), FastBoard(0x64), FastBoard(0x65), {0x80}, {0x81},
        {0x82},          {0x86},          {0x87},          {0x8A},          {0x8B}, {0x8C}};
    const auto row = [&](const char* name, std::vector<uint16_t> mono, std::vector<uint16_t> colour,
                         int width, int height) {
        return Model{.name = name,
                     .monoIds = mono,
                     .colourIds = colour,
                     .width = width,
                     .height = height,
                     .boards = boards,
                     .make = Make<E2v>,
                     .hasSpi = true,
                     .exposureMs = 70};
    };
    return {row("ev76c560", {80, 84, 98, 100, 102, 120, 512}, {81, 85, 103, 121}, 1280, 1024),
            row("ev76c570", {108, 110, 112, 114, 116, 514, 590}, {109, 113, 117, 591}, 1600, 1200)};
}

const ChipGroup group(Rows);

}
}
