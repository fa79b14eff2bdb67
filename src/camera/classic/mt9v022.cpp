// Start, clock, timing and area of the MT9V022.
#include "camera/classic/mt9v022.h"

#include "base/board_types.h"
#include "camera/classic/clock_list.h"
#include "camera/classic/mt9v022_registers.h"
#include "camera/factors.h"
#include "camera/formats.h"
#include "camera/sequencer_registers.h"
#include "camera/truncate.h"
#include "link/control.h"
#include "link/recording.h"
#include "oslib/one_of.h"

#include <algorithm>
#include <optional>

using namespace mt9v022;
using camera::ToU32;

namespace {

// WriteWindow adds these to the area, whose own coordinates begin at 0.
constexpr uint32_t kFirstColumn = 1, kFirstRow = 5;
constexpr uint32_t kTriggeredBlankRows = 4;
constexpr double kOverheadClocks = 255; // an exposure lasts one row more than it counts, less these

constexpr ImageFormatRecord kFormats[]{
    {.id = 13, .x = 56},           {.id = 14, .x = 56, .y = 60},  {.id = 16, .x = 200, .y = 96},
    {.id = 17, .x = 232, .y = 64}, {.id = 19, .x = 256, .y = 80},
};

constexpr ExtendedRegister kExtended[]{
    {0x20},         {0x21},         {0x22},         {0x29},         {0xC2}, {0xAF, 0x0003}, {0xA5, 0x003F},
    {0xBC, 0x003F}, {0xA6, 0x000F}, {0xA8, 0x0003}, {0xBB},         {0xBD}, {0xA9, 0x000F}, {0xAB, 0x0003},
    {0xBA, 0x007F}, {0x36, 0x007F}, {0xB0},         {0x08},         {0x09}, {0x0A},         {0x0F},
    {0x31},         {0x32},         {0x33},         {0x34},         {0x0B}, {0xC1},         {0x15},
    {0x2F},         {0x01},         {0x02},         {0x48, 0x00FF},
};

constexpr ClockBand::Boards kUsbBoards{board::kUsb2KA, board::kUsb2KC, board::kUsb2Type42, board::kUsb3KA,
                                       board::kUsb3KB, board::kUsb3KG, board::kUsb3KE};
constexpr ClockBand kClocks[]{
    {.boards = kUsbBoards, .minimum = 5, .maximum = 60, .base = 20, .perFactor = 20, .minimumPerFactor = 4},
    {.boards = {board::kGigEKD, board::kGigEKA, board::kGigEKG, board::kGigEPoE, board::kNewGigEKH,
                board::kNewGigEKA, board::kNewGigEKG},
     .minimum = 5,
     .maximum = 60,
     .base = 32,
     .perFactor = 14},
};
constexpr ClockBand kFastLinkClocks[]{
    {.boards = kUsbBoards, .minimum = 5, .maximum = 60, .base = 32, .perFactor = 14, .minimumPerFactor = 4},
};
constexpr uint32_t kSlowClock = 12, kFasterSlowClock = 24;

}

MT9V022::MT9V022(uint16_t sensorId, CDriverBase& device)
    : RowTimedSensor(sensorId, device), m_chip(device.bus, 0x48)
{
    m_formats->AddInOrder(kFormats);
}

// ---- Start

int MT9V022::InitSensor(uint32_t keep)
{
    constexpr uint16_t kNewerVersion = 0x1313;
    const uint32_t level = m_device.link.board.timingLevel;
    // Level 3 needs 50 blank rows, levels 1 and 2 need 80; with other levels the member keeps its
    // value.
    if (level >= 1 && level <= 3)
        m_minBlankRows = level == 3 ? 50 : 80;
    // Without keep the automatic functions start switched off; with it the earlier ones are
    // applied again by Use at the end.
    if (!keep)
        m_automatic = 0;
    m_hasKnees = false;
    m_controls = 0;

    const uint16_t exposure[]{ShutterWidth}, gain[]{AnalogGain};
    const uint16_t x[]{ColumnStart, ColumnSize}, y[]{RowStart, RowSize};
    m_sequencer = camera::MakeSequencer(m_device, sequencer::RegisterKind::Bus,
                                        {.exposure = exposure, .gain = gain, .x = x, .y = y});

    uint16_t version = 0;
    // If this read fails, version stays 0 and the chip is set up as one that is not the newer
    // version.
    m_chip.Read(ChipVersion, &version);
    const bool isNewer = version == kNewerVersion;
    // Plain steps replace a whole register, while Modify clears and sets single bits and keeps the
    // rest. HorizontalBlanking gets m_blankPixels, so that Timing calculates with the gap the chip
    // really has.
    int code = m_chip.Run({
        Chip::Step::Modify(PixelMode, 0x0004, 0),
        {AutoControl, 0},
        {ClockPolarity, m_device.link.IsNetworkCamera() ? 0x0000u : 0x0010u},
        {HorizontalBlanking, m_blankPixels},
        {0x10, 0x002D},
        {ColumnBias, 0x8032},
        {0x22, 0x0028},
        {AdcReference, 0x0006},
        {PixelTiming, isNewer ? 0x0003u : 0x0002u},
        {0x46, 0x1606},
        {RowNoiseControl, 0x0032},
        {RowNoiseConstant, 0x0307},
        {0x2E, 0x0004},
        {0x2B, 0x0003},
        {0x13, 0x2D30},
        Chip::Step::Modify(AnalogControl, 0, 0x0010),
        Chip::Step::Modify(Companding, 1, 0), // gamma, which whoever had the camera before may have left on
        {0x20, isNewer ? 0x03D5u : 0x01D1u},
    });
    if (code == kSuccess)
        code = m_chip.Read(DarkLevel, &m_blackLevel);
    if (code == kSuccess)
        code = m_chip.Read(TestPattern, &m_testPattern);
    if (m_testPattern & ShowsTest) // for whoever had the camera before
        m_testPattern = 0;
    if (code == kSuccess)
        code = m_chip.Run({{FirstKneeRows, 0x01E0}, {SecondKneeRows, 0x3FFE}});

    // The automatic functions measure one tile, the whole image, which the others only follow.
    for (uint8_t tile = TileWeights; tile <= TileWeightsLast && code == kSuccess; ++tile)
        code = m_chip.Write(tile, 0x0004);
    // For a width of 752 the first edge lies at 751 and the four others at 752, which leaves next
    // to nothing to the tiles behind the first. Rows are divided in the same way.
    for (uint32_t edge = 1; edge <= 5 && code == kSuccess; ++edge)
        code = m_chip.Run({{TileColumns + edge, edge == 1 ? facts.width - 1u : facts.width},
                           {TileRows + edge, edge == 1 ? facts.height - 1u : facts.height}});
    if (code == kSuccess)
        code = Use(keep ? m_auto : AutoSettings{});
    // Set even when an earlier step has failed; the caller still gets that error.
    m_device.link.SetIoModeNibble(1);
    return code;
}

int MT9V022::SetTriggerMode(uint32_t triggered)
{
    int code = m_chip.Modify(ChipControl, Snapshot, triggered ? Snapshot : 0);
    // Triggered frames have four blank rows. m_blankRows keeps the number for free running and is
    // written back when triggering ends.
    if (code == kSuccess)
        code = m_chip.Write(VerticalBlanking, triggered ? kTriggeredBlankRows : m_blankRows);
    // WriteBlankRows goes by this flag, so it changes after both registers have been written.
    if (code == kSuccess)
        m_triggered = triggered;
    WaitForBoard();
    return code;
}

int MT9V022::ReadSensorRegisterWord(uint16_t* chip)
{
    *chip = 0;
    return m_chip.Read(ChipVersion, chip);
}

int MT9V022::GetExtendedRegister(uint32_t index, uint16_t* value)
{
    return ReadExtended(m_chip, kExtended, index, value);
}

int MT9V022::SetExtendedRegister(uint32_t index, uint16_t value)
{
    return WriteExtended(m_chip, kExtended, index, value);
}

// ---- Pixel clock

// Two clocks are all that these cameras have.
bool MT9V022::HasSlowClock() const
{
    return IsOneOf(m_sensorId, {82, 83});
}

std::optional<ClockRange> MT9V022::GetClockRange() const
{
    const uint8_t board = m_device.link.board.type;
    // Type 0 is left out on its own, as it would match any unused places in the list that hold 0.
    const bool isUsb = std::ranges::count(kUsbBoards, board) != 0 && board != 0;
    // The column factor goes into the search, so the range can change with the binning.
    const auto range = isUsb && HasFastClocks() ? FindClockRange(kFastLinkClocks, board, m_factorX)
                                                : FindClockRange(kClocks, board, m_factorX);
    // The two slow clocks need a board that is in the table; for others the result stays empty.
    return range && HasSlowClock() ? ClockRange{kSlowClock, kFasterSlowClock} : range;
}

int MT9V022::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(GetClockRange(), minimum, maximum);
}

int MT9V022::GetDefaultPixelClock(uint32_t* clock)
{
    return Give(clock, HasSlowClock() ? kFasterSlowClock : facts.defaultClock);
}

// The count, the list and the check in ApplyPixelClock all come from here, which keeps them in
// agreement.
int MT9V022::ListedClocks(std::vector<uint32_t>* clocks) const
{
    const auto range = GetClockRange();
    if (!range)
        return kInvalidCameraType;
    *clocks = HasSlowClock() ? std::vector{kSlowClock, kFasterSlowClock} : ClocksBetween(5, range->maximum);
    return kSuccess;
}

int MT9V022::GetPixelClockCount(uint32_t* count)
{
    std::vector<uint32_t> clocks;
    const int code = ListedClocks(&clocks);
    return code != kSuccess ? code : Give(count, clocks.size());
}

// The caller provides room for as many clocks as GetPixelClockCount gives. After a failure the
// list is empty and nothing is copied.
int MT9V022::GetPixelClockList(uint32_t* listed)
{
    std::vector<uint32_t> clocks;
    const int code = ListedClocks(&clocks);
    std::ranges::copy(clocks, listed);
    return code;
}

int MT9V022::ApplyPixelClock(uint32_t clock, uint32_t)
{
    // A slow camera takes exactly 12 or 24, although its range would also let the values between
    // them through.
    if (HasSlowClock() && !IsOneOf(clock, {kSlowClock, kFasterSlowClock}))
        return kNotSupported;
    std::vector<uint32_t> clocks;
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    // With fast clocks, being within the range is not enough: the clock also has to be one of
    // those listed.
    if (HasFastClocks() && ListedClocks(&clocks) == kSuccess && !std::ranges::count(clocks, clock))
        return kInvalidParameter;
    int code = kSuccess;
    {
        // The block ends the hold before the wait below.
        const CaptureHold hold(m_device.link);
        code = ClassicSensor::ApplyPixelClock(clock, 0);
        // The steps within a row are counted in clocks, so they have to be written again for each
        // new clock.
        if (code == kSuccess)
            code = WriteRowTiming(clock, m_binning);
    }
    uint32_t triggered = 0;
    // Waits in free running, and also when the link can't tell whether a trigger is active.
    if (!m_device.link.IsTriggerActive(&triggered) || !triggered)
        WaitForBoard();
    return code;
}

// Steps within a row, which take the time they need at 5 MHz and more clocks at higher ones. Binned rows are
// read faster.
int MT9V022::WriteRowTiming(uint32_t clock, uint32_t binning)
{
    // Clocks below 5 count as 5, which keeps the unsigned difference from wrapping.
    const uint32_t above = std::max(clock, 5u) - 5;
    const uint32_t rows = camera::FactorY(binning);
    // At 41 MHz, 36 above the lowest, unbinned rows get 36 / 2 + 5 = 23, 16 + 9 = 25 and 11 + 18 =
    // 29. With two rows binned the last two become 17 and 23.
    const uint32_t strobe = rows == 2 ? 8 : rows == 4 ? 4 : 16, sample = rows == 2 ? 5 : rows == 4 ? 2 : 11;
    return m_chip.Run({{RowReset, above / 2 + 5},
                       {RowStrobe, above * strobe / 36 + 9},
                       {RowSample, above * sample / 36 + 18}});
}

// ---- Timing

RowTiming MT9V022::Timing(const Rect& area) const
{
    // The area counts binned pixels, so its width is multiplied to get the columns that are read.
    // 752 columns with a gap of 113 take 866 clocks.
    const double clocks = area.width() * m_factorX + m_blankPixels + 1;
    // The lost clocks are negative for usual rows, 255 - 866 = -611, since an exposure lasts one
    // row longer than the shutter counts. GetExposure uses the same rule when it calculates from
    // the register.
    return {.rowClocks = clocks,
            .readRows = area.height(),
            .minBlank = m_minBlankRows,
            .maxBlank = 31743,
            .minShutter = m_automatic & AutoShutter ? 1u : 3u,
            .maxShutter = m_automatic & AutoFrameRate ? kLongestAutoShutter : m_blankRows + area.height() - 2,
            .shutterLostClocks = kOverheadClocks - clocks};
}

int MT9V022::WriteBlankRows(uint32_t rows)
{
    // Boards without blockStatus need capturing held while this register changes.
    std::optional<CaptureHold> hold;
    if (!m_device.link.board.blockStatus)
        hold.emplace(m_device.link);
    // A frame rate set while triggered doesn't reach the chip here; SetTriggerMode writes
    // m_blankRows later.
    return m_chip.Write(VerticalBlanking, m_triggered ? kTriggeredBlankRows : rows);
}

int MT9V022::WriteShutterRows(uint32_t rows)
{
    const int code = m_chip.Write(ShutterWidth, rows);
    if (code == kSuccess) {
        m_shutterRows = rows;
        // The knees follow the shutter, so they move after m_shutterRows has its new value, and
        // not at all if the write failed.
        MoveKnees();
    }
    return code;
}

// The automatic shutter may stay open for longer than the frame.
int MT9V022::GetFrameRate(const Now& now, double* fps)
{
    // Without the automatic frame rate the blank rows decide, and the base class can calculate the
    // rate.
    if (!(m_automatic & AutoFrameRate) || now.clock == 0)
        return RowTimedSensor::GetFrameRate(now, fps);
    uint16_t shutter = 0;
    if (const int code = m_chip.Read(ShutterInUse, &shutter); code != kSuccess)
        return Give(fps, -1, code);
    // The longer of shutter and normal frame sets the rate. With a shutter of 600 rows and a
    // normal frame of 525, rows of 866 clocks at 26 MHz give about 50 images per second.
    const uint32_t rows = std::max<uint32_t>(shutter, m_blankRows + now.rect.height());
    return Give(fps, now.clock * 1e6 / (rows * Timing(now.rect).rowClocks));
}

int MT9V022::GetExposure(const Now& now, double* ms)
{
    // While the chip controls the shutter, m_shutterRows doesn't tell the exposure, so the value
    // in use is read from the chip.
    if (!ControlsShutter() || now.clock == 0)
        return RowTimedSensor::GetExposure(now, ms);
    uint16_t rows = 0;
    if (const int code = m_chip.Read(ShutterInUse, &rows); code != kSuccess)
        return Give(ms, -1, code);
    // 100 rows of 866 clocks at 26 MHz: (101 * 866 - 255) / 26000 = 3.35 ms.
    return Give(ms, ((rows + 1) * Timing(now.rect).rowClocks - kOverheadClocks) / (now.clock * 1e3));
}

// An early version of the chip wants to know whether the exposure is short.
int MT9V022::SetExposure(double ms, const Now& now, double* reached)
{
    constexpr uint16_t kEarlyVersion = 0x1311;
    constexpr double kShortMs = 10;
    double shortest = 0, longest = 0, row = 0;
    if (GetExposureRangeForTiming(&shortest, &longest, &row, now) != kSuccess)
        return Give(reached, -1, kFailure);
    // An exposure of 0 asks for the longest one.
    const double wanted = ms == 0 ? longest : std::min(ms, longest);
    int code = RowTimedSensor::SetExposure(wanted, now, reached);
    uint16_t version = 0;
    // If the version can't be read, the extra step is left out and the exposure stands.
    if (m_chip.Read(ChipVersion, &version) == kSuccess && version == kEarlyVersion) {
        // Turns the rule of GetExposure round: without the additional row and with the overhead
        // put back, what remains is the time of the rows that the shutter counts.
        const double counted = wanted - row + kOverheadClocks / (now.clock * 1e3);
        const int timed = m_chip.Write(PixelTiming, counted < kShortMs ? 0x0003 : 0x0002);
        // The first error counts, so a failure to set the exposure isn't hidden by this write.
        code = code != kSuccess ? code : timed;
    }
    return code != kSuccess ? Give(reached, -1, code) : GetExposure(now, reached);
}

int MT9V022::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    *delay = *duration = 0;
    uint32_t triggered = 0;
    if (now.clock == 0 || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    // Clocks divided by MHz give us.
    const double rowUs = Timing(now.rect).rowClocks / now.clock;
    const double exposure = m_shutterRows * rowUs;
    // The flash ends five rows before the frame does. A frame of 20 ms, rows of 40 us and 200
    // shutter rows give 20000 - 8000 - 200 = 11800 us.
    const double before = FrameUs(now) - exposure - 5 * rowUs;
    // Under a trigger, or with an exposure too long for the frame, both results stay 0 and the
    // call still succeeds.
    if (!triggered && before >= 0) {
        *delay = ToU32(before);
        *duration = ToU32(exposure);
    }
    return kSuccess;
}

// ---- Area

int MT9V022::SetAoi(const Rect& area, bool)
{
    if (!IsWindowValid(area))
        return kInvalidParameter;
    int code = WriteWindow(area);
    // The area that the automatic functions measure has to follow the image, but is written just
    // when one of them is on.
    if (code == kSuccess && m_automatic != 0)
        code = WriteAutoArea(area, {area.x0, area.y0, area.width(), area.height()});
    return FinishWindow(code);
}

int MT9V022::WriteWindow(const Rect& area)
{
    constexpr uint32_t kShortestRow = 640; // pixels; narrower areas are filled up with blank ones
    // The area is given in binned pixels, the registers want places on the sensor.
    const uint32_t left = area.x0 * m_factorX, top = area.y0 * m_factorY;
    const uint32_t right = m_factorX > 1 ? left + area.width() * m_factorX : area.x1;
    const uint32_t bottom = m_factorY > 1 ? top + area.height() * m_factorY : area.y1;

    const uint32_t read = area.width() * m_factorX;
    const uint32_t fill = m_factorX == 4 ? 73 : m_factorX == 2 ? 53 : 43;
    // Narrow areas are filled up to the same row length: 320 unbinned columns get 43 + 320 = 363
    // blank pixels, and each row takes 684 clocks, as it does for any narrower area. Binned by 2,
    // 160 columns read 320 and get 373. Timing uses the member afterwards.
    m_blankPixels = read < kShortestRow ? fill + kShortestRow - read : 113;
    // An unbinned area of 752 x 480 at the origin writes row 5, column 1, 481 rows and 754
    // columns.
    return m_chip.Run({
        {RowStart, top + kFirstRow},
        {ColumnStart, left + kFirstColumn},
        {RowSize, bottom - top + 1},
        {ColumnSize, right - left + m_factorX + 1},
        {HorizontalBlanking, m_blankPixels},
    });
}

int MT9V022::SetBinning(uint32_t mode)
{
    constexpr uint16_t kBinningBits = 0x000F;
    const CDrvQueueMgr& link = m_device.link;
    const uint32_t factorX = camera::FactorX(mode), factorY = camera::FactorY(mode);
    const bool isUsb = link.board.IsUsb2() || link.board.IsUsb3();
    // Binned columns on USB boards need 4 MHz for each step of the factor, so factor 4 is refused
    // below 16. The clock has to be raised first.
    if (isUsb && factorX > 1 && link.GetPixelClock() < 4 * factorX)
        return kInvalidPixelClock;

    // Factors 1, 2 and 4 become 0, 1 and 2, columns in the upper two bits: 4 by 2 gives 2 << 2 | 1
    // = 9.
    const uint32_t bits = factorX / 2 << 2 | factorY / 2;
    int code = m_chip.Modify(ReadMode, kBinningBits, bits);
    if (code == kSuccess)
        code = WriteRowTiming(link.GetPixelClock(), mode);
    if (code != kSuccess) {
        // The members still hold the earlier factors here, and the register goes back to them.
        m_chip.Modify(ReadMode, kBinningBits, m_factorX / 2 << 2 | m_factorY / 2);
        return code;
    }
    // From here on WriteWindow, Timing and GetClockRange calculate with the new factors, and
    // ApplyPixelClock takes the row steps from m_binning.
    m_binning = mode;
    m_factorX = factorX;
    m_factorY = factorY;
    return kSuccess;
}

int MT9V022::MirrorColumns(bool mirrored)
{
    // The same rule as in WriteBlankRows: without blockStatus, capturing is held during the
    // change.
    std::optional<CaptureHold> hold;
    if (!m_device.link.board.blockStatus)
        hold.emplace(m_device.link);
    return m_chip.Modify(ReadMode, MirrorsColumns, mirrored ? MirrorsColumns : 0);
}
