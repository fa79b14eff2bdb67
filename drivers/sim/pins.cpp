/*
 * Simulates the pins, LED, flash output and trigger counter of a camera board. Answer serves the
 * numbered requests within their message, while SetFlash, Flash and CountTrigger bring in what the
 * capture does. Nothing runs in the background: flash and pulse levels are worked out from the
 * clock when they are read. Those methods, PowerUp and InHeader take the mutex; Read, Write and
 * the two level checks rely on their caller holding it.
 */
#include "drivers/sim/pins.h"

#include "drivers/sim/bytes.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>

namespace sim {
namespace {

enum Number : uint16_t
{
    ReadLevels = 0x0E40,
    WriteLevels = 0x0F40,
    ReadCounter = 0x1040,
    ResetCounter = 0x1140,
    ReadDirections = 0x2E40,
    WriteDirections = 0x2F40,
    WritePulses = 0x3440,
};

constexpr uint8_t kPins = 8, kNewLed = 5, kToggle = 16, kLed = 0x80; // selectors, and the LED's bit
// The furthest access is the word at 18 of WritePulses, which ends at 22, so one check in Answer
// covers all of them.
constexpr size_t kLongest = 22;

constexpr uint16_t kWithFourPins[]{87, 516, 517, 548, 549};

void Put(std::span<uint8_t> message, size_t offset, uint32_t value)
{
    std::memcpy(message.data() + offset, &value, sizeof value);
}

}

// The boards of some sensors have four pins.
Pins::Pins(uint16_t sensorId) : m_all(std::ranges::count(kWithFourPins, sensorId) ? 0xF : 0x3) {}

void Pins::PowerUp()
{
    const std::lock_guard lock(m_mutex);
    // The LED and the trigger count keep their values.
    m_levels = m_outputs = 0;
    m_flash = {};
    m_pulses = {};
}

bool Pins::Answer(uint16_t number, std::span<uint8_t> message)
{
    if (message.size() < kLongest)
        return false;
    const std::lock_guard lock(m_mutex);
    switch (number) {
    case ReadLevels:
        Put(message, 4, Read(message[2], message[3]));
        return true;
    case WriteLevels:
        Write(message);
        return true;
    case ReadDirections:
        Put(message, 4, m_outputs);
        return true;
    case WriteDirections:
        // Pins that the board lacks are dropped: with two pins, 0xF becomes 0x3.
        m_outputs = message[3] & m_all;
        return true;
    case WritePulses:
        m_pulses = {Load<uint32_t>(message, 6), Load<uint32_t>(message, 10), Load<uint32_t>(message, 18)};
        return true;
    case ReadCounter:
        Put(message, 6, m_triggers);
        return true;
    case ResetCounter:
        m_triggers = 0;
        return true;
    default:
        return false;
    }
}

uint32_t Pins::Read(uint8_t selector, uint8_t mask) const
{
    if (selector == kNewLed)
        return m_led;
    // The mask decides what selector 0 means: the LED, told in the top bit, or the flash output.
    if (selector == 0)
        return mask == kLed ? uint32_t{m_led} << 31 : IsFlashOutputHigh();
    // An output that follows the flash or the pulses shows that signal instead of its written
    // level. With levels 3, pin 0 on the flash and the flash low, the result is 2.
    const uint32_t flashing = m_flash.ioModeExtension & m_outputs, pulsing = m_pulses.outputs & m_outputs;
    return (m_levels & ~flashing & ~pulsing) | (IsFlashOutputHigh() ? flashing : 0) |
           (IsPulseHigh() ? pulsing : 0);
}

bool Pins::IsPulseHigh() const
{
    constexpr std::chrono::nanoseconds tick{50}; // of USB cameras
    // With a period of 100 and high at 25, ticks 0 to 24 of each period are high. The lower bound
    // of 1 avoids a division by zero.
    return Clock::now().time_since_epoch() / tick % std::max(m_pulses.period, 1u) < m_pulses.high;
}

bool Pins::IsFlashOutputHigh() const
{
    // Pulses on the flash output outrank the flash mode.
    if (m_pulses.outputs & Pulses::kFlashOutput)
        return IsPulseHigh();
    const bool flashes = Clock::now() < m_flashEnd;
    switch (FlashMode()) {
    case VY_FLASH_HIGH:
        return true;
    case VY_FLASH_TRIGGERED_HIGH:
    case VY_FLASH_LIVE_HIGH:
        return flashes;
    case VY_FLASH_TRIGGERED_LOW:
    case VY_FLASH_LIVE_LOW:
        return !flashes;
    default:
        return false;
    }
}

void Pins::Write(std::span<const uint8_t> message)
{
    const uint8_t selector = message[2], mask = message[3], value = message[4];
    // Only masked pins change, and only outputs can go high: mask 3 and value 3 with outputs 1
    // give level 1.
    if (selector == kPins)
        m_levels = (m_levels & ~mask) | (value & mask & m_outputs);
    else if (selector == kNewLed)
        m_led = mask & 1;
    else if (mask == kLed)
        m_led = selector == kToggle ? !m_led : (value & kLed) != 0;
}

void Pins::SetFlash(const CaptureIoBlock& io)
{
    const std::lock_guard lock(m_mutex);
    m_flash = io;
}

// Without its delay.
void Pins::Flash(bool triggered)
{
    const std::lock_guard lock(m_mutex);
    const uint32_t mode = FlashMode();
    // A flash mode answers only to its own kind of image, triggered or live. Constant modes may
    // pass here as live, but IsFlashOutputHigh doesn't look at the end time for them.
    if (triggered == (mode == VY_FLASH_TRIGGERED_HIGH || mode == VY_FLASH_TRIGGERED_LOW))
        m_flashEnd = Clock::now() + std::chrono::microseconds(m_flash.flashDuration);
}

uint16_t Pins::InHeader()
{
    const std::lock_guard lock(m_mutex);
    // The levels start at bit 4: two high pins give 0x30.
    return static_cast<uint16_t>(Read(kPins, m_all) << 4);
}

void Pins::CountTrigger()
{
    const std::lock_guard lock(m_mutex);
    ++m_triggers;
}

}
