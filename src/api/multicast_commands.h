// The commands of vy_Multicast, and the groups that this host joins for its own cameras.
#pragma once

#include <cstdint>

namespace multicast {

// The id is a camera handle, or a device identifier with bit 0x8000. Answers an internal return code.
int32_t MulticastCommand(uint32_t id, uint32_t command, void* parameter, uint32_t size);

// This host is in the group of each open camera that streams to one: after a camera has been opened, after
// any may have been told another group, and after one has been closed. Nothing depends on the results: a
// camera also works alone.
void FollowGroupOfCamera(uint32_t handle);
void FollowGroups();
void LeaveGroupOfCamera(uint32_t handle);

}
