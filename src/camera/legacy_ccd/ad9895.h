// The AD9895 of a classic CCD camera. The chip can't be read: the library keeps an image of its registers,
// changes that, and sends cells in messages to the camera, whose firmware programs the chip.
#pragma once

#include "camera/legacy_ccd/ad9895_map.h"
#include "camera/legacy_ccd/register_set.h"

#include <array>
#include <cstdint>
#include <string>

struct CDriverBase;

namespace legacy_ccd {

enum SyncMode : uint8_t
{
    SyncLow = 0,
    SyncHigh = 1,
    SyncHold = 3, // holds are counted: the first and the last release reach the camera
    SyncRelease = 4,
    SyncRestart = 5,
};

// What the firmware needs to run frames by itself. Lines count from the start of the frame.
struct ExposureRecord
{
    struct Frame
    {
        uint16_t subLines = 0; // those with a substrate pulse, which empties the pixels
        uint16_t lines = 0;
    };

    Frame triggered; // the frame that a trigger starts
    Frame readout;   // the one after it
    Frame freeRunning;
    bool runsFree = false;
    uint16_t vdRise = 0;
    uint16_t longExposureFrames = 0;
    uint16_t gateMask = 0;
};

// What the sensor's program has laid down. Lengths and positions in a line are pixel clocks.
struct TimingValues
{
    bool hdOffsetting = false, vdOffsetting = true;
    uint16_t vdOffset = 0; // added to VDRISE
    uint16_t hdOffsetLeft = 0, hdOffsetRight = 0;
    uint16_t hdLength = 0;
    uint16_t subEnd = 0;                                          // where the substrate pulse ends
    uint16_t sgStart = 0;                                         // where the sensor-gate pulse begins
    uint16_t vdLength = 0, vdExtension = 0, vdExtensionLimit = 0; // lines
    uint32_t pixelClock = 0;                                      // MHz
    double minimumExposure = 220;                                 // us
    bool valid = true;                                            // false: no sync message is sent

    void SetVdLen(uint16_t lines); // up to 4094; without an extension
};

struct TimeRange
{
    double minimum = 0, maximum = 0, increment = 0;
};

// Operations that answer an int give a return code. None throws.
class CAD9895
{
public:
    explicit CAD9895(CDriverBase& device, bool color = false) : m_device(device), m_color(color) {}

    TimingValues timing;

    // ---- The register image; nothing is sent
    bool Set6(TgRegister cell, uint32_t value);
    bool Set12(TgRegister pair, uint16_t value);
    bool Set(TgRegister reg, uint32_t value); // one of the two, by its width
    uint8_t Get6(TgRegister cell) const;
    uint16_t Get12(TgRegister pair) const;

    // ---- Sending cells of the image
    bool Write(TgRegister first, uint16_t cells = 1); // a message for each register; a pair goes whole
    int SendCells(TgRegister first, uint32_t cells);  // up to 7 in one message
    bool SendCellRange(TgRegister first, uint32_t cells);
    int SendWords(TgRegister first, uint32_t pairs); // up to 14, each cell with its address
    bool Put(TgRegister reg, uint32_t value) { return Set(reg, value) && Write(reg); }
    int WriteRegister(uint32_t value, uint32_t address, bool send); // one cell, also the half of a pair

    // ---- Messages to the firmware
    bool SetSync(uint8_t mode);
    int SendSyncMessage(uint8_t mode);
    bool SetLED(uint8_t value);
    bool SendValueMessage(uint32_t value);
    bool SendShutterMessage(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth);
    bool SendShutterCountMessage(uint16_t first, uint16_t second, uint16_t third);
    bool SendGainMessage(uint16_t ccdGain, uint16_t black, std::array<uint8_t, 4> pixelGains);
    bool SendGains();                 // those of the image
    bool SetPixelGains(uint8_t code); // all four; the image follows when the camera has them
    int SendExposureRecord(const ExposureRecord& record);

    // ---- The chip's state
    int StartTiming(); // into standby
    int StopTiming();  // back from it
    bool SetColorMode(bool color);
    bool IsColor() const { return m_color; }
    void UpdateClampPolarities();
    int SetVdHdOff(int mode);
    int SetCliDivide(uint8_t value);
    void PulseCliDivide();

    // ---- Calibration
    int InitFrontEnd();      // of a camera that has just been switched on
    bool ApplyRegisterSet(); // for timing.pixelClock; false: there is none, or it didn't arrive
    const CcdRecord& GetRegisterSet() const { return m_registerSet; } // size 0: none

    // ---- Exposure (ms) and frame rate for lines that are all alike; clocks in MHz, thresholds in us.
    // Setters answer what is set now, -1 after a failure. An exposure of 0 is the longest.
    struct ShutterProgram
    {
        ExposureRecord::Frame triggered, readout;
    };
    double GetExposure(int clock) const;
    TimeRange GetExposureLimits(int clock) const;
    double GetFrameRate(int clock) const;
    TimeRange GetFrameTimeLimits(int clock) const; // s
    ExposureRecord::Frame ComputeShutterLines(double ms, int clock) const;
    ShutterProgram ComputeShutterProgram(double ms, int clock, double threshold); // sets SUBCKNUM
    double SetExposure(double ms, int clock, bool neverFreeRunning);
    double SetExposureDirect(double ms, int clock, bool byMessage);
    double SetExposureLong(double ms, int clock, double threshold);
    double SetFrameRate(double fps, int clock, bool hold); // hold: the next exposure brings it along

private:
    class Message;

    int Send(Message& message, uint32_t length);
    uint16_t WithHdOffset(uint16_t address, uint16_t position) const;
    int LoadRegisterSet();

    CDriverBase& m_device;
    std::array<uint8_t, kCells> m_image{};
    uint16_t m_syncHolds = 0;
    CcdRecord m_registerSet{.size = 0};
    bool m_color;
};

// Values of the low half of OPRMODE.
enum PowerMode : uint8_t
{
    PowerOn = 16,
    PowerFastStandby = 17,
    PowerStandby = 19,
};
inline constexpr uint32_t kWakeUpMs = 510;

// Values of CTLMODE.
inline constexpr uint8_t kPixelGainsByColor = 9, kOutputsHigh = 32;

uint8_t PxgaGainCode(int32_t percent);        // of the pixel gain amplifier: 6 bits with a sign
int32_t ParseNumber(const std::string& text); // decimal, or hexadecimal after "0x"

}
