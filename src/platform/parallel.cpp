#include "platform/parallel.h"

#include "platform/at_end.h"
#include "platform/cancellation.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <exception>
#include <mutex>
#include <new>
#include <pthread.h>
#include <sched.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace platform {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Waking a sleeping worker for less gains next to nothing, and costs processor time.
constexpr auto kWorthWaking = 150us;

// Workers look for the next loop before they sleep, as images that come in a row need several. Callers look
// for the end of the last turns.
constexpr auto kStaysAwake = 50us;

std::atomic<int64_t> turnsAtOnce = 1;

struct Turns
{
    int64_t first, end, step;
    Turn turn;
    const void* context;

    int64_t Count() const { return first < end ? (end - first + step - 1) / step : 0; }
    void Do(int64_t number) const { turn(context, first + number * step); }
};

// Where a caller meets the workers. Each serves one loop after the other and is never destroyed: a worker may
// still wake a caller who has left.
class Meeting
{
public:
    bool TryReserve() { return !m_isReserved && !m_isReserved.exchange(true); }

    // By its caller: does all turns, with as many workers as come and have a place. callWorkers(time) learns
    // how long the caller would need alone.
    void Share(const Turns& turns, uint32_t places, int64_t atOnce, auto callWorkers)
    {
        m_turns = turns;
        m_count = turns.Count();
        m_atOnce = atOnce;
        m_next = 1;
        m_state = places * kPlace; // the door is open

        const auto start = Clock::now();
        Do(0, 1);
        callWorkers((Clock::now() - start) * (m_count - 1), m_state / kPlace);
        Work();
        AwaitWorkers();

        const std::exception_ptr failure = std::exchange(m_failure, nullptr);
        m_hasFailed = false;
        m_isReserved = false;
        if (failure)
            std::rethrow_exception(failure);
    }

    // By any worker; false: nobody wants him here.
    bool TryHelp()
    {
        uint32_t state = m_state;
        do {
            if (state < kPlace)
                return false;
        } while (!m_state.compare_exchange_weak(state, state - kPlace + kInside));
        Work();
        if (--m_state == 0) // from here on the caller may have left
            m_state.notify_one();
        return true;
    }

private:
    // Takes turns until none is left, and closes the door.
    void Work()
    {
        for (int64_t i; (i = m_next.fetch_add(m_atOnce)) < m_count;)
            Do(i, std::min(i + m_atOnce, m_count));
        m_state &= kPlace - 1;
    }

    void Do(int64_t i, int64_t end)
    {
        try {
            for (; i < end; ++i)
                m_turns.Do(i);
        } catch (...) {
            m_next = m_count;
            if (!m_hasFailed.exchange(true))
                m_failure = std::current_exception();
        }
    }

    void AwaitWorkers() const
    {
        if (m_state == 0)
            return;
        for (const auto end = Clock::now() + kStaysAwake; m_state != 0 && Clock::now() < end;)
            std::this_thread::yield(); // perhaps to the worker himself
        for (uint32_t state; (state = m_state) != 0;)
            m_state.wait(state);
    }

    // Workers inside, and in the upper half places for more. Only who has come in may touch what follows.
    static constexpr uint32_t kInside = 1, kPlace = 1 << 16;
    alignas(64) std::atomic<uint32_t> m_state = 0;
    std::atomic<bool> m_isReserved = false;

    alignas(64) Turns m_turns{};
    int64_t m_count = 0, m_atOnce = 0;
    std::atomic<bool> m_hasFailed = false;
    std::exception_ptr m_failure;

    alignas(64) std::atomic<int64_t> m_next = 0;
};

// While it exists: workers use what lies on the caller's stack, so the thread can't be cancelled.
class Caller
{
public:
    explicit Caller(std::atomic<uint32_t>& count) : m_count(count) { ++m_count; }
    ~Caller() { --m_count; }
    Caller(const Caller&) = delete;

private:
    const Uncancelled m_untilAllHaveLeft;
    std::atomic<uint32_t>& m_count;
};

// Those that the process may use, not only this thread: applications tie some to a processor.
cpu_set_t Processors()
{
    cpu_set_t own, main;
    CPU_ZERO(&own);
    if (sched_getaffinity(0, sizeof own, &own) == 0 && sched_getaffinity(getpid(), sizeof main, &main) == 0)
        CPU_OR(&own, &own, &main);
    return own;
}

uint32_t CountProcessors()
{
    const cpu_set_t processors = Processors();
    return std::max(1, CPU_COUNT(&processors));
}

// A new thread has the processors of the one that began it, but workers serve all. Only those of real-time
// threads stay there: elsewhere they would hold up what has to be in time.
void UseAllProcessors()
{
    const cpu_set_t processors = Processors();
    if (sched_getscheduler(0) == SCHED_OTHER)
        sched_setaffinity(0, sizeof processors, &processors);
}

class Workers
{
public:
    void Share(const Turns& turns)
    {
        const Caller caller(m_callers);
        const int64_t count = turns.Count();
        // All callers have the same right to the processors.
        const auto threads = std::min<int64_t>(m_processors / m_callers, count);
        const auto meeting =
            threads > 1 ? std::ranges::find_if(m_meetings, &Meeting::TryReserve) : m_meetings.end();
        if (meeting == m_meetings.end()) {
            for (int64_t i = 0; i < count; ++i)
                turns.Do(i);
            return;
        }
        const int64_t atOnce = turnsAtOnce;
        meeting->Share(turns, threads - 1, atOnce == kEqualShares ? count / threads + 1 : atOnce,
                       [this](Clock::duration work, int64_t places) {
                           if (const int64_t wanted = std::min<int64_t>(work / kWorthWaking, places))
                               Call(wanted);
                       });
    }

    // From then on callers are alone.
    void End()
    {
        std::vector<std::thread> threads;
        {
            const std::lock_guard lock(m_mutex);
            m_isEnding = true;
            threads.swap(m_threads);
        }
        ++m_calls;
        m_calls.notify_all();
        for (std::thread& thread : threads)
            thread.join();
    }

private:
    // Wakes sleeping workers. When there are too few, others begin.
    void Call(int64_t wanted)
    {
        ++m_calls;
        for (int64_t asleep = m_asleep; wanted > 0 && asleep > 0; --wanted, --asleep)
            m_calls.notify_one();
        if (wanted == 0 || m_started == m_processors - 1)
            return;
        const std::unique_lock lock(m_mutex, std::try_to_lock);
        if (!lock) // another caller is at it
            return;
        const NoExitOnNewThreads guard;
        try {
            for (; wanted > 0 && m_started < m_processors - 1 && !m_isEnding; --wanted) {
                m_threads.emplace_back([this] { Run(); });
                ++m_started;
            }
        } catch (const std::exception&) {
            // No memory, or the system grants no further thread: it goes on with those that there are.
        }
    }

    // A worker's life. It knows the number of calls before it looks for work: one that comes after that look
    // doesn't let it fall asleep.
    void Run()
    {
        UseAllProcessors();
        auto bedtime = Clock::now() + kStaysAwake;
        for (uint32_t calls; calls = m_calls, !m_isEnding;) {
            if (!std::ranges::any_of(m_meetings, &Meeting::TryHelp)) {
                if (Clock::now() < bedtime) {
                    std::this_thread::yield(); // whoever else wants the processor
                    continue;
                }
                ++m_asleep;
                m_calls.wait(calls);
                --m_asleep;
            }
            bedtime = Clock::now() + kStaysAwake;
        }
    }

    const uint32_t m_processors = CountProcessors();
    std::array<Meeting, 16> m_meetings; // further callers are alone
    alignas(64) std::atomic<uint32_t> m_callers = 0;
    alignas(64) std::atomic<uint32_t> m_calls = 0;
    std::atomic<uint32_t> m_asleep = 0, m_started = 0;
    std::atomic<bool> m_isEnding = false;
    std::mutex m_mutex;
    std::vector<std::thread> m_threads; // guarded by the mutex
};

// Never destroyed, as threads of the application may still convert images while the process ends.
alignas(Workers) std::byte place[sizeof(Workers)];
Workers* const workers = new (place) Workers;

const struct Life
{
    Life()
    {
        // A child has none of the threads, and what they had locked stays locked there.
        pthread_atfork(nullptr, nullptr, [] { new (place) Workers; });
    }
    ~Life() { workers->End(); }
} life;

}

void SetTurnsAtOnce(int64_t count)
{
    turnsAtOnce = count;
}

void ShareTurns(int64_t first, int64_t end, int64_t step, Turn turn, const void* context)
{
    workers->Share({first, end, step, turn, context});
}

}
