// MT9M001: 1280 x 1024 pixels, rolling shutter, skips columns and rows but doesn't bin. Some cameras have
// their black levels calibrated, each color for itself.
#pragma once

#include "camera/classic/micron_skipping.h"

class MT9M001 : public MicronSkippingSensor
{
public:
    MT9M001(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int BeginStandby() override { return kSuccess; } // the board switches the sensor off
    int EndStandby() override { return Restart(); }
    int SetTriggerMode(uint32_t triggered) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t masterGain) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    static constexpr size_t kChannels = 4; // of the mosaic
    using Channels = std::array<uint16_t, kChannels>;

    struct Calibration // of the black level
    {
        Channels atLeastGain, atHighGain, slope;
    };

    std::optional<ClockRange> GetClockRange() const override;
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int ProgramWindow(const Rect& area) override;
    uint16_t GainToRegister(uint32_t gain) const override;

    bool HasFixedClock() const;
    uint32_t GainOffset() const { return HasFixedClock() ? 2 : 1; }
    int Restart();
    int LoadCalibration();
    int RecalibrateBlackLevel();
    Channels BlackLevels(uint32_t offset, uint32_t masterGain) const;
    int WriteBlackLevels(const Channels& levels);
    int RestoreGains();

    std::array<uint32_t, 4> m_gains{camera::kKeep, camera::kKeep, camera::kKeep, camera::kKeep}; // as set
    std::optional<Calibration> m_calibration;
    uint16_t m_blackTarget = 0; // at the start, as the next
    Channels m_blackLevels{};
    std::optional<Channels> m_manualBlackLevels; // as set; nothing: the sensor finds them itself
    bool m_triggered = false;
};
