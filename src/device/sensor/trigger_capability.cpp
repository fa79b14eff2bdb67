#include "device/sensor/trigger_capability.h"

#include <algorithm>
#include <iterator>

namespace {

struct Range
{
    uint16_t first, last; // sensor ids
};

struct Row
{
    uint8_t boards[3];
    Range sensors[12];
    uint8_t freeRun, triggered;
};

constexpr Row kRows[]{
    {{0x60, 0x64},
     {{80, 81}, {98, 98}, {108, 110}, {538, 539}, {550, 551}, {560, 563}, {574, 583}, {592, 593}},
     3,
     7},
    {{0x60}, {{566, 567}}, 3, 7},
    {{0x64}, {{566, 567}}, 1, 7},
    {{0x60, 0x64},
     {{104, 107}, {530, 530}, {532, 532}, {542, 543}, {554, 559}, {564, 565}, {568, 571}, {584, 587}},
     1,
     7},
    {{0x62, 0x65}, {{80, 81}, {98, 98}, {108, 110}}, 3, 7},
    {{0x81}, {{80, 81}, {98, 98}, {108, 110}}, 1, 1},
    {{0x84}, {{80, 81}, {98, 98}, {108, 110}, {550, 551}}, 1, 1},
    {{0x84}, {{104, 107}, {530, 530}, {532, 532}}, 1, 3},
    {{0x8A, 0x8B, 0x8C},
     {{80, 81}, {98, 98}, {108, 110}, {550, 551}, {562, 563}, {574, 575}, {580, 583}, {592, 593}},
     3,
     7},
    {{0x8A, 0x8B, 0x8C},
     {{104, 107}, {530, 530}, {532, 532}, {542, 543}, {554, 559}, {564, 569}, {584, 587}},
     1,
     7},
};

}

TriggerCapability GetTriggerCapability(uint8_t boardType, uint16_t sensorId)
{
    const auto holds = [sensorId](Range range) {
        return range.first && sensorId >= range.first && sensorId <= range.last;
    };
    for (const Row& row : kRows)
        if (std::ranges::find(row.boards, boardType) != std::end(row.boards) &&
            std::ranges::any_of(row.sensors, holds))
            return {row.freeRun, row.triggered};
    return {};
}
