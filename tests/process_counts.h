// What the process holds, for tests that look for leaks.
#pragma once

#include <cstddef>
#include <filesystem>
#include <iterator>

inline size_t CountEntries(const char* folder)
{
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

inline size_t CountOpenFiles()
{
    return CountEntries("/proc/self/fd");
}

// A thread that was joined may be counted for a moment longer.
inline size_t CountThreads()
{
    return CountEntries("/proc/self/task");
}
