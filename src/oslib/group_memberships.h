// Makes this machine a member of multicast groups. Their datagrams then reach every socket on their port.
#pragma once

#include "oslib/udp_socket.h"

#include <list>

namespace oslib {

// The system allows a socket only some memberships, usually 20: so there are as many sockets as it takes.
class GroupMemberships
{
public:
    NtStatus Join(uint32_t group, uint32_t adapterAddress); // once for each pair
    NtStatus Leave(uint32_t group, uint32_t adapterAddress);

private:
    std::list<UdpSocket> m_sockets;
};

}
