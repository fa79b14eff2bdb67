// The fixed pattern of the columns. The camera corrects it by a table, which depends on clock and area, and
// which is made from the calibration in its memory.
#include "camera/python/python_camera.h"

#include "link/fpn_eeprom.h"

#include <algorithm>
#include <utility>

namespace camera::python {

namespace {

constexpr uint32_t kFpnDefault = 110; // a device feature without a name in the C interface

// Short lines leave the columns less time to settle than they had in the calibration. An offset, in
// 4096ths of white, and a gain make up for it; they are the mean of the columns of these sensors.
constexpr double kShortLineOffset = 26.0, kShortLineGain = 1.0523;

}

// Made on first use and kept with what it has read. Resetting m_fpnLoader makes the next call
// build a new one, and leaves references from earlier calls dangling.
DevFeatFW::FPNDataLoaderOnSemiPython& CCameraOnSemiPython::FpnLoader()
{
    return m_fpnLoader ? *m_fpnLoader : m_fpnLoader.emplace(m_device.driver);
}

// ---- Switching it

void CCameraOnSemiPython::FpnFeature(uint32_t command, const CommandBuffer& buffer)
{
    const auto hasBlock = [&] { return m_link.GetFpnCorrectionAccess()->HasFpnBlock(); };
    const auto needCalibration = [&] {
        buffer.Expect();
        Require(CanCorrectFpn() && hasBlock(), kNotSupported);
    };
    switch (command) {
    case VY_DEVICE_FEATURE_FPN_CAPS:
    case VY_DEVICE_FEATURE_FPN_DATA:
        return buffer.Put(hasBlock());
    case VY_DEVICE_FEATURE_GET_FPN:
        return buffer.Put(IsFpnCorrectionActive());
    case VY_DEVICE_FEATURE_SET_FPN:
        buffer.Expect();
        Require(CanCorrectFpn(), kNotSupported);
        return SwitchFpnCorrection(buffer.In());
    case VY_DEVICE_FEATURE_SET_FPN_STORED:
        needCalibration();
        Check(FpnLoader().SetStoredEnabled(buffer.In() != 0));
        // m_hasFpnData has three states: empty before the memory was looked at, then true or
        // false. Emptying it here makes the next UpdateFpnCorrection look again instead of keeping
        // the earlier no.
        if (buffer.In() != 0 && m_hasFpnData == false)
            m_hasFpnData.reset(); // it counts again
        return;
    case VY_DEVICE_FEATURE_GET_FPN_STORED:
        needCalibration();
        return Check(buffer.Out<uint32_t>([&](uint32_t& answer) {
            bool enabled = false;
            const int result = FpnLoader().QueryStoredEnabled(&enabled);
            answer = enabled;
            return result;
        }));
    case kFpnDefault:
        needCalibration();
        buffer.Put(1);
        return SwitchFpnCorrection(1);
    default:
        throw VYIErrorException(kNotSupported);
    }
}

int CCameraOnSemiPython::SetFpnCorrection(uint32_t on)
{
    return Apply([&] { SwitchFpnCorrection(on); });
}

// Also ends a calibration that was given up.
void CCameraOnSemiPython::SwitchFpnCorrection(uint32_t on)
{
    CheckRange(on, 0, 1, 1);
    m_set.fpnWanted = on == 1;
    // Must come before UpdateFpnCorrection, which does nothing during a calibration.
    if (m_set.calibrating)
        EndCalibration();
    if (m_hasFpnData == true && !m_link.GetFpnCorrectionAccess()->HasFpnBlock()) { // erased since
        m_hasFpnData = false;
        m_fpnLoader.reset();
    }
    // UpdateFpnCorrection returns early when there is no data, without touching the switch, so off
    // is written here first.
    if (!m_set.fpnWanted || m_hasFpnData == false)
        Check(m_fpnControl.SetEnabled(false));
    UpdateFpnCorrection();
    // Checked last, so that switching off doesn't fail for want of data, while switching on
    // without it ends in kNotCalibrated.
    Require(!m_set.fpnWanted || m_hasFpnData == true, kNotCalibrated);
}

// ---- The camera's table

void CCameraOnSemiPython::LookForFpnData()
{
    const auto memory = m_link.GetFpnCorrectionAccess();
    bool disabled = false;
    const int header = memory->GetFpnDisabled(&disabled);
    // A missing calibration counts as no data; other errors of the memory are thrown and leave
    // m_hasFpnData as it was.
    const bool isMissing = header == kNotCalibrated || header == kNotSupportedByCamera; // or not for us
    Require(header == kSuccess || isMissing, header);
    if (disabled)
        Check(m_fpnControl.SetEnabled(false));
    if (isMissing || disabled) {
        m_hasFpnData = false;
        return;
    }

    DevFeatFW::FpnEntryList list;
    const int loaded = FpnLoader().GetEntries(list);
    // A block of the wrong size is erased and, like other failures to load, counts as no data
    // rather than as an error.
    if (loaded == kWrongRecordSize)
        memory->EraseFpnBlock();
    m_hasFpnData = loaded == kSuccess;

    // Cleared first, as this can run again. Each column gets an offset and a gain in turn, so 1000
    // columns make 2000 values.
    m_shortLinePattern.clear();
    for (uint32_t column = 0; column < m_model.width; ++column)
        m_shortLinePattern.insert(m_shortLinePattern.end(), {kShortLineOffset, kShortLineGain});
    FpnLoader().SetLineWidth(m_model.width);
    FpnLoader().SetColumnCorrection(m_shortLinePattern.data());
}

void CCameraOnSemiPython::ChooseFpnTables()
{
    using Block = DevFeatFW::PythonCalibrationBlock;
    auto& loader = FpnLoader();
    const uint32_t clock = m_set.pixelClock, low = m_figures.lowPatternClock;
    const bool shortLines = Record().topOfRange;
    // With several areas the table is taken from column 0 on, and KeepGridColumns picks from it
    // afterwards.
    const uint32_t firstColumn = m_set.severalAreas ? 0 : m_set.aoi.x;
    loader.SetColumnStep2((m_set.binning | m_set.subsampling) & kColumns);
    loader.SetColumnCorrectionEnabled(shortLines && !ShortLineRows().empty() &&
                                      clock <= ShortLineRows().back().clock);
    loader.SetPeriodicMode(clock < low);
    // Below the low clock the pattern is taken as repeating every two kernels, so only the
    // position within them counts: with a kernel of 8, column 100 gives 100 % 16 = 4.
    if (clock < low) {
        loader.SetColumnOffset(firstColumn % (2 * m_model.kernel));
        loader.SetTableIndex(GetFpnDataSetIndex());
        return;
    }
    loader.SetColumnOffset(firstColumn);
    loader.SetTableIndex(Block::LowClock);
    // The number given with the second table goes from 0 at the low clock to 1 at the high one:
    // with 100 and 300, a clock of 200 gives 0.5. Short lines use the table of the last
    // calibration pass, with 1.
    if (shortLines)
        loader.SetSecondTable(Block::LastClock, 1);
    else
        loader.SetSecondTable(Block::HighClock, double(clock - low) / (m_figures.highPatternClock - low));
}

// The table goes by the columns of the image.
void CCameraOnSemiPython::KeepGridColumns(std::vector<DevFeatFW::FpnDataEntry>& entries) const
{
    const auto whole = std::exchange(entries, {});
    // Bands of 2 columns at 0 and at 10 keep the entries 0, 1, 10 and 11. The min stops at the end
    // of the table if a band reaches beyond it.
    for (const Band& band : GridOf(m_set.areas, LimitsOfGrid()).columns)
        for (size_t column = band.start; column < std::min<size_t>(band.start + band.size, whole.size());
             ++column)
            entries.push_back(whole[column]);
}

void CCameraOnSemiPython::UpdateFpnCorrection()
{
    if (m_set.calibrating)
        return;
    // Asks whether the optional holds an answer at all, not whether the answer is yes; the next
    // test looks at the answer.
    if (!m_hasFpnData)
        LookForFpnData();
    if (m_hasFpnData == false)
        return;

    ChooseFpnTables();
    DevFeatFW::FpnEntryList list;
    Check(FpnLoader().GetEntries(list));
    if (m_set.severalAreas)
        KeepGridColumns(list.entries);
    if (list.entries != m_fpnEntries) { // each entry is a request
        // Emptied before the load: if that fails, the next call finds a difference and loads
        // again.
        m_fpnEntries.clear();
        Check(m_fpnControl.Load(list));
        m_fpnEntries = std::move(list.entries);
    }
    Check(m_fpnControl.SetEnabled(m_set.fpnWanted));
}

// ---- Calibration: a pass for each clock

int CCameraOnSemiPython::BeginFpnCalibration(uint32_t pass)
{
    constexpr double kRate = 50;
    constexpr uint32_t kLongestLineDelay = 0xFF00;
    return Apply([&] {
        m_set.calibrating = true;
        if (pass == 0) {
            // The first pass widens the choice of clocks before OfferedClocks is asked, and drops
            // the tables of an earlier calibration.
            m_set.wideClocks = true;
            m_set.switches |= AllClocks;
            m_calibration.reset();
        }
        const std::vector<uint32_t> clocks = OfferedClocks();
        Require(pass < clocks.size());
        SetPixelClock(std::min(clocks[pass], GetHighestCalibrationClock()));
        if (pass + 1 == clocks.size())
            WriteDirect(reg::LineDelay, kLongestLineDelay);
        ProgramTiming(kRate, m_set.exposure);
    });
}

// Darker.
int CCameraOnSemiPython::DarkenForFpnCalibration()
{
    constexpr double kStep = 0.9;
    return Apply([&] {
        Require(m_set.exposure > Exposures().min, kIncompatibleSetting);
        ProgramExposure(kStep * m_set.exposure);
        // One step brighter than before this call: from 10 ms it reaches 9, and 9 / 0.81 is 11.1
        // ms. ProgramExposure uses it for 0 while calibrating.
        m_calibrationExposure = m_set.exposure / kStep / kStep;
    });
}

// Brighter.
int CCameraOnSemiPython::BrightenForFpnCalibration()
{
    return Apply([&] {
        Require(m_set.exposure < Exposures().max, kIncompatibleSetting);
        ProgramExposure(1.1 * m_set.exposure);
    });
}

int CCameraOnSemiPython::FpnCalibrationStep(std::vector<double> gains, std::vector<double> offsets,
                                            uint32_t lock, uint32_t pass)
{
    using Block = DevFeatFW::PythonCalibrationBlock;
    return Apply([&] {
        const std::vector<uint32_t> clocks = OfferedClocks();
        Require(pass < clocks.size() && gains.size() >= m_model.width && offsets.size() >= m_model.width);
        gains.resize(m_model.width);
        offsets.resize(m_model.width);

        // A table whose own clock the board doesn't reach keeps the nearest that was measured.
        Block& block = m_calibration ? *m_calibration : m_calibration.emplace();
        block.SetPeriodicTablesFrom(pass, gains, offsets);
        // Each pass at or below the table's clock overwrites it: with passes at 50, 100 and 200
        // and a low clock of 100, the values of 100 remain.
        if (clocks[pass] <= m_figures.lowPatternClock)
            block.SetLineTable(Block::LowClock, gains, offsets);
        if (clocks[pass] <= m_figures.highPatternClock)
            block.SetLineTable(Block::HighClock, gains, offsets);
        // Until the last pass the tables only gather in m_calibration; nothing is stored before.
        if (pass + 1 < clocks.size())
            return;

        block.SetLineTable(Block::LastClock, gains, offsets);
        m_fpnLoader.reset(); // what it has read is gone
        m_hasFpnData.reset();
        Check(block.Store(m_device.driver, static_cast<uint8_t>(lock)));
        EndCalibration();
    });
}

void CCameraOnSemiPython::EndCalibration()
{
    m_calibration.reset();
    m_set.calibrating = m_set.wideClocks = false;
    m_set.switches &= ~AllClocks;
    SwitchClock(OfferedNear(UsualClock()));
}

}
