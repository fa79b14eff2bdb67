// Several areas in one image: the e2v sensors read two bands of columns and two bands of rows.
#include "camera/e2v/e2v_sensor.h"

#include <algorithm>
#include <cstring>

namespace e2v {

namespace {

using Bands = uint32_t[2][2]; // start and end of each

constexpr uint32_t kLeastBandWidth = 4, kLeastBandHeight = 2;

uint32_t SizeOf(const uint32_t (&band)[2])
{
    return band[1] - band[0];
}

// Turns start and size into start and end, the end being the first place behind the band: start
// 100 and size 200 become 100 and 300. There is room for two bands, so found must not be longer.
// Bands that were not found keep what the caller put there.
void Take(const std::vector<camera::Band>& found, Bands& bands)
{
    for (size_t n = 0; n < found.size(); ++n) {
        bands[n][0] = found[n].start;
        bands[n][1] = found[n].start + found[n].size;
    }
}

// An empty band passes, as its start equals its end. The comparisons with the first rows are
// strict, so a second band may begin where the first ends: rows 0 to 100 and 100 to 200 pass, 0 to
// 100 and 50 to 200 do not.
bool IsInOrder(const VY_AOI_GRID& grid)
{
    const auto rises = [](const uint32_t(&band)[2]) { return band[0] <= band[1]; };
    const auto isInFirstRows = [&](uint32_t row) { return row > grid.y[0][0] && row < grid.y[0][1]; };
    return std::ranges::all_of(grid.x, rises) && std::ranges::all_of(grid.y, rises) &&
           std::ranges::none_of(grid.y[1], isInFirstRows);
}

}

camera::GridLimits E2vSensor::LimitsOfGrid() const
{
    return {.bands = 2,
            .columns = {facts.width, kLeastBandWidth, facts.minWidth, facts.widthStep},
            .rows = {facts.height, kLeastBandHeight, facts.minHeight, facts.heightStep}};
}

// ---- As a list of areas

int E2vSensor::GetMultiAoiSizeMin(uint32_t* leastSize)
{
    leastSize[0] = kLeastBandWidth;
    leastSize[1] = kLeastBandHeight;
    return kSuccess;
}

int E2vSensor::GetDefaultMultiAoi(VY_AOI_LIST* list)
{
    return Guarded([&] {
        camera::FillDefaultGrid(camera::AreasOf(list, kGridCells), facts.width, facts.height, facts.widthStep,
                                facts.heightStep);
    });
}

int E2vSensor::CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height)
{
    *valid = *width = *height = 0;
    return Guarded([&] {
        const auto areas = camera::AreasOf(list, kGridCells);
        *valid = camera::CheckAndCompleteGrid(areas, LimitsOfGrid());
        // Needs the areas as the check has completed them, so the order matters. If this throws,
        // width and height stay at the 0 set above.
        const camera::WindowGrid grid = camera::GridOf(areas, LimitsOfGrid());
        *width = grid.Width();
        *height = grid.Height();
    });
}

int E2vSensor::ApplyMultiAoi(VY_AOI_LIST* list)
{
    return Guarded([&] {
        const auto areas = camera::AreasOf(list, kGridCells);
        const camera::WindowGrid found = camera::GridOf(areas, LimitsOfGrid());
        VY_AOI_GRID grid{};
        Take(found.columns, grid.x);
        Take(found.rows, grid.y);
        WriteGrid(grid);
        // Kept only once the registers are written, so a failed write leaves the earlier list.
        // GetMultiAoiSupport gives this copy back instead of working cells out of the bands.
        std::ranges::copy(areas, m_gridAsListed.emplace().begin());
    });
}

int E2vSensor::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    return Guarded([&] {
        const auto areas = camera::AreasOf(list, kGridCells);
        if (m_gridAsListed) {
            std::ranges::copy(*m_gridAsListed, areas.begin());
            return;
        }
        const VY_AOI_GRID grid = m_grid.value_or(VY_AOI_GRID{});
        // Bit 0 of the cell picks the columns, the next one the rows: cell 2 is the first columns
        // with the second rows. The first cell counts as read even without a grid, when its sizes
        // are 0.
        for (uint32_t cell = 0; cell < kGridCells; ++cell) {
            const auto &columns = grid.x[cell % 2], &rows = grid.y[cell / 2];
            const bool isRead = cell == 0 || (SizeOf(columns) != 0 && SizeOf(rows) != 0);
            const uint32_t status = isRead ? VY_AOI_AREA_USED | VY_AOI_AREA_ACCEPTED : VY_AOI_AREA_FREE;
            areas[cell] = {columns[0], rows[0], SizeOf(columns), SizeOf(rows), status};
        }
    });
}

int E2vSensor::ResetMultiAoi()
{
    return Guarded([&] { DropGrid(); });
}

// ---- As bands

int E2vSensor::GetLineAoiList(void* grid, uint32_t size)
{
    return Guarded([&] { CommandBuffer{grid, size}.PutRecord(m_grid.value_or(VY_AOI_GRID{})); });
}

int E2vSensor::SetLineAoiList(const void* grid, uint32_t size)
{
    return Guarded([&] {
        VY_AOI_GRID wanted;
        Require(grid && size >= sizeof wanted);
        std::memcpy(&wanted, grid, sizeof wanted);
        WriteGrid(wanted);
        // From here the cells have to be worked out of the bands; a list left over would hide them
        // in GetMultiAoiSupport.
        m_gridAsListed.reset();
    });
}

// ---- In the sensor

// Border and padding belong to the last band of their direction.
void E2vSensor::WriteGrid(const VY_AOI_GRID& grid)
{
    Require(m_mirror == 0, kNotSupported);
    Require(IsInOrder(grid));
    const auto count = [&](const Bands& bands, size_t n, uint32_t extra) {
        // Index of the last band in use. With columns 0 to 100 and 300 to 400 only the second band
        // gets the extra ones; with 0 to 100 alone the first gets them and the second window's
        // size is written as 0.
        const size_t last = SizeOf(bands[1]) != 0;
        if (n > last)
            return 0;
        const uint32_t size = SizeOf(bands[n]) * (IsBinning() ? 2 : 1), added = n == last ? extra : 0;
        return AdjustScaledSize(size * m_scale + added, added, size);
    };
    const WindowRegisters windows[]{kMainArea.window, kSecondWindow};
    for (size_t n = 0; n < std::size(windows); ++n) {
        m_registers.WriteField(windows[n].firstRow, FirstRow(ToSensor(grid.y[n][0])));
        m_registers.WriteField(windows[n].rows, count(grid.y, n, Border()));
        m_registers.WriteField(windows[n].firstColumn, FirstColumn(ToSensor(grid.x[n][0])));
        m_registers.WriteField(windows[n].columns, count(grid.x, n, ExtraColumns()));
    }
    // Set last, so that after a failed write the grid noted here is still the one before.
    m_grid = grid;
}

// Empties the second window only; the main one keeps its place and size until it is written again.
void E2vSensor::DropGrid()
{
    const auto& [firstRow, rows, firstColumn, columns] = kSecondWindow;
    for (const uint8_t address : {firstRow, rows, firstColumn, columns})
        m_registers.WriteField(address, 0);
    m_grid.reset();
}

}
