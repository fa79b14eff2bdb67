// The temperature of the module's board, from a converter on the camera's bus.
#pragma once

#include "link/driver_base.h"
#include "oslib/stopwatch.h"

#include <deque>

namespace mt9p111 {

class Thermometer
{
public:
    explicit Thermometer(CDrvRegisterIO& bus) : m_bus(bus) {}

    int Start();
    int Read(double* celsius); // the mean of the last readings, which lie a second apart

private:
    CDrvRegisterIO& m_bus;
    bool m_started = false;
    oslib::Stopwatch m_sinceReading;
    std::deque<double> m_readings;
    double m_mean = 0;
};

}
