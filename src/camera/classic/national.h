// National 9628 (640 x 480 pixels) and 9648 (1280 x 1024): registers of 8 bits, rolling shutter. Until an
// exposure is set, each row is exposed for the whole time of a frame.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/rolling_shutter.h"

#include <array>

struct NationalModel
{
    std::array<ColorCorrectionSet, 3> colors;
};

class NationalSensor : public RowTimedSensor
{
public:
    int ReadSensorRegisterWord(uint16_t* version) override;
    double FramesUntilSettled(bool) override { return 3; }
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;

protected:
    NationalSensor(uint16_t sensorId, CDriverBase& device, const NationalModel& model);

    virtual ClockRange GetClockRange() const = 0;
    void LetFramesPass(uint32_t frames) const;

    const Chip m_chip;
    uint32_t m_factorX = 1, m_factorY = 1; // of columns and rows, left out or binned

private:
    const NationalModel& m_model;
};

class National9628 : public NationalSensor
{
public:
    National9628(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int BeginStandby() override { return kSuccess; }
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    int AutoOffsetAdjust() override { return kSuccess; }
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;

    int SetAoi(const Rect& area, bool moveOnly) override;
    int SetSubsampling(uint32_t mode) override;
    int GetSubsamplingFactor(uint32_t* kind) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int SetBadPixelCorrection(uint32_t mode, uint32_t thresholds) override;

private:
    ClockRange GetClockRange() const override;
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int WriteShutterRows(uint32_t rows) override;
    int WriteWindow(const Rect& area);
    int AwaitRest();
};

// An exposure that is set and a trigger exclude each other.
class National9648 : public NationalSensor
{
public:
    National9648(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int SetExposure(double ms, const Now& now, double* reached) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    int SetAoi(const Rect& area, bool moveOnly) override;
    int SetBinning(uint32_t mode) override;
    int SetSubsampling(uint32_t mode) override;

    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;

private:
    ClockRange GetClockRange() const override;
    RowTiming Timing(const Rect& area) const override;
    int WriteBlankRows(uint32_t rows) override;
    int WriteShutterRows(uint32_t rows) override;
    int Reduce(uint32_t mode, uint32_t how);
    int MirrorColumns(bool mirrored) override;

    uint32_t m_blackOffset = 0;
    bool m_triggered = false;
};
