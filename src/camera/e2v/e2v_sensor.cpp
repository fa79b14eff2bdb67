// Start, standby and trigger of the e2v sensors.
#include "camera/e2v/e2v_sensor.h"

#include "base/board_types.h"
#include "camera/color_sets.h"
#include "camera/sequencer_registers.h"
#include "link/recording.h"
#include "link/timing.h"
#include "oslib/one_of.h"
#include "platform/system.h"

#include <algorithm>

namespace e2v {

namespace {

constexpr uint8_t kPauseClock = 2, kResumeClock = 3; // of the board's clock message

}

E2vSensor::E2vSensor(uint16_t sensorId, CDriverBase& device, const Model& model)
    : ClassicSensor(sensorId, device),
      m_model(model),
      m_isNearInfrared(std::ranges::count(model.nearInfraredIds, sensorId) != 0),
      m_link(device.link),
      m_registers(device.spi),
      m_clock(facts.defaultClock),
      m_logValue(model.logValueOffset),
      m_readRows(facts.height),
      m_lineScanRow(model.lineScanRow),
      m_window{0, 0, facts.width - 1u, facts.height - 1u},
      m_mostLines(facts.height)
{
    // Comes before any register access, as later changes start from the shadows.
    m_registers.ResetShadows(model.shadows);
    m_formats->AddInOrder(model.formats);
    for (size_t n = 0; n < m_furtherAreas.size(); ++n) {
        // Each further area is named by a bit of its own: 1, 2, 4 and so on.
        m_furtherAreas[n].area = 1u << n;
        m_furtherAreas[n].cycles = 1;
    }
}

int E2vSensor::GetSensorInfo(SensorInfoRecord* info)
{
    // Fills in the general values first; those that this family knows better replace them below.
    ClassicSensor::GetSensorInfo(info);
    info->width = facts.width * SensorsSideBySide();
    info->height = m_mostLines;
    info->masterGain = HasMasterGain();
    return kSuccess;
}

int E2vSensor::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    constexpr ColorCorrectionSet kIdentity{{1, 0, 0, 0, 1, 0, 0, 0, 1}, 0, 0, 0};
    // The middle set does nothing, in line with the kinds reported below, which leave out set 2. A
    // monochrome sensor reports none, though the sets are filled in.
    sets = {m_model.colors, kIdentity, m_model.colors};
    return Give(kind, IsColor() ? camera::kOuterColorSets : 0);
}

// ---- Boards

bool E2vSensor::IsOnUsbBoard() const
{
    return IsOneOf(m_link.board.type, {board::kUsb2KA, board::kUsb2KC, board::kUsb2Type42, board::kUsb2Type45,
                                       board::kUsb3KA, board::kUsb3KB, board::kUsb3KG, board::kUsb3KE});
}

bool E2vSensor::IsOnPlainGigeBoard() const
{
    return IsOneOf(m_link.board.type,
                   {board::kGigEKA, board::kGigEKB, board::kGigEKG, board::kGigEPoE, board::kGigEKQ});
}

bool E2vSensor::CanMerge() const
{
    // False until FinishStart has set m_initialised, so the waits during the start are reckoned in
    // whole frames.
    return m_initialised &&
           (HasMergeMemory() || IsOneOf(m_link.board.type, {board::kGigEKA, board::kGigEKG}));
}

// ---- Start

// The sensor starts without test image and line scan, either of which would refuse the settings that follow.
void E2vSensor::BeginStart()
{
    m_registers.ResetShadows(m_model.shadows);
    // No line is this short, so the next WriteArea sets up the clock.
    m_timedPixels = 0;
    m_testImage = 0;
    m_scansLine = false;
    m_merge.lines = MergeStep();
    // Needs the band height from the line before.
    m_merge.readings = m_mostLines / m_merge.lines;
    CreateSequencer();
}

void E2vSensor::CreateSequencer()
{
    const uint16_t exposure[]{kMainArea.exposureRows, kMainArea.exposureFine};
    const uint16_t gain[]{kMainArea.gain, BlueRedGains, GreenGains};
    const uint16_t x[]{kMainArea.window.firstColumn}, y[]{kMainArea.window.firstRow};
    // A monochrome sensor has just the main gain; the two color gain registers are left out of its
    // list.
    m_sequencer = camera::MakeSequencer(
        m_device, sequencer::RegisterKind::List,
        {.exposure = exposure, .gain = std::span(gain).first(IsColor() ? 3 : 1), .x = x, .y = y});
}

// The image of a color sensor begins a row further down, with a red pixel.
void E2vSensor::StartWindow()
{
    constexpr int32_t kFirstPixel = 6; // with the border that the defect correction needs
    // A color sensor starts at row 7, a monochrome one at row 6; the column is 6 for both.
    m_corner = m_origin = {kFirstPixel, kFirstPixel + IsColor()};
    m_readRows = facts.height + Border();
    // Changes the shadow alone. The bit reaches the sensor with the next write of Readout, which
    // StartReadout makes.
    if (m_correctsDefects)
        m_registers.SetShadow(Readout, m_registers.Shadow(Readout) | DefectCorrection);

    m_registers.Switch(Control, ColorSensor, IsColor());
    m_registers.WriteField(kMainArea.window.firstRow, m_origin.y);
    m_registers.WriteField(kMainArea.window.firstColumn, m_origin.x);
    m_registers.WriteField(kMainArea.window.rows, m_readRows);
    m_registers.WriteField(kMainArea.window.columns, LinePixels());
    m_registers.Change(Control, 0, OutputFormat);
    // Leaves standby and starts running in a single write, once the window is in place.
    m_registers.Change(RunControl, Standby, Running);
    ResumeBoardClock();
}

void E2vSensor::StartClocks()
{
    m_registers.Change(ClockSelect, 0x0300, 0x1C00);
}

void E2vSensor::StartReadout()
{
    m_registers.Change(kMainArea.exposureFine, 0xFF00, 0);
    m_registers.WriteField(ExposureWait, 0);
    m_registers.Change(Readout, 0x0200, FineDivider | 0x0100);
}

void E2vSensor::FinishStart(uint32_t logValue)
{
    constexpr uint32_t kFramesWithOldTimeouts = 2;
    m_registers.Change(Control, LogValue, logValue);
    // Clears the same upper byte that StartReadout clears for the main area.
    for (const AreaRegisters& area : kFurtherAreas)
        m_registers.Change(area.exposureFine, 0xFF00, 0);
    // From here on CanMerge may answer true.
    m_initialised = true;
    m_link.SetIoModeNibble(1);
    m_logGain = DefaultLogGain();
    // Sends the value that the shadow already holds; this is a write and not a change.
    m_registers.Write(ConversionTime, m_registers.Shadow(ConversionTime));
    m_link.GetTimeoutControl()->SetChangeDelayFrames(kFramesWithOldTimeouts);

    if (!HasMasterGain()) // nobody else sets them in this mode
        WriteColorGains(m_gains);
}

// ---- Standby

int E2vSensor::BeginStandby()
{
    return Guarded([&] {
        // The board's clock is paused while the sensor is still active. On the way back the sensor
        // leaves standby first, and the clock resumes after that.
        if (PausesBoardClock())
            PauseBoardClock();
        m_registers.Change(RunControl, 0, Standby);
    });
}

int E2vSensor::EndStandby()
{
    return Guarded([&] {
        m_registers.Change(RunControl, Standby, 0);
        ResumeBoardClock();
    });
}

void E2vSensor::PauseBoardClock()
{
    constexpr uint16_t kClockMeanwhile = 20;
    Check(m_device.bus.SendMessageA240(kClockMeanwhile, &kPauseClock));
}

void E2vSensor::ResumeBoardClock()
{
    if (!PausesBoardClock())
        return;
    // The board gets the message only after this pause, and with it the sensor's current clock in
    // place of the one used meanwhile.
    platform::SleepMs(20);
    Check(m_device.bus.SendMessageA240(static_cast<uint16_t>(m_clock), &kResumeClock));
}

// ---- Trigger

int E2vSensor::SetTriggerMode(uint32_t triggered)
{
    constexpr uint32_t kMergesInFreeRun = 1;
    // In this merge mode the sensor stays in free run even if a trigger is asked for, and the call
    // still succeeds. Values other than 1 mean free run too.
    return Guarded([&] { WriteTriggerMode(triggered == 1 && m_merge.mode != kMergesInFreeRun); });
}

// A failure leaves the old mode: the sensor must not wait for triggers that the board will not give.
void E2vSensor::WriteTriggerMode(bool triggered)
{
    const uint16_t before = m_registers.Shadow(RunControl);
    // Clears all four bits and sets those of the new mode, so nothing of the old one remains. A
    // triggered sensor isn't Running.
    m_registers.Change(RunControl, Running | Continuous | TriggerPin | TriggerLevel,
                       triggered ? TriggerPin : Running | Continuous);
    // m_blankRows keeps its value while the register holds 0, so the return to free run can
    // restore it.
    if (const int code = Guarded([&] { m_registers.Write(BlankRows, triggered ? 0 : m_blankRows); })) {
        // m_triggered has not changed yet and so agrees with the restored register.
        m_registers.Write(RunControl, before);
        throw VYIErrorException(code);
    }
    m_triggered = triggered;
    SendChangeTiming();
}

// ---- Changes between two frames

// The sensor runs again afterwards, whatever has failed.
void E2vSensor::WhileHalted(bool halt, const std::function<void()>& work)
{
    constexpr uint32_t kReadsForAFrame = 10000;
    // Without halt the work is done at once after the wait, and Running is neither cleared nor
    // set.
    if (halt)
        m_registers.Change(RunControl, Running, 0);
    const int code = Guarded([&] {
        // Stands if no wait is made; otherwise WaitSensorStatus overwrites it.
        m_hasSettled = true;
        if (m_sendsTimedCommands)
            WaitSensorStatus(kReadsForAFrame);
        work();
    });
    const auto run = [&] { m_registers.Change(RunControl, 0, Running); };
    // The second attempt is unguarded: if it fails too, its error reaches the caller instead of
    // that of the work.
    if (halt && Guarded(run) != kSuccess)
        run();
    Check(code);
}

// Until the sensor is in standby, or has been at rest for a while. One that isn't is changed all the same.
void E2vSensor::WaitSensorStatus(uint32_t mostReads)
{
    constexpr uint32_t kSteadyReads = 30;
    uint32_t steady = 0, reads = 0;
    for (; reads < mostReads && steady < kSteadyReads; ++reads) {
        const uint16_t status = m_registers.Read(Status);
        if (status == 0)
            break;
        // The reads at rest have to follow one another: a single read in another state after 29
        // good ones starts the count again.
        steady = (status & StateBits) == AtRest ? steady + 1 : 0;
    }
    // False when the reads have run out, which is the only trace of it, as no error is thrown.
    m_hasSettled = reads < mostReads;
}

// While merging, the sensor is done after a single band.
uint32_t E2vSensor::SettlingMs(double frames, double fps)
{
    if (!m_sendsTimedCommands)
        return 0;
    // Each band counts as a frame: 10 frames per second with 8 readings make 80, which shortens
    // the wait accordingly.
    return ClassicSensor::SettlingMs(frames, m_link.mergeMode && CanMerge() ? fps * m_merge.readings : fps);
}

// Lets the frames pass that are still on their way with the old settings.
void E2vSensor::SendChangeTiming(uint32_t frames)
{
    if (!m_sendsTimedCommands)
        return;
    uint32_t ms = frames * m_link.GetFramePeriodMs();
    // 200 ms with 5 readings become 40 ms; with 20 readings they would be 10 and are raised to 20.
    // The inner limit prevents a division by zero.
    if (m_link.mergeMode && CanMerge())
        ms = std::max(ms / std::max(m_merge.readings, 1u), 20u);
    m_device.messages.SendTimedCommand(1, static_cast<uint16_t>(ms), static_cast<uint16_t>(2 * ms), 2 * ms);
}

}
