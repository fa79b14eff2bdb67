// Start, pixel clock and area of the MT9P001.
#include "camera/classic/mt9p001.h"

#include "base/board_types.h"
#include "camera/classic/clock_list.h"
#include "camera/classic/mt9p001_registers.h"
#include "camera/factors.h"
#include "camera/formats.h"
#include "camera/sequencer_registers.h"
#include "link/control.h"
#include "link/recording.h"
#include "oslib/one_of.h"
#include "platform/registry.h"
#include "platform/system.h"

#include <algorithm>

using namespace mt9p001;
using camera::BothWays;

namespace {

constexpr uint32_t kFirstColumn = 32, kFirstRow = 64; // before them are dark pixels
constexpr uint32_t kFixedClock = 24;

constexpr ImageFormatRecord kFormats[]{
    {.id = 23},
    {.id = 5, .x = 256, .y = 192},
    {.id = 6, .x = 320, .y = 420},
    {.id = 7, .x = 464, .y = 348},
    {.id = 20, .x = 480, .y = 360},
    {.id = 30, .x = 600, .y = 448},
    {.id = 25, .x = 640, .y = 448},
    {.id = 8, .modeB = BothWays(2)},
    {.id = 9, .y = 120, .modeB = BothWays(2)},
    {.id = 28, .x = 768, .y = 448},
    {.id = 27, .x = 128, .y = 96, .modeB = BothWays(2)},
    {.id = 11, .x = 160, .y = 240, .modeC = BothWays(2)},
    {.id = 29, .x = 24, .y = 20, .modeC = BothWays(3)},
    {.id = 12, .x = 24, .y = 80, .modeC = BothWays(3)},
    {.id = 24, .x = 40, .y = 32, .modeC = BothWays(3)},
    {.id = 13, .modeC = BothWays(4)},
    {.id = 14, .y = 60, .modeC = BothWays(4)},
    {.id = 15, .x = 12, .y = 40, .modeC = BothWays(6)},
    {.id = 16, .x = 36, .y = 16, .modeC = BothWays(6)},
    {.id = 18, .x = 52, .y = 40, .modeC = BothWays(6)},
    {.id = 17, .x = 112, .y = 16, .modeC = BothWays(5)},
    {.id = 19, .x = 92, .modeC = BothWays(6)},
};

// The index given to GetExtendedRegister and SetExtendedRegister refers to this table, so a new
// entry belongs at the end.
constexpr ExtendedRegister kExtended[]{
    {0x0F}, {0x22}, {0x29}, {0x2A}, {0x30}, {0x3C}, {0x3D},         {0x3E},         {0x3F},
    {0x42}, {0x43}, {0x45}, {0x46}, {0x47}, {0x48}, {0x4A},         {0x4C},         {0x4D},
    {0x4E}, {0x4F}, {0x51}, {0x57}, {0x59}, {0x62}, {0x01, 0xFFFE}, {0x02, 0xFFFE}, {0x05},
};

constexpr ClockBand kClocks[]{
    {.boards = {board::kUsb2KA, board::kUsb2KC, board::kUsb2Type42, board::kUsb3KA, board::kUsb3KB,
                board::kUsb3KG, board::kUsb3KE},
     .minimum = 5,
     .maximum = 90,
     .base = 30,
     .perFactor = 13},
    {.boards = {board::kGigEKD}, .minimum = 4, .maximum = 128, .base = 83, .perFactor = 20},
    {.boards = {board::kGigEKA, board::kGigEKB, board::kGigEKG, board::kGigEPoE},
     .minimum = 4,
     .maximum = 113,
     .base = 79,
     .perFactor = 17},
    {.boards = {board::kNewGigEKH, board::kNewGigEKA, board::kNewGigEKG},
     .minimum = 5,
     .maximum = 113,
     .base = 95,
     .perFactor = 9},
};
constexpr uint32_t kFastClock = 104;      // the highest on a fast USB link
constexpr uint32_t kLowestMonoClock = 25; // on the small boards

// Binned pixels, each with what the row and the column register take for it. A third is skipped, not binned,
// in columns.
struct Binning
{
    uint32_t factor;
    uint16_t rowMode, columnMode;
};
// The low digit is the factor less 1, as SetSubsampling writes it too; the high digit adds the
// binning. For 6 the low digit is 5 in both registers.
constexpr Binning kBinnings[]{
    {1, 0x00, 0x00}, {2, 0x11, 0x11}, {3, 0x22, 0x02}, {4, 0x33, 0x33}, {6, 0x35, 0x15}};

// A factor that isn't in the table gets the entry for 1, so that one has to stay first.
const Binning& BinningBy(uint32_t factor)
{
    const auto found = std::ranges::find(kBinnings, factor, &Binning::factor);
    return found != std::end(kBinnings) ? *found : kBinnings[0];
}

}

MT9P001::MT9P001(uint16_t sensorId, CDriverBase& device)
    : ClassicSensor(sensorId, device), m_chip(device.bus, 0x48)
{
    m_formats->AddInOrder(kFormats);
}

// These have amplifiers with a further stage, and other colors.
bool MT9P001::HasNewerGains() const
{
    return IsOneOf(m_sensorId, {91, 97, 537});
}

bool MT9P001::HasFixedClock() const
{
    return IsOneOf(m_sensorId, {72, 73});
}

bool MT9P001::IsOnSmallBoard() const
{
    return IsOneOf(m_device.link.board.type, {board::kUsb3KB, board::kUsb3KE});
}

// ---- Start

int MT9P001::InitSensor(uint32_t keep)
{
    if (const auto setting = platform::LibrarySetting(platform::Root::Machine, "Mtp001LongExpSupport"))
        m_offersLongExposure = setting == 1;
    // With keep, the factors of the earlier skipping or binning stay in force for the window and
    // the clock range.
    if (!keep)
        m_factorX = m_factorY = 1;

    const uint16_t exposure[]{ShutterWidth}, x[]{ColumnStart}, y[]{RowStart};
    const uint16_t monoGain[]{GlobalGain}, colorGains[]{GreenGain1, BlueGain, RedGain, GreenGain2};
    m_sequencer = camera::MakeSequencer(
        m_device, sequencer::RegisterKind::Bus,
        {.exposure = exposure,
         .gain = IsColor() ? std::span<const uint16_t>(colorGains) : std::span<const uint16_t>(monoGain),
         .x = x,
         .y = y});

    // A color sensor gets the same AnalogA and AnalogB here as SetGainBoost writes to switch the
    // boost off.
    int code = m_chip.Run({
        {ColumnStart, 0x000A},
        {RowSize, 0x0780},
        {ColumnSize, 0x0A02},
        Chip::Step::Modify(ReadMode2, 0, 0x0020),
        {AnalogA, IsColor() ? 0x0002u : 0x0000u},
        {AnalogB, IsColor() ? 0x0003u : 0x0007u},
    });
    if (code == kSuccess)
        code = Calibrate();
    if (code == kSuccess)
        code = m_chip.Run(
            {{GainScheme, HasNewerGains() ? 0x0080u : 0x0081u}, Chip::Step::Modify(ReadMode1, 0x4000, 0)});
    // Fills the copies from the sensor. WriteRestart and the standby methods change single bits of
    // a copy and write the whole word, so a copy still at zero would wipe the other bits.
    for (const uint8_t address :
         {RowMode, ColumnMode, ColumnSize, VerticalBlanking, OutputControl, ShutterWidthHigh, ShutterWidth,
          ShutterDelay, Restart, RowSize, HorizontalBlanking})
        if (code == kSuccess)
            code = ReadKept(address);
    // The base class is called directly, because ApplyPixelClock of this class returns early for a
    // fixed clock.
    if (code == kSuccess && HasFixedClock()) // the board may still have the clock of an earlier standby
        code = ClassicSensor::ApplyPixelClock(kFixedClock, 0);
    if (code == kSuccess && m_device.link.board.extended)
        code = m_chip.Modify(PixelClockControl, 0, 0x8000);
    return code;
}

// A word that was found for this very sensor.
int MT9P001::Calibrate()
{
    constexpr uint32_t kBlock = 0x1000;
    // Zeroed, so that a read that delivers nothing fails the test for 'N' below.
    std::array<uint8_t, 13> block{};
    m_device.driver.DeviceRead(FactoryBlocks, kBlock, block.data(), block.size());
    // The marker, the number in byte 4, 0x34 and the register's address have to fit, and neither
    // half of the word may be 0xFF. Otherwise the sensor keeps its own value, which counts as
    // success.
    const bool isValid = block[0] == 'N' && block[1] == 'F' && block[2] == '1' && block[4] > 3 &&
                         block[9] == 0x34 && block[10] == Calibration && block[11] != 0xFF &&
                         block[12] != 0xFF;
    return isValid ? m_chip.Write(Calibration, block[11] << 8 | block[12]) : kSuccess;
}

// The copy changes only if the sensor took the word, so the two don't drift apart. The address
// must not exceed kHighestAddress, the end of m_kept.
int MT9P001::WriteKept(uint8_t address, uint32_t value)
{
    const int code = m_chip.Write(address, value);
    if (code == kSuccess)
        m_kept[address] = static_cast<uint16_t>(value);
    return code;
}

// Then waits for about a row.
int MT9P001::WriteRestart(uint32_t bits)
{
    // Both bits are replaced: BeginFrame | Pause halts the sensor, BeginFrame alone lets it run
    // again. The other bits of the register stay.
    const int code = WriteKept(Restart, (Kept(Restart) & ~(BeginFrame | Pause)) | bits);
    Rect area;
    const uint32_t clock = m_device.link.GetPixelClock();
    // Whole milliseconds, with the clock in MHz: 2560 columns at 5 MHz make 5164 / 5000 = 1, so it
    // sleeps 11 ms. A result of 0 means no sleep, and a clock of 0 must not reach the division.
    if (clock != 0 && m_device.link.GetSensorGeometry(&area) == kSuccess)
        if (const uint32_t ms = ((area.x1 - area.x0) * 2 + 44) / (clock * 1000))
            platform::SleepMs(ms + 10);
    return code;
}

int MT9P001::BeginStandby()
{
    // Goes without the sleep of WriteRestart; the board is waited for instead, but only after a
    // successful write.
    const int code = WriteKept(Restart, Kept(Restart) | BeginFrame | Pause);
    return code != kSuccess ? code : WaitForBoard(2);
}

int MT9P001::EndStandby()
{
    // Undoes BeginStandby: Pause is cleared, and BeginFrame starts a new frame.
    return WriteKept(Restart, (Kept(Restart) & ~Pause) | BeginFrame);
}

int MT9P001::ReadSensorRegisterWord(uint16_t* chip)
{
    *chip = 0;
    return m_chip.Read(ChipVersion, chip);
}

int MT9P001::GetExtendedRegister(uint32_t index, uint16_t* value)
{
    return ReadExtended(m_chip, kExtended, index, value);
}

int MT9P001::SetExtendedRegister(uint32_t index, uint16_t value)
{
    return WriteExtended(m_chip, kExtended, index, value);
}

// ---- Pixel clock

std::optional<ClockRange> MT9P001::GetClockRange() const
{
    // Both ends are alike, so IsClockAllowed lets no other clock through.
    if (HasFixedClock())
        return ClockRange{kFixedClock, kFixedClock};
    // The band depends on the board and on the factor in columns, so the range has to be asked for
    // again after each change of skipping or binning. An empty range is handed on as it is.
    auto range = FindClockRange(kClocks, m_device.link.board.type, m_factorX);
    const bool isUsb = m_device.link.board.IsUsb2() || m_device.link.board.IsUsb3();
    if (range && isUsb && HasFastClocks())
        range->maximum = kFastClock;
    if (range && IsOnSmallBoard() && !IsColor())
        range->minimum = kLowestMonoClock;
    return range;
}

int MT9P001::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(GetClockRange(), minimum, maximum);
}

int MT9P001::GetDefaultPixelClock(uint32_t* clock)
{
    constexpr uint32_t kDefaultOnFastLink = 96;
    // Only the small boards differ: 96 on a fast link, otherwise 25 for a monochrome sensor, which
    // is the lowest that GetClockRange allows it.
    if (HasFixedClock() || !IsOnSmallBoard())
        return Give(clock, facts.defaultClock);
    return Give(clock, m_device.link.board.fastLink ? kDefaultOnFastLink
                       : IsColor()                  ? facts.defaultClock
                                                    : kLowestMonoClock);
}

bool MT9P001::TakesListedClocksOnly() const
{
    return HasFastClocks() || m_device.link.board.IsNewGigE();
}

std::vector<uint32_t> MT9P001::ListedClocks() const
{
    if (!IsColor() && IsOnSmallBoard())
        return ClocksBetween(kLowestMonoClock, kFastClock);
    if (m_factorX == 1 || !m_device.link.board.IsNewGigE())
        return ClocksBetween(5, kFastClock);
    // With fewer columns a new GigE board reaches 113, the maximum of its band, which is added to
    // the clocks up to 112.
    std::vector<uint32_t> clocks = ClocksBetween(5, 112);
    clocks.push_back(113);
    return clocks;
}

int MT9P001::GetPixelClockCount(uint32_t* count)
{
    return Give(count, ListedClocks().size());
}

int MT9P001::GetPixelClockList(uint32_t* clocks)
{
    // The caller's array needs room for GetPixelClockCount entries. On a new GigE board that
    // number depends on m_factorX, so a count from before a change of binning no longer fits.
    std::ranges::copy(ListedClocks(), clocks);
    return kSuccess;
}

// The sensor pauses meanwhile, except where the board does.
int MT9P001::ApplyPixelClock(uint32_t clock, uint32_t)
{
    const CDrvQueueMgr& link = m_device.link;
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    // Only kFixedClock gets this far, and InitSensor has set it already.
    if (HasFixedClock())
        return kSuccess;
    if (TakesListedClocksOnly() && !std::ranges::count(ListedClocks(), clock))
        return kInvalidParameter;

    const CaptureHold hold(m_device.link);
    if (!(link.board.blockStatus && link.board.IsUsb2()))
        WriteRestart(BeginFrame | Pause);
    // The edges are set before the clock; if that fails, the clock stays as it was.
    int code = WriteSlewRates(clock);
    if (code == kSuccess)
        code = ClassicSensor::ApplyPixelClock(clock, 0);
    if (WriteRestart(BeginFrame) != kSuccess) // it would stay paused
        WriteRestart(BeginFrame);
    return code;
}

// Faster clocks need steeper edges of the pixel clock and of the data.
int MT9P001::WriteSlewRates(uint32_t clock)
{
    constexpr uint16_t kRates = 0x1F80;
    // The steps lie higher on GigE boards. A clock of 60 has passed 25 and 50 on USB, so data is
    // 4; on GigE it has passed only 30, so data is 3.
    const auto steps = m_device.link.board.IsGigE() ? std::array{30u, 70u, 100u} : std::array{25u, 50u, 75u};
    const auto data = 2 + static_cast<uint32_t>(
                              std::ranges::count_if(steps, [clock](uint32_t step) { return clock >= step; }));
    // Each rate has three bits. At 104 on USB data is 5 and clocked is 7, the most that fits,
    // which makes 0x1E80.
    const uint32_t clocked = clock >= kFastClock ? data + 2 : data;
    // Read anew, so that the bits outside kRates come from the sensor and not from an older copy.
    if (const int code = ReadKept(OutputControl); code != kSuccess)
        return code;
    return WriteKept(OutputControl, (Kept(OutputControl) & ~kRates) | clocked << 10 | data << 7);
}

// ---- Area

int MT9P001::SetAoi(const Rect& area, bool moveOnly)
{
    if (!IsWindowValid(area))
        return kInvalidParameter;
    if (moveOnly)
        return WriteWindow(area);
    const CaptureHold hold(m_device.link);
    const int code = WriteWindow(area);
    // Runs even if the window failed, but the window's error is returned first.
    const int restarted = WriteRestart(BeginFrame);
    return code != kSuccess ? code : restarted;
}

int MT9P001::WriteWindow(const Rect& area)
{
    uint32_t left = area.x0, right = area.x1, top = area.y0, bottom = area.y1;
    if (m_factorX > 1) {
        left = m_factorX * area.x0;
        // By 3 the left edge goes down to a multiple of 8, by 5 to an even column: x0 = 25 gives
        // 75 and then 72. The width stays, as right is counted from the new left.
        left -= m_factorX == 3 ? left % 8 : m_factorX == 5 ? left % 2 : 0;
        right = left + m_factorX * area.width();
    }
    if (m_factorY > 1) {
        top = m_factorY * area.y0;
        // Two rows less: 960 rows binned by 2 give a RowSize of 1918, while 1920 rows unbinned
        // give 1920.
        bottom = top + m_factorY * area.height() - 2;
    }
    // Synchronize covers the four writes, so that no frame mixes old and new values. Of the four
    // only the sizes are kept as copies.
    return FinishWindow(m_chip.RunWithBits(OutputControl, Synchronize, [&] {
        int code = m_chip.Run({{RowStart, top + kFirstRow}, {ColumnStart, left + kFirstColumn}});
        if (code == kSuccess)
            code = WriteKept(RowSize, bottom - top);
        return code == kSuccess ? WriteKept(ColumnSize, right - left + 2) : code;
    }));
}

int MT9P001::SetSubsampling(uint32_t mode)
{
    // The registers take the factor less 1: 4 becomes 3, and 1 becomes 0, which skips nothing.
    return WriteReduction(mode, camera::FactorY(mode) - 1, camera::FactorX(mode) - 1);
}

int MT9P001::SetBinning(uint32_t mode)
{
    return WriteReduction(mode, BinningBy(camera::FactorY(mode)).rowMode,
                          BinningBy(camera::FactorX(mode)).columnMode);
}

int MT9P001::WriteReduction(uint32_t mode, uint32_t rowMode, uint32_t columnMode)
{
    const CaptureHold hold(m_device.link);
    const uint32_t rowModeBefore = Kept(RowMode);
    const int code = m_chip.RunWithBits(OutputControl, Synchronize, [&] {
        int written = WriteKept(RowMode, rowMode);
        if (written != kSuccess)
            return written;
        written = WriteKept(ColumnMode, columnMode);
        // Puts the rows back, as a mode in one direction only would fit neither the old factors
        // nor the new ones.
        if (written != kSuccess)
            WriteKept(RowMode, rowModeBefore);
        return written;
    });
    if (code == kSuccess) {
        m_factorX = camera::FactorX(mode);
        m_factorY = camera::FactorY(mode);
    }
    return code;
}

int MT9P001::MirrorColumns(bool mirrored)
{
    const int code = WriteMirror(mirrored);
    if (code != kSuccess) {
        // One of the two registers may have changed already, so both go back to the mirroring that
        // m_isMirrored still holds.
        WriteMirror(m_isMirrored);
        return code;
    }
    SkipFirstColumn(mirrored);
    if (mirrored != m_isMirrored)
        RestBeforeStart(1);
    return kSuccess;
}

// A mirrored image begins at another column, unless some are left out.
int MT9P001::WriteMirror(bool mirrored)
{
    constexpr uint16_t kMirrorsColumns = 0x4000, kSkippedColumns = 0x0003;
    // Binning by 2 leaves 0x11 in ColumnMode, whose lowest bits are 1, so a mirrored image then
    // begins at an even column. An unmirrored one, or one without skipping, begins at an odd
    // column.
    const bool beginsEven = mirrored && (Kept(ColumnMode) & kSkippedColumns);
    return m_chip.Run({Chip::Step::Modify(ReadMode2, kMirrorsColumns, mirrored ? kMirrorsColumns : 0),
                       Chip::Step::Modify(ColumnStart, 1, !beginsEven)});
}
