// Tells a camera's driver to start, stop and hold the transfer of images, and hears what it reports.
#pragma once

#include "devicedriver/requests.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <thread>

class CDrvQueueMgr;
namespace devicedriver {
struct IRemoteEvent;
}

namespace CapEng {

class ImgGeometryClass;

// Microseconds. The delay counts from the start of the exposure and may be negative, which wraps. The camera
// begins its count earlier, by the offset.
struct FlashTimes
{
    uint32_t delay = 0, duration = 0, offset = 0;
    bool operator==(const FlashTimes&) const = default;
};

// Locks: m_stop (while a capture is being stopped), then m_requests (one request at a time), then m_pushing
// (small blocks reach the driver in order), then m_state. Nobody waits or talks to the driver under m_state:
// the driver answers a new configuration by asking for its buffers, which takes the capture thread, and that
// may just be changing the time-outs.
class CaptureControl
{
public:
    CaptureControl(CDrvQueueMgr& link, ImgGeometryClass& geometry);
    ~CaptureControl();

    bool Open(bool reload); // reload: keeps the wanted configuration but the geometry; throws kException
    void Close(bool force); // force: also forgets the driver's events
    bool IsOpen() const { return m_open; }

    // Each waits until the driver has done it. The outputs may be null.
    bool Start(uint32_t images, uint32_t* sequence, uint32_t timeoutMs);
    bool Stop(uint32_t timeoutMs, bool* timedOut);
    bool Hold(uint32_t timeoutMs); // holds are counted: the last release lets the capture go on
    bool Release(uint32_t timeoutMs);

    CaptureCode GetState() const;   // Run, Stop or Hold
    bool IsRunning() const;         // any number of images
    bool IsLive() const;            // without end, or soon again
    uint32_t StartSequence() const; // of the last start, which each of its images carries
    // Live images that were stopped for a setting and can't be started again: they go on once the capture
    // thread is free, or the camera back. Every other start or stop cancels that.
    void StartLiveLater();
    static constexpr int kBetweenSettings = 2; // mode of DeviceHost::CaptureVideo: none is being made
    void OnStopAcknowledged(uint32_t sequence);
    void OnImageArrived(uint32_t sequence);   // before anybody hears of it
    void OnTransferFailed();                  // there is no image, but an answer
    bool HasItsAnswer() const;                // a capture that takes one image: that, or its failure
    bool IsImageOnItsWay() const;             // it has ended by itself, and its answer is still to come
    bool WaitRequestIdle(uint32_t timeoutMs); // until no start is under way

    // The configuration that the next start sends.
    CaptureConfigRecord GetWantedConfig() const;
    bool Edit(auto change) // change(CaptureConfigRecord&)
    {
        if (!m_open)
            return false;
        std::lock_guard lock(m_state);
        change(m_wanted);
        return true;
    }
    void ForceConfigPush();
    void OnTriggerHandedOver(); // the camera has the wanted one, which the driver may not know of
    bool PushTiming();          // time-outs, trigger delay and count: at once
    bool PushIoBlock();
    bool SetConfigTimeouts(uint32_t timeoutA, uint32_t timeoutB);
    // As they were set. The configuration has others where the camera can't begin so early.
    FlashTimes GetWantedFlash() const;
    void SetWantedFlash(const FlashTimes& times);

    // The event that the driver sets when it has images. Only the capture thread waits for it.
    bool WaitRemoteEvent(uint32_t timeoutMs);
    void SignalDriverEvent();

    bool TryLockStop() { return m_stop.try_lock(); }
    void UnlockStop() { m_stop.unlock(); }

private:
    // Events shared with the driver, in this order.
    enum
    {
        kTransferWanted,
        kBuffersGivenBack,
        kEventsWaiting,
        kBoardEvent,
    };
    using RemoteEventPtr = std::shared_ptr<devicedriver::IRemoteEvent>;
    struct RemoteEvent
    {
        uint32_t identifier;
        RemoteEventPtr slot{}; // changes under m_state
        std::thread listener{};
    };

    std::unique_lock<std::mutex> LockRequests();
    bool AwaitDriver(std::unique_lock<std::mutex>& lock, std::chrono::milliseconds timeout, auto hasAnswered);
    bool PushConfigIfChanged();
    bool HasItsImage() const;
    bool SendStop(uint32_t timeoutMs, bool* timedOut);
    bool Send(CaptureStateRequest request, uint32_t timeoutMs, uint32_t* sequence, bool* timedOut);
    bool AwaitReply(std::unique_lock<std::mutex>& lock, const CaptureStateRequest& request,
                    uint32_t changesBefore, uint32_t timeoutMs, bool* timedOut);

    void RegisterEvents(bool reload);
    void UnregisterEvents(bool force);
    void SetSlot(RemoteEvent& event, RemoteEventPtr shared);
    RemoteEventPtr GetTransferEvent() const; // null: not registered
    void StartListeners();
    void StopListeners();
    void ReadEvents();
    void Dispatch(const CaptureEventEntry& event);
    void OnStateChanged(const CaptureEventEntry& event);
    void OnConfigApplied();
    void RestartAsAsked();
    void StartRestart();
    void RestartLive(bool isLastAttempt);
    bool IsLiveDue() const { return !m_isLiveCancelled; }
    void SetLiveDue(bool due) { m_isLiveCancelled = !due; }
    bool CannotStart() const;

    CDrvQueueMgr& m_link;
    ImgGeometryClass& m_geometry;
    std::atomic<bool> m_open = false;

    std::recursive_mutex m_stop;
    std::mutex m_requests;
    std::mutex m_pushing;
    uint32_t m_holds = 0; // under m_requests

    mutable std::mutex m_state; // of all that follows up to the events
    std::condition_variable m_changed;
    CaptureConfigRecord m_wanted{}, m_applied{};
    FlashTimes m_wantedFlash;
    bool m_forcePush = false;
    bool m_configApplied = false;
    bool m_starting = false; // a start or release is under way
    CaptureCode m_captureState = CaptureCode::Stop;
    uint32_t m_images = 0;      // of the last start, 0 endless
    uint32_t m_started = 0;     // its sequence number
    bool m_hasItsImage = false; // it was to take one, which is here
    bool m_hasFailed = false;   // a transfer of it
    bool m_endedByItself = false;
    uint32_t m_requested = 0, m_completed = 0; // sequence numbers
    uint32_t m_stateChanges = 0;
    bool m_restarting = false;

    RemoteEvent m_events[4]{{TransferWanted}, {BuffersGivenBack}, {CaptureEventsWaiting}, {BoardEvent}};
    std::atomic<bool> m_stopListening = false;
    std::atomic<bool> m_isCaptureThreadFree = false; // it waits for the driver
    std::atomic<bool> m_isLiveCancelled = true;      // nothing has to start later: see StartLiveLater
    std::atomic<bool> m_isRestartAsked = false;      // by the driver
    std::thread m_restart;
};

}

// Holds a running capture while the sensor's registers change; does nothing when none runs.
class CaptureHold
{
public:
    explicit CaptureHold(CDrvQueueMgr& link) : m_link(link) { m_result = Hold(); }
    ~CaptureHold() { Release(); }
    CaptureHold(const CaptureHold&) = delete;

    int Result() const { return m_result; } // 0, or why the capture could not be held
    int Hold();
    int Release();

private:
    static constexpr uint32_t kHoldTimeout = 10000; // ms

    CDrvQueueMgr& m_link;
    bool m_holding = false;
    int m_result;
};
