/*
 * Supplies what the large sensors do differently from the base class: start-up registers, the
 * choice of pixel clocks, fitted times, test readouts and knee levels. Board, color mode and the
 * settings in m_set decide the highest clock, and that bounds the list of offered ones. RecordOf
 * turns a clock into lanes, link clock and flags, and these flags then steer the register upload
 * and the readout time. The base class drives it all: its PowerUpSensor calls
 * UploadSensorRegisters once the supplies are on, and its programming steps ask for the times. So
 * a change to a clock table reaches the link, the timing and the stored pattern data together.
 */
#include "camera/python/large.h"

#include "camera/python/readout_delay.h"
#include "img/color_mode_groups.h"

#include <algorithm>
#include <bit>

namespace camera::python {

namespace {

// clang-format off
constexpr uint32_t kRegularClocks[]{
    // Must stay ascending, since GetFpnDataSetIndex searches it by halves. The position of a clock
    // is also the number of its data set, so an entry put in between would shift those behind it.
    40, 80, 88, 96, 104, 112, 120, 160, 200, 240, 256, 272, 288, 304, 320, 336, 352, 368, 384, 400};
constexpr uint32_t kExtendedClocks[]{416, 432, 448, 464, 480};
// One fewer than the extended clocks; OfferedClocks drops one before it puts these in.
constexpr uint32_t kEightBitClocks[]{420, 440, 460, 480}; // in their place

constexpr ReadoutDelay kFirstDelays[]{
    {40, 4}, {120, 6}, {160, 7}, {200, 8}, {256, 9}, {304, 10}, {368, 11}, {480, 12}};
constexpr ReadoutDelay kSecondDelays[]{
    {80, 7}, {96, 5}, {112, 4}, {120, 3}, {200, 15}, {240, 11}, {256, 9}, {272, 8}, {288, 6}, {320, 5},
    {354, 4}, {384, 3}, {480, 2}};
// clang-format on

constexpr uint32_t kLowestUsualClock = 120, kHighestRegularClock = 400, kTopClock = 480;
constexpr uint32_t kHighestDirectClock = 200; // at which the camera converts colors itself

constexpr uint32_t kTallWindow = 1148; // rows

}

CCameraOnSemiPythonLarge::CCameraOnSemiPythonLarge(uint16_t sensorId, CDriverBase& device,
                                                   const CCamera* previous)
    : CCameraOnSemiPython(sensorId, device, previous)
{
    // InitSensor and SwitchClock build the list again once a clock is set.
    BuildImageFormatList();
}

int CCameraOnSemiPythonLarge::GetDefaultFrameRate(double* fps)
{
    return Give(fps, IsOnFastBoard() ? 25 : m_link.IsNetworkCamera() ? 20 : 7.5);
}

// ---- Start

void CCameraOnSemiPythonLarge::UploadSensorRegisters()
{
    constexpr uint16_t kFirstOfSecondPackage = 584;
    constexpr uint32_t kSecondPackage = 12;
    const PixelClockRecord record = Record();
    // Id 584 with m_color set gives 13, id 556 without it gives 0.
    Write(reg::ChipConfiguration, (m_sensorId >= kFirstOfSecondPackage ? kSecondPackage : 0) + m_color);
    WriteFieldDirect(reg::ClockGenerator, bits::FromPll, 0);
    // Input and divider are chosen before the reset of the generator is released, and the logic is
    // enabled last, when its clock runs. ShutdownSensor goes the other way, logic first.
    WriteFieldDirect(reg::ClockGenerator, bits::EightBitClock, record.eightBit ? bits::EightBitClock : 0);
    Write(reg::ClockInput, 1);
    Write(reg::ResetClockGenerator, 0);
    WriteFieldDirect(reg::ClockGenerator, bits::LogicClock, bits::LogicClock);
    Write(reg::LogicEnable, 1);

    for (const auto& [address, value] : m_model.tables.start)
        WriteDirect(address, value);
    // Comes after the start table, which could otherwise overwrite the bit.
    SetBits(reg::BlackControl, bits::EightBitData, record.eightBit);
    UploadProgramAndLinkCodes();
    SelectLineOverhead();
    if (record.topOfRange) {
        WriteDirect(reg::LineDelay, 0x0800);
        WriteDirect(reg::AnalogGain, 0x00F1);
    }
}

void CCameraOnSemiPythonLarge::SetLvdsChannelCount(uint32_t lanes)
{
    // The field holds how often the lanes are halved: of 8 lanes, 8 give 0, 4 give 1 and 2 give 2,
    // shifted to 0, 0x10 and 0x20. The quotient has to be a power of two.
    WriteFieldDirect(reg::ClockGenerator, bits::LanesField, std::countr_zero(m_model.lanes / lanes) << 4);
}

// ---- Clocks

bool CCameraOnSemiPythonLarge::OffersExtendedClocks() const
{
    return (m_set.wideClocks && IsEightBitMode(m_link.colorMode)) || m_set.calibrating;
}

uint32_t CCameraOnSemiPythonLarge::HighestClock() const
{
    const bool extended = OffersExtendedClocks();
    // GigE is decided first, so the extended clocks never raise its limit; they even lower it from
    // 160 to 120.
    if (m_link.board.IsGigE())
        return IsEightBitMode(m_link.colorMode) && !extended ? 160 : 120;
    if (extended)
        return !m_link.board.highPixelClocks ? 448 : m_set.binning != 0 ? 464 : kTopClock;
    // For other boards the 0 empties the list of clocks, and InitSensor then refuses the camera.
    return m_link.board.IsUsb2() || m_link.board.IsUsb3() ? kHighestRegularClock : 0;
}

std::vector<uint32_t> CCameraOnSemiPythonLarge::OfferedClocks() const
{
    const uint32_t lowest = OffersExtendedClocks() && IsOn(AllClocks) ? 0 : kLowestUsualClock;
    // A mode that the camera converts itself is capped at 200, whatever the board could take.
    const uint32_t highest = std::min(
        HighestClock(), m_link.IsDirectColorMode(m_link.colorMode) ? kHighestDirectClock : kTopClock);

    std::vector<uint32_t> clocks(std::begin(kRegularClocks), std::end(kRegularClocks));
    const size_t regular = clocks.size();
    clocks.insert(clocks.end(), std::begin(kExtendedClocks), std::end(kExtendedClocks));
    std::erase_if(clocks, [&](uint32_t clock) { return clock > highest; });
    // The highest clock goes, and the remaining extended ones are replaced by position. Up to 480,
    // the five from 416 to 480 become 420, 440, 460 and 480; up to 448, three become 420 and 440.
    // This needs the cut at the highest clock to be done already.
    if (IsOn(EightBitClocks) && !clocks.empty()) {
        clocks.pop_back();
        for (size_t n = regular; n < clocks.size(); ++n)
            clocks[n] = kEightBitClocks[n - regular];
    }
    // Done last, because taking clocks from the front earlier would shift the index at which the
    // extended ones begin.
    std::erase_if(clocks, [&](uint32_t clock) { return clock < lowest; });
    return clocks;
}

PixelClockRecord CCameraOnSemiPythonLarge::RecordOf(uint32_t clock) const
{
    const bool extended = clock > kHighestRegularClock, eightBit = extended && IsOn(EightBitClocks);
    // More lanes at higher clocks keep the rate of each lane down. Clock 200 on 4 lanes gives a
    // link clock of 250, and 240 on 8 lanes only 150. With 8-bit data the factor is 4 instead of
    // 5, so 480 gives 240 and not 300.
    const uint32_t lanes = clock >= 240 ? 8 : clock >= 80 ? 4 : 2;
    PixelClockRecord record = RegularRecord(clock, lanes, clock * (eightBit ? 4 : 5) / lanes);
    record.extendedRange = extended;
    record.topOfRange = clock == kTopClock;
    record.eightBit = eightBit;
    return record;
}

uint32_t CCameraOnSemiPythonLarge::GetFpnDataSetIndex() const
{
    // Clock 120 gives 6, its position counted from 0.
    return std::ranges::lower_bound(kRegularClocks, m_set.pixelClock) - kRegularClocks;
}

// ---- Times; the figures are fitted to measurements

uint32_t CCameraOnSemiPythonLarge::LineLength(bool shortLines) const
{
    return shortLines ? 2 * ((ColumnsRead() + 7) / 8) + 24 : ColumnsRead() / 8 + 84;
}

double CCameraOnSemiPythonLarge::ReadoutTime(const Timing& timing) const
{
    // The height covers all stacked readings; the time is that of one.
    const uint32_t rows = m_set.aoi.height / Readings(), columns = m_set.aoi.width;
    if (Record().topOfRange) {
        // Small images at the top clock cost extra lines: 200 rows by 240 columns add 20 + 2 = 22.
        // The conditions also keep the unsigned differences from wrapping below zero.
        const uint32_t lines = rows < 400 && columns < 400 ? (400 - rows) / 10 + (400 - columns) / 80
                               : rows < 280                ? (280 - rows) / 35
                                                           : 0;
        return (BlackLines() + rows) * 27 * timing.period + lines * timing.line;
    }
    // Fitted in three pieces by height. 1024 rows take 768 * 15.925 + 940 = 13170.4 periods; up to
    // 256 rows the figure is constant.
    const double periods = rows > kTallWindow ? (rows - 256) * 6.7478 + 14675
                           : rows > 256       ? (rows - 256) * 15.925 + 940
                                              : 470;
    return periods * timing.period + 96 * timing.line;
}

double CCameraOnSemiPythonLarge::FrameOverlap(const Timing& timing) const
{
    // Can be negative: 1024 columns in a low window give 391.5 - 470 = -78.5 periods. The 942.0
    // keeps the arithmetic in double, where that is possible.
    return (ColumnsRead() * 942.0 / 2464 - (m_set.aoi.height > kTallWindow ? 437 : 470)) * timing.period;
}

uint32_t CCameraOnSemiPythonLarge::LinesWithoutExposure() const
{
    // Narrow images lose more lines: 640 columns give 11 + 160 / 16 = 21. From 800 on it stays 11,
    // and std::min keeps the unsigned difference from wrapping.
    return 11 + (800 - std::min(m_set.aoi.width, 800u)) / 16;
}

// ---- Test images

void CCameraOnSemiPythonLarge::ShowTestImage()
{
    static constexpr uint32_t kSteps[]{0, 0x91, 0x122, 0x1B3, 0x244, 0x2D5, 0x366, 0x3FF};
    WhileStopped([&] {
        SelectReadoutProgram();
        WriteTestPattern(kSteps);
    });
}

// The calibration image with value 0 has a readout of its own. With 1 and 2 the usual one is given a voltage.
void CCameraOnSemiPythonLarge::SelectReadoutProgram()
{
    constexpr uint32_t kUsualReadout = 0x4B, kBlackReadout = 0x5B, kVoltageProgram = 0x24, kUsualDelay = 9;
    constexpr uint32_t kFirstVoltage = 0x100, kSecondVoltage = 0x400;
    // Outside calibration the voltage counts as 0 whatever testValue holds, so the same writes
    // also undo an earlier calibration image.
    const bool calibrates = m_set.testImage == kCalibrationImage;
    const uint32_t voltage = calibrates ? m_set.testValue : 0, clock = m_set.pixelClock;

    WriteField(reg::ReadoutPointer, bits::PointerField,
               calibrates && voltage == 0 ? kBlackReadout : kUsualReadout);
    WriteField(reg::CalibrationPointer, bits::PointerField, voltage != 0 ? kVoltageProgram : 0);
    SetBits(reg::CalibrationStep, kFirstVoltage, voltage == 1);
    // The second voltage sets its bit only up to clock 120, but its delay is written at every
    // clock.
    SetBits(reg::CalibrationStep, kSecondVoltage, voltage == 2 && clock <= kLowestUsualClock);
    if (!calibrates)
        WriteField(reg::CalibrationStep, bits::DelayField, kUsualDelay);
    else if (voltage == 1)
        WriteField(reg::CalibrationStep, bits::DelayField, GetReadoutDelayForClock(kFirstDelays, clock));
    else if (voltage == 2)
        WriteField(reg::CalibrationStep, bits::DelayField, GetReadoutDelayForClock(kSecondDelays, clock));
}

// ---- Knee points. These cameras don't offer them, but go on with those of a camera that they replace.

KneeLevels CCameraOnSemiPythonLarge::GetKneeLevels() const
{
    const PixelClockRecord record = Record();
    return record.topOfRange || record.eightBit ? KneeLevels{} : KneeLevels{m_set.pixelClock, 0, 1020, 0};
}

std::array<uint32_t, 2> CCameraOnSemiPythonLarge::LinesAfterKnees(uint32_t first, uint32_t) const
{
    // At least one line, also when the knee falls so late that none is left; WriteKneeTimes then
    // writes 2.
    return {std::max(first, 1u), 0};
}

}
