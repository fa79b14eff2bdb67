// The models of the Sony IMX family: a row for each.
#pragma once

#include "base/sensor_traits.h"
#include "camera/formats.h"
#include "camera/imx/register_tables.h"
#include "camera/imx/timing_maps.h"
#include "camera/model_name.h"
#include "img/color_matrix.h"

#include <array>
#include <cstdint>
#include <span>

namespace camera::imx {

enum class Design // each has a class, and registers of its own
{
    Generation1,
    Generation2,
    Imx178,
    Imx290,
};

// A pixel clock in MHz for each kind of board. "High" are the USB boards that take high clocks.
struct BoardClocks
{
    uint16_t slow, slowHigh; // USB 2, or USB 3 without a fast link
    uint16_t gige;
    uint16_t fast, fastHigh;
};

// What GigE boards take depends on how much they have to send for a pixel.
struct HighestClocks
{
    BoardClocks board; // its gige is for the color modes of 8 bits a channel
    uint16_t gigeYuv, gigeTenBits, gigeDeeper;
};

struct BoardRates // frames a second
{
    double slow, gige, fast;
};

struct ColorFilter
{
    uint32_t kind;      // as the color correction knows it
    uint32_t red, blue; // default gains, which make daylight white
    ColorMatrix matrix;
};

// Lines that a frame of the second generation needs beyond those that are read.
struct Blanking
{
    uint8_t oneArea = 82, severalAreas = 80, lineScan = 38;
};

// Register values for a number of data lanes.
struct LaneCodes
{
    uint8_t lanes, output, mode;
};

inline constexpr MergeStarts kUsualMerging{.usb3KA = MergeStart::AnyWithoutMode,
                                           .usb3KG = MergeStart::AnyWithoutMode,
                                           .newGigE = MergeStart::AnyWithoutMode};

struct Model
{
    uint16_t number; // Sony's
    uint16_t monoId; // the color model has the next one
    Design design;
    ModelCode code;
    uint16_t width, height; // pixels
    const RegisterTables& registers;
    const ColorFilter& color;
    std::span<const CenteredFormat> formats;

    // ---- Timing
    const ClockTable& clocks;
    BoardClocks defaultClock;
    HighestClocks highestClock;
    std::array<uint16_t, 2> longExposureClocks = {}; // offered as well while the long exposure is on
    BoardRates defaultRate = {5, 10, 25};
    uint8_t minShutterLine;    // where an exposure starts at the earliest
    uint8_t minTimerLine = 13; // the same for the camera's timer

    // ---- Readout
    uint8_t areas = 0;       // entries of a list of several
    uint8_t monoBinning = 0; // modes of the sensor itself, as the next
    uint8_t subsampling = 0;
    bool secondBand = false;            // line scan from two places of the sensor
    bool bandsTakeTurns = false;        // in the image that then comes
    uint16_t tallestOnLargeGige = 8000; // lines of a merged image
    MergeStarts merging = kUsualMerging;
    // It is also built on boards that crop by themselves, and these neither subsample nor mirror colors.
    bool onCompactBoards = false;
    bool onSimpleGigEBoards = false;

    // ---- Second generation only
    std::span<const LaneCodes> lanes = {};
    Blanking blanking = {};
    uint8_t outputWidthFactor = 0;    // not 0: the sensor wants to know how many columns it sends
    bool lineScanEndsMirror = false;  // others refuse the line scan while they mirror
    bool blackReferenceAlone = false; // neither with line scan nor with several areas
    bool plainIdentification = false; // no revision in the low bits
};

const Model* FindModel(uint16_t sensorId); // null: none of this family

}
