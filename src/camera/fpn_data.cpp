/*
 * Turns the column corrections stored in a camera into lists of entries, and sends such lists to
 * the camera. The CMOSIS loader copies its bytes once; the PYTHON loader keeps its tables and
 * builds a line of entries from them again when a parameter has changed. PythonCalibrationBlock
 * goes the other way and packs gains and offsets into the same layout for storing.
 * FPNControlDevFeature loads a list between a begin and an end command.
 */
#include "camera/fpn_data.h"

#include "base/errors.h"
#include "link/driver_base.h"
#include "link/fpn_eeprom.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace DevFeatFW {

namespace {

constexpr uint32_t kCmosisColumns = 2048;

// The data of PYTHON sensors: 33 tables of 32 columns that repeat, then 3 tables of whole lines.
constexpr uint32_t kPythonBytes = 35328, kPeriod = 32, kPeriodicTables = 33, kLineColumns = 2592;
// The line tables start at byte 33 * 32 * 4 = 4224. Three of them take 31104 bytes, which together
// makes kPythonBytes.
constexpr uint32_t kFirstLineTable = kPeriodicTables * kPeriod * sizeof(uint32_t);

// What corrects a column: 18 bits of gain in 1/65536, above them the offset in 1/16.
struct ColumnCorrection
{
    static constexpr int kGainBits = 18;

    double gain, offset;

    ColumnCorrection(double gain, double offset) : gain(gain), offset(offset) {}
    explicit ColumnCorrection(uint32_t word)
        : gain((word & ((1u << kGainBits) - 1)) / 65536.0), offset((word >> kGainBits) / 16.0)
    {
    }

    uint32_t Word() const
    {
        const auto field = [](double value, double most) {
            // Adding 0.5 before the cast rounds. Negative values become 0, a gain stops just below
            // 2 and an offset just below 512. Gain 1 and offset 2.5 give 65536 and 40, together
            // 0xA10000.
            return static_cast<uint32_t>(std::clamp(value + 0.5, 0.0, most));
        };
        return field(offset * 16, 0x1FFF) << kGainBits | field(gain * 65536, 0x1FFFF);
    }
};

#pragma pack(push, 1)
struct FpnParameters
{
    uint32_t command;
    FpnDataEntry data;
};

#pragma pack(pop)

struct FpnState
{
    uint32_t on, reserved;
};

// The numbers, 0 to 4, come from the order here and go to the camera, so a new command must not
// shift the others.
enum FpnCommand : uint32_t
{
    SwitchOff,
    SwitchOn,
    BeginTable,
    Entry,
    EndTable,
};

int Send(CDriver& driver, FpnCommand command, const FpnDataEntry& data = {})
{
    return driver.SetFeature(capability::FixedPatternCorrection, FeatureHeader::kOn,
                             FpnParameters{command, data});
}

}

// ---- CMOSIS

int FPNDataLoaderCmosis::GetEntries(FpnEntryList& list)
{
    if (!m_loaded) {
        const int result = LoadEntries();
        if (result != kSuccess)
            return result;
        m_loaded = true;
    }
    list = m_list;
    return kSuccess;
}

int FPNDataLoaderCmosis::LoadEntries()
{
    const bool fourBytes = m_base.link.board.IsGigE() || m_base.link.board.blockStatus;
    const uint32_t entryBytes = fourBytes ? 4 : 5;
    std::vector<uint8_t> data(kCmosisColumns * entryBytes);
    uint16_t length = 0;
    const int result =
        EepromFpnCorrectionAccess(m_base.driver).ReadFpnData(data.data(), uint32_t(data.size()), &length);
    if (result != kSuccess)
        return result;

    m_list = {{}, fourBytes ? 2u : 1u};
    // Data of another length is no failure: the list stays empty, and GetEntries keeps it as
    // loaded.
    if (length != data.size())
        return kSuccess;
    m_list.entries.resize(kCmosisColumns);
    for (uint32_t i = 0; i < kCmosisColumns; ++i)
        std::copy_n(&data[i * entryBytes], entryBytes, m_list.entries[i].begin());
    return kSuccess;
}

// ---- PYTHON

FPNDataLoaderOnSemiPython::FPNDataLoaderOnSemiPython(CDriver& driver) : m_driver(driver), m_data(kPythonBytes)
{
    bool disabled = false;
    if (EepromFpnCorrectionAccess(driver).GetFpnDisabled(&disabled) == kSuccess)
        m_enabled = !disabled;
}

int FPNDataLoaderOnSemiPython::ReadCorrectionData()
{
    uint16_t length = 0;
    bool disabled = false;
    const int result = EepromFpnCorrectionAccess(m_driver).ReadFpnDataChecked(m_data.data(), kPythonBytes,
                                                                              &length, &m_locked, &disabled);
    if (result == kSuccess)
        m_enabled = !disabled;
    return result;
}

int FPNDataLoaderOnSemiPython::GetEntries(FpnEntryList& list)
{
    if (!m_dataRead) {
        const int result = ReadCorrectionData();
        if (result != kSuccess)
            return result;
        // Data read while the corrections are switched off doesn't count as read, so the next call
        // reads again and sees when they are switched on.
        m_dataRead = m_enabled; // a camera that has them switched off gives none
        m_entriesBuilt = false;
    }
    if (!m_entriesBuilt) {
        BuildEntries();
        m_entriesBuilt = true;
    }
    list = m_list;
    return kSuccess;
}

void FPNDataLoaderOnSemiPython::BuildEntries()
{
    m_list.entries.clear();
    for (uint32_t i = 0; i < m_lineWidth; i += m_columnStep2 ? 2 : 1) {
        const uint32_t column = m_columnOffset + i;
        // In periodic mode, table 2 and column 100 lead to word 2 * 32 + 4 = 68, at byte 272.
        // Otherwise the number of the entry goes along too, as the column correction is counted by
        // entries, not by columns of the sensor.
        const uint32_t word = m_periodicMode
                                  ? WordAt((m_tableIndex * kPeriod + column % kPeriod) * sizeof(uint32_t))
                                  : InterpolatedWord(column, m_list.entries.size());
        FpnDataEntry entry{};
        std::memcpy(entry.data(), &word, sizeof word);
        m_list.entries.push_back(entry);
    }
}

// 0 outside the data: a column or table that the camera has nothing for.
uint32_t FPNDataLoaderOnSemiPython::WordAt(size_t offset) const
{
    uint32_t word = 0;
    if (offset + sizeof word <= m_data.size())
        std::memcpy(&word, &m_data[offset], sizeof word);
    return word;
}

uint32_t FPNDataLoaderOnSemiPython::InterpolatedWord(uint32_t column, size_t entry) const
{
    const auto correctionOf = [&](uint32_t table) {
        return ColumnCorrection(
            WordAt(kFirstLineTable + (size_t(table) * kLineColumns + column) * sizeof(uint32_t)));
    };
    ColumnCorrection result = correctionOf(m_tableIndex);
    const ColumnCorrection second = correctionOf(m_secondTable);
    result.gain = std::lerp(result.gain, second.gain, m_weight);
    result.offset = std::lerp(result.offset, second.offset, m_weight);
    // A pair holds an offset, then a gain. The offset is divided by the tables' gain, so it must
    // be added before that gain changes: gain 1.25 and offset 4 with the pair 5 and 1.1 give
    // offset 8 and gain 1.375. A gain of 0, as from a word outside the data, can't be divided by.
    if (m_columnCorrectionEnabled && m_columnCorrection && result.gain != 0) {
        result.offset += m_columnCorrection[2 * entry] / result.gain;
        result.gain *= m_columnCorrection[2 * entry + 1];
    }
    return result.Word();
}

bool FPNDataLoaderOnSemiPython::IsCalibrationLocked()
{
    // All the data is read anew for this, and a camera that can't be read counts as locked.
    return ReadCorrectionData() != kSuccess || m_locked;
}

int FPNDataLoaderOnSemiPython::QueryStoredEnabled(bool* enabled)
{
    *enabled = true;
    bool disabled = false;
    const int result = EepromFpnCorrectionAccess(m_driver).GetFpnDisabled(&disabled);
    // After a failure *enabled stays true and m_enabled as it was.
    if (result == kSuccess && disabled)
        *enabled = m_enabled = false;
    return result;
}

int FPNDataLoaderOnSemiPython::SetStoredEnabled(bool enabled)
{
    const int result = EepromFpnCorrectionAccess(m_driver).SetFpnDisabled(!enabled);
    if (result == kSuccess)
        m_enabled = enabled;
    return result;
}

template <class T>
void FPNDataLoaderOnSemiPython::Change(T& parameter, T value)
{
    // The old flag is part of the result, so that setting one parameter to the value it has can't
    // hide an earlier change of another. The comparison must come before the assignment.
    m_entriesBuilt = m_entriesBuilt && parameter == value;
    parameter = value;
}

void FPNDataLoaderOnSemiPython::SetTableIndex(uint32_t table)
{
    Change(m_tableIndex, table);
}

void FPNDataLoaderOnSemiPython::SetSecondTable(uint32_t table, double weight)
{
    Change(m_secondTable, table);
    Change(m_weight, weight);
}

void FPNDataLoaderOnSemiPython::SetLineWidth(uint32_t columns)
{
    Change(m_lineWidth, columns);
}

void FPNDataLoaderOnSemiPython::SetColumnOffset(uint32_t column)
{
    Change(m_columnOffset, column);
}

void FPNDataLoaderOnSemiPython::SetColumnCorrection(const double* pairs)
{
    // Only the pointer is kept: the pairs, one for each entry, must live as long as entries are
    // built from them, and new values behind the same pointer cause no rebuilding. Null leaves the
    // former pairs in place.
    if (pairs)
        Change(m_columnCorrection, pairs);
}

void FPNDataLoaderOnSemiPython::SetColumnCorrectionEnabled(bool on)
{
    Change(m_columnCorrectionEnabled, on);
}

void FPNDataLoaderOnSemiPython::SetColumnStep2(bool on)
{
    Change(m_columnStep2, on);
}

void FPNDataLoaderOnSemiPython::SetPeriodicMode(bool on)
{
    Change(m_periodicMode, on);
}

PythonCalibrationBlock::PythonCalibrationBlock() : m_words(kPythonBytes / sizeof(uint32_t)) {}

void PythonCalibrationBlock::SetPeriodicTablesFrom(uint32_t table, std::span<const double> gains,
                                                   std::span<const double> offsets)
{
    // Only whole periods count: 2592 columns make 81, while of 70 columns the last 6 are left out.
    // The mean needs at least 32 columns.
    const size_t periods = gains.size() / kPeriod;
    for (uint32_t phase = 0; phase < kPeriod; ++phase) {
        double gain = 0, offset = 0;
        for (size_t column = phase; column < periods * kPeriod; column += kPeriod) {
            gain += gains[column];
            offset += offsets[column];
        }
        // The tables after this one get the same words, so calls for several tables must go from
        // the lowest up, or they overwrite each other.
        for (uint32_t each = table; each < kPeriodicTables; ++each)
            m_words[each * kPeriod + phase] = ColumnCorrection(gain / periods, offset / periods).Word();
    }
}

void PythonCalibrationBlock::SetLineTable(LineTable table, std::span<const double> gains,
                                          std::span<const double> offsets)
{
    // Counted in words: table 1 starts at 33 * 32 + 2592 = 3648. Columns past the end of gains
    // keep what they had.
    const size_t first = kPeriodicTables * kPeriod + table * kLineColumns;
    for (size_t column = 0; column < std::min<size_t>(gains.size(), kLineColumns); ++column)
        m_words[first + column] = ColumnCorrection(gains[column], offsets[column]).Word();
}

int PythonCalibrationBlock::Store(CDriver& driver, uint8_t flags) const
{
    const auto bytes = reinterpret_cast<const uint8_t*>(m_words.data());
    return EepromFpnCorrectionAccess(driver).WriteFpnDataWithFlags(bytes, kPythonBytes, flags);
}

// ---- the correction in the camera

int FPNControlDevFeature::SetEnabled(bool on)
{
    return Send(m_driver, on ? SwitchOn : SwitchOff);
}

int FPNControlDevFeature::Load(const FpnEntryList& list)
{
    int result = Send(m_driver, BeginTable);
    for (const FpnDataEntry& entry : list.entries) {
        if (result != kSuccess)
            return result;
        result = Send(m_driver, Entry, entry);
    }
    if (result != kSuccess)
        return result;
    // The end command carries the last entry once more, or a blank one for an empty list. It isn't
    // sent once a command has failed.
    return Send(m_driver, EndTable, list.entries.empty() ? FpnDataEntry{} : list.entries.back());
}

bool FPNControlDevFeature::IsEnabled()
{
    FpnState state{};
    return m_driver.GetFeature(capability::FixedPatternCorrection, state) == kSuccess && state.on == 1;
}

}
