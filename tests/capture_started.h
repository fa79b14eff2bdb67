#pragma once

#include "devicedriver/requests.h"
#include "drivers/sim/sim.h"

#include <algorithm>

// Tells a test that another thread has got as far as waiting for an image.
inline bool WasStarted(const sim::Camera& camera)
{
    return std::ranges::any_of(camera.Requests(), [](const sim::Request& request) {
        return request.code == request::CaptureState && CaptureCode{request.bytes[0]} == CaptureCode::Run;
    });
}
