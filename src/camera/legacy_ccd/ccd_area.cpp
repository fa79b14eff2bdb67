// All that depends on the area. A CCD always moves all its pixels: columns are cut by starting the line's
// pulses later, rows by sweeping them out fast.
#include "camera/legacy_ccd/ccd_timing.h"

#include "base/errors.h"
#include "platform/system.h"

#include <numeric>

namespace legacy_ccd {
namespace {

// VDRISE is read back with Get6, so 63 is the largest value its six bits hold. ProgramAoiTiming
// writes the limited line but still answers kInvalidParameter for a later one, and that makes
// ApplyAoi restore the former area.
constexpr int kLatestVdRise = 63;

int Sum(const auto& counts)
{
    return std::accumulate(counts.begin(), counts.end(), 0);
}

struct PhaseRegisters
{
    RegisterFamily firstPattern, firstInverted, secondPattern, secondInverted, start; // by sequence
};

// As constexpr it would be more at once than clang computes.
const PhaseRegisters kPhases[]{
    {"V1SPTRFIRST#", "V1INVFIRST#", "V1SPTRSECOND#", "V1INVSECOND#", "V1_5START#"},
    {"V2SPTRFIRST#", "V2INVFIRST#", "V2SPTRSECOND#", "V2INVSECOND#", "V2_6START#"},
    {"V3SPTRFIRST#", "V3INVFIRST#", "V3SPTRSECOND#", "V3INVSECOND#", "V3_7START#"},
    {"V4SPTRFIRST#", "V4INVFIRST#", "V4SPTRSECOND#", "V4INVSECOND#", "V4_8START#"},
};

// The chip's vertical sequences, in their order.
enum Sequence
{
    GateSequence,
    ReadoutSequence,
    TopSweep,
    BottomSweep,
};
// Indexed by Sequence. Each entry is the first of four in a row in the pattern table, one for each
// phase, and ProgramSequences steps through them in the order of kPhases.
constexpr PatternIndex kTransferOf[]{LineTransfer, ReadoutTransfer, FastTransfer, FinalTransfer};

// Of the four regions of a clamp, only the second, which is the area, has pulses.
constexpr int kClampPatternOf[]{1, 0, 1, 1};

}

CcdArea CCCDTiming::GetSensorAoiRect() const
{
    const CcdArea& active = m_description.activeArea;
    return {0, 0, active.x1 - active.x0, active.y1 - active.y0};
}

// Turns the stored skips back into an area relative to the active one. Skips that are all zero
// mean that no area has been set yet, which counts as the full sensor. The rows are sensor rows,
// not binned ones.
CcdArea CCCDTiming::GetCurrentAoi() const
{
    const Skips& skips = m_state.skips;
    const CcdArea& active = m_description.activeArea;
    if (skips == Skips{})
        return GetSensorAoiRect();
    return {skips.left - active.x0, skips.top - active.y0, m_description.endColumn - skips.right - active.x0,
            m_description.endLine - skips.bottom - active.y0};
}

int CCCDTiming::ApplyAoi(const CcdArea& area)
{
    if (!m_state.programmed)
        return kFailure;
    // ProgramAoiTiming multiplies the rows by the vertical factor, so they are divided here first.
    // With factor 2, a top of 100 is stored as 200 rows beyond the active edge and must go back in
    // as 100.
    CcdArea former = GetCurrentAoi();
    former.y0 /= GetVerticalFactor();
    former.y1 /= GetVerticalFactor();
    const int vdExtension = m_state.vdExtension;

    const int code = ProgramAoiTiming(area);
    if (code != kSuccess) {
        // ProgramFrameLength may have shortened the extension for the area that failed, so it is
        // put back before the former area is laid out again.
        m_state.vdExtension = vdExtension;
        ProgramAoiTiming(former);
    }
    if (m_regionCounts)
        CountRegions();
    return code;
}

void CCCDTiming::CountRegions()
{
    // The register family is indexed by region, so the difference of two neighbors is the number
    // of lines in the first. ProgramRegions leaves VTPRCP6 at kNever, so the count of Extension
    // isn't its real length; CountOf takes vdExtension instead.
    constexpr RegisterFamily kChange = "VTPRCP#";
    for (int region = Gate; region <= Extension; ++region)
        m_state.regions[region].count =
            m_frontEnd.Get12(kChange[region + 1]) - m_frontEnd.Get12(kChange[region]);
}

// The order matters, as later steps use what earlier ones leave behind: the skips fix
// ReadoutStart, the gate pulse sets SGACTLINE, which ProgramRegions and VdRise read back, and the
// regions set VTPRCP5, from which the frame length comes.
int CCCDTiming::ProgramAoiTiming(const CcdArea& area)
{
    const CcdTimingDescription& sensor = m_description;
    const CcdArea& active = sensor.activeArea;
    const int factor = GetVerticalFactor();
    Skips& skips = m_state.skips;
    // Columns are limited to the active area, rows are not. With factor 2, a top row of 10 skips
    // 20 sensor rows beyond active.y0.
    skips = {
        .left = active.x0 + std::max(area.x0, 0),
        .right = sensor.endColumn - std::min(active.x0 + area.x1, active.x1),
        .top = active.y0 + area.y0 * factor,
        .bottom = sensor.endLine - (active.y0 + area.y1 * factor),
    };

    Writer put(m_frontEnd);
    ProgramSequences(put);
    const int blanking = Sum(sensor.dummyPixels) + TransferUnits() + Sum(sensor.blackPixels);
    put("HDRISE", m_state.hdExtra + blanking + skips.right + skips.left);
    // The substrate pulse goes first because the gate pulse needs to know whether that one ran
    // over into the next line.
    const int lateGate = ProgramGatePulse(put, ProgramSubPulse(put));
    ProgramGateTransfer(put);
    ProgramClamps(put);
    LayOutRegions(lateGate);
    ProgramRegions(put);
    const int vdRise = VdRise(lateGate);
    put("VDRISE", std::min(vdRise, kLatestVdRise));
    ProgramFrameLength(put);
    put("PREVENTUPDATE", 0);
    const bool arrived = m_frontEnd.SetSync(SyncRestart) && put.Arrived();
    if (vdRise > kLatestVdRise)
        return kInvalidParameter;
    return arrived ? kSuccess : kFailure;
}

// ---- Within the line

int CCCDTiming::TransferUnits() const
{
    return m_description.horizontalUnit * m_description.horizontalUnitCount + m_description.horizontalOffset;
}

// The line is counted from the end of the area. Its pulses begin when the sensor's last pixel is out.
int CCCDTiming::ReadoutStart() const
{
    // A larger skip on the right delays everything that is placed relative to this start: the
    // transfer pulses, the substrate and gate pulses and the clamps.
    return m_state.skips.right - m_description.dummyPixels[2] - m_state.columnShift +
           Sum(m_description.blackPixels);
}

void CCCDTiming::ProgramSequences(Writer& put)
{
    const int start = ReadoutStart(), line = LineLength();
    for (int sequence = GateSequence; sequence <= BottomSweep; ++sequence) {
        const bool sweeps = sequence >= TopSweep;
        // Above the area, a line of the sweep lasts as long as all fields together: with two
        // fields and a line of 2000 clocks it is 4000, unless kLongestLine cuts it.
        const int fields = sequence == TopSweep ? m_description.fieldCount : 1;
        put("SWEEP#", sequence, sweeps);
        put("MULTI#", sequence, 0);
        put("HDLEN#", sequence, std::min(line * fields, kLongestLine));
        put("HBLKSPTR#", sequence, 0);
        put("VTPALT#", sequence, 0);
        int entry = kTransferOf[sequence];
        for (const PhaseRegisters& phase : kPhases) {
            put(phase.firstPattern, sequence, m_patterns[entry].group);
            put(phase.firstInverted, sequence, m_patterns[entry].inverted);
            put(phase.secondPattern, sequence, m_patterns[entry].group);
            put(phase.secondInverted, sequence, m_patterns[entry].inverted);
            put(phase.start, sequence, m_patterns.Position(entry) + start);
            ++entry;
        }
        put("HBLKSPTR#", sequence, sequence);
        put("HBLKMASK_H1_#", sequence, 0);
        put("HBLKMASK_H3_#", sequence, 1);
        // While sweeping, both toggles fall on the same position, so nothing lies between them.
        // Otherwise they enclose the transfer with the clocks added for a slower unit or for
        // binning.
        put("HBLKTOG1_#", sequence, sweeps ? line : start);
        put("HBLKTOG2_#", sequence, sweeps ? line : start + TransferUnits() + m_state.hdExtra);
    }
}

// Answers whether it runs over into the next line.
bool CCCDTiming::ProgramSubPulse(Writer& put)
{
    const int line = LineLength();
    // Binning transfers factor - 1 further lines, and the pulse moves back by one transfer period
    // for each.
    const int binned = m_state.vertical.binning ? GetVerticalFactor() - 1 : 0;
    const int on =
        m_patterns.Position(SubstratePulse) + ReadoutStart() + binned * m_patterns.Period(LineTransfer);
    const int off = on + m_patterns.Length(SubstratePulse);
    // The ends wrap separately. In a line of 2000 clocks, a pulse from 1990 to 2030 is written as
    // 1990 and 30, and the answer is true.
    put("SUBCK1TOG1", on > line ? on % line : on);
    put("SUBCK1TOG2", off > line ? off % line : off);
    // It copies the positions just written, so it has to come after them.
    ProgramSecondSubPulse(put);
    return off > line;
}

// Answers 1 when it comes in the frame's second line, else 0.
int CCCDTiming::ProgramGatePulse(Writer& put, bool subWrapped)
{
    const VerticalMode& mode = m_state.vertical;
    put("SGPOL0", 1);
    if (m_description.retimesClamp) {
        put("SGPOL1", static_cast<int>(mode.retime.polarity));
        platform::SleepMs(mode.retime.pauseMs ? mode.retime.pauseMs + 10 : 0);
    }

    const int line = LineLength(), length = m_patterns.Length(GatePulse);
    const int binned = mode.binning ? mode.factor - 1 : 0;
    int start = m_patterns.Position(GatePulse) + ReadoutStart() + binned * BinnedLineExtra();
    int end = start + length;
    bool wrapped = false;
    // A start past the line moves into the next: at 2100 in a line of 2000, a pulse of 50 runs
    // from 100 to 150 of the second line. With subsampling it stays in the first line and runs
    // from 0 to 50.
    if (start > line) {
        wrapped = !mode.subsampling;
        start = wrapped ? start % line : 0;
        end = wrapped ? end % line : length;
    } else if (end > line) { // it can't be split
        wrapped = subWrapped;
        start = line - length;
        end = line;
    }

    // invertWrap swaps the meaning of the two lines, so SGACTLINE is 2 either for a wrapped pulse
    // or, on those sensors, for one that isn't. LayOutRegions gives a late gate one more line
    // before the sweep.
    const int late = wrapped != m_description.invertWrap;
    put("SGACTLINE", 1 + late);
    for (int pattern = 0; pattern < 4; ++pattern) {
        put("SGTOG1_#", pattern, start);
        put("SGTOG2_#", pattern, end);
    }
    put("SGMASK", GateMask());
    put("VTP_SGLINEMODE", end >= ReadoutStart() && !subWrapped && !m_description.noLineMode);
    return late;
}

void CCCDTiming::ProgramGateTransfer(Writer& put)
{
    constexpr int kIdlePattern = 11, kIdleStart = 4000;
    const int line = LineLength();
    for (int phase = 1; phase <= 4; ++phase) {
        const int entry = GateTransfer + phase - 1;
        const int length = m_patterns.Length(entry), position = m_patterns.Position(entry) + ReadoutStart();
        // A phase without a pulse gets the idle pattern. One that begins in the next line is
        // described by its end with the polarity flipped: position 2100 and length 300 in a line
        // of 2000 give a start of 400.
        const bool idle = length == 0, wrapped = position > line;
        const int start = wrapped ? position + length - line : position;
        put("V#SPTR_SGLINE", phase, idle ? kIdlePattern : m_patterns[entry].group);
        put("V#INV_SGLINE", phase, !idle && (m_patterns[entry].inverted != 0) != wrapped);
        put("V#START_SGLINE", phase, idle ? kIdleStart : start);
    }
}

void CCCDTiming::ProgramClamps(Writer& put)
{
    constexpr int kClampPixels = 20; // in the middle of the black ones
    const int start = ReadoutStart(), black = m_description.blackPixels[0];
    // With 48 black pixels, 28 are spare, so the clamp runs from start - 34 to start - 14 and
    // leaves 14 on either side. With 20 or fewer, it takes all of them.
    const int spare = std::max(black - kClampPixels, 0);
    // The black pixels come before the start, so a small start puts them at the end of the line
    // before. The first position may then be larger than the second, and program() sets the
    // polarity to 0 for that.
    const auto inLine = [&](int position) { return position < 0 ? position + LineLength() : position; };
    const int firstDummy = start + TransferUnits() + 1;
    const int midDummy = firstDummy + (m_description.dummyPixels[0] + 1) / 2;

    struct Clamp
    {
        TgRegister polarity, first, second;
        RegisterFamily pattern;
    };
    const auto program = [&](const Clamp& clamp, int first, int second) {
        put(clamp.polarity, first < second);
        put(clamp.first, first);
        put(clamp.second, second);
        for (int region = 0; region < 4; ++region)
            put(clamp.pattern, region, kClampPatternOf[region]);
    };
    constexpr Clamp kBlack{"CLPOBPOL0", "CLPOBTOG1_0", "CLPOBTOG2_0", "CLPOBSPTR#"};
    constexpr Clamp kDummy{"CLPDMSPOL0", "CLPDMTOG1_0", "CLPDMTOG2_0", "CLPDMSPTR#"};
    constexpr Clamp kBlanking{"PBLKSPOL0", "PBLKTOG1_0", "PBLKBTOG2_0", "PBLKSPTR#"};
    program(kBlack, inLine(start - black + spare - spare / 2), inLine(start - spare / 2));
    program(kDummy, firstDummy, midDummy);
    program(kBlanking, start, midDummy);
}

// ---- Within the frame

void CCCDTiming::LayOutRegions(int lateGate)
{
    // Rows move between regions here but must add up: what isn't swept above is read as part of
    // the area, and the trail added to the area is taken off the rows below.
    const CcdTimingDescription& sensor = m_description;
    const Skips& skips = m_state.skips;
    const int factor = GetVerticalFactor();
    const int extra = m_state.vertical.subsampling ? ExtraLines() : 0;
    const int rowsAbove = skips.top + Sum(sensor.topLines), rowsBelow = Sum(sensor.bottomLines);
    const int lead = std::min(rowsAbove, 5); // rows that aren't swept, so that the signal settles
    auto& regions = m_state.regions;

    regions[Gate].lines = 1;
    regions[AfterGate].SetRepeated(lateGate + 1, 1, 0);

    const int swept = rowsAbove + 1 - lead - lateGate + extra;
    regions[AboveArea].SetCeil(ReadoutStart(), swept, 0, factor);
    // With 7 lines for 20 swept rows the sum is odd, so the sweep gets an eighth line and the area
    // gives up one row for it below.
    const int evenFix = (regions[AboveArea].lines + swept - (sensor.fieldCount > 1 ? extra : 0)) & 1;
    regions[AboveArea].lines += evenFix; // lines and rows keep their parity, and so the colors their order

    const int rows = sensor.activeLines - evenFix - skips.bottom - skips.top + lead - extra;
    const int trail = (sensor.invertWrap ? 4 : 2) + (sensor.divideByThree && factor > 1);
    regions[Area].SetRepeated(rows, factor, trail);
    regions[BelowArea].SetCeil(ReadoutStart(), skips.bottom + rowsBelow - trail, rowsBelow - trail + 1, 1);
}

void CCCDTiming::ProgramRegions(Writer& put)
{
    const auto& regions = m_state.regions;
    constexpr RegionIndex kRegionOfGroup[]{Area, Area, AboveArea, AboveArea, BelowArea, BelowArea};
    // EntryOfGroup answers an optional, so a group whose first entry is 0 counts as found; only
    // groups without any pattern are skipped.
    for (int group = 0; group < 6; ++group)
        if (EntryOfGroup(group))
            put("VTPREP#", group, regions[kRegionOfGroup[group]].step);

    const int gateLine = m_frontEnd.Get12("SGACTLINE");
    const auto begin = [&](RegionIndex region, int line, Sequence sequence) {
        put("VTPRCP#", region, line);
        put("VTPREGPTR#", region, sequence);
    };
    const int above = regions[Gate].lines + regions[AfterGate].lines;
    const int area = above + regions[AboveArea].lines;
    const int below = area + regions[Area].lines;
    put("VTPREGPTR0", GateSequence);
    begin(AfterGate, regions[Gate].lines + (m_regionCounts ? gateLine - 1 : 0), GateSequence);
    begin(AboveArea, above, TopSweep);
    put("CLPSCP1", area + 1);
    put("PBLKSCP1", area + 1);
    begin(Area, area, ReadoutSequence);
    put("CLPSCP2", below + 1);
    put("PBLKSCP2", below + 1);
    begin(BelowArea, below, BottomSweep);
    begin(Extension, below + regions[BelowArea].lines, ReadoutSequence);
    put("VTPRCP6", kNever);
    put("VTPRCP7", kNever);
    // Kept for the exposure and flash code: where the long lines of the sweep begin, counted from
    // the gate line, and how many there are.
    m_state.fieldLineOffset = above - gateLine;
    m_state.fieldLineStep = regions[AboveArea].lines;
}

// The line in which the board begins to take the image.
int CCCDTiming::VdRise(int lateGate) const
{
    const auto& regions = m_state.regions;
    // With one gate line, two lines after it, eight swept lines and a late gate on a sensor
    // without invertWrap, this is 1 + 2 + 8 + 1 + 2 - 1 = 13.
    int line = regions[Gate].lines + regions[AfterGate].lines + regions[AboveArea].lines + 1 +
               m_frontEnd.Get12("SGACTLINE") + (m_description.invertWrap ? lateGate : -lateGate);
    if (m_state.vertical.subsampling)
        line += (ExtraLines() != 0) - m_description.divideByThree;
    if (m_state.vertical.binning)
        line -= ExtraLines() != 0;
    return line;
}

void CCCDTiming::ProgramFrameLength(Writer& put)
{
    const int readout = m_state.readoutLinesTotal = m_frontEnd.Get12("VTPRCP5");
    // Here each long line counts once for every field: 500 lines of readout with 20 long ones and
    // two fields make 520.
    m_state.frameLines = readout + (m_description.fieldCount - 1) * m_state.fieldLineStep;
    // Readout and extension together must not exceed kMostLines, so a larger area can shorten an
    // extension that fitted before.
    m_state.vdExtension = std::min(m_state.vdExtension, kMostLines - readout); // of a smaller area
    put("VDLEN", readout + m_state.vdExtension);
    put("SINGLE_CLAMP", m_description.singleClamp);

    TimingValues& timing = m_frontEnd.timing;
    timing.hdLength = static_cast<uint16_t>(LineLength());
    timing.SetVdLen(m_frontEnd.Get12("VDLEN"));
    timing.vdOffset = m_frontEnd.Get6("VDRISE");
}

}
