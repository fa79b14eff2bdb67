/*
 * Keeps the user's choice of parameter set in the registry as a name, and translates it to and
 * from the number that the C interface uses. ConfigureInitialParameterSet passes the two commands
 * on to the read and write functions.
 */
#include "camera/initial_parameter_set.h"

#include "base/command_buffer.h"
#include "base/errors.h"
#include "platform/registry.h"

#include <vyra/vyra.h>

#include <iterator>
#include <stdexcept>

namespace {

constexpr const char* kValue = "InitialParameterSet";
// The index is the number of the set, so the order must stay.
constexpr std::string_view kNames[] = {"none", "/cam/set1", "/cam/set2"};

platform::RegistryKey UserKey()
{
    return {platform::Root::User, platform::kLibraryKey};
}

}

uint32_t ReadInitialParameterSetSetting()
{
    // A name that matches neither set, or an empty one, counts as 0.
    std::string name;
    UserKey().ReadString("Parameters", kValue, &name);
    for (uint32_t kind = 1; kind < std::size(kNames); ++kind) {
        if (name == kNames[kind])
            return kind;
    }
    return 0;
}

int WriteInitialParameterSetSetting(uint32_t kind)
{
    // Tested before kNames is indexed; nothing is written then.
    if (kind >= std::size(kNames))
        throw std::out_of_range("no such parameter set");
    return UserKey().WriteString("Parameters", kValue, kNames[kind]);
}

int ConfigureInitialParameterSet(uint32_t command, void* parameter, uint32_t size)
{
    const CommandBuffer p{parameter, size, kNullPointer};
    switch (command) {
    case VY_CONFIGURATION_SET_INITIAL_PARAMETERS:
        return WriteInitialParameterSetSetting(p.In<uint32_t>());
    case VY_CONFIGURATION_GET_INITIAL_PARAMETERS:
        return p.Out<uint32_t>(ReadInitialParameterSetSetting);
    default:
        return kInvalidParameter;
    }
}

uint32_t InitialParameterSetCapability()
{
    return 4;
}
