// Calls into one of the SDK's C libraries, with its failures as exceptions:
//
//     const int64_t width = Get<&Sdk::IntegerNode_GetMaximum>(node);
//
// The struct of function pointers (here Sdk) tells the rest: it has Library_GetLastError, a static function
// Functions() that gives the loaded pointers, and a static ErrorStyle kErrors.
#pragma once

#include <algorithm>
#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>

namespace zent {

using Thrower = void (*)(const std::string& message);

template <class Exception>
void Throw(const std::string& message)
{
    throw Exception(message);
}

// How a library tells its failures.
struct ErrorStyle
{
    struct Code
    {
        std::string_view name; // without the prefix; may be empty
        Thrower raise;         // null: a call with this last error counts as a success
    };

    std::span<const Code> codes; // from 0
    Thrower raiseOther;          // for all other codes, and when the last error can't be read
    std::string_view prefix;
    std::string_view opening, closing; // around a message
    int32_t bufferTooSmall;

    std::string NameOf(int32_t code) const;
    void RaiseLastError(int32_t (*getLastError)(int32_t* code, char* text, size_t* size)) const;
};

template <class Pointer>
struct FunctionTraits;

template <class Table, class... Parameters>
struct FunctionTraits<int32_t (*Table::*)(Parameters...)>
{
    using Api = Table;
    template <size_t Index>
    using Parameter = std::tuple_element_t<Index, std::tuple<Parameters...>>;
};

template <auto Function>
using ApiOf = typename FunctionTraits<decltype(Function)>::Api;

template <auto Function, size_t Index>
using ParameterOf = typename FunctionTraits<decltype(Function)>::template Parameter<Index>;

template <auto Function>
auto Entry()
{
    const auto entry = ApiOf<Function>::Functions().*Function;
    if (!entry)
        throw std::runtime_error("Library not loaded!");
    return entry;
}

// What is thrown follows the library's last error, not the result.
template <class Api>
void CheckReturnCode(int32_t result)
{
    if (result != 0) [[unlikely]]
        Api::kErrors.RaiseLastError(Entry<&Api::Library_GetLastError>());
}

template <auto Function, class... Arguments>
void Call(Arguments... arguments)
{
    CheckReturnCode<ApiOf<Function>>(Entry<Function>()(arguments...));
}

// For destructors: whether the call succeeded.
template <auto Function, class... Arguments>
bool TryCall(Arguments... arguments) noexcept
{
    try {
        return Entry<Function>()(arguments...) == 0;
    } catch (const std::exception&) {
        return false;
    }
}

// Calls a function whose last parameter takes its result. A flag of one byte comes back as bool.
template <auto Function, class... Inputs>
auto Get(Inputs... inputs)
{
    std::remove_pointer_t<ParameterOf<Function, sizeof...(Inputs)>> value{};
    Call<Function>(inputs..., &value);
    if constexpr (std::is_same_v<decltype(value), int8_t>)
        return value > 0;
    else
        return value;
}

// Calls a function that ends with a buffer and its size. Most texts are short and take one call.
template <auto Function, class... Inputs>
std::string QueryText(Inputs... inputs)
{
    constexpr size_t kFirstGuess = 128;
    std::string text(kFirstGuess, '\0');
    size_t size = text.size();
    const int32_t result = Entry<Function>()(inputs..., text.data(), &size);
    if (result == ApiOf<Function>::kErrors.bufferTooSmall) {
        size = Get<Function>(inputs..., nullptr);
        text.assign(size, '\0');
        Call<Function>(inputs..., text.data(), &size);
    } else {
        CheckReturnCode<ApiOf<Function>>(result);
    }
    size = std::min(size, text.size());
    text.resize(size ? size - 1 : 0);
    return text;
}

// Owns a handle and gives it back through the function Destruct.
template <auto Destruct>
struct Destructor
{
    void operator()(ParameterOf<Destruct, 0> handle) const noexcept { TryCall<Destruct>(handle); }
};

template <auto Destruct>
using Owned = std::unique_ptr<std::remove_pointer_t<ParameterOf<Destruct, 0>>, Destructor<Destruct>>;

}
