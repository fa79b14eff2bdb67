#include "devicedriver/driver.h"

namespace devicedriver {

NtStatus CDriver::Read(uint32_t, uint32_t, uint8_t*, uint32_t, uint32_t, uint32_t)
{
    return 0xC0000002;
}
NtStatus CDriver::Write(uint32_t, uint32_t, const uint8_t*, uint32_t, uint32_t, bool)
{
    return 0xC0000002;
}
NtStatus CDriver::QueryDriverValue(uint32_t, uint32_t*)
{
    return 0xC0000002;
}

}
