// A window of the application's own, with its own connection to the X server.
#pragma once

#include "tests/x_server.h"

#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <thread>
#include <vector>
#include <xcb/xcb.h>

// Opens a window that tests can change, draw over and read back pixel by pixel. Methods that
// change something on the server end with Sync, so the change is in effect when they return, also
// for other connections. Colors are passed and returned as 0xRRGGBB, and ToScreen and FromScreen
// convert them to and from the pixels of the screen's depth.
class TestWindow
{
public:
    enum class Visual
    {
        OfScreen,
        Last, // of the same depth: toolkits choose among many
    };

    explicit TestWindow(uint16_t width = 200, uint16_t height = 100, Visual visual = Visual::OfScreen)
        : m_x(Connect())
    {
        const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(m_x)).data;
        const xcb_visualid_t id = visual == Visual::OfScreen ? screen->root_visual : LastVisual(*screen);
        const uint32_t colors = xcb_generate_id(m_x);
        // A window whose visual differs from its parent's cannot inherit the parent's color map,
        // so it gets one for its own visual.
        xcb_create_colormap(m_x, XCB_COLORMAP_ALLOC_NONE, colors, screen->root, id);
        // The values must stand in the order of their mask bits: background pixel first, then
        // color map.
        const uint32_t backgroundAndColors[]{0, colors};
        m_window = xcb_generate_id(m_x);
        xcb_create_window(m_x, XCB_COPY_FROM_PARENT, m_window, screen->root, 0, 0, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, id, XCB_CW_BACK_PIXEL | XCB_CW_COLORMAP,
                          backgroundAndColors);
        xcb_map_window(m_x, m_window);
        Sync();
    }
    // The server destroys the window and the color map when the connection ends.
    ~TestWindow() { xcb_disconnect(m_x); }
    TestWindow(const TestWindow&) = delete;

    uint32_t Id() const { return m_window; }

    void Resize(uint32_t width, uint32_t height)
    {
        const uint32_t size[]{width, height};
        xcb_configure_window(m_x, m_window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
        Sync();
    }

    void Move(int32_t x, int32_t y)
    {
        // The request takes a list of 32-bit words, in which negative coordinates keep their sign.
        const int32_t place[]{x, y};
        xcb_configure_window(m_x, m_window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, place);
        Sync();
    }

    // The server shows it where the window was uncovered.
    void SetBackground(uint32_t color)
    {
        const uint32_t pixel = ToScreen(color);
        xcb_change_window_attributes(m_x, m_window, XCB_CW_BACK_PIXEL, &pixel);
        Sync();
    }

    void Destroy()
    {
        xcb_destroy_window(m_x, m_window);
        Sync();
    }

    // Line after line; none when the area is not on the screen.
    std::vector<uint32_t> Pixels(xcb_rectangle_t area) const
    {
        const auto request = xcb_get_image(m_x, XCB_IMAGE_FORMAT_Z_PIXMAP, m_window, area.x, area.y,
                                           area.width, area.height, UINT32_MAX);
        // The server answers with an error instead of an image when part of the area is off the
        // screen, and the reply is then null.
        const std::unique_ptr<xcb_get_image_reply_t, decltype(&std::free)> image(
            xcb_get_image_reply(m_x, request, nullptr), std::free);
        if (!image)
            return {};
        const uint8_t* lines = xcb_get_image_data(image.get());
        // Lines may be padded at their end, so the pitch comes from the length of the data and not
        // from the width.
        const size_t pitch = xcb_get_image_data_length(image.get()) / area.height;
        const size_t bytes = XServer::Depth() > 16 ? 4 : 2;
        std::vector<uint32_t> pixels(area.width * area.height);
        for (size_t i = 0; i < pixels.size(); ++i) {
            std::memcpy(&pixels[i], lines + i / area.width * pitch + i % area.width * bytes, bytes);
            pixels[i] = FromScreen(pixels[i]);
        }
        return pixels;
    }

    // Throws std::out_of_range when the pixel is not on the screen.
    uint32_t PixelAt(int16_t x, int16_t y) const { return Pixels({x, y, 1, 1}).at(0); }

    // Draws into a window or pixmap as an application does that wants to write over the image.
    void Fill(uint32_t drawable, xcb_rectangle_t area, uint32_t color)
    {
        const uint32_t context = xcb_generate_id(m_x);
        const uint32_t pixel = ToScreen(color);
        xcb_create_gc(m_x, context, drawable, XCB_GC_FOREGROUND, &pixel);
        xcb_poly_fill_rectangle(m_x, drawable, context, 1, &area);
        xcb_free_gc(m_x, context);
        Sync();
    }

    bool IsThere(uint32_t drawable) const
    {
        const std::unique_ptr<xcb_get_geometry_reply_t, decltype(&std::free)> geometry(
            xcb_get_geometry_reply(m_x, xcb_get_geometry(m_x, drawable), nullptr), std::free);
        return geometry != nullptr;
    }

    struct Message
    {
        uint32_t words[3];
    };

    std::optional<Message> NextMessage(int ms = 5000)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
        while (std::chrono::steady_clock::now() < end) {
            const std::unique_ptr<xcb_generic_event_t, decltype(&std::free)> event(xcb_poll_for_event(m_x),
                                                                                   std::free);
            // The top bit marks events that a client sent, as client messages are, and is masked
            // out before the comparison. Other events are taken from the queue and dropped.
            if (event && (event->response_type & 0x7F) == XCB_CLIENT_MESSAGE) {
                const auto& data = reinterpret_cast<xcb_client_message_event_t&>(*event).data.data32;
                return Message{{data[0], data[1], data[2]}};
            }
            // Sleeps only when the queue is empty, so that waiting events are worked off without
            // delay.
            if (!event)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return std::nullopt;
    }

private:
    // Screens of 15 and 16 bits have five for red and blue, and the rest for green.
    static uint32_t ToScreen(uint32_t color)
    {
        // Six bits of green at depth 16, five at 15. At depth 16, 0xFF8040 becomes 31 << 11 | 32
        // << 5 | 8, which is 0xFC08.
        const int green = XServer::Depth() - 10;
        if (XServer::Depth() > 16)
            return color;
        return color >> 19 << (5 + green) | (color >> 8 & 0xFF) >> (8 - green) << 5 | (color & 0xFF) >> 3;
    }

    static uint32_t FromScreen(uint32_t pixel)
    {
        const int green = XServer::Depth() - 10;
        if (XServer::Depth() > 16)
            return pixel & 0xFFFFFF;
        // The lower bits lost in ToScreen come back as zeros: 0xFC08 gives 0xF88040, not 0xFF8040.
        // Tests that compare colors exactly need values that survive this.
        return (pixel >> (5 + green) & 31) << 19 | ((pixel >> 5) << (8 - green) & 0xFF) << 8 |
               (pixel & 31) << 3;
    }

    static xcb_visualid_t LastVisual(const xcb_screen_t& screen)
    {
        // Stays the root visual if the loops find no other of the screen's depth.
        xcb_visualid_t last = screen.root_visual;
        for (auto depth = xcb_screen_allowed_depths_iterator(&screen); depth.rem; xcb_depth_next(&depth))
            for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem;
                 xcb_visualtype_next(&visual))
                if (depth.data->depth == screen.root_depth)
                    last = visual.data->visual_id;
        return last;
    }

    static xcb_connection_t* Connect()
    {
        XServer::Need();
        return xcb_connect(nullptr, nullptr);
    }

    // The server handles the requests of a connection in order, so the reply to this harmless
    // question shows that all earlier ones are done.
    void Sync() { std::free(xcb_get_input_focus_reply(m_x, xcb_get_input_focus(m_x), nullptr)); }

    xcb_connection_t* m_x;
    uint32_t m_window = 0;
};
