/*
 * Asks an X server about its screen and windows, watches windows for changes and copies pixels to
 * and from them, through xcb. Desktop and Painter share one connection, which is replaced when the
 * server has gone; Watcher has a second one, whose events its thread alone handles. Callers deal
 * in 32-bit pixels, which ScreenFormat packs and unpacks for the depth of the drawable. Painter
 * moves lines through shared memory if the server can attach to it, otherwise inside requests. A
 * window can vanish at any moment, so replies are tested for null and failures mostly end in an
 * empty answer.
 */
#include "platform/desktop.h"

#include "base/errors.h"
#include "platform/screen_format.h"
#include "platform/x_connection.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <xcb/randr.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

namespace platform {
namespace {

struct Free
{
    // xcb allocates its replies with malloc, so delete would be wrong for them.
    void operator()(void* reply) const { std::free(reply); }
};

template <class T>
std::unique_ptr<T, Free> Own(T* reply)
{
    return std::unique_ptr<T, Free>(reply);
}

xcb_connection_t* Connect(int* screen = nullptr)
{
    xcb_connection_t* connection = xcb_connect(nullptr, screen);
    // xcb_connect answers an object even when it fails, and that one has to be disconnected as
    // well.
    if (!xcb_connection_has_error(connection))
        return connection;
    xcb_disconnect(connection);
    return nullptr;
}

xcb_screen_t* ScreenOf(xcb_connection_t* connection, int number)
{
    auto screen = xcb_setup_roots_iterator(xcb_get_setup(connection));
    // Stops at the last screen: number 5 on a server with two gives the second.
    while (number-- > 0 && screen.rem > 1)
        xcb_screen_next(&screen);
    return screen.data;
}

bool HasExtension(xcb_connection_t* connection,
                  xcb_extension_t& id) // else a request of it ends the connection
{
    // This reply belongs to xcb's cache and must not be freed, hence no Own.
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(connection, &id);
    return extension && extension->present;
}

// That of the screen for its own depth, else the first of true colours.
const xcb_visualtype_t* VisualOf(const xcb_screen_t& screen, uint8_t depth)
{
    for (auto each = xcb_screen_allowed_depths_iterator(&screen); each.rem; xcb_depth_next(&each)) {
        if (each.data->depth != depth)
            continue;
        for (auto visual = xcb_depth_visuals_iterator(each.data); visual.rem; xcb_visualtype_next(&visual)) {
            // At the screen's own depth only its root visual will do. If that isn't of true
            // colours, the answer is null even when others of this depth are.
            const bool isMeant = depth != screen.root_depth || visual.data->visual_id == screen.root_visual;
            if (isMeant && visual.data->_class == XCB_VISUAL_CLASS_TRUE_COLOR)
                return visual.data;
        }
    }
    return nullptr;
}

bool HasDebugger()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        // The line ends in the number of the tracing process, or in 0 for none, so any digit from
        // 1 to 9 means a debugger. Without /proc the answer is no.
        if (line.starts_with("TracerPid:"))
            return line.find_first_of("123456789") != line.npos;
    }
    return false;
}

}

// Not changed after it is built and not deleted, so a pointer from Connected stays valid even when
// a newer connection has taken its place.
struct Desktop::Connection
{
    xcb_connection_t* x;
    xcb_screen_t* screen;
    xcb_atom_t message = XCB_NONE;

    void Flush() const
    {
        // Requests wait in xcb's buffer until it is flushed or something waits for a reply.
        xcb_flush(x);
        DropErrors(x);
    }

    // None for depths that go by a palette.
    std::optional<ScreenFormat> Format(uint8_t depth) const
    {
        const xcb_visualtype_t* visual = VisualOf(*screen, depth);
        // A depth isn't the size of a pixel: depth 24 usually takes 32 bits, and the list of
        // formats says so. Without a fitting visual the loop doesn't start.
        for (auto format = xcb_setup_pixmap_formats_iterator(xcb_get_setup(x)); visual && format.rem;
             xcb_format_next(&format)) {
            if (format.data->depth == depth)
                return ScreenFormat{format.data->bits_per_pixel, format.data->scanline_pad, visual->red_mask,
                                    visual->green_mask, visual->blue_mask};
        }
        return std::nullopt;
    }

    std::string NameOf(xcb_atom_t atom) const
    {
        const auto name = Own(xcb_get_atom_name_reply(x, xcb_get_atom_name(x, atom), nullptr));
        // The name in the reply has no terminating zero, so its length must be passed.
        return name ? std::string(xcb_get_atom_name_name(name.get()), name->name_len) : "";
    }

    std::unique_ptr<xcb_get_geometry_reply_t, Free> Geometry(uint32_t drawable) const
    {
        return Own(xcb_get_geometry_reply(x, xcb_get_geometry(x, drawable), nullptr));
    }
};

Desktop* Desktop::Get()
{
    // Left alive on purpose: threads and static destructors may still need it while the process
    // ends.
    static Desktop* const desktop = new Desktop;
    return desktop;
}

// The server may have been started anew. Others may still be using the connection to the former one, so that
// stays.
const Desktop::Connection* Desktop::Connected() const
{
    const auto isAlive = [](const Connection* connection) {
        return connection && IsConnected(connection->x);
    };
    if (const Connection* connection = m_connection; isAlive(connection))
        return connection;
    const std::lock_guard lock(m_connecting);
    // Asked again under the lock, because another thread may have connected while this one waited.
    // Otherwise both would open a connection.
    if (isAlive(m_connection))
        return m_connection;
    int screen = 0; // that DISPLAY names
    xcb_connection_t* x = Connect(&screen);
    if (!x)
        return nullptr;
    constexpr char kMessage[] = "VYRA_MESSAGE";
    const auto atom =
        Own(xcb_intern_atom_reply(x, xcb_intern_atom(x, false, sizeof kMessage - 1, kMessage), nullptr));
    // Stored only when screen and atom are known, so that others don't find a half-filled
    // connection.
    return m_connection = new Connection{x, ScreenOf(x, screen), atom ? atom->atom : xcb_atom_t{XCB_NONE}};
}

int Desktop::BitsPerPixel() const
{
    const Connection* connection = Connected();
    if (!connection)
        return 0;
    const uint8_t depth = connection->screen->root_depth;
    const std::optional<ScreenFormat> format = connection->Format(depth);
    // Depth 15 is reported as 15 although its pixels take 16 bits. Without a format, as with a
    // palette, the depth itself is the answer.
    return format && depth != 15 ? format->bitsPerPixel : depth;
}

uint32_t Desktop::KeptBits() const
{
    const Connection* connection = Connected();
    const auto format = connection ? connection->Format(connection->screen->root_depth) : std::nullopt;
    return format ? format->KeptBits() : kColorBits;
}

Size Desktop::ScreenSize() const
{
    const Connection* connection = Connected();
    // The root window is asked each time, since the resolution can change while the program runs.
    return SizeOf(connection ? connection->screen->root : 0).value_or(Size{});
}

std::string Desktop::Vendor() const
{
    const Connection* connection = Connected();
    const xcb_setup_t* setup = connection ? xcb_get_setup(connection->x) : nullptr;
    return setup ? std::string(xcb_setup_vendor(setup), setup->vendor_len) : "";
}

std::vector<Monitor> Desktop::Monitors() const
{
    const Connection* connection = Connected();
    if (!connection || !HasExtension(connection->x, xcb_randr_id))
        return {};
    xcb_connection_t* x = connection->x;
    // The last argument asks for active monitors only.
    const auto request = xcb_randr_get_monitors(x, connection->screen->root, true);
    const auto list = Own(xcb_randr_get_monitors_reply(x, request, nullptr));
    if (!list) // RandR before 1.5
        return {};
    std::vector<Monitor> monitors;
    for (auto each = xcb_randr_get_monitors_monitors_iterator(list.get()); each.rem;
         xcb_randr_monitor_info_next(&each)) {
        const Rect area{each.data->x, each.data->y, each.data->width, each.data->height};
        monitors.push_back({connection->NameOf(each.data->name), area, BitsPerPixel()});
    }
    return monitors;
}

bool Desktop::IsWindow(uint32_t window) const
{
    // Window 0 is answered without opening a connection. For other numbers the server decides, and
    // that of a pixmap counts as no window.
    const Connection* connection = window != 0 ? Connected() : nullptr;
    if (!connection)
        return false;
    xcb_connection_t* x = connection->x;
    return Own(xcb_get_window_attributes_reply(x, xcb_get_window_attributes(x, window), nullptr)) != nullptr;
}

std::optional<Point> Desktop::OriginOf(uint32_t window) const
{
    const Connection* connection = Connected();
    if (!connection)
        return std::nullopt;
    xcb_connection_t* x = connection->x;
    // The window's upper left corner, 0, 0, expressed in coordinates of the root window.
    const auto request = xcb_translate_coordinates(x, window, connection->screen->root, 0, 0);
    const auto origin = Own(xcb_translate_coordinates_reply(x, request, nullptr));
    return origin ? std::optional(Point{origin->dst_x, origin->dst_y}) : std::nullopt;
}

void Desktop::Clear(uint32_t window, bool expose)
{
    const Connection* connection = Connected();
    if (!connection)
        return;
    // A width and height of 0 reach to the far edges, so the whole window is cleared.
    xcb_clear_area(connection->x, expose, window, 0, 0, 0, 0);
    connection->Flush();
}

void Desktop::SetBackground(uint32_t window, std::optional<uint32_t> pixel)
{
    const Connection* connection = window != 0 ? Connected() : nullptr;
    const auto geometry = connection ? connection->Geometry(window) : nullptr;
    // The depth is the window's own, which may differ from the screen's.
    const std::optional<ScreenFormat> format = geometry ? connection->Format(geometry->depth) : std::nullopt;
    if (!format)
        return;
    // Starting from 0 also settles the bytes that a narrower pixel leaves unwritten. Without a
    // pixel, the value None stops the server from painting a background before the application
    // draws.
    uint32_t word = XCB_BACK_PIXMAP_NONE;
    if (pixel)
        format->PackLine(&*pixel, 1, reinterpret_cast<uint8_t*>(&word));
    const uint32_t what = pixel ? XCB_CW_BACK_PIXEL : XCB_CW_BACK_PIXMAP;
    const auto change = xcb_change_window_attributes_checked(connection->x, window, what, &word);
    Own(xcb_request_check(connection->x, change)); // waits: the application may uncover the window next
}

std::optional<Size> Desktop::SizeOf(uint32_t drawable) const
{
    const Connection* connection = drawable != 0 ? Connected() : nullptr;
    if (!connection)
        return std::nullopt;
    const auto geometry = connection->Geometry(drawable);
    return geometry ? std::optional(Size{geometry->width, geometry->height}) : std::nullopt;
}

void Desktop::Post(uint32_t window, uint32_t message, uint32_t first, uint32_t second)
{
    const Connection* connection = Connected();
    if (!connection)
        return;
    xcb_client_message_event_t event{};
    event.response_type = XCB_CLIENT_MESSAGE;
    event.format = 32;
    event.window = window;
    event.type = connection->message;
    event.data.data32[0] = message;
    event.data.data32[1] = first;
    event.data.data32[2] = second;
    // With an empty event mask the server delivers the event to the client that created the
    // window, whatever events that has selected.
    xcb_send_event(connection->x, false, window, XCB_EVENT_MASK_NO_EVENT,
                   reinterpret_cast<const char*>(&event));
    connection->Flush();
}

uint32_t Desktop::CreatePixmap(Size size)
{
    const Connection* connection = Connected();
    // X has signed 16-bit coordinates, so larger pixmaps couldn't be addressed fully. An empty one
    // would be an error.
    if (!connection || size.width == 0 || size.height == 0 || size.width > INT16_MAX ||
        size.height > INT16_MAX)
        return 0;
    const auto& [x, screen, message] = *connection;
    const uint32_t pixmap = xcb_generate_id(x);
    // The check waits for the server's verdict, so a number is handed out only for a pixmap that
    // exists.
    const auto failed = Own(xcb_request_check(
        x, xcb_create_pixmap_checked(x, screen->root_depth, pixmap, screen->root, size.width, size.height)));
    return failed ? 0 : pixmap;
}

void Desktop::FreePixmap(uint32_t pixmap)
{
    const Connection* connection = pixmap != 0 ? Connected() : nullptr;
    if (!connection)
        return;
    xcb_free_pixmap(connection->x, pixmap);
    connection->Flush();
}

std::vector<uint32_t> Desktop::Grab(uint32_t drawable, Rect area) const
{
    const Connection* connection = drawable != 0 ? Connected() : nullptr;
    if (!connection || area.width == 0 || area.height == 0)
        return {};
    xcb_connection_t* x = connection->x;
    // The reply is null if, for instance, the area reaches beyond the drawable. The mask of all
    // ones asks for every plane.
    const auto image = Own(xcb_get_image_reply(x,
                                               xcb_get_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, area.x,
                                                             area.y, area.width, area.height, UINT32_MAX),
                                               nullptr));
    const std::optional<ScreenFormat> format = image ? connection->Format(image->depth) : std::nullopt;
    if (!format)
        return {};
    // Lines are padded: 5 pixels of 24 bits are 15 bytes, and with padding to 32 bits they take
    // 16.
    const size_t pitch = format->Pitch(area.width);
    // Protects UnpackLine from reading past a reply that is shorter than expected.
    if (static_cast<size_t>(xcb_get_image_data_length(image.get())) < pitch * area.height)
        return {};
    std::vector<uint32_t> pixels(size_t{area.width} * area.height);
    for (size_t y = 0; y < area.height; ++y)
        format->UnpackLine(xcb_get_image_data(image.get()) + y * pitch, area.width, &pixels[y * area.width]);
    return pixels;
}

// Grabs of a server don't count, so the first ungrab would end a second Hold too; the lock admits
// one at a time. Under a debugger there is no grab: a breakpoint would freeze the whole screen,
// the debugger's windows included.
Desktop::Hold::Hold() : m_lock(Get()->m_holding), m_connection(HasDebugger() ? nullptr : Get()->Connected())
{
    // Until the ungrab, requests on other connections wait, also those on the Watcher's own.
    if (m_connection)
        xcb_grab_server(m_connection->x);
}

Desktop::Hold::~Hold()
{
    if (!m_connection)
        return;
    xcb_ungrab_server(m_connection->x);
    // Without it the ungrab could stay in the buffer and the screen would remain frozen.
    m_connection->Flush();
}

// ---- windows of the application that are watched

// A connection of its own, which nobody else reads, so that its thread can sleep on it. The thread runs while
// there are watches.
class Desktop::Watcher
{
public:
    static Watcher& Get()
    {
        // Not destroyed at the end of the process, where the destructor of a thread that is still
        // running would terminate the program.
        static Watcher& watcher = *new Watcher;
        return watcher;
    }

    uint64_t Add(uint32_t window, std::function<void(Change)> call)
    {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [&] { return !m_isEnding; }); // a new thread would take the old one's wake-up
        // The first watch opens the connection. 0 means failure, which is why ids start at 1.
        if (!m_x && !(m_x = Connect()))
            return 0;
        const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_EXPOSURE;
        // Event masks are kept per client, so this one doesn't disturb what the application has
        // selected on its window. Two watches of one window set the same mask.
        const auto failed = Own(xcb_request_check(
            m_x, xcb_change_window_attributes_checked(m_x, window, XCB_CW_EVENT_MASK, &events)));
        if (failed)
            return 0;
        // The function is shared so that Tell can hold on to it while the entry is being removed.
        m_entries[++m_last] = {window, std::make_shared<std::function<void(Change)>>(std::move(call))};
        // Started under the lock. Run takes the same lock first, so m_thread is assigned before
        // the loop there compares it with its own id.
        if (!m_thread.joinable())
            m_thread = std::thread([this] { Run(); });
        // While waiting for the check, xcb may have read events from the socket into its queue.
        // poll wouldn't notice those, so the thread is told to look.
        Wake();
        return m_last;
    }

    void Remove(uint64_t id)
    {
        std::unique_lock lock(m_mutex);
        m_entries.erase(id);
        // Called from inside a callback: waiting for that call to end, or joining the thread,
        // would wait for itself. The thread then stays until a later Remove.
        if (std::this_thread::get_id() == m_thread.get_id())
            return;
        // Once this returns, the callback isn't running and won't be called again. The caller must
        // not hold a lock that the callback needs, or both wait for ever.
        m_changed.wait(lock, [&] { return m_running != id; });
        // The thread is still wanted, is busy with another call, or has already been taken over by
        // another Remove.
        if (!m_entries.empty() || m_running != 0 || !m_thread.joinable())
            return;
        // Moving it empties m_thread, and that is what ends the loop in Run. It has to happen
        // before the wake-up, or the thread would go back to sleep.
        std::thread thread = std::move(m_thread);
        m_isEnding = true;
        Wake();
        // Run needs the lock to get from poll to its loop condition, so joining with the lock held
        // would never end.
        lock.unlock();
        thread.join();
        lock.lock();
        xcb_disconnect(std::exchange(m_x, nullptr)); // else events would pile up, and reach the next watch
        m_isEnding = false;
        m_changed.notify_all();
    }

private:
    struct Entry
    {
        uint32_t window;
        std::shared_ptr<std::function<void(Change)>> call;
    };

    using Clock = std::chrono::steady_clock;

    // The counter stays readable until it is read, so a wake-up just before poll isn't lost.
    void Wake() { eventfd_write(m_wake, 1); }

    void Run()
    {
        std::unique_lock lock(m_mutex);
        while (m_thread.get_id() == std::this_thread::get_id()) {
            // The queue has to be emptied before sleeping, since poll sees the socket and not what
            // xcb has already read.
            while (const auto event = Own(xcb_poll_for_event(m_x)))
                Handle(lock, *event);
            const int pause = TellAgain(lock);
            pollfd files[]{{xcb_get_file_descriptor(m_x), POLLIN, 0}, {m_wake, POLLIN, 0}};
            if (xcb_connection_has_error(m_x))
                files[0].fd = -1; // the server is gone, nothing will change any more
            lock.unlock();
            poll(files, std::size(files), pause);
            eventfd_t count = 0;
            if (files[1].revents)
                eventfd_read(m_wake, &count);
            lock.lock();
        }
    }

    void Handle(std::unique_lock<std::mutex>& lock, const xcb_generic_event_t& event)
    {
        // The highest bit marks events that another client has sent; without it they are treated
        // like the server's own.
        switch (event.response_type & 0x7F) {
        case XCB_CONFIGURE_NOTIFY:
            // The server reports a mere move in this way too, so Resized doesn't prove a new size.
            return TellOften(lock, reinterpret_cast<const xcb_configure_notify_event_t&>(event).window,
                             Change::Resized);
        case XCB_EXPOSE:
            return TellOften(lock, reinterpret_cast<const xcb_expose_event_t&>(event).window,
                             Change::Exposed);
        case XCB_DESTROY_NOTIFY:
            return Tell(lock, reinterpret_cast<const xcb_destroy_notify_event_t&>(event).window,
                        Change::Destroyed);
        }
    }

    // The application gets the same event, and nobody knows when it will have painted.
    void TellOften(std::unique_lock<std::mutex>& lock, uint32_t window, Change change)
    {
        using namespace std::chrono_literals;
        Tell(lock, window, change);
        // A new change starts the series afresh. While a window is dragged larger, its reminders
        // are replaced instead of piling up.
        std::erase_if(m_later, [&](const auto& each) { return each.second == window; });
        // Gives four reminders, after 50, 200, 800 and 3200 ms; the next would be 12800 and is
        // beyond the limit.
        for (std::chrono::milliseconds pause = 50ms; pause < 4s; pause *= 4)
            m_later.emplace(Clock::now() + pause, window);
    }

    // Answers the ms until the next time, -1: there is none.
    int TellAgain(std::unique_lock<std::mutex>& lock)
    {
        while (!m_later.empty() && m_later.begin()->first <= Clock::now()) {
            // Taken out before the call, so that each reminder is told once. The map is sorted by
            // time, so the first is the earliest.
            const uint32_t window = m_later.extract(m_later.begin()).mapped();
            Tell(lock, window, Change::Settled);
        }
        if (m_later.empty())
            return -1;
        // Time passes between the loop's test and this line, so the difference can be negative,
        // and poll would take -1 as no limit.
        const auto pause = std::max(m_later.begin()->first - Clock::now(), Clock::duration::zero());
        // Rounded up: 0.4 ms cut to 0 would make the thread spin until the time has come.
        return int(std::chrono::ceil<std::chrono::milliseconds>(pause).count());
    }

    void Tell(std::unique_lock<std::mutex>& lock, uint32_t window, Change change)
    {
        // The ids are collected first because the lock is released during each call and the map
        // may change then. Each is looked up again, and those removed meanwhile are skipped.
        std::vector<uint64_t> ids;
        for (const auto& [id, entry] : m_entries) {
            if (entry.window == window)
                ids.push_back(id);
        }
        for (uint64_t id : ids) {
            const auto entry = m_entries.find(id);
            if (entry == m_entries.end())
                continue;
            // A copy of the pointer keeps the function alive even if it removes its own watch.
            const auto call = entry->second.call;
            m_running = id;
            // Without the lock, the callback may add or remove watches itself. m_running tells a
            // Remove in another thread that it has to wait.
            lock.unlock();
            Guarded([&] { (*call)(change); });
            lock.lock();
            m_running = 0;
            m_changed.notify_all();
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<uint64_t, Entry> m_entries;
    std::multimap<Clock::time_point, uint32_t> m_later; // windows that have changed
    // m_running holds the id of the call in progress, 0 between calls.
    uint64_t m_last = 0, m_running = 0;
    bool m_isEnding = false;
    xcb_connection_t* m_x = nullptr;
    const int m_wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::thread m_thread;
};

Desktop::Watch::~Watch()
{
    if (m_id != 0)
        Watcher::Get().Remove(m_id);
}

// The source is left with 0, so its destructor doesn't end the watch that has moved on.
Desktop::Watch::Watch(Watch&& other) noexcept : m_id(std::exchange(other.m_id, 0)) {}

Desktop::Watch& Desktop::Watch::operator=(Watch&& other) noexcept
{
    // The former watch goes to the other object and ends when that one is destroyed, not at the
    // assignment.
    std::swap(m_id, other.m_id);
    return *this;
}

Desktop::Watch Desktop::OnChange(uint32_t window, std::function<void(Change)> call)
{
    Watch watch;
    if (window != 0)
        watch.m_id = Watcher::Get().Add(window, std::move(call));
    return watch;
}

// ---- drawing

namespace {

// The part of a picture at this place that the drawable has room for, as the drawable counts.
std::optional<xcb_rectangle_t> Visible(Size size, Point at, const xcb_get_geometry_reply_t& drawable)
{
    // Counted in 64 bits, so that position plus size can't overflow. A picture of 100 x 50 at -30,
    // 10 on a drawable of 60 x 40 leaves 60 x 30 at 0, 10.
    const int64_t left = std::max(at.x, 0), top = std::max(at.y, 0);
    const int64_t right = std::min<int64_t>(int64_t{at.x} + size.width, drawable.width);
    const int64_t bottom = std::min<int64_t>(int64_t{at.y} + size.height, drawable.height);
    if (left >= right || top >= bottom)
        return std::nullopt;
    return xcb_rectangle_t{int16_t(left), int16_t(top), uint16_t(right - left), uint16_t(bottom - top)};
}

void PutInBands(xcb_connection_t* x, uint32_t drawable, uint32_t context, uint8_t depth,
                const xcb_rectangle_t& area, const uint8_t* lines, size_t pitch)
{
    constexpr size_t roomForHeader = 64;
    // The server gives its limit in units of 4 bytes. With 65535 units and a pitch of 7680 bytes,
    // 34 lines fit into a request.
    const size_t most = size_t{xcb_get_maximum_request_length(x)} * 4 - roomForHeader;
    const size_t band = std::max<size_t>(most / pitch, 1);
    for (size_t first = 0; first < area.height; first += band) {
        const size_t count = std::min(band, area.height - first);
        xcb_put_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, context, area.width, count, area.x,
                      area.y + first, 0, depth, pitch * count, lines + first * pitch);
    }
}

}

// The segment is marked for removal as soon as both sides have it: nothing stays behind.
struct Painter::Memory
{
    ~Memory() { Release(); }

    bool Reserve(xcb_connection_t* connection, size_t size)
    {
        // A larger segment is reused for smaller pictures. After a reconnect it can't be, because
        // its number means nothing on the new connection.
        if (size <= m_size && connection == m_x)
            return true;
        Release();
        if (!HasExtension(connection, xcb_shm_id))
            return false;
        const int id = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
        if (id < 0)
            return false;
        void* address = shmat(id, nullptr, 0);
        const uint32_t segment = xcb_generate_id(connection);
        // Fails when the server can't reach this machine's memory. The check waits, so by the
        // removal mark below the server has either attached or refused.
        const auto failed =
            Own(xcb_request_check(connection, xcb_shm_attach_checked(connection, segment, id, false)));
        shmctl(id, IPC_RMID, nullptr);
        if (address == reinterpret_cast<void*>(-1))
            return false;
        if (failed) {
            shmdt(address);
            return false;
        }
        // Set only after success, so a failed attempt leaves the object empty and Release has
        // nothing to do.
        m_x = connection;
        m_segment = segment;
        m_address = address;
        m_size = size;
        return true;
    }

    void Release()
    {
        if (!m_address)
            return;
        // The connection may be a former one; those aren't freed, so the pointer is still valid.
        xcb_shm_detach(m_x, m_segment);
        xcb_flush(m_x);
        shmdt(m_address);
        m_address = nullptr;
        m_size = 0;
    }

    uint8_t* Bytes() const { return static_cast<uint8_t*>(m_address); }
    uint32_t Segment() const { return m_segment; }

    bool isRefused = false; // the server runs on another machine

private:
    xcb_connection_t* m_x = nullptr;
    uint32_t m_segment = 0;
    void* m_address = nullptr;
    size_t m_size = 0;
};

Painter::Painter() : m_memory(std::make_unique<Memory>()) {}
// Stands here because Memory is a complete type only in this file.
Painter::~Painter() = default;

void Painter::Draw(uint32_t drawable, const uint32_t* pixels, Size size, Point at)
{
    const Desktop::Connection* desktop = drawable != 0 ? Desktop::Get()->Connected() : nullptr;
    if (!desktop)
        return;
    const Desktop::Connection& connection = *desktop;
    xcb_connection_t* x = connection.x;
    const auto geometry = connection.Geometry(drawable);
    const std::optional<xcb_rectangle_t> area = geometry ? Visible(size, at, *geometry) : std::nullopt;
    const std::optional<ScreenFormat> format = area ? connection.Format(geometry->depth) : std::nullopt;
    if (!format)
        return;
    const size_t pitch = format->Pitch(area->width);
    // Once refused, shared memory isn't tried again by this Painter, which saves a failing request
    // for each image.
    m_memory->isRefused = m_memory->isRefused || !m_memory->Reserve(x, pitch * area->height);
    std::vector<uint8_t> unshared(m_memory->isRefused ? pitch * area->height : 0);
    uint8_t* lines = m_memory->isRefused ? unshared.data() : m_memory->Bytes();
    // Skips what was cut off: for a picture at x = -30 the area starts at 0, so each line begins
    // 30 pixels in.
    const uint32_t* first = pixels + size_t(area->y - at.y) * size.width + (area->x - at.x);
    // The source moves on by the picture's full width, the target by the pitch of the visible
    // part.
    for (size_t y = 0; y < area->height; ++y)
        format->PackLine(first + y * size.width, area->width, lines + y * pitch);

    const uint32_t context = xcb_generate_id(x);
    xcb_create_gc(x, context, drawable, 0, nullptr);
    if (m_memory->isRefused)
        PutInBands(x, drawable, context, geometry->depth, *area, unshared.data(), pitch);
    else
        xcb_shm_put_image(x, drawable, context, area->width, area->height, 0, 0, area->width, area->height,
                          area->x, area->y, geometry->depth, XCB_IMAGE_FORMAT_Z_PIXMAP, false,
                          m_memory->Segment(), 0);
    // The question about the input focus that follows matters only for its reply, which comes once
    // the server has handled the requests before it.
    xcb_free_gc(x, context);
    // Afterwards the memory is free for the next image, and the application can draw over this one.
    Own(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
    connection.Flush();
}

std::vector<uint32_t> Painter::Grab(uint32_t drawable, Rect area)
{
    const Desktop::Connection* desktop = drawable != 0 ? Desktop::Get()->Connected() : nullptr;
    const auto geometry = desktop ? desktop->Geometry(drawable) : nullptr;
    const std::optional<ScreenFormat> format = geometry ? desktop->Format(geometry->depth) : std::nullopt;
    if (!format || area.width == 0 || area.height == 0)
        return {};
    const size_t pitch = format->Pitch(area.width);
    // Draw uses the same segment, so one Painter can't draw and grab at the same time in two
    // threads.
    m_memory->isRefused = m_memory->isRefused || !m_memory->Reserve(desktop->x, pitch * area.height);
    if (m_memory->isRefused)
        return Desktop::Get()->Grab(drawable, area);
    const auto request = xcb_shm_get_image(desktop->x, drawable, area.x, area.y, area.width, area.height,
                                           UINT32_MAX, XCB_IMAGE_FORMAT_Z_PIXMAP, m_memory->Segment(), 0);
    // The reply comes after the server has filled the segment; reading earlier would give old
    // pixels.
    if (!Own(xcb_shm_get_image_reply(desktop->x, request, nullptr)))
        return {};
    std::vector<uint32_t> pixels(size_t{area.width} * area.height);
    for (size_t y = 0; y < area.height; ++y)
        format->UnpackLine(m_memory->Bytes() + y * pitch, area.width, &pixels[y * area.width]);
    return pixels;
}

}
