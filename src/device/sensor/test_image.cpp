#include "device/sensor/test_image.h"

#include "base/errors.h"
#include "device/automatic/auto_contrast.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"

#include <array>
#include <utility>

namespace {

// Answers whether it was on.
bool StopAutomaticGain(CDevice& device)
{
    const bool on = device.autoContrast.IsEnabled(CAutoContrastCtrl::Gain);
    if (on)
        device.autoContrast.Enable(CAutoContrastCtrl::Gain, false);
    return on;
}

void FollowWithColorGains(CDevice& device, uint32_t image)
{
    const bool isPlain = image == VY_TEST_IMAGE_OFF || image == 0x400000 || image == 0x800000;
    auto& before = device.sensor.testImage.gainsBefore;
    if (isPlain == !before.has_value())
        return;
    StopAutomaticGain(device);
    if (isPlain) {
        const auto gains = *before;
        CheckHeard(device.sensor.SetHardwareGain(gains[0], gains[1], gains[2], gains[3]));
        before.reset();
    } else {
        std::array<uint32_t, 4> gains{};
        Check(device.sensor.GetCurrentGains(&gains[0], &gains[1], &gains[2], &gains[3]));
        before = gains;
        CheckHeard(device.sensor.SetHardwareGain(camera::kKeep, 0, 0, 0));
    }
}

void FollowWithAutomaticGain(CDevice& device, uint32_t image)
{
    bool& before = device.sensor.testImage.automaticGainBefore;
    if (image != VY_TEST_IMAGE_OFF)
        before |= StopAutomaticGain(device);
    else if (std::exchange(before, false))
        device.autoContrast.Enable(CAutoContrastCtrl::Gain, true);
}

void FollowWithGains(CDevice& device, uint32_t image)
{
    const SensorTraits& traits = device.sensor.Traits();
    if (traits.colorGainsTintTestImages)
        FollowWithColorGains(device, image);
    else if (traits.autoGainFollowsTestImages)
        FollowWithAutomaticGain(device, image);
}

}

int ShowTestImage(CDevice& device, uint32_t image, int32_t value)
{
    uint32_t& shown = device.sensor.testImage.image;
    const int code = Guarded([&] {
        FollowWithGains(device, image);
        Check(device.sensor.SetSensorTestImage(image, value));
    });
    if (code == kSuccess)
        shown = image;
    else
        Guarded([&] { FollowWithGains(device, shown); }); // the first failure counts
    return code;
}

int EndTestImage(CDevice& device)
{
    device.sensor.testImage.image = VY_TEST_IMAGE_OFF;
    return Guarded([&] { FollowWithGains(device, VY_TEST_IMAGE_OFF); });
}
