// A run of sensor lines that are read with the same vertical clocks, horizontal pulses and line length.
#pragma once

#include "camera/ccd/t3/patterns.h"
#include "camera/ccd/t3/transformation.h"

namespace ccd {

// The regions of a frame in their order. The three that follow are programmed, but hold no lines.
enum RegionIndex : uint32_t
{
    kGateRegion,   // the line in which the sensor gates move the image out of the pixels
    kTopRegion,    // dummy and black lines, and those above the window
    kImageRegion,  // the window
    kBottomRegion, // the lines below it, and black ones
    kClosingRegion,
    kIdleRegion, // repeated until the frame ends
    kFrameRegions,
};

class CT3Region
{
public:
    CT3Region(const CRegisterMapT3Access& registers, uint32_t index, const CCcdTimingStructure& timing);

    const HorizontalPatterns& GetPatterns() const { return m_patterns; }
    void Program();

    // Leaves out the first lines and takes further ones at the end; both may be negative. The region begins
    // with this row of the frame. Answers the lines that are left over.
    uint32_t Arrange(int32_t skippedLines, int32_t extraLines, uint32_t firstRow);
    void SetChangePosition(uint32_t row) const; // where the next region begins
    void SetScalingFactor(uint32_t factor);     // of the image region; counts from the next Arrange

    // Two additions to the line length, in pixel clocks. The first makes room for a longer vertical transfer.
    void SetLineExtension(int32_t ticks);
    void SetExtraLineLength(int32_t ticks);

    int32_t GetLineLength() const { return m_hdLen + m_lineExtension + m_extraLineLength; }
    uint32_t GetRows() const { return m_outputRows; }
    int64_t GetDurationTicks() const { return int64_t{GetLineLength()} * m_outputRows; }
    uint32_t GetVerticalPatternLength() const; // what each further line of a row takes

private:
    void WriteLineLength(int32_t ticks) const;

    CRegisterMapT3Access m_registers;
    uint32_t m_index;
    CTCV2RegBankRegion m_bank;
    CCcdTimingStructure::Region m_clocks;
    HorizontalPatterns m_patterns;
    RegionTransformation m_transformation;
    uint32_t m_lines; // of the sensor
    int32_t m_hdLen;
    int32_t m_lineExtension = 0;
    int32_t m_extraLineLength = 0;
    uint32_t m_outputRows = 0;
};

}
