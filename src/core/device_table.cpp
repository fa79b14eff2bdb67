#include "core/library.h"

#include "device/capture/engine.h"
#include "device/device.h"

#include <chrono>

int CLibrary::CheckCameraHandle(uint32_t handle) const
{
    return handle >= 1 && handle <= kMaxHandle && m_slots[handle].isOpen ? 0 : 1;
}

std::shared_ptr<CDevice> CLibrary::LockDevice(uint32_t handle)
{
    LockHandle(handle);
    return m_devices[handle];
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
    const auto start = HurriedCalls::Clock::now();
    bool hasReturned = device.capture.imageCallback.AwaitReturn(kSlice);
    while (!hasReturned && !cancelled && HurriedCalls::HasPatience(start))
        hasReturned = device.capture.imageCallback.AwaitReturn(kSlice);
    HurriedCalls::LosePatience(start);
    return hasReturned;
}

std::shared_ptr<CDevice> CLibrary::GetDevice(uint32_t handle)
{
    std::lock_guard lock(m_devicesMutex);
    return handle <= kMaxHandle ? m_devices[handle] : nullptr;
}

void CLibrary::SetDevice(uint32_t handle, std::shared_ptr<CDevice> device)
{
    m_slots[handle].isOpen = device != nullptr;
    std::lock_guard lock(m_devicesMutex);
    m_devices[handle].swap(device); // the old one ends after the lock
}

uint32_t CLibrary::AssignHandle(std::shared_ptr<CDevice> device)
{
    std::lock_guard assign(m_assignMutex);
    for (uint32_t handle = 1; handle <= kMaxHandle; ++handle) {
        if (m_slots[handle].isOpen)
            continue;
        LockHandle(handle); // a call with a stale handle may be looking
        SetDevice(handle, std::move(device));
        return handle;
    }
    return 0;
}
