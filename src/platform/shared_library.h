// A dynamic library that is loaded when it is needed.
#pragma once

#include <filesystem>
#include <string>

namespace platform {

class SharedLibrary
{
public:
    SharedLibrary() = default; // nothing loaded
    explicit SharedLibrary(const std::filesystem::path& name);
    ~SharedLibrary();
    SharedLibrary(SharedLibrary&& other) noexcept;
    SharedLibrary& operator=(SharedLibrary&& other) noexcept;

    explicit operator bool() const { return m_handle != nullptr; }

    template <class Function>
    Function* Get(const char* name) const // null: it has no such function
    {
        return reinterpret_cast<Function*>(Find(name));
    }

private:
    void* Find(const char* name) const;

    void* m_handle = nullptr;
};

}
