// The command function of the displays with a thread of their own, and of the overlay over them.
#include "api/command.h"
#include "api/frame.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "display/direct_renderer.h"
#include "display/display.h"
#include "pictures/image_memory.h"

#include <vyra/vyra.h>

namespace {

using Renderer = DirectRendererBackends;
using platform::Size;

VY_PAIR PairOf(Size size)
{
    return {int32_t(size.width), int32_t(size.height)};
}

// The casts go from signed to unsigned, so a negative number wraps: -1 arrives at the renderer as
// 4294967295.
Size SizeOf(VY_PAIR pair)
{
    return {uint32_t(pair.x), uint32_t(pair.y)};
}

// Gives no size on failure: Check leaves by an exception, which ends the calling command with the
// sensor's code.
Size SensorSize(CDevice& device)
{
    SensorInfoRecord info{};
    Check(device.sensor.GetSensorInfo(&info));
    return {info.width, info.height};
}

// Takes exactly four bytes, tested before In reads them. The sensor is asked before the kind is
// judged, so a failure there is reported ahead of an unknown kind.
int CheckKind(CDevice& device, Renderer& renderer, const CommandBuffer& parameter)
{
    Require(parameter.data && parameter.size == sizeof(uint32_t), kNotSupported);
    const Size size = SensorSize(device);
    const uint32_t kind = parameter.In<uint32_t>();
    Require(kind == VY_DISPLAY_DIRECT3D || kind == VY_DISPLAY_OPENGL, kNotSupported);
    // The window comes from the capture because the parameter already carries the kind.
    // VY_DIRECT_RENDERER_CHECK does it the other way round: its parameter may name a window, and
    // the kind is fixed.
    return renderer.CheckSupport(size, device.capture.GetDisplayWindow(),
                                 kind == VY_DISPLAY_DIRECT3D ? Renderer::Direct3d : Renderer::OpenGl);
}

// The shared pointer keeps the memory alive until RenderImage has returned. An unknown id is
// refused before the renderer's kind is looked at, so the two failures stay apart.
int DrawMemory(CDevice& device, Renderer& renderer, uint32_t id)
{
    const std::shared_ptr<CMemoryElement> memory = device.memory.GetElement(id);
    Require(memory != nullptr);
    Require(renderer.GetKind() != Renderer::None, kNotSupported);
    return renderer.RenderImage(*memory);
}

// What works in every display mode.
int CommonCommand(CDevice& device, Renderer& renderer, uint32_t command, const CommandBuffer& parameter)
{
    switch (command) {
    case VY_DIRECT_RENDERER_CHECK: {
        // A parameter of another size is no error here. With size 8, for example, it is ignored
        // and the display's window is checked instead.
        const bool hasWindow = parameter.data && parameter.size == sizeof(uint32_t);
        const uint32_t window = hasWindow ? parameter.In<uint32_t>() : device.capture.GetDisplayWindow();
        return renderer.CheckSupport(SensorSize(device), window, Renderer::Direct3d);
    }
    case VY_DIRECT_RENDERER_CHECK_KIND:
        return CheckKind(device, renderer, parameter);
    }
    // CommandBesideDisplay ends here with commands that neither switch knows.
    // VY_DIRECT_RENDERER_SHOW, for example, gives kFailure as long as the display mode lacks
    // kRendererDisplay.
    return kFailure;
}

// While another display is on, the application may use the renderer for itself.
int CommandBesideDisplay(CDevice& device, Renderer& renderer, uint32_t command,
                         const CommandBuffer& parameter)
{
    switch (command) {
    case VY_DIRECT_RENDERER_CHECK_FORMATS: {
        // The pair carries two formats here, not a position. The check is a static function and
        // needs no renderer that has been set up.
        const VY_PAIR formats = parameter.In<VY_PAIR>();
        return Renderer::CheckFormatConversion(uint32_t(formats.x), uint32_t(formats.y));
    }
    case VY_DIRECT_RENDERER_INIT: {
        const VY_RENDERER wanted = parameter.In<VY_RENDERER>();
        // Goes through the capture and not straight to the renderer, and the kind is fixed to
        // Direct3d. Scaling counts as on only for the value 1; 0 and 2 both mean off.
        return device.capture.InitDirectRenderer(Renderer::Direct3d, wanted.mode, wanted.width, wanted.height,
                                                 wanted.window, wanted.scaling == 1);
    }
    case VY_DIRECT_RENDERER_EXIT:
        return renderer.Exit();
    case VY_DIRECT_RENDERER_DRAW:
        // The parameter is the id of a memory. While the renderer is the display, the same command
        // takes no parameter and draws the newest image, see DrawActiveMemory.
        return DrawMemory(device, renderer, parameter.In<uint32_t>());
    }
    return CommonCommand(device, renderer, command, parameter);
}

// The parameter must be null with size 0. An application that passes an id, as it may beside
// another display, is refused and doesn't get a different image than it asked for.
int DrawActiveMemory(CDevice& device, Renderer& renderer, const CommandBuffer& parameter)
{
    Require(!parameter.data && parameter.size == 0);
    ActiveImageState state;
    Check(device.capture.GetActiveImageState(state));
    return DrawMemory(device, renderer, state.lastImage);
}

int DescribeDisplayMemory(CDevice& device, const CommandBuffer& parameter)
{
    return parameter.Out<VY_RENDERER_IMAGE>([&](VY_RENDERER_IMAGE& image) {
        ImageMemoryDescriptor memory;
        // The code is kept until the record has been filled, so the fields are assigned whether or
        // not lending worked; the code then tells which.
        const int code = device.memory.LendDisplayMemory(memory);
        image = {memory.address, memory.pitch, uint32_t(memory.width), uint32_t(memory.height),
                 uint32_t(memory.bitsPerPixel)};
        return code;
    });
}

// The last stop for commands while the renderer is the display: what DisplayCommand doesn't handle
// comes here, and what has no case here either ends with kFailure.
int OverlayCommand(Renderer& renderer, uint32_t command, const CommandBuffer& parameter)
{
    switch (command) {
    case VY_DIRECT_RENDERER_GET_DC:
        return parameter.Out<uint32_t>([&](uint32_t& drawable) { return renderer.GetOverlayDC(&drawable); });
    case VY_DIRECT_RENDERER_RELEASE_DC:
        return renderer.ReleaseOverlayDC();
    case VY_DIRECT_RENDERER_OVERLAY_MEMORY:
        Require(parameter.data != nullptr);
        return renderer.GetOverlayMemory(static_cast<void**>(parameter.data));
    case VY_DIRECT_RENDERER_UPDATE_OVERLAY:
        return renderer.RefreshOverlay();
    case VY_DIRECT_RENDERER_LOAD_OVERLAY:
        Require(parameter.data != nullptr);
        return renderer.LoadOverlayFromFile(static_cast<const char*>(parameter.data));
    case VY_DIRECT_RENDERER_SHOW:
    case VY_DIRECT_RENDERER_HIDE:
        // Both commands share the call, and the comparison gives the switch: true for SHOW, false
        // for HIDE. The alpha commands below work the same way.
        return renderer.ShowOverlay(command == VY_DIRECT_RENDERER_SHOW);
    case VY_DIRECT_RENDERER_CLEAR:
        return renderer.ClearOverlay();
    case VY_DIRECT_RENDERER_ALPHA_ON:
    case VY_DIRECT_RENDERER_ALPHA_OFF:
        return renderer.SetOverlayAlpha(command == VY_DIRECT_RENDERER_ALPHA_ON);
    case VY_DIRECT_RENDERER_OVERLAY_MAX:
        return parameter.Out<VY_PAIR>([&](VY_PAIR& pair) {
            // Starts at zero, so the pair is 0, 0 when the renderer fails without writing a size.
            Size size{};
            const int code = renderer.GetMaxOverlaySize(&size);
            pair = PairOf(size);
            return code;
        });
    case VY_DIRECT_RENDERER_OVERLAY_SIZE:
        // Out takes two forms of function: this one just returns the value, while the one above
        // fills a reference and returns a code, for calls that can fail.
        return parameter.Out<VY_PAIR>([&] { return PairOf(renderer.GetOverlaySize()); });
    case VY_DIRECT_RENDERER_SET_OVERLAY_SIZE:
        return renderer.SetOverlaySize(SizeOf(parameter.In<VY_PAIR>()));
    case VY_DIRECT_RENDERER_SET_OVERLAY_POS: {
        const VY_PAIR position = parameter.In<VY_PAIR>();
        return renderer.SetOverlayPosition(uint32_t(position.x), uint32_t(position.y));
    }
    case VY_DIRECT_RENDERER_GET_KEY_COLOR:
        return parameter.Out<VY_KEY_COLOR>([&] { return renderer.GetKeyColor(); });
    case VY_DIRECT_RENDERER_SET_KEY_COLOR:
        return renderer.SetKeyColor(parameter.In<VY_KEY_COLOR>());
    }
    return kFailure;
}

// Handles the display's own commands, sends the two checks to CommonCommand and the rest to
// OverlayCommand. VY_DIRECT_RENDERER_INIT, EXIT and CHECK_FORMATS have no case along this way, so
// they end with kFailure while the renderer is the display.
int DisplayCommand(CDevice& device, Renderer& renderer, uint32_t command, const CommandBuffer& parameter)
{
    switch (command) {
    case VY_DIRECT_RENDERER_SET_WINDOW:
        // The capture gets the window first and the renderer then takes what the capture holds, so
        // both work with the same one. When SetWindow fails, the capture keeps the new window.
        device.capture.SetDisplayWindow(parameter.In<uint32_t>());
        return renderer.SetWindow(device.capture.GetDisplayWindow());
    case VY_DIRECT_RENDERER_STRETCH:
        // The names cross over: STRETCH means FitToWindow, whereas FIT_WINDOW below means Canvas.
        return renderer.SetScaling(Renderer::Scaling::FitToWindow);
    case VY_DIRECT_RENDERER_NORMAL:
        return renderer.SetScaling(Renderer::Scaling::Native);
    case VY_DIRECT_RENDERER_FIT_WINDOW:
        return renderer.SetScaling(Renderer::Scaling::Canvas);
    case VY_DIRECT_RENDERER_VSYNC_ON:
    case VY_DIRECT_RENDERER_VSYNC_OFF:
        return renderer.SetVsync(command == VY_DIRECT_RENDERER_VSYNC_ON);
    case VY_DIRECT_RENDERER_SET_SCAN_LINE:
        // The value is dropped. What In refuses about the parameter is reported before
        // kNotSupported.
        parameter.In<uint32_t>();
        return kNotSupported; // nobody tells where the screen is being refreshed
    case VY_DIRECT_RENDERER_SCAN_LINES:
        return parameter.Out<VY_PAIR>([&](VY_PAIR& range) {
            // The range is -1, -1 for each kind of renderer. Only the code differs: with Direct3d
            // the call succeeds, otherwise it gives kNotSupported.
            range = {-1, -1};
            return renderer.GetKind() == Renderer::Direct3d ? kSuccess : kNotSupported;
        });
    case VY_DIRECT_RENDERER_STEAL:
        return device.StealVideo(parameter.In<uint32_t>());
    case VY_DIRECT_RENDERER_SET_STEAL_MODE:
        renderer.SetStealColorMode(parameter.In<uint32_t>());
        return kSuccess;
    case VY_DIRECT_RENDERER_GET_STEAL_MODE:
        return parameter.Out<uint32_t>([&] { return renderer.GetStealColorMode(); });
    case VY_DIRECT_RENDERER_DRAW:
        return DrawActiveMemory(device, renderer, parameter);
    case VY_DIRECT_RENDERER_IMAGE:
        return DescribeDisplayMemory(device, parameter);
    case VY_DIRECT_RENDERER_CHECK:
    case VY_DIRECT_RENDERER_CHECK_KIND:
        return CommonCommand(device, renderer, command, parameter);
    }
    return OverlayCommand(renderer, command, parameter);
}

}

extern "C" int32_t vy_DirectRenderer(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_DirectRenderer", camera, [&](CDevice& device) -> Answer {
        Renderer& renderer = device.display.GetRenderer(device.events);
        // The mode is read anew in each call, so the same command number can mean something else
        // after the display has changed.
        const bool isOn = device.capture.GetDisplayMode() & kRendererDisplay;
        // Both functions have the same signature, so the condition picks one and calls it with the
        // shared arguments.
        return (isOn ? DisplayCommand : CommandBesideDisplay)(device, renderer, command, {parameter, size});
    });
}
