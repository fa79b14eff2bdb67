/*
 * Splits values and transfers into single registers, and works out the window of sensors whose
 * registers don't tell it. The helpers for several bytes go straight to the register memory, so a
 * chip's own Read and Write don't see them, while Transfer goes through both. AsConfigured starts
 * from the capture configuration instead.
 */
#include "drivers/sim/chip.h"

#include <algorithm>

namespace sim {

uint32_t Component::GetHighFirst(uint32_t device, uint32_t address, int bytes) const
{
    uint32_t value = 0;
    for (int n = 0; n < bytes; ++n)
        value = value << 8 | (Get(device, address + n) & 0xFF);
    return value;
}

uint32_t Component::GetLowFirst(uint32_t device, uint32_t address, int bytes) const
{
    uint32_t value = 0;
    for (int n = bytes; n-- > 0;)
        value = value << 8 | (Get(device, address + n) & 0xFF);
    return value;
}

void Component::SetHighFirst(uint32_t device, uint32_t address, int bytes, uint32_t value)
{
    for (int n = bytes; n-- > 0; value >>= 8)
        Set(device, address + n, value & 0xFF);
}

bool Chip::Transfer(const Access& access)
{
    uint32_t address = access.address;
    for (size_t at = 0; at < access.data.size(); at += access.width, ++address) {
        const Buffer bytes = access.data.subspan(at, std::min(access.width, access.data.size() - at));
        if (access.write)
            Write(access.device, address, BigEndian(bytes));
        else if (m_registers.IsFixed(access.device, address))
            PutBigEndian(bytes, Get(access.device, address));
        else
            PutBigEndian(bytes, Read(access.device, address));
    }
    return true;
}

Output Chip::AsConfigured(const Situation& situation) const
{
    const auto axis = [&](int first, int count, int inSensor, int onBoard) {
        // The window is widened by both factors but reduced only by the sensor's: a width of 320
        // with 2 and 2 covers 1280 columns, of which 640 go to the board.
        const int factor = inSensor * onBoard;
        return Axis(first * factor, count * factor).Reduced(inSensor, sensor.colour ? kInPairs : kSingly);
    };
    const CaptureGeometryRecord& is = situation.config.geometry;
    return {
        .columns =
            axis(situation.left, situation.width, ConfiguredFactor(is.horizontalFactor, is.horizontalFactor2),
                 ConfiguredFactor(is.binningHorizontal.value, is.subsamplingHorizontal.value)),
        .rows = axis(situation.top, situation.height, ConfiguredFactor(is.verticalFactor, is.verticalFactor2),
                     ConfiguredFactor(is.binningVertical.value, is.subsamplingVertical.value)),
    };
}

}
