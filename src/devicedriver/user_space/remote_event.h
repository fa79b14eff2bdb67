// Remote events of drivers that run in this process and signal their events themselves.
#pragma once

#include "devicedriver/driver.h"
#include "devicedriver/user_space/capture_engine.h"
#include "platform/shared_event.h"

namespace devicedriver {

class VirtualRemoteEvent : public IRemoteEvent
{
public:
    // initialState 1: set from the start. An event number (low half of the identifier) of 5 or more makes an
    // event that refuses everything.
    VirtualRemoteEvent(uint32_t eventId, uint32_t resetKind, uint32_t initialState);

    NtStatus Set() override;
    NtStatus Reset() override;
    NtStatus Wait(const int32_t* timeoutMs) override;
    int GetHandle() override;

    uint32_t GetEventId() const { return m_eventId; }
    uint32_t GetResetKind() const { return m_resetKind; }

private:
    const uint32_t m_eventId, m_resetKind;
    platform::SharedEvent m_event;
};

// The three events of a camera.
class DeviceEvents : public CaptureSignals
{
public:
    void ImageReady() override { m_imageReady->Set(); }
    void EventsWaiting() override { m_eventsWaiting->Set(); }
    RemoteEventPtr Find(uint32_t eventId) const; // null: none of them

private:
    using EventPtr = std::shared_ptr<VirtualRemoteEvent>;
    static EventPtr Make(RemoteEventId id);

    const EventPtr m_imageReady = Make(TransferWanted);
    const EventPtr m_buffersGivenBack = Make(BuffersGivenBack); // the library sets it
    const EventPtr m_eventsWaiting = Make(CaptureEventsWaiting);
};

}
