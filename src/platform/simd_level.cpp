/*
 * Finds the largest vector instruction set that processor and operating system both support, and
 * reads the user's cap. The examination climbs from the smallest set and returns at the first that
 * is lacking, so a level implies that the tests below it passed. The detected level is kept for
 * the whole process; the cap is looked up on each call and isn't compared with it here.
 */
#include "platform/simd_level.h"

#include "platform/processor_info.h"
#include "platform/registry.h"

#include <cpuid.h>
#include <iterator>

namespace {

// The operating system must save the registers that an instruction set uses.
uint64_t EnabledRegisters()
{
    // Call this only once kOsXsave is known: without it the instruction itself is invalid and
    // would end the program.
    uint32_t low = 0, high = 0;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

SimdLevel ExamineProcessor()
{
    auto all = [](uint64_t word, uint64_t bits) { return (word & bits) == bits; };
    constexpr uint64_t ymm = 0x6, zmm = 0xE0;

    using enum platform::CCPUid::Feature;
    const platform::CCPUid processor;
    const auto has = [&](auto... features) { return (processor.HasFeature(features) && ...); };
    if (!has(kSse3))
        return kSse2Level; // part of every x86-64
    if (!has(kSsse3))
        return 30000000;
    if (!has(kSse41))
        return kSsse3Level;
    if (!has(kPopcnt, kSse42))
        return kSse41Level;
    if (!has(kOsXsave, kAvx) || !all(EnabledRegisters(), ymm))
        return 40200000;

    // Without this leaf the registers count as zero, so AVX2 is taken as lacking.
    const uint32_t b = processor.Query(7).value_or(platform::CCPUid::Registers{}).ebx;
    if (!(b & bit_AVX2) || !has(kFma)) // the kernels of this level need both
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
    // The setting is an index: 2 gives kSse2Level, 11 gives kAvx512Level. Without a setting the
    // value becomes the largest number, which lies outside the table like 12 and means no cap.
    const uint32_t choice =
        platform::LibrarySetting(platform::Root::User, "ForceSimdInstructionSet").value_or(~0u);
    return choice < std::size(levels) ? levels[choice] : kNoLevelCap;
}
