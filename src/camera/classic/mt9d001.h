// MT9D001: 1600 x 1200 pixels, rolling shutter, skips columns and rows but doesn't bin.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/rolling_shutter.h"

class MT9D001 : public RowTimedSensor
{
public:
    MT9D001(uint16_t sensorId, SensorPort& port);

    int GetSensorInfo(SensorInfoRecord* info) override;
    int InitSensor(uint32_t keep) override;
    int StartStream() override;
    int StopStream() override;
    int SetTriggerMode(uint32_t triggered) override;
    int ReadSensorRegisterWord(uint16_t* chip) override;

    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;

    int SetAoi(int32_t x0, int32_t y0, int32_t x1, int32_t y1, uint32_t moveOnly) override;
    int SetSubsampling(uint32_t mode) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;

    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int WriteShutterRows(uint32_t rows) override;

    std::optional<ClockRange> GetClockRange() const;
    int WriteWindow(uint32_t x0, uint32_t y0, uint32_t x1, uint32_t y1);
    int WriteGains(uint32_t master, uint32_t red, uint32_t green, uint32_t blue);

    Chip m_chip;
    uint16_t m_blankPixels = 19;
    uint32_t m_minBlankRows = 32;
    uint32_t m_factorX = 1, m_factorY = 1;
    uint16_t m_blackLevelTarget = 0;
};
