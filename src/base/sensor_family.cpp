#include "base/sensor_family.h"

#include <algorithm>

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
