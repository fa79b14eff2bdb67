// Pins, pulse-width output and LED.
#include "api/command.h"
#include "api/flash_commands.h"
#include "api/frame.h"
#include "base/board_types.h"
#include "base/errors.h"
#include "camera/multi_io_board.h"
#include "core/library.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

#include <bit>

namespace {

// These are selectors for GetGpioState, not pin masks. The raw queries pass them where the
// ordinary ones pass CDigitalIO::kPins, and the bits they get go out without Remapped.
constexpr uint32_t kAllPins = 0, kInputPins = 3;

// ---- Pins: a bit for each, whose order on some boards is not that of the C interface

uint32_t Remapped(CDevice& device, uint32_t pins)
{
    device.RemapGpioMask(&pins);
    return pins;
}

// The mask is remapped whatever the read returned, so outputs means something only together with a
// success code.
int GetDirections(CDevice& device, uint32_t& outputs)
{
    const int code = device.io.GetGpioDirection(CDigitalIO::kPins, &outputs);
    device.RemapGpioMask(&outputs);
    return code;
}

// Cameras of the SDK make a pin an output for its flash or pulses, so one that is to be an input loses them.
void FreeInputs(CDevice& device, uint32_t inputs)
{
    uint32_t flash = 0, pulses = 0;
    Check(device.sensor.GetIoModeBits(&flash));
    // The shift binds tighter than the &, so the inputs are moved up to where the flash bits
    // start: an input at bit 1 is looked for at bit kFirstFlashPin + 1. The mode is written back
    // only if one of them is in use, and its other bits are kept.
    if (flash & inputs << CDigitalIO::kFirstFlashPin)
        Check(device.sensor.SetIoMode(flash & ~(inputs << CDigitalIO::kFirstFlashPin)));
    // The pulse mode has its bits at the pin positions themselves, so no shift is needed here.
    // Both masks are in the board's order, as SetDirections has already remapped.
    Check(device.io.GetPwmMode(&pulses));
    if (pulses & inputs)
        Check(device.io.SetPwmMode(pulses & ~inputs));
}

// Sets the direction of the whole port: a line that isn't named in outputs becomes an input, not
// "unchanged". All checks come before the first write, so a refused mask changes nothing.
int SetDirections(CDevice& device, uint32_t outputs)
{
    CSensorBase& sensor = device.sensor;
    outputs = Remapped(device, outputs);
    const uint32_t ports = sensor.GetIoLines(), inputs = ports & ~outputs;
    // The mask may name existing lines only, and each line must be able to take the direction it
    // gets. With ports 0b0111 and outputs 0b0100, inputs is 0b0011: bits 0 and 1 must be among the
    // input lines and bit 2 among the output lines.
    Require(!(outputs & ~ports) && !(inputs & ~sensor.GetInputLines()) &&
            !(outputs & ~sensor.GetOutputLines()));
    // inputs was worked out before this step, so a pin that is dropped from the outputs here isn't
    // treated as a new input by FreeInputs.
    outputs = device.io.WithoutTriggerPin(outputs);
    const int code = device.io.SetGpioDirection(CDigitalIO::kPins, static_cast<uint8_t>(outputs));
    // Runs only after the directions were accepted, so a failed call leaves the flash and pulse
    // modes as they were.
    if (code == kSuccess && device.link.board.IsZent())
        FreeInputs(device, inputs);
    return code;
}

int GetPins(CDevice& device, uint32_t& levels)
{
    const int code = device.io.GetGpioState(CDigitalIO::kPins, &levels);
    levels = Remapped(device, levels) & device.sensor.GetIoLines();
    return code;
}

// The output lines go along as the mask of the write, so the caller may pass levels for all pins
// at once. Only the low eight bits of the remapped levels survive the cast.
int SetPins(CDevice& device, uint32_t levels)
{
    return device.io.SetGpioState(CDigitalIO::kPins, static_cast<uint8_t>(device.sensor.GetOutputLines()),
                                  static_cast<uint8_t>(Remapped(device, levels)));
}

// A pin or a use that the camera doesn't have counts as a wrong parameter.
int RefusingPins(auto work)
{
    // Two results are kept apart: a code that work returns is passed on unchanged, while a failure
    // that Guarded itself reports becomes kInvalidParameter.
    int code = kSuccess;
    return Guarded([&] { code = work(); }) == kSuccess ? code : int{kInvalidParameter};
}

// Asks for the pin's present record first, in a record of its own, so the capabilities come from
// the device and not from what the caller wrote into caps. This query stands outside RefusingPins,
// so its failure keeps its own code.
int ConfigurePin(CDevice& device, const VY_GPIO& wanted)
{
    VY_GPIO now{};
    now.gpio = wanted.gpio;
    Check(device.GetGpioConfig(&now));
    // Exactly one use may be asked for: 0 or a combination such as 0b0110 fails has_single_bit.
    // For an output the state must be 0 or 1; for other uses it isn't looked at here.
    Require(std::has_single_bit(wanted.config) && (wanted.config & now.caps) &&
                (wanted.config != VY_GPIO_OUTPUT || wanted.state <= 1),
            kNotSupported);
    return RefusingPins([&] { return device.SetGpioConfig(&wanted); });
}

// ---- LED

bool HasNewLed(const CDevice& device)
{
    return device.link.board.blockStatus || device.link.board.isCompact;
}

int GetLed(CDevice& device, uint32_t& state)
{
    return HasNewLed(device) ? device.io.GetLedStateExt(&state) : device.io.GetLedState(&state);
}

int SetLed(CDevice& device, uint32_t state)
{
    Require(state <= 6);
    const bool isNewState = state >= 2;
    // States 0 and 1 belong to the old LED, 2 to 6 to the new one, and neither kind of board takes
    // the other's. State 3 on a board with the old LED compares true with false and ends in
    // kNotSupported, as does state 1 on a new one.
    Require(isNewState == HasNewLed(device), kNotSupported);
    return isNewState ? device.io.SetLedStateExt(state) : device.io.SetLedState(state);
}

// ---- Pulse-width output

bool HasPwm(CDevice& device)
{
    const CDrvQueueMgr& link = device.link;
    const bool isRightBoard = link.board.IsGigE() || link.board.IsUsb3() || link.board.IsZent();
    const bool hasUnit = !link.board.Is(board::kUsb3KB) || device.sensor.Traits().compactBoardHasPwm;
    return isRightBoard && hasUnit && !link.board.HasIoExtension();
}

int SetPwm(CDevice& device, const VY_POINT& pwm)
{
    return device.link.board.IsZent() ? device.io.SetPwmParams(pwm.x, pwm.y)
                                      : device.SetPwmParams(pwm.x, pwm.y);
}

int PwmCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CDigitalIO& io = device.io;
    // The four queries for a pair of doubles differ only in the member function, so it is passed
    // as a pointer. Its first result becomes x and its second y.
    const auto ask = [&](int (CDigitalIO::*question)(double*, double*)) {
        return p.Out<VY_POINT>([&](VY_POINT& pwm) { return (io.*question)(&pwm.x, &pwm.y); });
    };
    // Only the two setters are refused during multi exposure; the limits and present values can
    // still be read.
    if (command == VY_IO_SET_PWM || command == VY_IO_SET_PWM_GPIOS)
        Require(!IsMultiExposureOn(device), kNotSupported); // which uses the same unit
    Require(HasPwm(device), kNotSupported);
    switch (command) {
    case VY_IO_PWM_PORTS:
        // Without available pulses the answer is 0 pins and success, whereas VY_IO_GET_PWM_GPIOS
        // below refuses the question.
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
    // IoCommand passes on a range of numbers, and what is left of it here is taken for
    // VY_IO_SET_PWM_GPIOS. A new command inside that range needs a case of its own above.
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
    // Reached by VY_IO_RAW and VY_IO_RAW_GPIOS, which differ only in the selector.
    default:
        return p.Out<uint32_t>([&](uint32_t& bits) {
            return device.io.GetGpioState(command == VY_IO_RAW ? kAllPins : kInputPins, &bits);
        });
    }
}

int LedCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    constexpr uint32_t kToggle = 2;
    // Checked before the board is, so a wrong size is reported even where there is no LED to
    // control. Toggling takes no parameter.
    if (command != VY_IO_TOGGLE_LED)
        p.Check(sizeof(uint32_t));
    Require(device.link.board.highPixelClocks, kNotSupported);
    switch (command) {
    case VY_IO_GET_LED:
        return p.Out<uint32_t>([&](uint32_t& state) { return GetLed(device, state); });
    case VY_IO_SET_LED:
        return SetLed(device, p.In<uint32_t>());
    // Toggling exists only in the old interface, where 2 is its value; in SetLed the same number
    // is a state of the new LED. Compact boards without blockStatus do get here and toggle.
    default:
        return device.link.board.blockStatus ? kNotSupported : device.io.SetLedState(kToggle);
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
    // The record goes both ways: the caller names the pin in it and gets it back filled in. Check
    // stands before Out, so a failed query leaves the caller's buffer as it was.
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
    // The rest is sorted by numeric range, so this and the tests below depend on the order of the
    // command values. A number below VY_IO_BOARD_CAPS that fits nowhere is a wrong parameter.
    if (command >= VY_IO_PWM_PORTS && command <= VY_IO_SET_PWM_GPIOS)
        return PwmCommand(device, command, p);
    if (command >= VY_IO_GLOBAL_FLASH && command <= VY_IO_SET_FLASH_AUTO)
        return FlashCommand(device, command, p);
    return command >= VY_IO_BOARD_CAPS ? MultiIoBoardIoCommand(sensor.camera.get(), command, p.data, p.size)
                                       : kInvalidParameter;
}

}

int32_t vy_IO(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_IO", camera, [&](CDevice& device) -> Answer {
        return IoCommand(device, command, {parameter, size});
    });
}

// bits has two meanings: the VY_GET_ values are questions, and anything else is a set of levels
// for the output pins.
int32_t vy_SetIO(uint32_t camera, int32_t bits)
{
    return Call("vy_SetIO", camera, [&](CDevice& device) -> Answer {
        // Answered before CheckIoLines, so the lines can be asked for even when that check refuses
        // to read or set them.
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
        // Any other value is the complete set of outputs, as in SetDirections: 0 asks for all
        // lines to be inputs.
        default:
            return SetDirections(device, bits);
        }
    });
}

int32_t vy_SetLED(uint32_t camera, int32_t value)
{
    return Call("vy_SetLED", camera, [&](CDevice& device) -> Answer {
        LogNumbers({value});
        // Uses the old LED interface directly, without HasNewLed; the states of the new LED are
        // reached through vy_IO.
        if (value == VY_GET_LED)
            return ValueOr(-1, [&](uint32_t& on) { return device.io.GetLedState(&on); });
        return value <= 2 ? device.io.SetLedState(static_cast<uint32_t>(value)) : kInvalidParameter;
    });
}
