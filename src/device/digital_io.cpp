/*
 * Builds the messages for a camera's digital pins, LED, GPIO functions and PWM output, and keeps
 * what was set for later reads and for sending it again. Pin levels and directions enter the
 * members once a send has succeeded, and RestorePins replays them. The PWM setters work the other
 * way round: they change the members first, because the send functions take their values from
 * there, and put the former values back if the camera refuses. HasPwmUnit decides whether the
 * output is described by frequency and duty cycle or by ticks; in the first case StartUp must run
 * early, as it fetches the camera's present values.
 */
#include "device/digital_io.h"

#include "base/errors.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <tuple>

namespace {

enum Message : uint16_t
{
    kReadState = 0x0E40,
    kWriteState = 0x0F40,
    kReadDirection = 0x2E40,
    kWriteDirection = 0x2F40,
    kPwm = 0x3440,
    kGpioMode = 0x3640,
    kGpioConfigWord = 0x3B40,
};

constexpr uint8_t kAll = 0xFF;
constexpr uint8_t kLed = 0x80;
constexpr uint8_t kExtendedLed = 5;

// What a question about the PWM output asks for; kCurrent also sets it.
enum PwmValue : uint8_t
{
    kTicks = 0,
    kCurrent = 0x01,
    kMinimum = 0x64,
    kMaximum = 0x65,
    kIncrement = 0x66,
};

// Offsets count from the start of the message, its number included.
template <class Value>
void Put(CameraMessage& message, size_t offset, Value value)
{
    // The message number takes the first two bytes and isn't part of data, so offset 6 lands on
    // data[4]. An offset below 2 isn't allowed. Copying bytes also works where the value isn't
    // aligned, as with the pattern at offset 3.
    std::memcpy(message.data + offset - 2, &value, sizeof value);
}

template <class Value>
Value Get(const CameraMessage& message, size_t offset)
{
    Value value;
    std::memcpy(&value, message.data + offset - 2, sizeof value);
    return value;
}

// Network cameras count the PWM output in faster ticks, but for one model.
constexpr double kFastTick = 16, kSlowTick = 50; // ns
bool CountsFast(const CDrvQueueMgr& link)
{
    return link.board.IsGigE() && !link.board.IsGigEKGModel();
}

// What the camera hasn't heard of isn't kept.
int SetOrLeave(const auto& set, auto&... kept)
{
    // The tuple holds copies, not references, so it still has the former values after set() has
    // changed the members.
    const std::tuple before(kept...);
    const int code = set();
    if (code != kSuccess)
        std::tie(kept...) = before;
    return code;
}

}

// kDefaultTicks is only a marker. GetPwmTicks replaces it by DefaultTicks() at each read, so the
// number follows the kind of camera.
CDigitalIO::CDigitalIO(CDriverBase& base) : m_base(base), m_period(kDefaultTicks), m_highTime(kDefaultTicks)
{
}

uint32_t CDigitalIO::DefaultTicks() const
{
    // In ticks of 50 ns this is 20 ms, thus 50 Hz.
    if (HasPwmUnit())
        return 400000;
    // 62500000 ticks of 16 ns and 20000000 ticks of 50 ns both make one second.
    return CountsFast(m_base.link) ? 62500000 : 20000000; // one second
}

int CDigitalIO::StartUp()
{
    if (!HasPwmUnit())
        return kSuccess;
    // Only kNotSupported marks the output as missing. Any other error leaves m_noPwm alone and
    // doesn't stop the start, and the two members keep their values.
    if (ReadPwm(kCurrent, &m_frequency, &m_dutyCycle) == kNotSupported)
        m_noPwm = true;

    // The answer comes back in the same message; the capabilities start at its offset 6, which is
    // data + 4.
    CameraMessage message{kReadDirection, {0x18}};
    const int result = m_base.messages.ExchangeShort(&message, 22);
    if (result == kSuccess)
        std::memcpy(m_capabilities.data(), message.data + 4, m_capabilities.size());
    return result;
}

// The question and the answer share one message: the two selecting bytes go out, and the word is
// taken from offset 4. On failure *word stays as it was.
int CDigitalIO::ReadWord(uint16_t message, uint8_t mask, uint8_t second, uint32_t* word)
{
    CameraMessage exchange{message, {mask, second}};
    const int result = m_base.driver.ExchangeMessage(&exchange, 4, 5, 3);
    if (result == kSuccess)
        *word = Get<uint32_t>(exchange, 4);
    return result;
}

int CDigitalIO::GetGpioState(uint8_t mask, uint32_t* bits)
{
    return ReadWord(kReadState, mask, kAll, bits);
}

int CDigitalIO::GetGpioDirection(uint8_t mask, uint32_t* bits)
{
    return ReadWord(kReadDirection, mask, kAll, bits);
}

int CDigitalIO::SetGpioState(uint8_t mask, uint8_t enable, uint8_t state)
{
    // The set bits of enable choose the pins to change, so without one there is nothing to send.
    if (enable == 0)
        return kFailure;
    CameraMessage message{kWriteState, {mask, enable, state}};
    const int result = m_base.messages.Send(&message, 6);
    if (result == kSuccess && mask == kPins) {
        // Only the SDK's cameras keep the level of an input for when it is an output.
        const uint8_t taken = m_base.link.board.IsZent() ? enable : enable & m_outputs.value_or(0);
        // Pins in enable that weren't taken lose their told mark and their level. With enable 3,
        // state 1 and only pin bit 0 an output, a camera not of the SDK gives taken 1: bit 0 is
        // told and high, bit 1 is forgotten.
        m_toldLevels = (m_toldLevels & ~enable) | taken;
        m_levels = (m_levels & ~enable) | (state & taken);
    }
    return result;
}

// For outputs that were told a level the kept one counts, for the others the one the camera shows,
// unless flash or PWM drives them. With outputs 3, told 1, levels 1, shown 2 and neither flash nor
// PWM, visible is 2 and the result 3.
int CDigitalIO::GetOwnLevels(uint32_t* bits)
{
    uint32_t outputs = 0, flash = 0, shown = 0;
    for (const int code : {GetGpioDirection(kPins, &outputs), m_base.link.GetIoModeBits(&flash),
                           GetGpioState(kPins, &shown)}) {
        // All three questions have been asked by now, in the order written. The first error is
        // returned and *bits stays untouched.
        if (code != kSuccess)
            return code;
    }
    // An earlier program may have set those that nobody has told here.
    const uint32_t visible = outputs & ~(flash >> kFirstFlashPin) & ~m_pwmMode & ~m_toldLevels;
    *bits = (m_levels & outputs) | (shown & visible);
    return kSuccess;
}

// A set bit makes an output. m_outputs is replaced as a whole, so the caller must pass all outputs
// and not just the new ones.
int CDigitalIO::SetGpioDirection(uint8_t mask, uint8_t bits)
{
    CameraMessage message{kWriteDirection, {mask, bits}};
    const int result = m_base.messages.Send(&message, 6);
    if (result == kSuccess && mask == kPins)
        m_outputs = bits;
    return result;
}

// A camera of the SDK makes the trigger's input an input with each image, and it shall be none meanwhile.
// Only CDevice::SetGpioConfig gives the pin another use.
uint32_t CDigitalIO::WithoutTriggerPin(uint32_t outputs)
{
    uint32_t input = 0;
    // Other cameras, and a trigger input that can't be read, leave the outputs as asked.
    if (!m_base.link.board.IsZent() || m_base.link.GetTriggerInput(&input) != kSuccess)
        return outputs;
    // Input 2 is pin bit 0 and input 3 is pin bit 1: outputs 3 with input 2 becomes 2.
    return outputs & ~(input == 2 ? 1u : input == 3 ? 2u : 0u);
}

// Only notes the pins and sends nothing. With no pins m_outputs stays empty if it was, and
// RestorePins then leaves the directions alone.
void CDigitalIO::AddOutputs(uint8_t pins)
{
    if (pins)
        m_outputs = m_outputs.value_or(0) | pins;
}

// Else a pin that becomes an output would put out its former level for a moment. Some cameras keep the level
// of an input, the others take the new one only afterwards.
int CDigitalIO::SetOutputs(uint8_t outputs, uint8_t pins, uint8_t levels)
{
    // SetGpioState refuses an empty choice of pins, so only the direction is sent.
    if (pins == 0)
        return SetGpioDirection(kPins, outputs);
    if (SetGpioState(kPins, pins, levels) == kIoFailed) // a refusal may only mean that they are inputs yet
        return kIoFailed;
    const int code = SetGpioDirection(kPins, outputs);
    // The second send reaches cameras that refused or dropped the levels while the pins were
    // inputs. It also repairs the record, since SetGpioState forgets levels of pins that m_outputs
    // doesn't yet list.
    return code != kSuccess ? code : SetGpioState(kPins, pins, levels);
}

int CDigitalIO::RestorePins()
{
    // The arguments are passed as copies, which matters because SetOutputs changes all three
    // members on its way.
    if (m_outputs)
        return SetOutputs(*m_outputs, m_toldLevels, m_levels);
    // Without known directions only the told levels go out, and with none told nothing is sent.
    return m_toldLevels ? SetGpioState(kPins, m_toldLevels, m_levels) : kSuccess;
}

int CDigitalIO::GetTriggerInputState(uint32_t* level)
{
    uint32_t word = 0;
    const int result = ReadWord(kReadState, 0, kAll, &word);
    // Bit 1 is the level as the camera sees it. A word of 0x20 gives 0 ^ 1 = 1, and 0x22 gives 1 ^
    // 1 = 0.
    if (result == kSuccess)
        *level = (word >> 1 & 1) ^ (word >> 5 & 1); // bit 5: the input is inverted
    return result;
}

int CDigitalIO::GetLedState(uint32_t* on)
{
    uint32_t word = 0;
    const int result = ReadWord(kReadState, 0, kLed, &word);
    if (result == kSuccess)
        *on = word >> 31;
    return result;
}

int CDigitalIO::SetLedState(uint32_t value)
{
    constexpr uint8_t kToggle = 16;
    CameraMessage message{kWriteState, {value == 2 ? kToggle : uint8_t{0}, kLed}};
    // Value 1 becomes 0x0080, the same bit as kLed. Value 2 becomes 0x0100 and goes along with
    // kToggle in the first byte.
    Put(message, 4, static_cast<uint16_t>(value << 7));
    return m_base.messages.Send(&message, 6);
}

int CDigitalIO::GetLedStateExt(uint32_t* mode)
{
    uint32_t word = 0;
    const int result = ReadWord(kReadState, kExtendedLed, 7, &word);
    // Only bit 0 of the answer is used, so the reported mode is 2 or 3.
    if (result == kSuccess)
        *mode = (word & 1) | 2;
    return result;
}

int CDigitalIO::SetLedStateExt(uint32_t mode)
{
    static constexpr uint16_t kPatterns[]{0x0001, 0x0101, 0x0202, 0x0002, 0x0404}; // modes 2 to 6
    // Must come before the table is read, since mode - 2 is the index: mode 4 takes the third
    // pattern, 0x0202.
    if (mode < 2 || mode > 6)
        return kFailure;
    CameraMessage message{kWriteState, {kExtendedLed}};
    Put(message, 3, kPatterns[mode - 2]);
    return m_base.messages.Send(&message, 6);
}

// GPIO 1 and 2 can change places: each then has the other one's number, times 16, as its mode.
int CDigitalIO::SetGpioMode(uint32_t gpio, uint32_t mode)
{
    constexpr uint32_t kFirst = 16, kSecond = 32;
    // A pin can't be given its own number times 16, so GPIO 1 refuses 16 and GPIO 2 refuses 32.
    if ((gpio != 1 && gpio != 2) || (gpio == 1 && mode == kFirst) || (gpio == 2 && mode == kSecond))
        return kNotSupported;
    const bool swapped = mode == kFirst || mode == kSecond;
    const uint8_t code = swapped ? 2 : mode == 3 ? 3 : 0;
    CameraMessage message{kGpioMode, {}};
    Put(message, 6, code);
    const int result = m_base.messages.Send(&message, 7);
    // One message swaps both pins, so both entries change together: after mode 32 for GPIO 1, GPIO
    // 2 reports 16.
    if (result == kSuccess)
        m_modes = swapped ? std::array<uint8_t, 2>{kSecond, kFirst} : std::array<uint8_t, 2>{};
    return result;
}

int CDigitalIO::GetGpioMode(uint32_t gpio, uint8_t* mode)
{
    if (gpio != 1 && gpio != 2)
        return kNotSupported;
    *mode = m_modes[gpio - 1];
    return kSuccess;
}

int CDigitalIO::SetGpioConfigWord(uint32_t gpio, uint32_t value)
{
    const bool known = gpio == 1 || gpio == 2;
    // Any other number means a reset: both kept words are cleared, even before the camera has
    // answered, and a zero word is sent.
    if (!known)
        m_configWords = {};
    CameraMessage message{kGpioConfigWord, {}};
    // The GPIO number goes into the top byte, so value must fit into the lower 24 bits: GPIO 2
    // with 0x10 gives 0x02000010.
    Put(message, 6, known ? gpio << 24 | value : 0);
    const int result = m_base.messages.Send(&message, 10);
    if (result == kSuccess && known)
        m_configWords[gpio - 1] = value;
    return result;
}

int CDigitalIO::GetGpioConfigWord(uint32_t gpio, uint32_t* value)
{
    if (gpio == 1 || gpio == 2)
        *value = m_configWords[gpio - 1];
    return kSuccess;
}

// ---- PWM

int CDigitalIO::SetPwmMode(uint32_t mode)
{
    const auto change = [&] {
        m_pwmMode = mode;
        // Both messages carry the mode together with the timing, so a change of mode sends the
        // current timing again.
        return HasPwmUnit() ? SendPwmParams() : SendPwmTicks();
    };
    return SetOrLeave(change, m_pwmMode);
}

int CDigitalIO::GetPwmMode(uint32_t* mode)
{
    *mode = m_pwmMode;
    return kSuccess;
}

int CDigitalIO::SetPwmTicks(uint32_t period, uint32_t highTime)
{
    const auto change = [&] {
        m_period = period;
        m_highTime = highTime;
        if (!HasPwmUnit())
            return SendPwmTicks();
        // A period of 0 counts as 1 tick, or the divisions below would fail.
        const double ticks = period == kDefaultTicks ? DefaultTicks() : std::max(period, 1u);
        // A period of 20000 ticks gives 1e9 / 20000 / 50 = 1000 Hz, and a high time of 5000 then a
        // duty cycle of 0.25.
        m_frequency = 1e9 / ticks / kSlowTick;
        m_dutyCycle = (highTime == kDefaultTicks ? DefaultTicks() : highTime) / ticks;
        return SendPwmParams();
    };
    return SetOrLeave(change, m_period, m_highTime, m_frequency, m_dutyCycle);
}

int CDigitalIO::GetPwmTicks(uint32_t* period, uint32_t* highTime)
{
    *period = m_period == kDefaultTicks ? DefaultTicks() : m_period;
    *highTime = m_highTime == kDefaultTicks ? DefaultTicks() : m_highTime;
    // SetPwmParams and StartUp change only frequency and duty cycle, so with a PWM unit the ticks
    // are computed from those: 1000 Hz and 0.25 give 20000 and 5000. With frequency 0 the kept
    // ticks stand, which also avoids a division by zero.
    if (HasPwmUnit() && m_frequency > 0) {
        const double ticks = 1e9 / m_frequency / kSlowTick;
        *period = static_cast<uint32_t>(std::lround(ticks));
        *highTime = static_cast<uint32_t>(std::lround(ticks * m_dutyCycle));
    }
    return kSuccess;
}

int CDigitalIO::SendPwmTicks()
{
    uint32_t period, highTime;
    // Goes through the getter so that the marker kDefaultTicks is replaced by real ticks before
    // anything is sent.
    GetPwmTicks(&period, &highTime);
    CameraMessage message{kPwm, {kTicks}};
    Put(message, 6, period);
    Put(message, 10, highTime);
    // The conversion to uint32_t makes Put write four bytes; a plain bool would fill just one.
    Put(message, 14, uint32_t{m_pwmMode != 0});
    Put(message, 18, m_pwmMode);
    return m_base.messages.Send(&message, 22);
}

int CDigitalIO::SendPwmParams()
{
    CameraMessage message{kPwm, {kCurrent}};
    Put(message, 6, m_frequency);
    Put(message, 14, m_dutyCycle);
    // Here the mode comes before the on flag, the reverse of SendPwmTicks.
    Put(message, 22, m_pwmMode);
    Put(message, 26, uint32_t{m_pwmMode != 0});
    return m_base.messages.Send(&message, 30);
}

int CDigitalIO::ReadPwm(uint8_t what, double* frequency, double* dutyCycle)
{
    CameraMessage message{kPwm, {what}};
    const int result = m_base.messages.ExchangeShort(&message, 22);
    // On failure both targets keep their values, which StartUp relies on when it passes the
    // members themselves.
    if (result == kSuccess) {
        *frequency = Get<double>(message, 6);
        *dutyCycle = Get<double>(message, 14);
    }
    return result;
}

int CDigitalIO::SetPwmParams(double frequency, double dutyCycle)
{
    double lowest, highest, least, most;
    if (int result = GetPwmMinimum(&lowest, &least))
        return result;
    if (int result = GetPwmMaximum(&highest, &most))
        return result;
    // Written as a negated "all in range" so that NaN, for which each comparison is false, is
    // refused too.
    if (!(frequency >= lowest && frequency <= highest && dutyCycle >= least && dutyCycle <= most))
        throw VYIErrorException(kInvalidParameter);
    // The range is checked first, so a value out of range throws on a camera without PWM unit as
    // well; one in range gets kNotSupported there.
    if (!HasPwmUnit())
        return kNotSupported;
    const auto change = [&] {
        m_frequency = frequency;
        m_dutyCycle = dutyCycle;
        return SendPwmParams();
    };
    return SetOrLeave(change, m_frequency, m_dutyCycle);
}

int CDigitalIO::GetPwmParams(double* frequency, double* dutyCycle)
{
    if (HasPwmUnit()) {
        *frequency = m_frequency;
        *dutyCycle = m_dutyCycle;
        return kSuccess;
    }
    uint32_t period, highTime;
    GetPwmTicks(&period, &highTime);
    // The same frequency needs other ticks on each kind: 1000 Hz is a period of 62500 at 16 ns and
    // of 20000 at 50 ns. A period of 0 gives 0 for both results.
    const double nanoseconds = CountsFast(m_base.link) ? kFastTick : kSlowTick;
    *frequency = period ? 1e9 / period / nanoseconds : 0;
    *dutyCycle = period ? static_cast<double>(highTime) / period : 0;
    return kSuccess;
}

int CDigitalIO::GetPwmMinimum(double* frequency, double* dutyCycle)
{
    // Only a PWM unit is asked for its limits; the fixed ones serve the cameras that count in
    // ticks.
    if (HasPwmUnit())
        return ReadPwm(kMinimum, frequency, dutyCycle);
    *frequency = 1;
    *dutyCycle = 0;
    return kSuccess;
}

int CDigitalIO::GetPwmMaximum(double* frequency, double* dutyCycle)
{
    if (HasPwmUnit())
        return ReadPwm(kMaximum, frequency, dutyCycle);
    *frequency = 10000;
    *dutyCycle = 1;
    return kSuccess;
}

int CDigitalIO::GetPwmIncrement(double* frequency, double* dutyCycle)
{
    if (HasPwmUnit())
        return ReadPwm(kIncrement, frequency, dutyCycle);
    *frequency = *dutyCycle = 0.01;
    return kSuccess;
}

bool CDigitalIO::IsPwmAvailable() const
{
    // Without a PWM unit the output counts as present. With one it is missing only if StartUp was
    // told kNotSupported.
    return !HasPwmUnit() || !m_noPwm;
}
