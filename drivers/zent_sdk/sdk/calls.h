// The way of every C function: it is counted, may be made to fail, and leaves a last error.
#pragma once

#include "drivers/zent_sdk/simulation.h"
#include "drivers/zent_sdk/turn.h"

#include <string_view>

namespace zent_sim {

struct CallBook
{
    std::map<std::string, uint64_t, std::less<>> counts;
    std::map<std::string, Fault, std::less<>> faults; // under the empty name: of any function
    uint32_t failures = 0;
};

// Runs `work` in a turn. `function` may have its prefix.
int32_t Answer(std::string_view function, const std::function<void()>& work);
int32_t AnswerLastError(int32_t* code, char* text, size_t* size);

void PutText(const std::string& text, char* buffer, size_t* size);
std::string TakeText(const char* text, size_t length);

template <class List>
auto ItemAt(const List& list, size_t index)
{
    if (index >= list.size())
        throw Failure(ZENT_RETURN_CODE_OUT_OF_RANGE, "The list is shorter");
    return list[index];
}

}
