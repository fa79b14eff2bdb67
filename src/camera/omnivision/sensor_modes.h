// How the OV5640 runs for each of its image formats.
#pragma once

#include "camera/omnivision/register_access.h"

#include <array>
#include <cstdint>
#include <span>

namespace camera::omnivision {

inline constexpr std::array<uint32_t, 4> kPixelClocks{9, 18, 30, 35}; // MHz

// Clock tree and frame of a format at a pixel clock.
struct SensorModeTiming
{
    uint32_t formatId;
    bool jpeg;
    uint32_t pixelClock;        // MHz
    std::array<uint8_t, 4> pll; // from reg::PllBitDivider on
    uint8_t pixelDivider;
    uint16_t lineLength;                       // clocks
    uint16_t frameLengthMin, frameLengthLimit; // lines; the registers hold less than some of the limits
    uint8_t jpegBlankingMin;                   // of reg::JpegBlanking

    uint16_t FrameLengthMax() const { return frameLengthLimit > INT16_MAX ? INT16_MAX : frameLengthLimit; }
};

const SensorModeTiming& LookupSensorMode(uint32_t formatId, uint32_t pixelClock, bool jpeg); // throws

// The part of the sensor that is read, in its own pixels, and what is left out of it around the image.
struct SensorWindow
{
    uint16_t right, top, bottom;
    uint16_t offsetX, offsetY;
};

// An image format. All of them show as much of the sensor as fits.
struct SensorFormat
{
    uint32_t id; // of CImageFormatList
    bool halved; // every other column and row, at twice the rate
    SensorWindow uncompressed, jpeg;
    std::span<const RegValue> readout;

    const SensorWindow& Window(bool compressed) const { return compressed ? jpeg : uncompressed; }
    uint32_t Factor() const { return halved ? 2 : 1; }
};

std::span<const SensorFormat> SensorFormats(); // in the order of the application's list
const SensorFormat& FindFormat(uint32_t id);

}
