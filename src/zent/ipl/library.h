// The image-processing library as zent/call.h and zent/loader.h want it described. It is optional: without
// it, calls throw std::runtime_error.
#pragma once

#include "img/conversion_request.h"
#include "zent/call.h"
#include "zent/ipl/interface.h"
#include "zent/loader.h"

#include <stdexcept>

namespace zent::ipl {

class Exception : public std::runtime_error
{
public:
    using runtime_error::runtime_error;
};

struct IOException : Exception
{
    using Exception::Exception;
};
struct InvalidArgumentException : Exception
{
    using Exception::Exception;
};
struct OutOfRangeException : Exception
{
    using Exception::Exception;
};
struct ImageFormatNotSupportedException : Exception
{
    using Exception::Exception;
};
struct ImageFormatInterpretationException : Exception
{
    using Exception::Exception;
};

struct IplLibrary
{
#define IPL_FUNCTION(name, arguments) decltype(&ZENT_IPL_##name) name;
#define IPL_UNUSED(name) void* name;
#include "zent/ipl/functions.inc"

    static constexpr const char* kNames[] = {
#define IPL_FUNCTION(name, arguments) "ZENT_IPL_" #name,
#define IPL_UNUSED(name) "ZENT_IPL_" #name,
#include "zent/ipl/functions.inc"
    };

    static constexpr LibraryFile kFile{"liborx_zent_ipl.so", "ORX_ZENT_SDK_PATH", "ipl/lib/x86_64"};
    static const ErrorStyle kErrors;
    static const IplLibrary& Functions(); // all null without the library, which is looked for once
};

bool IsIplAvailable(); // looks for the library at the first call

using Image = Owned<&IplLibrary::Image_Destruct>;
using HotpixelCorrector = Owned<&IplLibrary::AdaptiveHotpixelCorrector_Destruct>;
using ColorCorrector = Owned<&IplLibrary::ColorCorrector_Destruct>;
using GammaCorrector = Owned<&IplLibrary::GammaCorrector_Destruct>;
using ImageTransformer = Owned<&IplLibrary::ImageTransformer_Destruct>;
using Histogram = Owned<&IplLibrary::Histogram_Destruct>;

size_t StorageSize(uint32_t pixelFormat, size_t pixels); // bytes
Image ImageOver(uint32_t pixelFormat, void* buffer, uint32_t width, uint32_t height);

// The library's number for a pixel type (img/pixel_types.h) of such a sensor; 0: it has none.
uint32_t PixelFormatOf(uint32_t pixelType, renderer::SourceClass sensor);

}
