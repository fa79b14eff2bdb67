// For what must not stay as it is, like a camera that goes on sending.
#pragma once

#include "base/errors.h"

namespace virtual_device::zent {

// Tries twice, and then there is nothing more to do. Whether it succeeded.
bool Insist(const auto& action, std::source_location where = std::source_location::current())
{
    for (int attempt = 0; attempt < 2; ++attempt) {
        if (Attempt(action, where))
            return true;
    }
    return false;
}

}
