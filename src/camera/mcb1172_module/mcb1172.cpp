/*
 * Brings the module up, moves its processor between monitoring, still capture and output, and
 * changes its clock. The methods send records to m_processor and keep in m_state the state that
 * they expect or read back. m_formatCode, m_halfFrames and m_moduleClock shape the monitoring
 * program, so they must be set before ApplyMonitoringMode(). StartOutput() and StopOutput() count
 * in m_outputs, and only the outermost pair reaches the module; SwitchModuleClock() relies on the
 * same pair. SetTriggerMode() prepares the module for the stills that FreezeBegin() takes.
 * Failures travel inside as exceptions, and Guarded() turns them into codes.
 */
#include "camera/mcb1172_module/mcb1172.h"

#include "base/board_types.h"
#include "camera/formats.h"
#include "platform/system.h"

#include <algorithm>

namespace camera::mcb1172 {
namespace {

constexpr uint16_t kSensorId = 77; // boards also tell 76
constexpr uint8_t kOff = 0x80;     // of command AutoFocus
constexpr uint32_t kAutomaticExposure = VY_AUTO_CAN_SENSOR_EXPOSURE | VY_AUTO_CAN_SENSOR_GAIN;

// What ends a program that was carried out.
enum Execution : uint8_t
{
    ExecutePrepareStill = 0xE5,
    ExecuteStill = 0xE9,
    ExecuteOutputOff = 0xEC, // also the first step of the start
    ExecuteOutputOn = 0xED,
};

constexpr bool IsMonitoring(uint8_t state)
{
    return state >= Monitoring && state <= MonitoringLast;
}

constexpr bool IsStill(uint8_t state)
{
    return state >= Still && state <= StillLast;
}

}

CSonyMCB1172::CSonyMCB1172(uint16_t, CDriverBase& device)
    : ClassicSensor(kSensorId, device), m_processor(device)
{
    constexpr uint32_t triggered = 0x10, free = 0x03;
    m_formats = std::make_unique<CImageFormatList>(); // the smallest first
    int32_t position = 0;
    for (const OutputSize& size : OutputSizes())
        m_formats->AddFormat(
            {.id = size.id, .modeA = size.live ? triggered | free : triggered, .position = position++});
}

int CSonyMCB1172::GetSensorInfo(SensorInfoRecord* info)
{
    std::string name = Name();
    char& interface = name[2];
    if (interface == '3' && !m_device.link.board.Is(board::kUsb3KB))
        interface = '1'; // other USB 3 boards bear this model's old name
    return FillSensorInfo(info, {.model = name, .width = 3264, .height = 2448, .pixelSize = facts.pixelSize});
}

// ---- Start

int CSonyMCB1172::InitSensor(uint32_t keep)
{
    return Guarded([&] { Initialise(keep != 0); });
}

void CSonyMCB1172::Initialise(bool keep)
{
    constexpr uint8_t usualOrientation = 15;
    // Remembered because the start itself runs at kSlow; with keep, the end goes back to this
    // clock.
    const uint8_t clockBefore = m_moduleClock;
    Check(m_device.bus.SendMessageA240(kSlow, nullptr)); // it may have another from an earlier opening
    m_moduleClock = kSlow;
    m_state = Unknown;
    // Zeroed so that WriteStillSize() writes both registers again instead of relying on what an
    // earlier opening wrote.
    m_stillSizes[0] = m_stillSizes[1] = 0;
    m_triggerMode = 0;
    m_outputs = 0;
    {
        const std::lock_guard lock(m_processor.exchange);
        m_processor.Send({Record{0x13, 0, FaceAngle, 0}});
        m_processor.Send({Record::Execute(ExecuteOutputOff)});
    }
    m_processor.Tell(AutoFocus, kOff);
    if (m_processor.ReadState() == Sending) {
        // The module still sends from before, though nothing here started it; with a count of 0
        // StopOutput() would return without doing anything.
        m_outputs = 1;
        StopOutput();
    }
    m_processor.Tell(Flicker, 1);
    m_processor.Write(Start64, 0);
    if (!keep) {
        m_whiteBalance = 0;
        m_faceSwitches = m_faceMarks = 0;
        m_faces.Hold(false);
        SetScenePreset(1);
        SetOrientation(usualOrientation);
        m_mirror = 0;
    }
    m_processor.Write(Start6A, 1);
    m_formatCode = 11;
    m_halfFrames = 30;
    ApplyMonitoringMode();
    m_exposure = ReadExposure();
    m_processor.Write(Start67, 0x3C);
    m_processor.Write(Start68, 1);
    if (keep) {
        if (!m_device.link.board.IsUsb2()) // there it comes with the size
            SwitchModuleClock(clockBefore);
        return RestoreFocus();
    }
    SetUpPicture();
    SetAutoFocus(true);
}

void CSonyMCB1172::SetUpPicture()
{
    constexpr uint8_t usualAngle = 8;
    m_processor.Tell(Gain, 0);
    m_automatic |= kAutomaticExposure;
    SetExposureMode();
    SetWhiteBalance(1);
    m_faceAngle = usualAngle;
    // The code isn't looked at, so a module that refuses these registers still starts.
    Guarded([&] {
        m_processor.Write(FaceAngle, m_faceAngle);
        m_processor.Write(FaceMarks, m_faceMarks);
    });
    SetFaceSwitch(FindFaces, false);
    m_processor.Tell(mcb1172::Sharpness, 0);
    m_processor.Tell(mcb1172::Saturation, 0);
    m_sharpness = m_saturation = 0;
}

// ---- What the processor does

// In free run. Restoring is for the output, which always takes register set A.
void CSonyMCB1172::ApplyMonitoringMode(bool stabilized, bool restore)
{
    constexpr int fastest = 60;
    // At kFast m_halfFrames is sent as it is; at kSlow it is doubled up to 60: 20 gives 40, 30
    // gives 60 and 40 also gives 60.
    const auto rate = uint8_t(m_moduleClock == kSlow ? std::min(2 * m_halfFrames, fastest) : m_halfFrames);
    const bool setB = UsesRegisterSetB() && !restore;
    // Bit 0 is stabilization, bit 1 register set B, and the same number picks the state to reach.
    // Both on give variant 3, state Monitoring + 3 and command 0x38.
    const uint8_t variant = uint8_t(stabilized + 2 * setB);
    const uint8_t first = setB ? ImageSize + 3 : ImageSize;
    const auto target = uint8_t(Monitoring + variant);
    const auto command = Command(Monitor + variant + setB); // 0x34, 0x35, 0x37, 0x38

    const std::lock_guard lock(m_processor.exchange);
    m_state = target;
    const int sent = Guarded([&] {
        m_processor.Send({Record::Write(first, m_formatCode),
                          Record::Write(setB ? first + 1 : first + 2, rate),
                          Record::Write(setB ? first + 2 : first + 1, rate), Record::Tell(command, 0),
                          Record::Reach(target)});
    });
    // The target was assumed before the send; after a failure the processor is asked where it
    // really is. The first failure is the one reported, even if this reading fails too.
    if (sent != kSuccess)
        Guarded([&] { m_state = m_processor.ReadState(); });
    Check(sent);
}

void CSonyMCB1172::ApplyTriggerSetup()
{
    // The size written here is fixed. m_formatCode only decides on the register set and
    // stabilization; the size of the stills goes through WriteStillSize().
    constexpr uint8_t size = 0x15, rate = 0x3C;
    const bool setB = UsesRegisterSetB();
    const uint8_t first = setB ? ImageSize + 3 : ImageSize;
    const bool stabilized = m_stabilized && m_formatCode >= 9;
    m_processor.Send({Record::Write(first, size), Record::Write(first + 1, rate),
                      Record::Write(first + 2, rate),
                      Record::Tell(Command(Monitor + 3 * setB + stabilized), 0), Record::Reach(Monitoring)});
    m_triggerUsedSetB = setB;
}

// A lost answer gets another try.
void CSonyMCB1172::ReadState()
{
    if (Guarded([&] { m_state = m_processor.ReadState(); }) != kSuccess)
        m_state = m_processor.ReadState();
}

void CSonyMCB1172::ReturnToMonitoring()
{
    ReadState();
    constexpr uint8_t lastToLeave = 0x50;
    if (m_state >= Still && m_state <= lastToLeave) {
        // A failure here isn't reported; the state read afterwards shows whether the module left,
        // and FreezeBegin() checks it.
        Guarded([&] {
            m_processor.Send({Record{0x23, 0, 0, 0}, Record::Tell(EndStill, 0), Record::Reach(Monitoring)});
        });
        ReadState();
    }
}

void CSonyMCB1172::WriteStillSize()
{
    for (int i = 0; i < 2; ++i) {
        // Each copy is renewed right after its own write, so after a failure between the two only
        // the second register is written again.
        if (m_stillSizes[i] == m_formatCode)
            continue;
        m_processor.Write(uint8_t(StillSize + i), m_formatCode);
        m_stillSizes[i] = m_formatCode;
    }
}

int CSonyMCB1172::FreezeBegin()
{
    return Guarded([&] {
        ReturnToMonitoring();
        WriteStillSize();
        ReadState();
        Require(IsMonitoring(m_state) || IsStill(m_state), kFailure);
        const bool isAutomatic = m_automatic & kAutomaticExposure;
        // If the preparation fails, the picture is taken all the same.
        if (isAutomatic)
            Guarded([&] { m_processor.TellAndExecute(PrepareStill, 1, ExecutePrepareStill); });
        // Both automatics on give 4 | 2 = 6; exposure counts as automatic when either of its two
        // flags is set.
        const auto functions = uint8_t((m_autoFocus ? 4 : 0) | (isAutomatic ? 2 : 0));
        m_processor.Send(
            {Record::Tell(CaptureStill, functions), Record::Reach(Still), Record::Execute(ExecuteStill)});
        ReadState();
    });
}

// ---- Output

int CSonyMCB1172::BeginStandby()
{
    return Guarded([&] { StartOutput(); });
}

int CSonyMCB1172::EndStandby()
{
    constexpr uint32_t automaticsSettle = 1010; // ms
    const int code = Guarded([&] { StopOutput(); });
    // Blocks the caller for about a second while an automatic function is on.
    if (code == kSuccess && (m_automatic || m_autoFocus))
        platform::SleepMs(automaticsSettle);
    return code;
}

void CSonyMCB1172::StartOutput()
{
    if (++m_outputs > 1)
        return;
    m_savedHalfFrames = m_halfFrames;
    m_halfFrames = 30;
    const int code = Guarded([&] {
        ReturnToMonitoring();
        ApplyMonitoringMode(false, true);
        m_processor.Send({Record::Tell(Output, 1), Record::Reach(Sending), Record::Execute(ExecuteOutputOn)});
        m_state = Sending;
    });
    // The count is 1 here, so this StopOutput() takes the full way back; the first failure is
    // thrown afterwards.
    if (code != kSuccess)
        Guarded([&] { StopOutput(); });
    Check(code);
}

// Lost steps are tried again: without them the module sends no more images.
void CSonyMCB1172::StopOutput()
{
    // Inner stops only count down, and a stop without a start leaves 0.
    if (m_outputs != 1) {
        m_outputs = std::max(m_outputs - 1, 0);
        return;
    }
    // The first two attempts are guarded; the third isn't, so its exception reaches the caller.
    const auto insist = [](const auto& step) {
        constexpr int kTries = 3;
        for (int n = 1; n < kTries; ++n)
            if (Guarded(step) == kSuccess)
                return;
        step();
    };
    // When SwitchModuleClock() failed to change the clock, m_moduleClock is still the old one and
    // is sent again here.
    insist([&] { Check(m_device.bus.SendMessageA240(m_moduleClock, nullptr)); });
    insist([&] {
        m_processor.Send(
            {Record::Tell(Output, 0), Record::Reach(Monitoring), Record::Execute(ExecuteOutputOff)});
    });
    m_outputs = 0; // else the next attempt finds it on
    // Must come before ApplyMonitoringMode(), which takes the rate from it.
    m_halfFrames = m_savedHalfFrames;
    insist([&] { ApplyMonitoringMode(); });
    RestoreFocus();
}

void CSonyMCB1172::RestoreFocus()
{
    if (m_autoFocus)
        return SetAutoFocus(true);
    const uint32_t position = m_focusPosition;
    m_processor.Tell(AutoFocus, kOff);
    if (position)
        SetManualFocus(position);
}

// The clock can't change while images leave the module.
void CSonyMCB1172::SwitchModuleClock(uint8_t clock)
{
    if (clock == m_moduleClock)
        return;
    StartOutput();
    // The code is kept and checked only after StopOutput(), so a refused clock doesn't leave the
    // output started.
    const int sent = m_device.bus.SendMessageA240(clock, nullptr);
    if (sent == kSuccess)
        m_moduleClock = clock;
    StopOutput();
    Check(sent);
    if (!(m_automatic & VY_AUTO_CAN_SENSOR_EXPOSURE))
        WriteExposure(m_exposure); // its codes go by the clock
}

int CSonyMCB1172::SetTriggerMode(uint32_t mode)
{
    return Guarded([&] {
        const uint32_t before = m_triggerMode;
        if (mode == 0) {
            ReturnToMonitoring();
            // ClockForSize() goes by IsTriggered(), so the new mode must stand before it is asked;
            // a failure puts the old one back.
            m_triggerMode = 0;
            const int code = Guarded([&] {
                if (m_device.link.board.IsUsb2())
                    SwitchModuleClock(ClockForSize());
                ApplyMonitoringMode();
            });
            if (code != kSuccess)
                m_triggerMode = before;
            return Check(code);
        }
        m_triggerMode = mode;
        const int code = Guarded([&] {
            // A clock change ends in ApplyMonitoringMode(), which writes the same registers as
            // ApplyTriggerSetup(), so the trigger's setup must follow it.
            SwitchModuleClock(ClockForSize());
            ApplyTriggerSetup();
            WriteStillSize();
        });
        if (code != kSuccess)
            m_triggerMode = before;
        Check(code);
    });
}

int CSonyMCB1172::SetExternalTrigger()
{
    return Size().live ? kSuccess : kWrongCaptureMode;
}

void CSonyMCB1172::StopWorkers()
{
    m_faces.Stop();
}

}
