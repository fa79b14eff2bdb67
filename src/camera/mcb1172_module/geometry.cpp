// Sizes and clocks of the MCB1172. Which clocks a size has depends on the trigger.
#include "camera/mcb1172_module/mcb1172.h"

#include <cstring>

namespace camera::mcb1172 {
namespace {

constexpr uint8_t kOrientationDone = 0xE6;

constexpr uint32_t ModesOf(const OutputSize& size)
{
    constexpr uint32_t triggered = 0x30, free = 0x03;
    return size.live ? triggered | free : triggered;
}

void Describe(const OutputSize& size, VY_IMAGE_FORMAT* format)
{
    *format = {};
    format->id = size.id;
    format->width = size.width;
    format->height = size.height;
    format->modes = ModesOf(size);
    std::strncpy(format->caption, size.caption, sizeof format->caption - 1);
}

int FillList(void* buffer, uint32_t size)
{
    constexpr uint32_t header = offsetof(VY_IMAGE_FORMAT_LIST, formats);
    if (!buffer || size < header + sizeof(VY_IMAGE_FORMAT))
        return kInvalidParameter;
    auto* list = static_cast<VY_IMAGE_FORMAT_LIST*>(buffer);
    const uint64_t room = (size - header) / sizeof(VY_IMAGE_FORMAT);
    if (list->format_size != sizeof(VY_IMAGE_FORMAT) || list->count > room)
        return kInvalidParameter;
    const auto sizes = OutputSizes();
    for (uint32_t i = 0; i < list->count; ++i) {
        list->formats[i] = {};
        if (i < sizes.size())
            Describe(sizes[i], &list->formats[i]);
    }
    return kSuccess;
}

}

const OutputSize& CSonyMCB1172::Size() const
{
    return *FindByCode(m_formatCode);
}

bool CSonyMCB1172::UsesRegisterSetB() const
{
    return m_formatCode >= 9 && (m_smallSizesUseSetB || !Size().registerSetA);
}

ClockPair CSonyMCB1172::ClocksOf(const OutputSize& size) const
{
    if (!IsTriggered())
        return size.free;
    return m_triggerUsedSetB ? size.triggeredB : size.triggeredA;
}

uint8_t CSonyMCB1172::ClockForSize() const
{
    constexpr uint8_t fast = 10; // of the application's clocks
    const OutputSize& size = Size();
    const ClockPair triggered = m_triggerUsedSetB || !size.registerSetA ? size.triggeredB : size.triggeredA;
    const uint8_t high = IsTriggered() ? triggered.high : size.free.high;
    if (!IsTriggered() && size.slowOnly)
        return kSlow;
    return m_lowClock && high >= fast ? kSlow : kFast;
}

void CSonyMCB1172::UseSize(const OutputSize& size)
{
    m_formatCode = size.code;
    if (IsTriggered()) {
        ReturnToMonitoring();
        ApplyTriggerSetup();
    } else {
        ApplyMonitoringMode();
    }
    if (m_device.queue.IsBoardFamily40())
        SwitchModuleClock(ClockForSize());
}

int CSonyMCB1172::SetAoi(int32_t x0, int32_t y0, int32_t x1, int32_t y1, uint32_t)
{
    const OutputSize* size = FindBySize(uint32_t(x1 - x0) + 1, uint32_t(y1 - y0) + 1);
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

// The processor turns the picture by a number of its own.
int CSonyMCB1172::SetMirror(uint32_t mode)
{
    constexpr uint8_t upright = 31, upsideDown = 21, notMirrored = 0x05;
    if (IsTriggered())
        return kWrongCaptureMode;
    uint8_t orientation = mode & VY_MIRROR_UP_DOWN ? upsideDown : upright;
    if (mode & VY_MIRROR_LEFT_RIGHT)
        orientation &= ~notMirrored;
    const int code = Guarded([&] { m_processor.TellAndExecute(Orientation, orientation, kOrientationDone); });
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
    switch (command) {
    case VY_IMAGE_FORMAT_COUNT:
        return Guarded([&] { CommandBuffer{buffer, size}.Put(uint32_t(OutputSizes().size())); });
    case VY_IMAGE_FORMAT_LIST_GET:
        return FillList(buffer, size);
    case VY_IMAGE_FORMAT_ANY_AREA:
        return Guarded([&] { CommandBuffer{buffer, size}.Put(0); });
    case kDescribeFormat: {
        const OutputSize* found = buffer && size >= sizeof(VY_IMAGE_FORMAT)
                                      ? FindById(static_cast<VY_IMAGE_FORMAT*>(buffer)->id)
                                      : nullptr;
        if (!found)
            return buffer && size >= sizeof(VY_IMAGE_FORMAT) ? kFailure : kInvalidParameter;
        Describe(*found, static_cast<VY_IMAGE_FORMAT*>(buffer));
        return kSuccess;
    }
    default:
        return kInvalidParameter;
    }
}

// How the smaller sizes are set up.
int CSonyMCB1172::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    constexpr uint32_t caps = 0x10;
    return Guarded([&] {
        const CommandBuffer buffer{data, size};
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            return buffer.Put(caps);
        case VY_DEVICE_FEATURE_SET_REGISTER_SET:
            m_smallSizesUseSetB = buffer.In<uint32_t>() == 1;
            return UseSize(Size());
        case VY_DEVICE_FEATURE_GET_REGISTER_SET:
            return buffer.Put(m_smallSizesUseSetB);
        case VY_DEVICE_FEATURE_REGISTER_SET_DEFAULT:
            return buffer.Put(1);
        default:
            throw VYIErrorException(kInvalidParameter);
        }
    });
}

}
