#include "devicedriver/multicast/adapters.h"

#include <utility>

namespace multicast {
namespace {

bool IsUsable(const platform::Adapter& adapter)
{
    constexpr uint32_t none = 0, broadcast = 0xFFFFFFFF;
    return adapter.address != none && adapter.address != broadcast && adapter.netmask != none;
}

}

NtStatus Listeners::Start(std::span<const platform::Adapter> adapters)
{
    if (m_started)
        return kStatusIoError;
    NtStatus status = kStatusSuccess;
    for (const platform::Adapter& adapter : adapters) {
        if (!IsUsable(adapter))
            continue;
        auto listening = std::make_unique<CListeningInterface>(adapter, m_sink);
        status = listening->Open();
        if (status)
            break;
        m_interfaces.push_back(std::move(listening));
    }
    for (size_t i = 0; i < m_interfaces.size() && !status; ++i)
        status = m_interfaces[i]->Start();
    if (status) {
        Stop();
        return status;
    }
    const std::lock_guard lock(m_groupMutex);
    m_takesGroups = m_started = true;
    return kStatusSuccess;
}

void Listeners::Stop()
{
    for (const auto& listening : m_interfaces) // all at once
        listening->RequestStop();
    for (const auto& listening : m_interfaces)
        listening->Stop();
    {
        const std::lock_guard lock(m_groupMutex);
        m_takesGroups = false;
    }
    m_interfaces.clear();
    m_started = false;
}

NtStatus Listeners::JoinGroup(uint32_t group, uint32_t cameraAddress)
{
    const std::lock_guard lock(m_groupMutex);
    if (!m_takesGroups)
        return kStatusBusy;
    for (const auto& listening : m_interfaces)
        listening->JoinGroup(group, cameraAddress);
    return kStatusSuccess;
}

NtStatus Listeners::LeaveGroup(uint32_t group, uint32_t cameraAddress)
{
    const std::lock_guard lock(m_groupMutex);
    if (!m_takesGroups)
        return kStatusBusy;
    for (const auto& listening : m_interfaces)
        listening->LeaveGroup(group, cameraAddress);
    return kStatusSuccess;
}

}
