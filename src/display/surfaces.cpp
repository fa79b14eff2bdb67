#include "display/surfaces.h"

#include "core/library.h"
#include "device/errors.h"
#include "device/memory/images.h"

#include <algorithm>
#include <string>

using platform::Desktop;
using platform::Size;

namespace {

constexpr int kNoDisplay = 300;
constexpr int kNoOverlaySurface = 538;
constexpr int kOverlayNotEnabled = 542;
constexpr uint32_t kBlack = 0;

void LogSection(CLogFile& log, const std::string& title)
{
    const std::string line(title.size() - 2, '-');
    log.Printf("/%s\\", line.c_str());
    log.Printf("%s", title.c_str());
    log.Printf("+%s/", line.c_str());
    log.Printf("I NOT HARDWARE SUPPORT");
    log.Printf("\\-\n");
}

void LogDisplay()
{
    CLogFile& log = GetLibrary().directXLog;
    if (!log.IsOpen())
        return;
    log.Printf("Logging directX function call flow");
    log.WriteTimeStamp();
    log.Printf("Primary surface created");
    LogSection(log, "I Blitting I");
    LogSection(log, "I Overlay I");
}

void Clear(Picture& picture, Size size)
{
    picture.size = size;
    picture.pixels.assign(size_t{size.width} * size.height, kBlack);
}

}

CDisplayManager::CDisplayManager() = default;

CDisplayManager::~CDisplayManager()
{
    StopUpdateTimer();
    FreePixmap();
}

void CDisplayManager::SetWindow(uint32_t window)
{
    std::lock_guard lock(m_mutex);
    m_window = window;
}

// ---- the back buffer

int CDisplayManager::CreateSurface(CMemoryElement& memory)
{
    if (Desktop::Get()->BitsPerPixel() == 0)
        return kNoDisplay;
    LogDisplay();
    if (memory.GetMemoryType() != kDisplaySurface)
        return kSuccess;
    StopUpdateTimer();
    const int result = Guarded([&] {
        std::lock_guard lock(m_mutex);
        const Size size{uint32_t(memory.GetWidth()), uint32_t(memory.GetHeight())};
        FreePixmap();
        Clear(m_surface, size);
        Clear(m_overlay, m_overlayEnabled ? size : Size{});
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
    FreePixmap();
    m_surface = m_mixed = m_overlay = {};
    return kSuccess;
}

int CDisplayManager::CopyToSurface(CMemoryElement& memory)
{
    std::lock_guard lock(m_mutex);
    const ImageMemoryDescriptor image = memory.GetDescriptor();
    const Size size{uint32_t(image.width), uint32_t(image.height)};
    return m_surface.size == size ? MakePicture(image, Placement::Whole(size), 0, m_surface) : kSuccess;
}

int CDisplayManager::ShowSurface()
{
    std::lock_guard lock(m_mutex);
    if (m_window == 0 || m_surface.pixels.empty())
        return kFailure;
    const Picture* shown = &m_surface;
    if (m_overlayEnabled && m_overlayShown) {
        if (m_pixmap != 0)
            return kSuccess;
        m_mixed = m_surface;
        DrawOver(m_mixed, m_overlay, {0, 0}, kBlack);
        shown = &m_mixed;
    }
    m_painter.Draw(m_window, shown->pixels.data(), shown->size, {0, 0});
    return kSuccess;
}

// ---- the overlay over it

int CDisplayManager::EnableOverlay(bool on)
{
    std::lock_guard lock(m_mutex);
    m_overlayEnabled = on;
    return kSuccess;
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
    if (!drawable || m_overlay.pixels.empty())
        return kNullPointer;
    if (m_pixmap == 0) {
        m_pixmap = Desktop::Get()->CreatePixmap(m_overlay.size);
        if (m_pixmap == 0)
            return kFailure;
        m_painter.Draw(m_pixmap, m_overlay.pixels.data(), m_overlay.size, {0, 0});
    }
    *drawable = m_pixmap;
    return kSuccess;
}

int CDisplayManager::ReleaseOverlayDC()
{
    std::lock_guard lock(m_mutex);
    if (m_pixmap == 0)
        return kSuccess;
    const Size size = m_overlay.size;
    const std::vector<uint32_t> drawn = Desktop::Get()->Grab(m_pixmap, {0, 0, size.width, size.height});
    std::ranges::copy(drawn, m_overlay.pixels.begin()); // whose address the application may hold
    FreePixmap();
    return kSuccess;
}

void CDisplayManager::FreePixmap()
{
    Desktop::Get()->FreePixmap(m_pixmap);
    m_pixmap = 0;
}

int CDisplayManager::LockOverlayMemory(uint32_t zero, void** address, int32_t* pitch)
{
    if (!address || !pitch)
        return kInvalidParameter;
    *address = nullptr;
    *pitch = 0;
    if (zero != 0)
        return kInvalidParameter;
    std::lock_guard lock(m_mutex);
    if (!m_overlayEnabled)
        return kOverlayNotEnabled;
    if (m_overlay.pixels.empty())
        return kNoOverlaySurface;
    *address = m_overlay.pixels.data();
    *pitch = int32_t(m_overlay.size.width * sizeof(uint32_t));
    return kSuccess;
}

int CDisplayManager::UnlockOverlayMemory(uint32_t zero)
{
    return zero == 0 ? kSuccess : kInvalidParameter;
}

// ---- the timer

int CDisplayManager::SetUpdateTimer(uint32_t ms)
{
    {
        std::lock_guard lock(m_timerMutex);
        m_period = ms;
    }
    StartTimer();
    return kSuccess;
}

void CDisplayManager::StartTimer()
{
    std::lock_guard lock(m_timerMutex);
    m_timer = nullptr;
    m_timer = std::make_unique<oslib::PeriodicTimer>(m_period, [this] { ShowSurface(); });
}

void CDisplayManager::StopUpdateTimer()
{
    std::lock_guard lock(m_timerMutex);
    m_timer = nullptr;
}
