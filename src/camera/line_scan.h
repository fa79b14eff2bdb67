// Line scan, which the C interface calls merging: the sensor reads a band of a few lines again and again, and
// the board stacks the readings to an image. The band may be split in two halves at different places.
#pragma once

#include "base/command_buffer.h"

#include <vyra/vyra.h>

#include <cstdint>
#include <vector>

namespace camera {

class CCamera;

// Where the bands may be as the camera is set now. All in lines.
struct LineScanLimits
{
    uint32_t defaultHeight;
    std::vector<uint32_t> heights;
    VY_RANGE positions, secondPositions;
};

// From which sensors with global shutters, which read any number of lines from their least one on, have them.
struct BandRules
{
    bool color;
    uint32_t sensorHeight;
    uint32_t minHeight;   // the fewest that the sensor reads
    uint32_t imageHeight; // of the stacked image
    bool hasSecondBand = true;
};

struct LineScan
{
    static constexpr uint32_t kOff = 0;
    static constexpr uint32_t kFreeRunning = 1; // the modes above it are triggered
    static constexpr uint32_t kHighestMode = 6;
    static constexpr uint32_t kDefaultLines = 2;

    uint32_t mode = kOff;
    uint32_t lines = kDefaultLines; // of one reading
    uint32_t position = 0;
    uint32_t secondPosition = 0; // of the other half of the lines, 0: they stand together

    bool IsOn() const { return mode != kOff; }
    bool IsSplit() const { return secondPosition != 0; }
    bool IsTriggered(bool whileOff) const { return IsOn() ? mode != kFreeRunning : whileOff; }
    uint32_t ReadingsPerImage(uint32_t imageHeight) const { return IsOn() ? imageHeight / lines : 1; }

    static bool IsCommand(uint32_t command); // one of the device features that belong here

    // Answers it when it is a question. False: it sets something, which is the family's own.
    bool Answer(uint32_t command, const CommandBuffer& buffer, const LineScanLimits& limits) const;
    uint32_t NewValue(const CommandBuffer& buffer) const; // of a band, which can only be set while it is on

    // Answers or carries out each of them but VY_DEVICE_FEATURE_SET_MERGE. True: the bands have changed, and
    // the sensor has to be told. Throws what it refuses, and then changes nothing.
    bool RunCommand(uint32_t command, const CommandBuffer& buffer, const BandRules& rules);

    // Bands that would leave a part of the image empty get their default height.
    void FillImage(const BandRules& rules);

private:
    std::vector<uint32_t> Heights(const BandRules& rules) const;
    VY_RANGE Positions(const BandRules& rules) const;
    VY_RANGE SecondPositions(const BandRules& rules) const;
    bool SetLines(uint32_t value, const BandRules& rules);
    bool SetPosition(uint32_t value, const BandRules& rules);
    bool SetSecondPosition(uint32_t value, const BandRules& rules);
    void KeepSecondBandBehindFirst(const BandRules& rules);
};

struct ImageRows
{
    uint32_t top, height;
};

// What of a stacked image's rows stays when merging ends: the image may have been higher than the sensor,
// lower than that can read, or beyond its end.
ImageRows WithoutMerging(const ImageRows& stacked, uint32_t sensorHeight, uint32_t minHeight);

// How high the band may be where the rule is simple: all multiples of the step that divide the image's
// height.
std::vector<uint32_t> HeightsOfBand(uint32_t step, uint32_t imageHeight, uint32_t sensorHeight);

// Tells the board how many readings make an image and what starts them; mode 0 switches the stacking off.
int SetUpBoardForLineScan(CCamera& camera, uint32_t mode, uint32_t readings);
void EndLineScanOnBoard(CCamera& camera); // throws, but not for a board that has none

}
