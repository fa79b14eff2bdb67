// Power, start and stop of the sensor, and the way back from a change that failed half-way.
#include "camera/aptina/aptina1590.h"

#include "link/features/request_manager.h"
#include "platform/system.h"

#include <algorithm>
#include <span>

namespace camera::aptina {

namespace {

// Power lines of the sensor.
constexpr uint8_t kSensorSupply = 1, kAllSupplies = 7;
constexpr uint32_t kRestMs = 100;

constexpr uint32_t kIdentification = 0x0050;
constexpr int64_t kPatienceMs = 5000;

struct StartValue
{
    uint16_t address, mask, value;
};

// As the sensor's maker wants them.
constexpr StartValue kStartValues[]{
    {0x3026, 0xFFF0, 0xFDF0},
    {reg::Control, 0x131C, 0x0300},
    {reg::Shutter, 0xFFFF, 0x2000},
    {0x3EDE, 0x4000, 0x4000},
    {reg::TemperatureControl, 0x0011, 0x0011},
};
constexpr StartValue kLvdsValues[]{{0x31BE, 0x000C, 0x0008}, {reg::Link, 0xFFF0, 0x0300}};
constexpr StartValue kMipiValues[]{{0x31BE, 0x000C, 0x0004}, {reg::Link, 0xFFF0, 0x0200}};

// For rows that begin together; the last two go out behind those of the pixel clock.
constexpr StartValue kTogetherValues[]{{0x31C6, 0xFFFF, 0x040A}, {0x31C0, 0xFFFF, 0xC000}};
constexpr StartValue kLastTogetherValues[]{{0x3154, 0xFFFF, 0x3207}, {0x315E, 0x0030, 0}};

}

data_interface::iDataInterface& CCameraAptina1590::Link()
{
    if (m_onMipi)
        return m_mipi;
    return m_lvds;
}

int CCameraAptina1590::InitSensor(uint32_t)
{
    return Guarded([&] { Start(); });
}

int CCameraAptina1590::BeginStandby()
{
    if (m_power != Power::On)
        return kSuccess;
    return Apply([&] {
        StopReadout();
        SwitchOff();
        m_power = Power::Standby;
    });
}

int CCameraAptina1590::EndStandby()
{
    if (m_power != Power::Standby)
        return m_power == Power::On ? kSuccess : InitSensor(1);
    const int result = Guarded([&] {
        SwitchOn();
        StartReadout();
        m_power = Power::On;
    });
    return result == kSuccess ? result : InitSensor(1);
}

// The board closes.
void CCameraAptina1590::OnBoardClose()
{
    if (m_device.driver.IsOpen())
        m_device.SendControlBits(Supplies::Off, kAllSupplies, m_set.clock.BoardClock());
}

void CCameraAptina1590::Start()
{
    const auto write = [&](std::span<const StartValue> values) {
        for (const auto& [address, mask, value] : values)
            WriteField(address, mask, value);
    };
    m_streaming = false;
    Check(Link().PowerDown());
    RestartSensor(kRestMs);
    write(kStartValues);
    write(m_onMipi ? kMipiValues : kLvdsValues);
    if (m_canStartTogether)
        write(kTogetherValues);
    ProgramDefectCorrection();
    ProgramClock({});
    ProgramArea();
    ProgramTrigger();
    ReadLimits();
    ProgramTiming();
    ProgramGains();
    ProgramFlash();
    if (m_canStartTogether) {
        write(kLastTogetherValues);
        RestartFrames();
    }
    StartReadout();
    m_power = Power::On;
}

// Should the camera fail again, the next change begins with another attempt.
void CCameraAptina1590::Recover()
{
    m_needsRecovery = Guarded([&] { Start(); }) != kSuccess;
}

void CCameraAptina1590::SwitchOff()
{
    Check(m_device.SendControlBits(Supplies::Off, kSensorSupply, m_set.clock.BoardClock()));
}

// The sensor has forgotten everything. Registers that were written directly come back with the others.
void CCameraAptina1590::SwitchOn()
{
    constexpr uint8_t kInOneTransfer = 2;
    const uint32_t clock = m_set.clock.BoardClock();
    Check(m_device.SendControlBits(Supplies::On, kAllSupplies, clock));
    Check(m_device.bus.SendMessageA240(clock, nullptr));
    AwaitSensor();
    Check(m_registers->BeginBatch());
    const int written = m_registers->WriteBackAll();
    const int sent = m_registers->FlushBatch(kInOneTransfer);
    Check(written != kSuccess ? written : sent);
    ProgramGains(); // each of which changes the others
}

void CCameraAptina1590::RestartSensor(uint32_t restMs)
{
    SwitchOff();
    platform::SleepMs(restMs);
    SwitchOn();
    platform::SleepMs(kRestMs);
}

// Some boards have the sensor at another address.
void CCameraAptina1590::AwaitSensor()
{
    uint32_t found = 0;
    if (m_canStartTogether && m_registers->Read(reg::Identification, &found, true) != kSuccess)
        ConnectTo(m_busAddress == kBusAddress ? kOtherBusAddress : kBusAddress);
    const oslib::Stopwatch waited;
    while (Read(reg::Identification, true) != kIdentification) {
        platform::SleepMs(1);
        Require(waited.ElapsedMs() <= kPatienceMs, kFailure);
    }
}

// The first frames are short, so that the link soon finds their beginning.
void CCameraAptina1590::StartReadout()
{
    constexpr uint32_t kFirstFramesMs = 50;
    constexpr double kLongestWaitMs = 1000; // for the first whole frame
    WriteAtOnce({{reg::ExposureLines, 1}, {reg::FrameLength, ShortestFrame()}});
    SetBits(reg::Control, bits::Stream, true);
    platform::SleepMs(kFirstFramesMs);
    Check(Link().PowerUp());
    m_sinceStart.Restart();
    m_streaming = true;
    ProgramTiming();
    if (!m_set.triggered && m_canStartTogether)
        platform::SleepMs(static_cast<uint32_t>(std::min(1000 / FrameRate(), kLongestWaitMs)));
}

void CCameraAptina1590::StopReadout()
{
    constexpr uint32_t kLastFrameMs = 100;
    m_streaming = false;
    Check(Link().PowerDown());
    SetBits(reg::Control, bits::Stream, false);
    platform::SleepMs(kLastFrameMs);
}

// Past the copy of its value: the sensor takes the command away by itself.
void CCameraAptina1590::RestartFrames()
{
    constexpr uint32_t kRestart = 0x0002;
    Check(m_requestManager->WriteRegister(reg::Control, bits::TriggerInput | bits::Stream | kRestart));
}

}
