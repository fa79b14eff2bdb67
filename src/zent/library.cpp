/*
 * Connects the SDK's main library to the shared calling code and wraps the functions that concern
 * it as a whole. The error table maps each return code to an exception class, and Sdk::Functions()
 * loads the library on first use, trying again after a failure. Library::Initialize and Close
 * bracket the use of SDK objects; LibraryUse ties that pair to a scope.
 */
#include "zent/library.h"

#include "zent/exceptions.h"
#include "zent/sdk_table.h"

namespace zent {
namespace {

using namespace zent::core;

constexpr ErrorStyle::Code kCodes[] = {
    {"SUCCESS", nullptr},
    {"ERROR", Throw<InternalErrorException>},
    {"NOT_INITIALIZED", Throw<NotInitializedException>},
    {"ABORTED", Throw<AbortedException>},
    {"BAD_ACCESS", Throw<BadAccessException>},
    {"BAD_ALLOC", Throw<BadAllocException>},
    {"BUFFER_TOO_SMALL", Throw<InternalErrorException>},
    {"INVALID_ADDRESS", Throw<InvalidAddressException>},
    {"INVALID_ARGUMENT", Throw<InvalidArgumentException>},
    {"INVALID_CAST", Throw<InvalidCastException>},
    {"INVALID_HANDLE", Throw<InvalidInstanceException>},
    {"NOT_FOUND", Throw<NotFoundException>},
    {"OUT_OF_RANGE", Throw<OutOfRangeException>},
    {"TIMEOUT", Throw<TimeoutException>},
    {"NOT_AVAILABLE", Throw<NotAvailableException>},
    {"NOT_IMPLEMENTED", Throw<NotImplementedException>},
    {"CTI_LOADING_ERROR", Throw<CTILoadingException>},
    {"IO", Throw<IOException>},
};
// Catches a code inserted before IO without its row here. It notices neither swapped rows nor a
// code appended after IO.
static_assert(std::size(kCodes) == ZENT_RETURN_CODE_IO + 1);

constinit ZentLibraryLoader loader;

}

constinit const ErrorStyle Sdk::kErrors{
    .codes = kCodes,
    .raiseOther = Throw<InternalErrorException>,
    .prefix = "ZENT_RETURN_CODE_",
    .opening = "",
    .closing = "",
    .bufferTooSmall = ZENT_RETURN_CODE_BUFFER_TOO_SMALL,
};

const Sdk& Sdk::Functions()
{
    return loader.Load();
}

bool Library::IsAvailable()
{
    try {
        // A failed load throws and ends in the handler. The pointer can be null after the loader
        // was unloaded, as Load() then returns the emptied table.
        return Sdk::Functions().Library_Initialize != nullptr;
    } catch (const std::exception&) {
        return false;
    }
}

void Library::Initialize()
{
    Call<&Sdk::Library_Initialize>();
}

void Library::Close()
{
    Call<&Sdk::Library_Close>();
}

LibraryUse::~LibraryUse()
{
    // A destructor must not throw, hence TryCall. If Initialize throws in the constructor, this
    // does not run, so Close is paired with an initialisation that succeeded.
    TryCall<&Sdk::Library_Close>();
}

Version Library::GetVersion()
{
    return {Get<&Sdk::Library_GetVersionMajor>(), Get<&Sdk::Library_GetVersionMinor>(),
            Get<&Sdk::Library_GetVersionSubminor>()};
}

std::vector<std::string> EnvironmentInspector::CTIPaths()
{
    // Refreshes the list that the count and the indexes below refer to, so it has to come first.
    Call<&Sdk::EnvironmentInspector_UpdateCTIPaths>();
    std::vector<std::string> paths;
    const size_t count = Get<&Sdk::EnvironmentInspector_GetNumCTIPaths>();
    for (size_t index = 0; index < count; ++index)
        paths.push_back(QueryText<&Sdk::EnvironmentInspector_GetCTIPath>(index));
    return paths;
}

std::string ZentReturnCodeName(int32_t code)
{
    return Sdk::kErrors.NameOf(code);
}

}
