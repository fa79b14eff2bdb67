/*
 * Turns the reading, running or stopped, into milliseconds with three decimals; a null label
 * prints as none.
 */
#include "oslib/stopwatch.h"

#include <cstdio>

namespace oslib {

float Stopwatch::Print(const char* label) const
{
    const float ms = ElapsedUs() / 1000.0f;
    char reading[40];
    std::snprintf(reading, sizeof reading, " : %.3f\n", ms);
    platform::DebugOutput(std::string(label ? label : "") + reading);
    return ms;
}

}
