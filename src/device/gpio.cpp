// What each GPIO pin is used for, and the triggers that a camera offers.
#include "base/board_types.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/sensor_base.h"
#include "oslib/one_of.h"

#include <bit>

namespace {

enum PinUse : uint32_t // capabilities and configurations of VY_GPIO, beside SpecialPinUse
{
    kInput = VY_GPIO_INPUT,
    kOutput = VY_GPIO_OUTPUT,
    kFlash = VY_GPIO_FLASH,
    kPwm = VY_GPIO_PWM,
    kMultiExposure = VY_GPIO_MULTI_EXPOSURE,
    kTrigger = VY_GPIO_TRIGGER,
};

// Shift to the upper half of the sensor's I/O mode word. The flash selection lies there with the
// pins from bit 4 on, so GPIO 1 is bit 20 of the whole word and GPIO 2 is bit 21.
constexpr uint32_t kUpperHalf = 16;

// Leaves by exception, so nothing after a call runs. Functions here that return a code may
// therefore also end this way, and their callers must be ready for both.
[[noreturn]] void Refuse(int code = kNotSupported)
{
    throw VYIErrorException(code);
}

bool IsPin(uint32_t gpio)
{
    // A pin is named by its bit, not by its number: 1, 2, 4 and so on up to 32. Zero and
    // combinations such as 3 are no pin.
    return std::has_single_bit(gpio) && gpio <= 32;
}

bool CanTriggerByPin(const CDrvQueueMgr& link)
{
    return link.board.IsZent() ||
           IsOneOf(link.board.type, {board::kUsb3KA, board::kUsb3KB, board::kUsb3KG, board::kUsb3KE,
                                     board::kGigEKB, board::kGigEPoE, board::kNewGigEKA, board::kNewGigEKG});
}

bool HasPwmOutput(const CDrvQueueMgr& link)
{
    return link.board.IsGigE() || link.board.IsUsb3() || link.board.IsZent();
}

bool HasSpecialModes(const CDrvQueueMgr& link)
{
    return link.board.Is(board::kGigEKD) || link.board.IsUsb3();
}

// GPIO 1 and 2 have their own value of some words.
bool IsOwnValue(uint32_t gpio, uint32_t value, uint32_t first, uint32_t second)
{
    // With 2 and 3 as the last arguments this is true for GPIO 1 if the value is 2 and for GPIO 2
    // if it is 3. Other pins have no such value and give false.
    return (gpio == 1 && value == first) || (gpio == 2 && value == second);
}

void Change(uint32_t& word, uint32_t bits, bool on)
{
    word = on ? word | bits : word & ~bits;
}

}

void CDevice::RemapGpioMask(uint32_t* mask)
{
    // Bits 1 and 3 change places, bits 0 and 2 stay: 0x3 becomes 0x9. The exchange undoes itself,
    // so the same call serves after reading and before writing. Where pins are swapped, bits above
    // the lowest four are lost, so callers must keep such bits elsewhere.
    if (TraitsOf(ReportedSensorId()).swapsPins)
        *mask = (*mask & 0x5) | (*mask & 0x2) << 2 | (*mask & 0x8) >> 2;
}

void CDevice::RemapGpioNibble(uint32_t* word, uint32_t highHalf)
{
    if (!TraitsOf(ReportedSensorId()).swapsPins)
        return;
    // The four pin bits start at bit 20 for the upper half and at bit 4 for the lower one. Only
    // they are exchanged, the rest of the word stays as it is.
    const uint32_t shift = (highHalf == 1 ? kUpperHalf : 0) + 4;
    uint32_t pins = *word >> shift & 0xF;
    RemapGpioMask(&pins);
    *word = (*word & ~(0xFu << shift)) | pins << shift;
}

// 0 off, 1 on, 2 or 3: on, and it has GPIO 1 or 2.
uint32_t CDevice::GetMultiExposure()
{
    uint32_t features = 0, mode = 0;
    // The mode is asked for only if the feature is there. A failed query counts as off.
    if (DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &features, sizeof features) != kSuccess ||
        !(features & VY_FEATURE_MULTI_EXPOSURE) ||
        sensor.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE, &mode, sizeof mode) != kSuccess)
        return 0;
    return mode;
}

uint32_t CDevice::GetPinCapabilities(uint32_t gpio)
{
    uint32_t uses = 0, features = 0;
    Change(uses, kInput, sensor.GetInputLines() & gpio);
    Change(uses, kOutput, sensor.GetOutputLines() & gpio);
    // The shift binds before the mask: support for GPIO 1 is bit 4, for GPIO 2 bit 5.
    Change(uses, kFlash, sensor.GetFlashStrobeIoSupport() & gpio << 4);

    const bool isOutput = uses & kOutput, isExtension = link.board.HasIoExtension();
    const bool hasPwm = !link.board.Is(board::kUsb3KB) || sensor.Traits().compactBoardHasPwm;
    if (HasPwmOutput(link) && io.IsPwmAvailable()) {
        Change(uses, kPwm, isOutput && !isExtension && hasPwm);
        if (DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &features, sizeof features) == kSuccess)
            Change(uses, kMultiExposure, features & VY_FEATURE_MULTI_EXPOSURE);
    }
    // GPIO 1 can follow only the second pin and GPIO 2 only the first. For higher pins the
    // condition is false and nothing is added.
    if (HasSpecialModes(link) && !isExtension && isOutput)
        Change(uses, gpio == 1 ? kFollowsSecond : kFollowsFirst, gpio <= 2);
    // Boards of the Zent family must also name the pin in their own I/O capabilities; for the
    // others the board type is enough.
    Change(uses, kTrigger,
           CanTriggerByPin(link) && (!link.board.IsZent() || (io.GetIoCapabilities()[1] & gpio)));
    Change(uses, kConfigWord, link.board.IsUsb3() && link.board.Has(capability::BusDevice));
    return uses;
}

// Each later source overrides the earlier ones.
uint32_t CDevice::GetPinConfiguration(uint32_t gpio)
{
    uint32_t directions = 0, flash = 0, pwm = 0, triggerInput = 0, word = 0;
    Check(io.GetGpioDirection(CDigitalIO::kPins, &directions));
    RemapGpioMask(&directions);
    // The direction is the fallback, which stands if none of the sources below claims the pin.
    uint32_t use = directions & gpio ? kOutput : kInput;

    Check(sensor.GetIoModeBits(&flash));
    RemapGpioNibble(&flash, 1);
    // Reads as (flash >> 16) & (gpio << 4), since shifts bind before the mask.
    if (flash >> kUpperHalf & gpio << 4)
        use = kFlash;
    Check(io.GetPwmMode(&pwm));
    RemapGpioMask(&pwm);
    if (pwm & gpio)
        use = kPwm;
    uint8_t mode = 0;
    // A mode that can't be read, or is zero, leaves the use found so far.
    if (io.GetGpioMode(gpio, &mode) == kSuccess && mode != 0)
        use = mode;
    if (IsOwnValue(gpio, GetMultiExposure(), 2, 3))
        use = kMultiExposure;
    Check(link.GetTriggerInput(&triggerInput));
    // The same numbers that SetGpioConfig writes: 2 puts the trigger on GPIO 1, 3 on GPIO 2.
    if (IsOwnValue(gpio, triggerInput, 2, 3))
        use = kTrigger;
    Check(io.GetGpioConfigWord(gpio, &word));
    // Here the word is the pin itself, 1 for GPIO 1 and 2 for GPIO 2.
    if (IsOwnValue(gpio, word, 1, 2))
        use = kConfigWord;
    return use;
}

int CDevice::GetGpioConfig(VY_GPIO* record)
{
    // Kept aside, because the record is cleared before it is filled.
    const uint32_t gpio = record->gpio;
    if (!IsPin(gpio) || link.board.Is(board::kUsb3WithoutPins))
        Refuse();
    *record = {};
    record->gpio = gpio;
    // For a pin that the sensor lacks, the call succeeds with no capabilities and no
    // configuration.
    if (!(sensor.GetIoLines() & gpio))
        return kSuccess;
    record->caps = GetPinCapabilities(gpio);
    record->config = GetPinConfiguration(gpio);
    uint32_t states = 0;
    const int result = io.GetGpioState(CDigitalIO::kPins, &states);
    RemapGpioMask(&states);
    record->state = (states & gpio) != 0;
    return result;
}

namespace {

// The pins' settings as ReadPinWords gathers them, in the caller's numbering. SetGpioConfig turns
// them back into the camera's numbering before it writes them.
struct PinWords
{
    uint32_t directions = 0; // a bit for each pin
    uint32_t flash = 0;      // selection of the flash output, pins from bit 4 on
    uint32_t pwm = 0, pwmOfFlash = 0;
};

PinWords ReadPinWords(CDevice& device)
{
    PinWords words;
    Check(device.sensor.GetIoModeBits(&words.flash));
    device.RemapGpioNibble(&words.flash, 1);
    Check(device.io.GetPwmMode(&words.pwm));
    // The flash output shares the PWM word but is no pin. It is split off before the remapping,
    // which could drop its bit, and SetGpioConfig adds it again when writing.
    words.pwmOfFlash = words.pwm & CDigitalIO::kFlashOutput;
    words.pwm &= ~CDigitalIO::kFlashOutput;
    Check(device.io.GetGpioDirection(CDigitalIO::kPins, &words.directions));
    for (uint32_t* word : {&words.pwm, &words.directions})
        device.RemapGpioMask(word);
    return words;
}

// Ends its old use.
void GiveUse(CDevice& device, PinWords& words, uint32_t gpio, uint32_t use, uint32_t triggerInput)
{
    const CDrvQueueMgr& link = device.link;
    CSensorBase& sensor = device.sensor;
    const uint32_t flashBit = gpio << (4 + kUpperHalf);
    // Flash and PWM are taken from the pin whatever comes next, so the cases below only add what
    // they need. Nothing is sent from here: a refusal leaves the camera as it was.
    words.flash &= ~flashBit;
    words.pwm &= ~gpio;
    const auto require = [](bool condition) {
        if (!condition)
            Refuse();
    };
    const bool canBeInput = sensor.GetInputLines() & gpio;
    const bool canBeOutput = sensor.GetOutputLines() & gpio;
    switch (use) {
    case kInput:
        require(canBeInput);
        words.directions &= ~gpio;
        break;
    case kOutput:
        require(canBeOutput);
        words.directions |= gpio;
        break;
    case kFlash:
        require(canBeOutput && (sensor.GetFlashStrobeIoSupport() & gpio << 4));
        words.directions |= gpio;
        words.flash |= flashBit;
        break;
    case kPwm:
        require(HasPwmOutput(link) && canBeOutput);
        words.directions |= gpio;
        words.pwm |= gpio;
        break;
    case kFollowsFirst:
    case kFollowsSecond:
    case kConfigWord:
        require(HasSpecialModes(link) && canBeOutput);
        // Both GPIO 1 and 2 lose flash and PWM, not only the pin that was asked for, as these uses
        // involve the pair: 0x30 covers their flash bits, 3 their PWM bits.
        words.flash &= ~(0x30u << kUpperHalf);
        words.pwm &= ~3u;
        break;
    case kTrigger:
        require(gpio <= 2 && (CanTriggerByPin(link) || link.board.Is(board::kNewGigEKH)));
        if (IsOwnValue(gpio, triggerInput, 3, 2)) // the other pin has it
            Refuse(kFailure);
        require(canBeInput);
        words.directions &= ~gpio;
        break;
    }
}

}

int CDevice::SetGpioConfig(const VY_GPIO* record)
{
    const uint32_t gpio = record->gpio, use = record->config;
    if (!IsPin(gpio) || link.board.Is(board::kUsb3WithoutPins))
        Refuse();
    // True means that the pin already is the trigger's input and an input was asked for, so
    // nothing is left to do.
    if (IsTakenByTrigger(gpio, use))
        return kSuccess;
    const uint32_t multiExposure = GetMultiExposure();
    // A pin that multiple exposure holds can't be given another use. In mode 1, which holds
    // neither pin, PWM is refused on every pin.
    if (IsOwnValue(gpio, multiExposure, 2, 3) || (multiExposure == 1 && use == kPwm))
        Refuse();

    uint32_t triggerInput = 0;
    Check(link.GetTriggerInput(&triggerInput));
    const bool wasTrigger = IsOwnValue(gpio, triggerInput, 2, 3);
    // Both taking the trigger input and giving it up need a stopped capture, so this is checked
    // before anything is written.
    if (wasTrigger || use == kTrigger)
        RequireStopped();
    PinWords words = ReadPinWords(*this);
    GiveUse(*this, words, gpio, use, triggerInput);

    uint8_t exchanged = 0; // with the other pin, until it is told otherwise
    // USB 3 boards get the new mode whenever the old one can be read, others only if there is an
    // old one to replace.
    if (io.GetGpioMode(gpio, &exchanged) == kSuccess && (link.board.IsUsb3() || exchanged != 0))
        Check(io.SetGpioMode(gpio, use));
    // The pin is remapped together with the words, so that it still matches them: on a sensor that
    // swaps pins, GPIO 2 becomes 8.
    uint32_t pin = gpio;
    for (uint32_t* word : {&words.pwm, &words.directions, &pin})
        RemapGpioMask(word);
    const auto outputs = static_cast<uint8_t>(words.directions);
    const bool isHigh = use == kOutput && record->state; // between flashes and pulses it is low
    if (use == kOutput || use == kFlash || use == kPwm)  // only this pin: others may show what drives them
        Check(io.SetOutputs(outputs, static_cast<uint8_t>(pin), static_cast<uint8_t>(isHigh ? pin : 0)));
    else
        Check(io.SetGpioDirection(CDigitalIO::kPins, outputs));
    RemapGpioNibble(&words.flash, 1);
    Check(sensor.SetIoMode(words.flash));
    // 2 and 3 select GPIO 1 and 2. If the pin gives the trigger up, the input goes back to 1,
    // which is neither of them.
    if (use == kTrigger)
        Check(link.SetTriggerInput(gpio == 1 ? 2 : 3));
    else if (wasTrigger)
        Check(link.SetTriggerInput(1));
    if (HasPwmOutput(link)) {
        if (words.pwm & ~sensor.GetOutputLines())
            Refuse();
        // The flash output's own PWM bit goes back in, or changing a pin would switch it off.
        Check(io.SetPwmMode(words.pwm | words.pwmOfFlash));
    }
    // Needed although the mode may have been written above: boards other than USB 3 skip that
    // write while the old mode is zero.
    if (use == kFollowsFirst || use == kFollowsSecond)
        Check(io.SetGpioMode(gpio, use));
    // Any other use clears the word, so that GetPinConfiguration, which asks it last, doesn't go
    // on reporting the old one. Pins from 4 on have no such word.
    return gpio <= 2 ? io.SetGpioConfigWord(gpio, use == kConfigWord ? gpio : 0) : kSuccess;
}

// GPIO 1 and 2 can be the trigger's input. They then are inputs and nothing else.
bool CDevice::IsTakenByTrigger(uint32_t gpio, uint32_t use) const
{
    const uint32_t source = link.mergeMode;
    const bool first = source == 3 || source == 4, second = source == 5 || source == 6;
    if ((first && gpio == 1) || (second && gpio == 2)) {
        if (use != kInput)
            Refuse();
        return true;
    }
    // The pin that is still free may not follow its neighbour either, as one of the two belongs to
    // the trigger.
    if ((first || second) && gpio <= 2 && (use == kFollowsFirst || use == kFollowsSecond))
        Refuse();
    return false;
}

void CDevice::RequireStopped()
{
    uint32_t running = 0;
    // A state that can't be read is refused like a running capture, but with a different code.
    if (!link.IsCapturing(&running))
        Refuse(kFailure);
    if (running)
        Refuse(kCaptureRunning);
}

int CDevice::SetPwmGpios(uint32_t mask)
{
    uint32_t pins = io.WithoutTriggerPin(mask & ~CDigitalIO::kFlashOutput);
    RemapGpioMask(&pins);
    // One pin that can't be an output refuses the whole mask, before anything is written.
    if (pins & ~sensor.GetOutputLines())
        Refuse(kInvalidParameter);
    for (uint32_t gpio : {1u, 2u})
        if (mask & gpio)
            Check(io.SetGpioConfigWord(gpio, 0));
    uint32_t flash = 0;
    Check(sensor.GetIoModeBits(&flash));
    // Clears bits 4 to 9 of the upper half, the flash selection of all six pins, and keeps the
    // rest of the word.
    Check(sensor.SetIoMode(flash & (0xFC0Fu << kUpperHalf | 0xFFFF)));
    // Adds outputs and leaves the other directions. An empty mask changes none, but the PWM mode
    // below is still written and so ends PWM on the pins.
    if (pins) {
        uint32_t directions = 0;
        Check(io.GetGpioDirection(CDigitalIO::kPins, &directions));
        Check(io.SetGpioDirection(CDigitalIO::kPins, static_cast<uint8_t>(directions | pins)));
    }
    return io.SetPwmMode(pins | (mask & CDigitalIO::kFlashOutput));
}

// For boards without a PWM unit of their own, which count in ticks.
int CDevice::SetPwmParams(double frequency, double dutyCycle)
{
    double lowest, highest, least, most;
    if (int result = io.GetPwmMinimum(&lowest, &least))
        return result;
    if (int result = io.GetPwmMaximum(&highest, &most))
        return result;
    // Written as a negated "within range", so that a NaN, for which each comparison is false, is
    // refused too.
    if (!(frequency >= lowest && frequency <= highest && dutyCycle >= least && dutyCycle <= most))
        return kInvalidParameter;
    const double nanoseconds = link.board.IsGigE() && !link.board.IsGigEKGModel() ? 16 : 50; // a tick
    // At 1000 Hz and 50 ns a tick the period is 20000 ticks, and a duty cycle of 0.25 makes 5000
    // of them. Adding 0.5 rounds to the nearest tick.
    const double period = 1e9 / frequency / nanoseconds;
    return io.SetPwmTicks(static_cast<uint32_t>(period + 0.5),
                          static_cast<uint32_t>(period * dutyCycle + 0.5));
}

uint32_t CDevice::GetSupportedTriggerModes()
{
    constexpr uint32_t kNeedsFirmware = 0x2, kOnlySome = 0x10 | 0x20;
    uint32_t modes = sensor.GetSupportedTriggerModes();
    const bool isOldFamily = !link.board.IsMulticast() && !link.board.IsGigE() && !link.board.IsZent();
    if (isOldFamily && !link.board.blockStatus && !link.board.Is(board::kUsb2Type45)) {
        // The version stands in the board record as "V1.19" or alike.
        const std::string_view text(m_eeprom.version, sizeof m_eeprom.version);
        // Reads digits from a position up to the first other character or the end of the field.
        // Without a digit there it gives 0.
        const auto number = [&](size_t at) {
            int value = 0;
            for (; at < text.size() && text[at] >= '0' && text[at] <= '9'; ++at)
                value = value * 10 + (text[at] - '0');
            return value;
        };
        const size_t point = text.find('.');
        // Position 1 skips the letter. "V1.19" gives 1 and 19 and loses the mode, "V1.20" keeps
        // it. Without a point the minor number is 0.
        const int major = number(1), minor = point == text.npos ? 0 : number(point + 1);
        if ((major < 2 && minor < 20) || link.board.Is(board::kUsb2Type42))
            modes &= ~kNeedsFirmware;
    }
    if (!TraitsOf(ReportedSensorId()).triggersSynchronously)
        modes &= ~kOnlySome;
    return modes;
}
