/*
 * Tells which image areas are possible under the present binning and subsampling, and applies new
 * areas, binning and mirroring. The limits are computed from the settings at each call, so a
 * changed setting shows in the next answer. The setters of area, binning and mirror run inside
 * Apply, check the request before the camera goes to standby, and then write registers and run the
 * update list of what depends on them.
 */
#include "camera/factors.h"
#include "camera/imx/imx_camera.h"
#include "camera/truncate.h"
#include "img/color_mode_groups.h"

#include <algorithm>

namespace camera::imx {

// How many pixels one becomes; 3 and 5 don't count.
uint32_t CCameraSonyImx::ModeFactor(uint32_t mode)
{
    const auto counted = [](uint32_t factor) { return factor % 2 == 0 ? factor : 1; };
    // The stored modes hold one direction each, so the larger factor is the one that matters and
    // one function serves both.
    return std::max(counted(FactorX(mode)), counted(FactorY(mode)));
}

uint32_t CCameraSonyImx::Ask(int (CCamera::*query)(uint32_t*))
{
    // The query is called through a member pointer of the base class, so a virtual one reaches the
    // override of the actual camera. A failing query ends in Check and gives no value.
    uint32_t value = 0;
    Check((this->*query)(&value));
    return value;
}

int CCameraSonyImx::GetAoi(Rect* area)
{
    // The corners are inclusive: 1000 columns end at 999. The height follows the present settings,
    // whereas the absolute area is the model's.
    return Give(area, {0, 0, m_model.width - 1u, m_set.maxHeight - 1});
}

int CCameraSonyImx::GetSensorAoiAbsolute(Rect* area)
{
    return Give(area, {0, 0, m_model.width - 1u, m_model.height - 1u});
}

int CCameraSonyImx::GetSensorArraySize(uint32_t* width, uint32_t* height)
{
    *width = m_model.width;
    *height = m_model.height;
    return kSuccess;
}

int CCameraSonyImx::GetAoiPosXMax(uint32_t* value)
{
    const uint32_t width = m_model.width / (m_set.binningH ? 2 : 1);
    const uint32_t factor = ModeFactor(m_set.subsamplingH);
    // Taking the smaller of the two keeps the unsigned difference from wrapping when the area no
    // longer fits.
    const uint32_t room = width - std::min(width, factor * m_set.aoi.width);
    return Give(value, RoundDown(room / factor, 4));
}

int CCameraSonyImx::GetAoiPosYMax(uint32_t* value)
{
    const uint32_t height = m_set.maxHeight / (m_set.binningV ? 2 : 1);
    const uint32_t factor = ModeFactor(m_set.subsamplingV);
    const uint32_t room = height - std::min(height, factor * m_set.aoi.height);
    return Give(value, RoundDown(room / factor, 2));
}

int CCameraSonyImx::GetAoiWidthMin(uint32_t* value)
{
    // Rounded up to a multiple of 4, at least 16: a minimum of 96 becomes 24 at factor 4, and at
    // factor 8 the 12 is raised to 16.
    const uint32_t width = ToU32(double(m_wiring.minWidth) / ModeFactor(m_set.subsamplingH) + 0.5);
    return Give(value, std::max(16u, RoundDown(width + 3, 4)));
}

int CCameraSonyImx::GetAoiHeightMin(uint32_t* value)
{
    const bool processedColor = m_color && !IsSensorRawMode(m_link.colorMode);
    return Give(value, processedColor ? 4 : 2);
}

int CCameraSonyImx::GetAoiWidthMax(uint32_t* value)
{
    const uint32_t width = m_model.width / ModeFactor(m_set.subsamplingH) / (m_set.binningH ? 2 : 1);
    uint32_t increment = 1;
    GetAoiWidthInc(&increment);
    return Give(value, RoundDown(RoundDown(width, 4), increment));
}

int CCameraSonyImx::GetAoiHeightMax(uint32_t* value)
{
    const uint32_t height = m_set.maxHeight / ModeFactor(m_set.subsamplingV) / (m_set.binningV ? 2 : 1);
    uint32_t increment = 1;
    GetAoiHeightInc(&increment);
    return Give(value, RoundDown(RoundDown(height, 2), increment));
}

int CCameraSonyImx::SetAoi(const Rect& area, bool)
{
    return Apply([&] { SetArea(area); });
}

void CCameraSonyImx::SetArea(const Area& area)
{
    SetArea(Rect{area.x, area.y, area.x + area.width - 1, area.y + area.height - 1});
}

void CCameraSonyImx::SetArea(const Rect& wanted)
{
    Require(HasPixels(wanted));
    const uint32_t factorX = ModeFactor(m_set.subsamplingH);
    const uint32_t factorY = ModeFactor(m_set.subsamplingV);
    const uint32_t width = wanted.width(), height = wanted.height();
    const bool fits = width / factorX <= Ask(&CCamera::GetAoiWidthMax) &&
                      height / factorY <= Ask(&CCamera::GetAoiHeightMax);
    Check(fits ? kSuccess : kInvalidParameter);

    constexpr uint32_t kColumns = 4; // the step of images; subsampled ones need 3 or 5 times as many
    const Area area{
        .x = RoundDown(wanted.x0, Ask(&CCamera::GetAoiPosXInc)),
        .y = RoundDown(wanted.y0, Ask(&CCamera::GetAoiPosYInc)),
        .width = RoundDown(width, kColumns),
        .height = RoundDown(height, Ask(&CCamera::GetAoiHeightInc)),
    };
    // Has to be read before the new area is stored; a height of 0 means that none was set so far.
    const bool first = m_set.aoi.height == 0;
    m_set.aoi = area; // the farthest position depends on the size
    const bool inside =
        area.x / factorX <= Ask(&CCamera::GetAoiPosXMax) && area.y / factorY <= Ask(&CCamera::GetAoiPosYMax);
    Check(inside ? kSuccess : kInvalidParameter);
    if (m_set.merge.IsOn())
        m_set.merge.FillImage(GetBandRules());
    // Without an area the rate had no real range. Keeping its place there would give frames of 0.6 s, and
    // leaving standby waits for one.
    if (first)
        SetFrameRateInternal(FitFrameRate(m_set.frameRate));

    WhileInStandby([&] {
        UpdateAoiWindows();
        RunUpdateList(Change::Area);
    });
}

// What is read besides the image's own columns the board leaves out.
CCameraSonyImx::Area CCameraSonyImx::InWholeSteps(Area window)
{
    const uint32_t columns = m_model.width / ModeFactor(m_set.subsamplingH) / (m_set.binningH ? 2 : 1);
    const uint32_t step = Ask(&CCamera::GetAoiWidthInc);
    // Rounds up: with a step of 12, a width of 100 becomes 108. Where this would pass the last
    // column, the window keeps its width.
    const uint32_t width = RoundDown(window.width + step - 1, step);
    if (window.x + width <= columns)
        window.width = width;
    return window;
}

int CCameraSonyImx::SetBinning(uint32_t mode)
{
    return Apply([&] {
        const uint32_t ofSensor = Ask(&CCamera::GetSupportedBinning);
        // Board modes count only when the request isn't exactly what the sensor offers. One bit
        // outside both sets rejects the whole request before anything is written.
        const uint32_t ofBoard = mode != ofSensor ? m_link.board.binningModes : 0;
        Check((mode & ~(ofSensor | ofBoard)) == 0 ? kSuccess : kInvalidParameter);
        WhileInStandby([&] {
            ApplyBinning(mode);
            RunUpdateList(Change::Readout);
        });
    });
}

int CCameraSonyImx::SetSubsampling(uint32_t mode)
{
    // Only stored here; the limits and SetArea read the two halves when they next run.
    m_set.subsamplingH = mode & kHorizontalModes;
    m_set.subsamplingV = mode & kVerticalModes;
    return kSuccess;
}

int CCameraSonyImx::SetMirror(uint32_t mode)
{
    if (m_wiring.mirror == 0)
        return CCamera::SetMirror(mode);
    return Apply([&] {
        m_set.mirror = mode & (VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN);
        Require(m_set.mirror == 0 || CanMirrorNow(), kFailure);
        WhileInStandby([&] {
            SetReadoutMirror();
            RunUpdateList(Change::Readout);
        });
    });
}

void CCameraSonyImx::SetReadoutMirror()
{
    constexpr uint32_t kRowsReversed = 0x01, kColumnsReversed = 0x02;
    if (m_wiring.mirror == 0)
        return;
    // Drops a stored mirror that the present settings rule out, so that the setting and the
    // register bits agree afterwards.
    if (!CanMirrorNow())
        m_set.mirror = 0;
    SetBits(m_wiring.mirror, kRowsReversed, m_set.mirror & VY_MIRROR_UP_DOWN);
    SetBits(m_wiring.mirror, kColumnsReversed, m_set.mirror & VY_MIRROR_LEFT_RIGHT);
}

void CCameraSonyImx::SetFpgaCrop(uint32_t x, uint32_t width, uint32_t y, uint32_t height)
{
    Check(m_link.SetHorizontalCrop(x, width));
    Check(m_link.SetVerticalCrop(y, height));
}

void CCameraSonyImx::ClearFpgaCrop()
{
    Check(m_link.ClearVerticalCrop());
    Check(m_link.ClearHorizontalCrop());
}

void CCameraSonyImx::ClearFpgaCropIfAny()
{
    // Each direction is asked for first, as a board may have one crop, both or neither.
    // ClearFpgaCrop clears both without asking.
    if (m_link.board.Has(capability::CropY))
        Check(m_link.ClearVerticalCrop());
    if (m_link.board.Has(capability::CropX))
        Check(m_link.ClearHorizontalCrop());
}

}
