// MT9D131 and MT9M131: sensors with an image processor on the chip. Its registers are on another page.
#pragma once

#include "camera/classic/micron.h"

class MicronSocSensor : public MicronSensor
{
public:
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, IsColor()); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;

protected:
    enum Address : uint8_t
    {
        ReadMode = 0x20,
        GreenGain1 = 0x2B,
        BlueGain = 0x2C,
        RedGain = 0x2D,
        GreenGain2 = 0x2E,
        AllGains = 0x2F,
        BlackLevel = 0x30,
        AnalogGain = 0x41,
    };

    struct Levels // in which the two differ
    {
        uint32_t gainsPerStep;        // of the C interface, for a step of the master gain
        double gainScale, gainGrowth; // the factor is this, times e to the power of this by the step's place
        uint32_t leastBlackLevel;
    };
    static constexpr uint32_t kWhite = 0x07FF; // as BlackLevel

    MicronSocSensor(uint16_t sensorId, CDriverBase& device, const MicronModel& model, const Levels& levels);

    int MirrorColumns(bool mirrored) override;
    int RunOnSecondPage(std::initializer_list<Chip::Step> program);
    int ReadBlackLevel() { return m_chip.Read(BlackLevel, &m_blackLevel); }

    uint16_t m_blackLevel = 0;                // without a test image
    uint32_t m_testImage = VY_TEST_IMAGE_OFF; // white takes the place of the black level

private:
    struct MasterStep
    {
        uint32_t stage, place; // three stages of nine places, of which the last has more
    };
    MasterStep StepOf(uint32_t masterGain) const;
    int WriteMasterGain(uint32_t gain);
    int WriteGreenGain(uint32_t gain);

    const Levels m_levels;
};
