// Functions that concern the library, not one camera.
#include "api/command.h"
#include "api/error_report.h"
#include "api/frame.h"
#include "camera/initial_parameter_set.h"
#include "device/device.h"
#include "device/memory/configurator.h"
#include "devicedriver/driver.h"
#include "devicedriver/network_requests.h"
#include "platform/registry.h"

#include <vyra/vyra.h>

#include <algorithm>

using devicedriver::AllTechnologies;
using devicedriver::AskDriver;
using devicedriver::GigE;

namespace {

// A fixed answer: vy_GetOsVersion returns it without asking the system.
constexpr int32_t kOsVersion = 15;

// What vy_Configuration can do, beside the idle states
enum : uint32_t
{
    kCapabilities = 0x101B,
};

// Joins three sources into one word: the fixed bits, the bit for the initial parameter set and
// what the library says about idle states. A new capability has to be added to one of these to
// become visible to callers.
int32_t GetCapabilities(const CommandBuffer& parameter)
{
    if (parameter.size < sizeof(uint32_t)) // but any larger buffer
        return kInvalidParameter;
    uint32_t idleStates = 0;
    // A failure here leaves before the memcpy, so the caller's buffer is written only with a
    // complete word.
    Check(GetLibrary().CpuIdleStatesCommand(VY_CONFIGURATION_CAPS, &idleStates, sizeof idleStates));
    const uint32_t capabilities = kCapabilities | InitialParameterSetCapability() | idleStates;
    // Writes four bytes whatever the buffer's size and makes no demand on its alignment; the rest
    // of a larger buffer stays untouched.
    std::memcpy(parameter.data, &capabilities, sizeof capabilities);
    return kSuccess;
}

uint32_t GetIpo()
{
    // The setting is stored as its opposite. Starting from 0 means that a value the read doesn't
    // fill in counts as "not off", so GetIpo answers 1.
    uint32_t isOff = 0;
    platform::UsbDriverSettings().ReadDword("Parameters", "NoIPO", &isOff);
    return isOff == 0;
}

// Stores the opposite of on: 1 writes NoIPO = 0, and 0 writes NoIPO = 1. Values above 1 are
// refused before the setting is touched, and any error of the write becomes plain kFailure.
int32_t SetIpo(uint32_t on)
{
    if (on > 1)
        return kInvalidParameter;
    return platform::UsbDriverSettings().WriteDword("Parameters", "NoIPO", !on) == 0 ? kSuccess : kFailure;
}

// One driver request serves for setting and asking, and the number in word tells which: 1 switches
// on, 2 switches off, 3 asks. The driver's answer comes back in the same word.
int32_t AskOption(uint32_t* word)
{
    return AskDriver(GigE, request::DriverOption, word, sizeof *word) == kStatusSuccess ? kSuccess : kFailure;
}

int32_t SetDriverOption(uint32_t on)
{
    // Everything but 1 switches off, so 0 and 5 both send 2.
    uint32_t word = on == 1 ? 1 : 2;
    return AskOption(&word);
}

int32_t GetDriverOption(uint32_t& on)
{
    // 3 asks without changing anything. If the request fails and leaves the word alone, it is
    // still 3 and on becomes 0, never a stray number.
    uint32_t word = 3;
    const int32_t code = AskOption(&word);
    on = word == 1;
    return code;
}

int32_t SetDriverPair(VY_PAIR pair)
{
    constexpr uint32_t kLeastSecond = 100;
    // The second number is raised to at least 100 without an error: {5, 20} is sent as {5, 100},
    // while {5, 300} goes unchanged.
    uint32_t words[]{static_cast<uint32_t>(pair.x), std::max(static_cast<uint32_t>(pair.y), kLeastSecond)};
    return NtStatusToErrorCode(AskDriver(GigE, request::DriverOptionPair, words, sizeof words));
}

// Returns the library's internal codes, which vy_Configuration translates once for all commands.
// The idle-state and initial-parameter commands get the raw pointer and size; most others go
// through In and Out.
int32_t Configure(uint32_t command, const CommandBuffer& parameter)
{
    CLibrary& library = GetLibrary();
    switch (command) {
    case VY_CONFIGURATION_CAPS:
        return GetCapabilities(parameter);
    case VY_CONFIGURATION_IDLE_STATES:
    case VY_CONFIGURATION_SET_IDLE_STATES_OFF:
    case VY_CONFIGURATION_GET_IDLE_STATES_OFF:
        return library.CpuIdleStatesCommand(command, parameter.data, parameter.size);
    case VY_CONFIGURATION_GET_OPENMP:
        return parameter.Out<uint32_t>([&] { return uint32_t{library.IsOpenMPEnabled()}; });
    case VY_CONFIGURATION_SET_OPENMP:
        return library.SetOpenMPEnable(parameter.In<uint32_t>());
    case VY_CONFIGURATION_OPENMP_DEFAULT:
        return parameter.Out<uint32_t>([&] { return library.GetOpenMPDefaultEnable(); });
    case VY_CONFIGURATION_SET_INITIAL_PARAMETERS:
    case VY_CONFIGURATION_GET_INITIAL_PARAMETERS:
        return ConfigureInitialParameterSet(command, parameter.data, parameter.size);
    // Known numbers without a function: they answer kNotSupported, so a caller can tell them from
    // the unknown ones that end in kInvalidParameter.
    case 11:
    case 12:
        return kNotSupported;
    case VY_CONFIGURATION_GET_IPO:
        return parameter.Out<uint32_t>(GetIpo);
    case VY_CONFIGURATION_SET_IPO:
        return SetIpo(parameter.In<uint32_t>());
    case VY_CONFIGURATION_SET_GIGE_SWITCH:
        return SetDriverOption(parameter.In<uint32_t>());
    case VY_CONFIGURATION_GET_GIGE_SWITCH:
        return parameter.Out<uint32_t>(GetDriverOption);
    case VY_CONFIGURATION_SET_GIGE_PAIR:
        return SetDriverPair(parameter.In<VY_PAIR>());
    case VY_CONFIGURATION_SET_MEMORY_COMPATIBLE:
        return WriteImageMemoryCompatibilityMode(parameter.In<uint32_t>());
    case VY_CONFIGURATION_GET_MEMORY_COMPATIBLE:
        return parameter.Out<uint32_t>(
            [](uint32_t& mode) { return ReadImageMemoryCompatibilityMode(&mode); });
    case 17:
    case 21: // questions that have had one answer since the first cameras
        return parameter.Out<uint32_t>([] { return 0u; });
    case VY_CONFIGURATION_SET_CHECKSUM_TEST:
        library.SetConfigurationFlag(parameter.In<uint32_t>());
        return kSuccess;
    case VY_CONFIGURATION_GET_CHECKSUM_TEST:
        return parameter.Out<uint32_t>([&] { return library.GetConfigurationFlag(); });
    case VY_CONFIGURATION_GET_ZENT:
        return parameter.Out<uint32_t>([&] { return library.GetZentCompatibilityMode(); });
    // Both commands take the same parameter; only the second argument tells the library which of
    // them was used.
    case VY_CONFIGURATION_SET_ZENT:
    case VY_CONFIGURATION_SET_ZENT_ONCE:
        return library.SetZentCompatibilityMode(parameter.In<uint32_t>(),
                                                command == VY_CONFIGURATION_SET_ZENT_ONCE);
    default:
        return kInvalidParameter;
    }
}

}

int32_t vy_GetDLLVersion()
{
    return VYRA_VERSION;
}

int32_t vy_GetOsVersion()
{
    return kOsVersion;
}

int32_t vy_GetNumberOfDevices()
{
    // Has to be a named object: it acts until the function returns, whereas an unnamed temporary
    // would be gone before the count begins.
    const platform::Uncancelled thisCall;
    return GetLibrary().GetNumberOfCameras(AllTechnologies);
}

int32_t vy_GetNumberOfCameras(int32_t* count)
{
    if (!count)
        return VY_ERROR_PARAMETER;
    *count = vy_GetNumberOfDevices();
    return kSuccess;
}

// Boards and cameras are counted alike, with the same null check.
int32_t vy_GetNumberOfBoards(int32_t* count)
{
    return vy_GetNumberOfCameras(count);
}

int32_t vy_Configuration(uint32_t command, void* parameter, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        // Handled before the null check, because this command takes no parameter. Its driver
        // status is translated straight to an API code and doesn't pass through Configure.
        if (command == VY_CONFIGURATION_RELOAD_GIGE)
            return NtStatusToApiCode(AskDriver(GigE, request::FetchIpSetup, nullptr, 0));
        // Code further down relies on this: GetCapabilities copies into the buffer without testing
        // the pointer again.
        if (!parameter)
            return VY_ERROR_PARAMETER;
        return TranslateReturnCode(Configure(command, {parameter, size}));
    });
}

int32_t vy_SetDebugOutMask(uint64_t mask)
{
    return WithoutFrame(
        [&] { return NtStatusToApiCode(AskDriver(GigE, request::SetDebugOutput, &mask, sizeof mask)); });
}

int32_t vy_GetDebugOutMask(uint64_t* mask)
{
    if (!mask)
        return VY_ERROR_PARAMETER;
    return WithoutFrame(
        [&] { return NtStatusToApiCode(AskDriver(GigE, request::GetDebugOutput, mask, sizeof *mask)); });
}

int32_t vy_GetDuration(uint32_t camera, uint32_t mode, uint32_t* ms)
{
    if (!ms)
        return VY_ERROR_PARAMETER;
    // Modes 1 and 2 give the fixed upload time without looking at the camera number; only mode 4
    // asks the library about that camera.
    switch (mode) {
    case 1:
    case 2:
        *ms = CLibrary::kFirmwareUploadMs;
        return kSuccess;
    case 4:
        return WithoutFrame([&] { return TranslateReturnCode(GetLibrary().GetDuration(camera, ms)); });
    default:
        return VY_ERROR_PARAMETER;
    }
}

int32_t vy_EnableAutoExit(uint32_t camera, int32_t mode)
{
    return Call("vy_EnableAutoExit", camera, [&](CDevice& device) -> Answer {
        if (mode == VY_GET_AUTO_EXIT)
            return Value(device.autoClose);
        // Only 1 switches it on; every other value except the query switches it off.
        device.autoClose = mode == 1;
        return kSuccess;
    });
}

int32_t vy_GetError(uint32_t camera, int32_t* error, const char** text)
{
    return Call("vy_GetError", camera, [&](CDevice& device) -> Answer {
        Store(error, TranslateReturnCode(device.lastError));
        if (!text)
            return kSuccess;
        // An error without a text gives an empty string and kInvalidParameter, so *text can be
        // printed in either case. The error number has been stored by then and holds even with
        // that return code.
        const char* found = GetErrorText(device.lastError);
        *text = found ? found : "";
        return found ? kSuccess : kInvalidParameter;
    });
}

// The camera number is unnamed because the setting applies to the whole library. The query gives
// the state as the return value itself, and any mode other than 1 switches the reports off.
int32_t vy_SetErrorReport(uint32_t, int32_t mode)
{
    if (mode == VY_GET_ERROR_REPORT)
        return IsErrorReportOn();
    SetErrorReport(mode == 1);
    return kSuccess;
}
