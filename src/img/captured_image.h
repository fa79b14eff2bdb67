// A captured image as the automatic controls see it.
#pragma once

#include <cstdint>

struct CapturedImage
{
    const uint8_t* address = nullptr;
    uint32_t pitch = 0; // bytes
    uint32_t colorMode = 0;
    int32_t left = 0, top = 0, right = -1, bottom = -1; // sensor coordinates, inclusive
    uint32_t statusFlags = 0;                           // renderer::ConvertFlag
    bool xAbsolute = false, yAbsolute = false; // memory is addressed in sensor coordinates on this axis

    int32_t width() const { return right - left + 1; }
    int32_t height() const { return bottom - top + 1; }
};
