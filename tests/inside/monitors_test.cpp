// The monitors of the desktop, and what the log of the displays tells of them.
#include "core/library.h"
#include "display/monitors.h"

#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"
#include "tests/test_window.h"

#include <xcb/randr.h>
#include <xcb/xcbext.h>

namespace {

// Divides the screen into columns "Column0" and so on, for as long as it lives.
class Columns
{
public:
    // The places in the tests follow from this: column 0 covers x from 0 to 199, column 1 from 200
    // to 399.
    static constexpr int16_t kWidth = 200;

    explicit Columns(int16_t count)
    {
        for (int16_t i = 0; i < count; ++i) {
            m_names.push_back(Atom("Column" + std::to_string(i)));
            // The fourth value is the number of outputs, not the mark of the primary monitor,
            // which is 0 for all. Only the first column gets an output and so takes the place of
            // the server's own monitor.
            Add({m_names.back(), 0, 0, i == 0, int16_t(i * kWidth), 0, kWidth, 500, 1, 1});
        }
    }

    // Each deletion is checked, which waits for the server's answer, so the monitors are gone
    // before the connection closes and the next test looks at the screen.
    ~Columns()
    {
        for (xcb_atom_t name : m_names)
            xcb_request_check(m_x, xcb_randr_delete_monitor_checked(m_x, m_root, name));
        xcb_disconnect(m_x);
    }

private:
    template <class Reply>
    using Owned = std::unique_ptr<Reply, decltype(&std::free)>;

    // By hand: xcb_randr_set_monitor of libxcb 1.15 sends a wrong length.
    void Add(const xcb_randr_monitor_info_t& monitor)
    {
        struct
        {
            xcb_randr_set_monitor_request_t header;
            xcb_randr_monitor_info_t monitor;
            xcb_randr_output_t output; // a monitor that has it replaces the server's own
        } request{{.window = m_root}, monitor, FirstOutput()};
        // The output is the last member, so it can be cut off for a monitor that has none: 32
        // bytes are sent instead of 36.
        const size_t size = sizeof request - (monitor.nOutput ? 0 : sizeof request.output);
        iovec parts[3]{{}, {}, {&request, size}}; // the library needs two before ours
        const xcb_protocol_request_t kind{1, &xcb_randr_id, XCB_RANDR_SET_MONITOR, true};
        // The checked request waits for the server and returns null if it was accepted, so the
        // column exists when Add returns.
        EXPECT_FALSE(xcb_request_check(m_x, {xcb_send_request(m_x, XCB_REQUEST_CHECKED, parts + 2, &kind)}));
    }

    // Creates the atom if the server doesn't know the name yet. The reply is freed at once, as
    // only the number is needed.
    xcb_atom_t Atom(const std::string& name)
    {
        const auto request = xcb_intern_atom(m_x, false, name.size(), name.data());
        return Owned<xcb_intern_atom_reply_t>(xcb_intern_atom_reply(m_x, request, nullptr), std::free)->atom;
    }

    // The outputs lie inside the reply, so the first one is copied out while the reply is still
    // owned here.
    xcb_randr_output_t FirstOutput()
    {
        const Owned<xcb_randr_get_screen_resources_reply_t> resources(
            xcb_randr_get_screen_resources_reply(m_x, xcb_randr_get_screen_resources(m_x, m_root), nullptr),
            std::free);
        return *xcb_randr_get_screen_resources_outputs(resources.get());
    }

    xcb_connection_t* const m_x = xcb_connect(nullptr, nullptr);
    // Needs the connection, so it has to be declared after m_x.
    const xcb_window_t m_root = xcb_setup_roots_iterator(xcb_get_setup(m_x)).data->root;
    std::vector<xcb_atom_t> m_names;
};

TEST(Monitors, TheFirstFourAreKnownAndWindowsFoundOnThem)
{
    TestWindow window;
    // One column more than the list takes, to see that it stops at four.
    const Columns columns(5);
    CMultiMon monitors;
    monitors.Enumerate();
    ASSERT_EQ(monitors.GetMonitors().size(), 4u);
    EXPECT_EQ(monitors.GetMonitors()[2].name, "Column2");
    EXPECT_EQ(monitors.GetMonitors()[2].area.x, 400);
    EXPECT_EQ(monitors.GetMonitors()[2].bitsPerPixel, 32);

    // Left and upper edges belong to a monitor, right and lower ones don't: 199 is still column 0
    // and 200 is column 1. Whatever lies on no known monitor gives 0, such as x = 800 in the fifth
    // column, or y = 500 and y = -1 outside of all.
    const struct
    {
        int32_t x, y;
        size_t index;
    } places[]{{199, 0, 0}, {200, 0, 1}, {799, 499, 3}, {800, 0, 0}, {300, 500, 0}, {300, -1, 0}};
    for (const auto& place : places) {
        window.Move(place.x, place.y);
        EXPECT_EQ(monitors.MonitorIndexFromWindow(window.Id()), place.index) << place.x << ", " << place.y;
    }
    // A window that no longer exists has no position to look up and also has to give the first
    // monitor.
    window.Destroy();
    EXPECT_EQ(monitors.MonitorIndexFromWindow(window.Id()), 0u);
}

class SurfaceLog : public CameraTest
{
protected:
    // Opens a camera, switches to the overlay while the log is open, and returns the text. The
    // caller says whether the switch should succeed.
    std::string LogOfOverlayMode(uint32_t window, bool succeeds)
    {
        const SettingsFolder folder;
        const std::filesystem::path before = std::filesystem::current_path();
        Open(world.Plug({.sensorId = 7}));
        vy_SetHwnd(handle, window);
        // The log is created in the current directory, so the folder is made current just for the
        // opening and the old one is restored at once.
        std::filesystem::current_path(folder.Path());
        GetLibrary().directXLog.Open(true);
        std::filesystem::current_path(before);
        EXPECT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_OVERLAY) == 0, succeeds);
        // Closed before it is read, so that the last lines are in the file.
        GetLibrary().directXLog.Close();
        return folder.Read("VIZ2Adozez-DirectX.log");
    }
};

TEST_F(SurfaceLog, TellsTheStepsAndTheMonitorOfTheWindow)
{
    TestWindow window;
    const Columns columns(2);
    // At x = 250 the window lies in the second column, so the log has to name Column1.
    window.Move(250, 10);
    const std::string log = LogOfOverlayMode(window.Id(), true);
    size_t at = 0;
    for (const char* text :
         {"Logging directX", "successfully loaded", "DDSCL_NORMAL", "I Device enumeration I",
          "I Driver      : Column1\n", "I FOURCC I", "Primary surface created"})
        ASSERT_NE(at = log.find(text, at), std::string::npos) << text << " in\n" << log;
}

TEST_F(SurfaceLog, TellsThatThereIsNoDesktop)
{
    if (platform::Desktop::Get()->BitsPerPixel() != 0)
        GTEST_SKIP() << "needs a process of its own";
    // The log has to end with this line, so no further step may be tried after it.
    EXPECT_TRUE(LogOfOverlayMode(0, false).ends_with("Error while loading DDraw.dll...\n"));
    // The overlay would need UYVY images; as it didn't come about, the colour mode must not be
    // left there.
    EXPECT_NE(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_UYVY_PACKED) << "images go on as before";
    CMultiMon monitors;
    monitors.Enumerate();
    // Without a desktop a single entry stands in for the monitors, so index 0 is still valid.
    ASSERT_EQ(monitors.GetMonitors().size(), 1u);
    EXPECT_EQ(monitors.GetMonitors()[0].name, "display");
}

}
