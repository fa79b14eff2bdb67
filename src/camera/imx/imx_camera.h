// What cameras with a Sony IMX sensor have in common. Settings are kept here; steps that build on one another
// (changes.cpp) turn them into registers.
#pragma once

#include "base/board_types.h"
#include "base/command_buffer.h"
#include "base/errors.h"
#include "camera/camera.h"
#include "camera/data_interface.h"
#include "camera/gain_curve.h"
#include "camera/imx/models.h"
#include "camera/imx/wiring.h"
#include "camera/line_scan.h"
#include "camera/register_cache.h"
#include "camera/window_grid.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace camera::imx {

enum class Change // and so which steps have to run
{
    All,
    Gain,
    BlackLevel,
    LineScan,
    Readout, // binning or mirror
    SeveralAreas,
    TestImage,
    ColorMode,
    TriggerMode,
    Area,
    BitMode,
    PixelClock,
    FrameRate,
    Exposure,
    ExposureWhileTriggered,
    ExposureWhileLong,
    GainScale, // boost or source gain
    WideClocks,
    LongExposure,
};

enum TestImage : uint32_t // numbers of the C interface
{
    Off = 0,
    White = 1,
    Black = 2,
    Wedge = 4,
    ColorBars = 0x2000,
    Grey = 0x20000,
    GreyPair = 0x80000,
    Row = 0x100000,
    Column = 0x200000,
    GreyPattern = 0x80000000,
};

// Failures inside the family are thrown; the operations of CCamera turn them into their answer.
class CCameraSonyImx : public CCamera
{
public:
    int InitSensor(uint32_t keep) override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int BeginStandby() override;
    int EndStandby() override;
    int GetSupportedCaptureModes(uint32_t* modes) override { return Give(modes, 6); }
    int SetTriggerMode(uint32_t triggered) override;
    int DeviceFeature(uint32_t command, void* buffer, uint32_t size) override;
    int WriteFpgaRegister(uint32_t address, uint32_t value) override;
    int ReadFpgaRegister(uint32_t address, uint32_t* value) override;
    int ColorConverter(uint32_t colorMode, uint32_t* converters) override;

    // ---- Area, binning, subsampling, mirror (area.cpp)
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override;
    int GetAoiPosXMax(uint32_t* value) override;
    int GetAoiPosYMax(uint32_t* value) override;
    int GetAoiWidthMin(uint32_t* value) override;
    int GetAoiHeightMin(uint32_t* value) override;
    int GetAoiWidthMax(uint32_t* value) override;
    int GetAoiHeightMax(uint32_t* value) override;
    int GetAoiPosXInc(uint32_t* value) override
    {
        return Give(value, m_set.subsamplingH ? 4 : m_wiring.stepX);
    }
    int GetAoiPosYInc(uint32_t* value) override { return Give(value, 2); }
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, m_set.subsamplingH ? 4 : 8); }
    int GetSensorAoiAbsolute(Rect* area) override;
    int GetSensorArraySize(uint32_t* width, uint32_t* height) override;
    int IsAoiMergeSupported() override { return 1; }
    int SetBinning(uint32_t mode) override;
    int GetBinning(uint32_t* mode) override { return Give(mode, m_set.binningH | m_set.binningV); }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override
    {
        return Give(mode, m_set.subsamplingH | m_set.subsamplingV);
    }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, m_color ? 1 : 2); }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, CanMirrorNow() ? m_set.mirror : 0); }
    bool IsMirrorX() override { return m_wiring.mirror != 0; }

    // ---- Several areas (several_areas.cpp)
    int GetMultiAoiCount(uint32_t* count) override;
    int GetMultiAoiSupport(VY_AOI_LIST* list) override;
    int GetDefaultMultiAoi(VY_AOI_LIST* list) override;
    int CheckMultiAoi(VY_AOI_LIST* list, uint32_t* valid, uint32_t* width, uint32_t* height) override;
    int ApplyMultiAoi(VY_AOI_LIST* list) override;
    int ResetMultiAoi() override;
    int IsMultiAoiOn(uint32_t* several) override { return Give(several, m_set.severalAreas); }
    int GetMultiAoiSizeMin(uint32_t* pair) override; // the smallest of them

    // ---- Pixel clock (pixel_clock.cpp)
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override;
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;
    int HasDiscretePixelClocks() override { return 1; }
    int GetDeviceClockFrequency(uint32_t* clock) override { return Give(clock, m_set.pixelClock); }
    int FollowColorMode(uint32_t colorMode, uint32_t converter) override;

    // ---- Frame rate and exposure (exposure.cpp)
    int GetDefaultFrameRate(double* fps) override;
    int GetFrameRate(const Now&, double* fps) override { return Give(fps, m_set.frameRate); }
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetExposure(const Now&, double* ms) override { return Give(ms, m_set.exposure); }
    int SetExposure(double ms, const Now& now, double* reached) override;
    int GetLongExposureSupport(uint32_t* longSupport) override
    {
        return Give(longSupport, !m_set.merge.IsOn());
    }
    int GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int SetLongExposure(uint32_t on) override;
    int GetLongExposure(uint32_t* on) override { return Give(on, m_set.longExposure); }
    int SetLongExposureRate(double fps) override;
    int GetLongExposureRate(double* fps) override { return Give(fps, m_set.longExposureRate); }

    // ---- Gain, color, black level, test images (image_settings.cpp)
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int SetGainBoost(uint32_t on) override;
    int GetGainBoost(uint32_t* on) override { return Give(on, m_set.gainBoost); }
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, 1); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override { return Give(bits, kBlackLevelCanChange); }
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

protected:
    CCameraSonyImx(uint16_t sensorId, CDriverBase& device, const Wiring& wiring, const CCamera* previous);

    static constexpr uint32_t kMostAreas = 64;

    struct RatePlace // of the frame rate in its range
    {
        double position = 1;    // 0 to 1
        bool triggered = false; // some have another range then
    };

    struct UsualTiming
    {
        double frameRate;
        RatePlace ratePlace;
        double exposure;
    };

    struct Area // sensor pixels
    {
        uint32_t x = 0, y = 0, width = 0, height = 0;
    };

    // Values that reach the sensor together, between two frames.
    struct FrameRegisters
    {
        uint32_t analogGain = 0, digitalGain = 0; // in the sensor's steps
        uint32_t blackLevel = 0;
        uint32_t shutterLine = 0; // where the exposure starts
        uint32_t frameLines = 0;
        uint32_t periodLines = 0; // rolling shutters: from trigger to trigger
        uint32_t timerStart = 0;  // kStartWord of the camera's timer
        bool triggered = false;

        bool operator==(const FrameRegisters&) const = default;
    };

    enum class Pattern // of the sensor's generator
    {
        None,
        Sequence, // of two values
        Wedge,
        TwoValues,
        Column,
        Row,
        Bars1,
        Bars2,
    };

    struct TestPattern
    {
        Pattern pattern = Pattern::None;
        uint32_t value1 = 0, value2 = 0;
        uint32_t column = 0, row = 0;
        bool on = true;
        uint32_t bitMode = 0; // for which the values were made

        bool IsLine() const { return pattern == Pattern::Column || pattern == Pattern::Row; }
    };

    // What is put back after the sensor was without power, and after a change that failed.
    struct Settings
    {
        Area aoi;
        uint32_t maxHeight = 0;                      // more than the sensor's while lines are merged
        uint32_t subsamplingH = 0, subsamplingV = 0; // mode bits of the C interface, as the next two
        uint32_t binningH = 0, binningV = 0;
        uint32_t mirror = 0; // bits of the C interface
        LineScan merge;
        bool severalAreas = false;
        std::array<VY_AOI_AREA, kMostAreas> areas{};

        uint32_t pixelClock = 0; // MHz
        uint32_t bitMode = kTenBits;
        uint32_t wantedBitMode = kTenBits; // the one whose clocks are offered
        bool wideClocks = false;
        double frameRate = 30;
        RatePlace ratePlace;
        double exposure = 0; // milliseconds
        bool longExposure = false;
        double longExposureRate = 0; // the highest while it is on, 0: no limit
        bool triggered = false;
        bool levelTrigger = false;

        GainFactors gains;
        bool gainBoost = false;
        double sourceGain = 1;                 // a further factor of the analog gain
        double usualSourceGain = 1;            // the one that comes back after a long exposure
        std::optional<UsualTiming> beforeLong; // comes back, too
        uint32_t blackLevel = 0;               // 0 to 255
        bool blackReference = false;
        uint32_t testImage = TestImage::Off;
        TestPattern testPattern;
    };

    enum Debug : uint32_t // switches for service, in the pseudo register 1
    {
        FullBlackLevel = 1,
        FrameLengthToSensor = 2,
        AnyFrameRate = 4,
        AnyExposure = 8,
        LineLengthToSensor = 16,
        StepStandby = 64,   // through standby with each change
        PulseStandby = 128, // once, and clears itself
    };
    static constexpr uint32_t kDebugRegister = 1;

    // Bits of the capture configuration's extra word.
    static constexpr uint32_t kBlackReferenceBit = 2;
    static constexpr uint32_t kLevelTriggerBit = 4;
    static constexpr uint32_t kMirroredColumnsBit = 8;

    // ---- What each design does in its own way
    virtual void ProgramStart(bool keep); // between power-up and the first list of steps
    virtual void StopDataInterface();
    virtual void WakeUp(); // from standby
    virtual void RunUpdateList(Change change) = 0;
    virtual void SendFrameRegisters() = 0;
    // byInput: a trigger other than the software's starts the frames.
    virtual void AfterFrameRegisters(bool /*live*/, bool /*byInput*/) {}
    virtual uint32_t GetTimerStart(bool byInput) const = 0; // kStartWord
    virtual void ApplyPixelClockRegisters(const TimingEntry& entry) = 0;
    virtual uint32_t GetFrameBlankingLines() const = 0; // what a frame needs beyond the lines read out
    virtual void SetSensorAoiWindow(const Area& window, uint32_t index, bool enable) = 0;
    virtual void SetAoiWindow(const Area& window) = 0;
    virtual void SetReadoutMirror();
    virtual void ApplyBinning(uint32_t /*mode*/) {}
    virtual void SetExposureLines(uint32_t lines) = 0;
    virtual void SetFrameRateInternal(double fps) = 0;
    virtual void ApplyGainFactors(const GainFactors& gains) = 0;
    virtual void SetTriggerModeRegister(bool on) = 0;
    virtual void SetSensorTestPattern(const TestPattern& pattern) = 0;
    virtual uint32_t GetFeatureMask() const = 0;

    struct SourceGains // percent above 1
    {
        uint32_t highest = 50, standard = 0;
        double margin = 0; // added to the factor that is set
    };
    virtual SourceGains GetSourceGains() const { return {}; }

    // ---- Steps of a change, in the order in which they build on one another (changes.cpp)
    void UpdateSubsampling() { Check(SetSubsampling(m_set.subsamplingH | m_set.subsamplingV)); }
    void UpdateBinning() { ApplyBinning(m_set.binningV | m_set.binningH); }
    void UpdateCaptureFlags();
    void UpdateTestPattern();
    void UpdateBitModeRegisters() { WriteBitModeRegisters(m_set.bitMode); }
    void UpdateMirror() { SetReadoutMirror(); }
    void UpdateAoiWindows();
    void UpdateTriggerMode() { SetTriggerModeRegister(m_set.merge.IsTriggered(m_set.triggered)); }
    void UpdateLineScanConfig();
    void UpdateBlackLevel();
    void UpdatePixelClockList();
    void UpdatePixelClockChoice();
    void UpdatePixelClockRegisters();
    void UpdateFrameRate();
    void UpdateExposure();
    void UpdateTiming(); // the frame rate and all that follows
    void UpdateGains() { ApplyGainFactors(m_set.gains); }
    void FlushShadowRegisters();

    // The answer of a change. One that fails leaves the settings as they were, and the sensor running.
    int Apply(auto change)
    {
        const Settings settings = m_set;
        const FrameRegisters pending = m_pending;
        const bool asleep = m_inStandby;
        const uint32_t standbys = m_standbyCount;
        const int result = Guarded(change);
        if (result == kSuccess)
            return result;
        m_set = settings;
        m_pending = pending;
        if (m_standbyCount != standbys && !asleep)
            RecoverFromStandby();
        return result;
    }

    // ---- Standby and power (standby.cpp). Live images pause meanwhile.
    void EnterStandby();
    void LeaveStandby();
    void WhileInStandby(auto work)
    {
        if (m_inStandby)
            return work();
        EnterStandby();
        work();
        LeaveStandby();
    }
    void RecoverFromStandby();
    void ProgramSettings();
    void ResumeLive();
    void CheckInStandby() const { Check(m_inStandby ? kSuccess : kFailure); }
    void StartDataInterface();
    void PowerCycle();
    void StartSensor(bool keep);
    void AwaitTriggerSwitch() const;
    bool IsOnSlowBoard() const;

    // ---- Registers
    void Write(uint32_t address, uint32_t value) { Check(m_registers.Write(address, value)); }
    void WriteDirect(uint32_t address, uint32_t value) { Check(m_registers.Write(address, value, true)); }
    void WriteWord(uint32_t address, uint32_t value); // 16 bits, low byte first
    void WriteWord(uint32_t address, uint32_t value,
                   uint32_t highMask); // keeps the other bits of the high byte
    void WriteDirect(uint32_t address, uint32_t value, uint32_t bytes); // a command for each byte
    void WriteAtOnce(uint32_t address, uint32_t value, uint32_t bytes); // one command for all
    void WriteTimer(TimerWord word, uint32_t value) { Check(m_requestManager->Write24(word, value)); }
    void WriteMasked(uint32_t address, uint32_t value, uint32_t mask)
    {
        Check(m_registers.WriteMasked(address, value, mask));
    }
    void SetBits(uint32_t address, uint32_t mask, bool set)
    {
        Check(m_registers.SetBits(address, mask, set));
    }
    void WriteStartRegisters();
    void WriteShadowRegisters();
    void WriteBitModeRegisters(uint32_t bitMode);
    void ChangeFpga(uint16_t address, uint32_t clear, uint32_t set);

    // ---- Area and line scan
    static uint32_t ModeFactor(uint32_t mode);
    uint32_t Ask(int (CCamera::*query)(uint32_t*)); // throws what the query answers
    void SetArea(const Rect& wanted);
    void SetArea(const Area& area);
    Area InWholeSteps(Area window); // as wide as the sensor can read it, where it has the columns
    void ClearFpgaCrop();
    void ClearFpgaCropIfAny(); // asks first whether the board can crop
    void SetFpgaCrop(uint32_t x, uint32_t width, uint32_t y, uint32_t height);
    uint32_t ReadingsPerImage() const { return m_set.merge.ReadingsPerImage(m_set.aoi.height); }
    void DeviceFeatureLineScan(uint32_t command, const CommandBuffer& buffer);
    BandRules GetBandRules();
    void SetMergeMode(uint32_t mode);
    void EndMerging();
    void EndMergingOnBoard();
    void ProgramMergeWindows();
    bool CanMirrorNow() const { return !m_set.merge.IsOn() && !m_set.severalAreas; }
    bool IsOnCompactBoard() const { return m_model.onCompactBoards && m_link.board.isCompact; }
    GridLimits GetGridLimits();
    void ProgramSeveralAreas();

    // ---- Pixel clock and bit mode
    const TimingMap& GetTimingMap() const;
    const TimingEntry& GetTiming(uint32_t clock) const;     // throws for a clock that the map lacks
    uint32_t ForThisBoard(const BoardClocks& clocks) const; // 0: no board of this family
    uint32_t GetMaxPixelClock() const;
    bool IsPossible(const TimingEntry& entry) const;
    bool IsOffered(const TimingEntry& entry) const;
    uint32_t GetNearestClock() const;
    void SetPixelClock(uint32_t clock);
    void ApplyTimingEntry(const TimingEntry& entry);
    void WritePixelClockRegisterWord(uint32_t lineLength);
    void SelectTimingMap(uint32_t bitMode);
    void SetBitModeChecked(uint32_t bitMode);
    void SwitchBitMode(uint32_t bitMode);

    // ---- Frame rate, exposure and the rest
    double GetLineTimeUs() const { return m_lineLength / 74.0; }
    double GetLineTimeMs() const { return GetLineTimeUs() / 1000; }
    uint32_t ExposureLines(double ms) const; // the nearest number
    double ExposureOfLines(uint32_t lines) const { return lines * GetLineTimeMs() + m_wiring.exposureOffset; }
    uint32_t WholeLinesIn(double ms) const;
    uint32_t GetReadoutLines() const { return GetFrameBlankingLines() + m_set.aoi.height; }
    uint32_t GetReadingLines() const { return GetFrameBlankingLines() + m_set.merge.lines; } // in line scan
    uint32_t GetPeriodLines(double fps) const;
    void StoreFrameRate(uint32_t periodLines);
    double CapLongFrame(double microseconds) const;
    int GiveFrameTimes(double shortestUs, double longestUs, double* minimum, double* maximum,
                       double* increment) const;
    VY_RANGE_D GetFrameTimes();               // seconds
    VY_RANGE_D GetFrameTimes(bool triggered); // as they would be
    double FitFrameRate(double fps);
    double FitExposure(double ms);
    void SetFrameLength(uint32_t lines);
    bool SwitchLongExposure(bool on);
    void SetBlackLevelRegister(uint32_t offset);
    TestPattern MakeTestPattern(uint32_t image, uint32_t value) const;
    void ShowTestPattern(const TestPattern& pattern);
    static uint32_t GetPatternCode(Pattern pattern); // as most designs have it
    static double TenthsOfDecibel(double factor);
    void DeviceFeatureSourceGain(uint32_t command, const CommandBuffer& buffer);
    void SetTriggerFlag(bool on);
    bool IsTriggeredByInput() const;

    static constexpr uint32_t kLongestFrame = 0xFFFFF;           // lines
    static constexpr double kShortestFrame = 307.69230769230774; // microseconds
    static constexpr uint32_t kFirstTriggeredLine = 13;          // of an exposure
    static constexpr uint16_t kDataLinkRegister = 0x1A1;         // of the FPGA
    static constexpr uint8_t kBoardLevelCamera = board::kUsb3KB; // a board type

    const Model& m_model;
    const Wiring& m_wiring;
    const bool m_color;
    CDrvQueueMgr& m_link;
    data_interface::CLvdsInterface m_lvds;
    RegisterIO::CRegisterCache m_registers;
    const TimingMaps m_timingMaps;

    Settings m_set;
    FrameRegisters m_pending, m_written;
    uint32_t m_debug = 0; // bits of Debug
    bool m_inStandby = true;
    uint32_t m_standbyCount = 0;
    bool m_livePaused = false;
    uint32_t m_colorMode = 0, m_converter = 0; // as last told by the device

    std::vector<uint32_t> m_clocks; // those offered now, rising
    uint32_t m_channels = 1;        // of the current clock
    uint32_t m_lineLength = 1000;   // periods of 74 MHz
    uint32_t m_lastBitMode = 0;     // at the last change of the clock

    bool m_keepFrameRate = false; // when its range moves

private:
    void FillImageFormatList();
};

// Null: no model of this family. The new object keeps some settings of the previous one.
std::unique_ptr<CCamera> MakeCamera(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

}
