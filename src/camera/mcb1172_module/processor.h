// The module's own processor: it takes short programs, and tells results in registers on the camera's bus.
#pragma once

#include "base/errors.h"
#include "link/driver_base.h"

#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <mutex>
#include <span>

namespace camera::mcb1172 {

enum Command : uint8_t
{
    ExposureMode = 0x02,
    ExposureCompensation = 0x06, // thirds of an EV
    Backlight = 0x07,
    Photometry = 0x08,
    WhiteBalance = 0x11,
    UseWhiteBalanceOffsets = 0x13,
    Flicker = 0x21,
    CaptureStill = 0x31,
    EndStill = 0x33,
    Monitor = 0x34, // and its variants, see Monitoring
    ManualFocus = 0x43,
    AutoFocus = 0x44,
    Scene = 0x51,
    Orientation = 0x52,
    BlackLevel = 0x54,
    Gain = 0x55,
    Sharpness = 0x56,
    Saturation = 0x58,
    Output = 0x5C,
    Zoom = 0x61,
    PrepareStill = 0x71,
    RefreshResult = 0x72,
    Faces = 0x81,
};

enum SettingRegister : uint8_t
{
    ImageSize = 0x20, // and the next two the rates; three more are set B
    StillSize = 0x26, // and the next
    ExposureCode = 0x60,
    Start64 = 0x64,
    WhiteRed = 0x65,
    WhiteBlue = 0x66,
    Start67 = 0x67,
    Start68 = 0x68,
    Start6A = 0x6A,
    FaceMarks = 0xE0,
    FaceAngle = 0xE1,
};

enum ResultRegister : uint8_t
{
    State = 0x33,
    ExposureTime = 0xB2, // 2 bytes, the low one first
    FocusRange = 0xB5,
    FaceCount = 0xE6,
    FirstFace = 0xE7, // 4 bytes each
};

// What the processor does. The lower digit tells of stabilization and register set B.
enum OperatingState : uint8_t
{
    Unknown = 0,
    Monitoring = 0x10,
    MonitoringLast = 0x14,
    Still = 0x20,
    StillLast = 0x24,
    Sending = 0x80,
};

// A step of a program.
struct Record
{
    uint8_t operation, reserved, a, b;

    static constexpr Record Write(uint8_t address, uint8_t value) { return {1, 0, address, value}; }
    static constexpr Record Tell(Command command, uint8_t value) { return {2, 0, value, command}; }
    static constexpr Record Execute(uint8_t code) { return {3, 0, code, 0}; }
    static constexpr Record Reach(uint8_t state) // waits for it
    {
        return {uint8_t(state & 0x0F ? 0x23 : 0x63), 0, 0xEA, state};
    }
};

// Operations throw what the camera answers.
class Processor
{
public:
    explicit Processor(CDriverBase& device) : m_device(device) {}

    void Send(std::initializer_list<Record> program);
    void Write(uint8_t address, uint8_t value) { Send({Record::Write(address, value)}); }
    void Tell(Command command, uint8_t value) { Send({Record::Tell(command, value)}); }
    void TellAndExecute(Command command, uint8_t value, uint8_t code);

    void Read(uint8_t address, std::span<uint8_t> bytes);
    uint8_t ReadByte(uint8_t address);
    uint8_t ReadState(); // throws kFailure for one that it can't have

    // Two threads must not mix steps that belong together.
    std::recursive_mutex exchange;

private:
    CDriverBase& m_device;
};

}
