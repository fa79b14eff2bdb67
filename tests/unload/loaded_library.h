// The library as a program has it that loads it while it runs.
#pragma once

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <dlfcn.h>

inline void* LoadVyra()
{
    void* const library = dlopen(VYRA_LIBRARY, RTLD_LAZY | RTLD_LOCAL);
    EXPECT_NE(library, nullptr) << dlerror();
    return library;
}

inline bool IsVyraLoaded()
{
    return dlopen(VYRA_LIBRARY, RTLD_LAZY | RTLD_NOLOAD) != nullptr;
}

// Its function of that name; `library` is what LoadVyra returned.
#define CALL(name) reinterpret_cast<decltype(&name)>(dlsym(library, #name))
