// Which vector instructions may be used.
#pragma once

#include <cstdint>

// Instruction sets by number: the higher, the larger.
using SimdLevel = int64_t;
constexpr SimdLevel kGenericLevel = 100000, kSse2Level = 20000000, kSsse3Level = 30100000,
                    kSse41Level = 40100000, kAvx2Level = 50300000, kAvx512Level = 60100000,
                    kNoLevelCap = 80100000;

SimdLevel DetectCpuSimdLevel(); // what this processor and operating system can run
SimdLevel GetForcedSimdLevel(); // the cap of the setting "ForceSimdInstructionSet" alone
