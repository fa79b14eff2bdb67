// A second host on this machine, for tests of what cameras send over the network.
#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <span>
#include <string>

// Two new network namespaces joined by a pair of virtual adapters. The thread that makes this object lives in
// one of them meanwhile, so that it meets neither the machine's adapters nor those of other tests.
class OtherHost
{
public:
    static constexpr const char* kOwnAddress = "192.168.50.1";
    static constexpr const char* kAddress = "192.168.50.20";
    static constexpr const char* kNeeds = "needs root and the ip command for a second network namespace";

    OtherHost()
    {
        if (unshare(CLONE_NEWNET) != 0)
            return;
        const int own = OpenNamespace();
        const std::string ownPath = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(own);
        m_isThere = unshare(CLONE_NEWNET) == 0 &&
                    Run("ip link add there type veth peer name here netns " + ownPath) &&
                    SetUp("there", kAddress) && Run("ip route add default dev there");
        m_socket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0); // keeps its namespace alive
        const int on = 1;
        setsockopt(m_socket, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
        m_isThere = setns(own, CLONE_NEWNET) == 0 && m_isThere && SetUp("here", kOwnAddress);
        close(own);
    }

    ~OtherHost()
    {
        close(m_socket);
        setns(m_home, CLONE_NEWNET);
        close(m_home);
    }

    OtherHost(const OtherHost&) = delete;

    bool IsThere() const { return m_isThere; }
    int Socket() const { return m_socket; } // UDP

    static sockaddr_in Target(const char* address, uint16_t port)
    {
        return {AF_INET, htons(port), {inet_addr(address)}, {}};
    }

    void Send(const char* address, uint16_t port, std::span<const uint8_t> packet) const
    {
        const sockaddr_in target = Target(address, port);
        sendto(m_socket, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&target),
               sizeof target);
    }

private:
    static int OpenNamespace() { return open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC); }

    static bool Run(const std::string& commands)
    {
        return std::system(("(" + commands + ") >/dev/null 2>&1").c_str()) == 0;
    }

    static bool SetUp(const std::string& adapter, const std::string& address)
    {
        return Run("ip addr add " + address + "/24 dev " + adapter + " && ip link set " + adapter + " up");
    }

    const int m_home = OpenNamespace();
    int m_socket = -1;
    bool m_isThere = false;
};
