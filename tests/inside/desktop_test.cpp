/*
 * Exercises the desktop layer with a real test window: posting messages, drawing and grabbing
 * pixels, watching for changes. Each test gets its own window, while the desktop object is shared
 * and must keep working after a window is gone. Changes arrive through callbacks, so the tests
 * wait on events for them.
 */
#include "oslib/event.h"
#include "platform/desktop.h"

#include "tests/test_window.h"

#include <gtest/gtest.h>

#include <atomic>

using namespace platform;

namespace {

class DesktopTest : public testing::Test
{
protected:
    TestWindow window{200, 100};
    Desktop& desktop = *Desktop::Get();
};

TEST_F(DesktopTest, MessagesReachTheWindowsCreator)
{
    desktop.Post(window.Id(), 0x500, 7, 0xA20003);
    const auto message = window.NextMessage();
    ASSERT_TRUE(message);
    EXPECT_EQ(message->words[0], 0x500u);
    EXPECT_EQ(message->words[1], 7u);
    EXPECT_EQ(message->words[2], 0xA20003u);
}

TEST_F(DesktopTest, DrawsImagesWhereTheyBelong)
{
    const std::vector<uint32_t> image{0xFF0000, 0x00FF00, 0x0000FF, 0x123456, 0xABCDEF, 0xFFFFFF};
    Painter painter;
    const uint32_t pixmap = desktop.CreatePixmap({20, 10});
    ASSERT_NE(pixmap, 0u);
    for (uint32_t target : {window.Id(), pixmap}) {
        painter.Draw(target, image.data(), {3, 2}, {5, 4});
        EXPECT_EQ(desktop.Grab(target, {5, 4, 3, 2}), image);
        // A grab that does not fit yields nothing at all, not a clipped part; 5000 is wider than
        // both targets.
        EXPECT_TRUE(desktop.Grab(target, {0, 0, 5000, 2}).empty()) << "reaches beyond it";
    }
    desktop.FreePixmap(pixmap);
    EXPECT_FALSE(desktop.SizeOf(pixmap));
}

TEST_F(DesktopTest, TellsOfChangesUntilTheWatchGoes)
{
    // Declared before the watch that refers to them, so they are destroyed after it.
    oslib::Event resized(false), destroyed(false);
    std::atomic<int> calls = 0;
    {
        // This watch ends with the block, and its callback must not run again. The count is taken
        // afterwards and compared once the window was resized and destroyed.
        const Desktop::Watch shortLived = desktop.OnChange(window.Id(), [&](Change) { ++calls; });
    }
    const int before = calls;
    const Desktop::Watch watch = desktop.OnChange(window.Id(), [&](Change change) {
        if (change == Change::Resized)
            resized.Set();
        if (change == Change::Destroyed)
            destroyed.Set();
    });
    window.Resize(300, 150);
    EXPECT_EQ(resized.Wait(5000), kStatusSuccess);
    EXPECT_EQ(desktop.SizeOf(window.Id()), (Size{300, 150}));
    window.Destroy();
    EXPECT_EQ(destroyed.Wait(5000), kStatusSuccess);
    EXPECT_EQ(calls, before);
}

TEST_F(DesktopTest, DeadWindowsAreHarmless)
{
    window.Destroy();
    const uint32_t pixel = 0;
    EXPECT_FALSE(desktop.IsWindow(window.Id()));
    EXPECT_FALSE(desktop.SizeOf(window.Id()));
    desktop.Post(window.Id(), 0x500, 0, 0);
    Painter().Draw(window.Id(), &pixel, {1, 1}, {0, 0});
    const Desktop::Watch watch = desktop.OnChange(window.Id(), [](Change) {});
    // The calls above used a window that no longer exists, and the desktop must still answer after
    // them.
    EXPECT_EQ(desktop.BitsPerPixel(), 32) << "still connected";
}

}
