// Registers of 16 bits in a sensor on the camera's bus, high byte first.
#pragma once

#include "link/driver_base.h"

#include <cstdint>

class Chip
{
public:
    Chip(CDrvRegisterIO& bus, uint8_t device) : m_bus(bus), m_device(device) {}

    int Read(uint8_t address, uint16_t* value);
    int Write(uint8_t address, uint16_t value);
    int Modify(uint8_t address, uint16_t clear, uint16_t set); // writes nothing when it can't be read

private:
    CDrvRegisterIO& m_bus;
    uint8_t m_device;
};
