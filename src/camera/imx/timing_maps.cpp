/*
 * Expands short tables of line lengths into the lists of pixel clocks that a sensor model offers
 * on a given board. BuildTimingMaps passes a model's table to BuildMap once for each bit depth.
 * BuildMap walks the runs, drops the clocks that the board does not get and files the rest through
 * Insert, so that a map rises although its runs fall. Sum uses the same BuildMap at compile time
 * and the assertions hold its results, so a changed number in a table stops the build until the
 * sum is changed with it.
 */
#include "camera/imx/timing_maps.h"

#include "camera/table_checksum.h"

#include <algorithm>
#include <span>

namespace camera::imx {

namespace {

// When a board with high clocks offers a clock. Other boards offer all but the wide range.
enum Offer : uint8_t
{
    ByClock, // a multiple of 10 MHz only for long exposures, the others always
    Always,
    InWideRange,
};

// Clocks that fall in steps of 10 MHz, as many as there are line lengths.
struct ClockRun
{
    // Both hold for the whole run, so a change of either starts a new run, as between 200 and 190
    // MHz in k174At12Bits.
    uint8_t lanes, divider;
    uint16_t firstClock;                  // MHz
    // Place i belongs to firstClock - 10 * i, and a zero ends the run early. A run from 470 with
    // all 24 places filled ends at 240.
    std::array<uint16_t, 24> lineLengths; // periods of 74 MHz
    Offer offer = ByClock;
};

// The clocks of one bit depth.
struct Clocks
{
    std::span<const ClockRun> runs = {};
    // 0 matches no clock, because lowestClock is at least 10 in these tables.
    uint16_t alwaysOnGige = 0;               // a clock that GigE boards offer whatever its run says
    // Replaces runs as a whole when it is not empty; a clock that is missing here is not offered
    // on GigE.
    std::span<const ClockRun> gigeRuns = {}; // where GigE boards have a list of their own
};

}

// The header only declares this type, so other code can pass a table by reference but not look
// inside.
struct ClockTable
{
    Clocks twelveBits;
    // Left empty, it gives a map with a count of 0, and CCameraSonyImx::StartSensor then starts in
    // 12 bits.
    Clocks tenBits = {};
    // The bound itself is still offered: 20 drops the 10 MHz clock of a run that another model
    // uses in full.
    uint16_t lowestClock = 10;
    // Needs 395 MHz among the 12-bit runs, since BuildTimingMaps uses the entry it looks up there
    // without a test.
    bool hasAdditionalClock = false;
    bool oneChannel = false; // is enough for all its clocks
};

namespace {

constexpr uint16_t kAdditionalClock = 395;

// The run from 390 reads as 390 MHz with 462 periods, 380 with 486 and so on down to 200 with 918.
// Clocks off that grid, such as 395 or 197, need a run of their own.
constexpr ClockRun k174At12Bits[]{
    {8, 1, 400, {453}, InWideRange},
    {8, 1, 395, {462}},
    {8, 1, 390, {462, 486, 510, 534, 558, 582, 606, 630, 654, 678,
                 702, 726, 750, 774, 798, 822, 846, 870, 894, 918}},
    {8, 2, 197, {924}},
    {8, 2, 190, {990, 1083, 1179, 1272, 1368, 1461, 1557, 1650, 1743, 1839}},
    {4, 2, 99, {1848}},
    {4, 2, 90, {2181, 2550, 2919, 3288, 3660}},
    {2, 2, 49, {3696}},
    {2, 2, 40, {4527, 6036}},
    {2, 2, 25, {7392}},
    {2, 2, 20, {9054, 18111}},
};

// 30 MHz stands apart from its neighbours as Always, because ByClock would tie a multiple of 10 to
// long exposures. This list fills 52 of the 53 places of a TimingMap.
constexpr ClockRun k174At10Bits[]{
    {8, 1, 480, {350}, InWideRange},
    {8, 1, 474, {365}},
    {8, 1, 470, {370, 385, 400, 415, 430, 445, 460, 475, 490, 505, 520, 535,
                 550, 565, 580, 595, 610, 625, 640, 655, 670, 685, 700, 715}},
    {8, 2, 237, {720}},
    {8, 2, 230, {760, 825, 885, 945, 1005, 1065, 1125, 1185, 1245, 1305, 1365, 1430}},
    {4, 2, 118, {1440}},
    {4, 2, 110, {1635, 1880, 2125, 2365, 2610, 2855}},
    {2, 2, 59, {2880}},
    {2, 2, 50, {3400, 4250}},
    {2, 2, 30, {5760}, Always},
    {2, 2, 20, {8495, 16990}},
};

constexpr ClockRun k178At12Bits[]{
    {8, 1, 395, {600}},
    {8, 1, 390, {615, 645, 675, 705,  735,  768,  798,  828,  858,  888,
                 918, 948, 978, 1008, 1038, 1071, 1101, 1131, 1161, 1191}},
    {4, 1, 197, {1200}},
    {4, 1, 190, {1287, 1407, 1530, 1653, 1776, 1899, 2019, 2142, 2265, 2388}},
    {4, 2, 99, {2400}},
    {4, 2, 90, {2640, 2970, 3393, 3960, 4752, 5940, 7920, 11880}},
};

constexpr ClockRun k178At10Bits[]{
    {8, 1, 474, {600}},
    {8, 1, 470, {605, 620, 635, 650, 670, 685, 700, 720, 735, 750, 770, 785,
                 800, 820, 835, 850, 870, 885, 900, 920, 935, 950, 970, 985}},
    {4, 1, 237, {990}},
    {4, 1, 230, {1050, 1130, 1215, 1300, 1380, 1465, 1545, 1630, 1715, 1795, 1880, 1965}},
    {4, 2, 118, {1980}},
    {4, 2, 110, {2125, 2335, 2595, 2920, 3340, 3895, 4675, 5840, 7790, 11680}},
};

// From 99 MHz down the line lengths are those of k174At12Bits, but 99 to 50 MHz go over two lanes
// with divider 1 instead of four with divider 2.
constexpr ClockRun k249At12Bits[]{
    {2, 1, 120, {1470}, InWideRange},
    {2, 1, 99, {1848}},
    {2, 1, 90, {2181, 2550, 2919, 3288, 3660}},
    {2, 2, 49, {3696}},
    {2, 2, 40, {4527, 6036}},
    {2, 2, 25, {7392}},
    {2, 2, 20, {9054, 18111}},
};

constexpr ClockRun k249At10Bits[]{
    {2, 1, 140, {1220}, InWideRange},
    {2, 1, 118, {1440}},
    {2, 1, 110, {1635, 1880, 2125, 2365, 2610, 2855}},
    {2, 2, 59, {2880}},
    {2, 2, 50, {3400, 4250}},
    {2, 2, 30, {5760}, Always},
    {2, 2, 20, {8495, 16990}},
};

constexpr ClockRun k250At12Bits[]{
    {8, 1, 395, {474}},
    {8, 1, 390, {486, 510, 534, 558, 582, 606, 630, 654, 678, 702,
                 726, 750, 774, 798, 822, 846, 870, 894, 918, 942}},
    {8, 2, 197, {948}},
    {8, 2, 190, {1014, 1107, 1203, 1296, 1392, 1485, 1581, 1674, 1767, 1863}},
    {4, 2, 99, {1872}},
    {4, 2, 90, {2058, 2316, 2649, 3090, 3708, 4632, 6177, 9267, 18534}},
};

constexpr ClockRun k250At10Bits[]{
    {8, 1, 474, {400}},
    {8, 1, 470, {400, 420, 435, 450, 470, 485, 500, 520, 535, 550, 570, 585,
                 600, 620, 635, 650, 670, 685, 700, 720, 735, 750, 770, 785}},
    {8, 2, 237, {790}},
    {8, 2, 230, {835, 900, 965, 1030, 1090, 1155, 1220, 1285, 1350, 1415, 1480, 1540}},
    {4, 2, 118, {1560}},
    {4, 2, 110, {1670, 1835, 2040, 2295, 2620, 3060, 3670, 4585, 6115, 9175, 18350}},
};

// The line of 784 periods is meant: it belongs to 250 MHz, between 666 at 260 and 705 at 240.
constexpr ClockRun k252At12Bits[]{
    {8, 1, 395, {408}},
    {8, 1, 390, {417, 438, 456, 474, 495, 513, 531, 552, 570, 588,
                 609, 627, 648, 666, 784, 705, 723, 741, 762, 780}},
    {4, 1, 197, {786}},
    {4, 1, 190, {843, 921, 1002, 1083, 1164, 1242, 1323, 1404, 1485, 1563}},
    {4, 2, 99, {1572}},
    {4, 2, 90, {1728, 1944, 2223, 2595, 3114, 3891, 5187, 7782, 15564}},
};

constexpr ClockRun k252At10Bits[]{
    {8, 1, 474, {340}},
    {8, 1, 470, {345, 360, 370, 385, 400, 410, 425, 440, 450, 465, 480, 490,
                 505, 520, 530, 545, 560, 570, 585, 600, 610, 625, 640, 650}},
    {4, 1, 237, {655}},
    {4, 1, 230, {695, 750, 805, 860, 915, 970, 1025, 1080, 1135, 1190, 1245, 1300}},
    {4, 2, 118, {1310}},
    {4, 2, 110, {1405, 1545, 1720, 1930, 2210, 2575, 3090, 3865, 5155, 7730, 15460}},
};

// Shared by kClocks253 and kClocks255, so a change here alters the sums of both. Only the second
// keeps the last length, 30888 at 10 MHz.
constexpr ClockRun k255At12Bits[]{
    {8, 1, 395, {786}},
    {8, 1, 390, {804,  843,  882,  921,  960,  999,  1038, 1077, 1116, 1155,
                 1194, 1233, 1272, 1311, 1350, 1389, 1428, 1467, 1506, 1545}},
    {4, 1, 197, {1557}},
    {4, 1, 190, {1668, 1827, 1989, 2148, 2307, 2466, 2625, 2784, 2946, 3105}},
    {4, 2, 99, {3120}},
    {4, 2, 90, {3432, 3861, 4413, 5148, 6177, 7722, 10296, 15444, 30888}},
};

constexpr ClockRun k255At10Bits[]{
    {8, 1, 474, {655}},
    {8, 1, 470, {665,  695,  720,  750,  775,  805,  830,  860,  885,  915,  940,  970,
                 1000, 1025, 1055, 1080, 1110, 1135, 1165, 1190, 1220, 1245, 1275, 1300}},
    {8, 2, 237, {1310}},
    {8, 2, 230, {1385, 1495, 1605, 1715, 1825, 1935, 2050, 2160, 2270, 2380, 2490, 2600}},
    {4, 2, 118, {2620}},
    {4, 2, 110, {2810, 3090, 3435, 3865, 4415, 5155, 6185, 7730, 10305, 15460, 30915}},
};

// The lengths of k250At12Bits from 197 MHz down, with four lanes and divider 1 instead of eight
// and 2 for the clocks from 100 to 197.
constexpr ClockRun k264At12Bits[]{
    {4, 1, 197, {948}},
    {4, 1, 190, {1014, 1107, 1203, 1296, 1392, 1485, 1581, 1674, 1767, 1863}},
    {4, 2, 99, {1872}},
    {4, 2, 90, {2058, 2316, 2649, 3090, 3708, 4632, 6177, 9267, 18534}},
};

constexpr ClockRun k265At12Bits[]{
    {4, 1, 197, {789}},
    {4, 1, 190, {843, 921, 1002, 1083, 1164, 1242, 1323, 1404, 1485, 1563}},
    {4, 2, 99, {1572}},
    {4, 2, 90, {1728, 1944, 2223, 2595, 3114, 3891, 5187, 7782, 15564}},
};

// Shared by kClocks267 and kClocks304; the second leaves out 10 MHz through its lowestClock.
constexpr ClockRun k267At12Bits[]{
    {8, 1, 395, {984}},
    {8, 1, 390, {999,  1029, 1056, 1086, 1116, 1146, 1176, 1203, 1233, 1263,
                 1293, 1323, 1350, 1380, 1410, 1440, 1470, 1497, 1527, 1557}},
    {4, 1, 197, {1566}},
    {4, 1, 190, {1677, 1836, 1995, 2154, 2310, 2469, 2628, 2787, 2946, 3105}},
    {4, 2, 99, {3120}},
    {4, 2, 90, {3432, 3861, 4413, 5148, 6177, 7722, 10296, 15444, 30888}},
};

// The last two runs fall between clocks of the run from 90: 49 belongs between 40 and 50, and 25
// between 20 and 30. Insert puts them there, so the order of the runs does not matter to the map.
constexpr ClockRun k273At12Bits[]{
    {8, 1, 395, {381}},
    {8, 1, 390, {387, 396, 405, 414, 423, 432, 441, 450, 459, 468,
                 477, 486, 498, 507, 516, 525, 534, 543, 552, 561}},
    {4, 1, 197, {564}},
    {4, 1, 190, {603, 660, 717, 774, 831, 888, 945, 1002, 1059, 1116}},
    {4, 2, 99, {1122}},
    {4, 2, 90, {1233, 1389, 1587, 1851, 2223, 2778, 3702, 5553, 11109}},
    {2, 2, 49, {2304}},
    {2, 2, 25, {4608}},
};

constexpr ClockRun k273At10Bits[]{
    {8, 1, 474, {240}},
    {8, 1, 470, {245, 255, 265, 275, 285, 295, 305, 315, 325, 335, 345, 355,
                 365, 375, 385, 395, 405, 415, 420, 430, 440, 450, 460, 470}},
    {8, 2, 237, {475}},
    {8, 2, 230, {500, 540, 580, 615, 655, 695, 730, 770, 810, 845, 885, 920}},
    {4, 2, 118, {930}},
    {4, 2, 110, {1000, 1095, 1220, 1370, 1570, 1830, 2195, 2745, 3660, 5485, 10975}},
    {2, 2, 59, {1930}},
};

constexpr ClockRun k287At12Bits[]{
    {4, 1, 197, {396}}, {4, 1, 190, {414, 438, 462, 486, 510, 537, 561, 585, 609, 633}},
    {4, 2, 99, {636}},  {4, 2, 90, {741, 855, 969, 1086, 1200}},
    {2, 2, 49, {1212}}, {2, 2, 40, {1485, 1980, 2970, 5940}},
};

constexpr ClockRun k287At10Bits[]{
    {4, 1, 237, {290}}, {4, 1, 230, {305, 325, 345, 370, 390, 410, 430, 450, 475, 495, 515, 535}},
    {4, 2, 118, {540}}, {4, 2, 110, {605, 685, 770, 850, 930, 1010}},
    {2, 2, 59, {1020}}, {2, 2, 50, {1205, 1505, 2005, 3010, 6020}},
};

constexpr ClockRun k290At12Bits[]{
    {4, 1, 197, {1050}},
    {4, 1, 190, {1104, 1179, 1254, 1329, 1404, 1482, 1557, 1632, 1707, 1782}},
    {2, 1, 99, {1791}},
    {2, 1, 90, {1971, 2217, 2532, 2955, 3546, 4434, 5910, 8865}},
};

constexpr ClockRun k290At10Bits[]{
    {8, 1, 474, {490}},
    {8, 1, 470, {495, 500, 505, 515, 520, 525, 535, 540, 545, 555, 560, 565,
                 575, 580, 585, 595, 600, 605, 615, 620, 630, 635, 640, 645}},
    {8, 2, 237, {650}},
    {8, 2, 230, {700, 770, 840, 910, 980, 1050, 1125, 1195, 1265, 1335, 1405, 1475}},
    {2, 1, 118, {1490}},
    {2, 1, 110, {1600, 1760, 1955, 2200, 2510, 2930, 3515, 4395, 5860, 8790}},
};

// The last two runs are taken by index, so k265At12Bits must keep its order. Of the run from 190
// only 140 MHz is left, with the same 1242 periods as in the full run, and it is not tied to long
// exposures.
constexpr ClockRun k265OnGige[]{
    {4, 1, 197, {789}},
    {4, 1, 140, {1242}, Always},
    k265At12Bits[2],
    k265At12Bits[3],
};

constexpr ClockRun k273At12BitsOnGige[]{
    {4, 2, 99, {1122}},
    {2, 2, 49, {2304}},
    {2, 2, 25, {4608}},
};

// 30 MHz goes over two lanes here with 3860 periods, while k273At10Bits sends it over four with
// 3660. 140 MHz has the same entry as in the full run, but is offered always.
constexpr ClockRun k273At10BitsOnGige[]{
    {8, 2, 140, {845}, Always},
    {4, 2, 118, {930}},
    {2, 2, 59, {1930}},
    {2, 2, 30, {3860}, Always},
};

constexpr ClockRun k287At12BitsOnGige[]{
    {4, 2, 99, {636}},
    {2, 2, 49, {1212}},
};

constexpr ClockRun k287At10BitsOnGige[]{
    {4, 1, 140, {495}, Always},
    {4, 2, 118, {540}},
    {2, 2, 59, {1020}},
};

// Gives how many pixels the board takes at once, growing with the clock. The link matters in 12
// bits only: 197 MHz gives 2 on GigE and 1 elsewhere.
constexpr uint8_t ChannelsFor(uint32_t clock, uint32_t bitMode, bool gige)
{
    if (bitMode == kTwelveBits)
        return clock >= (gige ? 100 : 200) ? 2 : 1;
    // So 474 MHz gives 4, 237 gives 2 and 118 gives 1.
    return clock >= 240 ? 4 : clock >= 120 ? 2 : 1;
}

// Keeps the map rising, as TimingMap promises. It does not test for room; the fullest maps of
// these tables have 52 entries, one of them with the additional clock counted in.
constexpr void Insert(TimingMap& map, const TimingEntry& entry)
{
    size_t place = map.count++;
    // Moves faster clocks up by one place until the new one fits. Equal clocks would stay in the
    // order in which they came.
    for (; place > 0 && map.entries[place - 1].clock > entry.clock; --place)
        map.entries[place] = map.entries[place - 1];
    map.entries[place] = entry;
}

// Builds the map of one bit depth for one kind of board. A table without runs for that depth gives
// an empty map.
constexpr TimingMap BuildMap(const ClockTable& table, uint8_t bitMode, bool gige)
{
    const Clocks& clocks = bitMode == kTwelveBits ? table.twelveBits : table.tenBits;
    // Faster clocks are left out on GigE even where the list is the common one, so 10 bits keep
    // 237 but lose 240.
    const uint32_t highestOnGige = bitMode == kTwelveBits ? 197 : 237;
    TimingMap map;
    for (const ClockRun& run : gige && !clocks.gigeRuns.empty() ? clocks.gigeRuns : clocks.runs)
        for (size_t i = 0; i < run.lineLengths.size() && run.lineLengths[i] != 0; ++i) {
            const auto clock = static_cast<uint16_t>(run.firstClock - 10 * i);
            if (clock < table.lowestClock || (gige && clock > highestOnGige))
                continue;
            // Frees one clock of a common run from its tie to long exposures. With alwaysOnGige at
            // 140, the run from 190 still marks 150 and 130 as longExposureOnly, but not 140.
            const Offer offer = gige && clock == clocks.alwaysOnGige ? Always : run.offer;
            // Under ByClock 390 is longExposureOnly and 395 is not. A clock of the wide range is
            // wideOnly and never longExposureOnly, even at 400.
            const TimingEntry entry{
                .clock = clock,
                .bitMode = bitMode,
                .lanes = run.lanes,
                .divider = run.divider,
                .channels = table.oneChannel ? uint8_t{1} : ChannelsFor(clock, bitMode, gige),
                .longExposureOnly = offer == ByClock && clock % 10 == 0,
                .wideOnly = offer == InWideRange,
                .lineLength = run.lineLengths[i],
            };
            Insert(map, entry);
        }
    return map;
}

// Takes in all eight fields of each entry, for both links and both depths. The clock that
// BuildTimingMaps may add is not part of it.
constexpr uint32_t Sum(const ClockTable& table)
{
    RunningChecksum sum;
    for (const bool gige : {false, true})
        for (const uint8_t bitMode : {kTwelveBits, kTenBits})
            for (const TimingEntry& e : BuildMap(table, bitMode, gige))
                sum.Add(e.clock, e.lanes, e.divider, e.bitMode, e.lineLength, e.channels, e.longExposureOnly,
                        e.wideOnly);
    return sum.Value();
}

}

// A constexpr object is normally local to its file; the extern declarations in the header give
// these tables external linkage.
constexpr ClockTable kClocks174{.twelveBits = {k174At12Bits}, .tenBits = {k174At10Bits}};
constexpr ClockTable kClocks178{
    .twelveBits = {k178At12Bits},
    .tenBits = {k178At10Bits},
    .hasAdditionalClock = true,
};
// Without oneChannel, 140 MHz in 10 bits would get two channels from ChannelsFor.
constexpr ClockTable kClocks249{.twelveBits = {k249At12Bits}, .tenBits = {k249At10Bits}, .oneChannel = true};
constexpr ClockTable kClocks250{
    .twelveBits = {k250At12Bits},
    .tenBits = {k250At10Bits},
    .hasAdditionalClock = true,
};
constexpr ClockTable kClocks252{
    .twelveBits = {k252At12Bits},
    .tenBits = {k252At10Bits},
    .hasAdditionalClock = true,
};
constexpr ClockTable kClocks253{
    .twelveBits = {.runs = k255At12Bits, .alwaysOnGige = 140},
    .tenBits = {k255At10Bits},
    .lowestClock = 20,
    .hasAdditionalClock = true,
};
constexpr ClockTable kClocks255{
    .twelveBits = {.runs = k255At12Bits, .alwaysOnGige = 140},
    .tenBits = {k255At10Bits},
    .hasAdditionalClock = true,
};
constexpr ClockTable kClocks264{.twelveBits = {.runs = k264At12Bits, .alwaysOnGige = 140}};
constexpr ClockTable kClocks265{.twelveBits = {.runs = k265At12Bits, .gigeRuns = k265OnGige}};
constexpr ClockTable kClocks267{.twelveBits = {.runs = k267At12Bits, .alwaysOnGige = 140}};
constexpr ClockTable kClocks273{
    .twelveBits = {.runs = k273At12Bits, .gigeRuns = k273At12BitsOnGige},
    .tenBits = {.runs = k273At10Bits, .gigeRuns = k273At10BitsOnGige},
    .hasAdditionalClock = true,
};
constexpr ClockTable kClocks287{
    .twelveBits = {.runs = k287At12Bits, .gigeRuns = k287At12BitsOnGige},
    .tenBits = {.runs = k287At10Bits, .gigeRuns = k287At10BitsOnGige},
};
// 160 MHz is the eighth clock of the 10-bit run from 230, with 1195 periods.
constexpr ClockTable kClocks290{.twelveBits = {k290At12Bits},
                                .tenBits = {.runs = k290At10Bits, .alwaysOnGige = 160}};
constexpr ClockTable kClocks304{.twelveBits = {.runs = k267At12Bits, .alwaysOnGige = 140}, .lowestClock = 20};

// Since BuildMap runs here in a constant expression, a table with too many clocks for a TimingMap
// would not compile either.
static_assert(Sum(kClocks174) == 0x7706313D);
static_assert(Sum(kClocks178) == 0xFE577AA6);
static_assert(Sum(kClocks249) == 0x3B8C4245);
static_assert(Sum(kClocks250) == 0x827BAF7B);
static_assert(Sum(kClocks252) == 0x7CBDA566);
static_assert(Sum(kClocks253) == 0x43158A83);
static_assert(Sum(kClocks255) == 0x077AF2A3);
static_assert(Sum(kClocks264) == 0x7C73FE9D);
static_assert(Sum(kClocks265) == 0xDBDB38A3);
static_assert(Sum(kClocks267) == 0x9BA26CD9);
static_assert(Sum(kClocks273) == 0x6CD859E8);
static_assert(Sum(kClocks287) == 0xA974BB73);
static_assert(Sum(kClocks290) == 0x837CE185);
static_assert(Sum(kClocks304) == 0xBDD73619);

// Makes both maps anew at each call and returns them by value, so the caller's copy does not
// depend on the table.
TimingMaps BuildTimingMaps(const ClockTable& table, bool gige, bool additionalClock)
{
    // The order must be that of the members of TimingMaps, 10 bits first.
    TimingMaps maps{BuildMap(table, kTenBits, gige), BuildMap(table, kTwelveBits, gige)};
    // The entry is copied as it stands, so it keeps kTwelveBits and its 12-bit line length among
    // the 10-bit ones, and lands between 390 and 400. GigE has to be ruled out first: its 12-bit
    // map ends at 197 or below, and the search would find nothing.
    if (additionalClock && table.hasAdditionalClock && !gige)
        Insert(maps.tenBits, *std::ranges::find(maps.twelveBits, kAdditionalClock, &TimingEntry::clock));
    return maps;
}

}
