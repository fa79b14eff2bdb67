#include "display/display.h"

#include "base/errors.h"
#include "device/memory/images.h"
#include "display/direct_renderer.h"
#include "display/surfaces.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <utility>

using platform::Desktop;
using platform::Size;

namespace {

constexpr uint32_t kAnySize = 0xF;
constexpr uint32_t kToTargetRect = 0x4000; // a drawable, limited to the memory's target rectangle
constexpr uint32_t kToDrawable = kToTargetRect | VY_RENDER_TO_DRAWABLE;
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

bool HasAlignedLines(const ImageMemoryDescriptor& image, uint32_t planes)
{
    constexpr uint32_t greyPlanes = VY_RENDER_PLANE_1 | VY_RENDER_PLANE_2 | VY_RENDER_PLANE_3;
    const bool isGreyPlane = image.pixelFormat == kPlanarFormat && (planes & greyPlanes);
    const bool isHalved = SurplusBits(image.pixelFormat) > 0; // its channels are shown as bytes
    const uint32_t bytes = isGreyPlane ? 1 : image.BytesPerPixel() / (isHalved ? 2 : 1);
    return image.width * bytes % 4 == 0;
}

}

CDisplay::CDisplay(CMemory& memory, CDisplayManager& displays) : m_memory(memory), m_displays(displays) {}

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
            return Check(m_displays.ShowSurface());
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
    std::optional<Size> area = Desktop::Get()->SizeOf(target);
    if (!area)
        return kSuccess;
    if (m_mode & kToTargetRect) {
        const DisplayRect rect = memory.GetDisplayTarget();
        if (rect.width > 0 && rect.height > 0)
            area = {uint32_t(rect.width), uint32_t(rect.height)};
    }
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
        return m_displays.CopyToSurface(memory);
    std::lock_guard lock(m_mutex);
    return Guarded([&] { Check(DrawOverlay(memory)); });
}

// The application's own drawing stays: only pixels of the key colour, or of the last image, are replaced.
int CDisplay::DrawOverlay(const CMemoryElement& memory)
{
    const uint32_t window = memory.GetWindow();
    const std::optional<Size> area = Desktop::Get()->SizeOf(window);
    if (!area)
        return kSuccess;
    const Placement placement = Place(SizeOf(memory), *area, m_mode & (VY_RENDER_FIT | VY_RENDER_HALF));
    if (int code = MakePicture(memory.GetPicture(), placement, 0, m_picture))
        return code;
    const uint32_t key = KeyPixelOf(memory);
    if (window != m_overlayWindow || key != m_paintedKey || m_picture.size != m_overlay.size)
        PaintBackground(memory, m_picture.size);

    const Size size = m_picture.size;
    std::vector<uint32_t> seen = m_painter.Grab(window, {0, 0, size.width, size.height});
    const auto looksLike = [kept = Desktop::Get()->KeptBits()](uint32_t a, uint32_t b) {
        return ((a ^ b) & kept) == 0;
    };
    for (size_t i = 0; i < seen.size(); ++i) {
        if (looksLike(seen[i], key) || looksLike(seen[i], m_overlay.pixels[i]))
            seen[i] = m_picture.pixels[i];
    }
    const bool isPartlyOffScreen = seen.empty();
    m_painter.Draw(window, isPartlyOffScreen ? m_picture.pixels.data() : seen.data(), size, {0, 0});
    std::swap(m_overlay, m_picture);
    return kSuccess;
}

void CDisplay::PaintBackground(const CMemoryElement& memory, Size size)
{
    m_overlayWindow = memory.GetWindow();
    m_paintedKey = KeyPixelOf(memory);
    if (size != m_overlay.size) // not each time it is exposed: the application may have drawn by then
        Desktop::Get()->Clear(m_overlayWindow);
    m_overlay.Fill(size, m_paintedKey);
    m_painter.Draw(m_overlayWindow, m_overlay.pixels.data(), size, {0, 0});
}

int CDisplay::HookDisplayWindow(uint32_t window, int32_t memoryId, bool on, uint32_t memoryType)
{
    if (memoryType != kOverlaySurface)
        return kSuccess;
    Desktop::Watch watch;
    if (on) {
        watch = Desktop::Get()->OnChange(window, [this, memoryId](platform::Change change) {
            std::lock_guard lock(m_mutex);
            m_overlayWindow = 0; // its background has to be painted anew
            const std::shared_ptr<CMemoryElement> memory = m_memory.GetElement(uint32_t(memoryId));
            if (memory && change != platform::Change::Destroyed)
                Guarded([&] { Check(DrawOverlay(*memory)); });
        });
    }
    {
        std::lock_guard lock(m_mutex);
        m_overlayWindow = 0;
        m_overlay = {};
        std::swap(m_watch, watch);
    }
    return kSuccess; // the old watch ends here, without the lock that its call may wait for
}
