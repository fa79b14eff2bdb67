// What the simulation knows of single sensors.
#pragma once

#include <cstdint>
#include <string>

namespace sim {

struct Sensor
{
    uint16_t id;
    const char* name;  // in lists of cameras, without "-color" and "-mono"
    int width, height; // the scene fills it
    bool colour;
    uint8_t busAddress;             // of its registers, 0: command channel
    uint8_t usbBoard, networkBoard; // types of the boards that carry it
    bool hasFastLink;               // when it sits on a USB board
    double exposureMs;              // that shows the scene as it is

    std::string FullName() const { return std::string(name) + (colour ? "-color" : "-mono"); }
};

Sensor FindSensor(uint16_t id); // one of moderate size when the id is unknown

// "imx249-color", "mt9d001" or a number.
Sensor FindSensor(const std::string& name); // throws std::invalid_argument

}
