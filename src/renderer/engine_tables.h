// Computes the lookup tables of the conversion from the engine's settings.
#pragma once

#include "renderer/conversion.h"
#include "renderer/tone_curve.h"

#include <array>

namespace renderer {

struct TableSettings
{
    const LutTable* curve = nullptr; // null: straight
    double gamma = 1.0;
    bool gammaInTables = false; // else the camera applies it
    bool colorCorrection = false;
    std::array<double, 9> matrix{1, 0, 0, 0, 1, 0, 0, 0, 1};
    double saturationU = 1.0, saturationV = 1.0;
};

void BuildEngineTables(const TableSettings& settings, EngineTables& tables);

}
