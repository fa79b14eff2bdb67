// MT9P001: 2560 x 1920 pixels, a rolling shutter that can also begin in all rows at once, and its own
// skipping and binning.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/classic_sensor.h"

#include <array>
#include <vector>

// The methods share two kinds of state, both of use only after InitSensor. m_kept mirrors
// registers of the sensor, so that single bits can be changed and timing computed without reading
// them each time. m_factorX and m_factorY turn the pixels of an area into the sensor's own columns
// and rows, and the one for columns also decides the range of the pixel clock.
class MT9P001 : public ClassicSensor
{
public:
    MT9P001(uint16_t sensorId, CDriverBase& device);

    // ---- mt9p001.cpp
    int InitSensor(uint32_t keep) override;
    int BeginStandby() override;
    int EndStandby() override;
    // bits may be BeginFrame, Pause or both; the one that isn't given is cleared.
    int WriteRestart(uint32_t bits) override;
    int ReadSensorRegisterWord(uint16_t* chip) override;
    int GetExtendedRegister(uint32_t index, uint16_t* value) override;
    int SetExtendedRegister(uint32_t index, uint16_t value) override;

    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override;
    // True if any clock in the range can be set, false if only those of GetPixelClockList.
    int GetPixelClockStep(uint32_t* free) override { return Give(free, !TakesListedClocksOnly()); }
    int GetPixelClockCount(uint32_t* count) override;
    int GetPixelClockList(uint32_t* clocks) override;

    // moveOnly writes the window without holding the capture or restarting the frame.
    int SetAoi(const Rect& area, bool moveOnly) override;
    int SetSubsampling(uint32_t mode) override;
    int SetBinning(uint32_t mode) override;
    int GetSupportedBinning(uint32_t* modes) override { return Give(modes, IsColor() ? 0x33F : 0x3); }

    // ---- mt9p001_levels.cpp
    int GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue) override;
    int SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                        uint32_t clock) override;
    int GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                        uint32_t* blue) override;
    int SetGainBoost(uint32_t on) override;
    // Goes with SetGainBoost, which fails for a monochrome sensor.
    int GetGainBoostSupport(uint32_t* support) override { return Give(support, IsColor()); }
    int SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock) override;
    int GetBlackLevelCaps(uint32_t* bits) override
    {
        // A monochrome sensor can't leave the automatic mode: SetBlackLevel refuses the manual one
        // and takes only an offset for the automatic one.
        return Give(bits, IsColor() ? kBlackLevelModeCanChange | kBlackLevelCanChange : kBlackLevelCanChange);
    }
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int SetTestImage(uint32_t image, uint32_t value) override;

    // ---- mt9p001_timing.cpp
    int GetDefaultFrameRate(double* fps) override;
    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposure(const Now& now, double* ms) override;
    int SetExposure(double ms, const Now& now, double* reached) override; // 0: the longest
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetLongExposureSupport(uint32_t* longSupport) override
    {
        // True only if the machine's setting was 1 when InitSensor read it.
        return Give(longSupport, m_offersLongExposure);
    }
    int GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int SetLongExposure(uint32_t on) override;
    int GetLongExposure(uint32_t* on) override { return Give(on, m_longExposure); }
    int SetTriggerMode(uint32_t triggered) override;
    int SetGlobalShutter(uint32_t on) override;
    int GetGlobalShutterSupport(uint32_t* support) override { return Give(support, 1); }
    int GetGlobalResetTime(uint32_t* triggerWord) override;
    int GetReadoutDelay(uint32_t* captureWord, const Now& now) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

private:
    // Gives the size of m_kept, so it has to grow before a register with a higher address goes to
    // WriteKept or ReadKept.
    static constexpr uint32_t kHighestAddress = 0x23; // of those that are kept

    bool HasNewerGains() const;
    bool HasFixedClock() const;
    // Both are needed. GetClockRange then lets a USB board go up to 104, and only listed clocks
    // are taken.
    bool HasFastClocks() const { return m_device.link.board.blockStatus && m_device.link.board.fastLink; }
    bool IsOnSmallBoard() const;
    bool TakesListedClocksOnly() const;
    std::vector<uint32_t> ListedClocks() const;
    std::optional<ClockRange> GetClockRange() const;
    int WriteSlewRates(uint32_t clock);

    // Registers by which the timing is computed are kept here as they are in the sensor.
    uint16_t Kept(uint8_t address) const { return m_kept[address]; }
    int WriteKept(uint8_t address, uint32_t value);
    // Reads straight into the copy, which brings it up to date after a write that went through
    // m_chip alone.
    int ReadKept(uint8_t address) { return m_chip.Read(address, &m_kept[address]); }

    int Calibrate();
    int WriteWindow(const Rect& area);
    int MirrorColumns(bool mirrored) override;
    int WriteMirror(bool mirrored);
    // Shared by skipping and binning, which differ only in the words for the two mode registers;
    // mode supplies the factors to keep.
    int WriteReduction(uint32_t mode, uint32_t rowMode, uint32_t columnMode);
    int WriteMonoGain(uint32_t master);
    int WriteColorGains(uint32_t master, uint32_t red, uint32_t green, uint32_t blue);

    double RowClocks() const;
    double LostClocks() const; // of an exposure
    // With the clock in MHz, clock * 1e3 is the number of clocks in a millisecond: 2400 clocks at
    // 24 MHz take 0.1 ms.
    double RowMs(const Now& now) const { return RowClocks() / (now.clock * 1e3); }
    // One row, less the clocks that an exposure loses.
    double ShortestExposure(const Now& now) const { return (RowClocks() - LostClocks()) / (now.clock * 1e3); }
    double ExposureMs(const Now& now) const;
    uint32_t FrameRows(bool triggered) const;
    uint32_t GlobalResetTime() const;

    Chip m_chip;
    // Zeros until InitSensor has read the registers.
    std::array<uint16_t, kHighestAddress + 1> m_kept{};
    // 1 means no reduction. WriteReduction changes them only after the sensor has taken both mode
    // registers.
    uint32_t m_factorX = 1, m_factorY = 1;
    // Remembered because a call that keeps the master gain still has to write this bit along with
    // a new color gain.
    bool m_doublesColors = false; // a stage of the colors' amplifiers

    uint32_t m_blankRows = 0; // that the frame rate needs; a triggered sensor has fewer
    uint32_t m_shutterRows = 0;
    uint32_t m_longExposure = 0, m_globalShutter = 0;
    bool m_offersLongExposure = false;
};
