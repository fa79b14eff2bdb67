#include "platform/parallel.h"

#include <atomic>
#include <cstdlib>
#include <fcntl.h>
#include <omp.h>
#include <optional>
#include <string>
#include <sys/mman.h>
#include <unistd.h>

namespace platform {
namespace {

std::atomic<bool> isStarted{false};

// The runtime keeps a page in shared memory, and aborts the program when it can't have it: without /dev/shm,
// without the right to write there, or when that is full.
bool HasSharedMemory()
{
    const std::string name = "/vyra-" + std::to_string(getpid());
    const int file = shm_open(name.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    if (file < 0)
        return false;
    const bool hasRoom = posix_fallocate(file, 0, sysconf(_SC_PAGESIZE)) == 0;
    close(file);
    shm_unlink(name.c_str());
    return hasRoom;
}

// A variable of the environment, for as long as this exists.
class Variable
{
public:
    Variable(const char* name, const char* value) : m_name(name)
    {
        if (const char* before = std::getenv(name))
            m_before = before;
        setenv(name, value, 1);
    }
    ~Variable()
    {
        if (m_before)
            setenv(m_name, m_before->c_str(), 1);
        else
            unsetenv(m_name);
    }
    Variable(const Variable&) = delete;

private:
    const char* const m_name;
    std::optional<std::string> m_before;
};

}

bool StartOpenMP(const char* schedule)
{
    if (isStarted || !HasSharedMemory())
        return isStarted;
    // The runtime reads its environment when it starts, that is at the first question.
    const Variable waiting("OMP_WAIT_POLICY", "passive"), order("OMP_SCHEDULE", schedule);
    omp_get_max_threads();
    isStarted = true;
    return true;
}

bool HasOpenMP()
{
    return isStarted;
}

}
