#include "core/library.h"

#include "device/device.h"
#include "platform/system.h"

#include <array>
#include <bitset>

namespace {

constexpr uint32_t kNoHandle = UINT32_MAX;

thread_local uint32_t currentHandle = kNoHandle;
thread_local std::bitset<CLibrary::kMaxHandle + 1> heldBusy; // a thread's own marks don't stop it

// How often a thread has locked each camera: exported functions call others.
thread_local std::array<uint8_t, CLibrary::kMaxHandle + 1> lockDepth{};

void OnLocked(uint32_t handle)
{
    ++lockDepth[handle];
    currentHandle = handle;
}

}

int CLibrary::CheckCameraHandle(uint32_t handle) const
{
    return handle >= 1 && handle <= kMaxHandle && m_slots[handle].isOpen ? 0 : 1;
}

std::shared_ptr<CDevice> CLibrary::LockDevice(uint32_t handle)
{
    Slot& slot = m_slots[handle];
    slot.mutex.lock();
    while (slot.busy > 0 && !heldBusy[handle] && lockDepth[handle] == 0) {
        slot.mutex.unlock();
        platform::SleepMs(1);
        slot.mutex.lock();
    }
    OnLocked(handle);
    return slot.device;
}

bool CLibrary::LockDeviceUnless(const std::atomic<bool>& cancelled, uint32_t handle)
{
    Slot& slot = m_slots[handle];
    ++slot.busy;
    bool locked = slot.mutex.try_lock();
    while (!locked && !cancelled) {
        platform::SleepMs(1);
        locked = slot.mutex.try_lock();
    }
    --slot.busy;
    if (locked)
        OnLocked(handle);
    return locked;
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

DeviceBusyGuard::DeviceBusyGuard(CLibrary& library, uint32_t handle) : m_library(library), m_handle(handle)
{
    ++m_library.m_slots[m_handle].busy; // before the lock, so that others give it up
    heldBusy.set(m_handle);
    m_library.m_slots[m_handle].mutex.lock();
}

DeviceBusyGuard::~DeviceBusyGuard()
{
    --m_library.m_slots[m_handle].busy;
    heldBusy.reset(m_handle);
    m_library.m_slots[m_handle].mutex.unlock();
}
