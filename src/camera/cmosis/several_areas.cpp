// Several areas in one image: bands of whole rows, each read by a window of the sensor.
#include "camera/cmosis/cmv_camera.h"

#include "camera/window_grid.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

constexpr uint32_t kRowStep = 2;

// Minimum and sensor width are the same, so areas can't differ in columns. A single band may be as
// low as two rows, while minHeight applies to the image as a whole.
GridLimits LimitsOf(uint32_t height, uint32_t minHeight)
{
    return {
        .bands = kWindows,
        .columns = {.sensorSize = kWidth, .minSize = kWidth, .minImageSize = kWidth, .sizeStep = 1},
        .rows = {.sensorSize = height, .minSize = kRowStep, .minImageSize = minHeight, .sizeStep = kRowStep},
    };
}

// The size must match exactly, and null is refused. The const is cast away for GetLineAoiList,
// which writes through the result; the other callers only read.
VY_AOI_ROWS& RowsIn(const void* list, uint32_t size)
{
    Require(list && size == sizeof(VY_AOI_ROWS));
    return *static_cast<VY_AOI_ROWS*>(const_cast<void*>(list));
}

}

// ---- As rows

bool CCameraCmosisCmv::ReadsRows() const
{
    // Rows whose heights don't add up to that of the area stay stored but are not in use.
    return m_set.severalAreas && HeightOf(m_set.rows) == m_set.area.height();
}

// The area has the height of them all by now.
void CCameraCmosisCmv::UseRows(const VY_AOI_ROWS& rows)
{
    // ReadsRows looks at m_set, so the rows go in before the check. Rows that don't match the
    // area's height are refused before ProgramArea runs.
    m_set.rows = rows;
    m_set.severalAreas = true;
    Require(ReadsRows());
    ProgramArea();
}

void CCameraCmosisCmv::RescaleRows(uint32_t from, uint32_t to)
{
    // Multiplying first keeps precision: row 102 from 1 to 2 becomes 51 and is rounded down to 50.
    // Empty windows stay at 0.
    for (auto& window : m_set.rows.rows)
        for (uint32_t& row : window)
            row = RoundDown(row * from / to, kRowStep);
}

int CCameraCmosisCmv::GetLineAoiList(void* list, uint32_t size)
{
    return Guarded([&] { RowsIn(list, size) = m_set.rows; });
}

int CCameraCmosisCmv::SetLineAoiList(const void* list, uint32_t size)
{
    return Apply([&] {
        // Areas from an earlier ApplyMultiAoi would no longer match, so GetMultiAoiSupport has to
        // build its answer from the rows.
        m_set.areas.reset();
        UseRows(RowsIn(list, size));
    });
}

// They must rise, and the empty ones stand first.
int CCameraCmosisCmv::CheckLineAoiList(const void* list, uint32_t size)
{
    return Guarded([&] {
        uint32_t above = 0;
        for (const auto& [first, end] : RowsIn(list, size).rows) {
            const bool isEmpty = first == 0 && end == 0;
            // The end of a band is the row after its last, so {100, 200} and {200, 300} may touch.
            // After a used window above is no longer 0, which refuses any empty one that follows.
            Require(isEmpty ? above == 0 : first >= above && end >= first + MinHeight());
            above = end;
        }
    });
}

// ---- As areas

int CCameraCmosisCmv::GetMultiAoiSizeMin(uint32_t* pair)
{
    pair[0] = kWidth;
    pair[1] = kRowStep;
    return kSuccess;
}

int CCameraCmosisCmv::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    return Guarded([&] {
        const auto areas = AreasOf(list, kWindows);
        // A list that was applied comes back as it was given; otherwise one is made from the rows.
        if (m_set.areas) {
            std::ranges::copy(*m_set.areas, areas.begin());
            return;
        }
        std::ranges::fill(areas, VY_AOI_AREA{0, 0, 0, 0, VY_AOI_AREA_FREE});
        auto next = areas.begin();
        // Empty windows are skipped, which moves the used ones to the front of the list.
        for (const auto& [first, end] : m_set.rows.rows)
            if (end != 0)
                *next++ = {0, first, kWidth, end - first, VY_AOI_AREA_USED | VY_AOI_AREA_ACCEPTED};
    });
}

// Two areas of a fifth of the sensor each.
int CCameraCmosisCmv::GetDefaultMultiAoi(VY_AOI_LIST* list)
{
    return Guarded([&] {
        const auto areas = AreasOf(list, kWindows);
        // With 1088 rows a fifth is 217, rounded down to 216, so the areas begin at rows 216 and
        // 648.
        const uint32_t fifth = RoundDown(Rows() / 5, kRowStep);
        std::ranges::fill(areas, VY_AOI_AREA{0, 0, 0, 0, VY_AOI_AREA_FREE});
        for (uint32_t n = 0; n < 2; ++n)
            areas[n] = {0, (2 * n + 1) * fifth, kWidth, fifth, VY_AOI_AREA_USED | VY_AOI_AREA_ACCEPTED};
    });
}

int CCameraCmosisCmv::CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height)
{
    return Guarded([&] {
        const auto areas = AreasOf(list, kWindows);
        // The grid is completed in the caller's list before its height is taken. The camera's
        // settings are not touched.
        const GridLimits limits = LimitsOf(Rows(), MinHeight());
        *valid = CheckAndCompleteGrid(areas, limits);
        *width = kWidth;
        *height = GridOf(areas, limits).Height();
    });
}

int CCameraCmosisCmv::ApplyMultiAoi(VY_AOI_LIST* list)
{
    return Apply([&] {
        const auto areas = AreasOf(list, kWindows);
        const std::vector<Band> bands = GridOf(areas, LimitsOf(Rows(), MinHeight())).rows;
        VY_AOI_ROWS rows{};
        // Bands fill the windows from the end: three of them go to windows 5 to 7, behind five
        // empty ones, in the order that CheckLineAoiList asks for. There can't be more bands than
        // windows, or the count of empty ones would wrap.
        for (size_t n = 0, empty = kWindows - bands.size(); n < bands.size(); ++n) {
            rows.rows[empty + n][0] = bands[n].start;
            rows.rows[empty + n][1] = bands[n].start + bands[n].size;
        }
        std::ranges::copy(areas, m_set.areas.emplace().begin());
        UseRows(rows);
    });
}

int CCameraCmosisCmv::ResetMultiAoi()
{
    return Apply([&] {
        // With the flag down ReadsRows is false, so ProgramArea, which comes last, finds a single
        // area again.
        m_set.severalAreas = false;
        m_set.rows = {};
        m_set.areas.reset();
        ClearWindows();
        ProgramArea();
    });
}

}
