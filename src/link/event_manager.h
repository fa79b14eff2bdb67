// Numbered events that the library itself creates, sets and waits for on behalf of the application.
#pragma once

#include "oslib/event.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace event_mgr {

struct WaitResult
{
    uint32_t count = 0;  // how often the event was set since the last successful wait or reset
    uint32_t number = 0; // which event ended the wait; kAll after a wait for all
    int32_t status = 0;  // an internal return code
};

constexpr uint32_t kAll = UINT32_MAX;

// Disabled at first: it can then be waited for, but neither set nor reset.
class Event
{
public:
    Event(uint32_t number, bool manual, bool set) : number(number), m_event(manual, set) {}

    void Enable(bool on) { m_enabled = on; }
    bool IsEnabled() const { return m_enabled; }
    int Set(); // 32 while disabled, like Reset
    int Reset();
    WaitResult Wait(uint32_t ms);
    void Close(); // waits end with kCancelled, unless the event is set

    static WaitResult WaitMultiple(std::span<const std::shared_ptr<Event>> events, bool all, uint32_t ms);

    const uint32_t number;

private:
    oslib::Event m_event;
    std::atomic<bool> m_enabled{false};
};

using EventList = std::vector<std::shared_ptr<Event>>;

// The numbers are given once; each has no event until somebody creates it.
class Event_manager
{
public:
    explicit Event_manager(std::span<const uint32_t> numbers);
    ~Event_manager() { CloseAll(); }

    bool Contains(uint32_t number) const;
    int InitEvent(uint32_t number, bool manual, bool set); // keeps an event that exists; -1: unknown number
    int CloseEvent(uint32_t number);                       // -1: unknown number
    void CloseAll();
    std::shared_ptr<Event> GetEvent(uint32_t number) const;       // null: no such event
    EventList GetEvents(std::span<const uint32_t> numbers) const; // those that exist
    bool IsEventEnabled(uint32_t number) const;
    void Notify(std::span<const uint32_t> numbers, bool set); // passes over missing and disabled events

private:
    mutable std::mutex m_mutex;
    std::map<uint32_t, std::shared_ptr<Event>> m_events;
};

}
