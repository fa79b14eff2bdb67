// The registers of the 18-megapixel sensor. All have 16 bits.
#pragma once

#include <cstdint>

namespace camera::aptina {

namespace reg {
enum : uint16_t
{
    Identification = 0x0000,
    BlackLevel = 0x0008,
    DataFormat = 0x0112,
    ExposureLines = 0x0202,
    PixelDivider = 0x0300,
    SystemDivider = 0x0302,
    PreDivider = 0x0304,
    Multiplier = 0x0306,
    OutputPixelDivider = 0x0308,
    OutputSystemDivider = 0x030A,
    FrameLength = 0x0340, // lines
    LineLength = 0x0342,  // pixel clocks
    FirstColumn = 0x0344,
    FirstRow = 0x0346,
    LastColumn = 0x0348,
    LastRow = 0x034A,
    OutputWidth = 0x034C,
    OutputHeight = 0x034E,
    TestPattern = 0x0600,
    TestRed = 0x0602,
    TestGreenOfRed = 0x0604, // in the rows with red pixels
    TestBlue = 0x0606,
    TestGreenOfBlue = 0x0608,
    ShortestLine = 0x1144, // three limits that the sensor tells
    LeastLineBlanking = 0x1148,
    LeastFrameBlanking = 0x114A,
    Revision = 0x3000,
    ClockDelays = 0x3016,
    Control = 0x301A,
    ReadMode = 0x3040,
    Flash = 0x3046,
    FlashLength = 0x3048, // 512 output pixel clocks
    GreenOfRedGain = 0x3056,
    BlueGain = 0x3058,
    RedGain = 0x305A,
    GreenOfBlueGain = 0x305C,
    MasterGain = 0x305E,
    ClockHalving = 0x3064,
    Subsampling = 0x30B0,
    Temperature = 0x30B2,
    TemperatureControl = 0x30B4,
    Shutter = 0x3158,
    ExposureClocks = 0x3166, // low word; the high one follows
    Link = 0x31AE,
    Defects = 0x31E0,
    DefectThreshold = 0x31E6,
};
}

namespace bits {
enum : uint16_t
{
    // reg::Control
    Stream = 0x0004,
    TriggerInput = 0x0100,
    Hold = 0x8000, // changes wait until it is cleared

    // reg::ClockHalving
    HalfOfFourLanes = 0x2000,
    HalfOfEightLanes = 0x0040,

    // reg::ReadMode
    ReverseColumns = 0x4000,
    BinRows = 0x2000,
    BinColumns = 0x0800,

    // reg::Flash
    FlashOn = 0x2000,
    FlashInverted = 0x0080,
    FlashTimed = 0x0010,

    // reg::Shutter
    TriggeredByBoard = 0x8000,
    RollingStart = 0x2000,
    StartBySoftware = 0x1000,

    // reg::Subsampling
    SkipRows = 0x0001,

    // reg::Link
    LanesField = 0x000F,
};
}

}
