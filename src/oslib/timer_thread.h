#pragma once
#include "oslib/nt_status.h"
#include <functional>
namespace oslib {
enum class Reason
{
    Period,
    Triggered,
    Stopping
};
class TimerThread
{
public:
    TimerThread(uint32_t periodMs, std::function<void(Reason)> call);
    ~TimerThread();
    NtStatus Start();
    NtStatus Trigger();
    NtStatus RequestStop();
    NtStatus Stop();
    bool IsRunning();
};
}
