// The buffers, states and events of one camera whose driver runs in this process.
#pragma once

#include "devicedriver/requests.h"
#include "devicedriver/user_space/image_buffers.h"
#include "oslib/nt_status.h"

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

namespace devicedriver {

// How an engine wakes the device layer.
struct CaptureSignals
{
    virtual ~CaptureSignals() = default;
    virtual void ImageReady() = 0;    // or a notice: TakeReady has something
    virtual void EventsWaiting() = 0; // TakeEvents has something
};

// A buffer is free, being filled, ready, or with the device layer. Derived engines fill buffers and carry out
// what their cameras do differently. Any thread may call.
class VirtualCaptureEngine
{
public:
    explicit VirtualCaptureEngine(CaptureSignals& signals) : m_signals(signals) {}
    virtual ~VirtualCaptureEngine() = default;
    VirtualCaptureEngine(const VirtualCaptureEngine&) = delete;

    // For the device layer, by requests; see capture_requests.h.
    virtual NtStatus SetBuffers(std::span<const DriverBufferRecord> buffers);
    NtStatus RemoveBuffers(uint32_t count); // returns when nobody fills them any more
    void RequeueAll();
    NtStatus QueueByIndex(uint32_t tag);
    uint32_t TakeReady(std::span<CompletionRecord> room);   // number taken
    uint32_t TakeEvents(std::span<CaptureEventEntry> room); // the same
    virtual NtStatus ApplyCaptureConfig(const CaptureConfigRecord& config);
    virtual NtStatus ApplyGeometry(const CaptureGeometryRecord& geometry);
    virtual NtStatus HandleStateRequest(CaptureStateRequest& request);

    // For whoever fills buffers. Each buffer taken comes back through one of the next two.
    ImageBufferPtr TakeFree();                    // null: none
    ImageBufferPtr TakeFree(const uint8_t* data); // the one whose image begins there
    void Requeue(const ImageBufferPtr& buffer);
    void Deliver(const ImageBufferPtr& buffer, uint32_t flags = 0); // bits of CompletionRecord::Tag
    void DeliverNotice(uint32_t tag); // a failure or an event instead of an image
    void DeliverNotice(const CompletionRecord& notice);

    bool IsRunning() const;
    uint32_t LastStart() const; // its number
    uint32_t BufferCount() const;
    uint32_t FreeCount() const;
    uint32_t ReadyCount() const;

protected:
    enum EventCode : uint32_t // of events of type 4
    {
        GiveBuffersBack = 1,
        StateChanged = 2,
        ConfigApplied = 3,
        FormatChanged = 6,
    };

    void PushEvent(EventCode code, uint32_t a = 0, uint32_t b = 0, uint32_t c = 0);
    void RequestRestart(); // the device layer then stops the capture and starts it again, until that works
    void NoteRequest(const CaptureStateRequest& request);
    // Answers a request to hold a capture, or to let it go on, when that has ended by itself meanwhile.
    bool IsTooLate(CaptureStateRequest& request) const;
    // Tells the device layer, which then knows that the last state request is done.
    void ChangeState(CaptureCode state);
    // Before the last image: whoever gets that may ask at once whether the capture has ended.
    void AwaitEventsTaken(std::unique_lock<std::recursive_mutex>& lock);
    virtual NtStatus Execute(CaptureCode code); // of a state request
    virtual void OnFree(const ImageBufferPtr&) {}

    const VyraImageLayout* FirstLayout() const; // null: there are no buffers

    // Buffers that are being filled must come back soon; called without the lock.
    virtual void OnRemoving() {}

    // Recursive, because the hooks run under it and use the operations above.
    mutable std::recursive_mutex m_lock;
    std::condition_variable_any m_changed; // buffers, state or events
    CaptureCode m_state = CaptureCode::Stop;
    uint32_t m_images = 0;                 // that the last start asked for; 0: endless
    uint32_t m_imageSequence = 0;          // number of that start, which each of its images carries
    uint32_t m_lastSequence = 0;           // of all state requests
    std::vector<ImageBufferPtr> m_buffers; // by position
    std::deque<ImageBufferPtr> m_free;

private:
    using Place = ImageBuffer::Place;

    void PushEvent(const CaptureEventEntry& event);
    ImageBufferPtr Take(std::deque<ImageBufferPtr>::iterator free);
    void MakeFree(const ImageBufferPtr& buffer);

    CaptureSignals& m_signals;
    std::deque<ImageBufferPtr> m_ready;
    uint32_t m_filling = 0;
    bool m_removing = false;
    std::deque<CaptureEventEntry> m_events;
};

}
