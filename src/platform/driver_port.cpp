#include "platform/driver_port.h"

#include "drivers/vyra_driver.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <new>

namespace platform {
namespace {

struct Module
{
    decltype(&VyraDriverOpen) open = nullptr;
    decltype(&VyraDriverControl) control = nullptr;
    decltype(&VyraDriverClose) close = nullptr;
    bool isComplete = false;

    Module()
    {
        // A program with more rights than its caller must not run code that the caller's environment names.
        const char* name = secure_getenv("VYRA_DRIVER");
        void* file = dlopen(name ? name : "libvyra_driver.so", RTLD_NOW | RTLD_LOCAL);
        const auto find = [&]<class Function>(Function*& function, const char* symbol) {
            function = reinterpret_cast<Function*>(dlsym(file, symbol));
            return function != nullptr;
        };
        isComplete = file && find(open, "VyraDriverOpen") && find(control, "VyraDriverControl") &&
                     find(close, "VyraDriverClose");
        if (name && *name && !isComplete) // an empty one stands for no driver
            std::fprintf(stderr, "VYRA_DRIVER: %s\n", dlerror());
    }
};

const Module& DriverModule()
{
    static const Module& module = *new Module;
    return module;
}

}

std::unique_ptr<DriverPort> DriverPort::Open(const std::string& device)
{
    const Module& module = DriverModule();
    if (!module.isComplete)
        return nullptr;
    NtStatus status = 0;
    void* opened = module.open(device.c_str(), &status);
    if (!opened)
        return nullptr;
    std::unique_ptr<DriverPort> port(new (std::nothrow) DriverPort(opened));
    if (!port)
        module.close(opened);
    return port;
}

DriverPort::~DriverPort()
{
    DriverModule().close(m_device);
}

NtStatus DriverPort::Control(uint32_t code, void* buffer, uint32_t size, uint32_t* returned)
{
    return DriverModule().control(m_device, code, buffer, size, returned);
}

}
