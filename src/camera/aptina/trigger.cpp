// Trigger, the shutter of rows that begin together, and the flash that the sensor switches.
#include "camera/aptina/aptina1590.h"

#include "camera/truncate.h"
#include "platform/system.h"

#include <algorithm>

namespace camera::aptina {

int CCameraAptina1590::SetTriggerMode(uint32_t triggered)
{
    return Apply([&] {
        m_set.triggered = triggered == 1;
        FollowTrigger();
    });
}

void CCameraAptina1590::FollowTrigger()
{
    if (m_set.triggered && !m_onMipi) {
        // The sensor takes it only after two frames.
        const auto frames = static_cast<int64_t>(2 * FrameLines(m_set.frameRate) * LineMs() + 0.5);
        if (const int64_t missing = frames - m_sinceStart.ElapsedMs(); missing > 0)
            platform::SleepMs(static_cast<uint32_t>(missing));
        RestartFrames();
    }
    ProgramTrigger();
    ProgramTiming();
}

void CCameraAptina1590::ProgramTrigger()
{
    constexpr uint32_t kSettlingMs = 100;
    if (m_onMipi) {
        if (!m_set.triggered) {
            SetBits(reg::Control, bits::TriggerInput, false);
            SetBits(reg::Shutter, bits::TriggeredByBoard, false);
        }
        return;
    }
    if (!m_canStartTogether)
        return;
    const bool together = m_set.triggered && m_set.startsTogether;
    const bool bySoftware = together && m_device.host.ExternalTrigger() == VY_TRIGGER_SOFTWARE;
    const uint32_t before = Read(reg::Shutter);
    WriteField(reg::Shutter, bits::RollingStart | bits::StartBySoftware,
               (together ? 0 : bits::RollingStart) | (bySoftware ? bits::StartBySoftware : 0));
    if (Read(reg::Shutter) != before)
        platform::SleepMs(kSettlingMs);
}

int CCameraAptina1590::SetGlobalShutter(uint32_t on)
{
    if (!m_canStartTogether || m_set.longExposure)
        return kNotSupported;
    return Apply([&] {
        m_set.startsTogether = on == 1;
        FollowTrigger();
    });
}

// ---- Flash. On the larger boards the camera's own timer switches it.

int CCameraAptina1590::SetIoMode(uint32_t bits)
{
    if (!m_onMipi)
        return kSuccess;
    return Apply([&] {
        m_set.ioMode = bits;
        ProgramFlash();
    });
}

int CCameraAptina1590::SetTimer(uint32_t, uint32_t duration, uint32_t)
{
    if (!m_onMipi)
        return kSuccess;
    return Apply([&] {
        m_set.flashDuration = duration;
        ProgramFlash();
    });
}

void CCameraAptina1590::ProgramFlash()
{
    constexpr uint32_t kUnit = 512, kWholeExposure = 0x3FF, kLongest = 0xFFFF;
    if (!m_onMipi)
        return;
    const uint32_t mode = m_set.ioMode >> 16 & 7;
    const bool isLow = mode == VY_FLASH_TRIGGERED_LOW || mode == VY_FLASH_LOW || mode == VY_FLASH_LIVE_LOW;
    const uint32_t length = ToU32((m_set.clock.OutputClock() * m_set.flashDuration + kUnit / 2) / kUnit);
    Check(m_registers->Write(reg::FlashLength,
                             m_set.flashDuration ? std::min(length, kLongest) : kWholeExposure, true));
    Check(m_registers->WriteMasked(reg::Flash,
                                   (mode != VY_FLASH_OFF ? bits::FlashOn : 0) |
                                       (isLow ? bits::FlashInverted : 0) |
                                       (m_set.flashDuration ? bits::FlashTimed : 0),
                                   bits::FlashOn | bits::FlashInverted | bits::FlashTimed, true));
}

int CCameraAptina1590::GetTimerDurationRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = m_onMipi ? 40 : 0;
    return Give(maximum, m_onMipi ? 335000 : 0, m_onMipi ? kSuccess : kNotSupported);
}

int CCameraAptina1590::GetTimerDelayRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 0;
    return Give(maximum, 0, m_onMipi ? kSuccess : kNotSupported);
}

// From the trigger to the first row, by measurement.
int CCameraAptina1590::GetFlashOffset(uint32_t* offset, const Now&)
{
    if (m_onMipi || !m_set.triggered)
        return Give(offset, 0);
    const double line = LineMs() * 1000, clock = m_set.clock.mhz, s = 4.0 / FactorY();
    return Give(offset,
                ToU32(66.060907 * line + 1.1437569 * line * s - 0.3690773 * clock - 0.0687788 * clock * s +
                      0.0007296 * clock * clock + 37.027143 * s + 134.65586 + 0.5));
}

int CCameraAptina1590::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now&)
{
    *delay = *duration = 0;
    if (!m_canStartTogether)
        return kSuccess;
    const uint32_t readout = ToU32(m_set.window.height() * LineMs() * 1000);
    const uint32_t exposure = ToU32(Exposure() * 1000);
    if (readout > exposure)
        return kFailure;
    *delay = readout;
    return Give(duration, exposure - readout);
}

}
