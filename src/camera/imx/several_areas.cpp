// Several areas in one image: the sensor reads a grid of them.
#include "camera/imx/imx_camera.h"

#include <algorithm>

namespace camera::imx {

int CCameraSonyImx::GetMultiAoiCount(uint32_t* count)
{
    // A count of 0 makes ApplyMultiAoi refuse with kNotSupported.
    return Give(count, IsOnCompactBoard() ? 0 : m_model.areas);
}

int CCameraSonyImx::GetMultiAoiSizeMin(uint32_t* pair)
{
    pair[0] = m_wiring.minWindowWidth;
    pair[1] = m_wiring.minWindowHeight;
    // The sizes are written in either case; the result tells whether they mean anything.
    return m_wiring.windows != 0 ? kSuccess : kNotSupported;
}

int CCameraSonyImx::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    return Guarded([&] {
        const auto areas = AreasOf(list, Ask(&CCamera::GetMultiAoiCount));
        // Gives the stored areas whether or not they are in use, as m_set.severalAreas is not
        // asked.
        std::copy_n(m_set.areas.begin(), areas.size(), areas.begin());
    });
}

int CCameraSonyImx::GetDefaultMultiAoi(VY_AOI_LIST* list)
{
    return Guarded([&] {
        FillDefaultGrid(AreasOf(list, Ask(&CCamera::GetMultiAoiCount)), m_model.width, m_set.maxHeight,
                        Ask(&CCamera::GetAoiPosXInc), Ask(&CCamera::GetAoiPosYInc));
    });
}

GridLimits CCameraSonyImx::GetGridLimits()
{
    const BandLimits columns{
        .sensorSize = m_model.width,
        .minSize = m_wiring.minWindowWidth,
        .minImageSize = Ask(&CCamera::GetAoiWidthMin),
        .sizeStep = m_wiring.stepX,
    };
    // Rows are limited by m_set.maxHeight rather than the model's height, and their sizes go in
    // steps of 2.
    const BandLimits rows{
        .sensorSize = m_set.maxHeight,
        .minSize = m_wiring.minWindowHeight,
        .minImageSize = Ask(&CCamera::GetAoiHeightMin),
        .sizeStep = 2,
    };
    return {m_wiring.windows, columns, rows};
}

int CCameraSonyImx::CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height)
{
    return Guarded([&] {
        // Binning and several areas exclude each other. An unfit grid, in contrast, is no error:
        // it is told through *valid, with the call itself succeeding.
        Require(m_set.binningH == 0 && m_set.binningV == 0 && m_wiring.windows != 0, kNotSupported);
        const auto areas = AreasOf(list, Ask(&CCamera::GetMultiAoiCount));
        const GridLimits limits = GetGridLimits();
        *valid = CheckAndCompleteGrid(areas, limits);
        const WindowGrid grid = GridOf(areas, limits);
        *width = grid.Width();
        *height = grid.Height();
    });
}

// The one area has the size of them all by now.
int CCameraSonyImx::ApplyMultiAoi(VY_AOI_LIST* list)
{
    return Apply([&] {
        const uint32_t count = Ask(&CCamera::GetMultiAoiCount);
        // Models with blackReferenceAlone refuse several areas while the black reference is on.
        Require(count != 0 && !(m_model.blackReferenceAlone && m_set.blackReference), kNotSupported);
        std::ranges::copy(AreasOf(list, count), m_set.areas.begin());
        m_set.severalAreas = true;
        WhileInStandby([&] {
            // The area itself stays the same, but it is set again now that the flag and the list
            // have changed.
            SetArea(m_set.aoi);
            RunUpdateList(Change::SeveralAreas);
        });
    });
}

int CCameraSonyImx::ResetMultiAoi()
{
    return Apply([&] {
        // The list in m_set.areas is not cleared here, just no longer used.
        m_set.severalAreas = false;
        WhileInStandby([&] {
            SetArea(m_set.aoi);
            RunUpdateList(Change::SeveralAreas);
        });
    });
}

// Each of the sensor's windows holds one band of columns and one of rows.
void CCameraSonyImx::ProgramSeveralAreas()
{
    WindowGrid grid = GridOf(m_set.areas, GetGridLimits());
    // Columns and rows may differ in number, so both are brought to the number of windows, with
    // empty bands at the end.
    grid.columns.resize(m_wiring.windows);
    grid.rows.resize(m_wiring.windows);
    for (uint32_t index = 0; index < m_wiring.windows; ++index) {
        const Band& column = grid.columns[index];
        const Band& row = grid.rows[index];
        const Area window{column.start + m_wiring.offsetX, row.start + m_wiring.offsetY, column.size,
                          row.size};
        // One band is enough to switch a window on. With 3 columns and 2 rows, windows 0 and 1
        // hold both, window 2 just a column, and the others are off.
        SetSensorAoiWindow(window, index, column.size != 0 || row.size != 0);
    }
    ClearFpgaCrop();
}

}
