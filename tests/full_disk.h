// While it exists, the disk is full after a few bytes of each file.
#pragma once

#include <csignal>
#include <sys/resource.h>

class FullDisk
{
public:
    FullDisk()
    {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit small{64, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_before);
        std::signal(SIGXFSZ, m_handler);
    }
    FullDisk(const FullDisk&) = delete;

private:
    const sighandler_t m_handler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit m_before{};
};
