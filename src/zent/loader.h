// Loads one of the SDK's C libraries and finds its functions, all or none.
#pragma once

#include "platform/shared_library.h"

#include <array>
#include <atomic>
#include <bit>
#include <mutex>
#include <span>

namespace zent {

// A library is looked for by its name, then in `folder` below the one that an environment variable names.
struct LibraryFile
{
    const char* name;
    const char* variable;
    const char* folder;
};

// Fills `addresses` in the order of `names`. Throws std::runtime_error without the file or a function.
platform::SharedLibrary LoadFunctions(const LibraryFile& file, std::span<const char* const> names,
                                      std::span<void*> addresses);

// Api is a struct of nothing but function pointers, with the static members kFile and kNames; kNames has
// the order of the pointers.
//
// A loader belongs at namespace scope: then it ends after the library object, whose cameras may need it.
template <class Api>
class LibraryLoader
{
public:
    constexpr LibraryLoader() = default;
    ~LibraryLoader() { Unload(); }

    // Loads at the first call. After an exception the next call tries again; after Unload none does.
    const Api& Load(const LibraryFile& file = Api::kFile)
    {
        if (!m_settled.load(std::memory_order_acquire)) [[unlikely]]
            LoadOnce(file);
        return m_functions;
    }

    const Api& Functions() const { return m_functions; } // all null while nothing is loaded

    void Unload()
    {
        m_settled = true;
        m_functions = {};
        m_library = {};
    }

private:
    void LoadOnce(const LibraryFile& file)
    {
        const std::lock_guard lock(m_mutex);
        if (m_settled)
            return;
        std::array<void*, std::size(Api::kNames)> addresses;
        m_library = LoadFunctions(file, Api::kNames, addresses);
        m_functions = std::bit_cast<Api>(addresses);
        m_settled = true;
    }

    std::mutex m_mutex;
    std::atomic<bool> m_settled = false;
    platform::SharedLibrary m_library;
    Api m_functions{};
};

}
