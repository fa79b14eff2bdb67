// Mirrored images, whether the library or the sensor turns them.
#include "tests/inside/simulated_camera.h"

namespace {

struct LibraryMirror : SimulatedCameraTest
{
    // Both directions at once are a case of their own, a half turn, in which rows and columns have
    // to be reversed together.
    static constexpr int32_t kMirrors[]{VY_MIRROR_LEFT_RIGHT, VY_MIRROR_UP_DOWN,
                                        VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN};

    // Switches the mirror off again, so the next picture starts upright. The checks are EXPECT
    // because an ASSERT can't leave a function that returns a value.
    Picture TakeMirrored(int32_t mirror, sim::Pattern pattern, int32_t mode, int32_t bits)
    {
        EXPECT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
        Picture picture = Take(pattern, mode, bits);
        EXPECT_EQ(vy_SetRopEffect(handle, mirror, 0, 0), 0);
        return picture;
    }
};

// Counts the pixels that are not where the mirror should have put them. Of UYVY it looks at the grey values.
int Misplaced(const Picture& plain, const Picture& turned, int32_t mirror, bool isUyvy)
{
    // Bits are rounded up to whole bytes, so 24 bits give 3. In UYVY each pixel has a colour byte
    // and then its grey value; two neighbours share their colours, which therefore can't be
    // compared pixel by pixel. Starting at byte 1 leaves them out.
    const int bytes = (plain.bits + 7) / 8, first = isUyvy ? 1 : 0;
    int misplaced = 0;
    for (int y = 0; y < plain.height; ++y) {
        for (int x = 0; x < plain.width; ++x) {
            // In a row of 128 pixels, column 0 has to show what was in column 127.
            const int fromX = mirror & VY_MIRROR_LEFT_RIGHT ? plain.width - 1 - x : x;
            const int fromY = mirror & VY_MIRROR_UP_DOWN ? plain.height - 1 - y : y;
            // Each picture is addressed with its own pitch, and at() throws if a position lies
            // outside the bytes.
            misplaced +=
                std::memcmp(&turned.bytes.at(y * turned.pitch + x * bytes + first),
                            &plain.bytes.at(fromY * plain.pitch + fromX * bytes + first), bytes - first) != 0;
        }
    }
    return misplaced;
}

struct SensorMirror : SimulatedCameraTest
{
};

TEST_F(LibraryMirror, PutsEachPixelOpposite)
{
    const struct
    {
        uint16_t sensorId;
        int32_t mode, bits;
    } cases[]{
        {7, VY_CM_MONO8, 8},          {550, VY_CM_MONO8, 8},        {550, VY_CM_MONO12, 16},
        {550, VY_CM_BGR8_PACKED, 24}, {550, VY_CM_UYVY_PACKED, 16}, {551, VY_CM_SENSOR_RAW8, 8},
        {551, VY_CM_MONO8, 8},        {551, VY_CM_BGR8_PACKED, 24}, {551, VY_CM_BGRA8_PACKED, 32},
        {551, VY_CM_UYVY_PACKED, 16},
    };
    for (const auto& [sensorId, mode, bits] : cases) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", mode " << mode);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        UseSmallArea();
        // The upright picture of the same scene is the reference for all three mirrors, so it has
        // to be taken in the same mode.
        const Picture plain = Take(sim::Ramp, mode, bits);
        for (const int32_t mirror : kMirrors) {
            const Picture turned = TakeMirrored(mirror, sim::Ramp, mode, bits);
            EXPECT_EQ(Misplaced(plain, turned, mirror, mode == VY_CM_UYVY_PACKED), 0) << mirror;
        }
    }
}

TEST_F(LibraryMirror, LeavesHotPixelsWhereTheyAreOnTheSensor)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 550}));
    // The area doesn't begin at the sensor's corner, so positions in the image and on the sensor
    // differ and can't be mixed up unnoticed.
    constexpr VY_RECT area{160, 80, 256, 32};
    const int y = 5;
    int x = 2; // at the edge of a tile the correction changes a pixel
    // Stops at the last pixel before the tile value changes. Its neighbours then differ, and their
    // mean is a value that neither tile has. Inside a tile the correction would change nothing and
    // couldn't be seen.
    while (sim::TileValue(area.x + x, area.y + y) == sim::TileValue(area.x + x + 1, area.y + y))
        ++x;
    // The list begins with the number of pixels, followed by the position of each on the sensor,
    // hence the added start of the area.
    uint16_t list[]{1, uint16_t(area.x + x), uint16_t(area.y + y)};
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);

    const Picture plain = Take(sim::Tiles);
    // Proves that the correction is at work. Without this, the comparison below would also pass
    // with an uncorrected image.
    ASSERT_EQ(plain.At(x, y), (sim::kDarkTile + sim::kBrightTile) / 2u);
    // The corrected pixel has to move with the image: in a row of 256 it goes from x to 255 - x.
    // Correcting at the unturned position after mirroring would leave pixels misplaced.
    for (const int32_t mirror : kMirrors)
        EXPECT_EQ(Misplaced(plain, TakeMirrored(mirror, sim::Tiles, VY_CM_MONO8, 8), mirror, false), 0)
            << mirror;
}

// A register that could not be read has other bits, too, which must not be lost.
TEST_F(SensorMirror, EitherTurnsTheImageOrTellsThatItDidNot)
{
    constexpr uint16_t national9648 = 3, mt9v022 = 18, mt9t001 = 10, mt9p001 = 11;
    for (const uint16_t id : {national9648, mt9v022, mt9t001, mt9p001}) {
        SCOPED_TRACE(testing::Message() << "sensor " << id);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id}));
        // Sensor 3 is reduced by subsampling, the others by binning, so that all of them are
        // mirrored in a reduced mode.
        const auto reduce = id == national9648 ? vy_SetSubSampling : vy_SetBinning;
        ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        UseSmallArea();
        const auto mirror = [&](int32_t on) { return vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, on, 0); };
        const Picture upright = Take(sim::Tiles);
        ASSERT_EQ(mirror(1), 0);
        const Picture turned = Take(sim::Tiles);
        // If both images were equal, the comparison after a failure couldn't tell one state from
        // the other.
        ASSERT_NE(turned, upright);
        ASSERT_EQ(mirror(0), 0);

        // With a single failure the second try would succeed, and the path for a failed read would
        // never be taken.
        camera->FailInARow(2); // a read is tried twice
        ForEachFailingRequest([&] { return mirror(1); },
                              [&](int32_t result) {
                                  // Result and image have to agree: 0 only with the turned image,
                                  // an error only with the upright one. An error after the sensor
                                  // has already turned would be caught here.
                                  EXPECT_EQ(Take(sim::Tiles), result == 0 ? turned : upright) << result;
                                  // Each round has to begin upright, otherwise a mirror that did
                                  // nothing would look like a success.
                                  ASSERT_EQ(mirror(0), 0);
                              });
    }
}

}
