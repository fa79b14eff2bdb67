// The CCD cameras of the Tb3 generation: a sensor that the T3 timing core clocks, and a calibration of the
// camera's own for each pixel clock.
#pragma once

#include "camera/camera.h"
#include "camera/tb3/aoi.h"
#include "camera/tb3/calibration.h"
#include "camera/tb3/level_table.h"
#include "camera/tb3/pixel_format.h"

namespace camera {

namespace tb3 {

// Resets and programs the timing core. Null: this sensor isn't built on this board. Other failures are
// thrown.
std::unique_ptr<CCamera> MakeCamera(uint16_t id, CDriverBase& device);

// Tells name, size and colors of the sensor and drives nothing.
std::unique_ptr<CCamera> MakeDescribingCamera(uint16_t id, CDriverBase& device);

}

// Call InitFromModelConfig first: it creates m_aoi and m_format, which the methods below use
// without a test. PrepareDevice must come before InitSensor, since the one loads the calibration
// that the other narrows the clock range with. Private helpers throw; the public methods that call
// them turn that into a result code.
class CCameraTb3 : public CCamera
{
public:
    CCameraTb3(uint16_t sensorId, CDriverBase& device, std::unique_ptr<ccd::CT3Entity> core);

    bool IsColorSensor() const { return m_config.IsColor(); }

    // ---- Start, standby, trigger and clock (tb3_camera.cpp)
    int InitFromModelConfig(cfg::CCfg* config) override; // before everything else
    int ResetSensor(uint32_t keep) override;
    int PrepareDevice() override;
    int InitSensor(uint32_t keep) override;
    int AddFeatureIdentifiers(std::set<int>& i2cAddresses) override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int BeginStandby() override;
    int EndStandby() override;
    int GetSupportedCaptureModes(uint32_t* modes) override;
    int SetTriggerMode(uint32_t triggered) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, m_config.pixelClock.def); }
    int WriteMappedRegister(uint32_t id, const uint32_t* value, uint32_t size) override;
    int ReadMappedRegister(uint32_t id, uint32_t* value, uint32_t size) override;

    // ---- Area and binning
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override { return Give(area, m_aoi->GetFullArea()); }
    int GetAoiPosXMax(uint32_t* value) override { return Give(value, m_aoi->GetPosXMax()); }
    int GetAoiPosYMax(uint32_t* value) override { return Give(value, m_aoi->GetPosYMax()); }
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, m_aoi->GetWidthMin()); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, m_aoi->GetHeightMin()); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, m_aoi->GetWidthMax()); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, m_aoi->GetHeightMax()); }
    // For color the step told is 4, of which PositionStepTaken below takes 2; for mono both are 1.
    int GetAoiPosXInc(uint32_t* value) override { return Give(value, IsColorSensor() ? 4 : 1); }
    int GetAoiPosYInc(uint32_t* value) override { return Give(value, IsColorSensor() ? 2 : 1); }
    // Binned images need it to stay at their place.
    uint32_t PositionStepTaken(uint32_t told) const override { return std::min(told, 2u); }
    int SetBinning(uint32_t mode) override;
    int GetBinning(uint32_t* mode) override { return Give(mode, m_aoi->GetDecimation(dec_binning)); }
    int GetSupportedBinning(uint32_t* modes) override
    {
        return Give(modes, m_aoi->GetSupported(dec_binning));
    }
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, 2); }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override { return Give(mode, m_aoi->GetDecimation(dec_subsampling)); }
    int GetSupportedSubsampling(uint32_t* modes) override
    {
        return Give(modes, m_aoi->GetSupported(dec_subsampling));
    }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, 1); }

    // ---- Frame rate and exposure (tb3_timing.cpp)
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetDefaultFrameRate(double* fps) override { return Give(fps, m_config.defaultFrameRate); }
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetExposureRangeForTiming2(double* minimum, double* maximum, double* increment,
                                   const Now& now) override;
    int GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposureTime(double* fineIncrement, uint32_t clock) override;
    int GetDefaultExposure(double* ms) override { return Give(ms, m_config.defaultExposure); }
    int GetExposure(const Now& now, double* ms) override;
    int SetExposure(double ms, const Now& now, double* reached) override;
    int GetFineExposureSupport(uint32_t* fineSupport) override { return Give(fineSupport, 1); }
    int GetLongExposureSupport(uint32_t* longSupport) override;
    int SetLongExposure(uint32_t on) override;
    int GetLongExposure(uint32_t* on) override { return Give(on, m_field.GetLongExposure()); }
    int GetUsualFrameRate(const Now& now, double* fps) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    // ---- Gains, black level and what else happens to the pixels (tb3_image.cpp)
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    // A gain of kKeep stays as it is. On a mono sensor the three color pointers aren't read, and
    // the clock plays no part.
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    // Red, green and blue follow 4 * gain + 100, so 0 gives 100 and 100 gives 500; master follows
    // an exponential curve, scaled by the span the raw gain has now.
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t) override { return kNotSupportedByCamera; }
    // Only 1 is accepted for automatic, and a color sensor takes no offset but 0; kKeep leaves
    // either alone.
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetPixelTypes(uint64_t* pixelTypes) override { return Give(pixelTypes, m_format->GetMasks()); }
    int SetPixelFormat(uint64_t pixelType) override;
    int HasHardwareLut() override { return true; }
    // With load set, a bank is filled before LUT_ON is written. An odd count loses its last entry,
    // so 5 become 4.
    int SetHardwareLut(uint32_t on, uint32_t load, const int16_t* table, uint32_t entries) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t, uint32_t*, uint32_t*) override { return kNotSupportedByCamera; }
    // Images in color write a gain of one past m_colorGains; choosing another kind, or switching
    // off, reapplies the stored gains.
    int SetTestImage(uint32_t image, uint32_t value) override;

private:
    struct Clocks // MHz
    {
        uint32_t board, pixel;
    };
    // The contents of LVDS_040 and LVDS_041, read before the core goes to sleep and written back
    // after its timing generator is reset.
    struct LvdsSettings
    {
        uint32_t power, transmitter;
    };

    void LoadCalibration();
    void NarrowToCalibratedClocks();
    // Called through the callback that LoadCalibration installs: VGA_GAIN moves the lowest master
    // gain, TCSTATUS2 picks a level code, and other registers are passed over.
    void OnCalibratedRegister(uint32_t id, uint32_t value);
    void ApplyStoredLevel();
    void ProgramPixelClock(Clocks clocks);
    void SwitchClock(Clocks clocks);
    void ResetTimingGenerator() const;
    void FitTimingToClock(uint32_t clock);

    void ApplyGainDefaults();
    // ln(12.0627) times 32.3415 is about 80.5 percent, so raw limits of 0 and 1000 would give a
    // cap near 805.
    uint32_t DefaultRawGainCap() const;
    // Reads the gain before moving its limits and sets it again afterwards, so that the value
    // asked for earlier is applied to the new range.
    void SetLowestRawGain(uint32_t raw);
    // Tries banks from 0 up: with 0 active and 1 selected it fills 2, so three banks are enough.
    // LUT_BANK is written last, once the entries are in.
    void LoadLut(std::span<const int16_t> table) const;
    // Called after a change of format too, as the depth can change while a test image is on.
    void SizeTestImage() const;

    // Must be declared before m_registers and m_field, which refer into it: members are
    // initialized in this order and destroyed in reverse.
    const std::unique_ptr<ccd::CT3Entity> m_core;
    const CRegisterMapT3Access& m_registers; // the core's, as the next
    ccd::CT3Field& m_field;
    cfg::CCfg m_config; // its range of clocks is narrowed by the calibration
    std::optional<CAoiTB3> m_aoi;
    std::optional<CPixelFormatTb3> m_format;
    std::optional<CVscLevelTable> m_levels; // of some models
    Register::CMappedRegisterT3 m_blackLevel, m_masterGain;
    // Filled for mono sensors as well, so the indexes 0 to 2 are valid after InitFromModelConfig.
    std::vector<Register::CMappedRegisterT3> m_colorGains; // red, green, blue
    calibration::TC3Calibration m_calibration;
    // Empty until a first switch succeeds, so a failure before that has nothing to go back to.
    std::optional<Clocks> m_clocks; // the last that were set with success
    std::optional<LvdsSettings>
        m_lvds; // kept from before a change of the clock until the core has them again
};

}
