// The registers of the PYTHON sensors, of 16 bits, and the words of the camera's timer.
#pragma once

#include <cstdint>

namespace camera::python {

namespace reg {
enum : uint16_t
{
    Variant = 1,
    ChipConfiguration = 2,
    ResetPll = 8,
    ResetClockGenerator = 9,
    ResetAnalog = 10,
    PllPower = 16,
    ClockInput = 20,
    ClockGenerator = 32,
    LogicEnable = 34,
    ColumnPower = 40,
    KneeLevels = 41, // four bits each
    FrontEndPower = 48,
    BiasPower = 64,
    Bias = 66,
    ChargePump = 72,
    LvdsPower = 112,
    SyncCodes = 117, // the first of ten
    BlackTarget = 128,
    BlackControl = 129,
    TestControl = 144,
    TestLowBytes = 146, // two in each of four registers
    TestHighBits = 150,
    Sequencer = 192,
    LineDelay = 193,
    Integration = 194,
    ActiveWindows = 195,
    BlackLines = 197,
    TimeUnit = 199, // clock periods, in which the next four count: half a line
    FrameLength = 200,
    Exposure = 201,
    AfterFirstKnee = 202,
    AfterSecondKnee = 203,
    AnalogGain = 204,
    DigitalGain = 205, // 128 is 1
    LineOverhead = 209,
    CalibrationPointer = 216,
    ReadoutPointer = 220,
    Windows = 256,
    Program = 384,
    CalibrationStep = 464, // a word of the program
    Count = 512,
};
}

namespace bits {
enum : uint16_t
{
    // reg::Variant
    VariantField = 0x300,

    // reg::ClockGenerator
    AnalogClock = 0x1,
    LogicClock = 0x2,
    FromPll = 0x4,
    EightBitClock = 0x8,
    LanesField = 0x30,
    ClockBandField = 0x3000,

    // reg::ChargePump
    Pumps = 0x7,

    // reg::BlackControl
    AutomaticBlack = 0x1,
    BlackOffsetField = 0x3FE,
    BlackOffsetDown = 0x400,
    EightBitData = 0x2000,

    // reg::TestControl
    TestPatternOn = 0x9,

    // reg::Sequencer
    Run = 0x1,
    ShortLines = 0xC,
    TriggeredSlave = 0x30,
    LongLineOverhead = 0x40,
    Subsampling = 0x80,
    Binning = 0x100,
    MonitorField = 0x3800,
    MonitorForTrigger = 0x2800,

    // reg::Integration
    FirstKnee = 0x1,
    SecondKnee = 0x2,
    FinishFrameAtStop = 0x20,
    SkipColumns = 0x400,
    SkipRows = 0x800,
    BinColumns = 0x1000,
    BinRows = 0x2000,

    // reg::AnalogGain
    GainWithNextFrame = 0x2000,

    // reg::CalibrationPointer and reg::ReadoutPointer
    PointerField = 0x7F,

    // reg::CalibrationStep
    DelayField = 0xF,
};
}

// With a trigger the camera times the exposure. Each pair counts up to an event and from there to the frame's
// end, in microseconds divided by the prescaler.
enum TimerWord : uint8_t
{
    kExposureWord = 0,
    kAfterExposureWord = 1,
    kFirstKneeWord = 2,
    kAfterFirstKneeWord = 3,
    kSecondKneeWord = 4,
    kAfterSecondKneeWord = 5,
    kPrescalerWord = 6,
};

}
