/*
 * Connects the optional image-processing library to the shared calling code and adds a few helpers
 * for images. The error table turns return codes into exceptions, and Functions() hands out the
 * function pointers after one attempt to load them. The helpers compute buffer sizes, wrap buffers
 * as images and translate pixel types into the library's format numbers.
 */
#include "zent/ipl/library.h"

#include "img/genicam_formats.h"
#include "img/pixel_types.h"

namespace zent::ipl {
namespace {

// The rows follow the enum from 0 on, so INVALID_ARGUMENT is row 5; the last row is 8, one past
// the enum.
constexpr ErrorStyle::Code kCodes[] = {
    {"SUCCESS", Throw<Exception>},
    {"ERROR", Throw<Exception>},
    {"INVALID_HANDLE", Throw<Exception>},
    {"IO_ERROR", Throw<IOException>},
    {"BUFFER_TOO_SMALL", Throw<Exception>},
    {"INVALID_ARGUMENT", Throw<InvalidArgumentException>},
    {"OUT_OF_RANGE", Throw<OutOfRangeException>},
    {"IMAGE_FORMAT_NOT_SUPPORTED", Throw<ImageFormatNotSupportedException>},
    {"", Throw<ImageFormatInterpretationException>}, // has no name
};

constinit LibraryLoader<IplLibrary> loader;

}

constinit const ErrorStyle IplLibrary::kErrors{
    .codes = kCodes,
    .raiseOther = Throw<Exception>,
    .prefix = "ZENT_IPL_RETURN_CODE_",
    .opening = "[",
    .closing = "]",
    .bufferTooSmall = ZENT_IPL_RETURN_CODE_BUFFER_TOO_SMALL,
};

const IplLibrary& IplLibrary::Functions()
{
    // A local static is initialised once, even when threads race. The exception must be caught
    // inside: if it left the lambda, the next call would search for the library again.
    static const bool lookedFor = [] {
        try {
            loader.Load();
        } catch (const std::exception&) {
            // It is optional; whoever calls it finds it missing.
        }
        return true;
    }();
    static_cast<void>(lookedFor);
    return loader.Functions();
}

bool IsIplAvailable()
{
    return IplLibrary::Functions().Library_GetLastError != nullptr;
}

size_t StorageSize(uint32_t pixelFormat, size_t pixels)
{
    return Get<&IplLibrary::PixelFormat_CalculateStorageSizeOfPixels>(pixelFormat, pixels);
}

Image ImageOver(uint32_t pixelFormat, void* buffer, uint32_t width, uint32_t height)
{
    // Widened before multiplying: 70000 * 70000 pixels would overflow 32 bits. The buffer must
    // hold at least this many bytes.
    const size_t size = StorageSize(pixelFormat, size_t{width} * height);
    return Image(Get<&IplLibrary::Image_ConstructFromBuffer>(pixelFormat, buffer, size, width, height));
}

uint32_t PixelFormatOf(uint32_t pixelType, renderer::SourceClass sensor)
{
    constexpr struct
    {
        uint32_t raw, mosaic, grey;
    } kTypes[]{
        {img::Raw8, img::BayerRG8, img::Mono8},
        {img::Raw10, img::BayerRG10, img::Mono10},
        {img::Raw12, img::BayerRG12, img::Mono12},
    };
    for (const auto& [raw, mosaic, grey] : kTypes) {
        // Raw10 from a Mono sensor becomes Mono10; from another sensor it falls through to the end
        // and stays Raw10. BayerRG10 becomes Raw10 for every sensor.
        if (pixelType == raw && sensor == renderer::SourceClass::Mono)
            return PfncFromPixelTypeIndex(grey);
        if (pixelType == mosaic) // cameras of the SDK send it as the raw type, which has the number
            return PfncFromPixelTypeIndex(raw);
    }
    return PfncFromPixelTypeIndex(pixelType);
}

}
