// What the factory found out about one Tb3 camera: for each pixel clock, the values of a few fields of the
// timing core, such as the moments of sampling. Clocks are in MHz; results are return codes.
#pragma once

#include "camera/ccd/t3/register_access.h"

#include <bitset>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <span>
#include <vector>

namespace calibration {

inline constexpr uint32_t kHighestClock = 128;
inline constexpr uint32_t kLargestBlock = 740; // bytes

// The values of one field.
struct CCalibData
{
    uint32_t RegisterId = 0;
    std::map<uint32_t, uint8_t> Values = {}; // by clock

    int GetValue(uint32_t clock, uint32_t* value) const;
    int SetValue(uint32_t clock, uint32_t value) { return SetValueRange(clock, clock, value); }
    int SetValueRange(uint32_t firstClock, uint32_t lastClock, uint32_t value);
    bool operator==(const CCalibData&) const = default;
};

class CCalibration
{
public:
    CCalibration(uint32_t clockMin, uint32_t clockMax) : ClockMin(clockMin), ClockMax(clockMax) {}
    bool operator==(const CCalibration&) const = default;

    void Clear();                              // the values, and which clocks are calibrated
    void AddCalibData(const CCalibData& data); // its values replace those that its field has
    void AddDefaultTables();                   // for a camera that is opened without a calibration
    int CopyCalibData(uint32_t registerId, CCalibData* data) const;
    int GetRegisterId(size_t index, uint32_t* registerId) const;
    int GetValue(size_t index, uint32_t clock, uint32_t* value) const;

    bool IsClockCalibrated(uint32_t clock) const;
    bool HasValues(uint32_t clock) const; // for every field
    int SetClockCalibrated(uint32_t clock, bool calibrated);
    int GetCalibratedRange(uint32_t* low, uint32_t* high) const;

    // The block in the camera's memory (calibration_block.cpp). What was read before a fault stays.
    int ParseBlock(std::span<const uint8_t> bytes);
    int BuildBlock(std::span<uint8_t> bytes) const;

    // The same as text (calibration_file.cpp). A failure leaves the calibration and the file as they were.
    int LoadIni(const std::filesystem::path& file);
    int SaveIni(const std::filesystem::path& file) const;

    uint32_t ClockMin, ClockMax;
    std::bitset<kHighestClock + 1> Calibrated;
    std::vector<CCalibData> Data; // one for each field, in the order of writing
    bool AllCalibrated = false;   // every clock counts as calibrated
    int64_t LocalTime = 0;        // s since 1970
    uint8_t Version = 0;          // 0: no calibration
};

// Writes the values to the timing core. Failures are thrown.
class TC3Calibration : public CCalibration
{
public:
    // Gets the values whose identifier has the bit CRegisterMap::ReadOnly, without that bit.
    using TC3Callback = std::function<void(uint32_t registerId, uint32_t value)>;

    TC3Calibration(CRegisterMapT3Access registers, uint32_t clockMin, uint32_t clockMax);

    void ApplyClock(uint32_t clock) const;
    void ApplyClock(const CCalibData& data, uint32_t clock) const;

    TC3Callback callback; // without one, such values are passed over

private:
    void WriteValue(uint32_t registerId, uint32_t value) const;

    CRegisterMapT3Access m_registers;
};

}
