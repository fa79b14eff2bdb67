// What the e2v sensors EV76C560 and EV76C570 share, which is nearly all: global and rolling shutters, a
// logarithmic response, defect correction, a scaler, a grid of windows, a sequence of areas, and line scan.
//
// Settings depend on each other in this order: pixel clock, line length, rows of a frame, blanking, exposure.
// The operations answer with a code; all members behind them throw theirs.
#pragma once

#include "base/command_buffer.h"
#include "camera/classic/classic_sensor.h"
#include "camera/classic/clock_list.h"
#include "camera/e2v/registers.h"
#include "camera/formats.h"
#include "camera/line_scan.h"
#include "camera/window_grid.h"

#include <array>
#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace e2v {

enum class Shutter : uint32_t // as in the C interface
{
    Rolling = 1,
    Global = 2,
    GlobalStart = 64,
    GlobalAlternative = 128, // with another timing of the pixels; EV76C560 only
};

enum class LogMode : uint32_t // how much of a logarithmic response bright pixels have
{
    Factory = 0,
    Off = 1,
    Manual = 2,    // its own gain takes the place of the master gain
    Automatic = 3, // by the exposure
};

// The figures in which the two sensors differ.
struct Model
{
    std::array<uint16_t, 3> nearInfraredIds; // whose pixels need other voltages
    std::span<const ImageFormatRecord> formats;
    std::span<const RegisterValue> shadows; // at a start
    ColorCorrectionSet colors;
    uint8_t gammaWord;
    double greatestScale;
    double longestFrame; // s
    double slowestRate;  // that a change of the clock leaves
    uint32_t lineScanRow;
    uint32_t globalBlackLevel, rollingBlackLevel, lineScanBlackLevel; // defaults
    int32_t leastLogValue, greatestLogValue;                          // of the C interface
    uint32_t logValueOffset;                                          // from those to the register's
    uint32_t greatestLogGain;
};

class E2vSensor : public ClassicSensor
{
public:
    // ---- e2v_sensor.cpp
    int GetSensorInfo(SensorInfoRecord* info) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    bool HasSettled() const override { return m_hasSettled; }
    int BeginStandby() override;
    int EndStandby() override;
    int SetTriggerMode(uint32_t triggered) override;
    uint32_t SettlingMs(double frames, double fps) override;

    // ---- timing.cpp
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override;
    int GetPixelClockStep(uint32_t* free) override { return Give(free, !TakesListedClocksOnly()); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;
    int GetGlobalResetTime(uint32_t* triggerWord) override;
    int GetDefaultFrameRate(double* fps) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetExposureRangeForTiming2(double* minimum, double* maximum, double* increment,
                                   const Now& now) override;
    int GetExposureTime(double* fineIncrement, uint32_t) override
    {
        return Give(fineIncrement, FineStepMs());
    }
    int GetFineExposureSupport(uint32_t* fineSupport) override { return Give(fineSupport, 1); }
    int GetExposure(const Now& now, double* ms) override;
    int SetExposure(double ms, const Now& now, double* reached) override; // 0: the longest
    int GetLongExposure(uint32_t* on) override { return Give(on, m_longExposure); }
    int GetFlashOffset(uint32_t* offset, const Now& now) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

    // ---- levels.cpp
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, HasMasterGain()); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override
    {
        return Give(bits, m_initialised ? facts.blackLevelCaps : 0);
    }
    int SetHardwareGamma(uint32_t on) override;
    int GetHardwareGammaSupport(uint32_t* support) override { return Give(support, 1); }
    int GetSupportedTestImages(uint32_t* images) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

    // ---- area.cpp
    int GetAoi(Rect* area) override;
    bool RoundsPlace() const override { return true; }
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetSensorArraySize(uint32_t* width, uint32_t* height) override;
    int SetBinning(uint32_t mode) override;
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, IsColor() ? 1 : 2); }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, m_mirror); }
    int SetScaler(uint32_t mode, double factor) override;
    int GetScalerInfo(VY_SENSOR_SCALER* info) override;
    int GetScaling(uint32_t* scales) override { return Give(scales, IsScaling()); }
    int SetHotPixelMode(uint32_t on) override;
    int GetHotPixelState(uint32_t* on) override { return Give(on, m_correctsDefects); }
    int IsHotPixelSupported(uint32_t* support) override { return Give(support, 1); }

    // ---- grid.cpp
    int IsMultiAoiOn(uint32_t* several) override { return Give(several, m_grid.has_value()); }
    int GetMultiAoiSizeMin(uint32_t* leastSize) override;
    int GetMultiAoiCount(uint32_t* count) override { return Give(count, kGridCells); }
    int GetMultiAoiSupport(VY_AOI_LIST* list) override;
    int GetDefaultMultiAoi(VY_AOI_LIST* list) override;
    int CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height) override;
    int ApplyMultiAoi(VY_AOI_LIST* list) override;
    int ResetMultiAoi() override;
    int GetLineAoiSupport(uint32_t* support) override { return Give(support, 1); }
    int GetLineAoiList(void* grid, uint32_t size) override;
    int SetLineAoiList(const void* grid, uint32_t size) override;

    // ---- sequence.cpp
    int AoiSequenceCommand(uint32_t command, void* buffer, uint32_t size) override;

    // ---- merge.cpp
    void SetLineCount(uint32_t lines) override { m_mostLines = lines; }

    // ---- features.cpp
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;

protected:
    static constexpr uint32_t kLongestExposureRows = 65534;
    static constexpr uint32_t kLeastBlankRows = 8;
    static constexpr uint32_t kPaddingColumns = 2; // come behind each line of the image

    struct Pair // across and down
    {
        int32_t x = 0, y = 0;
    };
    struct ReadoutKind
    {
        uint16_t bits; // above the line length
        uint32_t rows; // that it adds to a frame
    };
    struct ExposureCount
    {
        uint32_t rows, fine;
    };
    struct Span
    {
        double least, most;
    };
    struct FlashTimes
    {
        double delay, duration; // us
    };
    struct Gains // 0 to 100, or kKeep
    {
        uint32_t master = camera::kKeep, red = camera::kKeep, green = camera::kKeep, blue = camera::kKeep;
    };
    struct Response
    {
        uint32_t logValue;
        bool raisedBias;
        bool doublesGain = false; // in manual mode
        bool switchesLevel = false;
    };

    E2vSensor(uint16_t sensorId, CDriverBase& device, const Model& model);

    // ---- What each sensor tells or does in its own way
    virtual std::optional<ClockRange> Clocks() const = 0; // nothing: not built into this board
    virtual std::vector<uint32_t> ListedClocks() const = 0;
    virtual uint32_t DefaultClockWhileMerging() const = 0;
    virtual double SensorClockMHz() const = 0;
    virtual void FollowClock(uint32_t before) = 0; // before the line length is computed
    virtual void FinishClockChange() {}
    virtual uint32_t ShortestLine() = 0; // in 8 sensor clocks
    virtual ReadoutKind KindOfReadout(bool fewRows) const = 0;
    virtual bool NeedsLongerBlanking() const { return false; }
    virtual uint32_t AddedBlankRows() const { return 0; }
    virtual Span ExposureLimits() const = 0; // ms
    virtual uint32_t RaiseFineExposure(ExposureCount count) const { return count.fine; }
    virtual void FollowExposure() {}
    virtual uint32_t GlobalFlashOffset() const = 0;                                    // us after a trigger
    virtual FlashTimes GlobalFlashWindow(double startUs, double exposureUs) const = 0; // in free run
    virtual uint32_t MasterGainWord(uint32_t gain) const { return GainWord(gain); }
    virtual void FollowGainBoost() {}
    virtual uint32_t BlackTarget(uint32_t offset) const { return (offset - 128) & 0xFF; }
    virtual void WriteTestImage(uint32_t image) = 0;
    virtual Response ResponseOf(LogMode mode, uint32_t gain) const = 0;
    virtual uint16_t LevelBit() const = 0; // that a response switches in PixelLevels
    virtual uint32_t DefaultLogGain() const = 0;
    virtual uint32_t SensorsSideBySide() const { return 1; }
    virtual int32_t MirroredMergeShift() const { return 0; }
    virtual uint32_t MergedHeight() const = 0;
    virtual void PrepareMerge() {}
    virtual bool CanScale() const = 0;
    virtual void WriteShutterTable() = 0; // with the default black level
    virtual void WriteLineScanTable() = 0;
    virtual void SetShutter(uint32_t kind) = 0;
    virtual uint32_t OwnFeatures() const = 0;
    virtual void OwnCommand(uint32_t command, const CommandBuffer& buffer) = 0;

    // ---- The steps of a start, in their order
    void BeginStart();
    void StartWindow();
    void StartClocks();
    void StartReadout();
    void FinishStart(uint32_t logValue);

    // ---- Board and state
    bool HasFastClocks() const { return m_link.board.blockStatus && m_link.board.fastLink; }
    bool TakesListedClocksOnly() const { return HasFastClocks() || m_link.board.IsNewGigEKAOrKG(); }
    bool IsOnUsbBoard() const;
    bool IsOnPlainGigeBoard() const;
    bool HasMergeMemory() const { return m_link.board.IsUsb3() || m_link.board.IsNewGigEKAOrKG(); }
    bool CanMerge() const;
    bool IsMerging() const { return m_merge.mode != 0; }
    bool IsScaling() const { return m_scalerMode & 1; }
    bool IsBinning() const { return m_registers.Shadow(Readout) & Binning; }
    // The clock comes back before the binning.
    bool BinsAfterStart() const { return IsBinning() || keepSettings; }
    bool HasGlobalShutter() const
    {
        return m_shutter == Shutter::Global || m_shutter == Shutter::GlobalAlternative;
    }
    bool HasMasterGain() const { return m_logMode != LogMode::Manual; }

    // ---- Timing
    uint32_t ScaledUsb2Clock(uint32_t highest) const;
    double LineForPixels(double margin) const; // sensor clocks in which the board takes a line
    double LineForSampling();                  // those that the sensor needs itself
    void WriteLineLength();
    double LineMs() const { return m_lineLength * 16.0 / (SensorClockMHz() * 1000); }
    uint32_t FrameRows() const; // without the blank ones
    double FrameRate() const;
    void WriteFrameRate(double fps);
    uint32_t FineDividerNow() const { return 8u << (m_registers.Shadow(Readout) >> 14); }
    double LongestExposureOfFrame() const;
    double ExposureMs() const { return ToMs(m_exposure); }
    void WriteExposure(double ms);
    void PauseBoardClock();
    void SendChangeTiming(uint32_t frames = 1);

    // ---- Levels and modes
    uint32_t GainWord(uint32_t gain) const;
    void WriteGains(const Gains& gains);
    uint32_t DefaultBlackLevel() const;
    void WriteTestPattern(uint32_t image);
    void SetLogMode(LogMode mode, uint32_t gain);
    void WriteResponse() { SetLogMode(m_logMode, m_logGain); }
    void WriteShutterBits(Shutter shutter);
    void AnnounceShutter();

    const Model& m_model;
    const bool m_isNearInfrared;
    CDrvQueueMgr& m_link;
    Registers m_registers;

    bool m_initialised = false;
    bool m_hasSettled = true; // at its last change, before it was told to go on
    bool m_sendsTimedCommands = true;
    bool m_triggered = false;
    bool m_longExposure = false;
    bool m_correctsDefects = true;
    bool m_gainBoost = false;
    bool m_autoBlackLevel = true;
    bool m_scansLine = false;
    uint32_t m_clock; // MHz
    Shutter m_shutter = Shutter::Global;
    LogMode m_logMode = LogMode::Automatic;
    uint32_t m_logValue, m_logGain = 0; // of the manual mode; the value as in its register
    Gains m_gains{0, 0, 0, 0};
    double m_scale = 1;

    struct Merge : camera::LineScan
    {
        uint32_t readings = 1; // of an image
        bool wasTriggered = false;
        uint32_t usualBlankRows = 0; // come back at the end
    } m_merge;

private:
    static constexpr uint32_t kGridCells = 4;

    void CreateSequencer();
    bool PausesBoardClock() const { return m_link.board.blockStatus || m_link.board.IsNewGigEKAOrKG(); }
    void ResumeBoardClock();
    void WriteTriggerMode(bool triggered);
    void WhileHalted(bool halt, const std::function<void()>& work);
    void WaitSensorStatus(uint32_t mostReads);

    void ChangeClock(uint32_t clock);
    void WriteClock(uint32_t clock);
    void WriteReadoutKind();
    ReadoutKind ReadoutNow() const { return KindOfReadout(IsMerging() || m_scansLine); }
    bool HasFastDefaults() const;
    Span FrameSeconds() const;
    uint32_t FineSteps() const; // in a line
    double FineStepMs() const { return LineMs() / FineSteps(); }
    double ToMs(ExposureCount count) const { return count.rows * LineMs() + count.fine * FineStepMs(); }
    ExposureCount CountExposure(double ms) const;
    void WriteExposureOf(const AreaRegisters& area, ExposureCount count);

    uint32_t MasterGainNow() const { return m_testImage == 0 ? m_gains.master : 0; }
    void WriteMasterGain(uint32_t gain);
    void WriteColorGains(const Gains& gains);

    uint32_t Border() const { return m_correctsDefects ? 4 : 0; } // that the defect correction uses up
    uint32_t LinePixels() const;
    int32_t ToSensor(uint32_t imagePixels) const;
    int32_t FirstColumn(int32_t column) const;
    int32_t FirstRow(int32_t row) const;
    int32_t AdjustScaledSize(double estimate, uint32_t extra, uint32_t wanted) const;
    uint32_t ExtraColumns() const;
    Pair MirrorShift() const;
    Pair MirroredCorner() const;
    Rect AreaOfOneSensor(const Rect& area) const;
    bool Fits(const Rect& area) const;
    void WriteArea(const Rect& area, bool moveOnly = false);
    void WriteCorner();
    void WriteSize(const Rect& area);

    camera::GridLimits LimitsOfGrid() const;
    void WriteGrid(const VY_AOI_GRID& grid);
    void DropGrid();

    bool ReadsFurtherAreas() const { return m_registers.Shadow(Readout) & FurtherAreas; }
    void ForEachFollowingArea(const std::function<void(VY_SEQUENCE_AOI&, const AreaRegisters&)>& follow);
    void SetSequence(uint32_t areas);
    void SetSequenceArea(VY_SEQUENCE_AOI& area);
    void WriteSequenceArea(VY_SEQUENCE_AOI& area);
    void WriteSequenceAreas();
    void WriteAreaPosition(const VY_SEQUENCE_AOI& area);
    void PlaceFurtherAreas();
    void SizeFurtherAreas(int32_t columns, int32_t rows);
    void MirrorFurtherAreas(uint32_t turned);
    Pair LastCorner() const;

    void MergeCommand(uint32_t command, const CommandBuffer& buffer);
    uint32_t MergeStep() const { return IsColor() ? 2 : 1; }
    void SetMergeMode(uint32_t mode);
    void BeginMerging(uint32_t mode, const Rect& area);
    void EndMerging(const Rect& area);
    void TellTimes(); // by which time-outs and settings wait
    void SetMergeBand(uint32_t position, uint32_t lines);
    void SwitchStandby(bool on);
    void SendMergeFeature();

    bool LogCommand(uint32_t command, const CommandBuffer& buffer);
    bool LineScanCommand(uint32_t command, const CommandBuffer& buffer);
    void ChangeLogMode(LogMode mode, uint32_t gain);
    void SetLineScan(uint32_t mode);
    void WriteLineScanRow(uint32_t row);

    uint32_t m_lineLength = 0; // in 8 sensor clocks
    uint32_t m_readRows;       // behind the scaler
    uint32_t m_blankRows = 0;
    ExposureCount m_exposure{512, 0};
    uint32_t m_timedPixels = 0; // of the line for which the clock was last set; 0: it has to be set

    uint32_t m_testImage = 0;
    uint32_t m_lineScanRow;

    Pair m_origin;        // the registers' values for the image's first pixel
    Pair m_corner;        // the same for the main window, without the position of a merged band
    Rect m_area;          // in pixels of the image
    Rect m_window;        // in those of the sensor, before mirroring
    uint32_t m_mostLines; // of an image; raised before merging begins, so that the buffers get room
    uint32_t m_mirror = 0;
    uint32_t m_scalerMode = 0;

    std::optional<VY_AOI_GRID> m_grid;
    std::optional<std::array<VY_AOI_AREA, kGridCells>> m_gridAsListed; // by the application

    uint32_t m_sequence = 0; // a bit for each further area that is read
    std::array<VY_SEQUENCE_AOI, kFurtherAreas.size()> m_furtherAreas{};
};

}
