#include "devicedriver/multicast/listeners.h"

#include "base/errors.h"
#include "devicedriver/multicast/protocol.h"

#include <chrono>
#include <utility>

namespace multicast {
namespace {

constexpr uint32_t kReceiveTimeoutMs = 500;
constexpr size_t kMessageBuffers = 2, kMessageSize = 500, kStreamPacketSize = 2048;

// After the socket has run empty. Without it two threads would wake up for nearly every datagram.
constexpr std::chrono::microseconds kTimeToGather{100};

// The first failure of a row of steps.
template <class... Steps>
NtStatus InTurn(Steps... steps)
{
    NtStatus status = kStatusSuccess;
    (void)((status = steps()) || ...);
    return status;
}

}

ChannelListener::ChannelListener(size_t datagrams, size_t datagramSize)
    : m_pool(std::make_shared<DatagramPool>(datagrams, datagramSize))
{
}

NtStatus ChannelListener::Start(Handler handler)
{
    if (m_thread.joinable() || !socket.IsOpen())
        return kStatusFailed;
    m_running = true;
    m_thread = std::thread([this, handler = std::move(handler)] { Run(handler); });
    return kStatusSuccess;
}

void ChannelListener::Run(const Handler& handler)
{
    while (m_running) {
        DatagramBatch batch = Receive();
        const bool moreWait = batch.size() == oslib::UdpSocket::kMostAtOnce;
        Guarded([&] { handler(std::move(batch)); }); // else the image is told incomplete
        if (!moreWait)
            std::this_thread::sleep_for(kTimeToGather);
    }
}

// Nothing after a time-out or a failure.
DatagramBatch ChannelListener::Receive()
{
    DatagramBatch free = m_pool->Take(oslib::UdpSocket::kMostAtOnce);
    oslib::Datagram* room[oslib::UdpSocket::kMostAtOnce];
    size_t count = 0;
    for (oslib::Datagram& datagram : free)
        room[count++] = &datagram;
    socket.Receive({room, count}, &count);
    return free.TakeFirst(count);
}

void ChannelListener::RequestStop()
{
    m_running = false;
    m_pool->Close();
    socket.EndReceiving();
}

void ChannelListener::Stop()
{
    RequestStop();
    if (m_thread.joinable())
        m_thread.join();
    socket.Close();
}

CListeningInterface::CListeningInterface(const platform::Adapter& adapter, DatagramSink& sink)
    : m_adapter(adapter),
      m_sink(sink),
      m_messages(kMessageBuffers, kMessageSize),
      m_stream(kQueueLength, kStreamPacketSize)
{
}

NtStatus CListeningInterface::Open()
{
    return InTurn([&] { return OpenStream(); }, [&] { return OpenMessages(); });
}

// A socket bound to the adapter's address would get no broadcasts; bound to the adapter it gets them.
NtStatus CListeningInterface::OpenMessages()
{
    oslib::UdpSocket& socket = m_messages.socket;
    return InTurn([&] { return socket.Open(); }, [&] { return socket.SetReuseAddress(true); },
                  [&] { return socket.SetBroadcast(true); },
                  [&] { return socket.SetReceiveTimeout(kReceiveTimeoutMs); },
                  [&] { return socket.BindToDevice(m_adapter.name); },
                  [&] {
                      return socket.Bind({0, kMessagePort});
                  });
}

NtStatus CListeningInterface::OpenStream()
{
    constexpr uint32_t wanted = 1 << 20, needed = 1 << 18;
    oslib::UdpSocket& socket = m_stream.socket;
    const auto enlargeBuffer = [&] {
        uint32_t size = 0;
        socket.GetReceiveBufferSize(&size);
        if (size < wanted)
            socket.SetReceiveBufferSize(wanted);
        socket.GetReceiveBufferSize(&size);
        return size < needed ? socket.SetReceiveBufferSize(needed) : kStatusSuccess;
    };
    return InTurn([&] { return socket.Open(); }, [&] { return socket.SetReuseAddress(true); },
                  [&] { return socket.SetReceiveTimeout(kReceiveTimeoutMs); }, enlargeBuffer,
                  [&] { return socket.BindToDevice(m_adapter.name); },
                  [&] {
                      return socket.Bind({0, kStreamPort});
                  });
}

NtStatus CListeningInterface::Start()
{
    const auto onStream = [this](DatagramBatch batch) { m_sink.OnStream(std::move(batch)); };
    const auto onMessages = [this](DatagramBatch batch) {
        for (const oslib::Datagram& datagram : batch)
            m_sink.OnMessage(datagram, m_adapter);
    };
    return InTurn([&] { return m_stream.Start(onStream); }, [&] { return m_messages.Start(onMessages); });
}

void CListeningInterface::RequestStop()
{
    m_stream.RequestStop();
    m_messages.RequestStop();
}

void CListeningInterface::Stop()
{
    m_stream.Stop();
    m_messages.Stop();
}

bool CListeningInterface::IsInSubnet(uint32_t address) const
{
    return (m_adapter.address & m_adapter.netmask) == (address & m_adapter.netmask);
}

void CListeningInterface::JoinGroup(uint32_t group, uint32_t cameraAddress)
{
    if (IsInSubnet(cameraAddress) && m_groupUsers[group]++ == 0)
        m_groups.Join(group, m_adapter.address);
}

void CListeningInterface::LeaveGroup(uint32_t group, uint32_t cameraAddress)
{
    const auto users = m_groupUsers.find(group);
    if (!IsInSubnet(cameraAddress) || users == m_groupUsers.end() || --users->second > 0)
        return;
    m_groupUsers.erase(users);
    m_groups.Leave(group, m_adapter.address);
}

}
