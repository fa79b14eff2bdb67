// The Zent SDK as call.h and loader.h want it described.
#pragma once

#include "zent/call.h"
#include "zent/loader.h"
#include "zent/sdk.h"

#include <string>
#include <vector>

namespace zent {

struct Sdk
{
#define ZENT_FUNCTION(name, arguments) decltype(&ZENT_##name) name;
#define ZENT_UNUSED(name) void* name;
#include "zent/sdk_functions.inc"

    static constexpr const char* kNames[] = {
#define ZENT_FUNCTION(name, arguments) "ZENT_" #name,
#define ZENT_UNUSED(name) "ZENT_" #name,
#include "zent/sdk_functions.inc"
    };

    static constexpr LibraryFile kFile{"liborx_zent.so", "ORX_ZENT_GENERIC_SDK_PATH", "api/lib/x86_64"};
    static const ErrorStyle kErrors;
    static const Sdk& Functions(); // loads the library, or throws
};

using ZentLibraryLoader = LibraryLoader<Sdk>;

// For the functions that take a text and its length.
template <auto Function>
void CallWithText(ParameterOf<Function, 0> handle, const std::string& text)
{
    Call<Function>(handle, text.c_str(), text.size() + 1);
}

template <auto Function>
auto GetByText(ParameterOf<Function, 0> handle, const std::string& text)
{
    return Get<Function>(handle, text.c_str(), text.size() + 1);
}

// Takes over a handle; `parent` lives until Destruct has got it back.
template <auto Destruct, class Handle>
std::shared_ptr<Handle> Share(Handle* handle, std::shared_ptr<const void> parent)
{
    struct Holder
    {
        std::shared_ptr<const void> parent;
        Owned<Destruct> handle;
    };
    Holder holder{std::move(parent), Owned<Destruct>(handle)};
    return {std::make_shared<Holder>(std::move(holder)), handle};
}

// What `make` makes of each item of a list that the SDK hands out by count and index.
template <auto Count, auto Item, class Make>
auto GetAll(ParameterOf<Count, 0> handle, Make make)
{
    std::vector<decltype(make(Get<Item>(handle, size_t{})))> all;
    const size_t count = Get<Count>(handle);
    for (size_t index = 0; index < count; ++index)
        all.push_back(make(Get<Item>(handle, index)));
    return all;
}

}
