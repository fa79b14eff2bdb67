// The classic CCD cameras: a Sony ICX sensor, clocked by an AD9895 that the camera's firmware programs as
// messages tell it. Tests find the AD9895's cells as the registers of Camera::OwnDevices.
#include "drivers/sim/chip.h"
#include "oslib/crc32.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace sim {
namespace {

constexpr uint16_t kFrontEndMessage = 0x1C40;
constexpr uint8_t kCellsMessage = 6, kGainMessage = 7, kExposureMessage = 8;
constexpr uint32_t kCells = Camera::OwnDevices;

// Cells of 6 bits; those marked are the low half of a pair.
enum Cell : uint32_t
{
    OperationMode = 0,
    CcdGain = 2,    // pair
    BlackLevel = 4, // pair
    ControlMode = 6,
    BlueGain = 7,
    GreenGain = 8,
    RedGain = 10,
    SoftwareReset = 23,
    OutputsOn = 24,
    PreventUpdate = 27,
    H1Retimed = 34,
    CoreRuns = 41,
    ReadoutBegins = 175, // pair: the end of horizontal blanking in the lines of the image
    Master = 235,
    ImageBegins = 240,    // pair
    RowsPerLine = 253,    // pair: repeats of pattern 0
    SweptRows = 275,      // pair: repeats of pattern 2
    RegionSequence = 364, // every third cell, with the pair of the next region's first line between
    SequenceLength = 388, // pair, every 38th cell
    GateBegins = 594,     // pair, as all that follow
    GateLine = 613,
    GateMask = 623,
    LastSubEnds = 632,
};

constexpr int kStandbyBits = 3, kFastStandby = 1; // of OperationMode
constexpr int kByColour = 9, kOutputsHigh = 32;   // ControlMode
constexpr int kImageRegion = 3, kRegions = 8;

struct Ccd
{
    int firstPixel; // clocks from the start of the readout to the image's first column, unless H1 is retimed
    int firstRow;   // rows to sweep out before its first row
    int monoGain, colourGain;       // CcdGain that shows the scene as it is
    Gains tint;                     // the library's default gains make up for it
    int allGates = 0;               // GateMask that reads every row
    std::array<int, 5> emptyRows{}; // that come first when only every n-th is read
};

constexpr Ccd kIcx098{36, 13, 402, 530, {1 / 1.54, 1, 1 / 1.41}, 0, {0, 0, 1}};
constexpr Ccd kIcx204{42, 5, 440, 520, {1 / 1.75, 1, 1 / 1.54}};
constexpr Ccd kIcx205{86, 9, 374, 480, {1 / 1.75, 1, 1 / 1.41}};
constexpr Ccd kIcx274{50, 9, 372, 480, {1 / 1.75, 1, 1 / 1.32}, 192, {0, 0, 1, 0, 4}};
constexpr Ccd kIcx414{32, 11, 270, 405, {1 / 1.75, 1, 1 / 1.41}};
constexpr Ccd kIcx415{34, 11, 366, 480, {1 / 1.64, 1, 1 / 1.41}};
constexpr Ccd kIcx424{32, 11, 305, 405, {1 / 1.75, 1, 1 / 1.41}};

double Factor(double decibel)
{
    return std::pow(10, decibel / 20);
}

class SonyIcx : public Chip
{
public:
    SonyIcx(const Socket& socket, const Ccd& ccd) : Chip(socket), m_ccd(ccd) {}

    // Phases that drift with the clock, from 5 MHz on, for a retimed H1.
    void Calibrate(MemoryKind kind, Buffer memory) const override
    {
        constexpr size_t kTag = 128, kSize = 736, kClocks = 42, kLowestClock = 716, kRevision = 718,
                         kCrc = 732;
        constexpr uint8_t kGroups[]{22, 50, 2, 30, 4, 4, 1, 1, 1, 0, 10, 0, 32, 0, 32, 24, 52};
        constexpr size_t kOutputPhase = 3;
        if (kind != FactoryBlocks)
            return;
        std::ranges::copy(std::string_view("CCD"), &memory[kTag]);
        const Buffer record = memory.subspan(kTag + 3, kSize);
        Store<uint16_t>(record, 0, kSize);
        for (size_t group = 0; group < std::size(kGroups); ++group)
            for (size_t clock = 5; clock < kClocks; ++clock)
                record[2 + group * kClocks + clock] =
                    kGroups[group] + (group == kOutputPhase ? clock / 2 : 0);
        record[kLowestClock] = 5;
        record[kRevision] = 4;
        Store(record, kCrc, oslib::BufferCrc32(record.first(kCrc)));
    }

    bool Message(uint16_t number, Buffer message) override
    {
        if (number != kFrontEndMessage || message.size() < sizeof(CameraMessage))
            return false;
        const Buffer data = message.subspan(6);
        const auto word = [&](size_t at) { return static_cast<int>(BigEndian(data.subspan(at, 2))); };
        switch (message[2]) {
        case kCellsMessage:
            for (uint32_t n = 0; n < std::min<uint32_t>(message[3], 7); ++n)
                WriteCell(Load<uint16_t>(message, 4) + n, data[n]);
            break;
        case kGainMessage:
            SetPair(CcdGain, word(0));
            SetPair(BlackLevel, word(2));
            for (uint32_t n = 0; n < 4; ++n)
                WriteCell(BlueGain + n, data[4 + n]);
            break;
        case kExposureMessage:
            m_triggered = {word(0), word(2), word(15)};
            m_freeRunning = {word(8), word(10), 0};
            break;
        }
        return true;
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const int standby = Single(OperationMode) & kStandbyBits;
        const bool runs = Single(OutputsOn) && Single(CoreRuns) && Single(Master) && !Single(PreventUpdate);
        const Frame& frame = situation.IsTriggered() ? m_triggered : m_freeRunning;
        if (!runs || standby > kFastStandby || BoardClockMHz() == 0 || frame.lines == 0)
            return std::nullopt;

        const int factor = std::clamp(Pair(RowsPerLine), 1, 4);
        const bool binned = Pair(GateMask) == m_ccd.allGates;
        const int left = Pair(ImageBegins) - Pair(ReadoutBegins) - m_ccd.firstPixel - Single(H1Retimed);
        const int top =
            Pair(SweptRows) + Pair(GateLine) - 1 - m_ccd.firstRow - (binned ? 0 : m_ccd.emptyRows[factor]);
        const int lines = FirstLine(kImageRegion + 1) - FirstLine(kImageRegion);

        Output output;
        output.columns = Axis(left, LineLength(kImageRegion) - Pair(ImageBegins));
        output.rows =
            Axis(top, lines * factor).Reduced(factor, sensor.colour && !binned ? kInPairs : kSingly);
        output.mixesColours = binned && factor > 1;
        output.periodMs = Ms(ClocksUpTo(m_freeRunning.lines));
        output.exposureMs = Ms(ExposureClocks(frame));
        output.gains = Amplification() * (binned ? factor : 1);
        output.black = Pair(BlackLevel) / 4095.0;
        if (standby || Single(ControlMode) == kOutputsHigh)
            output.testImage = [level = standby ? 0.0 : 1.0](int, int) { return level; };
        return output;
    }

private:
    struct Frame
    {
        int subLines = 0, lines = 0;
        int moreFrames = 0; // that the exposure lasts
    };

    void WriteCell(uint32_t cell, uint32_t value)
    {
        if (cell == SoftwareReset && value == 1) {
            Forget(kCells);
            m_triggered = m_freeRunning = {};
        }
        Set(kCells, cell, value & 63);
    }

    void SetPair(Cell pair, uint32_t value)
    {
        WriteCell(pair, value);
        WriteCell(pair + 1, value >> 6);
    }

    int Single(uint32_t cell) const { return static_cast<int>(Get(kCells, cell)); }
    int Pair(uint32_t cell) const { return Single(cell + 1) << 6 | Single(cell); }

    // ---- The frame: regions of lines, each with one of the sequences

    int FirstLine(int region) const
    {
        if (region == kRegions)
            return INT32_MAX;
        return region == 0 ? 0 : Pair(RegionSequence + 3 * region - 2);
    }

    int LineLength(int region) const
    {
        return Pair(SequenceLength + 38 * Single(RegionSequence + 3 * region));
    }

    double ClocksUpTo(int line) const
    {
        double clocks = 0;
        for (int region = 0; region < kRegions; ++region)
            clocks +=
                std::max(std::min(line, FirstLine(region + 1)) - FirstLine(region), 0) * LineLength(region);
        return clocks;
    }

    // From the last substrate pulse to the gate pulse of the next frame.
    double ExposureClocks(const Frame& frame) const
    {
        const int gate = Pair(GateLine);
        const double lastSub = ClocksUpTo(gate + frame.subLines) + Pair(LastSubEnds);
        return ClocksUpTo(frame.lines) * (1 + frame.moreFrames) + ClocksUpTo(gate) + Pair(GateBegins) -
               lastSub;
    }

    double Ms(double clocks) const { return clocks / (1000.0 * BoardClockMHz()); }

    // ---- The signal

    double PixelGain(Cell cell) const
    {
        const int fromLeast = Single(cell) ^ 32; // the cell has a sign
        return Factor((fromLeast - (sensor.colour ? 0 : 32)) * 0.1875);
    }

    Gains Amplification() const
    {
        const double ccdGain =
            Factor((Pair(CcdGain) - (sensor.colour ? m_ccd.colourGain : m_ccd.monoGain)) * 0.035);
        const Gains light = m_ccd.tint * ccdGain;
        if (Single(ControlMode) != kByColour)
            return light;
        return light * Gains{PixelGain(RedGain), PixelGain(GreenGain), PixelGain(BlueGain)};
    }

    const Ccd& m_ccd;
    Frame m_triggered, m_freeRunning;
};

template <const Ccd& ccd>
Model Row(const char* name, uint16_t monoId, int width, int height, double exposureMs)
{
    constexpr uint32_t kReduces = capability::BinningX | capability::SubsamplingX;
    return {
        .name = name,
        .monoIds = {monoId},
        .colourIds = {static_cast<uint16_t>(monoId + 1)},
        .width = width,
        .height = height,
        .boards = {{0x40}, Board{0x80}.With(kReduces)},
        .make = [](const Socket& socket) -> std::unique_ptr<Chip> {
            return std::make_unique<SonyIcx>(socket, ccd);
        },
        .isCcd = true,
        .exposureMs = exposureMs,
    };
}

std::vector<Model> Rows()
{
    return {
        Row<kIcx098>("icx098", 144, 640, 480, 33),    Row<kIcx204>("icx204", 128, 1024, 768, 66),
        Row<kIcx205>("icx205", 150, 1280, 1024, 100), Row<kIcx274>("icx274", 152, 1600, 1200, 200),
        Row<kIcx414>("icx414", 136, 640, 480, 33),    Row<kIcx415>("icx415", 146, 768, 576, 40),
        Row<kIcx424>("icx424", 130, 640, 480, 33),
    };
}

const ChipGroup group(Rows);

}
}
