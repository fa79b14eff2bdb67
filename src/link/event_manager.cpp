/*
 * Keeps a fixed set of numbered events that can be opened, signalled, waited for and closed from
 * several threads. The constructor lays down the numbers with empty slots, InitEvent fills a slot
 * and CloseEvent empties it again. The mutex guards the slots, while waiting and signalling happen
 * outside it on shared pointers, so a long wait does not block the manager. Waits report which
 * event fired by its number.
 */
#include "link/event_manager.h"

#include "base/errors.h"

#include <algorithm>

namespace event_mgr {
namespace {

int32_t ResultOf(NtStatus status)
{
    return status == kStatusCancelled ? kCancelled : NtStatusToErrorCode(status);
}

}

int Event::Set()
{
    if (!m_enabled)
        return kInvalidParameter;
    m_event.Set();
    return kSuccess;
}

int Event::Reset()
{
    if (!m_enabled)
        return kInvalidParameter;
    m_event.Reset();
    return kSuccess;
}

WaitResult Event::Wait(uint32_t ms)
{
    uint32_t count = 0;
    // Any code other than 0 ends the wait without an event, be it a timeout, a cancellation or an
    // error.
    if (const int32_t code = ResultOf(m_event.Wait(ms, &count)))
        return {0, 0, code};
    return {count, number, kSuccess};
}

void Event::Close()
{
    // Set and Reset refuse from here on, even for threads that still hold this object.
    m_enabled = false;
    m_event.Close();
}

WaitResult Event::WaitMultiple(std::span<const std::shared_ptr<Event>> events, bool all, uint32_t ms)
{
    // The list runs parallel to events, so the position of the hit also finds the number. Null
    // entries are not allowed; GetEvents leaves them out.
    std::vector<oslib::Event*> list;
    for (const auto& event : events)
        list.push_back(&event->m_event);
    oslib::Event* hit = nullptr;
    uint32_t count = 0;
    if (const int32_t code = ResultOf(oslib::Event::WaitMultiple(list, all, ms, &hit, &count)))
        return {0, 0, code};
    // No single event stands for the result when all were awaited, so kAll takes the place of the
    // number and the count is 0.
    if (all)
        return {0, kAll, kSuccess};
    return {count, events[std::ranges::find(list, hit) - list.begin()]->number, kSuccess};
}

Event_manager::Event_manager(std::span<const uint32_t> numbers)
{
    for (uint32_t number : numbers)
        m_events.try_emplace(number);
}

bool Event_manager::Contains(uint32_t number) const
{
    return m_events.contains(number);
}

int Event_manager::InitEvent(uint32_t number, bool manual, bool set)
{
    std::lock_guard lock(m_mutex);
    auto entry = m_events.find(number);
    if (entry == m_events.end())
        return kFailure;
    // An event that exists is kept as it is, and manual and set then have no effect.
    if (!entry->second)
        entry->second = std::make_shared<Event>(number, manual, set);
    return kSuccess;
}

int Event_manager::CloseEvent(uint32_t number)
{
    std::lock_guard lock(m_mutex);
    auto entry = m_events.find(number);
    if (entry == m_events.end())
        return kFailure;
    // Emptying the slot alone would not end the event while a waiting thread holds a reference. An
    // empty slot counts as success.
    if (entry->second)
        entry->second->Close();
    entry->second.reset();
    return kSuccess;
}

void Event_manager::CloseAll()
{
    // CloseEvent takes the lock itself and changes only the slot's content, so the loop's position
    // in the map stays valid.
    for (const auto& [number, event] : m_events)
        CloseEvent(number);
}

std::shared_ptr<Event> Event_manager::GetEvent(uint32_t number) const
{
    std::lock_guard lock(m_mutex);
    auto entry = m_events.find(number);
    return entry == m_events.end() ? nullptr : entry->second;
}

EventList Event_manager::GetEvents(std::span<const uint32_t> numbers) const
{
    EventList events;
    // Unknown and closed numbers are skipped, so positions in the result need not match those in
    // numbers.
    for (uint32_t number : numbers) {
        if (auto event = GetEvent(number))
            events.push_back(std::move(event));
    }
    return events;
}

bool Event_manager::IsEventEnabled(uint32_t number) const
{
    const auto event = GetEvent(number);
    return event && event->IsEnabled();
}

void Event_manager::Notify(std::span<const uint32_t> numbers, bool set)
{
    for (uint32_t number : numbers) {
        if (const auto event = GetEvent(number))
            set ? event->Set() : event->Reset();
    }
}

}
