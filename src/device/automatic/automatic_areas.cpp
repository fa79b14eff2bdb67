/*
 * Copies the areas of automatic brightness, white balance and peak white out of the device on
 * construction; PutBack hands the same copies to the controls again.
 */
#include "device/automatic/automatic_areas.h"

#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/board.h"
#include "device/device.h"

AutomaticAreas::AutomaticAreas(CDevice& device)
    : m_brightness(device.autoContrast.GetSetArea()),
      m_whiteBalance(device.autoWhiteBalance.GetSetArea()),
      m_peakWhite(device.controls.GetAutoImageController().GetConfiguration().area)
{
}

void AutomaticAreas::PutBack(CDevice& device) const
{
    const auto putBack = [](auto& control, const ControlArea& area) {
        control.SetAoi(area.x, area.y, area.width, area.height);
    };
    putBack(device.autoContrast, m_brightness);
    putBack(device.autoWhiteBalance, m_whiteBalance);

    // SetConfiguration takes the whole structure, so the current one is read and just its area
    // replaced; settings changed in between survive.
    auto& controller = device.controls.GetAutoImageController();
    VY_PEAK_WHITE configuration = controller.GetConfiguration();
    configuration.area = m_peakWhite;
    controller.SetConfiguration(configuration);
}
