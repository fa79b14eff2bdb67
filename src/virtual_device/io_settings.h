// Trigger, flash, output lines and counters, as the device layer describes them, on the features of a camera.
// What a camera lacks is passed over. They catch what the SDK throws.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "zent/nodes.h"

#include <cstdint>
#include <optional>
#include <string>

namespace virtual_device::zent {

bool SelectImageTrigger(const ::zent::core::NodeMap& features); // among the triggers of a camera
NtStatus SetTrigger(const ::zent::core::NodeMap& features, const CaptureTriggerBlock& trigger);

// Every how manieth trigger counts.
NtStatus SetTriggerDivider(const ::zent::core::NodeMap& features, uint32_t divider);
NtStatus GetTriggerDivider(const ::zent::core::NodeMap& features, std::optional<uint32_t>& divider);

enum class FlashMode : uint32_t
{
    Off,
    LowWhileExposing,
    HighWhileExposing,
    High,
    Low,
    LowWhileExposing2, // these two as the ones without a number
    HighWhileExposing2,
};

struct KnownFlash // from the last I/O block
{
    uint32_t followers = 0; // lines besides the flash output, as bits of the extension
    uint32_t duration = 0;  // microseconds; the camera keeps its own until this changes
};

NtStatus SetFlash(const ::zent::core::NodeMap& features, const CaptureIoBlock& io, KnownFlash& known);
bool IsExposureSource(const std::string& source);       // of a line
bool FollowsPwm(const ::zent::core::NodeMap& features); // the selected line

NtStatus CountMissedTriggers(const ::zent::core::NodeMap& features); // from the next start on
uint32_t GetMissedTriggers(const ::zent::core::NodeMap& features);
void ResetMissedTriggers(const ::zent::core::NodeMap& features);

}
