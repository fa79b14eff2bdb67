/*
 * Lists the pixel clocks for a link and color mode by appending ranges, each with its lanes and
 * the pixels taken at once. The ranges follow each other without overlap, which keeps the list
 * rising.
 */
#include "camera/aptina/clocks.h"

namespace camera::aptina {

std::vector<PixelClock> OfferedClocks(const ClockChoice& choice)
{
    std::vector<PixelClock> clocks;
    const auto add = [&](uint32_t first, uint32_t last, uint32_t step, uint32_t lanes, uint32_t atOnce = 1) {
        // The last clock is included: 112 to 144 by 16 gives 112, 128 and 144.
        for (uint32_t mhz = first; mhz <= last; mhz += step)
            clocks.push_back({mhz, choice.bits, lanes, atOnce});
    };
    if (choice.onMipi) {
        if (choice.bits == 8)
            add(100, 260, 20, 4);
        else
            add(112, 144, 16, 4);
        return clocks;
    }

    const bool isDeep = choice.bits == 12;
    const uint32_t lanes = choice.onFourLanes ? 4 : 8;
    add(96, 124, 4, 4);
    if (!choice.high)
        return clocks;
    add(128, 144, 8, isDeep ? lanes : 4);
    add(152, 192, 8, lanes);
    if (choice.twoAtOnce) {
        add(200, 264, 8, isDeep ? lanes : 8, 2);
        add(272, isDeep ? 328 : 384, 8, 8, 2);
    }
    // Needs twoAtOnce as well, or the list would jump from 192 MHz to this range.
    if (choice.twoAtOnce && choice.fourAtOnce && !(isDeep && choice.limitsTwelveBits))
        add(isDeep ? 336 : 392, 432, 8, 8, 4);
    return clocks;
}

}
