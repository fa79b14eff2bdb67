// Cameras with the CMOSIS sensors CMV2000 and CMV4000. They are built in upside down: rows count from the
// image's top here, and from its bottom in the sensor.
#pragma once

#include "camera/camera.h"
#include "camera/cmosis/models.h"
#include "camera/cmosis/registers.h"
#include "camera/data_interface.h"
#include "camera/factors.h"
#include "camera/fpn_data.h"
#include "camera/line_scan.h"

#include <optional>

namespace camera::cmosis {

// The public operations answer a return code; the others throw it.
class CCameraCmosisCmv : public CCamera
{
public:
    CCameraCmosisCmv(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    // ---- cmv_camera.cpp
    int GetSensorInfo(SensorInfoRecord* info) override;
    int GetSupportedCaptureModes(uint32_t* modes) override { return Give(modes, 6); }
    int DeviceFeature(uint32_t command, void* data, uint32_t size) override;
    int SetExtendedRegister(uint32_t address, uint16_t value) override;
    int GetExtendedRegister(uint32_t address, uint16_t* value) override;

    // ---- start.cpp
    int InitCmosis(uint32_t keep, uint32_t clock, uint32_t depth, uint32_t slow) override;
    int InitSensor(uint32_t keep) override;
    int AddFeatureIdentifiers(std::set<int>& i2cAddresses) override;
    int StreamStartFollowUp() override { return ResetDataPath(); }
    int PrepareExit() override { return ResetDataPath(); }

    // ---- pixel_clock.cpp
    int GetDefaultPixelClock(uint32_t* clock) override;
    int GetDefaultPixelClockForMode(uint32_t depth, uint32_t* clock) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetPixelClockCount(uint32_t* count) override
    {
        return Give(count, OfferedClocks(m_clock.depth).size());
    }
    int GetPixelClockList(uint32_t* clocks) override;
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    bool IsPixelClockInModeList(uint32_t clock, uint32_t depth) override;
    int LookupClockTable(uint32_t clock, uint32_t depth) override;
    int ColorConverter(uint32_t colorMode, uint32_t* converters) override;

    // ---- exposure.cpp
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultFrameRate(double* fps) override;
    int GetFrameRate(const Now&, double* fps) override { return Give(fps, m_set.frameRate); }
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetExposure(const Now&, double* ms) override { return Give(ms, m_set.exposure); }
    int SetExposure(double ms, const Now&, double* reached) override;
    int GetDualExposureSupport(uint32_t* support) override { return Give(support, 1); }
    int SetDualExposure(uint32_t percent) override;
    int GetDualExposure(uint32_t* percent) override { return Give(percent, m_set.secondPercent); }
    int GetDualExposureDefault(uint32_t* percent) override { return Give(percent, kSameExposure); }
    int GetDualExposureRange(uint32_t* minimumMaximumIncrement) override;

    // ---- area.cpp
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override { return Give(area, {0, 0, kWidth - 1, Rows() - 1}); }
    int GetAoiPosXMax(uint32_t* value) override { return Give(value, kWidth - m_set.area.width()); }
    int GetAoiPosYMax(uint32_t* value) override;
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, kMinWidth); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, MinHeight()); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, kWidth); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, MaxHeight()); }
    int GetAoiPosYInc(uint32_t* value) override { return Give(value, RowStep()); }
    int GetAoiHeightInc(uint32_t* value) override { return Give(value, RowStep()); }
    int GetSensorArraySize(uint32_t* width, uint32_t* height) override;
    int IsAoiMergeSupported() override { return true; }
    void SetLineCount(uint32_t lines) override { m_mostLines = lines; }
    int SetBinning(uint32_t) override { return kNotSupported; }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override { return Give(mode, m_set.subsampling); }
    int GetSupportedSubsampling(uint32_t* modes) override { return Give(modes, kSubsamplingModes); }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, m_color ? 1 : 2); }

    // ---- several_areas.cpp
    int IsMultiAoiOn(uint32_t* several) override { return Give(several, m_set.severalAreas); }
    int GetMultiAoiSizeMin(uint32_t* pair) override;
    int GetMultiAoiCount(uint32_t* count) override { return Give(count, kWindows); }
    int GetMultiAoiSupport(VY_AOI_LIST* list) override;
    int GetDefaultMultiAoi(VY_AOI_LIST* list) override;
    int CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height) override;
    int ApplyMultiAoi(VY_AOI_LIST* list) override;
    int ResetMultiAoi() override;
    int GetLineAoiSupport(uint32_t* support) override { return Give(support, 2); }
    int GetLineAoiList(void* list, uint32_t size) override;
    int SetLineAoiList(const void* list, uint32_t size) override;
    int CheckLineAoiList(const void* list, uint32_t size) override;

    // ---- image_settings.cpp
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int GetGainBoost(uint32_t* on) override { return Give(on, m_set.gainBoost); }
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, 1); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;
    int GetTestImage(uint32_t* image) override { return Give(image, m_set.testImage); }
    int SetFpnCorrection(uint32_t on) override;
    int IsFpnCorrectionActive() override { return m_fpnControl.IsEnabled(); }
    bool CanCorrectFpn() override { return m_hasFpnData; }

private:
    static constexpr uint32_t kMinWidth = 16;
    static constexpr uint32_t kSubsamplingModes =
        0x1505;                                    // vertical: 2, 4, 6, 8 and 16; the board does the rest
    static constexpr uint32_t kSameExposure = 100; // percent: no second exposure
    static constexpr uint32_t kDefaultBlackOffset = 14;

    // All that a failed change takes back.
    struct Settings
    {
        Rect area{}; // on the sensor, but in rows as subsampled; while merging those of the image
        uint32_t subsampling = 0;
        bool severalAreas = false;
        VY_AOI_ROWS rows{};                                       // rising; empty ones stand first
        std::optional<std::array<VY_AOI_AREA, kWindows>> areas{}; // by which the rows were given
        LineScan merge{};

        double frameRate = 1, exposure = 1;
        double rateShare = 1;                   // of the highest rate, without merging
        uint32_t secondPercent = kSameExposure; // the second exposure as a part of the first

        bool gainBoost = false, blackReference = false;
        int32_t sourceGain = 0;
        uint32_t blackOffset = kDefaultBlackOffset;
        bool calibratedBlack = false;
        uint32_t testImage = VY_TEST_IMAGE_OFF;
    };

    // The black levels that were measured at the factory: with 10 bits without and with gain boost, and then
    // with 12.
    using BlackCalibration = std::array<uint16_t, 4>;

    // What switches the sensor's supplies, besides the board itself.
    enum class PowerSwitch
    {
        Unknown,
        None,
        LastOnly, // one supply, when all else runs
        OneByOne,
        ActiveLow, // one by one, on another chip
    };

    // A change that fails leaves the camera as it was, as far as that still answers. Should it fail again,
    // the next change begins with another attempt.
    int Apply(auto change)
    {
        const Settings before = m_set;
        const int result = Guarded([&] {
            if (m_needsProgramming)
                ProgramSettings();
            m_needsProgramming = false;
            change();
        });
        const bool isRefusal = result == kInvalidParameter || result == kNotSupported; // before any writing
        if (result != kSuccess)
            m_set = before;
        if (result != kSuccess && !isRefusal)
            m_needsProgramming = Guarded([&] { ProgramSettings(); }) != kSuccess;
        return result;
    }

    void Change(auto change) { Check(Apply(change)); }

    void Write(uint16_t address, uint32_t value) { Check(m_device.spi.WriteRegister(address, value & 0xFF)); }
    void Write16(uint16_t address, uint32_t value);
    uint32_t Read(uint16_t address);
    void ProgramSettings();

    // ---- cmv_camera.cpp
    uint32_t ExposureControl() const;
    uint32_t GainControl() const;
    void SourceGainFeature(uint32_t command, const CommandBuffer& buffer);

    // ---- start.cpp
    uint32_t StartValue(uint16_t address, uint32_t usual) const;
    void ReadBlackLevelCalibration();
    PowerSwitch DetectBoardVariant();
    bool WritePins(uint8_t device, std::initializer_list<uint8_t> bytes);
    void SwitchSuppliesOff();
    void SwitchSuppliesOn();
    void SupplySensor();
    void ConnectLink();
    void PowerDataPathDown(uint16_t laneClock);
    int ResetDataPath();

    // ---- pixel_clock.cpp
    ClockRules Rules() const { return {m_link.board.IsNewGigEKAOrKG(), m_wideClocks}; }
    bool IsSimpleGigeBoard() const { return m_link.board.IsGigE() && !m_link.board.IsNewGigEKAOrKG(); }
    uint32_t UsualClock(Depth depth) const;
    std::vector<uint32_t> OfferedClocks(Depth depth) const;

    // ---- exposure.cpp. Times in ms, and in rows, which the sensor counts by.
    double RowTime() const;
    double OverheadRows() const;
    double ReadoutRows() const; // of the lines that are read at a time
    double ExtraExposureRows() const { return 0.43 * m_model.overheadRows; }
    double ExposureOf(double rows) const { return (rows + ExtraExposureRows()) * RowTime(); }
    uint32_t ExposureStep() const { return m_clock.lanes == 2 ? 8 : 4; }
    uint32_t ExposureRegister(double ms) const;
    VY_RANGE_D Exposures() const;
    double ShortestFrame() const; // of an image
    void ChangeFrameRate(double fps);
    uint32_t FrameDelay(uint32_t exposureRows) const;
    uint32_t BlackLevelRegister() const;
    void ProgramTiming();

    // ---- area.cpp
    bool IsMerging() const { return m_set.merge.IsOn(); }
    uint32_t Rows() const { return IsMerging() ? m_mostLines : m_model.height; } // of the tallest image
    uint32_t MaxHeight() const { return Rows() / FactorY(m_set.subsampling); }
    uint32_t MinHeight() const;
    uint32_t RowStep() const { return m_set.secondPercent == kSameExposure ? 2 : 4; }
    uint32_t LinesRead() const { return IsMerging() ? m_set.merge.lines : m_set.area.height(); }
    uint32_t Readings() const { return m_set.merge.ReadingsPerImage(m_set.area.height()); }
    bool IsSkippingPairs() const { return m_color || m_set.secondPercent != kSameExposure; }
    uint32_t SensorRow(uint32_t row, uint32_t height) const;
    uint32_t FirstSensorRow() const;
    void ChangeGeometry(auto change) // the frame rate keeps its share of the highest one
    {
        if (!IsMerging())
            m_set.rateShare = m_set.frameRate * ShortestFrame();
        change();
        ProgramArea();
        ChangeFrameRate(m_set.rateShare / ShortestFrame());
    }
    void ProgramArea();
    void ClearWindows();

    // ---- several_areas.cpp
    bool ReadsRows() const; // the area is that of the rows
    void UseRows(const VY_AOI_ROWS& rows);
    void RescaleRows(uint32_t from, uint32_t to);

    // ---- merge.cpp
    uint32_t MergeStep() const { return m_color ? 2 : 1; }
    bool CanSplit(uint32_t lines) const { return lines % (2 * MergeStep()) == 0; }
    void MergeFeature(uint32_t command, const CommandBuffer& buffer);
    void SetMergeMode(uint32_t mode);
    void ChangeBands(const LineScan& bands);

    // ---- image_settings.cpp
    void ShowTestImage();
    int32_t TestImageRow() const;
    void SwitchFpnCorrection(bool on);

    const Model& m_model;
    const bool m_color;
    CDrvQueueMgr& m_link;
    data_interface::CLvdsInterface m_lvds;
    DevFeatFW::FPNControlDevFeature m_fpnControl;

    bool m_wideClocks = false;
    ClockSetting m_clock{160, Depth::Bits10, 4, false};
    bool m_slow = false; // on a link that carries no more
    uint32_t m_mostLines;
    Settings m_set;
    bool m_needsProgramming = false;

    std::array<double, 4> m_gains{1, 1, 1, 1}; // master, red, green, blue: factors that the board applies
    PowerSwitch m_powerSwitch = PowerSwitch::Unknown;
    bool m_knowsBlackCalibration = false;
    std::optional<BlackCalibration> m_blackCalibration;
    bool m_hasFpnData = true; // until the camera says otherwise
    bool m_fpnWanted = false;
};

}
