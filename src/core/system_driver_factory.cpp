// The driver of each technology. It is made up here because a technology may need any part of the library.
#include "devicedriver/driver.h"
#include "devicedriver/kernel_driver.h"
#include "devicedriver/multicast/drivers.h"
#include "virtual_device/system_driver.h"

namespace devicedriver {

std::shared_ptr<CSystemDriver> CreateSystemDriver(uint32_t technologyBit)
{
    switch (technologyBit) {
    case Usb:
    case GigE:
        return std::make_shared<KernelSystemDriver>(*FindTechnology(technologyBit));
    case PassiveMulticast:
        return std::make_shared<multicast::CPassiveMCSystemDriver>(*FindTechnology(technologyBit));
    case Zent:
        return std::make_shared<ZentSystemDriver>(*FindTechnology(technologyBit));
    default:
        return nullptr;
    }
}

}
