// A network camera may be out of reach for a moment without being unplugged. Whoever loses a single request
// sends it again. When more get lost in one call, second attempts and the way back are among them, and what
// they were to change may be half done.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

void NoteAnswer(int code);   // of each request, on the thread that has sent it
void ForgetAnswer(int code); // the next one, to the same request, stands for both
bool TakeOutage();           // whether this thread has met one since it last asked
uint32_t LostRequests();     // of this thread, since it began

// For what the driver tells by itself, and only once: somebody may wait for it, so a question that gets lost
// is asked again each millisecond, for a while. Answers the last code.
int AskDriver(const std::function<int()>& ask, std::chrono::milliseconds patience,
              const std::function<bool()>& isCancelled);
