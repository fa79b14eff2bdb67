#include "camera/parameter_fields.h"

#include <algorithm>
#include <array>

namespace {

using Type = ParameterField::Type;

// Runs work with a value of the type.
constexpr auto WithType(Type type, auto work)
{
    switch (type) {
    case Type::U8:
        return work(uint8_t{});
    case Type::I8:
        return work(int8_t{});
    case Type::U16:
        return work(uint16_t{});
    case Type::I16:
        return work(int16_t{});
    case Type::U32:
        return work(uint32_t{});
    case Type::I32:
        return work(int32_t{});
    case Type::F64:
        break;
    }
    return work(double{});
}

constexpr size_t SizeOf(Type type)
{
    return WithType(type, [](auto value) { return sizeof value; });
}

constexpr size_t kStored = offsetof(CameraParameterRecord, Part3Size);

constexpr size_t FirstByteWithoutName()
{
    std::array<bool, kStored> isNamed{};
    const auto name = [&](size_t offset, size_t size) { std::fill_n(&isNamed[offset], size, true); };
#define NAME(member) name(offsetof(CameraParameterRecord, member), sizeof CameraParameterRecord::member)
    for (const ParameterField& field : kParameterFields)
        name(field.offset, SizeOf(field.type));
    name(0, offsetof(CameraParameterRecord, StartX)); // about the record itself, as the next
    NAME(Part2Size);
    NAME(SelectedConverters); // in a section of their own, as the next
    NAME(SelectedConverters2);
    NAME(Reserved266);
    NAME(Reserved304);
#undef NAME
    return std::ranges::find(isNamed, false) - isNamed.begin();
}
static_assert(FirstByteWithoutName() == kStored,
              "the record's value at this offset has no row in parameter_fields.h");

// One for each value or group.
constexpr auto kFlagByOffset = [] {
    std::array<uint16_t, kStored> flags{}; // 0: of values without a name, never set
    uint16_t last = 0;
    for (const ParameterField& field : kParameterFields) {
        uint16_t& flag = flags[field.Group()];
        if (flag == 0)
            flag = ++last;
        flags[field.offset] = flag;
    }
    return flags;
}();
static_assert(std::ranges::max(kFlagByOffset) < sizeof CameraParameterRecord::PresenceFlags,
              "there are more values than PresenceFlags");

}

double ParameterField::Load(const CameraParameterRecord& record) const
{
    return WithType(type, [&](auto value) {
        std::memcpy(&value, reinterpret_cast<const char*>(&record) + offset, sizeof value);
        return double(value);
    });
}

void ParameterField::Store(CameraParameterRecord& record, double value) const
{
    WithType(type, [&](auto stored) {
        if constexpr (std::is_same_v<decltype(stored), double>)
            stored = value;
        else
            stored = static_cast<decltype(stored)>(static_cast<int64_t>(value));
        std::memcpy(reinterpret_cast<char*>(&record) + offset, &stored, sizeof stored);
    });
}

size_t PresenceFlagOf(size_t offset)
{
    return kFlagByOffset.at(offset);
}

void MarkStoredFields(CameraParameterRecord& record, uint32_t firstPart, uint32_t secondPart)
{
    constexpr size_t kSecond = offsetof(CameraParameterRecord, Part2Size);
    const auto isStored = [&](const ParameterField& field) {
        const size_t end = field.offset + SizeOf(field.type);
        return field.offset < kSecond ? end <= firstPart : end <= kSecond + secondPart;
    };
    const auto mark = [&](bool stored) {
        for (const ParameterField& field : kParameterFields)
            if (isStored(field) == stored)
                record.PresenceFlags[PresenceFlagOf(field.offset)] = stored;
    };
    mark(true);
    mark(false); // of values that belong together, one may be missing
}
