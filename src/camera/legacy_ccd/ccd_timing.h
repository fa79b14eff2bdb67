// The timing core of the AD9895 as it drives an interline CCD: turns a sensor's description, the area, the
// frame rate and the exposure into its registers.
//
// A frame is a row of regions. The sensor-gate pulse in the first ends the exposure; substrate pulses, one a
// line from then on, empty the pixels until the next exposure is to begin.
#pragma once

#include "camera/legacy_ccd/ad9895.h"
#include "camera/legacy_ccd/pattern_table.h"
#include "camera/legacy_ccd/vertical_region.h"

#include <filesystem>
#include <optional>

namespace legacy_ccd {

// Operations that answer an int give a return code, those that answer a double -1 after a failure. Clocks are
// in MHz, exposures in ms.
class CCCDTiming
{
public:
    enum RegionIndex
    {
        Gate,
        AfterGate,
        AboveArea,
        Area,
        BelowArea,
        Extension, // lines that only make the frame longer
    };

    // For sensors whose description has retimesClamp.
    struct ClampRetime
    {
        uint32_t polarity = 1;
        uint32_t pauseMs = 10;
    };

    struct Flash
    {
        uint32_t delay = 0, duration = 0; // us
    };

    CCCDTiming(CDriverBase& device, CAD9895& frontEnd) : m_device(device), m_frontEnd(frontEnd) {}

    // ---- Start
    void ResetTimingState(); // the next BuildTiming takes its description
    // Exposures follow the region change positions. A triggered frame lasts at least the window.
    void UseRegionCounts(uint32_t windowUs);
    int BuildTiming(const CcdTimingDescription& description);
    bool IsProgrammed() const { return m_state.programmed; }
    bool ResetTimingCore();

    // ---- Area, in pixels of the active area, rows after binning or subsampling
    int ApplyAoi(const CcdArea& area); // the former stays after a failure
    CcdArea GetSensorAoiRect() const;
    CcdArea GetCurrentAoi() const; // rows of the sensor
    // An area has to follow these three.
    int SetVerticalBinning(uint32_t mode, ClampRetime retime);
    int SetVerticalSubsampling(uint32_t mode, ClampRetime retime);
    void ShiftColumns(int pixels) { m_state.columnShift = pixels; }
    int GetVerticalFactor() const { return m_state.vertical.factor; }
    int GetHotPixelOffset() const { return m_description.hotPixelOffset; }
    const VerticalRegion& GetRegion(RegionIndex index) const { return m_state.regions[index]; }

    // ---- Frame rate
    int GetReadoutClocks() const;
    int GetReadoutLines() const;
    int GetFrameClocks() const;
    int GetMaxVdLines() const;
    double GetFrameRateForClock(int clock) const;
    TimeRange GetFrameTimeRange(int clock) const;               // s
    double ApplyFrameRate(double fps, int clock, bool noFlush); // noFlush: the next exposure brings it along
    int ApplyPixelClock(int clock);

    // ---- Exposure
    std::optional<TimeRange> GetExposureRange(int clock) const;
    int GetExposureClocks() const; // without the whole frames of a long exposure
    double GetCurrentExposure(int clock) const;
    double ApplyExposure(double ms, int clock);
    int ProgramExposure(uint32_t clocks, uint32_t longExposureFrames); // 0 clocks: the longest
    int SetTriggerMode(uint32_t mode);
    double GetExposureFrameFactor() const; // frames that an image takes

    // ---- Flash, in us
    double GetReadoutDelay() const;
    std::optional<Flash> GetFlashDuration() const;
    std::optional<uint32_t> GetGlobalFlashStart() const;

    // ---- Signal path
    bool IsGainBoostSupported() const { return !m_frontEnd.IsColor(); }
    int SetGainBoost(uint32_t on);
    int SetTestImage(uint32_t image);

    // [ROI] HorizontalOffset of an ini file, even for a color sensor; 0 when there is none.
    int ReadHorizontalOffset(const std::filesystem::path& file, int minimum, int maximum) const;

private:
    class Writer;

    struct VerticalMode
    {
        int factor = 1;
        bool binning = false, subsampling = false;
        ClampRetime retime{};
    };

    // Pixels and rows of the sensor that lie outside the area.
    struct Skips
    {
        int left = 0, right = 0, top = 0, bottom = 0;

        bool operator==(const Skips&) const = default;
    };

    // Substrate pulses come for so many lines. In a line of two fields, they may go on for one half more.
    struct SubPulses
    {
        int lines = 1;
        bool half = false;
        int exposure = 0; // the clocks that they leave
    };

    struct TriggeredFrame
    {
        SubPulses pulses;
        int lines = 0;
    };

    struct Exposure
    {
        uint32_t longFrames = 0;
        bool half = false, triggeredHalf = false;
        ExposureRecord::Frame window;
    };

    struct State
    {
        bool programmed = false;
        uint32_t triggerMode = 0;
        VerticalMode vertical;
        int columnShift = 0;
        int hdExtra = 0; // beyond the description's line length
        Skips skips;
        std::array<VerticalRegion, Extension + 1> regions;
        int vdExtension = 0;
        int readoutLinesTotal = 0;
        int frameLines = 0;      // the same, counting a long line as several
        int fieldLineOffset = 0; // from the gate pulse to the long lines
        int fieldLineStep = 0;   // their number
        Exposure exposure;
    };

    // ccd_timing.cpp
    int SetVerticalMode(const VerticalMode& mode);
    void RecomputeHorizontalTiming();
    void ClearRegions(Writer& put);
    void ProgramPatterns(Writer& put);
    void ProgramIdleClamps(Writer& put);
    int ProgramVtpToggles();
    void ProgramSecondSubPulse(Writer& put);
    std::optional<int> EntryOfGroup(int group) const;
    int LineLength() const { return m_description.lineLength + m_state.hdExtra; }
    int BinnedLineExtra() const; // clocks that each further row of a line takes
    uint16_t GateMask() const;
    int ExtraLines() const;

    // ccd_area.cpp
    int ProgramAoiTiming(const CcdArea& area);
    int TransferUnits() const;
    int ReadoutStart() const;
    void ProgramSequences(Writer& put);
    bool ProgramSubPulse(Writer& put);
    int ProgramGatePulse(Writer& put, bool subWrapped);
    void ProgramGateTransfer(Writer& put);
    void ProgramClamps(Writer& put);
    void LayOutRegions(int lateGate);
    void ProgramRegions(Writer& put);
    int VdRise(int lateGate) const;
    void ProgramFrameLength(Writer& put);
    void CountRegions();

    // ccd_exposure.cpp
    int CountOf(int region) const;
    int ClocksToGate() const;
    int LongestExposureClocks() const;
    SubPulses PlaceSubPulses(int from, int target) const;
    TriggeredFrame PlaceTriggeredFrame(int exposure) const;
    TriggeredFrame FindShutterRegion(int target) const;
    ExposureRecord MakeRecord(const SubPulses& pulses, const TriggeredFrame& triggered,
                              uint32_t longFrames) const;

    CDriverBase& m_device;
    CAD9895& m_frontEnd;
    CcdTimingDescription m_description;
    PatternTable m_patterns;
    int m_pixelClock = -1; // that the timing was last computed for
    bool m_regionCounts = false;
    uint32_t m_windowUs = 0;
    State m_state;
};

// Sets and sends registers. Once a message is lost, only the image follows.
class CCCDTiming::Writer
{
public:
    explicit Writer(CAD9895& frontEnd) : m_frontEnd(frontEnd) {}

    // False: the chip has no such register.
    bool operator()(TgRegister reg, int value)
    {
        if (!m_frontEnd.Set(reg, static_cast<uint32_t>(value)))
            return false;
        m_arrived = m_arrived && m_frontEnd.Write(reg);
        return true;
    }

    bool operator()(const RegisterFamily& family, int number, int value)
    {
        return (*this)(family[number], value);
    }

    bool Arrived() const { return m_arrived; }

private:
    CAD9895& m_frontEnd;
    bool m_arrived = true;
};

inline constexpr int kNever = 4095; // a position that no line and no frame reaches

// Test images, as the C interface numbers them.
inline constexpr uint32_t kWhiteImage = 1, kBlackImage = 2;

}
