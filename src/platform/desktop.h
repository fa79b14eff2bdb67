// The X server: windows, drawing and messages. Every call is harmless without a display and on a dead window.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct Size
{
    uint32_t width, height;
    bool operator==(const Size&) const = default;
};

struct Point
{
    int32_t x, y;
};

struct Rect
{
    int32_t x, y;
    uint32_t width, height;
};

constexpr uint32_t kColorBits = 0xFFFFFF; // of a pixel

struct Monitor
{
    std::string name; // "HDMI-1"
    Rect area;        // of the screen
    int bitsPerPixel;
};

enum class Change
{
    Resized, // or moved
    Exposed,
    Settled, // some times in the seconds after these: the application may have painted since
    Destroyed
};

// Windows and pixmaps are X11 ids, 0 none; pixels are 0x00RRGGBB.
class Desktop
{
    struct Connection;

public:
    static Desktop* Get(); // never null

    int BitsPerPixel() const; // of the screen; 0 without a display
    // Whether two pixels look alike is told by these bits: a screen of 15 or 16 bits drops the others.
    uint32_t KeptBits() const;
    Size ScreenSize() const;
    std::string Vendor() const;            // of the server
    std::vector<Monitor> Monitors() const; // none when the server doesn't tell them

    bool IsWindow(uint32_t window) const;
    std::optional<Point> OriginOf(uint32_t window) const; // on the screen
    void Clear(uint32_t window, bool expose = false); // with its background; expose: asks all to draw anew
    // The server shows it where the window was uncovered.
    void SetBackground(uint32_t window, std::optional<uint32_t> pixel); // none: what was there stays
    std::optional<Size> SizeOf(uint32_t drawable) const;

    // A ClientMessage of type "VYRA_MESSAGE" with these three words, for whoever created the window.
    void Post(uint32_t window, uint32_t message, uint32_t first, uint32_t second);

    uint32_t CreatePixmap(Size size);
    void FreePixmap(uint32_t pixmap);
    std::vector<uint32_t> Grab(uint32_t drawable, Rect area) const; // empty when any part can't be read

    // Until it goes, the server serves nobody but this library's drawing: what was read is still so when it
    // is written. Wait for nothing else meanwhile. Not under a debugger: a breakpoint would stop the desktop,
    // and the debugger with it.
    class Hold
    {
    public:
        Hold();
        ~Hold();
        Hold(const Hold&) = delete;

    private:
        const std::lock_guard<std::mutex> m_lock; // the server would let go for the first of two
        const Connection* const m_connection;
    };

    // Calls the function, on a thread of its own, until the watch goes.
    class Watch
    {
    public:
        Watch() = default;
        ~Watch();
        Watch(Watch&& other) noexcept;
        Watch& operator=(Watch&& other) noexcept;

    private:
        friend class Desktop;
        uint64_t m_id = 0;
    };
    Watch OnChange(uint32_t window, std::function<void(Change)> call);

private:
    friend class Painter;
    class Watcher;

    Desktop() = default;
    ~Desktop() = delete;

    const Connection* Connected() const; // null without a display

    mutable std::atomic<const Connection*> m_connection = nullptr;
    mutable std::mutex m_connecting;
    std::mutex m_holding;
};

// Draws images of one size after the other, and reads them back; keeps the memory that it shares with the X
// server.
class Painter
{
public:
    Painter();
    ~Painter();
    Painter(const Painter&) = delete;

    // What falls outside the drawable is cut off.
    void Draw(uint32_t drawable, const uint32_t* pixels, Size size, Point at);
    std::vector<uint32_t> Grab(uint32_t drawable, Rect area); // as Desktop::Grab, but faster

private:
    struct Memory;
    std::unique_ptr<Memory> m_memory;
};

}
