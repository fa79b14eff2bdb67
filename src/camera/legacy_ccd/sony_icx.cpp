/*
 * Runs a Sony CCD through a front end, which holds and sends the registers, and a timing object
 * built on top of it. PrepareDevice resets the state; InitSensor then plays the model's start
 * program, applies the calibration, builds the timing and marks it valid. Until that mark a new
 * pixel clock is only sent and remembered, while later it is changed under a capture hold together
 * with the timing. Flags of the model decide on the order of sync messages, on extra writes and on
 * how strictly lost messages count.
 */
#include "camera/legacy_ccd/sony_icx.h"

#include "base/errors.h"
#include "camera/color_sets.h"
#include "camera/formats.h"
#include "camera/legacy_ccd/icx_models.h"
#include "camera/truncate.h"
#include "link/control.h"

#include <algorithm>
#include <cmath>

namespace legacy_ccd {
namespace {

constexpr uint32_t kLowestClock = 5, kHighestClock = 30, kHighestExtendedClock = 35; // MHz
constexpr uint32_t kTriggerWindow = 150;                                             // us
constexpr uint32_t kHighestGainCode = 1023;
constexpr uint32_t kTestImages = kWhiteImage | kBlackImage;
constexpr CCCDTiming::ClampRetime kNoRetime{0, 0};

int Clock(const Now& now)
{
    return static_cast<int>(now.clock);
}

// A gain with its top bit set, such as 0xFFFFFFFF, is negative here and means that this channel
// stays as it is.
bool IsGiven(uint32_t gain)
{
    return static_cast<int32_t>(gain) >= 0;
}

int GiveRange(const TimeRange& range, double* minimum, double* maximum, double* increment)
{
    *minimum = range.minimum;
    *maximum = range.maximum;
    *increment = range.increment;
    return kSuccess;
}

// With rows added in fours the sensor needs wide lines, which horizontal binning shortens.
uint32_t Icx205MinWidth(uint32_t binning)
{
    // Only binning with bit 0x4 needs the wide lines. 0x4 with 0x8 gives 640 / 4 = 160.
    if (!(binning & 0x4))
        return 16;
    uint32_t width = binning & 0x2 ? 320 : 640;
    const struct
    {
        uint32_t bit, factor;
    } steps[]{{0x20, 3}, {0x8, 4}, {0x80, 5}, {0x200, 6}, {0x800, 8}, {0x2000, 16}};
    for (const auto& step : steps)
        if (binning & step.bit)
            width /= step.factor;
    // Rounds down to a multiple of four: 0x4, 0x2 and 0x20 together give 320 / 3 = 106, hence 104.
    return width / 4 * 4;
}

}

// The model is looked up by facts.family, which the base class has to set first. The model's
// formats are registered in table order, and that order becomes their position.
CSonyICX::CSonyICX(uint16_t sensorId, CDriverBase& device)
    : ClassicSensor(sensorId, device),
      m_model(IcxModelOf(facts.family)),
      m_frontEnd(device, IsColorSensorId(sensorId)),
      m_timing(device, m_frontEnd),
      m_vdLines(m_model.vdLines)
{
    int32_t position = 0;
    for (const uint32_t id : m_model.formats)
        m_formats->AddFormat(
            {.id = id, .modeA = ImageFormatRecord::kEveryCaptureMode, .position = position++});
}

// ---- Start

int CSonyICX::PrepareDevice()
{
    m_timing.UseRegionCounts(kTriggerWindow);
    m_timing.ResetTimingState();
    m_frontEnd.timing.minimumExposure = m_model.minimumExposure;
    // From here until InitSensor succeeds, ApplyPixelClock leaves the timing alone.
    m_timingValid = false;
    return m_frontEnd.InitFrontEnd();
}

int CSonyICX::InitSensor(uint32_t)
{
    const auto& [file, lowest, highest] = m_model.offsetFile;
    const int offset = file ? m_timing.ReadHorizontalOffset(file, lowest, highest) : 0;
    const uint32_t level = m_device.link.board.timingLevel;
    // Any other timing level keeps the line count chosen before, at first the model's vdLines. It
    // has to be settled before InitTiming, since the start program sends it.
    if (level >= 1 && level <= 3)
        m_vdLines = level == 3 ? m_model.fastVdLines : m_model.vdLines;

    int code = InitTiming(offset);
    // Set even when InitTiming failed: it records the attempt, whereas m_timingValid records
    // success.
    m_everStarted = true;
    if (code == kSuccess)
        code = m_timing.ApplyPixelClock(static_cast<int>(m_frontEnd.timing.pixelClock));
    // The clock applied above is the one remembered in the front end, so a clock set before the
    // start takes effect here.
    m_timingValid = code == kSuccess;
    return code;
}

// Order matters: sync is held where the model asks for it, the start program and the calibration
// go out, and only then can IsRetimed be asked, because it reads the register set. The description
// is a copy, so the shifts below don't pile up in the model over repeated starts.
int CSonyICX::InitTiming(int horizontalOffset)
{
    if (m_model.Has(HoldsSync))
        m_frontEnd.SetSync(SyncHold);
    if (!StartFrontEnd())
        return kFailure;

    const bool retimed = m_model.Has(RetimesH1) && m_frontEnd.GetRegisterSet().IsRetimed();
    if (retimed && !m_frontEnd.Put("H1HBLKRETIME", 1))
        return kFailure;
    CcdTimingDescription description = m_model.description;
    // The bool counts as one clock. An offset of 3 on a retimed camera moves both edges of the
    // area by 4, but hotPixelOffset by only -3.
    description.activeArea.x0 += horizontalOffset + retimed; // retimed pixels come a clock later
    description.activeArea.x1 += horizontalOffset + retimed;
    description.hotPixelOffset -= horizontalOffset;

    // These models need sync released before the timing is built, and a lost release fails the
    // start. For the others it follows the build, and the result of the build alone counts.
    if (m_model.Has(ReleasesSyncEarly))
        return m_frontEnd.SetSync(SyncRelease) ? m_timing.BuildTiming(description) : kFailure;
    const int code = m_timing.BuildTiming(description);
    m_frontEnd.SetSync(SyncRelease);
    return code;
}

bool CSonyICX::StartFrontEnd()
{
    const StartProgram& program = m_model.program;
    // Here the first loss ends the start: the program reports it, and neither the color mode nor
    // the register set is sent after it.
    if (m_model.Has(NeedsEveryWrite))
        return program.Run(m_frontEnd, {.vdLines = m_vdLines, .stopsAtLoss = true}) &&
               m_frontEnd.SetColorMode(IsColor()) && m_frontEnd.ApplyRegisterSet();

    // A lost message doesn't fail these. The program begins with a reset, so it can be sent once more.
    const auto run = [&] { return program.Run(m_frontEnd, {.vdLines = m_vdLines}); };
    if (!run() && !run())
        return false;
    m_frontEnd.SetColorMode(IsColor());
    // Without a usable register set the model's uncalibrated steps take its place, so a missing
    // calibration doesn't fail the start.
    if (!m_frontEnd.ApplyRegisterSet())
        RunSteps(m_frontEnd, program.uncalibrated, {});
    return true;
}

// The black test image is a standby too, which ends with the other.
int CSonyICX::EndStandby()
{
    const int code = m_frontEnd.StopTiming();
    return code == kSuccess && m_testImage == kBlackImage ? m_timing.SetTestImage(kBlackImage) : code;
}

void CSonyICX::StopLiveVideo()
{
    // Without a programmed timing there is nothing to hold, and no message is sent.
    if (m_timing.IsProgrammed())
        m_frontEnd.SetSync(SyncHold);
}

// ---- Pixel clock

int CSonyICX::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    const uint32_t calibrated = m_frontEnd.GetRegisterSet().lowestClock;
    // The clamp also handles a record without a lowest clock: 0 becomes 5 MHz, 12 stays, and 40
    // becomes 30, so the minimum can't exceed the maximum.
    return GiveClockRange(ClockRange{std::clamp(calibrated, kLowestClock, kHighestClock), kHighestClock},
                          minimum, maximum);
}

int CSonyICX::ExtendPixelClocks(uint8_t extendedPixelClock)
{
    m_extendedPixelClock = extendedPixelClock;
    return kSuccess;
}

int CSonyICX::ApplyPixelClock(uint32_t clock, uint32_t)
{
    const ClockRange range{kLowestClock, m_extendedPixelClock ? kHighestExtendedClock : kHighestClock};
    // The calibration has one entry per MHz, so the clock must stay below kClocks whatever the
    // range check accepts.
    if (!IsClockAllowed(clock, range) || clock >= CcdRecord::kClocks)
        return kInvalidParameter;
    // No timing to recompute yet; InitSensor picks up the remembered clock.
    if (!m_timingValid)
        return SendClock(clock);

    CaptureHold hold(m_device.link);
    if (hold.Result() != kSuccess)
        return hold.Result();
    // Has to be read before the change, because SendClock overwrites it on success.
    const uint32_t former = m_frontEnd.timing.pixelClock;
    if (const int code = ChangeRunningClock(clock); code != kSuccess) {
        ChangeRunningClock(former); // which the caller goes on counting with
        return code;
    }
    return hold.Release();
}

int CSonyICX::SendClock(uint32_t clock)
{
    const int code = ClassicSensor::ApplyPixelClock(clock, 0);
    // Only a clock that was sent is remembered, so the timing isn't computed for one the camera
    // didn't get.
    if (code == kSuccess)
        m_frontEnd.timing.pixelClock = clock;
    return code;
}

// The timing core is reset after the new clock is sent and before the timing is applied for it. A
// failing step skips the rest and gives its code, on which the caller returns to the former clock.
int CSonyICX::ChangeRunningClock(uint32_t clock)
{
    return Guarded([&] {
        Check(SendClock(clock));
        Require(m_timing.ResetTimingCore(), kFailure);
        Check(m_timing.ApplyPixelClock(static_cast<int>(clock)));
        Check(WaitForBoard(2));
    });
}

// ---- Frame rate and exposure

int CSonyICX::GetFrameRate(const Now& now, double* fps)
{
    return Give(fps, m_timing.GetFrameRateForClock(Clock(now)));
}

int CSonyICX::SetFrameRate(double fps, const Now& now, double* reached)
{
    // For SilentUntilStarted models one start is enough, even after PrepareDevice has cleared
    // m_timingValid.
    const bool withExposure = m_model.Has(SilentUntilStarted) ? m_everStarted : m_timingValid;
    *reached = m_timing.ApplyFrameRate(fps, Clock(now), withExposure);
    // The timing reports failure as a negative rate, which is left in *reached as well.
    return *reached < 0 ? kFailure : kSuccess;
}

int CSonyICX::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    return GiveRange(m_timing.GetFrameTimeRange(Clock(now)), minimum, maximum, increment);
}

int CSonyICX::GetExposure(const Now& now, double* ms)
{
    return Give(ms, m_timing.GetCurrentExposure(Clock(now)));
}

int CSonyICX::SetExposure(double ms, const Now& now, double* reached)
{
    *reached = m_timing.ApplyExposure(ms, Clock(now));
    return *reached < 0 ? kFailure : kSuccess;
}

int CSonyICX::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now& now)
{
    const std::optional<TimeRange> range = m_timing.GetExposureRange(Clock(now));
    // The outputs are written even without a range, then from a default TimeRange, along with the
    // failure code.
    GiveRange(range.value_or(TimeRange{}), minimum, maximum, increment);
    return range ? kSuccess : kFailure;
}

int CSonyICX::GetFlashOffset(uint32_t* offset, const Now&)
{
    const std::optional<uint32_t> start = m_timing.GetGlobalFlashStart();
    return start ? Give(offset, *start) : kFailure;
}

// Running free, the flash counts from the first line of the image before.
int CSonyICX::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    uint32_t triggered = 0;
    if (!m_device.link.IsTriggerActive(&triggered))
        return kFailure;
    const double exposure = m_timing.GetCurrentExposure(Clock(now)) * 1000;
    const double fps = m_timing.GetFrameRateForClock(Clock(now));
    // All in microseconds. At 10 fps, with 20 ms of exposure and a readout delay of 500, the flash
    // starts at 100000 - 20000 - 500 = 79500. If the exposure and the delay don't fit into the
    // frame, the result is negative and the default flash stays.
    const double start = (fps > 0 ? 1e6 / fps : 0) - exposure - m_timing.GetReadoutDelay();
    CCCDTiming::Flash flash;
    if (triggered)
        flash = m_timing.GetFlashDuration().value_or(flash);
    else if (start >= 0 && exposure >= 0)
        flash = {camera::ToU32(start), camera::ToU32(exposure)};
    *delay = flash.delay;
    *duration = flash.duration;
    return kSuccess;
}

// ---- Area

int CSonyICX::SetAoi(const Rect& area, bool)
{
    const auto& [x0, y0, x1, y1] = area;
    // The corners are inclusive, so x1 and y1 must stay below the size.
    const bool onSensor = x0 < x1 && y0 < y1 && x1 < facts.width && y1 < facts.height;
    // A color area must start on an even column and row and end on an odd column, which keeps
    // whole pairs of the color pattern in each line.
    const bool keepsColors = !IsColor() || (x0 % 2 == 0 && y0 % 2 == 0 && x1 % 2 == 1);
    // The minimum height is compared after multiplying by the vertical factor: 60 rows at a factor
    // of 2 count as 120.
    if (!onSensor || !keepsColors || area.height() * m_timing.GetVerticalFactor() < facts.minHeight)
        return kInvalidParameter;
    const int code = m_timing.ApplyAoi({int(x0), int(y0), int(x1), int(y1)});
    return code == kInvalidParameter ? FinishWindow(code) : code;
}

int CSonyICX::GetBinnedWidthMin(uint32_t binning, uint32_t* value)
{
    return facts.family == SensorFamily::ICX205 ? Give(value, Icx205MinWidth(binning))
                                                : GetAoiWidthMin(value);
}

int CSonyICX::SetBinning(uint32_t mode)
{
    return m_timing.SetVerticalBinning(mode, kNoRetime);
}

int CSonyICX::SetSubsampling(uint32_t mode)
{
    return facts.subsamplingKind ? m_timing.SetVerticalSubsampling(mode, kNoRetime) : kInvalidParameter;
}

double CSonyICX::FramesUntilSettled(bool triggered)
{
    const double frames = ClassicSensor::FramesUntilSettled(triggered);
    // These models need their settling time multiplied by the number of frames that an exposure
    // takes up, as the timing reports it.
    return m_model.Has(SettlesSlowly) ? frames * m_timing.GetExposureFrameFactor() : frames;
}

int CSonyICX::WriteTimingRegister(int32_t value, uint32_t address, int32_t send)
{
    constexpr uint32_t kShiftBack = 4096, kShiftOn = 4097;
    // Addresses below 4096 are registers. The two above shift the columns by the low byte of the
    // value: 0x103 moves them back by 3 at 4096 and on by 3 at 4097. Higher addresses do nothing
    // and still succeed.
    if (address < kShiftBack)
        return m_frontEnd.WriteRegister(static_cast<uint32_t>(value), address, send != 0);
    if (address <= kShiftOn)
        m_timing.ShiftColumns(address == kShiftBack ? -(value & 0xFF) : value & 0xFF);
    return kSuccess;
}

// ---- Levels

uint16_t CSonyICX::GainBase() const
{
    return IsColor() ? m_model.colorGainBase : m_model.monoGainBase;
}

uint16_t CSonyICX::GainCode(uint32_t gain) const
{
    // Maps 0 to 100 onto the codes from the model's base to 1023. With a base of 223, gain 50
    // gives 223 + 800 * 50 / 100 = 623; gains over 100 count as 100.
    return static_cast<uint16_t>(GainBase() + (kHighestGainCode - GainBase()) * std::min(gain, 100u) / 100);
}

int CSonyICX::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    const struct
    {
        TgRegister reg;
        uint32_t gain;
    } colors[]{{"PXGA_GAIN0", *blue}, {"PXGA_GAIN1", *green}, {"PXGA_GAIN2", *green}, {"PXGA_GAIN3", *red}};
    bool changed = false;
    for (const auto& [reg, gain] : colors)
        if (IsColor() && IsGiven(gain))
            changed = m_frontEnd.Set6(reg, PxgaGainCode(static_cast<int32_t>(gain)));
    if (IsGiven(*master))
        changed = m_frontEnd.Set12("CCDGAIN", GainCode(*master));
    // Tells the caller that a monochrome sensor has no color gains.
    if (!IsColor())
        *red = *green = *blue = 0;

    // Before the first start these models get the gains in the register image only, without a
    // message.
    if (!changed || (m_model.Has(SilentUntilStarted) && !m_everStarted))
        return kSuccess;
    const bool again = m_model.Has(WritesCcdGain) && IsGiven(*master);
    // WritesCcdGain models get CCDGAIN a second time, after the gains, and only if a master gain
    // was given.
    return m_frontEnd.SendGains() && (!again || m_frontEnd.Write("CCDGAIN")) ? kSuccess : kFailure;
}

int CSonyICX::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    constexpr double kMasterStep = 0.035, kColorStep = 0.1875; // dB
    // Hundredths of a linear factor: 0 dB is 100 and 20 dB is 1000. The base is subtracted from
    // the code, so a master gain of 0 gives 100. For colors, gain 30 makes 20 steps or 3.75 dB,
    // about 154.
    const auto hundredths = [](double decibel) { return 100 * std::pow(10, decibel / 20); };
    *master = camera::ToU32(hundredths((GainCode(gain) - GainBase()) * kMasterStep));
    *red = *green = *blue = camera::ToU32(hundredths(2 * gain / 3 * kColorStep) + 0.5);
    return kSuccess;
}

int CSonyICX::GetGainBoostSupport(uint32_t* support)
{
    return Give(support, m_timing.IsGainBoostSupported());
}

int CSonyICX::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    if (offset != camera::kKeep)
        m_frontEnd.Set12("REFBLACK", static_cast<uint16_t>(offset));
    // Sent even when the offset is to be kept.
    return m_frontEnd.SendGains() ? kSuccess : kFailure;
}

int CSonyICX::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets = m_model.colorSets;
    return Give(kind, IsColor() ? camera::kAllColorSets : 0);
}

// ---- Test images

int CSonyICX::GetSupportedTestImages(uint32_t* images)
{
    return Give(images, kTestImages);
}

int CSonyICX::SetTestImage(uint32_t image, uint32_t)
{
    // The images exclude each other, so a value with both bits is refused.
    if (image != 0 && image != kWhiteImage && image != kBlackImage)
        return kNotSupportedByCamera;
    // Lives outside the if so that the hold spans both the timing change and the sync restart.
    std::optional<CaptureHold> hold;
    if (m_model.Has(HoldsCaptureForTestImage) && hold.emplace(m_device.link).Result() != kSuccess)
        return hold->Result();
    if (const int code = m_timing.SetTestImage(image); code != kSuccess)
        return code;
    // Stored only once the timing has accepted it, since EndStandby relies on it to bring the
    // black image back.
    m_testImage = image;
    if (!m_frontEnd.SetSync(SyncRestart))
        return kFailure;
    return hold ? hold->Release() : kSuccess;
}

}
