// What a sensor with a white balance of its own calls by number: CCamera::SensorAutoCommand.
#pragma once

#include <cstdint>

enum SensorWbCommand : uint32_t
{
    SwitchWb = 2,
    AskWb = 3,
    AskFunctions = 4,
    SetRedOffset = 5,
    SetBlueOffset = 6,
    RedOffset = 7,
    BlueOffset = 8,
    RedOffsetDefault = 9,
    BlueOffsetDefault = 10,
    RedOffsetMin = 11,
    RedOffsetMax = 12,
    BlueOffsetMin = 13,
    BlueOffsetMax = 14,
};
