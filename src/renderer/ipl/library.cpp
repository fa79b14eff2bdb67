/*
 * Binds the optional IPL library: it loads the functions on first use, maps return codes to
 * exceptions and wraps a few calls for images and pixel formats. IsIplAvailable is to be asked
 * before the wrappers that call into the library, since a failed load is not reported in any other
 * way.
 */
#include "renderer/ipl/library.h"

#include "img/pixel_types.h"
#include "virtual_device/pixel_formats.h"

namespace zent::ipl {
namespace {

// The names stand without the prefix, which kErrors gives separately.
constexpr ErrorStyle::Code kCodes[] = {
    {"SUCCESS", Throw<Exception>},
    {"ERROR", Throw<Exception>},
    {"INVALID_HANDLE", Throw<Exception>},
    {"IO_ERROR", Throw<IOException>},
    {"BUFFER_TOO_SMALL", Throw<Exception>},
    {"INVALID_ARGUMENT", Throw<InvalidArgumentException>},
    {"OUT_OF_RANGE", Throw<OutOfRangeException>},
    {"IMAGE_FORMAT_NOT_SUPPORTED", Throw<ImageFormatNotSupportedException>},
    {"", Throw<ImageFormatInterpretationException>},
};

// Constant initialisation makes the loader ready before the constructors of other static objects
// run, which may already call Functions.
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
    // The static makes the attempt happen once, even with several threads calling. A failed load
    // is not tried again in this process.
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
    // Widening before the multiplication keeps large images from overflowing 32 bits. The size
    // assumes lines without gaps, and the buffer is not copied here, so it has to outlive the
    // image.
    const size_t size = StorageSize(pixelFormat, size_t{width} * height);
    return Image(Get<&IplLibrary::Image_ConstructFromBuffer>(pixelFormat, buffer, size, width, height));
}

uint32_t PixelFormatOf(uint32_t pixelType)
{
    // Cameras of the SDK send these as raw types, which have the numbers.
    switch (pixelType) {
    // Each of these calls the function again with the raw type of the same depth, which then takes
    // the default branch.
    case img::BayerRG8:
        return PixelFormatOf(img::Raw8);
    case img::BayerRG10:
        return PixelFormatOf(img::Raw10);
    case img::BayerRG12:
        return PixelFormatOf(img::Raw12);
    default:
        return virtual_device::zent::PfncFromPixelTypeIndex(pixelType);
    }
}

}
