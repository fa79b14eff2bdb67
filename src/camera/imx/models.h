// The models of the Sony IMX family: a row for each.
#pragma once

#include "camera/model_name.h"

#include <cstdint>
#include <span>

namespace camera::imx {

// How the sensor sends its pixels at one pixel clock.
struct TimingEntry
{
    uint16_t clock;        // MHz
    uint8_t bitMode;       // 2: 10 bits a pixel, 4: 12 bits
    uint8_t lanes;         // 2, 4 or 8
    uint8_t divider;       // of the link's clock: 1, 2 or 4
    uint8_t channels;      // 1, 2 or 4
    bool longExposureOnly; // on boards with high clocks
    bool wideOnly;         // only while the wide range of clocks is on
    uint32_t lineLength;   // periods of 74 MHz
};

struct Model
{
    uint16_t monoId; // the color model has the next one
    ModelCode code;
    uint16_t width, height; // pixels
    uint16_t pixelSize;     // hundredths of a micron
    double frameRate;       // by default, as the clocks
    uint16_t clock;         // MHz
    uint16_t gigabitClock;
    uint16_t fastClock;                              // boards with fast links
    uint16_t longExposureClock;                      // offered as well while the long exposure is on
    bool secondMergePosition;                        // line scan from two places of the sensor
    std::span<const TimingEntry> clocks10, clocks12; // by bit depth, rising
};

const Model* FindModel(uint16_t sensorId); // null: none of this family

}
