// The timing of the CCD sensors, and what the T3 core is told of it.
#include "camera/ccd/sensor_ids.h"
#include "camera/ccd/t3/factory.h"
#include "camera/ccd/t3/register_map_text.h"
#include "camera/ccd/timing_source_writer.h"
#include "camera/tb3/pixel_format.h"
#include "platform/system.h"
#include "recording_driver.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>

namespace {

using namespace ccd;
using Mode = CT3Entity::Mode;

// The stream is handed over in hexadecimal mode, while the expected lines hold decimal numbers
// such as 3192. The writer therefore has to choose the base for itself.
std::vector<std::string> SourceLines(const CCcdTimingStructure& timing)
{
    std::stringstream text;
    WriteTimingStructureSource(text << std::hex, timing);
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);)
        lines.push_back(line);
    return lines;
}

TEST(CcdTimingSource, IsAClassThatAssignsEveryMember)
{
    const auto lines = SourceLines(CreateTimingStructure(kIcx655));
    // The terms follow the blocks of the text and add up to 178 lines: first the five up to the
    // opening brace of the constructor, then the sensor ID, and at the end the two closing braces.
    ASSERT_EQ(lines.size(), 5 + 1 + 4 + 4 + 20 + 7 + 4 + 9 + 34 + 9 * 8 + 1 + 7 + 8 + 2u);
    EXPECT_EQ(std::vector(lines.begin(), lines.begin() + 7),
              (std::vector<std::string>{"class CCcdTS_0x9c: public CCcdTimingStructure", "{",
                                        "public:", "CCcdTS_0x9c()", "{", "    m_u16SensorId = 0x9c;",
                                        "    m_structure_hor.s32DummyLeft = 1;"}));
    auto next = lines.begin();
    // Each search starts where the last one ended, so the lines have to come in this order, though
    // others may lie between them.
    for (const char* line : {
             "    m_timing_hor.s32HdLen = 3192;",
             "    m_sub.s32SubTog2 = 82;",
             "    m_sg.u32Mask = 99;",
             R"(    m_sg.def[2] = SG_SEQUENCE_DEF("", 1, 1126, 1626);)",
             "    m_Sequence.s32nInUse = 16;",
             R"(    m_Sequence.def[6] = V_SEQUENCE_DEF("V1 sg line", 0, 0, 375, 617, 992, 0, 0);)",
             R"(    m_Sequence.def_v2[6] = VSEQ_DEF("", 375, 617, 992, 8191);)",
             R"(    m_V[0].def[0] = V_DEF("V1 Start = 1 + 81 + 2", 6, 1, 84);)",
             R"(    m_V[8].comment = "R8";)",
             "    m_Afe.u32CdsGain = 2;",
             "    m_OutputSelection.VBus.bus6 = X_VBUS_MEMBER(2,1);",
             "    m_OutputSelection.XVBus.bus7 = X_VBUS_MEMBER(0,0);",
             "}",
             "};",
         }) {
        next = std::find(next, lines.end(), line);
        ASSERT_NE(next, lines.end()) << line;
    }
    EXPECT_EQ(SourceLines(CreateTimingStructure(0x186)), SourceLines({})) << "no such sensor";
}

TEST(CcdTimingSource, OfColorSensorsDiffersOnlyWhereItMust)
{
    const std::map<uint16_t, std::vector<std::string>> differences{
        {kIcx204, {}},
        {kIcx424, {"    m_timing_hor.s32ClpDmWidth = 123;"}},
        {kIcx267,
         {"    m_timing_hor.s32ClpObWidth = 10;", "    m_sub.s32SubTog1 = 244;",
          "    m_sub.s32SubTog2 = 366;"}},
    };
    // The color sensor has the ID after that of its mono sensor.
    for (const auto& [id, expected] : differences) {
        const auto mono = SourceLines(CreateTimingStructure(id)),
                   color = SourceLines(CreateTimingStructure(id + 1));
        std::vector<std::string> found;
        // The first six lines hold the class name and the sensor ID, which differ in any case. The
        // comparison by position relies on both texts having the same number of lines.
        for (size_t n = 6; n < mono.size(); ++n)
            if (mono[n] != color[n])
                found.push_back(color[n]);
        EXPECT_EQ(found, expected) << id;
    }
}

TEST(RegionTransformation, TurnsLinesIntoRows)
{
    // Ten lines in groups of three make three groups and leave one line over: 10 = 3 * 3 + 1.
    EXPECT_EQ(CTfIntScaling{3}.Transform(10), (RowLayout{3, 3, 1}));
    const CTfPacking packing{50, 100, 1000};
    EXPECT_EQ(packing.Transform(10), (RowLayout{3, 10, 0}));
    EXPECT_EQ(packing.Transform(9).rows, 2u);
    // No lines at all take as many rows as nine do, so the count does not start at zero.
    EXPECT_EQ(packing.Transform(0).rows, 2u);
    EXPECT_EQ(Guarded([] { CTfPacking{50, 100, 16}.Transform(1); }), kFailure);
}

// A core that does at once what it is asked.
struct T3 : testing::Test
{
    using Writes = std::vector<std::pair<uint32_t, uint32_t>>;

    // Plays the driver for the first entry of a register list. Writes go into memory and, in their
    // order, into writes. Reads come from memory, where a register that was never written is 0,
    // except for the status registers, which are worked out from the mode.
    NtStatus Answer(std::span<uint8_t> buffer)
    {
        auto& list = *reinterpret_cast<RegisterListRequest*>(buffer.data());
        const uint32_t address = list.entries[0].address, mode = memory[t3::TCMODE];
        // The refusal comes before anything is stored, so a refused write leaves no trace in
        // memory or writes.
        if (address == refused)
            return 0xC00000E9;
        if (list.direction == 1) {
            memory[address] = list.entries[0].value;
            writes.emplace_back(address, memory[address]);
        } else if (address == t3::TCSTATUS)
            list.entries[0].value = status | (mode & 0x100 ? 0x10 : 0) | (mode & 0x40 ? endsFrames : 0);
        else
            list.entries[0].value = address == t3::TCSTATUS2 ? memory[t3::TCMODE2] & 1 : memory[address];
        return 0;
    }

    // Gives 0 or the error code. When building fails, the assignment does not happen and core
    // stays what it was.
    int Build(const CCcdTimingStructure& timing, uint32_t boardFamily = 0x40)
    {
        return Guarded([&] { core = CT3Factory::Build(timing, boardFamily, device.base.spi); });
    }

    CT3Field& StartIcx204()
    {
        // ASSERT_EQ cannot be used here, as it needs a function that returns nothing.
        EXPECT_EQ(Build(CreateTimingStructure(kIcx204)), 0);
        core->GetField().InitFromConfig({.left = 6, .right = 4, .top = 6, .bottom = 5}, 10, 10.0);
        return core->GetField();
    }

    // Takes the bits from highest down to lowest, both included. For 12 and 0 the mask is (2 <<
    // 12) - 1 = 8191. Starting from 2 and not from 1 << 32 keeps the shift valid even for all 32
    // bits.
    uint32_t Bits(uint32_t number, int highest, int lowest)
    {
        return memory[number] >> lowest & ((2u << (highest - lowest)) - 1);
    }
    using Pair = std::pair<uint32_t, uint32_t>;
    // Many registers hold two positions of 13 bits each, the first one in the low bits.
    Pair Positions(uint32_t number) { return {Bits(number, 12, 0), Bits(number, 25, 13)}; }
    // Rows before the pulses, rows with a pulse, and rows that expose after them. For the ICX204
    // they add up to one less than the lines of the frame: 1 + 746 + 38 = 785 of 786.
    std::array<uint32_t, 3> Counters() { return {memory[0x451], memory[0x452], memory[0x453]}; }

    std::map<uint32_t, uint32_t> memory;
    Writes writes;
    // No register has the address ~0u, so by default none is refused.
    uint32_t status = 0, endsFrames = 0x200040, refused = ~0u;
    RecordedDevice device{[this](uint32_t code, std::span<uint8_t> buffer) {
        return code == request::RegisterList ? Answer(buffer) : 0;
    }};
    // Declared after the device, so that it is destroyed before the device it was built on.
    std::unique_ptr<CT3Entity> core;
    const platform::TimeLapse noWaiting;
};

TEST_F(T3, IsResetProgrammedAndStarted)
{
    ASSERT_EQ(Build(CreateTimingStructure(kIcx204)), 0);
    // The reset has to come before everything else that is written.
    EXPECT_EQ(Writes(writes.begin(), writes.begin() + 3), (Writes{{0x010, 1}, {0x001, 8}, {0x000, 0x1F}}));
    // The outputs are switched on near the end, and the mode that lets the core run is the very
    // last write.
    EXPECT_EQ(Writes(writes.end() - 5, writes.end()),
              (Writes{{0x041, 0x221}, {0x040, 2}, {0x041, 0x221}, {0x011, 1}, {0xC01, 0x400}}));
    const auto two = [](uint32_t low, uint32_t high) { return low | high << 13; };
    // The values are put together from their fields. A line length is stored less two, so the 1270
    // ticks of a line appear as 1268. The registers of a region start at 0x400 plus 8 times its
    // number.
    const Writes expected{
        {0x004, 1},
        {0x031, 0x12000},
        {0x033, 0x10D00},
        {0x034, 0xF},
        {0x035, 0x555555},
        {0x036, 56 | 28 << 6 | 16 << 12},
        {0x400, 1268 | 2 << 13 | 0 << 15 | 1 << 19 | 1 << 23}, // region 0
        {0x409, 3 | 57 << 12 | 1 << 25},                       // region 1
        {0x40A, two(97, 97) | 1 << 26},
        {0x40B, 117},
        {0x450, 5},
        {0x454, 1578},
        {0x458, two(105, 153) | 1 << 26},
        {0x460, two(848, 901) | 1 << 26},
        {0x480, two(100, 200)},
        {0x481, two(650, 1300)},
        {0x900, two(45, 210)},
        {0x982, two(8191, 8191)},
        {0x989, 1 << 13 | 1 << 22},
        {0x90D, two(8, 44)},
        {0x90F, two(45, 239)},
        {0xA06, 21 | 22 << 5 | 23 << 10 | 24 << 15},
        {0xA8C, 0x1FF},
        {0xA8F, 8191},
        {0xC04, 1 | 5 << 5 | 9 << 10 | 13 << 15},
        {0xC06, 2 | 2 << 5},
        {0xC07, 3},
    };
    // Memory holds the last value of each register, so the order of the writes does not matter
    // here.
    for (const auto& [number, value] : expected)
        EXPECT_EQ(memory[number], value) << std::hex << number;
}

TEST_F(T3, EndsTheExposureWithTheLastGate)
{
    ASSERT_EQ(Build(CreateTimingStructure(kIcx655), 0x80), 0);
    // The field names the gate whose end counts: number 2, which in the timing of this sensor
    // lasts from 1126 to 1626. That end is the shortest exposure.
    EXPECT_EQ(Bits(0x450, 6, 4), 2u);
    EXPECT_EQ(core->GetField().GetMinExposureTicks(), 1626);

    CCcdTimingStructure timing = CreateTimingStructure(kIcx204);
    // Without these outputs no gate is in use. The core can still be built, but the question for
    // the shortest exposure has no answer.
    timing.m_OutputSelection.XVBus = {};
    ASSERT_EQ(Build(timing), 0);
    EXPECT_EQ(Guarded([&] { core->GetField().GetMinExposureTicks(); }), kFailure) << "there is none";
}

TEST_F(T3, IsNotBuiltFromWhatCannotWork)
{
    const CCcdTimingStructure good = CreateTimingStructure(kIcx204);
    EXPECT_EQ(Build(good, 0x60), kNotSupportedByCamera);
    status = 8;
    EXPECT_EQ(Build(good), kFailure) << "it never ends its start-up";
    // Neither the wrong board nor the endless start-up may lead to a single write.
    EXPECT_TRUE(writes.empty());
    status = 0;

    CCcdTimingStructure timing = good;
    timing.m_Sequence.def_v2[3].s32Len = 79;
    EXPECT_EQ(Build(timing), kInvalidParameter);
    timing = good;
    timing.m_OutputSelection.XVBus.bus[0].u32SigNo = 8;
    EXPECT_EQ(Build(timing), kInvalidParameter);
    refused = t3::MISC_011;
    EXPECT_EQ(Build(good), kIoFailed) << "without its outputs it gives no images";
    EXPECT_FALSE(core);
}

TEST_F(T3, LaysOutTheWholeImage)
{
    const CT3Field& field = StartIcx204();
    std::vector<uint32_t> rows;
    for (const CT3Region& region : field.GetRegions())
        rows.push_back(region.GetRows());
    // The rows add up to 778. One and four of them lie before the image, so it begins at row 5 and
    // ends before row 773, and these numbers come back in the registers below.
    EXPECT_EQ(rows, (std::vector<uint32_t>{1, 4, 768, 3, 1, 1, 0, 0, 0}));
    EXPECT_EQ(Positions(0x455), Pair(240, 1024));
    EXPECT_EQ(Positions(0x456), Pair(5, 768));
    EXPECT_EQ(Positions(0xA03), Pair(778, 0x1FFE));
    EXPECT_EQ(Positions(0xA09), Pair(0, 7));
    EXPECT_EQ(Positions(0xA0A), Pair(773, 0x1FFF));
    EXPECT_EQ(memory[0x04D], 0x4017u);

    EXPECT_EQ(field.GetMinFrameTimeTicks(), 786 * 1270);
    // The tolerance is half a line of 1270 ticks, as a frame consists of whole lines.
    EXPECT_NEAR(field.GetMaxFrameTimeTicks(40), 400e6, 635);
    EXPECT_EQ(field.GetMaxFrameTimeTicks(9), 786 * 1270);
    EXPECT_EQ(field.GetMinExposureTicks(), 901);
    // That is 998220 - 1792 = 996428 ticks, the longest exposure in the test of the exposures
    // below.
    EXPECT_EQ(field.GetMaxExposureTicks(40), 786 * 1270 - 1792);
    EXPECT_EQ(field.GetMaxExposure2Ticks(40), 15988);
    EXPECT_EQ(field.GetExposureTicks(), 786 * 1270 - 1792);
}

TEST_F(T3, ExposesToTheLineDuringTheReadoutAndToTheTickAfterIt)
{
    CT3Field& field = StartIcx204();
    // With the pulse in its usual place, 105 to 153, an exposure lasts 1270 - 153 + 901 = 2018
    // ticks, up to the end of the gate in the next line, plus 1270 for each exposed row. Asked for
    // 50000, it gets 38 rows: 2018 + 48260 = 50278. Shorter ones are reached exactly by moving the
    // pulse: 2000 is 18 less than 2018, so the pulse starts at 123. For 2138 it is 1 row and 1150
    // ticks later, and 153 + 1150 - 1270 = 33 falls into the next line.
    const struct
    {
        int64_t asked, reached;
        uint32_t pulsedRows, exposedRows;
        Pair pulse;
    } cases[]{
        {50000, 50278, 746, 38, {105, 153}},  {2000, 2000, 784, 0, {123, 171}},
        {2138, 2138, 783, 1, {1255, 33}}, // across the end of a line
        {2218, 2218, 783, 1, {1175, 1223}},   {901, 901, 784, 0, {1222, 1270}},
        {996428, 996428, 1, 783, {105, 153}},
    };
    for (const auto& [asked, reached, pulsedRows, exposedRows, pulse] : cases) {
        SCOPED_TRACE(asked);
        // The writes of the case before have to go, or front() below would show an old one.
        writes.clear();
        field.SetExposureTicks(asked, 21);
        EXPECT_EQ(field.GetExposureTicks(), reached);
        EXPECT_EQ(Counters(), (std::array{1u, pulsedRows, exposedRows}));
        EXPECT_EQ(Positions(0x459), pulse);
        EXPECT_EQ(writes.front(), Pair(0xC01, 0x401)) << "all of it counts from the same frame on";
        EXPECT_EQ(writes.back(), Pair(0xC01, 0x400));
    }
}

TEST_F(T3, ChangesTheFrameInFrontOfTheExposure)
{
    CT3Field& field = StartIcx204();
    field.SetFrameTimeTicks(1000 * 1270 + 1269);
    // The 1269 ticks beyond the last whole line are dropped, which leaves 1000 lines, 214 more
    // than the readout needs.
    EXPECT_EQ(field.GetExtensionTicks(), 214 * 1270);
    // The longer frame adds its 214 lines to the rows with a pulse, 1 + 214 = 215, and the 783
    // exposed rows stay as they were.
    EXPECT_EQ(Counters(), (std::array{1u, 215u, 783u}));
    EXPECT_EQ(Guarded([&] { field.SetFrameTimeTicks(786 * 1270 - 1); }), kInvalidParameter);
    field.SetWindow({6, 4, 6, 5 + 648});
    EXPECT_EQ(field.GetExposureTicks(), field.GetMaxExposureTicks(21)) << "it no longer fitted";
    EXPECT_EQ(Counters()[1], 1u);

    // Noted before the long exposure, because the frame time has to return to it afterwards.
    const int64_t frame = field.GetFrameTimeTicks(), readout = field.GetMinFrameTimeTicks();
    field.SetLongExposure(1, 21);
    field.SetExposureTicks(2'000'000'001, 21);
    EXPECT_EQ(field.GetExposureTicks(), 2'000'000'001);
    EXPECT_NEAR(field.GetFrameTimeTicks(), readout + 2e9, 2 * 1270);
    // With a long exposure the frame time follows from the exposure, so there is no range left to
    // choose from.
    EXPECT_EQ(field.GetMaxFrameTimeTicks(21), field.GetMinFrameTimeTicks());
    field.SetLongExposure(0, 21);
    EXPECT_EQ(field.GetFrameTimeTicks(), frame);
    EXPECT_EQ(field.GetExposureTicks(), field.GetMaxExposureTicks(21));
}

TEST_F(T3, OfTheIcx267PulsesOnlyOnce)
{
    ASSERT_EQ(Build(CreateTimingStructure(kIcx267)), 0);
    EXPECT_EQ(Bits(0xC01, 12, 12), 1u);
    core->GetField().WriteExposure({500, 40, 0, 1790});
    // The rows that would otherwise pulse are spent before the single pulse, so the first counter
    // is 498 here where it was 1 for the ICX204.
    EXPECT_EQ(Counters(), (std::array{498u, 1u, 40u}));
}

TEST_F(T3, LengthensItsLinesForBinning)
{
    ASSERT_EQ(Build(CreateTimingStructure(kIcx445)), 0);
    CT3Field& field = core->GetField();
    field.SetVerticalBinning(4);
    // The second factor replaces the first. The 360 ticks expected below are those of factor 3
    // alone, so the extra length must be worked out from the original timing and not added to the
    // last one.
    field.SetVerticalBinning(3);
    field.SetWindow({7, 9, 4, 2});
    EXPECT_EQ(field.GetBinnedLineTicks(), 1650 + 1 + 360);
    EXPECT_EQ(Bits(0x430, 12, 0), 1650 + 360 - 2u);
    // The pulse starts where it did and ends 360 ticks later, while the positions behind the
    // transfer move as a whole.
    EXPECT_EQ(Positions(0x920), Pair(48, 346 + 360));
    EXPECT_EQ(Positions(0x92C), Pair(352 + 360, 360 + 360)) << "this clamp lies behind the transfer";
    EXPECT_EQ(Positions(0x455), Pair(362 + 360, 1280));
    EXPECT_EQ(Bits(0x456, 25, 13), 320u);
    EXPECT_EQ(Guarded([&] { field.SetVerticalBinning(0); }), kInvalidParameter);

    CT3Region region(core->GetRegisters(), 7, field.GetTiming());
    // This makes a line of 8191 ticks, the most that 13 bits can hold. One tick more is refused
    // and leaves the register at 8191 - 2 = 8189.
    region.SetExtraLineLength(8191 - 1650);
    EXPECT_EQ(Guarded([&] { region.SetExtraLineLength(8192 - 1650); }), kInvalidParameter);
    EXPECT_EQ(Bits(0x438, 12, 0), 8189u);
}

TEST_F(T3, ChangesItsMode)
{
    StartIcx204();
    // Each step starts in the mode that the one before it left, so their order matters. Asking for
    // standby twice writes nothing the second time.
    const struct
    {
        Mode mode;
        Writes writes;
    } steps[]{
        {Mode::Triggered, {{0xC01, 0xE0}, {0xC01, 0}, {0xC01, 0x800}}},
        {Mode::Standby, {{0xC01, 0x900}}},
        {Mode::Standby, {}},
        {Mode::Awake, {{0xC01, 0x800}}},
        {Mode::Sleep, {{0xC01, 0x900}, {0xD01, 1}}},
        {Mode::FreeRun, {{0xD01, 0}, {0xC01, 0x800}, {0xC01, 0x400}}},
    };
    for (const auto& step : steps) {
        writes.clear();
        core->SetMode(step.mode);
        EXPECT_EQ(writes, step.writes) << int(step.mode);
    }
    // The end of the frames is now never reported, so the core cannot be stopped and the function
    // must not be called.
    endsFrames = 0;
    EXPECT_EQ(Guarded([&] { core->WhileStopped([] { FAIL(); }); }), kFailure);
    EXPECT_EQ(memory[0xC01], 0x400u) << "it runs on, and forces no more ends";
}

TEST_F(T3, RunsAgainAfterItCouldNotBeStarted)
{
    StartIcx204();
    // The core stops as usual, but from then on refuses its mode register, so the restart fails.
    EXPECT_EQ(Guarded([&] { core->WhileStopped([&] { refused = t3::TCMODE; }); }), kIoFailed);
    refused = ~0u;
    // Nothing is changed here; the call alone has to start the core again, although the last
    // attempt left it stopped.
    core->WhileStopped([] {});
    EXPECT_EQ(memory[0xC01], 0x400u);
}

TEST_F(T3, DoublesTheBoardsClockForTwelveBits)
{
    StartIcx204();
    Writes clocks;
    CPixelFormatTb3 format(*core, true,
                           [&](uint32_t board, uint32_t pixel) { clocks.emplace_back(board, pixel); });
    format.SelectFormat(1 << 8);
    format.SelectFormatByCode(7);
    EXPECT_EQ(Bits(0xD01, 3, 2), 2u);
    format.SetPixelClock(20);
    EXPECT_EQ(Guarded([&] { format.SelectFormatByCode(28); }), kInvalidParameter) << "that of mono sensors";
    format.SelectFormatByCode(5);
    // The first two selections together lead to a board clock of 20 for a pixel clock of 10.
    // Setting 20 doubles both, the refused format adds nothing, and code 5 brings the board's
    // clock down to the pixel clock.
    EXPECT_EQ(clocks, (Writes{{20, 10}, {40, 20}, {20, 20}}));
}

TEST_F(T3, TakesSingleClockEdges)
{
    StartIcx204();
    const CT3PrecisionTiming& edges = core->GetPrecisionTiming();
    edges.SetClockEdges(CT3PrecisionTiming::H3, 0, 5, 40);
    // The two edges share the register, 40 << 8 | 5 = 0x2805.
    EXPECT_EQ(memory[0x030], 0x2805u);
    edges.SetDriveStrength(CT3PrecisionTiming::H3, 2);
    // Of the six digits that were 5 after the start, one becomes 2 and the others are kept.
    EXPECT_EQ(memory[0x035], 0x555255u);
    edges.SetDataOutputPhase(10);
    // The second phase follows the first by 32 steps: 10 + 32 = 42.
    EXPECT_EQ(memory[0x037], 10u | 42 << 6);
    edges.SetLvdsClockDelay(9);
    // The delay lies above the lowest three bits: 9 << 3 = 0x48 replaces the 0x20 of the start
    // value 0x221, and the remaining 0x201 is kept.
    EXPECT_EQ(memory[0x041], 0x249u);
    for (uint32_t channel : {0, 7})
        EXPECT_EQ(Guarded([&] { edges.SetClockEdges(channel, 0, 0, 0); }), kInvalidParameter);
}

TEST_F(T3, TakesItsMapFromAFileOnlyWhenItHasToAndTheFileIsWhole)
{
    const SettingsFolder folder;
    const auto before = std::filesystem::current_path();
    // The map file is looked for in the working directory, so the test moves into a folder of its
    // own and has to move back at the end, or later tests would run there.
    std::filesystem::current_path(folder.Path());
    // Gives the register that a clamp level is written to, or the error code if nothing was
    // written.
    const auto clampLevelGoesTo = [&](std::string_view builtIn) {
        writes.clear();
        const int result =
            Guarded([&] { CreateRegisterMap(device.base.spi, builtIn).Write(t3::CLAMPLEVEL, 1); });
        return writes.empty() ? result : int(writes.front().first);
    };

    const std::string good = T3RegisterMapText();
    EXPECT_EQ(clampLevelGoesTo(""), kFailure) << "there is no file";
    std::string moved = good;
    // The line end is part of the search, so that a longer number beginning with 6 is not hit. It
    // is not part of the four characters that are replaced.
    moved.replace(moved.find("Nr=6\n"), 4, "Nr=9");
    folder.Write("regmap.ini", moved);
    // The file says 9 by now, so the 6 shows that a usable map handed over wins against it.
    EXPECT_EQ(clampLevelGoesTo(good), 6);
    EXPECT_EQ(clampLevelGoesTo(""), 9);

    // Three files are cut off at different places, the last of them just before its final number.
    // One is noise, and one promises four thousand million registers without listing any.
    for (const std::string& damaged : {
             good.substr(0, 20),
             good.substr(0, good.size() / 2),
             good.substr(0, good.rfind("Nr=")),
             std::string(5000, '\xFF'),
             std::string("[Map]\nName=T3\nRegisterWidth=28\nNumberOfRegisters=4000000000\n"),
         }) {
        folder.Write("regmap.ini", damaged);
        EXPECT_EQ(clampLevelGoesTo(""), kFailure) << damaged.size();
    }
    std::filesystem::current_path(before);
}

}
