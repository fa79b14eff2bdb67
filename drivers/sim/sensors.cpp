/*
 * Finds a sensor's data by number or by name in one table. A text made up of digits goes on to the
 * search by number, which answers an unknown number with a made-up sensor, whereas an unknown name
 * throws.
 */
#include "drivers/sim/sensors.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace sim {
namespace {

// The order counts: a name without a suffix finds its first entry, so "imx249" is the colour
// sensor 551 and "mt9d001" the mono sensor 7.
constexpr Sensor kSensors[] = {
    {551, "imx249", 1936, 1216, true, 0, 0x60, 0x84, true, 40},
    {550, "imx249", 1936, 1216, false, 0, 0x60, 0x84, true, 40},
    {7, "mt9d001", 1600, 1200, false, 0x5D, 0x40, 0x80, false, 100},
    {8, "mt9d001", 1600, 1200, true, 0x5D, 0x40, 0x80, false, 100},
    {9, "mt9t001", 2048, 1536, false, 0x5D, 0x40, 0x80, false, 100},
    {10, "mt9t001", 2048, 1536, true, 0x5D, 0x40, 0x80, false, 100},
    {40, "mt9m001", 1280, 1024, false, 0x5D, 0x40, 0x80, false, 100},
    {41, "mt9m001", 1280, 1024, true, 0x5D, 0x40, 0x80, false, 100},
    {11, "mt9p001", 2560, 1920, false, 0x48, 0x40, 0x80, false, 100},
    {12, "mt9p001", 2560, 1920, true, 0x48, 0x40, 0x80, false, 100},
    {16, "mt9v403", 640, 480, false, 0x5C, 0x40, 0x80, false, 100},
    {17, "mt9v403", 640, 480, true, 0x5C, 0x40, 0x80, false, 100},
};

bool EndsWith(const std::string& text, const std::string& end)
{
    return text.size() >= end.size() && text.compare(text.size() - end.size(), end.size(), end) == 0;
}

}

Sensor FindSensor(uint16_t id)
{
    const auto known = std::ranges::find(kSensors, id, &Sensor::id);
    if (known != std::end(kSensors))
        return *known;
    // Odd numbers become colour sensors, even ones mono.
    return {id, "sensor", 1280, 1024, id % 2 == 1, 0, 0x60, 0x84, true, 40};
}

Sensor FindSensor(const std::string& name)
{
    uint16_t id = 0;
    const char* end = name.data() + name.size();
    // The digits must reach the end of the text; "17x" is searched for as a name.
    if (std::from_chars(name.data(), end, id).ptr == end && !name.empty())
        return FindSensor(id);

    const bool mono = EndsWith(name, "-mono");
    const bool colour = EndsWith(name, "-color");
    const std::string sensor = name.substr(0, name.size() - (mono ? 5 : colour ? 6 : 0));
    // A suffix only narrows the choice: "mt9d001-color" passes over sensor 7 and finds 8.
    const auto known = std::ranges::find_if(kSensors, [&](const Sensor& each) {
        return sensor == each.name && (!mono || !each.colour) && (!colour || each.colour);
    });
    if (known == std::end(kSensors))
        throw std::invalid_argument("unknown sensor: " + name);
    return *known;
}

}
