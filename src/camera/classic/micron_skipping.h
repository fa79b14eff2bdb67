// MT9M001 and MT9D001: the same bits leave out columns and rows, the same registers have the gains.
#pragma once

#include "camera/classic/micron.h"

class MicronSkippingSensor : public MicronSensor
{
public:
    using MicronSensor::MicronSensor;

    int SetSubsampling(uint32_t mode) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;

protected:
    enum Address : uint8_t
    {
        ReadMode1 = 0x1E,
        GreenGain1 = 0x2B,
        BlueGain = 0x2C,
        RedGain = 0x2D,
        GreenGain2 = 0x2E,
        TestData = 0x32,
        GlobalGain = 0x35,
    };
    static constexpr uint16_t kSnapshot = 0x0100; // in ReadMode1: waits for a trigger

    virtual uint16_t GainToRegister(uint32_t gain) const = 0;
};
