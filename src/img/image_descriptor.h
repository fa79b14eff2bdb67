// Where an image lies in memory, what it looks like and what is known of it. Its layout is also the header of
// RAW files.
#pragma once

#include <cstddef>
#include <cstdint>

enum MemoryType : uint32_t
{
    kUserMemory = 0,    // the application's
    kLibraryMemory = 1, // allocated by the library
    kOverlaySurface = 3,
    kDisplaySurface = 4,
};

// Written for every image that is stored in the memory.
struct ImageInformation
{
    uint64_t deviceTime = 0; // 100 ns, the camera's clock
    uint64_t systemTime = 0; // 100 ns since 1601
    uint64_t frameNumber = 0;
    uint32_t ioState = 0;
    uint32_t buffers = 0, buffersUsed = 0; // in the camera
    uint32_t deviceWordB = 0;
    int32_t left = 0, top = 0, right = 0, bottom = 0; // area of the sensor, inclusive
    uint16_t embeddedKind = 0, embeddedValue = 0;
    uint32_t reserved100 = 0;
    uint32_t compressedSize = 0; // bytes of a compressed image
    uint32_t reserved108 = 0;
    uint32_t processingTime = 0; // microseconds
    uint32_t reserved116 = 0;
};
static_assert(sizeof(ImageInformation) == 80 && offsetof(ImageInformation, embeddedKind) == 56);

struct ImageMemoryDescriptor
{
    uint32_t size = 120;
    uint32_t memoryId = 0;
    uint32_t memoryType = kUserMemory;
    int32_t width = 0, height = 0;
    int32_t bitsPerPixel = 0;
    uint32_t pixelFormat = 0;   // tells how the bits of a pixel are used, see PixelLayout
    uint32_t pitch = 0;         // bytes
    uint8_t* address = nullptr; // 0 in files
    ImageInformation information;

    uint32_t BytesPerPixel() const { return (static_cast<uint32_t>(bitsPerPixel) + 7) / 8; }
};
static_assert(sizeof(ImageMemoryDescriptor) == 120 && offsetof(ImageMemoryDescriptor, address) == 32);
static_assert(offsetof(ImageMemoryDescriptor, information) == 40);
