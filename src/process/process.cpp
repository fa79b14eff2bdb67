/*
 * Reads the library's settings when the Process is built: which logs are open, how parallel loops
 * hand out their turns, and whether threads share the work on an image. SetOpenMPEnable later
 * changes only the current switch; the default found at the start stays.
 */
#include "process/process.h"

#include "base/return_codes.h"
#include "platform/parallel.h"
#include "platform/registry.h"
#include "platform/system.h"

#include <algorithm>
#include <string>

using platform::LibrarySetting;
using platform::Root;

namespace {

// The settings keep the names of the runtime that once shared the loops.
void ReadDealing()
{
    enum Policy : uint32_t
    {
        Static = 1,
        Dynamic,
        Guided,
        Auto
    };
    // Without the setting it is Dynamic; other numbers are clamped, so 0 acts as Static and 9 as
    // Auto.
    const uint32_t policy = std::clamp<uint32_t>(
        LibrarySetting(Root::User, "ForceOpenMPSchedulePolicy").value_or(Dynamic), Static, Auto);
    const auto chunkSize =
        static_cast<int32_t>(LibrarySetting(Root::User, "ForceOpenMPScheduleChunkSize").value_or(1));
    // Guided and Auto set nothing, so the platform's own dealing stays.
    if (policy == Static)
        platform::SetTurnsAtOnce(platform::kEqualShares);
    else if (policy == Dynamic)
        platform::SetTurnsAtOnce(std::max(chunkSize, 1));
}

}

Process::Process()
{
    OpenLogFiles();
    ReadDealing();
    m_openMPDefault =
        platform::ProcessorCount() > 1 && LibrarySetting(Root::Machine, "OpenMPDefault").value_or(1) != 0;
    m_openMP = m_openMPDefault;
}

void Process::OpenLogFiles()
{
    const auto isOn = [](const char* name) { return LibrarySetting(Root::Machine, name).value_or(0) != 0; };
    apiLog.Open(isOn("LogAPI"));
    errorLog.Open(isOn("LogError"));
    boardIoLog.Open(isOn("LogBoardIO"));
    directXLog.Open(isOn("LogDirectX"));
}

int Process::SetOpenMPEnable(uint32_t enable)
{
    if (enable > 1)
        return kNotSupported;
    m_openMP = enable == 1;
    return kSuccess;
}
