// Frame rate, exposure, trigger and flash times of the MT9P001. The sensor handles two pixels with each
// clock, and its rows take longer where it bins them.
#include "camera/classic/mt9p001.h"

#include "camera/classic/mt9p001_registers.h"
#include "camera/truncate.h"
#include "link/control.h"

#include <algorithm>

using namespace mt9p001;
using camera::ToU32;

namespace {

// SetFrameRate clamps to these limits and GetFrameRateRange reports them, so the two have to stay
// in step.
constexpr uint32_t kMinBlankRows = 48, kMaxBlankRows = 2047;
constexpr uint32_t kTriggeredBlankRows = 8;
constexpr uint32_t kMinShutterRows = 2;
constexpr uint32_t kGlobalResetClocks = 64128;

// The low three bits count the rows or columns left out after each one that is read, so the factor
// is one more: mode 0x33 gives 3, a group of four.
uint32_t SkippedIn(uint16_t mode) // of a group of rows or columns
{
    return mode & 7;
}

// Bits 4 and 5, again one less than the factor: 0x33 gives 3, four rows binned into one.
uint32_t BinnedIn(uint16_t mode)
{
    return mode >> 4 & 3;
}

}

// ---- Rows

double MT9P001::RowClocks() const
{
    // The result is in pixel clocks, though the terms below count pairs of pixels; the last line
    // doubles them.
    const uint32_t binnedRows = BinnedIn(Kept(RowMode)), binnedColumns = BinnedIn(Kept(ColumnMode));
    // The size register holds one less than the columns. 2592 columns without skipping give 2592 /
    // 2 + 1 = 1297 pairs.
    const uint32_t pairs = (Kept(ColumnSize) + 1) / (2 * (SkippedIn(Kept(ColumnMode)) + 1)) + 1;
    const uint32_t settling = binnedColumns == 1 ? 20 : binnedColumns == 3 ? 10 : 40;
    // The blanking register counts only once it exceeds what the sensor needs, which without
    // binning is 346 + 64 + 40 = 450 pairs. A register of 0 therefore means the shortest gap.
    const uint32_t blank = std::max(Kept(HorizontalBlanking) + 1u, 346 * (binnedRows + 1) + 64 + settling);
    // A narrow window can't make a row shorter than this: 634 pairs without binning, 1120 with two
    // rows binned. The 2592 columns from above take 450 + 1297 = 1747 pairs, or 3494 clocks.
    const uint32_t shortest = 346 * (binnedRows + 1) + 288 + 140 * binnedRows;
    return 2.0 * std::max(blank + pairs, shortest);
}

// Given in pixel clocks, like RowClocks. Without binning and with a shutter delay of 0 it is 2 *
// (208 + 1 - 93.02), about 232. GetReadoutDelay takes it off the readout time.
double MT9P001::LostClocks() const
{
    return 2 * ((BinnedIn(Kept(RowMode)) + 1) * 208 + std::min(Kept(ShutterDelay) + 1, 1232) - 93.02);
}

// A shutter that is longer than the frame lengthens it.
uint32_t MT9P001::FrameRows(bool triggered) const
{
    // Rows are read in pairs, and a pair covers this many rows of the sensor.
    const uint32_t groups = 2 * (SkippedIn(Kept(RowMode)) + 1);
    // Rounded up to whole pairs: a register of 1943, which means 1944 rows, gives 1944 without
    // skipping and 2 * 486 = 972 with every second pair left out.
    const int32_t read = static_cast<int32_t>(2 * ((Kept(RowSize) + groups) / groups));
    const int32_t shutter = (Kept(ShutterWidthHigh) & 0xF) * 32 + Kept(ShutterWidth);
    // While triggered the register holds kTriggeredBlankRows, so the blank rows of free running
    // come from m_blankRows instead.
    const int32_t blank = triggered ? static_cast<int32_t>(m_blankRows) : Kept(VerticalBlanking);
    // Signed numbers are needed here, since shutter - read is negative for short exposures. With
    // 1944 rows read, 48 blank and a shutter of 2000, the blank part grows to 57 and the frame to
    // 2001 rows, one more than the shutter.
    return read + std::max(blank, std::max(8, shutter - read) + 1);
}

// ---- Frame rate

int MT9P001::GetDefaultFrameRate(double* fps)
{
    return Give(fps, IsOnSmallBoard() && m_device.link.board.fastLink ? 10 : facts.defaultFrameRate);
}

// A missing clock or a link that doesn't answer gives -1 along with the failure.
int MT9P001::GetFrameRate(const Now& now, double* fps)
{
    uint32_t triggered = 0;
    if (now.clock == 0 || !m_device.link.IsTriggerActive(&triggered))
        return Give(fps, -1, kFailure);
    return Give(fps, 1000 / (FrameRows(triggered) * RowMs(now)));
}

// These are frame times in seconds, not rates: the minimum belongs to the fastest rate. With 1944
// rows of 0.04 ms the shortest frame is (48 + 1944) * 0.00004 = 0.0797 s.
int MT9P001::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    *increment = RowMs(now) / 1000;
    *minimum = (kMinBlankRows + now.rect.height()) * *increment;
    *maximum = (kMaxBlankRows + now.rect.height()) * *increment;
    return kSuccess;
}

int MT9P001::SetFrameRate(double fps, const Now& now, double* reached)
{
    *reached = 0;
    uint32_t triggered = 0;
    if (now.clock == 0 || fps == 0 || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    constexpr double kRoundingError = 1e-6; // a rate that is set again keeps its last row
    const double wanted = 1000 / (RowMs(now) * fps) - now.rect.height() - 1 + kRoundingError;
    // Whatever rate is asked for, the blank rows stay between 48 and 2047; the caller learns the
    // resulting rate from reached.
    const uint32_t rows = std::clamp(ToU32(wanted), kMinBlankRows, kMaxBlankRows);
    // Under a trigger the register has to keep its few blank rows, so the new number is just
    // remembered and SetTriggerMode writes it when triggering ends.
    if (!triggered) {
        const CaptureHold hold(m_device.link);
        const int code = WriteKept(VerticalBlanking, rows);
        WriteRestart(BeginFrame);
        if (code != kSuccess)
            return code;
    }
    // Stored after a successful write, because GetExposureRangeForTiming takes the longest
    // exposure from it: a faster rate also shortens that limit.
    m_blankRows = rows;
    return GetFrameRate(now, reached);
}

// ---- Exposure

double MT9P001::ExposureMs(const Now& now) const
{
    // The shortest exposure already stands for two rows, so 102 rows add 100 row times to it. The
    // max keeps the unsigned difference from wrapping when m_shutterRows is 0 or 1.
    return ShortestExposure(now) + (std::max(m_shutterRows, kMinShutterRows) - kMinShutterRows) * RowMs(now);
}

int MT9P001::GetExposure(const Now& now, double* ms)
{
    return now.clock == 0 ? Give(ms, -1, kFailure) : Give(ms, ExposureMs(now));
}

// The longest exposure is two rows short of height plus blank rows: 1944 + 48 - 4 = 1988 steps
// above the shortest, which SetExposure turns into a shutter of 1990 rows.
int MT9P001::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    *increment = RowMs(now);
    *minimum = ShortestExposure(now);
    *maximum = *minimum + (m_blankRows + now.rect.height() - 4) * *increment;
    return kSuccess;
}

int MT9P001::SetExposure(double ms, const Now& now, double* reached)
{
    double shortest = 0, longest = 0, row = 0;
    if (const int code = GetExposureRangeForTiming(&shortest, &longest, &row, now); code != kSuccess)
        return Give(reached, -1, code);
    constexpr double kRoundingError = 1e-6;
    // An exposure of 0 asks for the longest one; others are moved into the range.
    const double wanted = ms == 0 ? longest : std::max(std::min(ms, longest), shortest);
    // The small addition keeps an exposure that came from GetExposure on its row when the division
    // ends just below a whole number.
    const uint32_t rows = kMinShutterRows + ToU32((wanted - shortest) / row + kRoundingError);
    if (const int code = WriteKept(ShutterWidth, rows); code != kSuccess)
        return Give(reached, -1, code);
    m_shutterRows = Kept(ShutterWidth);
    return GetExposure(now, reached);
}

// Sensors without long exposure return an error here and leave the three results untouched.
int MT9P001::GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    return m_offersLongExposure ? GetExposureRangeForTiming(minimum, maximum, increment, now)
                                : kNotSupportedByCamera;
}

// Wide gaps between the rows make each of them take longer.
int MT9P001::SetLongExposure(uint32_t on)
{
    if (!m_offersLongExposure)
        return kNotSupportedByCamera;
    // With 0x0FFF the gap becomes 4096 pairs in RowClocks. 2592 unbinned columns then take 4096 +
    // 1297 = 5393 pairs instead of 1747, and rows and exposures last about three times as long.
    const int code = WriteKept(HorizontalBlanking, on ? 0x0FFF : 0);
    if (code == kSuccess)
        m_longExposure = on;
    return code;
}

// ---- Trigger and shutter

int MT9P001::SetTriggerMode(uint32_t triggered)
{
    const CaptureHold hold(m_device.link);
    int code = m_chip.Modify(ReadMode1, Snapshot, triggered ? Snapshot : 0);
    // m_blankRows itself is not changed by triggering, so the frame rate set before comes back
    // afterwards.
    if (code == kSuccess)
        code = WriteKept(VerticalBlanking, triggered ? kTriggeredBlankRows : m_blankRows);
    Rect area;
    const bool isLong =
        !triggered && m_device.link.GetSensorGeometry(&area) == kSuccess && area.height() + 8 < m_shutterRows;
    if (code == kSuccess && isLong) // the sensor takes it for its frames only when it hears it again
        code = WriteKept(ShutterWidth, m_shutterRows);
    // The restart and the wait follow even when an earlier write has failed; the first error is
    // the one returned.
    const int restarted = WriteRestart(BeginFrame);
    const int waited = WaitForBoard(2);
    return code != kSuccess ? code : restarted != kSuccess ? restarted : waited;
}

int MT9P001::SetGlobalShutter(uint32_t on)
{
    uint32_t triggered = 0;
    if (!m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    // Any value but 1 means off, and the readers of m_globalShutter compare with 1 in the same
    // way.
    const bool global = on == 1;
    std::optional<CaptureHold> hold;
    if (global && triggered)
        hold.emplace(m_device.link);
    int code = m_chip.Write(GlobalReset, global);
    if (code == kSuccess)
        code = m_chip.Modify(ReadMode1, GlobalShutter, global ? GlobalShutter : 0);
    if (code == kSuccess && hold)
        code = WriteKept(Restart, BeginFrame);
    // Capturing goes on before the link gets its new reset time. GlobalResetTime reads
    // m_globalShutter, so that has to be set before the call below.
    hold.reset();
    m_globalShutter = on;
    return code != kSuccess ? code : m_device.link.SetGlobalResetTime(GlobalResetTime());
}

// In us, from a trigger to the moment when all rows are open.
uint32_t MT9P001::GlobalResetTime() const
{
    const uint32_t clock = m_device.link.GetPixelClock();
    // The clock is in MHz, so the quotient is in us: 64128 / 96 = 668. It is 0 without the global
    // shutter or without a clock.
    return m_globalShutter == 1 && clock != 0 ? kGlobalResetClocks / clock : 0;
}

int MT9P001::GetGlobalResetTime(uint32_t* triggerWord)
{
    return Give(triggerWord, GlobalResetTime());
}

// An exposure that is as long as the readout delays it, by this many us.
int MT9P001::GetReadoutDelay(uint32_t* captureWord, const Now& now)
{
    *captureWord = 0;
    uint32_t triggered = 0;
    if (now.clock == 0 || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    // In ms, as clock * 1e3 is the number of clocks in one.
    const double readout = now.rect.height() * RowMs(now) - (LostClocks() + 150) / (now.clock * 1e3);
    // The word stays 0 for the global shutter and for shorter exposures. With a readout of 80 ms,
    // exposures from 79.2 ms on give 80000.
    if (now.globalShutter != 1 && ExposureMs(now) >= 0.99 * readout)
        *captureWord = ToU32(readout * 1000);
    return kSuccess;
}

// ---- Flash

int MT9P001::GetFlashOffset(uint32_t* offset, const Now& now)
{
    constexpr uint32_t kRowsToFlash = 8;
    *offset = 0;
    uint32_t triggered = 0;
    if (now.clock == 0 || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    if (!triggered)
        return kSuccess;
    // With the rolling shutter the offset is eight rows, 320 us for rows of 40 us.
    if (now.globalShutter != 1)
        return Give(offset, ToU32(kRowsToFlash * RowMs(now) * 1000));
    // The reset of all rows takes pairs of clocks; measured.
    const double clock = now.clock;
    // At 96 MHz this gives about 31503 pairs, which is 656 us at two clocks each; binned rows add
    // about 10 us more.
    const double resetPairs = 0.0009188052276 * clock * clock - 11.906136 * clock + 32637.66374;
    const double binningPairs = BinnedIn(Kept(RowMode)) ? 500 : 0;
    return Give(offset, ToU32(resetPairs * 2 / clock) + 1 + ToU32(binningPairs * 2 / clock));
}

int MT9P001::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    *delay = *duration = 0;
    uint32_t triggered = 0;
    if (now.clock == 0 || !m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    const double rowUs = RowMs(now) * 1000, exposureUs = ExposureMs(now) * 1000;
    const double frameUs = FrameRows(triggered) * rowUs;
    double begin = 0, length = 0;
    if (triggered && now.globalShutter == 1) {
        // All rows open together, so the flash may last for the whole exposure without a delay.
        length = exposureUs;
    } else if (triggered) {
        // The last row opens after a whole readout, and the first closes when the exposure ends.
        // 1000 rows of 40 us and an exposure of 50 ms leave 10 ms, beginning after 40 ms.
        begin = rowUs * now.rect.height();
        length = exposureUs - begin;
    } else {
        // Here the delay counts from the start of a frame, whose first row opens frameUs -
        // exposureUs later. With a frame of 100 ms, an exposure of 80 ms and 1000 rows of 40 us,
        // it begins at 59.96 ms and lasts 40 ms.
        begin = (now.rect.height() - 1) * rowUs + (frameUs - exposureUs);
        length = frameUs - rowUs - begin;
    }
    // A negative length means that there is no moment at which all rows are open; both results
    // stay 0.
    if (length < 0)
        return kFailure;
    *delay = ToU32(begin);
    *duration = ToU32(length);
    return kSuccess;
}
