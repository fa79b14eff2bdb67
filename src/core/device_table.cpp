#include "core/library.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "platform/system.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>

namespace {

constexpr uint32_t kNoHandle = UINT32_MAX;

using Clock = std::chrono::steady_clock;

thread_local uint32_t currentHandle = kNoHandle;
thread_local std::optional<Clock::duration> patience; // of HurriedCalls; none: without end

// How often a thread has locked each camera: exported functions call others.
thread_local std::array<uint8_t, CLibrary::kMaxHandle + 1> lockDepth{};

void OnLocked(uint32_t handle)
{
    ++lockDepth[handle];
    currentHandle = handle;
}

bool HasPatience(Clock::time_point since)
{
    return !patience || Clock::now() - since < *patience;
}

void LosePatience(Clock::time_point since)
{
    if (patience)
        patience = std::max(*patience - (Clock::now() - since), Clock::duration::zero());
}

void Lock(oslib::FairMutex& mutex)
{
    if (!patience) {
        mutex.lock();
        return;
    }
    const auto start = Clock::now();
    const bool isLocked = mutex.try_lock_for(*patience);
    LosePatience(start);
    if (!isLocked)
        throw VYIErrorException(kMultiplexerBusy);
}

}

int CLibrary::CheckCameraHandle(uint32_t handle) const
{
    return handle >= 1 && handle <= kMaxHandle && m_slots[handle].isOpen ? 0 : 1;
}

std::shared_ptr<CDevice> CLibrary::LockDevice(uint32_t handle)
{
    Slot& slot = m_slots[handle];
    Lock(slot.mutex);
    while (slot.busy > 0 && lockDepth[handle] == 0) {
        slot.mutex.unlock();
        platform::SleepMs(1);
        Lock(slot.mutex);
    }
    OnLocked(handle);
    return slot.device;
}

bool CLibrary::InterruptAndLockDevice(uint32_t handle, const std::atomic<bool>& cancelled)
{
    Slot& slot = m_slots[handle];
    const auto start = Clock::now();
    ++slot.busy;
    bool locked = slot.mutex.try_lock();
    while (!locked && !cancelled && HasPatience(start)) {
        platform::SleepMs(1);
        locked = slot.mutex.try_lock();
    }
    --slot.busy;
    LosePatience(start);
    if (locked)
        OnLocked(handle);
    return locked;
}

bool CLibrary::LockDeviceToClose(uint32_t handle, const std::atomic<bool>& cancelled)
{
    std::shared_ptr<CDevice> device = GetDevice(handle);
    if (!device)
        return InterruptAndLockDevice(handle, cancelled);
    device->capture.imageCallback.Pause();
    const bool locked = AwaitCallback(*device, cancelled) && InterruptAndLockDevice(handle, cancelled);
    if (!locked)
        device->capture.imageCallback.Resume();
    return locked;
}

bool CLibrary::AwaitCallback(CDevice& device, const std::atomic<bool>& cancelled)
{
    constexpr std::chrono::milliseconds kSlice{20};
    const auto start = Clock::now();
    bool hasReturned = device.capture.imageCallback.AwaitReturn(kSlice);
    while (!hasReturned && !cancelled && HasPatience(start))
        hasReturned = device.capture.imageCallback.AwaitReturn(kSlice);
    LosePatience(start);
    return hasReturned;
}

void CLibrary::UnlockDevice(uint32_t handle)
{
    if (--lockDepth[handle] == 0)
        currentHandle = kNoHandle;
    m_slots[handle].mutex.unlock();
}

std::shared_ptr<CDevice> CLibrary::GetDevice(uint32_t handle)
{
    std::lock_guard lock(m_devicesMutex);
    return handle <= kMaxHandle ? m_slots[handle].device : nullptr;
}

bool CLibrary::IsCurrentHandleBusy() const
{
    return currentHandle != kNoHandle && m_slots[currentHandle].busy > 0;
}

void CLibrary::SetDevice(uint32_t handle, std::shared_ptr<CDevice> device)
{
    Slot& slot = m_slots[handle];
    slot.isOpen = device != nullptr;
    std::lock_guard lock(m_devicesMutex);
    slot.device.swap(device); // the old one ends after the lock
}

uint32_t CLibrary::AssignHandle(std::shared_ptr<CDevice> device)
{
    std::lock_guard assign(m_assignMutex);
    for (uint32_t handle = 1; handle <= kMaxHandle; ++handle) {
        if (m_slots[handle].isOpen)
            continue;
        std::lock_guard lock(m_slots[handle].mutex); // a call with a stale handle may be looking
        SetDevice(handle, std::move(device));
        return handle;
    }
    return 0;
}

HurriedCalls::HurriedCalls()
{
    patience = std::chrono::milliseconds(500);
}

HurriedCalls::~HurriedCalls()
{
    patience.reset();
}
