/*
 * Answers and carries out the commands for line scan and works out where the bands may lie.
 * RunCommand derives the limits from the BandRules and the present bands and offers the command to
 * Answer; what that leaves goes to a setter, whose true tells the caller that the bands have
 * changed. Setters check a value before they store it. A secondPosition of 0 means that the band
 * isn't split, and the limits for heights and positions depend on that.
 */
#include "camera/line_scan.h"

#include "camera/camera.h"
#include "camera/factors.h"

#include <algorithm>

namespace camera {

bool LineScan::IsCommand(uint32_t command)
{
    return (command >= VY_DEVICE_FEATURE_MERGE_DEFAULT && command <= VY_DEVICE_FEATURE_SET_MERGE_POS) ||
           (command >= VY_DEVICE_FEATURE_MERGE_HEIGHT_DEFAULT && command <= VY_DEVICE_FEATURE_SET_SECOND_POS);
}

bool LineScan::Answer(uint32_t command, const CommandBuffer& buffer, const LineScanLimits& limits) const
{
    switch (command) {
    case VY_DEVICE_FEATURE_MERGE_DEFAULT:
    case VY_DEVICE_FEATURE_MERGE_POS_DEFAULT:
    case VY_DEVICE_FEATURE_SECOND_POS_DEFAULT:
        buffer.Put(0);
        return true;
    case VY_DEVICE_FEATURE_GET_MERGE:
        buffer.Put(mode);
        return true;

    case VY_DEVICE_FEATURE_MERGE_HEIGHT_DEFAULT:
        buffer.Put(limits.defaultHeight);
        return true;
    case VY_DEVICE_FEATURE_MERGE_HEIGHT_COUNT:
        buffer.Put(limits.heights.size());
        return true;
    case VY_DEVICE_FEATURE_MERGE_HEIGHTS:
        // The copy has no bounds of its own, so the size in bytes is checked first.
        buffer.Check(limits.heights.size() * sizeof(uint32_t));
        std::ranges::copy(limits.heights, static_cast<uint32_t*>(buffer.data));
        return true;
    case VY_DEVICE_FEATURE_GET_MERGE_HEIGHT:
        buffer.Put(lines);
        return true;

    case VY_DEVICE_FEATURE_MERGE_POS_RANGE:
        buffer.PutRecord(limits.positions);
        return true;
    case VY_DEVICE_FEATURE_GET_MERGE_POS:
        buffer.Put(position);
        return true;
    case VY_DEVICE_FEATURE_SECOND_POS_RANGE:
        buffer.PutRecord(limits.secondPositions);
        return true;
    case VY_DEVICE_FEATURE_GET_SECOND_POS:
        buffer.Put(secondPosition);
        return true;
    }
    return false;
}

uint32_t LineScan::NewValue(const CommandBuffer& buffer) const
{
    const uint32_t value = buffer.In();
    Require(IsOn(), kNotSupported);
    return value;
}

bool LineScan::RunCommand(uint32_t command, const CommandBuffer& buffer, const BandRules& rules)
{
    if (Answer(command, buffer, {kDefaultLines, Heights(rules), Positions(rules), SecondPositions(rules)}))
        return false;
    switch (command) {
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        return SetLines(NewValue(buffer), rules);
    case VY_DEVICE_FEATURE_SET_MERGE_POS:
        return SetPosition(NewValue(buffer), rules);
    case VY_DEVICE_FEATURE_SET_SECOND_POS:
        // Without a second band 0 is still accepted, even while line scan is off, since it changes
        // nothing.
        if (rules.hasSecondBand)
            return SetSecondPosition(NewValue(buffer), rules);
        Require(buffer.In() == 0, kNotSupported);
        return false;
    default:
        throw VYIErrorException(kNotSupported);
    }
}

void LineScan::FillImage(const BandRules& rules)
{
    if (rules.imageHeight % lines != 0)
        SetLines(kDefaultLines, rules);
}

// The low heights are offered whatever the image's height is; from minHeight on, a height has to
// divide it. With minHeight 4 and an image of 16 rows, a high enough monochrome sensor gets 1, 2,
// 4, 8 and 16, but not the 4 while the band is split. minHeight is a divisor and can't be 0.
std::vector<uint32_t> LineScan::Heights(const BandRules& rules) const
{
    std::vector<uint32_t> heights;
    if (!rules.color)
        heights.push_back(1);
    if (rules.minHeight > 2)
        heights.push_back(2);
    const uint32_t highest = std::min(rules.sensorHeight - 1, rules.imageHeight);
    for (uint32_t height = rules.minHeight; height <= highest; height += 2)
        if (rules.imageHeight % height == 0 && (!IsSplit() || height > rules.minHeight || height == 2))
            heights.push_back(height);
    return heights;
}

VY_RANGE LineScan::Positions(const BandRules& rules) const
{
    // Matches the place that SetSecondPosition gives a low first band: with minHeight 4, 2 lines
    // and a sensor of 1024, the range is 3 to 1021 in steps of 2, so odd positions.
    if (!rules.color && lines <= rules.minHeight && IsSplit())
        return {rules.minHeight - lines / 2, rules.sensorHeight - 3 * lines / 2, 2};
    return {0, rules.sensorHeight - lines, 2};
}

VY_RANGE LineScan::SecondPositions(const BandRules& rules) const
{
    const uint32_t minimum = rules.minHeight;
    const bool divisible = lines % (2 * minimum) == 0 || (!rules.color && lines == 2);
    if (!rules.hasSecondBand || !divisible)
        return {0, 0, 0};
    // The second half may follow at once if the band is higher than minHeight; otherwise the first
    // takes up a whole block of minHeight lines. With minHeight 4, 8 lines at 100 allow 104, and
    // so do 2 lines at 103.
    const uint32_t first = minimum < lines ? position + lines / 2 : RoundDown(position, minimum) + minimum;
    const uint32_t last = rules.sensorHeight - std::max(minimum, lines / 2);
    return first <= last ? VY_RANGE{first, last, 2} : VY_RANGE{0, 0, 0};
}

bool LineScan::SetLines(uint32_t value, const BandRules& rules)
{
    if (value == lines)
        return false;
    Require(std::ranges::count(Heights(rules), value) != 0);
    lines = value;
    position = RoundDown(std::min(position, rules.sensorHeight - lines), 2); // a low first band may begin odd
    // Unless each half has an even number of lines, the band is joined again. The call below then
    // leaves it alone.
    if (lines % 4 != 0)
        secondPosition = 0;
    KeepSecondBandBehindFirst(rules);
    return true;
}

bool LineScan::SetPosition(uint32_t value, const BandRules& rules)
{
    if (value == position)
        return false;
    // Each half is a single line then, so the first may begin on an odd one.
    const bool singleLines = !rules.color && lines == 2 && IsSplit();
    Require((value % 2 == 0 || singleLines) && value <= rules.sensorHeight - lines);
    position = value;
    KeepSecondBandBehindFirst(rules);
    return true;
}

bool LineScan::SetSecondPosition(uint32_t value, const BandRules& rules)
{
    Require(lines % 4 == 0 || (!rules.color && lines == 2), kNotSupported);
    if (value == secondPosition)
        return false;
    const bool behindFirst = value >= position + lines / 2 && value <= rules.sensorHeight - lines / 2;
    Require(value == 0 || (value % 2 == 0 && behindFirst));

    // Of two bands that are lower than the sensor can read, the board keeps the lines that lie side by side:
    // the last of the first band, and the first of the second.
    secondPosition = value;
    // With minHeight 4 and 2 lines, position 102 goes down to 100 and then up to 103, the last
    // line of that block. Joining the halves only rounds down, which takes the 3 back.
    position = RoundDown(position, rules.minHeight);
    if (IsSplit() && lines <= rules.minHeight)
        position += rules.minHeight - 1;
    return true;
}

void LineScan::KeepSecondBandBehindFirst(const BandRules& rules)
{
    const uint32_t half = lines / 2;
    // The end of the sensor has the last word. With 16 lines, a first band moved to 200 pushes a
    // second one from 204 to 208.
    if (IsSplit())
        secondPosition = std::min(std::max(secondPosition, position + half), rules.sensorHeight - half);
}

ImageRows WithoutMerging(const ImageRows& stacked, uint32_t sensorHeight, uint32_t minHeight)
{
    // Keeping top only where minHeight rows fit below it also keeps the subtraction from wrapping.
    // With 1024 sensor rows and minHeight 4, top 1022 becomes 0, and 4096 rows from 100 become
    // 924.
    const uint32_t top = stacked.top + minHeight <= sensorHeight ? stacked.top : 0;
    return {top, std::min(std::max(stacked.height, minHeight), sensorHeight - top)};
}

std::vector<uint32_t> HeightsOfBand(uint32_t step, uint32_t imageHeight, uint32_t sensorHeight)
{
    // The step is offered even if it doesn't divide the image, and the image's full height isn't
    // reached: step 4 and 48 rows give 4, 8, 12, 16 and 24 on a high enough sensor. The step can't
    // be 0.
    std::vector<uint32_t> heights{step};
    for (uint32_t height = 2 * step; height < imageHeight && height <= sensorHeight; height += step)
        if (imageHeight % height == 0)
            heights.push_back(height);
    return heights;
}

int SetUpBoardForLineScan(CCamera& camera, uint32_t mode, uint32_t readings)
{
    struct BoardWords
    {
        uint32_t enable, source, dual;
    };
    // Indexed by mode, so a new mode needs a row here. Off and free running have the same zeros
    // and differ in the number of readings, which is 0 for off.
    static constexpr BoardWords kWordsOfMode[LineScan::kHighestMode + 1]{
        {0, 0, 0}, {0, 0, 0}, {1, 0, 0}, {1, 2, 0}, {1, 2, 1}, {1, 3, 0}, {1, 3, 1},
    };
    if (mode > LineScan::kHighestMode)
        return kInvalidParameter;
    const auto& [enable, source, dual] = kWordsOfMode[mode];
    return camera.CallBoardFeature(mode == LineScan::kOff ? 0 : readings, enable, source, dual);
}

void EndLineScanOnBoard(CCamera& camera)
{
    const int result = SetUpBoardForLineScan(camera, LineScan::kOff, 0);
    Require(result == kSuccess || result == kNotSupported, result);
}

}
