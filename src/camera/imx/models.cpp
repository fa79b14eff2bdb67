#include "camera/imx/models.h"

#include "camera/sensor_table.h"

#include <algorithm>

namespace camera::imx {

namespace {

// Tables that several models share have the name of the first.

constexpr uint32_t kUsualFilter = 0x105, kFilter178 = 0x145;

constexpr ColorFilter kColor174{
    .kind = kUsualFilter,
    .red = 34,
    .blue = 51,
    .matrix = {1.1678965510902315, -0.208577465788093, 0.040680914697861455,   //
               -0.20812637566276104, 1.2610446960328732, -0.05291832037011201, //
               0.08338820494605895, -0.8080801383426756, 1.7246919333966166},
};

constexpr ColorFilter kColor250{
    .kind = kUsualFilter,
    .red = 19,
    .blue = 33,
    .matrix = {1.383583576330181, -0.4375584756352036, 0.05397489930502279,   //
               -0.2224837657756377, 1.3359165868261607, -0.11343282105052295, //
               0.12812719411966791, -0.9255201747299351, 1.7973929806102673},
};

constexpr ColorFilter kColor253{
    .kind = kUsualFilter,
    .red = 15,
    .blue = 35,
    .matrix = {1.2740341622869362, -0.2744974670759696, 0.0004633047890333996, //
               -0.2713153926792659, 1.4278416010262605, -0.15652620834699446,  //
               0.1014560240687895, -0.9735905146572426, 1.8721344905884532},
};

constexpr ColorFilter kColor255{
    .kind = kUsualFilter,
    .red = 15,
    .blue = 35,
    .matrix = {1.2483719292804527, -0.24118538787477434, -0.007186541405678512, //
               -0.2764851821377307, 1.4357070655213062, -0.15922188338357546,   //
               0.10096474717744326, -0.9345289588481273, 1.833564211670684},
};

constexpr ColorFilter kColor267{
    .kind = kUsualFilter,
    .red = 15,
    .blue = 35,
    .matrix = {1.2680479734, -0.2649986428, -0.0030493306, //
               -0.2702387647, 1.4296916147, -0.1594528500, //
               0.1087678278, -0.9746693275, 1.8659014997},
};

constexpr ColorFilter kColor304{
    .kind = kUsualFilter,
    .red = 15,
    .blue = 35,
    .matrix = {1.3017890462, -0.2774555000, -0.0243335462, //
               -0.2864500197, 1.4585982665, -0.1721482467, //
               0.0894445527, -0.9584424576, 1.8689979050},
};

constexpr ColorFilter kColor273{
    .kind = kUsualFilter,
    .red = 12,
    .blue = 34,
    .matrix = {1.1832404222, -0.1976554066, 0.0144149844,  //
               -0.2132387692, 1.2639000225, -0.0506612533, //
               0.1110934971, -0.9244745765, 1.8133810794},
};

constexpr ColorFilter kColor178{
    .kind = kFilter178,
    .red = 42,
    .blue = 41,
    .matrix = {1.551432785224999, -0.5610501992205836, 0.009617413995584651, //
               -0.2239070574032393, 1.4203376108687158, -0.1964305534654765, //
               0.06579428339829213, -0.91523427361772, 1.8494399902194278},
};

constexpr ColorFilter kColor290{
    .kind = kUsualFilter,
    .red = 31,
    .blue = 45,
    .matrix = {1.507239539014641, -0.4412792065537948, -0.06596033246084619,  //
               -0.2569666335685736, 1.4497890695972349, -0.19282243602866134, //
               0.11268231154416289, -1.0636746989272767, 1.9509923873831139},
};

// Modes of binning and subsampling: two rows become one; 2, 4 or 6 pixels become one both ways.
constexpr uint8_t kRows = 0x1, kHalf = 0x3, kQuarter = 0xC;
constexpr uint32_t kSixth = 0x300;

constexpr uint32_t kWhole = ImageFormatRecord::kMaximum;
constexpr CenteredFormat kFormats174[]{
    {kWhole}, {35}, {6}, {20}, {25}, {8}, {9}, {28}, {27}, {29, kHalf}, {13, kHalf}, {18, kQuarter},
};
constexpr CenteredFormat kFormats250[]{
    {kWhole}, {26}, {40},        {5},         {35},        {6},         {20},         {25},
    {8},      {9},  {28, kHalf}, {27, kHalf}, {29, kHalf}, {13, kHalf}, {18, kSixth},
};
constexpr CenteredFormat kFormats252[]{
    {kWhole},    {5},         {35},        {6},         {7},         {20},
    {25},        {8},         {9},         {30},        {28},        {27, kHalf},
    {29, kHalf}, {24, kHalf}, {11, kHalf}, {12, kHalf}, {13, kHalf}, {18, kQuarter},
};
constexpr CenteredFormat kFormats253[]{
    {kWhole},
    {37},
    {38},
    {21},
    {1},
    {2},
    {3},
    {41},
    {4},
    {23},
    {26},
    {40},
    {5},
    {35},
    {6, kHalf},
    {7},
    {20},
    {25, kHalf},
    {8, kHalf},
    {9, kHalf},
    {30, kHalf},
    {28, kHalf},
    {27, kHalf},
    {29, kHalf},
    {24, kHalf},
    {11, kQuarter},
    {13, kQuarter},
};
constexpr CenteredFormat kFormats255[]{
    {kWhole},
    {38},
    {3},
    {41},
    {4},
    {23},
    {26},
    {40},
    {5},
    {35},
    {6, kHalf},
    {7},
    {20},
    {25, kHalf},
    {8, kHalf},
    {9, kHalf},
    {30, kHalf},
    {28, kHalf},
    {27, kHalf},
    {29, kHalf},
    {24, kHalf},
    {11, kQuarter},
    {13, kQuarter},
};
constexpr CenteredFormat kFormats273[]{
    {kWhole},    {30},        {25},           {8},  {9},  {28},        {27},        {11},
    {29},        {12},        {24},           {42}, {44}, {43, kHalf}, {13, kHalf}, {14, kHalf},
    {15, kHalf}, {16, kHalf}, {18, kQuarter},
};
constexpr CenteredFormat kFormats287[]{
    {kWhole}, {43}, {13}, {14}, {15}, {16}, {18, kHalf},
};
constexpr CenteredFormat kFormats178[]{
    {kWhole},    {41},        {4},         {23},        {26},        {40},           {5},         {35},
    {6},         {7},         {20},        {25, kHalf}, {8, kHalf},  {9, kHalf},     {30, kHalf}, {28, kHalf},
    {27, kHalf}, {29, kHalf}, {24, kHalf}, {11, kHalf}, {12, kHalf}, {13, kQuarter},
};
constexpr CenteredFormat kFormats290[]{
    {kWhole}, {6}, {25}, {8}, {9}, {28}, {27}, {29}, {13, kHalf}, {18, kQuarter},
};

// {slow, slowHigh, gige, fast, fastHigh}, and on GigE with YUV, 10 bits and more
constexpr HighestClocks kHighest174{{40, 118, 140, 500, 500}, 140, 140, 140};
constexpr HighestClocks kHighest250{{40, 118, 140, 430, 500}, 99, 99, 99};
constexpr HighestClocks kHighest264{{40, 99, 140, 430, 500}, 99, 99, 99};
constexpr HighestClocks kHighest273{{40, 118, 140, 430, 500}, 140, 118, 99};
constexpr HighestClocks kHighest178{{30, 118, 140, 500, 500}, 140, 140, 140};
constexpr HighestClocks kHighest290{{40, 118, 160, 500, 500}, 118, 118, 118};

constexpr LaneCodes kFourOrEightLanes[]{{4, 0x20, 0x30}, {8, 0x10, 0x10}};
constexpr LaneCodes kTwoToEightLanes[]{{2, 0x30, 0x40}, {4, 0x20, 0x30}, {8, 0x00, 0x10}};

using enum Design;

// Line scan, where it isn't as usual.
constexpr MergeStarts kMergesOnUsb{.usb3KA = MergeStart::AnyWithoutMode,
                                   .usb3KG = MergeStart::AnyWithoutMode};
constexpr MergeStarts kMergesTriggeredOnUsb{.usb3KA = MergeStart::Any, .usb3KG = MergeStart::Any};
constexpr MergeStarts kMergesTriggered{
    .usb3KA = MergeStart::Any, .usb3KG = MergeStart::Any, .newGigE = MergeStart::Any};
constexpr MergeStarts kMerges178{
    .usb3KA = MergeStart::AnyWithoutMode, .usb3KG = MergeStart::Any, .newGigE = MergeStart::Any};
constexpr MergeStarts kMerges249{.usb3KA = MergeStart::AnyWithoutMode,
                                 .usb3KG = MergeStart::AnyWithoutMode,
                                 .gigEKG = MergeStart::FreeRun,
                                 .newGigE = MergeStart::AnyWithoutMode};

constexpr Model kModels[]{
    {
        .number = 174,
        .monoId = 538,
        .design = Generation1,
        .code = {"VY181", "VY581"},
        .width = 1936,
        .height = 1216,
        .registers = kRegisters174,
        .color = kColor174,
        .formats = kFormats174,
        .clocks = kClocks174,
        .defaultClock = {.slow = 30, .slowHigh = 30, .gige = 30, .fast = 237, .fastHigh = 237},
        .highestClock = kHighest174,
        .longExposureClocks = {80},
        .defaultRate = {.slow = 50, .gige = 50, .fast = 50},
        .minShutterLine = 10,
        .areas = 16,
        .secondBand = true,
        .bandsTakeTurns = true,
        .merging = kMergesOnUsb,
    },
    {
        .number = 249,
        .monoId = 550,
        .design = Generation1,
        .code = {"VY124", "VY524"},
        .width = 1936,
        .height = 1216,
        .registers = kRegisters174,
        .color = kColor174,
        .formats = kFormats174,
        .clocks = kClocks249,
        .defaultClock = {.slow = 30, .slowHigh = 30, .gige = 118, .fast = 118, .fastHigh = 118},
        .highestClock = kHighest174,
        .longExposureClocks = {80},
        .defaultRate = {.slow = 25, .gige = 25, .fast = 25},
        .minShutterLine = 10,
        .merging = kMerges249,
        .onSimpleGigEBoards = true,
    },
    {
        .number = 250,
        .monoId = 560,
        .design = Generation2,
        .code = {"VY182", "VY582"},
        .width = 2456,
        .height = 2054,
        .registers = kRegisters250,
        .color = kColor250,
        .formats = kFormats250,
        .clocks = kClocks250,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 237, .fastHigh = 237},
        .highestClock = kHighest250,
        .longExposureClocks = {80},
        .minShutterLine = 10,
        .areas = 64,
        .monoBinning = kRows,
        .subsampling = kRows,
        .secondBand = true,
        .bandsTakeTurns = true,
        .merging = kMergesOnUsb,
        .lanes = kFourOrEightLanes,
    },
    {
        .number = 252,
        .monoId = 570,
        .design = Generation2,
        .code = {"VY183", "VY583"},
        .width = 2056,
        .height = 1542,
        .registers = kRegisters252,
        .color = kColor250,
        .formats = kFormats252,
        .clocks = kClocks252,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 237, .fastHigh = 237},
        .highestClock = kHighest250,
        .longExposureClocks = {70},
        .minShutterLine = 8,
        .areas = 64,
        .monoBinning = kRows,
        .subsampling = kRows,
        .secondBand = true,
        .bandsTakeTurns = true,
        .merging = kMergesTriggeredOnUsb,
        .lanes = kFourOrEightLanes,
        .plainIdentification = true,
    },
    {
        .number = 253,
        .monoId = 578,
        .design = Generation2,
        .code = {"VY184", "VY584"},
        .width = 4104,
        .height = 3006,
        .registers = kRegisters253,
        .color = kColor253,
        .formats = kFormats253,
        .clocks = kClocks253,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 237, .fastHigh = 474},
        .highestClock = kHighest250,
        .minShutterLine = 8,
        .minTimerLine = 11,
        .areas = 64,
        .monoBinning = kHalf,
        .subsampling = kRows,
        .tallestOnLargeGige = 7000,
        .merging = kMergesOnUsb,
        .lanes = kFourOrEightLanes,
        .blanking = {.lineScan = 41},
        .outputWidthFactor = 1,
        .lineScanEndsMirror = true,
    },
    {
        .number = 255,
        .monoId = 576,
        .design = Generation2,
        .code = {"VY185", "VY585"},
        .width = 4104,
        .height = 2174,
        .registers = kRegisters253,
        .color = kColor255,
        .formats = kFormats255,
        .clocks = kClocks255,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 237, .fastHigh = 237},
        .highestClock = kHighest250,
        .minShutterLine = 8,
        .minTimerLine = 11,
        .areas = 64,
        .monoBinning = kHalf,
        .subsampling = kRows,
        .secondBand = true,
        .merging = kMergesOnUsb,
        .lanes = kFourOrEightLanes,
        .blanking = {.lineScan = 42},
        .outputWidthFactor = 1,
    },
    {
        .number = 264,
        .monoId = 562,
        .design = Generation2,
        .code = {"VY186", "VY586"},
        .width = 2456,
        .height = 2054,
        .registers = kRegisters264,
        .color = kColor250,
        .formats = kFormats250,
        .clocks = kClocks264,
        .defaultClock = {.slow = 30, .slowHigh = 99, .gige = 99, .fast = 197, .fastHigh = 197},
        .highestClock = kHighest264,
        .longExposureClocks = {80},
        .minShutterLine = 8,
        .minTimerLine = 11,
        .monoBinning = kRows,
        .subsampling = kRows,
        .lanes = kFourOrEightLanes,
    },
    {
        .number = 265,
        .monoId = 568,
        .design = Generation2,
        .code = {"VY187", "VY587"},
        .width = 2056,
        .height = 1542,
        .registers = kRegisters265,
        .color = kColor250,
        .formats = kFormats252,
        .clocks = kClocks265,
        .defaultClock = {.slow = 30, .slowHigh = 99, .gige = 99, .fast = 197, .fastHigh = 197},
        .highestClock = kHighest264,
        .longExposureClocks = {70},
        .minShutterLine = 8,
        .minTimerLine = 11,
        .monoBinning = kRows,
        .subsampling = kRows,
        .merging = kMergesTriggered,
        .onCompactBoards = true,
        .lanes = kFourOrEightLanes,
        .lineScanEndsMirror = true,
        .plainIdentification = true,
    },
    {
        .number = 267,
        .monoId = 574,
        .design = Generation2,
        .code = {"VY188", "VY588"},
        .width = 4104,
        .height = 2174,
        .registers = kRegisters267,
        .color = kColor267,
        .formats = kFormats255,
        .clocks = kClocks267,
        .defaultClock = {.slow = 30, .slowHigh = 99, .gige = 99, .fast = 395, .fastHigh = 395},
        .highestClock = kHighest264,
        .minShutterLine = 8,
        .minTimerLine = 11,
        .monoBinning = kHalf,
        .subsampling = kRows,
        .tallestOnLargeGige = 7000,
        .lanes = kFourOrEightLanes,
        .outputWidthFactor = 1,
        .lineScanEndsMirror = true,
    },
    {
        .number = 304,
        .monoId = 580,
        .design = Generation2,
        .code = {"VY189", "VY589"},
        .width = 4104,
        .height = 3006,
        .registers = kRegisters267,
        .color = kColor304,
        .formats = kFormats253,
        .clocks = kClocks304,
        .defaultClock = {.slow = 30, .slowHigh = 99, .gige = 99, .fast = 197, .fastHigh = 395},
        .highestClock = kHighest264,
        .defaultRate = {.slow = 5, .gige = 7.68, .fast = 25},
        .minShutterLine = 8,
        .minTimerLine = 11,
        .monoBinning = kHalf,
        .subsampling = kRows,
        .tallestOnLargeGige = 7000,
        .lanes = kFourOrEightLanes,
        .outputWidthFactor = 1,
        .lineScanEndsMirror = true,
    },
    {
        .number = 273,
        .monoId = 582,
        .design = Generation2,
        .code = {"VY190", "VY590"},
        .width = 1448,
        .height = 1086,
        .registers = kRegisters273,
        .color = kColor273,
        .formats = kFormats273,
        .clocks = kClocks273,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 118, .fastHigh = 118},
        .highestClock = kHighest273,
        .longExposureClocks = {50},
        .minShutterLine = 14,
        .minTimerLine = 17,
        .areas = 4,
        .monoBinning = kHalf,
        .subsampling = kRows,
        .onCompactBoards = true,
        .lanes = kTwoToEightLanes,
        .blanking = {.oneArea = 42, .severalAreas = 42, .lineScan = 45},
        .outputWidthFactor = 1,
        .lineScanEndsMirror = true,
        .blackReferenceAlone = true,
    },
    {
        .number = 287,
        .monoId = 592,
        .design = Generation2,
        .code = {"VY191", "VY591"},
        .width = 720,
        .height = 540,
        .registers = kRegisters273,
        .color = kColor273,
        .formats = kFormats287,
        .clocks = kClocks287,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 118, .fastHigh = 118},
        .highestClock = kHighest273,
        .longExposureClocks = {50},
        .minShutterLine = 14,
        .minTimerLine = 17,
        .onCompactBoards = true,
        .lanes = kTwoToEightLanes,
        .blanking = {.oneArea = 42, .severalAreas = 42, .lineScan = 45},
        .outputWidthFactor = 2,
        .lineScanEndsMirror = true,
        .blackReferenceAlone = true,
    },
    {
        .number = 178,
        .monoId = 566,
        .design = Imx178,
        .code = {"VY192", "VY592"},
        .width = 3088,
        .height = 2076,
        .registers = kRegisters178,
        .color = kColor178,
        .formats = kFormats178,
        .clocks = kClocks178,
        .defaultClock = {.slow = 30, .slowHigh = 118, .gige = 118, .fast = 237, .fastHigh = 237},
        .highestClock = kHighest178,
        .longExposureClocks = {20, 80},
        .minShutterLine = 2,
        .minTimerLine = 11,
        .merging = kMerges178,
        .onCompactBoards = true,
    },
    {
        .number = 290,
        .monoId = 564,
        .design = Imx290,
        .code = {"VY193", "VY593"},
        .width = 1936,
        .height = 1096,
        .registers = kRegisters290,
        .color = kColor290,
        .formats = kFormats290,
        .clocks = kClocks290,
        .defaultClock = {.slow = 40, .slowHigh = 118, .gige = 118, .fast = 118, .fastHigh = 118},
        .highestClock = kHighest290,
        .longExposureClocks = {20, 80},
        .defaultRate = {.slow = 15, .gige = 25, .fast = 25},
        .minShutterLine = 2,
        .merging = kMergesTriggered,
        .onCompactBoards = true,
    },
};

// The sensor tells its number in nine bits, and one that tells another isn't opened.
static_assert(std::ranges::all_of(kModels, [](const Model& model) {
    return model.design != Generation2 || model.number < 512;
}));

}

const Model* FindModel(uint16_t sensorId)
{
    const auto model = std::ranges::find(kModels, sensorId & ~1, &Model::monoId);
    return model == std::end(kModels) ? nullptr : model;
}

void AddSensors(SensorTable& table)
{
    using enum LongExposureWait;
    constexpr uint16_t kWide = 4000; // sends merged images more slowly
    for (const Model& model : kModels) {
        const bool slowChange = model.design == Generation1;
        table.Add({model.monoId, uint16_t(model.monoId + 1)},
                  {
                      .family = SensorFamily::SonyImx,
                      .rowOrder = model.bandsTakeTurns ? RowOrder::TwoBands : RowOrder::FromAbove,
                      .merging = model.merging,
                      .boardReduction = {.limitsCountSensorPixels = true,
                                         .shrinksWidths = true,
                                         .subsamplesOnTop = model.design == Generation2,
                                         .binsAcrossColors = true},
                      .timeoutFactor = uint8_t(slowChange               ? 10
                                               : model.design == Imx178 ? 3
                                                                        : 1),
                      .longExposureWait = model.design == Imx290 ? TwiceUnderTrigger : AsUsual,
                      .startsRowsTogether = model.design == Imx178 || model.design == Imx290,
                      .hasLessTimeTogether = model.design == Imx178 || model.design == Imx290,
                      .onSimpleGigEBoards = model.onSimpleGigEBoards,
                      .mostMergedOnNewGigE = uint16_t(model.width > kWide ? 7000 : 8000),
                      .hasIoExtension = model.onCompactBoards,
                      .compactBoardStopsTwice = model.design == Imx178,
                      .boardCorrectsRawPixels = model.design != Generation1,
                  });
    }
}

}
