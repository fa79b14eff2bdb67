// When the flash output switches, and for how long.
#include "api/flash_commands.h"
#include "base/board_types.h"

#include "api/command.h"
#include "api/frame.h"
#include "api/settings_gate.h"
#include "core/library.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

#include <algorithm>

namespace {

constexpr uint32_t kUpperHalf = 16; // of the I/O mode word: the flash mode
// Bits 4 to 9, one for each of six pins; the flash mode itself lies below them.
constexpr uint32_t kFlashGpios = 0x3F0;
constexpr uint32_t kMaxFlashTime = 4000000; // us

// Also carries negative delays: 0 - 30 wraps to 4294967266 as an unsigned number, and the cast
// makes it -30 again.
VY_PAIR Pair(uint32_t delay, uint32_t duration)
{
    return {static_cast<int32_t>(delay), static_cast<int32_t>(duration)};
}

// A negative delay is kept here in its wrapped unsigned form, so a delay must not be compared with
// a limit before it is cast back or checked as FlashFrom does.
struct Flash
{
    uint32_t delay = 0, duration = 0, offset = 0; // us
};

uint32_t FlashOffset(CDevice& device)
{
    uint32_t offset = 0;
    Check(device.sensor.GetFlashOffset(&offset));
    return offset;
}

// The delay counts from the sensor's own start, which comes by the offset after the board's: it may be
// negative.
Flash FlashFrom(CDevice& device, const CommandBuffer& parameter)
{
    const auto times = parameter.In<VY_PAIR>();
    const uint32_t offset = FlashOffset(device);
    const int64_t longestDelay = std::max(kMaxFlashTime, device.sensor.GetFlashDelayMax());
    const int64_t longestDuration = std::max(kMaxFlashTime, device.sensor.GetFlashDurationMax());
    // The sum needs 64 bits: an int32_t plus a uint32_t would be unsigned and never below zero.
    // With an offset of 50, a delay of -50 passes and -51 is refused.
    Require(int64_t{times.x} + offset >= 0 && times.x <= longestDelay);
    Require(times.y >= 0 && times.y <= longestDuration);
    return {static_cast<uint32_t>(times.x), static_cast<uint32_t>(times.y), offset};
}

// Some sensors switch the flash themselves. Cameras of the Zent SDK have a timer for other uses in its place.
int SetFlash(CDevice& device, const Flash& flash)
{
    // The sensor's timer comes first, and Check throws when it fails, so the board keeps its old
    // times in that case.
    if (!device.link.board.IsZent())
        Check(device.sensor->SetTimer(flash.delay, flash.duration, flash.offset));
    return device.link.SetFlashParams(flash.delay, flash.duration, flash.offset);
}

int UseGlobalFlash(CDevice& device)
{
    Flash flash;
    Check(device.sensor.GetGlobalFlash(&flash.delay, &flash.duration));
    // Zero for both times leaves the offset at 0 as well, and the sensor isn't asked for one.
    if (flash.delay || flash.duration)
        flash.offset = FlashOffset(device);
    return SetFlash(device, flash);
}

// The I/O mode word with its pins in the order of the C interface.
int GetFlashMode(CDevice& device, uint32_t& mode)
{
    const int code = device.sensor.GetIoModeBits(&mode);
    device.RemapGpioNibble(&mode, 1);
    return code;
}

// Some modes flash with each trigger, others with live images.
void CheckFlashTrigger(CDevice& device, uint32_t mode)
{
    // Mode 0 switches the flash off and so needs no permission to change sensor settings; the
    // trigger state must be readable even then.
    if (mode != 0)
        RequireSensorSettings(device);
    uint32_t triggered = 0;
    Require(device.link.IsTriggerActive(&triggered), kFailure);
    const bool isForLive = mode == VY_FLASH_LIVE_LOW || mode == VY_FLASH_LIVE_HIGH;
    const bool isForTrigger = mode == VY_FLASH_TRIGGERED_LOW || mode == VY_FLASH_TRIGGERED_HIGH;
    Require(!isForLive || !triggered, kNotWithTrigger);
    Require(!isForTrigger || triggered, kTriggerOff);
}

// The other word has what stays of the present I/O mode.
int SetFlashMode(CDevice& device, uint32_t mode, uint32_t other)
{
    constexpr uint32_t kFirstGpio = 4;
    // A request for pins passes when the mode shares at least one bit with the supported mask; a
    // request without pins isn't tested.
    Require(!(mode & kFlashGpios) || (mode & device.sensor.GetFlashStrobeIoSupport()), kNotSupportedByCamera);
    // The pins move down to bit 0 for the removal of the trigger pin and back up to bit 4
    // afterwards. Mode 0x31 gives pins 0x3 and is put together as 0x31 again if neither of them is
    // the trigger.
    const uint32_t gpios = device.io.WithoutTriggerPin((mode & kFlashGpios) >> kFirstGpio);
    const bool flashes = mode & ~kFlashGpios;
    mode = (mode & ~kFlashGpios) | gpios << kFirstGpio;
    device.RemapGpioNibble(&mode, 0);
    // The other word joins after the remapping, so it must already have its pins in the order of
    // the sensor. Leaving the remapping aside, mode 0x22 with 0x00100000 gives 0x00320000.
    const int code = device.sensor.SetIoMode(mode << kUpperHalf | other);
    if (code == kSuccess && flashes && device.link.board.IsZent()) // there they stay outputs after the flash
        device.io.AddOutputs(static_cast<uint8_t>(gpios));
    return code;
}

// Adds the pins to those that flash already.
int AddFlashMode(CDevice& device, uint32_t mode)
{
    constexpr uint32_t kMode = 7;
    Require((mode & kMode) <= VY_FLASH_LIVE_HIGH && mode <= (kFlashGpios | VY_FLASH_LIVE_HIGH));
    const CDrvQueueMgr& link = device.link;
    // On Zent boards each mode has a bit in the I/O extension state: mode 0x22 looks at bit 2, as
    // its pins are masked off first.
    Require(!link.board.IsZent() || (link.GetIoExtensionState() >> (mode & kMode) & 1), kNotSupported);
    CheckFlashTrigger(device, mode);
    const bool isForLive = mode == VY_FLASH_LIVE_LOW || mode == VY_FLASH_LIVE_HIGH;
    const bool hasNoLiveFlash =
        device.sensor.Traits().flashesOnlyTriggered && !device.link.board.Is(board::kUsb3KB);
    Require(!isForLive || !hasNoLiveFlash, kNotSupported);

    uint32_t now = 0;
    Check(device.sensor.GetIoModeBits(&now));
    // The shift binds before the mask, so this keeps just the pin bits of the upper half,
    // 0x03F00000, and drops the old mode and the lower half. They come from GetIoModeBits without
    // remapping, as SetFlashMode expects of its other word.
    return SetFlashMode(device, mode, now & kFlashGpios << kUpperHalf);
}

}

int FlashCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CSensorBase& sensor = device.sensor;
    CDrvQueueMgr& link = device.link;
    using Times = int (*)(CDevice&, uint32_t*, uint32_t*);
    // A question is a plain function pointer, which a lambda can become only without captures;
    // that is why the device is handed in as an argument.
    const auto ask = [&](Times question) {
        return p.Out<VY_PAIR>([&](VY_PAIR& times) {
            Flash flash;
            const int code = question(device, &flash.delay, &flash.duration);
            times = Pair(flash.delay, flash.duration);
            return code;
        });
    };
    switch (command) {
    case VY_IO_GLOBAL_FLASH:
        return ask([](CDevice& from, uint32_t* delay, uint32_t* duration) {
            return from.sensor.GetGlobalFlash(delay, duration);
        });
    case VY_IO_GET_FLASH:
        return ask([](CDevice& from, uint32_t* delay, uint32_t* duration) {
            return from.link.GetFlashTimes(delay, duration);
        });
    case VY_IO_USE_GLOBAL_FLASH:
        return UseGlobalFlash(device);
    case VY_IO_FLASH_GPIOS:
        return p.Out<uint32_t>([&] { return sensor.GetFlashStrobeIoSupport(); });
    case VY_IO_FLASH_MIN:
        return p.Out<VY_PAIR>([&] {
            // The smallest delay is shifted by the offset and may turn negative, which matches
            // what FlashFrom accepts: a minimum of 0 and an offset of 30 answer -30.
            return Pair(sensor.GetFlashDelayMin() - FlashOffset(device), sensor.GetFlashDurationMin());
        });
    case VY_IO_FLASH_MAX:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetFlashDelayMax(), sensor.GetFlashDurationMax()); });
    case VY_IO_FLASH_INC:
        return p.Out<VY_PAIR>([] { return Pair(1, 1); });
    // Sets the sensor's timer alone, as VY_IO_SET_FLASH_BLOCK sets the board's alone.
    // UseGlobalFlash and vy_SetFlashDelay go through SetFlash, which serves both.
    case VY_IO_SET_FLASH: {
        const Flash flash = FlashFrom(device, p);
        return sensor.SetTimer(flash.delay, flash.duration, flash.offset);
    }
    case VY_IO_FLASH_BLOCK_MIN:
        return p.Out<VY_PAIR>(
            [&] { return Pair(link.GetFlashDelayMin() - FlashOffset(device), link.GetFlashDurationMin()); });
    case VY_IO_SET_FLASH_BLOCK: {
        const Flash flash = FlashFrom(device, p);
        return link.SetFlashDelayDuration(flash.delay, flash.duration, flash.offset);
    }
    case VY_IO_GET_FLASH_MODE:
        return p.Out<uint32_t>([&](uint32_t& mode) {
            const int code = GetFlashMode(device, mode);
            mode >>= kUpperHalf;
            return code;
        });
    case VY_IO_SET_FLASH_MODE:
        return AddFlashMode(device, p.In<uint32_t>());
    case VY_IO_GET_FLASH_AUTO:
        return p.Out<uint32_t>([&] { return sensor.settings.flashFollowsExposure; });
    default: {
        // Every command without a case of its own ends up here and is taken for the switch of the
        // automatic flash, so the caller must hand on only commands of this group.
        const auto on = p.In<uint32_t>();
        Require(on <= 1);
        sensor.settings.flashFollowsExposure = on;
        return kSuccess;
    }
    }
}

int32_t vy_SetFlashStrobe(uint32_t camera, int32_t mode)
{
    return Call("vy_SetFlashStrobe", camera, [&](CDevice& device) -> Answer {
        uint32_t now = 0;
        // A mode that can't be read is answered as 0, not as an error.
        if ((mode == VY_GET_FLASH || mode == VY_GET_FLASH_LOW) && GetFlashMode(device, now) != kSuccess)
            now = 0;
        switch (mode) {
        case VY_GET_FLASH:
            return Value(static_cast<int32_t>(now >> kUpperHalf));
        case VY_GET_FLASH_LOW:
            return Value(static_cast<int32_t>(now & 0xFFFF));
        case VY_GET_FLASH_GPIOS:
            return Value(static_cast<int32_t>(device.sensor.GetFlashStrobeIoSupport()));
        }
        CheckFlashTrigger(device, static_cast<uint32_t>(mode));
        // With 0 for the other word, this replaces the whole I/O mode, while AddFlashMode keeps
        // the pins that flash already.
        return SetFlashMode(device, static_cast<uint32_t>(mode), 0);
    });
}

int32_t vy_SetFlashDelay(uint32_t camera, int32_t delay, int32_t duration)
{
    return Call("vy_SetFlashDelay", camera, [&](CDevice& device) -> Answer {
        Flash flash;
        // The delay doubles as the question, and its codes are tested before any range. Times that
        // can't be read answer -1.
        switch (delay) {
        case VY_GET_FLASH_DELAY:
            return ValueOr(-1, [&](uint32_t& us) { return device.link.GetFlashTimes(&us, &flash.duration); });
        case VY_GET_FLASH_DURATION:
            return ValueOr(-1, [&](uint32_t& us) { return device.link.GetFlashTimes(&flash.delay, &us); });
        case VY_GET_FLASH_DELAY_MAX:
        case VY_GET_FLASH_DURATION_MAX:
            return Value(kMaxFlashTime);
        case VY_GET_FLASH_DELAY_MIN:
            return Value(static_cast<int32_t>(device.sensor.GetFlashDelayMin()));
        case VY_GET_FLASH_DURATION_MIN:
            return Value(static_cast<int32_t>(device.sensor.GetFlashDurationMin()));
        case VY_GET_FLASH_DELAY_INC:
        case VY_GET_FLASH_DURATION_INC:
            return Value(1);
        }
        flash = {static_cast<uint32_t>(delay), static_cast<uint32_t>(duration)};
        // Negative arguments fail here because the casts make them huge: -1 becomes 4294967295,
        // far above 4000000. Delays before the sensor's start therefore need FlashFrom.
        Require(flash.delay <= kMaxFlashTime && flash.duration <= kMaxFlashTime);
        if (flash.delay || flash.duration)
            flash.offset = FlashOffset(device);
        return SetFlash(device, flash);
    });
}

int32_t vy_GetGlobalFlashDelays(uint32_t camera, uint32_t* delay, uint32_t* duration)
{
    return Call("vy_GetGlobalFlashDelays", camera, [&](CDevice& device) -> Answer {
        Flash flash;
        const int code = device.sensor.GetGlobalFlash(&flash.delay, &flash.duration);
        // Both results are zeroed on failure, so the application doesn't get half of an answer
        // along with the error code.
        if (code != kSuccess)
            flash = {};
        Store(delay, flash.delay);
        Store(duration, flash.duration);
        return code;
    });
}
