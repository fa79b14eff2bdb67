// The messages by which the device layer works digital lines, flash and PWM of a camera, carried out on the
// features of one of the SDK. They catch what the SDK throws.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>
#include <span>

namespace virtual_device::zent {

class Device;

// The message itself, which has room for the answer.
NtStatus AnswerCameraMessage(Device& device, std::span<uint8_t> message);
NtStatus ApplyCameraMessage(Device& device, std::span<const uint8_t> message);

}
