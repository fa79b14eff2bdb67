// The Sony ICX sensors and their timing alone: what they leave in the front end's registers.
#include "camera/legacy_ccd/icx_models.h"
#include "camera/legacy_ccd/sony_icx.h"
#include "platform/system.h"
#include "tests/inside/board_of.h"
#include "tests/inside/front_end_messages.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace legacy_ccd;

// Sensor ids as the camera reports them. The tests below add 1 to reach the color variant, as in
// kIcx098 + 1.
constexpr uint16_t kIcx204 = 128, kIcx424 = 130, kIcx414 = 136, kIcx098 = 144, kIcx415 = 146, kIcx205 = 150,
                   kIcx274 = 152; // mono
constexpr uint16_t kAll[]{kIcx098, kIcx204, kIcx205, kIcx274, kIcx414, kIcx415, kIcx424};
constexpr int kClock = 20;

struct Expected
{
    TgRegister reg;
    int value;
};

// The register's width picks the getter, so one list can mix registers of six and of twelve bits.
// The name is printed on failure because all entries share one line of code.
void ExpectRegisters(const CAD9895& chip, std::initializer_list<Expected> registers)
{
    for (const auto& [reg, value] : registers)
        EXPECT_EQ(GetRegisterWidth(reg.address) > 6 ? chip.Get12(reg) : chip.Get6(reg), value)
            << GetRegisterName(reg.address);
}

// Picks the second byte of the messages that begin with 1 and keeps their order, so a test can
// compare a whole sequence of sync modes at once.
std::vector<int> SyncModes(const Messages& messages)
{
    std::vector<int> modes;
    for (const auto& message : messages)
        if (message[0] == 1)
            modes.push_back(message[1]);
    return modes;
}

class LegacyCcdTiming : public testing::Test
{
protected:
    // Can be called again within a test: emplace replaces the former sensor. A failed ASSERT
    // leaves only this helper, so the test itself runs on.
    void Prepare(uint16_t id, uint8_t revision = 3)
    {
        camera.Calibrate(Calibration(revision));
        sensor.emplace(id, camera.base);
        ASSERT_EQ(sensor->PrepareDevice(), 0);
        ASSERT_EQ(sensor->ApplyPixelClock(kClock, 1), 0);
        // Drops the messages of the preparation, so that the next Take holds just those of the
        // step under test.
        camera.Take();
    }

    void Start(uint16_t id, uint8_t revision = 3)
    {
        Prepare(id, revision);
        ASSERT_EQ(sensor->InitSensor(0), 0);
        // The corners of an area are inclusive: a sensor 640 wide has 639 as its last column.
        ASSERT_EQ(sensor->SetAoi({0, 0, sensor->facts.width - 1u, sensor->facts.height - 1u}, false), 0);
    }

    // A sensor that doesn't exist.
    void StartWith(const CcdTimingDescription& description)
    {
        // kIcx098 only lends the device. Its timing is replaced by the description, and since
        // neither InitSensor nor SetAoi runs here, the test has to apply an area itself.
        Prepare(kIcx098);
        ASSERT_EQ(Timing().BuildTiming(description), 0);
    }

    CCCDTiming& Timing() { return sensor->Timing(); }
    CAD9895& Chip() { return sensor->FrontEnd(); }

    // Declared before the sensor, which is built on camera.base, and so destroyed after it.
    FrontEndCamera camera;
    std::optional<CSonyICX> sensor;
    // Lives as long as each test, so the pauses that the timing asks for, 60000 ms in one case,
    // don't hold up the run, while platform::TickMs still counts them.
    const platform::TimeLapse noWaiting;
};

// ---- Start

TEST_F(LegacyCcdTiming, StartProgramsAddTheirOffsets)
{
    CAD9895 icx204(camera.base), icx205(camera.base), icx274(camera.base);
    // The arguments reach the registers unchanged: vdLines as VDLEN, subLines as SUBCKNUM.
    EXPECT_TRUE(kIcx204Program.Run(icx204, {.vdLines = 792, .subLines = 3}));
    ExpectRegisters(icx204, {{"HDRISE", 246},
                             {"HBLKTOG2_0", 195},
                             {"SGTOG1_0", 1086},
                             {"SUBCK1TOG1", 143},
                             {"CLPOBTOG1_0", 45},
                             {"CLPOBTOG2_0", 75},
                             {"VDRISE", 9},
                             {"VDLEN", 792},
                             {"SUBCKNUM", 3}});
    // 792 + 3302 = 4094, so a frame with its full extension still fits into twelve bits.
    EXPECT_EQ(icx204.timing.vdExtensionLimit, 3302);

    EXPECT_TRUE(kIcx205Program.Run(icx205, {.vdLines = 1117}));
    ExpectRegisters(icx205, {{"HDRISE", 510}, {"CLPOBTOG1_0", 2}, {"CLPOBTOG2_0", 27}, {"VDRISE", 13}});

    // Clears what the first two programs sent; the search below must see the messages of the third
    // alone.
    camera.Take();
    EXPECT_TRUE(kIcx274Program.Run(icx274, {.vdLines = 1300}));
    // UPDATE is 1 in the chip object although no message carries it. Reading the register back
    // therefore doesn't prove that it was sent, which is why the messages are searched too.
    ExpectRegisters(icx274, {{"HDRISE", 320}, {"CLPOBTOG1_0", 7}, {"CLPOBTOG2_0", 31}, {"UPDATE", 1}});
    for (const auto& message : camera.Take())
        EXPECT_NE(message, (std::vector<uint8_t>{6, 2, 25, 0, 1, 0})) << "UPDATE is not sent";
}

TEST_F(LegacyCcdTiming, EachSensorStartsInItsOwnSyncBracket)
{
    const struct
    {
        uint16_t id;
        std::vector<int> modes;
        // Whether the last message before the calibration is a sync message.
        bool releasesLast;
    } cases[]{
        {kIcx098, {3, 0, 1, 4}, true},    {kIcx204, {0, 1, 4}, true},       {kIcx205, {0, 1, 4}, false},
        {kIcx274, {1, 0, 1, 4}, true},    {kIcx414, {3, 1, 0, 1, 4}, true}, {kIcx415, {3, 1, 0, 1, 4}, true},
        {kIcx424, {3, 1, 0, 1, 4}, true},
    };
    for (const auto& [id, modes, releasesLast] : cases) {
        Prepare(id);
        ASSERT_EQ(sensor->InitSensor(0), 0);
        const Messages sent = camera.Take();
        EXPECT_EQ(SyncModes(sent), modes) << id;
        constexpr size_t kCalibration = 5; // messages
        // The start ends with five calibration messages, so the last one before them is at size -
        // 6. With fewer than six messages the index wraps around and at() throws, which fails the
        // test.
        EXPECT_EQ(sent.at(sent.size() - kCalibration - 1)[0] == 1, releasesLast) << id;
        // InitSensor alone already selects the whole sensor, without a call of SetAoi.
        EXPECT_EQ(Timing().GetSensorAoiRect(),
                  (CcdArea{0, 0, sensor->facts.width - 1, sensor->facts.height - 1}));
    }
}

TEST_F(LegacyCcdTiming, ALostWriteEndsTheStartOfTheLargeSensorsOnly)
{
    for (const uint16_t id : kAll) {
        // These two report the loss and stay unprogrammed; the other five carry on, return 0 and
        // count as programmed.
        const bool ends = id == kIcx205 || id == kIcx274;
        Prepare(id);
        camera.Lose(5, 2);
        EXPECT_EQ(sensor->InitSensor(0), ends ? -1 : 0) << id;
        EXPECT_EQ(Timing().IsProgrammed(), !ends);
        // Holds for all seven, whether the start was broken off or not.
        EXPECT_EQ(Chip().Get6("OUT_CONT"), 1);
        if (ends)
            EXPECT_EQ(camera.Take().size(), 6u + 2) << "only the program's sync messages follow";
    }
}

TEST_F(LegacyCcdTiming, TimingLevelChoosesTheFirstFrameLength)
{
    Prepare(kIcx414);
    // The order matters, because one sensor goes through all cases. Level 5 gives 552 at first but
    // 515 after level 3: it makes no choice of its own and keeps the former one, while 3 and 1 do
    // choose.
    for (const auto& [level, lines] : {std::pair{5, 552}, {3, 515}, {5, 515}, {1, 552}}) {
        BoardOf(camera.base.link).timingLevel = level;
        ASSERT_EQ(sensor->InitSensor(0), 0);
        EXPECT_EQ(Chip().Get12("VDLEN"), lines);
    }
}

TEST_F(LegacyCcdTiming, Icx414HasDriveStrengthsOfItsOwnAndKeepsGainsUntilItStarts)
{
    // Built without Prepare, so no register set has been read and no clock applied.
    sensor.emplace(kIcx414, camera.base);
    uint32_t master = 100, colors = 5;
    // Before the start the call succeeds but sends nothing. One variable stands for all three
    // colors, and 0 is written back to it in place of 5.
    EXPECT_EQ(sensor->SetHardwareGain(&master, &colors, &colors, &colors, kClock), 0);
    EXPECT_EQ(colors, 0u);
    EXPECT_EQ(camera.Take(), Messages{});

    // The start fails, yet the drive strengths checked next are already in the chip by then.
    EXPECT_EQ(sensor->InitSensor(0), -1) << "no register set";
    ExpectRegisters(Chip(), {{"H2DRV", 3}, {"SHDPOSLOC", 54}, {"DOUTPHASE", 49}});
    camera.Take();
    // The same call as above now sends its messages, as the attempted start was enough for that.
    EXPECT_EQ(sensor->SetHardwareGain(&master, &colors, &colors, &colors, kClock), 0);
    EXPECT_EQ(camera.Take(), (Messages{{7, 0, 0, 0, 3, 0xFF, 0, 0, 0, 0, 0, 0}, {6, 2, 2, 0, 63, 15}}));
}

TEST_F(LegacyCcdTiming, GainFactorsFollowTheSensorsBase)
{
    // Color and mono variants differ in the master factor only: at gain 100, kIcx204 + 1 has 759
    // and kIcx204 has 1047, both with 416 for the colors. Gain 0 gives 100 throughout.
    const struct
    {
        uint16_t id;
        uint32_t gain, master, color;
    } cases[]{
        {kIcx204 + 1, 100, 759, 416}, {kIcx204, 100, 1047, 416}, {kIcx204 + 1, 50, 274, 204},
        {kIcx205 + 1, 100, 891, 416}, {kIcx205, 100, 1366, 416}, {kIcx274 + 1, 50, 298, 204},
        {kIcx274, 100, 1378, 416},    {kIcx424, 0, 100, 100},
    };
    for (const auto& [id, gain, master, color] : cases) {
        uint32_t factors[4]{};
        // A temporary sensor that was never prepared is enough, so the factors don't depend on a
        // started device.
        CSonyICX(id, camera.base).GetHardwareGain(gain, &factors[0], &factors[1], &factors[2], &factors[3]);
        EXPECT_EQ(std::vector(factors, factors + 4), (std::vector{master, color, color, color})) << id;
    }
}

TEST_F(LegacyCcdTiming, OffsetFileGivesANumberWithinTheLimitsOrZero)
{
    const SettingsFolder folder;
    // Writes the file anew and asks a new sensor each time, so no case sees the result of another.
    // The limits are -4 and 8.
    const auto read = [&](uint16_t id, const std::string& text) {
        folder.Write("ccd.ini", text);
        return CSonyICX(id, camera.base).Timing().ReadHorizontalOffset(folder.Path() / "ccd.ini", -4, 8);
    };
    // Hexadecimal is accepted, -9 is raised to the lower limit -4, and a number too large for any
    // integer type ends at the upper limit 8 instead of failing.
    const std::pair<const char*, int> values[]{{"5", 5}, {"0x7", 7}, {"-9", -4}, {"99999999999999999999", 8}};
    // Lower case names and spaces around the equals sign must be found just as well.
    for (const auto& [text, offset] : values)
        EXPECT_EQ(read(kIcx414, std::string("[roi]\nhorizontaloffset = ") + text), offset) << text;
    // A color sensor gets an even offset: 5 becomes 4.
    EXPECT_EQ(read(kIcx414 + 1, "[ROI]\nHorizontalOffset=5"), 4);

    for (const char* damaged :
         {"", "[RO", "[ROI]\nHorizontalOffset=", "[ROI]\nHorizontalOffset=x", "\xFF\xFE="}) {
        // Captured for each text separately, so every damaged file has to cause its own message.
        testing::internal::CaptureStderr();
        EXPECT_EQ(read(kIcx414, damaged), 0);
        EXPECT_NE(testing::internal::GetCapturedStderr().find("ccd.ini: no number"), std::string::npos);
    }
}

// ---- Area

TEST_F(LegacyCcdTiming, WholeSensorsHaveTheirRegions)
{
    Start(kIcx098);
    ExpectRegisters(Chip(), {{"HDRISE", 140},       {"HBLKTOG1_1", 32},       {"HBLKTOG2_1", 104},
                             {"SUBCK1TOG1", 81},    {"SUBCK1TOG2", 104},      {"SGTOG1_3", 507},
                             {"SGACTLINE", 1},      {"VTP_SGLINEMODE", 1},    {"V1START_SGLINE", 104},
                             {"V2SPTR_SGLINE", 11}, {"V2START_SGLINE", 4000}, {"CLPOBTOG1_0", 7},
                             {"CLPOBTOG2_0", 27},   {"CLPDMTOG1_0", 105},     {"PBLKBTOG2_0", 113},
                             {"VTPREP2", 13},       {"VTPREP4", 29},          {"VTPRCP3", 3},
                             {"VTPRCP4", 490},      {"CLPSCP2", 491},         {"VDLEN", 510},
                             {"VDRISE", 5}});
    // 20 MHz divided by 510 lines (VDLEN) of 780 clocks each, about 50.3 images a second.
    EXPECT_DOUBLE_EQ(Timing().GetFrameRateForClock(kClock), 20e6 / (510 * 780));

    Start(kIcx204);
    ExpectRegisters(Chip(), {{"HDRISE", 246},
                             {"SGACTLINE", 2},
                             {"HDLEN2", 2540},
                             {"VTPREP2", 4},
                             {"VTPRCP1", 2},
                             {"VTPRCP2", 3},
                             {"VTPRCP3", 5},
                             {"VTPRCP4", 781},
                             {"VDLEN", 785},
                             {"VDRISE", 9}});
    // Clocks divided by MHz give microseconds: 1270 clocks a line times 9 lines, less 839, is
    // 10591 clocks or 529.55 µs.
    EXPECT_DOUBLE_EQ(Timing().GetReadoutDelay(), (1270 * (9 + 2 - 2) - 839) / 20.0);

    Start(kIcx274);
    ASSERT_EQ(sensor->SetSubsampling(0x4), 0);
    ASSERT_EQ(sensor->SetAoi({0, 0, 1599, 299}, false), 0);
    ExpectRegisters(Chip(), {{"HDLEN1", 2016},
                             {"HDRISE", 416},
                             {"V1SPTRFIRST1", 1},
                             {"V3SPTRFIRST1", 0},
                             {"V2SPTRFIRST3", 5},
                             {"VTPLEN1", 48},
                             {"VTPREP1", 4},
                             {"VTPREP3", 13},
                             {"SGTOG1_0", 431},
                             {"SGMASK", 222},
                             {"VTPRCP4", 305},
                             {"VDLEN", 342},
                             {"VDRISE", 5}});
}

TEST_F(LegacyCcdTiming, GatePulseStaysWithinALine)
{
    const struct
    {
        uint32_t x1;
        uint32_t subsampling;
        int start, end, line;
    } cases[]{{399, 0, 747, 778, 1}, {379, 0, 749, 780, 1}, {15, 0, 351, 382, 2}, {15, 0x1, 0, 31, 1}};
    Start(kIcx098);
    for (const auto& [x1, subsampling, start, end, line] : cases) {
        ASSERT_EQ(sensor->SetSubsampling(subsampling), 0);
        ASSERT_EQ(sensor->SetAoi({0, 0, x1, 239}, false), 0);
        ExpectRegisters(Chip(), {{"SGTOG1_0", start}, {"SGTOG2_0", end}, {"SGACTLINE", line}});
    }
}

TEST_F(LegacyCcdTiming, AreasAreCheckedByColorAndHeight)
{
    Start(kIcx098 + 1);
    // Each area breaks a rule: odd left edge, odd top edge, odd width, a right edge beyond the
    // sensor, 119 rows as too few, and a left edge that wraps around to a huge unsigned number.
    for (const Rect& area : {Rect{1, 0, 638, 479},
                             {0, 1, 639, 479},
                             {0, 0, 638, 479},
                             {0, 0, 641, 479},
                             {0, 0, 639, 118},
                             {0u - 2, 0, 639, 479}})
        EXPECT_EQ(sensor->SetAoi(area, false), kInvalidParameter);
    ASSERT_EQ(sensor->SetBinning(0x11), 0);
    EXPECT_EQ(Timing().GetVerticalFactor(), 2);
    // The least height shrinks with the vertical factor: 60 rows are accepted here, whereas 119
    // were refused without binning.
    EXPECT_EQ(sensor->SetAoi({0, 0, 639, 59}, false), 0);
}

TEST_F(LegacyCcdTiming, AnImageThatWouldBeginTooLateLeavesTheFormerArea)
{
    CcdTimingDescription slow = IcxModelOf(SensorFamily::ICX098).description;
    slow.patterns[FastTransfer].lengthUnit = 260; // a row takes a line
    StartWith(slow);
    ASSERT_EQ(Timing().ApplyAoi({8, 44, 327, 243}), 0);
    // 63 is the most that six bits hold. Top row 44 uses it up, so an area from row 45 can't be
    // expressed and has to be refused.
    EXPECT_EQ(Chip().Get6("VDRISE"), 63);
    // Read before the refused call, since a refusal must leave the registers as well as the
    // remembered area alone.
    const int lines = Chip().Get12("VDLEN");
    EXPECT_EQ(Timing().ApplyAoi({0, 45, 639, 479}), kInvalidParameter);
    EXPECT_EQ(Timing().GetCurrentAoi(), (CcdArea{8, 44, 327, 243}));
    EXPECT_EQ(Chip().Get12("VDLEN"), lines);
}

TEST_F(LegacyCcdTiming, PulsesMayKeepTheirTimeAtAnotherClock)
{
    CcdTimingDescription scaled = IcxModelOf(SensorFamily::ICX098).description;
    // The clock of 15 is 1.5 times this reference, so pulses need 1.5 times the clocks to last as
    // long. The gate pulse takes 554 - 507 = 47 clocks, against 31 in the unscaled test: 31 × 1.5
    // = 46.5.
    scaled.referenceClock = 10;
    scaled.scalesWithClock = scaled.gateKeepsUnit = scaled.retimesClamp = scaled.noLineMode = true;
    StartWith(scaled);
    ASSERT_EQ(Timing().ApplyPixelClock(15), 0);
    ASSERT_EQ(Timing().SetVerticalBinning(0, {.polarity = 1, .pauseMs = 60000}), 0);
    // Taken after SetVerticalBinning, so the pause of 60000 ms has to fall within ApplyAoi.
    const uint64_t start = platform::TickMs();
    ASSERT_EQ(Timing().ApplyAoi({0, 0, 639, 479}), 0);
    ExpectRegisters(Chip(), {{"VTPLEN0", 108},
                             {"HDLEN1", 816},
                             {"SGTOG1_0", 507},
                             {"SGTOG2_0", 554},
                             {"SGPOL1", 1},
                             {"VTP_SGLINEMODE", 0}});
    EXPECT_GE(platform::TickMs() - start, 60010u);
}

// ---- Frame rate and exposure

TEST_F(LegacyCcdTiming, FrameRatesAreLimitedAndStayWhenSetAgain)
{
    for (const uint16_t id : kAll) {
        Start(id);
        const TimeRange range = Timing().GetFrameTimeRange(kClock);
        for (const double fps : {0.0, 3.3, 7.0, 1e9, double{NAN}}) {
            // A rate of 0 makes the period infinite, which clamps to the longest; 1e9 clamps to
            // the shortest. NaN is handled apart because std::clamp would hand it through.
            const double period =
                std::isnan(fps) ? range.minimum : std::clamp(1 / fps, range.minimum, range.maximum);
            // ApplyFrameRate returns the limited wish almost exactly, while GetFrameRateForClock
            // tells what the registers reach, up to one increment away.
            EXPECT_NEAR(1 / Timing().ApplyFrameRate(fps, kClock, false), period, 1e-9) << id << " " << fps;
            const double reached = Timing().GetFrameRateForClock(kClock);
            EXPECT_NEAR(1 / reached, period, range.increment);
            // Setting the reached rate again must give the identical number, or repeated calls
            // would drift by rounding.
            Timing().ApplyFrameRate(reached, kClock, false);
            EXPECT_EQ(Timing().GetFrameRateForClock(kClock), reached);
        }
        EXPECT_EQ(Timing().ApplyFrameRate(-1, kClock, false), -1);
    }
}

TEST_F(LegacyCcdTiming, ALargerAreaShortensAnExtensionThatNoLongerFits)
{
    Start(kIcx415);
    ASSERT_EQ(sensor->SetAoi({0, 0, 767, 119}, false), 0);
    // A rate of 0 asks for the slowest images, so the small area gets its longest extension, which
    // is too long once the area grows to 576 rows.
    Timing().ApplyFrameRate(0, kClock, true);
    ASSERT_EQ(sensor->SetAoi({0, 0, 767, 575}, false), 0);
    camera.Take();
    ASSERT_EQ(Timing().ProgramExposure(0, 0), 0);
    const std::vector<uint8_t> record = camera.Take().back();
    // Bytes 14 and 15 hold the value, high byte first; 4095 is the largest that twelve bits can
    // carry.
    EXPECT_EQ(record.at(14) << 8 | record.at(15), 4095);
}

TEST_F(LegacyCcdTiming, ExposuresComeWithinALineAndStayWhenSetAgain)
{
    for (const uint16_t id : kAll) {
        Start(id);
        for (const CcdArea area : {Timing().GetSensorAoiRect(), CcdArea{0, 230, 15, 469}}) {
            ASSERT_EQ(Timing().ApplyAoi(area), 0);
            // Slower than the area's own rate, so exposures are tried with an extended frame.
            Timing().ApplyFrameRate(Timing().GetFrameRateForClock(kClock) * 0.9, kClock, true);
            const auto [shortest, longest, line] = Timing().GetExposureRange(kClock).value();
            // 0 asks for the longest exposure, whereas a tiny positive time is raised to the
            // shortest.
            EXPECT_NEAR(Timing().ApplyExposure(0, kClock), longest, 1e-9) << id;
            EXPECT_NEAR(Timing().ApplyExposure(1e-6, kClock), shortest, 1e-9) << id;
            // Steps of 0.7 lines near the longest exposure hit different fractions of a line.
            // Beyond 6.3 lines the step is a ninth of the distance, 10 lines at 90, which keeps
            // the loop short. The first failure ends it.
            for (double ms = longest; ms > shortest && !HasFailure();
                 ms -= std::max(line * 0.7, (longest - ms) / 9)) {
                const double reached = Timing().ApplyExposure(ms, kClock);
                EXPECT_NEAR(reached, ms, line) << id;
                EXPECT_EQ(Timing().ApplyExposure(reached, kClock), reached) << id;
            }
        }
    }
}

TEST_F(LegacyCcdTiming, TriggeredExposuresAddWholeFrames)
{
    Start(kIcx274);
    Timing().SetTriggerMode(1);
    // In milliseconds; a line of 0.096 ms is 1920 clocks at 20 MHz.
    const double frame = Timing().GetFrameClocks() / (kClock * 1000.0), line = 0.096;
    // One frame needs no whole frames added, two need 2, and 30.5 are rounded down to 30. The
    // factor is always 4 more, so 34 in the last case.
    const struct
    {
        double frames;
        int whole;
    } cases[]{{1, 0}, {2, 2}, {30.5, 30}};
    for (const auto& [frames, whole] : cases) {
        EXPECT_NEAR(Timing().ApplyExposure(frames * frame, kClock), frames * frame, 2 * line);
        EXPECT_EQ(Timing().GetExposureFrameFactor(), whole + 4);
    }
    // The exposure of 30.5 frames is still set when the clock is halved, and it comes out at the
    // limit of 5000 ms.
    ASSERT_EQ(Timing().ApplyPixelClock(10), 0);
    EXPECT_NEAR(Timing().GetCurrentExposure(10), 5000, 2 * line) << "no longer than the sensor allows";

    const double before = Timing().GetCurrentExposure(10);
    camera.Lose(3, 1);
    // After a lost write the remembered exposure must stay the former one, as the new one was
    // never completely sent.
    EXPECT_EQ(Timing().ApplyExposure(1, 10), -1);
    EXPECT_EQ(Timing().GetCurrentExposure(10), before);
}

}
