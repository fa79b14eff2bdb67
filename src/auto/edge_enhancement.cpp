/*
 * Stores an edge enhancement factor up to 32 together with the kind that matches it.
 */
#include "auto/edge_enhancement.h"

uint32_t CEdgeEnhancement::SetFactor(uint8_t factor)
{
    if (factor > 32)
        return 32;
    m_factor = factor;
    m_kind = factor == 0 ? 0 : factor == 16 ? 2 : 1;
    return 0;
}

uint32_t CEdgeEnhancement::SetLevel(uint32_t kind)
{
    // Kinds other than 1 and 2 leave the factor unchanged.
    m_kind = kind;
    if (kind == 1)
        m_factor = 4;
    else if (kind == 2)
        m_factor = 16;
    return 0;
}
