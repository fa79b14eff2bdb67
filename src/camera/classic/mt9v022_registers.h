// The registers of the MT9V022.
#pragma once

#include <cstdint>

namespace mt9v022 {

enum Address : uint8_t
{
    ChipVersion = 0x00,
    ColumnStart = 0x01,
    RowStart = 0x02,
    RowSize = 0x03,
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    ChipControl = 0x07,
    FirstKneeRows = 0x08,
    SecondKneeRows = 0x09,
    ShutterControl = 0x0A,
    ShutterWidth = 0x0B, // rows
    ReadMode = 0x0D,
    PixelMode = 0x0F,
    ColumnBias = 0x15,
    Companding = 0x1C,
    RowStrobe = 0x21,
    RowReset = 0x28,
    RowSample = 0x29,
    AdcReference = 0x2C,
    PixelTiming = 0x2F,
    FirstKneeLevel = 0x31,
    SecondKneeLevel = 0x32,
    ThirdKneeLevel = 0x33,
    LastKneeLevel = 0x34,
    AnalogGain = 0x35,
    HighestAutoGain = 0x36,
    BlackLevelControl = 0x47,
    BlackLevelValue = 0x48,
    RowNoiseControl = 0x70,
    DarkLevel = 0x72,
    RowNoiseConstant = 0x73,
    ClockPolarity = 0x74, // and that of the valid lines
    TestPattern = 0x7F,
    TileWeights = 0x81, // the first of 25
    TileWeightsLast = 0x98,
    TileColumns = 0x99, // six edges, and those of the rows
    TileRows = 0x9F,
    AutoReference = 0xA5,
    ShutterSkip = 0xA6,
    ShutterSpeed = 0xA8,
    GainSkip = 0xA9,
    GainSpeed = 0xAB,
    AutoControl = 0xAF,
    MeasuredPixels = 0xB0,
    GainInUse = 0xBA,
    ShutterInUse = 0xBB,
    Brightness = 0xBC,
    LongestAutoShutter = 0xBD,
    AnalogControl = 0xC2,
};

enum Bit : uint16_t
{
    Snapshot = 0x0010,         // of ChipControl
    AdjustsKnees = 0x0100,     // of ShutterControl, as the next
    SingleKnee = 0x0200,       //
    MirrorsColumns = 0x0020,   // of ReadMode
    HighDynamicRange = 0x0040, // of PixelMode
    CorrectsRowNoise = 0x0020, // of RowNoiseControl
    ManualBlackLevel = 0x0001, // of BlackLevelControl
    ShowsTest = 0x2000,        // of TestPattern
    ShutterRuns = 0x0001,      // of AutoControl, as the next
    GainRuns = 0x0002,         //
};

}
