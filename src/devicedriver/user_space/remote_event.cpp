/*
 * Implements events that this process sets itself, on top of a shared event of the platform.
 * DeviceEvents makes three of them for a camera and finds them by identifier. They reset
 * automatically, so a waiter that leaves work behind needs a new signal.
 */
#include "devicedriver/user_space/remote_event.h"

namespace devicedriver {

VirtualRemoteEvent::VirtualRemoteEvent(uint32_t eventId, uint32_t resetKind, uint32_t initialState)
    : m_eventId(eventId), m_resetKind(resetKind)
{
    constexpr uint32_t kinds = 5;
    // For a number of 5 or more m_event stays empty, and Set, Reset and Wait then answer
    // kStatusFailed.
    if ((eventId & 0xFFFF) < kinds)
        m_event = platform::SharedEvent(resetKind == ManualReset, initialState == 1);
}

NtStatus VirtualRemoteEvent::Set()
{
    m_event.Set();
    return m_event.IsEmpty() ? kStatusFailed : kStatusSuccess;
}

NtStatus VirtualRemoteEvent::Reset()
{
    m_event.Reset();
    return m_event.IsEmpty() ? kStatusFailed : kStatusSuccess;
}

NtStatus VirtualRemoteEvent::Wait(const int32_t* timeoutMs)
{
    if (m_event.IsEmpty())
        return kStatusFailed;
    if (m_event.Wait(static_cast<uint32_t>(*timeoutMs)))
        return kStatusSuccess;
    // A timeout of 0 only asks for the state, so an unset event is "not ready" then and a timeout
    // otherwise. The pointer must not be null.
    return *timeoutMs ? kStatusTimeout : kStatusNotReady;
}

int VirtualRemoteEvent::GetHandle()
{
    return m_event.Handle();
}

DeviceEvents::EventPtr DeviceEvents::Make(RemoteEventId id)
{
    return std::make_shared<VirtualRemoteEvent>(id, AutomaticReset, 0);
}

RemoteEventPtr DeviceEvents::Find(uint32_t eventId) const
{
    for (const EventPtr& event : {m_imageReady, m_buffersGivenBack, m_eventsWaiting}) {
        if (event->GetEventId() == eventId)
            return event;
    }
    return nullptr;
}

}
