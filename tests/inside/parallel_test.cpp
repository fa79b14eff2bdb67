#include "platform/parallel.h"
#include "platform/system.h"
#include "tests/eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

struct SharedLoop : testing::Test
{
    void SetUp() override
    {
        if (platform::ProcessorCount() == 1)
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
                if (std::this_thread::get_id() != caller)
                    isShared = true;
                turn(i);
            });
            return isShared.load();
        }));
    }
};

TEST_F(SharedLoop, DealsOutEachTurnOnce)
{
    constexpr int kTurns = 50;
    for (const int64_t atOnce : {platform::kEqualShares, int64_t{1}, int64_t{7}}) {
        platform::SetTurnsAtOnce(atOnce);
        std::vector<std::atomic<int>> calls(kTurns);
        int runs = 0;
        std::vector<std::thread::id> threads(kTurns);
        Run(3, 3 + 2 * kTurns - 1, 2, [&](int64_t i) {
            const int64_t turn = (i - 3) / 2;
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
            EXPECT_TRUE(atOnce == platform::kEqualShares || (i - 1) % atOnce == 0) << i;
        }
        EXPECT_TRUE(atOnce != platform::kEqualShares || changes < platform::ProcessorCount()) << changes;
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
    std::atomic<int> calls = 0;
    Run(0, 20, 1, [&](int64_t) {
        platform::ForEachTurn(0, 20, 1, true, [&](int64_t) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            ++calls;
        });
    });
    EXPECT_EQ(calls % 400, 0);
}

}
