/*
 * Shows images with an overlay in a window, from a drawing thread of its own. RenderImage converts
 * an image into m_image; the thread's Cycle composes it with the overlay into m_shown when
 * m_changed says so, and gives that to the presenter. m_mutex guards pictures and settings,
 * m_startMutex the start and end of the thread; where both are needed, m_startMutex comes first.
 * Methods that alter what is seen set m_changed and leave the drawing to the thread.
 */
#include "display/direct_renderer.h"

#include "base/errors.h"
#include "display/presenter.h"
#include "link/event_record.h"
#include "pictures/image_file.h"
#include "pictures/image_memory.h"
#include "platform/system.h"

#include <algorithm>

using platform::Desktop;
using platform::Size;

namespace {

// Also bounds overlay positions, so that their conversion to signed numbers keeps the value.
constexpr Size kLargestPicture{16384, 16384};

// Pauses of the thread, in ms
constexpr uint32_t kDirect3dPause = 20;
constexpr uint32_t kOpenGlPause = 11, kOpenGlIdlePause = 35, kPauseInPlaceOfVsync = 35;

bool IsEmpty(Size size)
{
    return size.width == 0 || size.height == 0;
}

// Equal sizes count as within, and both directions must fit: 640 by 480 lies within itself, 641 by
// 10 does not.
bool IsWithin(Size size, Size limit)
{
    return size.width <= limit.width && size.height <= limit.height;
}

}

// ---- start and end

DirectRendererBackends::~DirectRendererBackends()
{
    Exit();
}

int DirectRendererBackends::Initialize(uint32_t kind, Size image, uint32_t pixelFormat, uint32_t bitsPerPixel,
                                       uint32_t window)
{
    std::lock_guard start(m_startMutex);
    // A running renderer is not replaced; Exit must come first.
    if (m_thread.IsRunning())
        return kFailure;
    m_kind = Kind(kind);
    if (kind != Direct3d && kind != OpenGl)
        return kNotSupported;
    if (kind == OpenGl) {
        m_stealColorMode = 0;
        if (bitsPerPixel != 16 && bitsPerPixel != 24 && bitsPerPixel != 32)
            return kFailure;
    }
    if (IsEmpty(image) || !IsWithin(image, kLargestPicture))
        return kind == OpenGl ? kCannotCreateTexture : kCannotCreateSurface;
    {
        // Everything the thread reads is set before Start. m_hasImage is cleared, so that an image
        // of an earlier start isn't shown with the new size. m_canvasSize begins as the image
        // size, and FollowWindow compares with it to find out whether the overlay must be made
        // anew.
        std::lock_guard lock(m_mutex);
        m_window = window;
        m_isPaused = m_hasImage = false;
        m_vsync = m_vsync || kind == OpenGl;
        m_pixelFormat = pixelFormat;
        m_bitsPerPixel = bitsPerPixel;
        m_imageSize = m_canvasSize = image;
        if (kind == Direct3d)
            m_overlay.EndDrawable();
        MakeOverlay(image);
        // Here, as the thread announces it, and whoever answers that by a new start would never end.
        FollowWindow(Desktop::Get()->SizeOf(window).value_or(image));
    }
    if (!Desktop::Get()->IsWindow(window)) // SetWindow can make up for it
        return kind == OpenGl ? kInvalidWindow : kFailure;
    return Start();
}

int DirectRendererBackends::Start()
{
    // Shared with the thread, which may still be inside set_value when get has returned here and
    // this method ends.
    const auto opened = std::make_shared<std::promise<int>>();
    if (!m_thread.Start([this, opened] { Run(*opened); }))
        return kFailure;
    // Blocks until the presenter has opened or failed, so the caller learns the result of the
    // thread's first step. Run must therefore set the value on every path.
    const int code = opened->get_future().get();
    // Exit locks m_startMutex, which Initialize and SetWindow already hold on this thread; the
    // mutex has to allow that.
    if (code != kSuccess)
        Exit();
    return code;
}

int DirectRendererBackends::Exit()
{
    std::lock_guard start(m_startMutex);
    // Ending what doesn't run is a failure for one kind and a success for the other.
    if (!m_thread.IsRunning())
        return m_kind == Direct3d ? kFailure : kSuccess;
    m_thread.End();
    return kSuccess;
}

int DirectRendererBackends::SetWindow(uint32_t window)
{
    std::unique_lock start(m_startMutex);
    Exit();
    // OpenGL begins anew with the stored sizes and formats, which drops the image and clears the
    // overlay. The other kind keeps both and just restarts its thread.
    if (m_kind == OpenGl)
        return Initialize(m_kind, m_imageSize, m_pixelFormat, m_bitsPerPixel, window);
    const bool isThere = Desktop::Get()->IsWindow(window);
    {
        std::lock_guard lock(m_mutex);
        // Without a valid new window the old one is kept and showing is paused. The thread starts
        // nevertheless; the result is kFailure, except for window 0, which returns the code of the
        // start.
        m_window = isThere ? window : m_window;
        m_isPaused = !isThere;
        m_changed = true;
    }
    const int code = Start();
    // Opened before the signal, so that whoever is woken by it can start or end the renderer.
    start.unlock();
    m_events.Signal(VY_MSG_DISPLAY);
    return isThere || window == 0 ? code : kFailure;
}

int DirectRendererBackends::CheckSupport(Size image, uint32_t window, Kind kind)
{
    if (kind == OpenGl) {
        // A running OpenGL renderer is proof enough, so no trial is made.
        if (m_kind == OpenGl && m_thread.IsRunning())
            return kSuccess;
        if (!Desktop::Get()->IsWindow(window))
            return kInvalidWindow;
        // On a thread of its own: the caller's may have a context of the application's.
        int code = kFailure;
        DrawingThread trial;
        trial.Start([&] { code = Guarded([&] { Check(MakeOpenGlPresenter()->Open(window, image)); }); });
        // The thread writes code by reference, so it must have ended before code is read. If it
        // never started, the initial kFailure remains and becomes kNotSupported.
        trial.End();
        return code == kSuccess ? kSuccess : kNotSupported;
    }
    if (Desktop::Get()->BitsPerPixel() == 0)
        return kFailure;
    return IsWithin(image, kLargestPicture) ? kSuccess : kGraphicsNotCapable;
}

int DirectRendererBackends::CheckFormatConversion(uint32_t source, uint32_t target)
{
    constexpr uint32_t lastRgb = 3, yuv = 12;
    // Sources 0 to 3 and 12 pass, targets 0 to 3. Thus 12 to 3 is accepted, 3 to 12 refused.
    if ((source > lastRgb && source != yuv) || target > lastRgb)
        return kInvalidParameter;
    return Desktop::Get()->BitsPerPixel() == 0 ? kFailure : kSuccess;
}

// ---- images

int DirectRendererBackends::RenderImage(const CMemoryElement& memory)
{
    std::lock_guard lock(m_mutex);
    if (!m_thread.IsRunning())
        return m_kind == OpenGl ? kSuccess : kFailure;
    ImageMemoryDescriptor image = memory.GetDescriptor();
    // The image may be larger than the size given at the start, but not smaller in either
    // direction: for 640 by 480, an image of 800 by 600 passes and one of 640 by 400 doesn't.
    if (!IsWithin(m_imageSize, {uint32_t(image.width), uint32_t(image.height)}))
        return kInvalidParameter;
    // If a pixel takes as many bytes as announced at the start, the announced format replaces the
    // image's own. Bits are rounded up to bytes: 24 give 3, 16 give 2. With another pixel size the
    // image's own description stands.
    if (image.BytesPerPixel() == (m_bitsPerPixel + 7) / 8) {
        image.bitsPerPixel = int32_t(m_bitsPerPixel);
        image.pixelFormat = m_pixelFormat;
    }
    const int code = MakePicture(image, Placement::Whole(m_imageSize), 0, m_image);
    // After a failed conversion nothing is shown until another image succeeds.
    m_hasImage = m_changed = code == kSuccess;
    return code;
}

void DirectRendererBackends::Run(std::promise<int>& opened)
{
    const std::unique_ptr<Presenter> presenter =
        m_kind == OpenGl ? MakeOpenGlPresenter() : MakeSoftwarePresenter();
    // The presenter is made, opened, used and destroyed on this thread. Its failure must end up as
    // a code here, as Start waits for the value set next.
    const int code = Guarded([&] { Check(presenter->Open(m_window, m_imageSize)); });
    opened.set_value(code);
    if (code != kSuccess)
        return;
    while (m_thread.IsRunning()) {
        // The pause that holds if Cycle fails before it can answer one, so that the loop doesn't
        // spin.
        uint32_t pause = kOpenGlIdlePause;
        Guarded([&] { pause = Cycle(*presenter); }); // a window may be too large for the memory
        platform::SleepMs(pause);
    }
}

// Shows the picture, also when it is the same: the window may have been covered. Answers the pause after it.
uint32_t DirectRendererBackends::Cycle(Presenter& presenter)
{
    // Empty when the window is gone: nothing is shown then, but the thread lives on and asks again
    // in the next round.
    const std::optional<Size> area = Desktop::Get()->SizeOf(m_window);
    std::unique_lock lock(m_mutex);
    const bool hasNewOverlay = area && FollowWindow(*area);
    const bool isShown = area && m_hasImage && !m_isPaused;
    // While nothing can be shown m_changed stays set, so the changes are composed as soon as
    // showing goes on.
    const bool isComposed = isShown && m_changed;
    // The canvas of the other kind isn't stretched here, as Compose has already brought it to the
    // size of the window.
    const bool stretched =
        m_scaling == Scaling::FitToWindow || (m_kind == OpenGl && m_scaling == Scaling::Canvas);
    const bool vsync = m_vsync;
    if (isComposed)
        Compose();
    // Drawing and signalling run without the lock, so RenderImage needn't wait for the screen.
    // m_shown may be used unlocked because Compose alone writes it, on this same thread.
    lock.unlock();

    if (hasNewOverlay)
        m_events.Signal(VY_MSG_DISPLAY);
    if (isComposed)
        presenter.SetPicture(m_shown);
    if (isShown)
        presenter.Show(*area, stretched, vsync);
    if (m_kind == Direct3d)
        return kDirect3dPause;
    // With vsync this gives 11 ms when a picture is shown and 35 when not; without it 46 and 70.
    return (isShown ? kOpenGlPause : kOpenGlIdlePause) + (vsync ? 0 : kPauseInPlaceOfVsync);
}

// A canvas is as large as the window, and so becomes its overlay. Answers whether that was made anew.
bool DirectRendererBackends::FollowWindow(Size window)
{
    // An overlay that is being drawn into can't be exchanged. The size then stays as it was, and a
    // later Cycle finds the difference again. Called with m_mutex held.
    if (m_kind != Direct3d || IsDrawnInto())
        return false;
    const Size canvas = m_scaling == Scaling::Canvas ? window : m_imageSize;
    if (canvas == m_canvasSize)
        return false;
    m_canvasSize = canvas;
    // The new overlay is empty, so earlier drawings are lost; callers other than Initialize signal
    // this, so that the application can draw again. With canvas scaling, a window that grows from
    // 640 by 480 to 800 by 600 gets an overlay of 800 by 600.
    MakeOverlay(MaxOverlaySize());
    return true;
}

void DirectRendererBackends::Compose()
{
    // The image is brought to canvas size before the overlay is drawn, so the overlay's position
    // counts in canvas pixels and the overlay isn't stretched along with the image.
    if (m_canvasSize == m_imageSize)
        m_shown = m_image;
    else
        Stretch(m_image, m_canvasSize, m_shown);
    if (m_overlayVisible) {
        const WindowPicture* overlay = &m_overlay.GetPicture();
        if (m_kind == Direct3d) { // covers one more column and line
            // An overlay of 640 by 480 becomes 641 by 481. The result goes into a picture of its
            // own, so the overlay itself doesn't grow with each composition.
            Stretch(*overlay, {overlay->size.width + 1, overlay->size.height + 1}, m_widenedOverlay);
            overlay = &m_widenedOverlay;
        }
        DrawOver(m_shown, *overlay, m_overlayPosition, KeyPixel(), m_overlayAdds);
    }
    m_changed = false;
}

int DirectRendererBackends::SetScaling(Scaling scaling)
{
    std::unique_lock lock(m_mutex);
    if (IsDrawnInto())
        return kOverlayDrawnInto;
    // Must be worked out before m_scaling changes, as it compares old with new. Leaving canvas
    // scaling renews the overlay; choosing it does so if the overlay still has the size of the
    // image. One that the application has given another size is kept, unless the canvas changes
    // its size.
    const bool renewsOverlay =
        m_kind == Direct3d &&
        (scaling == Scaling::Canvas ? m_overlay.GetSize() == m_imageSize : m_scaling == Scaling::Canvas);
    m_scaling = scaling;
    m_changed = true;
    if (m_kind == OpenGl)
        m_hasImage = false; // the next image shows it
    // If the canvas changes, FollowWindow makes the overlay itself. The next step covers a window
    // that has just the size of the canvas, and avoids making it twice.
    const bool hasNewSize = FollowWindow(Desktop::Get()->SizeOf(m_window).value_or(m_canvasSize));
    if (renewsOverlay && !hasNewSize)
        MakeOverlay(MaxOverlaySize());
    lock.unlock();
    if (renewsOverlay || hasNewSize)
        m_events.Signal(VY_MSG_DISPLAY);
    return kSuccess;
}

int DirectRendererBackends::SetVsync(bool on)
{
    if (on && m_kind == Direct3d) // the X server doesn't tell when it refreshes the screen
        return kNotSupported;
    std::lock_guard lock(m_mutex);
    m_vsync = on;
    return kSuccess;
}

// ---- the overlay

int DirectRendererBackends::GetOverlayDC(uint32_t* drawable)
{
    std::lock_guard lock(m_mutex);
    *drawable = m_overlay.GetDrawable();
    // Drawable 0 means that there is none to draw into.
    return *drawable != 0 ? kSuccess : kNoOverlayDrawable;
}

int DirectRendererBackends::ReleaseOverlayDC()
{
    std::lock_guard lock(m_mutex);
    // The drawing is taken over first, before the drawable that holds it is released.
    m_overlay.TakeDrawing();
    if (m_kind == Direct3d)
        m_overlay.ReleaseDrawable();
    else
        m_overlay.ReleaseEndedDrawables();
    m_changed = true;
    return kSuccess;
}

int DirectRendererBackends::GetOverlayMemory(void** address)
{
    if (m_kind != OpenGl)
        return kNotSupported;
    // The lock covers fetching the address, not later writes through it. Those don't set m_changed
    // either; RefreshOverlay does.
    std::lock_guard lock(m_mutex);
    *address = m_overlay.GetMemory();
    return kSuccess;
}

int DirectRendererBackends::RefreshOverlay()
{
    if (m_kind != OpenGl)
        return kNotSupported;
    std::lock_guard lock(m_mutex);
    OverlayChanged();
    return kSuccess;
}

// With OpenGL a drawing is never open or closed: whatever is there by now counts.
void DirectRendererBackends::OverlayChanged()
{
    if (m_kind == OpenGl)
        m_overlay.TakeDrawing();
    m_changed = true;
}

// Every step that can fail comes before Paste, so a file that can't be read leaves the present
// overlay as it was.
int DirectRendererBackends::LoadOverlayFromFile(const std::string& name)
{
    if (m_kind != Direct3d)
        return kNotSupported;
    std::lock_guard lock(m_mutex);
    if (IsDrawnInto())
        return kNoOverlayDrawable;
    ImageMemoryDescriptor image;
    if (ImageFileGetDescriptor(ImageFileType::Bmp, name, &image) != kStatusSuccess)
        return kNotSupported;
    // The descriptor of the file is turned into that of the target: the size stays, while memory
    // and pixel format are replaced. Both the reading and the conversion below rely on these
    // values.
    image.memoryType = kLibraryMemory;
    image.address = nullptr;
    image.bitsPerPixel = 32; // also the colours of a palette
    image.pixelFormat = kBgrFormat;
    CMemoryElement memory(image);
    if (ImageFileRead(ImageFileType::Bmp, memory, name) != kStatusSuccess)
        return kNotSupported;
    const Size size{uint32_t(image.width), uint32_t(image.height)};
    WindowPicture picture;
    if (MakePicture(memory.GetPicture(), Placement::Whole(size), 0, picture) != kSuccess)
        return kNotSupported;
    m_overlay.Paste(picture);
    m_changed = true;
    return kSuccess;
}

int DirectRendererBackends::ClearOverlay()
{
    std::lock_guard lock(m_mutex);
    // Keeps the size and replaces the content.
    MakeOverlay(m_overlay.GetSize());
    return kSuccess;
}

// Empty: transparent in one kind, black in the other.
void DirectRendererBackends::MakeOverlay(Size size)
{
    // Compose passes the same key pixel to DrawOver, which is why an overlay filled with it is
    // transparent. Called with m_mutex held.
    m_overlay.Clear(size, m_kind == Direct3d ? KeyPixel() : 0);
    m_changed = true;
}

int DirectRendererBackends::ShowOverlay(bool on)
{
    std::lock_guard lock(m_mutex);
    m_overlayVisible = on;
    OverlayChanged();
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
    // Doesn't fill the overlay anew: pixels cleared with the earlier key colour keep it until the
    // overlay is made again.
    m_keyColor = color;
    OverlayChanged();
    return kSuccess;
}

VY_KEY_COLOR DirectRendererBackends::GetKeyColor() const
{
    std::lock_guard lock(m_mutex);
    const auto [red, green, blue] = m_keyColor;
    // One kind answers the low bytes that KeyPixel uses, so 0x1FF comes back as 0xFF. OpenGL
    // answers the values as they were set, as larger ones have a meaning there.
    return m_kind == Direct3d ? VY_KEY_COLOR{red & 0xFF, green & 0xFF, blue & 0xFF} : m_keyColor;
}

uint32_t DirectRendererBackends::KeyPixel() const
{
    const auto [red, green, blue] = m_keyColor;
    // With OpenGL a component above 255 turns the key off. Otherwise the three are packed with red
    // on top: 255, 128, 0 give 0xFF8000.
    if (m_kind == OpenGl && std::max({red, green, blue}) > 0xFF)
        return kNoKeyColor;
    return (red & 0xFF) << 16 | (green & 0xFF) << 8 | (blue & 0xFF);
}

Size DirectRendererBackends::MaxOverlaySize() const
{
    // The canvas can follow the window, which has no limit here, so each side is cut at 16384.
    return {std::min(m_canvasSize.width, kLargestPicture.width),
            std::min(m_canvasSize.height, kLargestPicture.height)};
}

// Of its size, and of its position.
Size DirectRendererBackends::OverlayLimit() const
{
    return m_kind == Direct3d && m_scaling == Scaling::Canvas ? kLargestPicture : m_imageSize;
}

int DirectRendererBackends::GetMaxOverlaySize(Size* size) const
{
    std::lock_guard lock(m_mutex);
    *size = MaxOverlaySize();
    // The size is written even if no thread runs and the answer is kFailure.
    return m_thread.IsRunning() ? kSuccess : kFailure;
}

Size DirectRendererBackends::GetOverlaySize() const
{
    std::lock_guard lock(m_mutex);
    return m_overlay.GetSize();
}

int DirectRendererBackends::SetOverlaySize(Size size)
{
    std::lock_guard lock(m_mutex);
    // The limit is tested first: with a limit of 640 by 480, a size of 0 by 500 is an invalid
    // parameter, while 0 by 480 gets as far as the test for emptiness. A new size also empties the
    // overlay.
    if (!IsWithin(size, OverlayLimit()))
        return kInvalidParameter;
    if (IsEmpty(size))
        return kCannotCreateSurface;
    MakeOverlay(size);
    return kSuccess;
}

int DirectRendererBackends::SetOverlayPosition(uint32_t x, uint32_t y)
{
    std::lock_guard lock(m_mutex);
    // The limit itself is allowed: 640, 480 passes for an image of that size, 641, 0 doesn't. The
    // size of the overlay isn't considered, so it may reach beyond the edge.
    if (!IsWithin({x, y}, OverlayLimit()))
        return kInvalidParameter;
    m_overlayPosition = {int32_t(x), int32_t(y)};
    m_changed = true;
    return kSuccess;
}
