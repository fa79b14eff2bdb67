// Which pixel clocks the camera offers, and who may convert its images at them.
#include "camera/cmosis/cmv_camera.h"

#include "img/color_mode_groups.h"
#include "oslib/one_of.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

// Groups of color modes; RGB counts as BGR.
bool HasColors(uint32_t mode)
{
    return IsOneOf(mode & 0x7F, {VY_CM_BGRA8_PACKED, VY_CM_BGR8_PACKED, VY_CM_BGR565_PACKED,
                                 VY_CM_BGRY8_PACKED, VY_CM_BGR10_PACKED});
}

bool IsGrey(uint32_t mode)
{
    return IsOneOf(mode & 0x7F, {VY_CM_MONO8, VY_CM_MONO12, VY_CM_MONO16});
}

// Guards the casts to Depth below: only 2 and 4 are depths, whatever number the caller passes.
bool IsDepth(uint32_t depth)
{
    return depth == uint32_t(Depth::Bits10) || depth == uint32_t(Depth::Bits12);
}

}

// The first rule that holds decides, so a slow camera stays at 33 even when merging runs free. 150
// is the highest 12-bit clock without the wide range, which goes up to 160.
uint32_t CCameraCmosisCmv::UsualClock(Depth depth) const
{
    if (m_link.board.IsNewGigEKAOrKG())
        return depth == Depth::Bits10 ? 120 : 60;
    if (m_link.board.IsGigE())
        return 80;
    if (m_slow)
        return 33;
    if (m_set.merge.mode == LineScan::kFreeRunning)
        return 80;
    return depth == Depth::Bits10 || m_wideClocks ? 160 : 150;
}

int CCameraCmosisCmv::GetDefaultPixelClock(uint32_t* clock)
{
    return Give(clock, UsualClock(m_clock.depth));
}

int CCameraCmosisCmv::GetDefaultPixelClockForMode(uint32_t depth, uint32_t* clock)
{
    return IsDepth(depth) ? Give(clock, UsualClock(Depth{depth})) : int{kNotSupported};
}

// Begins with the clocks of sensor and board and only takes away, so the list stays rising. It
// depends on the color mode, merging and m_slow, and has to be asked again after they change.
std::vector<uint32_t> CCameraCmosisCmv::OfferedClocks(Depth depth) const
{
    constexpr size_t kSlowClocks = 2;
    std::vector<uint32_t> clocks = ClocksOf(m_model, depth, Rules());
    const auto limit = [&](uint32_t highest) {
        std::erase_if(clocks, [&](uint32_t clock) { return clock > highest; });
    };
    // The camera's own conversion takes one pixel at a time.
    const uint32_t mode = m_link.colorMode;
    const bool isHeavy = HasColors(mode) || (m_color && IsGrey(mode));
    // FindClock knows every clock that ClocksOf lists, so its result can be used unchecked. High
    // rate begins at 208 MHz, which leaves clocks up to 200.
    if (depth == Depth::Bits10 && isHeavy && m_link.IsDirectColorMode(mode))
        std::erase_if(clocks, [&](uint32_t clock) { return FindClock(clock, depth, Rules())->highRate; });

    if (m_set.merge.mode == LineScan::kFreeRunning)
        limit(m_link.board.IsNewGigEKAOrKG() ? 120 : 80);
    // Keeps the two lowest, 38 and 40 at 10 bits or 33 and 35 at 12 with the usual tables. The
    // minimum keeps resize from padding a shorter list with zeros.
    if (m_slow)
        clocks.resize(std::min(clocks.size(), kSlowClocks));
    if (IsSimpleGigeBoard())
        limit(84);
    return clocks;
}

// The list is never empty here: its first clock is 33 or 38, below every limit, so front and back
// exist.
int CCameraCmosisCmv::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    const std::vector<uint32_t> clocks = OfferedClocks(m_clock.depth);
    *minimum = clocks.front();
    return Give(maximum, clocks.back());
}

// No size is passed, so the caller's array must have room for all offered clocks.
int CCameraCmosisCmv::GetPixelClockList(uint32_t* clocks)
{
    std::ranges::copy(OfferedClocks(m_clock.depth), clocks);
    return kSuccess;
}

bool CCameraCmosisCmv::IsPixelClockInModeList(uint32_t clock, uint32_t depth)
{
    // 0 asks about the depth in use.
    if (depth == 0)
        depth = uint32_t(m_clock.depth);
    return IsDepth(depth) && std::ranges::count(OfferedClocks(Depth{depth}), clock) != 0;
}

// Asks only whether the tables have the clock, not whether it is offered now: one that merging or
// the color mode rules out still succeeds.
int CCameraCmosisCmv::LookupClockTable(uint32_t clock, uint32_t depth)
{
    return IsDepth(depth) && FindClock(clock, Depth{depth}, Rules()) ? kSuccess : kNotSupported;
}

// Takes away what can't convert to the mode now. Without any converter the mode is not offered.
int CCameraCmosisCmv::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    const uint32_t mode = colorMode & 0x7F; // BGR or RGB
    const auto needsConversion = [](uint32_t each) { return !IsSensorRawMode(each); };
    // Bits are only ever cleared in the caller's value, so the rules below add up and their order
    // doesn't matter.
    const auto without = [&](bool applies, uint32_t refused) { *converters &= applies ? ~refused : ~0u; };
    const auto withoutCamera = [&](bool applies) { without(applies, VY_CONVERTER_CAMERA); };
    const auto withoutAny = [&](bool applies) { without(applies, ~0u); };

    if (m_link.board.blockStatus) {
        withoutCamera((m_clock.highRate || IsMerging()) && needsConversion(colorMode));
        // Deep modes need a clock that 12 bits can have. If those end at 150, a camera running at
        // 200 MHz gets no converter for them.
        withoutAny(IsDeepMode(colorMode) && m_clock.pixelClock > OfferedClocks(Depth::Bits12).back());
    } else {
        const bool isCommon = HasColors(mode) || IsGrey(mode) ||
                              IsOneOf(mode, {VY_CM_BGR5_PACKED, VY_CM_BGR10_UNPACKED, VY_CM_MONO10});
        const bool isRaw = IsOneOf(mode, {VY_CM_SENSOR_RAW12, VY_CM_SENSOR_RAW16});
        withoutCamera((m_clock.highRate || m_slow) && (isCommon || isRaw));
        withoutCamera(IsMerging() && isCommon);
        withoutAny(m_slow &&
                   (isRaw || IsOneOf(mode, {VY_CM_SENSOR_RAW10, VY_CM_MONO10, VY_CM_MONO12, VY_CM_MONO16})));
    }
    // Raw modes stay available for such a two-row image, as they need no conversion.
    withoutAny(m_color && !IsMerging() && m_set.area.height() == 2 && needsConversion(colorMode));
    return kSuccess;
}

}
