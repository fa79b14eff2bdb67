/*
 * Runs platform::ForEachTurn with real worker threads and checks which thread took which turn, how
 * exceptions come out, whether loops nest and on which processors the workers run. The fixture
 * skips everything on a single processor and repeats a loop until a thread other than the caller
 * has taken a turn, since a loop the caller ran alone would prove little. Turn bodies run at the
 * same time, so what they share is atomic, locked or split by turn. The number of turns dealt at
 * once outlives a call, which is why teardown sets it back. The last test needs a new process for
 * each case, because it looks at the first loop a process runs.
 */
#include "platform/parallel.h"
#include "tests/eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <sched.h>
#include <set>
#include <stdexcept>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

cpu_set_t Allowed() // processors, for this thread
{
    cpu_set_t allowed;
    CPU_ZERO(&allowed);
    // Process 0 means the calling thread, so a worker that calls this from within a turn gets its
    // own set, not that of the test's thread.
    sched_getaffinity(0, sizeof allowed, &allowed);
    return allowed;
}

struct SharedLoop : testing::Test
{
    void SetUp() override
    {
        // In this style a death test starts the program again instead of only forking, so its
        // child has no workers left from earlier loops.
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        if (m_processors == 1)
            GTEST_SKIP() << "nobody shares the work of a single processor";
    }
    void TearDown() override { platform::SetTurnsAtOnce(1); }

    // Runs the loop until workers have taken part: on a busy machine none may come in time.
    static void Run(int64_t first, int64_t end, int64_t step, auto turn)
    {
        const std::thread::id caller = std::this_thread::get_id();
        EXPECT_TRUE(Eventually([&] {
            std::atomic<bool> isShared = false;
            platform::ForEachTurn(first, end, step, true, [&](int64_t i) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1)); // worth all workers
                // Set before the turn runs, because the turn may throw. An exception then leaves
                // through ForEachTurn and Eventually, and no further attempt is made.
                if (std::this_thread::get_id() != caller)
                    isShared = true;
                turn(i);
            });
            return isShared.load();
        }));
    }

    const cpu_set_t m_allowed = Allowed();
    // Counts the set above, so it has to be declared after it: members are initialized in the
    // order of their declaration.
    const int m_processors = CPU_COUNT(&m_allowed);
};

TEST_F(SharedLoop, DealsOutEachTurnOnce)
{
    constexpr int kTurns = 50;
    for (const int64_t atOnce : {platform::kEqualShares, int64_t{1}, int64_t{7}}) {
        platform::SetTurnsAtOnce(atOnce);
        std::vector<std::atomic<int>> calls(kTurns);
        int runs = 0;
        std::vector<std::thread::id> threads(kTurns);
        // The end is exclusive and need not lie on a step: from 3 to 102 by 2 the last index is
        // 101, which is turn (101 - 3) / 2 = 49.
        Run(3, 3 + 2 * kTurns - 1, 2, [&](int64_t i) {
            const int64_t turn = (i - 3) / 2;
            // Run may need several attempts. Turn 0 comes once in each, so it counts them, and
            // every turn must have been called just as often. The threads are overwritten and tell
            // of the last attempt.
            if (turn == 0)
                ++runs;
            ++calls[turn];
            threads[turn] = std::this_thread::get_id();
        });
        uint32_t changes = 0;
        for (int i = 0; i < kTurns; ++i) {
            EXPECT_EQ(calls[i], runs) << atOnce << " at once, turn " << i;
            if (i < 2 || threads[i] == threads[i - 1]) // the caller begins with a turn of its own
                continue;
            ++changes;
            // Turn 0 is the caller's, and the blocks start after it. With 7 at once they are turns
            // 1 to 7, 8 to 14 and so on, so the thread may change only at 8, 15, 22, where i - 1
            // is a multiple of 7.
            EXPECT_TRUE(atOnce == platform::kEqualShares || (i - 1) % atOnce == 0) << i;
        }
        // With equal shares each thread has one unbroken run of turns, so there are fewer changes
        // than processors.
        EXPECT_TRUE(atOnce != platform::kEqualShares || changes < uint32_t(m_processors)) << changes;
    }
}

TEST_F(SharedLoop, GivesAWorkersExceptionToItsCaller)
{
    const std::thread::id caller = std::this_thread::get_id();
    const auto run = [&] {
        Run(0, 50, 1, [&](int64_t) {
            if (std::this_thread::get_id() != caller)
                throw std::out_of_range("worker");
        });
    };
    EXPECT_THROW(run(), std::out_of_range);
    EXPECT_THROW(run(), std::out_of_range) << "the worker is still there";
}

TEST_F(SharedLoop, EndsWithAnExceptionOnceAllWorkersHaveLeft)
{
    const std::thread::id caller = std::this_thread::get_id();
    EXPECT_TRUE(Eventually([&] {
        std::atomic<int> helping = 0;
        std::atomic<bool> isShared = false;
        const auto run = [&] {
            platform::ForEachTurn(0, 50, 1, true, [&](int64_t) {
                ++helping;
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                isShared = isShared || std::this_thread::get_id() != caller;
                // Counted down before the throw, so the caller's own exception leaves nothing
                // behind. If the count is above 0 after the loop, a worker was still in a turn
                // that uses these local variables.
                --helping;
                if (std::this_thread::get_id() == caller)
                    throw std::out_of_range("caller");
            });
        };
        EXPECT_THROW(run(), std::out_of_range);
        EXPECT_EQ(helping, 0);
        return isShared.load();
    }));
}

TEST_F(SharedLoop, MayHaveLoopsInItsTurns)
{
    std::atomic<int> loops = 0, calls = 0;
    Run(0, 20, 1, [&](int64_t) {
        ++loops;
        platform::ForEachTurn(0, 20, 1, true, [&](int64_t) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            ++calls;
        });
    });
    // Both counters add up over all attempts of Run, so the ratio holds however many were needed.
    EXPECT_EQ(calls, 20 * loops);
}

// The first `count` of the processors.
cpu_set_t First(int count, const cpu_set_t& processors)
{
    cpu_set_t first;
    CPU_ZERO(&first);
    // Needs at least `count` processors in the set, or the loop finds no end. From {2, 5, 7} a
    // count of 2 gives {2, 5}.
    for (int i = 0; CPU_COUNT(&first) < count; ++i) {
        if (CPU_ISSET(i, &processors))
            CPU_SET(i, &first);
    }
    return first;
}

// They serve all others after it, too.
TEST_F(SharedLoop, HasWorkersOnTheProcessorsOfTheProcessNotOfTheFirstCaller)
{
    const cpu_set_t two = First(2, m_allowed), one = First(1, m_allowed);
    const auto shareFirst = [&](int scheduler) {
        std::thread([&] {
            const sched_param priority{.sched_priority = sched_get_priority_min(scheduler)};
            // The first caller keeps to one processor while its process has two, so the workers'
            // own sets show which of the two they were given.
            sched_setaffinity(0, sizeof one, &one);
            if (sched_setscheduler(0, scheduler, &priority) != 0)
                std::_Exit(0); // not everybody may have real-time threads
            // Workers first called by an ordinary thread must have both processors of the process;
            // those first called by a real-time thread must have only the caller's one.
            const cpu_set_t& expected = scheduler == SCHED_OTHER ? two : one;
            const pid_t caller = gettid();
            std::mutex mutex;
            std::set<pid_t> workers;
            Run(0, 50, 1, [&](int64_t) {
                if (gettid() == caller)
                    return;
                const std::lock_guard lock(mutex);
                workers.insert(gettid());
                const cpu_set_t allowed = Allowed();
                EXPECT_TRUE(CPU_EQUAL(&allowed, &expected)) << CPU_COUNT(&allowed);
            });
            EXPECT_EQ(workers.size(), 1u) << "the caller needs the other processor";
        }).join();
        // The parent sees only the exit code, so failed expectations in the child have to be
        // turned into one.
        std::_Exit(HasFailure() ? 1 : 0);
    };
    sched_setaffinity(0, sizeof two, &two); // for the process that begins here
    for (const int scheduler : {SCHED_OTHER, SCHED_FIFO})
        EXPECT_EXIT(shareFirst(scheduler), testing::ExitedWithCode(0), "") << scheduler;
    // The narrower set was meant for the children, which inherit it. Without this the test's own
    // thread would keep it for later tests.
    sched_setaffinity(0, sizeof m_allowed, &m_allowed);
}

}
