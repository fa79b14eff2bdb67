/*
 * Wraps one IPv4 UDP socket, whose number is -1 while closed, and turns the system's answers into
 * NtStatus. The named options all go through SetOption or GetOption, which check for an open
 * socket and read errno at once. Receive lends the system one Envelope for each datagram, takes a
 * batch with a single call and then copies sender, size and packet information into the caller's
 * Datagrams; the bytes themselves land straight in their buffers.
 */
#include "oslib/udp_socket.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

namespace oslib {
namespace {

NtStatus LastError()
{
    // An expired SO_RCVTIMEO shows as EAGAIN, so a time-out needs no test of its own.
    return errno == EAGAIN || errno == EWOULDBLOCK ? kStatusTimeout : kStatusFailed;
}

sockaddr_in AddressOf(Endpoint endpoint)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // Only the port changes its byte order: the address is in network order already.
    address.sin_port = htons(endpoint.port);
    address.sin_addr.s_addr = endpoint.address;
    return address;
}

// What the system needs for one datagram besides its buffer.
struct Envelope
{
    // MessageFor hands out pointers to these members, so an Envelope must stay where it is until
    // its datagram has been described.
    iovec data;
    sockaddr_in source;
    // Aligned since the system's headers are read in place; there is room for one in_pktinfo.
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in_pktinfo))];

    msghdr MessageFor(const Datagram& datagram)
    {
        data = {datagram.buffer.data(), datagram.buffer.size()};
        return {.msg_name = &source,
                .msg_namelen = sizeof source,
                .msg_iov = &data,
                .msg_iovlen = 1,
                .msg_control = control,
                .msg_controllen = sizeof control,
                .msg_flags = 0};
    }
};

// Where the datagram was sent to, and over which adapter it came.
void ReadPacketInfo(msghdr& message, Datagram& datagram)
{
    for (cmsghdr* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
        // Without SetPacketInfo no such part comes, and both fields keep what they held.
        if (part->cmsg_level != IPPROTO_IP || part->cmsg_type != IP_PKTINFO)
            continue;
        in_pktinfo info;
        std::memcpy(&info, CMSG_DATA(part), sizeof info);
        datagram.destination = info.ipi_addr.s_addr;
        datagram.interfaceIndex = info.ipi_ifindex;
    }
}

void Describe(mmsghdr& message, const sockaddr_in& source, Datagram& datagram)
{
    const bool hasSource = message.msg_hdr.msg_namelen == sizeof source; // not after EndReceiving
    // 1500 bytes for a buffer of 1000 give 0, not the first 1000.
    datagram.size = message.msg_hdr.msg_flags & MSG_TRUNC ? 0 : message.msg_len;
    datagram.source = hasSource ? Endpoint{source.sin_addr.s_addr, ntohs(source.sin_port)} : Endpoint{};
    if (hasSource)
        ReadPacketInfo(message.msg_hdr, datagram);
}

}

UdpSocket::~UdpSocket()
{
    Close();
}

NtStatus UdpSocket::Open()
{
    if (IsOpen())
        return kStatusBusy;
    const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP);
    if (opened < 0)
        return kStatusNoResource;
    m_socket = opened;
    return kStatusSuccess;
}

NtStatus UdpSocket::Close()
{
    // The exchange hands the number to one caller alone, so two that close at once can't close it
    // twice.
    const int closed = m_socket.exchange(-1);
    if (closed < 0)
        return kStatusInvalidParameter;
    shutdown(closed, SHUT_RDWR); // ends a receive of another thread
    close(closed);
    return kStatusSuccess;
}

NtStatus UdpSocket::Bind(Endpoint local)
{
    if (!IsOpen())
        return kStatusInvalidParameter;
    const sockaddr_in address = AddressOf(local);
    const int result = ::bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    return result == 0 ? kStatusSuccess : LastError();
}

NtStatus UdpSocket::SetOption(int level, int option, const void* value, uint32_t size)
{
    if (!IsOpen())
        return kStatusInvalidParameter;
    return setsockopt(m_socket, level, option, value, size) == 0 ? kStatusSuccess : LastError();
}

NtStatus UdpSocket::GetOption(int level, int option, void* value, uint32_t* size) const
{
    if (!IsOpen())
        return kStatusInvalidParameter;
    return getsockopt(m_socket, level, option, value, size) == 0 ? kStatusSuccess : LastError();
}

NtStatus UdpSocket::BindToDevice(const std::string& adapter)
{
    // The terminating zero is counted in.
    return SetOption(SOL_SOCKET, SO_BINDTODEVICE, adapter.c_str(), adapter.size() + 1);
}

NtStatus UdpSocket::SetReuseAddress(bool on)
{
    const int value = on;
    return SetOption(SOL_SOCKET, SO_REUSEADDR, &value, sizeof value);
}

NtStatus UdpSocket::SetBroadcast(bool on)
{
    const int value = on;
    return SetOption(SOL_SOCKET, SO_BROADCAST, &value, sizeof value);
}

NtStatus UdpSocket::SetPacketInfo(bool on)
{
    const int value = on;
    return SetOption(IPPROTO_IP, IP_PKTINFO, &value, sizeof value);
}

NtStatus UdpSocket::SetReceiveTimeout(uint32_t ms)
{
    // 1500 ms become 1 s and 500000 microseconds; 0 waits without limit.
    const timeval time{ms / 1000, ms % 1000 * 1000};
    return SetOption(SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
}

NtStatus UdpSocket::SetReceiveBufferSize(uint32_t bytes)
{
    const int value = static_cast<int>(bytes);
    // Linux doubles the value for its own bookkeeping, so GetReceiveBufferSize reads back another
    // number.
    return SetOption(SOL_SOCKET, SO_RCVBUF, &value, sizeof value);
}

NtStatus UdpSocket::GetReceiveBufferSize(uint32_t* bytes)
{
    *bytes = 0;
    uint32_t size = sizeof *bytes;
    return GetOption(SOL_SOCKET, SO_RCVBUF, bytes, &size);
}

NtStatus UdpSocket::JoinGroup(uint32_t group, uint32_t adapterAddress)
{
    const ip_mreq membership{{group}, {adapterAddress}};
    // A full socket and one that is a member already both give kStatusFailed, upon which
    // GroupMemberships turns to its next socket.
    return SetOption(IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership);
}

NtStatus UdpSocket::LeaveGroup(uint32_t group, uint32_t adapterAddress)
{
    const ip_mreq membership{{group}, {adapterAddress}};
    return SetOption(IPPROTO_IP, IP_DROP_MEMBERSHIP, &membership, sizeof membership);
}

NtStatus UdpSocket::Receive(std::span<Datagram* const> datagrams, size_t* received)
{
    *received = 0;
    if (!IsOpen())
        return kStatusInvalidParameter;
    Envelope envelopes[kMostAtOnce];
    mmsghdr messages[kMostAtOnce];
    // Datagrams beyond the 64th stay untouched.
    const size_t room = std::min(datagrams.size(), kMostAtOnce);
    for (size_t i = 0; i < room; ++i)
        messages[i] = {envelopes[i].MessageFor(*datagrams[i]), 0};

    // Blocks for the first datagram only; the receive time-out applies to that wait.
    const int count = recvmmsg(m_socket, messages, room, MSG_WAITFORONE, nullptr);
    if (count < 0)
        return LastError();
    for (int i = 0; i < count; ++i)
        Describe(messages[i], envelopes[i].source, *datagrams[i]);
    *received = count;
    return kStatusSuccess;
}

void UdpSocket::EndReceiving()
{
    // The number stays valid, unlike after Close; a receive then returns at once, with size 0 and
    // no source.
    shutdown(m_socket, SHUT_RD); // complains that nothing is connected, but does it
}

}
