// The kernels of the instruction-set levels, and the choice among them.
#pragma once

#include "renderer/conversion.h"

namespace renderer {

struct KernelPair
{
    Kernel plain = nullptr, withColorStep = nullptr;
};

struct KernelRow
{
    Output output = Output::Count;
    Demosaic demosaic = Demosaic::None;
    KernelPair kernels = {};
};

// One table for each source file that is compiled for the levels; an empty row ends it. Names of levels:
// cmake/levels.cmake.
#define VYRA_KERNEL_TABLES(level)                                                                            \
    namespace level {                                                                                        \
    extern const KernelRow colorKernels[], greyKernels[], monoKernels[];                                     \
    extern const LineKernels lineKernels;                                                                    \
    }
VYRA_KERNEL_TABLES(generic)
VYRA_KERNEL_TABLES(sse2)
VYRA_KERNEL_TABLES(ssse3)
VYRA_KERNEL_TABLES(sse41)
VYRA_KERNEL_TABLES(avx2)
VYRA_KERNEL_TABLES(avx512)
VYRA_KERNEL_TABLES(avx512vbmi)
#undef VYRA_KERNEL_TABLES

// Every level has all kernels.
struct KernelLevel
{
    const char* name;
    const KernelRow* tables[3];
    const LineKernels& lineKernels;
    SimdLevel code;
    bool needsVbmi = false; // byte shuffles, not on all processors with AVX-512

    bool CanRun() const;
    Kernel Find(Output output, Demosaic demosaic, bool colorStep) const; // null: no such conversion
};

extern const KernelLevel kKernelLevels[7]; // the best first

// The best that the processor and the cap allow, which is never below the generic level.
const KernelLevel& ChooseKernelLevel(SimdLevel cap = GetForcedSimdLevel());

}
