// Functions for hardware that no camera has any more. They stay, so that old applications run.
#include "api/frame.h"

#include <vyra/vyra.h>

namespace {

// Keeps obsolete functions callable by giving each a fixed outcome. Functions with nothing to tell
// go through CallUnsupported with a set code, while those with a setting go through Ask, which
// answers the question value and refuses others. Some accept the value that means off or default
// before they get to Ask. No setting is stored or passed to the camera.
constexpr uint32_t kQuestion = 0x8000;
constexpr int32_t kNotImplemented = 18;

// Refuses, except for the question after the present setting.
int32_t Ask(const char* name, uint32_t camera, int32_t setting, int32_t answer)
{
    return Call(name, camera, [&](CDevice&) -> Answer {
        // With 0x8000 the caller gets the fixed answer as the return value, and with anything else
        // kInvalidParameter.
        return setting == int32_t{kQuestion} ? Value(answer) : Answer(kInvalidParameter);
    });
}

}

// The ellipsis accepts whatever further arguments an old program passes. They are never read.
#define REFUSE(name)                                                                                         \
    int32_t name(uint32_t camera, ...)                                                                       \
    {                                                                                                        \
        return CallUnsupported(#name, camera, kInvalidParameter);                                            \
    }

REFUSE(vy_GetCurrentField)
REFUSE(vy_GetIRQ)
REFUSE(vy_GetPciSlot)
REFUSE(vy_OvlSurfaceOffWhileMove)
REFUSE(vy_ScaleDDOverlay)
REFUSE(vy_SetDecimationMode)
REFUSE(vy_SetHorFilter)
REFUSE(vy_SetKeyOffset)
REFUSE(vy_SetParentHwnd)
REFUSE(vy_SetPassthrough)
REFUSE(vy_SetSync)
REFUSE(vy_SetToggleMode)
REFUSE(vy_SetUpdateMode)
REFUSE(vy_SetVertFilter)
REFUSE(vy_SetVideoSize)
REFUSE(vy_Watchdog)
REFUSE(vy_WatchdogTime)

int32_t vy_SetDisplaySize(uint32_t camera, ...)
{
    return CallUnsupported("vy_SetDisplaySize", camera, kSuccess);
}

int32_t vy_SetHue(uint32_t camera, int32_t value)
{
    return Ask("vy_SetHue", camera, value, 0);
}

int32_t vy_SetSyncLevel(uint32_t camera, int32_t value)
{
    return Ask("vy_SetSyncLevel", camera, value, 0);
}

int32_t vy_ShowColorBars(uint32_t camera, int32_t value)
{
    return Ask("vy_ShowColorBars", camera, value, 0);
}

int32_t vy_SetVideoMode(uint32_t camera, int32_t value)
{
    return Ask("vy_SetVideoMode", camera, value, 3);
}

int32_t vy_SetVideoInput(uint32_t camera, int32_t value)
{
    // Input 0 is accepted as a success, so only other values are refused or answered.
    if (value == 0)
        return CallUnsupported("vy_SetVideoInput", camera, kSuccess);
    return Ask("vy_SetVideoInput", camera, value, 0);
}

int32_t vy_SetVideoCrossbar(uint32_t camera, int32_t first, int32_t)
{
    // Only the question bit is looked at, so 0x8001 counts as a question too.
    return Ask("vy_SetVideoCrossbar", camera, first & kQuestion, 0);
}

int32_t vy_SetScaler(uint32_t camera, float x, float)
{
    constexpr float kAsk = 1000;
    if (x == 0)
        return CallUnsupported("vy_SetScaler", camera, kSuccess);
    // The question is 1000 in this function, so it is mapped to the value that Ask knows. Any
    // other factor becomes 0, which Ask refuses.
    return Ask("vy_SetScaler", camera, x == kAsk ? kQuestion : 0, 0);
}

int32_t vy_SPIExchangeBuffer(uint32_t camera, ...)
{
    return CallUnsupported("vy_SPIExchangeBuffer", camera, kNotImplemented);
}

int32_t vy_WriteDACRegister(uint32_t camera, ...)
{
    return CallUnsupported("vy_WriteDACRegister", camera, kNotImplemented);
}

int32_t vy_DSPCheckMemory(uint32_t camera, ...)
{
    return CallUnsupported("vy_DSPCheckMemory", camera, kNoMemoryBoard);
}

int32_t vy_DownloadDSPFirmware(uint32_t camera, ...)
{
    return CallUnsupported("vy_DownloadDSPFirmware", camera, kNoMemoryBoard);
}
