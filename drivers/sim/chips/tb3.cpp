// The CCD cameras of the Tb3 generation: the T3 timing core on SPI, with its analog front end and a sensor.
#include "drivers/sim/chip.h"
#include "img/pixel_types.h"
#include "oslib/crc32.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace sim {
namespace {

// ---- The sensors

struct Ccd
{
    const char* name;
    // Has to be even: the colour version takes the next number, and T3Core clears the lowest bit
    // of the sensor's id to find its row here.
    uint16_t monoId;
    int width, height;
    int linesAbove;   // dummy, black and unused lines before the first of the image
    int ticksBefore;  // from the end of the blanking to the opening of a window at the first column
    // The value of kGain at which AnalogGain gives exactly 1.
    int gainOfOne;    // VGA_GAIN
    // Sensitivity divides by them, so 1.48 leaves a red pixel about 0.68 of the signal of a green
    // one.
    double red, blue; // how much less these pixels see than the green ones
    double exposureMs;
};

// clang-format off
constexpr Ccd kSensors[]{
    {"icx204-r3", 384, 1024,  768, 14, 30, 180, 1.48, 1.72,  40},
    {"icx424-r3", 386,  640,  480, 19, 20, 130, 1.24, 1.68,  15},
    {"icx267",    388, 1360, 1024, 19, 30, 130, 1.44, 1.56,  50},
    {"icx414-r3", 392,  640,  480, 19, 22, 130, 1.32, 1.60,  15},
    {"icx415-r3", 402,  768,  576, 15, 24, 180, 1.32, 1.64,  30},
    {"icx274-r3", 408, 1600, 1200, 29, 46, 130, 1.48, 1.52,  15},
    {"icx692",    414, 1280,  720, 18, 18, 130, 1.40, 1.92,  15},
    {"icx445",    154, 1280,  960, 14, 16, 280, 1.36, 1.96,  50},
    {"icx655",    156, 2448, 2048, 13, 37,   0, 1.44, 1.92, 300},
};
// clang-format on

constexpr uint16_t kIcx692 = 414, kIcx655 = 156;

// The ICX655 needs its substrate voltage from a converter on the bus.
constexpr uint8_t kConverter = 15, kSubstrateCode = 'E';
// Response compares the converter's register with exactly this, 2464. With another value the
// ICX655 saturates at 0.6 of full scale.
constexpr uint32_t kSubstrateValue = 616 * 4;

// ---- The core's registers

struct Field
{
    // Part of a register: the bits from lowest up, or all 28 if nothing else is given.
    uint32_t number;
    int lowest = 0, bits = 28;

    constexpr uint32_t Of(uint32_t word) const { return word >> lowest & ((1u << bits) - 1); }
    // From the top: the highest bit, the lowest bit, then the register number with 0x8000 set. For
    // kSampleReference, bits 6 to 11 of 0x036, that is 0x0B068036.
    constexpr uint32_t Identifier() const
    {
        return (lowest + bits - 1) << 24 | lowest << 16 | 0x8000 | number;
    }
};

constexpr Field kFrontEndStandby{0x000, 0, 2}, kGain{0x005, 0, 10}, kClampLevel{0x006, 0, 10};
constexpr Field kReset{0x010, 0, 1}, kOutputsOn{0x011, 0, 1}, kGeneratorRuns{0x014, 0, 1};
constexpr Field kSamplePixel{0x036, 0, 6}, kSampleReference{0x036, 6, 6};
constexpr Field kLvdsPower{0x040};
// A mask of three bits. IsRunning takes any one of them as power off.
constexpr uint32_t kLvdsOff = 0xD;
constexpr uint32_t kLastOfFrontEnd = 0x072;

constexpr Field kTopSweeps{0x408, 27, 1}, kTopRepeats{0x40C, 13, 13};
constexpr Field kLineLength{0x410, 0, 13}, kImageRepeats{0x414, 13, 13}; // of the image's region
constexpr Field kImageRegionStart{0xA01, 0, 13}, kImageRegionEnd{0xA01, 13, 13};
constexpr Field kImagePatterns{0xA05, 10, 5};
constexpr Field kEndingGate{0x450, 4, 3};
constexpr Field kRowsWithoutPulse{0x451}, kRowsWithPulse{0x452}, kExposureRows{0x453};
constexpr Field kWindowLeft{0x455, 0, 13}, kWindowWidth{0x455, 13, 13};
constexpr Field kWindowTop{0x456, 0, 13}, kWindowHeight{0x456, 13, 13};
constexpr Field kLastPulseStart{0x459, 0, 13}, kLastPulseEnd{0x459, 13, 13};
// Bases of register groups: one register for each gate, 64 for each table and 16 for each pattern
// group.
constexpr uint32_t kGates = 0x460, kTables = 0x600, kPatternGroups = 0x800;

constexpr Field kTestImageOn{0x470, 0, 1}, kReducesColumns{0x470, 1, 1}, kColourGainsOn{0x470, 2, 1};
constexpr Field kTableOn{0x470, 3, 1}, kTestImageMoves{0x470, 10, 1}, kTestImage{0x470, 11, 3};
constexpr Field kAddsColumns{0x470, 14, 1}, kFurtherColumns{0x470, 15, 3}, kTable{0x470, 24, 2};
constexpr Field kRedGain{0x471, 0, 14}, kGreenGain{0x471, 14, 14}, kBlueGain{0x472, 0, 14};

constexpr uint32_t kStatus = 0xC00, kSleepStatus = 0xD00;
constexpr Field kHold{0xC01, 0, 1}, kEndFrame{0xC01, 6, 1}, kStandby{0xC01, 8, 1}, kTrigger{0xC01, 10, 2};
constexpr Field kSleep{0xD01, 0, 1}, kFastClock{0xD01, 1, 1}, kDepth{0xD01, 2, 2};
constexpr int kFreeRun = 1, kTriggered = 2;

// In 64ths of a pixel. The delays on the board stay the same, so these move with the clock.
int BestMoment(const Field& sample, int clock)
{
    // The pixel's sample is told from the reference's by its lowest bit, so only these two fields
    // may be passed. The result wraps: for the pixel, 40 MHz gives 47 + 16 = 63, and 45 MHz gives
    // 47 + 18 = 65, hence 1.
    return ((sample.lowest == 0 ? 47 : 21) + clock * 2 / 5) % 64;
}

// ---- The calibration

void WriteCalibrationBlock(Buffer block)
{
    constexpr uint8_t kLowest = 10, kHighest = 66; // MHz
    constexpr uint8_t kValuePerClock = 1;
    constexpr size_t kLengthAt = 16, kLowestAt = 19, kEntriesAt = 24, kClocksAt = 25, kFirstEntryAt = 41;
    // The literal is split because a hex escape takes all the hex digits that follow it, so the
    // digits of the date would become part of \x01.
    std::ranges::copy(std::string_view("TC3\x01"
                                       "819052"),
                      block.begin()); // version 1, of 25 September 2018
    block[kLowestAt] = kLowest;
    // One bit for each MHz: 10 MHz is bit 2 of the second byte. The bits are only added, as is the
    // count of entries below, so the block has to be zero beforehand.
    for (int clock = kLowest; clock <= kHighest; ++clock)
        block[kClocksAt + clock / 8] |= 1 << clock % 8;

    size_t end = kFirstEntryAt;
    // Entries have no padding, so the order of the calls is the layout, and the size of each
    // value's type matters.
    const auto append = [&](auto value) {
        Store(block, end, value);
        end += sizeof value;
    };
    // An entry takes 3 + 4 + 57 = 64 bytes, the last 57 being one moment for each MHz from 10 to
    // 66. Two of them end at 41 + 128 = 169.
    for (const Field& sample : {kSamplePixel, kSampleReference}) {
        ++block[kEntriesAt];
        append(std::array{kValuePerClock, kLowest, kHighest});
        append(sample.Identifier());
        for (int clock = kLowest; clock <= kHighest; ++clock)
            append(static_cast<uint8_t>(BestMoment(sample, clock)));
    }
    // The length counts the checksum too, so it is 169 + 4 = 173. It must be stored before the
    // checksum is taken, which covers it.
    Store<uint16_t>(block, kLengthAt, end + sizeof(uint32_t));
    append(oslib::BufferCrc32(block.first(end)));
}

// ---- Test images

// The colour is 0 for red, 1 for green, 2 for blue.
double TestLevel(int type, int x, int y, int colour)
{
    switch (type) {
    case 0: // a diagonal ramp
        return (x + y) % 256 / 255.0;
    case 1: // diagonal stripes of red, green and blue
        // Each stripe is 32 wide along the diagonal. At x + y = 41 the stripe is number 1, so only
        // green pixels light up.
        return (x + y) / 32 % 3 == colour ? 0.5 : 0;
    case 3:
        return x % 256 / 255.0;
    case 4:
        return y % 256 / 255.0;
    case 5:
        return 1;
    default:
        return 0;
    }
}

// Registers are storage, and Frame derives the image from them on demand. The state beyond them is
// the start-up countdown, the table last used for an image, and the frame kept while changes are
// held back.
class T3Core : public Chip
{
public:
    using Chip::Chip;

    void Calibrate(MemoryKind kind, Buffer memory) const override
    {
        if (kind != FactoryBlocks)
            return;
        WriteCalibrationBlock(memory.subspan(0x800));
        if (m_ccd.monoId == kIcx655)
            Store(memory, 0x1B00, std::array<uint8_t, 4>{'V', 'S', 'C', kSubstrateCode});
    }

    uint32_t Read(uint32_t device, uint32_t address) override
    {
        // This read has a side effect: while the core starts up, it counts down towards accepting
        // writes.
        if (device == Camera::Spi && address == kStatus)
            return Status();
        if (device == Camera::Spi && address == kSleepStatus)
            return Value(kSleep);
        return Chip::Read(device, address);
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        const auto sets = [&](const Field& bit) {
            return device == Camera::Spi && address == bit.number && bit.Of(value);
        };
        // Only reads of kStatus end this phase, so whatever is written to SPI before the third one
        // is lost. Other devices, such as the converter, take writes from the beginning.
        if (m_startingReads > 0 && device == Camera::Spi)
            return;
        // Clears the front end's registers, including kOutputsOn and kGeneratorRuns, so no images
        // come until these are set again. The write itself isn't stored, so the reset bit reads as
        // 0 afterwards.
        if (sets(kReset)) {
            for (uint32_t number = 0; number <= kLastOfFrontEnd; ++number)
                Set(device, number, 0);
            return;
        }
        if (sets(kSleep)) // and doesn't switch it on again
            Set(device, kLvdsPower.number, kLvdsOff);
        // The frame is taken before the new value is stored, and only when the bit goes from 0 to
        // 1. Repeating the write would otherwise let changes made in the meantime into the held
        // frame.
        if (sets(kHold) && !Value(kHold))
            m_held = Frame();
        Chip::Write(device, address, value);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const int trigger = Value(kTrigger);
        // Free run delivers in any situation, kTriggered only in a triggered one, and the other
        // two values of the field never.
        if (!IsRunning() || (trigger != kFreeRun && !(trigger == kTriggered && situation.IsTriggered())))
            return std::nullopt;
        // Only what Frame gives is held back. The test image, the trigger and the conditions of
        // IsRunning follow the registers at once.
        Output output = Value(kHold) ? m_held : Frame();
        if (Value(kTestImageOn))
            output.testImage = TestImage(situation.number);
        // A USB board passes the bytes on as they come.
        const bool wantsTwoBytes = situation.pixelType == img::BayerRG12 || situation.pixelType == img::Raw12;
        // If the depth set in the core differs from the one the pixel type needs, the image comes
        // out black rather than missing.
        if (!board.IsGigE() && wantsTwoBytes != (BytesPerPixel() == 2))
            output.alter = [](const Line& line) { std::ranges::fill(line.samples, 0); };
        return output;
    }

    // Status reports this table, so a newly chosen one shows there only after an image has been
    // sent.
    void ImageSent() override { m_activeTable = Value(kTable); }

private:
    int Value(const Field& field) const { return static_cast<int>(field.Of(Get(Camera::Spi, field.number))); }
    int BytesPerPixel() const { return Value(kDepth) ? 2 : 1; }
    // At two bytes per pixel, a board clock of 80 MHz makes 40 MHz here. The minimum of 1 matters
    // because Write may call Frame while the board has no clock, and Frame divides by this.
    int ClockMHz() const { return std::max<int>(BoardClockMHz() / BytesPerPixel(), 1); }

    uint32_t Status()
    {
        constexpr uint32_t kStartingUp = 0x8, kInStandby = 0x10, kEndForced = 0xC00, kFrameEnded = 0x200040;
        // The first three reads return only this. The third brings the count to 0, so the next
        // write is taken.
        if (m_startingReads > 0) {
            --m_startingReads;
            return kStartingUp;
        }
        return (Value(kStandby) ? kInStandby : 0) | (Value(kEndFrame) ? kEndForced | kFrameEnded : 0) |
               m_activeTable << 8;
    }

    bool IsRunning() const
    {
        const bool hasPower = !SuppliesOff() && !Value(kFrontEndStandby) && !(Value(kLvdsPower) & kLvdsOff);
        // The fast clock bit must match the pixel clock both ways: set from 40 MHz on, clear
        // below. A change of depth can therefore require a change of this bit.
        const bool hasClock = BoardClockMHz() != 0 && Value(kFastClock) == (ClockMHz() >= 40);
        return hasPower && hasClock && Value(kGeneratorRuns) && Value(kOutputsOn) && !Value(kSleep) &&
               !Value(kStandby);
    }

    Output Frame() const
    {
        Output output{.columns = Columns(), .rows = Rows()};
        // A line lasts two ticks more than its register says: 1598 means 1600 ticks, or 40 us at
        // 40 MHz. With 800 rows the period is 32 ms.
        const double line = Value(kLineLength) + 2, ticksPerMs = ClockMHz() * 1000.0;
        const int rows = 1 + Value(kRowsWithoutPulse) + Value(kRowsWithPulse) + Value(kExposureRows);
        output.periodMs = rows * line / ticksPerMs;

        // A pulse that ends at a lower tick than it starts has run on into the next row, which
        // takes one row from the exposure.
        const bool pulseEndsInNextRow = Value(kLastPulseEnd) < Value(kLastPulseStart);
        const int gateEnd = Value({kGates + Value(kEndingGate), 13, 13});
        const double exposedRows = Value(kExposureRows) + (pulseEndsInNextRow ? 0 : 1);
        // From the end of the last pulse to the end of the gate. With 10 exposure rows of 1600
        // ticks, a pulse from 100 to 200 and a gate ending at 700, it is 11 * 1600 - 200 + 700 =
        // 18100 ticks, or 0.4525 ms at 40 MHz.
        output.exposureMs = (exposedRows * line - Value(kLastPulseEnd) + gateEnd) / ticksPerMs;

        output.gains = Sensitivity() * AnalogGain() * ColourGains();
        output.black = Value(kClampLevel) / 4095.0;
        output.response = Response();
        return output;
    }

    // From 1 to 8; the further columns count only while the reduction is switched on.
    int ColumnFactor() const { return Value(kReducesColumns) ? Value(kFurtherColumns) + 1 : 1; }
    int RowFactor() const { return Value(kImageRepeats) + 1; }
    int Together() const { return sensor.colour ? kInPairs : kSingly; }

    // The sensor sends its first pixel when the blanking ends.
    Axis Columns() const
    {
        const int blankingEnd = Value({kPatternGroups + 16 * Value(kImagePatterns), 13, 13});
        // For the icx204-r3, whose ticksBefore is 30, a blanking that ends at 300 and a window at
        // 330 give column 0.
        const int left = Value(kWindowLeft) - blankingEnd - m_ccd.ticksBefore;
        return Axis(left, Value(kWindowWidth)).Reduced(ColumnFactor(), Together());
    }

    Axis Rows() const
    {
        // The register holds one repeat less than is done. The icx204-r3 has 14 lines above the
        // image, so 13 repeats bring the first row to 0.
        const int swept = Value(kTopSweeps) ? Value(kTopRepeats) + 1 : 0;
        const int start = Value(kImageRegionStart);
        // The region counts lines as read out, hence the factor to get sensor rows. The window
        // also counts lines read out, so the cut comes after the reduction. A window that opens
        // before the region starts at its first line.
        return Axis(swept - m_ccd.linesAbove, (Value(kImageRegionEnd) - start) * RowFactor())
            .Reduced(RowFactor(), Together())
            .Cut(std::max(Value(kWindowTop) - start, 0), Value(kWindowHeight));
    }

    // Binning adds charges up. Samples at the wrong moment miss some of the signal.
    Gains Sensitivity() const
    {
        // Rows read together always add up, columns only if kAddsColumns is set: reducing by 2
        // both ways gives 4 with it and 2 without.
        double share = RowFactor() * (Value(kAddsColumns) ? ColumnFactor() : 1);
        for (const Field& sample : {kSamplePixel, kSampleReference}) {
            const int off = std::abs(Value(sample) - BestMoment(sample, ClockMHz()));
            // Moments lie on a circle of 64, so a difference of 60 is really 4 and costs 4 / 32 of
            // the signal. At 32, the farthest, nothing is left. Errors of the two samples
            // multiply.
            share *= 1 - std::min(off, 64 - off) / 32.0;
        }
        return (sensor.colour ? Gains{1 / m_ccd.red, 1, 1 / m_ccd.blue} : Gains{}) * share;
    }

    double AnalogGain() const
    {
        constexpr double kDecibelsPerStep = 0.032;
        // For the icx204-r3, a register value of 180 gives 1, and 368 gives 188 * 0.032, about 6
        // dB, which doubles the signal.
        return std::pow(10, (Value(kGain) - m_ccd.gainOfOne) * kDecibelsPerStep / 20);
    }

    Gains ColourGains() const
    {
        const Gains steps{double(Value(kRedGain)), double(Value(kGreenGain)), double(Value(kBlueGain))};
        // A register value of 1024 is a gain of 1, and 14 bits reach just under 16.
        return Value(kColourGainsOn) ? steps * (1.0 / 1024) : Gains{};
    }

    // A table has the first and the last value of 64 straight pieces, a register for each.
    std::function<double(double)> Response() const
    {
        const bool holdsFullCharge = m_ccd.monoId != kIcx655 || Get(kConverter, 0) == kSubstrateValue;
        const double most = holdsFullCharge ? 1 : 0.6;
        if (!Value(kTableOn))
            return [most](double level) { return std::min(level, most); };
        // Copied, so that the response in m_held keeps the old table while new entries are
        // written.
        std::array<uint32_t, 64> pieces;
        for (uint32_t n = 0; n < pieces.size(); ++n)
            pieces[n] = Get(Camera::Spi, kTables + 64 * Value(kTable) + n);
        return [most, pieces](double level) {
            const double place = std::clamp(level, 0.0, most) * 64;
            // A level of 1 gives place 64, so the index is held at 63 and the interpolation
            // reaches the end of the last piece. For a straight line, piece n goes from 64 * n to
            // 64 * (n + 1): level 0.5 starts piece 32 at 2048 / 4096 = 0.5.
            const int n = std::min(static_cast<int>(place), 63);
            return std::lerp(double(pieces[n] & 0x3FFF), double(pieces[n] >> 14), place - n) / 4096;
        };
    }

    std::function<double(int, int)> TestImage(uint32_t number) const
    {
        // 768 is a multiple of both the ramps' 256 and the stripes' 96, so the motion has no jump
        // when it starts over. It goes along x only, so the ramp of the rows stands still.
        const int type = Value(kTestImage), shift = Value(kTestImageMoves) ? number % 768 : 0;
        const Gains gains = ColourGains();
        return [=](int x, int y) {
            // Even column and row is red, both odd is blue, and the mixed cases are green.
            const int colour = x % 2 + y % 2;
            return TestLevel(type, x + shift, y, colour) *
                   std::array{gains.red, gains.green, gains.blue}[colour];
        };
    }

    // The result is dereferenced unchecked, which holds because Rows makes this chip only for ids
    // from kSensors.
    const Ccd& m_ccd = *std::ranges::find(kSensors, sensor.id & ~1, &Ccd::monoId);
    int m_startingReads = 3; // until they are done, the core takes nothing
    uint32_t m_activeTable = 0;
    // Used only while kHold is set; once it is cleared, Describe goes back to the registers.
    Output m_held; // as it was when the core began to hold changes back
};

std::vector<Model> Rows()
{
    std::vector<Model> rows;
    for (const Ccd& ccd : kSensors) {
        rows.push_back({
            .name = ccd.name,
            .monoIds = {ccd.monoId},
            .colourIds = {static_cast<uint16_t>(ccd.monoId + 1)},
            .width = ccd.width,
            .height = ccd.height,
            .boards = {{0x40}, {0x81}, {0x41}, {0x80}, {0x86}},
            .make = Make<T3Core>,
            .hasSpi = true,
            .isCcd = true,
            .exposureMs = ccd.exposureMs,
            .pixelTypes = pixels::Raw8 | pixels::Raw12 | pixels::Bayer8 | pixels::Bayer12,
        });
        // Removes the last board of the list above, 0x86, so the order of that list matters.
        if (ccd.monoId == kIcx692) {
            rows.back().boards.pop_back();
            rows.back().skips = step::Area; // it has only the whole one
        }
    }
    return rows;
}

const ChipGroup group(Rows);

}
}
