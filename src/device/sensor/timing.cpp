// Pixel clock, frame rate, exposure and shutter. A new clock or rate changes what the exposure can be, and
// all three change how long the driver has to wait for an image.
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "link/control.h"
#include "link/timing.h"

#include <algorithm>
#include <tuple>
#include <utility>

using camera::CCamera;

namespace {

// Cameras with the older clock generator reach only every second clock above 50 MHz, every fourth above 100.
uint32_t OnClockGrid(const CDrvQueueMgr& link, uint32_t clock)
{
    const bool grid = link.board.blockStatus && !link.board.fastLink && !link.board.extended;
    if (!grid || clock <= 50)
        return clock;
    return clock > 100 ? clock / 4 * 4 : clock / 2 * 2;
}

}

// ---- Pixel clock

int CSensorBase::SetPixelClock(uint32_t clock, bool reapply)
{
    CDrvQueueMgr& link = m_base.link;
    uint32_t triggered = 0;
    if (!link.IsTriggerActive(&triggered))
        return kFailure;

    if (!camera->HasDiscretePixelClocks()) // rounded, a clock of their list would be none of it
        clock = OnClockGrid(link, clock);
    if (clock != settings.pixelClock || reapply) {
        int code = ProgramPixelClock(clock, reapply);
        if (code == kSuccess && Traits().linkNeedsStart)
            return StartWithClock(clock);
        if (code == kSuccess)
            code = RenewForgottenArea();
        if (code != kSuccess) {
            const bool mayBeHalfWay =
                !camera->UndoesFailures() && !IsRefusal(code) && clock != settings.pixelClock;
            if (mayBeHalfWay) // then some sensors have no clock at all
                std::ignore = ProgramPixelClock(settings.pixelClock, false);
            return code == kInvalidParameter ? code : kFailure;
        }
    }
    settings.pixelClock = clock;

    if (IsCcdSensor() && settings.triggerMode == 1)
        ApplyExposureAndTrigger(GetCurrentExposure(), 1);
    settings.frameRate = GetFrameRate();
    RenewExposure(*this);
    int again = kSuccess;
    if (camera->TakesClockTwice())
        again = camera->ApplyPixelClock(clock, 0);
    else
        link.SetPixelClock(clock);
    if (settings.frameRate < 1e-14)
        settings.frameRate = GetDefaultFrameRate();

    int code = kSuccess;
    for (const int updated : {UpdateTriggerWord(), UpdateTimeouts(), UpdateCaptureWord()})
        code = code != kSuccess ? code : updated;
    // The sensor has the clock, so nobody sets it again: a driver that hasn't heard gets another try.
    const auto tell = [&] {
        return m_base.driver.DeviceIoRequest(request::PixelClock, &clock, sizeof clock);
    };
    const int told = tell() == kSuccess ? kSuccess : tell();
    FollowExposureWithFlash();
    return again != kSuccess ? again : code != kSuccess ? code : told;
}

int CSensorBase::ProgramPixelClock(uint32_t clock, bool reapply)
{
    if (Traits().clockedByBoard) {
        uint32_t lowest = 0, highest = UINT32_MAX;
        std::ignore = camera->GetPixelClockRange(&lowest, &highest); // boards without a range take all
        if (clock < lowest || (clock > highest && !m_base.link.board.unlockMaxPixelClock))
            return kInvalidParameter;
        return m_base.bus.SendMessageA240(static_cast<uint16_t>(clock), nullptr);
    }
    return reapply && Traits().hearsClockOnce ? kSuccess : camera->ApplyPixelClock(clock, reapply);
}

// These cameras start anew with another clock. Frame rate and exposure keep their share of what is possible.
int CSensorBase::StartWithClock(uint32_t clock)
{
    if (!camera->IsPixelClockInModeList(clock, 0))
        return kInvalidParameter;
    if (camera->LookupClockTable(clock, settings.outputMode) != kSuccess)
        clock = GetDefaultPixelClock();
    if (clock == settings.pixelClock)
        return kSuccess;

    const auto shortestFrame = [&] {
        double shortest = 0, longest = 0, step = 0;
        Check(GetFrameTimeRange(&shortest, &longest, &step));
        return shortest;
    };
    return Guarded([&] {
        const double oldFrame = shortestFrame();
        const double rateShare = GetFrameRate() * oldFrame;
        const double exposureShare = GetCurrentExposure() / oldFrame;

        const uint32_t oldClock = std::exchange(settings.pixelClock, clock);
        if (const int code = StartAnew(FitToLink::No); code != kSuccess) {
            settings.pixelClock = oldClock;
            throw VYIErrorException(code);
        }

        const double newFrame = shortestFrame();
        if (const double fps = rateShare / newFrame; ApplyTiming(fps) == 0.0)
            ApplyTiming(fps); // what the start has left may be many times slower
        double shortest = 0, longest = 0, step = 0;
        Check(GetExposureRange(&shortest, &longest, &step));
        ApplyExposureAndTrigger(exposureShare * newFrame + step / 2, 0); // the nearest, not the one below
        m_base.link.SetPixelClock(settings.pixelClock);
    });
}

int CSensorBase::RenewForgottenArea()
{
    const bool isStarting = geometry.image.isZero(); // sets it later
    return camera->ForgetsAreaWithClock() && !isStarting ? ApplyAoi(geometry.image, 0) : kSuccess;
}

// Modules choose their clock by area and trigger.
void CSensorBase::FollowModuleClock()
{
    uint32_t clock = 0;
    if (Traits().choosesClock && camera->GetDeviceClockFrequency(&clock) == kSuccess)
        settings.pixelClock = clock;
}

int CSensorBase::GetDeviceClockFrequency(uint32_t* clock)
{
    return Guarded([&] {
        uint32_t value = 0;
        const bool isKnown = m_unrestored || Traits().choosesClock;
        if (!isKnown && camera->GetDeviceClockFrequency(&value) == kSuccess)
            settings.pixelClock = value;
        *clock = settings.pixelClock;
    });
}

uint32_t CSensorBase::GetDefaultPixelClock()
{
    return Value(&CCamera::GetDefaultPixelClock, 0);
}

uint32_t CSensorBase::GetPixelClockStep()
{
    return Value(&CCamera::GetPixelClockStep, 1);
}

// ---- Frame rate

double CSensorBase::ApplyTiming(double fps)
{
    RenewExposure(*this);
    const double formerRate = IsCcdSensor() ? GetFrameRate() : 0;
    double reached = 0;
    const int code = camera->SetFrameRate(fps, CurrentTiming(), &reached);
    if (code != kSuccess && !IsCcdSensor()) // which gets the rate once more with its exposure
        return 0.0;
    if (const uint32_t images = Traits().imagesMissed; images != 0 && reached > 0.001)
        m_base.link.SetTimeoutParameter(std::max(static_cast<uint32_t>(images * 1000 / reached), 7000u));
    if (reached == 0.0)
        return 0.0;
    m_base.link.SetFrameRate(reached);
    settings.frameRate = reached;

    if (!IsCcdSensor()) // the sensor may have shortened it
        RenewExposure(*this);
    if (ApplyExposureAndTrigger(settings.exposure, 1) == -1.0 && IsCcdSensor()) { // which carries the rate
        std::ignore = camera->SetFrameRate(formerRate, CurrentTiming(), &reached);
        m_base.link.SetFrameRate(settings.frameRate = formerRate);
        ApplyExposureAndTrigger(settings.exposure, 1);
        return 0.0;
    }
    if (Traits().exposureLengthensFrame)
        settings.frameRate = reached = GetFrameRate();
    if (m_base.link.UpdateCaptureTimeout(0) != kSuccess) // the sensor has the rate, so that is no failure
        std::ignore = m_base.link.UpdateCaptureTimeout(0);
    return reached;
}

double CSensorBase::GetFrameRate()
{
    if (m_unrestored)
        return settings.frameRate;
    double fps = 0;
    return camera->GetFrameRate(CurrentTiming(), &fps) == kSuccess ? fps : 0.0;
}

int CSensorBase::GetFrameTimeRange(double* minimum, double* maximum, double* increment)
{
    return camera->GetFrameRateRange(minimum, maximum, increment, CurrentTiming());
}

double CSensorBase::GetDefaultFrameRate()
{
    return Value(&CCamera::GetDefaultFrameRate, 0.0);
}

// ---- Exposure

double CSensorBase::ApplyExposureAndTrigger(double ms, uint32_t keep)
{
    Now now = CurrentTiming();
    now.reapply = keep != 0;
    double reached = 0;
    const auto expose = [&] { return camera->SetExposure(ms, now, &reached); };
    int code = expose();
    if (code != kSuccess && code != kAccessDenied && !IsRefusal(code)) // many settings only renew it, and
        code = expose();                                               // nobody would miss what got lost
    if (code != kSuccess && code != kAccessDenied) // a sensor that controls it itself tells what it has
        reached = -1.0;

    const auto timeouts = m_base.link.GetTimeoutControl();
    if (reached == -1.0) {
        timeouts->SetExposure(settings.exposure);
        std::ignore = m_base.link.UpdateCaptureTimeout(0); // the exposure fails already
    } else {
        settings.exposure = reached;
        timeouts->SetExposure(reached);
        const bool known = m_base.link.UpdateCaptureTimeout(0) == kSuccess;
        if (!known || UpdateCaptureWord() != kSuccess)
            reached = -1.0;
    }
    FollowExposureWithFlash();
    return reached;
}

// After every change that can move the exposure in its frame.
void CSensorBase::FollowExposureWithFlash()
{
    if (!m_isRestoring)
        RenewFlash(*this, m_base.link, settings.flashFollowsExposure != 0);
}

void RenewFlash(CSensorBase& sensor, const CDrvQueueMgr& link, bool fromExposure)
{
    const CapEng::FlashTimes before = link.Control()->GetWantedFlash();
    CapEng::FlashTimes now = before;
    uint32_t delay = 0, duration = 0;
    if (fromExposure && sensor.GetGlobalFlash(&delay, &duration) == kSuccess) {
        now.delay = delay;
        now.duration = duration;
    } else if (before == CapEng::FlashTimes{} || sensor.Traits().flashFollowsFrames) { // which has no offset
        return;
    }
    sensor.GetFlashOffset(&now.offset);
    const auto set = [&] { return sensor.SetTimer(now.delay, now.duration, now.offset); };
    if (now != before && set() != kSuccess) // like an exposure that only follows, nobody would miss it
        std::ignore = set();
}

double CSensorBase::GetCurrentExposure()
{
    if (m_unrestored)
        return settings.exposure;
    double ms = 0;
    return camera->GetExposure(CurrentTiming(), &ms) == kSuccess ? ms : -1.0;
}

double CSensorBase::GetDefaultExposure()
{
    return Value(&CCamera::GetDefaultExposure, 0.0);
}

int CSensorBase::GetExposureRange(double* minimum, double* maximum, double* increment)
{
    return camera->GetExposureRangeForTiming(minimum, maximum, increment, CurrentTiming());
}

int CSensorBase::GetExposureIncrement(double* minimum, double* maximum, double* increment)
{
    return camera->GetExposureRangeForTiming2(minimum, maximum, increment, CurrentTiming());
}

int CSensorBase::GetExposureTime(double* fineIncrement)
{
    return camera->GetExposureTime(fineIncrement, settings.pixelClock);
}

int CSensorBase::GetFineExposureSupport(uint32_t* fineSupport)
{
    camera->GetFineExposureSupport(fineSupport);
    return kSuccess;
}

int CSensorBase::GetExposureRangeCurrent(double* minimum, double* maximum, double* increment)
{
    Now now = CurrentTiming();
    now.rect = geometry.image;
    return camera->GetExposureRange(minimum, maximum, increment, now);
}

int CSensorBase::SetLongExposure(uint32_t on)
{
    return Guarded([&] {
        double shortest = 0, longest = 0, step = 0;
        const bool roundsAnew = Traits().exposureLengthensFrame;
        if (roundsAnew)
            Check(GetExposureRange(&shortest, &longest, &step));
        Check(camera->SetLongExposure(on));
        if (roundsAnew)
            ApplyExposureAndTrigger(settings.exposure + step * 0.5, 0);
        Check(FollowDeviceClock());

        const double fps = GetFrameRate();
        if (fps < 0)
            throw VYIErrorException(kFailure);
        if (fps > 0)
            m_base.link.SetFrameRate(settings.frameRate = fps);
        RenewExposure(*this);
        m_base.link.GetTimeoutControl()->SetExposure(settings.exposure);
        FollowExposureWithFlash();
        Check(m_base.link.UpdateCaptureTimeout(0));
    });
}

int CSensorBase::SetLongExposureRate(double value)
{
    if (const int code = camera->SetLongExposureRate(value); code != kSuccess)
        return code;
    RenewTiming(*this);
    FollowExposureWithFlash();
    return UpdateTimeouts();
}

// Images with a long exposure come as fast as they can. Sensors without a limit for that take no rate
// meanwhile, but go on with the one from before.
int CSensorBase::SlowLongExposures(double fps)
{
    const int code = SetLongExposureRate(fps);
    if (code != kNotSupported && code != kNotSupportedByCamera)
        return code;
    if (GetFrameRate() <= fps * kSurelyFaster)
        return kSuccess;
    const double ms = settings.exposure;
    if (const int ended = SetLongExposure(0); ended != kSuccess)
        return ended;
    ApplyTiming(fps);
    ApplyExposureAndTrigger(ms, 0);
    return SetLongExposure(1);
}

int CSensorBase::SetDualExposure(uint32_t percent)
{
    const int code = camera->SetDualExposure(percent);
    RenewRowReadout();
    return code;
}

// ---- Shutter

int CSensorBase::SetGlobalShutter(uint32_t on)
{
    const int code = camera->SetGlobalShutter(on);
    if (code == kNotSupportedByCamera) {
        std::ignore = m_base.link.TellGlobalShutter(false); // others never had it
        return code;
    }
    int result = code;
    if (code == kSuccess && Traits().startsRowsTogether) // which changes when an image begins
        result = m_base.link.TellGlobalShutter(on & 1);
    if (result != kSuccess)
        return result;
    settings.globalShutter = on;
    const bool exposesAnew = Traits().hasLessTimeTogether && settings.triggerMode == 1;
    if (exposesAnew && ApplyExposureAndTrigger(settings.exposure, 0) == -1.0)
        return kFailure;
    FollowExposureWithFlash();
    return Traits().shutterDelaysReadout ? UpdateCaptureWord() : kSuccess;
}

uint32_t CSensorBase::GetGlobalShutterState()
{
    uint32_t on = settings.globalShutter; // stays where the sensor itself can't tell
    return camera->GetGlobalShutterState(&on) == kSuccess ? on : uint32_t{kNotSupportedByCamera};
}

uint32_t CSensorBase::GetGlobalShutterSupport()
{
    return Value(&CCamera::GetGlobalShutterSupport, 0);
}

int CSensorBase::SetShutterMode(uint32_t mode)
{
    int code = camera->SetShutterMode(mode);
    if (code == kSuccess)
        code = m_base.link.TellShutterMode(mode != 0);
    if (code == kSuccess)
        settings.shutterMode = mode;
    return code;
}

uint32_t CSensorBase::GetShutterMode()
{
    return Value(&CCamera::GetShutterMode, 0);
}

// ---- Words for the driver, and the rest

int CSensorBase::GetGlobalResetTime(uint32_t* triggerWord)
{
    *triggerWord = 0;
    return camera->GetGlobalResetTime(triggerWord);
}

int CSensorBase::GetReadoutDelay(uint32_t* captureWord)
{
    return camera->GetReadoutDelay(captureWord, CurrentTiming());
}

bool CSensorBase::IsTriggerDelaySupported()
{
    if (m_base.link.board.IsZent())
        return m_base.link.IsIoFlag2();
    return camera->CanDelayTrigger();
}

void CSensorBase::SetMostMergedLines()
{
    const CDrvQueueMgr& link = m_base.link;
    if (link.board.IsNewGigE())
        settings.mostMergedLines = Traits().mostMergedOnNewGigE;
    else
        settings.mostMergedLines = link.board.IsUsb3() ? 8000 : 4000;
}

int CSensorBase::WriteTimingRegister(int32_t value, uint32_t address, int32_t extra)
{
    const int code = camera->WriteTimingRegister(value, address, extra);
    if (address < 4096)
        return code;
    Rect area;
    const int asked = m_base.link.GetSensorGeometry(&area);
    return asked != kSuccess ? asked : ApplyAoi(area, 0);
}
