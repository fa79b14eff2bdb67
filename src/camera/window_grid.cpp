#include "camera/window_grid.h"

#include "base/errors.h"
#include "camera/factors.h"

#include <algorithm>
#include <numeric>

namespace camera {

namespace {

constexpr VY_AOI_AREA kFreeEntry{0, 0, 0, 0, VY_AOI_AREA_FREE};
constexpr uint32_t kChosen = VY_AOI_AREA_USED | VY_AOI_AREA_ACCEPTED;
constexpr uint32_t kAdded = VY_AOI_AREA_ADDED | VY_AOI_AREA_ACCEPTED;
constexpr uint32_t kRefused = VY_AOI_AREA_OVERLAPS | VY_AOI_AREA_OUTSIDE;

Band ColumnOf(const VY_AOI_AREA& area)
{
    return {area.x, area.width};
}

Band RowOf(const VY_AOI_AREA& area)
{
    return {area.y, area.height};
}

bool IsUsed(const VY_AOI_AREA& area)
{
    return area.status & VY_AOI_AREA_USED;
}

bool IsSamePlace(const VY_AOI_AREA& a, const VY_AOI_AREA& b)
{
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

uint64_t EndOf(Band band)
{
    return uint64_t{band.start} + band.size;
}

uint32_t TotalSize(std::span<const Band> bands)
{
    return std::accumulate(bands.begin(), bands.end(), 0u, [](uint32_t sum, Band b) { return sum + b.size; });
}

bool Fits(Band band, const BandLimits& limits)
{
    return EndOf(band) <= limits.sensorSize && band.size >= limits.minSize &&
           band.size % limits.sizeStep == 0 && band.start % limits.startStep == 0;
}

// Two areas may share a band, but not a part of one.
bool Clash(Band a, Band b)
{
    return a.start == b.start ? a.size != b.size : a.start < EndOf(b) && b.start < EndOf(a);
}

// Of areas with the same start the first one counts.
std::vector<Band> BandsOf(std::span<const VY_AOI_AREA> areas, Band (*bandOf)(const VY_AOI_AREA&),
                          uint32_t sensorSize, uint32_t most)
{
    std::vector<Band> bands;
    for (const VY_AOI_AREA& area : areas) {
        const Band band = bandOf(area);
        if (band.size != 0 && band.start < sensorSize && !std::ranges::count(bands, band.start, &Band::start))
            bands.push_back(band);
    }
    std::ranges::sort(bands, {}, &Band::start);
    bands.resize(std::min<size_t>(bands.size(), most));
    return bands;
}

bool Has(std::span<const Band> bands, Band band)
{
    return std::ranges::count(bands, band.start, &Band::start) != 0;
}

void MarkOverlaps(std::span<VY_AOI_AREA> areas)
{
    for (size_t i = 0; i < areas.size(); ++i)
        for (VY_AOI_AREA& later : areas.subspan(i + 1)) {
            VY_AOI_AREA& area = areas[i];
            const bool overlap = IsSamePlace(area, later) || Clash(ColumnOf(area), ColumnOf(later)) ||
                                 Clash(RowOf(area), RowOf(later));
            if (IsUsed(area) && IsUsed(later) && overlap) {
                area.status |= VY_AOI_AREA_OVERLAPS;
                later.status |= VY_AOI_AREA_OVERLAPS;
            }
        }
}

void AddCrossings(std::span<VY_AOI_AREA> areas, const WindowGrid& grid)
{
    for (const Band& column : grid.columns)
        for (const Band& row : grid.rows) {
            const VY_AOI_AREA crossing{column.start, row.start, column.size, row.size, kAdded};
            if (std::ranges::any_of(areas,
                                    [&](const VY_AOI_AREA& area) { return IsSamePlace(area, crossing); }))
                continue;
            const auto free = std::ranges::find(areas, uint32_t{VY_AOI_AREA_FREE}, &VY_AOI_AREA::status);
            if (free != areas.end()) // the sensor reads it whether it is listed or not
                *free = crossing;
        }
}

}

uint32_t WindowGrid::Width() const
{
    return TotalSize(columns);
}

uint32_t WindowGrid::Height() const
{
    return TotalSize(rows);
}

uint32_t HeightOf(const VY_AOI_ROWS& bands)
{
    uint32_t height = 0;
    for (const auto& [first, end] : bands.rows)
        height += end - first;
    return height;
}

std::span<VY_AOI_AREA> AreasOf(const VY_AOI_LIST* list, uint32_t count)
{
    Require(list && list->count == count && (list->areas || count == 0));
    return {list->areas, count};
}

WindowGrid GridOf(std::span<const VY_AOI_AREA> areas, const GridLimits& limits)
{
    return {
        .columns = BandsOf(areas, ColumnOf, limits.columns.sensorSize, limits.bands),
        .rows = BandsOf(areas, RowOf, limits.rows.sensorSize, limits.bands),
    };
}

bool CheckAndCompleteGrid(std::span<VY_AOI_AREA> areas, const GridLimits& limits)
{
    for (VY_AOI_AREA& area : areas) {
        if (IsUsed(area) && area.width != 0 && area.height != 0)
            area.status = VY_AOI_AREA_USED;
        else
            area = kFreeEntry;
    }
    MarkOverlaps(areas);

    const WindowGrid grid = GridOf(areas, limits);
    const bool largeEnough =
        grid.Width() >= limits.columns.minImageSize && grid.Height() >= limits.rows.minImageSize;
    bool valid = largeEnough;
    for (VY_AOI_AREA& area : areas) {
        if (!IsUsed(area))
            continue;
        const bool fits = Fits(ColumnOf(area), limits.columns) && Fits(RowOf(area), limits.rows);
        const bool inGrid = Has(grid.columns, ColumnOf(area)) && Has(grid.rows, RowOf(area));
        if (!fits || !inGrid || !largeEnough)
            area.status |= VY_AOI_AREA_OUTSIDE;
        if (area.status & kRefused)
            valid = false;
        else
            area.status = kChosen;
    }
    if (valid)
        AddCrossings(areas, grid);
    return valid;
}

void FillDefaultGrid(std::span<VY_AOI_AREA> areas, uint32_t sensorWidth, uint32_t sensorHeight,
                     uint32_t stepX, uint32_t stepY)
{
    Require(areas.size() >= 4, kNotSupported);
    const uint32_t width = RoundDown(sensorWidth / 5, stepX);
    const uint32_t height = RoundDown(sensorHeight / 5, stepY);
    std::ranges::fill(areas, kFreeEntry);
    areas[0] = {width, height, width, height, kChosen};
    areas[1] = {3 * width, 3 * height, width, height, kChosen};
    areas[2] = {3 * width, height, width, height, kAdded};
    areas[3] = {width, 3 * height, width, height, kAdded};
}

}
