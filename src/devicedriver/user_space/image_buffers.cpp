#include "devicedriver/user_space/image_buffers.h"

namespace devicedriver {

bool ImageBuffer::IsSound(const DriverBufferRecord& memory)
{
    return memory.image && memory.bytes >= sizeof(ImageTrailer) &&
           memory.trailerOffset <= memory.bytes - sizeof(ImageTrailer);
}

}
