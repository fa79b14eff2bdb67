// Frame rate and exposure. The sensor counts exposures in rows; the board waits between two frames.
#include "base/board_types.h"
#include "camera/cmosis/cmv_camera.h"

#include "camera/truncate.h"
#include "link/features/request_manager.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

constexpr double kSensorClocksPerRow = 129;
constexpr double kLongestFrame = 500;  // ms
constexpr double kRounding = 1e-7;     // keeps what is a whole number but for its last digits
constexpr uint8_t kFrameDelayWord = 0; // of the board's timer

}

// ---- Parts of a frame

double CCameraCmosisCmv::RowTime() const
{
    // The sensor clock counts in MHz, so a thousandfold of it is clocks per millisecond: at 40 MHz
    // a row takes 129 / 40000 = 0.003225 ms.
    return kSensorClocksPerRow / (m_clock.SensorClock() * 1000);
}

double CCameraCmosisCmv::OverheadRows() const
{
    // Fewer lanes cost more rows: the second part is 8 rows with four lanes and 16 with two.
    return m_model.overheadRows + 32.0 / m_clock.lanes;
}

double CCameraCmosisCmv::ReadoutRows() const
{
    // One line takes 4 row times with four lanes and 8 with two, so 1000 lines on four lanes take
    // 4000 row times.
    return 16.0 / m_clock.lanes * LinesRead();
}

double CCameraCmosisCmv::ShortestFrame() const
{
    // Both kinds of board have a lower limit, and GigE also needs a gap after reading. A reading
    // of 0.5 ms becomes 0.81 and then 1 ms on GigE but stays 0.5 ms on USB. The result covers all
    // readings that make up one image.
    constexpr double kShortestOnGige = 1, kGigeGap = 0.31, kShortestOnUsb = 1 / 3.25;
    const double ms = (ReadoutRows() + OverheadRows()) * RowTime();
    const double reading =
        m_link.board.IsGigE() ? std::max(ms + kGigeGap, kShortestOnGige) : std::max(ms, kShortestOnUsb);
    return reading * Readings();
}

uint32_t CCameraCmosisCmv::ExposureRegister(double ms) const
{
    // This is the inverse of ExposureOf, rounded down to the step. Without kRounding, 12 rows that
    // come out as 11.9999999999 would be cut to 11 and then to 8 with a step of 4. A result of
    // less than one step becomes 1, as rounding leaves 0.
    return std::max(RoundDown(ToU32(ms / RowTime() - ExtraExposureRows() + kRounding), ExposureStep()), 1u);
}

// ---- Frame rate

int CCameraCmosisCmv::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    *minimum = ShortestFrame() / 1000;
    *maximum = IsMerging() ? *minimum : kLongestFrame / 1000;
    // All three values are frame times in seconds and not rates. While merging, minimum and
    // maximum are equal, as ChangeFrameRate then permits nothing but the shortest frame.
    return Give(increment, 1e-6);
}

int CCameraCmosisCmv::GetDefaultFrameRate(double* fps)
{
    return Give(fps, m_link.board.Is(board::kGigEKG) ? 18.77 : 20);
}

int CCameraCmosisCmv::SetFrameRate(double fps, const Now&, double* reached)
{
    const int code = Apply([&] { ChangeFrameRate(fps); });
    // After a failure Apply has put the former rate back, so that is what this answers together
    // with the code.
    return Give(reached, m_set.frameRate, code);
}

// Needs to run inside Apply, since it alters m_set before the writing that may throw.
void CCameraCmosisCmv::ChangeFrameRate(double fps)
{
    const double shortest = ShortestFrame();
    // The limits apply to the frame time: 1 fps means 1000 ms, is cut to 500 ms and ends as 2 fps.
    // While merging both limits are the same, so the wish has no effect.
    m_set.frameRate = 1000 / std::clamp(1000 / fps, shortest, IsMerging() ? shortest : kLongestFrame);
    const double longestExposure = IsMerging() ? ExposureOf(16.0 * m_set.merge.lines)
                                               : 1000 / m_set.frameRate - OverheadRows() * RowTime();
    // The exposure is shortened to fit the frame but does not grow back when the rate falls again.
    // The lower limit is applied last and wins if both collide.
    m_set.exposure = std::max(std::min(m_set.exposure, longestExposure), ExposureOf(IsMerging() ? 8 : 1));
    ProgramTiming();
}

// ---- Exposure

VY_RANGE_D CCameraCmosisCmv::Exposures() const
{
    constexpr uint32_t kSubsamplingBy16 = 0x1000;
    const uint32_t step = ExposureStep();
    VY_RANGE_D range{ExposureOf(step), 0, step * RowTime()};
    if (IsMerging()) {
        // In this one mode the longest exposure while merging is half as long.
        const bool isHalved = m_clock.depth == Depth::Bits12 && !m_wideClocks && m_clock.pixelClock == 80;
        range.min = ExposureOf(8);
        range.max = ExposureOf(16.0 * m_set.merge.lines) / (isHalved ? 2 : 1);
        return range;
    }
    const double rows = 1000 / m_set.frameRate / RowTime() - OverheadRows();
    const uint32_t steps = ToU32(rows + kRounding) / step;
    // Some steps at the end of the frame stay unused. With steps of 4 rows and 1000 free rows
    // there are 250 steps, of which 248 remain, or 992 rows; with subsampling by 16 it is 247.
    const uint32_t kept = m_set.subsampling == kSubsamplingBy16 ? 3 : 2;
    // The inner maximum keeps the unsigned difference from wrapping below zero when the frame
    // holds fewer steps than are kept. The outer one then lifts the result to the shortest
    // exposure.
    range.max = std::max(ExposureOf(step * (std::max(steps, kept) - kept)), range.min);
    return range;
}

int CCameraCmosisCmv::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                const Now&)
{
    const VY_RANGE_D range = Exposures();
    *minimum = range.min;
    *maximum = range.max;
    return Give(increment, range.inc);
}

// 0 stands for the longest.
int CCameraCmosisCmv::SetExposure(double ms, const Now&, double* reached)
{
    const int code = Apply([&] {
        const VY_RANGE_D range = Exposures();
        // The wish is only limited here; ProgramTiming rounds it to whole steps and stores what
        // the sensor really gets, which is then answered.
        m_set.exposure = ms == 0 ? range.max : std::max(std::min(ms, range.max), range.min);
        ProgramTiming();
    });
    return Give(reached, m_set.exposure, code);
}

int CCameraCmosisCmv::GetDualExposureRange(uint32_t* minimumMaximumIncrement)
{
    // The caller's array must have room for three values.
    std::ranges::copy(std::array<uint32_t, 3>{1, kSameExposure, 1}, minimumMaximumIncrement);
    return kSuccess;
}

int CCameraCmosisCmv::SetDualExposure(uint32_t percent)
{
    return Apply([&] {
        constexpr uint32_t kRowsOfBoth = 4;
        // A second exposure needs the area's first row and height to be multiples of 4. A height
        // of 1086 leaves 2 and is refused, unless the percentage is already in force or 100
        // switches the second exposure off.
        const bool fits = m_set.area.height() % kRowsOfBoth == 0 && m_set.area.y0 % kRowsOfBoth == 0;
        const bool isSet = percent == m_set.secondPercent; // and stays with other areas
        Require(percent == kSameExposure || fits || isSet, kNotSupported);
        Require(percent >= 1 && percent <= kSameExposure);
        m_set.secondPercent = percent;
        Write(reg::ExposureControl, ExposureControl());
        // The percentage also decides through IsSkippingPairs how rows are skipped, so the timing
        // must follow, not just the control register.
        ProgramTiming();
    });
}

// ---- All that the sensor takes over with the next frame

// How long the board waits until it starts the next frame, in units of 16 rows of one lane.
uint32_t CCameraCmosisCmv::FrameDelay(uint32_t exposureRows) const
{
    if (IsMerging())
        return m_set.merge.lines;
    const bool hasTwoLanes = m_clock.lanes == 2;
    const double unit = (hasTwoLanes ? 8 : 4) * RowTime();
    const double least = (hasTwoLanes ? 0.5 : 0.125) / m_clock.SensorClock(); // that it waits in any case
    const double wait = 1000 / m_set.frameRate - (OverheadRows() + exposureRows) * RowTime();
    // The time that passes anyway is taken off first. With four lanes at 40 MHz a unit is 0.0129
    // ms, so a wait of 10 ms less 0.003125 gives 774 units, rounded down.
    const uint32_t units = ToU32((wait - least) / unit + kRounding);
    return std::max(units, m_link.board.blockStatus ? 1u : 0u);
}

uint32_t CCameraCmosisCmv::BlackLevelRegister() const
{
    constexpr int32_t kBlack10Bits = 16262, kBlack12Bits = 15688, kCalibrated = 100;
    const bool has12Bits = m_clock.depth == Depth::Bits12;
    int32_t offset = static_cast<int32_t>(m_set.blackOffset);
    // The four levels are indexed by depth and boost, so 12 bits with gain boost take the last. A
    // measured 90 adds 10 to the offset, a measured 130 takes 30 away.
    if (m_set.calibratedBlack && m_blackCalibration)
        offset += kCalibrated - (*m_blackCalibration)[2 * has12Bits + m_set.gainBoost];
    // With 12 bits the offset counts fourfold and may be negative; with 10 bits it stops at 0. An
    // offset of 14 gives 15744 or 16276, and -16 gives 15624 or 16262.
    return has12Bits ? kBlack12Bits + 4 * offset : kBlack10Bits + std::max(offset, 0);
}

void CCameraCmosisCmv::ProgramTiming()
{
    const uint32_t rows = ExposureRegister(m_set.exposure);
    const double second = m_set.exposure * m_set.secondPercent / 100;
    const uint32_t secondRows = ExposureRegister(std::max(second, Exposures().min));
    const uint32_t skipped = FactorY(m_set.subsampling) - 1;
    // With a factor of 4, three rows are skipped. Where pairs must stay together none is skipped
    // inside the pair and 6 follow it; otherwise both registers get 3.
    const uint32_t inPair = IsSkippingPairs() ? 0 : skipped;
    const uint32_t afterPair = IsSkippingPairs() ? 2 * skipped : skipped;

    m_requestManager->BeginBatch();
    // A failure while queueing is caught here so that FlushBatch still ends the batch that was
    // begun. Its code comes first below, before that of the sending.
    const int queued = Guarded([&] {
        const auto write = [&](uint32_t address, uint32_t value, uint32_t bytes) {
            // The lowest byte goes to the lowest address: 0x012345 is written as 0x45, 0x23, 0x01.
            for (uint32_t n = 0; n < bytes; ++n)
                Check(m_requestManager->WriteRegister(address + n, value >> 8 * n & 0xFF));
        };
        Check(m_requestManager->Write24(kFrameDelayWord, FrameDelay(rows)));
        write(reg::Exposure, rows, 3);
        write(reg::SecondExposure, secondRows, 3);
        write(reg::BlackLevel, BlackLevelRegister() & 0x3FFF, 2);
        write(reg::GainControl, GainControl(), 1);
        write(reg::SkippedInPair, inPair, 2);
        write(reg::SkippedAfterPair, afterPair, 2);
    });
    const int sent = m_requestManager->FlushBatch(2);
    Check(queued != kSuccess ? queued : sent);
    // Reached only when all was sent. The stored exposure is the one the rows give, and converting
    // it again yields the same rows, so repeated calls do not shorten it.
    m_set.exposure = ExposureOf(rows);
}

}
