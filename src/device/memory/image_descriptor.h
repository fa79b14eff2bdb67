// Where an image lies in memory and what it looks like. Its layout is also the header of RAW files.
#pragma once

#include <cstddef>
#include <cstdint>

struct ImageMemoryDescriptor
{
    uint32_t size = 120;
    uint32_t memoryId = 0;
    uint32_t memoryType = 0;
    int32_t width = 0, height = 0;
    int32_t bitsPerPixel = 0;
    uint32_t pixelFormat = 0;
    uint32_t pitch = 0;         // bytes
    uint8_t* address = nullptr; // 0 in files
    uint32_t imageInformation[20] = {};
};
static_assert(sizeof(ImageMemoryDescriptor) == 120 && offsetof(ImageMemoryDescriptor, address) == 32);
