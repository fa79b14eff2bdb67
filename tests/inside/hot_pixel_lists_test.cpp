// Lists of hot pixels on their way from files and cameras to the correction.
#include "core/library.h"
#include "correction/hot_pixel_geometry.h"
#include "device/device.h"
#include "renderer/engine.h"

#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"

#include <future>

namespace {

using HotPixelLists = CameraTest;

TEST_F(HotPixelLists, OfAFileWaitsForTheImageThatIsBeingConverted)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "list.lst";
    Open(world.Plug({.sensorId = 550}));
    uint16_t saved[]{1, 10, 20}, inUse[]{2, 1, 1, 2, 2};
    ASSERT_EQ(vy_SetBadPixelCorrectionTable(handle, VY_BAD_PIXELS_SET, saved), 0);
    ASSERT_EQ(vy_SaveBadPixelCorrectionTable(handle, file.c_str()), 0);
    ASSERT_EQ(vy_SetBadPixelCorrectionTable(handle, VY_BAD_PIXELS_SET, inUse), 0);

    renderer::CEngine& engine = GetLibrary().GetDevice(handle)->engine;
    std::unique_lock converting(engine.Mutex());
    auto loaded = std::async(std::launch::async, vy_LoadBadPixelCorrectionTable, handle, file.c_str());
    loaded.wait_for(std::chrono::milliseconds(50));
    EXPECT_EQ(engine.HotPixels().GetSoftwareImageList()->size(), 2u);
    converting.unlock();
    EXPECT_EQ(loaded.get(), 0);
    EXPECT_EQ(engine.HotPixels().GetSoftwareImageList()->size(), 1u);
}

TEST_F(HotPixelLists, ThatCannotBeReadAreNotTakenForNone)
{
    struct Store : IHotPixelStore
    {
        int WriteFactoryList(const HotpixelList&, uint32_t) override { return kFailure; }
        std::optional<HotpixelList> ReadFactoryList(uint32_t) override
        {
            Check(factoryCode);
            return HotpixelList{{1, 2}};
        }
        std::optional<HotpixelList> ReadCameraUserList() override { throw VYIErrorException(kTimeout); }

        int factoryCode = kIoFailed;
    } store;
    CSoftwareBadPixel pixels(&store);
    EXPECT_EQ(pixels.LoadCameraList(0), kIoFailed);
    EXPECT_EQ(pixels.GetCameraListCount(), -1);
    store.factoryCode = kSuccess;
    EXPECT_EQ(pixels.LoadCameraList(0), kTimeout);
    EXPECT_EQ(pixels.GetCameraListCount(), 1);
}

TEST_F(HotPixelLists, ForCamerasThatCorrectLieAsTheirBoardWantsThem)
{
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
                                        .boardType = each.board,
                                        .colorMode = each.colorMode,
                                        .isBayer = true,
                                        .correctedInCamera = true};
        EXPECT_EQ(MapCameraPixels({{110, 10}}, geometry).at(0).x, each.column) << &each - cases;
        EXPECT_EQ(MapSoftwarePixels({{110, 10}}, geometry).at(0).x, each.column) << &each - cases;
    }
}

}
