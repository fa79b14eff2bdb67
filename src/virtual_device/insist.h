// For what must not stay as it is, like a camera that goes on sending.
#pragma once

#include <exception>

namespace virtual_device::zent {

// Tries twice, and then there is nothing more to do. Whether it succeeded.
bool Insist(const auto& action)
{
    for (int attempt = 0; attempt < 2; ++attempt) {
        try {
            action();
            return true;
        } catch (const std::exception&) {
            // A lost request of the link.
        }
    }
    return false;
}

}
