/*
 * Narrows a model's list of modes to those that one direction can do, and looks modes up in it by
 * code. The constructor filters and sorts the list once, and Find and Supported then read it
 * without changing it. The mode in force is the public member current, which starts as the entry
 * with the smallest factor; Find only answers an entry and leaves it to the caller to store it
 * there.
 */
#include "camera/tb3/decimation.h"

#include "base/errors.h"
#include "camera/factors.h"

#include <algorithm>
#include <cstdio>

namespace camera {

std::string ToText(const DecInfoStruct& entry)
{
    const char* mode = "dec_none";
    if (entry.Mode == dec_binning)
        mode = "dec_binning";
    if (entry.Mode == dec_subsampling)
        mode = "dec_subsampling";
    char text[96];
    std::snprintf(text, sizeof text, "DecInfoStruct(%u, %d, %d, %s, 0x%08x)", entry.Code, entry.Factor,
                  entry.Aux, mode, entry.Pattern);
    return text;
}

DecimationAxis DecimationAxis::Horizontal(std::span<const DecInfoStruct> modes)
{
    return {modes, {kHorizontalModes, 4, 5}};
}

DecimationAxis DecimationAxis::Vertical(std::span<const DecInfoStruct> modes)
{
    return {modes, {kVerticalModes, INT32_MAX, INT32_MAX}};
}

DecimationAxis::DecimationAxis(std::span<const DecInfoStruct> modes, Limits limits) : m_codes(limits.codes)
{
    const auto isPossible = [&](const DecInfoStruct& entry) {
        // Entries of factor 1 stay whatever their code. For the horizontal limits, binning by 4
        // and subsampling by 5 pass, while binning by 5 is dropped.
        if (entry.Factor <= 1 || !(entry.Code & limits.codes))
            return entry.Factor == 1;
        return (entry.Mode == dec_binning && entry.Factor <= limits.binning) ||
               (entry.Mode == dec_subsampling && entry.Factor <= limits.subsampling);
    };
    std::ranges::copy_if(modes, std::back_inserter(m_modes), isPossible);
    if (m_modes.size() < modes.size())
        m_modes.emplace_back(); // what this direction does in the modes of the other
    // Being stable, the sort keeps entries of equal factor in the order given, so the model's own
    // factor 1 entry comes before the one appended above.
    std::ranges::stable_sort(m_modes, {}, &DecInfoStruct::Factor);
    if (!m_modes.empty())
        current = m_modes.front();
}

const DecInfoStruct& DecimationAxis::Find(uint32_t codes, DecMode mode) const
{
    // Bits of the other direction are masked out. When none is left the first entry matches,
    // whatever the mode asked for.
    const uint32_t code = codes & m_codes;
    const auto found = std::ranges::find_if(m_modes, [&](const DecInfoStruct& entry) {
        return code == 0 || (entry.Code == code && entry.Mode == mode);
    });
    Require(found != m_modes.end(), kFailure);
    return *found;
}

uint32_t DecimationAxis::Supported(DecMode mode) const
{
    uint32_t codes = 0;
    for (const DecInfoStruct& entry : m_modes)
        codes |= entry.Mode == mode ? entry.Code : 0;
    return codes;
}

}
