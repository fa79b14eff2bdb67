// The sensor's own automatic functions, and the functions of camera modules.
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "camera/focus.h"
#include "img/captured_image.h"
#include "img/image_descriptor.h"

using camera::CCamera;

namespace {

int SwitchClassic(CSensorBase& sensor, const Now& now, uint32_t function, uint32_t on)
{
    uint32_t gain = camera::kKeep;
    double fps = 0;
    const int code = sensor.classic->SwitchAutomatic(function, on, now, &gain, &fps);
    if (code != kSuccess)
        return code;
    if (gain != camera::kKeep)
        sensor.settings.gains[0] = gain;
    if (fps > 0)
        sensor.ApplyTiming(fps);
    return kSuccess;
}

}

// ---- Switching

int CSensorBase::GetSensorAutoSupport(uint32_t* functions)
{
    return Sensor().GetSensorAutoSupport(functions);
}

int CSensorBase::GetSensorAutoState(uint32_t* functions)
{
    return Sensor().GetSensorAutoState(functions);
}

uint32_t CSensorBase::GetSensorAutoSupportExt()
{
    return Value(&CCamera::GetSensorAutoSupportExt, 0);
}

// Manual settings go on from where the automatic function stopped.
int CSensorBase::SetSensorAutoEnable(uint32_t function, uint32_t on)
{
    const bool endsExposureControl =
        !on && (function == VY_AUTO_SET_EXPOSURE || function == VY_AUTO_SET_SENSOR_BOTH);
    const int switched = camera ? camera->SetSensorAutoEnable(function, on) : kSuccess;
    if (IsAutomaticModule(Family()) && endsExposureControl && switched == kSuccess) {
        RenewExposure(*this);
        GetSensorAutoGain(&settings.gains[0]);
    }
    const int code = camera ? switched : SwitchClassic(*this, CurrentTiming(), function, on);
    if (code == kSuccess && !on && function == VY_AUTO_SET_SENSOR_EXPOSURE)
        RenewExposure(*this);
    return code;
}

// ---- Parameters, with the numbers of vy_SetAutoParameter

int CSensorBase::SetSensorAutoReference(uint32_t brightness)
{
    return Sensor().SetAutoReference(brightness);
}

int CSensorBase::GetSensorAutoReference(uint32_t* brightness)
{
    return Sensor().GetAutoReference(brightness);
}

int CSensorBase::GetAutoReferenceDefault(uint32_t* brightness)
{
    return Sensor().GetAutoReferenceDefault(brightness);
}

int CSensorBase::SetSensorAutoParam8002(uint32_t value)
{
    return Sensor().SetAutoParam8002(value);
}

int CSensorBase::GetSensorAutoParam8003(uint32_t* value)
{
    return Sensor().GetAutoParam8003(value);
}

int CSensorBase::SetSensorAutoParam8004(double value)
{
    return Sensor().SetAutoParam8004(value, CurrentTiming());
}

int CSensorBase::GetSensorAutoParam8005(double* value)
{
    return Sensor().GetAutoParam8005(value, CurrentTiming());
}

int CSensorBase::SetSensorAutoSpeed(uint32_t speed)
{
    return classic->SetAutoSpeed(speed);
}

int CSensorBase::GetSensorAutoSpeed(uint32_t* speed)
{
    return classic->GetAutoSpeed(speed);
}

int CSensorBase::SetSensorAutoSkipFrames(uint32_t count)
{
    return classic->SetAutoSkipFrames(count);
}

int CSensorBase::GetSensorAutoSkipFrames(uint32_t* count)
{
    return classic->GetAutoSkipFrames(count);
}

int CSensorBase::GetSensorAutoSkipFramesRange(uint32_t* minimum, uint32_t* maximum)
{
    return classic->GetAutoSkipFramesRange(minimum, maximum);
}

int CSensorBase::SetSensorAutoParam801E(uint32_t value)
{
    const int code = Sensor().SetAutoParam801E(value);
    if (code == kSuccess)
        settings.shutterPhotometry = value;
    return code;
}

int CSensorBase::SetSensorAutoParam801F(uint32_t value)
{
    const int code = Sensor().SetAutoParam801E(value);
    if (code == kSuccess)
        settings.gainPhotometry = value;
    return code;
}

uint32_t CSensorBase::QuerySensorAutoParam8022()
{
    return Value(&CCamera::SetAutoParam8022, 0);
}

uint32_t CSensorBase::QuerySensorAutoParam8023()
{
    return Value(&CCamera::SetAutoParam8023, 0);
}

int CSensorBase::SetSensorAutoParam8024(double value)
{
    return Sensor().SetAutoParam8024(value);
}

int CSensorBase::GetSensorAutoParam8025(double* value)
{
    return value ? Sensor().GetAutoParam8025(value) : kInvalidParameter;
}

int CSensorBase::GetSensorAutoParam8026(double* first, double* second)
{
    return first && second ? Sensor().GetAutoParam8026(first, second) : kInvalidParameter;
}

int CSensorBase::GetSensorAutoParam8027(double* value)
{
    return value ? Sensor().GetAutoParam8027(value) : kInvalidParameter;
}

int CSensorBase::GetSensorAutoParam8028(double* value)
{
    return value ? Sensor().GetAutoParam8028(value) : kInvalidParameter;
}

int CSensorBase::SetSensorAutoParam8029(uint32_t value)
{
    return Sensor().SetAutoParam8029(value);
}

int CSensorBase::GetSensorAutoParam8030(uint32_t* value)
{
    return Sensor().GetAutoParam8030(value);
}

int CSensorBase::SetSensorAutoParam8031(const double* value)
{
    return value ? Sensor().SetAutoParam8031(*value) : kInvalidParameter;
}

int CSensorBase::GetSensorAutoParam8032(double* value)
{
    return Sensor().GetAutoParam8032(value);
}

int CSensorBase::GetSensorAutoParam8033(double* first, double* second)
{
    return Sensor().GetAutoParam8033(first, second);
}

int CSensorBase::GetSensorAutoParam8034(double* value)
{
    return Sensor().GetAutoParam8034(value);
}

int CSensorBase::GetSensorAutoParam8035(double* value)
{
    return Sensor().GetAutoParam8035(value);
}

int CSensorBase::SetSensorAutoParam8036(uint32_t value)
{
    return Sensor().SetAutoParam8036(value);
}

int CSensorBase::GetSensorAutoParam8037(uint32_t* value)
{
    return Sensor().GetAutoParam8037(value);
}

int CSensorBase::GetSensorAutoParam8038(uint32_t* value)
{
    return Sensor().GetAutoParam8038(value);
}

uint32_t CSensorBase::GetAutoInfo127()
{
    return Value(&CCamera::GetAutoInfo127, 0);
}

uint32_t CSensorBase::GetAutoInfo129()
{
    return Value(&CCamera::GetAutoInfo129, 0);
}

int CSensorBase::GetAutoInfoMt9v022(uint32_t* first, uint32_t* second)
{
    return classic->GetAutoInfo(first, second);
}

int CSensorBase::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().SensorAutoCommand(command, buffer, size);
}

// ---- Module functions

int CSensorBase::Focus(uint32_t command, void* buffer, uint32_t size)
{
    return m_focus ? m_focus->Focus(command, buffer, size) : Sensor().Focus(command, buffer, size);
}

int CSensorBase::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().Zoom(command, buffer, size);
}

int CSensorBase::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().Sharpness(command, buffer, size);
}

int CSensorBase::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().Saturation(command, buffer, size);
}

int CSensorBase::FaceDetection(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().FaceDetection(command, buffer, size);
}

int CSensorBase::ImageStabilization(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().ImageStabilization(command, buffer, size);
}

int CSensorBase::ScenePreset(uint32_t command, void* buffer, uint32_t size)
{
    return Sensor().ScenePreset(command, buffer, size);
}

void CSensorBase::FocusPerImage(const CapturedImage& image, uint64_t time, ImageInformation* information)
{
    if (!m_focus)
        return Sensor().FocusOnImage(image, time, information);
    if (information) {
        m_focus->Focus(VY_FOCUS_GET, &information->reserved100, sizeof information->reserved100);
        information->reserved108 = m_focus->IsBusy();
    }
    m_focus->OnImage(image, time);
}
