// UDP sockets as the multicast receiver needs them.
#pragma once

#include "oslib/nt_status.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace oslib {

// Addresses are kept as they travel (see platform/network.h), ports as numbers.
struct Endpoint
{
    uint32_t address = 0;
    uint16_t port = 0;
};

struct Datagram
{
    std::span<uint8_t> buffer;
    uint32_t size = 0; // 0 also for one that was too long for the buffer
    Endpoint source;
    uint32_t destination = 0; // this and the next only with SetPacketInfo
    uint32_t interfaceIndex = 0;

    std::span<const uint8_t> Bytes() const { return buffer.first(size); }
};

// Answers kStatusInvalidParameter while closed, kStatusTimeout when the receive time-out has passed.
class UdpSocket
{
public:
    UdpSocket() = default;
    ~UdpSocket();
    UdpSocket(const UdpSocket&) = delete;

    NtStatus Open(); // kStatusBusy: it is open already
    NtStatus Close();
    bool IsOpen() const { return m_socket >= 0; }

    NtStatus Bind(Endpoint local);
    NtStatus BindToDevice(const std::string& adapter); // takes only what arrives there, broadcasts too
    NtStatus SetReuseAddress(bool on);
    NtStatus SetBroadcast(bool on);
    NtStatus SetPacketInfo(bool on); // the receiver does without: it has sockets for each adapter
    NtStatus SetReceiveTimeout(uint32_t ms);
    NtStatus SetReceiveBufferSize(uint32_t bytes);
    NtStatus GetReceiveBufferSize(uint32_t* bytes);
    NtStatus JoinGroup(uint32_t group, uint32_t adapterAddress);
    NtStatus LeaveGroup(uint32_t group, uint32_t adapterAddress);

    // Waits for one datagram, and takes with it those that are there already.
    static constexpr size_t kMostAtOnce = 64;
    NtStatus Receive(std::span<Datagram* const> datagrams, size_t* received);
    void EndReceiving(); // nobody waits any more, now or later

    // Any option, by the system's numbers. GetOption takes the room in `size` and leaves there what it used.
    NtStatus SetOption(int level, int option, const void* value, uint32_t size);
    NtStatus GetOption(int level, int option, void* value, uint32_t* size) const;

private:
    std::atomic<int> m_socket = -1;
};

}
