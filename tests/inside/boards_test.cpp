// What boards do to images by their capabilities, and sensors with flaws, through the C interface.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "pictures/image_file.h"
#include "tests/eventually.h"
#include "tests/inside/simulated_camera.h"

#include <cmath>
#include <set>
#include <vector>

namespace {

constexpr uint16_t kImx178Color = 567;

// Each test opens the boards it needs, often several in a loop, and a later open takes the place
// of the earlier one.
struct Boards : SimulatedCameraTest
{
    // A fatal failure leaves only this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
    // The area is taken anew each time, because it belongs to the camera just opened.
    void OpenOn(uint16_t sensorId, const sim::Board& board)
    {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId, .board = board}));
        area = UseSmallArea();
    }

    // Images in this mode are then finished by the board and not by the library. The board must
    // offer the matching pixel type.
    void LetCameraConvert(int32_t mode)
    {
        ASSERT_EQ(vy_SetColorConverter(handle, mode, VY_CONVERTER_CAMERA), 0);
    }

    // Where the images lie on the sensor. Simulated scenes are placed in sensor coordinates, so
    // comparisons need this offset.
    VY_RECT area{};
};

TEST_F(Boards, OfEachBlockStatusKeepPlaceAndColoursWhenTheSensorMirrors)
{
    for (const uint32_t status : {0, 1, 2, 3}) {
        SCOPED_TRACE(status);
        ASSERT_NO_FATAL_FAILURE(OpenOn(8, {.type = 0x40, .blockStatus = status}));
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y, .leftRight = true}));
        // Raw pixels show whether the order of the colour filters survived. The first pixel must
        // still be red, 200, and its diagonal neighbour blue, 20. A mirrored row without a shift
        // would start with green, 80.
        const Picture raw = Take(sim::Flat(200, 80, 20), VY_CM_SENSOR_RAW8);
        EXPECT_EQ(raw.At(0, 0), 200u);
        EXPECT_EQ(raw.At(1, 1), 20u);
    }
}

TEST_F(Boards, BinAndSubsampleWhatTheSensorCannot)
{
    const struct
    {
        // Binning and subsampling have the same signature and take the same mode constants, so one
        // pointer type serves both.
        decltype(&vy_SetBinning) reduce;
        int32_t mode, x, y;
    } cases[]{
        {vy_SetBinning, VY_BINNING_X2 | VY_BINNING_Y2, 2, 2},
        {vy_SetBinning, VY_BINNING_X4, 4, 1},
        {vy_SetSubSampling, VY_BINNING_X2 | VY_BINNING_Y4, 2, 4},
    };
    for (const auto& [reduce, mode, x, y] : cases) {
        SCOPED_TRACE(mode);
        const sim::Board board =
            sim::FastBoard(0x60).With(sim::capability::Binning | sim::capability::Subsampling);
        // Not OpenOn, since that would choose the area before the reduction is set.
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 550, .board = board}));
        ASSERT_EQ(reduce(handle, mode), 0);
        area = UseSmallArea();
        // The area counts reduced pixels, so its place on the sensor is multiplied by the factors.
        // With 2 and 4, an area at 16, 8 would start at 32, 32.
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x * x, area.y * y, double(x), double(y)}));
    }
}

TEST_F(Boards, SendColoursInEachOrder)
{
    using namespace sim::pixels;
    sim::Board board = sim::FastBoard(0x60);
    // The board offers all four types at once, so each mode has to pick its own.
    board.pixelTypes = Rgb8 | Bgr8 | Bgra8 | Yuv422;
    ASSERT_NO_FATAL_FAILURE(OpenOn(551, board));
    // All rows describe the same colour, red 200, green 80 and blue 20, as its first bytes in
    // memory. The brightness in the last row is 0.299 * 200 + 0.587 * 80 + 0.114 * 20, about 109,
    // and stands twice because four bytes hold two pixels.
    const struct
    {
        int32_t mode, bits;
        std::vector<uint8_t> first;
    } cases[]{
        {VY_CM_RGB8_PACKED, 24, {200, 80, 20}},
        {VY_CM_BGR8_PACKED, 24, {20, 80, 200}},
        {VY_CM_BGRA8_PACKED, 32, {20, 80, 200, 0}},
        {VY_CM_UYVY_PACKED, 16, {77, 109, 194, 109}},
    };
    for (const auto& [mode, bits, first] : cases) {
        LetCameraConvert(mode);
        Picture picture = Take(sim::Flat(200, 80, 20), mode, bits);
        // The wall has one colour, so comparing its first bytes is enough.
        picture.bytes.resize(first.size());
        EXPECT_EQ(picture.bytes, first) << mode;
    }
}

TEST_F(Boards, SendJpegFramesOfTheirOwnLength)
{
    ASSERT_NO_FATAL_FAILURE(OpenOn(8, {.type = 0x40, .pixelTypes = sim::pixels::Jpeg}));
    LetCameraConvert(VY_CM_JPEG);
    // A plain wall and tiles compress differently. Two distinct lengths at the end prove that each
    // frame reports its own and not a fixed size.
    std::set<uint32_t> lengths;
    for (const sim::Pattern pattern : {sim::Flat(9, 9, 9), sim::Tiles}) {
        const Picture frame = Take(pattern, VY_CM_JPEG, 24);
        VY_IMAGE_INFO info{};
        ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
        const uint32_t length = info.compressed_size;
        lengths.insert(length);
        // Checked fatally, because the index below is the length minus 1.
        ASSERT_GT(length, 2u);
        // A JPEG stream ends with the byte 0xD9. Finding it exactly at the end proves that the
        // length is neither too long nor cut.
        EXPECT_EQ(frame.bytes.at(length - 1), 0xD9);
    }
    EXPECT_EQ(lengths.size(), 2u);

    const Picture frame = InMemory();
    // A copy gives a buffer of the right size and layout to decode into, while the compressed
    // bytes stay untouched as the source.
    Picture decoded = frame;
    // It only points into the buffer of the copy, which therefore has to outlive the call.
    ImageMemoryDescriptor target{};
    target.address = decoded.bytes.data();
    target.width = decoded.width;
    target.height = decoded.height;
    target.pitch = decoded.pitch;
    target.bitsPerPixel = decoded.bits;
    ASSERT_EQ(Decompress(frame.bytes, target, VY_CM_BGR8_PACKED), 0u);
    EXPECT_TRUE(ShowsTiles(decoded, {.left = area.x, .top = area.y}));
}

TEST_F(Boards, ApplyTheirLookupTable)
{
    ASSERT_NO_FATAL_FAILURE(OpenOn(550, sim::FastBoard(0x60).With(sim::capability::LookupTable)));
    VY_LUT_PRESET negative{};
    negative.preset = VY_LUT_PRESET_NEGATIVE;
    // This call only fills in the table of the preset. It reaches the camera settings with the
    // next one.
    ASSERT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET, negative), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_MODE, 1u), 0) << "in the camera";
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1u), 0);
    // The negative turns a value into 255 minus it: 60 becomes 195 and 200 becomes 55.
    EXPECT_NEAR(Take(sim::Flat(60, 60, 60)).Mean(), 195, 1);
    EXPECT_NEAR(Take(sim::Flat(200, 200, 200)).Mean(), 55, 1);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 0u), 0);
    // Without the table the value must come through exactly, so no tolerance here.
    EXPECT_EQ(Take(sim::Flat(60, 60, 60)).Mean(), 60);
}

TEST_F(Boards, CorrectTheColoursThatTheyMake)
{
    sim::Board board = sim::FastBoard(0x60).With(sim::capability::ColourCorrection);
    board.pixelTypes = sim::pixels::Bgr8;
    ASSERT_NO_FATAL_FAILURE(OpenOn(551, board));
    LetCameraConvert(VY_CM_BGR8_PACKED);
    // Channels come in the order of the bytes, blue first, so an uncorrected wall reads 20, 80,
    // 200.
    const auto colours = [&] {
        const Picture picture = Take(sim::Flat(200, 80, 20), VY_CM_BGR8_PACKED, 24);
        return std::vector{picture.At(8, 8, 0), picture.At(8, 8, 1), picture.At(8, 8, 2)};
    };
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    EXPECT_EQ(colours(), (std::vector{20u, 80u, 200u}));

    // Without saturation the three channels meet at one grey. Their differences are checked, not
    // the grey itself.
    ASSERT_EQ(vy_SetSaturation(handle, 0, 0), 0);
    const std::vector grey = colours();
    EXPECT_NEAR(grey[0], grey[2], 2);
    EXPECT_NEAR(grey[1], grey[2], 2);
    // A single lost request must not be noticed by the caller: the call succeeds and the colours
    // are right.
    camera->FailRequest(1);
    EXPECT_EQ(vy_SetSaturation(handle, 100, 100), 0);
    EXPECT_EQ(colours(), (std::vector{20u, 80u, 200u})) << "after a lost request";
    // Here every such request fails, so trying again cannot help and the call has to report it.
    camera->Answer(request::SetFeature, [](auto) { return kStatusIoError; });
    EXPECT_NE(vy_SetSaturation(handle, 50, 50), 0);
    camera->Answer(request::SetFeature, nullptr);
    // Full saturation again, so that the colours below differ from the plain ones by the
    // correction alone.
    EXPECT_EQ(vy_SetSaturation(handle, 100, 100), 0);

    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_1, nullptr), 0);
    const std::vector corrected = colours();
    EXPECT_NE(corrected, (std::vector{20u, 80u, 200u}));
    Replug();
    EXPECT_EQ(colours(), corrected);

    // The first start after a change of the converter tells the camera, which may not hear it.
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_BAYER_SIMPLE), 0);
    // This image starts the camera with the other converter. Without it the change back would
    // leave nothing new to tell.
    colours();
    LetCameraConvert(VY_CM_BGR8_PACKED);
    camera->Answer(request::SetFeature, [](auto) { return kStatusIoError; });
    // The start has to fail here, since its image would lack the correction.
    EXPECT_NE(vy_FreezeVideo(handle, VY_WAIT), 0);
    camera->Answer(request::SetFeature, nullptr);
    // The failed start must not count as told: the next one sends the correction again.
    EXPECT_EQ(colours(), corrected);
}

// The polynomial of the conversion leaves them alone.
TEST_F(Boards, KeepTheGammaOfImagesThatTheyFinish)
{
    sim::Board board = sim::FastBoard(0x60).With(sim::capability::LookupTable);
    board.pixelTypes = sim::pixels::Bgr8;
    ASSERT_NO_FATAL_FAILURE(OpenOn(kImx178Color, board));
    const auto clocks = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clocks.min), 0); // others are too fast for it
    LetCameraConvert(VY_CM_BGR8_PACKED);
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_RAW_LUT, 1u), 0);
    // 200 stands for a gamma of 2, so 64 becomes 255 * sqrt(64 / 255), about 128. Applied twice,
    // by the board and again by the library, it would be about 180.
    ASSERT_EQ(vy_SetGamma(handle, 200), 0);
    for (const int32_t correction : {VY_COLOR_CORRECTION_OFF, VY_COLOR_CORRECTION_SECOND_ORDER}) {
        SCOPED_TRACE(correction);
        ASSERT_EQ(vy_SetColorCorrection(handle, correction, nullptr), 0);
        EXPECT_NEAR(Take(sim::Flat(64, 64, 64), VY_CM_BGR8_PACKED, 24).Mean(), 128, 2);
        // The raw image goes through the same table, so it must show the same brightness as the
        // finished one.
        EXPECT_NEAR(Take(sim::Flat(64, 64, 64), VY_CM_SENSOR_RAW8).Mean(), 128, 2);
    }
    ASSERT_EQ(vy_SetGamma(handle, 100), 0);
    // A gamma of 1 changes nothing, so the value must be exact.
    EXPECT_EQ(Take(sim::Flat(64, 64, 64), VY_CM_BGR8_PACKED, 24).Mean(), 64);
}

// The destructor switches the test off again even when an assertion leaves the test early.
// Otherwise later tests would run with it.
struct ChecksumTest // for the whole process
{
    ChecksumTest() { Switch(1); }
    ~ChecksumTest() { Switch(0); }
    static void Switch(uint32_t on)
    {
        EXPECT_EQ(vy_Configuration(VY_CONFIGURATION_SET_CHECKSUM_TEST, &on, sizeof on), 0);
    }
};

TEST_F(Boards, SumUpTheirImages)
{
    const ChecksumTest isOn;
    // The rows cover whole bytes, 12 bits, packed 10 bits and frames of varying length, since a
    // sum has to span just the bytes that were sent. A pixel type of 0 asks for none beyond the
    // usual.
    const struct
    {
        uint16_t sensorId;
        uint64_t pixelType;
        int32_t mode, bits;
    } cases[]{
        {550, 0, VY_CM_MONO8, 8},
        {550, 0, VY_CM_MONO12, 12},
        {550, sim::pixels::Raw10Packed, VY_CM_MONO10 | VY_CM_PACKED_TRANSFER, 10},
        {551, sim::pixels::Jpeg, VY_CM_JPEG, 24},
    };
    for (const auto& [sensorId, pixelType, mode, bits] : cases) {
        SCOPED_TRACE(mode);
        sim::Board board = sim::FastBoard(0x60);
        board.pixelTypes = pixelType;
        ASSERT_NO_FATAL_FAILURE(OpenOn(sensorId, board));
        // Set after each open, because it belongs to the simulated camera and not to the process.
        camera->SendChecksums(true);
        if (mode == VY_CM_JPEG)
            LetCameraConvert(mode);
        // An undamaged image has to pass first, otherwise an error below would prove nothing.
        Take(sim::Tiles, mode, bits);
        // Only one image is damaged, so the first call must report it and the second must succeed
        // without any reset.
        camera->DamageNext();
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_CRC);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    }

    ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    // Damaged before the start, so that the very first image of the queue is the bad one.
    camera->DamageNext();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    int32_t result;
    // With a queue the damaged image shows up as a different error than with a single image, where
    // it was VY_ERROR_CRC.
    EXPECT_EQ(vy_WaitForNextImage(handle, kPatienceMs, nullptr, nullptr), VY_ERROR_OPEN);
    do // until its memory is free again
        result = vy_WaitForNextImage(handle, kPatienceMs, nullptr, nullptr);
    while (result == VY_ERROR_OPEN);
    // The loop ends with any other result, so a timeout would also get here and fail.
    EXPECT_EQ(result, 0);
    ASSERT_EQ(vy_ExitImageQueue(handle), 0);
}

TEST_F(Boards, DrawTestImagesOfTheirOwn)
{
    // Two kinds of boards, each with a sensor that fits, must both draw the same ramp.
    const std::pair<uint16_t, sim::Board> cameras[]{{550, sim::FastBoard(0x60)}, {7, {0x80}}};
    for (const auto& [sensorId, board] : cameras) {
        ASSERT_NO_FATAL_FAILURE(OpenOn(sensorId, board.With(sim::capability::TestImages)));
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_MOVING_RAMP, 0), 0);
        // The ramp is the column plus the row, 30 + 7 = 37. The scene offered is tiles, so this
        // value shows that the board ignored it.
        EXPECT_EQ(Take(sim::Tiles).At(30, 7), 37u);
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
    }
}

TEST_F(Boards, DivideTriggers)
{
    ASSERT_NO_FATAL_FAILURE(OpenOn(550, sim::FastBoard(0x60).With(sim::capability::Prescalers)));
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_FRAME_PRESCALER, 3u), 0);
    Prepare();
    // It must not wait, because no image can come before the triggers below.
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // With a divisor of 3, eight triggers give images at the third and the sixth only. Counting
    // from the first one would give three.
    for (int n = 0; n < 8; ++n)
        camera->Trigger();
    ASSERT_TRUE(Eventually([&] { return camera->Delivered() >= 2; }));
    // Waiting for two images does not exclude a third, so a surplus one gets time to arrive before
    // the exact count.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(camera->Delivered(), 2u);
}

TEST_F(Boards, PlayTheSetsOfTheSequencer)
{
    constexpr uint32_t kNeeded = sim::capability::Sequencer | sim::capability::Usual;
    // The second number is the time at which the image is as bright as the scene. 20 ms with a
    // wall of 200 gives 100 on the first sensor and 80 on the second.
    const std::pair<uint16_t, double> cameras[]{{550, 40},
                                                {547, 50}}; // with the exposure that shows the scene
    for (const auto& [sensorId, normalMs] : cameras) {
        ASSERT_NO_FATAL_FAILURE(
            OpenSensor({.sensorId = sensorId, .board = sim::FastBoard(0x60).With(kNeeded)}));
        UseSmallArea();
        // 25 images a second leave 40 ms for each, enough for the longest set of 30 ms.
        ASSERT_EQ(vy_SetFrameRate(handle, 25, nullptr), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
        // Sets can be filled while editing is on. The sequence runs only after editing is switched
        // off and the sequencer on, in that order.
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, uint64_t{VY_SEQUENCED_EXPOSURE}), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_FEATURE, 1u), 0);
        constexpr double exposures[]{10, 20, 30};
        for (uint32_t set = 0; set < 3; ++set) {
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT, set), 0);
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, exposures[set]), 0);
            // Each set leads to the next after one image, and the remainder closes the ring: 0, 1,
            // 2, then 0 again.
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_PATH, VY_PATH{0, (set + 1) % 3, 1, 0}), 0);
            // Storing keeps the current settings in the selected set, so it has to come before the
            // next one is selected.
            ASSERT_EQ(vy_Sequencer(handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
        }
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_START, 1u), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 0u), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET, 1u), 0);
        // It starts with set 1, hence 20 ms first, then 30, 10 and 20 again, which also shows that
        // the ring closes.
        for (const double ms : {20, 30, 10, 20})
            EXPECT_NEAR(Brightness(200), 200 * ms / normalMs, 10) << ms << " ms, sensor " << sensorId;
    }
}

TEST_F(Boards, MoveTheAreaFromSetToSet)
{
    for (const uint16_t sensorId : {550, 547}) {
        SCOPED_TRACE(sensorId);
        constexpr uint32_t kNeeded = sim::capability::Sequencer | sim::capability::Usual;
        ASSERT_NO_FATAL_FAILURE(OpenOn(sensorId, sim::FastBoard(0x60).With(kNeeded)));
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
        // Place and gain are both sequenced, so a set that mixes up its settings shows in one of
        // the two checks below.
        for (const uint64_t feature : {VY_SEQUENCED_X, VY_SEQUENCED_Y, VY_SEQUENCED_GAIN}) {
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, feature), 0);
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_FEATURE, 1u), 0);
        }
        // Each set moves by 32 columns and 48 rows, so set 2 lies 64 and 96 away. Unequal steps
        // reveal a swap of the two directions.
        const auto placeOf = [&](int set) { return VY_PAIR{area.x + 32 * set, area.y + 48 * set}; };
        for (int set = 0; set < 3; ++set) {
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT, uint32_t(set)), 0);
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, placeOf(set)), 0);
            ASSERT_EQ(vy_SetHardwareGain(handle, 20 * set, VY_KEEP, VY_KEEP, VY_KEEP), 0);
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_PATH, VY_PATH{0, uint32_t(set + 1) % 3, 1, 0}), 0);
            ASSERT_EQ(vy_Sequencer(handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
        }
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 0u), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET, 1u), 0);
        // Three images bring the ring back to set 0, on which the loop over the brightness relies.
        for (int set = 0; set < 3; ++set) {
            const VY_PAIR place = placeOf(set);
            EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = place.x, .top = place.y})) << set;
        }
        double before = 0;
        for (int set = 0; set < 3; ++set) {
            const double now = Brightness(40);
            // The gains are 0, 20 and 40, so each image must be brighter than the one before. The
            // exchange hands out the old value and keeps the new one for the next round.
            EXPECT_GT(now, std::exchange(before, now)) << set;
        }
    }
}

TEST_F(Boards, ShowHotPixelsUnlessTheyAreCorrected)
{
    ASSERT_NO_FATAL_FAILURE(OpenOn(7, {0x80}));
    // Given in sensor coordinates, so it appears in the image at 20, 9.
    const sim::Pixel hot{area.x + 20, area.y + 9};
    camera->HotPixels({hot});
    // The list starts with the number of pixels, followed by a column and a row for each.
    uint16_t list[]{1, uint16_t(hot.column), uint16_t(hot.row)};
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
    // The list was only stored above. This call makes the library use it.
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    EXPECT_EQ(Take(sim::Flat(90, 90, 90)).At(20, 9), 90u);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_OFF, nullptr, 0), 0);
    // With the correction off the pixel shines at 255, which proves that it was really there in
    // the check before.
    EXPECT_EQ(Take(sim::Flat(90, 90, 90)).At(20, 9), 255u);
}

TEST_F(Boards, ShowTheColumnPatternOfTheSensor)
{
    ASSERT_NO_FATAL_FAILURE(OpenOn(550, {0x60}));
    // The black level is measured before the pattern is switched on, so that only the pattern is
    // left as the difference.
    const double black = Brightness(0);
    camera->ColumnPattern(0.1);
    const Picture dark = Take(sim::Wall(0, 0, 0));
    // One pixel per column is enough, as the pattern depends on the column alone. The remainder
    // keeps the row inside the image while it changes from column to column. The factor 26 is
    // about a tenth of 255.
    for (int x = 0; x < area.width; ++x)
        ASSERT_NEAR(dark.At(x, x % area.height), black + 26 * sim::ColumnPatternValue(area.x + x), 1) << x;
}

TEST_F(Boards, ShowLessDetailTheFartherTheLensIsFromItsPlace)
{
    for (const uint16_t sensorId : {550, 551}) {
        ASSERT_NO_FATAL_FAILURE(OpenOn(sensorId, {0x60}));
        // Larger than any sum that an image of this size can reach, so the first comparison holds.
        double before = 1e18;
        for (const double distance : {0.0, 0.02, 0.04, 0.3, 0.6}) {
            // The lens stays where it is and the sharpest place moves away from it, so the
            // distance is exact whatever the lens position.
            camera->SharpestAt(camera->LensPosition() + distance);
            const Picture picture = Take(sim::Tiles);
            // The sum of squared steps between neighbours in a row. Blur makes edges softer, and
            // many small steps add up to less than one large one when squared.
            double detail = 0;
            for (int y = 0; y < picture.height; ++y) {
                // Starts at 1 because each pixel is compared with the one to its left.
                for (int x = 1; x < picture.width; ++x)
                    detail += std::pow(double(picture.At(x, y)) - picture.At(x - 1, y), 2);
            }
            EXPECT_LT(detail, std::exchange(before, detail)) << sensorId << " at " << distance;
        }
    }
}

}
