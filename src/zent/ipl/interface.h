// The C interface of the image-processing library that comes with the Zent SDK and is loaded at run time.
// Only this folder and the simulated library see it.
//
// Every function answers a ZENT_IPL_RETURN_CODE. Pixel formats are numbers of the GenICam Pixel Format Naming
// Convention (PFNC). Lines of images have no gaps.
#pragma once

#include <cstddef>
#include <cstdint>

enum ZENT_IPL_RETURN_CODE : int32_t
{
    ZENT_IPL_RETURN_CODE_SUCCESS,
    ZENT_IPL_RETURN_CODE_ERROR,
    ZENT_IPL_RETURN_CODE_INVALID_HANDLE,
    ZENT_IPL_RETURN_CODE_IO_ERROR,
    ZENT_IPL_RETURN_CODE_BUFFER_TOO_SMALL,
    ZENT_IPL_RETURN_CODE_INVALID_ARGUMENT,
    ZENT_IPL_RETURN_CODE_OUT_OF_RANGE,
    ZENT_IPL_RETURN_CODE_IMAGE_FORMAT_NOT_SUPPORTED,
};

// Ways to make colors of a mosaic.
inline constexpr uint32_t ZENT_IPL_CONVERSION_MODE_FAST = 1;
inline constexpr uint32_t ZENT_IPL_CONVERSION_MODE_HIGH_QUALITY = 2;

struct ZENT_IPL_POINT
{
    uint32_t x, y;
};

struct ZENT_IPL_IMAGE;
struct ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR;
struct ZENT_IPL_COLOR_CORRECTOR;
struct ZENT_IPL_GAMMA_CORRECTOR;
struct ZENT_IPL_IMAGE_TRANSFORMER;
struct ZENT_IPL_HISTOGRAM;

extern "C" {
#define IPL_FUNCTION(name, arguments) [[gnu::visibility("default")]] int32_t ZENT_IPL_##name arguments;
#define IPL_UNUSED(name) IPL_FUNCTION(name, ())
#include "zent/ipl/functions.inc"
}
