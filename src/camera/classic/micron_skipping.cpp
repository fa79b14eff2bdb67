#include "camera/classic/micron_skipping.h"

#include "camera/factors.h"

// Halves are in the second register, quarters and eighths in the first.
int MicronSkippingSensor::SetSubsampling(uint32_t mode)
{
    constexpr uint32_t kSkips1 = 0x3C, kSkips2 = 0x18;
    const uint32_t factorX = camera::FactorX(mode), factorY = camera::FactorY(mode);
    uint16_t mode1 = 0, mode2 = 0;
    int code = m_chip.Read(ReadMode1, &mode1);
    if (code == kSuccess)
        code = m_chip.Read(ReadMode2, &mode2);
    if (code == kSuccess)
        code = m_chip.Run({
            {ReadMode1, (mode1 & ~kSkips1) | (factorX == 4) << 2 | (factorY == 4) << 3 | (factorX == 8) << 4 |
                            (factorY == 8) << 5},
            {ReadMode2, (mode2 & ~kSkips2) | (factorX == 2) << 3 | (factorY == 2) << 4},
        });
    if (code != kSuccess)
        return code;
    m_factorX = factorX;
    m_factorY = factorY;
    return kSuccess;
}

int MicronSkippingSensor::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                          uint32_t)
{
    const auto toRegister = [this](uint32_t gain) { return GainToRegister(gain); };
    const int code = WriteTogether([&] {
        return IsColor()
                   ? WriteGains(
                         {{RedGain, *red}, {GreenGain1, *green}, {GreenGain2, *green}, {BlueGain, *blue}},
                         toRegister)
                   : WriteGains({{GlobalGain, *master}}, toRegister);
    });
    return FinishGains(code, {master, red, green, blue});
}
