// The little of a board's memory that cameras without one are asked for.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <functional>
#include <span>

namespace devicedriver {

struct BoardAnswers
{
    std::function<BoardEepromRecord()> identity;
    std::function<uint8_t()> cameraId;

    NtStatus Read(uint32_t kind, uint32_t address, std::span<uint8_t> bytes) const;
};

}
