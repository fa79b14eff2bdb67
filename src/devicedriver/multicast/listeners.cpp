#include "devicedriver/multicast/listeners.h"

#include "devicedriver/multicast/protocol.h"

#include <utility>

namespace multicast {
namespace {

// Time-outs let a listener notice that it shall stop.
constexpr uint32_t kReceiveTimeoutMs = 500;

// The first failure of a row of steps.
template <class... Steps>
NtStatus InTurn(Steps... steps)
{
    NtStatus status = kStatusSuccess;
    (void)((status = steps()) || ...);
    return status;
}

}

std::shared_ptr<DatagramPool> ChannelListener::MakePool(size_t datagrams, size_t datagramSize)
{
    return std::make_shared<DatagramPool>(datagrams, datagramSize);
}

NtStatus ChannelListener::Start(std::function<void(DatagramPtr)> handler)
{
    if (m_thread.joinable() || !socket.IsOpen())
        return kStatusFailed;
    m_running = true;
    m_thread = std::thread([this, handler = std::move(handler)] { Run(handler); });
    return kStatusSuccess;
}

void ChannelListener::Run(const std::function<void(DatagramPtr)>& handler)
{
    DatagramPtr datagram;
    while (m_running) {
        if (!datagram)
            datagram = m_pool->Take();
        if (!datagram)
            return;
        if (socket.Receive(datagram->buffer, &datagram->info) == kStatusSuccess)
            handler(std::move(datagram));
    }
}

void ChannelListener::RequestStop()
{
    m_running = false;
    m_pool->Close();
}

void ChannelListener::Stop()
{
    RequestStop();
    if (m_thread.joinable())
        m_thread.join();
    socket.Close();
}

CListeningInterface::CListeningInterface(const platform::Adapter& adapter, DatagramSink& sink)
    : m_adapter(adapter), m_sink(sink), m_messages(2, 500), m_stream(kQueueLength, 2048)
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
    return InTurn(
        [&] {
            return m_stream.Start([this](DatagramPtr datagram) { m_sink.OnStream(std::move(datagram)); });
        },
        [&] {
            return m_messages.Start([this](DatagramPtr datagram) { m_sink.OnMessage(*datagram, m_adapter); });
        });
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

NtStatus CListeningInterface::JoinGroup(uint32_t group, uint32_t cameraAddress)
{
    return IsInSubnet(cameraAddress) ? m_stream.socket.JoinGroup(group, m_adapter.address) : kStatusSuccess;
}

NtStatus CListeningInterface::LeaveGroup(uint32_t group, uint32_t cameraAddress)
{
    return IsInSubnet(cameraAddress) ? m_stream.socket.LeaveGroup(group, m_adapter.address) : kStatusSuccess;
}

}
