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

bool LineScan::RunCommand(uint32_t command, const CommandBuffer& buffer, const LineScanLimits& limits)
{
    const auto newValue = [&] {
        const uint32_t value = buffer.In();
        Require(IsOn(), kNotSupported);
        return value;
    };
    switch (command) {
    case VY_DEVICE_FEATURE_MERGE_DEFAULT:
    case VY_DEVICE_FEATURE_MERGE_POS_DEFAULT:
    case VY_DEVICE_FEATURE_SECOND_POS_DEFAULT:
        buffer.Put(0);
        break;
    case VY_DEVICE_FEATURE_GET_MERGE:
        buffer.Put(mode);
        break;

    case VY_DEVICE_FEATURE_MERGE_HEIGHT_DEFAULT:
        buffer.Put(kDefaultLines);
        break;
    case VY_DEVICE_FEATURE_MERGE_HEIGHT_COUNT:
        buffer.Put(Heights(limits).size());
        break;
    case VY_DEVICE_FEATURE_MERGE_HEIGHTS: {
        const std::vector<uint32_t> heights = Heights(limits);
        buffer.Check(heights.size() * sizeof(uint32_t));
        std::ranges::copy(heights, static_cast<uint32_t*>(buffer.data));
        break;
    }
    case VY_DEVICE_FEATURE_GET_MERGE_HEIGHT:
        buffer.Put(lines);
        break;
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        return SetLines(newValue(), limits);

    case VY_DEVICE_FEATURE_MERGE_POS_RANGE:
        buffer.PutRecord(Positions(limits));
        break;
    case VY_DEVICE_FEATURE_GET_MERGE_POS:
        buffer.Put(position);
        break;
    case VY_DEVICE_FEATURE_SET_MERGE_POS:
        return SetPosition(newValue(), limits);

    case VY_DEVICE_FEATURE_SECOND_POS_RANGE:
        buffer.PutRecord(SecondPositions(limits));
        break;
    case VY_DEVICE_FEATURE_GET_SECOND_POS:
        buffer.Put(secondPosition);
        break;
    case VY_DEVICE_FEATURE_SET_SECOND_POS:
        if (limits.hasSecondBand)
            return SetSecondPosition(newValue(), limits);
        Require(buffer.In() == 0, kNotSupported);
        break;

    default:
        throw VYIErrorException(kNotSupported);
    }
    return false;
}

std::vector<uint32_t> LineScan::Heights(const LineScanLimits& limits) const
{
    std::vector<uint32_t> heights;
    if (!limits.color)
        heights.push_back(1);
    if (limits.minHeight > 2)
        heights.push_back(2);
    const uint32_t highest = std::min(limits.sensorHeight - 1, limits.imageHeight);
    for (uint32_t height = limits.minHeight; height <= highest; height += 2)
        if (limits.imageHeight % height == 0 && (!IsSplit() || height > limits.minHeight || height == 2))
            heights.push_back(height);
    return heights;
}

VY_RANGE LineScan::Positions(const LineScanLimits& limits) const
{
    if (!limits.color && lines <= limits.minHeight && IsSplit())
        return {limits.minHeight - lines / 2, limits.sensorHeight - 3 * lines / 2, 2};
    return {0, limits.sensorHeight - lines, 2};
}

VY_RANGE LineScan::SecondPositions(const LineScanLimits& limits) const
{
    const uint32_t minimum = limits.minHeight;
    const bool divisible = lines % (2 * minimum) == 0 || (!limits.color && lines == 2);
    if (!limits.hasSecondBand || !divisible)
        return {0, 0, 0};
    const uint32_t first = minimum < lines ? position + lines / 2 : RoundDown(position, minimum) + minimum;
    const uint32_t last = limits.sensorHeight - std::max(minimum, lines / 2);
    return first <= last ? VY_RANGE{first, last, 2} : VY_RANGE{0, 0, 0};
}

bool LineScan::SetLines(uint32_t value, const LineScanLimits& limits)
{
    if (value == lines)
        return false;
    Require(std::ranges::count(Heights(limits), value) != 0);
    lines = value;
    position =
        RoundDown(std::min(position, limits.sensorHeight - lines), 2); // a low first band may begin odd
    if (lines % 4 != 0)
        secondPosition = 0;
    KeepSecondBandBehindFirst(limits);
    return true;
}

bool LineScan::SetPosition(uint32_t value, const LineScanLimits& limits)
{
    if (value == position)
        return false;
    const bool singleLines = !limits.color && lines == 2 && IsSplit();
    Require((value % 2 == 0 || singleLines) && value <= limits.sensorHeight - lines);
    position = value;
    KeepSecondBandBehindFirst(limits);
    return true;
}

bool LineScan::SetSecondPosition(uint32_t value, const LineScanLimits& limits)
{
    Require(lines % 4 == 0 || (!limits.color && lines == 2), kNotSupported);
    if (value == secondPosition)
        return false;
    const bool behindFirst = value >= position + lines / 2 && value <= limits.sensorHeight - lines / 2;
    Require(value == 0 || (value % 2 == 0 && behindFirst));

    // Of two bands that are lower than the sensor can read, the board keeps the lines that lie side by side:
    // the last of the first band, and the first of the second.
    secondPosition = value;
    position = RoundDown(position, limits.minHeight);
    if (IsSplit() && lines <= limits.minHeight)
        position += limits.minHeight - 1;
    return true;
}

void LineScan::KeepSecondBandBehindFirst(const LineScanLimits& limits)
{
    const uint32_t half = lines / 2;
    if (IsSplit())
        secondPosition = std::min(std::max(secondPosition, position + half), limits.sensorHeight - half);
}

std::vector<uint32_t> HeightsOfBand(uint32_t step, uint32_t imageHeight, uint32_t sensorHeight)
{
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
    static constexpr BoardWords kWordsOfMode[LineScan::kHighestMode + 1]{
        {0, 0, 0}, {0, 0, 0}, {1, 0, 0}, {1, 2, 0}, {1, 2, 1}, {1, 3, 0}, {1, 3, 1},
    };
    if (mode > LineScan::kHighestMode)
        return kInvalidParameter;
    const auto& [enable, source, dual] = kWordsOfMode[mode];
    return camera.CallBoardFeature(mode == LineScan::kOff ? 0 : readings, enable, source, dual);
}

}
