#include "base/sensor_family.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace {

struct Row
{
    SensorFamily family;
    std::initializer_list<uint16_t> ids;
};

constexpr uint16_t kIds = 600; // above are only the ids of devices without a sensor of their own

constexpr auto kFamilies = [] {
    using enum SensorFamily;
    std::array<SensorFamily, kIds> families{};
    const Row rows[]{
        {National9628, {1, 2}},
        {National9648, {3, 4}},
        {MT9D001, {7, 8, 42, 43, 52, 53}},
        {MT9T001, {9, 10, 44, 45, 54, 55, 68, 69, 520, 521, 552, 553}},
        {MT9P001, {11, 12, 46, 47, 56, 57, 72, 73, 90, 91, 92, 93, 96, 97, 536, 537}},
        {MT9V403, {16, 17}},
        {MT9V022, {18, 19, 24, 25, 34, 35, 82, 83, 534}},
        {MT9M131, {20, 21, 36, 37, 66, 67, 86, 87, 588, 589}},
        {MT9D131, {22, 23, 38, 39, 70, 71}},
        {MT9M001, {40, 41, 48, 49, 50, 51, 58, 59, 60, 61, 88, 89, 94, 95}},
        {MT9J001, {62, 63, 64, 65, 78, 79, 516, 517, 524, 525, 526, 527, 548, 549}},
        {Kl4, {74, 75}},
        {Nsc1003, {518, 519}},
        {EV76C560, {80, 81, 84, 85, 98, 100, 102, 103, 120, 121, 512}},
        {EV76C570, {108, 109, 110, 112, 113, 114, 116, 117, 514, 590, 591}},
        {MCB1172, {76, 77}},
        {MT9P111, {522, 523}},
        {ICX204, {128, 129}},
        {ICX424, {130, 131}},
        {ICX414, {136, 137}},
        {ICX098, {144, 145}},
        {ICX415, {146, 147}},
        {ICX205, {150, 151}},
        {ICX274, {152, 153}},
        {Tb3, {154, 155, 156, 157, 384, 385, 386, 387, 388, 389, 392, 393, 402, 403, 408, 409, 414, 415}},
        {Cmosis, {104, 105, 106, 107, 530, 532}},
        {SonyImx, {538, 539, 550, 551, 560, 561, 562, 563, 564, 565, 566, 567, 568, 569,
                   570, 571, 574, 575, 576, 577, 578, 579, 580, 581, 582, 583, 592, 593}},
        {Python, {542, 543, 544, 554, 555, 556, 557, 558, 559, 572, 573, 584, 585, 586, 587}},
        {Aptina, {546, 547}},
        {OV5640, {119}},
        {BlockCamera, {540, 541}},
    };
    for (const Row& row : rows)
        for (uint16_t id : row.ids)
            families[id] = row.family;
    return families;
}();

}

SensorFamily FamilyOf(uint16_t sensorId)
{
    if (sensorId < kIds)
        return kFamilies[sensorId];
    switch (sensorId) {
    case 0x800:
        return SensorFamily::MultiIoBoard;
    case 0xE00:
        return SensorFamily::Zent;
    case 0xF00:
        return SensorFamily::Multicast;
    default:
        return SensorFamily::None;
    }
}

bool IsColorSensorId(uint16_t sensorId)
{
    const bool odd = sensorId & 1;
    return sensorId <= 12 ? !odd : odd; // the order in a pair changed with the thirteenth id
}

bool IsTb3Only(uint16_t sensorId)
{
    constexpr uint16_t kTb3Ids[]{386, 387, 388, 389, 392, 393, 402, 403, 406, 407, 408, 409};
    return std::ranges::binary_search(kTb3Ids, sensorId);
}
