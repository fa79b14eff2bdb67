// What all open cameras share: their locks, switches that hold for all of them, logs.
#pragma once

#include "oslib/fair_mutex.h"
#include "process/log_file.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>

// The part of CLibrary (core/library.h) that cameras, displays and conversions know.
class Process
{
public:
    static constexpr uint32_t kMaxHandle = 127;

    Process(const Process&) = delete;

    // --- Locks of open cameras (camera_locks.cpp)
    // Ends waits for images, so that it gets the camera. False: it was cancelled before, or had to hurry.
    bool InterruptAndLockDevice(uint32_t handle, const std::atomic<bool>& cancelled);
    void UnlockDevice(uint32_t handle);
    // Whether somebody needs the camera that this thread has locked, because it was unplugged or came back.
    // Whoever waits for an image gives up then with kTimeout.
    bool IsCurrentHandleBusy() const;

    // --- Switches. "OpenMP" is the old name for: threads share the work on an image.
    bool IsOpenMPEnabled() const { return m_openMP; }
    int SetOpenMPEnable(uint32_t enable);
    uint32_t GetOpenMPDefaultEnable() const { return m_openMPDefault; }
    void SetConfigurationFlag(uint32_t value) { m_configurationFlag = value; }
    uint32_t GetConfigurationFlag() const { return m_configurationFlag; } // not 0: compare image checksums

    CLogFile apiLog{"VIZ2Adozez-Api.log"};
    CLogFile errorLog{"VIZ2Adozez-Error.log"};
    CLogFile boardIoLog{"VIZ2Adozez-BoardIO.log"};
    CLogFile directXLog{"VIZ2Adozez-DirectX.log"};

protected:
    struct Slot
    {
        oslib::FairMutex mutex;
        std::atomic<bool> isOpen{false};
        std::atomic<uint32_t> busy{0}; // how many want the camera at once: to close or to connect it
    };

    Process(); // reads the settings
    ~Process() = default;

    void LockHandle(uint32_t handle); // throws kMultiplexerBusy, only among HurriedCalls

    std::array<Slot, kMaxHandle + 1> m_slots; // the first is never used

private:
    void OpenLogFiles();

    std::atomic<bool> m_openMP{false};
    bool m_openMPDefault = true;
    std::atomic<uint32_t> m_configurationFlag{0};
};

Process& GetProcess(); // the library, which starts at the first call

// While the application's function for images runs, others may be waiting for its thread with a camera
// locked. So its calls give up a camera that stays busy: together they wait half a second at most.
class HurriedCalls
{
public:
    HurriedCalls();
    ~HurriedCalls();
    HurriedCalls(const HurriedCalls&) = delete;

    // Of this thread: without end outside such calls.
    using Clock = std::chrono::steady_clock;
    static bool HasPatience(Clock::time_point since);
    static void LosePatience(Clock::time_point since);
};
