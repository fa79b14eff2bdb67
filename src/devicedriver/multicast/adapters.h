// Everything that listens on this machine's network adapters, and the groups they have joined.
#pragma once

#include "devicedriver/multicast/listeners.h"
#include "oslib/nt_status.h"
#include "platform/network.h"

#include <cstdint>
#include <map>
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

    // Each group is joined once for all who want it, where the first camera's network is.
    NtStatus JoinGroup(uint32_t group, uint32_t cameraAddress);
    NtStatus LeaveGroup(uint32_t group, uint32_t cameraAddress);

private:
    DatagramSink& m_sink;
    std::vector<std::unique_ptr<CListeningInterface>> m_interfaces;
    std::atomic<bool> m_started{false};

    std::mutex m_groupMutex; // of the next two
    bool m_takesGroups = false;
    std::map<uint32_t, uint32_t> m_users; // by group
};

}
