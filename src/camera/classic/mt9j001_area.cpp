// Window, binning, subsampling and scaler of the MT9J001.
#include "camera/classic/mt9j001.h"

#include "camera/classic/mt9j001_registers.h"
#include "camera/factors.h"
#include "link/control.h"
#include "oslib/one_of.h"

#include <cmath>

using namespace mt9j001;

namespace {

constexpr uint32_t kFirstColumn = 32, kFirstRow = 8; // before them are dark pixels

uint32_t Even(uint32_t value)
{
    return value & ~1u;
}

}

// ---- Window

int MT9J001::GetAoiWidthMin(uint32_t* value)
{
    // The limit is for the width of the image sent. The scaler makes it from a window that is
    // larger by the scale, so the limit falls as the scale grows. While settings are kept, the
    // greatest scale gives the lowest limit, so an area that needs the later scaler is not
    // refused.
    const uint32_t scale = keepSettings ? kGreatestScale : m_scale; // the area comes back before the scaler
    return Give(value, camera::RoundDown(facts.minWidth * kUnscaled / scale, 4));
}

// Gives the limit for a factor that need not be set yet. The factor must be above 0. With a least
// width of 100, a factor of 3 gives 33, rounded down to 32.
int MT9J001::GetScaledWidthMin(double factor, uint32_t* value)
{
    return Give(value, camera::RoundDown(static_cast<uint32_t>(facts.minWidth / factor), 4));
}

int MT9J001::GetAoiWidthInc(uint32_t* value)
{
    return Give(value, m_isMirrored ? 8 : 4);
}

// Turns output pixels into those that the scaler reads. The size gets one more factor, as a
// reserve of one output pixel, and 0.999999 rounds fractions up but leaves whole numbers alone. At
// a factor of 2, a start of 100 and a size of 640 give 200 to 1481, which is 1282 pixels and not
// 1280.
Rect MT9J001::Scaled(const Rect& area) const
{
    if (!Scales())
        return area;
    const double factor = double(m_scale) / kUnscaled;
    const auto scale = [factor](uint32_t first, uint32_t size) {
        const double begin = std::floor(first * factor + 0.5);
        const double end = std::floor(begin + size * factor + factor + 0.999999) - 1;
        return std::pair(static_cast<uint32_t>(begin), static_cast<uint32_t>(end));
    };
    const auto [left, right] = scale(area.x0, area.width());
    const auto [top, bottom] = scale(area.y0, area.height());
    return {left, top, right, bottom};
}

// The scaler looks beyond the window.
uint32_t MT9J001::MarginX() const
{
    // The test is on the mode, so a scaler that is on at a factor of 1 still gets its margin.
    return m_scalerMode == 0 ? 0 : m_factorX == 4 ? 20 : 7;
}

uint32_t MT9J001::MarginY() const
{
    return m_scalerMode == 0 ? 0 : m_factorY == 4 ? 22 : 7;
}

int MT9J001::SetAoi(const Rect& area, bool moveOnly)
{
    uint32_t leastWidth = 0;
    GetAoiWidthMin(&leastWidth);
    if (!IsWindowValid(area) || area.width() % 2 != 0 || area.height() % 2 != 0 ||
        area.width() < leastWidth || area.height() < facts.minHeight)
        return kInvalidParameter;

    // A triggered sensor gets the new window behind TriggerHold, which is not cleared here. If the
    // hold can't be set, the window stays as it was.
    if (moveOnly && m_triggered) {
        const int held = m_chip.Bytes().Write(TriggerHold, 1); // until the trigger mode ends
        return held != kSuccess ? held : FinishWindow(WriteWindow(area, true));
    }
    const auto write = [&] { return WriteTogether([&] { return WriteWindow(area, moveOnly); }); };
    if (moveOnly)
        return FinishWindow(write());
    // A new size also changes the line and frame lengths, so capture is held and the sensor
    // stopped around the write. The hold lasts until the function returns.
    const CaptureHold hold(m_device.link);
    return hold.Result() != kSuccess ? hold.Result() : FinishWindow(WhileStopped(write));
}

// Applies the factors first and the scale after them. With m_factorX at 2, no scaler, a first
// column of 100 and a width of 640, it reads 200 to 1479. The padding of 4 makes that 1284
// columns, enough for the 642 of OutputWidth.
int MT9J001::WriteWindow(const Rect& area, bool moveOnly)
{
    Rect read = area;
    if (m_factorX > 1) {
        read.x0 = m_factorX * area.x0;
        read.x1 = read.x0 + m_factorX * area.width() - 1;
    }
    if (m_factorY > 1) {
        read.y0 = m_factorY * area.y0;
        read.y1 = read.y0 + m_factorY * area.height() - 1;
    }
    read = Scaled(read);
    const double scale = Scales() ? double(m_scale) / kUnscaled : 1;
    const auto padding = static_cast<uint32_t>(2 * m_factorX * scale + 0.5);
    // Scaling can give an odd start, so both starts drop to the even number below.
    int code = m_chip.Run({
        {FirstRow, Even(read.y0) + kFirstRow},
        {FirstColumn, Even(read.x0) + kFirstColumn},
        {LastRow, read.y1 + MarginY() + kFirstRow},
        {LastColumn, read.x1 + MarginX() + kFirstColumn + padding},
        {OutputWidth, area.width() + 2},
        {OutputHeight, area.height()},
    });
    // A move leaves the line and frame registers alone. A new size keeps the blank rows, raised to
    // the least allowed, so the frame rate changes with the height.
    if (code == kSuccess && !moveOnly)
        code = WriteFrame(Scaled(area), std::max(m_blankRows, MinBlankRows()));
    if (code == kSuccess)
        m_area = area;
    return code;
}

int MT9J001::MirrorColumns(bool mirrored)
{
    const int code = m_chip.Bytes().Modify(Orientation, 1, mirrored);
    if (code != kSuccess)
        return code;
    SkipFirstColumn(mirrored, false);
    if (mirrored != m_isMirrored)
        RestBeforeStart(2);
    return kSuccess;
}

// ---- Binning and subsampling

int MT9J001::SetBinning(uint32_t mode)
{
    return WriteReadMode(mode, true);
}

int MT9J001::SetSubsampling(uint32_t mode)
{
    return WriteReadMode(mode, false);
}

// The sensor wants the step from one pair of pixels to the next. What it leaves out, it can bin.
int MT9J001::WriteReadMode(uint32_t mode, bool bins)
{
    constexpr uint32_t kStepBits = 0x01FF, kBinsColumns = 0x0800, kBinsRows = 0x2000, kBinningBits = 0x0070;
    const uint32_t factorX = camera::FactorX(mode), factorY = camera::FactorY(mode);
    const bool binsColumns = bins && factorX > 1, binsRows = bins && factorY > 1;
    // Factors of 1, 2 and 4 give steps of 1, 3 and 7, with the columns from bit 6 up and the rows
    // below: 2 by 2 gives 0xC3.
    const uint32_t steps = (2 * factorX - 1) << 6 | (2 * factorY - 1);
    const int code = WriteTogether([&] {
        return m_chip.Run({
            Chip::Step::Modify(BinningControl, kBinningBits,
                               binsColumns ? 0x70
                               : binsRows  ? 0x40
                                           : 0),
            Chip::Step::Modify(ReadMode, kStepBits | kBinsColumns | kBinsRows,
                               steps | (binsColumns ? kBinsColumns : 0) | (binsRows ? kBinsRows : 0)),
        });
    });
    if (code != kSuccess)
        return code;
    // The window, line and clock calculations read these fields, so they change after the chip has
    // taken the mode.
    m_factorX = factorX;
    m_factorY = factorY;
    m_binsColumns = binsColumns;
    m_skipsRows = !bins && factorY > 1;
    return kSuccess;
}

// ---- Scaler

int MT9J001::GetScalerInfo(VY_SENSOR_SCALER* info)
{
    constexpr double kStep = 1.0 / kUnscaled, kGreatest = kGreatestScale * kStep;
    if (IsOneOf(m_sensorId, {78, 79, 524, 525, 526, 527}))
        return kNotSupported;
    *info = {};
    info->mode = m_scalerMode;
    info->steps = static_cast<uint32_t>((kGreatest - 1) / kStep);
    info->inc = kStep;
    info->min = 1;
    info->max = kGreatest;
    info->factor = m_scale * kStep;
    info->modes = 3;
    return kSuccess;
}

int MT9J001::SetScaler(uint32_t mode, double factor)
{
    constexpr uint32_t kOn = 1, kBetter = 2;
    VY_SENSOR_SCALER range{};
    // This also turns away the sensors without a scaler before a register is written.
    if (const int code = GetScalerInfo(&range); code != kSuccess)
        return code;
    if (!(mode & kOn)) {
        const int code = m_chip.Write(ScalingMode, 0);
        if (code == kSuccess) {
            m_scalerMode = 0;
            m_scale = kUnscaled;
        }
        return code;
    }
    // The factor is cut, not rounded, to sixteenths: 2.55 becomes 40, which is 2.5.
    const auto sixteenths = static_cast<uint32_t>(std::clamp(factor, range.min, range.max) * kUnscaled);
    // The factor goes in before the mode, so the scaler doesn't start with an old one.
    const int code = m_chip.Run({
        Chip::Step::Modify(OutputDrivers, 0x0030, mode & kBetter ? 0x0030 : 0),
        {ScaleFactor, sixteenths},
        {ScalingMode, 2},
    });
    if (code == kSuccess) {
        m_scalerMode = mode;
        m_scale = sixteenths;
    }
    return code;
}
