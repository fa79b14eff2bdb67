// What a camera's board does to the sensor's images, by its device features and the capture configuration.
#pragma once

#include "drivers/sim/chip.h"

#include <map>
#include <vector>

namespace sim {

class Firmware
{
public:
    Firmware(const Sensor& sensor, const Board& board) : m_sensor(sensor), m_board(board) {}

    void PowerUp() { m_features.clear(); }
    void SetFeature(const FeatureHeader& header, std::span<const uint8_t> parameters);
    void GetFeature(FeatureHeader& header, Buffer parameters) const;

    void Process(Output& output, const Situation& situation) const;

private:
    std::span<const uint8_t> Setting(uint32_t group) const; // empty: never set
    Axis Cropped(const Axis& axis, uint32_t group) const;
    void Shape(Output& output, const Situation& situation) const;

    const Sensor& m_sensor;
    const Board& m_board;
    std::map<uint32_t, std::vector<uint8_t>> m_features; // parameters, by group
};

}
