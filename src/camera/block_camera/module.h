// How the camera talks to the block camera's own processor: registers, commands, and the reports by which it
// tells that it has carried them out.
#pragma once

#include "link/features/request_manager.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>

namespace camera::block_camera {

// Of 8 bits. Longer values follow one another, the low byte first.
enum class Register : uint16_t
{
    Report = 0x0003, // a byte of its own, a state, and what it is about
    Acknowledge = 0x0006,
    FocusOnCentre = 0x010C,
    FocusX = 0x0115,
    FocusY = 0x0116,
    RedOffset = 0x020A,
    BlueOffset = 0x020B,
    Shutter = 0x030E,
    State = 0x040A,
    ExposureNow = 0x040D,    // 0.1 ms, 16 bits
    LongestShutter = 0x090A, // that the automatic exposure may choose; 0: any
    Start0B0A = 0x0B0A,      // this and the other Starts get fixed values
    FrameRate = 0x0C14,      // half frames a second, as the next
    FrameRateToo = 0x0C15,
    Start0C17 = 0x0C17,
    Start0C18 = 0x0C18,
    Flash = 0x0D0B,
    FaceMarks = 0x0F0A,
    FaceSearch = 0x0F0B,
    FaceCount = 0x0F10,
    Faces = 0x0F20, // 16 bytes each
    Start0FA0 = 0x0FA0,
    Start0FA1 = 0x0FA1,
    Start0FA2 = 0x0FA2,
    FaceLineWidth = 0x0FB8,
    NoiseReduction = 0x120A,
};

enum class WordRegister : uint16_t // of 16 bits
{
    StillWidth = 0x0A0A,
    StillHeight = 0x0A0C,
    StillWidthToo = 0x0A0E,
    StillHeightToo = 0x0A10,
    LiveWidth = 0x0C0E,
    LiveHeight = 0x0C10,
};

enum class Command : uint8_t
{
    SetAutomatic = 0x02,
    SetCorrection = 0x06,
    SetBacklight = 0x07,
    SetMetering = 0x08,
    SetWideRange = 0x0A,
    SetWhiteBalance = 0x11,
    UseColourOffsets = 0x13,
    SetAntiFlicker = 0x21,
    TakeStill = 0x31,
    EndStill = 0x33,
    PrepareStills = 0x34, // the next does so stabilised
    SendStill = 0x36,
    GoLive = 0x37, // the next does so stabilised
    MoveFocus = 0x43,
    SetFocusMode = 0x44,
    LimitExposure = 0x51,
    SetMirror = 0x52,
    SetBlackLevel = 0x54,
    SetGain = 0x55,
    SetSharpness = 0x56,
    SetSaturation = 0x58,
    SetZoom = 0x61,
    Settle = 0x71,
    MeasureExposure = 0x72,
    DetectFaces = 0x81,
    ApplyFaceMarks = 0x82,
    ApplyFocusArea = 0xA0,
};

enum class Report : uint8_t
{
    Started = 0xE1,
    Zoomed = 0xE2,
    Settled = 0xE5, // or not yet, by its state
    Mirrored = 0xE6,
    FocusMoved = 0xE7,
    StartedLast = 0xE8,
    StillTaken = 0xE9,
    State = 0xEA, // has changed
    StartedOptics = 0xEC,
    ExposureMeasured = 0xEF,
    WideRangeSet = 0xF0,
    FocusRun = 0xF6, // goes on or has ended, by its state
};

// All operations throw. Any thread may call.
class Module
{
public:
    explicit Module(CRequestManager& channel) : m_channel(channel) {}

    void Write(Register address, uint8_t value);
    void Write(WordRegister address, uint16_t value);
    void Read(Register address, std::span<uint8_t> values, uint16_t offset = 0);
    uint8_t Read(Register address);
    void Send(Command command, uint8_t parameter);

    // Sends the command and waits for its report; returns the state that comes with it.
    uint8_t Do(Command command, uint8_t parameter, Report report, uint32_t timeoutMs);
    void ChangeState(Command command, uint8_t parameter, uint8_t state, uint32_t timeoutMs);
    uint8_t WaitFor(Report report, uint32_t timeoutMs, const std::atomic<bool>* cancelled = nullptr);

    // The module reports one thing after the other. Whoever expects a report keeps the turn, so that nobody
    // else brings one. A focus run reports when it ends: until then all others wait.
    using Turn = std::unique_lock<std::recursive_mutex>;
    Turn TakeTurn();
    void BeginFocusRun(); // with the turn
    void EndFocusRun();

    int32_t ReadLensPosition();
    std::string ReadStamp(); // number and date of the module, such as 2A-20150814-093005
    uint8_t ReadStartByte();
    void WriteStartByte(uint8_t value);

private:
    void Write(uint8_t space, uint16_t address, std::span<const uint8_t> data);
    void Read(uint8_t operation, uint16_t address, std::span<uint8_t> values);
    void OpenExtendedSpace();
    uint8_t ReadExtended(uint16_t address);
    void DropOldReports();

    CRequestManager& m_channel;
    std::recursive_mutex m_turn, m_exchange; // taken in this order
    std::condition_variable_any m_runEnded;
    bool m_focusRuns = false;               // guarded by the turn
    std::atomic<bool> m_reportLeft = false; // by a wait that failed
};

}
