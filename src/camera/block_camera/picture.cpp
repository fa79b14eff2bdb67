// What the module does to the picture: zoom, sharpness, saturation, noise and dynamic range.
#include "base/command_buffer.h"
#include "camera/block_camera/fcbma130.h"
#include "camera/level_command.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

using namespace camera::block_camera;

namespace camera {

namespace {

using ZoomFactors = std::array<double, 61>;

// From 1 to 16.
const ZoomFactors& Factors()
{
    // Computed once, at the first call. Fifteen steps double the factor: entry 15 is 2 and entry
    // 60 is 16. The values ascend, as the binary search in Zoom requires.
    static const ZoomFactors factors = [] {
        ZoomFactors all{};
        for (size_t n = 0; n < all.size(); ++n)
            all[n] = std::pow(2, static_cast<double>(n) / 15);
        return all;
    }();
    return factors;
}

uint32_t Switch(const CommandBuffer& buffer)
{
    const auto on = buffer.In();
    // Refuses anything but 0 and 1, so the callers can pass the value on to the module as it is.
    Require(on <= 1);
    return on;
}

}

int CCameraSonyFCBMA130::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return AdjustLevel(command, {buffer, size, kNullPointer}, Command::SetSharpness, m_set.sharpness, 8);
}

int CCameraSonyFCBMA130::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return AdjustLevel(command, {buffer, size, kNullPointer}, Command::SetSaturation, m_set.saturation, 32);
}

int CCameraSonyFCBMA130::AdjustLevel(uint32_t command, const CommandBuffer& buffer, Command setter,
                                     int32_t& level, int32_t most)
{
    // A negative level goes out as two's complement: -8 becomes 0xF8. The setting changes only
    // after the module has taken the command, so a failure keeps the old level.
    const auto set = [&](int32_t wanted) {
        m_module.Send(setter, static_cast<uint8_t>(wanted));
        level = wanted;
    };
    return Guarded([&] { RunLevelCommand(command, buffer, {level, -most, most}, set, kInvalidParameter); });
}

int CCameraSonyFCBMA130::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    constexpr size_t kUnzoomedStep = 64;
    const CommandBuffer data{buffer, size, kNullPointer};
    const ZoomFactors& factors = Factors();
    return Guarded([&] {
        switch (command) {
        case VY_ZOOM_CAPS:
            return data.Put(1);
        case VY_ZOOM_COUNT:
            return data.Put(static_cast<uint32_t>(factors.size()));
        case VY_ZOOM_LIST:
            return CommandBuffer{buffer, size}.PutRecord(factors);
        case VY_ZOOM_SET: {
            // Takes the first factor that isn't below the wanted one: 1.5 finds entry 9, about
            // 1.516. The small allowance lets a listed factor that lost digits on its way find
            // itself, not the next. Factors below 1 give 1, and those above 16 are refused.
            const auto factor = std::ranges::lower_bound(factors, data.In<double>() - kLostDigits);
            Require(factor != factors.end());
            // The module counts downwards: factor 1 is step 64, entry 9 is 55 and factor 16 is
            // step 4.
            const auto step = static_cast<uint8_t>(kUnzoomedStep - (factor - factors.begin()));
            m_module.Do(Command::SetZoom, step, Report::Zoomed, 2000);
            // Keeps the factor really used, so VY_ZOOM_GET may answer with a little more than was
            // asked for.
            m_set.zoom = *factor;
            return;
        }
        case VY_ZOOM_GET:
            return data.PutRecord(m_set.zoom);
        case VY_ZOOM_DEFAULT:
            return data.PutRecord(factors[0]);
        default:
            throw VYIErrorException(kInvalidParameter);
        }
    });
}

int CCameraSonyFCBMA130::DeviceFeature(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { FeatureCommand(command, {buffer, size, kNullPointer}); });
}

void CCameraSonyFCBMA130::FeatureCommand(uint32_t command, const CommandBuffer& buffer)
{
    constexpr uint32_t kStamp = 0x8006, kHasStamp = 0x8007;
    switch (command) {
    case VY_DEVICE_FEATURE_CAPS:
        return buffer.Put(VY_FEATURE_NOISE | VY_FEATURE_WIDE_RANGE);
    case VY_DEVICE_FEATURE_SET_NOISE: {
        const uint32_t on = Switch(buffer);
        m_module.Write(Register::NoiseReduction, static_cast<uint8_t>(on));
        // Enters the current mode again after the register is written. The setting is stored only
        // when both have worked. Wide range below needs no such restart, just its own command and
        // report.
        ApplyMode(m_set.state);
        m_set.reducesNoise = on;
        return;
    }
    case VY_DEVICE_FEATURE_GET_NOISE:
        return buffer.Put(m_set.reducesNoise);
    case VY_DEVICE_FEATURE_SET_WIDE_RANGE: {
        const uint32_t on = Switch(buffer);
        m_module.Do(Command::SetWideRange, static_cast<uint8_t>(on), Report::WideRangeSet, 2000);
        m_set.wideRange = on;
        return;
    }
    case VY_DEVICE_FEATURE_GET_WIDE_RANGE:
        return buffer.Put(m_set.wideRange);
    case VY_DEVICE_FEATURE_NOISE_DEFAULT:
    case VY_DEVICE_FEATURE_WIDE_RANGE_DEFAULT:
        return buffer.Put(0);
    case kStamp: {
        const std::string text = m_module.ReadStamp();
        // The size must exceed the length, to leave room for the closing zero: a stamp of 18
        // characters needs 19 bytes.
        Require(buffer.data && buffer.size > text.size());
        std::memcpy(buffer.data, text.c_str(), text.size() + 1);
        return;
    }
    case kHasStamp:
        // Answered without asking the module, so reading the stamp itself may still fail.
        return buffer.Put(1);
    default:
        throw VYIErrorException(kNotSupportedByCamera);
    }
}

}
