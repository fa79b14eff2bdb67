#include "display/display.h"

#include "base/errors.h"
#include "display/direct_renderer.h"
#include "display/surfaces.h"
#include "pictures/image_memory.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <utility>

using platform::Desktop;
using platform::Rect;
using platform::Size;

namespace {

constexpr uint32_t kBlack = 0;
constexpr uint32_t kAnySize = 0xF;
constexpr uint32_t kToDrawable = 0x4000 | VY_RENDER_TO_DRAWABLE; // either
constexpr uint32_t kTurned = VY_RENDER_ROTATE_90 | VY_RENDER_ROTATE_180 | VY_RENDER_ROTATE_270;
constexpr uint32_t kQuarterTurned = VY_RENDER_ROTATE_90 | VY_RENDER_ROTATE_270;

uint32_t Turn(uint32_t mode)
{
    return mode & VY_RENDER_ROTATE_90    ? 90
           : mode & VY_RENDER_ROTATE_180 ? 180
           : mode & VY_RENDER_ROTATE_270 ? 270
                                         : 0;
}

// From its first pixel on, as much of the image as the area has room for; or all of it, stretched.
Placement Place(Size image, Size area, uint32_t mode)
{
    if (mode & kQuarterTurned)
        std::swap(area.width, area.height);
    Placement placement{.turn = Turn(mode), .upsideDown = (mode & VY_RENDER_UPSIDE_DOWN) != 0};
    if (mode & VY_RENDER_FIT) {
        placement.target = area;
        placement.source = {0, 0, image.width, image.height};
        return placement;
    }
    const uint32_t step = mode & VY_RENDER_HALF ? 2 : 1;
    placement.target = {std::min(image.width / step, area.width), std::min(image.height / step, area.height)};
    placement.source = {0, 0, placement.target.width * step, placement.target.height * step};
    return placement;
}

// The area begins at the position and ends with the window; of what lies before the window, nothing is made.
Placement PlaceAt(platform::Point position, Size image, Size window, uint32_t mode)
{
    const auto positive = [](int64_t value) { return uint32_t(std::max<int64_t>(value, 0)); };
    const Size area{positive(int64_t{window.width} - position.x),
                    positive(int64_t{window.height} - position.y)};
    Placement placement = Place(image, area, mode);
    placement.hidden = {positive(-int64_t{position.x}), positive(-int64_t{position.y})};
    return placement;
}

Size SizeOf(const CMemoryElement& memory)
{
    return {uint32_t(memory.GetWidth()), uint32_t(memory.GetHeight())};
}

uint32_t KeyPixelOf(const CMemoryElement& memory)
{
    return SwapRedAndBlue(memory.GetKeyColor());
}

// The bit that no eye sees. It tells the library's pixels from those of the application.
uint32_t LowestBlue()
{
    const uint32_t kept = Desktop::Get()->KeptBits();
    return kept & -kept;
}

// The application writes in them.
void LeaveOutBlackAndWhite(WindowPicture& picture)
{
    const uint32_t kept = Desktop::Get()->KeptBits(), lowestBlue = LowestBlue();
    for (uint32_t& pixel : picture.pixels) {
        const uint32_t seen = pixel & kept;
        pixel ^= seen == 0 || seen == kept ? lowestBlue : 0;
    }
}

// Cut off, or filled up with this pixel.
void SetSize(WindowPicture& picture, Size size, uint32_t pixel)
{
    if (picture.size == size)
        return;
    WindowPicture other;
    other.Fill(size, pixel);
    DrawOver(other, picture, {0, 0}, kNoKeyColor);
    picture = std::move(other);
}

Rect OnScreen(uint32_t window, Size picture)
{
    const platform::Point origin = Desktop::Get()->OriginOf(window).value_or(platform::Point{});
    const Size screen = Desktop::Get()->ScreenSize();
    const int32_t left = std::max(-origin.x, 0), top = std::max(-origin.y, 0);
    const int64_t right = std::min<int64_t>(picture.width, int64_t{screen.width} - origin.x);
    const int64_t bottom = std::min<int64_t>(picture.height, int64_t{screen.height} - origin.y);
    return {left, top, uint32_t(std::max<int64_t>(right - left, 0)),
            uint32_t(std::max<int64_t>(bottom - top, 0))};
}

bool HasAlignedLines(const ImageMemoryDescriptor& image, uint32_t planes)
{
    constexpr uint32_t greyPlanes = VY_RENDER_PLANE_1 | VY_RENDER_PLANE_2 | VY_RENDER_PLANE_3;
    const bool isGreyPlane = image.pixelFormat == kPlanarFormat && (planes & greyPlanes);
    const bool isHalved = SurplusBits(image.pixelFormat) > 0; // its channels are shown as bytes
    const uint32_t bytes = isGreyPlane ? 1 : image.BytesPerPixel() / (isHalved ? 2 : 1);
    return image.width * bytes % 4 == 0;
}

}

CDisplay::CDisplay(CMemory& memory, CDisplayManager& surfaces) : m_memory(memory), m_surfaces(surfaces) {}

CDisplay::~CDisplay() = default;

int CDisplay::RenderImage(int32_t memoryId, uint32_t mode)
{
    std::lock_guard lock(m_mutex);
    if (!(mode & kAnySize))
        return kSuccess;
    m_mode = (mode & kToDrawable) == kToDrawable ? mode & ~kToDrawable : mode; // both kinds: neither
    const std::shared_ptr<CMemoryElement> memory = m_memory.GetElement(uint32_t(memoryId));
    if (!memory || !memory->IsDisplayable())
        return kInvalidMemoryId;
    return Guarded([&] {
        switch (memory->GetMemoryType()) {
        case kOverlaySurface:
            return Check(DrawOverlay(*memory));
        case kDisplaySurface:
            return Check(m_surfaces.ShowSurface());
        default:
            return Check(DrawBitmap(*memory));
        }
    });
}

int CDisplay::RenderInto(uint32_t target, int32_t memoryId, uint32_t mode)
{
    std::lock_guard lock(m_mutex);
    if (const std::shared_ptr<CMemoryElement> memory = m_memory.GetElement(uint32_t(memoryId))) {
        if (mode & VY_RENDER_TO_DRAWABLE)
            memory->SetTargetDrawable(target);
        else
            memory->SetDisplayWindow(target, 0);
    }
    return RenderImage(memoryId, mode);
}

int CDisplay::RenderLive(uint32_t memoryId, uint32_t window)
{
    const uint32_t mode = m_liveMode & ~kToDrawable;
    return mode & kAnySize ? RenderInto(window, int32_t(memoryId), mode) : kSuccess;
}

DirectRendererBackends& CDisplay::GetRenderer(CEventHandler& events)
{
    std::lock_guard lock(m_mutex);
    if (!m_renderer)
        m_renderer = std::make_unique<DirectRendererBackends>(events);
    return *m_renderer;
}

void CDisplay::FinishDrawing()
{
    std::lock_guard lock(m_mutex);
}

int CDisplay::DrawBitmap(const CMemoryElement& memory)
{
    const uint32_t target = m_mode & kToDrawable ? memory.GetDrawable() : memory.GetWindow();
    const std::optional<Size> area = Desktop::Get()->SizeOf(target);
    if (!area)
        return kSuccess;
    const platform::Point position = m_position;
    if ((m_mode & kTurned) && (position.x != 0 || position.y != 0 || (m_mode & VY_RENDER_UPSIDE_DOWN)))
        return kNotSupported;
    const ImageMemoryDescriptor image = memory.GetPicture();
    if (!HasAlignedLines(image, m_mode))
        return kLinesNotAligned;
    if (int code = MakePicture(image, PlaceAt(position, SizeOf(memory), *area, m_mode), m_mode, m_picture))
        return code;
    m_painter.Draw(target, m_picture.pixels.data(), m_picture.size,
                   {std::max(position.x, 0), std::max(position.y, 0)});
    return kSuccess;
}

// ---- overlay surfaces

int CDisplay::UpdateSurfaceMemory(CMemoryElement& memory)
{
    if (memory.GetMemoryType() != kOverlaySurface)
        return m_surfaces.CopyToSurface(memory);
    std::lock_guard lock(m_mutex);
    return Guarded([&] { Check(DrawOverlay(memory)); });
}

int CDisplay::DrawOverlay(const CMemoryElement& memory)
{
    const uint32_t window = memory.GetWindow();
    const std::optional<Size> area = Desktop::Get()->SizeOf(window);
    if (!area || !m_hasOverlay)
        return kSuccess;
    const Placement placement = Place(SizeOf(memory), *area, m_mode & (VY_RENDER_FIT | VY_RENDER_HALF));
    if (int code = MakePicture(memory.GetPicture(), placement, 0, m_picture))
        return code;
    LeaveOutBlackAndWhite(m_picture);
    m_overlayKey = KeyPixelOf(memory);
    if (window != m_overlayWindow && !StartOverlay(window))
        return kSuccess;
    const Size former = m_overlay.size; // where it was larger, the background comes back
    const Size size{std::min(std::max(m_picture.size.width, former.width), area->width),
                    std::min(std::max(m_picture.size.height, former.height), area->height)};
    SetSize(m_picture, size, FreePixel());
    SetSize(m_overlay, size, FreePixel());
    ReplaceOverlay();
    return kSuccess;
}

// Where the server has uncovered the window, the image shall come back, but nothing that the application
// draws there shall go. So the background differs from all that it may draw, by what no eye sees.
// False while nothing of the window is seen: then this is called again.
bool CDisplay::StartOverlay(uint32_t window)
{
    EndOverlay();
    const bool wasHidden = std::exchange(m_isHidden, !LearnBackground(window));
    if (m_isHidden)
        return false;
    m_overlayWindow = window;
    Desktop::Get()->SetBackground(window, FreePixel());
    Desktop::Get()->Clear(window, wasHidden); // the application may have drawn since its window appeared
    return true;
}

void CDisplay::EndOverlay()
{
    if (m_overlayWindow != 0)
        Desktop::Get()->SetBackground(m_overlayWindow, m_background);
    m_overlayWindow = 0;
    m_overlay = {};
}

uint32_t CDisplay::FreePixel() const
{
    return m_background.value_or(kBlack) ^ LowestBlue();
}

// The server doesn't tell it, but clears with it, where the window is seen: there, marks appear.
bool CDisplay::LearnBackground(uint32_t window)
{
    const Desktop::Hold hold;
    const Rect area = OnScreen(window, Desktop::Get()->SizeOf(window).value_or(Size{}));
    const std::vector<uint32_t> before = m_painter.Grab(window, area);
    if (before.empty())
        return false;
    std::vector<uint32_t> marks = before;
    const uint32_t mark = LowestBlue() << 8; // in green, as black images differ from the background in blue
    for (uint32_t& pixel : marks)
        pixel ^= mark;
    m_painter.Draw(window, marks.data(), {area.width, area.height}, {area.x, area.y});
    const std::vector<uint32_t> marked = m_painter.Grab(window, area);
    const auto seen = std::ranges::mismatch(marked, before).in1;
    if (seen == marked.end())
        return false;
    Desktop::Get()->Clear(window);
    const std::vector<uint32_t> cleared = m_painter.Grab(window, area);
    m_background = cleared == marked ? std::nullopt : std::optional(cleared.at(seen - marked.begin()));
    return true;
}

// What the application has drawn stays: all but the last image, the background and the key colour.
void CDisplay::ReplaceOverlay()
{
    const uint32_t kept = Desktop::Get()->KeptBits(), key = m_overlayKey, background = FreePixel();
    const Desktop::Hold hold;
    Rect area{0, 0, m_picture.size.width, m_picture.size.height};
    std::vector<uint32_t> seen = m_painter.Grab(m_overlayWindow, area);
    if (seen.empty()) {
        area = OnScreen(m_overlayWindow, m_picture.size); // there may be nothing beyond
        seen = m_painter.Grab(m_overlayWindow, area);
    }
    if (seen.empty()) // hidden, or smaller by now: then this is called again
        return;
    for (uint32_t y = 0; y < area.height; ++y) {
        uint32_t* pixels = seen.data() + size_t{y} * area.width;
        const uint32_t* image = m_picture.Line(area.y + y) + area.x;
        const uint32_t* former = m_overlay.Line(area.y + y) + area.x;
#pragma omp simd
        for (uint32_t x = 0; x < area.width; ++x) {
            const uint32_t pixel = pixels[x] & kept;
            const bool isFree =
                pixel == (former[x] & kept) || pixel == (background & kept) || pixel == (key & kept);
            pixels[x] = isFree ? image[x] : pixels[x];
        }
    }
    m_painter.Draw(m_overlayWindow, seen.data(), {area.width, area.height}, {area.x, area.y});
    std::swap(m_overlay, m_picture);
}

int CDisplay::HookDisplayWindow(uint32_t window, int32_t memoryId, bool on, uint32_t memoryType)
{
    if (memoryType != kOverlaySurface)
        return kSuccess;
    Desktop::Watch watch;
    if (on) {
        watch = Desktop::Get()->OnChange(window, [this, memoryId](platform::Change change) {
            std::lock_guard lock(m_mutex);
            const std::shared_ptr<CMemoryElement> memory = m_memory.GetElement(uint32_t(memoryId));
            if (memory && change != platform::Change::Destroyed)
                Guarded([&] { Check(DrawOverlay(*memory)); });
        });
    }
    {
        std::lock_guard lock(m_mutex);
        if (!on || window != m_overlayWindow)
            EndOverlay();
        m_hasOverlay = on; // an image may still be on its way
        m_isHidden = false;
        std::swap(m_watch, watch);
    }
    return kSuccess; // the old watch ends here, without the lock that its call may wait for
}
