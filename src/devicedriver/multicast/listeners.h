// Receives what cameras send on one network adapter: their messages and their images.
#pragma once

#include "devicedriver/multicast/datagrams.h"
#include "oslib/group_memberships.h"
#include "oslib/nt_status.h"
#include "oslib/udp_socket.h"
#include "platform/network.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <thread>

namespace multicast {

// Where datagrams go; called on the listeners' threads.
struct DatagramSink
{
    virtual ~DatagramSink() = default;
    virtual void OnMessage(const oslib::Datagram& datagram, const platform::Adapter& adapter) = 0;
    virtual void OnStream(DatagramBatch batch) = 0;
};

class ChannelListener
{
public:
    using Handler = std::function<void(DatagramBatch)>;

    ChannelListener(size_t datagrams, size_t datagramSize);
    ~ChannelListener() { Stop(); }

    NtStatus Start(Handler handler);
    void RequestStop();
    void Stop(); // waits for the thread

    oslib::UdpSocket socket;

private:
    void Run(const Handler& handler);
    DatagramBatch Receive();

    const std::shared_ptr<DatagramPool> m_pool;
    std::atomic<bool> m_running{false};
    std::thread m_thread;
};

class CListeningInterface
{
public:
    CListeningInterface(const platform::Adapter& adapter, DatagramSink& sink);

    NtStatus Open();
    NtStatus Start();
    void RequestStop();
    void Stop();

    // Of the stream channel, once for all cameras that use the group here. Nothing happens when the camera is
    // not on this adapter's network.
    void JoinGroup(uint32_t group, uint32_t cameraAddress);
    void LeaveGroup(uint32_t group, uint32_t cameraAddress);

private:
    NtStatus OpenMessages();
    NtStatus OpenStream();
    bool IsInSubnet(uint32_t address) const;

    const platform::Adapter m_adapter;
    DatagramSink& m_sink;
    ChannelListener m_messages, m_stream;
    oslib::GroupMemberships m_groups;
    std::map<uint32_t, uint32_t> m_groupUsers; // by group
};

}
