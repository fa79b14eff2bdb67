// Where live images are shown: by the application's own drawing, by surfaces, or by a renderer with a thread
// of its own. The last two show a memory of the library's.
#include "base/errors.h"
#include "device/capture/engine_parts.h"
#include "device/device.h"
#include "display/direct_renderer.h"
#include "display/display.h"
#include "display/surfaces.h"
#include "link/event_record.h"
#include "platform/desktop.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

// A row of the table that InitDirectRenderer searches by colorMode; the other two fields go to the
// renderer unchanged.
struct RendererFormat
{
    uint32_t colorMode, pixelFormat;
    int32_t bitsPerPixel;
};

constexpr RendererFormat kRendererFormats[] = {
    {VY_CM_BGRA8_PACKED, kBgrFormat, 32},     {VY_CM_RGBA8_PACKED, kRgbFormat, 32},
    {VY_CM_BGR565_PACKED, kBgrFormat, 16},    {VY_CM_UYVY_PACKED, kUyvyFormat, 16},
    {VY_SET_CM_UYVY_MONO, kUyvyFormat, 16},   {VY_SET_CM_UYVY_BAYER, kUyvyFormat, 16},
    {VY_CM_CBYCRY_PACKED, kCbYCrYFormat, 16},
};

// Asked by SetDisplayMode alone, where the library's display memory is shown. It is no duplicate
// of kRendererFormats: VY_CM_MONO8, for one, passes here but has no row there.
bool CanRendererShow(uint32_t displayMode, uint32_t colorMode)
{
    switch (colorMode) {
    case VY_CM_BGRA8_PACKED:
    case VY_SET_CM_RGB24:
    case VY_CM_MONO8:
    case VY_CM_SENSOR_RAW8:
        return true;
    // Luma and chroma pass with Direct3D only; with any other renderer SetDisplayMode answers
    // kNotSupported.
    case VY_CM_UYVY_PACKED:
    case VY_CM_CBYCRY_PACKED:
        return displayMode & kDirect3dDisplay;
    default:
        return false;
    }
}

// As the screen has its pixels, unless the display takes luma and chroma.
ImageMemoryDescriptor DisplayMemoryFormat(uint32_t displayMode, uint32_t colorMode)
{
    ImageMemoryDescriptor format;
    format.memoryType = kLibraryMemory;
    format.pixelFormat = colorMode == VY_CM_UYVY_PACKED     ? kUyvyFormat
                         : colorMode == VY_CM_CBYCRY_PACKED ? kCbYCrYFormat
                                                            : kBgrFormat;
    // For surfaces the color mode plays no part: a back buffer gets BGR, any other surface UYVY.
    if (displayMode & kDirectDrawDisplay) {
        format.memoryType = displayMode & kOverlayDisplay ? kOverlaySurface : kDisplaySurface;
        format.pixelFormat = displayMode & kBackBufferDisplay ? kBgrFormat : kUyvyFormat;
    }
    // BGR follows the desktop, so 32 on a 32 bit screen, while both luma and chroma formats have
    // 16. A desktop that reports 0 is turned away later, in ReplaceDisplayMemory.
    format.bitsPerPixel = format.pixelFormat == kBgrFormat ? platform::Desktop::Get()->BitsPerPixel() : 16;
    return format;
}

}

DirectRendererBackends& CCaptureEngine::Renderer()
{
    return m_device.display.GetRenderer(m_device.events);
}

int CCaptureEngine::SetDisplayMode(uint32_t mode)
{
    if (!m_initialised)
        return kFailure;
    std::lock_guard lock(m_memoryMutex);
    int result = kSuccess;
    if (mode & kDirectDrawDisplay) {
        ResetDirectRenderer();
        if (int code = ReplaceDisplayMemory(mode))
            return code;
    } else if (mode & kRendererDisplay) {
        // Tested before anything is released, so a refused color mode leaves the present display
        // as it was.
        if (!CanRendererShow(mode, m_device.link.colorMode))
            return kNotSupported;
        if (int code = ReplaceDisplayMemory(mode))
            return code;
        // Not returned at once: the mode is taken over even if the renderer doesn't start, and the
        // caller gets the code at the end.
        result = StartRenderer(mode, 0, 0);
    } else if (GetDisplayMemory()) { // a renderer that the application started itself goes on
        ReleaseDisplayMemory();
        ResetDirectRenderer();
    }
    m_displayMode = mode;
    // A mode that is set explicitly has no bits that SetColorModeValue may take away again.
    m_displayBitsOfFile = 0;
    // Images now go to another memory, so the next FreezeVideo has to run PrepareSequence again.
    m_checkMemories = true;
    ResetImageState(mode & kLibraryDisplay ? CMemory::kDisplayMemoryId : 0);
    if (!(mode & kRendererDisplay))
        RedrawDisplay();
    return result;
}

// What the application has drawn over an overlay surface stays, while that of a back buffer goes with it.
int CCaptureEngine::RenewSurface()
{
    std::lock_guard lock(m_memoryMutex);
    const uint32_t mode = m_displayMode;
    // With an overlay the old memory stays registered until the new one takes its place.
    if (int code = ReplaceDisplayMemory(mode, mode & kOverlayDisplay))
        return code;
    RedrawDisplay();
    if (mode & kBackBufferDisplay)
        m_device.events.Signal(VY_MSG_DISPLAY);
    return kSuccess;
}

int CCaptureEngine::SetImageSize(uint32_t width, uint32_t height, bool resetMode)
{
    std::lock_guard lock(m_memoryMutex);
    uint32_t mode = m_displayMode;
    // Only a renderer can be given a size of its own; for bitmaps and surfaces this fails before
    // anything changes.
    if (!(mode & kRendererDisplay))
        return kFailure;
    if (int code = ReplaceDisplayMemory(mode))
        return code;
    // ReplaceDisplayMemory has just noted the current color mode, so the bits chosen here belong
    // to it. They are also kept in m_displayBitsOfFile, for SetColorModeValue to remove.
    if (resetMode) {
        m_displayBitsOfFile = 0;
        if (m_displayColorMode == VY_CM_MONO8)
            m_displayBitsOfFile = kMonoDisplay;
        if (m_displayColorMode == VY_CM_SENSOR_RAW8)
            m_displayBitsOfFile = kBayerDisplay;
        m_displayMode = (mode & kRendererDisplay) | m_displayBitsOfFile;
    }
    // With an absolute position the memory begins where the sensor does.
    const renderer::CEngine& conversion = m_device.conversion;
    if (int code =
            StartRenderer(mode, conversion.aoiXAbsolute ? 0 : width, conversion.aoiYAbsolute ? 0 : height))
        return code;
    m_device.events.Signal(VY_MSG_DISPLAY); // its overlay is empty now
    return kSuccess;
}

// Size 0: that of the display memory.
int CCaptureEngine::StartRenderer(uint32_t mode, uint32_t width, uint32_t height)
{
    // The display memory must exist already, hence ReplaceDisplayMemory comes first in the
    // callers. It is read before the old renderer is ended, so a failure here leaves that one
    // running.
    ImageMemoryDescriptor memory;
    if (int code = m_memory.GetDescriptor(CMemory::kDisplayMemoryId, memory))
        return code;
    ResetDirectRenderer();
    // Each side is replaced by itself: width 0 and height 480 with a memory of 1280 x 1024 give
    // 1280 x 480.
    const platform::Size size{width ? width : uint32_t(memory.width),
                              height ? height : uint32_t(memory.height)};
    const auto kind =
        mode & kDirect3dDisplay ? DirectRendererBackends::Direct3d : DirectRendererBackends::OpenGl;
    return Renderer().Initialize(kind, size, memory.pixelFormat, uint32_t(memory.bitsPerPixel),
                                 m_displayWindow);
}

// Works out the new memory first and releases the old one only when size and desktop are known, so
// the early returns keep the old display. goesOn postpones the release until SetDisplayMemory
// replaces the memory.
int CCaptureEngine::ReplaceDisplayMemory(uint32_t mode, bool goesOn)
{
    const renderer::CEngine& conversion = m_device.conversion;
    ImageMemoryDescriptor wanted = DisplayMemoryFormat(mode, m_device.link.colorMode);
    uint32_t width = 0, height = 0;
    if (int code =
            m_device.link.GetCaptureSize(&width, &height, conversion.aoiXAbsolute, conversion.aoiYAbsolute))
        return code;
    wanted.width = int32_t(width);
    wanted.height = int32_t(height);
    if (!(mode & kDirectDrawDisplay))
        m_displayColorMode = m_device.link.colorMode.load();
    if (platform::Desktop::Get()->BitsPerPixel() == 0)
        return mode & kDirectDrawDisplay ? CDisplayManager::CheckDesktop() : kFailure;

    if (!goesOn)
        ReleaseDisplayMemory();
    // CreateSurface below is given no window, so it has to be set beforehand.
    m_device.surfaces.SetWindow(m_displayWindow);
    std::shared_ptr<CMemoryElement> memory;
    const int code = Guarded([&] { memory = std::make_shared<CMemoryElement>(wanted); });
    if (code != kSuccess) {
        // With goesOn the old memory is still there; after this none is left in either case.
        ReleaseDisplayMemory();
        return code;
    }
    const bool isSurface = wanted.memoryType != kLibraryMemory;
    if (isSurface) {
        if (int surfaceCode = m_device.surfaces.CreateSurface(*memory))
            return surfaceCode;
        if (!(mode & kBackBufferDisplay))
            memory->SetKeyColor(m_keyColor);
    }
    // The hook names the memory by its id only, so it is registered before it is attached.
    m_memory.SetDisplayMemory(memory);
    return AttachDisplayMemory(*memory);
}

// Undoes ReplaceDisplayMemory in reverse: unhook, free the surface, unregister. Without a display
// memory it does nothing, so it may be called twice.
void CCaptureEngine::ReleaseDisplayMemory()
{
    // ReplaceDisplayMemory comes here with this mutex already held by its callers, so it must be a
    // recursive one.
    std::lock_guard lock(m_memoryMutex);
    std::shared_ptr<CMemoryElement> memory = GetDisplayMemory();
    if (!memory)
        return;
    m_device.display.HookDisplayWindow(m_displayWindow, CMemory::kDisplayMemoryId, false,
                                       memory->GetMemoryType());
    if (memory->GetMemoryType() != kLibraryMemory)
        m_device.surfaces.FreeSurface(*memory);
    m_memory.SetDisplayMemory(nullptr);
}

int CCaptureEngine::AttachDisplayMemory(CMemoryElement& memory)
{
    memory.SetDisplayWindow(m_displayWindow, 0);
    return m_device.display.HookDisplayWindow(m_displayWindow, CMemory::kDisplayMemoryId, true,
                                              memory.GetMemoryType());
}

std::shared_ptr<CMemoryElement> CCaptureEngine::GetDisplayMemory()
{
    return m_memory.GetElement(CMemory::kDisplayMemoryId);
}

void CCaptureEngine::SetKeyColor(uint32_t color)
{
    // Kept even without a display memory: ReplaceDisplayMemory hands it to the next surface.
    m_keyColor = color;
    std::shared_ptr<CMemoryElement> memory = GetDisplayMemory();
    if (!memory)
        return;
    memory->SetKeyColor(color);
    if (m_displayMode & kDirectDrawDisplay)
        RenderActiveMemory();
}

void CCaptureEngine::RedrawDisplay()
{
    RenderActiveMemory();
}

// What can't be drawn now is drawn with the next image.
void CCaptureEngine::RenderActiveMemory()
{
    if (!GetDisplayMemory())
        return;
    const uint32_t renderMode = m_displayMode & kFitDisplay ? VY_RENDER_FIT : VY_RENDER_NORMAL;
    m_device.display.RenderImage(CMemory::kDisplayMemoryId, renderMode);
}

void CCaptureEngine::SetColorModeValue(uint32_t colorMode)
{
    m_stolenColorMode = colorMode;
    // Takes away only the bits that SetImageSize added. The exchange leaves 0 behind, so a second
    // call clears nothing.
    if (colorMode != m_displayColorMode)
        m_displayMode &= ~std::exchange(m_displayBitsOfFile, 0);
}

int CCaptureEngine::InitDirectRenderer(uint32_t kind, uint32_t colorMode, uint32_t width, uint32_t height,
                                       uint32_t window, bool fitToWindow)
{
    auto format = std::ranges::find(kRendererFormats, colorMode, &RendererFormat::colorMode);
    if (format == std::end(kRendererFormats))
        return kNotSupported;
    // This renderer belongs to the application: neither m_displayMode nor a display memory is
    // touched, which is why SetDisplayMode lets it go on when there is no display memory.
    std::lock_guard lock(m_memoryMutex);
    ResetDirectRenderer();
    if (int code =
            Renderer().Initialize(kind, {width, height}, format->pixelFormat, format->bitsPerPixel, window))
        return code;
    using Scaling = DirectRendererBackends::Scaling;
    return Renderer().SetScaling(fitToWindow ? Scaling::FitToWindow : Scaling::Native);
}

void CCaptureEngine::ResetDirectRenderer()
{
    Renderer().Exit();
}
