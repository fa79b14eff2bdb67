#include "display/direct_renderer.h"

#include "core/event_record.h"
#include "device/errors.h"
#include "device/memory/images.h"
#include "display/presenter.h"
#include "files/image_file.h"
#include "platform/system.h"

#include <algorithm>

using platform::Desktop;
using platform::Size;

namespace {

constexpr int kNoOverlaySurface = 596;
constexpr int kNoOverlayDrawable = 601;
constexpr int kNotCapable = 603;
constexpr int kOverlayDrawnInto = 606;
constexpr int kInvalidWindow = 621;

constexpr uint32_t kNoKey = 0xFF000000; // equals no pixel

bool IsWithin(Size size, Size limit)
{
    return size.width <= limit.width && size.height <= limit.height;
}

}

// ---- start and end

DirectRendererBackends::~DirectRendererBackends()
{
    Exit();
    Desktop::Get()->FreePixmap(m_pixmap);
}

int DirectRendererBackends::Initialize(uint32_t kind, Size image, uint32_t pixelFormat, uint32_t bitsPerPixel,
                                       uint32_t window)
{
    std::lock_guard start(m_startMutex);
    if (m_thread.joinable())
        return kFailure;
    m_kind = Kind(kind);
    if (kind != Direct3d && kind != OpenGl)
        return kNotSupported;
    if (kind == OpenGl) {
        m_stealColorMode = 0;
        if (bitsPerPixel != 16 && bitsPerPixel != 24 && bitsPerPixel != 32)
            return kFailure;
    }
    if (!Desktop::Get()->IsWindow(window))
        return kind == OpenGl ? kInvalidWindow : kFailure;
    {
        std::lock_guard lock(m_mutex);
        m_window = window;
        m_isPaused = m_hasImage = m_isNew = false;
        m_pixelFormat = pixelFormat;
        m_bitsPerPixel = bitsPerPixel;
        m_imageSize = m_canvasSize = image;
        MakeOverlay(image);
    }
    return Start();
}

int DirectRendererBackends::Start()
{
    std::promise<int> opened;
    std::future<int> result = opened.get_future();
    m_isRunning = true;
    m_thread = std::thread([this, opened = std::move(opened)]() mutable { Run(std::move(opened)); });
    const int code = result.get();
    if (code != kSuccess)
        Exit();
    return code;
}

int DirectRendererBackends::Exit()
{
    std::lock_guard start(m_startMutex);
    if (!m_thread.joinable())
        return m_kind == Direct3d ? kFailure : kSuccess;
    m_isRunning = false;
    m_thread.join();
    m_thread = {};
    return kSuccess;
}

int DirectRendererBackends::SetWindow(uint32_t window)
{
    std::lock_guard start(m_startMutex);
    const bool isRunning = m_thread.joinable();
    if (m_kind == OpenGl) {
        Exit();
        return Initialize(m_kind, m_imageSize, m_pixelFormat, m_bitsPerPixel, window);
    }
    if (isRunning && window != 0)
        Exit();
    {
        std::lock_guard lock(m_mutex);
        m_isPaused = window == 0;
        m_window = window != 0 ? window : m_window;
    }
    const int code = isRunning && window != 0 ? Start() : kSuccess;
    m_events.Signal(VY_MSG_DISPLAY);
    return code;
}

int DirectRendererBackends::CheckSupport(Size image, uint32_t window, Kind kind)
{
    if (kind == OpenGl) {
        if (m_kind == OpenGl && m_isRunning)
            return kSuccess;
        if (!Desktop::Get()->IsWindow(window))
            return kInvalidWindow;
        return MakeOpenGlPresenter()->Open(window, image) == kSuccess ? kSuccess : kNotSupported;
    }
    if (Desktop::Get()->BitsPerPixel() == 0)
        return kFailure;
    return IsWithin(image, {kLargestPicture, kLargestPicture}) ? kSuccess : kNotCapable;
}

int DirectRendererBackends::CheckFormatConversion(uint32_t source, uint32_t target)
{
    constexpr uint32_t lastRgb = 3, yuv = 12;
    if ((source > lastRgb && source != yuv) || target > lastRgb)
        return kInvalidParameter;
    return Desktop::Get()->BitsPerPixel() == 0 ? kFailure : kSuccess;
}

// ---- images

int DirectRendererBackends::RenderImage(const CMemoryElement& memory)
{
    std::lock_guard lock(m_mutex);
    if (!m_isRunning)
        return kFailure;
    if (m_kind == Direct3d && m_isNew)
        return kSuccess; // the last one comes first
    ImageMemoryDescriptor image = memory.GetDescriptor();
    if (!IsWithin(m_imageSize, {uint32_t(image.width), uint32_t(image.height)}))
        return kInvalidParameter;
    if (image.BytesPerPixel() == (m_bitsPerPixel + 7) / 8) {
        image.bitsPerPixel = int32_t(m_bitsPerPixel);
        image.pixelFormat = m_pixelFormat;
    }
    const int code = MakePicture(image, Placement::Whole(m_imageSize), 0, m_image);
    m_hasImage = m_isNew = m_changed = code == kSuccess;
    return code;
}

void DirectRendererBackends::Run(std::promise<int> opened)
{
    const std::unique_ptr<Presenter> presenter =
        m_kind == OpenGl ? MakeOpenGlPresenter() : MakeSoftwarePresenter();
    const int code = presenter->Open(m_window, m_imageSize);
    opened.set_value(code);
    if (code != kSuccess)
        return;
    while (m_isRunning)
        platform::SleepMs(Cycle(*presenter));
}

// Shows the picture, also when it is the same: the window may have been covered. Answers the pause after it.
uint32_t DirectRendererBackends::Cycle(Presenter& presenter)
{
    std::unique_lock lock(m_mutex);
    const uint32_t window = m_window;
    lock.unlock();
    const std::optional<Size> area = Desktop::Get()->SizeOf(window);
    lock.lock();

    const bool isShown = area && m_hasImage && !m_isPaused;
    const bool stretched =
        m_scaling == Scaling::FitToWindow || (m_kind == OpenGl && m_scaling == Scaling::Canvas);
    const bool vsync = m_vsync;
    if (area)
        FollowWindow(*area);
    if (isShown && m_changed)
        Compose();
    m_isNew = false;
    lock.unlock();

    if (isShown)
        presenter.Show(m_shown, stretched, vsync);
    if (m_kind == Direct3d)
        return 20;
    return (isShown ? 11 : 35) + (vsync ? 0 : 35);
}

// A canvas is as large as the window, and so becomes its overlay.
void DirectRendererBackends::FollowWindow(Size window)
{
    if (m_kind != Direct3d || IsDrawnInto())
        return;
    const Size canvas = m_scaling == Scaling::Canvas ? window : m_imageSize;
    if (canvas == m_canvasSize)
        return;
    m_canvasSize = canvas;
    MakeOverlay(MaxOverlaySize());
    m_events.Signal(VY_MSG_DISPLAY);
}

void DirectRendererBackends::Compose()
{
    m_changed = false;
    if (m_canvasSize == m_imageSize)
        m_shown = m_image;
    else
        Stretch(m_image, m_canvasSize, m_shown);
    if (!m_overlayVisible)
        return;
    if (m_kind == OpenGl)
        return DrawOver(m_shown, m_overlay, m_overlayPosition, KeyPixel(), m_overlayAdds);
    // This kind covers one more column and line.
    Picture stretched;
    Stretch(m_overlay, {m_overlay.size.width + 1, m_overlay.size.height + 1}, stretched);
    DrawOver(m_shown, stretched, m_overlayPosition, KeyPixel(), m_overlayAdds);
}

int DirectRendererBackends::SetScaling(Scaling scaling)
{
    std::lock_guard lock(m_mutex);
    if (IsDrawnInto())
        return kOverlayDrawnInto;
    m_scaling = scaling;
    m_changed = true;
    if (m_kind == OpenGl)
        m_hasImage = false; // the next image shows it
    return kSuccess;
}

int DirectRendererBackends::SetVsync(bool on)
{
    std::lock_guard lock(m_mutex);
    m_vsync = on;
    return kSuccess;
}

// ---- the overlay

int DirectRendererBackends::GetOverlayDC(uint32_t* drawable)
{
    std::lock_guard lock(m_mutex);
    if (m_pixmap == 0) {
        m_pixmap = Desktop::Get()->CreatePixmap(m_overlay.size);
        if (m_pixmap == 0)
            return kNoOverlayDrawable;
        m_pixmapSize = m_overlay.size;
        m_painter.Draw(m_pixmap, m_overlay.pixels.data(), m_overlay.size, {0, 0});
    }
    *drawable = m_pixmap;
    return kSuccess;
}

int DirectRendererBackends::ReleaseOverlayDC()
{
    std::lock_guard lock(m_mutex);
    TakeDrawing();
    Desktop::Get()->FreePixmap(m_pixmap);
    m_pixmap = 0;
    return kSuccess;
}

int DirectRendererBackends::GetOverlayMemory(void** address)
{
    if (m_kind != OpenGl)
        return kNotSupported;
    std::lock_guard lock(m_mutex);
    if (m_overlayMemory.empty()) {
        m_overlayMemory.resize(m_overlay.pixels.size());
        const uint32_t height = m_overlay.size.height, width = m_overlay.size.width;
        for (uint32_t y = 0; y < height; ++y)
            std::copy_n(m_overlay.Line(y), width, m_overlayMemory.data() + size_t{height - 1 - y} * width);
    }
    *address = m_overlayMemory.data();
    return kSuccess;
}

int DirectRendererBackends::RefreshOverlay()
{
    if (m_kind != OpenGl)
        return kNotSupported;
    std::lock_guard lock(m_mutex);
    TakeDrawing();
    return kSuccess;
}

void DirectRendererBackends::TakeDrawing()
{
    m_changed = true;
    const uint32_t height = m_overlay.size.height, width = m_overlay.size.width;
    if (m_pixmap != 0) {
        const platform::Rect all{0, 0, m_pixmapSize.width, m_pixmapSize.height};
        const Picture drawn{m_pixmapSize, Desktop::Get()->Grab(m_pixmap, all)};
        if (!drawn.pixels.empty())
            DrawOver(m_overlay, drawn, {0, 0}, kNoKey);
        for (uint32_t y = 0; y < height && !m_overlayMemory.empty(); ++y)
            std::copy_n(m_overlay.Line(y), width, m_overlayMemory.data() + size_t{height - 1 - y} * width);
    } else if (!m_overlayMemory.empty()) {
        for (uint32_t y = 0; y < height; ++y) {
            const uint32_t* line = m_overlayMemory.data() + size_t{height - 1 - y} * width;
            std::transform(line, line + width, m_overlay.Line(y),
                           [](uint32_t pixel) { return pixel & 0xFFFFFF; });
        }
    }
}

int DirectRendererBackends::LoadOverlayFromFile(const std::string& name)
{
    if (m_kind != Direct3d)
        return kNotSupported;
    std::lock_guard lock(m_mutex);
    if (m_pixmap != 0)
        return kNoOverlayDrawable;
    ImageMemoryDescriptor image;
    if (ImageFileGetDescriptor(ImageFileType::Bmp, name, &image) != kStatusSuccess)
        return kNotSupported;
    image.memoryType = kLibraryMemory;
    image.address = nullptr;
    CMemoryElement memory(image);
    if (ImageFileRead(ImageFileType::Bmp, memory, name) != kStatusSuccess)
        return kNotSupported;
    const Size size{uint32_t(image.width), uint32_t(image.height)};
    Picture picture;
    if (MakePicture(memory.GetDescriptor(), Placement::Whole(size), 0, picture) != kSuccess)
        return kNotSupported;
    DrawOver(m_overlay, picture, {0, 0}, kNoKey);
    m_changed = true;
    return kSuccess;
}

int DirectRendererBackends::ClearOverlay()
{
    std::lock_guard lock(m_mutex);
    MakeOverlay(m_overlay.size);
    return kSuccess;
}

// Empty: transparent in one kind, black in the other.
void DirectRendererBackends::MakeOverlay(Size size)
{
    m_overlay.size = size;
    m_overlay.pixels.assign(size_t{size.width} * size.height, m_kind == Direct3d ? KeyPixel() : 0);
    if (m_overlayMemory.size() == m_overlay.pixels.size())
        std::ranges::fill(m_overlayMemory, 0);
    else
        m_overlayMemory.clear();
    if (m_pixmap != 0)
        m_painter.Draw(m_pixmap, m_overlay.pixels.data(), size, {0, 0});
    m_changed = true;
}

int DirectRendererBackends::ShowOverlay(bool on)
{
    std::lock_guard lock(m_mutex);
    m_overlayVisible = on;
    m_changed = true;
    return kSuccess;
}

int DirectRendererBackends::SetOverlayAlpha(bool on)
{
    std::lock_guard lock(m_mutex);
    m_overlayAdds = on;
    m_changed = true;
    return kSuccess;
}

int DirectRendererBackends::SetKeyColor(VY_KEY_COLOR color)
{
    std::lock_guard lock(m_mutex);
    if (m_kind == Direct3d)
        color = {color.red & 0xFF, color.green & 0xFF, color.blue & 0xFF};
    m_keyColor = color;
    m_changed = true;
    return kSuccess;
}

VY_KEY_COLOR DirectRendererBackends::GetKeyColor() const
{
    std::lock_guard lock(m_mutex);
    return m_keyColor;
}

uint32_t DirectRendererBackends::KeyPixel() const
{
    const auto [red, green, blue] = m_keyColor;
    return std::max({red, green, blue}) > 0xFF ? kNoKey : red << 16 | green << 8 | blue;
}

Size DirectRendererBackends::MaxOverlaySize() const
{
    const Size size = m_kind == Direct3d ? m_canvasSize : m_imageSize;
    return {std::min(size.width, kLargestPicture), std::min(size.height, kLargestPicture)};
}

int DirectRendererBackends::GetMaxOverlaySize(Size* size) const
{
    std::lock_guard lock(m_mutex);
    *size = MaxOverlaySize();
    return m_isRunning ? kSuccess : kFailure;
}

Size DirectRendererBackends::GetOverlaySize() const
{
    std::lock_guard lock(m_mutex);
    return m_overlay.size;
}

int DirectRendererBackends::SetOverlaySize(Size size)
{
    std::lock_guard lock(m_mutex);
    const bool isFree = m_kind == Direct3d && m_scaling == Scaling::Canvas;
    if (!IsWithin(size, isFree ? Size{kLargestPicture, kLargestPicture} : m_imageSize))
        return kInvalidParameter;
    if (size.width == 0 || size.height == 0)
        return kNoOverlaySurface;
    MakeOverlay(size);
    return kSuccess;
}

int DirectRendererBackends::SetOverlayPosition(uint32_t x, uint32_t y)
{
    std::lock_guard lock(m_mutex);
    const bool isFree = m_kind == Direct3d && m_scaling == Scaling::Canvas;
    if (!IsWithin({x, y}, isFree ? Size{kLargestPicture, kLargestPicture} : m_imageSize))
        return kInvalidParameter;
    m_overlayPosition = {int32_t(x), int32_t(y)};
    m_changed = true;
    return kSuccess;
}
