// The area of interest, and subsampling of rows. The sensor always sends whole rows, which the board crops.
#include "camera/cmosis/cmv_camera.h"

#include "img/color_mode_groups.h"

#include <algorithm>
#include <bit>

namespace camera::cmosis {

namespace {

constexpr uint32_t kLeastRows = 2; // converted colours need more, but keep those of a raw mode

}

// ---- Limits

uint32_t CCameraCmosisCmv::MinHeight() const
{
    return m_color && !IsSensorRawMode(m_link.colorMode) ? 4 : kLeastRows;
}

int CCameraCmosisCmv::GetAoiPosYMax(uint32_t* value)
{
    const uint32_t free = MaxHeight() - std::min(m_set.area.height(), MaxHeight());
    return Give(value, IsMerging() ? 0 : RoundDown(free, RowStep()));
}

int CCameraCmosisCmv::GetSensorArraySize(uint32_t* width, uint32_t* height)
{
    *width = kWidth;
    return Give(height, m_model.height);
}

// ---- The area

int CCameraCmosisCmv::SetAoi(const Rect& area, bool)
{
    return Apply([&] {
        Require(HasPixels(area));
        Require(area.width() >= kMinWidth && area.x1 < kWidth);
        Require(area.height() >= kLeastRows && area.y1 < MaxHeight());
        Require(!IsMerging() || area.height() % m_set.merge.lines == 0);
        ChangeGeometry([&] { m_set.area = area; });
    });
}

// The sensor's first row of a band that is so far from the image's top.
uint32_t CCameraCmosisCmv::SensorRow(uint32_t row, uint32_t height) const
{
    const uint32_t factor = FactorY(m_set.subsampling), rows = m_model.height / factor;
    return (rows - std::min(row + height, rows)) * factor;
}

// Of the second band if there is one: it lies below the first, so the sensor comes to it earlier.
uint32_t CCameraCmosisCmv::FirstSensorRow() const
{
    const LineScan& merge = m_set.merge;
    if (!IsMerging())
        return SensorRow(m_set.area.y0, m_set.area.height());
    return merge.IsSplit() ? SensorRow(merge.secondPosition, merge.lines / 2)
                           : SensorRow(merge.position, merge.lines);
}

void CCameraCmosisCmv::ProgramArea()
{
    const Rect& area = m_set.area;
    const LineScan& merge = m_set.merge;
    if (IsMerging() || m_link.board.Has(capability::LineScan))
        Check(SetUpBoardForLineScan(*this, merge.mode, Readings()));

    Write16(reg::Lines, LinesRead());
    if (ReadsRows()) {
        for (uint32_t n = 0; n < kWindows; ++n) { // from below
            const auto& [first, end] = m_set.rows.rows[kWindows - 1 - n];
            Write16(reg::WindowRow + 2 * n, SensorRow(first, end - first));
            Write16(reg::WindowHeight + 2 * n, end - first);
        }
    } else {
        const bool isSplit = IsMerging() && merge.IsSplit();
        const uint32_t half = merge.lines / 2;
        Write16(reg::WindowHeight, isSplit ? half : 0);
        Write16(reg::WindowHeight + 2, isSplit ? half : 0);
        Write16(reg::WindowRow, FirstSensorRow());
        Write16(reg::WindowRow + 2, isSplit ? SensorRow(merge.position, half) : 0);
    }

    if (m_link.board.Has(capability::CropX))
        Check(m_link.SetHorizontalCrop(static_cast<uint16_t>(area.x0), static_cast<uint16_t>(area.width())));
    if (m_set.testImage == VY_TEST_IMAGE_VERTICAL_GREYS)
        ShowTestImage(); // it begins at another row
}

void CCameraCmosisCmv::ClearWindows()
{
    for (uint32_t n = 0; n < 2 * kWindows; ++n) {
        Write(reg::WindowRow + n, 0);
        Write(reg::WindowHeight + n, 0);
    }
}

// ---- Subsampling. The area stays as it is until the next one is set.

int CCameraCmosisCmv::SetSubsampling(uint32_t mode)
{
    return Apply([&] {
        Require((mode & ~kSubsamplingModes) == 0 && std::popcount(mode) <= 1);
        const uint32_t before = FactorY(m_set.subsampling);
        m_set.subsampling = mode;
        RescaleRows(before, FactorY(mode));
        ProgramTiming();
        ProgramArea();
    });
}

}
