/*
 * Starts the MT9T001 and sets its trigger, clock, area, gains and test images, leaving the steps
 * it shares with other sensors to MicronSensor. InitSensor reads gains, black offset and test
 * reference back into members, and the later setters use these to skip writes or to restore
 * values. Reduce stores the factors and whether they bin; Timing and ProgramWindow calculate from
 * them. SetTriggerMode stores m_triggered, which limits the blank rows and the exposure. Members
 * that mirror a register mostly change after the write has succeeded, so that calculations match
 * the sensor.
 */
#include "camera/classic/mt9t001.h"

#include "camera/factors.h"
#include "link/control.h"
#include "link/settings_together.h"

#include <algorithm>

namespace {

enum Address : uint8_t
{
    Restart = 0x0B,
    ReadMode1 = 0x1E,
    RowMode = 0x22,
    ColumnMode = 0x23,
    TestData = 0x32,
    TestReference = 0x3C,
    BlackOffset = 0x49,
    BlackLevelControl = 0x62,
};
// m_gains and the channels in SetHardwareGain follow this order.
constexpr uint8_t kGains[]{0x2D, 0x2B, 0x2E, 0x2C}; // red, two greens, blue

constexpr uint16_t kSnapshot = 0x0100, kStrobe = 0x4000; // in ReadMode1
constexpr uint16_t kNormalGain = 0x0003;

constexpr uint32_t kFirstColumn = 32, kFirstRow = 20; // before them are dark pixels
// They lengthen the frame and also the longest triggered exposure: 1536 rows give 1539.
constexpr uint32_t kExtraRows = 3;                    // of each frame
constexpr uint32_t kTriggeredBlankRows = 3;
constexpr uint32_t kFixedClock = 24;

// How the registers want a factor: binned or with pixels left out. 0: there is no such factor.
struct Reduction
{
    uint32_t factor;
    uint16_t binnedRows, binnedColumns, skipped;
};
// Zeros in the binned columns mark factors that can just be skipped, 5 and 8 here; factor 1 needs
// zeros everywhere.
constexpr Reduction kReductions[]{
    {1, 0, 0, 0},      {2, 0x0011, 0x0611, 0x0001}, {3, 0x0022, 0x0522, 0x0002}, {4, 0x0023, 0x0633, 3},
    {5, 0, 0, 0x0004}, {6, 0x0025, 0x0035, 0x0005}, {8, 0, 0, 0x0007},
};

constexpr ClockBand kClocks[]{
    {.boards = kUsb2Boards, .minimum = 5, .maximum = 60, .base = 36, .perFactor = 7},
    {.boards = kClassicGigeBoards, .minimum = 3, .maximum = 60},
};
constexpr uint32_t kBinned2 = 0x3, kBinned3 = 0x30, kBinned4 = 0xC, kBinned6 = 0x300, kSkipped5 = 0xC0;
constexpr ImageFormatRecord kFormats[]{
    {.id = 5},
    {.id = 6},
    {.id = 7},
    {.id = 20},
    {.id = 30},
    {.id = 25},
    {.id = 8},
    {.id = 9},
    {.id = 28},
    {.id = 27, .modeB = kBinned2},
    {.id = 11, .modeB = kBinned2},
    {.id = 29, .modeB = kBinned2},
    {.id = 12, .modeB = kBinned2},
    {.id = 24, .modeB = kBinned2},
    {.id = 13, .modeB = kBinned3},
    {.id = 14, .modeB = kBinned3},
    {.id = 15, .modeC = kSkipped5},
    {.id = 16, .modeC = kSkipped5},
    {.id = 18, .modeB = kBinned6},
    {.id = 17, .modeB = kBinned4},
    {.id = 19, .modeB = kBinned4},
};
constexpr ExtendedRegister kExtendedRegisters[]{{0x01}, {0x02}, {0x03}, {0x04},
                                                {0x05}, {0x06}, {0x08}, {0x09}};
// The coefficients of each color row add up to 1, as in 1.28 - 0.20 - 0.08, so that gray stays
// gray.
constexpr MicronModel kModel{
    .colors = {{
        {{1.28, -0.20, -0.08, -0.48, 1.86, -0.38, -0.15, -0.67, 1.82}, 5, 0, 3},
        {{1.27, -0.17, -0.10, -0.36, 1.56, -0.20, -0.09, -0.79, 1.88}, 6, 0, 5},
        {{1.15, -0.06, -0.09, -0.39, 1.58, -0.19, -0.10, -0.88, 1.98}, 4, 0, 6},
    }},
    .clocks = kClocks,
    .formats = kFormats,
    .extendedRegisters = kExtendedRegisters,
    .testImages = VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK | MicronModel::kValueImage,
};

}

MT9T001::MT9T001(uint16_t sensorId, CDriverBase& device) : MicronSensor(sensorId, device, kModel) {}

int MT9T001::InitSensor(uint32_t)
{
    m_triggered = false; // as the sensor is now
    // The order counts: 0x4F is written twice and the second value stays. The first step leaves
    // kSnapshot and kStrobe cleared, which is the state that m_triggered stands for.
    int code = m_chip.Run({
        {ReadMode1, 0x8040},
        {ReadMode2, 0x2000},
        {0x4E, 0x0020},
        {0x4F, 0x0014},
        {HorizontalBlanking, 0x0016},
        {0x75, 0x420D},
        {0x3E, 0x0003},
        {0x4D, 0x0018},
        {0x4F, 0x0012},
        {0x42, kNormalGain},
        {0x43, kNormalGain},
        {TestReference, 0x000E},
        {0x47, 0x000E},
        {0x29, 0x0405},
    });
    // Read after the writes above, so SetTestImage can return to these values when a test image is
    // switched off.
    if (code == kSuccess)
        code = m_chip.Read(BlackOffset, &m_blackOffset);
    if (code == kSuccess)
        code = m_chip.Read(TestReference, &m_testReference);
    // SetHardwareGain compares with these copies and needs them for the parts it is told to keep.
    for (size_t n = 0; n < m_gains.size() && code == kSuccess; ++n)
        code = m_chip.Read(kGains[n], &m_gains[n]);
    return code == kSuccess ? StartImageClock() : code;
}

// Sets the lowest bit of Restart and leaves the others as they are.
int MT9T001::EndStandby()
{
    return m_chip.Modify(Restart, 0, 1);
}

int MT9T001::SetTriggerMode(uint32_t triggered)
{
    CaptureHold hold(m_device.link);
    Rect area;
    int code = m_device.link.GetSensorGeometry(&area);
    // A triggered shutter is cut to this many rows, but m_shutterRows keeps the full number, so
    // the longer exposure returns with free running.
    const uint32_t longest = area.height() + kExtraRows;
    if (code == kSuccess)
        code = m_chip.Run({
            Chip::Step::Modify(ReadMode1, kSnapshot | kStrobe, triggered ? kSnapshot : 0),
            {VerticalBlanking, triggered ? kTriggeredBlankRows : m_blankRows},
            {ShutterWidth, triggered ? std::min(m_shutterRows, longest) : m_shutterRows},
        });
    // Timing and WriteBlankRows go by this flag, so it follows the registers and stays as it was
    // after a failure.
    if (code == kSuccess)
        m_triggered = triggered != 0;
    // 2.1 frame periods, at least 40 ms: a period of 50 ms gives 105, one of 10 ms gives 40.
    const uint32_t twoImages = std::max(m_device.link.GetFramePeriodMs() * 21 / 10, 40u);
    LetImagesPass(twoImages);
    LetImagesPass(twoImages);
    return code;
}

// ---- Timing

bool MT9T001::HasFixedClock() const
{
    return m_sensorId == 68 || m_sensorId == 69;
}

// The fixed clock replaces the range just where the base class finds one; without a range the
// result stays empty.
std::optional<ClockRange> MT9T001::GetClockRange() const
{
    const auto range = MicronSensor::GetClockRange();
    return range && HasFixedClock() ? ClockRange{kFixedClock, kFixedClock} : range;
}

int MT9T001::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!IsClockAllowed(clock, GetClockRange()))
        return kInvalidParameter;
    // The check above has let nothing but 24 through for these sensors, and there is nothing to
    // write.
    if (HasFixedClock())
        return kSuccess;
    CaptureHold hold(m_device.link);
    const int code = ClassicSensor::ApplyPixelClock(clock, 0);
    WaitForBoard();
    return code == kSuccess ? m_chip.Write(Restart, 0) : code;
}

// Binning takes time before each row.
RowTiming MT9T001::Timing(const Rect& area) const
{
    // Rows with pixels left out are timed like full ones; the factors cost time when they bin.
    const uint32_t x = m_binned ? m_factorX : 1, y = m_binned ? m_factorY : 1;
    // The rows' factor sets the start of each row, the columns' factor the pause and the shortest
    // length below.
    const uint32_t start = y == 1 ? 331 : y == 2 ? 673 : 999;
    const uint32_t pause = x == 1 ? 38 : x == 2 ? 22 : 14, shortest = x == 1 ? 316 : x == 2 ? 632 : 948;
    const uint32_t minBlank = ByTimingLevel(176, 31);
    // 2048 unbinned columns take 2048 + 331 + 38 + 22 = 2439 clocks. 1024 columns binned by 2 both
    // ways take 1024 + 673 + 22 + 22 = 1741, above the least of 673 + 632 = 1305. While triggered,
    // the largest blank equals the smallest, so there is nothing to choose.
    return {.rowClocks = std::max(area.width() + start + pause + 22.0, start + shortest + 0.0),
            .readRows = area.height() + kExtraRows,
            .minBlank = minBlank,
            .maxBlank = m_triggered ? minBlank : 2046,
            .maxShutter = m_triggered ? area.height() + kExtraRows : 0,
            .flashOffsetRows = 4};
}

int MT9T001::WriteBlankRows(uint32_t rows)
{
    // A triggered sensor keeps its three blank rows whatever is asked for; SetTriggerMode writes
    // m_blankRows when triggering ends.
    return MicronSensor::WriteBlankRows(m_triggered ? kTriggeredBlankRows : rows);
}

// Synchronous triggers begin an image in the middle of an exposure.
bool MT9T001::MayChangeExposure(double ms, const Now& now)
{
    uint32_t synchronous = 0;
    if (!m_device.link.TestTriggerBits(VY_TRIGGER_SYNC_FALLING, &synchronous))
        return false;
    double current = 0;
    GetExposure(now, &current);
    // With synchronous triggers the present exposure alone is accepted, compared exactly. A link
    // that doesn't answer also refuses the change, above.
    return !synchronous || ms == current; // as after a new start
}

int MT9T001::SetExposure(double ms, const Now& now, double* reached)
{
    uint32_t triggered = 0;
    if (!MayChangeExposure(ms, now) || !m_device.link.IsTriggerActive(&triggered))
        return Give(reached, -1, kFailure);
    // Capturing is held during the change when triggers may arrive; in free running the base class
    // is called without this hold.
    std::optional<CaptureHold> hold;
    if (triggered)
        hold.emplace(m_device.link);
    return MicronSensor::SetExposure(ms, now, reached);
}

// ---- Area

int MT9T001::SetBinning(uint32_t mode)
{
    return Reduce(mode, true);
}

int MT9T001::SetSubsampling(uint32_t mode)
{
    return Reduce(mode, false);
}

// Binning and skipping share the same two registers, so setting one replaces the other. Factor 2
// both ways writes 0x0011 and 0x0611 when binned, 0x0001 twice when skipped.
int MT9T001::Reduce(uint32_t mode, bool binned)
{
    // The factor has to be in kReductions, since the entry found is copied at once.
    const auto find = [](uint32_t factor) {
        return *std::ranges::find(kReductions, factor, &Reduction::factor);
    };
    const Reduction x = find(camera::FactorX(mode)), y = find(camera::FactorY(mode));
    CaptureHold hold(m_device.link);
    const int code = WriteTogether([&] {
        return m_chip.Run({{RowMode, binned ? y.binnedRows : y.skipped},
                           {ColumnMode, binned ? x.binnedColumns : x.skipped}});
    });
    if (code != kSuccess)
        return code;
    // Stored after both writes have succeeded, because Timing and ProgramWindow must calculate
    // with the factors that the sensor uses.
    m_factorX = x.factor;
    m_factorY = y.factor;
    m_binned = binned;
    return kSuccess;
}

int MT9T001::ProgramWindow(const Rect& area)
{
    Window window = WindowOf(area, kFirstColumn, kFirstRow);
    // The window begins earlier and grows by as much, so its right edge stays in place.
    const uint32_t earlier = m_factorX == 3 ? 2 : m_factorX == 6 ? 3 : 0;
    window.column -= earlier;
    window.columns += earlier;
    if (m_binned && m_factorX > 1) { // in whole groups, which a mirrored image begins with their last column
        // Back to the start of a group: with factor 2, column 37 becomes 36, and 38 when mirrored.
        // With factor 4 it becomes 36 or 42.
        window.column -= window.column % m_factorX;
        // Factor 6 decides by the bit worth 4: column 30 stays 30, and becomes 26 when mirrored.
        if (m_factorX == 6)
            window.column = (window.column & ~4u) | (m_isMirrored ? 0 : 4);
        else if (m_isMirrored)
            window.column += m_factorX == 2 ? 2 : m_factorX == 3 ? 3 : 6;
    }
    return WriteTogether([&] { return WriteWindow(window); });
}

// A binned window begins elsewhere when it is mirrored.
int MT9T001::WriteMirror(bool mirrored)
{
    Rect area;
    if (const int code = m_device.link.GetSensorGeometry(&area); code != kSuccess)
        return code;
    const auto write = [&](bool on) {
        // Set before the window is written, since ProgramWindow reads it to choose the first
        // column.
        m_isMirrored = on;
        const int code = MicronSensor::WriteMirror(on);
        return code == kSuccess ? ProgramWindow(area) : code;
    };
    const bool wasMirrored = m_isMirrored;
    const int code = write(mirrored);
    // After a failure the earlier mirroring and its window are written again, but the caller gets
    // the first error.
    if (code != kSuccess)
        FinishWindow(write(wasMirrored));
    return code;
}

// ---- Levels

// Each color's register has the master gain in its high byte.
int MT9T001::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    // Green appears twice because two of the registers are green.
    const uint32_t channels[]{*red, *green, *green, *blue};
    for (size_t n = 0; n < m_gains.size(); ++n) {
        // Monochrome sensors take 0 for each channel, which gives a low byte of 7.
        const uint32_t channel = IsColor() ? channels[n] : 0;
        // A kept part is taken from the copy of the register. A master of 10 and a red of 50 give
        // 11 and 32, together 0x0B20.
        const uint32_t low = channel == camera::kKeep ? m_gains[n] & 0xFF : channel / 2 + 7;
        const uint32_t high = *master == camera::kKeep ? m_gains[n] >> 8 : *master + 1;
        const auto value = static_cast<uint16_t>(high << 8 | (low & 0xFF));
        if (value == m_gains[n])
            continue;
        if (const int code = m_chip.Write(kGains[n], value); code != kSuccess)
            return code;
        // Updated register by register, so that the copies still agree with the sensor if a later
        // write fails.
        m_gains[n] = value;
    }
    return FinishGains(kSuccess, {master, red, green, blue});
}

// Translates a setting into percent of the gain at 0. A setting of 100 gives 1211 for the master
// and 725 for the colors; 0.5 rounds to the nearest.
int MT9T001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = static_cast<uint32_t>(100 * ((gain + 1) * 0.125 + 1) / 1.125 + 0.5);
    // gain / 2 is a whole number, so an odd setting gives the same as the even one below it.
    const auto percent = static_cast<uint32_t>(100 * (gain / 2 + 8) * 0.125 + 0.5);
    *red = *green = *blue = IsColor() ? percent : 100;
    return kSuccess;
}

int MT9T001::SetGainBoost(uint32_t on)
{
    return WriteGainBoost(on == 1, kNormalGain, kNormalGain);
}

int MT9T001::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    // The automatic level can't be switched off on this sensor.
    if (automatic == 0)
        return kInvalidParameter;
    int code = m_chip.Modify(BlackLevelControl, 1, 0);
    if (code != kSuccess || offset == camera::kKeep)
        return code;
    code = m_chip.Write(BlackOffset, offset);
    // Remembered for SetTestImage, which writes it back when the test image ends.
    if (code == kSuccess)
        m_blackOffset = static_cast<uint16_t>(offset);
    return code;
}

int MT9T001::SetTestImage(uint32_t image, uint32_t value)
{
    // White and black come from the reference and the offset at the same extreme, with TestValue
    // off. The same three steps with the remembered values restore the normal image.
    const auto write = [this](uint32_t reference, uint32_t offset) {
        return m_chip.Run({{TestReference, reference},
                           {BlackOffset, offset},
                           Chip::Step::Modify(OutputControl, TestValue, 0)});
    };
    switch (image) {
    case VY_TEST_IMAGE_OFF:
        return write(m_testReference, m_blackOffset);
    case VY_TEST_IMAGE_WHITE:
        return write(0x0FFF, 0x0FFF);
    case VY_TEST_IMAGE_BLACK:
        return write(0, 0);
    case MicronModel::kValueImage:
        if (value > MicronModel::kHighestTestValue)
            return kInvalidParameter;
        return m_chip.Run({Chip::Step::Modify(OutputControl, 0, TestValue), {TestData, value}});
    default:
        return kNotSupportedByCamera;
    }
}
