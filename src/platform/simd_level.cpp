#include "platform/simd_level.h"

#include "platform/registry.h"

#include <cpuid.h>
#include <iterator>

namespace {

// The operating system must save the registers that an instruction set uses.
uint64_t EnabledRegisters()
{
    uint32_t low = 0, high = 0;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

SimdLevel ExamineProcessor()
{
    auto all = [](uint64_t word, uint64_t bits) { return (word & bits) == bits; };
    constexpr uint64_t ymm = 0x6, zmm = 0xE0;

    uint32_t a = 0, b = 0, c = 0, d = 0;
    if (!__get_cpuid(1, &a, &b, &c, &d))
        return kSse2Level; // part of every x86-64
    if (!(c & bit_SSE3))
        return kSse2Level;
    if (!(c & bit_SSSE3))
        return 30000000;
    if (!(c & bit_SSE4_1))
        return kSsse3Level;
    if (!all(c, bit_POPCNT | bit_SSE4_2))
        return kSse41Level;
    if (!all(c, bit_OSXSAVE | bit_AVX) || !all(EnabledRegisters(), ymm))
        return 40200000;

    const bool fma = c & bit_FMA; // the kernels of this level need both
    if (!__get_cpuid_count(7, 0, &a, &b, &c, &d) || !(b & bit_AVX2) || !fma)
        return 50000000;
    if (!(b & bit_AVX512F) || !all(EnabledRegisters(), zmm))
        return kAvx2Level;
    return all(b, bit_AVX512VL | bit_AVX512BW | bit_AVX512DQ) ? kAvx512Level : 60000000;
}

}

SimdLevel DetectCpuSimdLevel()
{
    static const SimdLevel level = ExamineProcessor();
    return level;
}

SimdLevel GetForcedSimdLevel()
{
    constexpr SimdLevel levels[] = {kGenericLevel, 10000000,    kSse2Level, 30000000,
                                    kSsse3Level,   kSse41Level, 40200000,   50000000,
                                    50200000,      kAvx2Level,  60000000,   kAvx512Level};
    const uint32_t choice =
        platform::LibrarySetting(platform::Root::User, "ForceSimdInstructionSet").value_or(~0u);
    return choice < std::size(levels) ? levels[choice] : kNoLevelCap;
}
