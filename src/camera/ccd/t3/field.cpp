/*
 * Lays out the CCD's frame and translates window, binning and exposure into registers. Program
 * writes what stays with the sensor and a first frame. SetVerticalBinning only prepares the
 * regions; the following SetWindow arranges them, adjusts the exposure records to the new row
 * count and writes exposure and window. m_s64FrameRows and m_s32BinningTicks carry results from
 * one call to the next.
 */
#include "camera/ccd/t3/field.h"

namespace ccd {

namespace {

constexpr int32_t kWindowLead = 38;   // pixel clocks by which the window opens before its data come
constexpr uint32_t kSyncDelay = 0x17; // pixel clocks
constexpr uint32_t kStartGain = 0x20;
constexpr uint32_t kFieldSelectors = 7;

}

CT3Field::CT3Field(const CRegisterMapT3Access& registers, const CCcdTimingStructure& timing)
    : m_registers(registers), m_timing(timing)
{
    m_regions.reserve(kRegions);
    for (uint32_t index = 0; index < kRegions; ++index)
        m_regions.emplace_back(registers, index, timing);
}

void CT3Field::Program()
{
    ProgramFrame();
    ProgramSensorGates();
    for (CT3Region& region : m_regions)
        region.Program();
    // The core's own row and one from each of the first two counters make up kFewestSubRows. With
    // 1000 rows and 5 additional ones FR_CNT_EXPOSURE is 1002, and 1 + 1 + 1 + 1002 gives 1005
    // again.
    m_registers.Write({
        {t3::FR_CNT_NO_SUB, 1},
        {t3::FR_CNT_SUB, 1},
        {t3::FR_CNT_EXPOSURE, SumRows(kGateRegion, kClosingRegion) + AdditionalRows() - kFewestSubRows},
    });
}

void CT3Field::ProgramFrame() const
{
    m_registers.Write({{kReadoutField.CLPOB_POL(), t3::kAllRegions}, {kReadoutField.CLPOB_PAT(), 0}});
    for (uint32_t region = 0; region < kRegions; ++region)
        m_registers.Write(kReadoutField.SCP(region), region == 0 ? 0 : t3::kNever);
    m_registers.Write({{t3::CLAMP_ENABLE, 1}, {t3::VGA_GAIN, kStartGain}, {t3::FIELDNUM, 1}});
    for (uint32_t i = 0; i < kFieldSelectors; ++i)
        m_registers.Write(t3::FIELDSEL(i), kReadoutField.u32Number);
    m_registers.Write(t3::FR_REGION_NUM, kIdleRegion);

    // After standby the sensor is emptied twice.
    const auto& [dummy, blackTop, valid, blackBottom] = m_timing.m_structure_ver;
    m_registers.Write(t3::FR_CNT_LEAVE_STDBY, 2 * (dummy + blackTop + valid + blackBottom));
    if (m_timing.m_sub.s32FrameCountMode == 1)
        m_registers.Write(t3::FRAME_COUNT_MODE, 1);
}

// Those that are routed to an output.
void CT3Field::ProgramSensorGates()
{
    const auto& gates = m_timing.m_sg.def;
    const auto program = [&](std::span<const VBusMember> outputs) {
        for (const auto& [type, number] : outputs) {
            if (type != VBusMember::kSensorGate)
                continue;
            Require(number < kSensorGates);
            m_registers.Write({
                {t3::VSG_TOG(number, 0), gates[number].s32Tog1},
                {t3::VSG_TOG(number, 1), gates[number].s32Tog2},
                {t3::VSG_POLARITY(number), gates[number].s32Pol},
            });
            // Strictly less, so on a tie the gate found first stays: ends at 500, 700 and 700
            // select the second gate.
            if (!m_extSyncSg || gates[*m_extSyncSg].s32Tog2 < gates[number].s32Tog2)
                m_extSyncSg = number;
        }
    };
    program(m_timing.m_OutputSelection.VBus.bus);
    program(m_timing.m_OutputSelection.XVBus.bus);
    m_registers.Write(t3::FR_EXT_SYNC_SG, m_extSyncSg.value_or(0));
}

// ---- Window and binning

void CT3Field::SetWindow(const Borders& borders)
{
    // Whatever goes wrong in the arrangement is reported as kFailure. The row count and the
    // exposure records are still the old ones then.
    Require(Guarded([&] { ArrangeRegions(borders); }) == kSuccess, kFailure);
    const int64_t rows = GetTotalRows();
    // Only the difference is passed on: from 1000 to 600 rows it is -400. At the first call
    // m_s64FrameRows is 0, so it is the full count.
    AddRowsBeforeExposure(rows - m_s64FrameRows);
    m_s64FrameRows = rows;
    m_long.s64SubRows = rows + AdditionalRows();

    SetClampMask(SumRows(kGateRegion, kTopRegion) + 1, SumRows(kGateRegion, kImageRegion));
    WriteActiveExposure();
    WriteWindow(borders);
}

void CT3Field::ArrangeRegions(const Borders& borders)
{
    // Signed, because bottom is negated below and an unsigned value would wrap around.
    const auto top = static_cast<int32_t>(borders.top);
    const auto bottom = static_cast<int32_t>(borders.bottom);
    // What each region gives to the one before it, and takes from the one behind it.
    const int32_t skipped[kFrameRegions]{0, 0, top, -bottom, 0, 0};
    const int32_t extra[kFrameRegions]{0, top, -bottom, 0, 0, 0};
    uint32_t row = 0;
    int32_t rest = 0;
    // With top 10 and bottom 20, region 1 takes 10 extra rows, region 2 skips 10 and takes -20,
    // and region 3 skips -20. What Arrange returns is carried to the next region, and row is where
    // that one begins.
    for (uint32_t index = 0; index < kFrameRegions; ++index) {
        rest = static_cast<int32_t>(m_regions[index].Arrange(rest + skipped[index], extra[index], row));
        row += m_regions[index].GetRows();
    }
    m_regions[kFrameRegions].SetChangePosition(t3::kNever - 1);
}

// Only the rows between the two have black pixels that the clamp can go by.
void CT3Field::SetClampMask(int64_t firstEnd, int64_t secondStart) const
{
    m_registers.Write({
        {kReadoutField.CLPOBMASKEND(0), firstEnd},
        {kReadoutField.CLPOBMASKSTART(0), 0},
        {kReadoutField.CLPOBMASKEND(1), t3::kNever},
        {kReadoutField.CLPOBMASKSTART(1), secondStart},
    });
}

void CT3Field::WriteWindow(const Borders& borders) const
{
    const auto& line = m_timing.m_timing_hor;
    // Binning lengthens the rows and delays the data by as many ticks. Without it, HdStart 100,
    // DataDelay 5 and left 16 make the window start at 100 + 5 + 16 - 38 = 83.
    const int64_t dataStart = m_s32BinningTicks + line.s32HdStart + line.s32DataDelay;
    const int64_t columns = line.s32HdEnd - line.s32HdStart;
    const int64_t firstRow = SumRows(kGateRegion, kTopRegion);
    const int64_t rows = m_regions[kImageRegion].GetRows();
    m_registers.Write({
        {t3::FR_HD_START, dataStart + borders.left - kWindowLead},
        {t3::FR_HD_LENGTH, columns - borders.left - borders.right},
        {t3::FR_VD_START, firstRow},
        {t3::FR_VD_LENGTH, rows},
    });
    SetClampMask(firstRow + 2, firstRow + rows);
    m_registers.Read(t3::LVDS_04D); // so that its other bits are known
    m_registers.Write(t3::SYNC_DELAY, kSyncDelay);
}

void CT3Field::SetVerticalBinning(int32_t factor)
{
    Require(factor >= 1);
    CT3Region& image = m_regions[kImageRegion];
    image.SetScalingFactor(factor);
    // Factor 1 adds nothing; factor 3 with a pattern of 400 ticks adds 800 to each line.
    const auto ticks = static_cast<int32_t>((factor - 1) * image.GetVerticalPatternLength());
    for (uint32_t index = 0; index <= kFrameRegions; ++index)
        m_regions[index].SetLineExtension(ticks);
    m_s32BinningTicks = ticks;
}

// ---- The exposure's registers

void CT3Field::WriteExposure(const ExposureRecord& record) const
{
    const int64_t line = record.s32LineTicks;
    int64_t pulseStart = m_timing.m_sub.s32SubTog1 - record.s64ShiftTicks;
    int64_t pulseEnd = m_timing.m_sub.s32SubTog2 - record.s64ShiftTicks;
    int64_t rowsLater = 0; // a shifted pulse may leave its row
    // A start below zero is moved into the row before. With a line of 2000, edges 100 and 150 and
    // a shift of 300, the edges become -200 and -150, then 1800 and 1850 with rowsLater at -1.
    if (pulseStart < 0) {
        rowsLater = -1;
        pulseStart += line;
        if (pulseEnd < 0)
            pulseEnd += line;
    } else if (pulseEnd > line && pulseStart <= line) {
        rowsLater = 1;
        pulseEnd -= line;
    }

    // Of the rows before the exposure the core counts one itself, and each of the two counters at least one.
    const int64_t waitingRows = record.s64SubRows + rowsLater - 2;
    const bool pulsedThroughout = m_timing.m_sub.s32FrameCountMode == 0;
    m_registers.WriteTogether([&] {
        m_registers.Write({
            {t3::SUB_LAST_TOG0, pulseStart},
            {t3::SUB_LAST_TOG1, pulseEnd},
            {t3::FR_CNT_NO_SUB, pulsedThroughout ? 1 : waitingRows},
            {t3::FR_CNT_SUB, pulsedThroughout ? waitingRows : 1},
            {t3::FR_CNT_EXPOSURE, record.s64ExposureRows - rowsLater},
        });
    });
}

}
