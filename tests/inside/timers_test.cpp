#include "device/level_monitor.h"
#include "devicedriver/user_space/frame_clock.h"
#include "oslib/event.h"
#include "oslib/periodic_timer.h"
#include "oslib/stopwatch.h"
#include "oslib/timer_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <regex>
#include <sys/resource.h>
#include <thread>
#include <vector>

using oslib::Reason;

namespace {

TEST(TimerThread, StopComesBeforeAWaitingTrigger)
{
    std::vector<Reason> calls;
    oslib::Event called(false), go(false);
    oslib::TimerThread timer(oslib::TimerThread::kNoPeriod, [&](Reason reason) {
        calls.push_back(reason);
        called.Set();
        if (reason == Reason::Triggered)
            go.Wait(5000);
    });
    EXPECT_EQ(timer.Trigger(), kStatusNoResource);
    EXPECT_EQ(timer.Start(), kStatusSuccess);
    EXPECT_EQ(timer.Start(), kStatusBusy);
    called.Wait(5000);
    timer.Trigger();
    called.Wait(5000);
    timer.Trigger(); // while the function runs
    timer.RequestStop();
    EXPECT_EQ(timer.Stop(), kStatusBusy);
    go.Set();
    called.Wait(5000);
    EXPECT_EQ(calls, (std::vector{Reason::Started, Reason::Triggered, Reason::Stopping}));
}

TEST(TimerThread, CallsEveryPeriodAndCanStartAgain)
{
    std::atomic<int> periods = 0;
    oslib::Event enough(false);
    oslib::TimerThread timer(2, [&](Reason reason) {
        if (reason == Reason::Period && ++periods % 3 == 0)
            enough.Set();
    });
    for (int run = 0; run < 2; ++run) {
        timer.Start();
        EXPECT_EQ(enough.Wait(5000), kStatusSuccess);
        EXPECT_EQ(timer.Stop(), kStatusSuccess);
        EXPECT_FALSE(timer.IsRunning());
    }
}

TEST(TimerThread, TakesANewPeriodButNotNone)
{
    oslib::Event called(false);
    oslib::TimerThread timer(0, [&](Reason reason) {
        if (reason == Reason::Period)
            called.Set();
    });
    EXPECT_EQ(timer.Start(), kStatusInvalidParameter);
    EXPECT_EQ(timer.SetPeriod(0), kStatusInvalidParameter);
    EXPECT_EQ(timer.SetPeriod(oslib::TimerThread::kNoPeriod), kStatusSuccess);
    ASSERT_EQ(timer.Start(), kStatusSuccess);
    EXPECT_EQ(called.Wait(10), kStatusTimeout);
    EXPECT_EQ(timer.SetPeriod(1), kStatusSuccess);
    EXPECT_EQ(called.Wait(5000), kStatusSuccess);
}

TEST(TimerThread, ArmingBeginsThePeriodAnewAndJoinWaitsForItsOwnEnd)
{
    using Clock = std::chrono::steady_clock;
    Clock::time_point armed, called;
    oslib::TimerThread timer(20, [&](Reason reason) {
        if (reason == Reason::Started) {
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
            armed = Clock::now();
            EXPECT_EQ(timer.Arm(), kStatusSuccess);
        } else if (reason == Reason::Period) {
            called = Clock::now();
            timer.RequestStop();
        }
    });
    EXPECT_EQ(timer.Arm(), kStatusNoResource);
    EXPECT_EQ(timer.Join(), kStatusNoResource);
    timer.Start();
    EXPECT_EQ(timer.Join(), kStatusSuccess);
    EXPECT_FALSE(timer.IsRunning());
    EXPECT_GE(called - armed, std::chrono::milliseconds(20));
}

TEST(TimerThread, ItsPriorityIsItsOwn)
{
    const int ours = getpriority(PRIO_PROCESS, 0);
    int its = ours;
    oslib::TimerThread timer(oslib::TimerThread::kNoPeriod,
                             [&](Reason) { its = getpriority(PRIO_PROCESS, 0); });
    EXPECT_EQ(timer.SetPriority(14), kStatusNoResource);
    timer.Start();
    EXPECT_EQ(timer.SetPriority(0), kStatusInvalidParameter);
    EXPECT_EQ(timer.SetPriority(101), kStatusInvalidParameter);
    EXPECT_EQ(timer.SetPriority(14), kStatusSuccess);
    const bool granted = timer.SetPriority(89) == kStatusSuccess;
    timer.Stop();
    EXPECT_EQ(its, granted ? -10 : 19);
    EXPECT_EQ(getpriority(PRIO_PROCESS, 0), ours);
}

TEST(Stopwatch, StandsWhenStoppedAndFollowsTheTestClock)
{
    const platform::TimeLapse lapse;
    oslib::Stopwatch stopwatch;
    platform::SleepMs(100000);
    stopwatch.Stop();
    platform::SleepMs(100000);
    EXPECT_EQ(stopwatch.ElapsedMs() / 100000, 1);

    testing::internal::CaptureStderr();
    EXPECT_NEAR(stopwatch.Print("wait"), stopwatch.ElapsedMs(), 1);
    EXPECT_TRUE(
        std::regex_match(testing::internal::GetCapturedStderr(), std::regex(R"(wait : 1\d{5}\.\d{3}\n)")));
    stopwatch.Restart();
    EXPECT_LT(stopwatch.ElapsedMs(), 100000);
}

TEST(PeriodicTimer, NothingRunsAfterItsEnd)
{
    for (int round = 0; round < 20; ++round) {
        std::atomic<bool> alive = true, violated = false;
        {
            const oslib::PeriodicTimer timer(1, [&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                violated = violated || !alive;
            });
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        alive = false;
        EXPECT_FALSE(violated);
    }
}

TEST(PeriodicTimer, MayEndInItsOwnCall)
{
    oslib::Event ended(false);
    std::unique_ptr<oslib::PeriodicTimer> timer;
    std::mutex mutex;
    {
        std::lock_guard lock(mutex);
        timer = std::make_unique<oslib::PeriodicTimer>(1, [&] {
            std::lock_guard inside(mutex);
            timer.reset();
            ended.Set();
        });
    }
    EXPECT_EQ(ended.Wait(5000), kStatusSuccess);
}

TEST(LevelMonitor, TellsEachCrossingOnce)
{
    double value = 0;
    std::string fired;
    LevelMonitor monitor({70, 75, 80}, [&] { return std::optional(value); });
    for (uint32_t watch = 0; watch < 3; ++watch)
        EXPECT_EQ(monitor.Connect(watch, 3, [&fired, watch] { fired += static_cast<char>('1' + watch); }), 0);
    EXPECT_EQ(monitor.Connect(0, 2, [] {}), 32);
    EXPECT_EQ(monitor.Connect(3, 3, [] {}), 32);
    monitor.Start();

    const struct
    {
        double value;
        const char* fired; // since the start
        uint32_t state;
    } rows[] = {{20, "", 0},    {80, "3", 2},   {76, "3", 2},    {70, "3", 2},    {69, "31", 0},
                {75, "312", 1}, {79, "312", 1}, {85, "3123", 2}, {60, "31231", 0}};
    for (const auto& row : rows) {
        value = row.value;
        monitor.Poll();
        EXPECT_EQ(fired, row.fired) << row.value;
        EXPECT_EQ(monitor.GetState(), row.state) << row.value;
    }

    // As with a camera whose cable is out for a while.
    fired.clear();
    for (const double now : {80, 81, 20, 21}) {
        monitor.Stop();
        value = now;
        monitor.Start();
        monitor.Poll();
    }
    EXPECT_EQ(fired, "31");
}

// All in 100 ns.
constexpr uint64_t kMs = 10'000, kSecond = 1'000 * kMs, kHour = 3'600 * kSecond;

// As after a moment in which a busy computer had no time for them.
TEST(FrameClock, GivesImagesThatWaitedTheirOwnDates)
{
    constexpr uint64_t kPeriod = 40 * kMs;
    constexpr uint64_t kStart = 1'000'000 * kHour; // of the camera, by the computer's clock
    for (const bool isFirst : {false, true}) {
        for (const uint64_t waited : {50, 200}) {
            SCOPED_TRACE(testing::Message() << (isFirst ? "the first " : "") << waited << " ms");
            devicedriver::FrameClock clock;
            if (!isFirst)
                clock.Beginning(kHour, kStart + kHour);
            const uint64_t exposed = kHour + kPeriod, now = kStart + exposed + waited * kMs;
            uint64_t last = 0;
            for (uint64_t stamp = exposed; kStart + stamp <= now; stamp += kPeriod) {
                const uint64_t date = stamp + clock.Beginning(stamp, now);
                EXPECT_GE(date, last + (isFirst ? 0 : kPeriod / 4));
                EXPECT_LE(date, now);
                last = date;
            }
        }
    }
}

TEST(FrameClock, GivesTheRightDatesByCrystalsThatDiffer)
{
    for (const double rate : {0.9999, 1.0001}) {
        for (const uint64_t period : {5 * kMs, 40 * kMs, 300 * kSecond}) {
            SCOPED_TRACE(testing::Message()
                         << "clock at " << rate << ", images each " << period / kMs << " ms");
            devicedriver::FrameClock clock;
            uint64_t last = 0;
            for (uint64_t now = kHour; now < 1'000 * period + 2 * kHour; now += period) {
                const auto stamp = static_cast<uint64_t>((now - kHour) * rate + kSecond);
                const uint64_t date = stamp + clock.Beginning(stamp, now);
                ASSERT_GT(date, last);
                ASSERT_LE(date, now);
                ASSERT_GE(date + 10 * kMs, now);
                last = date;
            }
        }
    }
}

}
