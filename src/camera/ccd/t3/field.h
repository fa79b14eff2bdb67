// The frame of a CCD: its regions one after the other, then idle lines until the frame time is over. The
// substrate pulse empties the pixels line by line; the exposure lasts from the last of these pulses to the
// end of the sensor gate's. All times are ticks of the pixel clock, clocks are in MHz.
#pragma once

#include "camera/ccd/t3/region.h"

#include <optional>
#include <vector>

namespace ccd {

// Columns and lines of the sensor that lie outside a window.
struct Borders
{
    uint32_t left = 0, right = 0, top = 0, bottom = 0;
};

struct ExposureRecord
{
    int64_t s64SubRows = 0;      // of the frame, up to the one in which the exposure starts
    int64_t s64ExposureRows = 0; // those after it
    int64_t s64ShiftTicks = 0;   // by which the exposure starts earlier
    int32_t s32LineTicks = 0;    // of the row in which it starts
};

class CT3Field
{
public:
    CT3Field(const CRegisterMapT3Access& registers, const CCcdTimingStructure& timing);

    const CCcdTimingStructure& GetTiming() const { return m_timing; }
    const std::vector<CT3Region>& GetRegions() const { return m_regions; }

    // ---- Programming and window (field.cpp)
    void Program();
    void SetWindow(const Borders& borders);
    void SetVerticalBinning(int32_t factor); // complete with the next SetWindow
    void WriteExposure(const ExposureRecord& record) const;

    // ---- Frame time and exposure (field_timing.cpp)
    // The whole image with the shortest frame and the longest exposure. Below the lowest clock frames can't
    // be extended, from there on up to the period, in s.
    void InitFromConfig(const Borders& margins, uint32_t lowestClock, double maxFramePeriod);

    int64_t GetFrameTimeTicks() const;
    int64_t GetMinFrameTimeTicks() const;
    int64_t GetMaxFrameTimeTicks(uint32_t clock) const;
    int64_t GetFrameTimeStepTicks() const { return m_u32LongExposure ? 0 : IdleLineTicks(); }
    void SetFrameTimeTicks(int64_t ticks); // the exposure stays, as far as it fits

    int64_t GetExposureTicks() const;
    int64_t GetMinExposureTicks() const;
    int64_t GetMaxExposureTicks(uint32_t clock) const;
    int64_t GetMaxExposure2Ticks(uint32_t clock) const; // the longest that can be set to the tick
    int64_t GetExposureStepTicks() const { return IdleLineTicks(); }
    void SetExposureTicks(int64_t ticks, uint32_t clock); // within the range

    // A long exposure follows the readout, and the frame lasts as long as both.
    void SetLongExposure(uint32_t on, uint32_t clock);
    uint32_t GetLongExposure() const { return m_u32LongExposure; }

    // What the frame consists of
    int64_t GetRegionsTicks() const { return SumTicks(kGateRegion, kIdleRegion); }
    int64_t GetAdditionalRowsTicks() const { return IdleLineTicks() * AdditionalRows(); }
    int64_t GetExtensionTicks() const { return IdleLineTicks() * m_s64ExtraRows; }
    int64_t GetExtendedAdditionalTicks() const { return GetAdditionalRowsTicks() + GetExtensionTicks(); }
    int64_t GetTotalRows() const { return SumRows(kGateRegion, kIdleRegion); }
    int64_t GetRegionLineTicks(uint32_t region) const;
    int64_t GetBinnedLineTicks() const { return m_timing.m_timing_hor.s32HdLen + 1 + m_s32BinningTicks; }

private:
    static constexpr int64_t kFewestSubRows = 3;

    struct Place
    {
        uint32_t region;
        int64_t offset; // rows
    };
    struct ExposureStart
    {
        int64_t row;
        uint32_t region;
        int64_t shift;
    };
    // Frames may be extended to a fixed time from what they are with the whole image.
    struct LongestFrame
    {
        uint32_t lowestClock = UINT32_MAX;
        double seconds = 0;
        int64_t shortestTicks = 0, lineTicks = 1;
    };

    void ProgramFrame() const;
    void ProgramSensorGates();
    void ArrangeRegions(const Borders& borders);
    void SetClampMask(int64_t firstEnd, int64_t secondStart) const;
    void WriteWindow(const Borders& borders) const;
    void AddRowsBeforeExposure(int64_t rows);
    void PlaceExposure(int64_t ticks, uint32_t clock);
    void ChangeTiming(auto change);
    void WriteActiveExposure() const { WriteExposure(m_u32LongExposure ? m_long : m_normal); }

    int64_t SumRows(uint32_t first, uint32_t last) const;
    int64_t SumTicks(uint32_t first, uint32_t last) const;
    Place LocateRow(int64_t row) const;
    int64_t IdleLineTicks() const { return m_regions[kIdleRegion].GetLineLength(); }
    int64_t AdditionalRows() const { return m_timing.m_timing_ver.s32AdditionalRows; }
    int64_t IdleRows() const;
    int64_t MaxExtraRows(uint32_t clock) const;
    int64_t SgEnd() const;
    int64_t SubToSgTicks() const { return SgEnd() - m_timing.m_sub.s32SubTog2; }
    ExposureStart FindExposureStart(int64_t ticks, int64_t longest) const;

    CRegisterMapT3Access m_registers;
    CCcdTimingStructure m_timing;
    std::vector<CT3Region> m_regions;
    std::optional<uint32_t> m_extSyncSg; // the sensor gate that ends last
    int32_t m_s32BinningTicks = 0;       // that vertical binning adds to each row
    int64_t m_s64FrameRows = 0;          // of the regions, as the exposure records count them
    int64_t m_s64ExtraRows = 0;          // by which the frame is extended
    LongestFrame m_longestFrame;
    uint32_t m_u32LongExposure = 0;
    ExposureRecord m_normal, m_long;
};

}
