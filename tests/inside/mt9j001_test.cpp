// What only the MT9J001 has, seen in its images and registers.
#include "core/library.h"
#include "device/device.h"
#include "tests/inside/simulated_camera.h"

#include <array>
#include <map>

namespace {

// Opens a simulated camera with this sensor, changes it through the C interface, and checks both
// the registers that result and the pictures that come out. Start opens a sensor on a chosen board
// and can be called again within a test to go on with another one. Changes add up between two
// starts, so the order of area, binning, scaler and clock matters. Replug is used in between to
// see that the settings are put back into a camera that was away.
constexpr uint8_t kBus = 0x10;
constexpr uint16_t kMono = 62, kColor = 63, kWithoutScaler = 79;
constexpr sim::Board kUsb2{0x40};

class Mt9j001 : public SimulatedCameraTest
{
protected:
    void Start(uint16_t id, sim::Board board = kUsb2) { OpenSensor({.sensorId = id, .board = board}); }
    // A register here is two bytes at consecutive addresses, the high one first, while the camera
    // stores single bytes.
    uint32_t Register(uint32_t address)
    {
        return camera->Register(kBus, address) << 8 | camera->Register(kBus, address + 1);
    }
    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t SetArea(VY_RECT area) { return Tell(vy_AOI, VY_AOI_SET, area); }

    void ExpectRegisters(const std::map<uint32_t, uint32_t>& wanted)
    {
        for (const auto& [address, value] : wanted)
            EXPECT_EQ(Register(address), value) << std::hex << address;
    }
};

TEST_F(Mt9j001, MakesItsClocksItself)
{
    Start(kColor);
    ASSERT_EQ(SetClock(25), 0);
    ExpectRegisters({{0x0304, 3}, {0x0306, 50}, {0x0302, 4}, {0x030A, 2}, {0x0300, 2}, {0x0308, 8}});
    EXPECT_EQ(Register(0x306E) >> 10, 3u << 3 | 3);
    // First and last pixel are inclusive and agree with the output size below: 3873 - 32 + 1 =
    // 3842 columns and 2755 - 8 + 1 = 2748 rows.
    ExpectRegisters({{0x300C, 7778}, {0x3004, 32}, {0x3008, 3873}, {0x3002, 8}, {0x3006, 2755}});
    ExpectRegisters({{0x034C, 3842}, {0x034E, 2748}});
    // A row of 7778 counts, at two counts for each cycle of 25 MHz, takes 7778 / 50 = 155.56
    // microseconds, the step of the exposure.
    EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_INC), 0.15556, 1e-5);
    // One more than the 36 that this board carries for the full image.
    EXPECT_EQ(SetClock(37), VY_ERROR_PARAMETER);

    // Every setting of the clock generator.
    Start(kColor, {0x80});
    SetArea({0, 0, 640, 480});
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    // Mostly neighbouring values, to meet both sides of a change of the generator's settings. The
    // period that the camera derives from its registers must match the rate told to the
    // application within one percent.
    for (const uint32_t clock : {9, 10, 15, 16, 23, 24, 34, 35, 50, 51, 96, 97, 100}) {
        SCOPED_TRACE(clock);
        ASSERT_EQ(SetClock(clock), 0);
        const auto output = camera->Programmed();
        ASSERT_TRUE(output);
        double rate = 0;
        ASSERT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        EXPECT_NEAR(output->periodMs * rate / 1000, 1, 0.01);
    }
    // The clock stands at 100 from the last round; the larger image without binning brings it down
    // to the limit.
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
    EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 90u) << "the board can't carry more";
}

TEST_F(Mt9j001, ScalesTheSensorIntoASmallerImage)
{
    Start(kColor);
    // The scaler works in sixteenths, so these are 17, 32 and 90 of them. The width is rounded
    // down to a multiple of 4: 3840 / 5.625 is 682.67, which gives 680.
    for (const double factor : {1.0625, 2.0, 5.625}) {
        SCOPED_TRACE(factor);
        ASSERT_EQ(vy_SetSensorScaler(handle, 1, factor), 0);
        EXPECT_EQ(Area().width, int(3840 / factor) / 4 * 4);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.factorX = factor, .factorY = factor, .tolerance = 7}));
    }
    ASSERT_EQ(SetClock(80), 0) << "small images leave room on the link";
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 80u);
    // 5.625 * 16 = 90, which shows that the factor itself survived, not just the clock.
    EXPECT_EQ(Register(0x0404), 90u);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.factorX = 5.625, .factorY = 5.625, .tolerance = 7}));
    // 129 sixteenths are beyond what the scaler takes.
    EXPECT_NE(vy_SetSensorScaler(handle, 1, 8.0625), 0);
    ASSERT_EQ(vy_SetSensorScaler(handle, 0, 1), 0);
    // The full image no longer leaves room for 80, so switching the scaler off has to lower the
    // clock as well.
    EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 36u);

    // Both rounds hand 448 columns to the scaler, the second after binning has halved 896. Half of
    // that is 224, below the 448 that an unscaled area needs.
    for (const auto& [binning, width] :
         {std::pair{int{VY_BINNING_OFF}, 448}, {VY_BINNING_X2 | VY_BINNING_Y2, 896}}) {
        ASSERT_EQ(SetArea({64, 64, width, 128}), 0);
        ASSERT_EQ(vy_SetBinning(handle, binning), 0);
        ASSERT_EQ(vy_SetSensorScaler(handle, 1, 2), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(Register(0x0404), 32u);
        EXPECT_EQ(Area().width, 224) << "the least that can be scaled";
        EXPECT_TRUE(Take(sim::Tiles));
        ASSERT_EQ(vy_SetSensorScaler(handle, 0, 1), 0);
    }

    Start(kWithoutScaler);
    EXPECT_NE(vy_SetSensorScaler(handle, 1, 2), 0);
}

TEST_F(Mt9j001, KeepsTheLeastWidthWhateverMadeTheImageSmaller)
{
    Start(kColor);
    // The area touches the right edge, 3344 + 496 = 3840. Halved it would be 248 wide, too little,
    // and widening it to 448 from column 1672 would run past column 1920, so it has to move left
    // as well.
    ASSERT_EQ(SetArea({3344, 160, 496, 160}), 0);
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X2), 0);
    const VY_RECT area = Area();
    EXPECT_EQ(area.width, 448);
    // The scaler is off already. Switching it off again must not compute the area anew from the
    // narrower one that was asked for first.
    EXPECT_EQ(vy_SetSensorScaler(handle, 0, 1), 0);
    EXPECT_EQ(Area().width, area.width);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Area().x, area.x);
    // The position counts image pixels, so the left edge lies at twice that column on the sensor;
    // the rows are not reduced.
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = 2 * area.x, .top = area.y, .factorX = 2}));
}

TEST_F(Mt9j001, TakesAllFormatsWhateverMadeTheImageSmaller)
{
    // The size does not divide well by four: 2740 / 4 is 685 and 1974 / 4 is 493.5. Rounding on
    // the way there and back must not leave anything that stops the formats at the end.
    constexpr VY_RECT kArea{8, 6, 2740, 1974}, kWholeSensor{0, 0, 3840, 2748};
    Start(kMono);
    for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
        ASSERT_EQ(SetArea(kArea), 0);
        ASSERT_EQ(reduce(handle, VY_BINNING_X4 | VY_BINNING_Y4), 0);
        ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
    }
    ASSERT_EQ(SetArea(kWholeSensor), 0);
    for (const uint32_t format : {4u, 8u})
        EXPECT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format), 0) << format;
}

// For a global shutter the board closes it row by row, and has to know how long they take.
TEST_F(Mt9j001, TellsTheBoardHowLongItsRowsTake)
{
    Start(kColor, kUsb2);
    // This board offers no global shutter: the capabilities are 0 and switching it on is refused.
    EXPECT_EQ(vy_SetGlobalShutter(handle, VY_GET_GLOBAL_SHUTTER_CAPS), 0);
    EXPECT_NE(vy_SetGlobalShutter(handle, 1), 0);
    Start(kColor, {0x81});
    ASSERT_EQ(vy_SetGlobalShutter(handle, 1), 0);
    // A void lambda, as ASSERT_EQ needs. It is called after each change that can alter the length
    // of a row, because the board has to be told anew.
    const auto expectRowTime = [&] {
        uint32_t quarters = 0; // of a microsecond
        ASSERT_EQ(GetLibrary().GetDevice(handle)->link.GetGlobalResetTime(&quarters), 0);
        // Milliseconds times 4000 are quarters of a microsecond, cut to a whole number: 0.15556 ms
        // gives 622. The small addend keeps a product just below a whole number from losing one.
        EXPECT_EQ(quarters, uint32_t(Ask<double>(vy_Exposure, VY_EXPOSURE_INC) * 4000 + 1e-6));
    };
    expectRowTime();
    ASSERT_EQ(SetClock(40), 0);
    expectRowTime();
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    expectRowTime();
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
    ASSERT_EQ(vy_SetSensorScaler(handle, 1, 2), 0);
    expectRowTime();
}

TEST_F(Mt9j001, KeepsToItsGridOfAreas)
{
    Start(kColor);
    EXPECT_EQ(Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN).x, 448);
    // 444 fits the step of 4 but is one step below the least width.
    EXPECT_NE(SetArea({0, 0, 444, 100}), 0);
    EXPECT_EQ(Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_INC).x, 4);
    // Mirroring doubles the step of the width, so a width valid before may be off the grid
    // afterwards.
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    EXPECT_EQ(Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_INC).x, 8);
}

TEST_F(Mt9j001, HasGainsInStages)
{
    Start(kColor);
    // Master 9 sets bit 1 of 0x3172. The green gain goes to two registers, 0x3056 and 0x305C, and
    // blue fills all nine bits with 511.
    ASSERT_EQ(vy_SetHardwareGain(handle, 9, 31, 32, 94), 0);
    EXPECT_EQ(Register(0x3172) & 2, 2u);
    EXPECT_EQ(Register(0x305A) & 0x1FF, 127u);
    EXPECT_EQ(Register(0x3056) & 0x1FF, 195u);
    EXPECT_EQ(Register(0x305C) & 0x1FF, 195u);
    EXPECT_EQ(Register(0x3058) & 0x1FF, 511u);
    ASSERT_EQ(vy_SetHardwareGain(handle, 10, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    EXPECT_EQ(Register(0x3172) & 2, 0u);
    // Master gain and color gain share this word: the new stage goes into the upper bits, and the
    // 127 of red has to stay in the lower nine.
    EXPECT_EQ(Register(0x305A), (2u << 12) + 127);

    // The factory evens out the pixels of a mono sensor by gains for each color.
    Start(kMono);
    // The four factory values differ, 100 to 103, so a mixed-up register would show. Setting the
    // master gain must keep them.
    ASSERT_EQ(vy_SetHardwareGain(handle, 0, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    ExpectRegisters(
        {{0x305A, 0x1200 + 100}, {0x3056, 0x1200 + 101}, {0x305C, 0x1200 + 102}, {0x3058, 0x1200 + 103}});
}

TEST_F(Mt9j001, HasTestImages)
{
    Start(kColor);
    UseSmallArea();
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    EXPECT_EQ(Brightness(), 255);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_BLACK, 0), 0);
    EXPECT_EQ(Brightness(), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, 0x2000000, 4095), 0);
    const Picture green = Take(sim::Tiles, VY_CM_BGR8_PACKED, 24);
    // In BGR order channel 1 is green and channel 2 red.
    EXPECT_GT(green.Mean(1), green.Mean(2) + 100);
    EXPECT_NE(vy_SetSensorTestImage(handle, 0x20000, 5), 0);
}

TEST_F(Mt9j001, WaitsForASensorThatNeverGetsReadyOnlyForAWhile)
{
    Start(kColor);
    // Closed first, so that the next opening is what meets the changed registers. A wait without a
    // limit would hang here instead of returning an error.
    Close();
    camera->SetRegister(kBus, 0x0000, 0x2C);
    camera->SetRegister(kBus, 0x0001, 0x02);
    uint32_t opened = 0;
    EXPECT_NE(vy_InitCamera(&opened, 0), 0);
}

TEST_F(Mt9j001, OpensOrSaysWhyNot)
{
    Start(kColor);
    ExpectOpenToFailCleanly(3);
}

TEST_F(Mt9j001, GoesOnAfterAFailedChange)
{
    Start(kColor);
    const VY_RECT area = UseSmallArea();
    // Each change is paired with a way back, so that the next attempt starts from the same state
    // again.
    ExpectChangeToFailCleanly([&] { return SetArea({0, 0, 512, 32}); }, [&] { return SetArea(area); });
    ExpectChangeToFailCleanly([&] { return SetClock(10); }, [&] { return SetClock(24); });
    ExpectChangeToFailCleanly([&] { return vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2); },
                              [&] { return vy_SetBinning(handle, VY_BINNING_OFF); });
}

}
