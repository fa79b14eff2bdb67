#include "camera/imx/models.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <string_view>

namespace camera::imx {

namespace {

struct ClockGroup
{
    uint8_t lanes, divider, channels;
    std::string_view entries; // "clock:line length", with E for longExposureOnly and X for wideOnly
};

consteval uint32_t TakeNumber(std::string_view& text)
{
    uint32_t value = 0;
    while (!text.empty() && text[0] >= '0' && text[0] <= '9') {
        value = value * 10 + (text[0] - '0');
        text.remove_prefix(1);
    }
    return value;
}

// Does not compile unless there are Count entries.
template <size_t Count>
consteval std::array<TimingEntry, Count> Clocks(uint8_t bitMode, std::initializer_list<ClockGroup> groups)
{
    std::array<TimingEntry, Count> clocks{};
    size_t used = 0;
    for (const ClockGroup& group : groups)
        for (std::string_view rest = group.entries; !rest.empty();) {
            const auto clock = static_cast<uint16_t>(TakeNumber(rest));
            rest.remove_prefix(1);
            const uint32_t lineLength = TakeNumber(rest);
            clocks.at(used++) = {
                .clock = clock,
                .bitMode = bitMode,
                .lanes = group.lanes,
                .divider = group.divider,
                .channels = group.channels,
                .longExposureOnly = rest.starts_with('E'),
                .wideOnly = rest.starts_with('X'),
                .lineLength = lineLength,
            };
            rest.remove_prefix(std::min(rest.size(), rest.find_first_of("0123456789")));
        }
    if (used != Count)
        throw "wrong number of clocks";
    std::ranges::sort(clocks, {}, &TimingEntry::clock);
    return clocks;
}

constexpr auto kClocks249At10Bits = Clocks<14>(
    2, {
           {2, 1, 1, "140:1220X, 118:1440, 110:1635E, 100:1880E, 90:2125E, 80:2365E, 70:2610E, 60:2855E"},
           {2, 2, 1, "59:2880, 50:3400E, 40:4250E, 30:5760, 20:8495E, 10:16990E"},
       });

constexpr auto kClocks249At12Bits =
    Clocks<13>(4, {
                      {2, 1, 1, "120:1470X, 99:1848, 90:2181E, 80:2550E, 70:2919E, 60:3288E, 50:3660E"},
                      {2, 2, 1, "49:3696, 40:4527E, 30:6036E, 25:7392, 20:9054E, 10:18111E"},
                  });

constexpr Model kModels[]{
    {
        .monoId = 550,
        .code = {"VY124", "VY524"},
        .width = 1936,
        .height = 1216,
        .pixelSize = 586,
        .frameRate = 25,
        .clock = 30,
        .gigabitClock = 118,
        .fastClock = 118,
        .longExposureClock = 80,
        .secondMergePosition = false,
        .clocks10 = kClocks249At10Bits,
        .clocks12 = kClocks249At12Bits,
    },
};

}

const Model* FindModel(uint16_t sensorId)
{
    const auto model =
        std::ranges::find_if(kModels, [&](const Model& row) { return row.monoId == (sensorId & ~1); });
    return model == std::end(kModels) ? nullptr : model;
}

}
