/*
 * Adapts the general code for skipping Micron sensors to one model: it supplies tables and row
 * timing, and overrides what differs in triggering, clock, gain, black level and test images.
 * InitSensor has to run first, as it loads the calibration from the camera's memory and records
 * the black target and levels that the sensor starts with. Setters then keep the gains and manual
 * black levels as they were asked for. SetTestImage overwrites those registers and uses both
 * records to bring the normal picture back. The calibration, if there is one, decides how an
 * offset becomes register values.
 */
#include "camera/classic/mt9m001.h"

#include "base/errors.h"
#include "link/control.h"

#include <algorithm>
#include <cstring>

namespace {

enum Address : uint8_t
{
    RestartFrame = 0x0B,
    BlackTarget = 0x4E,
    BlackLevel1 = 0x60, // one for each color of the mosaic
    BlackLevel2 = 0x61,
    BlackLevelControl = 0x62,
    BlackLevel3 = 0x63,
    BlackLevel4 = 0x64,
};
// Entry n belongs to channel n of a Channels array. The addresses have a gap, since 0x62 is the
// control register.
constexpr uint8_t kBlackLevels[]{BlackLevel1, BlackLevel2, BlackLevel3, BlackLevel4};
constexpr uint16_t kManualBlackLevel = 0x0001; // in BlackLevelControl

constexpr uint32_t kFirstColumn = 20, kFirstRow = 12; // before them are dark pixels
constexpr uint32_t kFixedClock = 24;
constexpr uint16_t kNormalGain = 0x0003;

constexpr ClockBand kClocks[]{
    {.boards = kUsb2Boards, .minimum = 5, .maximum = 48, .base = 36, .perFactor = 7},
    {.boards = kClassicGigeBoards, .minimum = 2, .maximum = 61},
};
constexpr ImageFormatRecord kFormats[]{
    {.id = 25},
    {.id = 8, .y = 32},
    {.id = 9, .y = 152},
    {.id = 28, .x = 128},
    {.id = 27, .x = 128, .y = 128},
    {.id = 11, .x = 160, .y = 272},
    {.id = 29, .x = 240, .y = 212},
    {.id = 12, .x = 240, .y = 272},
    {.id = 24, .x = 256, .y = 224},
    {.id = 13, .y = 16, .modeC = 0x3},
    {.id = 14, .y = 76, .modeC = 0x3},
    {.id = 15, .x = 120, .y = 136, .modeC = 0x3},
    {.id = 16, .x = 144, .y = 112, .modeC = 0x3},
    {.id = 17, .x = 176, .y = 80, .modeC = 0x3},
    {.id = 18, .y = 8, .modeC = 0xC},
    {.id = 19, .x = 200, .y = 96, .modeC = 0x3},
};
constexpr ExtendedRegister kExtendedRegisters[]{
    {BlackLevelControl}, {BlackTarget},  {BlackLevel1}, {BlackLevel2}, {BlackLevel3}, {BlackLevel4},
    {0x01, 0xFFFE},      {0x02, 0xFFFE}, {0x03},        {0x04},        {0x05},        {0x06},
};
constexpr MicronModel kModel{
    .colors = {{
        {{1.08, -0.02, 0.0, -0.32, 1.53, -0.21, 0.0, -0.58, 1.58}, 5, 0, 4},
        {{1.08, -0.02, -0.06, -0.2, 1.4, -0.2, 0.0, -0.55, 1.55}, 6, 0, 6},
        {{1.05, -0.05, 0.0, -0.3, 1.5, -0.2, 0.0, -0.55, 1.55}, 3, 0, 7},
    }},
    .clocks = kClocks,
    .formats = kFormats,
    .extendedRegisters = kExtendedRegisters,
    .testImages = VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK | MicronModel::kValueImage,
};

// The register counts from its middle.
constexpr uint16_t kMiddle = 0x100;

}

MT9M001::MT9M001(uint16_t sensorId, CDriverBase& device) : MicronSkippingSensor(sensorId, device, kModel) {}

int MT9M001::InitSensor(uint32_t)
{
    int code = m_chip.Run({
        {HorizontalBlanking, 0x0060},
        Chip::Step::Modify(ReadMode1, 0, 0x0600),
        {0x4F, 0x0004},
        {0x40, 0x0004},
        {0x42, kNormalGain},
        {0x43, kNormalGain},
        {0x41, 0x0000},
        {BlackTarget, 0x0006},
    });
    // The calibration can bring its own black target, so the target is read back after it.
    // SetTestImage returns to the target and levels read here.
    if (code == kSuccess)
        code = LoadCalibration();
    if (code == kSuccess)
        code = m_chip.Read(BlackTarget, &m_blackTarget);
    for (size_t n = 0; n < kChannels && code == kSuccess; ++n)
        code = m_chip.Read(kBlackLevels[n], &m_blackLevels[n]);
    return code == kSuccess ? StartImageClock() : code;
}

int MT9M001::Restart()
{
    return m_chip.Modify(RestartFrame, 0, 1);
}

int MT9M001::SetTriggerMode(uint32_t triggered)
{
    int code = kSuccess;
    {
        std::optional<CaptureHold> hold;
        // These boards change the mode without a capture hold and return before the pulse below.
        const bool goesOn = m_device.link.board.blockStatus && m_device.link.board.IsUsb2();
        if (!goesOn)
            hold.emplace(m_device.link);
        code = m_chip.Modify(ReadMode1, kSnapshot, triggered ? kSnapshot : 0);
        if (code == kSuccess) {
            // Stored as soon as the sensor has the mode, even if the restart then fails, because
            // ApplyPixelClock goes by it.
            m_triggered = triggered != 0;
            code = Restart();
        }
        if (code == kSuccess)
            code = WaitForBoard();
        if (goesOn)
            return code;
    }
    // The hold, if there was one, ended with the block above, so the pulse goes out after its
    // release.
    if (!m_triggered && !m_device.link.board.IsGigE()) {
        for (const uint8_t line : {0, 4, 0}) { // a pulse
            CameraMessage message{0x0F40, {0, 4, line, 0}};
            m_device.messages.Send(&message, 6);
        }
    }
    return code;
}

// ---- Timing and area

// These cameras run with the clock that their board starts with.
bool MT9M001::HasFixedClock() const
{
    return m_sensorId == 60 || m_sensorId == 61;
}

std::optional<ClockRange> MT9M001::GetClockRange() const
{
    return HasFixedClock() ? ClockRange{kFixedClock, kFixedClock} : MicronSensor::GetClockRange();
}

int MT9M001::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    // The range has a single value here, so there is nothing to write and no reason to hold the
    // capture.
    if (HasFixedClock())
        return kSuccess;
    CaptureHold hold(m_device.link);
    int code = ClassicSensor::ApplyPixelClock(clock, 0);
    if (code == kSuccess && !m_triggered)
        code = Restart();
    return code == kSuccess ? WaitForBoard() : code;
}

RowTiming MT9M001::Timing(const Rect& area) const
{
    // A row takes at least 552 clocks, and the two cases meet at a width of 230, as 230 + 322 =
    // 552. A width of 1280 gives 1602. The longest frame is the rows read plus the most blank
    // rows: height + 1 + 2047.
    return {.rowClocks = area.width() > 230 ? area.width() + 322.0 : 552.0,
            .readRows = area.height() + 1,
            .minBlank = ByTimingLevel(148, 48),
            .maxBlank = 2047,
            .longestFrame = area.height() + 2048,
            .roundsBlank = true,
            .roundsShutter = true,
            .flashOffsetRows = 8};
}

int MT9M001::WriteBlankRows(uint32_t rows)
{
    CaptureHold hold(m_device.link);
    return MicronSensor::WriteBlankRows(rows);
}

int MT9M001::ProgramWindow(const Rect& area)
{
    return WriteTogether([&] { return WriteWindow(WindowOf(area, kFirstColumn, kFirstRow)); });
}

// ---- Gain

// Steps of an eighth, then whole ones from 96 on. The highest gain of mono sensors doubles the last eighth.
uint16_t MT9M001::GainToRegister(uint32_t gain) const
{
    gain = std::min(gain, 100u);
    if (gain == 100 && !IsColor())
        return 0x023F;
    // With an offset of 1, gains 0 to 52 become 11 to 63. From 53 on, six steps of gain share one
    // register value: 53 gives 96, 59 gives 97, and 99 gives 103, the highest. An offset of 2
    // starts at 12 and changes over one step earlier, so both ranges end at the same values.
    const uint32_t eighths = 54 - GainOffset();
    const uint32_t value = gain < eighths ? gain + 10 + GainOffset() : (gain - eighths) / 6 + 96;
    return static_cast<uint16_t>(std::min(value, 103u));
}

int MT9M001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const uint32_t value = GainToRegister(std::min(gain, 99u));
    // Turns the register value back into a factor, where 1.25 counts as 100 percent. Value 11
    // gives 10 / 8 = 1.25 and so 100, 63 gives 7.75 and 620, and 96 gives 8.25 and 660. Gains from
    // 100 on don't fit this formula and are answered with 1300.
    const double factor = value <= 64 ? (value - 1) * 0.125 : value - 87.75;
    const auto percent = static_cast<uint32_t>(factor * 80 + 0.5);
    return AnswerGainFactor(gain < 100 ? percent : 1300, {master, red, green, blue});
}

int MT9M001::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t clock)
{
    // Copied before the call, because the base class gets the pointers and may change what they
    // point to.
    const std::array given{*master, *red, *green, *blue};
    const int code = MicronSkippingSensor::SetHardwareGain(master, red, green, blue, clock);
    if (code != kSuccess)
        return code;
    // A channel that was to be kept retains its earlier request, so m_gains describes the full
    // setting and not just the last call.
    std::ranges::transform(given, m_gains, m_gains.begin(),
                           [](uint32_t gain, uint32_t old) { return gain == camera::kKeep ? old : gain; });
    return kSuccess;
}

int MT9M001::RestoreGains()
{
    // Works on a copy and calls the base class directly, so the stored requests stay as they are.
    // Channels that were not set yet still hold kKeep.
    auto gains = m_gains;
    return MicronSkippingSensor::SetHardwareGain(&gains[0], &gains[1], &gains[2], &gains[3], 0);
}

int MT9M001::SetGainBoost(uint32_t on)
{
    return WriteGainBoost(on == 1, kNormalGain, kNormalGain);
}

// ---- Black level

int MT9M001::LoadCalibration()
{
    constexpr uint32_t kCalibrationAddress = 0x1000;
    constexpr uint8_t kFollows = 0xA8;
    struct Table
    {
        uint8_t tag;
        uint8_t values[2 * kChannels]; // high bytes first

        std::optional<Channels> Read(uint16_t middle) const
        {
            Channels channels{};
            // The exclusive or with kMiddle turns a register value into one that rises steadily:
            // 0x1FF becomes 0xFF, 0 becomes 0x100 and 1 becomes 0x101. BlackLevels can then
            // calculate with it and turns the result back in the same way. The slope is a plain
            // number and is read with 0.
            for (size_t n = 0; n < kChannels; ++n)
                channels[n] = static_cast<uint16_t>((values[2 * n] << 8 | values[2 * n + 1]) ^ middle);
            return tag == kFollows ? std::optional(channels) : std::nullopt;
        }
    };
    struct Block
    {
        char name[4];
        uint8_t version;
        uint8_t unused[4];
        char targetMark[3];
        uint8_t target;
        Table atLeastGain, atHighGain, slope;
    } block{};
    // The block is filled as raw bytes, so it must have no padding: 13 bytes and three tables of
    // 9.
    static_assert(sizeof(Block) == 40);

    m_calibration.reset();
    // Many cameras have no such memory.
    m_device.driver.DeviceRead(FactoryBlocks, kCalibrationAddress, &block, sizeof block,
                               m_device.driver.GetDeviceId());
    // The result of the read is not looked at. The block starts out as zeros, so if nothing was
    // read the name doesn't match, and the camera goes on without calibration.
    if (std::memcmp(block.name, "NF1", 3) != 0 || block.version < 8)
        return kSuccess;
    // Without a slope there is no calibration. Either of the other two tables may be missing and
    // then counts as zeros.
    if (const auto slope = block.slope.Read(0))
        m_calibration = {block.atLeastGain.Read(kMiddle).value_or(Channels{}),
                         block.atHighGain.Read(kMiddle).value_or(Channels{}), *slope};
    // Three bytes are compared, so the mark must end with a zero. A target of 0 leaves the one
    // from InitSensor.
    const bool hasTarget = std::memcmp(block.targetMark, "4N", 3) == 0 && block.target != 0;
    return hasTarget ? m_chip.Write(BlackTarget, block.target) : kSuccess;
}

int MT9M001::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = !m_calibration;
    *offset = facts.blackLevelOffset;
    return kSuccess;
}

int MT9M001::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t masterGain)
{
    if (automatic != 0) {
        // Forgotten first, so that SetTestImage doesn't bring them back. RecalibrateBlackLevel
        // then writes a control value in which the bit kManualBlackLevel is clear.
        m_manualBlackLevels.reset();
        return RecalibrateBlackLevel();
    }
    int code = m_chip.Modify(BlackLevelControl, 0, kManualBlackLevel);
    // With kKeep the sensor stops adjusting and stays at the levels in its registers, and nothing
    // new is stored for SetTestImage.
    if (code != kSuccess || offset == camera::kKeep)
        return code;
    const Channels levels = BlackLevels(offset, masterGain);
    code = WriteBlackLevels(levels);
    if (code == kSuccess)
        m_manualBlackLevels = levels;
    return code;
}

// The sensor measures its black level anew after a change of gain.
int MT9M001::RecalibrateBlackLevel()
{
    constexpr uint16_t kOtherGain = 0x0400;
    int code = m_chip.Run({{BlackLevelControl, 0x1498}, Chip::Step::Wait(310)});
    uint16_t gain = 0;
    if (code == kSuccess)
        code = m_chip.Read(GreenGain1, &gain);
    // Another gain is written and the old one straight after it. That is the change that starts
    // the measurement, and the gain ends as it was.
    return code == kSuccess ? m_chip.Run({{GreenGain1, gain + uint32_t{kOtherGain}}, {GreenGain1, gain}})
                            : code;
}

MT9M001::Channels MT9M001::BlackLevels(uint32_t offset, uint32_t masterGain) const
{
    const auto sixth = static_cast<uint16_t>(offset / 6);
    if (!m_calibration && IsColor())
        return {sixth, sixth, sixth, sixth};
    if (!m_calibration) {
        // This equals a sixth plus twice the remainder, so these two channels take the fine steps
        // between sixths. An offset of 63 gives 10 + 2 * 3 = 16, and 66 gives 11.
        const auto others = static_cast<uint16_t>(2 * offset - 11 * sixth);
        return {static_cast<uint16_t>(sixth + 6), static_cast<uint16_t>(sixth + 6), others, others};
    }
    constexpr int kHighGain = 52;
    const auto gain = static_cast<int>(std::min<uint32_t>(masterGain, kHighGain));
    Channels levels{};
    for (size_t n = 0; n < kChannels; ++n) {
        const int least = m_calibration->atLeastGain[n];
        // The base moves in a straight line between the two calibrated gains, and the offset comes
        // on top. With 256 at the least gain, 308 at the high one and a gain of 26, the base is
        // 282. A slope of 51 and an offset of 100 add 20 + 33, and 335 becomes 79 in the register.
        const int base = least + (m_calibration->atHighGain[n] - least) * gain / kHighGain;
        const uint32_t wanted = m_calibration->slope[n] * offset / 255 + offset / 3;
        levels[n] = static_cast<uint16_t>((wanted + static_cast<uint32_t>(base)) ^ kMiddle);
    }
    return levels;
}

int MT9M001::WriteBlackLevels(const Channels& levels)
{
    return m_chip.Run({{BlackLevel1, levels[0]},
                       {BlackLevel2, levels[1]},
                       {BlackLevel3, levels[2]},
                       {BlackLevel4, levels[3]}});
}

// ---- Test images

int MT9M001::SetTestImage(uint32_t image, uint32_t value)
{
    using Step = Chip::Step;
    // Both bits are in the mask, so setting one kind of test image clears the other.
    const auto output = [](uint32_t bits) {
        return Step::Modify(OutputControl, TestPattern | TestValue, bits);
    };
    // Also clears the manual bit, so the sensor adjusts itself again from the levels it started
    // with.
    const auto restoreLevels = [this] {
        const int code = m_chip.Run({{BlackTarget, m_blackTarget}, Step::Modify(BlackLevelControl, 1, 0)});
        return code == kSuccess ? WriteBlackLevels(m_blackLevels) : code;
    };
    // The sensor takes its black level from other rows for a while.
    const auto settle = [this](uint32_t blankRows, uint32_t ms) {
        // The blanking is changed just for the wait and then goes back to m_blankRows, which keeps
        // the frame rate.
        return m_chip.Run({{VerticalBlanking, blankRows}, Step::Wait(ms), {VerticalBlanking, m_blankRows}});
    };
    return Guarded([&] {
        switch (image) {
        case VY_TEST_IMAGE_OFF:
            Check(m_chip.Run({output(0)}));
            Check(restoreLevels());
            Check(settle(0, 110));
            Check(RestoreGains());
            // restoreLevels has cleared the manual bit, so levels set by the user must be written
            // again, after the sensor has settled.
            if (m_manualBlackLevels) {
                Check(m_chip.Modify(BlackLevelControl, 0, kManualBlackLevel));
                Check(WriteBlackLevels(*m_manualBlackLevels));
            }
            break;
        case VY_TEST_IMAGE_WHITE:
            Check(m_chip.Run({output(0)}));
            // The black image sets the gains to 0, so they come back before the raised black
            // levels can make the picture white.
            Check(RestoreGains());
            Check(m_chip.Run({{BlackTarget, 0xFF}, Step::Modify(BlackLevelControl, 0, kManualBlackLevel)}));
            Check(WriteBlackLevels({0xFF, 0xFF, 0xFF, 0xFF}));
            break;
        case VY_TEST_IMAGE_BLACK:
            Check(m_chip.Run({output(TestPattern), {GlobalGain, 0}}));
            Check(restoreLevels());
            Check(settle(0x19, 110));
            // These zeros go straight to the registers and not into m_gains, so RestoreGains can
            // still undo them.
            Check(m_chip.Run({{GreenGain1, 0}, {BlueGain, 0}, {RedGain, 0}, {GreenGain2, 0}}));
            break;
        case MicronModel::kValueImage:
            // The range is checked before the first write, so a bad value leaves the picture as it
            // is.
            CheckRange(value, 0, MicronModel::kHighestTestValue, 1);
            Check(m_chip.Run({Step::Modify(OutputControl, TestPattern, 0)}));
            Check(restoreLevels());
            Check(settle(0x19, 200));
            Check(RestoreGains());
            // The test value is switched on last, because the sensor has to settle on a real
            // picture first.
            Check(m_chip.Run({output(TestValue), {TestData, value}}));
            break;
        default:
            throw VYIErrorException(kNotSupportedByCamera);
        }
    });
}
