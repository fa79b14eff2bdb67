/*
 * Checks waiting and signalling at three levels: single oslib events and groups of them, numbered
 * events that an Event_manager owns and counts, and a CEventHandler that passes numbered messages
 * on to eventfd handles. The tests share no state. Where threads take part, the main thread sets
 * or closes events while the others wait, and joins them before it looks at the outcome.
 */
#include "base/return_codes.h"
#include "link/event_manager.h"
#include "link/event_record.h"
#include "oslib/event.h"

#include <gtest/gtest.h>

#include <atomic>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>

namespace {

TEST(Event, TellsATimeoutFromNoTime)
{
    oslib::Event event(false);
    EXPECT_EQ(event.Wait(0), kStatusNotReady);
    EXPECT_EQ(event.Wait(5), kStatusTimeout);
    event.Set();
    EXPECT_EQ(event.Wait(0), kStatusSuccess);
    EXPECT_EQ(event.Wait(0), kStatusNotReady) << "an automatic event is used up";
}

// Two threads hand events to each other; none may get lost.
void HandOver(bool all)
{
    constexpr int kRounds = 2000;
    oslib::Event a(false), b(false), next(false);
    std::atomic<int> taken = 0;
    std::thread waiter([&] {
        oslib::Event* events[] = {&a, &b};
        oslib::Event* hit = nullptr;
        for (int i = 0; i < kRounds; ++i) {
            // Counts only waits that succeed. After a timeout `next` is set all the same, so the
            // main thread never hangs and the final count shows the loss.
            taken += oslib::Event::WaitMultiple(events, all, 5000, &hit) == kStatusSuccess;
            next.Set();
        }
    });
    for (int i = 0; i < kRounds; ++i) {
        if (all || i % 2)
            a.Set();
        if (all || i % 2 == 0)
            b.Set();
        // Holds back the next round until this one is taken. Without it two Sets of the same
        // automatic event could merge into one and the waiter would come up short.
        next.Wait(UINT32_MAX);
    }
    waiter.join();
    EXPECT_EQ(taken, kRounds);
}

TEST(Event, WaitsForAnyOfSeveral)
{
    HandOver(false);
}

TEST(Event, WaitsForAllOfSeveral)
{
    HandOver(true);
}

TEST(Event, RefusesTooManyAndNoTime)
{
    oslib::Event event(true, true);
    // One past the limit of 64. The same event may stand in the list many times, and unlike Wait,
    // WaitMultiple refuses a time of 0.
    std::vector<oslib::Event*> events(65, &event);
    oslib::Event* hit = nullptr;
    EXPECT_EQ(oslib::Event::WaitMultiple(events, false, 10, &hit), kStatusInvalidParameter);
    events.resize(64);
    EXPECT_EQ(oslib::Event::WaitMultiple(events, false, 0, &hit), kStatusInvalidParameter);
    EXPECT_EQ(oslib::Event::WaitMultiple(events, false, 10, &hit), kStatusSuccess);
    EXPECT_EQ(hit, &event);
}

TEST(ManagedEvents, CountHowOftenTheyWereSet)
{
    const uint32_t numbers[] = {3, 5};
    event_mgr::Event_manager manager(numbers);
    EXPECT_EQ(manager.InitEvent(7, false, false), -1);
    EXPECT_EQ(manager.InitEvent(3, true, false), 0);
    const auto event = manager.GetEvent(3);
    EXPECT_EQ(event->Set(), 32) << "disabled";
    event->Enable(true);
    for (int i = 0; i < 3; ++i)
        manager.Notify(numbers, true);
    // The first wait takes all three notifications at once. The second still ends with status 0,
    // but has nothing left to count.
    const event_mgr::WaitResult first = event->Wait(100), second = event->Wait(100);
    EXPECT_EQ(first.count, 3u);
    EXPECT_EQ(first.number, 3u);
    EXPECT_EQ(second.count, 0u);
    EXPECT_EQ(second.status, 0);
    // Number 5 never got an InitEvent, so it is left out of the list.
    EXPECT_EQ(manager.GetEvents(numbers).size(), 1u);
}

TEST(ManagedEvents, ClosingOneEndsEveryWaitForIt)
{
    const uint32_t numbers[] = {1, 2};
    event_mgr::Event_manager manager(numbers);
    manager.InitEvent(1, false, false);
    manager.InitEvent(2, false, false);
    // The captures are made in this thread, before CloseEvent. A thread may reach its wait only
    // after the close and has to get kCancelled then too.
    std::thread one([event = manager.GetEvent(1)] { EXPECT_EQ(event->Wait(UINT32_MAX).status, kCancelled); });
    std::thread all([events = manager.GetEvents(numbers)] {
        EXPECT_EQ(event_mgr::Event::WaitMultiple(events, true, UINT32_MAX).status, kCancelled);
    });
    manager.CloseEvent(1);
    one.join();
    all.join();
    EXPECT_EQ(manager.GetEvent(1), nullptr);
}

uint64_t CountOf(int handle)
{
    eventfd_t count = 0;
    // Reading an eventfd gives the sum of its writes and sets it back to 0. The handles don't
    // block, so at 0 the read fails, which counts as 0.
    return eventfd_read(handle, &count) == 0 ? count : 0;
}

TEST(EventRecord, OneMessageSetsAllItsEvents)
{
    CEventHandler record;
    const int image = eventfd(0, EFD_NONBLOCK), everyImage = eventfd(0, EFD_NONBLOCK);
    EXPECT_EQ(record.InitEvent(image, 0), 0);
    EXPECT_EQ(record.InitEvent(everyImage, 14), 0);
    record.EnableEvent(0);
    record.Signal(0);
    record.Signal(0);
    record.Signal(1);
    EXPECT_EQ(CountOf(image), 2u);
    EXPECT_EQ(CountOf(everyImage), 0u) << "not enabled";
    record.ExitEvent(0);
    record.EnableEvent(0);
    record.Signal(0);
    EXPECT_EQ(CountOf(image), 0u) << "forgotten";
    close(image);
    close(everyImage);
}

TEST(EventRecord, TakesOnlyItsNumbersAndRealEvents)
{
    CEventHandler record;
    // A marker: a refused question must not write its answer.
    uint32_t enabled = 7;
    EXPECT_EQ(record.EnableEvent(27), 32);
    EXPECT_EQ(record.EnableEvent(128), 0);
    EXPECT_EQ(record.SetMessageWindow(4095, 1), 32);
    EXPECT_EQ(record.SetMessageWindow(4096, 1), 0);
    EXPECT_EQ(record.IsEventEnabled(&enabled, 27), 32);
    EXPECT_EQ(enabled, 7u);

    // Eight bytes for every image would otherwise land in somebody's file.
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    EXPECT_EQ(record.InitEvent(pipe[1], 0), 32);
    close(pipe[0]);
    close(pipe[1]);
}

}
