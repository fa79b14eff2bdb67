// Cameras with ON Semiconductor PYTHON sensors. What the sizes do differently is in large.h and small.h.
#pragma once

#include "camera/camera.h"
#include "camera/data_interface.h"
#include "camera/factors.h"
#include "camera/fpn_data.h"
#include "camera/gain_curve.h"
#include "camera/line_scan.h"
#include "camera/python/models.h"
#include "camera/python/registers.h"
#include "camera/register_cache.h"
#include "camera/window_grid.h"

#include <algorithm>
#include <optional>

namespace camera::python {

std::unique_ptr<CCamera> MakeCamera(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

// How sensor and link run at a pixel clock.
struct PixelClockRecord
{
    uint32_t lanes;
    uint32_t lvdsClock;         // MHz
    uint32_t band = 0;          // of that clock, as the sensor wants to be told
    bool restricted = false;    // the board takes two pixels at a time
    bool extendedRange = false; // four
    bool topOfRange = false;    // short lines, which allow neither binning nor knee points
    bool eightBit = false;

    uint16_t ClockGenerator() const { return static_cast<uint16_t>(lvdsClock / 10 - 5); }
};

// What follows from clock, area and modes. All in ms.
struct Timing
{
    uint32_t lineLength;     // but this, in periods
    double period, line;     // of the clock, and of a line
    double opening, closing; // fixed parts of each frame
    double transfer;         // of the lines of one reading
    double exposureOffset;   // what an exposure lasts beyond its lines
};

// Test images that the C interface has no name for.
inline constexpr uint32_t kGreyImage = 0x20000, kStepsImage = 0x80000, kCalibrationImage = 0x8000000;

// The public operations answer a return code; the others throw it.
class CCameraOnSemiPython : public CCamera
{
public:
    // ---- python_camera.cpp
    int GetSensorInfo(SensorInfoRecord* info) override;
    int DeviceFeature(uint32_t command, void* data, uint32_t size) override;
    int WriteFpgaRegister(uint32_t address, uint32_t value) override;
    int ReadFpgaRegister(uint32_t address, uint32_t* value) override;

    // ---- power.cpp
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;

    // ---- area.cpp
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override { return Give(area, {0, 0, MaxWidth() - 1, MaxHeight() - 1}); }
    int GetAoiPosXMax(uint32_t* value) override;
    int GetAoiPosYMax(uint32_t* value) override;
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, m_figures.minWidth); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, MinHeight()); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, MaxWidth()); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, MaxHeight()); }
    int GetAoiPosXInc(uint32_t* value) override { return Give(value, m_figures.step); }
    int GetAoiPosYInc(uint32_t* value) override { return Give(value, FirstRowStep()); }
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, m_figures.step); }
    int GetSensorAoiAbsolute(Rect* area) override;
    int GetSensorArraySize(uint32_t* width, uint32_t* height) override;
    int SetBinning(uint32_t mode) override;
    int GetBinning(uint32_t* mode) override { return Give(mode, m_set.binning); }
    int GetSupportedBinning(uint32_t* modes) override;
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, HasBinning() ? 2 : 0); }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override { return Give(mode, m_set.subsampling); }
    int GetSupportedSubsampling(uint32_t* modes) override { return Give(modes, kBothWays); }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, m_color ? 1 : 2); }

    // ---- several_areas.cpp
    int IsMultiAoiOn(uint32_t* several) override { return Give(several, m_set.severalAreas); }
    int GetMultiAoiSizeMin(uint32_t* pair) override;
    int GetMultiAoiCount(uint32_t* count) override { return Give(count, m_model.windows); }
    int GetMultiAoiSupport(VY_AOI_LIST* list) override;
    int GetDefaultMultiAoi(VY_AOI_LIST* list) override;
    int CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height) override;
    int ApplyMultiAoi(VY_AOI_LIST* list) override;
    int ResetMultiAoi() override;

    // ---- pixel_clock.cpp
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, OfferedNear(UsualClock())); }
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    int GetPixelClockCount(uint32_t* count) override { return Give(count, OfferedClocks().size()); }
    int GetPixelClockList(uint32_t* clocks) override;
    int HasDiscretePixelClocks() override { return true; }
    int GetDeviceClockFrequency(uint32_t* clock) override { return Give(clock, m_set.pixelClock); }
    int ColorConverter(uint32_t colorMode, uint32_t* converters) override;
    int FollowColorMode(uint32_t colorMode, uint32_t converter) override;

    // ---- exposure.cpp
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetFrameRate(const Now&, double* fps) override { return Give(fps, m_set.frameRate); }
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetExposure(const Now&, double* ms) override { return Give(ms, m_set.exposure); }
    int SetExposure(double ms, const Now&, double* reached) override;
    int GetLongExposureSupport(uint32_t* longSupport) override
    {
        return Give(longSupport, !m_set.merge.IsOn());
    }
    int GetExposureRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int SetLongExposure(uint32_t on) override;
    int GetLongExposure(uint32_t* on) override { return Give(on, m_set.longExposure); }
    int GetSupportedCaptureModes(uint32_t* modes) override { return Give(modes, 6); }
    int SetTriggerMode(uint32_t triggered) override;
    int GetFlashOffset(uint32_t* offset, const Now&) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now&) override;

    // ---- image_settings.cpp
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int GetGainBoost(uint32_t* on) override { return Give(on, m_set.gainBoost); }
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, IsOn(AllowGainBoost)); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

    // ---- knee_points.cpp
    int GetHdrMode(uint32_t* mode) override { return Give(mode, OffersHdr()); }
    int EnableHdr(uint32_t on) override;
    int SetHdrKneepoints(const VY_KNEEPOINTS& points) override;
    int GetHdrKneepoints(VY_KNEEPOINTS* points) override;
    int GetHdrKneepointInfo(VY_KNEEPOINT_INFO* info) override;

    // ---- fixed_pattern.cpp
    bool CanCorrectFpn() override { return m_set.automaticBlack; } // the fixed pattern can be corrected now
    int SetFpnCorrection(uint32_t on) override;
    int IsFpnCorrectionActive() override { return m_fpnControl.IsEnabled(); }
    bool IsFpnCalibrationBusy() override { return FpnLoader().IsCalibrationLocked(); }
    int BeginFpnCalibration(uint32_t pass) override;
    int DarkenForFpnCalibration() override;
    int BrightenForFpnCalibration() override;
    int FpnCalibrationStep(std::vector<double> gains, std::vector<double> offsets, uint32_t lock,
                           uint32_t pass) override;

protected:
    CCameraOnSemiPython(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    static constexpr uint32_t kColumns = VY_BINNING_X2, kRows = VY_BINNING_Y2, kBothWays = kColumns | kRows;
    static constexpr uint32_t kRowStep = 2;
    static constexpr uint32_t kWhite = 0x3FF;

    // For service, in a register of their own.
    enum Switch : uint32_t
    {
        WideBlackLevel = 0x01,
        NoFrameTimeLimit = 0x02,
        NoExposureLimit = 0x04,
        FixedLineLength = 0x08,
        AllClocks = 0x10,
        AllowGainBoost = 0x20,
        StartAnew = 0x40, // whenever it changes
        EightBitClocks = 0x80,
    };

    struct Area
    {
        uint32_t x = 0, y = 0, width = 0, height = 0;
    };

    struct UsualTiming
    {
        double frameRate, exposure;
    };

    using Knees = std::array<VY_POINT, 2>; // the second may be unused

    // All that a failed change takes back, and that the sensor gets again after being without power.
    struct Settings
    {
        static constexpr int32_t kAutomatic = -1;

        uint32_t pixelClock = 0; // 0 before the first start
        bool wideClocks = false;
        Area aoi; // on the sensor; in line scan its rows are those of the image
        uint32_t binning = 0, subsampling = 0;
        bool severalAreas = false;
        std::array<VY_AOI_AREA, 16> areas{};
        LineScan merge;

        double frameRate = 0, exposure = 0;
        double rateShare = 1; // of the span of rates, the last time that there was one
        uint32_t frameLines = 0;
        double overlapLimit = 0; // ms: a longer exposure begins while the frame before is being read
        uint32_t exposureCount = 0, afterExposureCount = 0; // in the camera's timer
        bool longExposure = false, triggered = false, levelTrigger = false;
        std::optional<UsualTiming> beforeLong; // comes back after long exposures, none of which is usual

        GainFactors gains;
        bool gainBoost = false;
        int32_t sourceGain = kAutomatic; // percent on top
        bool automaticBlack = true, blackReference = false;
        uint32_t blackOffset = 0;
        uint32_t testImage = VY_TEST_IMAGE_OFF, testValue = 0;

        bool hdr = false;
        Knees knees = kDefaultKnees;

        bool fpnWanted = true, calibrating = false;
        uint32_t switches = 0, fixedLineLength = 400;
    };
    static constexpr Knees kDefaultKnees{{{80, 30}, {95, 50}}};
    static constexpr bool IsUsed(const VY_POINT& knee) { return knee.x > 0; }

    // ---- What each size of sensor does in its own way
    virtual void UploadSensorRegisters() = 0;
    virtual void SetLvdsChannelCount(uint32_t lanes) = 0;
    virtual void WriteWindow(uint32_t index, const Area& window);
    virtual bool HasBinning() const { return !m_color; }
    virtual bool HasLineScan() const { return true; }
    virtual bool PrefersBinnedFormats() const { return false; }

    virtual std::vector<uint32_t> OfferedClocks() const = 0; // rising; none on a board that doesn't fit
    virtual PixelClockRecord RecordOf(uint32_t clock) const = 0;
    virtual uint32_t UsualClock() const = 0;
    virtual uint32_t HighestDeepGigeClock() const = 0; // for more than 8 bits a channel
    virtual bool IsExtendedRangeSupported() const { return true; }
    virtual std::span<const ShortLineRow> ShortLineRows() const { return {}; }

    virtual uint32_t LineLength(bool shortLines) const = 0; // periods
    virtual void AdjustForKnees(Timing&) const {}
    virtual double ReadoutTime(const Timing&) const = 0;  // what a frame needs besides the transfer
    virtual double FrameOverlap(const Timing&) const = 0; // by which a frame is shorter than its parts
    virtual uint32_t LinesWithoutExposure() const = 0;

    virtual double BaseGain() const { return 1; }
    virtual double AutomaticSourceGain() const;
    virtual bool HasGainWithKnees() const { return true; }
    virtual uint32_t TestImages() const;
    virtual void ShowTestImage() = 0;

    virtual bool OffersHdr() const { return false; }
    virtual KneeLevels GetKneeLevels() const = 0;
    virtual bool UsesSecondKnee() const = 0;
    virtual std::array<uint32_t, 2> LinesAfterKnees(uint32_t first, uint32_t second) const = 0; // as it can

    virtual uint32_t GetFpnDataSetIndex() const = 0; // the clock's place among all that there are
    virtual uint32_t GetHighestCalibrationClock() const = 0;

    // ---- For them
    bool IsOn(Switch which) const { return m_set.switches & which; }
    bool IsOnFastBoard() const { return m_link.board.blockStatus && m_link.board.extended; }
    PixelClockRecord Record() const { return RecordOf(m_set.pixelClock); }
    PixelClockRecord RegularRecord(uint32_t clock, uint32_t lanes, uint32_t lvdsClock) const;
    const ShortLineRow* FindShortLineRow() const; // of the present clock
    uint32_t ColumnsRead() const { return m_set.aoi.width / (m_set.subsampling & kColumns ? 2 : 1); }
    uint32_t RowsRead() const { return m_set.aoi.height / (m_set.subsampling & kRows ? 2 : 1); }
    uint32_t Kernels(uint32_t columns) const { return (columns + m_model.kernel - 1) / m_model.kernel; }
    uint32_t BlackLines() const { return Record().topOfRange ? 6 : 5; }
    uint32_t Readings() const; // of the sensor, that make an image
    void BuildImageFormatList();

    void Write(uint32_t address, uint32_t value) { Check(m_registers.Write(address, value)); }
    void WriteDirect(uint32_t address, uint32_t value) { Check(m_registers.Write(address, value, true)); }
    void WriteField(uint32_t address, uint32_t mask, uint32_t value)
    {
        Check(m_registers.WriteMasked(address, value, mask));
    }
    void WriteFieldDirect(uint32_t address, uint32_t mask, uint32_t value)
    {
        Check(m_registers.WriteMasked(address, value, mask, true));
    }
    void SetBits(uint32_t address, uint32_t mask, bool set) { WriteField(address, mask, set ? mask : 0); }
    uint32_t Read(uint32_t address, bool direct = false);
    void UploadProgramAndLinkCodes();
    void SelectLineOverhead();
    void WriteTestPattern(std::span<const uint32_t> steps); // a value for each lane
    uint32_t TestLevel() const;                             // of the even test images
    bool ShowsTestPattern() const;

    // The data path changes only while the sensor stands still. Live images pause meanwhile.
    void WhileStopped(auto work)
    {
        const bool wasRunning = DisableSensor();
        work();
        if (wasRunning)
            EnableSensor();
    }

    const Model& m_model;
    const Figures& m_figures;
    const bool m_color;
    CDrvQueueMgr& m_link;
    RegisterIO::CRegisterCache m_registers;
    Settings m_set;

private:
    // A change that fails leaves the camera as it was, as far as that still answers.
    int Apply(auto change)
    {
        if (m_needsRecovery)
            Recover();
        const Settings before = m_set;
        const uint32_t stops = m_stops;
        const int result = Guarded(change);
        if (result != kSuccess) {
            m_set = before;
            TakeBack(m_stops != stops, result);
        }
        return result;
    }

    // ---- python_camera.cpp
    uint32_t GetFeatureMask();
    void SourceGainFeature(uint32_t command, const CommandBuffer& buffer);
    void BlackReferenceFeature(uint32_t command, const CommandBuffer& buffer);
    void WideClockFeature(uint32_t command, const CommandBuffer& buffer);
    void SetLevelTrigger(uint32_t on);
    void SetSwitches(uint32_t switches);
    void DumpRegisters();

    // ---- power.cpp
    bool DisableSensor(); // true: it was running
    void EnableSensor();
    void ShutdownSensor();
    void PowerUpSensor();
    void ProgramSettings();
    void Reprogram(); // a stopped sensor, from being without power
    void ConfigureLink();
    void TakeBack(bool wasStopped, int failure);
    void Recover();

    // ---- area.cpp
    uint32_t FactorX() const;
    uint32_t FactorY() const;
    uint32_t Rows() const; // of the tallest image
    uint32_t MaxWidth() const { return RoundDown(m_model.width / FactorX(), m_figures.step); }
    uint32_t MaxHeight() const { return Rows() / FactorY(); }
    uint32_t MinHeight() const;
    uint32_t FirstRowStep() const { return std::max(m_model.rowUnit / FactorY(), kRowStep); }
    uint32_t BandHeight() const;
    void ChangeGeometry(auto change)
    {
        change();
        FollowGeometry();
    }
    void FollowGeometry();
    void ProgramReduction();
    void ProgramWindows();
    void ProgramBoardForWindows();
    void LineScanFeature(uint32_t command, const CommandBuffer& buffer);
    BandRules GetBandRules() const;
    void SetMergeMode(uint32_t mode);

    // ---- several_areas.cpp
    uint32_t RowStepOfAreas() const { return std::max(m_model.rowUnit, kRowStep); }
    GridLimits LimitsOfGrid() const;
    void ProgramSeveralAreas();

    // ---- pixel_clock.cpp
    uint32_t OfferedNear(uint32_t clock) const;
    void SetPixelClock(uint32_t clock);
    void SwitchClock(uint32_t clock); // also to the present one
    void KeepClockOffered();
    void WriteLineDelay();

    // ---- exposure.cpp
    Timing GetTiming() const;
    double LineGaps(const Timing& timing) const;
    uint32_t FrameLines(double ms, const Timing& timing) const;
    double FrameTime(uint32_t lines, const Timing& timing) const;
    VY_RANGE_D FrameTimes() const; // s
    VY_RANGE_D Exposures() const;
    double RateOfShare() const;
    double TimerFrame(const Timing& timing) const; // microseconds
    void SwitchLongExposure(bool on);
    void ProgramTiming(double fps, double exposure);
    void ProgramFrameLength(double fps);
    void ProgramExposure(double ms);
    void ExposeByTimer(double ms);
    void ExposeByLines(double ms);
    void ProgramTrigger();
    void WriteTimer(TimerWord word, uint32_t value);

    // ---- image_settings.cpp
    void ProgramGains();
    void ProgramBlackLevel();

    // ---- knee_points.cpp
    VY_KNEEPOINT_INFO KneeLimits() const;
    Knees PossibleKnees() const;
    void UploadHdrProgram();
    void ProgramKneePoints();
    void WriteKneeTimes(const Knees& knees);

    // ---- fixed_pattern.cpp
    DevFeatFW::FPNDataLoaderOnSemiPython& FpnLoader();
    void FpnFeature(uint32_t command, const CommandBuffer& buffer);
    void SwitchFpnCorrection(uint32_t on);
    void LookForFpnData();
    void ChooseFpnTables();
    void KeepGridColumns(std::vector<DevFeatFW::FpnDataEntry>& entries) const;
    void UpdateFpnCorrection();
    void EndCalibration();

    data_interface::CLvdsInterface m_lvds;
    bool m_running = false;
    bool m_asleep = false; // in standby, where settings only wait for the next start
    bool m_livePaused = false;
    bool m_needsRecovery = false;
    uint32_t m_stops = 0;

    DevFeatFW::FPNControlDevFeature m_fpnControl;
    std::optional<DevFeatFW::FPNDataLoaderOnSemiPython> m_fpnLoader; // made when needed: it asks the camera
    std::optional<bool> m_hasFpnData;                                // nothing: not looked for yet
    std::vector<DevFeatFW::FpnDataEntry> m_fpnEntries;               // that the camera has
    std::vector<double> m_shortLinePattern;
    std::optional<DevFeatFW::PythonCalibrationBlock> m_calibration;
    double m_calibrationExposure = 5; // ms; what 0 stands for during a calibration
};

}
