// What a camera's board does to the sensor's images, by its device features and the capture configuration.
#pragma once

#include "drivers/sim/chip.h"
#include "drivers/sim/delivery.h"
#include "drivers/sim/sequencer.h"

#include <map>
#include <optional>
#include <vector>

namespace sim {

class Firmware
{
public:
    Firmware(const Sensor& sensor, const Board& board) : m_sensor(sensor), m_board(board) {}

    void SetFeature(const FeatureHeader& header, std::span<const uint8_t> parameters);
    void GetFeature(FeatureHeader& header, Buffer parameters) const;

    bool PassesTrigger(); // the prescaler counts those at the input
    Delivery Process(Output output, const Situation& situation) const;

    Sequencer sequencer;

private:
    bool Has(uint32_t capability) const { return m_board.capabilities & capability; }
    std::span<const uint8_t> Setting(uint32_t group) const; // empty: never set

    void LoadHotPixels(std::span<const uint8_t> parameters);
    void LoadTable(bool on, std::span<const uint8_t> parameters);
    void LoadMatrix(bool on, std::span<const uint8_t> parameters);
    void ChooseTestImage(bool on, std::span<const uint8_t> parameters);

    std::vector<Pixel> CorrectedPixels(const Output& output, const Situation& situation) const;
    Axis Cropped(const Axis& axis, uint32_t group) const;
    void Shape(Output& output, const Situation& situation) const;

    const Sensor& m_sensor;
    const Board& m_board;
    std::map<uint32_t, std::vector<uint8_t>> m_features; // parameters, by group

    std::vector<uint16_t> m_hotPixelWords; // y and x of each
    bool m_correctsHotPixels = false;
    LookupTable m_table{};
    bool m_usesTable = false;
    std::optional<ColourMatrix> m_mixture;
    std::optional<size_t> m_testImage;
    uint32_t m_triggers = 0; // since the last that passed
};

}
