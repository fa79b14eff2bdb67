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

bool StartOpenMP()
{
    constexpr const char* kPolicies[] = {"static", "dynamic", "guided", "auto"};
    const uint32_t policy =
        std::clamp(LibrarySetting(Root::User, "ForceOpenMPSchedulePolicy").value_or(2), 1u, 4u);
    const auto chunkSize =
        static_cast<int32_t>(LibrarySetting(Root::User, "ForceOpenMPScheduleChunkSize").value_or(1));
    const std::string schedule =
        std::string(kPolicies[policy - 1]) + "," + std::to_string(std::max(chunkSize, 1));
    return platform::StartOpenMP(schedule.c_str());
}

}

Process::Process()
{
    OpenLogFiles();
    m_openMPDefault = StartOpenMP() && platform::ProcessorCount() > 1 &&
                      LibrarySetting(Root::Machine, "OpenMPDefault").value_or(1) != 0;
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
    if (enable > 1 || !platform::HasOpenMP())
        return kNotSupported;
    m_openMP = enable == 1;
    return kSuccess;
}
