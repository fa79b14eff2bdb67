// The front end of the classic CCD cameras alone: register image, messages, calibration, scripts.
#include "camera/legacy_ccd/ad9895.h"
#include "camera/legacy_ccd/timing_script.h"
#include "platform/system.h"
#include "tests/inside/front_end_messages.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

namespace {

using namespace legacy_ccd;

// The members are built in this order, because the chip takes the camera's base, and they go in
// the reverse one. The camera keeps what the chip sends until Take hands it over, so each check
// sees only the messages since the last Take.
struct Ad9895Test : testing::Test
{
    FrontEndCamera camera;
    CAD9895 chip{camera.base};
    const platform::TimeLapse noWaiting;
};

TEST(Ad9895Map, HasItsRegistersWhereTheChipHasThem)
{
    // A register wider than six bits takes two neighbouring cells. Its _L cell gives the whole
    // width, and its _H cell gives 0, as VDLEN_H does.
    const struct
    {
        const char* name;
        uint16_t address, width;
    } registers[]{
        {"ccdgain_l", 2, 10},          {"", 11, 0},
        {"FTRANCCD", 42, 1},           {"CLPOB/DM", 100, 0},
        {"CLPOBTOG2_3_L", 159, 12},    {"PBLKBTOG2_0_L", 192, 12},
        {"PBLKSPTR3", 218, 2},         {"VDLEN_H", 239, 0},
        {"VTPLEN7_L", 328, 10},        {"VTPREP11", 363, 6},
        {"V4_8START4_L", 566, 12},     {"VTP5_8RESUME4_H", 575, 0},
        {"V4START_SGLINE_L", 591, 12}, {"SGACTLINE_H", 614, 6},
        {"SUBCKNUM_L", 634, 12},       {"STROBOFF_PX_L", 670, 12},
    };
    for (const auto& [name, address, width] : registers) {
        EXPECT_EQ(FindRegister(name), address) << name;
        EXPECT_EQ(GetRegisterWidth(address), width) << name;
    }
    // FindRegister wants the full cell name with its ending. The short VDLEN works for Set12 in
    // the tests below, but it is not found here.
    EXPECT_FALSE(FindRegister("VDLEN"));
    EXPECT_STREQ(GetRegisterName(650), "MSHUTONPOS_LN_H");
    // STROBOFF_PX begins at 670 and takes two cells, so 672 is the first address behind it and has
    // no name.
    EXPECT_EQ(GetRegisterName(672), nullptr);
}

TEST(Ad9895Numbers, AreCodedAndRead)
{
    // The code is a signed number in six bits. 0 to 47 percent are the negative half, 32 to 63, 48
    // percent crosses over to 0, and from 95 percent on it stays at 31.
    for (const auto& [percent, code] : {std::pair{0, 32}, {47, 63}, {48, 0}, {95, 31}, {INT32_MAX, 31}})
        EXPECT_EQ(PxgaGainCode(percent), code);
    // The prefix of hexadecimal numbers may be in capitals, but a leading zero does not make a
    // number octal: -012 is -12, not -10.
    EXPECT_EQ(ParseNumber("0X1f"), 31);
    EXPECT_EQ(ParseNumber("-012"), -12);
}

TEST_F(Ad9895Test, CellsTakeOffsetsAndLimits)
{
    // These offsets are added when a value is stored. HDRISE takes both, 100 + 33 + 31 = 164.
    // CLPOBTOG1_0 takes the right one and wraps at the line length, 760 + 31 - 782 = 9, while
    // SGTOG2_3 does not wrap and becomes 791.
    chip.timing = {
        .hdOffsetting = true, .vdOffset = 8, .hdOffsetLeft = 33, .hdOffsetRight = 31, .hdLength = 782};
    // VDRISE takes vdOffset and stops at the limit of its cell: 9 + 8 = 17, but 60 + 8 becomes 63.
    // VDLEN stops at 4095 in the same way, whereas DOUTPHASE wraps by 64, so that 300 becomes 44.
    const struct
    {
        TgRegister reg;
        uint16_t value, stored;
    } cases[]{
        {"VDRISE", 60, 63},    {"VDRISE", 9, 17},     {"DOUT_DELAY", 7, 3},    {"DOUTPHASE", 300, 44},
        {"VDLEN", 5000, 4095}, {"HDRISE", 100, 164},  {"CLPOBTOG1_0", 760, 9}, {"SGTOG2_3", 760, 791},
        {"PBLKTOG1_0", 5, 5},  {"SGMASK", 4095, 255},
    };
    for (const auto& [reg, value, stored] : cases) {
        EXPECT_TRUE(chip.Set(reg, value));
        EXPECT_EQ(GetRegisterWidth(reg.address) > 6 ? chip.Get12(reg) : chip.Get6(reg), stored)
            << reg.address;
    }
    // The second cell of a register is no place for a 12-bit value, and kCells is the first
    // address behind the last cell.
    EXPECT_FALSE(chip.Set12("VDLEN_H", 10));
    EXPECT_FALSE(chip.Set6(kCells, 1));
    EXPECT_FALSE(chip.Put(kUnbound, 1));
    // Setting only stores a value. Nothing goes to the camera until it is written or sent.
    EXPECT_EQ(camera.Take(), Messages{});
}

TEST_F(Ad9895Test, SendsRegistersWhole)
{
    chip.Set12("VDLEN", 130);
    // The 2 counts registers, not cells: VDRISE goes as one cell and VDLEN behind it as two. 130
    // is 2 * 64 + 2, so both of its cells hold 2.
    EXPECT_TRUE(chip.Write("VDRISE", 2));
    // 239 is the upper cell of VDLEN. It becomes 5, and the lower cell is sent along with it, so
    // that the chip never gets half a register.
    EXPECT_EQ(chip.WriteRegister(5, 239, true), 0);
    // Here a cell travels as a 16-bit word, its address above six bits of value and the low byte
    // first: 238 * 64 + 2 = 0x3B82 and 239 * 64 + 5 = 0x3BC5.
    EXPECT_EQ(chip.SendWords("VDLEN", 1), 0);
    EXPECT_EQ(camera.Take(), (Messages{{6, 1, 237, 0, 0},
                                       {6, 2, 238, 0, 2, 2},
                                       {6, 2, 238, 0, 2, 5},
                                       {12, 1, 238, 0, 0x82, 0x3B, 0xC5, 0x3B}}));

    EXPECT_FALSE(chip.Write("VDLEN_H"));
    EXPECT_EQ(chip.SendCells("OPRMODE", 8), -1);
    // Three cells from kCells - 2 would run one past the end. SendWords counts in pairs of cells,
    // so its 2 from there would be four cells.
    EXPECT_EQ(chip.SendCells(kCells - 2, 3), -1);
    EXPECT_EQ(chip.SendWords(kCells - 2, 2), -1);
    EXPECT_EQ(chip.WriteRegister(1, 48, true), -1);
    // Cut to 16 bits this address would be 237, a real register, so it has to be refused before
    // any narrowing.
    EXPECT_EQ(chip.WriteRegister(1, 0x10000 + 237, true), -1);
    // With false the call succeeds but sends nothing, as the empty list below shows.
    EXPECT_EQ(chip.WriteRegister(1, 237, false), 0);
    EXPECT_EQ(camera.Take(), Messages{});
}

TEST_F(Ad9895Test, RepeatsCellsOnceAfterAnIoError)
{
    // One lost message is made good by the repetition. Two in a row use it up, and Write fails.
    // Lost messages are listed too, hence two attempts for each of the two writes.
    camera.Lose(1, 1);
    EXPECT_TRUE(chip.Write("MASTER"));
    camera.Lose(1, 2);
    EXPECT_FALSE(chip.Write("PXGA_GAIN0", 4));
    EXPECT_EQ(camera.Take().size(), 4u);
}

TEST_F(Ad9895Test, CountsSyncHolds)
{
    // The second 3 only adds a hold and the first 4 only takes it back, so neither is sent. The 5
    // goes out as it is, and so do both of the later 4s.
    for (const uint8_t mode : {3, 3, 4, 5, 4, 4})
        EXPECT_TRUE(chip.SetSync(mode));
    chip.timing.valid = false;
    // Without valid timing the call still reports success, but no message follows.
    EXPECT_TRUE(chip.SetSync(1));
    EXPECT_EQ(camera.Take(), (Messages{{1, 3}, {1, 5}, {1, 4}, {1, 4}}));
}

TEST_F(Ad9895Test, MessagesHaveTheirLayout)
{
    chip.Set6("VDRISE", 9);
    chip.Set12("CCDGAIN", 0x212);
    chip.SetLED(7);
    chip.SendValueMessage(0x12345);
    chip.SendShutterMessage(0x101, 0x202, 0x303, 0x404);
    chip.SendShutterCountMessage(0x102, 0x304, 0x506);
    chip.SetColorMode(true);
    chip.SetVdHdOff(1);
    chip.PulseCliDivide();
    // The shutter message has the high byte first and swaps its second and third value. The
    // shutter count message has the low byte first, so 0x102 becomes 2, 1. The value message keeps
    // only the lower 16 bits of 0x12345. The stored VDRISE of 9 and CCDGAIN of 0x212 turn up in
    // the messages that carry them.
    EXPECT_EQ(camera.Take(), (Messages{
                                 {2, 7},
                                 {3, 0, 0x45, 0x23},
                                 {4, 0, 0, 0, 1, 1, 3, 3, 2, 2, 4, 4, 0, 0, 0, 9, 0, 3},
                                 {5, 0, 0, 0, 2, 1, 4, 3, 6, 5},
                                 {6, 1, 6, 0, 9},
                                 {7, 0, 0, 0, 2, 0x12, 0, 0, 32, 32, 32, 32},
                                 {6, 1, 0x7F, 2, 1},
                                 {6, 1, 31, 0, 1},
                                 {6, 1, 31, 0, 0},
                             }));

    chip.SendExposureRecord({{1, 2}, {3, 4}, {5, 0x106}, true, 7, 8, 9});
    std::vector<uint8_t> record{8, 0, 0, 0, 0, 1, 0, 2, 0, 3, 0, 4, 0, 5, 1, 6, 1, 0, 7, 0, 8, 0, 9};
    // The record has a fixed length, and what the values leave over is zero.
    record.resize(62);
    EXPECT_EQ(camera.Take(), Messages{record});
}

// ---- Calibration

TEST_F(Ad9895Test, CalibrationOfTheClockReachesTheChip)
{
    // The calibration holds group + clock in each entry, so a value tells which entry was read.
    // With a lowest clock of 12, a clock of 5 reads the first two groups at 12 but shp at 5.
    // Revision 3 reads clock 7 at 8, takes 50 as its phase, and has shp in group 0 instead of 15.
    const struct
    {
        uint8_t revision, lowestClock, clock;
        uint8_t phase, h1Fall, shp; // group + clock
    } cases[]{
        {4, 0, 20, 3 + 20, 12 + 20, 15 + 20},
        {3, 0, 20, 3 + 20, 12 + 20, 0 + 20},
        {3, 0, 7, 50, 12 + 8, 0 + 8},
        {4, 12, 5, 3 + 12, 12 + 12, 15 + 5},
    };
    for (const auto& [revision, lowestClock, clock, phase, h1Fall, shp] : cases) {
        camera.Calibrate(Calibration(revision, lowestClock));
        ASSERT_EQ(chip.InitFrontEnd(), 0);
        // Drops what InitFrontEnd has sent, so that the five messages counted below are those of
        // ApplyRegisterSet.
        camera.Take();
        chip.timing.pixelClock = clock;
        EXPECT_TRUE(chip.ApplyRegisterSet());
        const Messages sent = camera.Take();
        ASSERT_EQ(sent.size(), 5u);
        EXPECT_EQ(sent[0], (std::vector<uint8_t>{6, 1, 29, 0, phase}));
        EXPECT_EQ(sent[2].back(), h1Fall);
        EXPECT_EQ(sent[4].at(7), shp);
    }
    // Loses the third message and its repetition, so the failure comes in the middle of the set.
    camera.Lose(3, 2);
    EXPECT_FALSE(chip.ApplyRegisterSet());
    chip.timing.pixelClock = 42;
    EXPECT_FALSE(chip.ApplyRegisterSet());
}

// ---- Exposure by the timing values

struct Ad9895Exposure : Ad9895Test
{
    Ad9895Exposure()
    {
        chip.timing = {.hdOffsetRight = 31, .hdLength = 782, .subEnd = 61, .sgStart = 476};
        chip.timing.SetVdLen(500);
    }

    // A pixel takes 50 ns, so a line of 782 pixels takes 0.0391 ms. The shortest exposure is 782 +
    // 476 - 61 = 1197 pixels, one line and the way from subEnd to sgStart, which is 0.05985 ms.
    static constexpr double kLine = 0.0391, kShortest = 0.05985; // ms at 20 MHz
};

TEST_F(Ad9895Exposure, CountsLinesAfterTheLastSubstratePulse)
{
    const TimeRange range = chip.GetExposureLimits(20);
    EXPECT_DOUBLE_EQ(range.minimum, kShortest);
    EXPECT_DOUBLE_EQ(range.maximum, kShortest + 498 * kLine);
    EXPECT_DOUBLE_EQ(range.increment, kLine);
    // The exposure is kShortest plus 499 - subLines lines. 1 ms leaves room for 24 whole lines, so
    // subLines is 475. A time of 0 asks for the longest exposure, as 1e9 does, and one below the
    // minimum gets the shortest.
    for (const auto& [ms, subLines] : {std::pair{0.0, 1}, {0.01, 499}, {1.0, 475}, {1e9, 1}})
        EXPECT_EQ(chip.ComputeShutterLines(ms, 20).subLines, subLines) << ms;

    EXPECT_DOUBLE_EQ(chip.SetExposureDirect(1, 20, false), kShortest + 24 * kLine);
    chip.SetExposureDirect(1, 20, true); // no change
    chip.Set12("VDLEN", 500);
    chip.SetExposureDirect(0.01, 20, true);
    // The first call writes 475 to SUBCKNUM at 0x27A. The last one sends a count message instead,
    // with 499 and the 500 lines of the frame.
    EXPECT_EQ(camera.Take(),
              (Messages{{6, 2, 0x7A, 2, 475 % 64, 475 / 64}, {5, 0, 0, 0, 1, 0xF3, 1, 0xF4, 0, 0}}));
}

TEST_F(Ad9895Exposure, ShortOnesBeginLateInATriggeredFrame)
{
    // The frame needs subLines, the lines exposed and one more. 0.1 ms exposes one line, 10 + 1 +
    // 1 = 12, and 1 ms exposes 24, 1 + 24 + 1 = 26.
    const auto brief = chip.ComputeShutterProgram(0.1, 20, 300),
               slow = chip.ComputeShutterProgram(1, 20, 300);
    EXPECT_EQ(brief.triggered.subLines, 10);
    EXPECT_EQ(brief.triggered.lines, 12);
    EXPECT_EQ(slow.triggered.subLines, 1);
    EXPECT_EQ(slow.triggered.lines, 26);

    EXPECT_DOUBLE_EQ(chip.SetExposureLong(0.1, 20, 300), 0.1);
    EXPECT_EQ(camera.Take(), (Messages{{4, 0, 0, 0, 0, 6, 0, 6, 0, 8, 1, 0xF4, 0, 0, 0, 0, 0, 3}}));
    camera.Lose(1, 1);
    EXPECT_EQ(chip.SetExposureLong(0.1, 20, 300), -1);
    EXPECT_EQ(chip.SetExposure(1, 20, false), -1) << "the trigger mode is unknown without a capture";
}

TEST_F(Ad9895Exposure, FrameRateAddsLines)
{
    const double fastest = 1000 / (500 * kLine), slowest = 1000 / (4094 * kLine);
    // 40 ms at 0.0391 ms a line are 1023 lines. The function returns the 25 that was wanted, not
    // the slightly different rate of whole lines. 0 asks for the fastest rate, and below the
    // slowest one the frame stays at 4094 lines.
    const struct
    {
        double wanted, reached;
        int lines;
    } cases[]{{0, fastest, 500}, {25, 25, 1023}, {5, slowest, 4094}, {0.1, slowest, 4094}};
    for (const auto& [wanted, reached, lines] : cases) {
        EXPECT_NEAR(chip.SetFrameRate(wanted, 20, false), reached, 1e-9);
        EXPECT_EQ(camera.Take(), (Messages{{6, 2, 238, 0, uint8_t(lines % 64), uint8_t(lines / 64)}}));
    }
    // Frame times are in seconds, whereas exposures are in milliseconds.
    EXPECT_DOUBLE_EQ(chip.GetFrameTimeLimits(20).maximum, 1 / slowest);
    EXPECT_EQ(chip.SetFrameRate(-1, 20, false), -1);

    chip.Set12("SUBCKNUM", 7);
    // With true the call clears SUBCKNUM and sends nothing, although the length of the frame
    // changes.
    chip.SetFrameRate(25, 20, true);
    EXPECT_EQ(chip.Get12("SUBCKNUM"), 0);
    EXPECT_EQ(camera.Take(), Messages{});
}

// ---- Scripts

struct TimingScriptTest : Ad9895Test
{
    // Without the clamp polarities, which end every run.
    Messages Run(const std::string& text)
    {
        folder.Write("script", text);
        EXPECT_TRUE(script.RunTimingScript(file));
        Messages sent = camera.Take();
        // The last four messages are the polarities, so a run must have sent at least these four.
        // A script that throws cannot be tested through here.
        sent.resize(sent.size() - 4);
        return sent;
    }

    // The folder comes first, because both paths are made from it.
    const SettingsFolder folder;
    const std::string file = folder.Path() / "script", log = folder.Path() / "log";
    std::vector<std::string> shown;
    TimingScript script{chip, [this](auto& caption, auto& text) { shown.push_back(caption + "|" + text); }};
};

TEST_F(TimingScriptTest, RunsAndLogsItsCommands)
{
    const uint64_t start = platform::TickMs();
    const Messages sent = Run("LOG\nENABLE\nLOG\nOPEN\n" + log +
                              "\n/**/\nREG6\r\ndoutphase\r\n300\r\n"
                              "/* opens */\nLED\n1\ncloses */\n"
                              "HD_OFFSET\nENABLE\nHD_OFFSET\nRIGHT\n31\nREG12\nHDRISE_L\n100\n"
                              "VD_LEN\n100\nSYNC\n3\nSLEEP\n60000\nLED\n2\nSTOP\n");
    EXPECT_EQ(sent, (Messages{{6, 1, 29, 0, 44}, {6, 2, 240, 0, 3, 2}, {1, 3}, {2, 2}}));
    EXPECT_EQ(chip.timing.vdExtensionLimit, 2900);
    EXPECT_GE(platform::TickMs() - start, 60010u);
    EXPECT_EQ(shown, std::vector{"STOP|LOG ENABLE\nLOG OPEN " + log +
                                 "\nREG6 doutphase 300\nHD_OFFSET ENABLEHD_OFFSET RIGHTREG12 HDRISE_L 100\n"
                                 "VD_LEN SYNC 3\nSLEEP 60000\nLED 2\n\nPress OK to continue .."});

    // The end of a run does not close the log, so the errors of this second script land in it as
    // well. The LED after CLOSE leaves no line there.
    Run("what\nLOG\nCLOSE\nLED\n1\n"); // the log is still open
    EXPECT_EQ(folder.Read("log"), "/*" + file +
                                      "*/\n\nSet6  (doutphase, 44);\nWrite (doutphase);\n"
                                      "EnableHdOffset (TRUE);\n\nSetHdOffsetRight (31);\n\n"
                                      "Set12 (HDRISE_L, 100);\nWrite (HDRISE_L);\nSetVdLen (100);\n\n"
                                      "SetSync (3);\nVYI_SLEEP (60000);\nSetLED (2);\n/* NO ERRORS */\n"
                                      "/* ERRORS:\nErrors:\n\nwhat\n\n*/\n");
}

TEST_F(TimingScriptTest, TellsItsErrorsAndSendsNothingForThem)
{
    // Commands need their capitals, and REG12 needs the name with its ending. An unknown register
    // is told before its value is read, so the x does not throw. A last line without a line break
    // counts as missing. The final case needs its length, or the string would end at the zero
    // byte.
    const std::pair<std::string, std::string> cases[]{
        {"reg6\n\n", "reg6\n\n"},
        {"REG6\nNONE\nx\n", "Unknown:  REG6 NONE x\n"},
        {"REG12\nVDLEN\n1\n", "Unknown: REG12 VDLEN 1\n"},
        {"REG12\nVDLEN_H\n1\n", "Couldn't write REG12 VDLEN_H 1\n"},
        {"SLEEP\n-1\n", "Couldn't sleep (-1)\n"},
        {"HD_OFFSET\nUP\n", "Unknown HD_OFFSET parameter: UP\n"},
        {"LOG\nOPEN\n/\nLOG\nON\n", "Couldn't open log file (/)\nUnknown LOG parameter: ON\n"},
        {"REG12\nVDLEN_L\n12", "The file ends within: REG12\n"},
        {"LED\n", "The file ends within: LED\n"},
        {"STOP", "The file ends within: STOP\n"},
        {std::string("\0\xFF\n", 3), std::string("\0\xFF\n", 3)},
    };
    for (const auto& [text, errors] : cases) {
        EXPECT_EQ(Run(text), Messages{}) << text;
        EXPECT_EQ(std::exchange(shown, {}), std::vector{file + "|Errors:\n\n" + errors});
    }
    // Both commands lose their only message, since unlike cells they are not repeated. The script
    // goes on after each error, and the polarities arrive again.
    camera.Lose(1, 2);
    Run("SYNC\n1\nLED\n2\n");
    EXPECT_EQ(shown, std::vector{file + "|Errors:\n\nCouldn't SetSync (1)\nCouldn't SetLED (2)\n"});
}

TEST_F(TimingScriptTest, EndsAtAValueThatIsNoNumber)
{
    // The first LED is sent before the bad value is reached. The exception then skips the rest,
    // including the polarities and the report of errors.
    folder.Write("script", "LED\n1\nLED\nx\nLED\n3\n");
    EXPECT_THROW(script.RunTimingScript(file), std::invalid_argument);
    // This is one more than a 32-bit signed number holds, so it is a number but out of range.
    folder.Write("script", "HD_LEN\n2147483648\n");
    EXPECT_THROW(script.RunTimingScript(file), std::out_of_range);
    EXPECT_EQ(camera.Take(), (Messages{{2, 1}}));
    EXPECT_TRUE(shown.empty());
}

TEST_F(TimingScriptTest, SetsTheClampPolaritiesEvenWithoutAFile)
{
    // Among the four polarities only the second, at 146, becomes 1, since only its toggle position
    // is set.
    chip.Set12("CLPOBTOG2_1", 5);
    // A folder cannot be read as a script, so the run fails, yet the polarities are sent.
    EXPECT_FALSE(script.RunTimingScript(folder.Path()));
    EXPECT_EQ(camera.Take(),
              (Messages{{6, 1, 141, 0, 0}, {6, 1, 146, 0, 1}, {6, 1, 151, 0, 0}, {6, 1, 156, 0, 0}}));
}

}
