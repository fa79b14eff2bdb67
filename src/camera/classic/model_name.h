// How cameras with a classic sensor are named.
#pragma once

#include <cstdint>
#include <string>

class CDrvQueueMgr;

struct ModelCode
{
    const char* usb;
    const char* gige;
};

// Code, board and color letter: "VY122KA-C".
std::string ModelName(const CDrvQueueMgr& board, ModelCode code, bool color, const char* suffix = "");
