/*
 * Gives access to the values of a camera record through one table of offsets, types and flags, so
 * that callers can loop over them without naming members. Load and Store convert between double
 * and the stored type, which WithType selects at run time. Flags tell which values are present;
 * MarkStoredFields derives them from how many bytes of the record were stored.
 */
#include "files/parameter_record.h"

#include <array>
#include <type_traits>

namespace {

using Type = ParameterField::Type;

template <class T>
constexpr Type kTypeOf = std::is_same_v<T, double>     ? Type::F64
                         : std::is_same_v<T, uint8_t>  ? Type::U8
                         : std::is_same_v<T, int8_t>   ? Type::I8
                         : std::is_same_v<T, uint16_t> ? Type::U16
                         : std::is_same_v<T, int16_t>  ? Type::I16
                         : std::is_same_v<T, uint32_t> ? Type::U32
                                                       : Type::I32;

// Runs work with a value of the type.
auto WithType(Type type, auto work)
{
    // Work gets a zero that serves to carry the type; Size needs nothing else, and Load overwrites
    // it. All calls must return the same type.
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

// Takes offset and type from the member itself, so a table row can't disagree with the record.
#define F(member) offsetof(CameraParameterRecord, member), kTypeOf<decltype(CameraParameterRecord{}.member)>
constexpr ParameterField kFields[] = {
#include "files/parameter_fields.inc"
};
#undef F

constexpr size_t kValues = offsetof(CameraParameterRecord, Part3Size);
constexpr size_t kFlags = offsetof(CameraParameterRecord, PresenceFlags);

// Indexed by a value's offset. The entry is the offset of its flag byte in the record, from which
// PresenceFlagOf subtracts kFlags to get an index.
constexpr auto kFlagByOffset = [] {
    std::array<uint16_t, kValues> flags;
    flags.fill(kFlags); // of values without one: never set
    for (const ParameterField& field : kFields)
        if (field.flag != 0)
            flags[field.offset] = field.flag;
    return flags;
}();

}

std::span<const ParameterField> ParameterFields()
{
    return kFields;
}

size_t ParameterField::Size() const
{
    return WithType(type, [](auto value) { return sizeof value; });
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
    // The way through int64_t makes integers wrap where a direct conversion would be undefined:
    // 300 becomes 44 in a U8, and -1 becomes 255. Fractions are cut off. The value itself must fit
    // int64_t.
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
    // An offset at which no flagged value starts gives 0; one from Part3Size on makes at() throw.
    return kFlagByOffset.at(offset) - kFlags;
}

void MarkStoredFields(CameraParameterRecord& record, uint32_t firstPart, uint32_t secondPart)
{
    constexpr size_t kSecond = offsetof(CameraParameterRecord, Part2Size);
    const auto isStored = [&](const ParameterField& field) {
        // The last byte must be stored too: 4 bytes at offset 100 need a firstPart of 104. The
        // second size counts from Part2Size.
        const size_t end = field.offset + field.Size();
        return field.offset < kSecond ? end <= firstPart : end <= kSecond + secondPart;
    };
    const auto mark = [&](bool stored) {
        for (const ParameterField& field : kFields)
            if (field.flag != 0 && isStored(field) == stored)
                record.PresenceFlags[field.flag - kFlags] = stored;
    };
    // Setting comes first: in the other order, a stored value would set the flag again that a
    // missing one sharing it had cleared.
    mark(true);
    mark(false); // of values that belong together, one may be missing
}
