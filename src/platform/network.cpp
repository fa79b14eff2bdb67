#include "platform/network.h"

#include <algorithm>
#include <arpa/inet.h>
#include <filesystem>
#include <ifaddrs.h>
#include <memory>
#include <net/if_arp.h>
#include <netpacket/packet.h>

namespace platform {
namespace {

const sockaddr_ll* LinkOf(const ifaddrs& entry)
{
    const bool isLink = entry.ifa_addr && entry.ifa_addr->sa_family == AF_PACKET;
    return isLink ? reinterpret_cast<const sockaddr_ll*>(entry.ifa_addr) : nullptr;
}

// Wireless adapters call themselves Ethernet too.
bool IsWireless(const std::string& name)
{
    std::error_code failed;
    return std::filesystem::exists("/sys/class/net/" + name + "/wireless", failed);
}

uint32_t Ipv4Of(const sockaddr* address)
{
    return address ? reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr : 0;
}

}

std::vector<Adapter> EthernetAdapters()
{
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return {};
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, freeifaddrs);

    std::vector<Adapter> adapters;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        const sockaddr_ll* link = LinkOf(*entry);
        if (!link || link->sll_hatype != ARPHRD_ETHER || IsWireless(entry->ifa_name))
            continue;
        Adapter& adapter = adapters.emplace_back(entry->ifa_name, static_cast<uint32_t>(link->sll_ifindex));
        std::copy_n(link->sll_addr, adapter.mac.size(), adapter.mac.begin());
    }
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        const auto adapter = std::ranges::find(adapters, std::string(entry->ifa_name), &Adapter::name);
        const bool isIpv4 = entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET;
        if (isIpv4 && adapter != adapters.end() && adapter->address == 0) {
            adapter->address = Ipv4Of(entry->ifa_addr);
            adapter->netmask = Ipv4Of(entry->ifa_netmask);
        }
    }
    return adapters;
}

uint32_t ParseAddress(const std::string& dotted)
{
    in_addr address{};
    return inet_pton(AF_INET, dotted.c_str(), &address) == 1 ? address.s_addr : INADDR_NONE;
}

std::string FormatAddress(uint32_t address)
{
    char text[INET_ADDRSTRLEN] = "";
    const in_addr value{address};
    inet_ntop(AF_INET, &value, text, sizeof text);
    return text;
}

}
