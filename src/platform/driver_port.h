// The way to a driver module, which knows the cameras; see drivers/vyra_driver.h.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>
#include <memory>
#include <string>

namespace platform {

class DriverPort
{
public:
    static std::unique_ptr<DriverPort>
    Open(const std::string& device); // "vyra_usb", "vyra_eth-3"; null: no such device
    ~DriverPort();                   // no request may be under way

    // Returns when the driver is done with the buffer; any thread may call.
    NtStatus Control(uint32_t code, void* buffer, uint32_t size, uint32_t* returned);

private:
    explicit DriverPort(void* device) : m_device(device) {}

    void* m_device;
};

}
