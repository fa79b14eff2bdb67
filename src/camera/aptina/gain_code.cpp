/*
 * Supplies one gain code for each of the 101 gain steps, in a separate table for each link. The
 * LVDS table is unpacked from fixed register words; the MIPI table is searched among computed
 * codes, which are sorted by gain first. Both are built at the first call and then shared, so
 * callers get a reference to the same constant table.
 */
#include "camera/aptina/gain_code.h"

#include "camera/table_checksum.h"

#include <algorithm>
#include <vector>

namespace camera::aptina {

namespace {

constexpr uint16_t kMostDigital = 0x1FF;

// Words of the register. The last steps amplify as much as the sensor can.
constexpr uint16_t kLvdsWords[]{
    0x2001, 0x2009, 0x2021, 0x2031, 0x2041, 0x2051, 0x2061, 0x2071, 0x2079, 0x2002, 0x200A, 0x2012, 0x201A,
    0x2022, 0x202A, 0x2032, 0x203A, 0x2042, 0x204A, 0x2052, 0x2152, 0x20DA, 0x2062, 0x206A, 0x2072, 0x207A,
    0x20FA, 0x21FA, 0x2003, 0x200B, 0x2013, 0x201B, 0x2023, 0x202B, 0x2033, 0x203B, 0x2043, 0x204B, 0x2053,
    0x205B, 0x2063, 0x2163, 0x206B, 0x20EB, 0x21EB, 0x2073, 0x20F3, 0x2173, 0x21F3, 0x207B, 0x20FB, 0x217B,
    0x21FB, 0x2004, 0x2004, 0x2084, 0x2084, 0x2304, 0x2304, 0x2484, 0x2484, 0x2604, 0x2604, 0x2784, 0x2784,
    0x2904, 0x2904, 0x2A84, 0x2A84, 0x2C04, 0x2C04, 0x2D84, 0x2D84, 0x2F04, 0x2F04, 0x3084, 0x3084, 0x3204,
    0x3204, 0x3384, 0x3384, 0x3504, 0x3504, 0x3684, 0x3684, 0x3804, 0x3804, 0x3984, 0x3984, 0x3B04, 0x3B04,
    0x3C84, 0x3C84, 0x3E04, 0x3E04, 0x4004, 0x4004, 0x4004, 0x4004, 0x4004, 0x4004,
};
// Checks count and content while compiling: a word can't be changed without a new checksum.
static_assert(std::size(kLvdsWords) == std::tuple_size_v<GainSteps> && Checksum(kLvdsWords) == 0x5D6F164F);

constexpr auto kFactor = [](const GainCode& code) { return code.Factor(); };

// All codes from 1 to 10, each gain once.
std::vector<GainCode> CodesForMipi()
{
    std::vector<GainCode> codes;
    // The order of the loops matters. Of codes with the same gain the first one survives below, so
    // the smallest digital part wins, then the smallest fine one.
    for (uint16_t digital = 64; digital <= 92; ++digital)
        for (uint8_t fine = 0; fine < 16; ++fine)
            for (uint8_t coarse = 0; coarse < 4; ++coarse)
                codes.push_back({coarse, fine, digital});
    std::erase_if(codes, [](const GainCode& code) { return code.Factor() < 1 || code.Factor() > 10; });
    // Removing repeated gains and the later binary search both need this order.
    std::ranges::stable_sort(codes, {}, kFactor);
    const auto repeated = std::ranges::unique(codes, {}, kFactor);
    codes.erase(repeated.begin(), repeated.end());
    return codes;
}

}

GainCode GainCode::Times(double factor) const
{
    // Only the digital part is scaled, rounded and held between 0 and 511 before it is narrowed:
    // 64 times 1.5 gives 96, 400 times 2 gives 511.
    const double scaled = std::clamp(digital * factor + 0.5, 0.0, double{kMostDigital});
    return {coarse, fine, static_cast<uint16_t>(scaled)};
}

const GainSteps& StepsOnLvds()
{
    static const GainSteps steps = [] {
        GainSteps made{};
        std::ranges::transform(kLvdsWords, made.begin(), GainCode::FromWord);
        return made;
    }();
    return steps;
}

// Each is the least that reaches its gain without amplifying less than the step before: that would show as a
// jump in noise.
const GainSteps& StepsOnMipi()
{
    static const GainSteps steps = [] {
        const std::vector<GainCode> codes = CodesForMipi();
        GainCode previous = codes.front();
        GainSteps made{};
        for (size_t n = 0; n < made.size(); ++n) {
            const auto amplifiesEnough = [&](const GainCode& code) {
                // The coarse part counts first, the fine one only between equals. The digital part
                // may fall from one step to the next.
                return std::pair(code.coarse, code.fine) >= std::pair(previous.coarse, previous.fine);
            };
            // Even steps from 1 to 10: step 50 wants a gain of 5.5.
            const double wanted = static_cast<double>(n) * 9.0 / 100.0 + 1.0;
            const auto least = std::ranges::lower_bound(codes, wanted, {}, kFactor);
            const auto found = std::find_if(least, codes.end(), amplifiesEnough);
            // If no code amplifies enough, the step repeats the one before. Each result becomes
            // the bound for the next step, so the steps must be made in order.
            previous = made[n] = found == codes.end() ? previous : *found;
        }
        return made;
    }();
    return steps;
}

}
