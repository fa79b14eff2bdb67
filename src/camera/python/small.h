// The PYTHON 500 and 1300, and the 480, which has their timing but a single lane.
#pragma once

#include "camera/python/python_camera.h"

namespace camera::python {

class CCameraOnSemiPythonSmall : public CCameraOnSemiPython
{
public:
    CCameraOnSemiPythonSmall(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int GetDefaultFrameRate(double* fps) override { return Give(fps, IsOnFastBoard() ? 50 : 20); }

protected:
    static constexpr uint32_t kBlackReadout = 0x39; // in the sensor's program

    void StartLogicClock();
    void WriteCalibrationDelay();

private:
    void UploadSensorRegisters() override;
    void SetLvdsChannelCount(uint32_t lanes) override;
    bool PrefersBinnedFormats() const override;

    std::vector<uint32_t> OfferedClocks() const override;
    PixelClockRecord RecordOf(uint32_t clock) const override;
    uint32_t UsualClock() const override { return !IsOnFastBoard() && m_link.IsNetworkCamera() ? 120 : 160; }
    uint32_t HighestDeepGigeClock() const override { return 136; }
    bool IsExtendedRangeSupported() const override { return m_offersExtendedRange; }
    std::span<const ShortLineRow> ShortLineRows() const override;

    uint32_t LineLength(bool shortLines) const override;
    void AdjustForKnees(Timing& timing) const override;
    double ReadoutTime(const Timing& timing) const override { return 58 * timing.line; }
    double FrameOverlap(const Timing& timing) const override;
    uint32_t LinesWithoutExposure() const override { return 21; }

    double BaseGain() const override { return m_isOnSecondBoard ? 1.22 : 1; }
    bool HasGainWithKnees() const override { return false; }
    void ShowTestImage() override;

    bool OffersHdr() const override { return !m_model.tables.hdrProgram.empty(); }
    KneeLevels GetKneeLevels() const override { return SmallKneeLevels(m_set.pixelClock); }
    bool UsesSecondKnee() const override { return IsUsed(m_set.knees[1]); }
    std::array<uint32_t, 2> LinesAfterKnees(uint32_t first, uint32_t second) const override;

    uint32_t GetFpnDataSetIndex() const override;
    uint32_t GetHighestCalibrationClock() const override { return m_highestCalibrationClock; }

    bool CheckSensorBoardPartNumber();

    // Settings of the machine
    const bool m_offersExtendedRange;
    const bool m_overclocks; // the extended range is reached by faster links, not by short lines
    const uint32_t m_highestCalibrationClock;

    bool m_isOnSecondBoard = false; // a sensor board that needs another bias and more gain
};

class CCameraOnSemiPython480 final : public CCameraOnSemiPythonSmall
{
public:
    using CCameraOnSemiPythonSmall::CCameraOnSemiPythonSmall;

    bool CanCorrectFpn() override { return true; }

private:
    void UploadSensorRegisters() override;
    void SetLvdsChannelCount(uint32_t) override {}
    void WriteWindow(uint32_t index, const Area& window) override;
    bool HasBinning() const override { return false; }
    bool HasLineScan() const override { return false; }

    std::vector<uint32_t> OfferedClocks() const override;
    PixelClockRecord RecordOf(uint32_t clock) const override { return {.lanes = 1, .lvdsClock = 5 * clock}; }
    uint32_t UsualClock() const override { return IsOnFastBoard() || m_link.IsNetworkCamera() ? 40 : 30; }
    bool IsExtendedRangeSupported() const override { return true; }

    double AutomaticSourceGain() const override { return CCameraOnSemiPython::AutomaticSourceGain() * 1.2; }
    uint32_t TestImages() const override { return CCameraOnSemiPython::TestImages() & ~kStepsImage; }
    void ShowTestImage() override;

    uint32_t GetFpnDataSetIndex() const override;
};

}
