/*
 * Moves image buffers around between the device layer and whoever fills them. SetBuffers registers
 * them as free, TakeFree lends one for filling, Deliver puts it into the ready queue, TakeReady
 * hands its record to the device layer, and QueueByIndex makes it free again. State requests and
 * events run beside this through their own queue. One recursive lock guards everything, m_changed
 * wakes waiting threads, and CaptureSignals tells the device layer that there is something to
 * fetch.
 */
#include "devicedriver/user_space/capture_engine.h"

#include <algorithm>
#include <chrono>

namespace devicedriver {

using Lock = std::unique_lock<std::recursive_mutex>;

// All or nothing: one unsound record refuses the whole table before anything is stored. A second
// table is refused until RemoveBuffers has emptied the first.
NtStatus VirtualCaptureEngine::SetBuffers(std::span<const DriverBufferRecord> buffers)
{
    if (buffers.empty() || !std::ranges::all_of(buffers, ImageBuffer::IsSound))
        return kStatusInvalidParameter;
    const Lock lock(m_lock);
    if (!m_buffers.empty())
        return kStatusFailed;
    for (const DriverBufferRecord& memory : buffers) {
        // The position is the index in m_buffers. It travels in the tag of the completion record,
        // and QueueByIndex finds the buffer by it again.
        const auto position = static_cast<uint32_t>(m_buffers.size());
        m_buffers.push_back(std::make_shared<ImageBuffer>(memory, position));
    }
    RequeueAll();
    return kStatusSuccess;
}

NtStatus VirtualCaptureEngine::RemoveBuffers(uint32_t count)
{
    Lock lock(m_lock);
    if (count == 0 || count > m_buffers.size())
        return kStatusFailed;
    // From here on Take gives nothing out, so m_filling can only fall and the wait below comes to
    // an end once the borrowed buffers are back. The lock is open during OnRemoving, so that other
    // threads can return theirs. The caller must not hold m_lock itself: the wait gives up one
    // level of a recursive lock, and the fillers would stay locked out.
    m_removing = true;
    lock.unlock();
    OnRemoving();
    lock.lock();
    // Whoever still writes into a buffer writes into memory that is freed after this call.
    m_changed.wait(lock, [&] { return m_filling == 0; });
    m_free.clear();
    m_ready.clear();
    m_buffers.clear();
    m_removing = false;
    return kStatusSuccess;
}

void VirtualCaptureEngine::RequeueAll()
{
    const Lock lock(m_lock);
    m_free.clear();
    m_ready.clear();
    for (const ImageBufferPtr& buffer : m_buffers) {
        // A buffer being filled is left out, as its filler still writes into it; it returns
        // through Requeue or Deliver. Notices in the ready queue are dropped, as they are not in
        // m_buffers.
        if (buffer->m_place != Place::Filling)
            MakeFree(buffer);
    }
}

NtStatus VirtualCaptureEngine::QueueByIndex(uint32_t tag)
{
    const Lock lock(m_lock);
    // The index bits choose the buffer. A tag with the failure bit belongs to a notice and names
    // no buffer to give back.
    const uint32_t position = tag & CompletionRecord::Index;
    if (tag & CompletionRecord::Failed || position >= m_buffers.size())
        return kStatusInvalidParameter;
    const ImageBufferPtr& buffer = m_buffers[position];
    if (buffer->m_place == Place::DeviceLayer) // given back twice, it would be filled twice
        MakeFree(buffer);
    return kStatusSuccess;
}

void VirtualCaptureEngine::MakeFree(const ImageBufferPtr& buffer)
{
    buffer->m_place = Place::Free;
    m_free.push_back(buffer);
    // The hook runs under the lock and after the buffer has joined m_free, so a derived engine can
    // take it at once.
    OnFree(buffer);
    m_changed.notify_all();
}

uint32_t VirtualCaptureEngine::TakeReady(std::span<CompletionRecord> room)
{
    Lock lock(m_lock);
    uint32_t taken = 0;
    for (; taken < room.size() && !m_ready.empty(); ++taken) {
        room[taken] = m_ready.front()->information;
        m_ready.front()->m_place = Place::DeviceLayer;
        m_ready.pop_front();
    }
    // One signal may stand for several images. With 3 ready and room for 2, two are handed out and
    // the signal is given again, or the third would wait until another image arrives.
    const bool more = !m_ready.empty();
    lock.unlock();
    if (more)
        m_signals.ImageReady();
    return taken;
}

uint32_t VirtualCaptureEngine::TakeEvents(std::span<CaptureEventEntry> room)
{
    Lock lock(m_lock);
    const size_t taken = std::min(room.size(), m_events.size());
    std::copy_n(m_events.begin(), taken, room.begin());
    m_events.erase(m_events.begin(), m_events.begin() + taken);
    const bool more = !m_events.empty();
    // Wakes AwaitEventsTaken, which waits for the queue to become empty.
    m_changed.notify_all();
    lock.unlock();
    if (more)
        m_signals.EventsWaiting();
    return static_cast<uint32_t>(taken);
}

NtStatus VirtualCaptureEngine::ApplyCaptureConfig(const CaptureConfigRecord&)
{
    PushEvent(ConfigApplied);
    return kStatusSuccess;
}

NtStatus VirtualCaptureEngine::ApplyGeometry(const CaptureGeometryRecord&)
{
    return kStatusSuccess;
}

NtStatus VirtualCaptureEngine::HandleStateRequest(CaptureStateRequest& request)
{
    // Held over the whole request, so that the state cannot change between the check and the
    // execution. The methods called below lock again, which the recursive mutex allows.
    const Lock lock(m_lock);
    if (IsTooLate(request))
        return kStatusSuccess;
    NoteRequest(request);
    request.reply = CaptureStateRequest::kWillReach | request.request;
    return Execute(static_cast<CaptureCode>(request.request));
}

bool VirtualCaptureEngine::IsTooLate(CaptureStateRequest& request) const
{
    constexpr uint32_t stopped = 0x200;
    const CaptureCode code{request.request};
    const Lock lock(m_lock);
    // Holding or releasing a capture that has already stopped is answered as done, without noting
    // the request or pushing an event. Run and Stop pass on, whatever the state.
    if (m_state != CaptureCode::Stop || (code != CaptureCode::Hold && code != CaptureCode::Release))
        return false;
    request.reply = CaptureStateRequest::kDone | stopped;
    return true;
}

void VirtualCaptureEngine::NoteRequest(const CaptureStateRequest& request)
{
    const Lock lock(m_lock);
    // Each noted request moves m_lastSequence, but only Run sets the image count and number. After
    // Run with number 7 and Hold with number 8, the state event carries 8 and images still carry
    // 7.
    m_lastSequence = request.sequence;
    if (static_cast<CaptureCode>(request.request) != CaptureCode::Run)
        return;
    m_images = request.flags;
    m_imageSequence = request.sequence;
}

NtStatus VirtualCaptureEngine::Execute(CaptureCode code)
{
    ChangeState(code);
    return kStatusSuccess;
}

void VirtualCaptureEngine::ChangeState(CaptureCode state)
{
    const Lock lock(m_lock);
    m_state = state;
    // A stop reports 0 images; other states report the count of the last start.
    const uint32_t images = state == CaptureCode::Stop ? 0 : m_images;
    PushEvent(StateChanged, static_cast<uint32_t>(state), images, m_lastSequence);
    m_changed.notify_all();
}

void VirtualCaptureEngine::PushEvent(EventCode code, uint32_t a, uint32_t b, uint32_t c)
{
    CaptureEventEntry event{};
    event.type = 4;
    event.code = code;
    event.a = a;
    event.b = b;
    event.c = c;
    PushEvent(event);
}

void VirtualCaptureEngine::RequestRestart()
{
    CaptureEventEntry event{};
    event.type = 2;
    event.code = 1;
    PushEvent(event);
}

void VirtualCaptureEngine::PushEvent(const CaptureEventEntry& event)
{
    Lock lock(m_lock);
    m_events.push_back(event);
    // Opened before the signal, so that the woken thread need not wait for it. This gives back one
    // level only: called from ChangeState, the lock is still held during the signal.
    lock.unlock();
    m_signals.EventsWaiting();
}

const VyraImageLayout* VirtualCaptureEngine::FirstLayout() const
{
    const std::lock_guard lock(m_lock);
    return m_buffers.empty() ? nullptr : &m_buffers.front()->Layout();
}

void VirtualCaptureEngine::AwaitEventsTaken(Lock& lock)
{
    // The wait is bounded and its result is dropped: after 50 ms the caller goes on even if events
    // are left. The lock must be held just once, or nobody could take them meanwhile.
    constexpr std::chrono::milliseconds patience{50};
    m_changed.wait_for(lock, patience, [&] { return m_events.empty(); });
}

ImageBufferPtr VirtualCaptureEngine::TakeFree()
{
    const Lock lock(m_lock);
    return Take(m_free.begin());
}

ImageBufferPtr VirtualCaptureEngine::TakeFree(const uint8_t* data)
{
    const Lock lock(m_lock);
    // If no free buffer begins at this address, the search gives the end of m_free, which Take
    // turns into null.
    return Take(std::ranges::find(m_free, data, [](const ImageBufferPtr& buffer) { return buffer->Data(); }));
}

ImageBufferPtr VirtualCaptureEngine::Take(std::deque<ImageBufferPtr>::iterator free)
{
    if (m_removing || free == m_free.end())
        return nullptr;
    ImageBufferPtr buffer = *free;
    m_free.erase(free);
    buffer->m_place = Place::Filling;
    // The number of the start is fixed when the buffer is taken, so an image begun before a new
    // start keeps the earlier one.
    buffer->information = {.tag = buffer->Position(), .sequence = m_imageSequence, .rest = {}};
    // Requeue and Deliver count down again. Exactly one of them must follow for each buffer taken;
    // otherwise RemoveBuffers waits forever or the count wraps below 0.
    ++m_filling;
    return buffer;
}

void VirtualCaptureEngine::Requeue(const ImageBufferPtr& buffer)
{
    const Lock lock(m_lock);
    --m_filling;
    MakeFree(buffer);
}

void VirtualCaptureEngine::Deliver(const ImageBufferPtr& buffer, uint32_t flags)
{
    Lock lock(m_lock);
    --m_filling;
    buffer->m_place = Place::Ready;
    // The flags share the tag with the position, so they must leave the index bits free.
    buffer->information.tag = flags | buffer->Position();
    m_ready.push_back(buffer);
    m_changed.notify_all();
    lock.unlock();
    m_signals.ImageReady();
}

void VirtualCaptureEngine::DeliverNotice(uint32_t tag)
{
    const Lock lock(m_lock);
    DeliverNotice({.tag = tag, .sequence = m_imageSequence, .rest = {}});
}

void VirtualCaptureEngine::DeliverNotice(const CompletionRecord& notice)
{
    Lock lock(m_lock);
    // A notice travels in the same queue as the images and so keeps its order among them. It has
    // no memory, is not in m_buffers and does not count in m_filling.
    m_ready.push_back(std::make_shared<ImageBuffer>(notice));
    m_changed.notify_all();
    lock.unlock();
    m_signals.ImageReady();
}

bool VirtualCaptureEngine::IsRunning() const
{
    const Lock lock(m_lock);
    // A released capture goes on, so it counts as running; a held one does not.
    return m_state == CaptureCode::Run || m_state == CaptureCode::Release;
}

uint32_t VirtualCaptureEngine::LastStart() const
{
    const Lock lock(m_lock);
    return m_imageSequence;
}

uint32_t VirtualCaptureEngine::BufferCount() const
{
    const Lock lock(m_lock);
    return static_cast<uint32_t>(m_buffers.size());
}

uint32_t VirtualCaptureEngine::FreeCount() const
{
    const Lock lock(m_lock);
    return static_cast<uint32_t>(m_free.size());
}

uint32_t VirtualCaptureEngine::ReadyCount() const
{
    const Lock lock(m_lock);
    return static_cast<uint32_t>(m_ready.size());
}

}
