/*
 * Holds the fixed data of two sensor sizes and turns a pixel clock in MHz into the settings that
 * the sensor needs for it. ClockTable picks a table by depth and board; FindClock looks up one
 * clock there, while ClocksOf lists them, or a short list for some pairs of sensor and board. The
 * ClockSetting from FindClock then derives the sensor's clock, the lane clock and the gain base
 * from its own fields. The tables are constants and no state is kept, so calls may come in any
 * order.
 */
#include "camera/cmosis/models.h"

#include "camera/sensor_table.h"
#include "camera/truncate.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

constexpr uint32_t kHalfColumns = 2, kHalf = 3; // subsampling

constexpr CenteredFormat kFormats2000[]{{6}, {25}, {28, kHalfColumns}, {27, kHalfColumns}};
constexpr CenteredFormat kFormats4000[]{{5}, {6}, {20}, {25}, {28, kHalf}, {27, kHalf}};

// ModelOf unpacks this array by position: the small sensor must stay first and the large one
// second.
constexpr Model kModels[]{
    {
        .monoId = 104,
        .colorId = 105,
        .nearInfraredId = 530,
        .code = {"VY166", "VY566"},
        .height = 1088,
        .overheadRows = 10,
        .testImageRow = 64,
        .hasFewGigeClocks = false,
        .formats = kFormats2000,
    },
    {
        .monoId = 106,
        .colorId = 107,
        .nearInfraredId = 532,
        .code = {"VY167", "VY567"},
        .height = 2048,
        .overheadRows = 20,
        .testImageRow = 0,
        .hasFewGigeClocks = true,
        .formats = kFormats4000,
    },
};

// ---- Pixel clocks

struct Clocks
{
    // A row stands for the clocks from first to last, both included, in equal steps. Rows must
    // rise without overlap, because ClocksOf strings them together and its callers take the ends
    // of the list as lowest and highest.
    uint32_t first, last, step; // MHz
    uint32_t lanes;
    bool highRate = false;
};

constexpr Clocks kClocks10[]{
    {38, 72, 2, 2},   {76, 80, 4, 2},         {84, 144, 4, 4},        {152, 160, 8, 4},
    {168, 200, 8, 8}, {208, 304, 8, 8, true}, {320, 344, 8, 8, true},
};
// Four lanes begin at 64 MHz here instead of 84, and in steps of 4, so 62, 66 and 70 drop out.
constexpr Clocks kNewerGigeClocks10[]{
    {38, 60, 2, 2},   {64, 80, 4, 4},         {84, 144, 4, 4},        {152, 160, 8, 4},
    {168, 200, 8, 8}, {208, 304, 8, 8, true}, {320, 344, 8, 8, true},
};
constexpr Clocks kClocks12[]{{33, 33, 1, 2}, {35, 75, 5, 2}, {80, 80, 1, 4}, {90, 150, 10, 4}};
constexpr Clocks kWideClocks12[]{{33, 33, 1, 2}, {35, 80, 5, 2}, {90, 160, 10, 4}};
constexpr Clocks kNewerGigeClocks12[]{{33, 33, 1, 2}, {35, 50, 5, 2}, {55, 80, 5, 4}, {90, 150, 10, 4}};

// Each of these must also be in the tables for newer GigE boards, since FindClock looks only
// there.
constexpr uint32_t kFewGigeClocks10[]{38, 60, 88, 120}, kFewGigeClocks12[]{33, 60};

// For 10 bits the wide range plays no part; for 12 bits a newer GigE board outranks it.
std::span<const Clocks> ClockTable(Depth depth, ClockRules rules)
{
    if (depth == Depth::Bits10)
        return rules.newerGigeBoard ? std::span(kNewerGigeClocks10) : std::span<const Clocks>(kClocks10);
    return rules.newerGigeBoard ? std::span<const Clocks>(kNewerGigeClocks12)
           : rules.wideRange    ? std::span<const Clocks>(kWideClocks12)
                                : std::span<const Clocks>(kClocks12);
}

// ---- The converter's gain falls with its clock

struct GainBaseRow
{
    uint32_t sensorClock; // from here on, in tenths of MHz
    uint32_t base;
};
constexpr GainBaseRow kGainBases10[]{
    {160, 0x3B}, {190, 0x3A}, {220, 0x39}, {260, 0x38}, {290, 0x37}, {330, 0x36},
    {350, 0x35}, {380, 0x34}, {420, 0x33}, {450, 0x32}, {480, 0x31},
};
constexpr GainBaseRow kGainBases12[]{
    {137, 0x3C}, {150, 0x3B}, {200, 0x3A}, {225, 0x39}, {250, 0x38}, {275, 0x37},
    {300, 0x36}, {325, 0x35}, {350, 0x34}, {375, 0x33}, {400, 0x32},
};

}

// An id that isn't one of the large sensor's gets the small one. The reference is to a constant
// table and stays valid.
const Model& ModelOf(uint16_t sensorId)
{
    const auto& [small, large] = kModels;
    const bool isLarge =
        sensorId == large.monoId || sensorId == large.colorId || sensorId == large.nearInfraredId;
    return isLarge ? large : small;
}

// The clock is shared out among the lanes: 160 MHz on 4 lanes gives 40. The slowest clock is the
// exception, with 16.25 instead of 33 / 2 = 16.5.
double ClockSetting::SensorClock() const
{
    constexpr uint32_t kSlowest = 33;
    constexpr double kOfSlowest = 16.25;
    return pixelClock == kSlowest ? kOfSlowest : double(pixelClock) / lanes;
}

// One bit of each pixel goes out per tick, so 40 MHz gives 400 at 10 bits and 480 at 12; the
// slowest clock gives 16.25 * 12 = 195.
uint32_t ClockSetting::LaneClock() const
{
    return ToU32(SensorClock() * (depth == Depth::Bits10 ? 10 : 12));
}

uint32_t ClockSetting::GainBase() const
{
    const auto rows =
        depth == Depth::Bits10 ? std::span<const GainBaseRow>(kGainBases10) : std::span(kGainBases12);
    // The added 0.1 makes up for a product that floating point leaves just under a whole number.
    const uint32_t tenths = ToU32(SensorClock() * 10 + 0.1);
    // The row wanted is the last that begins at or below the clock. For 120 MHz at 10 bits on 4
    // lanes tenths is 300, the first row above is 330, and the one before it, 290, gives 0x37. A
    // clock below the first row uses the first row.
    const auto above = std::ranges::upper_bound(rows, tenths, {}, &GainBaseRow::sensorClock);
    return std::prev(above == rows.begin() ? rows.begin() + 1 : above)->base;
}

std::optional<ClockSetting> FindClock(uint32_t pixelClock, Depth depth, ClockRules rules)
{
    // The lower bound is tested first, so the subtraction can't wrap. A clock between two steps or
    // two rows has no setting: at 10 bits 39 fails the step and 82 lies in no row.
    for (const Clocks& row : ClockTable(depth, rules))
        if (pixelClock >= row.first && pixelClock <= row.last && (pixelClock - row.first) % row.step == 0)
            return ClockSetting{pixelClock, depth, row.lanes, row.highRate};
    return std::nullopt;
}

std::vector<uint32_t> ClocksOf(const Model& model, Depth depth, ClockRules rules)
{
    if (model.hasFewGigeClocks && rules.newerGigeBoard)
        return depth == Depth::Bits10
                   ? std::vector<uint32_t>(std::begin(kFewGigeClocks10), std::end(kFewGigeClocks10))
                   : std::vector<uint32_t>(std::begin(kFewGigeClocks12), std::end(kFewGigeClocks12));
    std::vector<uint32_t> clocks;
    for (const Clocks& row : ClockTable(depth, rules))
        for (uint32_t clock = row.first; clock <= row.last; clock += row.step)
            clocks.push_back(clock);
    return clocks;
}

void AddSensors(SensorTable& table)
{
    constexpr SensorTraits traits{
        .family = SensorFamily::Cmosis,
        .rowOrder = RowOrder::FromBelow,
        .isUpsideDown = true,
        .correctsColumns = true,
        .windows = JoinedWindows::Rows,
        .merging = {.usb3KA = MergeStart::Any,
                    .usb3KG = MergeStart::Any,
                    .gigEKG = MergeStart::Software,
                    .newGigE = MergeStart::Any},
        .mergesOnlyTriggered = true,
        .mergingNeedsStart = true,
        .separatingNeedsStart = true,
        .closesSeparated = true,
        .boardReduction = {.limitsCountSensorPixels = true},
        .linkNeedsStart = true,
        .powersBoard = true,
        .onSimpleGigEBoards = true,
        .boardCorrectsRawPixels = false,
        .capabilitiesFollowSize = true,
    };
    // Both sizes share one set of traits, entered under the grey, color and near infrared ids of
    // each.
    for (const Model& model : kModels)
        table.Add({model.monoId, model.colorId, model.nearInfraredId}, traits);
}

}
