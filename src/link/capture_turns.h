// The capture thread converts images in turns, each of which takes all that had arrived when it began.
// Whoever changes the slots in which raw images lie, or how they are converted, goes between two turns.
//
// For a pause he waits for the end of a turn that began after the capture had stopped, as nothing is left
// then: AwaitArrived.
//
// For the slots themselves he also keeps the thread away from them until he is done: SlotChange. The driver
// gets them in the same way when it wants its buffers back, and has them until ReturnSlots.
//
// The application's function for images runs within a turn, and may itself wait for the call that waits here.
// So each wait has an end, and what hasn't been converted by then is told as lost. The capture thread may ask
// for all this, too, and doesn't wait for itself.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

// For the application's function: ten seconds in all for a call. Drivers wait less long for their buffers.
struct TurnPatience
{
    std::chrono::milliseconds arrived{5000}, arrivedForDriver{2000}; // until the last image is converted
    std::chrono::milliseconds inHand{5000};                          // then, for the present one alone
    // The driver tells the end of a capture that takes one image a little before it hands that over.
    std::chrono::milliseconds onItsWay{100};
};

class CaptureTurns
{
public:
    // What the turns ask of the camera, on any thread. They hold their lock when they ask for an image that
    // is on its way, or wake the thread.
    struct Camera
    {
        virtual void AwaitTransfers() = 0; // until the driver has something, or WakeCaptureThread
        virtual void WakeCaptureThread() = 0;
        virtual bool IsGone() = 0;
        virtual bool IsImageOnItsWay() const = 0; // the capture has ended, its only image comes in a moment
        virtual bool HasWaitingImages() const = 0;
        virtual void LoseWaitingImages() = 0; // nobody else uses the slots

    protected:
        ~Camera() = default;
    };

    explicit CaptureTurns(Camera& camera, const TurnPatience& patience = {})
        : m_camera(camera), m_patience(patience)
    {
    }

    // ---- For the capture thread alone
    bool Begin(); // sleeps until there is something to do; false: look whether to end, and begin again
    void End();
    void Forget(); // it has ended, or never returns from its image
    bool MustLeave() const { return m_isLent || m_access == Access::Closed; } // after the present image
    // Then it waits for no request to the driver, which may need them for just that.
    bool AreSlotsWanted() const { return m_access != Access::Open; }

    // ---- For everybody
    void Wake() { m_camera.WakeCaptureThread(); }                                   // for a turn
    bool IsCaptureThread() const { return m_thread == std::this_thread::get_id(); } // during a turn
    bool IsStuck() const; // with an image: somebody wants the slots, and has waited for them in vain
    // Ends early when the camera is gone: its removal waits for the calls that use it.
    void AwaitArrived();
    void AwaitArrivedOfGoneCamera(); // for the removal: what the library holds of it

    // ---- For the driver
    void LendSlots();   // throws kMultiplexerBusy when the capture thread stays: ask again
    void ReturnSlots(); // does nothing unless the driver has them

    // While one of these lives, the capture thread keeps away from the slots. False: they can't be had,
    // because the camera is gone, or the capture thread itself asks while others wait for it. Throws
    // kMultiplexerBusy when the thread stays. May be nested.
    class SlotChange
    {
    public:
        explicit SlotChange(CaptureTurns& turns);
        ~SlotChange();
        SlotChange(const SlotChange&) = delete;
        explicit operator bool() const { return m_lock.owns_lock(); }

    private:
        friend CaptureTurns;
        SlotChange(CaptureTurns& turns, std::chrono::milliseconds untilArrived);

        CaptureTurns& m_turns;
        std::unique_lock<std::recursive_mutex> m_lock;
        bool m_isInner = false;
    };

private:
    using Clock = std::chrono::steady_clock;
    using Lock = std::unique_lock<std::mutex>;

    enum class Access : uint8_t // of the capture thread to the slots
    {
        Open,
        Wanted, // it goes on with what has arrived
        Closed
    };
    enum class Absent : bool // what becomes of a wait when the camera is gone
    {
        EndsIt,
        IsKnown
    };

    bool IsInTurn() const { return m_thread != std::thread::id(); }
    void Close(Clock::duration untilArrived);
    void Open();
    bool CloseIfLent();
    void Lose();
    void WakeIfMissed();
    bool AwaitArrived(Lock& lock, Clock::duration patience, Absent camera);
    bool AwaitNextTurn(Lock& lock, Clock::time_point end, Absent camera);
    bool AwaitChange(Lock& lock, Clock::time_point end, Absent camera, auto isOver);

    Camera& m_camera;
    const TurnPatience m_patience;

    std::recursive_mutex m_change; // held by who changes the slots, before the next
    mutable std::mutex m_mutex;    // of all that follows; what is atomic may be read without
    std::condition_variable m_changed;
    std::atomic<Access> m_access{Access::Open};
    std::atomic<bool> m_isLent = false;      // the driver has the slots: no turn begins
    std::atomic<std::thread::id> m_thread{}; // during a turn
    bool m_hasThread = false;
    uint64_t m_turn = 0;          // the last that has begun
    uint64_t m_slowTurn = 0;      // somebody has waited for its end in vain
    bool m_hasMissedCall = false; // the thread was woken while it had to keep away
};
