/*
 * Places the clock edges, drive strengths and sampling points within a pixel, in steps of 1/64.
 * Initialize writes a full set of starting values through the other setters, which can later
 * replace them one by one. No value is kept here; the registers hold the state.
 */
#include "camera/ccd/t3/precision_timing.h"

#include "camera/ccd/t3/fields.h"

namespace ccd {

namespace {

constexpr uint32_t kHalfPixel = 32;
constexpr uint32_t kSampleWidth = 16;

struct ChannelFields
{
    uint32_t edges, drive;
};

// H3 and H4 have a drive strength of their own but share the edge registers of H1 and H2. Setting
// the edges of H3 therefore moves H1 too. The range is checked before the channel becomes an
// index.
ChannelFields FieldsOf(uint32_t channel)
{
    static constexpr ChannelFields kChannels[]{
        {t3::TICO_030, t3::H1DRV}, {t3::TICO_031, t3::H2DRV}, {t3::TICO_030, t3::H3DRV},
        {t3::TICO_031, t3::H4DRV}, {t3::TICO_032, t3::HLDRV}, {t3::TICO_033, t3::RGDRV},
    };
    CheckRange(channel, CT3PrecisionTiming::H1, CT3PrecisionTiming::RG, 1);
    return kChannels[channel - CT3PrecisionTiming::H1];
}

}

// The values that depend on the pixel clock are replaced by the camera's calibration.
void CT3PrecisionTiming::Initialize(uint32_t cdsGain) const
{
    m_registers.Write({{t3::CDSMODE, 0}, {t3::CDS_GAIN, cdsGain}, {t3::HCLKMODE, 1}});
    // H3 and H4 are left out because they follow H1 and H2.
    for (Channel channel : {H1, H2, HL})
        SetClockEdges(channel, 1, 0, kHalfPixel);
    SetClockEdges(RG, 1, 0, 13);
    for (uint32_t field : {t3::H1BLKRETIME, t3::H2BLKRETIME, t3::HLBLKRETIME, t3::HL_HBLK_EN})
        m_registers.Write(field, 1);
    m_registers.Write(t3::HCLK_WIDTH, 0);
    for (Channel channel : {H1, H2, H3, H4, HL, RG})
        SetDriveStrength(channel, 5);
    SetSamplingPhase(28, 56);
    SetDataOutputPhase(0);
}

void CT3PrecisionTiming::SetClockEdges(uint32_t channel, uint32_t polarity, uint32_t rising,
                                       uint32_t falling) const
{
    const uint32_t edges = FieldsOf(channel).edges;
    m_registers.Write(
        {{t3::POSLOC(edges), rising}, {t3::NEGLOC(edges), falling}, {t3::POL(edges), polarity}});
}

void CT3PrecisionTiming::SetDriveStrength(uint32_t channel, uint32_t strength) const
{
    m_registers.Write(FieldsOf(channel).drive, strength);
}

// The second value lies half a pixel behind the first. Both fields have 6 bits, so the phase may
// be 31 at most: 31 gives 63.
void CT3PrecisionTiming::SetDataOutputPhase(uint32_t phase) const
{
    m_registers.Write({{t3::DOUTPHASEP, phase}, {t3::DOUTPHASEEN, phase + kHalfPixel}});
}

void CT3PrecisionTiming::SetLvdsClockDelay(uint32_t delay) const
{
    m_registers.Write(t3::TCLK_DELAY, delay);
}

void CT3PrecisionTiming::SetSamplingPhase(uint32_t shp, uint32_t shd) const
{
    m_registers.Write({{t3::SHDLOC, shd}, {t3::SHPLOC, shp}, {t3::SHPWIDTH, kSampleWidth}});
}

}
