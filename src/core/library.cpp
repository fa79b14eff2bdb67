#include "core/library.h"

#include "device/device.h"
#include "platform/registry.h"

CLibrary::CLibrary()
{
    (void)platform::LibrarySetting(platform::Root::Machine, "LogAPI");
}

CLibrary::~CLibrary() = default;

CLibrary& GetLibrary()
{
    static CLibrary library;
    return library;
}

int CLibrary::CheckCameraHandle(uint32_t handle)
{
    return handle >= 1 && handle <= 127 && m_devices[handle] ? 0 : 1;
}

void CLogFile::Printf(const char*, ...) {}
