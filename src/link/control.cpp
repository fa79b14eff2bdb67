#include "link/control.h"

#include "base/errors.h"
#include "link/driver_base.h"
#include "link/event_record.h"
#include "link/outage.h"
#include "link/timing.h"
#include "oslib/one_of.h"
#include "platform/at_end.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <tuple>

using std::chrono::milliseconds;

namespace CapEng {

namespace {

constexpr uint32_t kEventRoom = 20;
constexpr milliseconds kConfigTimeout{5000};
constexpr uint32_t kCloseTimeout = 10000; // ms
constexpr milliseconds kRegisterPatience{200};
constexpr milliseconds kUntilEvent{20};       // of a request that the driver has carried out
constexpr milliseconds kEventPatience{12000}; // nobody waits longer for what the driver reports

// A network camera may lose its link for some seconds without being taken for unplugged.
constexpr milliseconds kBetweenRestarts{100};
constexpr int kMostRestarts = 100;

// Events of the board that are only passed on to the application.
constexpr struct
{
    uint32_t type, code;
    uint32_t message; // the header names only some
} kBoardEvents[]{{4, 4, VY_MSG_LINK_CHANGED}, {4, 5, 15}, {4, 6, VY_MSG_FORMAT}, {5, 1, 17}, {5, 2, 18}};
constexpr uint32_t kOtherBoardMessage = 20; // has a remote event of its own

CaptureCode StateFrom(uint32_t code)
{
    // A released capture runs.
    return code == uint32_t(CaptureCode::Release) ? CaptureCode::Run : CaptureCode{code};
}

// Replies of what is done at once.
constexpr uint32_t kAsRequested = 0x40000100, kStopped = 0x40000200, kAlsoStopped = 0x40000400;

bool TellsFailure(uint32_t reply)
{
    return !(reply & (CaptureStateRequest::kWillReach | CaptureStateRequest::kWillStop)) &&
           !IsOneOf(reply, {kAsRequested, kStopped, kAlsoStopped});
}

}

CaptureControl::CaptureControl(CDrvQueueMgr& link, ImgGeometryClass& geometry)
    : m_link(link), m_geometry(geometry)
{
}

CaptureControl::~CaptureControl()
{
    Close(true);
}

// ---- opening and closing

bool CaptureControl::Open(bool reload)
{
    if (m_open) {
        Close(true);
        return false;
    }
    {
        std::lock_guard lock(m_state);
        if (!reload) {
            m_wanted = {};
            m_wantedFlash = {};
        }
        m_wanted.geometry = {};
        m_applied = {};
        m_captureState = CaptureCode::Stop;
        m_images = 0;
        m_holds = 0;
        m_starting = false;
    }
    const int code = Guarded([&] {
        RegisterEvents(reload);
        StartListeners();
    });
    if (code != kSuccess) {
        StopListeners();
        UnregisterEvents(!reload); // the capture thread still waits for one of them
        throw VYIErrorException(code);
    }
    m_open = true;
    return true;
}

void CaptureControl::Close(bool force)
{
    if (!m_open) {
        if (force)
            UnregisterEvents(true); // kept while the camera was away
        return;
    }
    Stop(kCloseTimeout, nullptr);
    m_open = false;
    StopListeners();
    UnregisterEvents(force);
    std::lock_guard lock(m_state);
    m_captureState = CaptureCode::Stop;
    m_holds = 0;
    m_applied = {};
}

void CaptureControl::RegisterEvents(bool reload)
{
    for (RemoteEvent& event : m_events) {
        RemoteEventPtr shared = event.slot;
        const uint32_t creation = reload && shared ? devicedriver::ReuseEvent : devicedriver::CreateEvent;
        const auto tell = [&] {
            return NtStatusToErrorCode(
                m_link.Driver().RegisterRemoteEvent(shared, creation, event.identifier, AutomaticReset, 0));
        };
        Require(AskDriver(tell, kRegisterPatience, [] { return false; }) == kSuccess, kException);
        SetSlot(event, std::move(shared));
    }
}

void CaptureControl::UnregisterEvents(bool force)
{
    for (RemoteEvent& event : m_events) {
        if (!event.slot)
            continue;
        RemoteEventPtr shared = event.slot;
        m_link.Driver().UnregisterRemoteEvent(shared,
                                              force ? devicedriver::DeleteEvent : devicedriver::KeepEvent);
        if (force) // also when the camera has no driver any more
            shared.reset();
        SetSlot(event, std::move(shared));
    }
}

// The capture thread may be looking for its event.
void CaptureControl::SetSlot(RemoteEvent& event, RemoteEventPtr shared)
{
    std::lock_guard lock(m_state);
    event.slot.swap(shared);
}

CaptureControl::RemoteEventPtr CaptureControl::GetTransferEvent() const
{
    std::lock_guard lock(m_state);
    return m_events[kTransferWanted].slot;
}

void CaptureControl::StartListeners()
{
    m_stopListening = false;
    const platform::NoExitOnNewThreads guard;
    auto listen = [this](RemoteEvent& event, auto work) {
        if (!event.slot)
            return;
        event.listener = std::thread([this, slot = event.slot, work] {
            const int32_t unlimited = -1;
            while (slot->Wait(&unlimited) == 0 && !m_stopListening)
                Guarded(work); // nobody is there to be told
        });
    };
    listen(m_events[kEventsWaiting], [this] { ReadEvents(); });
    listen(m_events[kBoardEvent], [this] { m_link.Events().Signal(kOtherBoardMessage); });
}

void CaptureControl::StopListeners()
{
    m_stopListening = true;
    for (RemoteEvent& event : m_events) {
        if (!event.listener.joinable())
            continue;
        event.slot->Set();
        event.listener.join();
    }
    SetLiveDue(false);
    if (m_restart.joinable())
        m_restart.join();
}

// ---- requests

// While the driver takes its buffers back, a request waits for the capture thread; so that thread must not
// wait for the request.
std::unique_lock<std::mutex> CaptureControl::LockRequests()
{
    if (!m_link.turns.IsCaptureThread())
        return std::unique_lock(m_requests);
    std::unique_lock lock(m_requests, std::defer_lock);
    while (!lock.try_lock() && !m_link.turns.AreSlotsWanted())
        std::this_thread::sleep_for(milliseconds(1));
    return lock;
}

bool CaptureControl::Start(uint32_t images, uint32_t* sequence, uint32_t timeoutMs)
{
    auto lock = LockRequests();
    if (!lock || !m_open)
        return false;
    SetLiveDue(false);
    if (GetState() != CaptureCode::Stop) {
        const bool wasNeverReleased = GetState() == CaptureCode::Hold && m_holds == 0;
        if (!HasItsImage() && !wasNeverReleased) {
            *sequence = StartSequence();
            return true;
        }
        if (!SendStop(timeoutMs, nullptr))
            return false;
    }
    return PushConfigIfChanged() &&
           Send({uint32_t(CaptureCode::Run), 0, images, 0, 0}, timeoutMs, sequence, nullptr);
}

bool CaptureControl::Stop(uint32_t timeoutMs, bool* timedOut)
{
    SetLiveDue(false);
    std::lock_guard stopping(m_stop);
    auto lock = LockRequests();
    if (!lock || !m_open)
        return false;
    if (GetState() == CaptureCode::Stop)
        return true;
    return SendStop(timeoutMs, timedOut);
}

bool CaptureControl::SendStop(uint32_t timeoutMs, bool* timedOut)
{
    return Send({uint32_t(CaptureCode::Stop), 1, 1, 0, 0}, timeoutMs, nullptr, timedOut);
}

bool CaptureControl::Hold(uint32_t timeoutMs)
{
    auto lock = LockRequests();
    if (!lock || !m_open)
        return false;
    if (IsRunning() && !Send({uint32_t(CaptureCode::Hold), 0, 1, 0, 0}, timeoutMs, nullptr, nullptr))
        return false;
    ++m_holds;
    return true;
}

bool CaptureControl::Release(uint32_t timeoutMs)
{
    auto lock = LockRequests();
    if (!lock || !m_open)
        return false;
    if (m_holds > 0)
        --m_holds;
    if (m_holds > 0 || GetState() != CaptureCode::Hold)
        return true;
    if (PushConfigIfChanged() &&
        Send({uint32_t(CaptureCode::Release), 0, 1, 0, 0}, timeoutMs, nullptr, nullptr))
        return true;
    {
        std::lock_guard state(m_state);
        if (m_images == 0)
            SetLiveDue(true); // a camera that is out by now shall have them when it is back
    }
    RestartAsAsked();
    return false;
}

// A camera that was unplugged meanwhile will never answer, and its removal waits for whoever waits here.
bool CaptureControl::AwaitDriver(std::unique_lock<std::mutex>& lock, milliseconds timeout, auto hasAnswered)
{
    constexpr milliseconds kSlice{200};
    for (milliseconds left = timeout; left > milliseconds(0); left -= kSlice) {
        if (m_changed.wait_for(lock, std::min(left, kSlice), hasAnswered))
            return true;
        lock.unlock();
        const bool isGone = m_link.Driver().IsGone();
        lock.lock();
        if (isGone)
            break;
    }
    return hasAnswered();
}

bool CaptureControl::PushConfigIfChanged()
{
    CaptureConfigRecord wanted;
    {
        std::lock_guard lock(m_state);
        m_wanted.geometry = m_geometry.GetRecord();
        m_wanted.lookupEntries = m_link.LookupEntries();
        wanted = m_wanted;
        CaptureConfigRecord applied = m_applied;
        // The driver wants its buffers back for a new configuration, and waits for the capture thread then.
        // What it got in the timing and I/O blocks is no reason for that one to send it again.
        const bool isCaptureThread = m_link.turns.IsCaptureThread();
        if (m_link.board.IsGigE() || isCaptureThread) {
            applied.readoutDelay = wanted.readoutDelay;
            applied.timeoutA = wanted.timeoutA;
            applied.timeoutB = wanted.timeoutB;
        }
        if (isCaptureThread) {
            applied.trigger.delay = wanted.trigger.delay;
            applied.trigger.count = wanted.trigger.count;
            applied.io = wanted.io;
        }
        if (!m_forcePush && std::memcmp(&applied, &wanted, sizeof wanted) == 0)
            return true;
        m_configApplied = false;
        m_forcePush = true; // until the driver tells that it has this one, it may have either
    }
    const auto send = [&] { // the SDK's cameras have no driver that sends it again by itself
        CaptureConfigRecord buffer = wanted;
        return m_link.Driver().DeviceIoRequest(request::CaptureConfiguration, &buffer, sizeof buffer);
    };
    if (send() && send())
        return false;

    std::unique_lock lock(m_state);
    if (!AwaitDriver(lock, kConfigTimeout, [&] { return m_configApplied; }))
        return false;
    m_applied = wanted;
    m_forcePush = false;
    return true;
}

// A request that gets lost is sent again. When only its answer did, the driver's event tells so, and a second
// start would be a second image.
bool CaptureControl::Send(CaptureStateRequest request, uint32_t timeoutMs, uint32_t* sequence, bool* timedOut)
{
    const CaptureCode code{request.request};
    uint32_t changes;
    {
        std::lock_guard lock(m_state);
        if (++m_requested == 0)
            m_requested = 1;
        request.sequence = m_requested;
        changes = m_stateChanges;
        if (code == CaptureCode::Run) {
            m_images = request.flags;
            m_started = request.sequence;
            m_hasItsImage = m_hasFailed = m_endedByItself = false;
        }
        m_starting = code == CaptureCode::Run || code == CaptureCode::Release;
        if (sequence)
            *sequence = request.sequence;
    }
    bool isLost = true, isDone = false;
    for (int attempt = 1; attempt <= 2 && isLost && !isDone; ++attempt) {
        CaptureStateRequest reply = request; // drivers write over what they are asked, also those that fail
        const int sent = m_link.Driver().DeviceIoRequest(request::CaptureState, &reply, sizeof reply);
        isLost = sent != kNoCamera && (sent != kSuccess || TellsFailure(reply.reply));
        std::unique_lock lock(m_state);
        if (isLost)
            isDone = m_changed.wait_for(lock, kUntilEvent, [&] { return m_completed == request.sequence; });
        else
            isDone = sent == kSuccess && AwaitReply(lock, reply, changes, timeoutMs, timedOut);
    }
    std::lock_guard lock(m_state);
    m_starting = false;
    m_changed.notify_all();
    return isDone;
}

bool CaptureControl::AwaitReply(std::unique_lock<std::mutex>& lock, const CaptureStateRequest& request,
                                uint32_t changesBefore, uint32_t timeoutMs, bool* timedOut)
{
    if (IsOneOf(request.reply, {kAsRequested, kStopped, kAlsoStopped})) {
        m_captureState = request.reply == kAsRequested ? StateFrom(request.request) : CaptureCode::Stop;
        return true;
    }
    const bool willStop = request.reply & CaptureStateRequest::kWillStop;

    // Of a stop only the answer to this request counts: an earlier capture may end on its own meanwhile.
    const CaptureCode awaited = StateFrom(request.reply & ~CaptureStateRequest::kWillReach);
    const bool done = AwaitDriver(lock, milliseconds(timeoutMs), [&] {
        return m_completed == request.sequence ||
               (!willStop && m_stateChanges != changesBefore && m_captureState == awaited);
    });
    if (!done && timedOut)
        *timedOut = true;
    return done;
}

// ---- state

CaptureCode CaptureControl::GetState() const
{
    std::lock_guard lock(m_state);
    return m_captureState;
}

// Ends with the image of a capture that takes one, though the driver may tell so a little later: whoever has
// the image goes on at once.
bool CaptureControl::IsRunning() const
{
    std::lock_guard lock(m_state);
    return m_captureState == CaptureCode::Run && !m_hasItsImage;
}

bool CaptureControl::HasItsImage() const
{
    std::lock_guard lock(m_state);
    return m_hasItsImage;
}

bool CaptureControl::IsLive() const
{
    std::lock_guard lock(m_state);
    return IsLiveDue() || (m_captureState == CaptureCode::Run && m_images == 0);
}

uint32_t CaptureControl::StartSequence() const
{
    std::lock_guard lock(m_state);
    return m_started;
}

void CaptureControl::OnImageArrived(uint32_t sequence)
{
    std::lock_guard lock(m_state);
    m_hasItsImage |= m_images == 1 && sequence == m_started;
}

void CaptureControl::OnTransferFailed()
{
    std::lock_guard lock(m_state);
    m_hasFailed = true;
}

bool CaptureControl::HasItsAnswer() const
{
    std::lock_guard lock(m_state);
    return m_hasItsImage || (m_endedByItself && m_hasFailed);
}

bool CaptureControl::IsImageOnItsWay() const
{
    std::lock_guard lock(m_state);
    return m_images == 1 && m_endedByItself && !m_hasItsImage && !m_hasFailed;
}

void CaptureControl::OnStopAcknowledged(uint32_t sequence)
{
    std::lock_guard lock(m_state);
    if (sequence != m_requested)
        return;
    m_captureState = CaptureCode::Stop;
    m_completed = sequence;
    m_changed.notify_all();
}

bool CaptureControl::WaitRequestIdle(uint32_t timeoutMs)
{
    std::unique_lock lock(m_state);
    return m_changed.wait_for(lock, milliseconds(timeoutMs),
                              [&] { return !m_starting || m_link.turns.AreSlotsWanted(); });
}

// ---- configuration

CaptureConfigRecord CaptureControl::GetWantedConfig() const
{
    std::lock_guard lock(m_state);
    return m_wanted;
}

void CaptureControl::ForceConfigPush()
{
    std::lock_guard lock(m_state);
    m_forcePush = true;
}

void CaptureControl::OnTriggerHandedOver()
{
    std::lock_guard lock(m_state);
    m_forcePush |= std::memcmp(&m_applied.trigger, &m_wanted.trigger, sizeof m_wanted.trigger) != 0;
}

bool CaptureControl::PushTiming()
{
    if (!m_open)
        return false;
    std::lock_guard inOrder(m_pushing);
    const CaptureConfigRecord wanted = GetWantedConfig();
    CaptureTimingRecord timing{.readoutDelay = wanted.readoutDelay,
                               .timeoutA = wanted.timeoutA,
                               .timeoutB = wanted.timeoutB,
                               .triggerDelay = wanted.trigger.delay,
                               .triggerCount = wanted.trigger.count};
    return m_link.Driver().DeviceIoRequest(request::CaptureTiming, &timing, sizeof timing) == 0;
}

bool CaptureControl::PushIoBlock()
{
    if (!m_open)
        return false;
    std::lock_guard inOrder(m_pushing);
    CaptureIoBlock block = GetWantedConfig().io;
    if (m_link.Driver().DeviceIoRequest(request::IoBlock, &block, sizeof block) == 0)
        return true;
    std::lock_guard lock(m_state);
    m_applied.io.ioMode = ~0u; // no mode: what the camera has is unknown now, so the next start tells it
    return false;
}

FlashTimes CaptureControl::GetWantedFlash() const
{
    std::lock_guard lock(m_state);
    return m_wantedFlash;
}

void CaptureControl::SetWantedFlash(const FlashTimes& times)
{
    std::lock_guard lock(m_state);
    m_wantedFlash = times;
}

bool CaptureControl::SetConfigTimeouts(uint32_t timeoutA, uint32_t timeoutB)
{
    return Edit([&](CaptureConfigRecord& config) {
               config.timeoutA = timeoutA;
               config.timeoutB = timeoutB;
           }) &&
           PushTiming();
}

// ---- what the driver reports

bool CaptureControl::WaitRemoteEvent(uint32_t timeoutMs)
{
    const auto ms = static_cast<int32_t>(timeoutMs);
    const RemoteEventPtr event = GetTransferEvent();
    m_isCaptureThreadFree = true;
    const bool isSet = event && event->Wait(&ms) == 0;
    m_isCaptureThreadFree = false;
    return isSet;
}

void CaptureControl::SignalDriverEvent()
{
    {
        std::lock_guard lock(m_state);
        m_changed.notify_all(); // the capture thread may be waiting for a start
    }
    if (const RemoteEventPtr event = GetTransferEvent())
        event->Set();
}

void CaptureControl::ReadEvents()
{
    struct
    {
        CaptureEventHeader header;
        CaptureEventEntry entries[kEventRoom];
    } list;
    static_assert(sizeof list == 820);
    auto read = [&] {
        list = {};
        list.header.size = sizeof list;
        list.header.capacity = kEventRoom;
        return m_link.Driver().DeviceIoRequest(request::CaptureEvents, &list, sizeof list);
    };
    do {
        if (AskDriver(read, kEventPatience, [this] { return m_stopListening.load(); }) != kSuccess)
            return;
        list.header.count = std::min(list.header.count, kEventRoom);
        for (uint32_t i = 0; i < list.header.count && !m_stopListening; ++i)
            Dispatch(list.entries[i]);
    } while (list.header.count == kEventRoom && !m_stopListening);
}

void CaptureControl::Dispatch(const CaptureEventEntry& event)
{
    auto is = [&](uint32_t type, uint32_t code) { return event.type == type && event.code == code; };
    if (is(4, 1)) { // the driver wants its buffers back before it changes the format
        while (m_link.HandleBufferRequest() == kMultiplexerBusy && !m_stopListening) {
        }
        if (m_events[kBuffersGivenBack].slot)
            m_events[kBuffersGivenBack].slot->Set();
    } else if (is(4, 2)) { // the capture has another state
        OnStateChanged(event);
    } else if (is(4, 3)) { // it has taken over its configuration
        m_link.turns.ReturnSlots();
        OnConfigApplied();
    } else if (is(4, 4)) {                              // the camera's link has changed
        std::ignore = m_link.Host().RefreshBoardInfo(); // else it stays known as it was
    } else if (is(2, 1)) {                              // the driver wants the capture started anew
        RestartAsAsked();
    }
    for (const auto& board : kBoardEvents) {
        if (is(board.type, board.code))
            m_link.Events().Signal(board.message);
    }
}

void CaptureControl::OnStateChanged(const CaptureEventEntry& event)
{
    std::lock_guard lock(m_state);
    m_captureState = StateFrom(event.a);
    m_completed = event.c;
    m_endedByItself |= m_captureState == CaptureCode::Stop && event.c == m_started;
    ++m_stateChanges;
    m_changed.notify_all();
}

void CaptureControl::OnConfigApplied()
{
    std::lock_guard lock(m_state);
    m_configApplied = true;
    m_changed.notify_all();
}

void CaptureControl::StartLiveLater()
{
    if (!m_open)
        return;
    SetLiveDue(true);
    StartRestart();
}

// The application's function for images may keep the capture thread for long.
bool CaptureControl::CannotStart() const
{
    return !m_isCaptureThreadFree || m_link.Driver().IsGone();
}

// The driver asks for the capture to be started anew, or holds it for ever.
void CaptureControl::RestartAsAsked()
{
    m_isRestartAsked = true;
    StartRestart();
}

// That needs the camera's lock, which a call that waits for the driver may hold; so it happens on a thread of
// its own.
void CaptureControl::StartRestart()
{
    {
        std::lock_guard lock(m_state);
        if (std::exchange(m_restarting, true))
            return;
    }
    if (m_restart.joinable())
        m_restart.join();
    const auto goesOn = [this] {
        std::lock_guard lock(m_state);
        return m_restarting = (IsLiveDue() || m_isRestartAsked) && !m_stopListening;
    };
    const int code = Guarded([&] {
        m_restart = std::thread([this, goesOn] {
            for (int attempts = 1;; ++attempts) {
                RestartLive(attempts >= kMostRestarts);
                if (!goesOn())
                    break;
                std::this_thread::sleep_for(kBetweenRestarts);
            }
        });
    });
    if (code != kSuccess) {
        std::lock_guard lock(m_state);
        m_restarting = false;
    }
}

void CaptureControl::RestartLive(bool isLastAttempt)
{
    // Whoever holds the camera's lock may be closing it, or may have started another capture and wait for an
    // image, which shall not be disturbed.
    const std::atomic<bool>& isCancelled =
        m_isRestartAsked.exchange(false) ? m_stopListening : m_isLiveCancelled;
    while (IsLiveDue() && CannotStart())
        std::this_thread::sleep_for(milliseconds(10));
    m_link.Host().WithCameraLocked(isCancelled, [this, isLastAttempt, &isCancelled] {
        if (isCancelled)
            return;
        bool isAwaited = false;
        uint32_t images = 0, sequence = 0;
        if (const auto requests = LockRequests()) {
            std::lock_guard lock(m_state);
            const bool isHeld = m_captureState == CaptureCode::Hold && m_holds > 0;
            const bool isRunning = m_captureState != CaptureCode::Stop && !isHeld && !m_hasItsImage;
            isAwaited = IsLiveDue() || isRunning;
            images = IsLiveDue() ? 0 : m_images;
        }
        if (!isAwaited)
            return;
        int code = m_link.StopLive(VY_DONT_WAIT);
        if (code == kSuccess)
            code = images == 0 ? m_link.Host().CaptureVideo(0, kBetweenSettings)
                               : m_link.StartCapture(&sequence, images);
        else
            SetLiveDue(images == 0);
        if (code == kSuccess || (IsLiveDue() && (!isLastAttempt || CannotStart())))
            return;
        SetLiveDue(false);
        m_link.Events().Signal(VY_MSG_FAILED);
    });
}

}

// ---- holding

int CaptureHold::Hold()
{
    if (m_holding)
        return kFailure;
    CapEng::CaptureControl* control = m_link.Control();
    if (!control)
        return kInvalidParameter;
    if (!control->IsRunning())
        return kSuccess;
    m_holding = control->Hold(kHoldTimeout);
    return m_holding ? kSuccess : kFailure;
}

int CaptureHold::Release()
{
    if (!m_holding)
        return kSuccess;
    m_holding = false;
    return m_link.Control()->Release(kHoldTimeout) ? kSuccess : kFailure;
}
