// The PYTHON cameras: a row for each model, and the figures that the sensors of one size share.
#pragma once

#include "camera/formats.h"
#include "camera/model_name.h"
#include "camera/python/register_tables.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace camera::python {

enum class Design
{
    Large, // 2000 and 5000
    Small, // 500 and 1300
    Python480,
};

struct Figures
{
    // ---- Pixels
    uint32_t step;     // of an area's column and width
    uint32_t minWidth; // of an image

    // ---- Times
    uint32_t closingPeriods; // of the clock, at the end of each frame
    int32_t frameLineOffset; // from the lines that a frame lasts to those in its register
    double longestFrame;     // ms
    double longestExposure;  // ms, with long exposure on
    uint32_t binningLines;   // that vertical binning adds to a frame

    // ---- The factors of the column amplifier
    std::array<double, 7> columnGains;

    // ---- Two clocks for which the fixed pattern of each column is stored. Below the first it repeats.
    uint32_t lowPatternClock, highPatternClock;
};

// Beyond their fastest regular clock the small sensors gain speed by shorter lines.
struct ShortLineRow
{
    uint32_t clock;
    uint16_t lineDelay;    // its register
    uint32_t extraPeriods; // of the clock, in a frame of full height
};

struct Model
{
    Design design;
    const Figures& figures;
    const RegisterTables& tables;
    std::array<uint16_t, 4> ids;
    ModelCode code;
    uint32_t width, height;
    std::optional<uint16_t> variant; // as the sensor tells it: 0, 0x100, 0x200 or 0x300
    uint32_t kernel;                 // columns that are read at a time
    uint32_t lanes;                  // at most
    uint32_t windows;                // that it reads at once
    uint32_t rowUnit;                // a window begins with a multiple of it
    std::span<const CenteredFormat> formats;
    const char* maximumCaption = nullptr; // in place of the usual one
    std::span<const ShortLineRow> shortLines = {};
};

inline constexpr uint16_t kNearInfraredId = 544;

const Model* FindModel(uint16_t sensorId); // null: not one of the family

}
