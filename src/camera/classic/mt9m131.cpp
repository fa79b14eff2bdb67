/*
 * Runs the MT9M131 on top of MicronSocSensor: tables describe its colors, clock, formats and
 * registers, and the methods add what is special to this sensor. InitSensor comes first, since it
 * writes the basic registers, reads the black level and then sets the pixel clock. SetSubsampling
 * keeps the skip factors from which Timing and ProgramWindow compute rows and columns. While a
 * test image is on, the sensor's gains are zero and those of the scene wait in m_gains. Both gain
 * setters therefore go through ChangeGains, which brings the gains back for the change and hides
 * them again.
 */
#include "camera/classic/mt9m131.h"

#include "camera/factors.h"
#include "link/control.h"
#include "oslib/one_of.h"

namespace {

constexpr uint8_t kTestControl = 0x22, kClockB = 0x3B, kClockA = 0x3F;
constexpr uint16_t kShowsScene = 0x0100; // in kTestControl

constexpr uint32_t kFirstColumn = 26, kFirstRow = 8; // before them are dark pixels
constexpr uint32_t kLowestClock = 5, kHighestClock = 40;

constexpr ClockBand kClocks[]{{.minimum = kLowestClock, .maximum = kHighestClock}};
constexpr uint32_t kSkipped2 = camera::BothWays(2), kSkipped4 = camera::BothWays(4);
constexpr ImageFormatRecord kFormats[]{
    {.id = 25},
    {.id = 8},
    {.id = 9},
    {.id = 28},
    {.id = 27},
    {.id = 11},
    {.id = 29},
    {.id = 12},
    {.id = 24},
    {.id = 13, .modeC = kSkipped2},
    {.id = 14, .modeC = kSkipped2},
    {.id = 15, .modeC = kSkipped2},
    {.id = 16, .modeC = kSkipped2},
    {.id = 17, .modeC = kSkipped2},
    {.id = 18, .modeC = kSkipped4},
    {.id = 19, .modeC = kSkipped2},
};
constexpr ExtendedRegister kExtendedRegisters[]{{0x62}, {0x4E}, {0x60}, {0x61}, {0x63}, {0x2B},
                                                {0x2C}, {0x2D}, {0x2E}, {0x2F}, {0x41}, {0x20}};
// Each row of three color factors sums to 1, as in -0.35 + 1.5 - 0.15, so a grey pixel stays grey.
constexpr MicronModel kModel{
    .colors = {{
        {{1.08, -0.08, 0.0, -0.35, 1.5, -0.15, -0.11, -0.7, 1.81}, 15, 0, 25},
        {{1.16, -0.09, -0.07, -0.36, 1.52, -0.16, -0.06, -0.67, 1.73}, 18, 0, 18},
        {{1.05, -0.01, -0.04, -0.42, 1.59, -0.17, -0.08, -0.7, 1.78}, 6, 0, 20},
    }},
    .clocks = kClocks,
    .formats = kFormats,
    .extendedRegisters = kExtendedRegisters,
    .testImages = VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK,
};

}

MT9M131::MT9M131(uint16_t sensorId, CDriverBase& device)
    : MicronSocSensor(sensorId, device, kModel,
                      {.gainsPerStep = 5, .gainScale = 0.451, .gainGrowth = 0.7455, .leastBlackLevel = 10})
{
}

bool MT9M131::IsColor() const
{
    return !IsOneOf(m_sensorId, {20, 36, 86});
}

int MT9M131::GetSensorInfo(SensorInfoRecord* info)
{
    ClassicSensor::GetSensorInfo(info);
    if (IsOneOf(m_sensorId, {66, 67, 588})) // these are told to have only a master gain
        info->redGain = info->greenGain = info->blueGain = 0;
    return kSuccess;
}

int MT9M131::InitSensor(uint32_t)
{
    using Step = Chip::Step;
    m_testImage = VY_TEST_IMAGE_OFF; // the sensor was off
    int code = m_chip.Write(HorizontalBlanking, 0x00D8);
    if (code == kSuccess)
        code = RunOnSecondPage({Step::Modify(0x3A, 0, 0x1000), {0x05, 0x0000}, {0x06, 0x0010}});
    if (code == kSuccess)
        code = m_chip.Run({
            {0xC8, 0x000B},
            {0x5F, 0x0A01},
            {0x33, 0x1B49},
            {0x24, 0x806F},
            {ReadMode, 0x0000},
            {0x3D, 0x211E},
            {0x3E, 0x2021},
            Step::Wait(210),
            {AllGains, 0x003F},
            Step::Wait(210),
            {AllGains, 0x0026},
        });
    if (code == kSuccess)
        code = ReadBlackLevel();
    // Setting the link's present clock anew also writes kClockA and kClockB, which depend on it.
    if (code == kSuccess)
        code = ApplyPixelClock(m_device.link.GetPixelClock(), 1);
    return code == kSuccess ? StartImageClock() : code;
}

// The sensor gets twice the clock of its pixels.
int MT9M131::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    int code = kSuccess;
    {
        // The capture is held only while the clock itself changes; the two registers follow after
        // the hold has ended.
        CaptureHold hold(m_device.link);
        code = ClassicSensor::ApplyPixelClock(2 * clock, 0);
    }
    // Grows linearly from 0 at a clock of 5 to most at 40, rounded down. At 24, share(14) is 14 *
    // 19 / 35 = 7 and share(6) is 3, so kClockA gets 0x1020 and kClockB 25.
    const auto share = [clock](uint32_t most) {
        return most * (clock - kLowestClock) / (kHighestClock - kLowestClock);
    };
    return code == kSuccess ? m_chip.Run({{kClockA, (9 + share(14)) << 8 | 0x20}, {kClockB, 22 + share(6)}})
                            : code;
}

RowTiming MT9M131::Timing(const Rect& area) const
{
    // A width below 112 counts as 107 columns, so very narrow areas gain no speed: 1280 columns
    // take 1498 clocks, 64 take 325.
    return {.rowClocks = (area.width() < 112 ? 107 : area.width()) + 218.0,
            .readRows = area.height() + (m_factorY > 1 ? 0 : 2),
            .minBlank = 42,
            .maxBlank = 32767,
            .longestFrame = area.height() + 32768,
            .flashOffsetRows = 2,
            .flashOffsetHasBoardLag = true};
}

int MT9M131::ProgramWindow(const Rect& area)
{
    // Skipping needs a few columns more. By 2, an area 640 wide at x0 = 100 begins at column 200 +
    // 26 + 2 = 228 and has 1280 + 5 = 1285 columns.
    const uint32_t moreColumns = m_factorX == 4 ? 13 : m_factorX == 2 ? 5 : 2;
    return WriteWindow({.row = m_factorY * area.y0 + kFirstRow,
                        .column = m_factorX * area.x0 + kFirstColumn + (m_factorX > 1 ? 2 : 0),
                        .rows = m_factorY * area.height() + 2,
                        .columns = m_factorX * area.width() + moreColumns});
}

int MT9M131::SetSubsampling(uint32_t mode)
{
    const uint32_t x = camera::FactorX(mode), y = camera::FactorY(mode);
    // Bits 2 and 3 skip by 2 in rows and columns, bits 4 and 5 by 4: 2 both ways gives 0x000C, 4
    // both ways 0x0030.
    const int code = m_chip.Modify(ReadMode, 0x003C,
                                   uint32_t{y == 2} << 2 | (x == 2) << 3 | (y == 4) << 4 | (x == 4) << 5);
    if (code != kSuccess)
        return code;
    // Changed only after the sensor has taken the mode, so that window and timing are computed for
    // what it really does.
    m_factorX = x;
    m_factorY = y;
    return kSuccess;
}

// ---- Test images: white by the black level, or black; both without gain

int MT9M131::KeepGains()
{
    int code = kSuccess;
    for (size_t n = 0; n < m_gains.size() && code == kSuccess; ++n)
        code = m_chip.Read(kGains[n], &m_gains[n]);
    return code;
}

int MT9M131::RestoreGains()
{
    int code = kSuccess;
    for (size_t n = 0; n < m_gains.size() && code == kSuccess; ++n)
        code = m_chip.Write(kGains[n], m_gains[n]);
    return code;
}

int MT9M131::SetTestImage(uint32_t image, uint32_t)
{
    if (image > VY_TEST_IMAGE_BLACK)
        return kNotSupportedByCamera;
    const bool on = image != VY_TEST_IMAGE_OFF, wasOn = m_testImage != VY_TEST_IMAGE_OFF;
    if (!on && !wasOn)
        return kSuccess;

    // Between two test images the gains aren't read again: the sensor then has zeros, which would
    // replace those of the scene.
    int code = wasOn ? kSuccess : KeepGains();
    if (code == kSuccess)
        code = m_chip.Run({
            Chip::Step::Modify(kTestControl, kShowsScene, image == VY_TEST_IMAGE_BLACK ? 0 : kShowsScene),
            {BlackLevel, image == VY_TEST_IMAGE_WHITE ? kWhite : m_blackLevel},
        });
    if (code == kSuccess)
        code = on ? m_chip.Write(AllGains, 0) : RestoreGains();
    // Changes last, as ChangeGains and the next call here decide by it whether m_gains holds the
    // scene's gains.
    if (code == kSuccess)
        m_testImage = image;
    return code;
}

int MT9M131::ChangeGains(const std::function<int()>& change)
{
    if (m_testImage == VY_TEST_IMAGE_OFF)
        return change();
    // The change starts from the scene's gains instead of the zeros, and KeepGains then takes over
    // its result.
    int code = RestoreGains();
    if (code == kSuccess)
        code = change();
    if (code == kSuccess)
        code = KeepGains();
    // Runs even after a failure, so that the test image stays without gain. The earlier error is
    // the one returned.
    const int hidden = m_chip.Write(AllGains, 0);
    return code != kSuccess ? code : hidden;
}

int MT9M131::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t clock)
{
    return ChangeGains([&] { return MicronSocSensor::SetHardwareGain(master, red, green, blue, clock); });
}

int MT9M131::SetGainBoost(uint32_t on)
{
    return ChangeGains([&] { return MicronSocSensor::SetGainBoost(on); });
}
