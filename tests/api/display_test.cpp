// Images in the application's window, read back from the X server.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/process_counts.h"
#include "tests/settings_folder.h"
#include "tests/test_window.h"

#include <atomic>
#include <functional>
#include <future>
#include <span>

namespace {

constexpr uint32_t kBlack = 0, kGreen = 0x00FF00, kBlue = 0x0000FF, kMagenta = 0xFF00FF;
constexpr int32_t kWidth = 96, kHeight = 48; // of the image; the window is twice as large
constexpr xcb_rectangle_t kWindow{0, 0, 2 * kWidth, 2 * kHeight};
constexpr xcb_rectangle_t kDrawing{10, 10, 20, 20};

constexpr int32_t kBackBuffer = VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_BACK_BUFFER;
constexpr int32_t kOverlay = VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_OVERLAY;
constexpr int32_t kRenderers[]{VY_DISPLAY_DIRECT3D, VY_DISPLAY_OPENGL};
// The bitmap display stands first, so that tests can leave it out with subspan(1).
constexpr int32_t kAllDisplays[]{VY_DISPLAY_BITMAP, kBackBuffer, kOverlay, VY_DISPLAY_DIRECT3D,
                                 VY_DISPLAY_OPENGL};

// Which pixel of the image is seen at a pixel of the window; where it has none, the window is black.
struct Point
{
    int32_t x, y;
};
using View = Point (*)(int32_t x, int32_t y);
constexpr View kAsItIs = [](int32_t x, int32_t y) { return Point{x, y}; };
// Pixels 6 and 7 of the window both show pixel 3 of the image.
constexpr View kStretched = [](int32_t x, int32_t y) { return Point{x / 2, y / 2}; };

using Expected = std::function<uint32_t(int32_t x, int32_t y)>;

// Keeps its own copy of what lies below, so that calls can be nested; the outermost area wins. The
// far edges don't belong to the area: kDrawing covers 10 to 29 in both directions.
Expected Covered(Expected below, xcb_rectangle_t area, uint32_t color)
{
    return [=](int32_t x, int32_t y) {
        const bool isInside =
            x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
        return isInside ? color : below(x, y);
    };
}

// Compares red, green and blue one by one and takes the largest difference. The uppermost byte is
// ignored.
bool AreAlike(uint32_t a, uint32_t b, int tolerance)
{
    const auto differ = [&](int shift) { return std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)); };
    return std::max({differ(0), differ(8), differ(16)}) <= tolerance;
}

// Asks at least once and then every 3 ms for about ten seconds. The condition may do work of its
// own at each attempt, as Takes does through Shows.
bool Soon(auto condition)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
    return true;
}

// Waits until every pixel of the window is as expected; meanwhile does what the display needs to get there.
testing::AssertionResult Shows(
    const TestWindow& window, const Expected& expected, int tolerance = 0,
    const std::function<void()>& meanwhile = [] {})
{
    tolerance += XServer::Depth() > 16 ? 0 : 7; // the screen drops three bits
    std::ostringstream difference;
    const bool shows = Soon([&] {
        // Each attempt reads the whole window once and compares that one picture, so pixels of
        // different moments aren't mixed.
        const std::vector<uint32_t> seen = window.Pixels(kWindow);
        for (int32_t i = 0; i < kWindow.width * kWindow.height; ++i) {
            const int32_t x = i % kWindow.width, y = i / kWindow.width;
            if (AreAlike(seen.at(i), expected(x, y), tolerance))
                continue;
            // A new stream drops the text of the attempt before and also its hexadecimal setting,
            // so that the coordinates are printed as decimals again.
            difference = {};
            difference << "at " << x << ", " << y << ": " << std::hex << seen[i] << ", not "
                       << expected(x, y);
            // Runs only after a mismatch. If the window is already right, nothing more is done to
            // it.
            meanwhile();
            return false;
        }
        return true;
    });
    return shows ? testing::AssertionSuccess() : testing::AssertionFailure() << difference.str();
}

class DisplayTest : public CameraTest
{
protected:
    void SetUp() override
    {
        Open(world.Plug({}));
        camera->FramePeriod(std::chrono::milliseconds(2));
        width = kWidth;
        height = kHeight;
        ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight), 0);
        memory = Allocate(32);
        Look(sim::Ramp);
        ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    }

    // The camera's first image of this pattern, as the application's memory gets it, is what shall be seen.
    void Look(sim::Pattern pattern)
    {
        camera->Pattern(pattern);
        // Without a display of the library's own the image goes into the application's memory,
        // from where it is copied below.
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // Copies 96 * 48 * 4 = 18432 bytes at once, which relies on lines without padding.
        std::memcpy(image, memory.address, sizeof image);
    }

    Expected Image(View view = kAsItIs) const
    {
        // Holds the fixture and not a copy of the pixels, so an expectation made earlier follows a
        // later Look. The fourth byte of a pixel is masked out, as the window has none to compare.
        return [this, view](int32_t x, int32_t y) {
            const Point at = view(x, y);
            const bool isInside = at.x >= 0 && at.x < kWidth && at.y >= 0 && at.y < kHeight;
            return isInside ? image[at.y][at.x] & 0xFFFFFF : kBlack;
        };
    }

    // Luma and chroma round, and neighbours share the latter.
    static int ToleranceOf(int32_t display) { return display & VY_DISPLAY_OVERLAY ? 6 : 0; }

    // Takes images until the window shows this: a display may leave one out.
    testing::AssertionResult Takes(const Expected& expected, int tolerance = 0)
    {
        // An image is taken only after a look that failed. A window that already shows the
        // expected picture passes without one, which is why Switch makes it black first.
        return Shows(window, expected, tolerance, [&] { EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0); });
    }

    // Goes through the bitmap display with drawing off, so that nothing of the display before can
    // be taken for the work of the new one. The window is blackened after the last old image and
    // before the new display starts.
    void Switch(int32_t display)
    {
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        ASSERT_EQ(vy_SetRenderMode(handle, 0), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0); // by now earlier images have been drawn
        window.Fill(window.Id(), kWindow, kBlack);
        ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
    }

    // Switching the balance on works only where the images have colours, so the code tells whether
    // they do. It is switched off again at once to leave no trace.
    bool CanBalanceWhite()
    {
        double on = 1, off = 0;
        const int32_t code = vy_SetAutoParameter(handle, VY_AUTO_SET_WB, &on, nullptr);
        EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB, &off, nullptr), 0);
        return code == 0;
    }

    int32_t Command(uint32_t command) { return vy_DirectRenderer(handle, command, nullptr, 0); }
    // The type of the argument gives the size. Commands that answer write into the variable they
    // are given; for those that only read, a temporary will do.
    int32_t Command(uint32_t command, auto&& parameter)
    {
        return vy_DirectRenderer(handle, command, &parameter, sizeof parameter);
    }

    TestWindow window{kWindow.width, kWindow.height};
    Memory memory;
    uint32_t image[kHeight][kWidth]{};
};

TEST_F(DisplayTest, EveryWayShowsEveryPixelOfTheCamera)
{
    // A command of 0 means that none is sent.
    const struct
    {
        int32_t display, renderMode;
        uint32_t command;
        View view;
    } ways[]{
        {VY_DISPLAY_BITMAP, VY_RENDER_NORMAL, 0, kAsItIs},
        {VY_DISPLAY_BITMAP, VY_RENDER_FIT, 0, kStretched},
        {VY_DISPLAY_BITMAP, VY_RENDER_NORMAL | VY_RENDER_ROTATE_90, 0,
         [](int32_t x, int32_t y) {
             // Turned by 90 degrees, the upper left corner of the window shows the lower left one
             // of the image: (0, 0) is taken from (0, 47).
             return Point{y, kHeight - 1 - x};
         }},
        {kBackBuffer, 0, 0, kAsItIs},
        {kOverlay, 0, 0, kAsItIs},
        {kOverlay | VY_DISPLAY_FIT, 0, 0, kStretched},
        {VY_DISPLAY_DIRECT3D, 0, VY_DIRECT_RENDERER_NORMAL, kAsItIs},
        {VY_DISPLAY_DIRECT3D, 0, VY_DIRECT_RENDERER_STRETCH, kStretched},
        {VY_DISPLAY_DIRECT3D, 0, VY_DIRECT_RENDERER_FIT_WINDOW, kStretched},
        {VY_DISPLAY_OPENGL, 0, VY_DIRECT_RENDERER_NORMAL, kAsItIs},
        {VY_DISPLAY_OPENGL, 0, VY_DIRECT_RENDERER_STRETCH, kStretched},
    };
    for (const sim::Pattern pattern : {sim::Ramp, sim::Flat(200, 100, 50)}) { // places; colours
        Look(pattern);
        // Makes sure that the pattern can prove something: the ramp must differ from place to
        // place, and the flat colour must not be the black of an empty window.
        ASSERT_NE(image[0][0] & 0xFFFFFF, pattern.kind == sim::Ramp.kind ? image[10][10] & 0xFFFFFF : kBlack);
        for (const auto& way : ways) {
            SCOPED_TRACE(testing::Message() << "way " << &way - ways);
            ASSERT_NO_FATAL_FAILURE(Switch(way.display));
            ASSERT_EQ(vy_SetRenderMode(handle, way.renderMode), 0);
            // Comes after Switch, since these commands need a renderer that is on.
            ASSERT_EQ(way.command ? Command(way.command) : 0, 0);
            EXPECT_TRUE(Takes(Image(way.view), ToleranceOf(way.display)));
        }
    }
}

TEST_F(DisplayTest, WordsOfSixteenBitsAreReadAsTheirColorModeHasThem)
{
    Look(sim::Flat(200, 100, 50));
    const Memory words = Allocate(16);
    ASSERT_EQ(vy_SetImageMem(handle, words.address, words.id), 0);
    for (const int32_t mode : {VY_CM_BGR5_PACKED, VY_CM_BGR565_PACKED}) {
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // Black again for each mode, or the picture of the first could pass for that of the
        // second.
        window.Fill(window.Id(), kWindow, kBlack);
        ASSERT_EQ(vy_RenderBitmap(handle, words.id, window.Id(), VY_RENDER_NORMAL), 0);
        // Five bits of a channel leave steps of 8, so a value may come back up to 7 lower than it
        // was in 32 bits.
        EXPECT_TRUE(Shows(window, Image(), 8)) << mode;
    }
}

TEST_F(DisplayTest, OpenGlTakesWindowsOfAnyVisual)
{
    const TestWindow other{kWindow.width, kWindow.height, TestWindow::Visual::Last};
    ASSERT_EQ(vy_SetHwnd(handle, other.Id()), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_OPENGL), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_TRUE(Shows(other, Image()));
}

TEST_F(DisplayTest, BitmapsAreStretchedTurnedAndMirrored)
{
    using P = Point;
    constexpr int32_t right = kWidth - 1, bottom = kHeight - 1;
    // A turned image is 48 by 96. To fit the window of 192 by 96 it is widened four times and
    // keeps its height, hence x / 4 beside a plain y in the two quarter turns that fit.
    const std::pair<int32_t, View> cases[]{
        {VY_RENDER_HALF,
         [](int x, int y) {
             return P{2 * x, 2 * y};
         }},
        {VY_RENDER_NORMAL | VY_RENDER_UPSIDE_DOWN,
         [](int x, int y) {
             return P{x, bottom - y};
         }},
        {VY_RENDER_NORMAL | VY_RENDER_ROTATE_180,
         [](int x, int y) {
             return P{right - x, bottom - y};
         }},
        {VY_RENDER_NORMAL | VY_RENDER_ROTATE_270,
         [](int x, int y) {
             return P{right - y, x};
         }},
        {VY_RENDER_FIT | VY_RENDER_UPSIDE_DOWN,
         [](int x, int y) {
             return P{x / 2, bottom - y / 2};
         }},
        {VY_RENDER_FIT | VY_RENDER_ROTATE_90,
         [](int x, int y) {
             return P{y, bottom - x / 4};
         }},
        {VY_RENDER_FIT | VY_RENDER_ROTATE_180,
         [](int x, int y) {
             return P{right - x / 2, bottom - y / 2};
         }},
        {VY_RENDER_FIT | VY_RENDER_ROTATE_270,
         [](int x, int y) {
             return P{right - y, x / 4};
         }},
    };
    for (const auto& [mode, view] : cases) {
        window.Fill(window.Id(), kWindow, kBlack);
        ASSERT_EQ(vy_RenderBitmap(handle, memory.id, window.Id(), mode), 0);
        EXPECT_TRUE(Shows(window, Image(view))) << mode;
    }
}

TEST_F(DisplayTest, LiveImagesReachTheirWindowWhileTheApplicationDrawsThemIntoAnother)
{
    TestWindow other{kWindow.width, kWindow.height};
    other.Move(500, 500);
    ASSERT_EQ(vy_SetRenderMode(handle, VY_RENDER_NORMAL), 0);
    std::atomic<bool> isDone = false;
    const auto drawing = std::async(std::launch::async, [&] {
        while (!isDone)
            EXPECT_EQ(vy_RenderBitmap(handle, memory.id, other.Id(), VY_RENDER_NORMAL), 0);
    });
    // The checks in this loop must not leave the test: the future waits for its thread when it is
    // destroyed, and the thread ends only after isDone is set below.
    for (int i = 0; i < 30 && !HasFailure(); ++i) {
        camera->Pattern(i % 2 ? sim::Flat(200, 100, 50) : sim::Flat(50, 100, 200));
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The expectation follows the memory for each image. The other thread only has this memory
        // drawn, so the copy can be taken beside it.
        std::memcpy(image, memory.address, sizeof image);
        EXPECT_TRUE(Shows(window, Image())) << "image " << i;
    }
    isDone = true;
}

TEST_F(DisplayTest, PositionMovesTheImageAndForbidsTurning)
{
    // X has 16 bits for a coordinate. Cut down to them, 0x10000 would be 0 and the image would
    // appear, so the last case expects a window that is black throughout: its view points outside
    // the image everywhere.
    const std::pair<Point, View> cases[]{
        {{150, 5},
         [](int x, int y) {
             return Point{x - 150, y - 5};
         }},
        {{-10, -20},
         [](int x, int y) {
             return Point{x + 10, y + 20};
         }},
        {{0x10000, 0},
         [](int, int) {
             return Point{-1, -1};
         }},
    };
    for (const auto& [position, view] : cases) {
        window.Fill(window.Id(), kWindow, kBlack);
        EXPECT_EQ(vy_SetDisplayPos(handle, position.x, position.y), 0);
        // The special first argument turns the call into a question, whose answer is the position
        // and not an error code.
        EXPECT_EQ(vy_SetDisplayPos(handle, VY_GET_DISPLAY_Y, 0), position.y);
        ASSERT_EQ(vy_RenderBitmap(handle, memory.id, window.Id(), VY_RENDER_NORMAL), 0);
        EXPECT_TRUE(Shows(window, Image(view))) << position.x;
    }
    // The position of the last case is still set, and that is what makes turning fail here.
    EXPECT_EQ(vy_RenderBitmap(handle, memory.id, window.Id(), VY_RENDER_NORMAL | VY_RENDER_ROTATE_90), 155);
    EXPECT_EQ(vy_RenderBitmap(handle, 0, window.Id(), VY_RENDER_NORMAL), 125);
}

TEST_F(DisplayTest, TheImageReachesFromItsPositionToTheEndOfTheWindow)
{
    TestWindow small{32, 16};
    small.Move(500, 500);
    // Fitting stretches the image from its position to the far edge of the window. At (8, 4) that
    // leaves 24 by 12 pixels, so each step is 4 and the last pixel is (23 * 4, 11 * 4) = (92, 44).
    // At (-16, -8) the area is 48 by 24, the step 2, and the corner shows (32, 16).
    const struct
    {
        int32_t mode;
        Point position, first, last; // the pixels of the image at the first and last that are drawn
    } cases[]{
        {VY_RENDER_NORMAL, {-60, -30}, {60, 30}, {91, 45}},
        {VY_RENDER_NORMAL | VY_RENDER_UPSIDE_DOWN, {-60, -30}, {60, 15}, {91, 0}},
        {VY_RENDER_HALF, {-10, -5}, {20, 10}, {82, 40}},
        {VY_RENDER_FIT, {8, 4}, {0, 0}, {92, 44}},
        {VY_RENDER_FIT, {-16, -8}, {32, 16}, {94, 46}},
        {VY_RENDER_FIT, {INT32_MIN, INT32_MIN}, {95, 47}, {95, 47}},
    };
    for (const auto& [mode, position, first, last] : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << " at " << position.x);
        small.Fill(small.Id(), kWindow, kMagenta);
        ASSERT_EQ(vy_SetDisplayPos(handle, position.x, position.y), 0);
        ASSERT_EQ(vy_RenderBitmap(handle, memory.id, small.Id(), mode), 0);
        // An image that begins left of or above the window is first seen in its corner, otherwise
        // at its position.
        EXPECT_EQ(small.PixelAt(std::max(position.x, 0), std::max(position.y, 0)), Image()(first.x, first.y));
        EXPECT_EQ(small.PixelAt(31, 15), Image()(last.x, last.y));
    }
}

TEST_F(DisplayTest, DrawingStartsNoThreadsWhenTheApplicationWantsNone)
{
    uint32_t before = 0, off = 0;
    vy_Configuration(VY_CONFIGURATION_GET_OPENMP, &before, sizeof before);
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_OPENMP, &off, sizeof off), 0);
    // Counted after OpenMP has been switched off, so that the drawing alone can add to it.
    const size_t threads = CountThreads();
    EXPECT_EQ(vy_RenderBitmap(handle, memory.id, window.Id(), VY_RENDER_NORMAL), 0);
    EXPECT_LE(CountThreads(), threads);
    // The setting takes no camera handle and holds for the whole process, so later tests need it
    // as it was.
    vy_Configuration(VY_CONFIGURATION_SET_OPENMP, &before, sizeof before);
}

TEST_F(CameraTest, ABackBufferWithoutAWindowIsNoFailureOfTheDisplay)
{
    XServer::Need();
    Open(world.Plug({}));
    ASSERT_EQ(vy_SetDisplayMode(handle, kBackBuffer), 0);
    EXPECT_EQ(vy_UpdateDisplay(handle), 0);
}

TEST_F(CameraTest, ADisplayFollowsTheScalerOfTheSensor)
{
    Open(world.Plug({.sensorId = 80}));
    const TestWindow window{64, 64};
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    // The display is set up while the sensor scales its images. Once the scaler is off they are
    // larger, and the display has to make room by itself.
    ASSERT_EQ(vy_SetSensorScaler(handle, 1, 2), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    ASSERT_EQ(vy_SetSensorScaler(handle, 0, 1), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << "there is room for the larger image";
}

TEST_F(DisplayTest, LiveImagesAppearOnlyOnceTheyAreWanted)
{
    for (int i = 0; i < 2; ++i) // the first would have been drawn by the time of the second
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(window.PixelAt(20, 20), kBlack);
    // One call draws the image that is already there. Shows takes no further one, so the picture
    // can come only from this call.
    ASSERT_EQ(vy_UpdateDisplay(handle), 0);
    EXPECT_TRUE(Shows(window, Image()));
}

TEST_F(DisplayTest, BackBufferShowsImagesUnderWhatTheApplicationDrawsAndWrites)
{
    EXPECT_NE(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW), 0);
    EXPECT_NE(vy_SetDisplayMode(handle, kBackBuffer | VY_DISPLAY_FIT), 0) << "it can't stretch";
    ASSERT_NO_FATAL_FAILURE(Switch(kBackBuffer));
    uint32_t drawable = 0;
    ASSERT_EQ(vy_GetDC(handle, &drawable), 0);
    window.Fill(drawable, kDrawing, kGreen);
    ASSERT_EQ(vy_ReleaseDC(handle, drawable), 0);
    void* overlay = nullptr;
    int32_t pitch = 0;
    ASSERT_EQ(vy_LockDDOverlayMem(handle, &overlay, &pitch), 0);
    static_cast<uint32_t*>(overlay)[2 * pitch / 4 + 3] = kBlue;
    ASSERT_EQ(vy_UnlockDDOverlayMem(handle), 0);
    // The filled rectangle and the single written pixel are both in the one overlay above the
    // image.
    EXPECT_TRUE(Takes(Covered(Covered(Image(), kDrawing, kGreen), {3, 2, 1, 1}, kBlue)));
    // Hiding has to redraw the window by itself, since Shows takes no new image.
    ASSERT_EQ(vy_HideDDOverlay(handle), 0);
    EXPECT_TRUE(Shows(window, Image()));
}

TEST_F(DisplayTest, BackBufferLeavesNothingOfALargerImage)
{
    ASSERT_EQ(vy_SetImageSize(handle, kWindow.width, kWindow.height), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, kBackBuffer), 0);
    // Column 106 lies beyond the 96 of the small image. A pixel there that isn't black shows that
    // the large image has been drawn before the size is reduced.
    EXPECT_TRUE(Soon(
        [&] { return vy_FreezeVideo(handle, VY_WAIT) != 0 || window.PixelAt(kWidth + 10, 10) != kBlack; }));
    ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, kBackBuffer), 0);
    EXPECT_TRUE(Takes(Image()));
}

TEST_F(DisplayTest, BackBufferLeavesWhatIsDrawnBesideItsImage)
{
    constexpr xcb_rectangle_t beside{kWidth + 10, 10, 20, 20};
    // The second round sets the back buffer up once more, after the bitmap display has been on in
    // between.
    for (int i = 0; i < 2; ++i) {
        ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_BITMAP));
        window.Fill(window.Id(), beside, kGreen);
        ASSERT_EQ(vy_SetDisplayMode(handle, kBackBuffer), 0);
        EXPECT_TRUE(Takes(Covered(Image(), beside, kGreen)));
    }
}

TEST_F(DisplayTest, OverlayBeginsBlackAndLeavesTheApplicationsDrawingAlone)
{
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay));
    // Blue covers all that the first overlay left, so the black below must come from the overlay
    // that is set up anew.
    window.Fill(window.Id(), kWindow, kBlue);
    ASSERT_EQ(vy_SetDisplayMode(handle, kOverlay), 0);
    EXPECT_TRUE(Shows(
        window, [](int32_t, int32_t) { return kBlack; }, ToleranceOf(kOverlay)));
    // Any colour but the key covers the image. Painting the same place with the key colour
    // afterwards uncovers it again.
    window.Fill(window.Id(), kDrawing, kGreen);
    EXPECT_TRUE(Takes(Covered(Image(), kDrawing, kGreen), ToleranceOf(kOverlay)));
    window.Fill(window.Id(), kDrawing, kMagenta); // the key colour
    EXPECT_TRUE(Takes(Image(), ToleranceOf(kOverlay)));
}

TEST_F(CameraTest, ADisplayLosesNothingThatIsDrawnOverItsImages)
{
    Open(world.Plug({}));
    camera->FramePeriod(std::chrono::milliseconds(2));
    TestWindow window(1200, 1000); // on the screen
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, kOverlay), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // One green pixel after another along the diagonal, 2 ms apart like the images, so that some
    // are painted while the library is drawing. A pixel that is overwritten once is not painted
    // again and is counted as lost.
    for (int16_t i = 0; i < 200; ++i) {
        window.Fill(window.Id(), {i, i, 1, 1}, kGreen);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    int lost = 0;
    for (int16_t i = 0; i < 200; ++i)
        lost += window.PixelAt(i, i) != kGreen;
    EXPECT_EQ(lost, 0);
}

TEST_F(DisplayTest, BlackAndWhiteWritingStaysOverImagesOfTheSameColor)
{
    Look(sim::Flat(200, 100, 50));
    for (const uint8_t grey : {0, 255}) {
        // The same value in all three channels: 0 stays black, 255 becomes 0xFFFFFF.
        const uint32_t writing = grey * 0x010101u;
        ASSERT_NO_FATAL_FAILURE(Switch(kOverlay | VY_DISPLAY_FIT));
        camera->Pattern(sim::Flat(grey, grey, grey));
        // First the image itself gets the colour of the writing, so nothing in the window tells
        // the two apart. When the image then changes its colour, the writing has to stay.
        EXPECT_TRUE(Takes([=](int32_t, int32_t) { return writing; }, ToleranceOf(kOverlay)));
        window.Fill(window.Id(), kDrawing, writing);
        camera->Pattern(sim::Flat(200, 100, 50));
        EXPECT_TRUE(Takes(Covered(Image(kStretched), kDrawing, writing), ToleranceOf(kOverlay)));
    }
}

TEST_F(DisplayTest, OverlayKeepsWhatIsDrawnWhenItsWindowIsUncovered)
{
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay));
    ASSERT_TRUE(Takes(Image(), ToleranceOf(kOverlay)));
    const Expected drawn = Covered(Image(), kDrawing, kGreen);
    TestWindow cover{kWindow.width, kWindow.height};
    for (int i = 0; i < 30; ++i) {
        cover.Move(0, 0);
        cover.Move(500, 500);
        window.Fill(window.Id(), kDrawing, kGreen);
        // Looks at a pixel outside the drawing, where the image belongs. It may be missing for a
        // moment after the window is uncovered, but the key colour must not be seen in any of the
        // looks.
        const auto isBack = [&] {
            const uint32_t pixel = window.PixelAt(50, 20);
            EXPECT_NE(pixel, kMagenta) << "the key colour flashes";
            return AreAlike(pixel, drawn(50, 20), ToleranceOf(kOverlay));
        };
        EXPECT_TRUE(Soon(isBack));
        ASSERT_TRUE(Shows(window, drawn, ToleranceOf(kOverlay)));
    }
}

TEST_F(DisplayTest, AWindowHasItsOwnBackgroundAgainAfterAnOverlay)
{
    TestWindow cover{kWindow.width, kWindow.height};
    // The cover stands at this value minus the window's width, so 0, 96 or 192 columns are covered
    // when the overlay starts. The + 0 makes the last value an int like the others, as the list
    // needs a single type.
    for (const int32_t coveredAtStart : {0, kWindow.width / 2, kWindow.width + 0}) {
        SCOPED_TRACE(coveredAtStart);
        window.SetBackground(kBlue);
        cover.Move(coveredAtStart - kWindow.width, 0);
        ASSERT_NO_FATAL_FAILURE(Switch(kOverlay | VY_DISPLAY_FIT));
        cover.Move(500, 500);
        EXPECT_TRUE(Takes(Image(kStretched), ToleranceOf(kOverlay)));
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        // Covering and uncovering makes the X server paint the window's own background, which has
        // to be the blue from before the overlay.
        cover.Move(0, 0);
        cover.Move(500, 500);
        EXPECT_TRUE(Shows(window, [](int32_t, int32_t) { return kBlue; }));
    }
}

TEST_F(DisplayTest, WhatIsDrawnOverAnOverlayStaysWhenItsKeyColorChanges)
{
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay));
    ASSERT_TRUE(Takes(Image(), ToleranceOf(kOverlay)));
    window.Fill(window.Id(), kDrawing, kGreen);
    ASSERT_EQ(vy_SetKeyColor(handle, 0, 0, 255), 0);
    EXPECT_TRUE(Takes(Covered(Image(), kDrawing, kGreen), ToleranceOf(kOverlay)));
    // Now the key is the colour of the drawing itself, so the drawing has to give way to the
    // image.
    ASSERT_EQ(vy_SetKeyColor(handle, 0, 255, 0), 0);
    EXPECT_TRUE(Takes(Image(), ToleranceOf(kOverlay)));
}

TEST_F(DisplayTest, OverlayFollowsTheSizeOfItsWindowAndKeepsWhatIsDrawnThen)
{
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay | VY_DISPLAY_FIT));
    const Expected drawn = Covered(Image(kStretched), kDrawing, kGreen);
    for (int i = 0; i < 10; ++i) {
        // Larger in even rounds and smaller in odd ones, with an image taken at that size before
        // the window gets its old size back.
        window.Resize(i % 2 ? 50 : 300, i % 2 ? 30 : 200);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        window.Resize(kWindow.width, kWindow.height);
        window.Fill(window.Id(), kDrawing, kGreen);
        ASSERT_TRUE(Shows(window, drawn, ToleranceOf(kOverlay)));
    }
}

// As widgets of some toolkits do, which fill themselves with the key colour.
TEST_F(DisplayTest, OverlayComesBackWhenTheApplicationPaintsAfterAResize)
{
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay | VY_DISPLAY_FIT));
    ASSERT_TRUE(Takes(Image(kStretched), ToleranceOf(kOverlay)));
    window.Resize(300, 200);
    window.Resize(kWindow.width, kWindow.height);
    std::this_thread::sleep_for(std::chrono::milliseconds(100)); // the library draws first
    // The whole window now has the key colour, and no further image is taken. The overlay has to
    // come back from the image it already holds.
    window.Fill(window.Id(), kWindow, kMagenta);
    EXPECT_TRUE(Shows(window, Image(kStretched), ToleranceOf(kOverlay)));
}

TEST_F(DisplayTest, OverlayKeepsWhatIsDrawnWhileItsWindowIsPartlyOffTheScreen)
{
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay));
    ASSERT_TRUE(Takes(Image(), ToleranceOf(kOverlay)));
    // Five lines and five columns are off the screen. The drawing begins at 10 and is still
    // visible when the two images arrive.
    window.Move(-5, -5);
    window.Fill(window.Id(), kDrawing, kGreen);
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    window.Move(0, 0);
    EXPECT_TRUE(Shows(window, Covered(Image(), kDrawing, kGreen), ToleranceOf(kOverlay)));
}

TEST_F(DisplayTest, RenderersShowImagesUnderTheOverlay)
{
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_SHOW), -1) << "no renderer is on";
    for (const int32_t display : kRenderers) {
        SCOPED_TRACE(display);
        const bool isDirect3d = display == VY_DISPLAY_DIRECT3D;
        ASSERT_NO_FATAL_FAILURE(Switch(display));
        uint32_t drawable = 0;
        ASSERT_EQ(Command(VY_DIRECT_RENDERER_GET_DC, drawable), 0);
        window.Fill(drawable, kDrawing, kGreen);
        // While the drawable is lent, Direct3D refuses to change its mode and OpenGL allows it.
        EXPECT_EQ(Command(VY_DIRECT_RENDERER_NORMAL), isDirect3d ? 196 : 0);
        ASSERT_EQ(Command(VY_DIRECT_RENDERER_RELEASE_DC), 0);
        // Moves the overlay by (30, 5), so what was drawn at (10, 10) is expected at (40, 15), or
        // one pixel further with Direct3D.
        ASSERT_EQ(Command(VY_DIRECT_RENDERER_SET_OVERLAY_POS, VY_PAIR{30, 5}), 0);
        ASSERT_EQ(Command(VY_DIRECT_RENDERER_SHOW), 0);
        const int16_t shift = isDirect3d; // its overlay is stretched by a pixel
        EXPECT_TRUE(Takes(Covered(Image(), {int16_t(40 + shift), int16_t(15 + shift), 20, 20}, kGreen)));
        ASSERT_EQ(Command(VY_DIRECT_RENDERER_CLEAR), 0);
        EXPECT_TRUE(Takes(Image()));
    }
}

TEST_F(DisplayTest, RenderersShowTheNewestImageWhenNoOtherFollows)
{
    Look(sim::Flat(200, 100, 50));
    for (const int32_t display : kRenderers) {
        SCOPED_TRACE(display);
        ASSERT_NO_FATAL_FAILURE(Switch(display));
        for (int i = 0; i < 5; ++i) {
            // Two images in quick succession, of which the flat one is the last and the one that
            // Look has kept. Shows takes no other, so a renderer that skipped the last image would
            // stay on the ramp.
            for (const sim::Pattern& pattern : {sim::Ramp, sim::Flat(200, 100, 50)}) {
                camera->Pattern(pattern);
                ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
            }
            EXPECT_TRUE(Shows(window, Image()));
        }
    }
}

TEST_F(DisplayTest, OpenGlOverlayIsOnePictureForDrawingAndWriting)
{
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_OPENGL));
    uint32_t drawable = 0;
    uint32_t* bottomUp = nullptr;
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_GET_DC, drawable), 0);
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_RELEASE_DC), 0);
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_OVERLAY_MEMORY, bottomUp), 0);
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_SHOW), 0);
    window.Fill(drawable, kDrawing, kGreen);
    // The lines of this memory run from the bottom up, so index 3 is column 3 of the lowest line,
    // 47.
    bottomUp[3] = kBlue;
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_UPDATE_OVERLAY), 0);
    EXPECT_TRUE(Takes(Covered(Covered(Image(), kDrawing, kGreen), {3, kHeight - 1, 1, 1}, kBlue)));
    EXPECT_EQ(bottomUp[(kHeight - 1 - kDrawing.y) * kWidth + kDrawing.x], kGreen);
}

TEST_F(DisplayTest, OverlayComesFromABitmapFile)
{
    const SettingsFolder folder;
    std::string file = folder.Path() / "overlay.bmp";
    // Black with one green pixel is what gets saved as the overlay. Image() still has the camera's
    // pixels, which were copied before.
    memory.Fill(0);
    std::memcpy(memory.address, &kGreen, sizeof kGreen);
    ASSERT_EQ(vy_SaveImageEx(handle, file.c_str(), VY_FILE_BMP, 0), 0);
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D));
    ASSERT_EQ(vy_DirectRenderer(handle, VY_DIRECT_RENDERER_LOAD_OVERLAY, file.data(), 0), 0);
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_SHOW), 0);
    // The single green pixel covers two by two, as this overlay is stretched. Its black parts let
    // the image through.
    EXPECT_TRUE(Takes(Covered(Image(), {0, 0, 2, 2}, kGreen)));
    file += ".missing";
    EXPECT_EQ(vy_DirectRenderer(handle, VY_DIRECT_RENDERER_LOAD_OVERLAY, file.data(), 0), 155);
}

TEST_F(DisplayTest, AnImageIsStolenFromARunningRenderer)
{
    Look(sim::Flat(200, 100, 50));
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D));
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_SET_STEAL_MODE, uint32_t{VY_CM_RGBA8_PACKED}), 0);
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_STEAL, uint32_t{VY_WAIT}), 125) << "not live";
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // The camera has only just gone live, so the command is repeated until it succeeds once.
    ASSERT_TRUE(Soon([&] { return Command(VY_DIRECT_RENDERER_STEAL, uint32_t{VY_WAIT}) == 0; }));
    EXPECT_EQ(uint8_t(memory.address[0]), image[0][0] >> 16 & 0xFF) << "red comes first now";
    EXPECT_TRUE(Shows(window, Image()));
}

TEST_F(DisplayTest, SurfacesShowStolenImagesAsWanted)
{
    Look(sim::Flat(200, 100, 50));
    const Expected nothing = [](int32_t, int32_t) { return kBlack; };
    for (const int32_t display : {kOverlay, kBackBuffer}) {
        SCOPED_TRACE(display);
        for (const int32_t mode : {VY_STEAL_ONLY, VY_STEAL_AND_SHOW}) {
            ASSERT_NO_FATAL_FAILURE(Switch(display));
            ASSERT_EQ(vy_PrepareStealVideo(handle, mode), 0);
            // With a trigger, images come only when asked for. The one that is triggered below is
            // the stolen one, and nothing else can fill the window.
            ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
            ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
            // Registered before the image is asked for, so that its arrival can't be missed.
            RegisteredEvent stolen(handle, VY_EV_STOLEN);
            ASSERT_EQ(vy_StealVideo(handle, VY_DONT_WAIT), 0);
            camera->Trigger();
            ASSERT_EQ(stolen.Take(30000), 1u);
            std::this_thread::sleep_for(std::chrono::milliseconds(100)); // the back buffer is shown by then
            EXPECT_TRUE(Shows(window, mode == VY_STEAL_ONLY ? nothing : Image(), ToleranceOf(display)))
                << mode;
            ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
            ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        }
    }
}

TEST_F(DisplayTest, GoesOnWhenThereIsNoRoomForAStolenImage)
{
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D));
    // Leaves the stolen image without a place to go. The steal has to end with a timeout of 200 ms
    // and must not hold up the display.
    ASSERT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetTimeout(handle, 0, 20), 0); // in 10 ms
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_EQ(vy_StealVideo(handle, VY_WAIT), VY_ERROR_TIMEOUT);
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_TRUE(Takes(Image()));
}

TEST_F(DisplayTest, AbsolutePositionsAreSeenInEveryDisplay)
{
    constexpr int32_t x = 32, y = 16, absolute = VY_AOI_ABSOLUTE;
    Look(sim::Flat(200, 100, 50));
    // The image moves by the position within the window: (32, 16) shows its pixel (0, 0), and what
    // lies left of or above that is black.
    const Expected shifted = Image([](int32_t atX, int32_t atY) { return Point{atX - x, atY - y}; });
    const std::function<int()> ways[]{
        [&] {
            VY_RECT area{x | absolute, y | absolute, kWidth, kHeight};
            return vy_AOI(handle, VY_AOI_SET, &area, sizeof area);
        },
        [&] { return vy_SetImagePos(handle, x | absolute, y | absolute); },
    };
    for (const int32_t display :
         std::span(kAllDisplays).subspan(1)) // a memory of ours would have to be larger
        for (const auto& place : ways) {
            SCOPED_TRACE(testing::Message() << display << ", way " << &place - ways);
            ASSERT_NO_FATAL_FAILURE(Switch(display));
            ASSERT_EQ(place(), 0);
            EXPECT_TRUE(Takes(shifted, ToleranceOf(display)));
            // The position is reset with the bitmap display on, so that the next way starts from
            // an image in the corner.
            ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
            ASSERT_EQ(vy_SetImagePos(handle, 0, 0), 0);
        }
}

TEST_F(DisplayTest, WhatIsWrittenIntoTheShownImageIsSeenWhenItIsUnlocked)
{
    for (const int32_t display : kAllDisplays) {
        SCOPED_TRACE(display);
        ASSERT_NO_FATAL_FAILURE(Switch(display));
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // Waits until the display shows the image, so that the white below can't be covered by one
        // that arrives late.
        ASSERT_TRUE(display == VY_DISPLAY_BITMAP || Takes(Image(), ToleranceOf(display)));
        void* shown = nullptr;
        int32_t pitch = 0;
        ASSERT_EQ(vy_LockDDMem(handle, &shown, &pitch), 0);
        const uint16_t white = display == kOverlay ? 0xFF80 : 0xFFFF; // chroma, then luma
        // Fills whole lines including any padding. The count is in 16-bit words: the pitch divided
        // by two, times 48 lines.
        std::fill_n(static_cast<uint16_t*>(shown), pitch / sizeof white * kHeight, white);
        ASSERT_EQ(vy_UnlockDDMem(handle), 0);
        const auto isWhite = [&](int32_t x, int32_t y) {
            return x < kWidth && y < kHeight ? 0xFFFFFF : kBlack;
        };
        // No further image is taken, so the unlocking itself must have brought the white into the
        // window.
        EXPECT_TRUE(Shows(window, isWhite, ToleranceOf(display)));
    }
}

TEST_F(DisplayTest, WindowsOfANewXServerTakeImagesAtOnce)
{
    for (const int32_t display : std::span(kAllDisplays).subspan(1)) {
        SCOPED_TRACE(display);
        const TestWindow former;
        ASSERT_EQ(vy_SetHwnd(handle, former.Id()), 0);
        // Switching the display on and off again makes the library work with the old server, so
        // that it may still hold something of it when the new one starts.
        for (const int32_t mode : {display, int32_t{VY_DISPLAY_BITMAP}}) // nobody notices the server's end
            ASSERT_EQ(vy_SetDisplayMode(handle, mode), 0);
        XServer::StartAnew();
        const TestWindow fresh{kWindow.width, kWindow.height};
        ASSERT_EQ(vy_SetHwnd(handle, fresh.Id()), 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_TRUE(Shows(fresh, Image(), ToleranceOf(display)));
    }
}

// Xlib ends a program that draws into a pixmap which is gone.
TEST_F(CameraTest, WhatADisplayHasLentStaysUntilItIsGivenBack)
{
    TestWindow window{64, 64};
    Open(world.Plug({}));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    for (const int32_t display : std::span(kAllDisplays).subspan(1)) {
        SCOPED_TRACE(display);
        const bool hasRenderer = display & (VY_DISPLAY_DIRECT3D | VY_DISPLAY_OPENGL);
        const auto ask = [&](uint32_t command, auto& answer) {
            EXPECT_EQ(vy_DirectRenderer(handle, command, &answer, sizeof answer), 0) << command;
        };
        ASSERT_EQ(vy_SetImageSize(handle, width, height), 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
        // Noted while the image has its full size, because the pointers below are used to their
        // old extent.
        const auto lines = size_t(height);
        void* image = nullptr;
        int32_t pitch = 0;
        ASSERT_EQ(vy_LockDDMem(handle, &image, &pitch), 0);
        uint32_t drawable = 0;
        if (hasRenderer)
            ask(VY_DIRECT_RENDERER_GET_DC, drawable);
        else
            ASSERT_EQ(vy_GetDC(handle, &drawable), 0);
        void* overlay = nullptr;
        int32_t overlayPitch = 4 * width;
        if (display == VY_DISPLAY_OPENGL)
            ask(VY_DIRECT_RENDERER_OVERLAY_MEMORY, overlay);
        if (display == kBackBuffer)
            ASSERT_EQ(vy_LockDDOverlayMem(handle, &overlay, &overlayPitch), 0);

        // The image gets smaller while its memory, the overlay and the drawable are still lent.
        // Everything is then written at the old size, which only works if the old buffers are
        // kept.
        ASSERT_EQ(vy_SetImageSize(handle, width / 2, height / 2), 0);
        std::memset(image, 0, pitch * lines);
        if (overlay)
            std::memset(overlay, 0, overlayPitch * lines);
        EXPECT_TRUE(window.IsThere(drawable));
        // The same once more after the display itself has ended: what was lent has to outlive it
        // until it is given back below.
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        std::memset(image, 0, pitch * lines);
        EXPECT_TRUE(window.IsThere(drawable));
        EXPECT_EQ(vy_ReleaseDC(handle, drawable), 0);
        EXPECT_EQ(vy_UnlockDDMem(handle), 0);
    }
}

TEST_F(DisplayTest, PartsOfAGreyDisplayAreMeasured)
{
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D | VY_DISPLAY_MONO));
    VY_RECT part{10, 10, 40, 20};
    ASSERT_EQ(vy_AOI(handle, VY_AOI_SET_BRIGHTNESS, &part, sizeof part), 0);
    double on = 1, none = 0;
    // No image is left out between measurements, so the two taken below are enough.
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SKIP, &none, nullptr), 0);
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_EXPOSURE, &on, nullptr), 0);
    camera->Pattern(sim::Flat(120, 120, 120));
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    VY_AUTO_INFO info{};
    vy_GetAutoInfo(handle, &info); // the camera has no functions of its own to tell
    // The camera sends an even grey of 120, so any part of the image has this mean.
    EXPECT_NEAR(info.brightness, 120, 2);
}

TEST_F(DisplayTest, AColorModeEndsTheGreyThatAFileHasMadeButNotTheApplications)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "grey.ini";
    Look(sim::Flat(200, 100, 50));
    // The usual weights for red, green and blue give 0.299 * 200 + 0.587 * 100 + 0.114 * 50 =
    // 124.2, which is 0x7C.
    const Expected grey = [](int32_t x, int32_t y) { return x < kWidth && y < kHeight ? 0x7C7C7Cu : kBlack; };
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    for (const int32_t display : kRenderers) {
        SCOPED_TRACE(display);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
        ASSERT_NO_FATAL_FAILURE(Switch(display));
        // The file was saved in a grey mode, so loading it turns the running display grey. Setting
        // that same mode again changes nothing, but another colour mode brings the colours back.
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0); // nothing new
        EXPECT_TRUE(Takes(grey, 1));
        EXPECT_FALSE(CanBalanceWhite());
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
        EXPECT_TRUE(Takes(Image()));
        EXPECT_TRUE(CanBalanceWhite());

        // Here the application itself asked for grey, and a new colour mode must not end it.
        ASSERT_NO_FATAL_FAILURE(Switch(display | VY_DISPLAY_MONO));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
        EXPECT_TRUE(Takes(grey, 1));
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    }
}

TEST_F(DisplayTest, DisplaysHaveTheirOwnColorsWhateverWasShownBefore)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO10), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, kOverlay), 0);
    // The refused display must leave the overlay running. That the white balance still works tells
    // so, as it needs images with colours.
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_OPENGL), 155) << "it shows no such images";
    EXPECT_TRUE(CanBalanceWhite()) << "the overlay goes on";
    ASSERT_EQ(vy_SetDisplayMode(handle, kBackBuffer), 0);
    EXPECT_TRUE(CanBalanceWhite());
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    // The displays used colours of their own in between, and the application's mode is back once
    // they have ended.
    EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_MONO10);

    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D | VY_DISPLAY_OVERLAY), 0);
    // A mode that the application sets while a display is on is its own choice and stays when the
    // display ends.
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGRA8_PACKED), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_BGRA8_PACKED);
}

TEST_F(DisplayTest, AGreyDisplayHasTheGammaOnceAlsoWithAWhiteBalance)
{
    const SettingsFolder folder;
    folder.Write("balance.ini", "[Sensor]\nSensor=#\n[Ini File Settings]\nSettings replacement method=1\n"
                                "[Processing]\nWhitebalance=1\n[Parameters]\nGamma=2\n");
    ASSERT_EQ(vy_LoadParameters(handle, (folder.Path() / "balance.ini").c_str()), 0);
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D | VY_DISPLAY_MONO));
    camera->Pattern(sim::Flat(120, 120, 120));
    // With the gamma applied twice, the value would be near 211 and not 175, far outside the
    // tolerance of 2.
    const Expected brighter = [](int32_t x, int32_t y) { // 255 * sqrt(120 / 255)
        return x < kWidth && y < kHeight ? 0xAEAEAEu : kBlack;
    };
    EXPECT_TRUE(Takes(brighter, 2));
}

// Overlay and back buffer have images in a colour mode of their own.
TEST_F(DisplayTest, FilesHoldTheColorModeOfTheApplication)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "set.ini";
    const auto mode = [&] { return vy_SetColorMode(handle, VY_GET_COLOR_MODE); };
    for (const int32_t display : {kOverlay, kBackBuffer}) {
        SCOPED_TRACE(display);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
        const int32_t shown = mode();
        ASSERT_NE(shown, VY_CM_BGR8_PACKED);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        // Loads the file once without a display and once with it. The grey mode set before each
        // load makes sure that the file has something to bring back.
        for (const int32_t whileLoading : {int32_t{VY_DISPLAY_BITMAP}, display}) {
            ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
            ASSERT_EQ(vy_SetDisplayMode(handle, whileLoading), 0);
            ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
            // While the display is on, its own mode is still the one reported. The mode from the
            // file shows only after the display has ended.
            EXPECT_EQ(mode(), whileLoading == display ? shown : VY_CM_BGR8_PACKED);
            ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
            EXPECT_EQ(mode(), VY_CM_BGR8_PACKED);
        }
    }
}

TEST_F(DisplayTest, NoOtherColorModeIsStolenFromACameraThatConvertsItself)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D), 0);
    // Choosing the other mode is accepted. The refusal comes only when an image is to be stolen in
    // it.
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_SET_STEAL_MODE, uint32_t{VY_CM_RGBA8_PACKED}), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_EQ(vy_StealVideo(handle, VY_WAIT), VY_ERROR_PARAMETER);
}

TEST_F(DisplayTest, OverlayOfAWindowSizedRendererFollowsTheWindow)
{
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D));
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_FIT_WINDOW), 0);
    VY_PAIR size{};
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_OVERLAY_SIZE, size), 0);
    EXPECT_EQ(size.x, kWindow.width);
    window.Resize(300, 200);
    // Asked repeatedly, because the renderer learns of the new size only some time after the
    // window has changed.
    EXPECT_TRUE(Soon([&] { return Command(VY_DIRECT_RENDERER_OVERLAY_SIZE, size) == 0 && size.y == 200; }));
}

TEST_F(DisplayTest, ANewOverlayIsAnnouncedAlsoWhenItsSizeStays)
{
    // With a window as large as the image, the overlay measures 96 by 48 in all three modes. A
    // message can therefore not depend on a change of size.
    window.Resize(kWidth, kHeight);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D), 0);
    ASSERT_EQ(vy_EnableMessage(handle, VY_MSG_DISPLAY, window.Id()), 0);
    for (const uint32_t command : {VY_DIRECT_RENDERER_FIT_WINDOW, VY_DIRECT_RENDERER_NORMAL,
                                   VY_DIRECT_RENDERER_FIT_WINDOW, VY_DIRECT_RENDERER_STRETCH}) {
        ASSERT_EQ(Command(command), 0);
        EXPECT_TRUE(window.NextMessage()) << command;
    }
    // Stretched and normal images share the overlay of the image's size, so this change makes no
    // new one. Both differ from the one that follows the window.
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_NORMAL), 0);
    EXPECT_FALSE(window.NextMessage(20)) << "the overlay stays";
}

TEST_F(DisplayTest, TellsWhenImagesOfAnotherSizeHaveTakenWhatWasDrawn)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    for (const int32_t display : {kBackBuffer, int32_t{VY_DISPLAY_DIRECT3D}, int32_t{VY_DISPLAY_OPENGL}}) {
        SCOPED_TRACE(display);
        ASSERT_NO_FATAL_FAILURE(Switch(display));
        RegisteredEvent anew(handle, VY_EV_DISPLAY);
        ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight / 2), 0);
        EXPECT_NE(anew.Take(), 0u);
        // The file holds the half height. After the full height is set again, loading it changes
        // the size a third time and must be announced like the direct calls.
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight), 0);
        EXPECT_NE(anew.Take(), 0u);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_NE(anew.Take(), 0u);
        ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
        EXPECT_EQ(anew.Take(), 0u) << "an application that answers so would never end";
        ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight), 0);
    }
}

TEST_F(DisplayTest, ARendererThatFillsItsWindowStartsAnewWithoutAWord)
{
    ASSERT_NO_FATAL_FAILURE(Switch(VY_DISPLAY_DIRECT3D));
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_FIT_WINDOW), 0);
    RegisteredEvent anew(handle, VY_EV_DISPLAY);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D), 0);
    // The setting to fill the window outlasts the restart, so the image is still stretched and the
    // overlay has no reason to be announced as new.
    EXPECT_TRUE(Takes(Image(kStretched)));
    EXPECT_EQ(anew.Take(), 0u);
}

TEST_F(DisplayTest, WhatIsDrawnOverAnOverlayStaysWhenItsImagesChange)
{
    Look(sim::Flat(200, 100, 50));
    ASSERT_NO_FATAL_FAILURE(Switch(kOverlay));
    ASSERT_TRUE(Takes(Image(), ToleranceOf(kOverlay)));
    constexpr xcb_rectangle_t beside{kWidth + 10, 10, 20, 20};
    for (const xcb_rectangle_t& drawing : {kDrawing, beside})
        window.Fill(window.Id(), drawing, kGreen);
    ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight / 2), 0);
    const Expected lower = [&](int32_t x, int32_t y) { return y < kHeight / 2 ? Image()(x, y) : kBlack; };
    EXPECT_TRUE(Takes(Covered(Covered(lower, kDrawing, kGreen), beside, kGreen), ToleranceOf(kOverlay)));
}

TEST_F(DisplayTest, AnOverlayThatIsEnabledLaterIsThere)
{
    // Switched off before the back buffer is set up, so the overlay has to be made when it is
    // enabled, with the display already running.
    ASSERT_EQ(vy_DisableDDOverlay(handle), 0);
    ASSERT_NO_FATAL_FAILURE(Switch(kBackBuffer));
    ASSERT_EQ(vy_EnableDDOverlay(handle), 0);
    uint32_t drawable = 0;
    ASSERT_EQ(vy_GetDC(handle, &drawable), 0);
    window.Fill(drawable, kDrawing, kGreen);
    ASSERT_EQ(vy_ReleaseDC(handle, drawable), 0);
    EXPECT_TRUE(Takes(Covered(Image(), kDrawing, kGreen)));
}

TEST_F(DisplayTest, TheSharpnessOfWhatIsShownIsMeasuredInEveryColorMode)
{
    uint32_t contrast = 4;
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_ALGORITHM, &contrast, sizeof contrast), 0);
    // No memory is named, so what the display shows is measured, over the whole image.
    VY_MEASURE_IMAGE measured{.area = 0, .value = 0, .rect = {0, 0, kWidth, kHeight}, .memory = nullptr};
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_AREA, &measured, sizeof measured), 0);
    camera->Pattern(sim::Tiles);
    for (const int32_t display : kRenderers)
        for (const int32_t mode : {VY_CM_BGRA8_PACKED, VY_CM_BGR8_PACKED, VY_CM_MONO8, VY_CM_SENSOR_RAW8}) {
            SCOPED_TRACE(testing::Message() << display << ", mode " << mode);
            ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
            ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
            ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
            ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
            // The record is used again for each mode, and a value left from the one before would
            // pass the check.
            measured.value = 0;
            EXPECT_EQ(vy_Measure(handle, VY_MEASURE_SHARPNESS, &measured, sizeof measured), 0);
            EXPECT_GT(measured.value, 0);
        }
}

TEST_F(DisplayTest, TheImageInAWindowStaysTheNewestWhenItsCameraIsSet)
{
    Look(sim::Flat(200, 100, 50));
    for (const int32_t display : std::span(kAllDisplays).subspan(1)) {
        SCOPED_TRACE(display);
        ASSERT_NO_FATAL_FAILURE(Switch(display));
        // With a trigger exactly one image arrives. What is found in the memory below must be this
        // one, since no later image can take its place.
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        RegisteredEvent images(handle, VY_EV_IMAGE);
        camera->Trigger();
        ASSERT_EQ(images.Take(30000), 1u);
        void *before = nullptr, *after = nullptr;
        ASSERT_EQ(vy_GetImageMem(handle, &before), 0);
        // The image lies in a memory of the display and not in the application's, so the library
        // decides whether it survives the settings that follow.
        ASSERT_NE(before, memory.address);
        const uint32_t pixel = *static_cast<uint32_t*>(before);
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
        ASSERT_EQ(vy_SetImagePos(handle, 32, 32), 0);
        EXPECT_EQ(vy_GetImageMem(handle, &after), 0);
        EXPECT_EQ(after, before);
        EXPECT_EQ(*static_cast<uint32_t*>(after), pixel) << "it is still there";
        // A new size may well replace the memory, so only the count is checked after it: the image
        // that came before must still be in it.
        ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight / 2), 0);
        int32_t count = 0;
        ASSERT_EQ(vy_GetVsyncCount(handle, &count, nullptr), 0);
        EXPECT_EQ(count, 1) << "it has arrived all the same";
        ASSERT_EQ(vy_SetImageSize(handle, kWidth, kHeight), 0);
        // Puts the size, trigger, mirror and position back, as the next display starts with the
        // same camera.
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 0, 0), 0);
        ASSERT_EQ(vy_SetImagePos(handle, 0, 0), 0);
    }
}

TEST_F(DisplayTest, ApplicationsOwnRendererShowsTheMemoriesItIsGiven)
{
    VY_RENDERER wanted{100'000, 100'000, VY_CM_BGRA8_PACKED, 1, window.Id()};
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_INIT, wanted), 187);
    wanted.width = kWidth;
    // One line more than the memory has, which the renderer itself accepts. The mismatch shows
    // when the memory is to be drawn.
    wanted.height = kHeight + 1;
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_INIT, wanted), 0);
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_DRAW, memory.id), 125) << "too small";
    wanted.height = kHeight;
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_INIT, wanted), 0);
    // Ending the camera's display leaves the application's renderer alone, and the next command
    // still draws with it. Its image is stretched over the window.
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_DRAW, memory.id), 0);
    EXPECT_TRUE(Shows(window, Image(kStretched)));
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_EXIT), 0);
}

TEST_F(DisplayTest, RendererCommandsCheckTheirParameters)
{
    const struct
    {
        uint32_t command, size;
        int32_t result;
    } cases[]{
        {VY_DIRECT_RENDERER_GET_KEY_COLOR, 8, 125},  {VY_DIRECT_RENDERER_INIT, sizeof(VY_RENDERER), -1},
        {VY_DIRECT_RENDERER_OVERLAY_MEMORY, 8, 155}, {VY_DIRECT_RENDERER_SET_SCAN_LINE, 4, 155},
        {VY_DIRECT_RENDERER_VSYNC_ON, 0, 155},       {VY_DIRECT_RENDERER_CHECK_KIND, 4, 155},
        {VY_DIRECT_RENDERER_DRAW, 4, 125},           {999, 4, -1},
    };
    ASSERT_EQ(Command(VY_DIRECT_RENDERER_CHECK_KIND, uint32_t{VY_DISPLAY_OPENGL}), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT3D), 0);
    for (const auto& wrong : cases) {
        uint32_t buffer[8]{};
        EXPECT_EQ(vy_DirectRenderer(handle, wrong.command, buffer, wrong.size), wrong.result)
            << wrong.command;
    }
    VY_KEY_COLOR key{300, 1, 2};
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_SET_KEY_COLOR, key), 0);
    EXPECT_EQ(Command(VY_DIRECT_RENDERER_GET_KEY_COLOR, key), 0);
    // Only the lower eight bits of a colour are kept: 300 - 256 = 44.
    EXPECT_EQ(key.red, 44u);
}

TEST_F(DisplayTest, RenderersMoveToAnotherWindowAlsoFromOneThatIsGone)
{
    for (const int32_t display : kRenderers) {
        SCOPED_TRACE(display);
        TestWindow gone;
        gone.Destroy();
        window.Fill(window.Id(), kWindow, kBlack);
        ASSERT_EQ(vy_SetHwnd(handle, gone.Id()), 0);
        EXPECT_NE(vy_SetDisplayMode(handle, display), 0);
        EXPECT_NE(Command(VY_DIRECT_RENDERER_SET_WINDOW, gone.Id()), 0);
        // Works although the display could not be started in the missing window: the renderer that
        // was asked for starts in the new one.
        ASSERT_EQ(Command(VY_DIRECT_RENDERER_SET_WINDOW, window.Id()), 0);
        EXPECT_TRUE(Takes(Image()));
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    }
}

// While the display is being set up, and later while it draws.
TEST_F(DisplayTest, WindowsMayVanishAtAnyMoment)
{
    Look(sim::Flat(200, 100, 50));
    ASSERT_EQ(vy_SetRenderMode(handle, VY_RENDER_NORMAL), 0);
    // The camera stays live through the whole test, so windows go while images are being drawn
    // into them.
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (const int32_t display : kAllDisplays) {
        SCOPED_TRACE(display);
        // From at once to 30 ms, so that the window disappears at different stages of the setup.
        for (const int microseconds : {0, 100, 300, 1000, 3000, 10'000, 30'000}) {
            TestWindow doomed;
            ASSERT_EQ(vy_SetHwnd(handle, doomed.Id()), 0);
            const auto vanishing = std::async(std::launch::async, [&] {
                std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
                doomed.Destroy();
            });
            // The result is ignored, since either outcome is right, depending on which came first.
            // At the end of each round the future waits for its thread, while the window object
            // still exists.
            vy_SetDisplayMode(handle, display);
        }
        for (int windows = 0; windows < 2; ++windows) {
            TestWindow next{kWindow.width, kWindow.height};
            ASSERT_EQ(vy_SetHwnd(handle, next.Id()), 0);
            ASSERT_EQ(vy_SetDisplayMode(handle, display), 0);
            EXPECT_TRUE(Shows(next, Image(), ToleranceOf(display)));
            next.Destroy();
            const uint32_t delivered = camera->Delivered();
            // More than 20 further images show that the loss of the window has not stopped the
            // capture.
            EXPECT_TRUE(Soon([&] { return camera->Delivered() > delivered + 20; })) << "images go on";
        }
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    }
}

// It still works while the program ends, with memory that graphics drivers have just freed.
void EndToolkit()
{
    // Takes 100,000 blocks of 0 to 499 bytes and fills them with a pattern, so that freed memory
    // is likely to be used again. They are never given back, and the pause lets threads that still
    // run come upon them.
    auto& memory = *new std::vector<std::vector<char>>;
    for (size_t i = 0; i < 100'000; ++i)
        memory.emplace_back(i % 500, char(0xA5));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
}

[[noreturn]] void ExitWhileLive(int32_t display)
{
    // Ends the child if it hangs. It then dies from a signal, which is not the exit code 0 that
    // the test expects.
    alarm(100);
    constexpr int32_t kWide = 640, kHigh = 480;
    // Window and camera are created with new and not destroyed, so the program ends in the middle
    // of its live images without any clearing up.
    const auto& window = *new TestWindow{kWide, kHigh};
    sim::Camera& camera = (new sim::World)->Plug({});
    camera.FramePeriod(std::chrono::milliseconds(2));
    camera.Pattern(sim::Flat(200, 100, 50));
    uint32_t handle = 0;
    char* memory = nullptr;
    int32_t id = 0;
    vy_InitCamera(&handle, window.Id());
    // Handlers run in the reverse order of their registration, so this one runs before those that
    // were registered while the camera was opened.
    std::atexit(EndToolkit);
    vy_SetImageSize(handle, kWide, kHigh);
    vy_SetColorMode(handle, VY_CM_BGRA8_PACKED);
    vy_AllocImageMem(handle, kWide, kHigh, 32, &memory, &id);
    vy_SetImageMem(handle, memory, id);
    vy_SetDisplayMode(handle, display);
    vy_SetRenderMode(handle, VY_RENDER_NORMAL);
    vy_CaptureVideo(handle, VY_WAIT);
    // The codes of the calls above are not looked at. An image in the window shows that they
    // worked, and only then does the child exit with 0.
    std::exit(Soon([&] { return window.PixelAt(10, 10) != kBlack; }) ? 0 : 1);
}

TEST(DisplayAtTheEnd, LeavesTheProgramInPeace)
{
    // In this style the child starts the test program afresh, so it doesn't inherit a copy of a
    // process that may already have threads running.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const int32_t display : kAllDisplays)
        EXPECT_EXIT(ExitWhileLive(display), testing::ExitedWithCode(0), "") << display;
}

}
