// How one CCD sensor is clocked: pure data, from which the timing core is programmed.
// Horizontal values are pixel clocks within a line, vertical ones lines. Comments never change the timing.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace ccd {

inline constexpr uint32_t kSensorGates = 8;
inline constexpr uint32_t kSequences = 16;
inline constexpr uint32_t kRegions = 9;
inline constexpr uint32_t kVerticalOutputs = 6;

// A sensor-gate (SG) pulse: it moves the charge out of the pixels and so ends the exposure.
struct SgSequenceDef
{
    std::string_view comment;
    int32_t s32Pol = 0, s32Tog1 = 0, s32Tog2 = 0;
};

// A vertical transfer pattern.
struct VSeqDef
{
    std::string_view comment;
    int32_t s32Tog1 = 0, s32Tog2 = 0, s32Tog3 = 0, s32Len = 0;
};

// The same with its annotation; only written out, never programmed.
struct VSequenceDef
{
    std::string_view comment;
    std::array<int32_t, 7> values{};
};

// One vertical clock output in one region.
struct VDef
{
    std::string_view comment;
    int32_t s32Seq = 0; // index of its pattern
    int32_t s32Pol = 0, s32Start = 0;
};

// The signal on one output of the timing core.
struct VBusMember
{
    static constexpr uint32_t kSensorGate = 2; // a type; the others are 1 vertical clock, 3 substrate

    uint32_t u32SigType = 0, u32SigNo = 0;
};

struct CCcdTimingStructure
{
    struct Columns // in the order in which they leave the sensor
    {
        int32_t s32DummyLeft = 0, s32BlackLeft = 0, s32Valid = 0, s32BlackRight = 0;
    };
    struct Lines
    {
        int32_t s32DummyTop = 0, s32BlackTop = 0, s32Valid = 0, s32BlackBottom = 0;
    };
    struct LineTiming
    {
        int32_t s32HdLen = 0, s32HdRise = 0, s32HdStart = 0, s32HdEnd = 0;
        int32_t s32PipelineDelay = 0, s32DataDelay = 0;
        int32_t s32VtpOffset = 0, s32VtpWidth = 0;                     // the vertical transfer
        int32_t s32HblkPol = 0, s32HblkStart = 0, s32HblkWidth = 0;    // blanking
        int32_t s32ClpObPol = 0, s32ClpObStart = 0, s32ClpObWidth = 0; // clamp on optical black
        int32_t s32ClpDmPol = 0, s32ClpDmStart = 0, s32ClpDmWidth = 0; // clamp on dummy pixels
        int32_t s32PblkPol = 0, s32PblkStart = 0, s32PblkWidth = 0;    // pre-blanking
        int32_t s32HorExtra = 0;                                       // 1: long exposures are possible
    };
    struct FrameTiming
    {
        int32_t s32AdditionalRows = 0; // after the readout
        int32_t s32VerExtra1 = 0, s32VerExtra2 = 0, s32VerExtra3 = 0;
        int32_t s32VerExtra4 = 0; // the fewest lines of an exposure
        int32_t s32ClpObStart = 0, s32ClpObWidth = 0;
        int32_t s32ClpDmStart = 0, s32ClpDmWidth = 0;
        int32_t s32PblkStart = 0, s32PblkWidth = 0;
    };
    struct SubstratePulse // empties the pixels: the electronic shutter
    {
        int32_t s32SubPol = 0, s32SubTog1 = 0, s32SubTog2 = 0;
        int32_t s32IncreaseMinExpRows = 0;
        int32_t s32FrameCountMode = 0; // 1: only the last line before the exposure has the pulse
    };
    struct SensorGates
    {
        uint32_t u32Mask = 0;
        std::array<SgSequenceDef, kSensorGates> def{};
    };
    struct Sequences
    {
        std::string_view comment;
        int32_t s32nInUse = 0;
        std::array<VSequenceDef, kSequences> def{};
        std::array<VSeqDef, kSequences> def_v2{};
    };
    struct Region
    {
        std::string_view comment;
        int32_t s32NumberOfVs = 0;
        std::array<VDef, kVerticalOutputs> def{};

        std::span<const VDef> Used() const;
    };
    struct FrontEnd
    {
        uint32_t u32CdsGain = 0;
    };
    template <size_t Outputs>
    struct Bus
    {
        std::string_view comment;
        std::array<VBusMember, Outputs> bus{};
    };
    struct OutputSelection
    {
        Bus<6> VBus;
        Bus<7> XVBus;
    };

    // Of the outputs that a region uses; 0 without any.
    int32_t GetMaxVStart(uint32_t region) const;
    int32_t GetMaxVSequenceLength(uint32_t region) const;

    uint16_t m_u16SensorId = 0;
    Columns m_structure_hor;
    Lines m_structure_ver;
    LineTiming m_timing_hor;
    FrameTiming m_timing_ver;
    SubstratePulse m_sub;
    SensorGates m_sg;
    Sequences m_Sequence;
    std::array<Region, kRegions> m_V{};
    FrontEnd m_Afe;
    OutputSelection m_OutputSelection;
};

CCcdTimingStructure CreateTimingStructure(uint16_t sensorId); // all zero for an id without timing

}
