/*
 * Tells by two switches which merged images a board offers with a sensor: MergeStartOn picks the
 * sensor's entry for the board, GetTriggerCapability turns that entry into bits.
 */
#include "device/sensor/trigger_capability.h"

#include "base/board_types.h"
#include "base/sensor_traits.h"

namespace {

MergeStart MergeStartOn(uint8_t boardType, const MergeStarts& boards)
{
    switch (boardType) {
    case board::kUsb3KA:
        return boards.usb3KA;
    case board::kUsb3KG:
        return boards.usb3KG;
    case board::kUsb3KB:
    case board::kUsb3KE:
        return boards.compactUsb3;
    case board::kGigEKA:
        return boards.gigEKA;
    case board::kGigEKG:
        return boards.gigEKG;
    case board::kNewGigEKH:
    case board::kNewGigEKA:
    case board::kNewGigEKG:
        return boards.newGigE;
    default:
        // A board that isn't listed ends up in the other default, too, so both masks stay 0.
        return MergeStart::Never;
    }
}

}

TriggerCapability GetTriggerCapability(uint8_t boardType, uint16_t sensorId)
{
    constexpr uint8_t kFreeRun = 1, kSoftware = 2, kInput = 4;
    switch (MergeStartOn(boardType, TraitsOf(sensorId).merging)) {
    case MergeStart::FreeRun:
        return {kFreeRun, kFreeRun};
    case MergeStart::Software:
        return {kFreeRun, kFreeRun | kSoftware};
    case MergeStart::Any:
        return {kFreeRun, kFreeRun | kSoftware | kInput};
    case MergeStart::AnyWithoutMode:
        // Here the free run merges by software as well: freeRun is 1 | 2 = 3, triggered is 1 | 2 |
        // 4 = 7.
        return {kFreeRun | kSoftware, kFreeRun | kSoftware | kInput};
    default:
        return {};
    }
}
