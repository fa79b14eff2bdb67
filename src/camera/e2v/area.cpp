// The window of the e2v sensors, and what changes it: binning, scaler, mirror and defect correction.
#include "camera/e2v/e2v_sensor.h"

#include "camera/factors.h"
#include "camera/truncate.h"
#include "link/control.h"

using camera::RoundDown;
using camera::ToU32;

namespace e2v {

namespace {

// The scaler register counts in these steps above a factor of 1.
constexpr double kScaleStep = 0.125;

}

// Gives the largest area, not the one in use. The corners are inclusive, hence the - 1.
int E2vSensor::GetAoi(Rect* area)
{
    return Give(area, {0, 0, facts.width * SensorsSideBySide() - 1, facts.height - 1u});
}

int E2vSensor::GetSensorArraySize(uint32_t* width, uint32_t* height)
{
    *width = facts.width;
    return Give(height, facts.height);
}

// ---- From the image to the registers

uint32_t E2vSensor::LinePixels() const
{
    return facts.width + Border() + kPaddingColumns + (IsBinning() ? 2 : 0);
}

// Those that are read besides the image's own, before the scaler is counted in.
uint32_t E2vSensor::ExtraColumns() const
{
    // Binning doubles the padding but not the border; sensors side by side read no padding at all.
    const uint32_t padding = SensorsSideBySide() > 1 ? 0 : kPaddingColumns;
    return Border() + (IsBinning() ? 2 * padding : padding);
}

int32_t E2vSensor::ToSensor(uint32_t imagePixels) const
{
    // Rounds to the nearest pixel, then down to an even one, which keeps a color image in phase
    // with its pattern. 101 pixels at a factor of 1.25 give 126.75 and so 126.
    return RoundDown(ToU32(imagePixels * (IsBinning() ? 2 : 1) * m_scale + 0.5), 2);
}

// The scaler begins early; a window without a border begins where the border would end.
int32_t E2vSensor::FirstRow(int32_t row) const
{
    // At a factor of 1 the margin is 2 and nothing is taken off; at 2 the margin is 4 and 2 are
    // taken off, so the window begins 2 rows after the origin both times.
    const int32_t margin = m_correctsDefects ? 0 : RoundDown(ToU32(2 * m_scale), 2);
    return m_origin.y - 2 * static_cast<int32_t>(m_scale - 1) + margin + row;
}

int32_t E2vSensor::FirstColumn(int32_t column) const
{
    const int32_t binningLead = IsBinning() ? 2 * static_cast<int32_t>(m_scale - 1) + 6 : 0;
    // Takes the offset that rows get, with the origin of the columns in place of that of the rows.
    // Binning begins at least 6 columns earlier.
    return FirstRow(column) - m_origin.y + m_origin.x - binningLead;
}

// Raises a size until the scaler makes exactly the wanted pixels of it, and the extra ones.
int32_t E2vSensor::AdjustScaledSize(double estimate, uint32_t extra, uint32_t wanted) const
{
    // For 101 rows of a monochrome sensor at a factor of 1.5, without extra ones, the estimate
    // 151.5 becomes 151. That yields 100 rows, so it grows to 152, which yields 101. The limit
    // ends the search where no size fits.
    constexpr uint32_t kMostAdded = 100;
    // The scaler's result is counted in whole steps: 2 for color or binning, 4 for both.
    const uint32_t step = (IsColor() ? 2 : 1) * (IsBinning() ? 2 : 1);
    uint32_t size = ToU32(estimate);
    for (uint32_t added = 0; added < kMostAdded && ToU32(size / m_scale / step) * step != extra + wanted;
         ++added)
        ++size;
    return size;
}

// A mirrored color image has to begin with a red pixel too.
E2vSensor::Pair E2vSensor::MirrorShift() const
{
    return {IsColor() && (m_mirror & VY_MIRROR_LEFT_RIGHT) ? 1 : 0,
            IsColor() && (m_mirror & VY_MIRROR_UP_DOWN) ? -1 : 0};
}

// The area of a mirrored image counts from the other side of the sensor. Merged rows have a place of their
// own.
E2vSensor::Pair E2vSensor::MirroredCorner() const
{
    // The place of the merged band is left out here, because WriteCorner adds it.
    Pair corner{static_cast<int32_t>(m_window.x0), IsMerging() ? 0 : static_cast<int32_t>(m_window.y0)};
    if (m_mirror & VY_MIRROR_LEFT_RIGHT)
        corner.x = facts.width - 1 - static_cast<int32_t>(m_window.x1);
    if (m_mirror & VY_MIRROR_UP_DOWN) {
        // The position counts twice because WriteCorner adds it once more; what remains is the
        // distance from the other side.
        const uint32_t above =
            IsMerging() ? 2 * m_merge.position + m_merge.lines + Border() : m_window.y1 + 1;
        corner.y = facts.height - static_cast<int32_t>(above);
    }
    return corner;
}

// ---- The window

Rect E2vSensor::AreaOfOneSensor(const Rect& area) const
{
    // Each sensor delivers an equal share of the width from the same columns: 3200 pixels on two
    // sensors make 1600 on each.
    return {area.x0, area.y0, area.x0 + area.width() / SensorsSideBySide() - 1, area.y1};
}

bool E2vSensor::Fits(const Rect& area) const
{
    const double binned = IsBinning() ? 0.5 : 1;
    // While a sequence is set, two more rows are allowed.
    const uint32_t namingRows = m_sequence != 0 ? 2 : 0;
    const uint32_t columns = RoundDown(ToU32(facts.width / m_scale * binned), 4);
    const uint32_t rows =
        RoundDown(ToU32((IsBinning() ? facts.height : m_mostLines) / m_scale * binned), 2) + namingRows;

    const Rect own = AreaOfOneSensor(area);
    // Sensors side by side can give only whole, unscaled lines, as anything else would leave a gap
    // between their halves.
    const bool wholeLines = area.width() % 8 == 0 && own.x0 == 0 && own.width() == columns && m_scale <= 1;
    if (SensorsSideBySide() > 1 && !wholeLines)
        return false;
    return own.width() >= facts.minWidth && own.width() <= columns && own.x1 <= columns &&
           own.height() >= facts.minHeight && own.height() <= rows && own.y1 <= rows;
}

int E2vSensor::SetAoi(const Rect& area, bool moveOnly)
{
    // Checked before anything is written, so a refused area changes nothing.
    if (!HasPixels(area) || !Fits(area))
        return kInvalidParameter;
    return FinishWindow(Guarded([&] { WriteArea(area, moveOnly); }));
}

void E2vSensor::WriteArea(const Rect& area, bool moveOnly)
{
    DropGrid();
    const Rect own = AreaOfOneSensor(area);
    const uint32_t left = ToSensor(own.x0), top = ToSensor(own.y0);
    m_area = area;
    if (area.height() % m_merge.lines != 0) // the bands have to fill the image
        m_merge.lines = MergeStep();
    // Corner and size are converted separately, so the size doesn't vary with the position through
    // rounding.
    m_window = {left, top, left + ToSensor(own.width()) - 1, top + ToSensor(own.height()) - 1};
    WriteCorner();
    PlaceFurtherAreas();
    // A move relies on the size in the registers, so the new area has to be as large as the last.
    if (moveOnly)
        return;

    if (IsMerging())
        m_merge.readings = m_window.height() / m_merge.lines;
    SendMergeFeature();
    WriteSize(own);
    // The clock settings depend on the line length. BeginStart sets m_timedPixels to 0, so the
    // first area always gets here.
    if (m_timedPixels != LinePixels() || IsMerging())
        ChangeClock(m_clock);
}

void E2vSensor::WriteCorner()
{
    const Pair corner = MirroredCorner();
    // Kept without the band of a merge, which goes only into the register.
    m_corner = {FirstColumn(corner.x) + MirrorShift().x, FirstRow(corner.y) + MirrorShift().y};
    const int32_t shift = m_mirror & VY_MIRROR_UP_DOWN ? MirroredMergeShift() : 0;
    const int32_t band = IsMerging() ? static_cast<int32_t>(m_merge.position) + shift : 0;
    m_registers.WriteField(kMainArea.window.firstColumn, m_corner.x);
    m_registers.WriteField(kMainArea.window.firstRow, m_corner.y + band);
}

void E2vSensor::WriteSize(const Rect& area)
{
    const uint32_t binned = IsBinning() ? 2 : 1;
    const uint32_t width = area.width() * binned;
    // While merging without binning, the sensor reads a single band per pass instead of the whole
    // image.
    const uint32_t height = IsMerging() && !IsBinning() ? m_merge.lines : area.height() * binned;
    const int32_t columns = AdjustScaledSize((width + ExtraColumns()) * m_scale, ExtraColumns(), width);
    const int32_t rows = AdjustScaledSize((height + Border()) * m_scale, Border(), height);

    m_registers.WriteField(kMainArea.window.rows, rows);
    // Counts the rows after the scaler, not those written to the register.
    m_readRows = RoundDown(ToU32(rows / m_scale), 2 * binned);
    m_registers.WriteField(kMainArea.window.columns, columns);
    SizeFurtherAreas(columns, rows);
}

// ---- What changes it

// The sensor takes the change only while it runs.
int E2vSensor::SetBinning(uint32_t mode)
{
    if (m_scansLine || (m_sequence != 0 && mode != 0))
        return kNotSupported;
    const int code = Guarded([&] {
        const CaptureHold hold(m_link);
        if (m_triggered)
            m_registers.Change(RunControl, 0, Running);
        m_registers.Switch(Readout, Binning, mode & facts.binning);
    });
    // Stops a triggered sensor again even if the change has failed; the first error is the one
    // reported.
    const int back = m_triggered ? Guarded([&] { m_registers.Change(RunControl, Running, 0); }) : kSuccess;
    return code != kSuccess ? code : back;
}

int E2vSensor::SetMirror(uint32_t mode)
{
    if (m_grid)
        return kNotSupported;
    return Guarded([&] {
        const CaptureHold hold(m_link);
        // Only the directions that differ from before, so setting the same mode again turns
        // nothing.
        const uint32_t turned = m_mirror ^ mode;
        // A triggered sensor has Running cleared already, and WhileHalted would set it afterwards.
        WhileHalted(!m_triggered, [&] {
            m_registers.Change(Control, FlipColumns | FlipRows,
                               (mode & VY_MIRROR_LEFT_RIGHT ? FlipColumns : 0) |
                                   (mode & VY_MIRROR_UP_DOWN ? FlipRows : 0));
            // Has to precede WriteCorner, which computes the corner from it.
            m_mirror = mode;
            MirrorFurtherAreas(turned);
            WriteCorner();
        });
        if (m_sequence != 0 && turned != 0) {
            WriteArea(m_area);
            WriteSequenceAreas();
        }
        SendChangeTiming();
    });
}

int E2vSensor::GetScalerInfo(VY_SENSOR_SCALER* info)
{
    *info = {};
    info->mode = m_scalerMode;
    info->steps = ToU32((m_model.greatestScale - 1) / kScaleStep);
    info->inc = kScaleStep;
    info->min = 1;
    info->max = m_model.greatestScale;
    info->factor = m_scale;
    info->modes = 1;
    return kSuccess;
}

int E2vSensor::SetScaler(uint32_t mode, double factor)
{
    constexpr uint32_t kOn = 1, kUnknownMode = 2;
    const bool inRange = factor >= 1 && factor <= m_model.greatestScale;
    // Mode 0 is accepted with any factor and during a sequence, so the scaler can always be
    // switched off.
    if (mode != 0 && (m_sequence != 0 || !inRange || (mode & kUnknownMode) || ((mode & kOn) && !CanScale())))
        return kNotSupported;
    return Guarded([&] {
        const double scale = mode & kOn ? factor : 1;
        // Both bytes get the same number of steps: 1.5 is 4 steps above 1 and gives 0x0404.
        m_registers.Write(Scaler, ToU32((scale - 1) / kScaleStep) * 0x0101);
        m_scale = scale;
        m_scalerMode = mode;
        if (NeedsLongerBlanking())
            WriteFrameRate(FrameRate());
    });
}

// The border that it needs changes window and line, and so the times, which are put back.
int E2vSensor::SetHotPixelMode(uint32_t on)
{
    if (m_correctsDefects == (on != 0))
        return kSuccess;
    // Read before the change, since both depend on the line that is about to become longer or
    // shorter.
    const double rate = FrameRate(), exposure = ExposureMs();
    const auto apply = [&](bool corrects) {
        m_registers.Switch(Readout, DefectCorrection, corrects);
        // Has to be set before the window is written, because FirstRow chooses its margin by it.
        m_correctsDefects = corrects;
        if (m_grid)
            WriteGrid(*m_grid);
        else
            WriteArea(m_area);
        WriteFrameRate(rate);
        WriteExposure(exposure);
    };
    const CaptureHold hold(m_link);
    const int code = Guarded([&] { apply(on != 0); });
    // Goes back to the old setting. The result of that is dropped, so the caller learns of the
    // first error.
    if (code != kSuccess)
        Guarded([&] { apply(on == 0); });
    SendChangeTiming();
    return code;
}

}
