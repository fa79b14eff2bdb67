// A file that takes only its beginning until somebody reads it: whoever writes it is held up.
#pragma once

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <vector>

// Makes a named pipe and holds its reading end, so a writer can open it at once but blocks when
// the pipe is full. HasBegun waits up to 30 seconds for the first bytes, and ReadAll then releases
// the writer.
class SlowFile
{
public:
    explicit SlowFile(std::filesystem::path path) : m_path(std::move(path))
    {
        mkfifo(m_path.c_str(), 0600);
        m_reader = open(m_path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    }
    ~SlowFile()
    {
        close(m_reader);
        std::filesystem::remove(m_path);
    }
    SlowFile(const SlowFile&) = delete;

    const char* Name() const { return m_path.c_str(); }

    bool HasBegun() const // waits for it
    {
        pollfd beginning{m_reader, POLLIN, 0};
        return poll(&beginning, 1, 30'000) == 1;
    }

    size_t ReadAll() const
    {
        // Reads must now wait for the writer; they end when the last one closes the pipe.
        fcntl(m_reader, F_SETFL, 0);
        std::vector<char> part(1 << 20);
        size_t bytes = 0;
        for (ssize_t count; (count = read(m_reader, part.data(), part.size())) > 0;)
            bytes += size_t(count);
        return bytes;
    }

private:
    const std::filesystem::path m_path;
    int m_reader = -1;
};
