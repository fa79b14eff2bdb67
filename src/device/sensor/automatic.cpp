// The sensor's own automatic functions, and the functions of camera modules.
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "camera/focus.h"
#include "img/captured_image.h"
#include "img/image_descriptor.h"
#include "process/process.h"

using camera::CCamera;

// ---- Switching

uint32_t CSensorBase::GetSensorAutoSupportExt()
{
    return Value(&CCamera::GetSensorAutoSupportExt, 0);
}

// Manual settings go on from where the automatic function stopped.
int CSensorBase::SetSensorAutoEnable(uint32_t function, uint32_t on)
{
    // Both go to the camera by address. A rate still at 0 afterwards means that there is no new
    // timing to apply.
    uint32_t gain = camera::kKeep;
    double fps = 0;
    const int code = camera->SwitchAutomatic(function, on, CurrentTiming(), &gain, &fps);
    // On failure it returns before anything is taken over, so the kept gains, timing and exposure
    // stay as they were.
    if (code != kSuccess)
        return code;
    // Only one gain comes back from the camera, so the other three places are filled with kKeep.
    KeepGains(settings, {gain, camera::kKeep, camera::kKeep, camera::kKeep});
    if (fps > 0)
        ApplyTiming(fps);
    // This runs only on switching off, and only when the function covered exposure. Ending
    // automatic gain alone takes over the gain above and leaves the exposure as it is.
    if (!on && (function == VY_AUTO_SET_SENSOR_EXPOSURE || function == VY_AUTO_SET_SENSOR_BOTH))
        RenewExposure(*this);
    return kSuccess;
}

// ---- Parameters, with the numbers of vy_SetAutoParameter

int CSensorBase::SetSensorAutoReference(uint32_t brightness)
{
    return camera->SetAutoReference(brightness);
}

int CSensorBase::GetSensorAutoReference(uint32_t* brightness)
{
    return camera->GetAutoReference(brightness);
}

int CSensorBase::GetAutoReferenceDefault(uint32_t* brightness)
{
    return camera->GetAutoReferenceDefault(brightness);
}

int CSensorBase::SetSensorAutoGainMax(uint32_t value)
{
    return camera->SetAutoGainMax(value);
}

int CSensorBase::GetSensorAutoGainMax(uint32_t* value)
{
    return camera->GetAutoGainMax(value);
}

int CSensorBase::SetSensorAutoExposureMax(double value)
{
    // The timing is read at the moment of the call, here and in the getter, so a limit goes to the
    // camera together with the clock and rate in force now.
    return camera->SetAutoExposureMax(value, CurrentTiming());
}

int CSensorBase::GetSensorAutoExposureMax(double* value)
{
    return camera->GetAutoExposureMax(value, CurrentTiming());
}

int CSensorBase::SetSensorAutoSpeed(uint32_t speed)
{
    return camera->SetAutoSpeed(speed);
}

int CSensorBase::GetSensorAutoSpeed(uint32_t* speed)
{
    return camera->GetAutoSpeed(speed);
}

int CSensorBase::SetSensorAutoSkipFrames(uint32_t count)
{
    return camera->SetAutoSkipFrames(count);
}

int CSensorBase::GetSensorAutoSkipFrames(uint32_t* count)
{
    return camera->GetAutoSkipFrames(count);
}

int CSensorBase::GetSensorAutoSkipFramesRange(uint32_t* minimum, uint32_t* maximum)
{
    return camera->GetAutoSkipFramesRange(minimum, maximum);
}

// A sensor that can weigh the image does so in one way for exposure and gain.
int CSensorBase::SetMetering(uint32_t value, uint32_t* told)
{
    // The camera is asked first. If it refuses, neither of the kept values changes.
    const int code = camera->SetAutoMetering(value);
    if (code != kSuccess)
        return code;
    *told = value;
    // If the sensor names any exposure metering, the value goes into both fields, whichever setter
    // was called: SetGainMetering(2) then leaves shutterPhotometry at 2 as well. Otherwise only
    // the field that the caller passed in changes.
    if (GetExposureMeterings())
        settings.shutterPhotometry = settings.gainPhotometry = value;
    return kSuccess;
}

int CSensorBase::SetExposureMetering(uint32_t value)
{
    // The address of the kept field goes along, so that SetMetering can write it once the camera
    // has accepted the value.
    return SetMetering(value, &settings.shutterPhotometry);
}

int CSensorBase::SetGainMetering(uint32_t value)
{
    return SetMetering(value, &settings.gainPhotometry);
}

uint32_t CSensorBase::GetExposureMeteringDefault()
{
    return Value(&CCamera::GetExposureMeteringDefault, 0);
}

uint32_t CSensorBase::GetGainMeteringDefault()
{
    return Value(&CCamera::GetGainMeteringDefault, 0);
}

int CSensorBase::GetExposureCorrection(double* value)
{
    // A null pointer is answered with kInvalidParameter before the camera is asked. The other
    // getters for the correction do the same.
    return value ? camera->GetExposureCorrection(value) : kInvalidParameter;
}

int CSensorBase::GetExposureCorrectionRange(double* first, double* second)
{
    // Both ends are needed, so one null pointer is enough for a refusal.
    return first && second ? camera->GetExposureCorrectionRange(first, second) : kInvalidParameter;
}

int CSensorBase::GetExposureCorrectionStep(double* value)
{
    return value ? camera->GetExposureCorrectionStep(value) : kInvalidParameter;
}

int CSensorBase::GetExposureCorrectionDefault(double* value)
{
    return value ? camera->GetExposureCorrectionDefault(value) : kInvalidParameter;
}

int CSensorBase::SetBacklight(const double* value)
{
    // The value arrives by pointer but goes to the camera by value, so null has to be caught
    // before it is read here.
    return value ? camera->SetBacklight(*value) : kInvalidParameter;
}

int CSensorBase::GetBacklight(double* value)
{
    return camera->GetBacklight(value);
}

int CSensorBase::GetBacklightRange(double* first, double* second)
{
    return camera->GetBacklightRange(first, second);
}

int CSensorBase::GetBacklightStep(double* value)
{
    return camera->GetBacklightStep(value);
}

int CSensorBase::GetBacklightDefault(double* value)
{
    return camera->GetBacklightDefault(value);
}

int CSensorBase::GetAntiFlicker(uint32_t* value)
{
    return camera->GetAntiFlicker(value);
}

int CSensorBase::GetAntiFlickerDefault(uint32_t* value)
{
    return camera->GetAntiFlickerDefault(value);
}

uint32_t CSensorBase::GetExposureMeterings()
{
    // SetMetering also uses this answer: anything but 0 makes exposure and gain share one
    // metering.
    return Value(&CCamera::GetExposureMeterings, 0);
}

uint32_t CSensorBase::GetGainMeterings()
{
    return Value(&CCamera::GetGainMeterings, 0);
}

int CSensorBase::GetAutoInfoMt9v022(uint32_t* first, uint32_t* second)
{
    return camera->GetAutoInfo(first, second);
}

int CSensorBase::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    return camera->SensorAutoCommand(command, buffer, size);
}

// ---- Module functions

int CSensorBase::Focus(uint32_t command, void* buffer, uint32_t size)
{
    // Where m_focus exists it takes the commands in place of the camera. FocusPerImage and
    // TellSharpness go by the same pointer, so commands and images reach the same focus.
    return m_focus ? m_focus->Focus(command, buffer, size) : camera->Focus(command, buffer, size);
}

int CSensorBase::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    return camera->Zoom(command, buffer, size);
}

int CSensorBase::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return camera->Sharpness(command, buffer, size);
}

int CSensorBase::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return camera->Saturation(command, buffer, size);
}

int CSensorBase::FaceDetection(uint32_t command, void* buffer, uint32_t size)
{
    return camera->FaceDetection(command, buffer, size);
}

int CSensorBase::ImageStabilization(uint32_t command, void* buffer, uint32_t size)
{
    return camera->ImageStabilization(command, buffer, size);
}

int CSensorBase::ScenePreset(uint32_t command, void* buffer, uint32_t size)
{
    return camera->ScenePreset(command, buffer, size);
}

void CSensorBase::FocusPerImage(const CapturedImage& image, uint64_t time, ImageInformation* information)
{
    // Without m_focus the camera gets the image, the time and the record, and nothing below runs.
    if (!m_focus)
        return camera->FocusOnImage(image, time, information);
    // The record is optional. It is filled before OnImage, so it tells the state of the focus
    // before this image was evaluated. Swapping the two steps would change what it means.
    if (information) {
        m_focus->Focus(VY_FOCUS_GET, &information->reserved100, sizeof information->reserved100);
        information->reserved108 = m_focus->focusing();
    }
    // The OpenMP setting is read anew for each image, so a change counts from the next image on.
    m_focus->OnImage(image, time, GetProcess().IsOpenMPEnabled());
}

void CSensorBase::TellSharpness()
{
    // Without m_focus there is nothing to tell, and the camera isn't asked instead.
    if (m_focus)
        m_focus->TellSharpness();
}
