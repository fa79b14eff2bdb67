// The C functions that have no handle, and those that nobody calls.
#include "drivers/zent_sdk/sdk/exports.h"

using namespace zent_sim;

int32_t ZENT_Library_Initialize()
{
    return Answer(__func__, [] {
        Global<WorldState>().PlugFromEnvironment();
        ++Global<Registry>().users;
    });
}

int32_t ZENT_Library_Close()
{
    return Answer(__func__, [] {
        Registry& registry = Global<Registry>();
        if (registry.users == 0)
            throw Failure(ZENT_RETURN_CODE_NOT_INITIALIZED, "The library is not initialized");
        if (--registry.users == 0)
            registry.descriptors.clear();
    });
}

int32_t ZENT_Library_GetVersionMajor(uint32_t* version)
{
    return Answer(__func__, [&] { *version = Global<WorldState>().version[0]; });
}

int32_t ZENT_Library_GetVersionMinor(uint32_t* version)
{
    return Answer(__func__, [&] { *version = Global<WorldState>().version[1]; });
}

int32_t ZENT_Library_GetVersionSubminor(uint32_t* version)
{
    return Answer(__func__, [&] { *version = Global<WorldState>().version[2]; });
}

int32_t ZENT_Library_GetLastError(int32_t* code, char* text, size_t* size)
{
    return AnswerLastError(code, text, size);
}

int32_t ZENT_EnvironmentInspector_UpdateCTIPaths()
{
    return Answer(__func__, [] {});
}

int32_t ZENT_EnvironmentInspector_GetNumCTIPaths(size_t* count)
{
    return Answer(__func__, [&] { *count = Global<WorldState>().producers.size(); });
}

int32_t ZENT_EnvironmentInspector_GetCTIPath(size_t index, char* text, size_t* size)
{
    return Answer(__func__, [&] { PutText(ItemAt(Global<WorldState>().producers, index).path, text, size); });
}

int32_t ZENT_ProducerLibrary_Construct(const char* path, size_t length, ZENT_PRODUCER_LIBRARY** out)
{
    return Answer(__func__, [&] { *out = Open<Producer>("ProducerLibrary", TakeText(path, length)); });
}

static void Refuse()
{
    throw Failure(ZENT_RETURN_CODE_NOT_IMPLEMENTED, "This function is not simulated");
}

#define ZENT_FUNCTION(name, arguments)
#define ZENT_UNUSED(name)                                                                                    \
    int32_t ZENT_##name()                                                                                    \
    {                                                                                                        \
        return Answer(#name, Refuse);                                                                        \
    }
#include "zent/sdk_functions.inc"
