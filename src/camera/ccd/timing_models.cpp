// The timing of each CCD sensor that the T3 core drives.
#include "camera/ccd/sensor_ids.h"
#include "camera/ccd/timing_structure.h"

#include <algorithm>

namespace ccd {

namespace {

using Structure = CCcdTimingStructure;

// The data span has to fit the sensor's columns: in each model, dataEnd - dataStart is the third
// number of its columns, such as 1275 - 241 = 1034 for kIcx204. dataEnd may lie beyond length, as
// it does there with 1275 against 1270.
struct Line
{
    int32_t length, dataStart, dataEnd, dataDelay;
};

// Given by start and width, not by two positions: the transfer {45, 165} of kIcx204 runs from 45
// to 210. In each model the transfer has ended when the data starts, here at 241, and blanking
// covers the same span as the transfer; keep both in step when one is changed. LineTimingOf hands
// on the polarity of blanking and preBlanking only.
struct Pulse
{
    int32_t start, width, polarity = 0;
};

// Two positions, unlike Pulse with its width: {848, 901} spans 53.
struct Toggles
{
    int32_t first, second;
};

// One sensor in compact form, which CreateTimingStructure spreads over a CCcdTimingStructure.
// Values that are the same for all sensors aren't kept here but in the functions that convert the
// parts. What this layout can't express, such as a start that differs in a single region, is put
// in afterwards by the Adjust and Annotate functions. kModels has to name the members in the order
// of their declaration, as designated initializers demand.
struct Model
{
    // The key of the table. A colour sensor has no entry of its own: it's found through MonoId,
    // and what differs is changed after the conversion.
    uint16_t monoId;
    Structure::Columns columns;
    Structure::Lines lines;
    int32_t additionalRows;
    Line line;
    Pulse transfer, blanking, blackClamp, dummyClamp, preBlanking;
    Structure::SubstratePulse substrate;
    uint32_t cdsGain;
    // Handed on as it is. It has no say in which gates get toggles: kIcx445 has a mask of 0 and
    // yet toggles for its first four gates.
    uint32_t gateMask;
    std::array<Toggles, kSensorGates> gates;
    std::array<VBusMember, 6> vBus;
    std::array<VBusMember, 7> xvBus;
    // Addressed by position, from regions below and from the functions that adjust single sensors,
    // which use the fixed places 6 to 9 and 15. Moving an entry means changing all of these.
    std::array<VSeqDef, kSequences> sequences;
    // The vertical outputs. Polarity and start are the same in all regions, the sequences differ.
    int32_t outputs;
    // Lists that are too short are filled up with zeros: kIcx424 gives three polarities and three
    // starts, so its further outputs have 0 for both.
    int32_t polarities[kVerticalOutputs], starts[kVerticalOutputs];
    // Places in sequences, by region and then by output. Regions may share them: R5 and R6 of
    // kIcx204 both use 10 and 11. An output that is left out gets 0, which is a real sequence and
    // not a mark for "none".
    int8_t regions[kRegions][kVerticalOutputs];
};

// For sensors whose gates all toggle alike. Where the gates are listed one by one, as for kIcx692,
// those left out would get {0, 0} instead.
constexpr std::array<Toggles, kSensorGates> EveryGate(Toggles toggles)
{
    std::array<Toggles, kSensorGates> gates{};
    gates.fill(toggles);
    return gates;
}

// clang-format off
constexpr Model kModels[]{
    {
        .monoId = kIcx204,
        .columns = {29, 3, 1034, 40},
        .lines = {1, 7, 779, 2},
        .additionalRows = 8,
        .line = {1270, 241, 1275, 31},
        .transfer = {45, 165},
        .blanking = {45, 165, 0},
        .blackClamp = {8, 36},
        .dummyClamp = {209, 29},
        .preBlanking = {45, 165, 1},
        .substrate = {1, 105, 153, 0, 0},
        .cdsGain = 1,
        .gateMask = 0xFF,
        .gates = EveryGate({848, 901}),
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {1, 3}, {0, 0}, {0, 0}}},
        .xvBus = {{{2, 0}, {2, 0}, {0, 0}, {0, 0}, {0, 0}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1", 100, 200, 650, 1300}, {"R0 V2, V3", 80, 0, 0, 160},
                       {"R1 V1", 100, 0, 0, 200}, {"R1 V2,3", 80, 0, 0, 200},
                       {"R2 V1", 100, 0, 0, 200}, {"R2 V2,3", 80, 0, 0, 200},
                       {"R3 V1", 100, 0, 0, 200}, {"R3 V2,3", 80, 0, 0, 200},
                       {"R4 V1", 100, 0, 0, 200}, {"R4 V2,3", 80, 0, 0, 200},
                       {"R5,6,7 V1", 100, 0, 0, 200}, {"R5,6,7 V2,3", 80, 0, 0, 200},
                       {"R8 V1", 100, 0, 0, 200}, {"R8 V2,3", 80, 0, 0, 200},
                       {"R9 V1", 100, 0, 0, 200}, {"V9 V2,3", 80, 0, 0, 200}}},
        .outputs = 4,
        .polarities = {1, 0, 0, 1},
        .starts = {45, 85, 85, 105},
        .regions = {{0, 1, 1, 1}, {2, 3, 3, 3}, {4, 5, 5, 5}, {6, 7, 7, 7}, {8, 9, 9, 9},
                    {10, 11, 11, 11}, {10, 11, 11, 11}, {12, 13, 13, 13}, {14, 15, 15, 15}},
    },
    {
        .monoId = kIcx424,
        .columns = {16, 2, 659, 31},
        .lines = {5, 8, 494, 2},
        .additionalRows = 24,
        .line = {780, 126, 785, 31},
        .transfer = {35, 72},
        .blanking = {35, 72, 0},
        .blackClamp = {7, 26},
        .dummyClamp = {107, 16},
        .preBlanking = {35, 72, 1},
        .substrate = {1, 72, 95, 1, 0},
        .cdsGain = 1,
        .gateMask = 0xFF,
        .gates = EveryGate({520, 582}),
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {0, 0}, {0, 0}, {0, 0}}},
        .xvBus = {{{2, 1}, {2, 1}, {0, 0}, {0, 0}, {0, 0}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1, V2", 36, 0, 0, 72}, {"R0 V3", 608, 0, 0, 1216},
                       {"R1 V 1..3", 36, 0, 0, 72}, {"R2 V 1..3", 36, 0, 0, 72},
                       {"R3", 36, 0, 0, 72}, {"R3", 36, 0, 0, 72},
                       {"", 36, 0, 0, 72}, {"R0", 36, 0, 0, 72},
                       {"R0", 36, 0, 0, 72}, {"R0", 36, 0, 0, 72},
                       {"R1", 36, 0, 0, 72}, {"R1", 36, 0, 0, 72},
                       {"", 36, 0, 0, 72}, {"", 36, 0, 0, 72},
                       {"", 36, 0, 0, 72}, {"", 36, 0, 0, 72}}},
        .outputs = 3,
        .polarities = {1, 0, 1},
        .starts = {36, 48, 60},
        .regions = {{0, 0, 1}, {2, 2, 2}, {3, 3, 3}, {4, 4, 4}, {5, 5, 5},
                    {6, 6, 6}, {7, 7, 7}, {8, 8, 8}, {9, 9, 9}},
    },
    {
        .monoId = kIcx267,
        .columns = {20, 2, 1392, 40},
        .lines = {3, 8, 1040, 2},
        .additionalRows = 9,
        .line = {1790, 414, 1806, 31},
        .transfer = {56, 336},
        .blanking = {56, 336, 0},
        .blackClamp = {22, 30},
        .dummyClamp = {392, 20},
        .preBlanking = {56, 336, 1},
        .substrate = {1, 105, 153, 1, 1},
        .cdsGain = 1,
        .gateMask = 0xFF,
        .gates = EveryGate({800, 900}),
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {1, 3}, {0, 0}, {0, 0}}},
        .xvBus = {{{2, 0}, {2, 0}, {0, 0}, {0, 0}, {0, 1}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1", 168, 336, 728, 728}, {"R0 V2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"R V1,2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"R V1,2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"R V1,2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"R V1,2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"R V1,2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"R V1,2,3,4", 168, 0, 0, 336},
                       {"R V1,2,3,4", 168, 0, 0, 336}, {"V5, 6", 168, 0, 0, 336}}},
        .outputs = 4,
        .polarities = {1, 0, 0, 1},
        .starts = {56, 112, 112, 168},
        .regions = {{0, 1, 1, 1}, {2, 2, 2, 2}, {3, 3, 3, 3}, {4, 4, 4, 4}, {5, 5, 5, 5},
                    {6, 6, 6, 6}, {7, 7, 7, 7}, {8, 8, 8, 8}, {9, 9, 9, 9}},
    },
    {
        .monoId = kIcx414,
        .columns = {16, 2, 659, 31},
        .lines = {5, 8, 494, 2},
        .additionalRows = 24,
        .line = {780, 126, 785, 31},
        .transfer = {35, 72},
        .blanking = {35, 72, 0},
        .blackClamp = {9, 23},
        .dummyClamp = {107, 123},
        .preBlanking = {35, 72, 1},
        .substrate = {1, 72, 95, 1, 0},
        .cdsGain = 1,
        .gateMask = 0xFF,
        .gates = EveryGate({520, 582}),
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {0, 0}, {0, 0}, {0, 0}}},
        .xvBus = {{{2, 1}, {2, 1}, {0, 0}, {0, 0}, {0, 0}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1, V2", 36, 0, 0, 72}, {"R0 V3", 608, 0, 0, 1216},
                       {"R1 V 1..3", 36, 0, 0, 72}, {"R2 V 1..3", 36, 0, 0, 72},
                       {"R3", 36, 0, 0, 72}, {"R3", 36, 0, 0, 72},
                       {"", 36, 0, 0, 72}, {"R0", 36, 0, 0, 72},
                       {"R0", 36, 0, 0, 72}, {"R0", 36, 0, 0, 72},
                       {"R1", 36, 0, 0, 72}, {"R1", 36, 0, 0, 72},
                       {"", 36, 0, 0, 72}, {"", 36, 0, 0, 72},
                       {"", 36, 0, 0, 72}, {"", 36, 0, 0, 72}}},
        .outputs = 6,
        .polarities = {1, 0, 1, 0, 1, 1},
        .starts = {36, 48, 60, 0, 0, 0},
        .regions = {{0, 0, 1, 0, 0, 0}, {2, 2, 2, 2, 2, 2}, {3, 3, 3, 3, 3, 3},
                    {4, 4, 4, 4, 4, 4}, {5, 5, 5, 5, 5, 5}, {6, 6, 6, 6, 6, 6},
                    {7, 7, 7, 7, 7, 7}, {8, 8, 8, 8, 8, 8}, {9, 9, 9, 9, 9, 9}},
    },
    {
        .monoId = kIcx415,
        .columns = {19, 3, 782, 38},
        .lines = {5, 8, 582, 2},
        .additionalRows = 24,
        .line = {944, 167, 949, 31},
        .transfer = {42, 102},
        .blanking = {42, 102, 0},
        .blackClamp = {8, 30},
        .dummyClamp = {144, 19},
        .preBlanking = {42, 102, 1},
        .substrate = {1, 99, 122, 0, 0},
        .cdsGain = 1,
        .gateMask = 0xFF,
        .gates = EveryGate({669, 743}),
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {0, 0}, {0, 0}, {0, 0}}},
        .xvBus = {{{2, 0}, {2, 0}, {0, 0}, {0, 0}, {0, 0}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1, V2", 48, 0, 0, 96}, {"R0 V3", 742, 0, 0, 1484},
                       {"R1 V 1..3", 48, 0, 0, 96}, {"R2 V 1..3", 48, 0, 0, 96},
                       {"R3", 48, 0, 0, 96}, {"R3", 48, 0, 0, 96},
                       {"", 48, 0, 0, 96}, {"R0", 48, 0, 0, 96},
                       {"R0", 48, 0, 0, 96}, {"R0", 48, 0, 0, 96},
                       {"R1", 48, 0, 0, 96}, {"R1", 48, 0, 0, 96},
                       {"", 48, 0, 0, 96}, {"", 48, 0, 0, 96},
                       {"", 48, 0, 0, 96}, {"", 48, 0, 0, 96}}},
        .outputs = 3,
        .polarities = {1, 0, 1},
        .starts = {42, 58, 74},
        .regions = {{0, 0, 1}, {2, 2, 2}, {3, 3, 3}, {4, 4, 4}, {5, 5, 5},
                    {6, 6, 6}, {7, 7, 7}, {8, 8, 8}, {9, 9, 9}},
    },
    {
        .monoId = kIcx274,
        .columns = {28, 12, 1628, 48},
        .lines = {1, 10, 1236, 2},
        .additionalRows = 38,
        .line = {1920, 296, 1924, 31},
        .transfer = {52, 204},
        .blanking = {52, 204, 1},
        .blackClamp = {17, 32},
        .dummyClamp = {256, 28},
        .preBlanking = {52, 204, 1},
        .substrate = {1, 187, 247, 0, 0},
        .cdsGain = 1,
        .gateMask = 0xFF,
        .gates = EveryGate({1152, 1302}),
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {1, 3}, {0, 0}, {2, 0}}},
        .xvBus = {{{2, 1}, {2, 2}, {2, 3}, {2, 4}, {2, 5}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1", 54, 156, 0, 156}, {"R0 V2", 54, 0, 0, 144},
                       {"R0 V3", 90, 144, 0, 144}, {"R0 V4", 90, 0, 0, 144},
                       {"R1 V1,2", 54, 0, 0, 144}, {"R1 V3,4", 90, 0, 0, 144},
                       {"R2 V1,2", 54, 0, 0, 144}, {"R2 V3,4", 90, 0, 0, 144},
                       {"R3 V1,2", 54, 0, 0, 144}, {"R3 V3,4", 90, 0, 0, 144},
                       {"R4 V1,2", 54, 0, 0, 144}, {"R4 V3,4", 90, 0, 0, 144},
                       {"R5 V1,2", 54, 0, 0, 144}, {"R5 V3,4", 90, 0, 0, 144},
                       {"R6 V1,2", 54, 0, 0, 144}, {"R6 V3,4", 90, 0, 0, 144}}},
        .outputs = 4,
        .polarities = {0, 0, 1, 1},
        .starts = {70, 106, 52, 88},
        .regions = {{0, 1, 2, 3}, {4, 4, 5, 5}, {6, 6, 7, 7}, {8, 8, 9, 9}, {10, 10, 11, 11},
                    {12, 12, 13, 13}, {10, 10, 11, 11}, {12, 12, 13, 13}, {14, 14, 15, 15}},
    },
    {
        .monoId = kIcx692,
        .columns = {4, 12, 1296, 40},
        .lines = {2, 8, 736, 2},
        .additionalRows = 20,
        .line = {1600, 304, 1600, 31},
        .transfer = {40, 248},
        .blanking = {40, 248, 1},
        .blackClamp = {10, 20},
        .dummyClamp = {288, 4},
        .preBlanking = {40, 248, 1},
        .substrate = {1, 53, 99, 0, 0},
        .cdsGain = 1,
        .gateMask = 0xC,
        .gates = {{{1164, 1314}, {1164, 1314}, {1356, 1448}, {1372, 1464},
                   {1164, 1314}, {1164, 1314}, {1164, 1314}, {1164, 1314}}},
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {1, 3}, {0, 0}, {0, 0}}},
        .xvBus = {{{2, 0}, {2, 0}, {0, 0}, {0, 0}, {0, 0}, {3, 0}, {0, 0}}},
        .sequences = {{{"R0 V1", 1310, 0, 0, 8191}, {"R0 V2", 1480, 0, 0, 8191},
                       {"R0 V3", 90, 0, 0, 8191}, {"R0 V4", 1424, 0, 0, 8191},
                       {"R1 V1,2", 146, 0, 0, 224}, {"R1 V3,4", 90, 0, 0, 224},
                       {"R2 V1,2", 146, 0, 0, 224}, {"R2 V3,4", 90, 0, 0, 224},
                       {"R3 V1,2", 146, 0, 0, 224}, {"R3 V3,4", 90, 0, 0, 224},
                       {"R4 V1,2", 146, 0, 0, 224}, {"R4 V3,4", 90, 0, 0, 224},
                       {"R5 V1,2", 146, 0, 0, 224}, {"R5 V3,4", 90, 0, 0, 224},
                       {"R6 V1,2", 146, 0, 0, 224}, {"R6 V3,4", 90, 0, 0, 224}}},
        .outputs = 4,
        .polarities = {1, 1, 0, 0},
        .starts = {100, 156, 122, 190},
        .regions = {{0, 1, 2, 3}, {4, 4, 5, 5}, {6, 6, 7, 7}, {8, 8, 9, 9}, {10, 10, 11, 11},
                    {12, 12, 13, 13}, {10, 10, 11, 11}, {12, 12, 13, 13}, {14, 14, 15, 15}},
    },
    {
        .monoId = kIcx445,
        .columns = {4, 12, 1296, 40},
        .lines = {2, 8, 966, 2},
        .additionalRows = 16,
        .line = {1650, 362, 1658, 31},
        .transfer = {48, 298},
        .blanking = {48, 298, 1},
        .blackClamp = {352, 8},
        .dummyClamp = {346, 4},
        .preBlanking = {44, 298, 1},
        .substrate = {1, 51, 93, 1, 0},
        .cdsGain = 2,
        .gateMask = 0x0,
        .gates = {{{488, 550}, {457, 519}, {505, 567}, {474, 536},
                   {0, 0}, {0, 0}, {0, 0}, {0, 0}}},
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {1, 3}, {1, 4}, {1, 5}}},
        .xvBus = {{{0, 0}, {0, 0}, {3, 0}, {2, 0}, {2, 1}, {2, 2}, {2, 3}}},
        .sequences = {{{"R2", 90, 0, 0, 180}, {"R2", 54, 0, 0, 180},
                       {"R7", 90, 0, 0, 180}, {"R7", 54, 0, 0, 180},
                       {"R3", 90, 0, 0, 180}, {"R3", 54, 0, 0, 180},
                       {"", 0, 0, 0, 0}, {"R0 disable", 0, 0, 0, 0},
                       {"R0", 175, 0, 0, 350}, {"R0", 139, 0, 0, 278},
                       {"R1", 90, 0, 0, 180}, {"R1", 54, 0, 0, 180},
                       {"", 0, 0, 0, 0}, {"", 0, 0, 0, 0},
                       {"", 0, 0, 0, 0}, {"", 0, 0, 0, 0}}},
        .outputs = 6,
        .polarities = {0, 1, 1, 0, 1, 1},
        .starts = {150, 96, 168, 114, 132, 132},
        .regions = {{9, 7, 7, 7, 8, 8}, {11, 10, 10, 11, 10, 10}, {1, 0, 0, 1, 0, 0},
                    {5, 4, 4, 5, 4, 4}, {1, 0, 0, 1, 0, 0}, {1, 0, 0, 1, 0, 0},
                    {1, 0, 0, 1, 0, 0}, {3, 2, 2, 3, 2, 2}, {1, 0, 0, 1, 0, 0}},
    },
    {
        .monoId = kIcx655,
        .columns = {1, 40, 2456, 40},
        .lines = {1, 8, 2058, 2},
        .additionalRows = 4,
        .line = {3192, 615, 3071, 71},
        .transfer = {0, 615},
        .blanking = {0, 615, 1},
        .blackClamp = {616, 40},
        .dummyClamp = {615, 1},
        .preBlanking = {0, 600, 0},
        .substrate = {1, 1, 82, 0, 0},
        .cdsGain = 2,
        .gateMask = 0x63,
        .gates = {{{1100, 1600}, {1100, 1600}, {1126, 1626}, {1126, 1626},
                   {0, 0}, {0, 0}, {0, 0}, {0, 0}}},
        .vBus = {{{1, 0}, {1, 1}, {1, 2}, {1, 3}, {2, 0}, {2, 1}}},
        .xvBus = {{{0, 0}, {0, 0}, {0, 0}, {2, 2}, {2, 3}, {3, 0}, {0, 0}}},
        .sequences = {{{"R2 Normal V1, V2", 375, 0, 0, 600}, {"R2 Normal V3, V4", 225, 0, 0, 600},
                       {"R1 Schnell V1, V2", 375, 0, 0, 600}, {"R1 Schnell V3, V4", 225, 0, 0, 600},
                       {"R3 Schnell V1, V2", 375, 0, 0, 600}, {"R3 Schnell V3, V4", 225, 0, 0, 600},
                       {"V1 sg line", 375, 617, 992, 8191}, {"V2 sg line", 375, 617, 1617, 8191},
                       {"V3 sg line", 225, 617, 842, 8191}, {"V4 sg line", 225, 617, 1467, 8191},
                       {"R0", 139, 0, 0, 278}, {"S11 R7 V1, V2", 375, 0, 0, 600},
                       {"S12 R7 V3, V4", 225, 0, 0, 600}, {"", 0, 0, 0, 0},
                       {"", 0, 0, 0, 0}, {"", 0, 0, 0, 0}}},
        .outputs = 4,
        .polarities = {1, 0, 1, 0},
        .starts = {84, 159, 234, 309},
        .regions = {{6, 8, 7, 9}, {2, 3, 2, 3}, {0, 1, 0, 1}, {4, 5, 4, 5}, {0, 1, 0, 1},
                    {0, 1, 0, 1}, {0, 1, 0, 1}, {11, 12, 11, 12}, {0, 1, 0, 1}},
    },
};
// clang-format on

Structure::LineTiming LineTimingOf(const Model& model)
{
    // The rise at 100, the pipeline delay of 12 and the extra of 1 hold for all sensors and so
    // have no place in Model. The polarities of the two clamps aren't named, which leaves them at
    // the defaults of LineTiming. For some colour sensors a clamp width from here is replaced
    // later.
    return {
        .s32HdLen = model.line.length,
        .s32HdRise = 100,
        .s32HdStart = model.line.dataStart,
        .s32HdEnd = model.line.dataEnd,
        .s32PipelineDelay = 12,
        .s32DataDelay = model.line.dataDelay,
        .s32VtpOffset = model.transfer.start,
        .s32VtpWidth = model.transfer.width,
        .s32HblkPol = model.blanking.polarity,
        .s32HblkStart = model.blanking.start,
        .s32HblkWidth = model.blanking.width,
        .s32ClpObStart = model.blackClamp.start,
        .s32ClpObWidth = model.blackClamp.width,
        .s32ClpDmStart = model.dummyClamp.start,
        .s32ClpDmWidth = model.dummyClamp.width,
        .s32PblkPol = model.preBlanking.polarity,
        .s32PblkStart = model.preBlanking.start,
        .s32PblkWidth = model.preBlanking.width,
        .s32HorExtra = 1,
    };
}

// Every gate gets its toggles and the polarity 1, whether or not the mask has a bit for it.
Structure::SensorGates GatesOf(const Model& model)
{
    Structure::SensorGates gates{model.gateMask};
    for (uint32_t i = 0; i < kSensorGates; ++i)
        gates.def[i] = {"", 1, model.gates[i].first, model.gates[i].second};
    return gates;
}

// Stores each sequence twice: in def with its comment and seven values, in def_v2 with just the
// three toggles and the length. "R0 V1" of kIcx204 becomes 0, 0, 100, 200, 650, 1300, 1 in the one
// and 100, 200, 650, 1300 in the other. The functions for single sensors later change def alone,
// so the two forms don't always agree.
Structure::Sequences SequencesOf(const Model& model)
{
    // All places count as in use, even blank ones such as 12 to 15 of kIcx445.
    Structure::Sequences sequences{"", kSequences};
    for (uint32_t i = 0; i < kSequences; ++i) {
        // The names are bound by position, so they depend on the order of the members in VSeqDef.
        const auto& [comment, first, second, third, length] = model.sequences[i];
        // The toggles land at places 2 to 4 and the length at 5, followed by a 1 that is the same
        // for every sequence. AnnotateIcx655 counts on these places.
        sequences.def[i] = {comment, {0, 0, first, second, third, length, 1}};
        sequences.def_v2[i] = {"", first, second, third, length};
    }
    return sequences;
}

// Repeats the one polarity and start of each output in every region and adds the region's own
// sequence. Output 1 of kIcx204 has polarity 0 and start 85 throughout, but sequence 1 in R0 and 3
// in R1.
std::array<Structure::Region, kRegions> RegionsOf(const Model& model)
{
    // The loop takes a name for each region, so there must be at least kRegions of them.
    static constexpr std::string_view kNames[]{"R0", "R1", "R2", "R3", "R4", "R5", "R6", "R7", "R8"};
    std::array<Structure::Region, kRegions> regions;
    for (uint32_t region = 0; region < kRegions; ++region) {
        regions[region] = {kNames[region], model.outputs};
        // Runs over all outputs, not just the number in model.outputs; the rest carry the zeros
        // that filled up the model's lists.
        for (uint32_t v = 0; v < kVerticalOutputs; ++v)
            regions[region].def[v] = {"", model.regions[region][v], model.polarities[v], model.starts[v]};
    }
    return regions;
}

// Needs the finished structure, for it overwrites what the conversion has put in.
void AdjustIcx267(Structure& timing, bool color)
{
    // Blanks "V5, 6" for the monochrome and the colour sensor alike. No region of this sensor
    // points to place 15, and def_v2 keeps the numbers 168, 0, 0, 336.
    timing.m_Sequence.def[15].values = {};
    // The colour sensor has a narrower black clamp, 10 instead of 30, and a later substrate pulse,
    // from 244 to 366 instead of 105 to 153.
    if (color) {
        timing.m_timing_hor.s32ClpObWidth = 10;
        timing.m_sub.s32SubTog1 = 244;
        timing.m_sub.s32SubTog2 = 366;
    }
}

// The exception to the rule that an output starts at the same position in all regions: R0 gets
// starts of its own, and the regions after it keep those of the model.
void AdjustIcx445(Structure& timing)
{
    // Outputs 1 to 3 can start at 0 because R0 gives them sequence 7, "R0 disable", whose toggles
    // and length are all 0. Output 0 moves from 150 to 281, outputs 4 and 5 from 132 to 263.
    constexpr int32_t kFirstLineStarts[kVerticalOutputs]{281, 0, 0, 0, 263, 263};
    for (uint32_t v = 0; v < kVerticalOutputs; ++v)
        timing.m_V[0].def[v].s32Start = kFirstLineStarts[v];
    // The model's numbers for this place are 0 already, so what this removes is the 1 that
    // SequencesOf puts at the end.
    timing.m_Sequence.def[6].values = {};
}

// Changes the annotated sequences and the comments of the outputs. The toggles, the starts and all
// of def_v2 stay as converted.
void AnnotateIcx655(Structure& timing)
{
    // These have to match the order in which SequencesOf fills the values.
    constexpr size_t kLength = 5, kLast = 6; // among the annotated values
    // Places 6 to 9 are the "sg line" sequences, which R0 uses. Their length of 8191 becomes 0 in
    // def, while def_v2 still has 8191.
    for (uint32_t sequence = 6; sequence <= 9; ++sequence)
        timing.m_Sequence.def[sequence].values[kLength] = 0;
    timing.m_Sequence.def[6].values[kLast] = 0;

    // V3 comes before V2 because the outputs are in that order: in R0, output 1 uses sequence 8,
    // "V3 sg line", and output 2 uses sequence 7, "V2 sg line". The sum 1 + 81 + 2 is 84, the
    // start of output 0 in the model, so the text has to change along with that number.
    static constexpr std::string_view kFirstRegions[2][4]{
        {"V1 Start = 1 + 81 + 2", "V3", "V2", ""},
        {"V1", "V3", "V2", "V4"},
    };
    for (uint32_t region = 0; region < 2; ++region)
        for (uint32_t v = 0; v < 4; ++v)
            timing.m_V[region].def[v].comment = kFirstRegions[region][v];
    // Output 0 starts at 84 in these regions too, hence the same sum; their other outputs keep an
    // empty comment.
    for (uint32_t region = 2; region < kRegions; ++region)
        timing.m_V[region].def[0].comment = "Start = 1 + 81 + 2";
}

}

// Finds the model, converts it part by part and then applies what is special to single sensors. An
// id without a model isn't reported as an error: the caller gets a default-constructed structure
// and has to recognise that itself.
CCcdTimingStructure CreateTimingStructure(uint16_t sensorId)
{
    const Model* model = std::ranges::find(kModels, MonoId(sensorId), &Model::monoId);
    if (model == std::end(kModels))
        return {};
    // The structure keeps the id that was asked for, not the one of the model, so a colour sensor
    // stays recognisable. Members that aren't named, such as the clamp positions in m_timing_ver,
    // keep their defaults.
    Structure timing{
        .m_u16SensorId = sensorId,
        .m_structure_hor = model->columns,
        .m_structure_ver = model->lines,
        .m_timing_hor = LineTimingOf(*model),
        .m_timing_ver = {.s32AdditionalRows = model->additionalRows},
        .m_sub = model->substrate,
        .m_sg = GatesOf(*model),
        .m_Sequence = SequencesOf(*model),
        .m_V = RegionsOf(*model),
        .m_Afe = {model->cdsGain},
        .m_OutputSelection = {{"", model->vBus}, {"", model->xvBus}},
    };

    // The model was found by the monochrome id, so a different id here means the colour sensor.
    const bool color = sensorId != model->monoId;
    // 123 instead of 16, the width that kIcx414 has in its model.
    if (model->monoId == kIcx424 && color)
        timing.m_timing_hor.s32ClpDmWidth = 123;
    // From here on finished parts are overwritten, so these steps can't move ahead of the
    // conversion.
    if (model->monoId == kIcx267)
        AdjustIcx267(timing, color);
    if (model->monoId == kIcx445)
        AdjustIcx445(timing);
    if (model->monoId == kIcx655)
        AnnotateIcx655(timing);
    return timing;
}

}
