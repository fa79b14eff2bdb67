// A network camera may be out of reach for a moment without being unplugged. Several requests in a row get
// lost then, second attempts included, and what they were to change may be half done.
#pragma once

#include <cstdint>

void NoteAnswer(int code); // of each request, on the thread that has sent it
bool TakeOutage();         // whether this thread has met one since it last asked
uint32_t LostRequests();   // of this thread, since it began
