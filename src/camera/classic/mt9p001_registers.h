// The registers of the MT9P001.
#pragma once

#include <cstdint>

namespace mt9p001 {

enum Address : uint8_t
{
    ChipVersion = 0x00,
    RowStart = 0x01,
    ColumnStart = 0x02,
    RowSize = 0x03, // less one, as the next
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    OutputControl = 0x07,
    ShutterWidthHigh = 0x08,
    ShutterWidth = 0x09, // rows
    PixelClockControl = 0x0A,
    Restart = 0x0B,
    ShutterDelay = 0x0C,
    ReadMode1 = 0x1E,
    ReadMode2 = 0x20,
    RowMode = 0x22, // skipped rows, and above them the binned ones
    ColumnMode = 0x23,
    GreenGain1 = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    GreenGain2 = 0x2E,
    GlobalReset = 0x30,
    TestData = 0x32,
    GlobalGain = 0x35,
    GainScheme = 0x3E,
    AnalogA = 0x42,
    AnalogB = 0x43,
    BlackLevelTarget = 0x49,
    Calibration = 0x4D,
    GreenOffset1 = 0x60,
    GreenOffset2 = 0x61,
    BlackLevelControl = 0x62,
    RedOffset = 0x63,
    BlueOffset = 0x64,
    TestPattern = 0xA0,
    TestGreen = 0xA1,
    TestRed = 0xA2,
    TestBlue = 0xA3,
    TestBarWidth = 0xA4,
};

enum OutputBit : uint16_t
{
    Synchronize = 0x0001, // holds changes back until it is cleared
};

enum RestartBit : uint16_t
{
    BeginFrame = 0x0001,
    Pause = 0x0002,
};

enum ReadMode1Bit : uint16_t
{
    GlobalShutter = 0x0080,
    Snapshot = 0x0100,
};

}
