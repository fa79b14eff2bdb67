// Long work of a call that has given its camera back. The end of the library waits for it, as it does for
// cameras in use.
#pragma once

#include <atomic>
#include <cstdint>

class LongWork
{
public:
    LongWork() { ++s_count; }
    ~LongWork() { --s_count; }
    LongWork(const LongWork&) = delete;

    static bool IsGoingOn() { return s_count > 0; }

private:
    static inline std::atomic<uint32_t> s_count{0};
};
