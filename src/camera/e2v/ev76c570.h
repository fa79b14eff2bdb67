// EV76C570: 1600 x 1200 pixels. It exposes for up to ten seconds, or several times in one image.
#pragma once

#include "camera/e2v/e2v_sensor.h"
#include "camera/e2v/pulse_table.h"

namespace e2v {

// Long exposures, multiple exposures and the logarithmic modes restrict one another, and the
// checks are spread over the setters here and ChangeLogMode in the base class. A new mode has to
// be checked on both sides.
class CE2vEV76C570 : public E2vSensor
{
public:
    CE2vEV76C570(uint16_t sensorId, CDriverBase& device);

    int InitSensor(uint32_t keep) override;
    int SetTriggerMode(uint32_t triggered) override;
    int GetDefaultFrameRate(double* fps) override;
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetLongExposureSupport(uint32_t* longSupport) override { return Give(longSupport, CanExposeLong()); }
    int GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int SetLongExposure(uint32_t on) override;

private:
    std::optional<ClockRange> Clocks() const override;
    std::vector<uint32_t> ListedClocks() const override;
    // Board types below 0x80 merge at the highest clock, the others at 72.
    uint32_t DefaultClockWhileMerging() const override { return m_link.board.type < 0x80 ? 128 : 72; }
    double SensorClockMHz() const override { return 147; }
    void FollowClock(uint32_t before) override;
    uint32_t ShortestLine() override;
    ReadoutKind KindOfReadout(bool fewRows) const override;
    Span ExposureLimits() const override;
    uint32_t RaiseFineExposure(ExposureCount count) const override;
    void FollowExposure() override;
    uint32_t GlobalFlashOffset() const override;
    FlashTimes GlobalFlashWindow(double startUs, double exposureUs) const override;
    uint32_t MasterGainWord(uint32_t gain) const override;
    void FollowGainBoost() override;
    void WriteTestImage(uint32_t image) override;
    Response ResponseOf(LogMode mode, uint32_t gain) const override;
    // The bit of PixelLevels that SetLogMode switches with the response.
    uint16_t LevelBit() const override { return 0x10; }
    uint32_t DefaultLogGain() const override { return 1; }
    // The greater height needs both the memory and a colour sensor.
    uint32_t MergedHeight() const override { return HasMergeMemory() && IsColor() ? 8000 : 4000; }
    bool CanScale() const override { return !IsMerging(); }
    void WriteShutterTable() override { WriteShutterRegisters(HasGlobalShutter()); }
    void WriteLineScanTable() override;
    void SetShutter(uint32_t kind) override;
    uint32_t OwnFeatures() const override;
    void OwnCommand(uint32_t command, const CommandBuffer& buffer) override;

    // Asked before the long mode is switched; ChangeLogMode refuses the other two modes while it
    // is on.
    bool CanExposeLong() const { return m_logMode == LogMode::Off || m_logMode == LogMode::Automatic; }
    double LongestLongExposure() const;
    uint32_t AutomaticLogValue() const;
    void WriteShutterRegisters(bool global);
    void SetOtherBias(bool on);

    void MultiExposureCommand(uint32_t command, const CommandBuffer& buffer);
    void SetMultiExposure(uint32_t mode);
    void WriteMultiExposure(uint32_t mode);
    void SendPulses(uint32_t mode, const PulseTable& pulses);
    // Length of one count in the pulse table: 16 ns on GigE boards and 50 ns on others, so 1 ms is
    // 62,500 or 20,000 counts.
    double TickMs() const { return m_link.board.IsGigE() ? 16e-6 : 50e-6; }

    // Survives a new start, since InitSensor applies it again.
    bool m_otherBias = false;
    // 0 means off. Changed after both sensor and board have taken the new mode.
    uint32_t m_multiExposure = 0; // 1 by the table, 2 and 3 by a pin
    // The pulses that the board accepted last.
    PulseTable m_pulses;
};

}
