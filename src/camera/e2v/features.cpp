// The device features that both e2v sensors have: shutters, the logarithmic response, and line scan.
#include "camera/e2v/e2v_sensor.h"

#include "camera/feature_bits.h"
#include "camera/line_scan.h"
#include "link/control.h"

namespace feature = camera::feature;

namespace e2v {

// Offers the command to one group after another. LogCommand and LineScanCommand return false for
// commands that aren't theirs, and what is left goes to OwnCommand of the sensor. Errors thrown on
// the way become the returned code through Guarded.
int E2vSensor::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    constexpr uint32_t kOfAll =
        feature::RollingShutter | feature::GlobalShutter | feature::GlobalStart | feature::LogMode;
    constexpr uint32_t kOfMono = feature::LineScan | 0x8; // and the choice of its row
    const CommandBuffer buffer{data, size};
    return Guarded([&] {
        if (command == VY_DEVICE_FEATURE_CAPS)
            buffer.Put(kOfAll | (IsColor() ? 0 : kOfMono) | (CanMerge() ? feature::Merge : 0u) |
                       OwnFeatures());
        else if (command == VY_DEVICE_FEATURE_GET_SHUTTER)
            buffer.PutRecord(m_shutter);
        else if (command == VY_DEVICE_FEATURE_SET_SHUTTER)
            SetShutter(buffer.In());
        else if (camera::LineScan::IsCommand(command))
            MergeCommand(command, buffer);
        else if (!LogCommand(command, buffer) && !LineScanCommand(command, buffer))
            OwnCommand(command, buffer);
    });
}

// ---- Shutter

void E2vSensor::WriteShutterBits(Shutter shutter)
{
    const uint32_t bits = shutter == Shutter::Rolling       ? RowByRow
                          : shutter == Shutter::GlobalStart ? StartsGlobally
                                                            : 0;
    // Clears the old shutter bits before setting the new ones, so a change from rolling to global
    // start doesn't leave both on.
    m_registers.Change(RunControl, ShutterBits, bits);
    // Line scan writes the same bits without changing this member, and so can return to the chosen
    // shutter.
    m_shutter = shutter;
}

void E2vSensor::AnnounceShutter()
{
    // Goes by the stored shutter, so WriteShutterBits has to run before it.
    m_link.SetIoModeNibble(HasGlobalShutter());
}

// ---- Logarithmic response

// False: the command is another's.
bool E2vSensor::LogCommand(uint32_t command, const CommandBuffer& buffer)
{
    // Value and gain can be read and set in manual mode only; their defaults and ranges are open
    // in each mode. Returning the buffer lets the check stand in front of the access.
    const auto manual = [&]() -> const CommandBuffer& {
        buffer.Expect();
        Require(m_logMode == LogMode::Manual, kNotSupported);
        return buffer;
    };
    switch (command) {
    case VY_DEVICE_FEATURE_LOG_MODE_DEFAULT:
        buffer.PutRecord(LogMode::Automatic);
        return true;
    case VY_DEVICE_FEATURE_GET_LOG_MODE:
        buffer.PutRecord(m_logMode);
        return true;
    case VY_DEVICE_FEATURE_SET_LOG_MODE:
        // Passes the stored gain along, so a return to manual mode finds the gain used before.
        ChangeLogMode(buffer.In<LogMode>(), m_logGain);
        return true;

    case VY_DEVICE_FEATURE_LOG_VALUE_DEFAULT:
        buffer.Put(0);
        return true;
    case VY_DEVICE_FEATURE_LOG_VALUE_RANGE:
        buffer.PutRecord(std::array{m_model.leastLogValue, m_model.greatestLogValue, 1});
        return true;
    case VY_DEVICE_FEATURE_GET_LOG_VALUE:
        // The member holds the register's count. With an offset of 6, a stored 9 is reported as 3.
        manual().Put(m_logValue - m_model.logValueOffset);
        return true;
    case VY_DEVICE_FEATURE_SET_LOG_VALUE: {
        // Read as a signed number, so that a range which begins below zero would compare rightly.
        const auto value = manual().In<int32_t>();
        Require(value >= m_model.leastLogValue && value <= m_model.greatestLogValue);
        m_registers.Change(Control, LogValue, value + m_model.logValueOffset);
        m_logValue = value + m_model.logValueOffset;
        return true;
    }

    case VY_DEVICE_FEATURE_LOG_GAIN_DEFAULT:
        buffer.Put(DefaultLogGain());
        return true;
    case VY_DEVICE_FEATURE_LOG_GAIN_RANGE:
        buffer.PutRecord(VY_RANGE{0, m_model.greatestLogGain, 1});
        return true;
    case VY_DEVICE_FEATURE_GET_LOG_GAIN:
        manual().Put(m_logGain);
        return true;
    case VY_DEVICE_FEATURE_SET_LOG_GAIN:
        ChangeLogMode(LogMode::Manual, manual().In());
        return true;
    default:
        // Tells DeviceFeature to go on asking.
        return false;
    }
}

void E2vSensor::ChangeLogMode(LogMode mode, uint32_t gain)
{
    // The other side of the rule in SetLongExposure. Both checks come before the hold, so a
    // refused change doesn't disturb the capture.
    Require(!m_longExposure || (mode != LogMode::Factory && mode != LogMode::Manual), kNotSupported);
    // The gain matters in manual mode only, so it isn't checked for the others.
    Require(mode <= LogMode::Automatic && (mode != LogMode::Manual || gain <= m_model.greatestLogGain));
    const CaptureHold hold(m_link);
    SetLogMode(mode, gain);
    SendChangeTiming();
}

// The manual mode has a gain of its own.
void E2vSensor::SetLogMode(LogMode mode, uint32_t gain)
{
    constexpr uint16_t kRaisedBias = 0x80, kDoubleGain = 0x100;
    // The sensor's class decides the values; the writes below are the same for both sensors.
    const Response response = ResponseOf(mode, gain);
    m_registers.Change(Control, LogValue, response.logValue);
    // Manual mode writes the gain field itself; leaving it brings back the usual master gain.
    if (mode == LogMode::Manual)
        m_registers.WriteField(kMainArea.gain, response.doublesGain ? kDoubleGain : 0);
    else
        WriteMasterGain(MasterGainNow());
    m_registers.Switch(PixelBias, kRaisedBias, response.raisedBias);
    m_registers.Switch(PixelLevels, LevelBit(), response.switchesLevel);
    // m_logValue is left alone, so the manual value outlasts a time in another mode, though the
    // register holds that mode's value meanwhile.
    m_logMode = mode;
    m_logGain = gain;
}

// ---- Line scan: every line of the image is the same row of the sensor

bool E2vSensor::LineScanCommand(uint32_t command, const CommandBuffer& buffer)
{
    // Relies on the line scan commands having numbers in one unbroken range.
    if (command < VY_DEVICE_FEATURE_SET_LINE_SCAN || command > VY_DEVICE_FEATURE_GET_LINE_SCAN_ROW)
        return false;
    buffer.Expect();
    // Commands numbered above GET_LINE_SCAN deal with the row and are refused until line scan is
    // on.
    Require(!IsColor() && (m_scansLine || command <= VY_DEVICE_FEATURE_GET_LINE_SCAN), kNotSupported);
    switch (command) {
    case VY_DEVICE_FEATURE_SET_LINE_SCAN:
        SetLineScan(buffer.In());
        break;
    case VY_DEVICE_FEATURE_GET_LINE_SCAN:
        // Answers with the same bit that SetLineScan accepts, not with 1.
        buffer.Put(m_scansLine ? feature::LineScan : 0u);
        break;
    case VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW: {
        const uint32_t row = buffer.In();
        // Rows count from 0, so the last valid one is the height less one.
        Require(row < facts.height);
        const CaptureHold hold(m_link);
        WriteLineScanRow(row);
        m_lineScanRow = row;
        SendChangeTiming();
        break;
    }
    default:
        // Within the range checked above, whatever has no case of its own reads the row.
        buffer.Put(m_lineScanRow);
    }
    return true;
}

void E2vSensor::WriteLineScanRow(uint32_t row)
{
    constexpr uint32_t kRowsAboveImage = 24;
    constexpr uint16_t kOn = 0x800;
    // The sensor counts from above the image: row 600 becomes 624 as the first and 625 as the
    // last.
    const uint32_t first = row + kRowsAboveImage;
    m_registers.Write(LineScanFirst, kOn | (first & kValueField));
    m_registers.Write(LineScanLast, kOn | ((first + 1) & kValueField));
}

void E2vSensor::SetLineScan(uint32_t mode)
{
    Require(!IsBinning() && !IsMerging(), kNotSupported);
    Require(mode == 0 || mode == feature::LineScan);
    const CaptureHold hold(m_link);
    // Set before the writes, because the choice of registers depends on it.
    m_scansLine = mode != 0;
    WriteReadoutKind();
    if (m_scansLine) {
        // The automatic black level goes off for line scan. m_autoBlackLevel keeps the wish, and
        // the other branch restores it.
        m_registers.Change(Control, AutoBlackLevel, SingleLine);
        m_registers.Change(RunControl, ShutterBits, RowByRow);
        WriteLineScanRow(m_lineScanRow);
        WriteLineScanTable();
    } else {
        m_registers.Change(Control, SingleLine | AutoBlackLevel, m_autoBlackLevel ? AutoBlackLevel : 0);
        // Brings back the shutter that was stored before line scan wrote RowByRow.
        WriteShutterBits(m_shutter);
        WriteShutterTable();
        // Follows the shutter table, which may overwrite bits of the response.
        WriteResponse();
        // A zero lacks the bit that WriteLineScanRow sets in both registers, so the row is no
        // longer selected.
        m_registers.Write(LineScanFirst, 0);
        m_registers.Write(LineScanLast, 0);
    }
    SendChangeTiming();
}

}
