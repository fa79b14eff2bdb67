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

// What is written of the memory, and how that is best paged.
enum class Use : uint8_t
{
    Whole, // soon and everywhere: in huge pages, as a page fault for every 4 KiB would cost many times the
           // writing
    InParts,
};

// Cleared. Large ones cost next to nothing before they are written. Null when the memory can't be had.
LargeBuffer AllocateLarge(size_t bytes, Use use);

}
