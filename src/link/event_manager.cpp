#include "link/event_manager.h"

#include "base/errors.h"

namespace event_mgr {

int Event::Set()
{
    if (!m_enabled)
        return kInvalidParameter;
    ++m_pending;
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
    const NtStatus status = m_event.Wait(ms);
    if (status != kStatusSuccess)
        return {0, 0, NtStatusToErrorCode(status)};
    return {m_pending.exchange(0), number, kSuccess};
}

void Event::Close()
{
    m_enabled = false;
    m_event.Close();
}

WaitResult Event::WaitMultiple(std::span<const std::shared_ptr<Event>> events, bool all, uint32_t ms)
{
    std::vector<oslib::Event*> list;
    for (const auto& event : events)
        list.push_back(&event->m_event);
    oslib::Event* hit = nullptr;
    const NtStatus status = oslib::Event::WaitMultiple(list, all, ms, &hit);
    if (status != kStatusSuccess)
        return {0, 0, NtStatusToErrorCode(status)};
    if (all) {
        for (const auto& event : events)
            event->m_pending = 0;
        return {0, kAll, kSuccess};
    }
    for (const auto& event : events) {
        if (&event->m_event == hit)
            return {event->m_pending.exchange(0), event->number, kSuccess};
    }
    return {0, 0, kFailure};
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
    if (entry->second)
        entry->second->Close();
    entry->second.reset();
    return kSuccess;
}

void Event_manager::CloseAll()
{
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
