// Several areas in one image: a grid, with a window of the sensor for each of its crossings.
#include "camera/python/python_camera.h"

#include <algorithm>

namespace camera::python {

namespace {

constexpr uint32_t kBands = 4; // in each direction

bool IsWindow(const VY_AOI_AREA& area)
{
    return area.status != VY_AOI_AREA_FREE && area.width != 0 && area.height != 0;
}

// For a grid with more crossings than the sensor has windows.
void RefuseAll(std::span<VY_AOI_AREA> areas)
{
    for (VY_AOI_AREA& area : areas) {
        if (area.status & VY_AOI_AREA_USED)
            area.status = VY_AOI_AREA_USED | VY_AOI_AREA_OUTSIDE;
        else
            area = {0, 0, 0, 0, VY_AOI_AREA_FREE};
    }
}

}

GridLimits CCameraOnSemiPython::LimitsOfGrid() const
{
    const uint32_t step = RowStepOfAreas();
    return {
        .bands = kBands,
        .columns = {m_model.width, m_figures.step, m_figures.minWidth, m_figures.step},
        .rows = {Rows(), step, MinHeight(), step, m_color ? step : m_model.rowUnit},
    };
}

int CCameraOnSemiPython::GetMultiAoiSizeMin(uint32_t* pair)
{
    pair[0] = m_figures.step;
    pair[1] = RowStepOfAreas();
    return kSuccess;
}

int CCameraOnSemiPython::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    return Guarded(
        [&] { std::copy_n(m_set.areas.begin(), m_model.windows, AreasOf(list, m_model.windows).begin()); });
}

int CCameraOnSemiPython::GetDefaultMultiAoi(VY_AOI_LIST* list)
{
    return Guarded([&] {
        FillDefaultGrid(AreasOf(list, m_model.windows), m_model.width, Rows(), m_figures.step,
                        RowStepOfAreas());
    });
}

int CCameraOnSemiPython::CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height)
{
    const GridLimits limits = LimitsOfGrid();
    *valid = 1;
    return Guarded([&] {
        Require(!(m_set.binning & kRows) && !m_set.blackReference, kNotSupported);
        const auto areas = AreasOf(list, m_model.windows);
        *valid = CheckAndCompleteGrid(areas, limits);
        const WindowGrid grid = GridOf(areas, limits);
        *width = grid.Width();
        *height = grid.Height();
        if (*valid && grid.columns.size() * grid.rows.size() > areas.size()) {
            RefuseAll(areas);
            *valid = 0;
        }
    });
}

// The one area has the size of them all by now.
int CCameraOnSemiPython::ApplyMultiAoi(VY_AOI_LIST* list)
{
    return Apply([&] {
        const auto areas = AreasOf(list, m_model.windows);
        Require(std::ranges::any_of(areas, IsWindow));
        ChangeGeometry([&] {
            std::ranges::copy(areas, m_set.areas.begin());
            m_set.severalAreas = true;
        });
    });
}

int CCameraOnSemiPython::ResetMultiAoi()
{
    return Apply([&] { ChangeGeometry([&] { m_set.severalAreas = false; }); });
}

void CCameraOnSemiPython::ProgramSeveralAreas()
{
    uint32_t active = 0;
    for (uint32_t index = 0; index < m_model.windows; ++index) {
        const VY_AOI_AREA& area = m_set.areas[index];
        if (!IsWindow(area))
            continue;
        WriteWindow(index, {area.x, area.y, area.width, area.height});
        active |= 1u << index;
    }
    WriteDirect(reg::ActiveWindows, active);
}

}
