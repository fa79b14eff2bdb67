// Images in the application's window, read back from the X server.
#include "tests/api/camera_fixture.h"
#include "tests/test_window.h"

#include <array>

namespace {

constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF, kWhite = 0xFFFFFF;

class DisplayTest : public CameraTest
{
protected:
    void SetUp() override
    {
        if (!window.HasDisplay())
            GTEST_SKIP() << "needs an X server";
        Open(world.Plug({}));
    }

    // Red and green above blue and white.
    static void PaintQuarters(void* memory, int32_t pitch, int32_t w, int32_t h)
    {
        constexpr uint32_t colors[]{kRed, kGreen, kBlue, kWhite};
        for (int32_t y = 0; y < h; ++y) {
            for (int32_t x = 0; x < w; ++x)
                std::memcpy(static_cast<char*>(memory) + y * pitch + x * 4,
                            &colors[(y >= h / 2) * 2 + (x >= w / 2)], 4);
        }
    }

    int32_t AllocateQuarters(int32_t w, int32_t h)
    {
        char* memory = nullptr;
        int32_t id = 0;
        EXPECT_EQ(vy_AllocImageMem(handle, w, h, 32, &memory, &id), 0);
        PaintQuarters(memory, w * 4, w, h);
        return id;
    }

    using Corners = std::array<uint32_t, 4>;

    Corners CornersOf(int16_t w, int16_t h) const
    {
        const int16_t right = w - 1, bottom = h - 1;
        return {window.PixelAt(0, 0), window.PixelAt(right, 0), window.PixelAt(0, bottom),
                window.PixelAt(right, bottom)};
    }

    // The shown image is the one in memory, whatever colours the camera's processing made.
    bool ShowsMemory(int32_t w = 100, int32_t h = 50)
    {
        char* memory = nullptr;
        int32_t pitch = 0;
        EXPECT_EQ(vy_LockDDMem(handle, reinterpret_cast<void**>(&memory), &pitch), 0);
        bool same = memory != nullptr;
        for (int32_t y = 0; same && y < h; y += 7) {
            for (int32_t x = 0; same && x < w; x += 7) {
                uint32_t pixel;
                std::memcpy(&pixel, memory + y * pitch + x * 4, sizeof pixel);
                same = window.PixelAt(x, y) == (pixel & 0xFFFFFF);
            }
        }
        EXPECT_EQ(vy_UnlockDDMem(handle), 0);
        return same;
    }

    static bool Soon(auto condition)
    {
        for (int i = 0; i < 200; ++i) {
            if (condition())
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        }
        return false;
    }

    TestWindow window{200, 100};
};

TEST_F(DisplayTest, BitmapsAreStretchedTurnedAndMirrored)
{
    const struct
    {
        int32_t mode;
        int16_t width, height; // as it is seen
        Corners corners;
    } cases[]{
        {VY_RENDER_NORMAL, 40, 20, {kRed, kGreen, kBlue, kWhite}},
        {VY_RENDER_FIT, 200, 100, {kRed, kGreen, kBlue, kWhite}},
        {VY_RENDER_HALF, 20, 10, {kRed, kGreen, kBlue, kWhite}},
        {VY_RENDER_NORMAL | VY_RENDER_UPSIDE_DOWN, 40, 20, {kBlue, kWhite, kRed, kGreen}},
        {VY_RENDER_NORMAL | VY_RENDER_ROTATE_90, 20, 40, {kBlue, kRed, kWhite, kGreen}},
        {VY_RENDER_NORMAL | VY_RENDER_ROTATE_180, 40, 20, {kWhite, kBlue, kGreen, kRed}},
        {VY_RENDER_NORMAL | VY_RENDER_ROTATE_270, 20, 40, {kGreen, kWhite, kRed, kBlue}},
        {VY_RENDER_FIT | VY_RENDER_ROTATE_90, 200, 100, {kBlue, kRed, kWhite, kGreen}},
    };
    const int32_t id = AllocateQuarters(40, 20);
    for (const auto& expected : cases) {
        window.Fill(window.Id(), {0, 0, 200, 100}, 0x123456);
        ASSERT_EQ(vy_RenderBitmap(handle, id, window.Id(), expected.mode), 0);
        EXPECT_EQ(CornersOf(expected.width, expected.height), expected.corners) << expected.mode;
        if (expected.width < 200) {
            EXPECT_EQ(window.PixelAt(expected.width, 0), 0x123456u) << expected.mode;
        }
    }
}

TEST_F(DisplayTest, PositionMovesTheImageAndForbidsTurning)
{
    const int32_t id = AllocateQuarters(40, 20);
    EXPECT_EQ(vy_SetDisplayPos(handle, 10, 5), 0);
    EXPECT_EQ(vy_SetDisplayPos(handle, VY_GET_DISPLAY_Y, 0), 5);
    ASSERT_EQ(vy_RenderBitmap(handle, id, window.Id(), VY_RENDER_NORMAL), 0);
    EXPECT_EQ(window.PixelAt(9, 5), 0u);
    EXPECT_EQ(window.PixelAt(10, 5), kRed);
    EXPECT_EQ(window.PixelAt(49, 24), kWhite);
    EXPECT_EQ(vy_RenderBitmap(handle, id, window.Id(), VY_RENDER_NORMAL | VY_RENDER_ROTATE_90), 155);
    EXPECT_EQ(vy_RenderBitmap(handle, 0, window.Id(), VY_RENDER_NORMAL), 125);
}

TEST_F(DisplayTest, LiveImagesAppearOnceTheyAreWanted)
{
    camera->Pattern(sim::Flat(200, 100, 50));
    const Memory memory = Allocate(32);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(window.PixelAt(50, 50), 0u) << "nobody asked for it";
    ASSERT_EQ(vy_SetRenderMode(handle, VY_RENDER_FIT), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_TRUE(Soon([&] { return window.PixelAt(199, 99) != 0; }));
}

TEST_F(DisplayTest, BackBufferShowsLiveImagesUnderWhatTheApplicationDraws)
{
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    EXPECT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW), -1);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_BACK_BUFFER), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_TRUE(Soon([&] { return ShowsMemory(); }));

    uint32_t drawable = 0;
    ASSERT_EQ(vy_GetDC(handle, &drawable), 0);
    window.Fill(drawable, {10, 10, 20, 20}, kGreen);
    ASSERT_EQ(vy_ReleaseDC(handle, drawable), 0);
    EXPECT_TRUE(Soon([&] { return window.PixelAt(15, 15) == kGreen; }));
    ASSERT_EQ(vy_HideDDOverlay(handle), 0);
    EXPECT_TRUE(Soon([&] { return ShowsMemory(); }));
    EXPECT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
}

TEST_F(DisplayTest, OverlayLeavesTheApplicationsDrawingAlone)
{
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_OVERLAY), 0);
    window.Fill(window.Id(), {10, 10, 20, 20}, kGreen);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    constexpr uint32_t magenta = 0xFF00FF;
    EXPECT_TRUE(Soon([&] { return window.PixelAt(50, 50) != magenta && window.PixelAt(50, 50) != 0; }));
    EXPECT_EQ(window.PixelAt(15, 15), kGreen);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_STOP_NOW), 0);
}

TEST_F(DisplayTest, RenderersShowImagesUnderTheOverlay)
{
    auto command = [&](uint32_t number) { return vy_DirectRenderer(handle, number, nullptr, 0); };
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    EXPECT_EQ(command(VY_DIRECT_RENDERER_SHOW), -1) << "no renderer is on";
    for (const int32_t mode : {int32_t{VY_DISPLAY_DIRECT3D}, int32_t{VY_DISPLAY_OPENGL}}) {
        SCOPED_TRACE(mode);
        window.Fill(window.Id(), {0, 0, 200, 100}, 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, mode), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_TRUE(Soon([&] { return window.PixelAt(100, 50) != 0; }));

        VY_RENDERER_IMAGE image;
        ASSERT_EQ(vy_DirectRenderer(handle, VY_DIRECT_RENDERER_IMAGE, &image, sizeof image), 0);
        PaintQuarters(image.memory, int32_t(image.pitch), int32_t(image.width), int32_t(image.height));
        EXPECT_TRUE(
            Soon([&] { return command(VY_DIRECT_RENDERER_DRAW) == 0 && window.PixelAt(199, 99) == kRed; }));

        uint32_t drawable = 0;
        ASSERT_EQ(vy_DirectRenderer(handle, VY_DIRECT_RENDERER_GET_DC, &drawable, sizeof drawable), 0);
        window.Fill(drawable, {10, 10, 20, 20}, kGreen);
        EXPECT_EQ(command(VY_DIRECT_RENDERER_STRETCH), mode == VY_DISPLAY_DIRECT3D ? 196 : 0);
        ASSERT_EQ(command(VY_DIRECT_RENDERER_RELEASE_DC), 0);
        ASSERT_EQ(command(VY_DIRECT_RENDERER_NORMAL), 0);
        ASSERT_EQ(command(VY_DIRECT_RENDERER_SHOW), 0);
        ASSERT_EQ(command(VY_DIRECT_RENDERER_DRAW), 0);
        EXPECT_TRUE(Soon([&] { return window.PixelAt(20, 20) == kGreen; }));
        EXPECT_EQ(window.PixelAt(5, 5), kRed);

        ASSERT_EQ(command(VY_DIRECT_RENDERER_STRETCH), 0);
        ASSERT_EQ(command(VY_DIRECT_RENDERER_HIDE), 0);
        ASSERT_EQ(command(VY_DIRECT_RENDERER_DRAW), 0);
        EXPECT_TRUE(Soon([&] { return CornersOf(200, 100) == Corners{kRed, kGreen, kBlue, kWhite}; }));
        ASSERT_EQ(command(VY_DIRECT_RENDERER_NORMAL), 0);
    }
    EXPECT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
}

TEST_F(DisplayTest, RendererCommandsCheckTheirParameters)
{
    const struct
    {
        uint32_t command, size;
        int32_t result;
    } cases[]{
        {VY_DIRECT_RENDERER_GET_KEY_COLOR, 8, 125},
        {VY_DIRECT_RENDERER_INIT, sizeof(VY_RENDERER), -1},
        {VY_DIRECT_RENDERER_OVERLAY_MEMORY, 8, 155},
        {VY_DIRECT_RENDERER_SET_SCAN_LINE, 4, 155},
        {VY_DIRECT_RENDERER_CHECK_KIND, 4, 155},
        {VY_DIRECT_RENDERER_DRAW, 4, 125},
        {999, 4, -1},
    };
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D), 0);
    for (const auto& wrong : cases) {
        uint32_t buffer[8]{};
        EXPECT_EQ(vy_DirectRenderer(handle, wrong.command, buffer, wrong.size), wrong.result)
            << wrong.command;
    }
    VY_KEY_COLOR key{300, 1, 2};
    EXPECT_EQ(vy_DirectRenderer(handle, VY_DIRECT_RENDERER_SET_KEY_COLOR, &key, sizeof key), 0);
    EXPECT_EQ(vy_DirectRenderer(handle, VY_DIRECT_RENDERER_GET_KEY_COLOR, &key, sizeof key), 0);
    EXPECT_EQ(key.red, 44u);
}

TEST_F(DisplayTest, WindowsMayVanishWhileLive)
{
    constexpr int32_t modes[]{VY_DISPLAY_BITMAP, VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_BACK_BUFFER,
                              VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_OVERLAY, VY_DISPLAY_DIRECT3D,
                              VY_DISPLAY_OPENGL};
    for (int32_t mode : modes) {
        TestWindow first, second;
        const Memory memory = Allocate(32);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_SetRenderMode(handle, VY_RENDER_NORMAL), 0);
        ASSERT_EQ(vy_SetHwnd(handle, first.Id()), 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, mode), 0) << mode;
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        first.Destroy();
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        ASSERT_EQ(vy_SetHwnd(handle, second.Id()), 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, mode), 0);
        EXPECT_TRUE(Soon([&] { return second.PixelAt(50, 50) != 0; })) << mode;
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_STOP_NOW), 0);
    }
}

}
