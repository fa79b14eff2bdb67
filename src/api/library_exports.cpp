#include "platform/driver_port.h"

#include <vyra/vyra.h>

int32_t vy_GetNumberOfDevices()
{
    return platform::DriverPort::Open("vyra_usb") ? 1 : 0;
}
