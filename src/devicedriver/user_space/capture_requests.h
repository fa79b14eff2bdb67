// The driver requests that concern capture, as every driver in this process answers them.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>
#include <optional>
#include <span>

namespace devicedriver {

class VirtualCaptureEngine;

// Checks the size of the request and hands it to the engine. Nothing: the code is none of these. An engine
// that is null belongs to a closed driver, whose answer is whenClosed.
std::optional<NtStatus> AnswerCaptureRequest(VirtualCaptureEngine* engine, uint32_t code,
                                             std::span<uint8_t> buffer, NtStatus whenClosed);

}
