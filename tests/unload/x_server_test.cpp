// Only what shows images needs the X server.
#include "drivers/sim/sim.h"
#include "tests/unload/loaded_library.h"
#include "tests/x_server.h"

#include <arpa/inet.h>
#include <atomic>
#include <sys/socket.h>
#include <thread>

namespace {

// Counts who comes, and sends everybody away.
class Door
{
public:
    Door()
    {
        sockaddr_in address{
            .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        socklen_t size = sizeof address;
        bind(m_socket, reinterpret_cast<sockaddr*>(&address), size);
        listen(m_socket, 10);
        // Port 0 let the kernel choose a free port at bind; this call overwrites the address with
        // the real one.
        getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &size);
        constexpr int portOfFirstDisplay = 6000;
        m_display = "127.0.0.1:" + std::to_string(ntohs(address.sin_port) - portOfFirstDisplay);
        m_thread = std::thread([this] {
            // Runs until accept fails, which the destructor brings about; each guest is counted
            // before its connection is closed.
            for (int guest; (guest = accept(m_socket, nullptr, nullptr)) >= 0; close(guest))
                ++m_guests;
        });
    }
    ~Door()
    {
        // Wakes the thread blocked in accept, without which join would never return. The
        // descriptor is closed only after the join, so the thread can't use a number that was
        // given to something else.
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }

    const std::string& Display() const { return m_display; }
    int Guests() const { return m_guests; }

private:
    const int m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::string m_display;
    std::atomic<int> m_guests = 0;
    std::thread m_thread;
};

TEST(Unload, ACameraThatShowedNothingLeavesTheXServerAlone)
{
    const Door door;
    // Set before the library is loaded, so that a connection made at any point from loading to
    // dlclose would come to the door.
    setenv("DISPLAY", door.Display().c_str(), 1);
    sim::World world;
    world.Plug({.sensorId = 7});
    void* const library = LoadVyra();
    ASSERT_NE(library, nullptr);
    uint32_t handle = 0;
    EXPECT_EQ(CALL(vy_InitCamera)(&handle, 0), 0);
    EXPECT_EQ(CALL(vy_ExitCamera)(handle), 0);
    EXPECT_EQ(dlclose(library), 0);
    EXPECT_EQ(door.Guests(), 0);
}

}
