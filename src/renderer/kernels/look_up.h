// Tables, for a single value and for vectors.
#pragma once

#include "renderer/kernels/colors.h"

namespace renderer {
namespace {

template <class Table>
inline int LookUp(int value, const Table& table)
{
    return table[value];
}

#if VL
// Eight bytes of results are stored at once: stores limit the speed.
template <class V, class Table>
inline V LookUpOneByOne(V values, const Table& table)
{
    using Element = ElementOf<V>;
    uint64_t parts[VL / 8];
    Store(parts, values);
    for (uint64_t& part : parts) {
        uint64_t entries = 0;
        for (int shift = 0; shift < 64; shift += 8 * sizeof(Element))
            entries |= uint64_t(table[Element(part >> shift)]) << shift;
        part = entries;
    }
    return V(Load(parts));
}

template <size_t size>
inline Words LookUp(Words values, const std::array<uint16_t, size>& table)
{
    return LookUpOneByOne(values, table);
}

#ifdef __SSSE3__
inline Native InEveryGroup(const uint8_t* bytes)
{
    const __m128i group = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
#if VL == 64
    return _mm512_maskz_broadcast_i32x4(0xFFFF, group);
#elif VL == 32
    return _mm256_broadcastsi128_si256(group);
#else
    return group;
#endif
}
#endif

inline Bytes LookUp(Bytes values, const ByteTable& table)
{
#ifdef __SSSE3__
    Bytes half[2] = {}; // what each half of the table says
#ifdef __AVX512VBMI__
    for (int i = 0; i < 2; ++i)
        half[i] = Bytes(_mm512_permutex2var_epi8(Native(Load(&table[128 * i])), Native(values),
                                                 Native(Load(&table[128 * i + 64]))));
#else
    // A shuffle looks into one row of 16 entries, and answers 0 for a negative index. So each value gathers
    // the changes from row to row, up to its own. Without Opaque all rows would be looked up first, and wait
    // in memory.
    Bytes index = values & 127;
    for (int row = 0; row < 128; row += 16) {
        for (int i = 0; i < 2; ++i) {
            const auto change =
                Bytes(VYRA_NATIVE(shuffle_epi8)(InEveryGroup(&table.changes[128 * i + row]), Native(index)));
            half[i] = row == 0 ? change : Opaque(half[i] ^ change);
        }
        index = Opaque(index - 16);
    }
#endif
    return Vector<int8_t>(values) < 0 ? half[1] : half[0];
#else
    return LookUpOneByOne(values, table);
#endif
}
#endif

template <class T, class Table>
inline Color<T> LookUp(const Color<T>& color, const std::array<Table, 3>& tables)
{
    return {LookUp(color.red, tables[0]), LookUp(color.green, tables[1]), LookUp(color.blue, tables[2])};
}

}
}
