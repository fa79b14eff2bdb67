/*
 * Owns one dlopen handle and closes it with the object; moves pass it on, so that it is closed
 * once. After a failed load the handle is null, and lookups give null too.
 */
#include "platform/shared_library.h"

#include <dlfcn.h>
#include <utility>

namespace platform {

// RTLD_NOW makes a library with unresolved functions fail here, not at a later call.
SharedLibrary::SharedLibrary(const std::filesystem::path& name)
    : m_handle(dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL))
{
}

SharedLibrary::~SharedLibrary()
{
    if (m_handle)
        dlclose(m_handle);
}

SharedLibrary::SharedLibrary(SharedLibrary&& other) noexcept
    : m_handle(std::exchange(other.m_handle, nullptr))
{
}

SharedLibrary& SharedLibrary::operator=(SharedLibrary&& other) noexcept
{
    std::swap(m_handle, other.m_handle);
    return *this;
}

void* SharedLibrary::Find(const char* name) const
{
    return m_handle ? dlsym(m_handle, name) : nullptr;
}

}
