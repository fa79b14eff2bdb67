// The pixel clocks of each model, and how the sensor sends its pixels at each of them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace camera::imx {

// Bit depths, numbered as in the C interface.
inline constexpr uint32_t kTenBits = 2;
inline constexpr uint32_t kTwelveBits = 4;

struct TimingEntry
{
    uint16_t clock;        // MHz
    uint8_t bitMode;       // kTenBits or kTwelveBits
    uint8_t lanes;         // 2, 4 or 8
    uint8_t divider;       // of the link's clock: 1 or 2
    uint8_t channels;      // pixels that the board takes at once: 1, 2 or 4
    bool longExposureOnly; // on boards with high clocks
    bool wideOnly;         // only while the wide range of clocks is on
    uint32_t lineLength;   // periods of 74 MHz
};

// The clocks of one bit depth, rising.
struct TimingMap
{
    std::array<TimingEntry, 53> entries{};
    size_t count = 0;

    constexpr const TimingEntry* begin() const { return entries.data(); }
    constexpr const TimingEntry* end() const { return entries.data() + count; }
};

struct TimingMaps
{
    TimingMap tenBits, twelveBits; // the first is empty where the sensor has only the one depth
};

struct ClockTable;
extern const ClockTable kClocks174, kClocks178, kClocks249, kClocks250, kClocks252, kClocks253, kClocks255,
    kClocks264, kClocks265, kClocks267, kClocks273, kClocks287, kClocks290, kClocks304;

// additionalClock: the fastest clock of 12 bits is offered among those of 10 bits too, where the model allows
// it.
TimingMaps BuildTimingMaps(const ClockTable& table, bool gige, bool additionalClock);

}
