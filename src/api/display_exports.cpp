// Live images in the application's window: where, how, and what the application draws over them.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/automatic/auto_white_balance.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "display/direct_renderer.h"
#include "display/display.h"
#include "display/surfaces.h"
#include "pictures/image_memory.h"

#include <vyra/vyra.h>

#include <tuple>

namespace {

// Both bits must be set; one alone doesn't count. The functions for the DirectDraw overlay use
// this to choose their way.
bool ShowsBackBuffer(CDevice& device)
{
    constexpr uint32_t bits = kDirectDrawDisplay | kBackBufferDisplay;
    return (device.capture.GetDisplayMode() & bits) == bits;
}

// The image that is shown: the library's, or the newest of the application's.
uint32_t ActiveMemory(CDevice& device)
{
    // The library's display memory has a fixed id and goes before the application's images. Only
    // without it is the capture asked, and a failure there ends the call.
    if (device.capture.GetDisplayMemory())
        return CMemory::kDisplayMemoryId;
    ActiveImageState state;
    Check(device.capture.GetActiveImageState(state));
    return state.lastImage;
}

// With what the application has written into it.
int DrawMemory(CDevice& device, uint32_t id)
{
    const uint32_t window = device.capture.GetDisplayWindow();
    const std::shared_ptr<CMemoryElement> memory = device.memory.GetElement(id);
    // True only for the library's display memory, and only if it exists. An image of the
    // application takes the last way below, even when it is the newest.
    const bool isShown = memory && id == CMemory::kDisplayMemoryId;
    if (isShown && (device.capture.GetDisplayMode() & kRendererDisplay)) {
        // The renderer's code isn't passed on: this way answers kSuccess in any case.
        device.display.GetRenderer(device.events).RenderImage(*memory);
        return kSuccess;
    }
    if (isShown && memory->GetMemoryType() == kDisplaySurface)
        device.display.UpdateSurfaceMemory(*memory);
    const bool fit = device.capture.GetDisplayMode() & VY_DISPLAY_FIT;
    const uint32_t mode = fit ? VY_RENDER_FIT : VY_RENDER_NORMAL;
    // Without a window there is no target for RenderInto, so image 5 goes to RenderImage when the
    // window is 0, and to RenderInto when there is one. The display memory goes to RenderImage
    // either way.
    return isShown || window == 0 ? device.display.RenderImage(int32_t(id), mode)
                                  : device.display.RenderInto(window, int32_t(id), mode);
}

// The camera delivers what the display can show; when it is gone, what it delivered before.
int ChooseColorMode(CDevice& device, uint32_t mode)
{
    return mode & kOverlayDisplay ? device.SetColorModeForDisplayMode(mode)
                                  : device.SetColorModeFromDesktop(mode);
}

// The order matters: first the camera's color mode, then the display, and white balance only when
// both have worked. A failure of either step chooses the color mode again for the display mode
// still in force and returns the first code.
int SwitchDisplay(CDevice& device, uint32_t mode)
{
    int code = ChooseColorMode(device, mode);
    if (code == kSuccess)
        code = device.capture.SetDisplayMode(mode);
    if (code != kSuccess) {
        std::ignore = ChooseColorMode(device, device.capture.GetDisplayMode()); // the old display stays
        return code;
    }
    // Neither call below is checked. The display has been switched by then, and trouble with white
    // balance doesn't turn that into a failure.
    constexpr uint32_t withoutColor = kMonoDisplay | kBayerDisplay;
    if (mode & withoutColor)
        device.autoWhiteBalance.EnableNoThrow(VY_WB_OFF);
    // With kDirectDrawDisplay but neither of the colorless bits, only the area is set to zeros;
    // automatic white balance isn't switched off.
    if (mode & (withoutColor | kDirectDrawDisplay))
        device.autoWhiteBalance.SetAoi(0, 0, 0, 0);
    return kSuccess;
}

int SetDisplayMode(CDevice& device, uint32_t mode)
{
    Awake(device);
    // The fit bit isn't in this mask, so an overlay may be fitted. It is in the mask for the back
    // buffer, so DirectDraw with back buffer and fit is refused. So are DirectDraw alone and
    // DirectDraw with both overlay and back buffer. Modes without kDirectDrawDisplay skip the
    // test.
    const bool isOverlay = (mode & (kBackBufferDisplay | kOverlayDisplay)) == kOverlayDisplay;
    const bool isBackBuffer =
        (mode & (kBackBufferDisplay | kFitDisplay | kOverlayDisplay)) == kBackBufferDisplay;
    if ((mode & kDirectDrawDisplay) && !isOverlay && !isBackBuffer)
        return kInvalidDisplayMode;

    uint32_t endless = 0;
    bool isPaused = false;
    // The code is ignored. If nothing is written, endless stays 0 and the capture is resumed
    // without asking PrepareSequence.
    device.link.IsLiveEndless(&endless);
    // Must succeed before anything is switched; a failure ends the call with the old display
    // untouched.
    Check(device.capture.Pause(&isPaused));
    // Guarded turns an exception into a code, so that the resuming below is still reached;
    // otherwise a failed switch would leave the capture paused. It stays paused only when endless
    // images were running, the switch worked and PrepareSequence then fails. PrepareSequence isn't
    // called in the other cases.
    const int result = Guarded([&] { Check(SwitchDisplay(device, mode)); });
    // Live images that don't fit the new display end.
    if (isPaused && (!endless || result != kSuccess || device.capture.PrepareSequence() == kSuccess))
        std::ignore = device.capture.Resume(false); // a start that gets lost is made up for later
    return result;
}

// Changes one effect and keeps the others by reading the flags, altering them and writing them
// back. With flags 8, switching 16 on writes 24; switching 8 off afterwards writes 16.
int SetMirror(CDevice& device, uint32_t effect, bool on)
{
    Awake(device);
    uint32_t hasAreas = 0, flags = 0;
    Check(device.sensor.IsMultiAoiApplied(&hasAreas));
    // Refused only when several areas are applied and the sensor does the mirroring itself. That
    // holds for switching off as well.
    Require(!(hasAreas && device.sensor.IsSensorMirror()), kNotSupported);
    // Has to be checked: after a failed read the new flags would be built from 0, and the other
    // effects would be lost.
    Check(device.GetRopEffect(&flags));
    flags = on ? flags | effect : flags & ~effect;
    return device.SetRopEffect(flags);
}

}

extern "C" {

// ---- the window and what it shows

int32_t vy_SetHwnd(uint32_t camera, uint32_t window)
{
    return Call("vy_SetHwnd", camera, [&](CDevice& device) -> Answer {
        if (window == 0)
            return kFailure;
        // This function hands the window to the capture alone, while VY_DIRECT_RENDERER_SET_WINDOW
        // passes it on to the renderer too. Since 0 is refused above, a window can't be taken away
        // here.
        device.capture.SetDisplayWindow(window);
        return kSuccess;
    });
}

int32_t vy_SetDisplayMode(uint32_t camera, int32_t mode)
{
    return Call("vy_SetDisplayMode", camera, [&](CDevice& device) -> Answer {
        // One special number turns the setter into a getter. It is compared before the cast, so it
        // never reaches SetDisplayMode as a set of flags.
        if (mode == VY_GET_DISPLAY_MODE)
            return Value(int32_t(device.capture.GetDisplayMode()));
        return SetDisplayMode(device, uint32_t(mode));
    });
}

int32_t vy_SetRenderMode(uint32_t camera, int32_t mode)
{
    return Call("vy_SetRenderMode", camera, [&](CDevice& device) -> Answer {
        if (mode == VY_GET_RENDER_MODE)
            return Value(int32_t(device.display.GetRenderMode()));
        device.display.SetRenderMode(uint32_t(mode));
        return kSuccess;
    });
}

int32_t vy_SetDisplayPos(uint32_t camera, int32_t x, int32_t y)
{
    return Call("vy_SetDisplayPos", camera, [&](CDevice& device) -> Answer {
        // Both queries are chosen by x alone, and y isn't looked at. The two special numbers
        // therefore can't be used as a horizontal position.
        if (x == VY_GET_DISPLAY_X)
            return Value(device.display.GetDisplayPosition().x);
        if (x == VY_GET_DISPLAY_Y)
            return Value(device.display.GetDisplayPosition().y);
        device.display.SetDisplayPosition(x, y);
        return kSuccess;
    });
}

int32_t vy_RenderBitmap(uint32_t camera, int32_t id, uint32_t target, int32_t mode)
{
    return Call("vy_RenderBitmap", camera, [&](CDevice& device) -> Answer {
        GetLibrary().apiLog.Printf("% d", id);
        // Keeps out 0 and negative ids, which the casts to unsigned below would turn into huge
        // ones.
        Require(id >= 1);
        ImageMemoryDescriptor description;
        // The description itself isn't used: the call is there so that an id without a memory ends
        // here, before anything is drawn.
        Check(device.memory.GetDescriptor(uint32_t(id), description));
        const SettingsLock::Loan loan(device.controls.settingsLock);
        return device.display.RenderInto(target, id, uint32_t(mode));
    });
}

int32_t vy_UpdateDisplay(uint32_t camera)
{
    return Call("vy_UpdateDisplay", camera,
                [](CDevice& device) -> Answer { return DrawMemory(device, ActiveMemory(device)); });
}

int32_t vy_LockDDMem(uint32_t camera, void** memory, int32_t* pitch)
{
    return Call("vy_LockDDMem", camera, [&](CDevice& device) -> Answer {
        const uint32_t id = ActiveMemory(device);
        ImageMemoryDescriptor active;
        if (device.memory.LockImage(id) != kSuccess)
            return kFailure;
        // Noted as soon as the lock is held and before the descriptor is asked for, so
        // vy_UnlockDDMem finds the image even if the next step fails. Either output pointer may be
        // null; the image stays locked all the same.
        device.lockedForDrawing.push_back(id);
        Check(device.memory.GetDescriptor(id, active));
        if (memory)
            *memory = active.address;
        if (pitch)
            *pitch = int32_t(active.pitch);
        return kSuccess;
    });
}

int32_t vy_UnlockDDMem(uint32_t camera)
{
    return Call("vy_UnlockDDMem", camera, [](CDevice& device) -> Answer {
        std::vector<uint32_t>& locked = device.lockedForDrawing; // newer images may have come since
        // The last image locked is the first released: after locking 3 and then 4, the first call
        // draws and unlocks 4, the second 3. With nothing noted, the active image is taken.
        const uint32_t id = locked.empty() ? ActiveMemory(device) : locked.back();
        if (!locked.empty())
            locked.pop_back();
        // Drawn while the lock is still held, so the application's changes are shown before the
        // memory is given up. A failure to draw isn't reported; the answer is that of the
        // unlocking.
        DrawMemory(device, id);
        return device.memory.UnlockImage(id);
    });
}

// ---- drawing over the image

int32_t vy_GetDC(uint32_t camera, uint32_t* drawable)
{
    return Call("vy_GetDC", camera, [&](CDevice& device) -> Answer {
        const uint32_t window = device.capture.GetDisplayWindow();
        if (!drawable || window == 0)
            return kFailure;
        // Only the back buffer has a drawable of its own. In other modes the window's number is
        // handed out, and vy_ReleaseDC recognizes it by comparing it with the window.
        if (ShowsBackBuffer(device))
            return device.surfaces.GetOverlayDC(drawable);
        *drawable = window;
        return kSuccess;
    });
}

int32_t vy_ReleaseDC(uint32_t camera, uint32_t drawable)
{
    return Call("vy_ReleaseDC", camera, [&](CDevice& device) -> Answer {
        if (drawable == 0)
            return kFailure;
        // Also that of a display which has ended meanwhile.
        return drawable == device.capture.GetDisplayWindow() ? kSuccess : device.surfaces.ReleaseOverlayDC();
    });
}

int32_t vy_EnableDDOverlay(uint32_t camera)
{
    return Call("vy_EnableDDOverlay", camera,
                [](CDevice& device) -> Answer { return device.surfaces.EnableOverlay(true); });
}

int32_t vy_DisableDDOverlay(uint32_t camera)
{
    return Call("vy_DisableDDOverlay", camera, [](CDevice& device) -> Answer {
        // The drawable is given back before the overlay is switched off. Its code is dropped, so
        // an application that holds none can still disable the overlay.
        device.surfaces.ReleaseOverlayDC();
        return device.surfaces.EnableOverlay(false);
    });
}

int32_t vy_ShowDDOverlay(uint32_t camera)
{
    return Call("vy_ShowDDOverlay", camera,
                [](CDevice& device) -> Answer { return device.surfaces.ShowOverlay(true); });
}

int32_t vy_HideDDOverlay(uint32_t camera)
{
    return Call("vy_HideDDOverlay", camera,
                [](CDevice& device) -> Answer { return device.surfaces.ShowOverlay(false); });
}

int32_t vy_LockDDOverlayMem(uint32_t camera, void** memory, int32_t* pitch)
{
    return Call("vy_LockDDOverlayMem", camera, [&](CDevice& device) -> Answer {
        if (!ShowsBackBuffer(device))
            return Value(kOnlyForBackBuffer);
        // On failure the address becomes null and the particular code is replaced by kFailure. In
        // a mode without a back buffer the function has already returned and leaves the pointers
        // alone.
        if (device.surfaces.LockOverlayMemory(memory, pitch) == kSuccess)
            return kSuccess;
        if (memory)
            *memory = nullptr;
        return kFailure;
    });
}

int32_t vy_UnlockDDOverlayMem(uint32_t camera)
{
    return Call("vy_UnlockDDOverlayMem", camera,
                [](CDevice& device) -> Answer { return device.surfaces.UnlockOverlayMemory(); });
}

int32_t vy_GetDDOvlSurface(uint32_t camera, void** surface)
{
    return Call("vy_GetDDOvlSurface", camera, [&](CDevice&) -> Answer {
        // A missing argument is told apart from the general failure: the pointer must be there and
        // must itself point to something that isn't null. Beyond that the call can only fail.
        Require(surface && *surface);
        return kFailure; // surfaces have no object that an application could use
    });
}

int32_t vy_SetDDUpdateTime(uint32_t camera, int32_t ms)
{
    return Call("vy_SetDDUpdateTime", camera, [&](CDevice& device) -> Answer {
        if (!ShowsBackBuffer(device))
            return kOnlyForBackBuffer;
        // Values from 21 to 1999 are passed on; the rest become 20. So 5000 gives 20 and not the
        // upper limit.
        return device.surfaces.SetUpdateTimer(ms > 20 && ms < 2000 ? uint32_t(ms) : 20);
    });
}

int32_t vy_SetKeyColor(uint32_t camera, int32_t red, int32_t green, int32_t blue)
{
    return Call("vy_SetKeyColor", camera, [&](CDevice& device) -> Answer {
        // Red sits in the lowest byte, green in the next, blue above. Red 255, green 128 and blue
        // 0 are stored as 0x80FF, from which the query for green takes 0x80FF >> 8 & 0xFF = 128.
        const uint32_t color = device.capture.GetKeyColor();
        switch (red) {
        case VY_GET_KEY_RED:
            return Value(int32_t(color & 0xFF));
        case VY_GET_KEY_GREEN:
            return Value(int32_t(color >> 8 & 0xFF));
        case VY_GET_KEY_BLUE:
            return Value(int32_t(color >> 16 & 0xFF));
        case VY_GET_KEY_COLOR:
            return Value(int32_t(color));
        }
        // Only the low byte of each part counts, so 256 becomes 0. The special numbers are
        // recognized in red alone, before this line.
        device.capture.SetKeyColor((red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16);
        return kSuccess;
    });
}

// ---- mirroring, by the camera

int32_t vy_SetRopEffect(uint32_t camera, int32_t effect, int32_t on, int32_t)
{
    return Call("vy_SetRopEffect", camera, [&](CDevice& device) -> Answer {
        if (effect == VY_GET_MIRROR_CAPS)
            return Value(int32_t(device.sensor.GetSupportedRopEffects()));
        if (effect != VY_GET_MIRROR)
            return SetMirror(device, uint32_t(effect), on != 0);
        // Stays 0, and is reported so, when the flags can't be read: unlike in SetMirror, the code
        // isn't checked.
        uint32_t flags = 0;
        device.GetRopEffect(&flags);
        return Value(int32_t(flags));
    });
}
}
