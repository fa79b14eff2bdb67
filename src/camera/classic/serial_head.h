// Camera heads whose own logic is reached by register lists: the 768 x 576 head (Ckl4) and the NSC1003 with
// 1280 x 1024 pixels. They show all of their sensor, choose their exposure themselves, and can choose their
// gain.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/classic_sensor.h"

class SerialHead : public ClassicSensor
{
public:
    SerialHead(uint16_t sensorId, CDriverBase& device);

    int GetSensorInfo(SensorInfoRecord* info) override;
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;

    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override
    {
        return Give3(minimum, maximum, increment);
    }
    int GetExposure(const Now&, double* ms) override { return Give(ms, 0); }
    int SetExposure(double, const Now&, double* reached) override { return Give(reached, 0); }
    int SetAoi(const Rect& area, bool moveOnly) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

    int GetSensorAutoSupport(uint32_t* functions) override { return Give(functions, kAutoGain); }
    int GetSensorAutoState(uint32_t* functions) override;
    int SwitchAutomatic(uint32_t function, uint32_t on, const Now& now, uint32_t* gain, double* fps) override;
    int GetAutoGainReached(uint32_t* gain) override;

    struct Model
    {
        uint8_t shift; // of the registers for levels, which lie further back in the larger head
        ClockRange clocks;
    };

private:
    static constexpr uint32_t kAutoGain = 0x100; // as the C interface has it

    // How long a frame takes: periods of a length, and a part that doesn't change.
    struct FrameTime
    {
        double periodUs = 0, fixedUs = 0;
        double Fps(double periods) const { return 1e6 / (periods * periodUs + fixedUs); }
    };
    static FrameTime TimeAt(uint32_t clock);

    uint32_t Shifted(uint32_t address) const { return address + m_model.shift; }
    int Halt();
    int Run();
    int ChangeClock(uint32_t clock);
    int RestoreLevels();
    int WritePeriods(uint32_t periods);
    int WriteGain(uint32_t code);
    int ReadAutoGain(uint32_t* reached);
    int KeepAutoGain(uint32_t* gain);

    const Model& m_model;
    Chip m_chip;
    uint32_t m_clock = 0;
    uint32_t m_periods = 22; // the fewest
    uint32_t m_gain = 50, m_gainBoost = 0;
    uint32_t m_triggered = 0, m_testImage = 0;
    // As they are in the head, which forgets them when its clock changes.
    std::optional<uint32_t> m_blackLevelWord, m_gainWord;
    uint32_t m_autoWord = 0x0E000000; // on
};
