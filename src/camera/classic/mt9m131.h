// MT9M131: 1280 x 1024 pixels, rolling shutter, skips but doesn't bin. Triggered, it runs on as before.
#pragma once

#include "camera/classic/micron_soc.h"

#include <functional>

class MT9M131 : public MicronSocSensor
{
public:
    MT9M131(uint16_t sensorId, CDriverBase& device);

    int GetSensorInfo(SensorInfoRecord* info) override;
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override { return kSuccess; } // the board switches the sensor off
    int SetTriggerMode(uint32_t) override { return kSuccess; }
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int SetSubsampling(uint32_t mode) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int SetGainBoost(uint32_t on) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    static constexpr Address kGains[]{GreenGain1, BlueGain, RedGain, GreenGain2};

    RowTiming Timing(const Rect& area) const override;
    int ProgramWindow(const Rect& area) override;
    bool IsColor() const override;

    int KeepGains();
    int RestoreGains();
    int ChangeGains(const std::function<int()>& change); // also behind a test image

    std::array<uint16_t, std::size(kGains)> m_gains{}; // of the scene, while a test image is on
};
