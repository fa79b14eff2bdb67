#include "../vyra_driver.h"
void* VyraDriverOpen(const char*, uint32_t* status)
{
    *status = 0xC000000E;
    return nullptr;
}
uint32_t VyraDriverControl(void*, uint32_t, void*, uint32_t, uint32_t*)
{
    return 0xC0000002;
}
void VyraDriverClose(void*) {}
