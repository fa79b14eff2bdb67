// Pins, flash, pulse-width output, LED, and the power that a camera takes from its port.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "camera/multi_io_board.h"
#include "core/library.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/sensor_base.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <bit>

namespace {

constexpr uint32_t kUpperHalf = 16; // of the I/O mode word: the flash mode
constexpr uint32_t kFlashGpios = 0x3F0;
constexpr uint32_t kMaxFlashTime = 4000000; // us
constexpr uint32_t kAllPins = 0, kInputPins = 3;

VY_PAIR Pair(uint32_t delay, uint32_t duration)
{
    return {static_cast<int32_t>(delay), static_cast<int32_t>(duration)};
}

// ---- Pins: a bit for each, whose order on some boards is not that of the C interface

uint32_t Remapped(CDevice& device, uint32_t pins)
{
    device.RemapGpioMask(&pins);
    return pins;
}

int GetDirections(CDevice& device, uint32_t& outputs)
{
    const int code = device.io.GetGpioDirection(CDigitalIO::kPins, &outputs);
    device.RemapGpioMask(&outputs);
    return code;
}

int SetDirections(CDevice& device, uint32_t outputs)
{
    CSensorBase& sensor = device.sensor;
    outputs = Remapped(device, outputs);
    const uint32_t ports = sensor.GetIoLines(), inputs = ports & ~outputs;
    Require(!(outputs & ~ports) && !(inputs & ~sensor.GetInputLines()) &&
            !(outputs & ~sensor.GetOutputLines()));
    return device.io.SetGpioDirection(CDigitalIO::kPins, static_cast<uint8_t>(outputs));
}

int GetPins(CDevice& device, uint32_t& levels)
{
    const int code = device.io.GetGpioState(CDigitalIO::kPins, &levels);
    levels = Remapped(device, levels) & device.sensor.GetIoLines();
    return code;
}

int SetPins(CDevice& device, uint32_t levels)
{
    return device.io.SetGpioState(CDigitalIO::kPins, static_cast<uint8_t>(device.sensor.GetOutputLines()),
                                  static_cast<uint8_t>(Remapped(device, levels)));
}

// A pin or a use that the camera doesn't have counts as a wrong parameter.
int RefusingPins(auto work)
{
    int code = kSuccess;
    return Guarded([&] { code = work(); }) == kSuccess ? code : int{kInvalidParameter};
}

int ConfigurePin(CDevice& device, const VY_GPIO& wanted)
{
    VY_GPIO now{};
    now.gpio = wanted.gpio;
    Check(device.GetGpioConfig(&now));
    Require(std::has_single_bit(wanted.config) && (wanted.config & now.caps) &&
                (wanted.config != VY_GPIO_OUTPUT || wanted.state <= 1),
            kNotSupported);
    return RefusingPins([&] { return device.SetGpioConfig(&wanted); });
}

// ---- LED

bool HasNewLed(const CDevice& device)
{
    return device.queue.blockStatus || device.queue.status2;
}

int GetLed(CDevice& device, uint32_t& state)
{
    return HasNewLed(device) ? device.io.GetLedStateExt(&state) : device.io.GetLedState(&state);
}

int SetLed(CDevice& device, uint32_t state)
{
    Require(state <= 6);
    const bool isNewState = state >= 2;
    Require(isNewState == HasNewLed(device), kNotSupported);
    return isNewState ? device.io.SetLedStateExt(state) : device.io.SetLedState(state);
}

// ---- Flash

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
    Require(int64_t{times.x} + offset >= 0 && times.x <= longestDelay);
    Require(times.y >= 0 && times.y <= longestDuration);
    return {static_cast<uint32_t>(times.x), static_cast<uint32_t>(times.y), offset};
}

int UseGlobalFlash(CDevice& device)
{
    Flash flash;
    Check(device.sensor.GetGlobalFlash(&flash.delay, &flash.duration));
    if (flash.delay || flash.duration)
        flash.offset = FlashOffset(device);
    return device.queue.SetFlashParams(flash.delay, flash.duration, flash.offset);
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
    uint32_t triggered = 0;
    Require(device.queue.IsTriggerActive(&triggered), kFailure);
    const bool isForLive = mode == VY_FLASH_LIVE_LOW || mode == VY_FLASH_LIVE_HIGH;
    const bool isForTrigger = mode == VY_FLASH_TRIGGERED_LOW || mode == VY_FLASH_TRIGGERED_HIGH;
    Require(!isForLive || !triggered, kNotWithTrigger);
    Require(!isForTrigger || triggered, kTriggerOff);
}

void CheckFlashGpios(CDevice& device, uint32_t mode)
{
    Require(!(mode & kFlashGpios) || (mode & device.sensor.GetFlashStrobeIoSupport()), kNotSupportedByCamera);
}

// Adds the pins to those that flash already.
int AddFlashMode(CDevice& device, uint32_t mode)
{
    constexpr uint32_t kMode = 7;
    Require((mode & kMode) <= VY_FLASH_LIVE_HIGH && mode <= (kFlashGpios | VY_FLASH_LIVE_HIGH));
    const CDrvQueueMgr& queue = device.queue;
    Require(!queue.IsZentBoard() || (queue.GetIoExtensionState() >> (mode & kMode) & 1), kNotSupported);
    CheckFlashTrigger(device, mode);
    const bool isForLive = mode == VY_FLASH_LIVE_LOW || mode == VY_FLASH_LIVE_HIGH;
    const bool hasNoLiveFlash =
        device.sensor.Family() == SensorFamily::Aptina && !device.queue.IsBoardType(0x62);
    Require(!isForLive || !hasNoLiveFlash, kNotSupported);
    CheckFlashGpios(device, mode);

    uint32_t now = 0;
    Check(device.sensor.GetIoModeBits(&now));
    device.RemapGpioNibble(&mode, 0);
    return device.sensor.SetIoMode(mode << kUpperHalf | (now & kFlashGpios << kUpperHalf));
}

// ---- Pulse-width output

bool HasPwm(CDevice& device)
{
    const CDrvQueueMgr& queue = device.queue;
    const bool isRightBoard = queue.IsGigEBoard() || queue.IsUsb3Board() || queue.IsZentBoard();
    const bool isException = queue.IsBoardType(0x62) && device.sensor.Family() == SensorFamily::Aptina;
    return isRightBoard && !queue.IsIoExtensionBoard() && !isException;
}

int SetPwm(CDevice& device, const VY_POINT& pwm)
{
    return device.queue.IsZentBoard() ? device.io.SetPwmParams(pwm.x, pwm.y)
                                      : device.SetPwmParams(pwm.x, pwm.y);
}

int PwmCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CDigitalIO& io = device.io;
    const auto ask = [&](int (CDigitalIO::*question)(double*, double*)) {
        return p.Out<VY_POINT>([&](VY_POINT& pwm) { return (io.*question)(&pwm.x, &pwm.y); });
    };
    if (command == VY_IO_SET_PWM || command == VY_IO_SET_PWM_GPIOS)
        Require(!IsMultiExposureOn(device), kNotSupported); // which uses the same unit
    Require(HasPwm(device), kNotSupported);
    switch (command) {
    case VY_IO_PWM_PORTS:
        return p.Out<uint32_t>([&] { return io.IsPwmAvailable() ? device.sensor.GetIoLines() : 0; });
    case VY_IO_PWM_MIN:
        return ask(&CDigitalIO::GetPwmMinimum);
    case VY_IO_PWM_MAX:
        return ask(&CDigitalIO::GetPwmMaximum);
    case VY_IO_PWM_INC:
        return ask(&CDigitalIO::GetPwmIncrement);
    case VY_IO_GET_PWM:
        return ask(&CDigitalIO::GetPwmParams);
    case VY_IO_SET_PWM:
        return SetPwm(device, p.In<VY_POINT>());
    case VY_IO_GET_PWM_GPIOS:
        return p.Out<uint32_t>([&](uint32_t& pins) {
            Require(io.IsPwmAvailable(), kNotSupported);
            const int code = io.GetPwmMode(&pins);
            device.RemapGpioMask(&pins);
            return code;
        });
    default:
        return device.SetPwmGpios(p.In<uint32_t>());
    }
}

int PinCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    if (const int32_t code = device.sensor.CheckIoLines())
        return code;
    switch (command) {
    case VY_IO_GET:
        return p.Out<uint32_t>([&](uint32_t& levels) { return GetPins(device, levels); });
    case VY_IO_SET:
        return SetPins(device, p.In<uint32_t>());
    default:
        return p.Out<uint32_t>([&](uint32_t& bits) {
            return device.io.GetGpioState(command == VY_IO_RAW ? kAllPins : kInputPins, &bits);
        });
    }
}

int LedCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    constexpr uint32_t kToggle = 2;
    if (command != VY_IO_TOGGLE_LED)
        p.Check(sizeof(uint32_t));
    Require(device.queue.highPixelClocks, kNotSupported);
    switch (command) {
    case VY_IO_GET_LED:
        return p.Out<uint32_t>([&](uint32_t& state) { return GetLed(device, state); });
    case VY_IO_SET_LED:
        return SetLed(device, p.In<uint32_t>());
    default:
        return device.queue.blockStatus ? kNotSupported : device.io.SetLedState(kToggle);
    }
}

int FlashCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CSensorBase& sensor = device.sensor;
    CDrvQueueMgr& queue = device.queue;
    using Times = int (*)(CDevice&, uint32_t*, uint32_t*);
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
            return from.queue.GetFlashTimes(delay, duration);
        });
    case VY_IO_USE_GLOBAL_FLASH:
        return UseGlobalFlash(device);
    case VY_IO_FLASH_GPIOS:
        return p.Out<uint32_t>([&] { return sensor.GetFlashStrobeIoSupport(); });
    case VY_IO_FLASH_MIN:
        return p.Out<VY_PAIR>([&] {
            return Pair(sensor.GetFlashDelayMin() - FlashOffset(device), sensor.GetFlashDurationMin());
        });
    case VY_IO_FLASH_MAX:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetFlashDelayMax(), sensor.GetFlashDurationMax()); });
    case VY_IO_FLASH_INC:
        return p.Out<VY_PAIR>([] { return Pair(1, 1); });
    case VY_IO_SET_FLASH: {
        const Flash flash = FlashFrom(device, p);
        return sensor.SetTimer(flash.delay, flash.duration, flash.offset);
    }
    case VY_IO_FLASH_BLOCK_MIN:
        return p.Out<VY_PAIR>([&] {
            return Pair(queue.GetFlashDelayMin() - FlashOffset(device), queue.GetFlashDurationMin());
        });
    case VY_IO_SET_FLASH_BLOCK: {
        const Flash flash = FlashFrom(device, p);
        return queue.SetFlashDelayDuration(flash.delay, flash.duration, flash.offset);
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
        const auto on = p.In<uint32_t>();
        Require(on <= 1);
        sensor.settings.flashFollowsExposure = on;
        return kSuccess;
    }
    }
}

int IoCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CSensorBase& sensor = device.sensor;
    switch (command) {
    case VY_IO_PORTS:
        return p.Out<uint32_t>([&] { return sensor.GetIoLines(); });
    case VY_IO_INPUTS:
        return p.Out<uint32_t>([&] { return Remapped(device, sensor.GetInputLines()); });
    case VY_IO_OUTPUTS:
        return p.Out<uint32_t>([&] { return Remapped(device, sensor.GetOutputLines()); });
    case VY_IO_GET_DIRECTION:
        return p.Out<uint32_t>([&](uint32_t& outputs) { return GetDirections(device, outputs); });
    case VY_IO_SET_DIRECTION:
        return SetDirections(device, p.In<uint32_t>());
    case VY_IO_GET:
    case VY_IO_SET:
    case VY_IO_RAW:
    case VY_IO_RAW_GPIOS:
        return PinCommand(device, command, p);
    case VY_IO_GET_LED:
    case VY_IO_SET_LED:
    case VY_IO_TOGGLE_LED:
        return LedCommand(device, command, p);
    case VY_IO_GET_GPIO: {
        auto record = p.In<VY_GPIO>();
        Check(RefusingPins([&] { return device.GetGpioConfig(&record); }));
        return p.Out<VY_GPIO>([&] { return record; });
    }
    case VY_IO_SET_GPIO:
        return ConfigurePin(device, p.In<VY_GPIO>());
    case VY_IO_VALUE_33:
        return p.Out<uint32_t>([] { return 0; });
    }
    if (command >= VY_IO_PWM_PORTS && command <= VY_IO_SET_PWM_GPIOS)
        return PwmCommand(device, command, p);
    if (command >= VY_IO_GLOBAL_FLASH && command <= VY_IO_SET_FLASH_AUTO)
        return FlashCommand(device, command, p);
    return command >= VY_IO_BOARD_CAPS ? MultiIoBoardIoCommand(sensor.camera.get(), command, p.data, p.size)
                                       : kInvalidParameter;
}

// ---- Power

int SelectPowerProfile(CDevice& device, uint32_t profile)
{
    constexpr uint32_t kSwitchingMs = 100;
    Require(std::has_single_bit(profile) && (profile & device.GetPowerDeliveryCapabilities()));
    uint32_t running = 0, live = 0;
    if (device.queue.IsCapturing(&running) && running)
        device.queue.IsLiveEndless(&live);

    int code = StopLiveAndForwardSwitch(&device, 1);
    if (code == kSuccess) {
        platform::SleepMs(kSwitchingMs);
        code = Guarded([&] { Check(device.SetPowerDeliveryProfile(profile)); });
    }
    const int woken = StopLiveAndForwardSwitch(&device, 0); // half of it may have fallen asleep
    if (code == kSuccess)
        code = woken;
    if (live)
        device.capture.CaptureVideo(0, false);
    return code;
}

// The answer of an old export, also when the value can't be read.
Answer ValueOr(int32_t failed, auto question)
{
    uint32_t value = 0;
    return Value(question(value) == kSuccess ? static_cast<int32_t>(value) : failed);
}

}

int32_t vy_IO(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_IO", camera, [&](CDevice& device) -> Answer {
        return IoCommand(device, command, {parameter, size});
    });
}

int32_t vy_SetIO(uint32_t camera, int32_t bits)
{
    return Call("vy_SetIO", camera, [&](CDevice& device) -> Answer {
        if (bits == VY_GET_IO_PORTS)
            return Value(static_cast<int32_t>(device.sensor.GetIoLines()));
        if (const int32_t code = device.sensor.CheckIoLines())
            return code;
        switch (bits) {
        case VY_GET_IO:
            return ValueOr(-1, [&](uint32_t& levels) { return GetPins(device, levels); });
        case VY_GET_IO_RAW:
            return ValueOr(-1, [&](uint32_t& raw) { return device.io.GetGpioState(kAllPins, &raw); });
        case VY_GET_IO_RAW_GPIOS:
            return ValueOr(-1, [&](uint32_t& raw) { return device.io.GetGpioState(kInputPins, &raw); });
        default:
            return SetPins(device, bits);
        }
    });
}

int32_t vy_SetIOMask(uint32_t camera, int32_t bits)
{
    return Call("vy_SetIOMask", camera, [&](CDevice& device) -> Answer {
        switch (bits) {
        case VY_GET_IO_MASK:
            return ValueOr(0, [&](uint32_t& outputs) { return GetDirections(device, outputs); });
        case VY_GET_IO_INPUTS:
            return Value(static_cast<int32_t>(Remapped(device, device.sensor.GetInputLines())));
        case VY_GET_IO_OUTPUTS:
            return Value(static_cast<int32_t>(Remapped(device, device.sensor.GetOutputLines())));
        default:
            return SetDirections(device, bits);
        }
    });
}

int32_t vy_SetFlashStrobe(uint32_t camera, int32_t mode)
{
    return Call("vy_SetFlashStrobe", camera, [&](CDevice& device) -> Answer {
        uint32_t now = 0;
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
        auto flash = static_cast<uint32_t>(mode);
        CheckFlashTrigger(device, flash);
        CheckFlashGpios(device, flash);
        device.RemapGpioNibble(&flash, 0);
        return device.sensor.SetIoMode(flash << kUpperHalf);
    });
}

int32_t vy_SetFlashDelay(uint32_t camera, int32_t delay, int32_t duration)
{
    return Call("vy_SetFlashDelay", camera, [&](CDevice& device) -> Answer {
        Flash flash;
        switch (delay) {
        case VY_GET_FLASH_DELAY:
            return ValueOr(-1,
                           [&](uint32_t& us) { return device.queue.GetFlashTimes(&us, &flash.duration); });
        case VY_GET_FLASH_DURATION:
            return ValueOr(-1, [&](uint32_t& us) { return device.queue.GetFlashTimes(&flash.delay, &us); });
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
        Require(flash.delay <= kMaxFlashTime && flash.duration <= kMaxFlashTime);
        if (flash.delay || flash.duration)
            flash.offset = FlashOffset(device);
        return device.queue.SetFlashParams(flash.delay, flash.duration, flash.offset);
    });
}

int32_t vy_GetGlobalFlashDelays(uint32_t camera, uint32_t* delay, uint32_t* duration)
{
    return Call("vy_GetGlobalFlashDelays", camera, [&](CDevice& device) -> Answer {
        Flash flash;
        const int code = device.sensor.GetGlobalFlash(&flash.delay, &flash.duration);
        if (code != kSuccess)
            flash = {};
        Store(delay, flash.delay);
        Store(duration, flash.duration);
        return code;
    });
}

int32_t vy_SetLED(uint32_t camera, int32_t value)
{
    return Call("vy_SetLED", camera, [&](CDevice& device) -> Answer {
        LogNumbers({value});
        if (value == VY_GET_LED)
            return ValueOr(-1, [&](uint32_t& on) { return device.io.GetLedState(&on); });
        return value <= 2 ? device.io.SetLedState(static_cast<uint32_t>(value)) : kInvalidParameter;
    });
}

int32_t vy_PowerDelivery(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_PowerDelivery", camera, [&](CDevice& device) -> Answer {
        const CommandBuffer p{parameter, size, kNullPointer};
        const bool isSupported = device.IsPowerDeliverySupported();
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
