// An X server without a screen that belongs to this process: no other test's window covers ours, and nothing
// appears on the developer's desktop.
#pragma once

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <stdexcept>
#include <string>

class XServer : public testing::Environment
{
public:
    // Starts it at the first call; DISPLAY then names it. It ends with the calling thread.
    static void Need() { setenv("DISPLAY", Running().name.c_str(), 1); }

    // All windows and connections are lost.
    static void StartAnew()
    {
        kill(Running().process, SIGTERM);
        waitpid(Running().process, nullptr, 0);
        Running() = Start();
        Need();
    }

    // Of the screen. CTest runs some tests once more with another.
    static int Depth()
    {
        const char* depth = std::getenv("VYRA_TEST_DEPTH");
        return depth ? std::atoi(depth) : 24;
    }

private:
    void SetUp() override { unsetenv("DISPLAY"); }

    struct Server
    {
        pid_t process;
        std::string name;
    };

    static Server& Running()
    {
        static Server server = Start();
        return server;
    }

    static Server Start()
    {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe to Xvfb");
        const std::string screen = "1280x1024x" + std::to_string(Depth());
        const pid_t process = fork();
        if (process == 0)
            BecomeServer(ends[1], screen.c_str());
        close(ends[1]);
        std::string name = ":";
        for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';)
            name += digit;
        close(ends[0]);
        if (name == ":")
            throw std::runtime_error("tests with windows need Xvfb");
        return {process, name};
    }

    // It writes the number that it has chosen when it is ready.
    [[noreturn]] static void BecomeServer(int numberGoesHere, const char* screen)
    {
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        dup2(numberGoesHere, STDOUT_FILENO);
        dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
        execlp("Xvfb", "Xvfb", "-displayfd", "1", "-screen", "0", screen, "-noreset", nullptr);
        _exit(1);
    }

    static const testing::Environment* const registered;
};

inline const testing::Environment* const XServer::registered = testing::AddGlobalTestEnvironment(new XServer);
