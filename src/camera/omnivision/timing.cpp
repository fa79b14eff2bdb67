// Pixel clock, frame rate and exposure. All figures follow from what the sensor's registers hold.
#include "camera/omnivision/ov5640.h"

#include "camera/omnivision/registers.h"
#include "camera/truncate.h"

#include <algorithm>
#include <cmath>

using namespace camera::omnivision;

namespace camera {

namespace {

constexpr double kCrystalHz = 24'000'000;

constexpr uint32_t kExposureParts = 16;       // of a line
constexpr uint32_t kLinesWithoutExposure = 4; // in a frame
constexpr uint32_t kFewestExposureLines = 2, kMostExposureLines = 0xFFFFF;

double PreDivider(uint8_t code)
{
    switch (code) {
    case 0:
        return 1;
    case 5:
        return 1.5;
    case 7:
        return 2.5;
    default:
        return code > 8 ? 1 : code;
    }
}

// 8 or 10 bits a pixel on the way through the PLL.
double BitDivider(uint8_t code)
{
    return code == 8 || code == 10 ? code * 0.25 : 1;
}

}

// ---- Clock

int CCameraOmniOV5640::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = kPixelClocks.front();
    *maximum = kPixelClocks.back();
    return kSuccess;
}

int CCameraOmniOV5640::GetPixelClockCount(uint32_t* count)
{
    return Give(count, kPixelClocks.size());
}

int CCameraOmniOV5640::GetPixelClockList(uint32_t* clocks)
{
    std::ranges::copy(kPixelClocks, clocks);
    return kSuccess;
}

int CCameraOmniOV5640::ApplyPixelClock(uint32_t clock, uint32_t)
{
    const uint32_t before = m_set.pixelClock;
    const int result = Guarded([&] {
        LookupSensorMode(m_set.formatId, clock, m_set.jpeg);
        m_set.pixelClock = clock;
        if (m_started)
            ApplySensorMode();
    });
    const bool mayBeHalfWay = result != kSuccess && m_set.pixelClock != before;
    if (mayBeHalfWay) {
        m_set.pixelClock = before;
        if (m_started)
            Guarded([&] { ApplySensorMode(); });
    }
    return result;
}

void CCameraOmniOV5640::ApplySensorMode()
{
    const SensorModeTiming& mode = Mode();
    const uint8_t step = Format().halved ? 0x31 : 0x11;
    WriteTogether({
        {reg::PllBitDivider, mode.pll[0], 0x7F},
        {reg::PllBitDivider + 1, mode.pll[1]},
        {reg::PllMultiplier, mode.pll[2]},
        {reg::PllPreDivider, mode.pll[3], 0x1F},
        {reg::PixelDivider, mode.pixelDivider, 0x1F},
        {reg::LineLength, static_cast<uint8_t>(mode.lineLength >> 8), 0x1F},
        {reg::LineLength + 1, static_cast<uint8_t>(mode.lineLength)},
        {reg::ColumnStep, step},
        {reg::RowStep, step},
    });
    const uint32_t lines = m_registers.ReadWord(reg::FrameLength);
    if (lines < mode.frameLengthMin || lines > mode.FrameLengthMax())
        SetFrameLength(lines);
    else
        ApplyFrameTiming();
}

double CCameraOmniOV5640::ReadPixelClockHz()
{
    const auto [bitDivider, systemDivider, multiplier, preDivider, pixelDivider] =
        m_registers.ReadRegisterBlock<5>(reg::PllBitDivider);
    const uint32_t vco = ToU32(kCrystalHz / PreDivider(preDivider & 0x0F) * multiplier);
    const uint32_t system = systemDivider >> 4 ? systemDivider >> 4 : 16;
    const uint32_t root = preDivider & 0x10 ? 2 : 1;
    const double hz = vco / system / root / BitDivider(bitDivider & 0x0F) / (2 << (pixelDivider & 3));
    Require(hz >= 1, kBadRegisterValue);
    return std::floor(hz);
}

double CCameraOmniOV5640::GetLinePeriod()
{
    const uint32_t clocks = m_registers.ReadWord(reg::LineLength) & 0x0FFF;
    return clocks / ReadPixelClockHz();
}

// ---- Frame rate

int CCameraOmniOV5640::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    return Guarded([&] {
        const double line = GetLinePeriod();
        const SensorModeTiming& mode = Mode();
        *minimum = mode.frameLengthMin * line;
        *maximum = mode.FrameLengthMax() * line;
        *increment = line;
    });
}

double CCameraOmniOV5640::ReadFrameRate()
{
    const double seconds = m_registers.ReadWord(reg::FrameLength) * GetLinePeriod();
    Require(seconds > 0, kBadRegisterValue);
    return 1 / seconds;
}

int CCameraOmniOV5640::GetFrameRate(const Now&, double* fps)
{
    return Guarded([&] { *fps = ReadFrameRate(); });
}

int CCameraOmniOV5640::SetFrameRate(double fps, const Now&, double* reached)
{
    return Guarded([&] {
        ProgramFrameRate(fps);
        *reached = ReadFrameRate();
    });
}

void CCameraOmniOV5640::ProgramFrameRate(double fps)
{
    constexpr double kRounding = 1e-6; // a rate that was read gives the same length again
    Require(fps > 0);
    SetFrameLength(ToU32(1 / fps / GetLinePeriod() + kRounding));
}

// As far as the mode allows. The automatic exposure stays within the frame and ignores flicker.
void CCameraOmniOV5640::SetFrameLength(uint32_t lines)
{
    const SensorModeTiming& mode = Mode();
    lines = std::clamp<uint32_t>(lines, mode.frameLengthMin, mode.FrameLengthMax());
    const auto high = static_cast<uint8_t>(lines >> 8), low = static_cast<uint8_t>(lines);
    WriteTogether({
        {reg::FrameLength, high},
        {reg::FrameLength + 1, low},
        {0x3A00, 0x78},
        {0x3C00, 0x04, 0x04},
        {0x3C01, 0x80, 0xF0},
        {0x3A08, 0x00},
        {0x3A09, 0x41},
        {0x3A0A, 0x00},
        {0x3A0B, 0x41},
        {0x3A0E, 0x3E},
        {0x3A0D, 0x3E},
        {0x3A02, high},
        {0x3A03, low},
        {0x3A14, high},
        {0x3A15, low},
    });
    ApplyFrameTiming();
}

// The pause between JPEG frames, in lines. The figures are the manufacturer's.
void CCameraOmniOV5640::ApplyFrameTiming()
{
    constexpr double kShortestPause = 0.00042f; // s
    constexpr double kPauseOfFrame = 68508.0 / 5596992.0;
    const SensorModeTiming& mode = Mode();
    uint32_t lines = std::min(ToU32(std::ceil(kShortestPause / GetLinePeriod())), 255u);
    if (m_set.jpeg) {
        const uint32_t frame = m_registers.ReadWord(reg::FrameLength);
        const uint32_t pause = ToU32(frame * kPauseOfFrame) - 4 + frame - mode.frameLengthMin;
        lines = std::clamp(pause & 0xFFFF, lines, 255u);
    }
    m_registers.WriteRegister(reg::JpegBlanking,
                              static_cast<uint8_t>(std::max<uint32_t>(lines, mode.jpegBlankingMin)));
}

// ---- Exposure

int CCameraOmniOV5640::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                 const Now&)
{
    return Guarded([&] {
        const double line = GetLinePeriod() * 1000;
        const int lines = m_registers.ReadWord(reg::FrameLength) - int{kLinesWithoutExposure};
        *minimum = kFewestExposureLines * line;
        *maximum = lines * line;
        *increment = line;
    });
}

double CCameraOmniOV5640::ReadExposure()
{
    const auto [high, middle, low] = m_registers.ReadRegisterBlock<3>(reg::Exposure);
    const uint32_t parts = (high & 0x0F) << 16 | middle << 8 | low;
    return parts / kExposureParts * GetLinePeriod() * 1000;
}

int CCameraOmniOV5640::GetExposure(const Now&, double* ms)
{
    return Guarded([&] { *ms = ReadExposure(); });
}

// While the sensor controls it, a wish changes nothing. Less than 0 means that it could not be read before.
int CCameraOmniOV5640::SetExposure(double ms, const Now&, double* reached)
{
    return Guarded(
        [&] { *reached = m_set.autoExposure ? ReadExposure() : ProgramExposure(std::max(ms, 0.0)); });
}

// 0 gives the longest.
double CCameraOmniOV5640::ProgramExposure(double ms)
{
    double shortest = 0, longest = 0, line = 0;
    Check(GetExposureRangeForTiming(&shortest, &longest, &line, {}));
    const double wanted = ms == 0 || ms > longest ? longest : std::max(ms, shortest);
    const uint32_t lines =
        std::clamp(ToU32((line * 0.5 + wanted) / line), kFewestExposureLines, kMostExposureLines);
    const uint32_t parts = lines * kExposureParts;
    m_registers.WriteRegisterBurst(reg::Exposure,
                                   std::array{static_cast<uint8_t>(parts >> 16),
                                              static_cast<uint8_t>(parts >> 8), static_cast<uint8_t>(parts)});
    return lines * line;
}

}
