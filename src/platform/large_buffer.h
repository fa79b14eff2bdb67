// Memory for whole images.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

struct FreeBuffer
{
    size_t bytes = 0;

    void operator()(uint8_t* buffer) const noexcept;
};
using LargeBuffer = std::unique_ptr<uint8_t, FreeBuffer>;

// What is written of the memory, and how that is best paged.
enum class Use : uint8_t
{
    Whole, // soon and everywhere: in huge pages, as a page fault for every 4 KiB would cost many times the
           // writing
    InParts,
};

// Cleared. Costs next to nothing before it is written, and goes back to the system when it is freed. Null
// when the memory can't be had.
LargeBuffer AllocateLarge(size_t bytes, Use use);

}
