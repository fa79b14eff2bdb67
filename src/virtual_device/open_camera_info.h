// What the library asks an open camera of the SDK for in place of memories and registers of its board.
// deviceId is the library's own. Nothing here throws.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>

namespace virtual_device::zent {

int ReadZentRevisionInfo(uint32_t deviceId, VY_REVISION_INFO* record); // an internal return code
uint32_t GetZentLinkSpeed(uint32_t deviceId);                          // Mbit/s; 0: unknown
int64_t GetZentPersistentMemorySize(uint32_t deviceId);

}
