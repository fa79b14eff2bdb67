// The exposure and gain control that the MT9V022 has itself.
#include "camera/classic/mt9v022.h"

#include "camera/classic/mt9v022_registers.h"
#include "camera/truncate.h"
#include "link/timing.h"

#include <algorithm>
#include <utility>

using namespace mt9v022;
using camera::kKeep;
using camera::ToU32;

// ---- Switching. At speed 0 a function is on, but rests.

uint32_t MT9V022::RunningControls() const
{
    // m_automatic is left alone, so a later speed above 0 starts the same functions again.
    if (m_auto.speed == 0)
        return 0;
    return (m_automatic & AutoShutter ? ShutterRuns : 0) | (m_automatic & AutoGain ? GainRuns : 0);
}

int MT9V022::GetSensorAutoState(uint32_t* functions)
{
    // Callers that know just the combined function look for its own flag, so it is added when both
    // bits are set.
    const bool runsBoth = (m_automatic & AutoBoth) == AutoBoth;
    return Give(functions, m_automatic | (runsBoth ? VY_AUTO_CAN_SENSOR_BOTH : 0));
}

int MT9V022::WriteControls(uint32_t controls)
{
    // m_controls follows only a write that succeeded, because SetAutoSpeed compares with it to
    // decide whether to write at all.
    const int code = m_chip.Write(AutoControl, controls);
    if (code == kSuccess)
        m_controls = controls;
    return code;
}

// Switches functions on or off and hands back what the caller has to take over: *gain stays kKeep
// and *fps stays -1 where there is nothing. The controls are written first, then the knee points,
// then the values that were reached, and last the limit of the shutter.
int MT9V022::SwitchAutomatic(uint32_t function, uint32_t on, const Now& now, uint32_t* gain, double* fps)
{
    *gain = kKeep;
    *fps = -1;
    const struct
    {
        uint32_t function, bits;
    } functions[]{{VY_AUTO_SET_SENSOR_GAIN, AutoGain},
                  {VY_AUTO_SET_SENSOR_EXPOSURE, AutoShutter},
                  {VY_AUTO_SET_SENSOR_BOTH, AutoBoth},
                  {VY_AUTO_SET_SENSOR_RATE, AutoFrameRate}};
    const auto found =
        std::ranges::find_if(functions, [&](const auto& row) { return row.function == function; });
    if (found == std::end(functions))
        return kInvalidParameter;
    // Only what was really on can end. Switching both off while just the gain was automatic leaves
    // AutoGain in ended, so the manual shutter isn't overwritten.
    const uint32_t bits = found->bits, before = m_automatic, ended = on ? 0 : before & bits;
    // Without the shutter there is nothing that lengthens the frame.
    const bool endsFrameRate = ended & (AutoShutter | AutoFrameRate) && before & AutoFrameRate;
    // The rate has to be asked for while m_automatic still has the old functions. A failure here
    // leaves everything as it was.
    if (endsFrameRate)
        if (const int code = GetFrameRate(now, fps); code != kSuccess)
            return code;

    m_automatic = on ? before | bits : before & ~bits;
    if (endsFrameRate)
        m_automatic &= ~AutoFrameRate;
    int code = WriteControls(RunningControls());
    if (code == kSuccess && on)
        code = WriteMeasuredPixels();
    // The rate at the shortest blanking: with 50 blank rows and 480 image rows a frame lasts 530
    // rows. The clock is in MHz, hence 1e6.
    if (code == kSuccess && on && bits == AutoFrameRate && now.clock != 0)
        *fps = now.clock * 1e6 / ((m_minBlankRows + now.rect.height()) * Timing(now.rect).rowClocks);
    // Where unused knee points are parked depends on who controls the shutter, so a change either
    // way has to write them again.
    if (code == kSuccess && bits & AutoShutter)
        code = PlaceKnees();
    if (code == kSuccess && ended & AutoShutter)
        code = TakeOverShutter();
    if (code == kSuccess && ended & AutoGain)
        code = TakeOverGain(gain);
    // Kept now, because LimitAutoShutterByFrame overwrites m_auto.shutterLimit.
    const uint32_t limit = m_auto.shutterLimit;
    if (code == kSuccess && (endsFrameRate || (on && bits == AutoFrameRate)))
        code = LimitAutoShutterByFrame(now);
    // If the frame rate was automatic already, the call above serves the timeout, and the earlier
    // limit is put back.
    if (code == kSuccess && on && bits == AutoFrameRate && before & AutoFrameRate) // as after a new start
        code = LimitAutoShutter(limit);
    return code;
}

// Manual control goes on with what the sensor has reached.
int MT9V022::TakeOverShutter()
{
    uint16_t rows = 0;
    const int code = m_chip.Read(ShutterInUse, &rows);
    // Fewer than 3 rows are never written here, even if the sensor reports 0.
    return code != kSuccess ? code : WriteShutterRows(std::max<uint32_t>(rows, 3));
}

int MT9V022::TakeOverGain(uint32_t* gain)
{
    uint32_t reached = 0;
    int code = GetAutoGainReached(&reached);
    if (code == kSuccess)
        code = m_chip.Write(AnalogGain, GainWord(reached));
    // The caller hears of the gain only once it is in the manual register too.
    if (code == kSuccess)
        *gain = reached;
    return code;
}

int MT9V022::SetAutoSpeed(uint32_t speed)
{
    // Speed 0 makes the functions rest and keeps what they have reached; 1 to 100 let them run.
    if (speed > 100)
        return kInvalidParameter;
    int code = kSuccess;
    uint32_t gain = 0;
    if (speed != 0) {
        // The whole-number division makes three steps: 1 to 34 give damping 2, 35 to 67 give 1,
        // and 68 to 100 give 0. Speed 0 would wrap around in speed - 1, so it has its own branch.
        const uint32_t damping = 2 - (speed - 1) * 3 / 100;
        code = m_chip.Run({{ShutterSpeed, damping}, {GainSpeed, damping}});
    } else {
        // m_controls tells what runs at the moment. If the functions rest already, nothing is
        // taken over a second time and a manual value set since then survives.
        if (m_controls & ShutterRuns)
            code = TakeOverShutter();
        if (code == kSuccess && (m_controls & GainRuns))
            code = TakeOverGain(&gain);
    }
    if (code != kSuccess)
        return code;
    // RunningControls reads m_auto.speed, so the new speed must be in place before the comparison.
    // It is undone if the write fails.
    const uint32_t before = std::exchange(m_auto.speed, speed);
    if (RunningControls() != m_controls)
        code = WriteControls(RunningControls());
    if (code != kSuccess)
        m_auto.speed = before;
    return code;
}

// ---- What it works with

int MT9V022::Use(const AutoSettings& settings)
{
    // Stops at the first failure; what was set before it stays. The speed comes last because it
    // can start the controls, which then find their limits in place.
    int code = SetAutoReference(settings.reference);
    if (code == kSuccess)
        code = SetAutoSkipFrames(settings.skipFrames);
    if (code == kSuccess)
        code = SetAutoGainMax(settings.gainLimit);
    if (code == kSuccess)
        code = LimitAutoShutter(settings.shutterLimit);
    return code == kSuccess ? SetAutoSpeed(settings.speed) : code;
}

int MT9V022::SetAutoReference(uint32_t brightness)
{
    if (brightness > 255)
        return kInvalidParameter;
    // The register counts in fours and takes 10 to 59 here: 232 becomes 58, 20 becomes 10 and 255
    // becomes 59.
    const int code = m_chip.Write(AutoReference, std::clamp(brightness / 4, 10u, 59u));
    if (code == kSuccess)
        m_auto.reference = brightness;
    return code;
}

int MT9V022::SetAutoSkipFrames(uint32_t frames)
{
    // Values out of range are moved into it, not refused, and the moved value is what
    // GetAutoSkipFrames returns.
    frames = std::clamp(frames, 1u, 15u);
    const int code = m_chip.Run({{ShutterSkip, frames}, {GainSkip, frames}});
    if (code == kSuccess)
        m_auto.skipFrames = frames;
    return code;
}

int MT9V022::GetAutoSkipFramesRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 1;
    return Give(maximum, 15);
}

int MT9V022::SetAutoGainMax(uint32_t highestGain)
{
    // GainWord stops at 96, so 96 and 100 write the same word, while m_auto keeps the number that
    // was asked for.
    const int code = m_chip.Write(HighestAutoGain, GainWord(highestGain));
    if (code == kSuccess)
        m_auto.gainLimit = highestGain;
    return code;
}

int MT9V022::LimitAutoShutter(uint32_t rows)
{
    const int code = m_chip.Write(LongestAutoShutter, rows);
    if (code == kSuccess)
        m_auto.shutterLimit = rows;
    return code;
}

int MT9V022::SetAutoExposureMax(double longestMs, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    const RowTiming timing = Timing(now.rect);
    // Milliseconds times MHz times 1000 are clocks. At 27 MHz, 10 ms are 270000 clocks; with rows
    // of 850 clocks and none lost, that is 317.6 and so 317 rows.
    const double rows = (longestMs * now.clock * 1e3 + timing.shutterLostClocks) / timing.rowClocks;
    constexpr double kRoundingError = 1e-4; // files hold nanoseconds
    const uint32_t wanted = ToU32(rows + kRoundingError);
    // The limit that it has stays when it is set again, also if the frames are shorter now.
    uint16_t present = 0;
    // Say 480 rows are set and the frame now allows 300: asking for 480 again keeps 480, while 400
    // becomes 300. A failed read only means that this exception doesn't apply.
    const bool isKnown = m_chip.Read(LongestAutoShutter, &present) == kSuccess && present == wanted;
    // The 3 also keeps the upper bound from falling below the lower one, which std::clamp doesn't
    // allow.
    const uint32_t longest =
        std::max({std::min(timing.maxShutter, kLongestAutoShutter), isKnown ? wanted : 0, 3u});
    // 0 ms asks for the longest that is possible.
    return LimitAutoShutter(longestMs == 0 ? longest : std::clamp(wanted, 3u, longest));
}

int MT9V022::GetAutoExposureMax(double* longestMs, const Now& now)
{
    uint16_t rows = 0;
    if (now.clock == 0)
        return kFailure;
    // Reads the sensor instead of m_auto and reverses the sum in SetAutoExposureMax, so the same
    // rows give another time once clock or row length change.
    if (const int code = m_chip.Read(LongestAutoShutter, &rows); code != kSuccess)
        return code;
    const RowTiming timing = Timing(now.rect);
    return Give(longestMs, (rows * timing.rowClocks - timing.shutterLostClocks) / (now.clock * 1e3));
}

// Images may take longer than the frame rate says while the sensor chooses that, too.
int MT9V022::LimitAutoShutterByFrame(const Now& now)
{
    double shortest = 0, longest = 0, row = 0;
    int code = GetExposureRangeForTiming(&shortest, &longest, &row, now);
    if (code == kSuccess)
        code = SetAutoExposureMax(longest, now);
    if (code != kSuccess)
        return code;
    // The timeout is updated after this, so that it is worked out with the new longest exposure.
    m_device.link.GetTimeoutControl()->SetLongExposure(m_automatic & AutoFrameRate, longest);
    return m_device.link.UpdateCaptureTimeout(0);
}

// ---- What it measures

int MT9V022::GetAutoGainReached(uint32_t* gain)
{
    uint16_t sixteenths = 0;
    const int code = m_chip.Read(GainInUse, &sixteenths);
    // Reverses GainWord: 16 gives 0, 40 gives 48, and 66 or more give 100. Raising the word to 16
    // first keeps the unsigned subtraction from wrapping around.
    return code != kSuccess ? code : Give(gain, std::min(std::max<uint32_t>(sixteenths, 16) * 2 - 32, 100u));
}

int MT9V022::GetAutoInfo(uint32_t* brightness, uint32_t* deviation)
{
    uint16_t quarter = 0;
    if (const int code = m_chip.Read(Brightness, &quarter); code != kSuccess)
        return code;
    *brightness = quarter * 4u;
    return Give(deviation, *brightness - m_auto.reference);
}

// Without a size, the whole image.
int MT9V022::SetAoiExt(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    Rect image;
    if (const int code = m_device.link.GetSensorGeometry(&image); code != kSuccess)
        return code;
    // One missing side is enough; x and y are then ignored as well.
    if (width == 0 || height == 0) {
        x = image.x0;
        y = image.y0;
        width = image.width();
        height = image.height();
    }
    const auto isInside = [](uint32_t first, uint32_t size, uint32_t begin, uint32_t all) {
        // Written without first + size, which could overflow. For an image from 100 on, 640 wide,
        // x = 700 leaves 40 columns, so a width of 40 fits and 41 is refused. The first test must
        // come first, as the subtraction wraps around below begin.
        return first >= begin && first - begin < all && size <= all - (first - begin);
    };
    if (!isInside(x, width, image.x0, image.width()) || !isInside(y, height, image.y0, image.height()))
        return kInvalidParameter;
    return WriteAutoArea(image, {x, y, width, height});
}

int MT9V022::WriteAutoArea(const Rect& image, const AutoArea& area)
{
    // The registers count from the image's corner and name the last column and row themselves: a
    // full width of 640 is 0 to 639. The area must lie in the image and not be empty, or these
    // numbers wrap around.
    const uint32_t left = area.x - image.x0, top = area.y - image.y0;
    const int code = m_chip.Run({{TileColumns, left},
                                 {TileColumns + 1, left + area.width - 1},
                                 {TileRows, top},
                                 {TileRows + 1, top + area.height - 1}});
    if (code != kSuccess)
        return code;
    // Must be stored before the next call, which takes the size from m_autoArea.
    m_autoArea = area;
    return WriteMeasuredPixels();
}

int MT9V022::WriteMeasuredPixels()
{
    // 12 % of the area, rounded down: 752 x 480 gives 43315, which still fits into a 16-bit
    // register.
    return m_chip.Write(MeasuredPixels, m_autoArea.width * m_autoArea.height * 12 / 100);
}

int MT9V022::GetAutoAoi(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height)
{
    *x = m_autoArea.x;
    *y = m_autoArea.y;
    *width = m_autoArea.width;
    return Give(height, m_autoArea.height);
}
