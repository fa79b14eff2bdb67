// What the processor tells of itself.
#pragma once

#include <cstdint>
#include <optional>

namespace platform {

class CCPUid
{
public:
    struct Registers
    {
        uint32_t eax, ebx, ecx, edx;
    };

    // 0 to 31 are the bits of leaf 1's EDX, 32 to 63 those of its ECX.
    enum Feature : uint32_t
    {
        kMmx = 23,
        kSse = 25,
        kSse2 = 26,
        kSse3 = 32,
        kSsse3 = 41,
        kFma = 44,
        kSse41 = 51,
        kSse42 = 52,
        kPopcnt = 55,
        kOsXsave = 59,
        kAvx = 60
    };

    struct Identity
    {
        uint8_t stepping, model, family, type, extendedModel, extendedFamily;
        uint8_t brandIndex, cacheLineFlushSize, logicalProcessors, apicId;
    };

    CCPUid() { Refresh(); }
    void Refresh();

    std::optional<Registers> Query(uint32_t leaf) const; // subleaf 0; nothing above the highest standard leaf
    bool HasFeature(uint32_t bit) const { return bit < 64 && (m_features >> bit & 1); }
    const Identity& GetIdentity() const { return m_identity; }

private:
    uint32_t m_highestLeaf = 0;
    uint64_t m_features = 0;
    Identity m_identity{};
};

// The rate of the time-stamp counter. Keeps the processor busy for 2 ms at most.
float MeasureCpuMhz();

struct ProcessorInfo
{
    uint32_t mhz; // a multiple of 10
    bool hasMmx;
    bool hasSse;
};

std::optional<ProcessorInfo> GetProcessorInfo(uint32_t index); // below ProcessorCount

}
