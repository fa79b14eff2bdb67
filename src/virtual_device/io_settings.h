// Trigger, times of the flash and counters, as the device layer describes them, on the features of a camera.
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

// As it was set, maybe by another program; none: a trigger that the device layer doesn't know.
std::optional<CaptureTriggerBlock> GetTrigger(const ::zent::core::NodeMap& features);

// Every how manieth trigger counts.
NtStatus SetTriggerDivider(const ::zent::core::NodeMap& features, uint32_t divider);
NtStatus GetTriggerDivider(const ::zent::core::NodeMap& features, std::optional<uint32_t>& divider);

// The camera keeps its own duration until the known one changes; microseconds.
NtStatus SetFlashTimes(const ::zent::core::NodeMap& features, const CaptureIoBlock& io, uint32_t& known);

NtStatus CountMissedTriggers(const ::zent::core::NodeMap& features); // from the next start on
uint32_t GetMissedTriggers(const ::zent::core::NodeMap& features);
void ResetMissedTriggers(const ::zent::core::NodeMap& features);

}
