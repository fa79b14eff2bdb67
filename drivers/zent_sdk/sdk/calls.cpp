/*
 * Stands between the functions of the SDK and the work behind them, turning exceptions into return
 * codes. Answer passes the work to Work, which takes the turn, counts the call, looks for a
 * simulated fault and then runs it. The result becomes the calling thread's last error, which
 * AnswerLastError reads out. PutText and TakeText carry texts across the interface with the final
 * zero counted in their sizes.
 */
#include "drivers/zent_sdk/sdk/calls.h"

#include "drivers/zent_sdk/sdk/objects.h"

#include <cstdio>
#include <cstring>
#include <utility>

namespace zent_sim {
namespace {

// Without a destructor: the main thread still calls after its own objects have ended.
thread_local struct
{
    int32_t code;
    char text[512];
} lastError;

void SetLastError(int32_t code, const char* text)
{
    lastError.code = code;
    // Longer texts are cut to 511 characters and the final zero.
    std::snprintf(lastError.text, sizeof lastError.text, "%s", text);
}

// First lets "after" calls pass, then fails "times" calls: with 2 and 1, the third call fails and
// the fourth passes again.
std::optional<Fault> DueFault(std::string_view name)
{
    CallBook& book = Global<CallBook>();
    const auto found = book.faults.find(name);
    if (found == book.faults.end() || found->second.times == 0)
        return std::nullopt;
    Fault& fault = found->second;
    if (fault.after) {
        --fault.after;
        return std::nullopt;
    }
    --fault.times;
    ++book.failures;
    return fault;
}

void CountCall(std::string_view function)
{
    auto& counts = Global<CallBook>().counts;
    const auto found = counts.find(function);
    ++(found == counts.end() ? counts[std::string(function)] : found->second);
}

// These do their work even when made to fail or when the library has no users, so that nothing
// stays held. Names come without their prefix, which Answer has removed.
bool GivesBack(std::string_view function)
{
    return function.ends_with("_Destruct") || function == "NodeMap_Unlock" || function == "Library_Close";
}

// Also when they are made to fail.
bool Acts(std::string_view function)
{
    return GivesBack(function) || function == "CommandNode_WaitUntilDone";
}

std::optional<Fault> Work(std::string_view function, const std::function<void()>& work)
{
    const Turn turn;
    CountCall(function);
    std::optional<Fault> fault = DueFault(function);
    // Asked only if the function has no fault of its own due, so one call uses up at most one
    // fault.
    if (!fault)
        fault = DueFault("");
    if (fault && !Acts(function))
        return fault;
    // Stands after the faults, so a simulated failure comes before this one.
    if (!Global<Registry>().users && !function.starts_with("Library_") && !GivesBack(function))
        throw Failure(ZENT_RETURN_CODE_NOT_INITIALIZED, "The library is not initialized");
    work();
    return fault;
}

}

int32_t Answer(std::string_view function, const std::function<void()>& work)
{
    constexpr std::string_view kPrefix = "ZENT_";
    if (function.starts_with(kPrefix))
        function.remove_prefix(kPrefix.size());
    try {
        if (const std::optional<Fault> fault = Work(function, work)) {
            // The code that the caller gets and the one kept as last error may differ.
            SetLastError(fault->lastError.value_or(fault->code), "A simulated failure");
            return fault->code;
        }
        SetLastError(ZENT_RETURN_CODE_SUCCESS, "");
    } catch (const Failure& failure) {
        SetLastError(failure.code, failure.what());
    } catch (const std::exception& error) {
        SetLastError(ZENT_RETURN_CODE_ERROR, error.what());
    }
    return lastError.code;
}

// Does not go through Answer, which would overwrite the very error that is asked for.
int32_t AnswerLastError(int32_t* code, char* text, size_t* size)
{
    const Turn turn;
    if (const std::optional<Fault> fault = DueFault("Library_GetLastError"))
        return fault->code;
    *code = lastError.code;
    try {
        PutText(lastError.text, text, size);
        return ZENT_RETURN_CODE_SUCCESS;
    } catch (const Failure& failure) {
        return failure.code;
    }
}

void PutText(const std::string& text, char* buffer, size_t* size)
{
    // The needed size is stored first, so the caller learns it also from a null buffer or a
    // failure: "abc" needs 4.
    const size_t room = std::exchange(*size, text.size() + 1);
    if (!buffer)
        return;
    if (room < *size)
        throw Failure(ZENT_RETURN_CODE_BUFFER_TOO_SMALL, "The text is longer than the buffer");
    std::memcpy(buffer, text.c_str(), *size);
}

std::string TakeText(const char* text, size_t length)
{
    // The tests for null and 0 must precede the look at the last character. "abc" comes with
    // length 4.
    if (!text || length == 0 || text[length - 1] != '\0')
        throw Failure(ZENT_RETURN_CODE_INVALID_ARGUMENT, "The length must count the final zero");
    return {text, length - 1};
}

}
