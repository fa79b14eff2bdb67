/*
 * Answers reads of board memory from two callbacks, which are called anew at each successful read,
 * so nothing is cached here.
 */
#include "devicedriver/user_space/board_memory.h"

#include "devicedriver/user_space/records.h"

namespace devicedriver {

NtStatus BoardAnswers::Read(uint32_t kind, uint32_t address, std::span<uint8_t> bytes) const
{
    constexpr uint32_t revisionIsKnown = 6;
    switch (kind) {
    case BoardMemory:
        if (address != kEepromAddress || bytes.size() != sizeof(BoardEepromRecord))
            return kStatusInvalidParameter;
        return Answer(bytes, identity());
    case FactoryBlocks:
        // The answer is a 16-bit zero, so the caller's buffer must have exactly two bytes.
        return address == revisionIsKnown ? Answer(bytes, uint16_t{0}) : NtStatus{kStatusNotImplemented};
    case CameraIdByte:
        if (address != 0 || bytes.empty())
            return kStatusInvalidParameter;
        // Writes one byte; the rest of a longer buffer stays as it was.
        return Answer(bytes.first(1), cameraId());
    default:
        return kStatusNotImplemented;
    }
}

}
