// The commands of vy_Multicast, and the groups that this host joins for its own cameras.
#pragma once

#include <cstdint>

namespace multicast {

// The id is a camera handle, or a device identifier with bit 0x8000. Answers an internal return code.
int32_t MulticastCommand(uint32_t id, uint32_t command, void* parameter, uint32_t size);

// A network camera that streams to a group has been opened, or is about to be closed. Nothing depends on the
// results: the camera also works alone.
void JoinGroupOfCamera(uint32_t handle);
void LeaveGroupOfCamera(uint32_t handle);

}
