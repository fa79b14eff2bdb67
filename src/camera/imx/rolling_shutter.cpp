/*
 * Carries changed settings through to sensors with a rolling shutter, and works out their frame
 * lengths, exposure limits, flash times and gains. RunUpdateList maps a kind of change to a chain
 * of updates whose order matters: the clock settles the line time, the frame rate then limits the
 * exposure, and the timing follows both. Lengths are counted in lines and converted with the
 * present line time, so they have to be worked out anew after a change of clock. Derived classes
 * supply the shutter registers and the period of triggered line scan readings.
 */
#include "camera/imx/rolling_shutter.h"

#include "camera/feature_bits.h"
#include "camera/truncate.h"

#include <algorithm>

namespace camera::imx {

CCameraSonyImx_RS::CCameraSonyImx_RS(uint16_t sensorId, CDriverBase& device, const Wiring& wiring,
                                     double highestGain, const CCamera* previous)
    : CCameraSonyImx(sensorId, device, wiring, previous),
      m_gainCurves{.master = GainCurve::Exponential(highestGain), .color = GainCurve::Exponential(5)}
{
}

int CCameraSonyImx_RS::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        // A failure of the base class ends the start here, before the I/O mode is touched.
        Check(CCameraSonyImx::InitSensor(keep));
        m_link.SetIoModeNibble(0);
    });
}

int CCameraSonyImx_RS::GetSensorInfo(SensorInfoRecord* info)
{
    const int code = CCameraSonyImx::GetSensorInfo(info);
    // Overwrites what the base class has filled in, so it has to come after that call.
    info->globalShutter = 0;
    return code;
}

uint32_t CCameraSonyImx_RS::GetFeatureMask() const
{
    const uint32_t always = feature::SourceGain | feature::BlackReference | feature::BitDepth;
    return m_link.board.Is(kBoardLevelCamera) ? always : always | feature::Merge;
}

void CCameraSonyImx_RS::RunUpdateList(Change change)
{
    switch (change) {
    case Change::All:
        UpdateCaptureFlags();
        UpdateTriggerMode();
        UpdateMirror();
        UpdateBitModeRegisters();
        UpdateAoiWindows();
        UpdateTestPattern();
        UpdateLineScanConfig();
        // Runs the chain of Change::PixelClock at its end, so frame rate, exposure and timing are
        // also updated for Change::All.
        return UpdateClocks();
    case Change::LineScan:
        UpdateTriggerMode();
        UpdateMirror();
        UpdateAoiWindows();
        [[fallthrough]];
    case Change::TriggerMode:
        UpdateLineScanConfig();
        UpdateExposure();
        return UpdateTiming();
    case Change::Readout:
        UpdateAoiWindows();
        [[fallthrough]];
    case Change::Area:
        UpdateLineScanConfig();
        return UpdateTiming();
    case Change::ColorMode:
        UpdateBitModeRegisters(); // overwrites lane bits, which the clock's registers put right
        [[fallthrough]];
    // The bit mode itself is not written here. UpdatePixelClockChoice switches it if the chosen
    // clock needs another.
    case Change::BitMode:
        UpdateTestPattern();
        return UpdateClocks();
    case Change::LongExposure:
        // The long exposure decides whether some clocks are offered, so the present clock may have
        // dropped out of the list and a near one has to replace it.
        UpdatePixelClockList();
        UpdatePixelClockChoice();
        [[fallthrough]];
    case Change::PixelClock:
        UpdatePixelClockRegisters();
        UpdateFrameRate(); // it limits the exposure, which triggered and long frames then follow
        UpdateExposure();
        [[fallthrough]];
    // A long or triggered frame is as long as its exposure demands, so these two need the timing,
    // where a usual exposure gets by with gains and a flush.
    case Change::ExposureWhileLong:
    case Change::ExposureWhileTriggered:
        return UpdateTiming();
    case Change::FrameRate:
        UpdateExposure();
        [[fallthrough]];
    case Change::Exposure:
    case Change::GainScale:
        UpdateGains();
        return FlushShadowRegisters();
    case Change::TestImage:
        UpdateBlackLevel();
        [[fallthrough]];
    case Change::Gain:
    case Change::BlackLevel:
        return FlushShadowRegisters();
    // Nothing is left to do for several areas: ApplyMultiAoi and ResetMultiAoi call SetArea before
    // they come here.
    case Change::SeveralAreas:
    case Change::WideClocks:
        return;
    }
}

void CCameraSonyImx_RS::UpdateClocks()
{
    UpdatePixelClockList();
    UpdateBlackLevel();
    UpdatePixelClockChoice();
    // Runs even if the choice has changed nothing, because Change::ColorMode has overwritten lane
    // bits that the clock's registers must restore.
    RunUpdateList(Change::PixelClock);
}

// ---- Frames

// A triggered frame lasts as long as its exposure, or as its readout where that takes longer. An exposure
// that a slower clock has left may still be longer than any frame.
uint32_t CCameraSonyImx_RS::GetTriggeredFrameLines(uint32_t readoutLines) const
{
    // With lines of 0.02 ms, 1000 lines of readout take 20 ms: an exposure of 5 ms gives a frame
    // of 1000 lines, one of 50 ms goes by ExposureLines. The offset is added to either before the
    // cap.
    const bool shortExposure = readoutLines * GetLineTimeMs() > m_set.exposure;
    const uint32_t lines = shortExposure ? readoutLines : ExposureLines(m_set.exposure);
    return std::min(lines + m_wiring.offsetY, kLongestFrame);
}

void CCameraSonyImx_RS::SetFrameRateInternal(double fps)
{
    if (m_set.merge.IsOn()) {
        // The wanted rate has no say in the line scan: readings follow each other as fast as the
        // readout lets them.
        const uint32_t readout =
            GetFrameBlankingLines() + std::max(m_set.merge.lines, Ask(&CCamera::GetAoiHeightMin));
        const uint32_t frame = m_set.triggered ? GetTriggeredFrameLines(readout) : readout;
        SetFrameLength(frame);
        m_pending.periodLines = m_set.triggered ? GetTriggeredReadingPeriod(readout, frame) : readout;
        // The rate is that of whole images: 100 readings with a period of 50 lines count as 5000
        // lines.
        return StoreFrameRate(ReadingsPerImage() * m_pending.periodLines);
    }
    const uint32_t period = GetPeriodLines(fps);
    // A triggered frame takes its length from readout or exposure, while its period still comes
    // from the frame rate.
    SetFrameLength(m_set.triggered ? GetTriggeredFrameLines(GetReadoutLines()) : period);
    if (m_set.triggered)
        m_pending.periodLines = period;
    StoreFrameRate(period);
}

// Triggered frames take longer. Their period, which limits the exposure, is still that of the last trigger.
void CCameraSonyImx_RS::FollowTriggerMode()
{
    SetFrameRateInternal(FitFrameRate(m_set.frameRate));
}

uint32_t CCameraSonyImx_RS::GetGigeBlankingLines() const
{
    constexpr double kPauseUs = 310;
    // Rounds to the nearest line: at 25 us a line, 310 us are 12.4 lines and become 12. Other
    // boards need no pause.
    return m_link.board.IsGigE() ? ToU32(kPauseUs / GetLineTimeUs() + 0.5) : 0;
}

double CCameraSonyImx_RS::GetLongestFrameUs() const
{
    const double possible = kLongestFrame * GetLineTimeUs();
    return m_debug & Debug::AnyFrameRate ? possible : std::min(kLongestFrameUs, possible);
}

double CCameraSonyImx_RS::GetLongFrameUs(uint32_t readoutLines) const
{
    const double line = GetLineTimeUs();
    // The exposure is in milliseconds, the result in microseconds. It is cut to the longest frame
    // the sensor can count, but never falls below the readout.
    return std::max(std::min(m_set.exposure * 1000, kLongestFrame * line), readoutLines * line);
}

double CCameraSonyImx_RS::GetLongestExposure(uint32_t lines, double usualLimit) const
{
    // The long exposure goes before the line scan if both are on. It leaves room in the longest
    // frame for the readout and for the first lines, where no exposure can start.
    if (m_set.longExposure)
        lines = kLongestFrame - 1 - m_model.minShutterLine - GetReadoutLines();
    else if (m_set.merge.IsOn())
        lines = GetReadingLines() - (m_set.triggered ? kFirstTriggeredLine : m_model.minShutterLine);
    const double ms = ExposureOfLines(lines);
    if (m_debug & Debug::AnyExposure)
        return ms;
    return std::min(ms, m_set.longExposure ? kLongestLongExposure : usualLimit);
}

int CCameraSonyImx_RS::SetLongExposure(uint32_t on)
{
    return Apply([&] {
        if (!SwitchLongExposure(on == 1))
            return;
        // A sensor that is already in standby stays there, without the wait below.
        if (m_inStandby)
            return RunUpdateList(Change::LongExposure);

        EnterStandby();
        RunUpdateList(Change::LongExposure);
        WakeUp();
        m_inStandby = false;
        // Two frames pass before one has the new exposure.
        const uint32_t ms = 2 * ToU32(std::max(m_set.exposure, 1000 / m_set.frameRate));
        Check(m_device.messages.SendTimedCommand(1, ms, ms, ms));
        ResumeLive();
    });
}

// ---- Shutter and flash

int CCameraSonyImx_RS::SetGlobalShutter(uint32_t mode)
{
    if (mode == m_globalShutterMode)
        return kSuccess;
    const int result = Guarded([&] { SwitchShutter(mode == 1); });
    // The mode is stored after success alone, so on failure StartsGlobally still tells the old one
    // and its registers are written back. The caller gets the first error, not the result of that
    // repair.
    if (result == kSuccess)
        m_globalShutterMode = mode;
    else
        Guarded([&] { WriteShutterRegisters(StartsGlobally()); });
    return result;
}

// The time in which all rows are exposed.
int CCameraSonyImx_RS::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    constexpr uint32_t kShortestFlash = 40; // microseconds
    // With a global start the rows share the whole exposure. Otherwise the flash waits until the
    // last row has begun: 1000 rows of 20 us and an exposure of 30 ms give a delay of 20000 us and
    // a duration of 10000.
    if (StartsGlobally()) {
        uint32_t offset = 0;
        GetFlashOffset(&offset, now);
        *delay = m_link.GetFlashDelayMin() - offset; // wraps; the offset is added again
        *duration = ToU32(m_set.exposure * 1000);
    } else {
        *delay = ToU32(GetLineTimeUs() * m_set.aoi.height);
        *duration = ToU32(m_set.exposure * 1000 - *delay);
    }
    // The caller's values are filled in even when the common time is too short and the result is
    // kFailure.
    return *duration >= kShortestFlash ? kSuccess : kFailure;
}

// ---- Gain

int CCameraSonyImx_RS::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                       uint32_t)
{
    return Apply([&] {
        uint32_t colors[]{*red, *green, *blue}; // the caller's stay as they are
        ApplyGainFactors(
            m_gainCurves.Change(m_set.gains, m_link, m_color, *master, &colors[0], &colors[1], &colors[2]));
        RunUpdateList(Change::Gain);
    });
}

int CCameraSonyImx_RS::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                       uint32_t* blue)
{
    return m_gainCurves.Tell(gain, m_color, master, red, green, blue);
}

}
