// The table by which a board corrects the fixed pattern of the sensor's columns. What its entries mean is the
// sensor's business.
#pragma once

#include "drivers/sim/bytes.h"

#include <cstdint>
#include <vector>

namespace sim {

struct ColumnTable
{
    std::vector<uint32_t> entries;
    bool isOn = false;

    // The device feature that fills, switches and asks.
    void Feature(Buffer parameters, bool write)
    {
        constexpr uint32_t kOn = 1, kBegin = 2, kEntry = 3;
        if (!write)
            return Store<uint32_t>(parameters, 0, isOn);
        const auto command = Load<uint32_t>(parameters, 0);
        if (command <= kOn)
            isOn = command == kOn;
        else if (command == kBegin)
            entries.clear();
        else if (command == kEntry)
            entries.push_back(Load<uint32_t>(parameters, 4));
    }
};

}
