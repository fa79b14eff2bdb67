// What the library has to know of a sensor without asking its object. Each family tells it where its models
// are (camera/sensor_table.h); the defaults are what most sensors do.
#pragma once

#include "base/sensor_family.h"

#include <cstdint>

// In which order a sensor sends the rows of an image that is put together from several readouts.
enum class RowOrder : uint8_t
{
    FromAbove,
    TwoBands, // of a line scan take turns
    FromBelow // blocks of a line scan; rows of two exposures alternate
};

// How much longer than its exposure tells an image may take while the long exposure is on.
enum class LongExposureWait : uint8_t
{
    AsUsual,
    TwiceUnderTrigger,
    LongestExposure
};

struct SensorTraits
{
    SensorFamily family = SensorFamily::None;

    // ---- The image
    RowOrder rowOrder = RowOrder::FromAbove;
    bool lumaFirst = false; // in its YUV, which a module makes by itself

    // ---- Time
    uint8_t timeoutFactor = 1; // for images that take longer than their exposure tells
    LongExposureWait longExposureWait = LongExposureWait::AsUsual;

    // ---- The boards that it is built on
    bool compactBoardCutsLines = true;
    bool hasIoExtension = false;         // on a compact board, which then has pins of its own
    bool onSimpleGigEBoards = false;     // of type board::kGigEKG
    bool boardCorrectsRawPixels = true;  // where it corrects hot pixels at all
    bool capabilitiesFollowSize = false; // the board tells them anew for the size
    bool flashFollowsFrames = false;     // the flash needs the period of the images
    uint8_t flaggedBusDevice = 0;        // requests for this device on its bus need a flag; 0: for none
};

const SensorTraits& TraitsOf(uint16_t sensorId); // of an unknown id: the defaults
