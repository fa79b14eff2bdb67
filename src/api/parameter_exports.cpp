// All settings of a camera at once: to files, to the camera's own memory, and back.
#include "api/frame.h"
#include "device/device.h"
#include "parameters/parameter_sets.h"

#include <vyra/vyra.h>

namespace {

// Load and save both convert names here, so a null name reaches them as an empty path; building a
// std::filesystem::path straight from a null pointer would be undefined behaviour.
std::filesystem::path FromName(const char* name)
{
    return name ? std::filesystem::path(name) : std::filesystem::path(); // empty: the user is asked
}

}

int32_t vy_LoadParameters(uint32_t camera, const char* file)
{
    return Call("vy_LoadParameters", camera,
                [&](CDevice& device) -> Answer { return LoadParametersFromSource(device, FromName(file)); });
}

int32_t vy_SaveParameters(uint32_t camera, const char* file)
{
    return Call("vy_SaveParameters", camera,
                [&](CDevice& device) -> Answer { return SaveParametersToTarget(device, FromName(file)); });
}

// ParameterSetCommand gets the command, the pointer and the size just as the caller gave them, so
// what the buffer must hold for a command is decided there and not at this level.
int32_t vy_ParameterSet(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_ParameterSet", camera, [&](CDevice& device) -> Answer {
        return ParameterSetCommand(device, command, parameter, size);
    });
}

int32_t vy_ResetToDefault(uint32_t camera)
{
    return Call("vy_ResetToDefault", camera,
                [](CDevice& device) -> Answer { return ResetParameters(device); });
}
