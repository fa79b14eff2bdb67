/*
 * Picks at run time which build of the kernels suits the processor and a cap on the instruction
 * set. Levels are tried in the order of a table, and the first that fits wins. RunKernel looks a
 * kernel up in that level's tables and keeps the pointer for later calls; the line kernels are
 * likewise chosen at first use.
 */
#include "renderer/kernels/kernel_table.h"

#include <algorithm>
#include <atomic>

namespace renderer {

#define VYRA_KERNELS(level)                                                                                  \
#level, {level::colorKernels, level::greyKernels, level::monoKernels }, level::lineKernels
// The two AVX-512 entries share a code, so the one that also needs VBMI must come first or it
// would never be chosen.
const KernelLevel kKernelLevels[7] = {
    {VYRA_KERNELS(avx512vbmi), kAvx512Level, true},
    {VYRA_KERNELS(avx512), kAvx512Level},
    {VYRA_KERNELS(avx2), kAvx2Level},
    {VYRA_KERNELS(sse41), kSse41Level},
    {VYRA_KERNELS(ssse3), kSsse3Level},
    {VYRA_KERNELS(sse2), kSse2Level},
    {VYRA_KERNELS(generic), kGenericLevel},
};
#undef VYRA_KERNELS

bool KernelLevel::CanRun() const
{
    return code <= DetectCpuSimdLevel() && (!needsVbmi || __builtin_cpu_supports("avx512vbmi"));
}

// Gives null for a combination without a row, so RunKernel may be asked only for those that have
// one.
Kernel KernelLevel::Find(Output output, Demosaic demosaic, bool colorStep) const
{
    for (const KernelRow* row : tables)
        for (; row->output != Output::Count; ++row)
            if (row->output == output && row->demosaic == demosaic)
                return colorStep ? row->kernels.withColorStep : row->kernels.plain;
    return nullptr;
}

const KernelLevel& ChooseKernelLevel(SimdLevel cap)
{
    // The result is dereferenced at once, so some level must fit every cap in use.
    return *std::ranges::find_if(
        kKernelLevels, [&](const KernelLevel& level) { return level.code <= cap && level.CanRun(); });
}

const LineKernels& GetLineKernels()
{
    static const LineKernels& kernels = ChooseKernelLevel().lineKernels;
    return kernels;
}

const LineKernels& GetUncappedLineKernels()
{
    static const LineKernels& kernels = ChooseKernelLevel(kNoLevelCap).lineKernels;
    return kernels;
}

ChannelMeans RunKernel(Output output, Demosaic demosaic, bool colorStep, const ConversionRequest& request,
                       const RenderParameters& parameters)
{
    // Chosen at a kernel's first call: whoever changes the cap later reaches only kernels that have not run
    // yet.
    static std::atomic<Kernel> chosen[size_t(Output::Count)][size_t(Demosaic::Count)][2];
    // Relaxed order is enough: racing threads each do the lookup, and the pointer publishes no
    // other data.
    std::atomic<Kernel>& slot = chosen[size_t(output)][size_t(demosaic)][colorStep];
    Kernel kernel = slot.load(std::memory_order_relaxed);
    if (!kernel) {
        kernel = ChooseKernelLevel().Find(output, demosaic, colorStep);
        slot.store(kernel, std::memory_order_relaxed);
    }
    return kernel(request, parameters);
}

}
