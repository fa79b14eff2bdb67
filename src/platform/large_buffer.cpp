#include "platform/large_buffer.h"

#include <sys/mman.h>

namespace platform {

namespace {

constexpr size_t kCacheLine = 64; // and the widest vector registers
constexpr size_t kHugePage = 2 << 20;

}

LargeBuffer AllocateLarge(size_t bytes)
{
    const size_t alignment = bytes < kHugePage ? kCacheLine : kHugePage;
    if (bytes > SIZE_MAX - alignment)
        return nullptr;
    const size_t rounded = (bytes + alignment - 1) / alignment * alignment;
    LargeBuffer buffer(static_cast<uint8_t*>(std::aligned_alloc(alignment, rounded)));
    // A page fault for every 4 KiB costs many times what writing them does. Where the system has no huge
    // pages, small ones do.
    if (buffer && alignment == kHugePage)
        madvise(buffer.get(), rounded, MADV_HUGEPAGE);
    return buffer;
}

}
