#include "virtual_device/open_camera_info.h"

#include "base/errors.h"
#include "base/return_codes.h"
#include "virtual_device/device.h"
#include "virtual_device/features.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace virtual_device::zent {
namespace {

// The first row that a test accepts, or null.
template <class Row, size_t N, class Key>
const Row* FindRow(const Row (&rows)[N], const Key& key, auto Row::*column)
{
    const auto found = std::ranges::find(rows, key, column);
    return found == std::end(rows) ? nullptr : found;
}

struct FilterRow
{
    std::string_view name; // of the entry
    uint16_t code;
};

constexpr uint16_t kNoFilter = 0x500;

constexpr FilterRow kOpticalFilters[] = {
    {"None", kNoFilter}, {"Normal", 0x200}, {"GL", 0x100}, {"DL", 0x300},
    {"HQ", 0x400},       {"RED", 0x600},    {"GU", 0x700},
};

// Some families tell their board only by their name: "XN-" and this.
struct FamilyRow
{
    std::string_view name;
    uint32_t boardType;
};

constexpr FamilyRow kFamilies[] = {
    {"KG", 0x10000021}, {"KH", 0x10000029}, {"KA", 0x10000025}, {"KJ", 0x10000022},
    {"KL", 0x30000001}, {"KN", 0x20000004}, {"KM", 0x20000001},
};

struct LogicBoardRow
{
    uint32_t type;
    uint16_t code;
};

constexpr LogicBoardRow kLogicBoards[] = {
    {1, 0x0D00},          {7, 0x0800},          {17, 0x0D08},         {20, 0x0600},
    {23, 0x0600},         {24, 0x0300},         {0x10000021, 0x0D00}, {0x10000022, 0x0D08},
    {0x10000025, 0x0800}, {0x10000029, 0x0504}, {0x20000001, 0x0901}, {0x20000004, 0x0902},
    {0x30000001, 0x0900},
};

struct SensorRow
{
    uint32_t board;
    std::string_view name;
    uint16_t sensorId; // as cameras with other drivers have it; 0: none has this sensor
};

constexpr SensorRow kSensors[] = {
    {0x1000002, "Sony IMX273LQR-C", 0x247},
    {0x1000005, "Sony IMX273LLR-C", 0x246},
    {0x1000008, "Sony IMX174LQJ-C", 0x21B},
    {0x1000009, "Sony IMX174LLJ-C", 0x21A},
    {0x100000C, "Sony IMX252LQR-C", 0x21B},
    {0x1000010, "Sony IMX252LLR-C", 0x23A},
    {0x1000012, "Sony IMX250LQR-C", 0x23B},
    {0x1000013, "Sony IMX250LLR-C", 0x230},
    {0x1000014, "Sony IMX250MZR-C", 0x230},
    {0x1000017, "Sony IMX255LQR-C", 0x241},
    {0x1000018, "Sony IMX255LLR-C", 0x240},
    {0x100001A, "Sony IMX304LQR-C", 0x245},
    {0x100001F, "Sony IMX304LLR-C", 0x244},
    {0x1000022, "Sony IMX249LQJ-C", 0x227},
    {0x1000024, "Sony IMX249LLJ-C", 0x226},
    {0x1000027, "Sony IMX265LQR-C", 0x239},
    {0x1000029, "Sony IMX265LLR-C", 0x238},
    {0x100002B, "Sony IMX264LQR-C", 0x233},
    {0x100002D, "Sony IMX264LLR-C", 0x232},
    {0x100002E, "Sony IMX267LQR-C", 0x23F},
    {0x1000032, "Sony IMX267LLR-C", 0x23E},
    {0x1000034, "Sony IMX290LQR-C", 0x235},
    {0x1000037, "Sony IMX290LLR-C", 0x234},
    {0x100003B, "Sony IMX178LQJ-C", 0x237},
    {0x100003C, "Sony IMX178LLJ-C", 0x236},
    {0x1000044, "Sony IMX226CQJ-C", 0},
    {0x1000048, "Sony IMX226CLJ-C", 0},
    {0x100004C, "Sony IMX183CQJ-C", 0},
    {0x1000050, "Sony IMX183CLJ-C", 0},
    {0x1000053, "Sony IMX253LQR-C", 0x243},
    {0x1000058, "Sony IMX253LLR-C", 0x242},
    {0x1000070, "Sony IMX426LQJ-C", 0},
    {0x1000073, "Sony IMX426LLJ-C", 0},
    {0x1000076, "Sony IMX428LQJ-C", 0},
    {0x1000079, "Sony IMX428LLJ-C", 0},
    {0x1000090, "Sony IMX541AAQJ-C", 0},
    {0x1000093, "Sony IMX541AAMJ-C", 0},
    {0x2000002, "e2v EV76C560ACT", 0x51},
    {0x2000005, "e2v EV76C560ABT", 0x50},
    {0x2000006, "e2v EV76C661ABT", 0x200},
    {0x2000009, "e2v EV76C570ACT", 0x6D},
    {0x200000F, "e2v EV76C570ABT", 0x6C},
    {0x3000002, "ON Semiconductor MT9P031STM", 0xB},
    {0x3000007, "ON Semiconductor MT9P006STC", 0xC},
    {0x3000009, "", 0},
    {0x300000B, "", 0},
    {0x300000D, "", 0x223},
    {0x3000010, "", 0},
    {0x3000012, "", 0},
};

uint32_t BoardTypeOfFamily(std::string_view family)
{
    constexpr std::string_view prefix = "XN-";
    if (!family.starts_with(prefix))
        return 0;
    const FamilyRow* const row = FindRow(kFamilies, family.substr(prefix.size()), &FamilyRow::name);
    return row ? row->boardType : 0;
}

uint32_t ReadLogicBoardType(const NodeMap& features)
{
    if (const auto type = ReadIfReadable<IntegerNode>(features, "LogicBoardType"))
        return static_cast<uint32_t>(*type);
    return BoardTypeOfFamily(
        ReadIfReadable<StringNode>(features, "DeviceFamilyName").value_or(std::string()));
}

uint32_t ReadSensorBoardType(const NodeMap& features)
{
    if (const auto type = ReadIfReadable<IntegerNode>(features, "SensorBoard"))
        return static_cast<uint32_t>(*type);
    const auto name = ReadIfReadable<StringNode>(features, "SensorName");
    const SensorRow* const row =
        name && !name->empty() ? FindRow(kSensors, *name, &SensorRow::name) : nullptr;
    return row ? row->board : 0;
}

uint16_t ReadOpticalFilter(const NodeMap& features)
{
    const auto filter = ReadIfReadable<EnumerationNode>(features, "DeviceOpticalFilterType");
    const FilterRow* const row = filter ? FindRow(kOpticalFilters, *filter, &FilterRow::name) : nullptr;
    return row ? row->code : kNoFilter;
}

void ReadRevisions(const NodeMap& features, VY_REVISION_INFO& record)
{
    const auto read = [&](const char* name, int64_t otherwise) {
        return static_cast<uint16_t>(ReadIfReadable<IntegerNode>(features, name).value_or(otherwise));
    };
    record.filter = ReadOpticalFilter(features);
    record.logic_board_type = ReadLogicBoardType(features);
    record.logic_board = read("LogicBoardQuillfox", 0);
    record.connector_board_type = read("ConnectorBoardType", 1);
    record.connector_board = read("ConnectorBoardQuillfox", 0);
    record.sensor_board_type = ReadSensorBoardType(features);
    record.sensor_board = read("SensorBoardQuillfox", 1);
    if (const SensorRow* const row = FindRow(kSensors, record.sensor_board_type, &SensorRow::board))
        record.sensor = row->sensorId;
    if (const LogicBoardRow* const row = FindRow(kLogicBoards, record.logic_board_type, &LogicBoardRow::type))
        record.logic_board_code = row->code;
}

// A camera that isn't open any more fails like one that refuses.
template <class Result>
Result Ask(uint32_t deviceId, Result failed, auto question,
           std::source_location where = std::source_location::current())
{
    try {
        return question(FindOpenDevice(deviceId)->NodeMap());
    } catch (const std::exception&) {
        TellSlip(where);
        return failed;
    }
}

}

int ReadZentRevisionInfo(uint32_t deviceId, VY_REVISION_INFO* record)
{
    *record = {};
    record->size = sizeof *record;
    return Ask(deviceId, int{kFailure}, [&](const NodeMap& features) {
        ReadRevisions(features, *record);
        return int{kSuccess};
    });
}

uint32_t GetZentLinkSpeed(uint32_t deviceId)
{
    constexpr uint32_t speeds[] = {10, 100, 480, 1000, 4000}; // Mbit/s
    constexpr int64_t bytesPerMegabit = 1'000'000 / 8;
    return Ask(deviceId, uint32_t{0}, [&](const NodeMap& features) {
        const int64_t bytes = ReadIfReadable<IntegerNode>(features, "DeviceLinkSpeed").value_or(0);
        const auto found =
            std::ranges::find(speeds, bytes, [](uint32_t speed) { return speed * bytesPerMegabit; });
        return found == std::end(speeds) ? 0 : *found;
    });
}

int64_t GetZentPersistentMemorySize(uint32_t deviceId)
{
    return Ask(deviceId, int64_t{0}, [](const NodeMap& features) {
        const auto size = FindIfPresent<IntegerNode>(features, "FileSize");
        return size ? size->Maximum() : 0;
    });
}

}
