// The power that a camera takes from its port.
#include "api/command.h"
#include "api/frame.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "device/standby.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <bit>
#include <tuple>

namespace {

// Puts the camera to sleep, changes the profile, wakes it and restarts live capture if it was
// running.
int SelectPowerProfile(CDevice& device, uint32_t profile)
{
    constexpr uint32_t kSwitchingMs = 100;
    // Exactly one supported profile may be named: 0 and a mask such as 6, which has two bits set,
    // are refused.
    Require(std::has_single_bit(profile) && (profile & device.GetPowerDeliveryCapabilities()));
    // Noted before standby stops the capture; afterwards it could no longer be asked.
    uint32_t running = 0, live = 0;
    if (device.link.IsCapturing(&running) && running)
        device.link.IsLiveEndless(&live);
    uint32_t modes = 0;
    // Done while the camera still runs, so a failure here ends the call with nothing to undo.
    Check(device.sensor.GetStandbyModes(&modes));

    int code = StopLiveAndForwardSwitch(&device, 1);
    if (code == kSuccess) {
        platform::SleepMs(kSwitchingMs);
        // Guarded turns an exception into a code, as it must not skip the wake-up below.
        code = Guarded([&] { Check(device.SetPowerDeliveryProfile(profile)); });
    }
    const int woken = StopLiveAndForwardSwitch(&device, 0); // half of it may have fallen asleep
    // The first error is kept; a failed wake-up counts only if all went well before.
    if (code == kSuccess)
        code = woken;
    if (live)
        std::ignore = device.link.Host().CaptureVideo(0, 0); // what fails is tried again later
    return code;
}

}

int32_t vy_PowerDelivery(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_PowerDelivery", camera, [&](CDevice& device) -> Answer {
        const CommandBuffer p{parameter, size, kNullPointer};
        const bool isSupported = device.IsPowerDeliverySupported();
        // Answered before the support check, so a camera without this feature reports 0 instead of
        // an error.
        if (command == VY_POWER_DELIVERY_CAPS)
            return p.Out<uint32_t>([&] { return isSupported; });
        Require(isSupported, kNotSupported);
        switch (command) {
        case VY_POWER_DELIVERY_GET:
            return p.Out<uint32_t>([&] { return device.GetPowerDeliveryState(); });
        case VY_POWER_DELIVERY_PROFILES:
            return p.Out<uint32_t>([&] { return device.GetPowerDeliveryCapabilities(); });
        case VY_POWER_DELIVERY_SET:
            return SelectPowerProfile(device, p.In<uint32_t>());
        default:
            return kNotSupported;
        }
    });
}
