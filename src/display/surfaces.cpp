/*
 * Holds the back buffer of a window and the overlay over it, and shows them whenever a timer
 * fires. CopyToSurface converts an image into m_surface, and ShowSurface draws that or a mixture
 * with the overlay. One mutex guards the pictures, another the timer and its period. The timer's
 * callback takes the first, so the timer is stopped and started while that one is free. While a
 * drawable of a visible overlay is lent, nothing is drawn.
 */
#include "display/surfaces.h"

#include "base/errors.h"
#include "display/monitors.h"
#include "pictures/image_memory.h"
#include "process/process.h"

#include <cstring>
#include <initializer_list>
#include <string>
#include <utility>

using platform::Desktop;
using platform::Size;

namespace {

// Also the key colour of the overlay, so that a freshly cleared one is transparent all over.
constexpr uint32_t kBlack = 0;

void LogSection(CLogFile& log, const std::string& title, std::initializer_list<std::string> lines)
{
    // The corners take one character at each end: "I Memory I" has 10, so 8 dashes. A title needs
    // at least two characters, or the length would wrap.
    const std::string dashes(title.size() - 2, '-');
    log.Printf("/%s\\", dashes.c_str());
    log.Printf("%s", title.c_str());
    log.Printf("+%s/", dashes.c_str());
    for (const std::string& line : lines)
        log.Printf("%s", line.c_str());
    log.Printf("\\-\n");
}

void LogStart(CLogFile& log)
{
    log.Printf("Logging directX function call flow");
    log.WriteTimeStamp();
}

// The X server stands for the driver, and doesn't tell what hardware it has.
void LogDevice(CLogFile& log, uint32_t window)
{
    CMultiMon monitors;
    monitors.Enumerate();
    // Enumerate leaves at least one monitor, and the index is 0 when none holds the window, so
    // there is always an entry to read.
    const platform::Monitor& monitor = monitors.GetMonitors()[monitors.MonitorIndexFromWindow(window)];
    LogSection(log, "I Device enumeration I", {});
    LogSection(log, "I Host Device Identifier I",
               {"I Driver      : " + monitor.name, "I Description : " + Desktop::Get()->Vendor(),
                "I dwVendorId  : 00000000", "I dwDeviceId  : 00000000", "I dwSubSysId  : 00000000",
                "I dwRevision  : 00000000"});
}

// Surfaces lie in the computer's own memory, and the processor draws them.
void LogDisplay(uint32_t window)
{
    CLogFile& log = GetProcess().directXLog;
    if (!log.IsOpen())
        return;
    LogStart(log);
    log.Printf("DDraw.dll successfully loaded.");
    log.Printf("Found function \"DirectDrawCreate\".");
    log.Printf("DDraw object sucessfully created");
    log.Printf("Cooperative level set to DDSCL_NORMAL.");
    log.Write("\n");
    LogDevice(log, window);
    LogSection(log, "I Memory I",
               {"I Total available video memory: 0 bytes", "I Total free      video memory: 0 bytes"});
    LogSection(log, "I Blitting I", {"I NOT HARDWARE SUPPORT"});
    LogSection(log, "I Overlay I", {"I NOT HARDWARE SUPPORT"});
    LogSection(log, "I FOURCC I", {"I 1 FOURCC codes supported", "I    1 -> UYVY"});
    log.Printf("Primary surface created");
}

// Zeros would be green.
void FillSurfaceBlack(CMemoryElement& uyvy)
{
    // Chroma of 0x80 is neutral, and luma of 0 is black. With zeros throughout, the conversion in
    // pixels.cpp would give red 0, green 118 and blue 0.
    constexpr uint8_t black[]{0x80, 0x00};
    for (size_t at = 0; at + sizeof black <= uyvy.GetSizeInBytes(); at += sizeof black)
        std::memcpy(uyvy.GetAddress() + at, black, sizeof black);
}

}

CDisplayManager::CDisplayManager() = default;

CDisplayManager::~CDisplayManager()
{
    // The callback uses this object, so the timer has to go before the other members do.
    StopUpdateTimer();
}

void CDisplayManager::SetWindow(uint32_t window)
{
    m_window = window;
}

// ---- the back buffer

int CDisplayManager::CheckDesktop()
{
    if (Desktop::Get()->BitsPerPixel() != 0)
        return kSuccess;
    CLogFile& log = GetProcess().directXLog;
    LogStart(log);
    log.Printf("Error while loading DDraw.dll...");
    return kNoDisplay;
}

int CDisplayManager::CreateSurface(CMemoryElement& memory)
{
    if (int code = CheckDesktop())
        return code;
    LogDisplay(m_window);
    // An overlay surface lives in its own memory element, so the back buffer and the timer are
    // left alone.
    if (memory.GetMemoryType() == kOverlaySurface) {
        FillSurfaceBlack(memory);
        return kSuccess;
    }
    // Stopped before the lock is taken, as the callback waits for the same mutex.
    StopUpdateTimer();
    const int result = Guarded([&] {
        std::lock_guard lock(m_mutex);
        const Size size{uint32_t(memory.GetWidth()), uint32_t(memory.GetHeight())};
        m_surface.Fill(size, kBlack);
        // Clear ends the drawable only when the size changes. Here it ends in any case, so that
        // one lent for the former surface has no effect on the new one.
        m_overlay.EndDrawable();
        // An overlay that isn't enabled stays empty, and EnableOverlay gives it the size of the
        // surface later.
        m_overlay.Clear(m_overlayEnabled ? size : Size{}, kBlack);
    });
    if (result == kSuccess)
        StartTimer();
    return result;
}

int CDisplayManager::FreeSurface(CMemoryElement& memory)
{
    if (memory.GetMemoryType() != kDisplaySurface)
        return kSuccess;
    StopUpdateTimer();
    std::lock_guard lock(m_mutex);
    m_surface = m_mixed = {};
    m_overlay.Clear({}, kBlack);
    return kSuccess;
}

int CDisplayManager::CopyToSurface(CMemoryElement& memory)
{
    std::lock_guard lock(m_mutex);
    const ImageMemoryDescriptor image = memory.GetPicture();
    const Size size{uint32_t(image.width), uint32_t(image.height)};
    // An image of another size than the back buffer is passed over without an error, and the
    // former picture remains.
    return m_surface.size == size ? MakePicture(image, Placement::Whole(size), 0, m_surface) : kSuccess;
}

int CDisplayManager::ShowSurface()
{
    std::lock_guard lock(m_mutex);
    if (m_window == 0 || m_surface.pixels.empty())
        return kSuccess;
    const WindowPicture* shown = &m_surface;
    if (m_overlayEnabled && m_overlayShown) {
        // The application is still drawing, so the window is left alone until ReleaseOverlayDC has
        // taken the drawing over.
        if (m_overlay.HasDrawable())
            return kSuccess;
        // Mixed in a copy, since m_surface has to keep the bare image: the timer may show it again
        // with a changed overlay.
        m_mixed = m_surface;
        DrawOver(m_mixed, m_overlay.GetPicture(), {0, 0}, kBlack);
        shown = &m_mixed;
    }
    const Size former = std::exchange(m_shownSize, shown->size);
    // Shrinking in one direction is enough: from 640 x 480 to 640 x 240, the lower half would keep
    // the former image.
    if (former.width > shown->size.width || former.height > shown->size.height)
        Desktop::Get()->Clear(m_window, true); // the application may have drawn beside the former image
    m_painter.Draw(m_window, shown->pixels.data(), shown->size, {0, 0});
    return kSuccess;
}

// ---- the overlay over it

int CDisplayManager::EnableOverlay(bool on)
{
    std::lock_guard lock(m_mutex);
    m_overlayEnabled = on;
    // An overlay that has a picture keeps it, so switching off and on again loses no drawing.
    // Before there is a surface its size is empty, and CreateSurface makes up for it.
    return on && m_overlay.IsEmpty() ? Guarded([&] { m_overlay.Clear(m_surface.size, kBlack); }) : kSuccess;
}

int CDisplayManager::ShowOverlay(bool on)
{
    std::lock_guard lock(m_mutex);
    if (on && !m_overlayEnabled)
        return kOverlayNotEnabled;
    m_overlayShown = on;
    return kSuccess;
}

int CDisplayManager::GetOverlayDC(uint32_t* drawable)
{
    std::lock_guard lock(m_mutex);
    if (!m_overlayEnabled)
        return kOverlayNotEnabled;
    if (!drawable || m_overlay.IsEmpty())
        return kNullPointer;
    *drawable = m_overlay.GetDrawable();
    return *drawable != 0 ? kSuccess : kFailure;
}

int CDisplayManager::ReleaseOverlayDC()
{
    std::lock_guard lock(m_mutex);
    // The drawing has to be fetched before the pixmap that holds it is freed.
    m_overlay.TakeDrawing();
    m_overlay.ReleaseDrawable();
    return kSuccess;
}

int CDisplayManager::LockOverlayMemory(void** address, int32_t* pitch)
{
    // Both results are cleared before the other checks, so a later refusal leaves null and 0
    // behind.
    if (!address || !pitch)
        return kInvalidParameter;
    *address = nullptr;
    *pitch = 0;
    std::lock_guard lock(m_mutex);
    if (!m_overlayEnabled)
        return kOverlayNotEnabled;
    if (m_overlay.IsEmpty())
        return kInvalidSurface;
    *address = m_overlay.GetMemory();
    *pitch = int32_t(m_overlay.GetSize().width * sizeof(uint32_t));
    return kSuccess;
}

int CDisplayManager::UnlockOverlayMemory()
{
    std::lock_guard lock(m_mutex);
    // The memory isn't withdrawn: the block stays, and what is written after this counts at the
    // next taking over. A lent drawable is taken over as well, and stays lent.
    m_overlay.TakeDrawing();
    return kSuccess;
}

// ---- the timer

int CDisplayManager::SetUpdateTimer(uint32_t ms)
{
    {
        // The inner block gives the lock back before StartTimer takes it itself.
        std::lock_guard lock(m_timerMutex);
        m_period = ms;
    }
    StartTimer();
    return kSuccess;
}

void CDisplayManager::StartTimer()
{
    std::lock_guard lock(m_timerMutex);
    // The old timer ends before the new one is made. A single assignment would create the new one
    // first, and for a moment both could call ShowSurface.
    m_timer = nullptr;
    m_timer = std::make_unique<oslib::PeriodicTimer>(m_period, [this] { ShowSurface(); });
}

void CDisplayManager::StopUpdateTimer()
{
    std::lock_guard lock(m_timerMutex);
    m_timer = nullptr;
}
