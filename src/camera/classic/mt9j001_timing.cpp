// Pixel clock, frame rate, exposure and flash times of the MT9J001. It reads its pixels with twice the pixel
// clock.
#include "base/board_types.h"
#include "camera/classic/mt9j001.h"

#include "camera/classic/mt9j001_registers.h"
#include "camera/truncate.h"
#include "oslib/one_of.h"
#include "platform/system.h"

#include <algorithm>

using namespace mt9j001;
using camera::ToU32;

namespace {

constexpr uint32_t kLowestClock = 5, kHighestClock = 100; // MHz, that the PLL makes
constexpr uint32_t kInputClock = 24;
constexpr uint32_t kMaxBlankRows = 16000, kMinShutterRows = 3;

// How the PLL makes the clocks up to one, from 24 MHz: it divides them, multiplies the rest with the pixel
// clock, and divides that for the pixels and for the output.
struct PllSetting
{
    uint32_t highestClock;
    uint16_t divider, multiplier;
    uint16_t videoSystem, videoPixel, outputSystem, outputPixel;
};
// The rows must rise by highestClock, as PllFor takes the first that reaches the clock. In each
// row, 24 MHz times multiplier and clock over the divider gives twice the clock after the video
// dividers and the clock itself after the output dividers. For 48 MHz the fifth row makes 24 * 96
// / 4 = 576 MHz, then 576 / 6 = 96 for the pixels and 576 / 12 = 48 for the output.
constexpr PllSetting kPll[]{
    {9, 3, 10, 8, 5, 8, 10}, {15, 3, 5, 4, 5, 4, 10}, {23, 4, 4, 4, 3, 2, 12}, {34, 3, 2, 4, 2, 2, 8},
    {50, 4, 2, 2, 3, 1, 12}, {96, 3, 1, 2, 2, 1, 8},  {100, 6, 1, 1, 2, 1, 4},
};

// The clock must not be above kHighestClock: no row would match, and the end of the table would be
// read. ApplyPixelClock makes sure of it with IsPossible.
const PllSetting& PllFor(uint32_t clock)
{
    return *std::ranges::find_if(kPll, [clock](const PllSetting& row) { return clock <= row.highestClock; });
}

bool IsPossible(uint32_t clock)
{
    return clock >= kLowestClock && clock <= kHighestClock;
}

}

// ---- Pixel clock

std::optional<ClockRange> MT9J001::GetClockRange() const
{
    const uint8_t board = m_device.link.board.type;
    const auto upTo = [](uint32_t clock) { return ClockRange{kLowestClock, clock}; };
    // The clock comes back before the scaler or the binning that allowed it.
    const bool isKnown = IsOneOf(board, {board::kUsb2KA, board::kUsb2KC, board::kUsb2Type42, board::kGigEKD,
                                         board::kGigEKA, board::kGigEKG, board::kGigEPoE});
    if (keepSettings && isKnown)
        return upTo(kHighestClock);
    if (IsOneOf(board, {board::kGigEKA, board::kGigEKG, board::kGigEPoE}))
        return upTo(68);
    if (board == board::kGigEKD)
        return upTo(m_binsColumns ? 100 : 90);
    if (!isKnown)
        return std::nullopt;
    // Smaller images leave room on the link.
    if (m_scale > 40 && Scales())
        return upTo(80);
    // Each sixteenth of scale above 1 allows three quarters of a MHz more, up to a scale of 2: 8
    // sixteenths give 36 + 26 / 4 = 42, and 16 give 48. From there to a scale of 2.5 it stays at
    // 48.
    const uint32_t sixteenths = Scales() ? std::min(m_scale, 2 * kUnscaled) - kUnscaled : 0;
    return upTo(36 + (3 * sixteenths + 2) / 4);
}

int MT9J001::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(GetClockRange(), minimum, maximum);
}

int MT9J001::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!GetClockRange())
        return kInvalidCameraType;
    if (!IsClockAllowed(clock, GetClockRange()) || !IsPossible(clock))
        return kInvalidParameter;
    return ChangeClock(clock);
}

int MT9J001::ChangeClock(uint32_t clock)
{
    constexpr uint32_t kSettlesMs = 30;
    return WriteTogether([&] {
        return WhileStopped([&] {
            int code = kSuccess;
            if (!m_device.link.board.blockStatus)
                code = m_device.bus.SendMessageA240(kInputClock, nullptr);
            if (code == kSuccess)
                code = WriteClock(clock);
            // WriteClock stores m_clock on success, so after a failure it still holds the earlier
            // clock, or 0 if there was none. The caller gets the first error even if the earlier
            // clock could be written again.
            if (code != kSuccess && m_clock != 0) // half a setting gives no clock at all
                WriteClock(m_clock);
            platform::SleepMs(kSettlesMs);
            return code;
        });
    });
}

int MT9J001::WriteClock(uint32_t clock)
{
    const PllSetting& pll = PllFor(clock);
    // The slew rate goes into two fields of three bits each: at 48 MHz it is 4, which gives 0x9000
    // under the mask 0xFC00.
    const uint32_t slewRate = clock < 15   ? 2
                              : clock < 30 ? 3
                              : clock < 60 ? 4
                              : clock < 80 ? 5
                              : clock < 95 ? 6
                                           : 7;
    const int code = m_chip.Run({
        {PllDivider, pll.divider},
        {PllMultiplier, pll.multiplier * clock},
        {VideoSystemDivider, pll.videoSystem},
        {OutputSystemDivider, pll.outputSystem},
        {VideoPixelDivider, pll.videoPixel},
        {OutputPixelDivider, pll.outputPixel},
        Chip::Step::Modify(ClockControl, 0x0303, 0x0101),
        Chip::Step::Modify(OutputDrivers, 0xFC00, slewRate << 13 | slewRate << 10),
    });
    if (code == kSuccess)
        m_clock = clock;
    return code;
}

// ---- Lines

uint32_t MT9J001::ClocksInLine(uint32_t width) const
{
    const bool isWhole = m_factorX == 1;
    const uint32_t groups = 2 * m_factorX; // pairs of columns, and those that are left out
    const uint32_t sent = 2 * (width + 2) + 94;
    const uint32_t read = (isWhole ? 1134 : 2082) + (width + groups) / groups;
    const uint32_t clocks = std::max({sent, read, isWhole ? 1648u : 3264u});
    return m_factorX == 4 ? clocks * 10 / 16 : clocks;
}

double MT9J001::RowUs(uint32_t width, uint32_t clock) const
{
    // Zero stands for an impossible clock, and the frame rate methods test for it. At 48 MHz, 2658
    // clocks last 27.6875 us.
    return IsPossible(clock) ? ClocksInLine(width) / (2.0 * clock) : 0;
}

double MT9J001::ExposureUs(uint32_t rows, uint32_t width, uint32_t clock) const
{
    return (double(rows) * ClocksInLine(width) + ExposureOffset()) / (2.0 * clock);
}

int MT9J001::GetGlobalResetTime(uint32_t* triggerWord)
{
    constexpr uint32_t kStepsInUs = 4;
    const double rowUs = RowUs(Scaled(m_area).width(), m_clock);
    return Give(triggerWord, IsOnGigeBoard() ? ToU32(rowUs * kStepsInUs) : 0);
}

// ---- Frame rate

int MT9J001::GetFrameRate(const Now& now, double* fps)
{
    const double rowUs = RowUs(Scaled(now.rect).width(), now.clock);
    return Give(fps, rowUs > 0 && m_frameRows ? 1e6 / (m_frameRows * rowUs) : 0);
}

int MT9J001::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    // The limits are frame times in seconds, not rates, and the increment is the time of one row.
    // It is zero for an impossible clock, which makes the call fail at its end.
    const Rect read = Scaled(now.rect);
    *increment = RowUs(read.width() + MarginX(), now.clock) / 1e6;
    *minimum = (read.height() + MarginY() + MinBlankRows()) * *increment;
    *maximum = (read.height() + MarginY() + kMaxBlankRows) * *increment;
    return *increment > 0 ? kSuccess : kFailure;
}

int MT9J001::SetFrameRate(double fps, const Now& now, double* reached)
{
    *reached = 0;
    double shortest = 0, longest = 0, row = 0;
    if (GetFrameRateRange(&shortest, &longest, &row, now) != kSuccess)
        return kFailure;
    const Rect read = Scaled(now.rect);
    // A rate of zero or less asks for the longest frame.
    const double frame = fps > 0 ? std::clamp(1 / fps, shortest, longest) : longest;
    const uint32_t rows = ToU32(frame * 1e6 / RowUs(read.width(), now.clock) + 0.5);
    // Taking the greater value first keeps the unsigned difference from wrapping around. For 15
    // frames a second at 48 MHz and 1280 by 1024 pixels without scaling, 66667 us over 27.6875
    // give 2408 rows, 1384 of them blank.
    const uint32_t blank = std::max(rows, read.height()) - read.height();
    const int code = WriteTogether([&] { return WriteFrame(read, std::max(blank, MinBlankRows())); });
    return code != kSuccess ? code : GetFrameRate(now, reached);
}

int MT9J001::WriteFrame(const Rect& read, uint32_t blankRows)
{
    // FrameRows has 16 bits, so the sum is capped. m_blankRows keeps the uncapped number, because
    // WriteWindow adds it to the height of a later area.
    const uint32_t rows = std::min(read.height() + blankRows, 0xFFFFu);
    const int code = m_chip.Run({{LineClocks, ClocksInLine(read.width())}, {FrameRows, rows}});
    if (code == kSuccess) {
        m_frameRows = rows;
        m_blankRows = blankRows;
    }
    return code;
}

// ---- Exposure

int MT9J001::GetExposure(const Now& now, double* ms)
{
    if (!IsPossible(now.clock))
        return Give(ms, -1, kFailure);
    return Give(ms, ExposureUs(m_shutterRows, Scaled(now.rect).width(), now.clock) / 1000);
}

int MT9J001::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now& now)
{
    // The exposure has to fit into the frame, so m_frameRows must be written first and have at
    // least 5 rows. A change of frame rate or area moves the upper limit.
    if (!IsPossible(now.clock) || m_frameRows < kMinShutterRows + 2)
        return kFailure;
    const uint32_t width = Scaled(now.rect).width();
    const double offsetRows = double(ExposureOffset()) / ClocksInLine(width);
    *minimum = ExposureUs(kMinShutterRows, width, now.clock) / 1000;
    *maximum = ExposureUs(ToU32(m_frameRows - 0.5 - offsetRows), width, now.clock) / 1000;
    *increment = RowUs(width, now.clock) / 1000;
    return kSuccess;
}

int MT9J001::SetExposure(double ms, const Now& now, double* reached)
{
    double shortest = 0, longest = 0, row = 0;
    if (GetExposureRangeForTiming(&shortest, &longest, &row, now) != kSuccess)
        return Give(reached, -1, kFailure);
    const double wanted = ms == 0 ? longest : std::clamp(ms, shortest, longest);
    // An exposure of 0 has become the longest one by now. The rest is rounded to whole rows,
    // counted from the shortest exposure.
    const uint32_t rows = kMinShutterRows + ToU32((wanted - shortest) / row + 0.5);
    const int code = WriteTogether([&] {
        const int written = m_chip.Write(ShutterRows, rows);
        if (written != kSuccess)
            return written;
        // The sensor already has these rows, so they are stored even if the global reset fails
        // after them.
        m_shutterRows = rows;
        return WriteGlobalReset(ExposureUs(rows, Scaled(now.rect).width(), now.clock), now.clock);
    });
    return code != kSuccess ? Give(reached, -1, code) : GetExposure(now, reached);
}

// When all rows open and close at once after a trigger, in units of 32 clocks.
int MT9J001::WriteGlobalReset(double exposureUs, uint32_t clock)
{
    constexpr double kStartUs = 50, kUnit = 32;
    // At 48 MHz a microsecond has 96 clocks, or 3 units. The start is then 150, and an exposure of
    // 100000 us ends at 300150, which is sent as 4 and 0x9476.
    const uint32_t start = ToU32(2 * clock * kStartUs / kUnit + 0.5);
    const uint32_t end = ToU32(2 * clock * exposureUs / kUnit + start + 0.5);
    return m_chip.Run(
        {{GlobalResetStart, start}, {GlobalResetEndHigh, end >> 16}, {GlobalResetEndLow, end & 0xFFFF}});
}

int MT9J001::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    *delay = *duration = 0;
    uint32_t triggered = 0;
    if (!IsPossible(now.clock) || m_frameRows == 0 || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    const Rect read = Scaled(now.rect);
    const double row = RowUs(read.width(), now.clock), frame = m_frameRows * row;
    const double exposure = ExposureUs(m_shutterRows, read.width(), now.clock);
    const double spread = (read.height() - 1) * row;
    // Rows open one after another, so they are open together from the opening of the last to the
    // closing of the first. With 1024 rows of 27.6875 us the spread is 28324 us, and an exposure
    // of 40000 us leaves 11676 us for the flash.
    double begin = frame - exposure + spread, length = exposure - spread;
    // Here the rows open together, so the flash may last the whole exposure. The 50 us are those
    // of kStartUs in WriteGlobalReset.
    if (triggered && now.globalShutter) {
        begin = row + 50;
        length = exposure;
    } else if (triggered)
        begin = 2 * row + spread;
    // If the rows share less than one row time, there is no useful flash, and both results stay 0.
    if (length < row || (!triggered && begin > frame - row))
        return kFailure;
    *delay = ToU32(begin + 0.5);
    *duration = ToU32(length + 0.5);
    return kSuccess;
}
