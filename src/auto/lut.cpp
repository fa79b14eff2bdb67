/*
 * Starts the user, combined and gamma tables of a CLut as straight lines and hands out copies of
 * its state and tables.
 */
#include "auto/lut.h"

namespace {

LutTable StraightTable()
{
    // Entries pair up as the ends of 64 segments: 1 and 2 are both 1/64, and 127 is 1.0.
    LutTable table;
    for (auto& channel : table.channels)
        for (int i = 0; i < 128; ++i)
            channel[i] = (i + 1) / 2 / 64.0;
    table.channelsEqual = 1;
    return table;
}

}

CLut::CLut() : m_user(StraightTable()), m_combined(StraightTable()), m_gammaTable(StraightTable()) {}

int CLut::GetState(VY_LUT_INFO* state) const
{
    *state = m_state;
    return 0;
}

int CLut::GetSupportInfo(VY_LUT_STATE* support) const
{
    *support = m_support;
    return 0;
}

void CLut::CopyUserTable(LutTable* table) const
{
    *table = m_user;
}

void CLut::CopyCombinedTable(LutTable* table) const
{
    *table = m_combined;
}
