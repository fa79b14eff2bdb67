#include "platform/large_buffer.h"

#include <algorithm>
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

namespace platform {

namespace {

constexpr size_t kCacheLine = 64; // and the widest vector registers, which may reach behind the end
constexpr size_t kPage = 4096, kHugePage = 2 << 20;

size_t RoundUp(size_t bytes, size_t unit)
{
    return (bytes + unit - 1) / unit * unit;
}

}

void FreeBuffer::operator()(uint8_t* buffer) const noexcept
{
    ASAN_UNPOISON_MEMORY_REGION(buffer, bytes);
    munmap(buffer, bytes);
}

// Not from the heap: what a program allocates between two images would keep their memory from the system.
LargeBuffer AllocateLarge(size_t bytes, Use use)
{
    const bool isHuge = use == Use::Whole && bytes >= kHugePage;
    const size_t alignment = isHuge ? kHugePage : kPage;
    if (bytes == 0 || bytes > SIZE_MAX / 2)
        return nullptr;
    const size_t rounded = RoundUp(bytes, alignment);
    const size_t spare = alignment - kPage; // for aligning; goes back at once
    void* const mapped =
        mmap(nullptr, rounded + spare, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED)
        return nullptr;
    auto* const start = static_cast<uint8_t*>(mapped);
    const size_t before =
        RoundUp(reinterpret_cast<uintptr_t>(start), alignment) - reinterpret_cast<uintptr_t>(start);
    LargeBuffer buffer(start + before, FreeBuffer{rounded});
    if (before > 0)
        munmap(start, before);
    if (before < spare)
        munmap(buffer.get() + rounded, spare - before);
    if (isHuge) // where the system has no huge pages, small ones do
        madvise(buffer.get(), rounded, MADV_HUGEPAGE);
    const size_t usable = std::min(RoundUp(bytes, kCacheLine), rounded);
    ASAN_POISON_MEMORY_REGION(buffer.get() + usable, rounded - usable);
    return buffer;
}

}
