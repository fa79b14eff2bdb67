#include "platform/network.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <netpacket/packet.h>

namespace platform {
namespace {

const std::filesystem::path kAdapters = "/sys/class/net";

bool IsWired(const std::string& name)
{
    constexpr int kEthernet = 1;
    int type = 0;
    std::ifstream(kAdapters / name / "type") >> type;
    std::error_code failed;
    return type == kEthernet && !std::filesystem::exists(kAdapters / name / "wireless", failed);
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
        if (!entry->ifa_addr || !IsWired(entry->ifa_name))
            continue;
        auto adapter = std::find_if(adapters.begin(), adapters.end(),
                                    [&](const Adapter& known) { return known.name == entry->ifa_name; });
        if (adapter == adapters.end())
            adapter = adapters.insert(adapter, Adapter{entry->ifa_name, if_nametoindex(entry->ifa_name)});
        if (entry->ifa_addr->sa_family == AF_PACKET) {
            const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
            std::copy_n(link.sll_addr, adapter->mac.size(), adapter->mac.begin());
        } else if (entry->ifa_addr->sa_family == AF_INET && adapter->address == 0) {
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
