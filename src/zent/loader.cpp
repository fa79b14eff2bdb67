/*
 * Opens a shared library, by its bare name first and then below the SDK's folder, and looks up its
 * functions. One missing function fails the whole load, and the exception releases the library
 * again.
 */
#include "zent/loader.h"

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace zent {
namespace {

platform::SharedLibrary Open(const LibraryFile& file)
{
    if (!file.name)
        throw std::runtime_error("Filename empty");
    if (platform::SharedLibrary library{file.name})
        return library;
    // A program with more rights than its caller must not run code that the caller's environment names.
    const char* root = secure_getenv(file.variable);
    // An empty variable counts as unset; otherwise the path would be relative and depend on the
    // current directory.
    if (root && *root) {
        if (platform::SharedLibrary library{std::filesystem::path(root) / file.folder / file.name})
            return library;
    }
    throw std::runtime_error(std::string("Lib load failed: ") + file.name);
}

}

platform::SharedLibrary LoadFunctions(const LibraryFile& file, std::span<const char* const> names,
                                      std::span<void*> addresses)
{
    platform::SharedLibrary library = Open(file);
    for (size_t i = 0; i < names.size(); ++i) {
        addresses[i] = library.Get<void>(names[i]);
        if (!addresses[i])
            throw std::runtime_error(std::string("Failed to load ") + names[i]);
    }
    return library;
}

}
