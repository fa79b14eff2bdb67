// Remote events of drivers that run in this process and signal their events themselves.
#pragma once

#include "devicedriver/driver.h"
#include "platform/shared_event.h"

namespace devicedriver {

class VirtualRemoteEvent : public IRemoteEvent
{
public:
    // resetKind 1: stays set until it is reset; initialState 1: set from the start. An event number (low half
    // of the identifier) of 5 or more makes an event that refuses everything.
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
struct DeviceEvents
{
    VirtualRemoteEvent imageReady{TransferWanted, 2, 2};
    VirtualRemoteEvent buffersGivenBack{BuffersGivenBack, 2, 2}; // the library sets it
    VirtualRemoteEvent eventsWaiting{CaptureEventsWaiting, 2, 2};

    VirtualRemoteEvent* Find(uint32_t eventId); // null: none of them
};

}
