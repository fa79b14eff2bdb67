/*
 * Moves frames from a camera into the caller's buffers by a thread of its own. A buffer goes from
 * Queue into m_queued, is held in m_filling while Receive paints it, and stays in m_finished until
 * WaitForFinished returns it. All of this state is guarded by the turn, which the thread gives up
 * while it sleeps or paints; whoever changes what others wait for wakes them. Close has to end the
 * waits and the thread before the stream is destroyed.
 */
#include "drivers/zent_sdk/sdk/stream.h"

#include <algorithm>
#include <utility>

namespace zent_sim {
namespace {

// 2^40 ms are about 35 years or 1.1e18 ns, which a signed 64-bit count of nanoseconds still holds.
constexpr uint64_t kLongestWaitMs = uint64_t{1} << 40; // the clock can't count to the largest time-out

void Empty(std::deque<Buffer*>& queue)
{
    for (Buffer* const buffer : queue)
        buffer->isBusy = false;
    queue.clear();
}

}

Buffer::Buffer(void* memory, size_t size, std::function<void()> revoked)
    : Module("Buffer"), memory(memory), size(size), revoked(std::move(revoked))
{
}

Stream::Stream(const StreamDescriptor& descriptor)
    : Module(descriptor.key), m_connection(descriptor.connection)
{
    m_connection->Check(false);
    if (std::exchange(m_connection->hasStream, true))
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The stream is open already");
    m_features->Integer("StreamDroppedFrameCount").Computed([this](auto&) { return m_dropped; });
    map.emplace(m_features, [](bool) {});
}

void Stream::Close()
{
    m_closing = true;
    Turn::WakeAll();
    // Waiters use the stream's members after waking, so they must have left before it can go.
    Turn::WaitFor([&] { return m_waiters == 0; });
    // The thread needs the turn to see m_closing, so joining it with the turn held would never
    // end.
    if (m_thread.joinable())
        Turn::Aside([&] { m_thread.join(); });
    for (const auto& [handle, buffer] : m_buffers)
        Turn::Afterwards(buffer->revoked);
    m_connection->hasStream = false;
}

Buffer& Stream::Announce(void* memory, size_t size, std::function<void()> revoked)
{
    if (!memory || size == 0)
        throw Failure(ZENT_RETURN_CODE_INVALID_ARGUMENT, "A buffer needs memory");
    auto buffer = std::make_unique<Buffer>(memory, size, std::move(revoked));
    return *m_buffers.emplace(buffer.get(), std::move(buffer)).first->second;
}

void Stream::CheckIdle(const Buffer& buffer) const
{
    if (!m_buffers.contains(&buffer))
        throw Failure(ZENT_RETURN_CODE_INVALID_HANDLE, "The buffer belongs to another stream");
    if (buffer.isBusy)
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The buffer is in a queue");
}

void Stream::Queue(Buffer& buffer)
{
    CheckIdle(buffer);
    buffer.isBusy = true;
    m_queued.push_back(&buffer);
    Turn::WakeAll();
}

void Stream::Flush()
{
    // The queue is emptied first, so that the thread finds no further buffer in it. The one being
    // filled then lands in m_finished and is discarded with the rest.
    Empty(m_queued);
    Turn::WaitFor([&] { return !m_filling; });
    Empty(m_finished);
}

void Stream::Revoke(Buffer& buffer)
{
    CheckIdle(buffer);
    Turn::Afterwards(buffer.revoked);
    m_buffers.erase(&buffer);
}

void Stream::Start(uint64_t count)
{
    m_connection->Check(false);
    if (m_grabbing)
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The stream has been started already");
    if (m_buffers.size() < FewestBuffers())
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The stream has too few buffers");
    // The first look at a scene takes long. It must not make the first frame late.
    const FrameRecipe recipe = RecipeOf(*m_connection->camera);
    Turn::Aside([&] { m_painter.Prepare(recipe); });
    // The thread is made at the first start and outlives Stop; between grabs it sleeps, as no
    // frame is due.
    if (!m_thread.joinable())
        m_thread = std::thread([this] { Run(); });
    m_grabbing = true;
    m_framesLeft = count;
    m_dropped = 0;
    Turn::WakeAll();
}

void Stream::Stop()
{
    if (!std::exchange(m_grabbing, false))
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The stream has not been started");
    Turn::WaitFor([&] { return !m_filling; });
}

// A camera sends its frames in time, however busy the machine is that simulates it.
bool Stream::IsOnItsWay(Clock::time_point end) const
{
    return m_filling || NextFrameTime().value_or(Clock::time_point::max()) < end;
}

Buffer& Stream::WaitForFinished(uint64_t timeoutMs)
{
    constexpr std::chrono::milliseconds kFromLookToLook{1};
    const auto end = Clock::now() + std::chrono::milliseconds(std::min(timeoutMs, kLongestWaitMs));
    ++m_waiters;
    // A frame due before the end is waited for even if painting takes longer: with a time-out of
    // 100 ms, one due at 90 ms and painted by 130 ms is still returned. After the end, the loop
    // looks again every millisecond.
    while (m_finished.empty() && !m_killed && !m_closing && (Clock::now() < end || IsOnItsWay(end)))
        Turn::Sleep(std::max(end, Clock::now() + kFromLookToLook));
    --m_waiters;

    if (m_closing)
        Turn::WakeAll();
    // One kill ends one wait, and it goes before a finished buffer, which stays for the next call.
    if (std::exchange(m_killed, false) || m_closing)
        throw Failure(ZENT_RETURN_CODE_ABORTED, "The wait was ended");
    if (m_finished.empty())
        throw Failure(ZENT_RETURN_CODE_TIMEOUT, "No buffer was finished in time");
    Buffer& buffer = *m_finished.front();
    m_finished.pop_front();
    buffer.isBusy = false;
    return buffer;
}

void Stream::KillWait()
{
    m_killed = true;
    Turn::WakeAll();
}

// Empty while no frame can come; Run then sleeps until it is woken.
std::optional<Clock::time_point> Stream::NextFrameTime() const
{
    const CameraState& camera = *m_connection->camera;
    if (!m_grabbing || !m_framesLeft || !m_connection->IsAlive() ||
        (camera.waitsForBuffers && m_queued.empty()))
        return std::nullopt;
    return camera.NextFrameTime();
}

void Stream::Run()
{
    const Turn turn;
    while (!m_closing) {
        const Clock::time_point due = NextFrameTime().value_or(Clock::time_point::max());
        if (Clock::now() < due) {
            Turn::Sleep(due);
        } else {
            Receive(m_connection->camera->Expose(due));
            Turn::Aside(std::this_thread::yield); // also a camera that is always late lets others in
        }
    }
}

void Stream::Receive(Frame frame)
{
    if (frame.fate == Fate::Dropped) {
        ++m_dropped;
        return;
    }
    if (frame.fate == Fate::FindsNoBuffer || m_queued.empty()) {
        ++m_underruns;
        return;
    }
    Buffer& buffer = *m_queued.front();
    m_queued.pop_front();
    // Lost frames don't get here, so they don't count: Start(3) with one dropped frame takes four
    // exposures to fill three buffers.
    --m_framesLeft;
    if (frame.recipe.Bytes() > buffer.size)
        frame.fate = Fate::Incomplete;

    // The buffer is in neither queue while the turn is given up for painting. Stop and Flush wait
    // for this pointer to become null.
    m_filling = &buffer;
    if (frame.fate == Fate::Arrives)
        Turn::Aside([&] { m_painter.Paint(frame.recipe, buffer.memory); });
    m_filling = nullptr;
    buffer.frame = std::move(frame);
    m_finished.push_back(&buffer);
    Turn::WakeAll();
}

}
