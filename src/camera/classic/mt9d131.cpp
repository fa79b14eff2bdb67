/*
 * Runs a sensor through register writes: start, standby, trigger, pixel clock, readout window,
 * reduction and test images. SetBinning and SetSubsampling both end in Reduce, which keeps the
 * factors and the binning state that ProgramWindow, BlankPixels and Timing calculate with, so a
 * window has to be programmed after the reduction it is meant for. ProgramWindow and Timing share
 * BlankPixels, which keeps the calculated row time in step with the register. While m_triggered is
 * set, the vertical blanking belongs to SetTriggerMode and other writes to it are held back.
 */
#include "camera/classic/mt9d131.h"

#include "base/board_types.h"
#include "camera/factors.h"
#include "link/control.h"
#include "platform/system.h"

#include <bit>
#include <tuple>

namespace {

// ClockDriver is only meaningful through RunOnSecondPage. The same number 0x0A that InitSensor
// writes directly through m_chip isn't this register.
enum Address : uint8_t
{
    Restart = 0x0D,
    ClockDriver = 0x0A, // second page
    Pattern = 0x32,
    BlackCalibration = 0x60,
};
constexpr uint16_t kRestart = 0x0002;
constexpr uint16_t kPattern = 0x8000;           // in Pattern
constexpr uint16_t kRecalibrate = 0x1000;       // in BlackCalibration
constexpr uint32_t kBinned = 0x8000;            // in ReadMode, as the next
// Covers bit 15 and bits 2 to 7, so one Modify with this mask removes whichever reduction was set
// before.
constexpr uint32_t kReduced = kBinned | 0x00FC; // all bits of binning and subsampling
constexpr uint32_t kTriggeredBlankRows = 0x7FFF;

constexpr uint32_t kFirstColumn = 54, kFirstRow = 22; // before them are dark pixels
constexpr uint8_t kBoardWithMemory = board::kGigEKD;

constexpr ClockBand kClocks[]{
    {.boards = kUsb2Boards, .minimum = 5, .maximum = 60, .base = 36, .perFactor = 7},
    {.boards = {board::kGigEKD}, .minimum = 3, .maximum = 60},
    {.boards = kClassicGigeBoards, .minimum = 3, .maximum = 56},
};
// SetBinning knows no factor but 2, so the formats that need a factor of 4 use subsampling
// instead.
constexpr uint32_t kBinned2 = camera::BothWays(2), kSkipped4 = camera::BothWays(4);
constexpr ImageFormatRecord kFormats[]{
    {.id = 20},
    {.id = 30},
    {.id = 25},
    {.id = 8},
    {.id = 9},
    {.id = 28},
    {.id = 27},
    {.id = 11},
    {.id = 29, .modeB = kBinned2},
    {.id = 12, .modeB = kBinned2},
    {.id = 24, .modeB = kBinned2},
    {.id = 13, .modeB = kBinned2},
    {.id = 14, .modeB = kBinned2},
    {.id = 15, .modeC = kSkipped4},
    {.id = 16, .modeC = kSkipped4},
    {.id = 17, .modeB = kBinned2},
    {.id = 18, .modeC = kSkipped4},
    {.id = 19, .modeB = kBinned2},
};
constexpr ExtendedRegister kExtendedRegisters[]{{0x20}};
constexpr MicronModel kModel{
    .colors = {{
        {{1.0, 0.0, 0.0, -0.4, 1.55, -0.15, -0.25, -0.75, 2.0}, 10, 0, 15},
        {{1.1, -0.1, 0.0, -0.4, 1.55, -0.15, -0.25, -0.75, 2.0}, 18, 0, 11},
        {{1.0, 0.0, 0.0, -0.4, 1.55, -0.15, -0.25, -0.75, 2.0}, 6, 0, 12},
    }},
    .clocks = kClocks,
    .formats = kFormats,
    .extendedRegisters = kExtendedRegisters,
    .testImages = VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK,
};

}

MT9D131::MT9D131(uint16_t sensorId, CDriverBase& device)
    : MicronSocSensor(sensorId, device, kModel,
                      {.gainsPerStep = 4, .gainScale = 0.4628, .gainGrowth = 0.7202, .leastBlackLevel = 12})
{
}

// Each step runs only if the one before succeeded, and the first error is returned. The black
// level and the reference are read after the register writes, and the image clock starts last.
int MT9D131::InitSensor(uint32_t)
{
    using Step = Chip::Step;
    // A pattern remembered from before would make the next switch to VY_TEST_IMAGE_OFF recalibrate
    // and wait for nothing.
    m_testImage = VY_TEST_IMAGE_OFF; // the sensor was off
    int code = m_chip.Write(0x0A, 0x0001);
    if (code == kSuccess && m_device.link.board.Is(kBoardWithMemory)) {
        uint32_t value = 128;
        std::ignore = m_device.driver.WriteRegisterBlock( // images come without it, too
            static_cast<uint16_t>(m_device.driver.GetDeviceId()), 2, 0x1000, &value, nullptr, sizeof value);
    }
    if (code == kSuccess)
        code = m_chip.Write(HorizontalBlanking, 0x012E);
    if (code == kSuccess)
        code = RunOnSecondPage({
            Step::Modify(0x09, 0x0003, 0),
            Step::Modify(0x08, 0x07FF, 0),
            Step::Modify(0xC3, 0x0002, 0),
            Step::Modify(0xC3, 0, 0x0001),
            Step::Modify(0x0B, 0x0030, 0),
        });
    if (code == kSuccess)
        code = m_chip.Run({
            Step::Modify(0xF2, 0, 0x000B),
            Step::Modify(ReadMode, 0x0300, 0),
            {BlackLevel, 0x0400},
            {0x5F, 0x0A01},
            {0x3B, 0x0023},
            {0x22, 0x050F},
            {0x42, m_sensorId >= 70 ? 0x0077u : 0x0097u},
        });
    if (code == kSuccess)
        code = ReadBlackLevel();
    if (code == kSuccess)
        code = LowerReference();
    return code == kSuccess ? StartImageClock() : code;
}

// Takes 4 off the low five bits, but only if they hold more than 4: 0x45 becomes 0x41, while 0x44
// stays. The condition also keeps the subtraction from borrowing from the upper bits. The result
// depends on what the register holds now, so a second call lowers it again.
int MT9D131::LowerReference()
{
    constexpr uint8_t kReference = 0x38;
    constexpr uint32_t kValue = 0x1F, kStep = 4;
    uint16_t reference = 0;
    const int code = m_chip.Read(kReference, &reference);
    return code == kSuccess && (reference & kValue) > kStep ? m_chip.Write(kReference, reference - kStep)
                                                            : code;
}

// ---- Standby, which the board completes, and trigger

int MT9D131::BeginStandby()
{
    return m_chip.Modify(Restart, 0, kRestart);
}

// The bit has to be cleared first, because ApplyPixelClock sets it again at its end unless the
// sensor is triggered. The clock is applied even if clearing failed, and the earlier error is the
// one returned.
int MT9D131::EndStandby()
{
    const int code = m_chip.Modify(Restart, kRestart, 0);
    const int clocked = ApplyPixelClock(m_device.link.GetPixelClock(), 1);
    return code != kSuccess ? code : clocked;
}

// Triggered mode parks the vertical blanking at 32767 rows. Leaving it restores m_blankRows and
// then writes the restart bit.
int MT9D131::SetTriggerMode(uint32_t triggered)
{
    CaptureHold hold(m_device.link);
    int code = m_chip.Write(VerticalBlanking, triggered ? kTriggeredBlankRows : m_blankRows);
    if (code == kSuccess && !triggered)
        code = m_chip.Write(Restart, kRestart);
    // Set only after the writes succeeded, since WriteBlankRows and ApplyPixelClock rely on it to
    // tell what the sensor is doing.
    if (code == kSuccess)
        m_triggered = triggered != 0;
    return code;
}

// ---- Timing

// The sensor gets twice the clock of its pixels.
int MT9D131::ApplyPixelClock(uint32_t clock, uint32_t)
{
    // The range applies to the pixel clock, not to the doubled one, and a refused clock leaves the
    // sensor untouched.
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    // The driver value rises with the clock: 4 up to 24, 5 from 25 to 44, 6 from 45. A clock of 36
    // gives 5, and the call below passes on 72.
    const uint32_t driver = clock < 25 ? 4 : clock < 45 ? 5 : 6;
    CaptureHold hold(m_device.link);
    int code = ClassicSensor::ApplyPixelClock(2 * clock, 0);
    if (code == kSuccess)
        code = RunOnSecondPage({Chip::Step::Modify(ClockDriver, 0x0007, driver)});
    return code == kSuccess && !m_triggered ? m_chip.Modify(Restart, 0, kRestart) : code;
}

// Short lines are filled up to the least that the sensor needs for one.
uint32_t MT9D131::BlankPixels(uint32_t width) const
{
    constexpr uint32_t kNarrow = 160;
    // Binned lines from 445 pixels on get a fixed 470. From 160 to 444 the blanking fills the line
    // up to 1115, so 400 pixels get 715; narrower ones get their width plus 1131, so 100 pixels
    // get 1231.
    if (m_binned) {
        if (width + 486 >= 931)
            return 470;
        return width < kNarrow ? width + 1131 : 1115 - width;
    }
    // Without binning, 302 is enough from 171 pixels on. From 160 to 170 the line is filled up to
    // 473, so 165 pixels get 308, and narrower ones get the full 473.
    if (width + 302 >= 473)
        return 302;
    return width < kNarrow ? 473 : 473 - width;
}

RowTiming MT9D131::Timing(const Rect& area) const
{
    // A full line of 1600 pixels without binning takes 302 + 2 + 1600 = 1904 clocks. At factor 1,
    // ProgramWindow likewise reads two columns more than the area has.
    return {.rowClocks = BlankPixels(area.width()) + 2.0 + area.width(),
            .readRows = area.height(),
            .minBlank = 36,
            .maxBlank = 32767,
            .longestFrame = area.height() + 32768,
            .shutterLostClocks = 262,
            .roundsShutter = true,
            .flashOffsetRows = 12,
            .flashOffsetHasBoardLag = true};
}

int MT9D131::WriteBlankRows(uint32_t rows)
{
    // Writing here would overwrite the long blanking of triggered mode. Success is reported all
    // the same, as SetTriggerMode writes m_blankRows when that mode ends.
    return m_triggered ? kSuccess : MicronSensor::WriteBlankRows(rows);
}

// ---- Area

int MT9D131::ProgramWindow(const Rect& area)
{
    const int code = m_chip.Write(HorizontalBlanking, BlankPixels(area.width()));
    if (code != kSuccess)
        return code;
    // The area counts reduced pixels, the window counts those of the sensor. At factor 2, x0 = 100
    // and a width of 800 become column 254 and 1605 columns; at factor 1, a width of 1600 becomes
    // 1602 columns. Rows get no such extra.
    return WriteWindow({.row = m_factorY * area.y0 + kFirstRow,
                        .column = m_factorX * area.x0 + kFirstColumn,
                        .rows = m_factorY * area.height(),
                        .columns = m_factorX * area.width() + (m_factorX > 1 ? 2 * m_factorX + 1 : 2)});
}

int MT9D131::SetBinning(uint32_t mode)
{
    // Every nonzero mode means a factor of 2 in both directions.
    const uint32_t factor = mode ? 2 : 1;
    return Reduce(mode ? kBinned : 0, factor, factor, mode != 0);
}

int MT9D131::SetSubsampling(uint32_t mode)
{
    const auto bits = [](uint32_t factor, uint32_t on) { // 2, 4, 8 and 16 are 0 to 3
        return factor > 1 ? on | static_cast<uint32_t>(std::countr_zero(factor) - 1) : 0;
    };
    const uint32_t x = camera::FactorX(mode), y = camera::FactorY(mode);
    // A factor of 4 both ways gives 5 in each field, thus 0xA0 | 0x14 = 0xB4. Factors have to be
    // powers of two, because the code is taken from their trailing zeros.
    return Reduce(bits(x, 4) << 5 | bits(y, 4) << 2, x, y, false);
}

// Clears all reduction bits before setting the new ones, so binning and subsampling replace each
// other and the last call wins. The fields change only after the register did, so a failed write
// leaves the calculations at the old state.
int MT9D131::Reduce(uint32_t bits, uint32_t factorX, uint32_t factorY, bool binned)
{
    const int code = m_chip.Modify(ReadMode, kReduced, bits);
    if (code != kSuccess)
        return code;
    m_factorX = factorX;
    m_factorY = factorY;
    m_binned = binned;
    return kSuccess;
}

// ---- Test images: white by the black level, or a pattern

int MT9D131::SetTestImage(uint32_t image, uint32_t)
{
    if (image > VY_TEST_IMAGE_BLACK)
        return kNotSupportedByCamera;
    // Has to be read before m_testImage changes below, as it decides about the recalibration.
    const bool hadPattern = m_testImage == VY_TEST_IMAGE_BLACK;
    // Both registers are written for every choice, so each image also undoes the one before: any
    // image but white brings back m_blackLevel, and any but black switches the pattern off.
    const int code = m_chip.Run({
        {BlackLevel, image == VY_TEST_IMAGE_WHITE ? kWhite : m_blackLevel},
        Chip::Step::Modify(Pattern, kPattern, image == VY_TEST_IMAGE_BLACK ? kPattern : 0),
    });
    if (code != kSuccess)
        return code;
    m_testImage = image;
    // Only a direct change from the pattern to no image recalibrates the black level and waits.
    if (image != VY_TEST_IMAGE_OFF || !hadPattern)
        return kSuccess;
    return m_chip.Run({Chip::Step::Modify(BlackCalibration, 0, kRecalibrate), Chip::Step::Wait(1000)});
}
