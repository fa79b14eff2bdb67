/*
 * Works out frames, exposure and gains for sensors that expose all lines together. Time is counted
 * in sensor lines: a frame is a number of lines, and the exposure is the part of it after the
 * shutter line. Results go into m_pending, and a generation's own SendFrameRegisters passes them
 * on. After a change, RunUpdateList picks the steps that have to be repeated and their order,
 * because later steps read what earlier ones set. The helpers at the end write lanes, windows and
 * test patterns at addresses that the generation supplies.
 */
#include "camera/imx/global_shutter.h"

#include "camera/truncate.h"

#include <algorithm>

namespace camera::imx {

namespace {

constexpr uint16_t kLaneOutput = 0x205;
constexpr uint16_t kLaneMode = 0x21C;

constexpr double kLongestFrameUs = 1e6;
constexpr double kLongestExposure = 1000; // milliseconds, as the next
constexpr double kLongestLongExposure = 30000;

// Pairs of a gain setting and its factor: a setting of 50 amplifies 4 times.
constexpr GainCurve kMasterGain{{0, 1}, {25, 2}, {50, 4}, {75, 10}, {100, 24}};
constexpr double kHighestAnalogGain = 29.8;

}

CCameraSonyImx_GS::CCameraSonyImx_GS(uint16_t sensorId, CDriverBase& device, const Wiring& wiring,
                                     const GainCurve& colorGain, const CCamera* previous)
    : CCameraSonyImx(sensorId, device, wiring, previous), m_gainCurves{kMasterGain, colorGain}
{
}

void CCameraSonyImx_GS::RunUpdateList(Change change)
{
    switch (change) {
    // Binning comes before the windows because ApplyBinning changes the size of the area that they
    // are made from. The clocks come last, since they end with the timing, which depends on the
    // readout.
    case Change::All:
        UpdateSubsampling();
        UpdateBinning();
        UpdateCaptureFlags();
        UpdateTestPattern();
        UpdateBitModeRegisters();
        UpdateMirror();
        UpdateAoiWindows();
        UpdateTriggerMode();
        UpdateLineScanConfig();
        UpdateBlackLevel();
        return UpdateClocks();
    case Change::LineScan:
        UpdateMirror();
        UpdateAoiWindows();
        UpdateTriggerMode();
        UpdateLineScanConfig();
        return UpdateTiming();
    case Change::Area:
        UpdateLineScanConfig();
        return UpdateTiming();
    case Change::SeveralAreas:
        UpdateMirror();
        [[fallthrough]];
    case Change::Readout:
        UpdateAoiWindows();
        return UpdateTiming();
    case Change::ColorMode:
        UpdateBitModeRegisters(); // overwrites lane bits, which the clock's registers put right
        [[fallthrough]];
    case Change::BitMode:
        UpdateTestPattern();
        UpdateBlackLevel();
        [[fallthrough]];
    case Change::WideClocks:
    case Change::LongExposure:
        return UpdateClocks();
    case Change::PixelClock:
        UpdatePixelClockRegisters();
        [[fallthrough]];
    case Change::TriggerMode:
    case Change::ExposureWhileLong:
        return UpdateTiming();
    // The shutter line is counted within the frame, so a new frame length needs a new exposure
    // calculation.
    case Change::FrameRate:
        UpdateExposure();
        [[fallthrough]];
    case Change::Exposure:
    case Change::ExposureWhileTriggered:
    case Change::GainScale:
        UpdateGains();
        return FlushShadowRegisters();
    case Change::TestImage:
        UpdateBlackLevel();
        [[fallthrough]];
    case Change::Gain:
    case Change::BlackLevel:
        return FlushShadowRegisters();
    }
}

void CCameraSonyImx_GS::UpdateClocks()
{
    // The choice is made from the list and the registers follow the choice. Timing has to be last
    // because the length of a line depends on the clock. A change of the clock alone enters at the
    // third step.
    UpdatePixelClockList();
    UpdatePixelClockChoice();
    UpdatePixelClockRegisters();
    UpdateTiming();
}

// ---- Frames and exposure

int CCameraSonyImx_GS::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    const double line = GetLineTimeUs(); // all times here are microseconds
    double longest = kLongestFrame * line;
    double shortest = GetReadoutLines() * line;
    if (m_set.longExposure) {
        // In this mode the exposure dictates the frame, so both limits are equal. The readout is
        // applied after the upper limit and wins over it.
        const double exposed = m_set.exposure * 1000 + (m_set.triggered ? kFirstTriggeredLine * line : 0);
        shortest = longest = CapLongFrame(std::max(std::min(exposed, longest), shortest));
    } else if (m_set.merge.IsOn())
        shortest = longest = ReadingsPerImage() * line * GetReadingLines();
    else if (!(m_debug & Debug::AnyFrameRate)) {
        // Rounds up to whole lines: a limit of 10.4 lines becomes 11. The readout still wins if it
        // takes longer, and a frame lasts at most a second.
        shortest = std::max((ToU32(kShortestFrame / line) + 1) * line, shortest);
        longest = std::min(kLongestFrameUs, longest);
    }
    return GiveFrameTimes(shortest, longest, minimum, maximum, increment);
}

int CCameraSonyImx_GS::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                 const Now&)
{
    uint32_t frame = m_pending.frameLines;
    uint32_t firstLine = m_model.minShutterLine;
    // The frame grows with a long exposure, so its present length sets no limit here.
    if (m_set.longExposure)
        frame = kLongestFrame;
    else if (m_set.merge.IsOn()) {
        frame = GetReadingLines();
        firstLine = m_set.triggered ? kFirstTriggeredLine : firstLine;
    } else if (m_set.triggered)
        firstLine = std::max(firstLine, kFirstTriggeredLine);

    // With a frame of 1000 lines and a first line of 10, at most 990 lines can be exposed.
    double longest = ExposureOfLines(frame - firstLine);
    if (!(m_debug & Debug::AnyExposure))
        longest = std::min(longest, m_set.longExposure ? kLongestLongExposure : kLongestExposure);
    *minimum = ExposureOfLines(1);
    *maximum = ExposureOfLines(WholeLinesIn(longest));
    return Give(increment, GetLineTimeMs());
}

// The exposure runs from the shutter line to the end of the frame.
void CCameraSonyImx_GS::SetExposureLines(uint32_t lines)
{
    const uint32_t frame = m_pending.frameLines;
    // The inner minimum keeps the unsigned subtraction from wrapping when more lines are asked for
    // than the frame has. With a frame of 1000, 300 lines start at 700, and 1200 lines start at
    // minShutterLine.
    uint32_t start = std::max<uint32_t>(frame - std::min(frame, lines), m_model.minShutterLine);
    if (m_set.triggered && m_set.merge.mode != LineScan::kFreeRunning)
        start = std::max(start, kFirstTriggeredLine);
    m_pending.shutterLine = start;
    // Normally the exposure that was reached is stored: if the frame has 1000 lines and the
    // shutter can't start before 10, asking for 995 stores 990. A long exposure keeps the wanted
    // length, because GetFrameRateRange derives the frame from it.
    m_set.exposure = ExposureOfLines(m_set.longExposure ? lines : frame - start);
}

void CCameraSonyImx_GS::SetFrameRateInternal(double fps)
{
    // Line scan ignores the wanted rate, as its readings have a fixed length. The stored rate
    // covers the whole image, hence the factor below.
    const uint32_t lines = m_set.merge.IsOn() ? GetReadingLines() : GetPeriodLines(fps);
    SetFrameLength(lines);
    StoreFrameRate(ReadingsPerImage() * lines);
}

uint32_t CCameraSonyImx_GS::GetTimerStart(bool byInput) const
{
    uint32_t start = m_pending.shutterLine;
    if (byInput && !m_set.merge.IsOn()) {
        const uint32_t exposure = m_pending.frameLines - m_pending.shutterLine;
        // A new exposure may overlap the readout before it, but must not end too early. With 1000
        // readout lines and a pause of 25, an exposure of 300 lines starts at 725. One longer than
        // 1025 gives 0, and the second term takes over: at 0.01 ms a line it is 5.
        const uint32_t busy = GetReadoutLines() + m_wiring.pauseLines;
        start = std::max(busy - std::min(busy, exposure), ToU32(kExposureOffset / GetLineTimeMs() + 1) + 3);
    }
    return std::max<uint32_t>(start, m_model.minTimerLine) + 1;
}

void CCameraSonyImx_GS::WriteTimerWords()
{
    // The frame word counts from zero, so 1000 lines are written as 999. The exposure word is a
    // length, not the position of the shutter line.
    WriteTimer(kFrameWord, m_pending.frameLines - 1);
    WriteTimer(kExposureWord, m_pending.frameLines - m_pending.shutterLine);
    WriteTimer(kStartWord, m_pending.timerStart);
}

void CCameraSonyImx_GS::WriteTrigger(uint32_t address, bool on)
{
    SetBits(address, 0x01, on);
    // Both copies change after the register, and before the caller updates the timing, since
    // SetExposureLines reads m_set.triggered.
    m_set.triggered = m_pending.triggered = on;
    AwaitTriggerSwitch();
}

uint32_t CCameraSonyImx_GS::GetFreeRunFlashOffset() const
{
    constexpr uint32_t kFirstLine = 22;
    return ToU32((std::max(m_written.shutterLine, kFirstLine) - kFirstLine - 0.5) * GetLineTimeUs());
}

int CCameraSonyImx_GS::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now&)
{
    *delay = 0;
    return Give(duration, ToU32(m_set.exposure * 1000));
}

// ---- Readout

void CCameraSonyImx_GS::WriteLanes(std::span<const LaneCodes> codes, uint32_t lanes, uint32_t modeMask)
{
    const auto row = std::ranges::find(codes, lanes, &LaneCodes::lanes);
    // A number of lanes that the table lacks is refused before a register changes.
    Require(row != codes.end());
    WriteMasked(kLaneOutput, row->output, 0xF0);
    WriteMasked(kLaneMode, row->mode, modeMask);
}

uint32_t CCameraSonyImx_GS::BandsOf(const Area& window)
{
    // A window with a width but no height gives 0x1, so it is switched on in one direction alone.
    return (window.width != 0 ? 0x1 : 0) | (window.height != 0 ? 0x2 : 0);
}

void CCameraSonyImx_GS::WriteWindow(uint32_t address, const Area& window)
{
    WriteWord(address, window.x);
    WriteWord(address + 2, window.y);
    WriteWord(address + 4, window.width);
    WriteWord(address + 6, window.height);
}

// ---- Levels

int CCameraSonyImx_GS::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                       uint32_t)
{
    return Apply([&] {
        ApplyGainFactors(m_gainCurves.Change(m_set.gains, m_link, m_color, *master, red, green, blue));
        RunUpdateList(Change::Gain);
    });
}

int CCameraSonyImx_GS::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                       uint32_t* blue)
{
    return m_gainCurves.Tell(gain, m_color, master, red, green, blue);
}

void CCameraSonyImx_GS::ApplyGainFactors(const GainFactors& gains)
{
    Check(m_link.SetFirmwareRgbGains(gains.red, gains.green, gains.blue));
    // The sensor amplifies by the master gain, the board's firmware by the colors. Analog gain is
    // used up first: a master of 24 with boost makes 96, of which 29.8 is analog (294 tenths of a
    // decibel) and the remaining 3.22 digital (101). Up to 29.8 the digital part is 0.
    const double gain = (m_set.gainBoost ? 4 : 1) * gains.master * m_set.sourceGain;
    const double analog = std::min(gain, kHighestAnalogGain);
    m_pending.analogGain = ToU32(TenthsOfDecibel(analog));
    m_pending.digitalGain = ToU32(TenthsOfDecibel(gain / analog));
    m_set.gains = gains;
}

void CCameraSonyImx_GS::WriteTestPattern(const PatternRegisters& at, const TestPattern& pattern)
{
    // Three settings share the control register, so each write is masked to its own bits.
    SetBits(at.control, 0x01, pattern.on);
    SetBits(at.control, 0x02, !pattern.IsLine());
    WriteMasked(at.control, GetPatternCode(pattern.pattern), 0xF8);
    WriteWord(at.value1, pattern.value1, 0x1F);
    WriteWord(at.value2, pattern.value2, 0x1F);
    WriteWord(at.column, pattern.column, at.columnMask);
    WriteWord(at.row, pattern.row, 0x0F);
}

}
