#include "api/frame.h"

#include "platform/system.h"

int32_t Refuse(const char* name, int32_t code)
{
    GetLibrary().errorLog.Printf("T=0x%08X f()=%s (code=%i)\n", platform::ThreadId(), name, code);
    GetLibrary().apiLog.Printf(" -> Error = %i\n", code);
    return code;
}
