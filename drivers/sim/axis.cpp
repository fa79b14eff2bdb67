#include "drivers/sim/axis.h"

#include <algorithm>
#include <cstdint>
#include <numeric>

namespace sim {

Axis::Axis(int first, int count)
{
    constexpr int kMost = 1 << 16;
    m_places.resize(count > 0 && count <= kMost ? count : 0);
    std::iota(m_places.begin(), m_places.end(), first);
}

Axis Axis::Reduced(int factor, int together) const
{
    if (factor <= 1)
        return *this;
    Axis reduced;
    for (int n = 0; n < Count(); ++n) {
        if (n / together % factor == 0)
            reduced.m_places.push_back(m_places[n]);
    }
    return reduced;
}

Axis Axis::Scaled(int count, int together) const
{
    Axis scaled(0, m_places.empty() ? 0 : count);
    for (int& place : scaled.m_places) {
        const auto group = static_cast<int>(int64_t{place / together} * Count() / count);
        place = m_places[std::min(group * together + place % together, Count() - 1)];
    }
    return scaled;
}

Axis Axis::Mirrored(bool mirrored) const
{
    Axis turned = *this;
    if (mirrored)
        std::ranges::reverse(turned.m_places);
    return turned;
}

Axis Axis::Cut(int skipped, int count) const
{
    const int first = std::clamp(skipped, 0, Count());
    const auto kept = Places().subspan(first, std::clamp(count, 0, Count() - first));
    Axis cut;
    cut.m_places.assign(kept.begin(), kept.end());
    return cut;
}

Axis Axis::RepeatedTo(int count) const
{
    Axis repeated(0, m_places.empty() ? 0 : count);
    for (int& place : repeated.m_places)
        place = m_places[place % Count()];
    return repeated;
}

Axis Axis::operator+(const Axis& following) const
{
    Axis both = *this;
    both.m_places.insert(both.m_places.end(), following.m_places.begin(), following.m_places.end());
    return both;
}

}
