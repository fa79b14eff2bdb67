/*
 * Turns a converter's voltage into degrees Celsius and answers with the mean of up to five
 * readings, once Start has succeeded; until then Read returns kFailure.
 */
#include "camera/mt9p111_module/thermometer.h"

#include "link/bus_address.h"
#include "platform/system.h"

#include <cmath>
#include <numeric>

namespace mt9p111 {

namespace {

constexpr uint8_t kConverter = 54;

// The sensor's voltage falls along a parabola.
double Celsius(double volts)
{
    return std::sqrt((1.8639 - volts) / 3.88e-6 + 2196200) - 1481.96;
}

}

int Thermometer::Start()
{
    constexpr uint8_t kConvertAlways = 0xD0;
    const int code = m_bus.WriteRegister8(kConverter, 0, kConvertAlways, 0);
    if (code != kSuccess)
        return code;
    platform::SleepMs(20);
    m_started = true;
    return kSuccess;
}

int Thermometer::Read(double* celsius)
{
    constexpr int64_t kRestMs = 1000;
    constexpr size_t kReadings = 5;
    constexpr double kVoltsPerStep = 0.002;
    if (!m_started)
        return kFailure;
    *celsius = m_mean;
    if (!m_readings.empty() && m_sinceReading.ElapsedMs() <= kRestMs)
        return kSuccess;

    uint8_t high = 0, low = 0;
    const int code = m_bus.ReadRegister16(kConverter, bus_address::kNone, &high, &low);
    // Restarting before the check spaces out failed attempts too: with readings at hand, Read
    // gives the old mean and kSuccess for the next second.
    m_sinceReading.Restart();
    if (code != kSuccess)
        return code;
    // Ten bits count: high 2 and low 0x40 are 576 steps, 1.152 V, about 60.7 degrees.
    m_readings.push_back(Celsius(((high & 3) << 8 | low) * kVoltsPerStep));
    if (m_readings.size() > kReadings)
        m_readings.pop_front();
    m_mean = std::accumulate(m_readings.begin(), m_readings.end(), 0.0) / m_readings.size();
    *celsius = m_mean;
    return kSuccess;
}

}
