/*
 * Keeps a camera's image formats in a map by identifier and hands them to the application as a
 * list. The functions that add formats all go through AddFormat, which takes size and caption from
 * the table here; those that add several also number them, and FillFormatList places each by its
 * number. The format kMaximum has no size in the table, so it must be in the map before
 * SetMaxFormatSize can give it one.
 */
#include "camera/formats.h"

#include "base/errors.h"
#include "camera/factors.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>
#include <vector>

namespace {

struct KnownFormat
{
    uint32_t id;
    const char* caption;
    uint32_t width, height;
};

// clang-format off
constexpr KnownFormat kFormats[]{
    {1, "3264 x 2448  (8M)", 3264, 2448},
    {2, "3264 x 2176  (8M 3:2)", 3264, 2176},
    {3, "3264 x 1836  (8M 16:9)", 3264, 1836},
    {4, "2592 x 1944  (5M)", 2592, 1944},
    {5, "2048 x 1536  (3M)", 2048, 1536},
    {6, "1920 x 1080  (Full HD 16:9)", 1920, 1080},
    {7, "1632 x 1224  (2M)", 1632, 1224},
    {8, "1280 x 960  (1.2M 4:3)", 1280, 960},
    {9, "1280 x 720  (HD 16:9)", 1280, 720},
    {11, "960 x 480  (WVGA 2:1)", 960, 480},
    {12, "800 x 480  (WVGA)", 800, 480},
    {13, "640 x 480  (VGA)", 640, 480},
    {14, "640 x 360  (VGA 16:9)", 640, 360},
    {15, "400 x 240  (WQVGA)", 400, 240},
    {16, "352 x 288  (CIF)", 352, 288},
    {17, "288 x 352  (CIF Portrait)", 288, 352},
    {18, "320 x 240  (QVGA)", 320, 240},
    {19, "240 x 320  (QVGA Portrait)", 240, 320},
    {20, "1600 x 1200  (UXGA)", 1600, 1200},
    {21, "3840 x 2748  (10M)", 3840, 2748},
    {22, "1920 x 1080  (Full HD 16:9, HQ)", 1920, 1080},
    {23, "2560 x 1920  (5M)", 2560, 1920},
    {24, "768 x 576  (CCIR)", 768, 576},
    {25, "1280 x 1024  (1.3M SXGA)", 1280, 1024},
    {26, "2448 x 2048  (5M)", 2448, 2048},
    {27, "1024 x 768  (XGA)", 1024, 768},
    {28, "1024 x 1024  (1M)", 1024, 1024},
    {29, "800 x 600 (SVGA)", 800, 600},
    {30, "1360 x 1024 (1.4M 4:3)", 1360, 1024},
    {31, "640 x 480  (VGA) 30 fps", 640, 480},
    {32, "800 x 480  (WVGA) 30 fps", 800, 480},
    {33, "4192 x 3104  (13M)", 4192, 3104},
    {34, "4128 x 3096  (12.8M)", 4128, 3096},
    {35, "1920 x 1200  (WUXGA)", 1920, 1200},
    {36, "Maximum", 0, 0},
    {37, "4096 x 2304 (4K Cinema)", 4096, 2304},
    {38, "3840 x 2160 (Ultra HD)", 3840, 2160},
    {39, "4912 x 2762 (Widescreen 16:9)", 4912, 2762},
    {40, "2048 x 2048 (4M)", 2048, 2048},
    {41, "3072 x 2048 (6M)", 3072, 2048},
    {42, "752 x 480 (WVGA)", 752, 480},
    {43, "720 x 480 (NTSC - DV)", 720, 480},
    {44, "720 x 576 (PAL - DV)", 720, 576},
};
// clang-format on

struct ListHeader
{
    uint32_t entrySize, count;
    uint8_t reserved[16];
};
static_assert(sizeof(ListHeader) == 24);

VY_IMAGE_FORMAT EntryOf(const CImageFormatEl& format)
{
    VY_IMAGE_FORMAT entry{.id = format.id,
                          .width = format.width,
                          .height = format.height,
                          .x = format.x,
                          .y = format.y,
                          .modes = format.modeA,
                          .binning = format.modeB,
                          .subsampling = format.modeC,
                          .caption = {},
                          .factor = format.factor,
                          .r = {}};
    // One byte less than the field is copied, so a long caption is cut and the zero from the
    // initialisation still ends it.
    format.caption.copy(entry.caption, sizeof entry.caption - 1);
    return entry;
}

}

void CImageFormatList::AddFormat(const ImageFormatRecord& record)
{
    CImageFormatEl format{record, 0, 0, {}};
    const auto known = std::ranges::find(kFormats, record.id, &KnownFormat::id);
    // A record that the table doesn't know is kept all the same, with size 0 x 0 and no caption.
    if (known != std::end(kFormats)) {
        format.caption = known->caption;
        format.width = known->width;
        format.height = known->height;
    }
    m_formats.emplace(record.id, format);
}

void CImageFormatList::AddInOrder(std::span<const ImageFormatRecord> formats)
{
    int32_t position = 0;
    for (ImageFormatRecord format : formats) {
        format.modeA = ImageFormatRecord::kEveryCaptureMode;
        // FillFormatList fails on a negative position, which is what a record has by default. A
        // repeated identifier uses up a number without being added.
        format.position = position++;
        AddFormat(format);
    }
}

void CImageFormatList::AddCentered(std::span<const CenteredFormat> formats, uint32_t sensorWidth,
                                   uint32_t sensorHeight, uint32_t stepX, uint32_t stepY)
{
    using camera::FactorX, camera::FactorY;
    const auto margin = [](uint32_t sensor, uint32_t size, uint32_t factor, uint32_t step) {
        // A format of size 0, the maximum, starts at the edge. So does one too large for the
        // sensor, for which the unsigned difference below would wrap.
        const bool fills = size == 0 || size * factor > sensor;
        // The place is counted in pixels after the reduction: 640 columns at factor 2 on a sensor
        // of 2592 leave 1312, a quarter of that is 328, and a step of 16 makes it 320.
        return static_cast<int32_t>(fills ? 0
                                          : camera::RoundDown((sensor - size * factor) / (2 * factor), step));
    };
    int32_t position = 0;
    for (const auto& [id, subsampling, binning] : formats) {
        const auto known = std::ranges::find(kFormats, id, &KnownFormat::id);
        // Without a known size there is nothing to centre, so unlike AddFormat this refuses an
        // unknown identifier.
        Require(known != std::end(kFormats));
        AddFormat({
            .id = id,
            .x = margin(sensorWidth, known->width, FactorX(subsampling) * FactorX(binning), stepX),
            .y = margin(sensorHeight, known->height, FactorY(subsampling) * FactorY(binning), stepY),
            .modeA = ImageFormatRecord::kEveryCaptureMode,
            .modeB = binning,
            .modeC = subsampling,
            .position = position++,
        });
    }
    SetMaxFormatSize(sensorWidth, sensorHeight);
    SetMaxFormatCaption(std::to_string(sensorWidth) + " x " + std::to_string(sensorHeight) + " (Maximum)");
}

const CImageFormatEl* CImageFormatList::GetFormat(uint32_t id) const
{
    const auto found = m_formats.find(id);
    return found == m_formats.end() ? nullptr : &found->second;
}

const CImageFormatEl* CImageFormatList::GetFormatByRect(const Rect& area) const
{
    // The map is walked by rising identifier, so of several formats with the same place and size
    // the lowest is found. Binning and subsampling aren't compared.
    const auto found = std::ranges::find_if(m_formats, [&](const auto& entry) {
        const CImageFormatEl& format = entry.second;
        return format.x == int32_t(area.x0) && format.y == int32_t(area.y0) && format.width == area.width() &&
               format.height == area.height();
    });
    return found == m_formats.end() ? nullptr : &found->second;
}

void CImageFormatList::SetMaxFormatCaption(const std::string& caption)
{
    if (const auto found = m_formats.find(ImageFormatRecord::kMaximum); found != m_formats.end())
        found->second.caption = caption;
}

void CImageFormatList::SetMaxFormatSize(uint32_t width, uint32_t height)
{
    if (const auto found = m_formats.find(ImageFormatRecord::kMaximum); found != m_formats.end()) {
        found->second.width = width;
        found->second.height = height;
    }
}

int CImageFormatList::FillFormatList(void* list, uint32_t size) const
{
    ListHeader header;
    if (!list || size < sizeof header)
        return kInvalidParameter;
    std::memcpy(&header, list, sizeof header);
    // Room for one entry is asked for even when count is 0. The sum is made in 64 bits, as a large
    // count could overflow 32 and pass the test.
    const uint64_t needed = sizeof header + sizeof(VY_IMAGE_FORMAT) * uint64_t{std::max(header.count, 1u)};
    if (header.entrySize != sizeof(VY_IMAGE_FORMAT) || size < needed)
        return kInvalidParameter;

    // Entries are gathered here first, so a failure leaves the application's list as it was. When
    // count is too small the last positions are left out; when it is too large the surplus entries
    // stay zero.
    std::vector<VY_IMAGE_FORMAT> entries(header.count);
    for (const auto& [id, format] : m_formats) {
        if (format.position < 0)
            return kFailure;
        const auto position = static_cast<uint32_t>(format.position);
        if (position >= header.count)
            continue;
        // An identifier of 0 marks a free place; a second format for the same position is a
        // failure.
        if (entries[position].id != 0)
            return kFailure;
        entries[position] = EntryOf(format);
    }
    if (m_sorted) {
        // Sorting comes after the choice by position, so a short list holds the first positions,
        // not the largest formats. Width counts before height, equals keep their order, and blank
        // entries go to the end.
        std::ranges::stable_sort(entries, std::greater(), [](const VY_IMAGE_FORMAT& entry) {
            return std::pair(entry.width, entry.height);
        });
    }
    if (!entries.empty())
        std::memcpy(static_cast<uint8_t*>(list) + sizeof header, entries.data(),
                    entries.size() * sizeof(VY_IMAGE_FORMAT));
    return kSuccess;
}
