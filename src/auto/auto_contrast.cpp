#include "auto/auto_contrast.h"

#include "camera/sensor_base.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/errors.h"

#include <algorithm>
#include <initializer_list>

namespace {

bool IsOneOf(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::ranges::find(values, value) != values.end();
}

}

CAutoContrastCtrl::CAutoContrastCtrl(CDevice& device) : m_device(device) {}

int CAutoContrastCtrl::InitSupportedFeatures()
{
    constexpr uint32_t kExposure = 1, kGain = 2, kWhiteBalance = 4, kFrameRate = 0x40;
    m_supportedFeatures = kExposure;
    SensorInfoRecord sensor{};
    if (m_device.sensor.GetSensorInfo(&sensor) != kSuccess)
        return kFailure;
    const uint16_t id = sensor.sensorId;
    if (IsOneOf(id, {76, 77, 118, 119, 522, 523, 540, 541})) { // modules that regulate themselves
        m_supportedFeatures = 0;
    } else if (IsOneOf(id, {74, 75})) {
        m_supportedFeatures = kGain;
    } else {
        if (sensor.masterGain)
            m_supportedFeatures |= kGain;
        if (sensor.redGain && sensor.greenGain && sensor.blueGain)
            m_supportedFeatures |= kWhiteBalance;
        if (!IsOneOf(id, {3, 4}))
            m_supportedFeatures |= kFrameRate;
    }
    return kSuccess;
}

int CAutoContrastCtrl::OnAoiChanged(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    return SetAoi(x, y, width, height);
}

int CAutoContrastCtrl::OnTriggerModeChanged()
{
    uint32_t mode = 0;
    const bool isFreeRunning = m_device.capture.GetExternalTrigger(&mode) == kSuccess && mode == 0;
    std::lock_guard lock(m_mutex);
    m_skip.SelectTriggered(!isFreeRunning);
    return kSuccess;
}

uint8_t CAutoContrastCtrl::IsEnabled(uint32_t channel) const
{
    std::lock_guard lock(m_mutex);
    return channel < m_enabled.size() ? m_enabled[channel] : 0;
}

int CAutoContrastCtrl::SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    const Rect image = m_device.sensor.geometry.image;
    const ControlArea area{x, y, width, height};
    if (!area.FitsInto(image))
        return kInvalidParameter;
    {
        std::lock_guard lock(m_mutex);
        m_area = area;
    }
    if (!m_device.queue.HasCapabilities(uint32_t(Statistics::Brightness)))
        return kSuccess;
    return ProgramStatisticsWindow(m_device.base, Statistics::Brightness, area.OrWhole(image), image);
}

int CAutoContrastCtrl::GetAoi(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) const
{
    std::lock_guard lock(m_mutex);
    const ControlArea area = m_area.OrWhole(m_device.sensor.geometry.image);
    *x = area.x;
    *y = area.y;
    *width = area.width;
    *height = area.height;
    return kSuccess;
}
