#include "renderer/tone_curve.h"

#include "base/return_codes.h"

#include <cmath>

LutTable StraightTable()
{
    LutTable table;
    for (auto& channel : table.channels)
        for (size_t i = 0; i < channel.size(); ++i)
            channel[i] = LutInput(i);
    table.channelsEqual = 1;
    return table;
}

bool AreChannelsEqual(const LutTable& table)
{
    return table.channels[0] == table.channels[1] && table.channels[0] == table.channels[2];
}

LutTable Expand(const LutDefinition& definition)
{
    LutTable table;
    for (size_t channel = 0; channel < 3; ++channel) {
        const auto& points = definition.points[definition.equal ? 0 : channel];
        for (size_t k = 0; k < 32; ++k) {
            double* out = &table.channels[channel][4 * k];
            out[0] = points[k].x;
            out[1] = out[2] = (points[k].x + points[k].y) * 0.5;
            out[3] = points[k].y;
        }
    }
    table.channelsEqual = AreChannelsEqual(table);
    return table;
}

LutDefinition Reduce(const LutTable& table)
{
    LutDefinition definition{};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < 32; ++k)
            definition.points[channel][k] = {table.channels[channel][4 * k],
                                             table.channels[channel][4 * k + 3]};
    definition.equal = table.channelsEqual;
    return definition;
}

bool HasNoNumber(const LutDefinition& definition)
{
    for (const auto& channel : definition.points)
        for (const VY_POINT& point : channel)
            if (std::isnan(point.x) || std::isnan(point.y))
                return true;
    return false;
}

int LutDefinitionFromArrays(const double* red, const double* green, const double* blue,
                            LutDefinition* definition)
{
    if (!red || !green || !blue || !definition)
        return kInvalidParameter;
    const double* const channels[]{red, green, blue};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < 32; ++k)
            definition->points[channel][k] = {channels[channel][2 * k], channels[channel][2 * k + 1]};
    definition->equal = 0;
    return kSuccess;
}

int LutDefinitionToArrays(const LutDefinition* definition, double* red, double* green, double* blue)
{
    if (!red || !green || !blue || !definition)
        return kInvalidParameter;
    double* const channels[]{red, green, blue};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < 32; ++k) {
            channels[channel][2 * k] = definition->points[channel][k].x;
            channels[channel][2 * k + 1] = definition->points[channel][k].y;
        }
    return kSuccess;
}
