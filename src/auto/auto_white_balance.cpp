/*
 * Keeps the settings of the software white balance that depend on the device: the control area,
 * the skip counts and switching off. These are guarded by m_mutex, which isn't held while the
 * trigger mode is queried or the statistics window is programmed. Two free functions sort the
 * colour modes, the second narrowing the list of the first.
 */
#include "auto/auto_white_balance.h"

#include "camera/sensor_base.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/errors.h"

#include <algorithm>
#include <iterator>

CAutoWBCtrl::CAutoWBCtrl(CDevice& device) : m_device(device) {}

int CAutoWBCtrl::OnTriggerModeChanged()
{
    uint32_t mode = 0;
    // A failed query counts as triggered: it takes both success and mode 0 to select free running.
    const bool isFreeRunning = m_device.capture.GetExternalTrigger(&mode) == kSuccess && mode == 0;
    std::lock_guard lock(m_mutex);
    m_skip.SelectTriggered(!isFreeRunning);
    return kSuccess;
}

int CAutoWBCtrl::SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    const Rect image = m_device.sensor.geometry.image;
    const ControlArea area{x, y, width, height};
    // Checked before anything is stored, so a rejected area leaves the old one in force.
    if (!area.FitsInto(image))
        return kInvalidParameter;
    {
        std::lock_guard lock(m_mutex);
        m_area = area;
    }
    // The camera measures only what it delivers as the application gets it.
    if (!m_device.queue.IsDirectColorMode(m_device.queue.colorMode) ||
        !m_device.queue.HasCapabilities(uint32_t(Statistics::WhiteBalance)))
        return kSuccess;
    // By now the area is stored, so a failure here doesn't take it back.
    return ProgramStatisticsWindow(m_device.base, Statistics::WhiteBalance, area.OrWhole(image), image);
}

int CAutoWBCtrl::GetAoi(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) const
{
    std::lock_guard lock(m_mutex);
    const ControlArea area = m_area.OrWhole(m_device.sensor.geometry.image);
    *x = area.x;
    *y = area.y;
    *width = area.width;
    *height = area.height;
    return kSuccess;
}

int CAutoWBCtrl::SetFullRange(uint32_t on)
{
    m_fullRange = on;
    return kSuccess;
}

void CAutoWBCtrl::SwitchOff()
{
    std::lock_guard lock(m_mutex);
    m_enabled = 0;
}

int CAutoWBCtrl::EnableNoThrow(uint32_t mode, uint8_t rethrow)
{
    // Mode 0 never reaches Enable, so switching off can't fail, whatever rethrow says.
    if (mode == 0) {
        SwitchOff();
        return kSuccess;
    }
    const int code = Guarded([&] { Enable(mode); });
    // With rethrow set, the caught failure leaves as a VYIErrorException instead of a return code.
    if (code != kSuccess && rethrow)
        throw VYIErrorException(code);
    return code;
}

bool IsAwbColorMode(uint32_t colorMode)
{
    constexpr uint32_t modes[] = {0,  1,  2,   3,   12,  13,  14,  23,  24,  25,    30,
                                  31, 35, 128, 129, 152, 153, 158, 159, 163, 0x2081};
    return std::ranges::find(modes, colorMode) != std::end(modes);
}

// Others are measured by the conversion alone.
bool IsAwbColorModeSupported(uint32_t colorMode)
{
    constexpr uint32_t yuv[] = {12, 13, 14, 23};
    // Mode 12 is in both lists and gives false, 25 only in the first and gives true.
    return IsAwbColorMode(colorMode) && std::ranges::find(yuv, colorMode) == std::end(yuv);
}

SkipCounts CAutoWBCtrl::GetSkipCounts() const
{
    std::lock_guard lock(m_mutex);
    return m_skip.counts;
}

void CAutoWBCtrl::SetSkipCounts(const SkipCounts& counts)
{
    std::lock_guard lock(m_mutex);
    m_skip.counts = counts;
}
