// Sizes and clocks of the MCB1172. Which clocks a size has depends on the trigger.
#include "camera/mcb1172_module/mcb1172.h"

#include <algorithm>
#include <cstring>

namespace camera::mcb1172 {
namespace {

constexpr uint8_t kOrientationDone = 0xE6;

// In the list, the sizes are called otherwise than those of other cameras.
void PutCaptions(void* list)
{
    constexpr size_t placeOfCount = 4, placeOfFormats = 24;
    auto* bytes = static_cast<uint8_t*>(list);
    uint32_t count = 0;
    std::memcpy(&count, bytes + placeOfCount, sizeof count);
    auto* format = reinterpret_cast<VY_IMAGE_FORMAT*>(bytes + placeOfFormats);
    // Captions go by position: entry n gets the caption of size n, so the order must stay the one
    // in which the constructor adds the formats. The smaller of the two counts bounds the loop.
    for (const OutputSize& size : OutputSizes().first(std::min<size_t>(count, OutputSizes().size())))
        std::strcpy(format++->caption, size.caption);
}

}

const OutputSize& CSonyMCB1172::Size() const
{
    // The result of FindByCode() isn't checked here, so m_formatCode must hold the code of a size
    // in the table.
    return *FindByCode(m_formatCode);
}

bool CSonyMCB1172::UsesRegisterSetB() const
{
    // Codes below 9 use register set A whatever was chosen; from 9 on, set B serves by choice or
    // because the size has no set A.
    return m_formatCode >= 9 && (m_smallSizesUseSetB || !Size().registerSetA);
}

ClockPair CSonyMCB1172::ClocksOf(const OutputSize& size) const
{
    if (!IsTriggered())
        return size.free;
    // Goes by the set that ApplyTriggerSetup() last wrote, not by the present choice, which the
    // module may not have yet.
    return m_triggerUsedSetB ? size.triggeredB : size.triggeredA;
}

uint8_t CSonyMCB1172::ClockForSize() const
{
    constexpr uint8_t fast = 10; // of the application's clocks
    const OutputSize& size = Size();
    // SetTriggerMode() asks before ApplyTriggerSetup() renews m_triggerUsedSetB, so a size without
    // set A is sent to the B clocks here.
    const ClockPair triggered = m_triggerUsedSetB || !size.registerSetA ? size.triggeredB : size.triggeredA;
    const uint8_t high = IsTriggered() ? triggered.high : size.free.high;
    if (!IsTriggered() && size.slowOnly)
        return kSlow;
    // The low clock slows the processor only where the size's high clock is at least 10: with a
    // high clock of 8 the answer is kFast even when m_lowClock is on.
    return m_lowClock && high >= fast ? kSlow : kFast;
}

void CSonyMCB1172::UseSize(const OutputSize& size)
{
    // Set first, since the steps below ask Size() or write this code; SetAoi() puts the old one
    // back on failure.
    m_formatCode = size.code;
    if (IsTriggered()) {
        ReturnToMonitoring();
        ApplyTriggerSetup();
        WriteStillSize();
    } else {
        ApplyMonitoringMode();
    }
    if (m_device.link.board.IsUsb2())
        SwitchModuleClock(ClockForSize());
}

int CSonyMCB1172::SetAoi(const Rect& area, bool)
{
    const OutputSize* size = FindBySize(area.width(), area.height());
    if (!size)
        return kInvalidParameter;
    if (!size->live && !IsTriggered())
        return kWrongCaptureMode;
    const uint8_t before = m_formatCode;
    const int code = Guarded([&] { UseSize(*size); });
    if (code != kSuccess)
        m_formatCode = before;
    return code;
}

void CSonyMCB1172::SetOrientation(uint8_t orientation)
{
    m_processor.TellAndExecute(Orientation, orientation, kOrientationDone);
}

// The processor turns the picture by a number of its own.
int CSonyMCB1172::SetMirror(uint32_t mode)
{
    constexpr uint8_t upright = 31, upsideDown = 21, notMirrored = 0x05;
    constexpr uint32_t upDownByModule = 0x100; // as VY_MIRROR_UP_DOWN
    if (IsTriggered())
        return kWrongCaptureMode;
    uint8_t orientation = mode & (VY_MIRROR_UP_DOWN | upDownByModule) ? upsideDown : upright;
    // Clearing bits 0 and 2 mirrors left to right: 31 becomes 26 and 21 becomes 16.
    if (mode & VY_MIRROR_LEFT_RIGHT)
        orientation &= ~notMirrored;
    const int code = Guarded([&] { SetOrientation(orientation); });
    if (code == kSuccess)
        m_mirror = mode;
    return code;
}

int CSonyMCB1172::ApplyPixelClock(uint32_t clock, uint32_t)
{
    const auto [low, high] = Clocks();
    if (clock != low && clock != high)
        return kInvalidParameter;
    if (low == high)
        return kSuccess;
    return Guarded([&] {
        // m_lowClock changes only after the switch has succeeded, so CurrentClock() goes on by the
        // old choice after a failure.
        SwitchModuleClock(clock == low ? kSlow : kFast);
        m_lowClock = clock == low;
    });
}

int CSonyMCB1172::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    const auto [low, high] = Clocks();
    *minimum = low;
    *maximum = high;
    return kSuccess;
}

int CSonyMCB1172::ImageFormat(uint32_t command, void* buffer, uint32_t size)
{
    constexpr uint32_t asked = 0x20; // among the modes of a single format, not of the list
    return Guarded([&] {
        if (command == VY_IMAGE_FORMAT_ANY_SIZE)
            return CommandBuffer{buffer, size}.Put(0);
        // Check() throws when the base call fails, so captions and mode bits go only into a buffer
        // that was filled.
        Check(CCamera::ImageFormat(command, buffer, size));
        if (command == VY_IMAGE_FORMAT_LIST)
            PutCaptions(buffer);
        if (command == VY_IMAGE_FORMAT_GET)
            static_cast<VY_IMAGE_FORMAT*>(buffer)->modes |= asked;
    });
}

// How the smaller sizes are set up.
int CSonyMCB1172::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    enum
    {
        SetRegisterSet = 8,
        GetRegisterSet = 9,
        RegisterSetDefault = 10,
    };
    constexpr uint32_t canChooseRegisterSet = 0x10;
    return Guarded([&] {
        const CommandBuffer buffer{data, size};
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            return buffer.Put(canChooseRegisterSet);
        case SetRegisterSet:
            m_smallSizesUseSetB = buffer.In<uint32_t>() == 1;
            // A new choice of register set reaches the module only when a size is set, so the
            // present size is set again.
            return UseSize(Size());
        case GetRegisterSet:
            return buffer.Put(m_smallSizesUseSetB);
        case RegisterSetDefault:
            return buffer.Put(1);
        default:
            throw VYIErrorException(kNotSupportedByCamera);
        }
    });
}

}
