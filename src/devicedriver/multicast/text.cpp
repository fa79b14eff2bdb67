/*
 * Writes datagram headers, adapters, camera and image descriptions and engine counts as short
 * strings, with one overload of ToText for each type. Each builds its text from its argument alone
 * and keeps no state.
 */
#include "devicedriver/multicast/text.h"

#include <cstdio>
#include <cstring>
#include <sstream>

namespace multicast {

std::string ToText(const oslib::Datagram& datagram)
{
    std::ostringstream text;
    text << "EthPackage { Src=" << platform::FormatAddress(datagram.source.address)
         << " , Dst=" << platform::FormatAddress(datagram.destination) << " , Size=" << datagram.size << " }";
    return text.str();
}

std::string ToText(const platform::Adapter& adapter)
{
    return "CEthAdapter( " + adapter.name + " (" + std::to_string(adapter.index) + ") , " +
           platform::FormatAddress(adapter.address) + " , " + platform::FormatAddress(adapter.netmask) + " )";
}

std::string ToText(const DeviceInfo& info)
{
    // 17 characters and the closing zero, 18 bytes; snprintf cuts off what doesn't fit.
    char mac[sizeof "00:00:00:00:00:00"];
    const uint8_t* const m = info.hostMac;
    std::snprintf(mac, sizeof mac, "%02x:%02x:%02x:%02x:%02x:%02x", m[0], m[1], m[2], m[3], m[4], m[5]);
    std::ostringstream text;
    // strnlen stops at the end of the field, since a serial number may fill it without a closing
    // zero. Type and id appear as characters, so that 0x41 shows as A.
    text << "DeviceInfo() { abySerialNumbe="
         << std::string(info.serial, strnlen(info.serial, sizeof info.serial))
         << " , byDeviceType=" << static_cast<char>(info.deviceType)
         << " , byDeviceId=" << static_cast<char>(info.deviceId) << " , wSensorId=" << info.sensorId
         << " , macPairedHost=" << mac << " , ipPairedHostIp=" << platform::FormatAddress(info.hostAddress)
         << " , }";
    return text.str();
}

std::string ToText(const ImageInfo& info)
{
    std::ostringstream text;
    text << "ImageInfo() { u32Width_Px=" << info.width << " , u32Height_Px=" << info.height
         << " , u32PitchByte=" << info.pitch << " , u64Pixeltype=" << info.pixelType << " , }";
    return text.str();
}

std::string ToText(const devicedriver::VirtualCaptureEngine& engine)
{
    std::ostringstream text;
    // finished is a fixed 0, not a count asked of the engine.
    text << "PMCCapEngStatus: { free=" << engine.FreeCount()
         << " , finished=0 , ready=" << engine.ReadyCount() << " }\n";
    return text.str();
}

}
