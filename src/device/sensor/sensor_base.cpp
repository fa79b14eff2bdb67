/*
 * Answers questions about the sensor from its id and traits, and hands the rest to the camera
 * object, which is replaced when the id changes. A change that needs live capture halted is
 * bracketed by SuspendLiveCapture and ResumeLiveCapture, which share m_livePaused. The Update
 * functions fetch or take values that follow from the timing and pass them to the link.
 */
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "camera/factory.h"
#include "camera/focus.h"
#include "device/automatic/color_temperature.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "link/timing.h"

// The idle camera for id 0 keeps the pointer from ever being null. It takes the parameter, not
// m_base, because camera is declared first and so is initialised before it.
CSensorBase::CSensorBase(CDriverBase& base, CDevice* device)
    : camera(camera::MakeIdleCamera(0, base)),
      m_base(base),
      m_device(device),
      m_lut(std::make_shared<CLut>()),
      m_colorTemperature(std::make_unique<ColorTemperatureCtrl>())
{
    // In hundredths: each gain step counts as factor 1.00 until tables are loaded.
    for (auto& table : m_gainFactors)
        table.fill(100);
}

CSensorBase::~CSensorBase() = default;

// Needs the device, so it must not be called on an object constructed without one.
void CSensorBase::InitFromDevice()
{
    m_device->conversion.SetSensor(this);
    m_colorTemperature->SetDevice(m_device);
    m_lut->Attach(m_device);
}

void CSensorBase::SetSensorId(uint16_t id)
{
    if (id == m_sensorId)
        return;
    // The old camera object is destroyed here, so pointers to it don't survive a new id.
    m_sensorId = id;
    camera = camera::MakeIdleCamera(id, m_base);
}

Now CSensorBase::CurrentTiming() const
{
    return {.clock = settings.pixelClock, .rect = geometry.sensor, .globalShutter = settings.globalShutter};
}

int CSensorBase::GetSensorInfo(SensorInfoRecord* info)
{
    if (!info)
        return kInvalidParameter;
    // 0 means that no id is known yet; a reported 0 changes nothing.
    if (m_sensorId == 0)
        SetSensorId(m_base.host.ReportedSensorId());
    *info = {};
    return camera->GetSensorInfo(info);
}

uint32_t CSensorBase::IsCcdSensor() const
{
    return IsCcd(Family());
}

uint32_t CSensorBase::IsCcdCamera() const
{
    return IsCcdSensor() && !IsColorSensorId(m_sensorId);
}

bool CSensorBase::IsColorCcdSensor() const
{
    return IsCcdSensor() && IsColorSensorId(m_sensorId);
}

uint32_t CSensorBase::IsNotBlockCamera() const
{
    return !Traits().isBlockCamera;
}

uint32_t CSensorBase::IsStreamingSensor() const
{
    return Traits().liveUnderTrigger;
}

bool CSensorBase::SupportsHotPixelCorrection() const
{
    return Traits().correctsHotPixels;
}

int CSensorBase::GetCcdTimingWord()
{
    return camera->GetTimingWord();
}

uint16_t CSensorBase::ReadSensorRegisterWord()
{
    return Value(&camera::CCamera::ReadSensorRegisterWord, 0);
}

bool CSensorBase::IsLiveEndless()
{
    // A query that fails counts as no.
    uint32_t live = 0, endless = 0;
    return m_base.link.IsCapturing(&live) && live && m_base.link.IsLiveEndless(&endless) && endless;
}

void CSensorBase::SuspendLiveCapture()
{
    if (!IsLiveEndless())
        return;
    // Throws on failure, so the flag stays unset and nothing is restarted later.
    Check(m_base.link.StopLive(VY_STOP_NOW));
    m_livePaused = true;
}

// The first failure counts: that of the change, else that of the restart.
int CSensorBase::ResumeLiveCapture(int result)
{
    if (!m_livePaused)
        return result;
    // Restarts even after a failed change. The flag is cleared whatever the outcome, so a second
    // call doesn't try again.
    const int code = m_base.host.CaptureVideo(0, 0);
    m_livePaused = false;
    return result != kSuccess ? result : code;
}

int CSensorBase::UpdateTriggerWord()
{
    uint32_t word = 0;
    const int code = GetGlobalResetTime(&word);
    return code != kSuccess ? code : m_base.link.SetGlobalResetTime(word);
}

int CSensorBase::FollowRowTime()
{
    // The flash follows even if this fails.
    const int code = UpdateTriggerWord();
    FollowExposureWithFlash();
    return code;
}

int CSensorBase::UpdateCaptureWord()
{
    uint32_t word = 0;
    const int code = GetReadoutDelay(&word);
    return code != kSuccess ? code : m_base.link.SetReadoutDelay(word);
}

int CSensorBase::UpdateTimeouts()
{
    m_base.link.GetTimeoutControl()->SetExposureAndFrameRate(settings.exposure, settings.frameRate);
    return m_base.link.UpdateCaptureTimeout(0);
}
