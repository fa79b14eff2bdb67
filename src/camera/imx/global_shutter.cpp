#include "camera/imx/global_shutter.h"

#include "camera/truncate.h"
#include "link/features/request_manager.h"

#include <algorithm>
#include <cmath>

namespace camera::imx {

namespace {

constexpr CommandBus kSensorBus{
    .busType = 0,
    .addressBytes = 2,
    .addressBits = 15,
    .dataBytes = 1,
    .dataBits = 8,
    .command = 0x14,
    .clock = 10'000'000,
};

constexpr uint32_t kFirstTriggeredLine = 13;          // of an exposure
constexpr double kShortestFrame = 307.69230769230774; // microseconds
constexpr double kLongestExposure = 1000;             // milliseconds, as the next
constexpr double kLongestLongExposure = 30000;
constexpr double kHighestAnalogGain = 29.8;

constexpr GainCurves kGainCurves{
    .master = {{0, 1}, {25, 2}, {50, 4}, {75, 10}, {100, 24}},
    .color = kFourfoldColorGain,
};

uint32_t TenthsOfDecibel(double factor)
{
    return ToU32(std::log10(factor) * 20 * 10);
}

}

CCameraSonyImx_GS::CCameraSonyImx_GS(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCameraSonyImx(sensorId, device, kSensorBus, previous)
{
}

void CCameraSonyImx_GS::RunUpdateList(Change change)
{
    switch (change) {
    case Change::All:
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
    case Change::Binning:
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
    case Change::FrameRate:
        UpdateExposure();
        [[fallthrough]];
    case Change::Exposure:
    case Change::ExposureWhileTriggered:
    case Change::GainBoost:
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
    UpdatePixelClockList();
    UpdatePixelClockChoice();
    UpdatePixelClockRegisters();
    UpdateTiming();
}

void CCameraSonyImx_GS::UpdateTiming()
{
    UpdateFrameRate();
    UpdateExposure();
    UpdateGains();
    FlushShadowRegisters();
}

int CCameraSonyImx_GS::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    constexpr double kSecond = 1e6; // microseconds, as all times here
    const double line = GetLineTimeUs();
    const double longest = kLongestFrame * line;
    const double shortest = (GetFrameBlankingLines() + m_set.aoi.height) * line;

    if (m_set.longExposure) {
        double frame = m_set.exposure * 1000 + (m_set.triggered ? kFirstTriggeredLine * line : 0);
        frame = std::max(std::min(frame, longest), shortest);
        if (m_longExposureFrameRate != 0)
            frame = std::max(frame, kSecond / m_longExposureFrameRate);
        *minimum = *maximum = frame;
    } else if (m_set.merge.mode != 0)
        *minimum = *maximum = ReadingsPerImage() * line * (GetFrameBlankingLines() + m_set.merge.lines);
    else if (m_debug & Debug::AnyFrameRate) {
        *minimum = shortest;
        *maximum = longest;
    } else {
        *minimum = std::max((ToU32(kShortestFrame / line) + 1) * line, shortest);
        *maximum = std::min(kSecond, longest);
    }
    *minimum /= kSecond;
    *maximum /= kSecond;
    *increment = line / kSecond;
    return kSuccess;
}

int CCameraSonyImx_GS::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                 const Now&)
{
    const double line = GetLineTimeUs() / 1000;
    uint32_t frame = m_pending.frameLines;
    uint32_t firstLine = m_minShutterLine;
    if (m_set.merge.mode != 0) {
        frame = GetFrameBlankingLines() + m_set.merge.lines;
        firstLine = m_set.triggered ? kFirstTriggeredLine : m_minShutterLine;
    } else if (m_set.triggered)
        firstLine = std::max(m_minShutterLine, kFirstTriggeredLine);
    if (m_set.longExposure) {
        frame = kLongestFrame;
        firstLine = m_minShutterLine;
    }

    double longest = (frame - firstLine) * line + kExposureOffset;
    if (!(m_debug & Debug::AnyExposure))
        longest = std::min(longest, m_set.longExposure ? kLongestLongExposure : kLongestExposure);
    *minimum = line + kExposureOffset;
    *maximum = ToU32((longest - kExposureOffset) / line) * line + kExposureOffset;
    *increment = line;
    return kSuccess;
}

// The exposure runs from the shutter line to the end of the frame.
void CCameraSonyImx_GS::SetExposureLines(uint32_t lines)
{
    uint32_t start = m_pending.frameLines > lines ? m_pending.frameLines - lines : m_minShutterLine;
    start = std::max(start, m_minShutterLine);
    if (m_set.triggered && m_set.merge.mode != 1)
        start = std::max(start, kFirstTriggeredLine);
    m_pending.shutterLine = start;
    const uint32_t exposed = m_set.longExposure ? lines : m_pending.frameLines - start;
    m_set.exposure = exposed * GetLineTimeUs() / 1000 + kExposureOffset;
}

void CCameraSonyImx_GS::SetFrameRateInternal(double fps)
{
    const double line = GetLineTimeUs();
    if (m_set.longExposure && m_longExposureFrameRate != 0)
        fps = std::min(m_longExposureFrameRate, fps);

    uint32_t frames = 1;
    uint32_t lines = ToU32(1e6 / fps / line + 0.5);
    if (m_set.merge.mode != 0) {
        frames = ReadingsPerImage();
        lines = GetFrameBlankingLines() + m_set.merge.lines;
    }
    SetFrameLength(lines);
    m_set.frameRate = 1e6 / (frames * lines * line);

    const VY_RANGE_D times = GetFrameTimes();
    if (times.min != times.max && times.min > 0 && times.max > 0)
        m_set.frameRatePosition = (m_set.frameRate - 1 / times.max) / (1 / times.min - 1 / times.max);
}

int CCameraSonyImx_GS::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                       uint32_t)
{
    return Apply([&] {
        ApplyGainFactors(kGainCurves.Change(m_set.gains, m_queue, m_color, *master, red, green, blue));
        RunUpdateList(Change::Gain);
    });
}

int CCameraSonyImx_GS::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                       uint32_t* blue)
{
    return kGainCurves.Tell(gain, m_color, master, red, green, blue);
}

void CCameraSonyImx_GS::ApplyGainFactors(const GainFactors& gains)
{
    Check(m_queue.SetFirmwareRgbGains(gains.red, gains.green, gains.blue));
    const double gain = (m_set.gainBoost ? 4 : 1) * gains.master * GetAnalogGainScale();
    const double analog = std::min(gain, kHighestAnalogGain);
    m_pending.analogGain = TenthsOfDecibel(analog);
    m_pending.digitalGain = TenthsOfDecibel(gain / analog);
    m_set.gains = gains;
}

bool CCameraSonyImx_GS::IsTimedByTrigger()
{
    return m_set.triggered && (m_queue.GetTriggerMode() & ~0x1000u) != 8;
}

}
