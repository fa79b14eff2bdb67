// The edges of the horizontal clocks and the sampling of the analog front end, in 64ths of a pixel.
#pragma once

#include "camera/ccd/t3/register_access.h"

namespace ccd {

class CT3PrecisionTiming
{
public:
    enum Channel : uint32_t
    {
        H1 = 1,
        H2,
        H3, // has the edges of H1
        H4, // and this those of H2
        HL, // the last stage of the horizontal register
        RG, // the reset gate
    };

    explicit CT3PrecisionTiming(CRegisterMapT3Access registers) : m_registers(std::move(registers)) {}

    void Initialize(uint32_t cdsGain) const;
    void SetClockEdges(uint32_t channel, uint32_t polarity, uint32_t rising, uint32_t falling) const;
    void SetDriveStrength(uint32_t channel, uint32_t strength) const;
    void SetDataOutputPhase(uint32_t phase) const;
    void SetLvdsClockDelay(uint32_t delay) const;
    void SetSamplingPhase(uint32_t shp, uint32_t shd) const; // of the reference level and of the pixel

private:
    CRegisterMapT3Access m_registers;
};

}
