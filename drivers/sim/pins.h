// The pins, the flash output, the LED and the trigger counter of a simulated camera, as its processor serves
// them. A pin has its own level, that of the flash output, or pulses.
#pragma once

#include "devicedriver/requests.h"

#include <chrono>
#include <cstdint>
#include <mutex>
#include <span>

namespace sim {

class Pins
{
public:
    explicit Pins(uint16_t sensorId);

    uint8_t All() const { return m_all; }                     // each can be input or output
    void PowerUp();                                           // all are inputs
    bool Answer(uint16_t number, std::span<uint8_t> message); // false: not one of these messages
    void CountTrigger();
    void SetFlash(const CaptureIoBlock& io);
    void Flash(bool triggered); // with an image
    uint16_t InHeader();        // of an image: pins from bit 4 on

private:
    using Clock = std::chrono::steady_clock;
    struct Pulses
    {
        static constexpr uint32_t kFlashOutput = 0x8000; // beside the bits of the pins

        uint32_t period = 1, high = 1; // ticks
        uint32_t outputs = 0;
    };

    uint32_t Read(uint8_t selector, uint8_t mask) const;
    void Write(std::span<const uint8_t> message);
    uint32_t FlashMode() const { return m_flash.ioMode >> 16 & 7; } // VY_FLASH_...
    bool IsFlashOutputHigh() const;
    bool IsPulseHigh() const;

    const uint8_t m_all;
    std::mutex m_mutex;
    uint8_t m_levels = 0, m_outputs = 0;
    bool m_led = true;
    uint32_t m_triggers = 0;
    CaptureIoBlock m_flash{};
    Clock::time_point m_flashEnd;
    Pulses m_pulses;
};

}
