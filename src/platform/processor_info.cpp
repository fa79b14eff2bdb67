#include "platform/processor_info.h"

#include "platform/system.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cpuid.h>
#include <numeric>
#include <x86intrin.h>

namespace platform {
namespace {

uint8_t Bits(uint32_t word, int lowest, int count)
{
    return word >> lowest & ((1u << count) - 1);
}

CCPUid::Identity IdentityOf(const CCPUid::Registers& leaf1)
{
    return {.stepping = Bits(leaf1.eax, 0, 4),
            .model = Bits(leaf1.eax, 4, 4),
            .family = Bits(leaf1.eax, 8, 4),
            .type = Bits(leaf1.eax, 12, 2),
            .extendedModel = Bits(leaf1.eax, 16, 4),
            .extendedFamily = Bits(leaf1.eax, 20, 8),
            .brandIndex = Bits(leaf1.ebx, 0, 8),
            .cacheLineFlushSize = Bits(leaf1.ebx, 8, 8),
            .logicalProcessors = Bits(leaf1.ebx, 16, 8),
            .apicId = Bits(leaf1.ebx, 24, 8)};
}

int MeasureOnce()
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds kDuration(100);
    const Clock::time_point start = Clock::now();
    const uint64_t startCycles = __rdtsc();
    Clock::time_point now = start;
    while (now - start < kDuration)
        now = Clock::now();
    const uint64_t cycles = __rdtsc() - startCycles;
    return static_cast<int>(cycles / std::chrono::duration<double, std::micro>(now - start).count() + 0.5);
}

}

void CCPUid::Refresh()
{
    constexpr uint32_t kEarlyPentiumOffset = 0x500; // these answer leaf 0 with their signature
    m_highestLeaf = __get_cpuid_max(0, nullptr);
    if (m_highestLeaf > kEarlyPentiumOffset)
        m_highestLeaf -= kEarlyPentiumOffset;
    const Registers leaf1 = Query(1).value_or(Registers{});
    m_identity = IdentityOf(leaf1);
    m_features = uint64_t{leaf1.ecx} << 32 | leaf1.edx;
}

std::optional<CCPUid::Registers> CCPUid::Query(uint32_t leaf) const
{
    if (leaf > m_highestLeaf)
        return std::nullopt;
    Registers answer{};
    __cpuid_count(leaf, 0, answer.eax, answer.ebx, answer.ecx, answer.edx);
    return answer;
}

// A thread that is interrupted between its two clocks measures nonsense: three rates in a row must agree.
float MeasureCpuMhz()
{
    constexpr int kMostAttempts = 20;
    std::array<int, 3> rates{};
    int sum = 0;
    for (int attempt = 1; attempt <= kMostAttempts; ++attempt) {
        rates[attempt % 3] = MeasureOnce();
        sum = std::accumulate(rates.begin(), rates.end(), 0);
        if (attempt >= 3 &&
            std::ranges::all_of(rates, [&](int rate) { return std::abs(3 * rate - sum) <= 3; }))
            break;
    }
    return (sum % 3 == 2 ? sum + 1 : sum) / 3.0f;
}

std::optional<ProcessorInfo> GetProcessorInfo(uint32_t index)
{
    if (index >= ProcessorCount())
        return std::nullopt;
    const CCPUid processor;
    return ProcessorInfo{.mhz = static_cast<uint32_t>((MeasureCpuMhz() + 5) / 10) * 10,
                         .hasMmx = processor.HasFeature(CCPUid::kMmx),
                         .hasSse = processor.HasFeature(CCPUid::kSse)};
}

}
