// The substrate voltage of sensors that each need their own, which a converter on the camera's bus makes.
// Failures are thrown.
#pragma once

#include <cstdint>

class CDrvRegisterIO;

class CVscLevelTable
{
public:
    static constexpr uint8_t kBusDevice = 15;
    static constexpr uint32_t kUsualCode = 'C';

    explicit CVscLevelTable(CDrvRegisterIO& bus) : m_bus(bus) {}

    void SetByCode(uint32_t code) const; // the character that the sensor is marked with
    void SetByLevel(float volts) const;
    void WriteRaw(uint16_t value) const;

private:
    CDrvRegisterIO& m_bus;
};
