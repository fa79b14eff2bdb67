// Everything that listens on this machine's network adapters, and the groups they have joined.
#pragma once

#include "devicedriver/multicast/listeners.h"
#include "oslib/nt_status.h"
#include "platform/network.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace multicast {

// One listening interface for each adapter that has an address. Starting takes the adapters as they are now.
class Listeners
{
public:
    explicit Listeners(DatagramSink& sink) : m_sink(sink) {}
    ~Listeners() { Stop(); }

    NtStatus Start(std::span<const platform::Adapter> adapters); // undone when one of them fails
    void Stop();
    bool IsStarted() const { return m_started; }

    // Where the camera's network is. A camera that is in none of them can't be heard, which is no failure.
    NtStatus JoinGroup(uint32_t group, uint32_t cameraAddress);
    NtStatus LeaveGroup(uint32_t group, uint32_t cameraAddress);

private:
    DatagramSink& m_sink;
    std::vector<std::unique_ptr<CListeningInterface>> m_interfaces;
    std::atomic<bool> m_started{false};

    std::mutex m_groupMutex; // of all groups
    bool m_takesGroups = false;
};

}
