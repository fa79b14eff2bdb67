// The PYTHON 2000 and 5000.
#pragma once

#include "camera/python/python_camera.h"

namespace camera::python {

// Fills in the hooks through which the base class powers, clocks and times the sensor. Most are
// private, as they are called through the base and count on its settings being up to date.
class CCameraOnSemiPythonLarge final : public CCameraOnSemiPython
{
public:
    CCameraOnSemiPythonLarge(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    int GetDefaultFrameRate(double* fps) override;

private:
    void UploadSensorRegisters() override;
    void SetLvdsChannelCount(uint32_t lanes) override;

    std::vector<uint32_t> OfferedClocks() const override;
    PixelClockRecord RecordOf(uint32_t clock) const override;
    // Only a wish: InitSensor passes it through OfferedNear, which takes the nearest offered clock
    // at or below it, or else the lowest.
    uint32_t UsualClock() const override { return IsOnFastBoard() ? 200 : 120; }
    // On GigE, ColorConverter offers no converter for modes of more than 8 bits above this clock.
    uint32_t HighestDeepGigeClock() const override { return 120; }

    uint32_t LineLength(bool shortLines) const override;
    double ReadoutTime(const Timing& timing) const override;
    double FrameOverlap(const Timing& timing) const override;
    uint32_t LinesWithoutExposure() const override;

    void ShowTestImage() override;

    KneeLevels GetKneeLevels() const override;
    // WriteKneeTimes makes the same comparison for its timer words, so the two must agree.
    bool UsesSecondKnee() const override { return m_set.knees[1].x > m_set.knees[0].x; }
    std::array<uint32_t, 2> LinesAfterKnees(uint32_t first, uint32_t second) const override;

    uint32_t GetFpnDataSetIndex() const override;
    uint32_t GetHighestCalibrationClock() const override { return 480; }

    bool OffersExtendedClocks() const;
    uint32_t HighestClock() const; // 0: the board doesn't fit
    void SelectReadoutProgram();
};

}
