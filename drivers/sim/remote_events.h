// The events that the library registered with a driver: eventfds of the same process, borrowed until they are
// taken back. No duplicates are kept: with 127 cameras they would exceed the usual limit of open files.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <map>
#include <mutex>

namespace sim {

class RemoteEvents
{
public:
    NtStatus Register(const RemoteEventDescriptor& event);
    NtStatus Unregister(const RemoteEventDescriptor& event);
    bool Has(uint32_t identifier) const;
    void Signal(uint32_t identifier);
    bool Take(uint32_t identifier); // whether it was set; resets it

private:
    mutable std::mutex m_mutex;
    std::map<uint32_t, int> m_handles;
};

}
