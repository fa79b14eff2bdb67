#include "camera/mt9p111_module/lens.h"

#include "base/errors.h"
#include "oslib/stopwatch.h"
#include "platform/system.h"

namespace mt9p111 {

namespace {

constexpr uint32_t kCodeMask = 0x3FC0, kCodeShift = 6; // of the lens register
constexpr uint32_t kCodes = 256;                       // a position is so many less the code

}

Lens::Lens(ModuleRegisters& registers, std::function<void()> onSearchEnded)
    : m_registers(registers),
      m_onSearchEnded(std::move(onSearchEnded)),
      m_thread(oslib::TimerThread::kNoPeriod, [this](oslib::Reason reason) {
          if (reason == oslib::Reason::Triggered)
              Watch();
      })
{
}

uint32_t Lens::ReadPosition()
{
    return m_position = kCodes - ((m_registers.Read(reg::Lens) & kCodeMask) >> kCodeShift);
}

void Lens::Move(uint32_t position)
{
    m_registers.Modify(reg::Lens, kCodeMask, (kCodes - position) << kCodeShift & kCodeMask);
    m_position = position;
}

void Lens::StopThread()
{
    m_searching = false;
    m_thread.Stop();
    if (m_state == Running) // the thread ended before it came to that
        EndSearch(Cancelled);
}

void Lens::WatchSearch()
{
    m_ended.Reset();
    m_state = Running;
    m_searching = true;
    if (m_thread.Trigger() == kStatusSuccess)
        return;
    m_searching = false;
    m_state = Failed;
    throw VYIErrorException(kFailure);
}

void Lens::CancelSearch()
{
    constexpr uint32_t kPatienceMs = 1000;
    if (m_searching.exchange(false))
        m_ended.Wait(kPatienceMs);
}

void Lens::Watch()
{
    State end = Failed;
    Guarded([&] { end = AwaitEnd(); });
    const bool cancelled = !m_searching.exchange(false);
    EndSearch(cancelled ? Cancelled : end);
}

void Lens::EndSearch(State end)
{
    m_state = end;
    m_ended.Set();
    m_onSearchEnded();
}

Lens::State Lens::AwaitEnd()
{
    constexpr uint32_t kFinished = 0x0010;
    constexpr uint32_t kLongestSearchMs = 42'000, kPauseMs = 35;
    const oslib::Stopwatch watch;
    Guarded([&] { m_registers.Write(reg::FocusStatus, 0); });
    while (watch.ElapsedMs() < kLongestSearchMs && m_searching) {
        const bool finished = m_registers.Read(reg::FocusStatus) & kFinished;
        if (finished) {
            ReadPosition();
            return Sharp;
        }
        Guarded([&] { ReadPosition(); });
        platform::SleepMs(kPauseMs);
    }
    return TimedOut;
}

}
