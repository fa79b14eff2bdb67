/*
 * Keeps one constant row for each model and answers from it which row belongs to a sensor id and
 * what the rest of the program is told about that id. FindModel hands out a pointer into this
 * table, which lives as long as the program and isn't owned by the caller. AddSensors walks the
 * same rows, derives the traits from the design and adds every id on its own. Rows refer to the
 * figures and register tables and don't copy them, so a change to one set of figures reaches all
 * models that share it.
 */
#include "camera/python/models.h"

#include "camera/sensor_table.h"

#include <algorithm>

namespace camera::python {

namespace {

// Shared by the two large models. Rows hold a reference to it, so it has to have static storage.
constexpr Figures kLarge{
    .step = 16,
    .minWidth = 128,
    .closingPeriods = 3500,
    .frameLineOffset = -3,
    .longestFrame = 500,
    .longestExposure = 1000,
    .binningLines = 96,
    .columnGains = {1.0, 1.14, 1.32, 1.57, 1.94, 2.67, 4.0},
    .lowPatternClock = 400,
    .highPatternClock = 464,
};

// Shared by the Python480 row and both rows of the Small design, although these differ in
// registers and lanes.
constexpr Figures kSmall{
    .step = 8,
    .minWidth = 120,
    .closingPeriods = 3100,
    .frameLineOffset = -1,
    .longestFrame = 1000,
    .longestExposure = 5000,
    .binningLines = 50,
    .columnGains = {1.0, 1.14, 1.33, 1.57, 2.0, 2.67, 4.0},
    .lowPatternClock = 280,
    .highPatternClock = 312,
};

constexpr uint32_t kHalf = 3; // every other column and row

// clang-format off
constexpr CenteredFormat kFormats480[]{
    {36}, {29}, {12}, {24}, {42}, {44}, {43}, {13}, {14}, {15, kHalf}, {16, kHalf}, {18, kHalf}, {17}, {19}};
// A format without a second value uses the default of CenteredFormat; those with kHalf reach their
// size by skipping or joining columns and rows.
constexpr CenteredFormat kFormats500[]{{29}, {13}, {14}, {15, kHalf}, {16, kHalf}, {18, kHalf}, {17}, {19}};
constexpr CenteredFormat kFormats1300[]{{25}, {8}, {9}, {28}, {27}, {29}, {13, kHalf}, {18, kHalf}};
constexpr CenteredFormat kFormats2000[]{
    {35}, {6}, {20}, {25}, {8}, {9}, {28}, {27}, {29, kHalf}, {13, kHalf}, {18, kHalf}};
constexpr CenteredFormat kFormats5000[]{
    {36}, {40}, {35}, {6}, {20},
    {25, kHalf}, {8, kHalf}, {9, kHalf}, {28, kHalf}, {27, kHalf}, {29, kHalf}, {13, kHalf}, {18, kHalf}};

// FindShortLineRow looks for the exact clock, so every clock that needs shorter lines must have
// its own row here; for others WriteLineDelay writes 0. The values differ by model, which is why
// the two Small rows don't share a list.
constexpr ShortLineRow kShortLines500[]{
    {296, 0x4800, 37700}, {304, 0x4000, 32900}, {312, 0x3A00, 28700}, {316, 0x2400, 15100}};
constexpr ShortLineRow kShortLines1300[]{
    {296, 0x4500, 58000}, {304, 0x3B00, 47200}, {312, 0x3000, 35000}, {316, 0x1A00, 14800}};
// clang-format on

constexpr Model kModels[]{
    {
        .design = Design::Python480,
        .figures = kSmall,
        .tables = k480Tables,
        .ids = {572, 573},
        .code = {"VY150", "VY550"},
        .width = 808,
        .height = 608,
        .variant = std::nullopt,
        .kernel = 2,
        .lanes = 1,
        .windows = 4,
        .rowUnit = 4,
        .formats = kFormats480,
    },
    {
        .design = Design::Small,
        .figures = kSmall,
        .tables = kSmallTables,
        .ids = {554, 555},
        .code = {"VY150", "VY550"},
        .width = 800,
        .height = 600,
        .variant = 0x200,
        .kernel = 8,
        .lanes = 4,
        .windows = 8,
        .rowUnit = 1,
        .formats = kFormats500,
        .shortLines = kShortLines500,
    },
    {
        .design = Design::Small,
        .figures = kSmall,
        .tables = kSmallTables,
        .ids = {542, 543, kNearInfraredId},
        .code = {"VY151", "VY551"},
        .width = 1280,
        .height = 1024,
        .variant = 0,
        .kernel = 8,
        .lanes = 4,
        .windows = 8,
        .rowUnit = 1,
        .formats = kFormats1300,
        .shortLines = kShortLines1300,
    },
    {
        .design = Design::Large,
        .figures = kLarge,
        .tables = kLargeTables,
        .ids = {556, 557, 586, 587},
        .code = {"VY152", "VY552"},
        .width = 1920,
        .height = 1200,
        .variant = 0x100,
        .kernel = 16,
        .lanes = 8,
        .windows = 16,
        .rowUnit = 1,
        .formats = kFormats2000,
    },
    {
        .design = Design::Large,
        .figures = kLarge,
        .tables = kLargeTables,
        .ids = {558, 559, 584, 585},
        .code = {"VY153", "VY553"},
        .width = 2592,
        .height = 2048,
        .variant = 0,
        .kernel = 16,
        .lanes = 8,
        .windows = 16,
        .rowUnit = 1,
        .formats = kFormats5000,
        .maximumCaption = "2592 x 2048  (5.3M)",
    },
};

}

const Model* FindModel(uint16_t sensorId)
{
    // Rows with fewer than four ids are filled up with zeros. Without the test for 0, an unknown
    // sensor that reports id 0 would be taken for the first model, whose row has two such places.
    for (const Model& model : kModels)
        if (sensorId != 0 && std::ranges::count(model.ids, sensorId))
            return &model;
    return nullptr;
}

// Tells how many clocks have calibration data, and how many of them apply on a network camera. The
// counts go with the order of the stored data sets, so they must change together with the clock
// lists.
static CalibratedClocks ClocksOf(Design design)
{
    switch (design) {
    case Design::Python480:
        return {.count = 26, .onNetwork = 26};
    case Design::Small:
        return {.count = 33, .onNetwork = 10};
    default:
        // 20 is also the index that GetFpnDataSetIndex of the large cameras gives for clocks above
        // their twenty regular ones.
        return {.count = 25, .onNetwork = 7, .firstWith8Bits = 20};
    }
}

void AddSensors(SensorTable& table)
{
    constexpr MergeStarts kMerging{
        .usb3KA = MergeStart::Any, .usb3KG = MergeStart::Any, .newGigE = MergeStart::Any};
    for (const Model& model : kModels) {
        // Built once for each row, as these traits depend on the design at most. Merging is left
        // out here because it can differ between the ids of a row.
        SensorTraits traits{
            .family = SensorFamily::Python,
            .rowOrder = RowOrder::TwoBands,
            .calibratedClocks = ClocksOf(model.design),
            .mergingNeedsStart = true,
            .sequenceHoldsSize = true,
            .longExposureWait = LongExposureWait::LongestExposure,
            .hasIoExtension = model.design == Design::Python480,
            .boardCorrectsRawPixels = false,
        };
        for (uint16_t id : model.ids) {
            // Skips the zeros that fill up a short list, such as the last two places of {572,
            // 573}.
            if (id == 0)
                continue;
            const bool merges = model.design != Design::Python480 && id != kNearInfraredId;
            // Written for each id, also when it doesn't merge. The row {542, 543, 544} shows why:
            // without the empty value, 544 would keep what 543 had just set.
            traits.merging = merges ? kMerging : MergeStarts{};
            table.Add({id}, traits);
        }
    }
}

}
