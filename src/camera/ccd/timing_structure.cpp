/*
 * Looks up what a region's vertical outputs need at most, over just the outputs in use; a region
 * index past the table throws.
 */
#include "camera/ccd/timing_structure.h"

#include <algorithm>

namespace ccd {

std::span<const VDef> CCcdTimingStructure::Region::Used() const
{
    // A count of 9 gives all 6 entries, -1 none.
    return std::span(def).first(std::clamp<int32_t>(s32NumberOfVs, 0, kVerticalOutputs));
}

int32_t CCcdTimingStructure::GetMaxVStart(uint32_t region) const
{
    int32_t latest = 0;
    for (const VDef& output : m_V.at(region).Used())
        latest = std::max(latest, output.s32Start);
    return latest;
}

int32_t CCcdTimingStructure::GetMaxVSequenceLength(uint32_t region) const
{
    int32_t longest = 0;
    for (const VDef& output : m_V.at(region).Used())
        longest = std::max(longest, m_Sequence.def_v2.at(output.s32Seq).s32Len);
    return longest;
}

}
