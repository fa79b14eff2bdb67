// What the receiver works on, in words: for calling from a debugger. The library itself doesn't.
#pragma once

#include "devicedriver/multicast/datagrams.h"
#include "devicedriver/multicast/protocol.h"
#include "devicedriver/user_space/capture_engine.h"
#include "platform/network.h"

#include <string>

namespace multicast {

std::string ToText(const oslib::Datagram& datagram);
std::string ToText(const platform::Adapter& adapter);
std::string ToText(const DeviceInfo& info);
std::string ToText(const ImageInfo& info);
std::string ToText(const devicedriver::VirtualCaptureEngine& engine);

}
