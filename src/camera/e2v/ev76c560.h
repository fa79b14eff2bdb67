// EV76C560: 1280 x 1024 pixels. It has a wider range of clocks on request, and a board with two of it.
#pragma once

#include "base/board_types.h"
#include "camera/e2v/e2v_sensor.h"

namespace e2v {

// The shared E2vSensor code runs the steps and calls these overrides for what differs by sensor,
// such as WriteShutterTable when line scan ends and ResponseOf when the logarithmic mode changes.
// The pixel registers come from tables that TableNow chooses by line scan, shutter and m_wideMode.
class CE2vEV76C560 : public E2vSensor
{
public:
    CE2vEV76C560(uint16_t sensorId, CDriverBase& device);

    int ResetSensor(uint32_t keep) override;
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    void BeginClockRange(bool extended) override;
    void EndClockRange() override { m_sendsTimedCommands = true; }
    // With two sensors side by side each one needs a width of whole steps, so the step of the
    // joined image doubles: a widthStep of 16 would give 32.
    int GetAoiWidthInc(uint32_t* value) override
    {
        return Give(value, facts.widthStep * SensorsSideBySide());
    }
    int GetExtendedRegister(uint32_t index, uint16_t* value) override;
    int SetExtendedRegister(uint32_t index, uint16_t value) override;
    bool HasTwoHalves() const override { return SensorsSideBySide() > 1; }
    uint32_t GetSensorHalf() override { return m_selectedHalf; }
    int SetBlackLevelHalf(uint32_t automatic, uint32_t offset, uint32_t clock, uint32_t half) override;

private:
    using BlackOffsets = std::array<uint16_t, 2>; // of the two sensors

    std::optional<ClockRange> Clocks() const override;
    std::vector<uint32_t> ListedClocks() const override;
    uint32_t DefaultClockWhileMerging() const override { return m_link.board.type < 0x80 ? 86 : 85; }
    double SensorClockMHz() const override;
    void FollowClock(uint32_t before) override;
    void FinishClockChange() override;
    uint32_t ShortestLine() override;
    ReadoutKind KindOfReadout(bool fewRows) const override;
    bool NeedsLongerBlanking() const override;
    uint32_t AddedBlankRows() const override;
    Span ExposureLimits() const override;
    uint32_t GlobalFlashOffset() const override;
    FlashTimes GlobalFlashWindow(double startUs, double exposureUs) const override;
    uint32_t BlackTarget(uint32_t offset) const override;
    void WriteTestImage(uint32_t image) override;
    Response ResponseOf(LogMode mode, uint32_t gain) const override;
    uint16_t LevelBit() const override { return 0x40; }
    Spectrum NamedSpectrum() const override
    {
        return m_isNearInfrared ? Spectrum::NearInfrared : E2vSensor::NamedSpectrum();
    }
    uint32_t DefaultLogGain() const override { return m_isNearInfrared ? 1 : 3; }
    uint32_t SensorsSideBySide() const override { return m_link.board.Is(board::kRobotic) ? 2 : 1; }
    int32_t MirroredMergeShift() const override { return -4; }
    uint32_t MergedHeight() const override { return HasMergeMemory() ? 8000 : 4000; }
    void PrepareMerge() override;
    // Goes by the present mode, so the answer can change with line scan or merging.
    bool CanScale() const override { return !m_scansLine && !IsMerging(); }
    void WriteShutterTable() override;
    void WriteLineScanTable() override;
    void SetShutter(uint32_t kind) override;
    uint32_t OwnFeatures() const override;
    void OwnCommand(uint32_t command, const CommandBuffer& buffer) override;

    // Picks between the two values of a FastClock cell. Clock 87 counts as fast and 86 doesn't;
    // without m_wideMode no clock does.
    bool RunsFast() const { return m_wideMode && m_clock >= 87; }
    void WritePll();
    uint32_t AutomaticLogValue() const;
    void WideClockCommand(uint32_t command, const CommandBuffer& buffer);
    void TwoSensorCommand(uint32_t command, const CommandBuffer& buffer);
    void SetI2cRestart(uint32_t value);
    void RestartSensorLink();
    std::optional<BlackOffsets> ReadBlackLevelOffsets(); // nothing: the camera has none
    void WriteBlackLevelOffsets(BlackOffsets offsets);

    // ---- ev76c560_tables.cpp: timing and voltages of the pixels
    enum class Table : uint8_t // in the order of the columns
    {
        // The number of each name is its index into Row::cells, so an insertion or a swap here has
        // to be made in each row of the tables too.
        Rolling, // also with a global start
        Global,
        GlobalAlternative,
        LineScan,
        // TableNow reaches this column and those after it if m_wideMode is set, and the four
        // before it otherwise.
        WideRolling, // also for line scan
        WideGlobalStart,
        WideGlobalAlternative,
        WideGlobal,
    };
    // Reads m_scansLine, m_shutter and m_wideMode, so these must be up to date before the call.
    Table TableNow() const;
    // Without withBlackLevel the BlackLevel register is skipped, except for the LineScan table.
    void LoadModeTable(Table table, bool withBlackLevel);

    // RunsFast and TableNow don't read this flag; they go by m_wideMode.
    bool m_startsWide = false;       // with the extended range of clocks
    bool m_wideMode = false;         // of the sensor, since its start
    bool m_offersWideClocks = false; // follows it
    // Set after the last write of LoadModeTable, so a load that breaks off leaves the former
    // entry.
    std::optional<Table> m_table;
    uint32_t m_selectedHalf = 0;
    uint8_t m_i2cRestart = 0;
    std::optional<BlackOffsets> m_blackOffsets;
};

}
