/*
 * Plants pixels of 255 in the simulated sensor's even picture and checks whether the images that
 * arrive in memory show them or the value of their surroundings. Lists of such pixels come from
 * the program, from a file or from the camera's memory, and a mode chooses which is used; the
 * adaptive correction finds pixels without a list. Places in lists count on the sensor, while
 * Memory::At counts within the image, so tests with a moved area subtract its origin. The last
 * part repeats this for images joined from several areas or from rows that are read repeatedly.
 */
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <unistd.h>
#include <utility>
#include <vector>

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

namespace {

// Uses a monochrome picture of 100 throughout, so an image value of 100 means repaired and 255
// means that the hot pixel still shows.
class HotPixels : public CameraTest
{
protected:
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 550, .serial = "4100000001"}));
        camera->Pattern(sim::Flat(100, 100, 100));
    }

    using List = std::vector<uint16_t>; // a count, then x and y of each

    // Sends the list as it is, with its size in bytes, and doesn't compare the count at its front
    // with its length. So a test can also send one where the two disagree.
    int32_t Set(List list)
    {
        return vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list.data(), uint32_t(list.size() * 2));
    }

    // Asks for the count first, to size the buffer: 3 pixels need 7 numbers, or 14 bytes. An empty
    // result means that the count couldn't be had, which differs from a list {0} that holds no
    // pixels.
    List Get()
    {
        uint32_t count = 0;
        if (vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_COUNT, &count, sizeof count) != 0)
            return {};
        List list(2 * count + 1);
        EXPECT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_GET_SOFTWARE, list.data(), uint32_t(list.size() * 2)), 0);
        return list;
    }
};

TEST_F(HotPixels, SoftwareListComesBackSorted)
{
    // Not 0 means that there is no list yet; the same kind of query answers 0 once there is one.
    EXPECT_NE(vy_HotPixel(handle, VY_HOT_PIXEL_HAS_SOFTWARE, nullptr, 0), 0);
    ASSERT_EQ(Set({3, 3, 2, 1, 2, 5, 1}), 0);
    // Sorted by row and then by column: (3,2), (1,2), (5,1) come back as (5,1), (1,2), (3,2).
    EXPECT_EQ(Get(), (List{3, 5, 1, 1, 2, 3, 2}));
    EXPECT_EQ(Set({4, 3, 2, 1, 2, 5, 1}), VY_ERROR_PARAMETER); // count and size differ
    EXPECT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    EXPECT_EQ(vy_SetBadPixelCorrection(handle, VY_GET_HOT_PIXEL_MODE, 0), VY_HOT_PIXEL_SOFTWARE_LIST);
}

TEST_F(HotPixels, ListsKeepInFiles)
{
    // The process number in the name keeps test programs that run at the same time from using one
    // file.
    const auto file =
        std::filesystem::temp_directory_path() / ("hot_pixels_" + std::to_string(getpid()) + ".lst");
    ASSERT_EQ(Set({2, 10, 20, 30, 40}), 0);
    ASSERT_EQ(vy_SaveBadPixelCorrectionTable(handle, file.c_str()), 0);
    // Replaces the list between saving and loading, or the last check would pass even if loading
    // did nothing.
    ASSERT_EQ(Set({1, 1, 1}), 0);
    ASSERT_EQ(vy_LoadBadPixelCorrectionTable(handle, file.c_str()), 0);
    EXPECT_EQ(Get(), (List{2, 10, 20, 30, 40}));
    std::filesystem::remove(file);
}

// Sets the area first and the lists afterwards, in four ways, to show that their places are still
// taken as places on the sensor.
TEST_F(HotPixels, ListsThatComeAfterTheAreaLieOnTheSensor)
{
    const auto file = std::filesystem::temp_directory_path() / ("hot_pixels_" + std::to_string(getpid()));
    List list{1, 170, 82};
    ASSERT_EQ(Set(list), 0);
    ASSERT_EQ(vy_SaveBadPixelCorrectionTable(handle, file.c_str()), 0);
    ASSERT_EQ(Set({1, 1, 1}), 0);
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(vy_SetImageAOI(handle, 64, 32, width, height), 0);
    // With the area at 64, 32 the first pixel appears at 106, 50 of the image and the second at
    // 170, 82. The second would be repaired instead of the first if the list were taken to count
    // within the image.
    camera->HotPixels({{170, 82}, {64 + 170, 32 + 82}});

    // The mode that puts a list to use, and a way to bring that list. The 6 is the size in bytes
    // of a count and one pixel.
    const std::pair<uint32_t, std::function<int32_t()>> ways[]{
        {VY_HOT_PIXEL_SOFTWARE_LIST, [&] { return Set(list); }},
        {VY_HOT_PIXEL_SOFTWARE_LIST, [&] { return vy_LoadBadPixelCorrectionTable(handle, file.c_str()); }},
        {VY_HOT_PIXEL_CAMERA_LIST,
         [&] { return vy_HotPixel(handle, VY_HOT_PIXEL_SET_CAMERA, list.data(), 6); }},
        {VY_HOT_PIXEL_CAMERA_LIST,
         [&] { return vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_SET, list.data()); }},
    };
    for (const auto& [mode, change] : ways) {
        ASSERT_EQ(change(), 0);
        ASSERT_EQ(vy_HotPixel(handle, mode, nullptr, 0), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(memory.At(170 - 64, 82 - 32), 100u) << "mode " << mode;
        EXPECT_EQ(memory.At(170, 82), 255u) << "is in no list";
    }
    std::filesystem::remove(file);
}

TEST_F(HotPixels, CameraKeepsAListOfItsOwn)
{
    uint16_t list[]{2, 7, 8, 9, 10}, read[5]{};
    // The commands as bare numbers: 1 writes, 3 returns the count, here 2, and 2 reads the list
    // back.
    ASSERT_EQ(vy_SetBadPixelEEPROMList(handle, 1, list), 0);
    EXPECT_EQ(vy_SetBadPixelEEPROMList(handle, 3, nullptr), 2);
    ASSERT_EQ(vy_SetBadPixelEEPROMList(handle, 2, read), 0);
    EXPECT_EQ(std::memcmp(read, list, sizeof list), 0);
}

// By their numbers, as programs have them that were built long ago.
TEST_F(HotPixels, EachListInTheCameraHasItsCommands)
{
    // The three commands of a kind follow each other, so 0x8106, 0x8107 and 0x8108 belong to the
    // first list and the next three to the second.
    constexpr uint32_t kFactoryLists = 0x8106,
                       kOwnLists = 0x8109; // whether there is one, its count, the list
    uint16_t factory[]{1, 7, 8}, own[]{2, 9, 10, 11, 12};
    // Gives an empty list when the camera has none, and otherwise reads the count and as many
    // numbers as it calls for.
    const auto stored = [&](uint32_t has) {
        uint32_t count = 0;
        List list;
        if (vy_HotPixel(handle, has, nullptr, 0) == 0 &&
            vy_HotPixel(handle, has + 1, &count, sizeof count) == 0) {
            list.resize(2 * count + 1);
            EXPECT_EQ(vy_HotPixel(handle, has + 2, list.data(), uint32_t(list.size() * 2)), 0);
        }
        return list;
    };
    ASSERT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_SET, factory), 0);
    EXPECT_EQ(stored(kFactoryLists), List(std::begin(factory), std::end(factory)));
    EXPECT_EQ(stored(kOwnLists), List());
    // This command writes the other of the two lists, and the one written before must survive it.
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_CAMERA, own, sizeof own), 0);
    EXPECT_EQ(stored(kFactoryLists), List(std::begin(factory), std::end(factory)));
    EXPECT_EQ(stored(kOwnLists), List(std::begin(own), std::end(own)));
}

TEST_F(HotPixels, AdaptiveSettingsHaveRanges)
{
    uint32_t value = 5;
    EXPECT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_ADAPTIVE_LEVEL, &value, sizeof value), 0);
    value = 6;
    // value is 6 at this point, so the 5 that is read next shows both that the refused level
    // wasn't kept and that the query wrote its answer.
    EXPECT_NE(vy_HotPixel(handle, VY_HOT_PIXEL_SET_ADAPTIVE_LEVEL, &value, sizeof value), 0);
    EXPECT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_GET_ADAPTIVE_LEVEL, &value, sizeof value), 0);
    EXPECT_EQ(value, 5u);
}

// Compares three adaptive modes by what they still find after the first detection: 2 is asked for
// nothing new, 3 must find a new single pixel, and 5 must find a new pair as well.
TEST_F(HotPixels, ClustersAreRepairedInEveryImage)
{
    const Memory memory = PrepareSmallImages();
    // Looks at two neighbouring columns, for pairs; where a single pixel is hot, the second is a
    // good one that must stay as it was. A failed ASSERT leaves just this lambda, not the test.
    const auto expectRepaired = [&](int32_t x, const char* which) {
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(memory.At(x, 82), 100u) << which;
        EXPECT_EQ(memory.At(x + 1, 82), 100u) << which;
    };
    ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1u), 0);
    for (const uint32_t mode : {2, 3, 5}) {
        SCOPED_TRACE(mode);
        camera->HotPixels({{170, 82}, {171, 82}});
        ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE_MODE, mode), 0);
        // Asks for a search; the images that follow must then be repaired, and not just the first
        // of them.
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_DETECT_CLUSTERS, nullptr, 0), 0);
        for (const char* image : {"first", "second", "third"})
            expectRepaired(170, image);
        if (mode == 2) // it has looked once
            continue;
        camera->HotPixels({{190, 82}});
        expectRepaired(190, "a new pixel");
        if (mode == 3) // once for clusters
            continue;
        camera->HotPixels({{210, 82}, {211, 82}});
        expectRepaired(210, "a new cluster");
    }
}

// Against 235 a hot pixel stands out by only 20, so it depends on the level and the gain whether
// it is found: level 1 misses it, level 3 finds it, and level 3 at gain 100 misses it again.
TEST_F(HotPixels, HigherLevelsFindMoreAndGainsHideSome)
{
    camera->Pattern(sim::Flat(235, 235, 235)); // hot pixels have 255
    camera->HotPixels({{170, 82}});
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1u), 0);
    const struct
    {
        uint32_t level;
        int32_t gain;
        uint32_t shown;
    } cases[]{{1, 0, 255}, {3, 0, 235}, {3, 100, 255}};
    for (const auto& [level, gain, shown] : cases) {
        ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE_LEVEL, level), 0);
        ASSERT_EQ(vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP), 0);
        // A new search is needed for each case, after the level and the gain that it depends on
        // have been set.
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_DETECT, nullptr, 0), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(memory.At(170, 82), shown) << "level " << level << ", gain " << gain;
    }
}

// An image that is on its way meanwhile still shows the place before.
TEST_F(CameraTest, HotPixelsAreFoundAgainWhereLiveImagesMoveThem)
{
    // Enough moves to meet an image in different stages of its way; frames of 1 ms keep the whole
    // test short.
    constexpr int kMoves = 40;
    constexpr uint32_t kImagesOfEach = 8;
    constexpr uint16_t kPython1300 = 542; // goes on while it is moved
    Open(world.Plug({.sensorId = kPython1300}));
    camera->Pattern(sim::Flat(100, 100, 100));
    camera->HotPixels({{200, 82}});
    camera->FramePeriod(std::chrono::milliseconds(1));
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1u), 0);
    for (int move = 0; move < kMoves; ++move) {
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // Even moves put the area at column 64 and odd ones at 0, both at row 32.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{move % 2 ? 0 : 64, 32}), 0);
        // Counted from after the move, so the images waited for include later ones than the one
        // that was on its way.
        const uint32_t before = camera->Delivered();
        ASSERT_TRUE(Eventually([&] { return camera->Delivered() >= before + kImagesOfEach; }));
        // Live images stop before the memory is read, so that no new one is written into it
        // meanwhile.
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        // The pixel at 200, 82 of the sensor lies at 200 - 64 = 136 or at 200 - 0 = 200 in the
        // image, and in both cases at row 82 - 32 = 50.
        ASSERT_EQ(memory.At(move % 2 ? 200 : 136, 50), 100u) << "after move " << move;
    }
}

// A run that the sensor can't do must be refused before anything is sent to the camera.
TEST_F(HotPixels, FixedPatternIsCalibratedOnlyWhereTheSensorCan)
{
    camera->ForgetRequests();
    EXPECT_EQ(vy_CalibrateFPN(handle, VY_CALIBRATE_FPN_RUN, nullptr, 0), VY_ERROR_NOT_SUPPORTED);
    EXPECT_TRUE(camera->Requests().empty());
    uint32_t busy = 7;
    // With room for 2 bytes instead of 4 the call reports success but leaves the buffer alone, so
    // the 7 stays. With the right size it becomes 0 or 1.
    EXPECT_EQ(vy_CalibrateFPN(handle, VY_CALIBRATE_FPN_LOCKED, &busy, 2), 0);
    EXPECT_EQ(busy, 7u);
    EXPECT_EQ(vy_CalibrateFPN(handle, VY_CALIBRATE_FPN_LOCKED, &busy, sizeof busy), 0);
    EXPECT_LE(busy, 1u);
    EXPECT_EQ(vy_CalibrateFPN(handle, 4, nullptr, 0), VY_ERROR_PARAMETER);
}

// Both pixels of the list are hot and are each other's nearest neighbour of the same colour. A
// repair that copied the nearest one would copy another 255, so it has to look further.
TEST_F(CameraTest, AListedPixelGetsTheColourOfNeighboursThatAreInOrder)
{
    for (const uint16_t sensorId : {550, 551}) {
        sim::Camera& plugged = world.Plug({.sensorId = sensorId});
        // Three different levels, so a value taken from a neighbour of another colour shows up as
        // wrong on the colour sensor.
        plugged.Pattern(sim::Flat(200, 100, 50));
        Open(plugged);
        // On the colour sensor a colour comes back at each second column, so the neighbour of 170
        // is 172; on the monochrome one it is 171.
        const uint16_t distance = sensorId == 551 ? 2 : 1; // of pixels of a colour
        uint16_t list[]{2, 170, 82, uint16_t(170 + distance), 82};
        plugged.HotPixels({{170, 82}, {170 + distance, 82}});
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
        for (const auto& [mode, bits] : {std::pair{VY_CM_SENSOR_RAW8, 8}, {VY_CM_SENSOR_RAW12, 16}}) {
            SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", " << bits << " bits");
            ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
            const Memory memory = Allocate(bits);
            ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
            ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
            // Column 180 is good and has the same colour as 170 and 172, as all three are even, so
            // it tells the right value in both depths.
            EXPECT_EQ(memory.At(170, 82), memory.At(180, 82));
            EXPECT_EQ(memory.At(170 + distance, 82), memory.At(180, 82));
        }
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

// Puts a software list to use and then asks for a correction in the sensor, alone and together
// with the camera's list. Both are refused, and the mode and the image must be as before.
TEST_F(CameraTest, ARefusedCorrectionLeavesTheOneThatIsOn)
{
    constexpr uint16_t kMt9d001 = 7; // corrects no pixels by itself
    Open(world.Plug({.sensorId = kMt9d001}));
    camera->Pattern(sim::Flat(100, 100, 100));
    camera->HotPixels({{170, 82}});
    const Memory memory = PrepareSmallImages();
    uint16_t list[]{1, 170, 82};
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    for (const int32_t inSensor :
         {int32_t{VY_HOT_PIXEL_SENSOR_ON}, VY_HOT_PIXEL_SENSOR_ON | VY_HOT_PIXEL_CAMERA_LIST}) {
        EXPECT_NE(vy_SetBadPixelCorrection(handle, inSensor, 0), 0);
        EXPECT_EQ(vy_SetBadPixelCorrection(handle, VY_GET_HOT_PIXEL_MODE, 0), VY_HOT_PIXEL_SOFTWARE_LIST);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(memory.At(170, 82), 100u) << "after mode " << inSensor;
    }
}

// No test step chooses a mode here: the list in the camera's memory has to be in use from opening
// on and stay so after each change. This holds whether the camera corrects pixels itself, can't,
// or claims to but refuses the list.
TEST_F(CameraTest, TheListThatACameraBringsStaysInUse)
{
    constexpr uint32_t kCorrectsHotPixels = 0x81803, kLongMs = 60000;
    // After the letters come the count 1 and the place 170, 82, each in two bytes with the low one
    // first.
    const uint8_t factoryList[]{'B', 'A', 'D', 1, 0, 170, 0, 82, 0};
    const struct
    {
        std::optional<uint32_t> capabilities;
        bool refusesList;
    } cases[]{{{}, false}, {kCorrectsHotPixels, false}, {kCorrectsHotPixels, true}};
    for (const auto& [capabilities, refusesList] : cases) {
        SCOPED_TRACE(testing::Message() << capabilities.value_or(0) << (refusesList ? " refuses" : ""));
        sim::Camera& plugged = world.Plug({.sensorId = 550, .capabilities = capabilities});
        if (refusesList)
            plugged.Answer(request::SetFeature, [](std::span<uint8_t> bytes) {
                // The request begins with the number of its group. It is copied out, as the bytes
                // needn't be aligned for a uint32_t. Just the group with the list is refused.
                uint32_t group = 0;
                std::memcpy(&group, bytes.data(), sizeof group);
                return group == capability::HotPixelCorrection ? kStatusNotSupported : kStatusPending;
            });
        plugged.Pattern(sim::Flat(100, 100, 100));
        plugged.HotPixels({{170, 82}});
        plugged.WriteMemory(FactoryBlocks, 32, factoryList);
        // Steps that could make the library set up its correction anew and lose the list on the
        // way.
        const std::pair<const char*, std::function<void()>> changes[]{
            {"binning", [&] { EXPECT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0); }},
            {"subsampling", [&] { EXPECT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0); }},
            {"the cable",
             [&] {
                 // Both events are registered before the cable is pulled, so neither can be
                 // missed. Waiting for each one in turn keeps the second round from starting
                 // before the camera is back.
                 RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
                 for (int time = 0; time < 2; ++time) {
                     plugged.Unplug();
                     EXPECT_EQ(removed.Take(kLongMs), 1u);
                     plugged.Replug();
                     EXPECT_EQ(again.Take(kLongMs), 1u);
                 }
             }},
        };
        for (const auto& [name, change] : changes) {
            // Opens the camera anew for each change, so that none of them profits from what the
            // one before has left.
            Open(plugged);
            const Memory memory = PrepareSmallImages();
            change();
            ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
            EXPECT_EQ(memory.At(170, 82), 100u) << "after " << name;
            ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        }
        plugged.Unplug();
    }
}

// Watches the requests instead of the images, to see which list is loaded into the camera and
// when.
TEST_F(CameraTest, CameraThatCorrectsHotPixelsGetsTheListOfTheMode)
{
    constexpr uint32_t kCorrectsHotPixels = 0x81803, kListGroup = 1, kLoad = 1;
    const uint8_t factoryList[]{'B', 'A', 'D', 2, 0, 20, 0, 30, 0, 40, 0, 50, 0};
    sim::Camera& plugged = world.Plug({.sensorId = 550, .capabilities = kCorrectsHotPixels});
    plugged.WriteMemory(FactoryBlocks, 32, factoryList);
    // Finds the last upload since the previous call and clears the record for the next. The
    // request carries the number of values, two for each pixel, so 4 values mean 2 pixels; without
    // an upload the result is 0.
    const auto pixelsUploaded = [&] {
        uint32_t values = 0;
        for (const sim::Request& sent : plugged.Requests()) {
            uint32_t words[8]{};
            // Copies 32 bytes at most; what a shorter request lacks stays 0 and doesn't match
            // below.
            std::memcpy(words, sent.bytes.data(), std::min(sizeof words, sent.bytes.size()));
            if (sent.code == request::SetFeature && words[0] == kListGroup && words[3] == kLoad)
                values = words[7];
        }
        plugged.ForgetRequests();
        return values / 2;
    };
    Open(plugged);
    // Opening alone has already loaded the two pixels of the camera's list.
    EXPECT_EQ(pixelsUploaded(), 2u);

    uint16_t own[]{1, 60, 70};
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, own, sizeof own), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    EXPECT_EQ(pixelsUploaded(), 1u);
    uint16_t longer[]{3, 60, 70, 62, 70, 64, 70};
    // A longer list for the mode that is already on must be loaded at once, without choosing the
    // mode again.
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, longer, sizeof longer), 0);
    EXPECT_EQ(pixelsUploaded(), 3u);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_CAMERA_LIST, nullptr, 0), 0);
    EXPECT_EQ(pixelsUploaded(), 2u);
}

// The camera repairs by itself here, so it must be told to stop whenever the chosen list is
// missing or becomes empty; otherwise it would go on with the previous one.
TEST_F(CameraTest, CameraThatCorrectsHotPixelsStopsWhenItsListIsGone)
{
    const uint8_t factoryList[]{'B', 'A', 'D', 1, 0, 170, 0, 82, 0};
    sim::Camera& plugged = world.Plug(
        {.sensorId = 550, .capabilities = sim::capability::Usual | sim::capability::HotPixelCorrection});
    plugged.Pattern(sim::Flat(100, 100, 100));
    plugged.HotPixels({{170, 82}});
    plugged.WriteMemory(FactoryBlocks, 32, factoryList);
    Open(plugged);
    const Memory memory = PrepareSmallImages();
    // Takes a new image at each call and returns the listed pixel: 100 while it is corrected, 255
    // when it isn't.
    const auto shown = [&] {
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        return memory.At(170, 82);
    };
    EXPECT_EQ(shown(), 100u);
    // The call fails for want of a list, yet it ends the use of the camera's list, as the query
    // and the next image show.
    EXPECT_NE(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0) << "there is none";
    EXPECT_EQ(Ask(vy_HotPixel, VY_HOT_PIXEL_GET) & VY_HOT_PIXEL_CAMERA_LIST, 0u);
    EXPECT_EQ(shown(), 255u);

    // A count of 0 and nothing after it is an empty list.
    uint16_t list[]{1, 170, 82}, none[]{0};
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    EXPECT_EQ(shown(), 100u);
    // Emptying the list in use stops the correction without a change of the mode.
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, none, sizeof none), 0);
    EXPECT_EQ(shown(), 255u);

    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_CAMERA_LIST, nullptr, 0), 0);
    EXPECT_EQ(shown(), 100u);
    // The same for the list in the camera's memory: overwriting it with an empty one takes effect
    // on the next image.
    ASSERT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_SET, none), 0);
    EXPECT_EQ(shown(), 255u);
}

// Fills the list up to the limit of each sensor, then opens the camera again to see that the data
// behind the list is still whole.
TEST_F(CameraTest, ALongListInTheCameraLeavesTheCalibrationBehindIt)
{
    constexpr uint16_t kIcx445 = 154, kIcx204 = 128, kNewIcx204 = 386;
    const struct
    {
        sim::CameraOptions options;
        uint16_t most;
    } cases[]{{{.sensorId = kIcx445}, 502}, {{.sensorId = kNewIcx204}, 502}, {{.sensorId = kIcx204}, 20}};
    for (const auto& [options, most] : cases) {
        SCOPED_TRACE(testing::Message() << "sensor " << options.sensorId << ", " << most);
        sim::Camera& plugged = world.Plug(options);
        Open(plugged);
        // Sized for one pixel more than allowed, as the call gets no size and goes by the count in
        // front: for 502 that makes 1 + 2 * 503 = 1007 numbers. All places are 77, 77, and the
        // count read back later shows that such repeats are kept.
        std::vector<uint16_t> list(1 + 2 * (most + 1), 77);
        list[0] = most + 1;
        // One too many is refused before the largest list is written.
        EXPECT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_SET, list.data()), VY_ERROR_PARAMETER);
        list[0] = most;
        EXPECT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_SET, list.data()), 0);
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        Open(plugged);
        ASSERT_NE(handle, 0u) << "it has lost its calibration";
        // Asked after reopening, so the count comes from the camera and not from what the closed
        // handle knew.
        EXPECT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_COUNT, nullptr), most);
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

// ---- Images that show several parts of the sensor, or one again and again

class JoinedImages : public CameraTest
{
protected:
    // In both areas of the usual grid, and in none.
    void OpenWithHotPixels(sim::Camera& plugged)
    {
        Open(plugged);
        plugged.Pattern(sim::Tiles);
        std::vector<sim::Pixel> hot{{10, 10}};
        // Places relative to the sensor's size: for 1600 by 1200 they would be 351, 281 and 993,
        // 763.
        for (const int fifth : {1, 3})
            hot.push_back({fifth * width / 5 + 30 + fifth, fifth * height / 5 + 40 + fifth});
        // The rows are noted for MergeRows and the second band, and have to be read before hot is
        // moved into the camera below.
        row = uint32_t(hot[1].row);
        secondRow = uint32_t(hot[2].row);
        std::vector<uint16_t> list{uint16_t(hot.size())};
        for (const sim::Pixel& pixel : hot)
            list.insert(list.end(), {uint16_t(pixel.column), uint16_t(pixel.row)});
        plugged.HotPixels(std::move(hot));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        // Brings the list without putting it to use; Take chooses whether it is.
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list.data(), uint32_t(2 * list.size())), 0);
    }

    int32_t SetFeature(uint32_t command, uint32_t value) { return Tell(vy_DeviceFeature, command, value); }

    // Returns the whole memory as bytes, to the end of each line's pitch, so that two images can
    // be compared place by place. The length is given, so zero bytes don't end the string. memory
    // must be the one that is set for the camera.
    std::string Take(uint32_t correction)
    {
        EXPECT_EQ(vy_HotPixel(handle, correction, nullptr, 0), 0);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        return {memory.address, size_t(memory.pitch) * memory.height};
    }

    // Reads 40 rows again and again, with a hot pixel among them.
    void MergeRows()
    {
        if (SetFeature(VY_DEVICE_FEATURE_SET_MERGE, 1) != 0) { // some only with a trigger
            ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
            ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_MERGE, 2), 0);
        }
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, width, 400}), 0);
        ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 40), 0);
        // Begins at an even row, 10 or 11 above the hot pixel, so that it lies well inside the 40
        // rows: row 281 gives 270.
        ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_MERGE_POS, (row & ~1) - 10), 0);
    }

    // The correction changes white pixels, and only these.
    void ExpectOnlyHotPixelsCorrected()
    {
        // Joined images have a size of their own, so it is asked for before the memory is
        // allocated. It also replaces width and height for later steps: MergeRows uses the width
        // that is left here.
        const auto area = Ask<VY_RECT>(vy_AOI, VY_AOI_GET);
        width = area.width;
        height = area.height;
        memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        const std::string plain = Take(VY_HOT_PIXEL_OFF), corrected = Take(VY_HOT_PIXEL_SOFTWARE_LIST);
        // Without a white pixel in the uncorrected image the other checks would prove nothing.
        EXPECT_NE(plain.find('\xFF'), std::string::npos) << "shows none";
        EXPECT_EQ(corrected.find('\xFF'), std::string::npos) << "one stays";
        // Where the plain image isn't white, both must be equal, so a correction at a wrong row or
        // column is noticed.
        for (size_t i = 0; i < plain.size(); ++i)
            ASSERT_TRUE(plain[i] == corrected[i] || plain[i] == '\xFF') << "a good one is replaced";
        // Freed here, since the next arrangement of areas may need another size.
        ASSERT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
    }

    Memory memory;
    uint32_t row = 0, secondRow = 0; // of hot pixels
};

// Takes each sensor through several areas, one whole area and merged rows, in this order. Each
// arrangement places the sensor's rows differently in the image, and the same list must fit them
// all.
TEST_F(JoinedImages, LoseTheirHotPixels)
{
    constexpr uint16_t kCmv2000 = 104, kEv76c560 = 80, kImx174 = 538, kImx250Color = 561, kPython1300 = 542;
    for (const uint16_t sensorId : {kCmv2000, kEv76c560, kImx174, kImx250Color, kPython1300}) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId);
        sim::Camera& plugged = world.Plug({.sensorId = sensorId});
        ASSERT_NO_FATAL_FAILURE(OpenWithHotPixels(plugged));

        // The sensor tells how many areas it can join. The list points into this vector, which the
        // next call fills with the default grid, so the vector has to stay as it is until the
        // areas are set.
        std::vector<VY_AOI_AREA> areas(Ask(vy_AOI, VY_AOI_MULTI_COUNT));
        VY_AOI_LIST list{uint32_t(areas.size()), areas.data()};
        ASSERT_EQ(vy_AOI(handle, VY_AOI_MULTI_DEFAULT, &list, sizeof list), 0);
        ASSERT_EQ(vy_AOI(handle, VY_AOI_SET_MULTI, &list, sizeof list), 0);
        ExpectOnlyHotPixelsCorrected();
        if (sensorId == kCmv2000) { // the others read several areas in full
            SCOPED_TRACE("subsampled");
            ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y2), 0);
            ExpectOnlyHotPixelsCorrected();
            ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0);
        }
        // Back to a single area, to see that the places for the joined one are no longer used;
        // this also restores the full width for MergeRows.
        ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
        ExpectOnlyHotPixelsCorrected();

        SCOPED_TRACE("line scan");
        ASSERT_NO_FATAL_FAILURE(MergeRows());
        ExpectOnlyHotPixelsCorrected();
        if (sensorId != kEv76c560) { // which has one band
            // The second band starts at the even row at or just above the third hot pixel, which
            // is thus in its first two rows.
            ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_SECOND_POS, secondRow & ~1), 0);
            ExpectOnlyHotPixelsCorrected();
        }
        ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

// Chooses the very row of a hot pixel, as its neighbours above and below aren't in such an image.
// The row must be found again when the image is turned upside down, and the list must fit the full
// image once line scan is off.
TEST_F(JoinedImages, LoseTheirHotPixelsAlsoInASingleRow)
{
    constexpr uint16_t kEv76c560 = 80;
    sim::Camera& e2v = world.Plug({.sensorId = kEv76c560});
    ASSERT_NO_FATAL_FAILURE(OpenWithHotPixels(e2v));
    ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN), 0);
    ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW, row), 0);
    ExpectOnlyHotPixelsCorrected();
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    ExpectOnlyHotPixelsCorrected();
    ASSERT_EQ(SetFeature(VY_DEVICE_FEATURE_SET_LINE_SCAN, 0), 0);
    ExpectOnlyHotPixelsCorrected();
    ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    e2v.Unplug();
}

// Some sensors begin below the rows that were set.
TEST_F(JoinedImages, LoseTheirHotPixelsAlsoWhereMergedRowsBeginLater)
{
    constexpr uint16_t kEv76c560 = 80, kEv76c560Color = 81, kImx178 = 566;
    // The second value turns the image upside down before the rows are merged. The check for a
    // white pixel in ExpectOnlyHotPixelsCorrected makes sure that the band still includes one.
    for (const auto& [sensorId, turned] : {std::pair{kEv76c560, 1}, {kEv76c560Color, 1}, {kImx178, 0}}) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId);
        sim::Camera& plugged = world.Plug({.sensorId = sensorId});
        ASSERT_NO_FATAL_FAILURE(OpenWithHotPixels(plugged));
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, turned, 0), 0);
        ASSERT_NO_FATAL_FAILURE(MergeRows());
        ExpectOnlyHotPixelsCorrected();
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

}
