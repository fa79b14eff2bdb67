// How cameras are named: model code, the board's series and the kind of sensor, as in "VY122KA-C".
#pragma once

#include <cstdint>
#include <string>

struct Board;

// On a USB 3 board a third character 1 becomes 3. A model whose name stays as it is has another one there.
struct ModelCode
{
    const char* usb;
    const char* gige;
};

enum class Spectrum
{
    Mono,
    Color,
    NearInfrared,
};

std::string ModelName(const Board& board, ModelCode code, Spectrum spectrum, const char* suffix = "");

inline std::string ModelName(const Board& board, ModelCode code, bool color, const char* suffix = "")
{
    return ModelName(board, code, color ? Spectrum::Color : Spectrum::Mono, suffix);
}
