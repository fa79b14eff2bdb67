// The turns of a capture thread without a camera: its thread converts images by calling a function, as it
// calls that of an application.
#include "base/errors.h"
#include "link/capture_turns.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <optional>
#include <semaphore>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr auto kForEver = 1h;
// With an hour for each wait, a test that passes does so without any of them running out.
constexpr TurnPatience kPatient{kForEver, kForEver, kForEver, kForEver};

// The fixture is itself the camera of the turns. Its thread sleeps in AwaitTransfers() until
// WakeCaptureThread() releases the semaphore, then converts what waits between Begin() and End()
// of a turn. The test's own thread adds images, changes or lends the slots, and reads the atomic
// counters.
class CaptureTurnsTest : public testing::Test, CaptureTurns::Camera
{
protected:
    void Begin(const TurnPatience& patience = kPatient)
    {
        // The base is private, so this conversion compiles only inside the class.
        turns.emplace(static_cast<CaptureTurns::Camera&>(*this), patience);
        m_thread = std::thread([this] { Run(); });
        Await([this] { return m_isThere.load(); });
    }

    void TearDown() override
    {
        // The flag has to be set before the wake-up, or the thread could look at it too early,
        // sleep again and never be joined.
        m_isEnding = true;
        turns->Wake();
        m_thread.join();
    }

    void Arrive(int images)
    {
        // The images count before the thread is woken, so that its turn finds them.
        waiting += images;
        turns->Wake();
    }

    // There is no time limit: a condition that never comes true hangs the test instead of failing
    // it.
    static void Await(const std::function<bool()>& condition)
    {
        while (!condition())
            std::this_thread::sleep_for(1ms);
    }

    std::optional<CaptureTurns> turns;
    // Neither is atomic, so a test replaces them before the call that makes the thread use them.
    std::function<void()> convert = [] {}, onLoss = [] {};
    std::atomic<int> waiting = 0, converted = 0, lost = 0, refused = 0, calls = 0;
    std::atomic<bool> isGone = false;

private:
    void Run()
    {
        while (!m_isEnding) {
            if (!turns->Begin()) {
                ++refused;
                continue;
            }
            m_isConverting = true;
            // The count is taken once, so images that arrive during the turn are left for the next
            // one. The number is checked again because LoseWaitingImages() may have emptied it
            // meanwhile.
            for (int left = waiting; left > 0 && waiting > 0 && !turns->MustLeave(); --left) {
                --waiting;
                convert();
                ++converted;
            }
            m_isConverting = false;
            turns->End();
        }
    }

    void AwaitTransfers() override
    {
        m_isThere = true;
        // The semaphore counts, so a wake-up that comes before the thread sleeps is not lost.
        m_called.acquire();
    }
    void WakeCaptureThread() override
    {
        ++calls;
        m_called.release();
    }
    bool IsGone() override { return isGone; }
    bool IsImageOnItsWay() const override { return false; }
    bool HasWaitingImages() const override { return waiting > 0; }
    void LoseWaitingImages() override
    {
        onLoss();
        // While a turn converts, nobody but the capture thread itself may take the images away.
        EXPECT_TRUE(!m_isConverting || turns->IsCaptureThread());
        lost += waiting.exchange(0);
    }

    std::thread m_thread;
    std::counting_semaphore<> m_called{0};
    std::atomic<bool> m_isThere = false, m_isEnding = false, m_isConverting = false;
};

}

TEST_F(CaptureTurnsTest, SlotsChangeBetweenTwoTurns)
{
    Begin();
    Arrive(3);
    {
        const CaptureTurns::SlotChange change(*turns);
        ASSERT_TRUE(change);
        EXPECT_EQ(converted, 3);
        EXPECT_TRUE(CaptureTurns::SlotChange(*turns)); // an inner one
        Arrive(1);
        Await([&] { return refused > 0; });
    }
    Await([&] { return converted == 4; }); // nobody calls the thread again
    EXPECT_EQ(lost, 0);
}

TEST_F(CaptureTurnsTest, DriverThatReturnsTheSlotsLetsNobodyIntoAChange)
{
    Begin();
    turns->LendSlots();
    Arrive(1);
    {
        const CaptureTurns::SlotChange change(*turns);
        turns->ReturnSlots();
        turns->Wake();
        // Arrive() and Wake() each woke the thread once, and neither the loan nor its early end
        // may let it in while the change lasts.
        Await([&] { return refused == 2; });
        EXPECT_EQ(converted, 0);
    }
    Await([&] { return converted == 1; });
}

TEST_F(CaptureTurnsTest, WhatASlowFunctionKeepsWaitingIsLost)
{
    Begin({10ms, kForEver, kForEver, kForEver});
    // The function holds the first image until the turns want the thread out. Of three images one
    // is then converted, and the two behind it are lost.
    convert = [&] { Await([&] { return turns->MustLeave(); }); };
    Arrive(3);
    Await([&] { return waiting == 2; });
    const CaptureTurns::SlotChange change(*turns);
    EXPECT_TRUE(change);
    EXPECT_EQ(converted, 1);
    EXPECT_EQ(lost, 2);
}

TEST_F(CaptureTurnsTest, FunctionThatNeverReturnsIsWaitedForOnce)
{
    Begin({10ms, 10ms, 10ms, 10ms});
    std::promise<void> end;
    // A promise gives its future once, so this function can serve a single image.
    convert = [&] { end.get_future().wait(); };
    Arrive(1);
    Await([&] { return waiting == 0; });
    EXPECT_EQ(Guarded([&] { CaptureTurns::SlotChange change(*turns); }), kMultiplexerBusy);
    EXPECT_FALSE(turns->IsStuck()); // nobody wants the slots any more
    // The thread has already used up its patience, so a further wait must not even wake it.
    const int before = calls;
    turns->AwaitArrived();
    EXPECT_EQ(calls, before);

    auto driver = std::async([&] {
        while (Guarded([&] { turns->LendSlots(); }) == kMultiplexerBusy) {
        }
    });
    Await([&] { return turns->IsStuck(); });
    end.set_value();
    driver.wait();
    EXPECT_FALSE(turns->IsStuck());
}

TEST_F(CaptureTurnsTest, DriverThatNeverReturnsTheSlotsHoldsNobodyUp)
{
    Begin();
    turns->LendSlots();
    // Lending twice without a return must not wait either, although the patience is an hour.
    turns->LendSlots();
    turns->AwaitArrived();
    EXPECT_TRUE(CaptureTurns::SlotChange(*turns));
}

TEST_F(CaptureTurnsTest, StartThatReturnsTheSlotsTooEarlyLetsNobodyIn)
{
    Begin({10ms, 10ms, kForEver, kForEver});
    convert = [&] { Await([&] { return converted > 0 || turns->MustLeave(); }); };
    Arrive(2);
    Await([&] { return waiting == 1; });
    onLoss = [&] {
        turns->ReturnSlots();
        turns->Wake();
        // The second condition ends the wait if the thread does get in, so that the test fails
        // below instead of hanging.
        Await([&] { return refused == 2 || converted > 1; });
    };
    turns->LendSlots();
    EXPECT_EQ(converted, 1);
    EXPECT_EQ(lost, 1);
}

TEST_F(CaptureTurnsTest, OnlyTheRemovalWaitsForTheThreadOfAGoneCamera)
{
    Begin();
    std::promise<void> end;
    convert = [&] { end.get_future().wait(); };
    Arrive(1);
    Await([&] { return waiting == 0; });
    isGone = true;
    turns->AwaitArrived();
    EXPECT_FALSE(CaptureTurns::SlotChange(*turns));
    EXPECT_EQ(converted, 0);

    auto removal = std::async([&] { turns->AwaitArrivedOfGoneCamera(); });
    // The removal is still waiting after 250 ms, unlike the calls above, which returned with the
    // function still running.
    EXPECT_EQ(removal.wait_for(250ms), std::future_status::timeout);
    end.set_value();
    removal.wait();
    EXPECT_EQ(converted, 1);
}

TEST_F(CaptureTurnsTest, CaptureThreadDoesNotWaitForItself)
{
    Begin();
    // It lives outside the function because the future of std::async waits in its destructor.
    // Inside, the conversion would wait for a change that waits for the conversion.
    std::future<void> other;
    convert = [&] {
        turns->AwaitArrived();
        EXPECT_TRUE(CaptureTurns::SlotChange(*turns));
        EXPECT_EQ(lost, 1); // the slots of images that wait have changed
        other = std::async([&] { const CaptureTurns::SlotChange change(*turns); });
        Await([&] { return turns->AreSlotsWanted(); });
        // Another thread now waits for this conversion to end, so a change from within it is
        // refused.
        EXPECT_FALSE(CaptureTurns::SlotChange(*turns));
    };
    Arrive(2);
    Await([&] { return converted == 1; });
    other.wait();
}
