/*
 * Tries each socket in turn until one takes the membership, and opens a further one when all
 * refuse. Leaving asks them likewise, since nothing records which socket holds a pair.
 */
#include "oslib/group_memberships.h"

namespace oslib {

NtStatus GroupMemberships::Join(uint32_t group, uint32_t adapterAddress)
{
    for (UdpSocket& socket : m_sockets) {
        if (socket.JoinGroup(group, adapterAddress) == kStatusSuccess)
            return kStatusSuccess;
    }
    UdpSocket& further = m_sockets.emplace_back();
    NtStatus status = further.Open();
    if (status == kStatusSuccess)
        status = further.JoinGroup(group, adapterAddress);
    // A socket that couldn't open or join doesn't stay in the list.
    if (status != kStatusSuccess)
        m_sockets.pop_back();
    return status;
}

NtStatus GroupMemberships::Leave(uint32_t group, uint32_t adapterAddress)
{
    for (UdpSocket& socket : m_sockets) {
        if (socket.LeaveGroup(group, adapterAddress) == kStatusSuccess)
            return kStatusSuccess;
    }
    return kStatusFailed;
}

}
