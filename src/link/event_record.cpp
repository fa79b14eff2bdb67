/*
 * Passes news about a camera on to the application. Signal looks up the events of a message in a
 * table. Under m_mutex it sets the enabled ones and posts the message to its window; once the lock
 * is released, the event manager gets the same events. FindEvent and FindMessage turn numbers into
 * places in one array, where an event and a message of the same number share an entry but use
 * different fields. The setters change these fields through WithLock.
 */
#include "link/event_record.h"

#include "base/errors.h"
#include "platform/desktop.h"

#include <vyra/vyra.h>

#include <iterator>
#include <span>

namespace {

// Place 27, right behind the regular numbers 0 to 26, so that event 128 and message 0x1000 need no
// array of their size.
constexpr size_t kRemoval = CEventHandler::kCount; // its place among the registrations

struct Row
{
    // Unused places in events are zero, which is also an event number, so only the count tells how
    // many are meant.
    uint32_t count;
    uint32_t events[5];
};

// The events that go with each message, 0 to 21. Message 7 has none, and event 7 no message.
constexpr Row kRows[] = {
    {5, {0, 1, 2, 4, 14}},
    {1, {5}},
    {1, {3}},
    {2, {8, 15}},
    {1, {9}},
    {1, {10}},
    {1, {11}},
    {0, {}},
    {1, {6}},
    {1, {12}},
    {1, {13}},
    {1, {16}},
    {1, {17}},
    {1, {18}},
    {1, {19}},
    {1, {20}},
    {1, {21}},
    {1, {22}},
    {1, {23}},
    {1, {24}},
    {1, {25}},
    {1, {26}},
};
constexpr Row kRemovalRow = {1, {CEventHandler::kRemovalEvent}};

// Messages 22 to 26 can have a window but have no row, so they get an empty span, as unknown
// numbers do.
std::span<const uint32_t> EventsOf(uint32_t message)
{
    const Row* row = message == CEventHandler::kRemovalMessage ? &kRemovalRow
                     : message < std::size(kRows)              ? &kRows[message]
                                                               : nullptr;
    return row ? std::span(row->events, row->count) : std::span<const uint32_t>{};
}

// Does the work on a registration; null: there is none of that number.
int WithLock(std::mutex& mutex, auto* registration, auto work)
{
    if (!registration)
        return kInvalidParameter;
    // This mutex isn't recursive: work must not call a method that locks it again.
    std::lock_guard lock(mutex);
    work(*registration);
    return kSuccess;
}

}

void CEventHandler::SetCamera(uint32_t handle, uint32_t deviceId)
{
    m_cameraHandle = handle;
    m_deviceId = deviceId;
}

CEventHandler::Registration* CEventHandler::FindEvent(uint32_t event)
{
    if (event == kRemovalEvent)
        return &m_registrations[kRemoval];
    return event < kCount ? &m_registrations[event] : nullptr;
}

CEventHandler::Registration* CEventHandler::FindMessage(uint32_t message)
{
    if (message == kRemovalMessage)
        return &m_registrations[kRemoval];
    return message < kCount ? &m_registrations[message] : nullptr;
}

void CEventHandler::Signal(uint32_t message)
{
    const std::span<const uint32_t> events = EventsOf(message);
    std::shared_ptr<event_mgr::Event_manager> manager;
    {
        std::lock_guard lock(m_mutex);
        for (uint32_t event : events) {
            Registration& registration = *FindEvent(event);
            if (registration.enabled)
                registration.event.Set();
        }
        Post(message, m_cameraHandle);
        // The copy keeps the manager alive if SetEventManager replaces it meanwhile, and lets
        // Notify run without m_mutex.
        manager = m_manager;
    }
    if (manager)
        manager->Notify(events, true);
}

void CEventHandler::SignalError(uint16_t code)
{
    std::lock_guard lock(m_mutex);
    // The code fills the high half, the low 16 bits of the handle the other: code 0x12 and handle
    // 3 give 0x00120003.
    Post(VY_MSG_ERROR, static_cast<uint32_t>(code) << 16 | (m_cameraHandle & 0xFFFF));
}

// Callers must hold m_mutex, which guards the window.
void CEventHandler::Post(uint32_t message, uint32_t parameter)
{
    const Registration* registration = FindMessage(message);
    if (registration && registration->window)
        platform::Desktop::Get()->Post(registration->window, VY_WINDOW_MESSAGE, message, parameter);
}

int CEventHandler::InitEvent(int handle, uint32_t event)
{
    platform::SharedEvent adopted;
    if (handle != 0) {
        // Done before anything is replaced, so a handle that is refused leaves the earlier event
        // registered.
        adopted = platform::SharedEvent::Adopt(handle);
        if (adopted.IsEmpty())
            return kInvalidParameter;
    }
    return WithLock(m_mutex, FindEvent(event),
                    [&](Registration& registration) { registration.event = std::move(adopted); });
}

int CEventHandler::ExitEvent(uint32_t event)
{
    if (int code = InitEvent(0, event))
        return code;
    return DisableEvent(event);
}

int CEventHandler::EnableEvent(uint32_t event)
{
    return WithLock(m_mutex, FindEvent(event),
                    [&](Registration& registration) { registration.enabled = true; });
}

int CEventHandler::DisableEvent(uint32_t event)
{
    return WithLock(m_mutex, FindEvent(event),
                    [&](Registration& registration) { registration.enabled = false; });
}

int CEventHandler::IsEventEnabled(uint32_t* enabled, uint32_t event)
{
    return WithLock(m_mutex, FindEvent(event),
                    [&](const Registration& registration) { *enabled = registration.enabled; });
}

int CEventHandler::SetMessageWindow(uint32_t message, uint32_t window)
{
    return WithLock(m_mutex, FindMessage(message),
                    [&](Registration& registration) { registration.window = window; });
}

int CEventHandler::IsMessageEnabled(uint32_t* enabled, uint32_t message)
{
    return WithLock(m_mutex, FindMessage(message),
                    [&](const Registration& registration) { *enabled = registration.window != 0; });
}

void CEventHandler::SetEventManager(std::shared_ptr<event_mgr::Event_manager> manager)
{
    // The swap leaves the former manager in the parameter, which outlives the lock. If this was
    // its last owner, its events are closed without m_mutex held.
    std::lock_guard lock(m_mutex);
    m_manager.swap(manager);
}
