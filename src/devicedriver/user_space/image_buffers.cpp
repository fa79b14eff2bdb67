/*
 * Checks a buffer description before an engine keeps it and computes addresses from it.
 */
#include "devicedriver/user_space/image_buffers.h"

namespace devicedriver {

bool ImageBuffer::IsSound(const DriverBufferRecord& memory)
{
    // The size is tested before the subtraction, which would otherwise wrap for a buffer smaller
    // than the trailer.
    if (!memory.image || !memory.layout || memory.bytes < sizeof(ImageTrailer) ||
        memory.trailerOffset > memory.bytes - sizeof(ImageTrailer))
        return false;
    const uint8_t* const first = memory.layout->firstLine;
    // The first line may coincide with the trailer; Room is then 0, but never negative.
    return first >= memory.image && first <= memory.image + memory.trailerOffset;
}

}
