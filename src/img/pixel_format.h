// The formats that typed images can have, by their numbers in the GenICam Pixel Format Naming Convention.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>
#include <string>

namespace img {

namespace pfnc {
enum : uint32_t
{
    Unnamed = 0, // one byte a pixel, of whatever meaning
    Mono8 = 0x01080001,
    BayerRG8 = 0x01080009,
    Mono10 = 0x01100003,
    Mono12 = 0x01100005,
    BayerRG10 = 0x0110000D,
    BayerRG12 = 0x01100011,
    RGB8 = 0x02180014,
    BGR8 = 0x02180015,
    RGBa8 = 0x02200016,
    BGRa8 = 0x02200017,
    RGB10 = 0x02300018,
    BGR10 = 0x02300019,
    RGB12 = 0x0230001A,
    BGR12 = 0x0230001B,
    BGRa10 = 0x0240004C,
    BGRa12 = 0x0240004E,
    RGBa10 = 0x0240005F,
    RGBa12 = 0x02400061,
};
}

struct PixelFormatDescriptor
{
    uint32_t pixelFormat;
    uint8_t bytesPerPixel;
    uint16_t maxValue; // of a channel

    constexpr uint32_t BytesPerPixel() const { return bytesPerPixel; }
    constexpr uint32_t PixelFormat() const { return pixelFormat; }
    constexpr uint32_t MaxValue() const { return maxValue; }
};

inline constexpr PixelFormatDescriptor kPixelFormats[]{
    {pfnc::Unnamed, 1, 255}, {pfnc::Mono8, 1, 255},      {pfnc::BayerRG8, 1, 255},   {pfnc::Mono10, 2, 1023},
    {pfnc::Mono12, 2, 4095}, {pfnc::BayerRG10, 2, 1023}, {pfnc::BayerRG12, 2, 4095}, {pfnc::RGB8, 3, 255},
    {pfnc::BGR8, 3, 255},    {pfnc::RGB10, 6, 1023},     {pfnc::BGR10, 6, 1023},     {pfnc::RGB12, 6, 4095},
    {pfnc::BGR12, 6, 4095},
};

const PixelFormatDescriptor& DescriptorOf(uint32_t pixelFormat); // throws for others than these

// The format of images in a colour mode (VY_CM_...); Unnamed for most.
uint32_t PixelFormatFromColorMode(uint32_t colorMode);

// Tells a failure on the debugger's output and throws it as a utilx::ModuleException.
[[noreturn]] void Fail(const std::string& location, const std::string& text);
std::string FormatLogLine(const std::string& message, const std::string& category, uint32_t indent);

}
