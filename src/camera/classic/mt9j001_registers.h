// The registers of the MT9J001, of 16 bits unless said otherwise. The odd address is that of the low byte.
#pragma once

#include <cstdint>

namespace mt9j001 {

enum Address : uint16_t
{
    ModelId = 0x0000,
    Revision = 0x0002,  // 8 bits
    GroupHold = 0x0104, // 8 bits: 1 holds changes back until it is cleared
    VideoPixelDivider = 0x0300,
    VideoSystemDivider = 0x0302,
    PllDivider = 0x0304,
    PllMultiplier = 0x0306,
    OutputPixelDivider = 0x0308,
    OutputSystemDivider = 0x030A,
    OutputWidth = 0x034C,
    OutputHeight = 0x034E,
    ScalingMode = 0x0400,
    ScaleFactor = 0x0404, // sixteenths
    FirstRow = 0x3002,
    FirstColumn = 0x3004,
    LastRow = 0x3006,
    LastColumn = 0x3008,
    FrameRows = 0x300A,
    LineClocks = 0x300C,
    ShutterRows = 0x3012,
    ClockControl = 0x3016,
    ResetControl = 0x301A,
    StreamControl = 0x301B, // 8 bits
    Orientation = 0x301D,   // 8 bits: 1 mirrors columns
    BlackLevel = 0x301E,
    TriggerHold = 0x3022, // 8 bits: as GroupHold, while the sensor waits for triggers
    PadControl = 0x3026,
    ReadMode = 0x3040,
    GreenGain1 = 0x3056,
    BlueGain = 0x3058,
    RedGain = 0x305A,
    GreenGain2 = 0x305C,
    OutputDrivers = 0x306E,
    TestPattern = 0x3070,
    TestRed = 0x3072,
    TestGreen1 = 0x3074,
    TestBlue = 0x3076,
    TestGreen2 = 0x3078,
    GlobalResetStart = 0x3160,
    GlobalResetEndLow = 0x3166,
    GlobalResetEndHigh = 0x3168,
    LowGainControl = 0x3172,
    BinningControl = 0x3178,
};

constexpr uint32_t kStreams = 0x04; // of StreamControl

}
