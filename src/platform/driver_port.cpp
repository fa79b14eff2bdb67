#include "platform/driver_port.h"

#include "drivers/vyra_driver.h"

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

    Module()
    {
        // A program with more rights than its caller must not run code that the caller's environment names.
        const char* name = secure_getenv("VYRA_DRIVER");
        void* file = dlopen(name ? name : "libvyra_driver.so", RTLD_NOW | RTLD_LOCAL);
        if (!file)
            return;
        open = reinterpret_cast<decltype(open)>(dlsym(file, "VyraDriverOpen"));
        control = reinterpret_cast<decltype(control)>(dlsym(file, "VyraDriverControl"));
        close = reinterpret_cast<decltype(close)>(dlsym(file, "VyraDriverClose"));
    }

    bool IsComplete() const { return open && control && close; }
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
    if (!module.IsComplete())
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
