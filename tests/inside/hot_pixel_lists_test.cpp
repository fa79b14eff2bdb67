// Lists of hot pixels on their way from files and cameras to the correction.
#include "base/sensor_family.h"
#include "core/library.h"
#include "correction/hot_pixel_geometry.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <functional>
#include <future>
#include <numeric>
#include <set>

namespace {

using HotPixelLists = CameraTest;

// A second thread loads a list from a file while this one holds the mutex of the conversion. The
// two pixels in use must stay until the mutex is free; then the load ends with 0 and the one pixel
// of the file has taken their place.
TEST_F(HotPixelLists, OfAFileWaitsForTheImageThatIsBeingConverted)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "list.lst";
    Open(world.Plug({.sensorId = 550}));
    // A table is a count, followed by a column and a row for as many pixels: {1, 10, 20} is one
    // pixel at column 10, row 20. The lists differ in length, so the size alone tells below which
    // of them is in use.
    uint16_t saved[]{1, 10, 20}, inUse[]{2, 1, 1, 2, 2};
    ASSERT_EQ(vy_SetBadPixelCorrectionTable(handle, VY_BAD_PIXELS_SET, saved), 0);
    ASSERT_EQ(vy_SaveBadPixelCorrectionTable(handle, file.c_str()), 0);
    // Replaces the saved list, so that the file and the device differ when the load begins.
    // Otherwise the size would be 1 before and after it, and a load that didn't wait would go
    // unnoticed.
    ASSERT_EQ(vy_SetBadPixelCorrectionTable(handle, VY_BAD_PIXELS_SET, inUse), 0);

    renderer::CEngine& conversion = GetLibrary().GetDevice(handle)->conversion;
    // Has to be taken before the load starts, which could otherwise be through before the first
    // look at the list.
    std::unique_lock converting(conversion.Mutex());
    auto loaded = std::async(std::launch::async, vy_LoadBadPixelCorrectionTable, handle, file.c_str());
    // Time for the other thread to get as far as the mutex. On a slow machine it may not have
    // begun, but the list has two pixels then as well, so the test doesn't fail by chance.
    loaded.wait_for(std::chrono::milliseconds(50));
    EXPECT_EQ(conversion.HotPixels().GetSoftwareImageList()->size(), 2u);
    // Must come before get(), which would wait for a thread that itself waits for this mutex.
    converting.unlock();
    EXPECT_EQ(loaded.get(), 0);
    EXPECT_EQ(conversion.HotPixels().GetSoftwareImageList()->size(), 1u);
}

// A list that could not be read has to differ from an empty one. The load returns the code of the
// read that failed, the count is -1 as long as nothing was read, and what did arrive before the
// failure stays.
TEST_F(HotPixelLists, ThatCannotBeReadAreNotTakenForNone)
{
    // Stands in for the camera's memory. The factory list has one pixel or fails, as factoryCode
    // says, and the user's list times out in either case, so the test can stop the load at its
    // first or at its second read.
    struct Store : IHotPixelStore
    {
        std::optional<HotpixelList> ReadFactoryList() override
        {
            Check(factoryCode);
            return HotpixelList{{1, 2}};
        }
        std::optional<HotpixelList> ReadCameraUserList() override { throw VYIErrorException(kTimeout); }

        int factoryCode = kIoFailed;
    } store;
    CSoftwareBadPixel pixels(&store);
    // The factory list fails here. A count of 0 would say that the camera has no hot pixels, hence
    // -1.
    EXPECT_EQ(pixels.LoadCameraList(), kIoFailed);
    EXPECT_EQ(pixels.GetCameraListCount(), -1);
    store.factoryCode = kSuccess;
    // Now the factory list arrives with its one pixel and the user's list times out. The caller
    // gets the error, yet the count is 1 and not -1.
    EXPECT_EQ(pixels.LoadCameraList(), kTimeout);
    EXPECT_EQ(pixels.GetCameraListCount(), 1);
}

TEST_F(HotPixelLists, ForCamerasThatCorrectLieAsTheirBoardWantsThem)
{
    // The area covers columns 100 to 299 and the pixel is at column 110. Some boards take it as it
    // is, others count from the area's edge: 110 - 100 = 10. Mirrored within the area it would be
    // at 299 - 10 = 289; the table wants one column less for converted colors and two less for raw
    // ones.
    const struct
    {
        uint8_t board;
        bool mirrored;
        uint32_t colorMode;
        uint16_t column;
    } cases[]{
        {0x64, false, VY_CM_SENSOR_RAW8, 110}, {0x42, false, VY_CM_SENSOR_RAW8, 10},
        {0x82, false, VY_CM_SENSOR_RAW8, 10},  {0x64, true, VY_CM_BGR8_PACKED, 288},
        {0x64, true, VY_CM_SENSOR_RAW8, 287},
    };
    for (const auto& each : cases) {
        const HotPixelGeometry geometry{.sensorId = 561,
                                        .x = 100,
                                        .width = 200,
                                        .height = 100,
                                        .mirrorX = each.mirrored,
                                        .isShownMirrored = each.mirrored,
                                        .boardType = each.board,
                                        .colorMode = each.colorMode,
                                        .isBayer = true,
                                        .correctedInCamera = true};
        // The owner of a list must make no difference to the place. The number printed on failure
        // is the index of the case.
        for (const ListOwner owner : {ListOwner::Camera, ListOwner::Application})
            EXPECT_EQ(MapPixels({{110, 10}}, geometry, owner).at(0).x, each.column) << &each - cases;
    }
}

// Films an even grey, in which a hot pixel is the one thing that can be brighter. The maximum of
// the image therefore tells whether it was repaired: exactly kGrey if so, more if not.
struct RepairedPixels : SimulatedCameraTest
{
    static constexpr uint32_t kGrey = 100;

    // Takes a new image with each call, so it shows the settings of that moment.
    uint32_t Brightest()
    {
        const Picture picture = Take(sim::Flat(kGrey, kGrey, kGrey));
        return *std::ranges::max_element(picture.bytes);
    }
};

TEST_F(RepairedPixels, AreFoundInBinnedAndMirroredImages)
{
    constexpr int32_t kBoth = VY_BINNING_X2 | VY_BINNING_Y2, kLeftRight = VY_MIRROR_LEFT_RIGHT;
    const struct
    {
        uint16_t sensorId;
        int32_t binning, mirror;
    } cases[]{
        {384, kBoth, 0},     {538, kBoth, 0},     {561, kBoth, 0},          {40, 0, kLeftRight},
        {53, 0, kLeftRight}, {82, 0, kLeftRight}, {538, kBoth, kLeftRight},
    };
    for (const auto& [sensorId, binning, mirror] : cases) {
        SCOPED_TRACE(testing::Message()
                     << "sensor " << sensorId << " binned " << binning << " mirror " << mirror);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        ASSERT_EQ(vy_SetBinning(handle, binning), 0);
        const VY_RECT area = UseSmallArea();
        // Lists and hot pixels count the sensor's own pixels, but the area counts binned ones.
        // With an area at 32 that is 128 wide and binned by two, the column is (32 + 128 / 4) * 2
        // = 128.
        const int factor = binning ? 2 : 1;
        const uint16_t x = uint16_t((area.x + area.width / 4) * factor),
                       y = uint16_t((area.y + area.height / 4) * factor);
        camera->HotPixels({{x, y}});
        ASSERT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_OFF, nullptr, 0), 0);
        // Proves that the hot pixel lies in this image and shows through the binning. Without this
        // the equality below would also hold for a pixel outside the image.
        EXPECT_GT(Brightest(), kGrey);
        // In the sensor's coordinates, also when the image is mirrored: turning them over is left
        // to the code under test.
        uint16_t list[]{1, x, y};
        // The same pixel goes through the library's list and the camera's list, and both have to
        // remove it. Setting a list and using it are two calls, in this order.
        for (const auto& [set, use] : {std::pair(VY_HOT_PIXEL_SET_SOFTWARE, VY_HOT_PIXEL_SOFTWARE_LIST),
                                       std::pair(VY_HOT_PIXEL_SET_CAMERA, VY_HOT_PIXEL_CAMERA_LIST)}) {
            ASSERT_EQ(vy_HotPixel(handle, set, list, sizeof list), 0);
            ASSERT_EQ(vy_HotPixel(handle, use, nullptr, 0), 0);
            EXPECT_EQ(Brightest(), kGrey) << "list " << use;
        }
    }
}

// A mono and a colour sensor of each kind, on each sort of board: an older and a newer USB board, the compact
// one, and GigE.
std::vector<sim::CameraOptions> SensorsThatMirror()
{
    using enum SensorFamily;
    std::vector<sim::CameraOptions> cameras;
    // What counts as the same kind of camera. insert() tells in .second whether the combination is
    // new, so of several sensors or boards that agree in these four values only the first becomes
    // a camera, which keeps the number of openings low.
    std::set<std::tuple<const sim::Model*, bool, bool, uint32_t>> known;
    for (const sim::Sensor& sensor : sim::Sensors()) {
        const SensorFamily family = FamilyOf(sensor.id);
        if (family != SonyImx && family != Aptina && !IsE2v(family))
            continue;
        // The else belongs to the inner if, so both branches are one statement of this loop, and
        // the continue goes on with the next board and not with the next sensor.
        for (const sim::Board& board : sensor.model->boards)
            if (family == Aptina && board.blockStatus == 0)
                continue; // nobody knows where such a board begins
            else if (known.insert({sensor.model, sensor.colour, board.IsGigE(), board.blockStatus}).second)
                cameras.push_back({.sensorId = sensor.id, .board = board});
    }
    return cameras;
}

// The list is set once, before any mirroring, and must fit in both rounds. The first mirror is not
// switched off before the second is set.
TEST_F(RepairedPixels, AreFoundHoweverTheSensorMirrors)
{
    for (const sim::CameraOptions& options : SensorsThatMirror()) {
        SCOPED_TRACE(testing::Message()
                     << "sensor " << options.sensorId << " on board " << int{options.board->type});
        ASSERT_NO_FATAL_FAILURE(OpenSensor(options));
        const VY_RECT area = UseSmallArea();
        uint16_t list[]{1, uint16_t(area.x + area.width / 4), uint16_t(area.y + area.height / 4)};
        camera->HotPixels({{list[1], list[2]}});
        // A sensor that does correct would hide the pixel from the check that it shows while the
        // library's correction is off.
        vy_HotPixel(handle, VY_HOT_PIXEL_SENSOR_OFF, nullptr, 0); // most can't correct by themselves
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
        for (const int32_t mirror : {VY_MIRROR_LEFT_RIGHT, VY_MIRROR_UP_DOWN}) {
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
            // Needed in both rounds, as the first one leaves the software list switched on.
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_OFF, nullptr, 0), 0);
            EXPECT_GT(Brightest(), kGrey);
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
            EXPECT_EQ(Brightest(), kGrey) << "mirror " << mirror;
        }
    }
}

// Compares an image without correction to one with it. If library and camera took the listed pixel
// to lie at different places, two pixels would change instead of one; if neither found it, none
// would.
TEST_F(RepairedPixels, AreTheSameOnesForALibraryAndACameraThatBothCorrect)
{
    constexpr uint32_t kCorrectsHotPixels = 0x81803;
    for (const uint16_t sensorId : {sensor::kImx250, sensor::kImx252, sensor::kImx273, sensor::kImx287}) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId, .capabilities = kCorrectsHotPixels}));
        const VY_RECT area = UseSmallArea();
        // No hot pixel is planted here. In an even image a replaced pixel would look like the one
        // before, so the neighbours have to differ for a repair to be seen at all.
        camera->ColumnPattern(0.4); // each pixel differs from its neighbours
        uint16_t list[]{1, uint16_t(area.x + area.width / 4), uint16_t(area.y + area.height / 4)};
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
        for (const int32_t mirror : {0, int{VY_MIRROR_LEFT_RIGHT}, int{VY_MIRROR_UP_DOWN}}) {
            // Both mirrors go off first, so that a round has no other mirror than its own. The
            // following call with an effect of 0 could not take back the one of the round before.
            ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN, 0, 0), 0);
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
            // Uses EXPECT, as ASSERT returns without a value and would not compile in a lambda
            // that returns the bytes.
            const auto take = [&](uint32_t mode) {
                EXPECT_EQ(vy_HotPixel(handle, mode, nullptr, 0), 0);
                return Take(sim::Wall(kGrey, kGrey, kGrey)).bytes;
            };
            const auto plain = take(VY_HOT_PIXEL_OFF), repaired = take(VY_HOT_PIXEL_SOFTWARE_LIST);
            // Counts the bytes that differ: each pair gives 0 or 1 and the sum starts at 0. Both
            // images must have the same size, as the second one is read without a check of its
            // length.
            EXPECT_EQ(std::transform_reduce(plain.begin(), plain.end(), repaired.begin(), 0, std::plus(),
                                            std::not_equal_to()),
                      1)
                << "mirror " << mirror;
        }
    }
}

TEST_F(RepairedPixels, AreTheListedOnesOfACameraThatCorrectsByItself)
{
    constexpr uint32_t kCorrectsHotPixels = 0x81803;
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 550, .capabilities = kCorrectsHotPixels}));
    constexpr VY_RECT area{64, 32, 320, 120};
    constexpr int x = 170, y = 82;
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
    // Two hot pixels, of which the second is at (64 + 170, 32 + 82) = (234, 114) on the sensor. In
    // the image the listed one lies at (106, 50), while the other lies at (170, 82), just where
    // the listed one would be if the start of the area were forgotten.
    camera->HotPixels({{x, y}, {area.x + x, area.y + y}});
    uint16_t list[]{1, x, y};
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    const Picture picture = Take(sim::Flat(kGrey, kGrey, kGrey));
    EXPECT_EQ(picture.At(x - area.x, y - area.y), kGrey);
    EXPECT_EQ(picture.At(x, y), 255u) << "is in no list";
}

// Of images that the camera makes itself, the library could not correct them either.
TEST_F(RepairedPixels, StaySoWhicheverRequestGetsLost)
{
    constexpr uint32_t kCorrectsHotPixels = 0x81803;
    constexpr int x = 170, y = 82;
    constexpr sim::Board board{.capabilities = kCorrectsHotPixels, .pixelTypes = sim::pixels::Bgr8};
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 551, .board = board}));
    std::vector<sim::Pixel> pixels;
    // The count comes first and a column and a row follow for each pixel, which makes 1 + 2 * 150
    // = 301 words or 602 bytes.
    std::vector<uint16_t> list{150}; // more than one request takes
    for (uint16_t n = 0; n < list[0]; ++n) {
        // Five rows of 30 pixels, four apart, so that no hot pixel has a hot neighbour. The last
        // one, n = 149, is at column 170 + 29 * 4 = 286 and row 82 + 4 * 4 = 98, inside both of
        // the areas used below.
        const auto column = uint16_t(x + n % 30 * 4), row = uint16_t(y + n / 30 * 4);
        pixels.push_back({column, row});
        list.insert(list.end(), {column, row});
    }
    camera->HotPixels(pixels);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_CAMERA), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list.data(), uint32_t(list.size() * 2)), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    // The fixture's Brightest() asks for no color mode; this one needs images that the camera has
    // converted.
    const auto brightest = [&] {
        const Picture picture = Take(sim::Flat(kGrey, kGrey, kGrey), VY_CM_BGR8_PACKED, 24);
        return *std::ranges::max_element(picture.bytes);
    };

    // Called with false, a change goes back to the start; called with true, it is the step under
    // test, during which one request gets lost.
    const std::pair<const char*, std::function<int32_t(bool other)>> changes[]{
        {"area", [&](bool other) { return vy_SetImageAOI(handle, other ? 96 : 64, 32, 320, 120); }},
        {"mirror", [&](bool other) { return vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, other, 0); }},
        {"mode",
         [&](bool other) {
             return vy_HotPixel(handle, other ? VY_HOT_PIXEL_SOFTWARE_LIST : VY_HOT_PIXEL_OFF, nullptr, 0);
         }},
    };
    for (const auto& [name, change] : changes) {
        // How many requests a change takes is not known before it has run. The first round, with
        // the first request lost, raises the limit, and the loop then goes on until each of them
        // has been lost once. The maximum is kept, as the number can differ from round to round.
        size_t requests = 1;
        for (uint32_t lost = 1; lost <= requests; ++lost) {
            // Goes back before a failure is set up, so that the lost request is one of the change
            // itself. Forgetting the earlier requests makes their count start with it, too.
            ASSERT_EQ(change(false), 0);
            camera->ForgetRequests();
            camera->FailRequest(lost);
            EXPECT_EQ(change(true), 0) << name << ", request " << lost;
            requests = std::max(requests, camera->Requests().size());
            // Ends the failing, or the requests for the image below could be hit.
            camera->FailRequest(0);
            EXPECT_EQ(brightest(), kGrey) << name << ", request " << lost << " of " << requests;
        }
    }

    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_OFF, nullptr, 0), 0);
    // Now the request fails however often it is repeated, so the call has to report it. The second
    // call asks for the same mode and must send it again, instead of taking it for set already.
    camera->Answer(request::SetFeature, [](auto) { return kStatusIoError; });
    EXPECT_NE(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    camera->Answer(request::SetFeature, nullptr);
    EXPECT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    EXPECT_EQ(brightest(), kGrey) << "it counted as set";
}

TEST_F(RepairedPixels, AreLookedForAgainWhenTheImageLiesOtherwise)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 7}));
    const VY_RECT area = UseSmallArea();
    const int x = area.x + 50, y = area.y + 30;
    // Two hot pixels side by side, so that neither can be judged by all of its direct neighbours.
    camera->HotPixels({{x, y}, {x + 1, y}});
    constexpr uint32_t kClustersOnce = 2;
    ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE_MODE, kClustersOnce), 0);
    ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1), 0);
    EXPECT_EQ(Brightest(), kGrey);
    // Moves the area by (16, 8), so the first pixel goes from (50, 30) in the image to (34, 22).
    // Places remembered from the image before would repair the wrong ones.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{area.x + 16, area.y + 8, area.width, area.height}), 0);
    EXPECT_EQ(Brightest(), kGrey) << "after a move";

    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 8})); // mirrors by itself
    UseSmallArea();
    // Still the place that was worked out for the first sensor; it has to lie in the small area of
    // this one as well.
    camera->HotPixels({{x, y}});
    ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1), 0);
    EXPECT_EQ(Brightest(), kGrey);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    EXPECT_EQ(Brightest(), kGrey) << "after mirroring";
}

}
