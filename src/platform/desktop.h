#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>
namespace platform {
struct Size
{
    uint32_t width, height;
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
struct Monitor
{
    Rect area;
};
enum class Change
{
    Resized,
    Exposed,
    Destroyed
};
struct Watch;
struct Desktop
{
    static Desktop* Get();
    int BitsPerPixel();
    std::vector<Monitor> Monitors();
    bool IsWindow(uint32_t window);
    std::optional<Size> SizeOf(uint32_t drawable);
    uint32_t Parent(uint32_t window);
    Point OnScreen(uint32_t window);
    void Post(uint32_t window, uint32_t message, uint32_t w, uint32_t l);
    uint32_t CreatePixmap(Size size);
    void FreePixmap(uint32_t pixmap);
    std::vector<uint32_t> Grab(uint32_t drawable, Rect area);
    Watch OnChange(uint32_t window, std::function<void(Change)> call);
};
struct Painter
{
    void Draw(uint32_t drawable, const uint32_t* xrgb, Size size, Point at);
};
}
