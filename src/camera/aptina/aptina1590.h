// The 18-megapixel camera. Its sensor is linked either by LVDS, with a board that crops the lines, multiplies
// the colors and lets all rows begin together, or by MIPI to a small board that does nothing of this.
#pragma once

#include "camera/aptina/clocks.h"
#include "camera/aptina/registers.h"
#include "camera/camera.h"
#include "camera/data_interface.h"
#include "camera/register_cache.h"
#include "oslib/stopwatch.h"

#include <initializer_list>
#include <span>

namespace camera::aptina {

// The public operations answer a return code; the others throw it.
class CCameraAptina1590 : public CCamera
{
public:
    CCameraAptina1590(uint16_t sensorId, CDriverBase& device, const CCamera* previous);

    // ---- aptina1590.cpp
    int ReadSensorRegisterWord(uint16_t* chip) override;
    int GetSensorInfo(SensorInfoRecord* info) override;
    int DeviceFeature(uint32_t command, void* data, uint32_t size) override;
    int WriteFpgaRegister(uint32_t address, uint32_t value) override;
    int ReadFpgaRegister(uint32_t address, uint32_t* value) override;

    // ---- power.cpp
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    void OnBoardClose() override;
    int GetSupportedCaptureModes(uint32_t* modes) override { return Give(modes, 7); }

    // ---- area.cpp
    int SetAoi(const Rect& window, bool moveOnly) override;
    int GetAoi(Rect* area) override { return Give(area, {0, 0, kColumns - 1, kRows - 1}); }
    int GetAoiPosXMax(uint32_t* value) override;
    int GetAoiPosYMax(uint32_t* value) override;
    // The least sizes count pixels of the image, whatever the reduction. ChangeReduction widens a
    // window that would shrink below them: 640 columns reduced by 4 become 320, not 160.
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, 320); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, 240); }
    int GetAoiWidthMax(uint32_t* value) override;
    int GetAoiHeightMax(uint32_t* value) override;
    int GetAoiPosXInc(uint32_t* value) override { return Give(value, kColumnStep); }
    int GetAoiPosYInc(uint32_t* value) override { return Give(value, kRowStep); }
    // GetAoiWidthMax rounds down to this step, so for the same left edge the two links can answer
    // different widths.
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, m_onMipi ? 4 : 8); }
    int GetAoiHeightInc(uint32_t* value) override { return Give(value, kRowStep); }
    // This getter also changes state. Once m_linePadding isn't 0, ProgramBoard compares it with
    // the new padding on MIPI, and has the memory laid out again when they differ.
    int GetLinePadding(uint32_t* word) override { return Give(word, m_linePadding = LinePadding()); }
    int SetBinning(uint32_t mode) override;
    int GetBinning(uint32_t* mode) override { return Give(mode, m_set.binning); }
    int GetSupportedBinning(uint32_t* modes) override;
    int GetBinningFactor(uint32_t* kind) override { return Give(kind, kKeepsColors); }
    int SetSubsampling(uint32_t mode) override;
    int GetSubsampling(uint32_t* mode) override { return Give(mode, m_set.subsampling); }
    int GetSupportedSubsampling(uint32_t* modes) override { return Give(modes, kUpToQuarter); }
    int GetSubsamplingFactor(uint32_t* kind) override { return Give(kind, kKeepsColors); }
    int SetMirror(uint32_t mode) override;
    int GetMirror(uint32_t* mode) override { return Give(mode, m_set.mirror); }
    bool IsMirrorX() override { return true; }

    // ---- pixel_clock.cpp
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    bool ForgetsAreaWithClock() const override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    // The usual 144 MHz isn't in every list: with 8 bits on MIPI the clocks go 100, 120, 140, 160.
    // So the default is looked up for the current choice instead of being given as it stands.
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, ClockNear(kUsualClock).mhz); }
    int GetPixelClockStep(uint32_t* free) override { return Give(free, 0); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;
    int HasDiscretePixelClocks() override { return true; }
    int GetDeviceClockFrequency(uint32_t* clock) override { return Give(clock, m_set.clock.mhz); }
    int GetPixelTypes(uint64_t* pixelTypes) override;
    int SetPixelFormat(uint64_t pixelType) override;
    int ColorConverter(uint32_t colorMode, uint32_t* converters) override;
    int FollowColorMode(uint32_t colorMode, uint32_t converter) override;

    // ---- exposure.cpp
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&) override;
    // Taken from a fresh Settings, so that the default and the state the camera begins with can't
    // drift apart.
    int GetDefaultFrameRate(double* fps) override { return Give(fps, Settings{}.frameRate); }
    // Counted back from whole lines of the frame, so it tells the rate that is reached, not the
    // one asked for.
    int GetFrameRate(const Now&, double* fps) override { return Give(fps, FrameRate()); }
    int SetFrameRate(double fps, const Now&, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&) override;
    int GetDefaultExposure(double* ms) override { return Give(ms, Settings{}.exposure); }
    int GetExposure(const Now&, double* ms) override { return Give(ms, Exposure()); }
    int SetExposure(double ms, const Now&, double* reached) override;
    int GetLongExposureSupport(uint32_t* longSupport) override
    {
        return Give(longSupport, m_hasLongExposure);
    }
    int GetExposureRange(double* minimum, double* maximum, double* increment, const Now&) override;
    int SetLongExposure(uint32_t on) override;
    int GetLongExposure(uint32_t* on) override { return Give(on, m_set.longExposure); }

    // ---- trigger.cpp
    int SetTriggerMode(uint32_t triggered) override;
    int SetGlobalShutter(uint32_t on) override;
    bool CanDelayTrigger() const override { return !m_set.startsTogether; }
    int GetGlobalShutterState(uint32_t* on) override { return Give(on, m_set.startsTogether); }
    int GetGlobalShutterSupport(uint32_t* support) override { return Give(support, m_canStartTogether); }
    int SetIoMode(uint32_t bits) override;
    int SetTimer(uint32_t delay, uint32_t duration, uint32_t offset) override;
    int GetTimerDurationRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetTimerDelayRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetFlashOffset(uint32_t* offset, const Now&) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now&) override;

    // ---- image_settings.cpp
    int AutoOffsetAdjust() override { return kInvalidParameter; }
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t) override { return kNotSupported; }
    int GetGainBoost(uint32_t* on) override { return Give(on, 0, kNotSupported); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t) override;
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override;
    int GetBlackLevelCaps(uint32_t* bits) override { return Give(bits, kBlackLevelCanChange); }
    int StopsForBlackLevel() override { return true; }
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;
    int IsHotPixelSupported(uint32_t* support) override { return Give(support, 1); }
    int GetHotPixelState(uint32_t* on) override { return Give(on, m_set.defectCorrection); }
    int SetHotPixelMode(uint32_t on) override;

private:
    // The whole image without the dark columns and rows, which GetReadout adds. 4912 by 3684 make
    // 18,095,808 pixels.
    static constexpr uint32_t kColumns = 4912, kRows = 3684;
    // Both are even, so a window moved by whole steps keeps beginning on the same color of the
    // Bayer pattern.
    static constexpr uint32_t kColumnStep = 8, kRowStep = 2;
    // Masks of mode bits. A mode is accepted if it has no bit outside the mask, so reducing only
    // the columns or only the rows is allowed too.
    static constexpr uint32_t kHalf = VY_BINNING_X2 | VY_BINNING_Y2;
    static constexpr uint32_t kUpToQuarter = kHalf | VY_BINNING_X4 | VY_BINNING_Y4;
    static constexpr uint32_t kKeepsColors = 1;
    static constexpr uint32_t kUsualClock = 144;
    static constexpr uint8_t kBusAddress = 0x37, kOtherBusAddress = 0x36;

    // As the C interface counts them, 0 to 100.
    struct Gains
    {
        uint32_t master, red, green, blue;
    };

    // All that a failed change takes back.
    struct Settings
    {
        // Begins at 0 MHz. LineMs divides by this clock, so one must be set before anything is
        // counted in lines or milliseconds.
        PixelClock clock{};
        ClockChoice choice;
        bool onlyTenBits = true;    // images of 12 bits are made of 10
        // LineLength adds them as pixel clocks while FactorX is 1. LongFrameLines adds the same
        // number again, there as lines, for a triggered image whose rows begin together.
        uint32_t extraPeriods = 40; // of each line that isn't binned

        // Both corners belong to the window, so the last column is 4911 and not 4912. The
        // coordinates are those after binning or subsampling; GetReadout multiplies them to get
        // back to the array.
        Rect window{0, 0, kColumns - 1, kRows - 1}; // in pixels of the image
        // The factors of the first two are multiplied with each other, but ProgramReadMode joins
        // their bits into one mode. That works only as long as one of them is 0.
        uint32_t binning = 0, subsampling = 0, mirror = 0;

        // In frames per second and milliseconds. ProgramTiming limits the exposure to its range
        // and, outside a long exposure, replaces the frame rate by the one that whole lines reach.
        double frameRate = 5, exposure = 50;
        // SetLongExposure refuses to work while startsTogether is set.
        bool longExposure = false, triggered = false, startsTogether = false;
        uint32_t ioMode = 0, flashDuration = 0; // of the flash at the sensor

        Gains gains{};
        bool boardMultipliesColors = false;
        uint32_t defectCorrection = 1;
    };

    // Kept apart from Settings, as they aren't chosen: ReadLimits fetches them again after the
    // size of the window or the reduction has changed. Line lengths and the shortest frame are
    // wrong with outdated ones.
    struct Limits // that the sensor tells
    {
        uint32_t line = 0, lineBlanking = 0; // pixel clocks
        uint32_t frameBlanking = 0;          // lines
    };

    struct RegisterValue
    {
        uint16_t address;
        uint32_t value;
    };

    // A change that fails leaves the camera as it was, as far as that still answers.
    int Apply(auto change)
    {
        // Refused before m_set is touched, so in standby no setting changes, not even for later.
        if (m_power != Power::On)
            return kStandby;
        // A recovery that is still due comes first. It works with the old settings, and the change
        // then begins from a known state.
        if (m_needsRecovery)
            Recover();
        // The whole struct is copied, so a change may alter several fields before it fails. What
        // must be undone belongs in Settings; other members aren't put back here.
        const Settings before = m_set;
        const bool wasStreaming = m_streaming;
        const int result = Guarded(change);
        if (result != kSuccess) {
            m_set = before;
            // A change must refuse before it writes to the sensor: after these two codes only
            // m_set is put back, and nothing is programmed again unless the readout has stopped or
            // started meanwhile. After other codes the registers may be half written, so the
            // camera is recovered.
            const bool wasRefused = result == kInvalidParameter || result == kNotSupported;
            if (!wasRefused || m_streaming != wasStreaming)
                Recover();
        }
        return result;
    }

    // ---- aptina1590.cpp
    void ConnectTo(uint8_t busAddress);
    uint32_t Read(uint16_t address, bool direct = false);
    void Write(uint16_t address, uint32_t value) { Check(m_registers->Write(address, value)); }
    void WriteField(uint16_t address, uint32_t mask, uint32_t value)
    {
        // Mind the order: this method takes the mask before the value, WriteMasked the value
        // before the mask.
        Check(m_registers->WriteMasked(address, value, mask));
    }
    // Sets or clears all bits of the mask together and leaves the others of the register alone.
    void SetBits(uint16_t address, uint32_t mask, bool set) { WriteField(address, mask, set ? mask : 0); }
    void WriteAtOnce(std::span<const RegisterValue> values); // they take effect with the same frame
    // A list in braces doesn't turn into a span by itself, hence this overload. The list lives
    // until the call ends, so the span must not be kept.
    void WriteAtOnce(std::initializer_list<RegisterValue> values)
    {
        WriteAtOnce(std::span(values.begin(), values.size()));
    }
    void SetBitDepth(uint32_t depth);
    uint32_t ReadTemperature();
    void RunServiceCommand(uint32_t address, uint32_t value);

    // ---- power.cpp
    data_interface::iDataInterface& Link();
    void Start(); // from any state; with all settings
    void Recover();
    void SwitchOff();
    void SwitchOn();
    void RestartSensor(uint32_t restMs);
    void AwaitSensor();
    void StartReadout();
    void StopReadout();
    void RestartFrames();
    void WhileStopped(auto work)
    {
        // If the work throws, StartReadout isn't reached. Apply notices by m_streaming that the
        // readout has changed, and then recovers even after a mere refusal.
        StopReadout();
        work();
        StartReadout();
    }

    // ---- area.cpp
    uint32_t FactorX() const;
    uint32_t FactorY() const;
    // Whole pixels only: by 4 the width is 1228 and the height 921. The getters of the limits
    // round the odd height down further.
    uint32_t MaxWidth() const { return kColumns / FactorX(); }
    uint32_t MaxHeight() const { return kRows / FactorY(); }
    // Also true when only the rows are reduced. Then FactorX is still 1, so the two tests can't
    // stand in for each other.
    bool IsReduced() const { return m_set.binning || m_set.subsampling; }
    bool IsMirrored() const { return m_set.mirror & VY_MIRROR_LEFT_RIGHT; }
    struct Readout
    {
        Rect pixels; // of the sensor's whole array, with margins
        // Pixels that the sensor sends for each line. This is more than the image is wide, since
        // the margins are included.
        uint32_t width;
    };
    Readout GetReadout() const;
    uint32_t LinePadding() const;
    void ChangeReduction(uint32_t binning, uint32_t subsampling);
    void ProgramArea();
    void ProgramReadMode();
    void ProgramWindow();
    void ProgramBoard(bool mirrored);

    // ---- pixel_clock.cpp
    std::vector<PixelClock> Clocks() const { return OfferedClocks(m_set.choice); }
    PixelClock ClockNear(uint32_t mhz) const;
    void SetClock(const PixelClock& clock, bool always);
    void ChangeBits(uint32_t bits);
    void ProgramClock(const PixelClock& before);
    void ProgramForBitDepth();
    void ConfigureLink();
    data_interface::CMipiInterfaceConfigAptina MipiConfiguration() const;

    // ---- exposure.cpp
    uint32_t LineLength() const;
    // MHz times 1000 are clocks in a millisecond: a line of 4800 clocks at 144 MHz lasts 4800 /
    // 144000 = 0.0333 ms.
    double LineMs() const { return LineLength() / (m_set.clock.mhz * 1000.0); }
    uint32_t ShortestFrame() const; // lines, as the next two
    uint32_t FrameLines(double fps) const;
    uint32_t LongFrameLines() const;
    uint32_t LongLineLength() const;
    double FrameRate() const;
    // Mind the units: these are seconds, while LineMs and the exposures are milliseconds.
    VY_RANGE_D FrameTimes() const; // s
    VY_RANGE_D Exposures() const;  // ms, as the next
    VY_RANGE_D LongExposures() const;
    uint32_t ExposureLines() const;
    double Exposure() const;
    void ReadLimits(); // they follow clock and readout
    void ProgramTiming();
    void UpdateTimeout();

    // ---- trigger.cpp
    void FollowTrigger();
    void ProgramTrigger();
    void ProgramFlash();

    // ---- image_settings.cpp
    void ProgramGains();
    void ProgramDefectCorrection();

    // Settled by the constructor for the life of the camera. The second also decides whether
    // ProgramTiming writes the exposure in clocks besides the one in lines.
    const bool m_onMipi, m_canStartTogether, m_hasLongExposure;
    // Borrowed, not owned: it must outlive the camera.
    CDrvQueueMgr& m_link;
    data_interface::CLvdsInterface m_lvds;
    data_interface::CMipiInterface m_mipi;
    uint8_t m_busAddress = 0;
    // Write and WriteField use it without a test, so it must be filled before the first access to
    // a register.
    std::unique_ptr<RegisterIO::CRegisterCache> m_registers;

    Settings m_set;
    Limits m_limits;
    oslib::Stopwatch m_sinceStart; // of the readout
    uint32_t m_linePadding = 0;    // as the driver knows it; 0 before it has buffers
    // Apply lets changes through only in the state On.
    enum class Power
    {
        Off, // never started
        Standby,
        On,
    } m_power = Power::Off;
    bool m_streaming = false;
    // Makes the next change begin with a recovery.
    bool m_needsRecovery = false;
};

}
