// Memory for whole images.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

namespace platform {

struct FreeBuffer
{
    void operator()(uint8_t* buffer) const noexcept { std::free(buffer); }
};
using LargeBuffer = std::unique_ptr<uint8_t, FreeBuffer>;

// Cleared. Large ones cost next to nothing before they are written. Null when the memory can't be had.
LargeBuffer AllocateLarge(size_t bytes);

}
