/*
 * Looks up how typed images store their pixels and reports failures. DescriptorOf searches the
 * table; a number that is missing there goes to Fail, which logs one line and throws, so callers
 * need not check the result.
 */
#include "img/pixel_format.h"

#include "base/module_exception.h"
#include "platform/system.h"

#include <algorithm>
#include <iterator>

namespace img {

const PixelFormatDescriptor& DescriptorOf(uint32_t pixelFormat)
{
    const auto found = std::ranges::find(kPixelFormats, pixelFormat, &PixelFormatDescriptor::pixelFormat);
    if (found == std::end(kPixelFormats))
        Fail("img::MakeFormatClass()@51", "Unknown formatId: " + std::to_string(pixelFormat));
    // The reference points into the constant table, so it stays valid.
    return *found;
}

uint32_t PixelFormatFromColorMode(uint32_t colorMode)
{
    switch (colorMode) {
    case VY_CM_MONO8:
        return pfnc::Mono8;
    case VY_CM_MONO10:
        return pfnc::Mono10;
    case VY_CM_MONO12:
        return pfnc::Mono12;
    case VY_CM_SENSOR_RAW8:
        return pfnc::BayerRG8;
    case VY_CM_SENSOR_RAW10:
        return pfnc::BayerRG10;
    case VY_CM_SENSOR_RAW12:
        return pfnc::BayerRG12;
    default:
        return pfnc::Unnamed;
    }
}

void Fail(const std::string& location, const std::string& text)
{
    constexpr uint16_t moduleId = 9000;
    const int32_t status = utilx::InvalidParameter;
    const std::string message = "Exception (status=" + utilx::ModuleErrorName(status) +
                                ", location=" + location + ", txt=" + text + ")";
    platform::DebugOutput(FormatLogLine(message, "libimg_Default", 0));
    throw utilx::ModuleException(status, moduleId, location, text);
}

std::string FormatLogLine(const std::string& message, const std::string& category, uint32_t indent)
{
    constexpr size_t categoryWidth = 20, indentWidth = 4;
    std::string line = "|X| " + category;
    // Pads the category to 20 characters: libimg_Default has 14 and gets 6 blanks. A longer one is
    // kept whole, and min keeps the unsigned difference from wrapping.
    line.append(categoryWidth - std::min(category.size(), categoryWidth), ' ');
    line += "| ";
    line.append(indent * indentWidth, ' ');
    return line + message + "\n";
}

}
