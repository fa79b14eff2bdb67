// A text log that costs one test while it is closed.
#pragma once

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>
#include <string_view>

class CLogFile
{
public:
    explicit CLogFile(std::string name); // relative to the current directory; nothing is created yet
    ~CLogFile();
    CLogFile(const CLogFile&) = delete;

    bool Open(bool enable); // starts an empty file, or closes it; always true
    bool OpenFile();        // starts an empty file unless one is open; always true
    void Close();
    bool IsOpen() const { return m_open.load(std::memory_order_relaxed); }

    // One entry, a line feed, and straight to the disk. At most 1022 characters.
    void Printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void WriteTimeStamp();
    CLogFile& Write(std::string_view text); // as it is; reaches the disk with the next Printf

private:
    const std::string m_name;
    std::mutex m_mutex;
    std::FILE* m_file = nullptr;
    std::atomic<bool> m_open = false;
};
