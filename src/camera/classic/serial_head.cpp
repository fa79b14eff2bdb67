/*
 * Drives a camera head whose registers are words of packed fields, read and written over m_chip.
 * Much turns on ChangeClock: it halts the head, sets the clock of board and head, starts it again
 * and then writes levels, line timing, trigger, test image and frame periods anew. Setters
 * therefore keep a value only once the head has taken it, so that the next clock change repeats
 * what was last accepted. Frame rates need a clock set before, since the length of a period is
 * calculated from it.
 */
#include "camera/classic/serial_head.h"

#include "camera/truncate.h"
#include "platform/system.h"

#include <algorithm>

using camera::kKeep;
using camera::ToU32;

namespace {

// Those of the levels are shifted in the larger head.
enum Address : uint16_t
{
    Mode = 0,
    Timing = 1,
    BlackLevel = 2,
    AutoGainControl = 5,
    Commit = 9,
    GainInUse = 10,
    Gain = 11,
    BoardKind = 13,
    ClockSetting = 0x800,
    Control = 0xC00,
};

// The same position means different things in different registers, so a bit may be used only with
// its own address.
enum Bit : uint32_t
{
    HasColors = 1u << 21, // of Mode, as the next
    Triggered = 1u << 26, //
    Clocked = 1u << 27,   //
    Applying = 1u << 27,  // of Timing, while it takes a write over
    AutoBlackLevel = 1u << 27,
    AutoGainRuns = 1u << 26, // of AutoGainControl
    Changing = 1u << 26,     // of Control, as the next
    Running = 1u << 27,      //
};
constexpr uint32_t kAutoGainOn = 0x0E000000, kCommitAll = 0x00200000;
// 14 bits from bit 1 on, holding the periods less 1, so 16384 is the most that fits.
constexpr uint32_t kPeriodBits = 0x7FFE;
constexpr uint32_t kMostPeriods = 16384, kFewestPeriods = 22;

constexpr uint32_t kTries = 100, kPauseMs = 11;

constexpr SerialHead::Model kSmall{0, {5, 31}};
constexpr SerialHead::Model kLarge{2, {10, 50}};

struct TestImage
{
    uint32_t image, bits;
};
constexpr uint32_t kTestImageBits = 3u << 24; // of Mode
constexpr TestImage kTestImages[]{{VY_TEST_IMAGE_OFF, 0},
                                  {VY_TEST_IMAGE_WHITE, 3u << 24},
                                  {VY_TEST_IMAGE_BLACK, 2u << 24},
                                  {0x10000000, 1u << 24}};

uint32_t TestImageBits(uint32_t image)
{
    return std::ranges::find(kTestImages, image, &TestImage::image)->bits;
}

// In a line, in us: the steps that take about the same time at each clock, and the gap behind them.
uint32_t StepsAt(uint32_t clock)
{
    // 11 steps at 5 MHz, 7 at 31 and 6 from 39 on. The cap of 40 also keeps the unsigned
    // subtraction from going lower.
    return std::max(11 - std::min(clock + 1, 40u) / 8, 6u);
}

uint32_t GapAt(uint32_t clock)
{
    return clock < 10 ? 2 : 1;
}

// The gain doubles with every 20 steps. 1 is 0x8000.
constexpr uint32_t kUnity = 0x8000;

uint32_t DoublingsIn(uint32_t gain)
{
    // A gain of 20 still belongs to the first stretch, and 21 begins the next. 0 is taken out
    // because 0 - 1 would wrap.
    return gain == 0 ? 0 : (gain - 1) / 20;
}

uint32_t GainToCode(uint32_t gain)
{
    const uint32_t doubled = DoublingsIn(gain), first = kUnity << doubled;
    // Between two doublings the code rises in a straight line: 50 has 2 doublings, so first is
    // 0x20000, and half of it on top makes 0x30000, 6 times unity.
    return (gain - 20 * doubled) * first / 20 + first;
}

uint32_t GainToPercent(uint32_t gain)
{
    const uint32_t doubled = DoublingsIn(gain);
    return (gain - 20 * doubled + 20) * 5 << doubled;
}

uint32_t CodeToGain(uint32_t code)
{
    if (code < kUnity)
        return 0;
    uint32_t doubled = 0;
    while (doubled < 5 && code >= kUnity << (doubled + 1))
        ++doubled;
    // 0x30000 gives 40 + 10 = 50 again. From 0x100000 on, 32 times unity, the answer stays 100.
    // Remainders are dropped.
    return doubled == 5 ? 100 : 20 * doubled + (code - (kUnity << doubled)) * 20 / (kUnity << doubled);
}

}

SerialHead::SerialHead(uint16_t sensorId, CDriverBase& device)
    : ClassicSensor(sensorId, device),
      m_model(facts.family == SensorFamily::Nsc1003 ? kLarge : kSmall),
      m_chip(device.spi)
{
}

int SerialHead::GetSensorInfo(SensorInfoRecord* info)
{
    ClassicSensor::GetSensorInfo(info);
    info->redGain = info->greenGain = info->blueGain = 0;
    return kSuccess;
}

int SerialHead::InitSensor(uint32_t)
{
    constexpr uint32_t kFaults = 0xF;
    uint32_t state = 0;
    if (const int code = m_chip.Read(Control, &state); code != kSuccess)
        return code;
    if (state & kFaults)
        return kNotSupported;
    return IsColor() ? m_chip.Modify(Mode, 0, HasColors) : kSuccess;
}

// ---- Running

int SerialHead::Halt()
{
    const int code = m_chip.Modify(Control, Running, 0);
    // Clearing Running only asks for the change; the head has stopped when Changing is gone, so
    // this may poll for about 1.1 s.
    return code != kSuccess ? code : m_chip.Poll(Control, Changing, 0, kTries, kPauseMs);
}

int SerialHead::Run()
{
    const int code = m_chip.Modify(Control, 0, Running);
    return code != kSuccess ? code : m_chip.Poll(Control, Changing, 0, kTries, kPauseMs);
}

int SerialHead::BeginStandby()
{
    return Halt();
}

int SerialHead::EndStandby()
{
    const int code = Run();
    return code != kSuccess ? code : ApplyPixelClock(m_clock, 0);
}

int SerialHead::SetTriggerMode(uint32_t triggered)
{
    const uint32_t on = triggered != 0;
    if (on == m_triggered)
        return kSuccess;
    int code = m_chip.Modify(Mode, Triggered, on ? Triggered | Clocked : 0u);
    if (code == kSuccess)
        code = WaitForBoard(2);
    if (code == kSuccess)
        m_triggered = on;
    return code;
}

// ---- Clock and frame rate

int SerialHead::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(m_model.clocks, minimum, maximum);
}

// A change that fails half way leaves a head that can't show images, so it goes back.
int SerialHead::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!IsClockAllowed(clock, m_model.clocks))
        return kInvalidParameter;
    const int code = ChangeClock(clock);
    // m_clock holds the previous clock until the whole change has succeeded. The caller gets the
    // first error, whether or not going back works.
    if (code == kSuccess)
        m_clock = clock;
    else if (m_clock != 0)
        ChangeClock(m_clock);
    return code;
}

// The steps of a line take about the same time at each clock.
SerialHead::FrameTime SerialHead::TimeAt(uint32_t clock)
{
    // In us. At 31 MHz a period is 7 + 1 + 24.94 = 32.94 and the fixed part about 19004, so 22
    // periods make a frame of 19728 us, or 50.7 fps.
    const double period = StepsAt(clock) + GapAt(clock) + 773.0 / clock;
    return {period, 577 * period - 1.0 / clock};
}

int SerialHead::ChangeClock(uint32_t clock)
{
    constexpr uint32_t kBoardSettlesMs = 14, kSlowest = 5, kUsbBoard = 0x40, kGigeBoard = 0x80;
    int code = Halt();
    if (code == kSuccess)
        code = ClassicSensor::ApplyPixelClock(clock, 0);
    platform::SleepMs(kBoardSettlesMs);
    // The low 18 bits stay. The clock is stored as its distance from 5 MHz, so 20 becomes 15. A
    // clock below 5 would wrap, but neither model's range has one.
    if (code == kSuccess)
        code = m_chip.Modify(ClockSetting, ~0x3FFFFu, (clock - kSlowest) << 21 | 0xC0000);
    if (code == kSuccess)
        code = Run();
    if (code == kSuccess)
        code = RestoreLevels();
    const uint32_t board = m_device.link.board.type;
    if (code == kSuccess && (board & (kUsbBoard | kGigeBoard)))
        code = m_chip.Write(Shifted(BoardKind), board & kUsbBoard ? 0x04000000 : 0);

    // The fields hold one less than the value: 7 steps and a gap of 1 become 6 and 0. StepsAt
    // gives 6 to 11, which fits 4 bits.
    const uint32_t steps = StepsAt(clock) - 1, gap = GapAt(clock) - 1;
    // Timing has to be free of Applying before it is written, hence the poll in front. Its low 15
    // bits, the periods among them, are kept, with bit 0 set.
    if (code == kSuccess)
        code = m_chip.Run({
            Chip::Step::Poll(Timing, Applying, 0, kTries, kPauseMs),
            Chip::Step::Modify(Timing, ~0x7FFFu, (gap << 8 | steps << 4 | steps) << 15 | Applying | 1),
            Chip::Step::Modify(Mode, Triggered | kTestImageBits,
                               Clocked | (m_triggered ? Triggered : 0u) | TestImageBits(m_testImage)),
            {Shifted(Commit), kCommitAll},
        });
    return code != kSuccess ? code : WritePeriods(m_periods);
}

int SerialHead::RestoreLevels()
{
    // A level that was never set has no word and is left as the head has it. m_autoWord has a
    // value from the start, so automatic gain is written in any case, after the manual gain.
    const std::pair<Address, std::optional<uint32_t>> words[]{
        {BlackLevel, m_blackLevelWord}, {Gain, m_gainWord}, {AutoGainControl, m_autoWord}};
    for (const auto& [address, word] : words)
        if (word)
            if (const int code = m_chip.Write(Shifted(address), *word); code != kSuccess)
                return code;
    return kSuccess;
}

int SerialHead::WritePeriods(uint32_t periods)
{
    // Waits for the previous write, not for its own, so whoever writes Timing next has to poll
    // again. 22 periods are stored as 21.
    int code = m_chip.Poll(Timing, Applying, 0, kTries, kPauseMs);
    if (code == kSuccess)
        code = m_chip.Modify(Timing, kPeriodBits, (periods - 1) << 1 | Applying);
    if (code == kSuccess)
        m_periods = periods;
    return code;
}

int SerialHead::GetFrameRate(const Now&, double* fps)
{
    return Give(fps, m_clock ? TimeAt(m_clock).Fps(m_periods) : 0);
}

int SerialHead::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    if (m_clock == 0)
        return kFailure;
    const FrameTime time = TimeAt(m_clock);
    *minimum = 1 / time.Fps(kFewestPeriods);
    *maximum = 1 / time.Fps(kMostPeriods);
    *increment = time.periodUs / 1e6;
    return kSuccess;
}

int SerialHead::SetFrameRate(double fps, const Now&, double* reached)
{
    // The limits are handed out as times, so 1 / time may come back a last digit outside them.
    constexpr double kRoundingError = 1e-9;
    const FrameTime time = TimeAt(std::max(m_clock, 1u));
    const bool isPossible = m_clock != 0 && fps >= time.Fps(kMostPeriods) * (1 - kRoundingError) &&
                            fps <= time.Fps(kFewestPeriods) * (1 + kRoundingError);
    if (!isPossible)
        return Give(reached, 0, kInvalidParameter);
    // Solves TimeAt for the periods, to the nearest one. At 31 MHz 50 fps ask for 30.2, so 30 are
    // written and 50.02 fps reached.
    const uint32_t periods = ToU32((1e6 / fps - time.fixedUs) / time.periodUs + 0.5);
    const int code = WritePeriods(std::clamp(periods, kFewestPeriods, kMostPeriods));
    return code != kSuccess ? Give(reached, 0, code) : GetFrameRate({}, reached);
}

int SerialHead::SetAoi(const Rect& area, bool)
{
    return IsWindowValid(area) ? kSuccess : kInvalidParameter;
}

// ---- Levels

int SerialHead::WriteGain(uint32_t code)
{
    constexpr uint32_t kCodeBits = 0x0FFFFFFE;
    uint32_t word = 0;
    if (const int failure = m_chip.Read(Shifted(Gain), &word); failure != kSuccess)
        return failure;
    // The code begins at bit 1, and the bits around its field are kept. Boost doubles the code, so
    // a gain of 100 becomes 0x200000, which still fits.
    word = (word & ~kCodeBits) | ((m_gainBoost ? 2 * code : code) << 1 & kCodeBits);
    const int failure = m_chip.Write(Shifted(Gain), word);
    if (failure == kSuccess)
        m_gainWord = word;
    return failure;
}

int SerialHead::SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t)
{
    if (*master == kKeep)
        return kSuccess;
    if (*master > 100)
        return kInvalidParameter;
    const int code = WriteGain(GainToCode(*master));
    if (code == kSuccess)
        m_gain = *master;
    return code;
}

int SerialHead::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t*, uint32_t*, uint32_t*)
{
    return Give(master, gain > 100 ? 0 : GainToPercent(gain));
}

int SerialHead::SetGainBoost(uint32_t on)
{
    if (on > 1)
        return kSuccess;
    // WriteGain reads m_gainBoost, so it has to change before the call and go back if that fails.
    const uint32_t before = std::exchange(m_gainBoost, on);
    const int code = WriteGain(GainToCode(m_gain));
    if (code != kSuccess)
        m_gainBoost = before;
    return code;
}

int SerialHead::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    constexpr uint32_t kOffsetBits = 0x03FFF000, kMiddle = 128;
    if (offset == kKeep)
        return kSuccess;
    if (offset > 255)
        return kInvalidParameter;
    uint32_t word = 0;
    if (const int code = m_chip.Read(Shifted(BlackLevel), &word); code != kSuccess)
        return code;
    const bool begins = automatic == 1 && !(word & AutoBlackLevel); // from the middle
    // The offset runs backwards in the register: 0 is stored as 255 and 255 as 0. The call that
    // switches automatic on ignores its offset; later calls use theirs.
    word = (word & ~(kOffsetBits | AutoBlackLevel)) | (begins ? kMiddle : 255 - offset) << 18;
    word |= automatic == 1 ? AutoBlackLevel : 0u;
    const int code = m_chip.Write(Shifted(BlackLevel), word);
    if (code == kSuccess)
        m_blackLevelWord = word;
    return code;
}

// ---- Automatic gain

int SerialHead::GetSensorAutoState(uint32_t* functions)
{
    uint32_t word = 0;
    const int code = m_chip.Read(Shifted(AutoGainControl), &word);
    return Give(functions, word & AutoGainRuns ? kAutoGain : 0, code);
}

int SerialHead::SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t* gain, double*)
{
    constexpr uint32_t kSettings = 0xFE000FFF;
    *gain = kKeep;
    if (function != VY_AUTO_SET_SENSOR_GAIN)
        return kNotSupported;
    uint32_t word = 0;
    int code = m_chip.Read(Shifted(AutoGainControl), &word);
    // Taken from the head before the write. Switching off what was already off must not replace
    // the manual gain.
    const bool wasOn = word & AutoGainRuns;
    if (code == kSuccess && on)
        code = m_chip.Write(Shifted(Commit), kCommitAll);
    word = on ? (word & kSettings) | kAutoGainOn : word & ~AutoGainRuns;
    if (code == kSuccess)
        code = m_chip.Write(Shifted(AutoGainControl), word);
    if (code != kSuccess)
        return code;
    m_autoWord = word;
    return wasOn && !on ? KeepAutoGain(gain) : kSuccess;
}

// The manual gain goes on from there.
int SerialHead::KeepAutoGain(uint32_t* gain)
{
    uint32_t reached = 0;
    int code = ReadAutoGain(&reached);
    if (code == kSuccess)
        code = WriteGain(reached);
    // m_gain gets the step at or below the code. On failure the caller's gain stays at the kKeep
    // that SwitchAutomatic put there.
    if (code == kSuccess)
        *gain = m_gain = CodeToGain(reached);
    return code;
}

int SerialHead::ReadAutoGain(uint32_t* reached)
{
    constexpr uint32_t kCodeBits = 0x07FFFFFF;
    uint32_t word = 0;
    const int code = m_chip.Read(Shifted(GainInUse), &word);
    return Give(reached, word >> 1 & kCodeBits, code);
}

int SerialHead::GetAutoGainReached(uint32_t* gain)
{
    uint32_t reached = 0;
    const int code = ReadAutoGain(&reached);
    return code != kSuccess ? code : Give(gain, CodeToGain(reached));
}

// ---- Test images

int SerialHead::GetSupportedTestImages(uint32_t* images)
{
    *images = 0;
    for (const TestImage& row : kTestImages)
        *images |= row.image;
    return kSuccess;
}

int SerialHead::SetTestImage(uint32_t image, uint32_t)
{
    // Has to come before TestImageBits, which would dereference the end of the table for an
    // unknown image.
    if (!std::ranges::count(kTestImages, image, &TestImage::image))
        return kNotSupportedByCamera;
    const int code = m_chip.Modify(Mode, kTestImageBits, TestImageBits(image));
    if (code == kSuccess)
        m_testImage = image;
    return code;
}
