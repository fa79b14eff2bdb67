// Focus, digital zoom and image stabilization, which the MCB1172 does itself.
#include "camera/mcb1172_module/mcb1172.h"

#include <array>
#include <cmath>

namespace camera::mcb1172 {
namespace {

enum Execution : uint8_t
{
    ExecuteManualFocus = 0xE7,
    ExecuteRefresh = 0xEF,
};

constexpr uint8_t kOn = 0, kOff = 0x80; // of command AutoFocus
constexpr uint32_t kFocusCaps = 0x17;

// Step 60 is the last, four doublings above step 0, so the factors run from 1 to 16.
constexpr int kZoomSteps = 61, kStepsPerDoubling = 15;

double ZoomAt(uint32_t step)
{
    return std::exp2(double(step) / kStepsPerDoubling);
}

uint32_t StepOfZoom(double factor)
{
    uint32_t step = 0;
    // Stops at the first step above the factor or at the last one; the nearer of it and the step
    // before wins. A factor of 2.03 stops at step 16 (about 2.09) and yields step 15 (2.0). Below
    // 1 gives 0, above 16 gives 60.
    while (step < kZoomSteps - 1 && ZoomAt(step) <= factor)
        ++step;
    const bool isLowerNearer = step > 0 && factor - ZoomAt(step - 1) < ZoomAt(step) - factor;
    return isLowerNearer ? step - 1 : step;
}

}

// ---- Focus

void CSonyMCB1172::SetAutoFocus(bool on)
{
    m_processor.Tell(AutoFocus, on ? kOn : kOff);
    m_autoFocus = on;
    // A position set by hand no longer holds once the module focuses by itself.
    if (on)
        m_focusPosition = 0;
}

void CSonyMCB1172::SetManualFocus(uint32_t position)
{
    // Cleared before the check, so a refused position or a failed command leaves 0 and not a
    // position that may be wrong.
    m_focusPosition = 0;
    Require(position >= 1 && position <= kFreeFocus);
    // The processor counts the other way: position 1 is sent as 128 and position 129 as 0.
    m_processor.TellAndExecute(ManualFocus, uint8_t(kFreeFocus - position), ExecuteManualFocus);
    m_focusPosition = position;
}

uint32_t CSonyMCB1172::ReadFocusRange()
{
    constexpr uint8_t lastMonitoring = 0x30;
    constexpr uint32_t ranges[]{100, 500, 20000}; // mm
    // In states below 0x30 the register is refreshed first; in the others it is read as it stands.
    // A register of 2 means 500 mm, while 0 or more than 3 is a failure.
    if (m_state < lastMonitoring)
        m_processor.TellAndExecute(RefreshResult, FocusRange, ExecuteRefresh);
    const uint8_t range = m_processor.ReadByte(FocusRange);
    Require(range >= 1 && range <= std::size(ranges), kFailure);
    return ranges[range - 1];
}

int CSonyMCB1172::Focus(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer = NumberIn(data, size);
    return Guarded([&] {
        switch (command) {
        case VY_FOCUS_CAPS:
            return buffer.Put(kFocusCaps);
        case VY_FOCUS_AUTO_OFF:
            return SetAutoFocus(false);
        case VY_FOCUS_AUTO_ON:
            return SetAutoFocus(true);
        case VY_FOCUS_GET_AUTO:
            return buffer.Put(m_autoFocus);
        case VY_FOCUS_RANGE:
            Require(!IsTriggered(), kWrongCaptureMode);
            return buffer.Put(ReadFocusRange());
        case VY_FOCUS_SET: {
            const auto position = buffer.In<uint32_t>();
            Require(!IsTriggered(), kWrongCaptureMode);
            // Must come before SetManualFocus(), which doesn't turn automatic focus off itself.
            SetAutoFocus(false);
            return SetManualFocus(position);
        }
        case VY_FOCUS_GET:
            return buffer.Put(m_focusPosition);
        case VY_FOCUS_MIN:
        case VY_FOCUS_INC:
            return buffer.Put(1);
        case VY_FOCUS_MAX:
            return buffer.Put(kFreeFocus);
        case VY_FOCUS_FACES_ON:
        case VY_FOCUS_FACES_OFF:
            return SetFaceSwitch(FocusFaces, command == VY_FOCUS_FACES_ON);
        case VY_FOCUS_GET_FACES:
            // FocusFaces is bit 0, so the result is already 0 or 1 and needs no comparison.
            return buffer.Put(m_faceSwitches & FocusFaces);
        default:
            throw VYIErrorException(kNotSupported);
        }
    });
}

// ---- Zoom

void CSonyMCB1172::SetZoom(double factor)
{
    constexpr uint8_t unmagnified = 64;
    const uint32_t step = StepOfZoom(factor);
    // The number sent falls as the zoom grows: step 0 is sent as 64 and step 60 as 4.
    m_processor.Tell(mcb1172::Zoom, uint8_t(unmagnified - step));
    m_zoomStep = step;
}

int CSonyMCB1172::Zoom(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer{data, size};
    return Guarded([&] {
        switch (command) {
        case VY_ZOOM_CAPS:
            return buffer.Put(1);
        case VY_ZOOM_COUNT:
            return buffer.Put(kZoomSteps);
        case VY_ZOOM_LIST: {
            std::array<double, kZoomSteps> factors;
            for (uint32_t step = 0; step < kZoomSteps; ++step)
                factors[step] = ZoomAt(step);
            return buffer.PutRecord(factors);
        }
        case VY_ZOOM_SET:
            return SetZoom(buffer.In<double>());
        case VY_ZOOM_GET:
            // Tells the factor of the step in use, not the one asked for: after setting 2.03 this
            // gives 2.0.
            return buffer.PutRecord(ZoomAt(m_zoomStep));
        default:
            throw VYIErrorException(kInvalidParameter);
        }
    });
}

// ---- Stabilization

int CSonyMCB1172::ImageStabilization(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer = NumberIn(data, size);
    return Guarded([&] {
        switch (command) {
        case VY_IMAGE_STABILIZATION_CAPS:
            return buffer.Put(1);
        case VY_IMAGE_STABILIZATION_OFF:
        case VY_IMAGE_STABILIZATION_ON: {
            const bool on = command == VY_IMAGE_STABILIZATION_ON;
            Require(!IsTriggered(), kWrongCaptureMode);
            Require(m_state >= Monitoring && m_state < MonitoringLast, kFailure);
            // The new value is passed on directly and kept only on success; a later
            // ApplyMonitoringMode() works from m_stabilized and so repeats what the module last
            // accepted.
            ApplyMonitoringMode(on);
            m_stabilized = on;
            return;
        }
        case VY_IMAGE_STABILIZATION_GET:
            return buffer.Put(m_stabilized);
        default:
            throw VYIErrorException(kNotSupported);
        }
    });
}

}
