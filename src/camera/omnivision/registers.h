// Registers of the OV5640: 8 bits each, under addresses of 16. A value in several of them begins with the
// highest bits.
#pragma once

#include <cstdint>

namespace camera::omnivision {

inline constexpr uint8_t kBusAddress = 0x3C;

namespace reg {
enum Address : uint16_t
{
    SystemReset = 0x3000, // 4
    SystemControl = 0x3008,
    MipiControl = 0x300E,
    PllBitDivider = 0x3034, // 5, with the next three and the root divider of pixels
    PllMultiplier = 0x3036,
    PllPreDivider = 0x3037,
    RootDividers = 0x3108,
    GroupAccess = 0x3212,
    GroupStatus = 0x3213,
    WhiteRed = 0x3400, // 2 each
    WhiteGreen = 0x3402,
    WhiteBlue = 0x3404,
    WhiteBalance = 0x3406,
    Exposure = 0x3500, // 3, in sixteenths of a line
    Automatic = 0x3503,
    Gain = 0x350A,     // 2
    LensLow = 0x3602,  // the lens drive: the lowest 4 bits of its code, and how fast it moves
    LensHigh = 0x3603, // the other 6
    Window = 0x3800,   // left, top, right, bottom, 2 each
    ImageSize = 0x3808,
    LineLength = 0x380C,  // 2
    FrameLength = 0x380E, // 2
    ImageOffset = 0x3810, // 4
    ColumnStep = 0x3814,
    RowStep = 0x3815,
    ReadRows = 0x3820,
    ReadColumns = 0x3821,
    PixelDivider = 0x3824,
    AutomaticHigh = 0x3A0F, // the brightness that the automatic exposure keeps to
    AutomaticLow = 0x3A10,
    AutomaticGain = 0x3A18, // 2, the highest
    AutomaticUpper = 0x3A1B,
    AutomaticLower = 0x3A1E,
    BlackLevel = 0x4009,
    JpegScale = 0x4405, // 2, of the quantisation
    JpegBlanking = 0x4709,
    JpegMode = 0x4713,
    Processing = 0x5000,
    Scaling = 0x5001,
    TestPattern = 0x503D,
    ColorMatrix = 0x5381, // 11
    Sharpness = 0x5302,
    Gamma = 0x5480, // its switch, and 16 points
    Effects = 0x5580,
    SaturationU = 0x5583,
    SaturationV = 0x5584,
    ProcessedWindow = 0x5680, // as Window
    LensShading = 0x5800,     // 62
};
}

namespace bits {
enum Bits : uint8_t
{
    // reg::SystemControl
    PowerDown = 0x40,

    // reg::GroupStatus
    GroupBusy = 0x18,

    // reg::WhiteBalance
    ManualWhite = 0x01,

    // reg::Automatic
    ManualExposure = 0x01,
    ManualExposureAndGain = 0x03,

    // reg::LensLow
    LensCodeLow = 0xF0,
    LensSpeed = 0x0F,

    // reg::ReadRows and reg::ReadColumns
    Turned = 0x06,
    BinRows = 0x40,
    BinColumns = 0x01,
    Jpeg = 0x20,

    // reg::JpegScale
    Scale = 0x7F,

    // reg::Processing
    GammaOn = 0x20,

    // reg::Scaling
    Scaled = 0x20,

    // reg::Effects
    AnyEffect = 0x78,
    FixedColors = 0x18,
    Grey = 0x20,
    Negative = 0x40,
};
}

}
