// Start, standby and power of the sensor, and the way back from a change that failed half-way.
#include "camera/imx/imx_camera.h"
#include "link/timing.h"
#include "platform/system.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace camera::imx {

namespace {

// Power lines of the sensor, with the parameter that the board wants.
constexpr uint8_t kAllSupplies = 7;
constexpr uint8_t kMainSupply = 1;
constexpr uint16_t kSupplyParameter = 0x4A;

}

int CCameraSonyImx::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        StartSensor(keep);
        if (!keep)
            SetMergeMode(LineScan::kOff);
    });
}

void CCameraSonyImx::StartSensor(bool keep)
{
    m_set.bitMode = m_set.wantedBitMode = m_timingMaps.tenBits.count != 0 ? kTenBits : kTwelveBits;
    UpdatePixelClockList();
    StopDataInterface();
    PowerCycle();

    EnterStandby();
    ProgramStart(keep);
    RunUpdateList(Change::All);
    LeaveStandby();
    m_link.SetIoModeNibble(1);
}

void CCameraSonyImx::ProgramStart(bool)
{
    SetBitModeChecked(m_set.bitMode);
    SetPixelClock(Ask(&CCamera::GetDefaultPixelClock));
    WriteStartRegisters();
    double fps = 0;
    Check(GetDefaultFrameRate(&fps));
    SetFrameRateInternal(fps);
}

int CCameraSonyImx::BeginStandby()
{
    const int result = Apply([&] {
        EnterStandby();
        Check(m_device.SendControlBits(Supplies::Off, kMainSupply, kSupplyParameter));
    });
    m_livePaused = false;
    return result;
}

int CCameraSonyImx::EndStandby()
{
    const Settings kept = m_set;
    const int result = InitSensor(1);
    if (kept.pixelClock == 0) // there was nothing yet to put back
        return result;
    m_set = kept;
    return result != kSuccess ? result : Guarded([&] { WhileInStandby([&] { ProgramSettings(); }); });
}

void CCameraSonyImx::ProgramSettings()
{
    WriteBitModeRegisters(m_set.bitMode);
    UpdatePixelClockList();
    SetPixelClock(m_set.pixelClock);
    SetFrameRateInternal(m_set.frameRate);
    SetExposureLines(ExposureLines(m_set.exposure));
    RunUpdateList(Change::All);
}

// Some of the change's registers have been written, and the link may be up or down. Should the camera fail
// again, the next change takes it through standby anew.
void CCameraSonyImx::RecoverFromStandby()
{
    m_inStandby = false;
    const auto restore = [&] {
        if (!m_set.merge.IsOn())
            EndMergingOnBoard();
        ProgramSettings();
    };
    if (Guarded([&] { WhileInStandby(restore); }) != kSuccess)
        Guarded([&] { StartDataInterface(); }); // a sensor that hears nothing has not gone to sleep either
    m_inStandby = false;
    ResumeLive();
}

void CCameraSonyImx::EnterStandby()
{
    uint32_t endless = 0;
    if (m_link.IsRunningOrThrow() && m_link.IsLiveEndless(&endless)) {
        m_livePaused = true;
        std::ignore = m_link.StopLive(VY_STOP_NOW); // images that go on only see the change half done
    }
    if (std::exchange(m_inStandby, true))
        return;
    ++m_standbyCount;
    StopDataInterface();
    SetBits(m_wiring.standby, m_wiring.standbyBits, true);
}

void CCameraSonyImx::LeaveStandby()
{
    WakeUp();
    m_inStandby = false;
    ResumeLive();
}

void CCameraSonyImx::WakeUp()
{
    SetBits(m_wiring.standby, m_wiring.standbyBits, false);
    StartDataInterface();
    if (m_set.triggered)
        platform::SleepMs(20);
    else {
        // The first frame may still be exposed with the old settings.
        m_link.GetTimeoutControl()->SetExposureAndFrameRate(m_set.exposure, m_set.frameRate);
        const uint32_t frame = m_link.GetFramePeriodMs() / std::max(ReadingsPerImage(), 1u);
        Check(m_device.messages.SendTimedCommand(1, frame, frame, frame));
    }
}

void CCameraSonyImx::ResumeLive()
{
    if (std::exchange(m_livePaused, false))
        std::ignore = m_link.Host().CaptureVideo(0, 0); // what fails is tried again later
}

void CCameraSonyImx::StopDataInterface()
{
    Check(m_lvds.PowerDown());
    ChangeFpga(kDataLinkRegister, 1, 0);
}

void CCameraSonyImx::StartDataInterface()
{
    ChangeFpga(kDataLinkRegister, 0, 1);
    platform::SleepMs(m_wiring.linkSettleTime + 10);
    Check(m_lvds.PowerUp());
}

void CCameraSonyImx::PowerCycle()
{
    Check(m_device.SendControlBits(Supplies::Off, kAllSupplies, kSupplyParameter));
    Check(m_device.bus.SendMessageA240(kSupplyParameter, nullptr));
    Check(m_device.SendControlBits(Supplies::On, kAllSupplies, kSupplyParameter));
    platform::SleepMs(20);

    // The sensor has forgotten everything.
    m_registers.InvalidateAll();
    m_written = {};
}

}
