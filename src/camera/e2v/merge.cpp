// Merging: the sensor reads a band of a few rows again and again, and the board stacks them to an image.
#include "camera/e2v/e2v_sensor.h"

#include "camera/line_scan.h"
#include "link/control.h"
#include "link/timing.h"

#include <algorithm>

using camera::LineScan;

namespace e2v {

void E2vSensor::MergeCommand(uint32_t command, const CommandBuffer& buffer)
{
    Require(CanMerge(), kNotSupported);
    const uint32_t step = MergeStep();
    const camera::LineScanLimits limits{
        .defaultHeight = step,
        .heights = camera::HeightsOfBand(step, m_area.height(), facts.height),
        .positions = {0, facts.height - m_merge.lines, step},
        .secondPositions = {}, // there is no second band
    };
    if (m_merge.Answer(command, buffer, limits))
        return;
    switch (command) {
    case VY_DEVICE_FEATURE_SET_MERGE:
        return SetMergeMode(buffer.In());
    case VY_DEVICE_FEATURE_SET_MERGE_POS: {
        const uint32_t position = buffer.In();
        Require(!m_scansLine, kNotSupported);
        CheckRange(position, limits.positions.min, limits.positions.max, step);
        return SetMergeBand(position, m_merge.lines);
    }
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT: {
        const uint32_t lines = m_merge.NewValue(buffer);
        Require(std::ranges::count(limits.heights, lines) != 0);
        // A higher band may not fit where the old one lay, so it moves up: with 1024 rows,
        // position 1020 and 16 lines, it starts at 1008.
        return SetMergeBand(std::min(m_merge.position, facts.height - lines), lines);
    }
    default:
        throw VYIErrorException(kNotSupported);
    }
}

// Without merging the band is only noted, and BeginMerging writes the area later. While merging, a
// failure puts the old band back, writes the area again and throws the first error.
void E2vSensor::SetMergeBand(uint32_t position, uint32_t lines)
{
    const auto before = m_merge;
    m_merge.position = position;
    m_merge.lines = lines;
    if (!IsMerging())
        return;
    const CaptureHold hold(m_link);
    if (const int code = Guarded([&] { WriteArea(m_area); })) {
        m_merge = before;
        Guarded([&] { WriteArea(m_area); });
        throw VYIErrorException(code);
    }
}

// A sensor that fails on the way goes back to the mode it had.
void E2vSensor::SetMergeMode(uint32_t mode)
{
    Require(!m_scansLine, kNotSupported);
    Require(mode <= LineScan::kHighestMode);
    const uint32_t before = m_merge.mode;
    if (mode == before)
        return;
    if (m_longExposure) // the readings are short
        Check(SetLongExposure(0));
    // Only on the way in from normal reading: between two merging modes these members hold what
    // merging has set, and EndMerging would then restore that.
    if (!IsMerging()) {
        m_merge.wasTriggered = m_triggered;
        m_merge.usualBlankRows = m_blankRows;
    }

    const CaptureHold hold(m_link);
    const Rect area = m_area;
    const auto switchTo = [&](uint32_t wanted) {
        // Free running out of another merging mode first goes all the way back to normal reading,
        // while the other modes are entered directly. The way back after a failure follows the
        // same rule, as BeginMerging sets the mode before anything can fail in the sensor.
        if (wanted == LineScan::kOff || (wanted == LineScan::kFreeRunning && IsMerging()))
            EndMerging(area);
        if (wanted != LineScan::kOff)
            BeginMerging(wanted, area);
        TellTimes();
    };
    if (const int code = Guarded([&] { switchTo(mode); })) {
        Guarded([&] { switchTo(before); });
        throw VYIErrorException(code);
    }
}

// The sensor is in standby meanwhile, so there are no frames to wait for.
void E2vSensor::BeginMerging(uint32_t mode, const Rect& area)
{
    m_merge.mode = mode;
    m_mostLines = MergedHeight();
    const bool timed = std::exchange(m_sendsTimedCommands, false);
    // Caught here rather than passed on, so that the timed commands come back and the sensor is
    // taken out of standby after a failure too; Check throws the error afterwards.
    const int code = Guarded([&] {
        PrepareMerge();
        SwitchStandby(true);
        WriteReadoutKind();
        Check(SetTriggerMode(mode != LineScan::kFreeRunning));
        WriteArea(area);
        WriteExposure(0);
    });
    m_sendsTimedCommands = timed;
    SwitchStandby(false);
    Check(code);
}

void E2vSensor::EndMerging(const Rect& area)
{
    m_merge.mode = LineScan::kOff;
    m_mostLines = facts.height;
    m_blankRows = m_merge.usualBlankRows;
    WriteReadoutKind();
    TellTimes(); // all that follows waits for single readings, no longer for a stacked image
    Check(SetTriggerMode(m_merge.wasTriggered));
    // Clocks is asked with merging already off, and a clock above its maximum is lowered before
    // the area is written.
    if (const auto clocks = Clocks(); clocks && m_clock > clocks->maximum)
        ChangeClock(clocks->maximum);
    WriteArea(Fits(area) ? area : Rect{area.x0, 0, area.x1, facts.height - 1u}); // it may have been higher
}

void E2vSensor::TellTimes()
{
    m_link.GetTimeoutControl()->SetExposureAndFrameRate(ExposureMs(), FrameRate());
}

// Into standby, the request is repeated after each read that still shows Waking; out of it, there
// is one request and AtRest ends the wait. After 10000 reads it gives up with kTimeout. The change
// goes past the shadow of RunControl, which therefore does not show it.
void E2vSensor::SwitchStandby(bool on)
{
    constexpr uint32_t kMostReads = 10000;
    const auto request = [&] { m_registers.ReadAndChange(RunControl, Standby, on ? Standby : 0); };
    request();
    for (uint32_t reads = 0; reads < kMostReads; ++reads) {
        const uint16_t status = m_registers.Read(Status);
        if (on ? !(status & Waking) : status & AtRest)
            return;
        if (on)
            request();
    }
    throw VYIErrorException(kTimeout);
}

// A board without line scan is sent nothing, and that is no error.
void E2vSensor::SendMergeFeature()
{
    if (m_link.board.Has(capability::LineScan))
        Check(camera::SetUpBoardForLineScan(*this, m_merge.mode, m_merge.readings));
}

}
