#include "platform/parallel.h"

#include "platform/system.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <pthread.h>
#include <thread>
#include <utility>
#include <vector>

namespace platform {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The caller begins alone, to see how long a turn takes.
constexpr auto kTrial = 15us;

// A thread that is woken for less work gains nothing, and costs its waking. Those that have just worked wake
// at once.
constexpr auto kWorthAThread = 150us, kWorthAWarmThread = 50us;
constexpr auto kStaysWarm = 1ms;

// A caller who sleeps until the last turns end may lose its processor to others.
constexpr auto kLastTurns = 50us;

std::atomic<int64_t> turnsAtOnce = 1;

struct Turns
{
    int64_t first, end, step;
    Turn turn;
    const void* context;

    int64_t Count() const { return first < end ? (end - first + step - 1) / step : 0; }
    void Do(int64_t number) const { turn(context, first + number * step); }
};

// What is left of a caller's loop. It lies on the caller's stack, who leaves after all others.
class Loop
{
public:
    Loop(const Turns& turns, int64_t next, int64_t atOnce)
        : m_turns(turns), m_count(turns.Count()), m_atOnce(atOnce), m_next(next)
    {
    }

    // By each thread: takes turns until none is left.
    void Work()
    {
        try {
            for (int64_t i; (i = m_next.fetch_add(m_atOnce)) < m_count;)
                for (const int64_t end = std::min(i + m_atOnce, m_count); i < end; ++i)
                    m_turns.Do(i);
        } catch (...) {
            m_next = m_count;
            if (!m_hasFailed.exchange(true))
                m_failure = std::current_exception();
        }
    }

    bool HasTurns() const { return m_next < m_count; }

    void ThrowFailure() const // when all have left
    {
        if (m_failure)
            std::rethrow_exception(m_failure);
    }

    // Guarded by the workers' mutex
    int64_t wanted = 0;          // workers that may still come
    std::atomic<int> inside = 0; // workers that haven't left; anybody may read
    std::condition_variable isEmpty;

private:
    const Turns& m_turns;
    const int64_t m_count, m_atOnce;
    std::atomic<int64_t> m_next;
    std::atomic<bool> m_hasFailed = false;
    std::exception_ptr m_failure;
};

// Where others want the processors, too, a worker can lose its own in the middle of a turn, and the caller
// waits for milliseconds. Once sharing has cost more time than it has saved lately, callers are alone for
// many times that long.
class Experience
{
public:
    // With how many threads a caller should do that much work.
    int64_t ThreadsFor(Clock::duration work) const
    {
        const auto now = Clock::now();
        if (now < m_aloneUntil.load())
            return 1;
        return work / (now < m_warmUntil.load() ? kWorthAWarmThread : kWorthAThread);
    }

    void Add(Clock::duration saved)
    {
        constexpr Clock::duration kMostSavings = 50ms; // a few losses
        constexpr int kPause = 20;
        const auto now = Clock::now();
        m_warmUntil = now + kStaysWarm;
        const std::lock_guard lock(m_mutex);
        m_savings = std::min(m_savings + saved, kMostSavings);
        if (m_savings < 0ns)
            m_aloneUntil = now - kPause * std::exchange(m_savings, 0ns);
    }

private:
    std::atomic<Clock::time_point> m_aloneUntil{}, m_warmUntil{};
    std::mutex m_mutex;
    Clock::duration m_savings{};
};

class Workers
{
public:
    void Share(const Turns& turns)
    {
        const Caller caller(m_callers);
        const int64_t count = turns.Count();
        int64_t done = 0;
        const auto start = Clock::now();
        Clock::duration spent{};
        for (; done < count && spent < kTrial; spent = Clock::now() - start)
            turns.Do(done++);
        if (done == count)
            return;

        const int64_t left = count - done, atOnce = turnsAtOnce;
        const Clock::duration alone = spent * left / done;
        const int64_t helpers = HelpersFor(alone, left);
        Loop loop(turns, done, atOnce == kEqualShares ? left / (helpers + 1) + 1 : atOnce);
        if (helpers == 0) {
            loop.Work();
        } else {
            const auto begin = Clock::now();
            Call(loop, helpers);
            loop.Work();
            AwaitHelpers(loop);
            m_experience.Add(alone - (Clock::now() - begin));
        }
        loop.ThrowFailure();
    }

    // From then on callers are alone.
    void End()
    {
        {
            const std::lock_guard lock(m_mutex);
            m_isEnding = true;
        }
        m_isWanted.notify_all();
        for (std::thread& thread : m_threads)
            thread.join();
    }

private:
    class Caller
    {
    public:
        explicit Caller(std::atomic<int>& count) : m_count(count)
        {
            ++m_count;
            pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_state); // workers use what lies on its stack
        }
        ~Caller()
        {
            pthread_setcancelstate(m_state, nullptr);
            --m_count;
        }
        Caller(const Caller&) = delete;

    private:
        std::atomic<int>& m_count;
        int m_state;
    };

    // All callers have the same right to the processors.
    int64_t HelpersFor(Clock::duration work, int64_t turns) const
    {
        if (work < 2 * kWorthAWarmThread)
            return 0;
        const int64_t share = ProcessorCount() / m_callers;
        return std::max<int64_t>(std::min({turns, share, m_experience.ThreadsFor(work)}) - 1, 0);
    }

    void Call(Loop& loop, int64_t helpers)
    {
        {
            const std::lock_guard lock(m_mutex);
            if (m_isEnding)
                return;
            try {
                m_loops.push_back(&loop);
                loop.wanted = helpers;
                while (m_idle < helpers && m_threads.size() + 1 < ProcessorCount()) {
                    m_threads.emplace_back([this] { Run(); });
                    ++m_idle;
                }
            } catch (const std::exception&) {
                // No memory, or the system grants no further thread: it goes on with those that there are.
            }
        }
        for (int64_t i = 0; i < helpers; ++i)
            m_isWanted.notify_one();
    }

    void AwaitHelpers(Loop& loop)
    {
        std::unique_lock lock(m_mutex);
        std::erase(m_loops, &loop);
        if (loop.inside > 0) {
            lock.unlock();
            for (const auto end = Clock::now() + kLastTurns; loop.inside > 0 && Clock::now() < end;)
                __builtin_ia32_pause();
            lock.lock();
        }
        loop.isEmpty.wait(lock, [&] { return loop.inside == 0; });
    }

    void Run()
    {
        std::unique_lock lock(m_mutex);
        while (!m_isEnding) {
            const auto found = std::ranges::find_if(
                m_loops, [](const Loop* loop) { return loop->wanted > 0 && loop->HasTurns(); });
            if (found == m_loops.end()) {
                m_isWanted.wait(lock);
                continue;
            }
            Loop& loop = **found;
            --loop.wanted;
            ++loop.inside;
            --m_idle;
            lock.unlock();
            loop.Work();
            lock.lock();
            ++m_idle;
            if (--loop.inside == 0)
                loop.isEmpty.notify_one();
        }
    }

    std::atomic<int> m_callers = 0;
    Experience m_experience;

    std::mutex m_mutex;
    std::condition_variable m_isWanted;
    std::vector<Loop*> m_loops; // that want workers
    std::vector<std::thread> m_threads;
    int64_t m_idle = 0;
    bool m_isEnding = false;
};

// Never destroyed, as threads of the application may still convert images while the process ends.
Workers* workers = new Workers;

const struct Life
{
    Life()
    {
        // A child has none of the threads, and what they had locked stays locked there.
        pthread_atfork(nullptr, nullptr, [] { workers = new Workers; });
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
