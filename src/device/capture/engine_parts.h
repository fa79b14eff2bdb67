// Parts of the capture engine that most applications never use; made when somebody does.
#pragma once

#include "device/capture/engine.h"
#include "device/conversion/engine.h"

#include <memory>
#include <vector>

struct CCaptureEngine::Parts
{
    // For images that the application holds
    std::unique_ptr<renderer::CEngine> converter;
    int32_t convertColorMode = -1; // none set
    std::vector<uint8_t> copy;     // of an image that is converted into its own memory
};
