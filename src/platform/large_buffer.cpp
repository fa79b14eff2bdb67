#include "platform/large_buffer.h"

#include <cstring>
#include <sys/mman.h>

namespace platform {

namespace {

constexpr size_t kCacheLine = 64; // and the widest vector registers
constexpr size_t kHugePage = 2 << 20;

}

LargeBuffer AllocateLarge(size_t bytes, Use use)
{
    const size_t alignment = bytes < kHugePage ? kCacheLine : kHugePage;
    if (bytes > SIZE_MAX - alignment)
        return nullptr;
    const size_t rounded = (bytes + alignment - 1) / alignment * alignment;
    LargeBuffer buffer(static_cast<uint8_t*>(std::aligned_alloc(alignment, rounded)));
    if (!buffer)
        return nullptr;
    // Pages that are given back come again, cleared, when they are written.
    const bool isWholePages = alignment == kHugePage;
    if (isWholePages && use == Use::Whole) // where the system has no huge pages, small ones do
        madvise(buffer.get(), rounded, MADV_HUGEPAGE);
    if (!isWholePages || madvise(buffer.get(), rounded, MADV_DONTNEED) != 0)
        std::memset(buffer.get(), 0, rounded);
    return buffer;
}

}
