// The Zent SDK as a whole. Everything in this folder reports failures by the classes of exceptions.h, and by
// std::runtime_error when the SDK's library can't be loaded.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace zent {

struct Version
{
    uint32_t major, minor, subminor;
};

struct Library
{
    static bool IsAvailable(); // loads it, if that has not succeeded yet

    // Between these the SDK's objects can be used.
    static void Initialize();
    static void Close();

    static Version GetVersion();
};

// The SDK, initialised for as long as this lives.
class LibraryUse
{
public:
    LibraryUse() { Library::Initialize(); }
    ~LibraryUse();
    LibraryUse(const LibraryUse&) = delete;
};

struct EnvironmentInspector
{
    static std::vector<std::string> CTIPaths(); // the producer files on this computer
};

std::string ZentReturnCodeName(int32_t code); // empty for an unknown one

}
