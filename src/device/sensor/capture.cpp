// Starting and stopping the sensor, trigger, flash, inputs and outputs.
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_white_balance.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/trigger_capability.h"
#include "link/timing.h"
#include "platform/system.h"

#include <tuple>

using camera::CCamera;

namespace {

// Selectors of the board message that carries the pixel clock.
constexpr uint8_t kBoardPause = 2, kBoardClock = 3;

// The part of the board that passes images on has a clock of its own here.
bool HasImageClock(const CDrvQueueMgr& link)
{
    // One of the three is enough. BeginStandby and EndStandby both ask here whether the board gets
    // their pause and clock messages.
    return link.board.blockStatus || link.board.lacksTrigger || link.board.IsNewGigE();
}

}

// ---- Standby

int CSensorBase::GetStandbyModes(uint32_t* modes)
{
    const int code = camera->GetSupportedCaptureModes(modes);
    // Success with an empty mask becomes a refusal, so PrepareCapture goes on only with at least
    // one mode bit set.
    return code == kSuccess && *modes == 0 ? int{kNotSupportedByCamera} : code;
}

// Any standby value but 0 puts the sensor to sleep, and 0 wakes it. Cameras with discrete clocks,
// and those whose traits say so, skip the stepwise switching of supplies in PutToSleep and WakeUp.
int CSensorBase::PrepareCapture(uint32_t standby)
{
    uint32_t modes = 0;
    if (int code = GetStandbyModes(&modes); code != kSuccess)
        return code;

    const bool sleepsAlone = Traits().sleepsAlone || Traits().powersBoard;
    if (camera->HasDiscretePixelClocks() || sleepsAlone) {
        // With mask 0 the message names no single supply and carries clock 0. Cameras with
        // discrete clocks get no message at all.
        const int timing = camera->HasDiscretePixelClocks()
                               ? kSuccess
                               : SendBoardTiming(standby ? Supplies::Off : Supplies::On, 0);
        if (standby)
            return BeginStandby();
        // On waking, a failed board message ends the call before the sensor is woken. On the way
        // to sleep it doesn't hold the sensor back.
        return timing != kSuccess ? timing : EndStandby();
    }
    return standby ? PutToSleep(modes) : WakeUp(modes);
}

// The sensor goes first, then supply 1, and after a pause supplies 2 and 4. With modes 7 the board
// gets Off for mask 1, then Off for mask 6.
int CSensorBase::PutToSleep(uint32_t modes)
{
    int code = BeginStandby();
    if (code == kSuccess && (modes & 1))
        code = SendBoardTiming(Supplies::Off, 1);
    platform::SleepMs(11);
    // An earlier failure keeps the remaining supplies on, and without bits 2 and 4 there is
    // nothing left to switch.
    return code != kSuccess || !(modes & 6) ? code : SendBoardTiming(Supplies::Off, modes & 6);
}

// The reverse order of PutToSleep: supplies 2 and 4, the pause, supply 1, and the sensor last.
// After a failure the later steps are left out, so the sensor isn't woken without its supplies.
int CSensorBase::WakeUp(uint32_t modes)
{
    int code = modes & 6 ? SendBoardTiming(Supplies::On, modes & 6) : kSuccess;
    platform::SleepMs(11);
    if (code == kSuccess && (modes & 1))
        code = SendBoardTiming(Supplies::On, 1);
    return code != kSuccess ? code : EndStandby();
}

// With supply 4 goes the pixel clock.
int CSensorBase::SendBoardTiming(Supplies state, uint32_t mask)
{
    // Without bit 4 in the mask, the clock sent stays 0.
    uint32_t clock = 0, highest = 0;
    if (mask & 4) {
        // Switching off sends the lowest clock of the range; highest is only there because the
        // call gives both ends. Switching on prefers the fixed input clock of the traits, and
        // takes the device's present clock where that is 0.
        if (state == Supplies::Off)
            camera->GetPixelClockRange(&clock, &highest);
        else if (Traits().inputClock)
            clock = Traits().inputClock;
        else
            GetDeviceClockFrequency(&clock);
    }
    return m_base.SendControlBits(state, static_cast<uint8_t>(mask), static_cast<uint16_t>(clock));
}

int CSensorBase::BeginStandby()
{
    // The board is paused while the sensor still runs. Boards without an image clock count as
    // paused successfully.
    const int paused = HasImageClock(m_base.link) ? m_base.bus.SendMessageA240(20, &kBoardPause) : kSuccess;
    const int code = camera->BeginStandby();
    if (camera->StreamStartFollowUp() != kSuccess)
        std::ignore = camera->StreamStartFollowUp(); // what stays on only takes power
    // A failure of the sensor is always returned. A failed pause is reported only for a CCD.
    return IsCcdSensor() && code == kSuccess ? paused : code;
}

int CSensorBase::EndStandby()
{
    int code = camera->EndStandby();
    // A CCD gets its pixel clock again, but only once it has really left standby.
    if (code == kSuccess && IsCcdSensor())
        code = ReapplyPixelClock();
    // Here the whole start is done again, and its result is the one returned.
    if (Traits().powersBoard)
        return StartAnew(FitToLink::No);
    if (camera->HasDiscretePixelClocks() || !HasImageClock(m_base.link))
        return code;
    platform::SleepMs(20);
    // The clock sent is the kept setting. The message goes out even when the sensor failed to
    // wake, but the sensor's failure is the one returned.
    const int clocked = m_base.bus.SendMessageA240(static_cast<uint16_t>(settings.pixelClock), &kBoardClock);
    return code != kSuccess ? code : clocked;
}

void CSensorBase::StopLiveVideo()
{
    camera->StopLiveVideo();
}

// ---- Trigger

int CSensorBase::SetTriggerMode(uint32_t mode, uint32_t force)
{
    uint32_t pending = 0;
    // If the board can't be asked, the call ends before anything has changed.
    if (!m_base.link.TestTriggerBits(16, &pending))
        return kFailure;
    // Setting the same mode again skips only the camera call. Exposure, flash and timeout below
    // are renewed all the same.
    if (mode != settings.triggerMode || pending || force) {
        if (int code = camera->SetTriggerMode(mode); code != kSuccess) {
            if (!camera->UndoesFailures() && !IsRefusal(code)) // it may be half way
                std::ignore = camera->SetTriggerMode(settings.triggerMode);
            return code;
        }
        // Kept only after success, because the way back above needs the former mode.
        settings.triggerMode = mode;
        FollowModuleClock();
    }
    // Back in mode 0, a CCD gets both exposure and rate again. Other sensors get the exposure only
    // when the flash follows it; otherwise just the flash is adjusted.
    if (IsCcdSensor() && mode == 0) {
        ApplyExposureAndTrigger(settings.exposure, 1);
        ApplyTiming(settings.frameRate);
    } else if (settings.flashFollowsExposure)
        ApplyExposureAndTrigger(settings.exposure, 1);
    else
        FollowExposureWithFlash();

    // This has to come after the steps above, which may change exposure and rate, and before the
    // timeout is worked out from them.
    m_base.link.GetTimeoutControl()->SetExposureAndFrameRate(GetCurrentExposure(), GetFrameRate());
    const int code = m_base.link.UpdateCaptureTimeout(0);
    // Both automatic functions are told even if the timeout update failed; its code is still
    // returned.
    if (m_device) {
        m_device->autoContrast.OnTriggerModeChanged();
        m_device->autoWhiteBalance.OnTriggerModeChanged();
    }
    return code;
}

int CSensorBase::SetExternalTriggerMcb1172()
{
    return camera->SetExternalTrigger();
}

int CSensorBase::TriggerCommand(uint32_t* supported)
{
    *supported = (GetTriggerCapability(m_base.link.board.type, m_sensorId).triggered & 4) != 0;
    return kSuccess;
}

uint32_t CSensorBase::GetSupportedTriggerModes()
{
    if (!Traits().hasTrigger)
        return 0;
    if (!IsNotBlockCamera())
        return VY_TRIGGER_SOFTWARE;
    if (m_base.link.board.IsMulticast())
        return VY_TRIGGER_SOFTWARE;
    if (m_base.link.board.IsGigE())
        return 0x10CB;
    if (!m_device)
        return 0;
    const uint8_t inputs = m_device->link.board.information.triggerInputs;
    uint32_t modes = (inputs & 1) | (inputs & 2);
    if (inputs & 4)
        modes |= VY_TRIGGER_SOFTWARE;
    // Bit 8 alone adds nothing, as it only doubles edges that are there. Inputs of 11 (1, 2 and 8)
    // give 3 for the edges and 0x30 on top, so 0x33.
    if (inputs & 8) // the same edges, before the image
        modes |= (inputs & 2 ? 0x20 : 0) | (inputs & 1 ? 0x10 : 0);
    return modes;
}

uint32_t CSensorBase::AreAreasMerged()
{
    uint32_t mode = 0;
    // A failed command counts as not merged.
    return DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MERGE, &mode, sizeof mode) == kSuccess && mode != 0;
}

// ---- Flash

int CSensorBase::GetFlashOffset(uint32_t* offset)
{
    *offset = 0;
    // The result is dropped: a camera that fails without writing leaves the offset at 0, and the
    // caller still gets success.
    camera->GetFlashOffset(offset, CurrentTiming());
    return kSuccess;
}

int CSensorBase::GetGlobalFlash(uint32_t* delay, uint32_t* duration)
{
    return camera->GetGlobalFlash(delay, duration, CurrentTiming());
}

// The sensor's limits; the board's when the sensor has none of its own. Another failure gives 0.
CSensorBase::Limits CSensorBase::FlashLimits(TimerRange range, Limits board)
{
    Limits limits{};
    // The range is a pointer to a member of CCamera, so the same code serves delay and duration.
    const int code = (camera.get()->*range)(&limits.minimum, &limits.maximum);
    if (code == kNotSupported)
        return board;
    return code == kSuccess ? limits : Limits{};
}

uint32_t CSensorBase::GetFlashDelayMax()
{
    // Only the maximum is used, so the board's minimum is simply given as 0. The functions for the
    // minimum do it the other way round.
    return FlashLimits(&CCamera::GetTimerDelayRange, {0, m_base.link.GetFlashTimeMax()}).maximum;
}

uint32_t CSensorBase::GetFlashDurationMax()
{
    return FlashLimits(&CCamera::GetTimerDurationRange, {0, m_base.link.GetFlashTimeMax()}).maximum;
}

uint32_t CSensorBase::GetFlashDelayMin()
{
    return FlashLimits(&CCamera::GetTimerDelayRange, {m_base.link.GetFlashDelayMin(), 0}).minimum;
}

uint32_t CSensorBase::GetFlashDurationMin()
{
    return FlashLimits(&CCamera::GetTimerDurationRange, {m_base.link.GetFlashDurationMin(), 0}).minimum;
}

int CSensorBase::SetTimer(uint32_t delay, uint32_t duration, uint32_t offset)
{
    // The board follows only when the sensor has accepted the times, so a refusal leaves the
    // board's flash as it was.
    const int code = camera->SetTimer(delay, duration, offset);
    return code != kSuccess ? code : m_base.link.SetFlashDelayDuration(delay, duration, offset);
}

// ---- Inputs and outputs

int CSensorBase::SetIoMode(uint32_t bits)
{
    const int code = camera->SetIoMode(bits);
    return code != kSuccess ? code : m_base.link.SetIoModeBits(bits);
}

int CSensorBase::GetIoModeBits(uint32_t* bits)
{
    return m_base.link.GetIoModeBits(bits);
}

uint32_t CSensorBase::GetInputLines()
{
    return m_device ? m_device->link.board.information.gpioInputs : 0;
}

uint32_t CSensorBase::GetOutputLines()
{
    return m_device ? m_device->link.board.information.gpioOutputs : 0;
}

uint32_t CSensorBase::GetIoLines()
{
    const uint32_t lines = GetInputLines() | GetOutputLines();
    if (!m_base.link.board.IsGigE())
        return lines;
    switch (m_base.link.board.type) {
    case board::kGigEKA:
    case board::kGigEKG:
        return 0;
    case board::kGigEPoE:
    case board::kNewGigEKH:
        // Only a mask with all six low bits set (63) is passed on. Any other, such as 15, gives 3.
        return lines == 63 ? lines : 3;
    default:
        return 3;
    }
}

int32_t CSensorBase::CheckIoLines()
{
    constexpr int32_t kAll = -1;
    // Off GigE, a single input or output line is enough for 0; without lines all bits are set.
    if (!m_base.link.board.IsGigE())
        return GetInputLines() || GetOutputLines() ? 0 : kAll;
    switch (m_base.link.board.type) {
    case board::kGigEKA:
    case board::kGigEKG:
    case board::kGigEPoE:
    case board::kNewGigEKH:
        return kAll;
    default:
        return 0;
    }
}

uint32_t CSensorBase::GetFlashStrobeIoSupport()
{
    const uint32_t outputs = GetOutputLines() << 4;
    // There is no default here, so all other board types go on to the checks below.
    switch (m_base.link.board.type) {
    case board::kGigEKD:
    case board::kGigEKB:
    case board::kGigEPoE:
    case board::kGigEKQ:
        return outputs;
    case board::kGigEKA:
    case board::kGigEKG:
        return 0;
    }
    if (m_base.link.board.IsZent())
        return m_device ? m_device->io.GetIoCapabilities()[2] << 4 : 0;
    return m_base.link.board.lacksTrigger || Traits().hasProcessor ? 0 : outputs;
}
