// A second host on this machine, for tests of what cameras send over the network.
#pragma once

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <fcntl.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

// A second host: a network namespace of its own behind a pair of virtual adapters.
class OtherHost
{
public:
    OtherHost()
    {
        const bool joined =
            geteuid() == 0 &&
            Run("ip netns add " + m_name + " && ip link add " + m_name + " type veth peer name there netns " +
                m_name + " && ip addr add " + m_network + "1/24 dev " + m_name + " && ip link set " + m_name +
                " up && ip -n " + m_name + " addr add " + Address() + "/24 dev there && ip -n " + m_name +
                " link set there up && ip -n " + m_name + " route add default dev there");
        if (joined)
            std::thread([this] { OpenSocket(); }).join(); // a thread may be in another namespace
    }

    ~OtherHost()
    {
        if (m_socket >= 0)
            close(m_socket);
        Run("ip link del " + m_name + "; ip netns del " + m_name);
    }

    std::string Address() const { return m_network + "20"; }
    bool IsThere() const { return m_socket >= 0; }

    void Send(const std::string& address, uint16_t port, const std::vector<uint8_t>& packet)
    {
        sockaddr_in target{AF_INET, htons(port), {inet_addr(address.c_str())}, {}};
        EXPECT_EQ(sendto(m_socket, packet.data(), packet.size(), 0, reinterpret_cast<sockaddr*>(&target),
                         sizeof target),
                  static_cast<ssize_t>(packet.size()));
    }

private:
    static bool Run(const std::string& commands)
    {
        return std::system(("(" + commands + ") >/dev/null 2>&1").c_str()) == 0;
    }

    void OpenSocket()
    {
        const int there = open(("/run/netns/" + m_name).c_str(), O_RDONLY | O_CLOEXEC);
        const int on = 1;
        if (there < 0 || setns(there, CLONE_NEWNET) != 0)
            return;
        close(there);
        m_socket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        setsockopt(m_socket, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    }

    // Several tests may run at once.
    const std::string m_name = "vyra" + std::to_string(getpid());
    const std::string m_network =
        "10." + std::to_string(getpid() / 256 % 256) + "." + std::to_string(getpid() % 256) + ".";
    int m_socket = -1;
};
