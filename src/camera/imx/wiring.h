// What the code of the whole family has to know of a design of sensor: its bus, some registers, some figures.
#pragma once

#include "camera/sequencer_registers.h"
#include "link/features/request_manager.h"

#include <cstdint>

namespace camera::imx {

// Words of the camera's timer, which gives the sensor its lines, its frames and its exposure.
enum TimerWord : uint8_t
{
    kFrameWord = 0,    // lines of a frame, less 1
    kLineWord = 1,     // periods of 74 MHz of a line, less 12
    kExposureWord = 2, // lines
    kStartWord = 3,    // the line in which the exposure starts
};

inline constexpr CommandBus kSerialBus{
    .busType = 0,
    .addressBytes = 2,
    .addressBits = 15,
    .dataBytes = 1,
    .dataBits = 8,
    .command = 0x14,
    .clock = 10'000'000,
};

struct Wiring
{
    CommandBus bus = kSerialBus;

    // ---- Registers; a value of several bytes starts with the lowest
    uint16_t standby = 0x200;
    uint8_t standbyBits = 0x01;
    uint16_t lineLength;
    uint16_t frameLength = 0; // 0: none, as the next
    uint16_t mirror = 0;
    SequencerRegisters sequencer;

    // ---- Pixels
    uint16_t pixelSize; // hundredths of a micron
    uint16_t minWidth;
    uint8_t stepX = 4;   // of the area's position
    uint8_t windows = 0; // bands of columns, and of rows, that it reads at once
    uint8_t minWindowWidth = 0, minWindowHeight = 0;
    uint8_t offsetX = 0, offsetY = 0; // of the image's corner on the sensor
    uint8_t defaultBlackLevel = 4;
    uint8_t pauseLines = 0; // between the end of a readout and that of the next triggered exposure

    // ---- The source gain
    double sourceGain = 1;   // that the sensor starts with
    double longExposureGain; // that it gets with the long exposure

    // ---- Milliseconds
    double exposureOffset; // what an exposure lasts beyond its lines
    uint8_t linkSettleTime;
};

}
