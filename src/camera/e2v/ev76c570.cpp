/*
 * Turns requests that reach one sensor type through the shared E2vSensor into register writes,
 * timing limits and messages to the board. InitSensor writes the start table and lays the shutter
 * registers over it; later shutter changes and the end of multiple exposures use the same tables.
 * A long exposure stretches the frame through FollowExposure. Multiple exposures need a triggered
 * sensor, and while they are on, the shutter can't be changed and free running is refused. Their
 * pulses go to the board, so SetMultiExposure has to keep sensor and board in step.
 */
#include "camera/e2v/ev76c570.h"

#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/table_checksum.h"
#include "camera/truncate.h"
#include "link/control.h"
#include "oslib/one_of.h"

#include <algorithm>
#include <utility>

using camera::ToU32;

namespace e2v {

namespace {

constexpr ImageFormatRecord kFormats[]{
    {.id = 20, .x = 0, .y = 0, .factor = 1.0},   {.id = 25, .x = 160, .y = 88, .factor = 1.0},
    {.id = 8, .x = 0, .y = 0, .factor = 1.25},   {.id = 9, .x = 0, .y = 120, .factor = 1.25},
    {.id = 27, .x = 20, .y = 16, .factor = 1.5}, {.id = 29, .x = 0, .y = 0, .factor = 2.0},
    {.id = 13, .x = 0, .y = 0, .factor = 2.5},   {.id = 18, .x = 0, .y = 0, .factor = 5.0},
};

// Of the analog part, besides those that both sensors have.
constexpr uint8_t kAnalogControl = 0x3F, kReferences = 0x41, kColumnTiming = 0x51;

constexpr RegisterValue kShadows[]{
    {LineLength, 0x4800},  {ConversionTime, 0xFF2E}, {Control, 0x0A01},
    {ClockSelect, 0xDB21}, {Readout, 0x0200},        {RunControl, 0x0005},
    {ClampWindow, 0x80C0}, {PixelBias, 0x4300},      {PixelLevels, 0x036F},
};

// Written at the start and again when multiple exposures end, because kMultiExposure overwrites
// 0x48 and 0x4E from here. It also resets kAnalogControl (0x3F) to 0x1E1E, so the shutter
// registers have to be written after it.
constexpr RegisterValue kStart[]{
    {0x3A, 0x80AF}, {0x3F, 0x1E1E}, {0x44, 0x5C00}, {0x47, 0x03CF}, {0x48, 0xFFFD}, {0x4A, 0xBAC8},
    {0x4B, 0x0127}, {0x4C, 0x0B1E}, {0x4D, 0x161C}, {0x4E, 0xB0B9}, {0x4F, 0x0124}, {0x51, 0x300C},
    {0x53, 0x053D}, {0x54, 0x6F8C}, {0x55, 0x053C}, {0x56, 0x3F44}, {0x57, 0x3F4E}, {0x58, 0x053C},
    {0x59, 0x708B}, {0x5A, 0x0760}, {0x5B, 0x053D}, {0x5C, 0x6F8C}, {0x5E, 0x5257}, {0x67, 0x4452},
    {0x68, 0x0541}, {0x69, 0x5471}, {0x6A, 0x0941}, {0x6B, 0x5470}, {0x6C, 0x0871}, {0x6E, 0x0941},
    {0x6F, 0x0745}, {0x70, 0x0541}, {0x71, 0x5471}, {0x73, 0x5053}, {0x7A, 0x308A}, {0x7B, 0x0101},
    {0x52, 0x8383},
};
// A changed number in kStart stops the build until the sum is renewed.
static_assert(camera::Checksum(kStart, &RegisterValue::address, &RegisterValue::value) == 0xDE354649);

// Holds the same six registers as kGlobalShutter, so writing either table replaces the other
// completely. A register added to one needs an entry in the other.
constexpr RegisterValue kRollingShutter[]{
    {kReferences, 0xB315}, {0x45, 0xA681}, {PixelBias, 0x4222},
    {SampleTime, 0x8D74},  {0x6D, 0x4C5C}, {ClampControl, 0x1838},
};
constexpr RegisterValue kGlobalShutter[]{
    {kReferences, 0x7B30}, {0x45, 0xA7A5}, {PixelBias, 0x4300},
    {SampleTime, 0x8874},  {0x6D, 0x516A}, {ClampControl, 0x145A},
};
constexpr RegisterValue kMultiExposure[]{
    {PixelBias, 0x4300}, {PixelLevels, 0x076F}, {0x48, 0xEFED}, {SampleTime, 0x8874}, {0x4E, 0x0000},
};
constexpr uint16_t kRollingBits = 0x0808, kNotGlobalBit = 0x1000; // of kAnalogControl

// With logValueOffset 6 the interface's values 0 to 8 become 6 to 14 in the register. The row for
// line scan starts at 600, the middle of 1200.
constexpr Model kModel{
    .nearInfraredIds = {110, 114, 514},
    .formats = kFormats,
    .shadows = kShadows,
    .colors = {{1.3, -0.3, 0.0, -0.32, 1.53, -0.21, 0.05, -1.21, 2.16}, 11, 0, 14},
    .gammaWord = 0x2E,
    .greatestScale = 8,
    .longestFrame = 1.00015,
    .slowestRate = 1,
    .lineScanRow = 600,
    .globalBlackLevel = 90,
    .rollingBlackLevel = 132,
    .lineScanBlackLevel = 127,
    .leastLogValue = 0,
    .greatestLogValue = 8,
    .logValueOffset = 6,
    .greatestLogGain = 2,
};

constexpr uint32_t kLowestClock = 10, kHighestClock = 128;
constexpr double kShortestExposure = 0.0201; // ms
// In the register's own count: it equals the interface's value 0 after logValueOffset is added.
constexpr uint32_t kUsualLogValue = 6;
constexpr uint32_t kSetOtherBias = 96; // a command without a name in the interface
constexpr uint32_t kPulsesFromTable = 1, kHighestMultiExposure = 3;

}

CE2vEV76C570::CE2vEV76C570(uint16_t sensorId, CDriverBase& device) : E2vSensor(sensorId, device, kModel)
{
    // Called here because a virtual call in the base constructor would not reach this class's
    // override.
    m_logGain = DefaultLogGain();
}

// The order matters: kStart resets registers that the shutter tables and SetOtherBias change
// afterwards.
int CE2vEV76C570::InitSensor(uint32_t)
{
    return Guarded([&] {
        BeginStart();
        m_registers.Write(Pll, 0x6361);
        StartWindow();
        m_registers.Write(ClampWindow, m_registers.Shadow(ClampWindow));
        StartClocks();
        StartReadout();
        m_registers.Write(kStart);
        // kStart leaves 0x1E1E in kAnalogControl, and the global shutter then clears 0x1000 of it,
        // which gives 0x0E1E.
        WriteShutterRegisters(true);
        FinishStart(kUsualLogValue);
        if (m_link.board.IsUsb3())
            SendPulses(m_multiExposure, m_pulses);
        // kStart has just put kColumnTiming back to 0x300C, so a bias chosen before this start has
        // to be set again.
        if (m_otherBias)
            SetOtherBias(true);
    });
}

// Counterpart of the check in SetMultiExposure: with m_multiExposure at 2, for instance, a request
// for 0 returns kNotSupported and the sensor stays triggered. Merge mode 1 counts as free running
// even if a trigger is asked for.
int CE2vEV76C570::SetTriggerMode(uint32_t triggered)
{
    const bool runsFree = triggered != 1 || m_merge.mode == 1;
    return runsFree && m_multiExposure != 0 ? kNotSupported : E2vSensor::SetTriggerMode(triggered);
}

// ---- Timing

std::optional<ClockRange> CE2vEV76C570::Clocks() const
{
    const auto upTo = [](uint32_t highest) { return ClockRange{kLowestClock, highest}; };
    if (IsOnUsbBoard())
        return upTo(HasFastClocks() ? kHighestClock : ScaledUsb2Clock(90));
    if (m_link.board.Is(board::kGigEKD))
        return upTo(102);
    if (IsOnPlainGigeBoard())
        return upTo(BinsAfterStart() ? 90 : 72);
    if (m_link.board.IsNewGigE())
        return upTo(112);
    // A board of another kind has no range of clocks.
    return std::nullopt;
}

std::vector<uint32_t> CE2vEV76C570::ListedClocks() const
{
    return ClocksBetween(kLowestClock, m_link.board.IsNewGigEKAOrKG() ? 112 : kHighestClock);
}

void CE2vEV76C570::FollowClock(uint32_t before)
{
    // MasterGainWord gives gain 100 another word from clock 128 on. Going from 120 to 128
    // therefore rewrites the gains, while 110 to 120 doesn't.
    if (m_gains.master == 100 && (before >= kHighestClock) != (m_clock >= kHighestClock))
        WriteGains({.master = m_gains.master});
}

uint32_t CE2vEV76C570::ShortestLine()
{
    constexpr double kMargin = 1.058;
    // The longer need of sampling and pixels decides. If sampling needs 4100 and prevails, 4100 *
    // 1.058 is cut to 4337, and the division by 8 gives 542, or 552 with the gain boost.
    return ToU32(std::max(LineForSampling() * kMargin, LineForPixels(kMargin))) / 8 + (m_gainBoost ? 10 : 0);
}

E2vSensor::ReadoutKind CE2vEV76C570::KindOfReadout(bool fewRows) const
{
    return fewRows ? ReadoutKind{0x1800, 2} : ReadoutKind{0x6800, 7};
}

// The lower rate is given only after the sensor has been initialised, so the answer can differ
// before and after the start.
int CE2vEV76C570::GetDefaultFrameRate(double* fps)
{
    const bool isSlower =
        m_initialised && IsOneOf(m_link.board.type, {board::kUsb3KG, board::kGigEKG, board::kNewGigEKG});
    return isSlower ? Give(fps, 11.46) : E2vSensor::GetDefaultFrameRate(fps);
}

// In milliseconds. The limit in rows makes it shrink with the line time, and ten seconds cap it
// for long lines.
double CE2vEV76C570::LongestLongExposure() const
{
    return std::min(LineMs() * kLongestExposureRows, 10000.0);
}

// Without the long mode the frame limits the exposure, and one second at most is allowed.
E2vSensor::Span CE2vEV76C570::ExposureLimits() const
{
    return {kShortestExposure,
            m_longExposure ? LongestLongExposure() : std::min(LongestExposureOfFrame(), 1000.0)};
}

// Reports the maximum of the long mode whether or not that mode is on; ExposureLimits gives the
// one in force. The pointers for minimum and maximum must be valid.
int CE2vEV76C570::GetExposureRange(double* minimum, double* maximum, double* increment, const Now&)
{
    *minimum = kShortestExposure;
    *maximum = LongestLongExposure();
    return Give(increment, LineMs());
}

int CE2vEV76C570::SetLongExposure(uint32_t on)
{
    // Manual and factory logarithmic modes exclude long exposures. ChangeLogMode keeps the same
    // rule from the other side.
    if (!CanExposeLong())
        return kAccessDenied;
    // Switching the long mode off stays possible while merging.
    if (on && IsMerging()) // whose readings are short
        return kNotSupported;
    // Changed before the writes, because ExposureLimits and FollowExposure read this flag.
    const bool before = std::exchange(m_longExposure, on != 0);
    const int code = Guarded([&] {
        WriteFrameRate(FrameRate());
        if (!m_longExposure) // which may be too long for the frame now
            WriteExposure(ExposureMs());
    });
    // After a failure the former flag returns, together with the error code for the caller.
    if (code != kSuccess)
        m_longExposure = before;
    return code;
}

uint32_t CE2vEV76C570::RaiseFineExposure(ExposureCount count) const
{
    constexpr uint32_t kLeastClocks = 384;
    // An exposure without whole rows consists of the fine part alone and must last 384 clocks.
    // With a divider of 8 that is 48, so a fine part of 20 becomes 48; with one row or more it
    // stays 20.
    return count.rows == 0 ? std::max(count.fine, kLeastClocks / FineDividerNow()) : count.fine;
}

// The frame is as long as a long exposure needs; pulses that no longer fit are dropped.
void CE2vEV76C570::FollowExposure()
{
    // The longer of exposure and readout sets the frame time: 4000 ms of exposure over 50 ms of
    // rows ask for 1000 / 4000 = 0.25 frames per second.
    if (m_longExposure)
        WriteFrameRate(1000 / std::max(ExposureMs(), (FrameRows() + kLeastBlankRows) * LineMs()));
    // The other modes take their pulses from a pin and need no new table.
    if (m_multiExposure == kPulsesFromTable)
        SendPulses(m_multiExposure, m_pulses.Within(ExposureMs(), TickMs()));
}

uint32_t CE2vEV76C570::GlobalFlashOffset() const
{
    // Two lines in microseconds: a line of 0.02 ms gives 40.
    return ToU32(LineMs() * 2000);
}

E2vSensor::FlashTimes CE2vEV76C570::GlobalFlashWindow(double startUs, double exposureUs) const
{
    // The flash begins eight lines early, which is 160 microseconds with lines of 0.02 ms.
    return {startUs - 8 * LineMs() * 1000, exposureUs};
}

// ---- Levels

// The highest stage of the amplifier is too slow for the highest clock.
uint32_t CE2vEV76C570::MasterGainWord(uint32_t gain) const
{
    constexpr uint32_t kFirstOfStageBelow = 66, kFine = 30;
    // Gain 100 at clock 128 takes the word of gain 66 with 30 in the fine part. Gain 99, or a
    // clock of 127, goes the usual way.
    return gain == 100 && m_clock >= kHighestClock ? GainWord(kFirstOfStageBelow) | kFine : GainWord(gain);
}

// Lines take longer with it, frame and exposure don't.
void CE2vEV76C570::FollowGainBoost()
{
    // Both are read before the line length changes, since they are counted in lines and would come
    // out different afterwards. The frame rate is written first because the frame limits the
    // exposure.
    const double rate = FrameRate(), exposure = ExposureMs();
    WriteLineLength();
    WriteFrameRate(rate);
    WriteExposure(exposure);
}

int CE2vEV76C570::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t clock)
{
    // The automatic black level can't be switched off on this sensor; offset and clock can still
    // be changed.
    if (automatic != 1 && automatic != camera::kKeep)
        return kNotSupported;
    return E2vSensor::SetBlackLevel(automatic, offset, clock);
}

// After the white image the automatic black level has to begin anew.
void CE2vEV76C570::WriteTestImage(uint32_t image)
{
    constexpr uint8_t kPixelTest = 0x77;
    constexpr uint16_t kWhitePixels = 0x1000;
    WriteTestPattern(image);
    m_registers.Switch(kPixelTest, kWhitePixels, image == VY_TEST_IMAGE_WHITE);
    if (image == VY_TEST_IMAGE_WHITE)
        return;
    // The bit is flipped on the sensor while the shadow keeps the wanted state, and the next write
    // puts it back. Without the first write the bit would not change and nothing would begin anew.
    m_registers.WritePastShadow(Control, m_registers.Shadow(Control) ^ AutoBlackLevel);
    m_registers.Write(Control, m_registers.Shadow(Control));
}

// The longer the exposure, the more a logarithmic response would take from dark pixels too.
uint32_t CE2vEV76C570::AutomaticLogValue() const
{
    constexpr double kLongerThan[]{500, 400, 300, 200, 150, 100, 1}; // ms, by value
    // Counts the limits that the exposure doesn't exceed: 600 ms gives 0, 120 ms gives 5 and 0.5
    // ms gives 7. The result goes into the register without logValueOffset.
    return std::ranges::count_if(kLongerThan, [ms = ExposureMs()](double limit) { return ms <= limit; });
}

E2vSensor::Response CE2vEV76C570::ResponseOf(LogMode mode, uint32_t gain) const
{
    // Manual gain 0 raises the bias and doubles the gain, 1 does neither, and 2 only doubles.
    // m_logValue already contains the offset.
    if (mode == LogMode::Manual)
        return {.logValue = m_logValue, .raisedBias = gain == 0, .doublesGain = gain != 1};
    // Leaves 0 for the mode Off.
    const uint32_t fixed = mode == LogMode::Factory ? kUsualLogValue : 0;
    return {.logValue = mode == LogMode::Automatic ? AutomaticLogValue() : fixed,
            .raisedBias = m_isNearInfrared};
}

// ---- Shutters

void CE2vEV76C570::WriteShutterRegisters(bool global)
{
    m_registers.Write(BlackLevel, global ? 0xDAA5 : 0x047B);
    m_registers.Write(global ? kGlobalShutter : kRollingShutter);
    // Reads the register first, so its other bits survive. The second argument is cleared and the
    // third is set.
    m_registers.ReadAndChange(kAnalogControl, global ? kNotGlobalBit : 0, global ? 0 : kRollingBits);
}

// Line scan exposes row by row, so it takes the rolling registers, with a black level of its own.
void CE2vEV76C570::WriteLineScanTable()
{
    m_registers.Write(BlackLevel, 24);
    m_registers.Write(kRollingShutter);
}

void CE2vEV76C570::SetShutter(uint32_t kind)
{
    const Shutter shutter{kind};
    Require(!m_scansLine && m_multiExposure == 0, kNotSupported);
    // The cast accepts a number without a name, so the shutters this sensor can do are listed one
    // by one.
    Require(shutter == Shutter::Global || shutter == Shutter::Rolling || shutter == Shutter::GlobalStart,
            kNotSupported);
    const CaptureHold hold(m_link);
    // Stores m_shutter, by which the calls after it go, so it has to come first.
    WriteShutterBits(shutter);
    WriteShutterTable();
    AnnounceShutter();
    // The shutter table has overwritten PixelBias and with it the bit that the logarithmic
    // response raises there, so the response is written again.
    WriteResponse();
    SendChangeTiming();
}

// ---- Device features

uint32_t CE2vEV76C570::OwnFeatures() const
{
    return m_link.board.IsUsb3() ? camera::feature::MultiExposure : 0u;
}

void CE2vEV76C570::OwnCommand(uint32_t command, const CommandBuffer& buffer)
{
    // Handled before the check of the board, so it works on other boards than USB 3 too. Values
    // other than 1 switch the bias off.
    if (command == kSetOtherBias)
        return SetOtherBias(buffer.In() == 1);
    Require(m_link.board.IsUsb3(), kNotSupported);
    MultiExposureCommand(command, buffer);
}

void CE2vEV76C570::SetOtherBias(bool on)
{
    if (on) {
        m_registers.ReadAndChange(kAnalogControl, 0, kRollingBits);
        m_registers.Write(kColumnTiming, 0x308C);
        // Clears 0x0010 in the global shutter's 0x7B30. Switching off sets that bit again.
        if (HasGlobalShutter())
            m_registers.Write(kReferences, 0x7B20);
    } else {
        if (HasGlobalShutter())
            m_registers.ReadAndChange(kReferences, 0, 0x0010);
        m_registers.Write(kColumnTiming, 0x300C);
        m_registers.ReadAndChange(kAnalogControl, kRollingBits | kNotGlobalBit, 0);
    }
    // InitSensor reads this to bring the bias back after kStart.
    m_otherBias = on;
}

// ---- Several exposures in one image

void CE2vEV76C570::MultiExposureCommand(uint32_t command, const CommandBuffer& buffer)
{
    // Worked out anew for each command, because exposure and pixel clock may have changed since
    // the last one.
    const PulseTable::Limits limits = PulseTable::LimitsFor(ExposureMs(), m_link.GetPixelClock());
    switch (command) {
    case VY_DEVICE_FEATURE_MULTI_EXPOSURE_LIMITS:
        return buffer.PutRecord(limits);
    case VY_DEVICE_FEATURE_GET_MULTI_EXPOSURES:
        return buffer.PutRecord(m_pulses.Times(TickMs()));
    case VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES:
        return SendPulses(m_multiExposure, {buffer.In<PulseTable::Pulses>(), limits, TickMs()});
    case VY_DEVICE_FEATURE_MULTI_EXPOSURE_DEFAULT:
        return buffer.Put(0);
    case VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE:
        return buffer.Put(m_multiExposure);
    case VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE:
        return SetMultiExposure(buffer.In());
    default:
        throw VYIErrorException(kNotSupported);
    }
}

// The pulses are stored after the board has accepted them, so a refusal leaves m_pulses as it was.
// The argument may be m_pulses itself.
void CE2vEV76C570::SendPulses(uint32_t mode, const PulseTable& pulses)
{
    Check(m_link.SendMultiExposures(mode, pulses.Block(), pulses.Count()));
    m_pulses = pulses;
}

// Sensor and board have to be in the same mode, also after a failure.
void CE2vEV76C570::SetMultiExposure(uint32_t mode)
{
    // Mode 0 is accepted in free running too; modes 1 to 3 need the trigger.
    Require(mode == 0 || (mode <= kHighestMultiExposure && m_triggered), kNotSupported);
    const CaptureHold hold(m_link);
    const int code = Guarded([&] {
        WriteMultiExposure(mode);
        SendPulses(mode, m_pulses);
        m_multiExposure = mode;
    });
    // m_multiExposure is assigned last, so after a failure it still names the former mode. The
    // result of this second attempt is dropped, and the caller gets the first error.
    if (code != kSuccess)
        Guarded([&] { WriteMultiExposure(m_multiExposure); });
    SendChangeTiming();
    // Thrown only here, so that the timing is announced after a failure as well.
    Check(code);
}

void CE2vEV76C570::WriteMultiExposure(uint32_t mode)
{
    if (mode == 0) {
        // Puts back 0x48 and 0x4E. The shutter table follows because it continues from the
        // kAnalogControl value of kStart, and it also restores PixelBias and SampleTime.
        m_registers.Write(kStart);
        WriteShutterTable();
        WriteShutterBits(m_shutter);
    } else {
        m_registers.Write(kMultiExposure);
        m_registers.ReadAndChange(kAnalogControl, kNotGlobalBit, 0);
        // Sets the shutter bits without touching m_shutter, from which mode 0 later restores the
        // chosen shutter.
        m_registers.Change(RunControl, 0, ShutterBits);
    }
}

}
