// Exposure, frame rate, gain and black level of the MCB1172.
#include "camera/mcb1172_module/mcb1172.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace camera::mcb1172 {
namespace {

constexpr uint8_t kExposureRead = 0xEF;

// In ms, by exposure code less one; the last ones don't follow the row.
constexpr std::array<double, 38> kFastExposures = [] {
    // These 35 rates fill codes 1 to 35, from 0.2 to 500 ms; the three codes after them are set
    // one by one.
    constexpr double perSecond[]{5000, 4000, 3000, 2500, 2000, 1500, 1250, 1000, 800, 600, 500, 400,
                                 300,  250,  200,  150,  120,  100,  80,   60,   50,  40,  30,  25,
                                 20,   15,   12,   10,   8,    6,    5,    4,    3,   2.5, 2};
    std::array<double, 38> table{};
    std::ranges::transform(perSecond, table.begin(), [](double rate) { return 1000 / rate; });
    table[35] = 650;
    table[36] = 800;
    table[37] = 1000;
    return table;
}();

constexpr std::array<double, 38> kSlowExposures = [] {
    std::array<double, 38> table{};
    std::ranges::transform(kFastExposures, table.begin(), [](double ms) { return 2 * ms; });
    // From here on the values aren't twice the fast ones, and they start again below the 666.7 ms
    // of code 33.
    table[33] = 200;
    table[34] = 250;
    table[35] = 325;
    table[36] = 400;
    table[37] = 500;
    return table;
}();

// The first that is longer. Both tables rise up to where they are searched.
const double* FirstAbove(const std::array<double, 38>& table, double ms)
{
    return std::ranges::find_if(table, [&](double each) { return each > ms; });
}

const std::array<double, 38>& ExposuresAt(bool slow)
{
    return slow ? kSlowExposures : kFastExposures;
}

constexpr double kGainStep = 0.08, kBlackLevelStep = 7.5 / 255;
constexpr int kMostGainSteps = 8;

int GainSteps(uint32_t gain) // below 0 for a negative one
{
    // The cast brings back a negative gain that came as unsigned. A gain of 100 gives 8 steps, the
    // most that are allowed.
    return int(int32_t(gain) * kGainStep + 0.5);
}

}

double CSonyMCB1172::LongestExposure() const
{
    const auto& table = ExposuresAt(m_moduleClock == kSlow);
    // The result is the longest table entry that fits in a frame: at 11 frames a second with the
    // fast clock, a frame lasts 90.9 ms, which gives 83.3. A frame counts as 1000 ms at most.
    const double frame = std::min(1000 / (m_halfFrames / 2.0), 1000.0);
    const double* above = FirstAbove(table, frame);
    return above == table.begin() ? *above : above[-1];
}

int CSonyMCB1172::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&)
{
    *minimum = 0.2;
    *increment = 0.1;
    *maximum = LongestExposure();
    return kSuccess;
}

double CSonyMCB1172::ReadExposure()
{
    constexpr uint8_t lastMonitoring = 0x30;
    // From state 0x30 on nothing is refreshed, and the bytes are read as they stand.
    if (m_state < lastMonitoring)
        m_processor.TellAndExecute(RefreshResult, 0, kExposureRead);
    uint8_t bytes[2]{};
    m_processor.Read(ExposureTime, bytes);
    // The low byte comes first, and a step is 0.1 ms, or 0.2 with the slow clock: 333 is 33.3 or
    // 66.6 ms.
    const int steps = bytes[0] | bytes[1] << 8;
    return steps / (m_moduleClock == kSlow ? 5.0 : 10.0);
}

void CSonyMCB1172::WriteExposure(double ms)
{
    const auto& table = ExposuresAt(m_moduleClock == kSlow);
    // 0 asks for the longest exposure, and longer wishes are cut to it.
    const double wanted = std::min(ms == 0 ? LongestExposure() : ms, LongestExposure());
    const double* nearest = FirstAbove(table, wanted);
    // Goes back one entry where that is nearer; a tie keeps the longer one. At 10 frames a second
    // with the fast clock, 35 ms lies between 33.3 and 40 and becomes 33.3, code 23.
    if (nearest == table.end() || (nearest != table.begin() && wanted - nearest[-1] < *nearest - wanted))
        --nearest;
    m_processor.Write(ExposureCode, uint8_t(nearest - table.begin() + 1));
    m_processor.Tell(ExposureMode, m_exposureMode);
    m_exposure = *nearest;
}

int CSonyMCB1172::SetExposure(double ms, const Now&, double* reached)
{
    int code = kSuccess;
    // With this flag set nothing is written, and the call succeeds with the last exposure.
    if (!(m_automatic & VY_AUTO_CAN_SENSOR_EXPOSURE))
        code = Guarded([&] { WriteExposure(ms); });
    return Give(reached, code == kSuccess ? m_exposure : -1, code);
}

double CSonyMCB1172::HighestRate(const Now& now) const
{
    const bool isHd = now.rect.width() == 1280 && now.rect.height() == 720;
    return isHd || m_moduleClock == kSlow ? 15 : 30;
}

int CSonyMCB1172::GetFrameRate(const Now& now, double* fps)
{
    return Give(fps, std::min(m_halfFrames / 2.0, HighestRate(now)));
}

// In halves, rounded at a quarter.
int CSonyMCB1172::SetFrameRate(double fps, const Now&, double* reached)
{
    const uint8_t before = m_halfFrames;
    // 7.3 becomes 7.55 and then 15 halves, so 7.5 frames a second. The bounds give 2 to 60 halves.
    m_halfFrames = uint8_t(std::clamp(fps + 0.25, 1.0, 30.0) * 2);
    // Takes no argument, so the new rate has to be in place before it, and is taken back when it
    // fails.
    const int code = Guarded([&] { ApplyMonitoringMode(); });
    if (code != kSuccess)
        m_halfFrames = before;
    return Give(reached, code == kSuccess ? m_halfFrames / 2.0 : 0, code);
}

int CSonyMCB1172::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    // The range is in seconds per frame. The increment is the gap between the two highest rates:
    // 1/29.5 - 1/30, about 0.00057 s.
    const double highest = HighestRate(now);
    *minimum = 1 / highest;
    *maximum = 1;
    *increment = 1 / (highest - 0.5) - 1 / highest;
    return kSuccess;
}

int CSonyMCB1172::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    *red = *green = *blue = 0;
    if (*master == kKeep)
        return kSuccess;
    const int steps = GainSteps(*master);
    if (std::abs(steps) > kMostGainSteps)
        return kInvalidParameter;
    // Negative steps go out in two's complement, -3 as 0xFD.
    return Guarded([&] { m_processor.Tell(Gain, uint8_t(steps)); });
}

int CSonyMCB1172::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                  uint32_t* blue)
{
    *master = *red = *green = *blue = 1;
    // In percent, 12.5 for each step: 3 steps give 138, and 8 give 200. Steps outside the range
    // leave the 1.
    if (const int steps = GainSteps(gain); steps >= 0 && steps <= kMostGainSteps)
        *master = uint32_t(100 + 12.5 * steps + 0.5);
    return kSuccess;
}

int CSonyMCB1172::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    constexpr uint32_t most = 15;
    // Offset 100 comes to 2.94, so level 3. Offset 526 still gives 15, while 528 gives 16 and is
    // refused.
    const auto level = uint32_t(offset * kBlackLevelStep + 0.5);
    if (level > most)
        return kInvalidParameter;
    return Guarded([&] { m_processor.Tell(BlackLevel, uint8_t(level)); });
}

}
