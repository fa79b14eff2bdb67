// What only the 18-megapixel camera has, through the C interface and seen in its images.
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

namespace {

constexpr uint8_t kSensor = 0x37; // its bus address

constexpr sim::Board kLvds = sim::FastBoard(0x60).With(sim::capability::Usual);
constexpr sim::Board kMipi{.type = 0x62, .blockStatus = 2, .fastLink = true};
constexpr sim::Board kMipiWithTrigger{
    .type = 0x60, .blockStatus = 2, .blockFlags = sim::Board::kFastLink, .fastLink = true};

// Each test chooses its board by Use, which may come several times in a test. A setting has to be
// written before the Use that shall find it.
class AptinaCamera : public CameraFamilyTest
{
protected:
    void Use(const sim::Board& board) { CameraFamilyTest::Use(547, board); }

    void UseSetting(const std::string& line)
    {
        // The file is written as a whole, so it holds just the one line given last.
        m_folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\n" + line + '\n');
    }

    Words Registers(std::initializer_list<uint16_t> addresses)
    {
        Words words;
        for (const uint16_t address : addresses)
            words.push_back(camera->Register(kSensor, address));
        return words;
    }

    double Exposure() { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); }
    int32_t Service(uint32_t address, uint32_t value)
    {
        // The tests that call this allow it by kAllowService before they open the camera.
        return vy_WriteFPGARegister(handle, kBySensor, address, &value, nullptr, sizeof value);
    }

    static constexpr uint32_t kBySensor = 10;
    static constexpr const char* kAllowService = "WriteFPGARegisterAllowed = 1179666241";

private:
    const SettingsFolder m_folder;
};

TEST_F(AptinaCamera, EveryClockGivesImages)
{
    const struct
    {
        sim::Board board;
        size_t count;
        uint32_t usual, lowest, highest;
    } cases[]{{kLvds, 47, 144, 96, 432}, {kMipi, 9, 140, 100, 260}};
    for (const auto& [board, count, usual, lowest, highest] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(board));
        const Words clocks = Clocks();
        // Compares all four at once, so a failure shows the whole list of clocks at a glance.
        EXPECT_EQ((Words{uint32_t(clocks.size()), Clock(), clocks.front(), clocks.back()}),
                  (Words{uint32_t(count), usual, lowest, highest}));
        const VY_RECT area = UseSmallArea();
        for (const uint32_t clock : clocks) {
            SCOPED_TRACE(std::to_string(clock) + " MHz");
            ASSERT_EQ(SetClock(clock), 0);
            ASSERT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y}));
        }
        // 110 MHz lies within the range of both boards but is none of their clocks, so it must be
        // refused and not rounded.
        EXPECT_NE(SetClock(110), 0);
    }
}

TEST_F(AptinaCamera, ReadsMoreColumnsThanTheImageHas)
{
    constexpr uint16_t kFirst = 0x0344, kLast = 0x0348, kWidth = 0x034C;
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    ASSERT_EQ(SetArea({0, 0, 320, 240}), 0);
    // Columns 8 to 343 are 336, that is 16 more than the image has. The MIPI board below reads 324
    // for the same image, 8 to 331.
    EXPECT_EQ(Registers({kFirst, kLast, kWidth}), (Words{8, 343, 338}));
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    EXPECT_EQ(Registers({kFirst, kLast}), (Words{0, 325}));

    ASSERT_NO_FATAL_FAILURE(Use(kMipi));
    ASSERT_EQ(SetArea({0, 0, 320, 240}), 0);
    EXPECT_EQ(Registers({kFirst, kLast, kWidth}), (Words{8, 331, 324}));
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    ASSERT_EQ(SetArea({0, 0, 320, 240}), 0);
    // Binning doubles the columns read, so the last one moves from 331 to 653, while the width put
    // out stays at 324.
    EXPECT_EQ(Registers({kFirst, kLast, kWidth}), (Words{8, 653, 324}));
}

// Lines in memory are longer than the image, by another amount for every width, binning and kind of clock.
TEST_F(AptinaCamera, MipiLinesOfAnyLengthGiveStraightImages)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMipi));
    for (const int32_t binning : {0, VY_BINNING_X2 | VY_BINNING_Y2}) {
        ASSERT_EQ(vy_SetBinning(handle, binning), 0);
        const double factor = binning ? 2 : 1;
        for (const uint32_t clock : {140u, 240u}) {
            ASSERT_EQ(SetClock(clock), 0);
            for (const int width : {320, 324, 328, 332}) {
                SCOPED_TRACE(testing::Message() << width << " columns, " << clock << " MHz, " << factor);
                ASSERT_EQ(SetArea({16, 20, width, 240}), 0);
                // The tiles are known by their place on the sensor, so the corner of the area is
                // multiplied by the binning. A wrong line length would shift each row against the
                // one before and break the tiles.
                EXPECT_TRUE(ShowsTiles(
                    Take(sim::Tiles), {int(16 * factor), int(20 * factor), factor, factor, false, false, 6}));
            }
        }
    }
}

TEST_F(AptinaCamera, BinsAndSkipsUpToAQuarter)
{
    constexpr int32_t kQuarter = VY_BINNING_X4 | VY_BINNING_Y4;
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
        ASSERT_EQ(reduce(handle, kQuarter), 0);
        // At a quarter 1224 columns are left, and the largest width is what remains of them to the
        // right of the area.
        EXPECT_EQ(Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX).x, 1224 - Area().x);
        ASSERT_EQ(SetArea({96, 80, 400, 300}), 0);
        // The area is given in reduced pixels: 96 and 80 are column 384 and row 320 of the sensor.
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {384, 320, 4, 4, false, false, 7}));
        // 1200 + 320 is 1520, more than the 1224 columns that a quarter has.
        EXPECT_NE(SetArea({1200, 0, 320, 240}), 0) << "beyond the sensor";
        ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
    }
    // This board refuses to bin by four but can skip by four.
    ASSERT_NO_FATAL_FAILURE(Use(kMipi));
    EXPECT_NE(vy_SetBinning(handle, kQuarter), 0);
    EXPECT_EQ(vy_SetSubSampling(handle, kQuarter), 0);
}

TEST_F(AptinaCamera, ExposesForManySeconds)
{
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    // Without the setting the capability is missing and the request for long exposures fails.
    EXPECT_FALSE(Ask<uint32_t>(vy_Exposure, VY_EXPOSURE_CAPS) & 4);
    EXPECT_NE(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);

    UseSetting("Mtp001LongExpSupport = 1");
    // The camera has to be opened again, since the setting was written after the first Use.
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    UseSmallArea();
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_MAX), 29824, 1);
    for (const double ms : {500.0, 10000.0, 29000.0}) {
        ASSERT_EQ(Expose(ms), 0);
        EXPECT_NEAR(Exposure(), ms, ms * 0.001);
        // The brightness grows by one for every 50 ms and stops at the largest value: 500 ms give
        // 10, 10000 ms give 200, and 29000 ms would give 580 but show 255.
        EXPECT_NEAR(Brightness(1), std::min(ms / 50, 255.0), 6);
        EXPECT_NEAR(camera->Programmed()->exposureMs, ms, ms * 0.001);
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        // The frame rate has to follow the exposure: 500 ms allow two images a second, 10000 ms
        // only one in ten seconds.
        EXPECT_NEAR(rate, 1000 / ms, 0.01);
    }
    EXPECT_NE(vy_SetGlobalShutter(handle, 1), 0);

    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
    // The 29 seconds set last do not fit the usual range, so the exposure falls to the longest one
    // there.
    EXPECT_DOUBLE_EQ(Exposure(), Ask<double>(vy_Exposure, VY_EXPOSURE_MAX));
    EXPECT_NEAR(camera->Programmed()->exposureMs, Exposure(), 0.1);
}

TEST_F(AptinaCamera, GainsReachTheImageOnEveryWay)
{
    constexpr uint32_t kBoardMultipliesColors = 0x8001;
    const struct
    {
        sim::Board board;
        double highest;
    } cases[]{{kLvds, 16}, {kMipi, 10}};
    // Reads what the sensor is programmed with, so the registers and the image are checked apart
    // from each other.
    const auto now = [&] { return camera->Programmed()->gains; };
    for (const auto& [board, highest] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(board));
        UseSmallArea();
        ASSERT_EQ(vy_SetHardwareGain(handle, 100, 0, 0, 0), 0);
        EXPECT_NEAR(now().green, highest, 0.01);
        ASSERT_EQ(vy_SetHardwareGain(handle, 0, 0, 0, 0), 0);
        // The brightness without gain is measured on each board anew, as the measure for the
        // gained image.
        const double wall = Brightness(20);
        ASSERT_EQ(vy_SetHardwareGain(handle, 50, 0, 0, 0), 0);
        // This only asks which factor a gain of 50 means. It comes in hundredths, so 100 stands
        // for 1.
        const int factor = vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_GET, 100);
        EXPECT_NEAR(now().green, factor / 100.0, 0.005);
        EXPECT_NEAR(Brightness(20), wall * factor / 100, 10);
    }
    UseSetting(kAllowService);
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    ASSERT_EQ(Service(kBoardMultipliesColors, 0), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 0, 100, 0, 0), 0);
    // With red at 100 and blue at 0 the ratio is 4 * 1.95 / 1.5 = 5.2.
    EXPECT_NEAR(now().red / now().blue, 4 * 1.95 / 1.5, 0.01) << "the sensor multiplies them itself";
    EXPECT_NE(vy_SetGainBoost(handle, 1), 0);
}

TEST_F(AptinaCamera, HotPixelsAreHiddenBySensorAndLibrary)
{
    constexpr int kColumn = 100, kRow = 60;
    const uint32_t wall = 50;
    for (const sim::Board& board : {kLvds, kMipi}) {
        ASSERT_NO_FATAL_FAILURE(Use(board));
        // The area begins at the corner of the sensor, so the place of the defect is the same on
        // the sensor and in the image.
        ASSERT_EQ(SetArea({0, 0, 328, 240}), 0);
        camera->HotPixels({{kColumn, kRow}});
        // The wall is flat, so the brightest sample is 50 while the defect is hidden and 255 once
        // it shows.
        const auto brightest = [&] {
            return std::ranges::max(Take(sim::Flat(wall, wall, wall), VY_CM_SENSOR_RAW8).bytes);
        };
        EXPECT_EQ(brightest(), wall);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SENSOR_OFF, nullptr, 0), 0);
        EXPECT_EQ(brightest(), 255u);
        // The choice to switch the sensor's correction off must outlast unplugging.
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(brightest(), 255u) << "as it was";

        // The list begins with the number of pixels, followed by column and row of each.
        uint16_t list[]{1, kColumn, kRow};
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
        EXPECT_EQ(brightest(), wall);
        // Mirroring moves the defect within the image while the list stays the same, so the
        // library has to mirror the place too.
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        EXPECT_EQ(brightest(), wall) << "mirrored";
    }
}

TEST_F(AptinaCamera, RowsCanBeginTogetherWithATrigger)
{
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    UseSmallArea();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(Expose(10), 0);
    const auto lastToFirstRow = [&] {
        const Picture picture = Take(sim::Wall(150, 150, 150), VY_CM_SENSOR_RAW8);
        // The last row but one has the colours of row 0 if the height is even, so the two samples
        // can be compared.
        return double(picture.At(0, picture.height - 2)) / picture.At(0, 0);
    };
    EXPECT_NEAR(lastToFirstRow(), 1, 0.01);
    // Now all rows begin together but are still read one after the other, so lower rows collect
    // light for longer. The flash may fire only once this is over for none of them.
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_START), 0);
    const auto flash = Ask<VY_PAIR>(vy_IO, VY_IO_GLOBAL_FLASH);
    // The delay of the flash is the extra time of the last row. A delay of 3000 us on top of 10000
    // us would make it 1.3 times as bright. Delay and length together fill the exposure.
    EXPECT_NEAR(lastToFirstRow(), 1 + flash.x / 10000.0, 0.05);
    EXPECT_NEAR(flash.x + flash.y, 10000, 100);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER), 0);
    EXPECT_NEAR(lastToFirstRow(), 1, 0.01);

    ASSERT_NO_FATAL_FAILURE(Use(kMipi));
    EXPECT_NE(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_START), 0);
}

TEST_F(AptinaCamera, TheSensorSwitchesTheFlashOfSmallBoards)
{
    constexpr uint16_t kFlash = 0x3046, kLength = 0x3048;
    ASSERT_NO_FATAL_FAILURE(Use(kMipi));
    // This is the state without a flash, to which vy_ResetToDefault must return at the end.
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0, 0x3FF}));
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_MODE, uint32_t{VY_FLASH_LIVE_LOW}), 0);
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH, VY_PAIR{0, 1000}), 0);
    // The length counts steps of 512 periods: 1000 us at 35 MHz are 35000 periods, or 68 whole
    // steps. The bit 0x10 is set for a length given in time and clear when the flash follows the
    // exposure.
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0x2090, 68})) << "1000 us at 35 MHz";
    ASSERT_EQ(vy_IO(handle, VY_IO_USE_GLOBAL_FLASH, nullptr, 0), 0);
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0x2080, 0x3FF})) << "the exposure";
    // A second would be 68359 steps, too many for 16 bits, so the register is set to its largest
    // value.
    ASSERT_EQ(vy_SetFlashDelay(handle, 0, 1'000'000), 0);
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0x2090, 0xFFFF})) << "the longest";
    ASSERT_EQ(vy_SetFlashDelay(handle, 0, 1000), 0);
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0x2090, 68}));
    ASSERT_EQ(SetClock(240), 0);
    // The length is worked out anew for the new clock. 240 instead of 140 MHz makes 60 MHz from
    // the 35, and 60000 / 512 gives 117.
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0x2090, 117}));
    Replug();
    EXPECT_EQ(Registers({kFlash}), (Words{0x2090}));
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(Registers({kFlash, kLength}), (Words{0, 0x3FF}));
}

TEST_F(AptinaCamera, TestImagesShowTheirColours)
{
    constexpr uint32_t kBars = 0x400, kRed = 0x1000000, kGreen = 0x2000000;
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    UseSmallArea();
    const auto show = [&](uint32_t image, int32_t value) {
        EXPECT_EQ(vy_SetSensorTestImage(handle, image, value), 0);
        return Take(sim::Flat(80, 80, 80), VY_CM_SENSOR_RAW8);
    };
    // Takes the four samples of the colour mosaic, two from each of the first two rows.
    const auto corner = [](const Picture& picture) {
        return Words{picture.At(0, 0), picture.At(1, 0), picture.At(0, 1), picture.At(1, 1)};
    };
    EXPECT_EQ(corner(show(VY_TEST_IMAGE_WHITE, 0)), (Words{255, 255, 255, 255}));
    // Values have 12 bits, the image 8: 0x800 / 16 is 128. Green fills the two middle samples, and
    // the other two keep the white set before.
    EXPECT_EQ(corner(show(kGreen, 0x800)), (Words{255, 128, 128, 255})) << "the others stay";
    const Words withRed = corner(show(kRed, 0x400));
    // Red may be the first or the last sample of the mosaic, so only the sum of these two is
    // compared: 0x400 / 16 = 64 for red and 255 for the other.
    EXPECT_EQ((Words{withRed[0] + withRed[3], withRed[1], withRed[2]}), (Words{64 + 255, 128, 128}));
    EXPECT_EQ(corner(show(VY_TEST_IMAGE_BLACK, 0)), (Words{0, 0, 0, 0}));
    const Picture bars = show(kBars, 0);
    EXPECT_EQ(corner(bars), (Words{255, 255, 255, 255}));
    // The bars run from white at the left to black at the right.
    EXPECT_EQ(bars.At(bars.width - 2, 0), 0u);
    EXPECT_EQ(corner(show(VY_TEST_IMAGE_OFF, 0)), (Words{80, 80, 80, 80}));
}

TEST_F(AptinaCamera, TwelveBitsHaveClocksOfTheirOwn)
{
    constexpr uint32_t kTen = 2, kTwelve = 4;
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    const VY_RECT area = UseSmallArea();
    ASSERT_EQ(SetClock(432), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, kTwelve), 0);
    // 432 MHz does not exist in twelve bits, so the clock falls to the highest there is, 328.
    EXPECT_EQ((Words{Clock(), Clocks().back()}), (Words{328, 328}));
    EXPECT_TRUE(camera->Programmed());
    // Both the depth and its clock have to come back after unplugging, in spite of the different
    // list of clocks in ten bits.
    Replug();
    EXPECT_EQ(Ask<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_BIT_DEPTH), kTwelve);
    EXPECT_EQ(Clock(), 328u);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y}));

    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, kTen), 0);
    // The list reaches up to 432 again.
    EXPECT_EQ(Clocks().back(), 432u);
    EXPECT_NE(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 3), 0);
}

TEST_F(AptinaCamera, ADeepColorModeLeavesTheHighestClocks)
{
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    UseSmallArea();
    ASSERT_EQ(SetClock(432), 0);
    // Ten bits hold the same brightness four times as large, 200 << 2 = 800. Taking this image is
    // also what lowers the clock checked below.
    EXPECT_EQ(Take(sim::Flat(200, 200, 200), VY_CM_SENSOR_RAW10, 16).Mean(), 200 << 2);
    EXPECT_EQ(Clock(), 384u);
}

TEST_F(AptinaCamera, TellsItsTemperature)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMipi));
    camera->SetRegister(kSensor, 0x30B2, 332);
    EXPECT_NEAR(Ask<double>(vy_DeviceFeature, VY_DEVICE_FEATURE_TEMPERATURE), 0.065, 0.001);
    EXPECT_EQ(Ask<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_RAW_TEMPERATURE), 332u);
}

// Registers that an application writes directly stay while the sensor has no power.
TEST_F(AptinaCamera, ServiceCommandsLeaveImages)
{
    constexpr uint16_t kOwn = 0x3ECA;
    UseSetting(kAllowService);
    ASSERT_NO_FATAL_FAILURE(Use(kLvds));
    const VY_RECT area = UseSmallArea();
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    // The value is written past the library's own settings. It has to be there after each command
    // below, even if the sensor was restarted in between.
    ASSERT_EQ(Service(kOwn, 0x1234), 0);
    for (const auto& [address, value] :
         {std::pair{0x8101, 60}, {0x8301, 7}, {0x8901, 1}, {0x8902, 1}, {0x8903, 1}}) {
        SCOPED_TRACE(address);
        ASSERT_EQ(Service(address, value), 0);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y, .leftRight = true}));
        EXPECT_EQ(Registers({kOwn}), (Words{0x1234}));
    }
    // The clock in use must stay in the list, so a command that would remove it is refused. The
    // value read back is the 7 from before.
    EXPECT_NE(Service(0x8301, 0), 0) << "144 MHz would be gone";
    uint32_t value = 0;
    EXPECT_EQ(vy_ReadFPGARegister(handle, kBySensor, 0x8301, &value, sizeof value), 0);
    EXPECT_EQ(value, 7u);
    EXPECT_NE(Service(0x8101, 0xFFFF), 0) << "no such lines";
    EXPECT_NE(Service(0x8100, 0), 0);
    // The refused commands must leave the camera as it was, with its area, its mirroring and its
    // images.
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y, .leftRight = true}));
}

TEST_F(AptinaCamera, LiveImagesGoOnThroughEveryChange)
{
    for (const sim::Board& board : {kLvds, kMipi}) {
        ASSERT_NO_FATAL_FAILURE(Use(board));
        UseSmallArea();
        Prepare();
        camera->Pattern(sim::Wall(60, 60, 60));
        RegisteredEvent images(handle, VY_EV_IMAGE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        const std::function<int32_t()> changes[]{
            [&] { return SetClock(Clocks().back()); },
            [&] { return vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0); },
            [&] { return Expose(2); },
            [&] { return vy_SetHardwareGain(handle, 40, 10, 10, 10); },
            [&] {
                return Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{160, 80});
            },
            [&] { return SetClock(Clocks().front()); },
        };
        // The changes build on each other, so the later ones meet a camera that is already
        // mirrored and has another clock, exposure and gain.
        for (const auto& change : changes) {
            ASSERT_EQ(change(), 0);
            // Clears the event of an image from before the change, so it cannot stand in for one
            // of the three awaited next.
            images.Take(0);
            for (int n = 0; n < 3; ++n)
                ASSERT_NE(images.Take(kPatienceMs), 0u);
        }
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }
}

TEST_F(AptinaCamera, AFailingRequestGivesAnErrorOrImages)
{
    for (const sim::Board& board : {kLvds, kMipiWithTrigger}) {
        ASSERT_NO_FATAL_FAILURE(Use(board));
        // The two areas differ in place and in width, so changing between them takes several
        // settings, and a failure can fall between them.
        const VY_RECT area{64, 64, 320, 240}, other{8, 8, 360, 240};
        const Words clocks = Clocks();
        ASSERT_EQ(SetArea(area), 0);
        // The second function brings the first area back, so that the change starts from a known
        // state.
        ExpectChangeToFailCleanly([&] { return SetArea(other); }, [&] { return SetArea(area); });
        ExpectChangeToFailCleanly([&] { return SetClock(clocks.back()); },
                                  [&] { return SetClock(clocks.front()); }, 3);
        ExpectChangeToFailCleanly([&] { return vy_SetBinning(handle, 3); },
                                  [&] { return vy_SetBinning(handle, VY_BINNING_OFF); });
        ExpectOpenToFailCleanly(3);
    }
}

}
