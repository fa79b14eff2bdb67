// The registers of the module that are programmed singly. Those from 0x8000 on are variables of its
// processor, most of which take effect with the next command to it.
#pragma once

#include <cstdint>

namespace mt9p111 {

namespace reg {
enum Address : uint16_t
{
    Pll = 0x0010,
    ClockDividers = 0x0012,
    ClockBypass = 0x0014, // bit 0; bit 15 tells that the PLL has locked
    OutputEnable = 0x0016,
    Standby = 0x0018,
    OutputHold = 0x001A,
    PixelDivider = 0x002A,
    Power = 0x0028,
    Lens = 0x0620,
    FrameLength = 0x300A, // lines
    LineLength = 0x300C,  // pixel clocks
    ExposureLines = 0x3012,
    SensorHold = 0x3022,
    SensorMode = 0x3040,
    CenterRow = 0x31E8,
    CenterColumn = 0x31EA,
    EffectLevel1 = 0x31EC,
    EffectLevel2 = 0x31EE,
    Processing = 0x3210, // its stages
    PixelOrder = 0x332E,
    Effect = 0x3348,
    EffectTint = 0x334A,
    BlackLevel = 0x337E,
    OutputMode = 0x3C00,
    OutputFormat = 0x3C02,
    OutputBuffer = 0x3C08,
    JpegScale = 0x3C46,
    OutputClock = 0x3CA4,

    Command = 0x8404, // 0 when it has been taken
    StateControl = 0x8402,
    VariableAddress = 0x098E,

    BrightnessTarget = 0xA409,
    AutomaticMode = 0xA401,
    LongestExposure = 0xA81A, // lines, of the automatic exposure
    HighestGain = 0xA820,     // of the same
    AutomaticLines = 0xA83A,
    WhiteRed = 0xAC04,
    WhiteBlue = 0xAC05,
    Saturation = 0xAC0E,
    ColorControl = 0xAC01,

    FocusStatus = 0xB000,
    FocusTrigger = 0xB006, // 0 when it has been taken
    FocusZones = 0xB008,   // four words, the highest first
    FocusWindow = 0xB854,  // left, top, width and height
    FocusModePreview = 0x8419,
    FocusModeCapture = 0x8439,

    SaturationLimit = 0xBC56,
    Sharpness = 0xBC6A,
    SharpnessThreshold = 0xBC6C,
    NoiseReduction = 0xBCBA,

    WindowTop = 0xC83A,
    WindowLeft = 0xC83C,
    WindowBottom = 0xC83E,
    WindowRight = 0xC840,
    Mirror = 0xC850,
    MirrorCapture = 0xC888,
    ShortestFrame = 0xC85C,
    LongestFrame = 0xC85E,
    PreviewFrameLength = 0xC860,
    PreviewLineLengths = 0xC862, // two
    PreviewPixelDivider = 0xC866,
    PreviewFrameLength2 = 0xC868,
    PreviewLineLength = 0xC86A,
    ReadColumns = 0xC86C,
    ReadRows = 0xC86E,
    OutputInterval = 0xC870,
    CapturePixelDivider = 0xC89E,
    Width = 0xC8AA,
    Height = 0xC8AC,
    Format = 0xC8AE,
    SampleOrder = 0xC8B0,
    HighestZoom = 0xC8B4, // hundredths
    Compression = 0xC8B8,
    JpegScalePreview = 0xC8BA,
    CompressionCapture = 0xC8CE,
    JpegScaleCapture = 0xC8D0,
    ManualLines = 0xC8D6, // those in use while the exposure is automatic
    ManualGain = 0xC8DA,  // the same
    DigitalGain = 0xC8E4,
    Zoom = 0xDC18, // hundredths
};
}

enum class Command : uint8_t
{
    Start = 1,
    ChangeMode = 5,
    Refresh = 6,
};

}
