#include "link/capture_turns.h"

#include "base/errors.h"

#include <algorithm>
#include <utility>

// ---- the capture thread

bool CaptureTurns::Begin()
{
    {
        std::lock_guard lock(m_mutex);
        m_hasThread = true;
    }
    m_camera.AwaitTransfers();
    std::lock_guard lock(m_mutex);
    if (MustLeave()) {
        m_hasMissedCall = true;
        return false;
    }
    m_thread = std::this_thread::get_id();
    ++m_turn;
    return true;
}

void CaptureTurns::End()
{
    std::lock_guard lock(m_mutex);
    m_thread = std::thread::id();
    m_changed.notify_all();
}

void CaptureTurns::Forget()
{
    std::lock_guard lock(m_mutex);
    m_thread = std::thread::id();
    m_hasThread = false;
    m_changed.notify_all();
}

// ---- waiting for it

bool CaptureTurns::IsStuck() const
{
    std::lock_guard lock(m_mutex);
    return AreSlotsWanted() && IsInTurn() && m_slowTurn == m_turn;
}

void CaptureTurns::AwaitArrived()
{
    Lock lock(m_mutex);
    AwaitArrived(lock, m_patience.arrived, Absent::EndsIt);
}

void CaptureTurns::AwaitArrivedOfGoneCamera()
{
    const std::lock_guard change(m_change);
    ReturnSlots(); // its driver never tells that it has had them
    Lock lock(m_mutex);
    AwaitArrived(lock, m_patience.arrived, Absent::IsKnown);
}

bool CaptureTurns::AwaitArrived(Lock& lock, Clock::duration patience, Absent camera)
{
    if (!m_hasThread || m_isLent || IsCaptureThread()) // a driver may never return the slots
        return true;
    const auto end = Clock::now() + patience;
    if (!AwaitNextTurn(lock, end, camera))
        return false;
    if (!m_camera.IsImageOnItsWay())
        return true;
    const auto hasCome = [this] { return !m_camera.IsImageOnItsWay(); };
    return AwaitChange(lock, Clock::now() + m_patience.onItsWay, camera, hasCome) &&
           AwaitNextTurn(lock, end, camera);
}

// One that has not begun yet: the present one may have looked for images before the last of them came.
bool CaptureTurns::AwaitNextTurn(Lock& lock, Clock::time_point end, Absent camera)
{
    const uint64_t present = m_turn;
    if (IsInTurn() && m_slowTurn == present) // a call that makes several pauses waits for it once
        return false;
    m_camera.WakeCaptureThread();
    const auto hasEnded = [&] { return m_turn > present + IsInTurn() || !m_hasThread; };
    if (AwaitChange(lock, end, camera, hasEnded))
        return true;
    if (Clock::now() >= end) // else the camera is gone
        m_slowTurn = m_turn;
    return false;
}

bool CaptureTurns::AwaitChange(Lock& lock, Clock::time_point end, Absent camera, auto isOver)
{
    constexpr std::chrono::milliseconds slice(100);
    while (!m_changed.wait_until(lock, std::min(end, Clock::now() + slice), isOver)) {
        if (Clock::now() >= end)
            return false;
        lock.unlock();
        const bool isGone = camera == Absent::EndsIt && m_camera.IsGone();
        lock.lock();
        if (isGone)
            return isOver();
    }
    return true;
}

// ---- keeping it away from the slots

void CaptureTurns::LendSlots()
{
    const SlotChange change(*this, m_patience.arrivedForDriver);
    Require(bool(change), kCameraRemoved);
    m_isLent = true;
}

void CaptureTurns::ReturnSlots()
{
    std::lock_guard lock(m_mutex);
    m_isLent = false;
    WakeIfMissed();
}

void CaptureTurns::Close(Clock::duration untilArrived)
{
    Lock lock(m_mutex);
    // Before the wait, because that thread may be waiting for a request that needs the buffers.
    m_access = Access::Wanted;
    const bool isAllHandled = AwaitArrived(lock, untilArrived, Absent::EndsIt) && !IsCaptureThread();
    if (!isAllHandled) {
        lock.unlock();
        Require(!m_camera.IsGone(), kCameraRemoved); // what the library holds of it comes during the removal
        lock.lock();
    }
    m_access = Access::Closed;
    const auto hasLeft = [this] { return !IsInTurn() || IsCaptureThread(); };
    Require(AwaitChange(lock, Clock::now() + m_patience.inHand, Absent::EndsIt, hasLeft), kMultiplexerBusy);
    lock.unlock();
    if (!isAllHandled || m_camera.HasWaitingImages()) // others may have come since
        Lose();
}

void CaptureTurns::Lose()
{
    m_camera.LoseWaitingImages();
    std::lock_guard lock(m_mutex);
    m_hasMissedCall = true; // the capture thread tells what is lost
}

void CaptureTurns::Open()
{
    std::lock_guard lock(m_mutex);
    m_access = Access::Open;
    WakeIfMissed();
}

void CaptureTurns::WakeIfMissed()
{
    if (!MustLeave() && std::exchange(m_hasMissedCall, false))
        m_camera.WakeCaptureThread();
}

bool CaptureTurns::CloseIfLent()
{
    std::lock_guard lock(m_mutex);
    if (m_isLent)
        m_access = Access::Closed;
    return m_isLent;
}

CaptureTurns::SlotChange::SlotChange(CaptureTurns& turns) : SlotChange(turns, turns.m_patience.arrived) {}

CaptureTurns::SlotChange::SlotChange(CaptureTurns& turns, std::chrono::milliseconds untilArrived)
    : m_turns(turns), m_lock(turns.m_change, std::defer_lock)
{
    // Whoever holds the slots waits for the capture thread, so that one must not wait in turn.
    const auto end = Clock::now() + turns.m_patience.arrived + turns.m_patience.inHand;
    while (!m_lock.try_lock()) {
        if (turns.IsCaptureThread())
            return;
        Require(Clock::now() < end, kMultiplexerBusy);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    m_isInner = turns.m_access == Access::Closed;
    if (m_isInner || turns.CloseIfLent())
        return;
    if (int code = Guarded([&] { turns.Close(untilArrived); })) {
        turns.Open();
        m_lock.unlock();
        if (code != kCameraRemoved) // settings go on to their end: the camera gets them when it is back
            throw VYIErrorException(code);
    }
}

CaptureTurns::SlotChange::~SlotChange()
{
    if (m_lock && !m_isInner)
        m_turns.Open();
}
