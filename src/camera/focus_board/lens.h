// The liquid lens of a focus board, which the camera's firmware drives.
#pragma once

#include "camera/focus_board/lens_model.h"
#include "link/driver_base.h"
#include "oslib/timer_thread.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

namespace focus {

struct LiquidLensParameters
{
    static constexpr uint32_t kSetFocus = 1;

    uint32_t operation, focus, reserved;
};

struct LiquidLensStatus
{
    uint32_t minimum, maximum, increment;
    uint32_t focus; // where the lens is
    uint32_t reserved[2];
};

// Operations that reach the camera throw its failures.
class Lens
{
public:
    static constexpr uint16_t kUsualResponseMs = 40;

    explicit Lens(CDriverBase& device);
    ~Lens();

    const LensRange& Range() const { return m_range; }
    uint32_t Focus() const { return m_focus; } // when it was last set
    LiquidLensStatus ReadStatus();

    // Ends a movement first.
    void SetFocus(uint32_t focus);

    // The lens's own thread does it, in two steps. Another target replaces one that is not on its way yet.
    // Throws for a lens of an unknown type.
    void MoveTo(Action action, uint32_t focus);
    uint32_t Target() const { return m_target; } // of the last movement
    bool ShowsTarget(uint64_t imageTime) const;  // an image of this local file time

    std::atomic<uint16_t> responseMs = kUsualResponseMs;

private:
    struct Move
    {
        Drive drive;
        uint32_t target, settleMs;
    };

    void CarryOut();
    void Hold(uint32_t ms);
    void Send(uint32_t focus);

    CDriverBase& m_device;
    const Lens_model* const m_model; // null: of an unknown type
    LensRange m_range;
    std::atomic<uint32_t> m_focus = 0, m_target = 0;

    std::mutex m_moving; // held while the lens is on its way
    std::mutex m_moveMutex;
    std::optional<Move> m_next;
    std::atomic<bool> m_cancelled = false, m_isMoving = false;
    std::atomic<uint64_t> m_arrivedAt = 0, m_settledAt = 0; // local file times
    oslib::TimerThread m_mover;
};

}
