// Fixed-pattern-noise data on its way from a camera's memory to its processor.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

class CDriver;
struct CDriverBase;

namespace DevFeatFW {

using FpnDataEntry = std::array<uint8_t, 5>; // of one column

struct FpnEntryList
{
    std::vector<FpnDataEntry> entries;
    uint32_t layout = 0; // 1: five bytes an entry, 2: four
};

struct iFPNDataLoader
{
    virtual ~iFPNDataLoader() = default;
    virtual int GetEntries(FpnEntryList& list) = 0;
    virtual bool IsCalibrationLocked() { return true; }
};

class FPNDataLoaderCmosis : public iFPNDataLoader
{
public:
    explicit FPNDataLoaderCmosis(CDriverBase& base) : m_base(base) {}

    int GetEntries(FpnEntryList& list) override;

private:
    int LoadEntries();

    CDriverBase& m_base;
    bool m_loaded = false;
    FpnEntryList m_list;
};

class FPNDataLoaderOnSemiPython : public iFPNDataLoader
{
public:
    explicit FPNDataLoaderOnSemiPython(CDriver& driver);

    int GetEntries(FpnEntryList& list) override;
    bool IsCalibrationLocked() override;

    int QueryStoredEnabled(bool* enabled);
    int SetStoredEnabled(bool enabled);
    void SetTableIndex(uint32_t table);
    void SetSecondTable(uint32_t table, double weight);
    void SetLineWidth(uint32_t columns);
    void SetColumnOffset(uint32_t column);
    void SetColumnCorrection(const double* pairs); // offset, gain of each entry; borrowed
    void SetColumnCorrectionEnabled(bool on);
    void SetColumnStep2(bool on);
    void SetPeriodicMode(bool on);

private:
    int ReadCorrectionData();
    void BuildEntries();
    uint32_t WordAt(size_t offset) const;
    uint32_t InterpolatedWord(uint32_t column, size_t entry) const;
    template <class T>
    void Change(T& parameter, T value); // another value makes the entries stale

    CDriver& m_driver;
    bool m_dataRead = false, m_entriesBuilt = false, m_enabled = true, m_locked = false;
    FpnEntryList m_list{{}, 2};
    std::vector<uint8_t> m_data;
    const double* m_columnCorrection = nullptr;
    uint32_t m_tableIndex = 0, m_secondTable = 0, m_columnOffset = 0, m_lineWidth = 2592;
    double m_weight = 0.0;
    bool m_columnStep2 = false, m_columnCorrectionEnabled = false, m_periodicMode = true;
};

// What that loader reads, as a calibration puts it together. Gains and offsets are those of all columns.
class PythonCalibrationBlock
{
public:
    enum LineTable : uint32_t
    {
        LowClock,
        HighClock,
        LastClock,
    };

    PythonCalibrationBlock();

    // This table and all behind it get the means of the columns that lie 32 apart.
    void SetPeriodicTablesFrom(uint32_t table, std::span<const double> gains,
                               std::span<const double> offsets);
    void SetLineTable(LineTable table, std::span<const double> gains, std::span<const double> offsets);
    int Store(CDriver& driver, uint8_t flags) const;

private:
    std::vector<uint32_t> m_words;
};

// Switches the correction in the camera on and off and loads its table.
class FPNControlDevFeature
{
public:
    explicit FPNControlDevFeature(CDriver& driver) : m_driver(driver) {}

    int SetEnabled(bool on);
    int Load(const FpnEntryList& list);
    bool IsEnabled();

private:
    CDriver& m_driver;
};

}
