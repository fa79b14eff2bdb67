// Lists of hot pixels in files.
#include "base/errors.h"
#include "base/file_bytes.h"
#include "correction/hot_pixels.h"
#include "platform/dialogs.h"

#include <cstring>

namespace {

#pragma pack(push, 1)
// Copied to and from the file as it is, so the order and packing of the fields are the file
// format. The default values are written by SaveHotpixelList and demanded by IsListOf.
struct ListFileHeader
{
    char marker[12];
    uint32_t size = 96; // without the marker
    uint32_t version = 1;
    SensorInfoRecord sensor;
    uint32_t count;
    uint32_t entryBytes = 8; // x, y, and bytes without a meaning
};
#pragma pack(pop)
// Fails the build when a change to SensorInfoRecord would shift the fields behind it. 96 is this
// size less the 12 bytes of the marker.
static_assert(sizeof(ListFileHeader) == 108);

// Has 13 bytes with its terminator; copies and comparisons take the 12 of the header field.
constexpr char kMarker[] = "@@@HOTPIX@@@";
constexpr size_t kLargestFile = sizeof(ListFileHeader) + 65535 * 64;

std::filesystem::path AskIfEmpty(const std::filesystem::path& file, platform::Purpose purpose, uint32_t owner)
{
    if (!file.empty())
        return file;
    const platform::Filter filters[]{{"Hotpixel List (*.lst)", "*.lst"}, {"All files (*.*)", "*.*"}};
    const auto choice = platform::AskFile(purpose, filters, 0, "lst", owner);
    return choice ? choice->path : std::filesystem::path();
}

// Accepts entries longer than 8 bytes, as the reader steps by entryBytes, and extra bytes at the
// end. The product is formed in 64 bits because a large entryBytes from the file could overflow
// 32.
bool IsListOf(const ListFileHeader& header, const SensorInfoRecord& sensor, size_t fileBytes)
{
    const ListFileHeader expected{};
    return std::memcmp(header.marker, kMarker, sizeof header.marker) == 0 && header.size == expected.size &&
           header.version == expected.version && header.sensor.sensorId == sensor.sensorId &&
           header.count <= UINT16_MAX && header.entryBytes >= sizeof(HotPixel) &&
           fileBytes >= sizeof header + uint64_t{header.count} * header.entryBytes;
}

}

// A cancelled dialog, an unreadable file and a list of another sensor all give nullopt. A valid
// file without entries gives an empty list instead.
std::optional<HotpixelList> LoadHotpixelList(const SensorInfoRecord& sensor,
                                             const std::filesystem::path& file, uint32_t owner)
{
    const std::filesystem::path path = AskIfEmpty(file, platform::Purpose::Open, owner);
    const auto bytes = path.empty() ? std::nullopt : ReadFileBytes(path, kLargestFile);
    ListFileHeader header{};
    if (!bytes || bytes->size() < sizeof header)
        return std::nullopt;
    std::memcpy(&header, bytes->data(), sizeof header);
    if (!IsListOf(header, sensor, bytes->size()))
        return std::nullopt;

    HotpixelList list(header.count);
    // With entries of 8 bytes, entry 3 begins at 108 + 24 = 132, and only its first 4 bytes are
    // used.
    for (size_t i = 0; i < list.size(); ++i)
        std::memcpy(&list[i], &(*bytes)[sizeof header + i * header.entryBytes], sizeof(HotPixel));
    return list;
}

int CSoftwareBadPixel::SaveHotpixelList(const SensorInfoRecord& sensor, const std::filesystem::path& file,
                                        uint32_t owner)
{
    // Fetched before the dialog, so nobody is asked for a file when there is nothing to save.
    const SharedHotpixelList list = GetSoftwareList();
    if (!list)
        return kFailure;
    const std::filesystem::path path = AskIfEmpty(file, platform::Purpose::Save, owner);
    if (path.empty())
        return kFailure;

    ListFileHeader header{};
    std::memcpy(header.marker, kMarker, sizeof header.marker);
    header.sensor = sensor;
    header.count = static_cast<uint32_t>(list->size());
    // The vector starts out as zeros, which is what the unused half of every entry keeps.
    std::vector<uint8_t> bytes(sizeof header + list->size() * header.entryBytes);
    std::memcpy(bytes.data(), &header, sizeof header);
    for (size_t i = 0; i < list->size(); ++i)
        std::memcpy(&bytes[sizeof header + i * header.entryBytes], &(*list)[i], sizeof(HotPixel));
    return WriteFileBytes(path, bytes) == kSuccess ? int{kSuccess} : int{kFailure};
}
